// Refines a polyline into a smoother one through the same points.
#pragma once

#include <vector>

#include "core/vectors.h"

// Puts a new point between every two neighbours. In a closed polyline the last point repeats the first.
std::vector<CZVector3> ZSubdividePolyline(const std::vector<CZVector3>& points, bool closed);

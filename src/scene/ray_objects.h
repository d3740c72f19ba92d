// Describes the objects of a scene for a tree that rays are traced through.
#pragma once

#include <vector>

#include "geometry/kd_tree.h"

class CZObject;

// One entry for each object, in their order. Only objects with a mesh and a place can be hit.
std::vector<CZKdTreeObject> ZGetRayObjects(CZObject* const* objects, int count);

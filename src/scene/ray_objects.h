// The objects of a scene as rays find them: what a tree over them is built from.
#pragma once

#include <vector>

#include "geometry/kd_tree.h"

class CZObject;

// One entry for each object, in their order. Only what has a mesh and a place can be hit.
std::vector<CZKdTreeObject> ZGetRayObjects(CZObject* const* objects, int count);

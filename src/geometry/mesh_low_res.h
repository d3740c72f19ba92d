// Stands in for a mesh in a reduced stream: empty and frozen.
#pragma once

#include "geometry/mesh_surface.h"

class CZMeshLowRes : public CZMeshSurface {};

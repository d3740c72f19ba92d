// The empty mesh that a stream file stores in place of one whose content follows later.
#pragma once

#include "geometry/mesh_surface.h"

class CZMeshLowRes : public CZMeshSurface {};

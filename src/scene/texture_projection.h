// Lays a picture over a mesh: computes its texture coordinates from where the vertices lie in a frame.
#pragma once

#include "core/vectors.h"

class CZFullKS;
class CZMeshSurface;

// The frame lies in the mesh's own frame. The scale multiplies u and v.
struct CZTextureFrame {
    const CZFullKS* state;
    CZVector2 scale;
};

// Once around the y axis. Triangles over the seam, behind the axis, get coordinates of their own, so that
// the picture doesn't run backwards across them.
void ZProjectCylinder(CZMeshSurface* mesh, const CZTextureFrame& frame);
// Along the z axis.
void ZProjectPlane(CZMeshSurface* mesh, const CZTextureFrame& frame);
// Along that axis of the frame that each triangle faces most.
void ZProjectBox(CZMeshSurface* mesh, const CZTextureFrame& frame);

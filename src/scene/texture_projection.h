// Projects a picture onto a mesh: computes texture coordinates from the positions of the vertices in a frame.
#pragma once

#include "core/vectors.h"

class CZFullKS;
class CZMeshSurface;

// The pose of the frame in the mesh's own frame. The scale multiplies u and v.
struct CZTextureFrame {
    const CZFullKS* state;
    CZVector2 scale;
};

// Wraps the picture once around the y axis. Triangles across the seam, behind the axis, get coordinates of
// their own, so that the picture doesn't run backwards over them.
void ZProjectCylinder(CZMeshSurface* mesh, const CZTextureFrame& frame);
// Projects along the z axis.
void ZProjectPlane(CZMeshSurface* mesh, const CZTextureFrame& frame);
// Projects each triangle along the axis of the frame that it faces most.
void ZProjectBox(CZMeshSurface* mesh, const CZTextureFrame& frame);

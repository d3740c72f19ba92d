// Automatic texture coordinates: the texture is projected onto the box of a mesh, either onto its largest
// side or onto the side that each triangle faces.
#pragma once

#include "core/vectors.h"

class CZMeshSurface;

class CZUVProjection {
public:
    // The projection is one of EZTextureProjection; the bits of turns exchange u and v on the sides of the
    // box. If the world's texture size is 0, the texture is stretched over the box; otherwise it repeats at
    // that size.
    CZUVProjection(CZMeshSurface* mesh, int projection, int turns);

    // The coordinates of a point on a triangle with this normal.
    CZVector2 GetUV(const CZVector3& position, const CZVector3& faceNormal) const;

private:
    // The axes (0 to 2) of u and v.
    struct AxisPair {
        int u;
        int v;
    };
    static AxisPair GetLongestSides(const CZVector3& size);
    void TurnSides(bool fx, bool fy, bool fz);
    void ChooseSidesByExtents(const CZVector3& size, bool fx, bool fy, bool fz);

    CZVector3 m_min;
    CZVector3 m_scale;
    AxisPair m_axes[3];  // for triangles that face along x, y and z
};

// Writes the coordinates into the mesh, for each vertex or for each corner, depending on its texture mode.
void ZProjectUVs(CZMeshSurface* mesh, const CZUVProjection& projection);

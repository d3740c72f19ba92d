/*
 * Projects positions along an axis to get texture coordinates. The constructor derives an origin,
 * a scale for each axis and, for each dominant axis of a normal, the two axes that become u and v;
 * GetUV only applies them. ZProjectUVs does this for each vertex or each triangle corner,
 * depending on the UV mode. The bounding box is read once, so positions must be final before a
 * projection is made.
 */
#include "geometry/mesh_uv_projection.h"

#include "entity/universe_mgr.h"
#include "geometry/mesh_surface.h"
#include "geometry/mesh_utilities.h"
#include "material/texture_placement.h"

constexpr int X = 0, Y = 1, Z = 2;

CZUVProjection::CZUVProjection(CZMeshSurface* mesh, int projection, int turns) {
    const float textureSize = mesh->GetFramework() ? mesh->GetFramework()->GetTextureScale() : 0;
    const CZBox3D& box = mesh->GetBoundingBox();
    const CZVector3 size = box.GetSize();
    m_min = box.min;
    for (int axis = 0; axis < 3; axis++) {
        // With a texture size of 2, a length of 4 spans 2 units of u or v; without a size, each
        // side of the box spans 0 to 1. A flat side gets scale 0 to avoid dividing by zero.
        if (textureSize > 0)
            m_scale[axis] = 1 / textureSize;
        else
            m_scale[axis] = size[axis] != 0 ? 1 / size[axis] : 0;
    }

    if (turns < 0 || turns > 7) turns = 0;
    // A set bit clears its flag, which swaps u and v: 5 clears fx and fz. GetLongestSides ignores
    // the flags.
    const bool fx = !(turns & 4), fy = !(turns & 2), fz = !(turns & 1);
    if (projection == kZUVDominantAxis)
        m_axes[X] = m_axes[Y] = m_axes[Z] = GetLongestSides(size);
    else if (projection == kZUVBoxByExtents)
        ChooseSidesByExtents(size, fx, fy, fz);
    else
        TurnSides(fx, fy, fz);
}

CZVector2 CZUVProjection::GetUV(const CZVector3& position, const CZVector3& faceNormal) const {
    const AxisPair& axes = m_axes[faceNormal.GetDominantAxis()];
    return {(position[axes.u] - m_min[axes.u]) * m_scale[axes.u],
            (position[axes.v] - m_min[axes.v]) * m_scale[axes.v]};
}

// u runs along the longest side and v along the second longest, with a slight preference for x and y.
CZUVProjection::AxisPair CZUVProjection::GetLongestSides(const CZVector3& size) {
    // The weights settle near ties: 10 x 10 x 10.5 compares as 12, 11 and 10.5 and gives {X, Y},
    // although z is longest.
    const float x = 1.2f * size.x, y = 1.1f * size.y, z = size.z;
    if (z > x && z > y) return {Z, x < y ? Y : X};
    if (x < y && z < y) return {Y, z > x ? Z : X};
    return {X, z > y ? Z : Y};
}

void CZUVProjection::TurnSides(bool fx, bool fy, bool fz) {
    m_axes[Z] = fx ? AxisPair{X, Y} : AxisPair{Y, X};
    m_axes[Y] = fy ? AxisPair{X, Z} : AxisPair{Z, X};
    m_axes[X] = fz ? AxisPair{Z, Y} : AxisPair{Y, Z};
}

// The longer sides of the box are along u. The order of the sides determines which flag turns which side.
void CZUVProjection::ChooseSidesByExtents(const CZVector3& s, bool fx, bool fy, bool fz) {
    struct Choice {
        bool flag;
        AxisPair axes;
    };
    // Each choice is for faces whose normal is mainly along that axis. If all extents differ, fx
    // belongs to the shortest axis and fz to the longest: for 4, 2, 3, fx controls y, whose {X, Z}
    // becomes {Z, X} when fx is false.
    Choice z, y, x;
    if (s.x > s.y && s.x > s.z && s.y > s.z) {
        z = {fx, {X, Y}}, y = {fy, {X, Z}}, x = {fz, {Y, Z}};
    } else if (s.x > s.y && s.x > s.z) {
        z = {fy, {X, Y}}, y = {fx, {X, Z}}, x = {fz, {Z, Y}};
    } else if (s.y > s.x && s.y > s.z && s.x > s.z) {
        z = {fx, {Y, X}}, y = {fz, {X, Z}}, x = {fy, {Y, Z}};
    } else if (s.y > s.x && s.y > s.z) {
        z = {fy, {Y, X}}, y = {fz, {Z, X}}, x = {fx, {Y, Z}};
    } else if (s.x > s.y) {
        z = {fz, {X, Y}}, y = {fx, {Z, X}}, x = {fy, {Z, Y}};
    } else {
        z = {fz, {Y, X}}, y = {fy, {Z, X}}, x = {fx, {Z, Y}};
    }
    for (Choice* choice : {&z, &y, &x})
        if (!choice->flag) choice->axes = {choice->axes.v, choice->axes.u};
    m_axes[X] = x.axes;
    m_axes[Y] = y.axes;
    m_axes[Z] = z.axes;
}

void ZProjectUVs(CZMeshSurface* mesh, const CZUVProjection& projection) {
    CZGeometryAccess access(
        mesh, kZGeomWriteUVs | kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadTopology);
    mesh->SetOwnUVs(false);
    if (!ZVertexFormatHasUV(mesh->GetRenderFormat())) return;
    if (mesh->GetUVMode() == kZUVPerVertex) {
        // No face normal is at hand for a vertex; with kZUVDominantAxis all three pairs are equal,
        // so the normal doesn't matter.
        for (int i = 0; i < mesh->GetVertexCount(); i++)
            mesh->SetVertexUV(i, projection.GetUV(mesh->GetPosition(i), {}));
        return;
    }
    for (int t = 0; t < mesh->GetTriangleCount(); t++) {
        int v[3];
        mesh->GetTriangleVertices(t, v);
        CZVector2 uv[3];
        // One normal serves all three corners, so a triangle is never split between two
        // projections.
        for (int k = 0; k < 3; k++) uv[k] = projection.GetUV(mesh->GetPosition(v[k]), mesh->GetFaceNormal(t));
        ZWriteTriangleUVs(mesh, t, uv[0], uv[1], uv[2], false);
    }
}

// Automatic texture coordinates: a mesh's box is laid under the texture.
#include "geometry/mesh_surface.h"
#include "geometry/mesh_utilities.h"

namespace {

// How positions become texture coordinates along each axis.
struct BoxScale {
    CZVector3 min;
    CZVector3 size;
    CZVector3 scale;

    BoxScale(CZMeshSurface* mesh, float textureSize) {
        const CZBox3D& box = mesh->GetBoundingBox();
        min = box.min;
        size = box.GetSize();
        for (int axis = 0; axis < 3; axis++) {
            if (textureSize > 0)
                scale[axis] = 1 / textureSize;
            else
                scale[axis] = size[axis] != 0 ? 1 / size[axis] : 0;
        }
    }

    float Get(const CZVector3& p, int axis) const { return (p[axis] - min[axis]) * scale[axis]; }
};

// The axes of u and v.
struct AxisPair {
    int u;
    int v;
};

constexpr int X = 0, Y = 1, Z = 2;

}  // namespace

void ZProjectUVDominantAxis(CZMeshSurface* mesh, float textureSize) {
    CZGeometryAccess access(mesh, kZGeomWriteUVs | kZGeomReadPositions);
    const BoxScale box(mesh, textureSize);

    // u runs along the longest side and v along the second longest, with a slight preference for x and y.
    const float x = 1.2f * box.size.x, y = 1.1f * box.size.y, z = box.size.z;
    AxisPair axes;
    if (z > x && z > y)
        axes = {Z, x < y ? Y : X};
    else if (x < y && z < y)
        axes = {Y, z > x ? Z : X};
    else
        axes = {X, z > y ? Z : Y};

    for (int i = 0; i < mesh->GetVertexCount(); i++) {
        const CZVector3& p = mesh->GetPosition(i);
        mesh->SetVertexUV(i, {box.Get(p, axes.u), box.Get(p, axes.v)});
    }
    mesh->SetOwnUVs(false);
}

void ZProjectUVBox(CZMeshSurface* mesh, int zu, int zv, int yu, int yv, int xu, int xv, float textureSize) {
    CZGeometryAccess access(
        mesh, kZGeomWriteUVs | kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadTopology);
    const BoxScale box(mesh, textureSize);
    mesh->SetOwnUVs(false);
    if (!ZVertexFormatHasUV(mesh->GetRenderFormat())) return;

    // Each triangle is projected along the axis that it faces.
    const AxisPair byAxis[3] = {{xu, xv}, {yu, yv}, {zu, zv}};
    for (int t = 0; t < mesh->GetTriangleCount(); t++) {
        const AxisPair axes = byAxis[mesh->GetFaceNormal(t).GetDominantAxis()];
        int v[3];
        mesh->GetTriangleVertices(t, v);
        CZVector2 uv[3];
        for (int k = 0; k < 3; k++) {
            const CZVector3& p = mesh->GetPosition(v[k]);
            uv[k] = {box.Get(p, axes.u), box.Get(p, axes.v)};
        }
        ZWriteTriangleUVs(mesh, t, uv[0], uv[1], uv[2], false);
    }
}

void ZDecodeUVAxes(int mode, bool* fx, bool* fy, bool* fz) {
    if (mode < 0 || mode > 7) return;
    *fx = !(mode & 4);
    *fy = !(mode & 2);
    *fz = !(mode & 1);
}

void ZProjectUVPlanar(CZMeshSurface* mesh, int mode, float textureSize) {
    bool fx = true, fy = true, fz = true;
    ZDecodeUVAxes(mode, &fx, &fy, &fz);
    const AxisPair z = fx ? AxisPair{X, Y} : AxisPair{Y, X};
    const AxisPair y = fy ? AxisPair{X, Z} : AxisPair{Z, X};
    const AxisPair x = fz ? AxisPair{Z, Y} : AxisPair{Y, Z};
    ZProjectUVBox(mesh, z.u, z.v, y.u, y.v, x.u, x.v, textureSize);
}

void ZProjectUVBoxByExtents(CZMeshSurface* mesh, int mode, float textureSize) {
    bool fx = true, fy = true, fz = true;
    ZDecodeUVAxes(mode, &fx, &fy, &fz);
    const CZVector3 s = mesh->GetBoundingBox().GetSize();

    // The longer sides of the box lie along u. Which flag turns which side follows the order of the sides.
    struct Choice {
        bool flag;
        AxisPair axes;
    };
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
    ZProjectUVBox(mesh, z.axes.u, z.axes.v, y.axes.u, y.axes.v, x.axes.u, x.axes.v, textureSize);
}

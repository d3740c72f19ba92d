// The round primitives, with the y axis in the middle: cylinder, cone and sphere.
//
// Their vertices are arranged in columns around the axis. With only two columns they are flat.
#include <cmath>

#include "core/persist_context.h"
#include "core/scalar.h"
#include "core/status.h"
#include "geometry/mesh_primitives.h"

namespace {

constexpr double kTwoPi = 6.283185307179586;

// The number of columns of faces; the last one leads back to the first column of vertices.
int64_t GetFaceColumns(int64_t segments) {
    // Two columns of vertices bound a single flat strip; a second column of faces would cover the
    // same strip again. So 2 gives 1, while 8 gives 8.
    return segments > 2 ? segments : 1;
}

int64_t GetCapTriangles(int64_t segments) {
    // A convex polygon with n corners splits into n - 2 triangles: 6 for 8 corners. Two columns
    // enclose no area and get no cap.
    return segments > 2 ? segments - 2 : 0;
}

}  // namespace

// Adds a polygon through one vertex of every column.
void CZMeshPrimitive::AddRingFace(int segments, int first, int step, bool reversed) {
    // With 3 vertices in each column, first 0 and step 3 pick 0, 3, 6 and so on, the top ring of a
    // cylinder.
    std::vector<int> ring(static_cast<size_t>(segments));
    for (int j = 0; j < segments; j++) ring[j] = first + j * step;
    AddConvexPolygon(ring.data(), segments, reversed);
}

// ---- Cylinder

void CZMeshCylinder::CopyBuildParams(const CZMeshPrimitive& source) {
    // The cast isn't checked, so the source must be a cylinder, too.
    const CZMeshCylinder& cylinder = static_cast<const CZMeshCylinder&>(source);
    m_height = cylinder.m_height;
    m_diameter = cylinder.m_diameter;
    m_segments = cylinder.m_segments;
    m_heightSegments = cylinder.m_heightSegments;
    m_topCap = cylinder.m_topCap;
    m_bottomCap = cylinder.m_bottomCap;
}

const CZParamRow* CZMeshCylinder::FindParam(int id) {
    using T = CZMeshCylinder;
    // The limits 2 and 1 are the same as those that Rebuild passes to GetBuildCount; change them
    // together.
    static constexpr CZParamRow kRows[] = {
        BuildParam<&T::m_height>(kZParamCylinderHeight),
        BuildParam<&T::m_diameter>(kZParamCylinderDiameter),
        BuildCount<&T::m_segments, 2, &T::m_heightSegments>(kZParamCylinderSegments),
        BuildCount<&T::m_heightSegments, 1, &T::m_segments>(kZParamCylinderHeightSegments),
        BuildParam<&T::m_topCap>(kZParamCylinderTopCap),
        BuildParam<&T::m_bottomCap>(kZParamCylinderBottomCap),
    };
    return ZFindParam<kRows>(id);
}

// The base class's data comes first. ReadData must read the same fields in the same order, since
// nothing in between marks which value is which.
int CZMeshCylinder::WriteData(CZOStream& stream) {
    const int status = CZMeshPrimitive::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_height);
    stream.WriteFloat(m_diameter);
    stream.WriteLong(m_segments);
    stream.WriteLong(m_heightSegments);
    stream.WriteBool(m_topCap);
    return stream.WriteBool(m_bottomCap);
}

int CZMeshCylinder::ReadData(CZIStream& stream) {
    const int status = CZMeshPrimitive::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadFloat(&m_height);
    stream.ReadFloat(&m_diameter);
    stream.ReadLong(&m_segments);
    stream.ReadLong(&m_heightSegments);
    stream.ReadBool(&m_topCap);
    return stream.ReadBool(&m_bottomCap);
}

void CZMeshCylinder::Rebuild() {
    // The counts have 64 bits so that their products don't overflow: 100,000 segments both ways
    // make over 10 billion vertices, more than an int holds.
    const int64_t n = GetBuildCount(m_segments, 2), h = GetBuildCount(m_heightSegments, 1);
    const int64_t columns = GetFaceColumns(n), cap = GetCapTriangles(n);
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    // These totals must agree with the loops below. With n = 8, h = 1 and both caps, there are 16
    // vertices and 16 + 2 * 6 = 28 triangles.
    if (!BeginRebuild(n * (h + 1), 2 * h * columns + (int(m_topCap) + int(m_bottomCap)) * cap)) return;

    // Column by column from the top down.
    const int rings = int(h) + 1;
    const float radius = m_diameter / 2;
    const float step = float(kTwoPi / double(n));
    // Ring i of column j is vertex j * rings + i, so ring 0 is the top and ring h the bottom; the
    // faces below rely on this.
    for (int j = 0; j < n; j++) {
        const float x = radius * std::cos(float(j) * step), z = radius * std::sin(float(j) * step);
        for (int i = 0; i < rings; i++)
            SetVertexPosition(j * rings + i, {x, m_height / 2 - float(i) * m_height / float(h), z});
    }
    // The columns turn from x towards z, which is clockwise seen from above. In that order a
    // polygon faces down, so the top cap needs the opposite flag from the bottom one.
    if (m_topCap && n > 2) AddRingFace(int(n), 0, rings, !m_reversed);
    if (m_bottomCap && n > 2) AddRingFace(int(n), int(h), rings, m_reversed);
    for (int i = 0; i < h; i++) {
        for (int j = 0; j < columns; j++) {
            // The remainder leads the last column back to the first: with n = 8 and 2 rings,
            // column 7 starts at 14 and its next is 0.
            const int here = j * rings + i, next = (j + 1) % int(n) * rings + i;
            AddQuadFace(here + 1, here, next, next + 1);
        }
    }
    EndTopology();
}

void CZMeshCylinder::RegenerateCappedSmooth() {
    MarkLoaded();
    // The caps and the crease angle must be set before Regenerate, or the new shape would be made
    // without them.
    m_topCap = m_bottomCap = true;
    SetUseCreaseAngle(true);
    Regenerate();
}

// ---- Cone

void CZMeshCone::CopyBuildParams(const CZMeshPrimitive& source) {
    const CZMeshCone& cone = static_cast<const CZMeshCone&>(source);
    m_height = cone.m_height;
    m_diameter = cone.m_diameter;
    m_segments = cone.m_segments;
    m_heightSegments = cone.m_heightSegments;
}

const CZParamRow* CZMeshCone::FindParam(int id) {
    using T = CZMeshCone;
    static constexpr CZParamRow kRows[] = {
        BuildParam<&T::m_height>(kZParamConeHeight),
        BuildParam<&T::m_diameter>(kZParamConeDiameter),
        BuildCount<&T::m_segments, 2, &T::m_heightSegments>(kZParamConeSegments),
        BuildCount<&T::m_heightSegments, 1, &T::m_segments>(kZParamConeHeightSegments),
    };
    return ZFindParam<kRows>(id);
}

int CZMeshCone::WriteData(CZOStream& stream) {
    const int status = CZMeshPrimitive::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_height);
    stream.WriteFloat(m_diameter);
    stream.WriteLong(m_segments);
    return stream.WriteLong(m_heightSegments);
}

int CZMeshCone::ReadData(CZIStream& stream) {
    const int status = CZMeshPrimitive::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadFloat(&m_height);
    stream.ReadFloat(&m_diameter);
    stream.ReadLong(&m_segments);
    return stream.ReadLong(&m_heightSegments);
}

void CZMeshCone::Rebuild() {
    const int64_t n = GetBuildCount(m_segments, 2), h = GetBuildCount(m_heightSegments, 1);
    const int64_t columns = GetFaceColumns(n);
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    // The tip is one shared vertex, and the top row has triangles instead of quads. With n = 8 and
    // h = 2, that makes 17 vertices and 8 + 16 + 6 = 30 triangles.
    if (!BeginRebuild(n * h + 1, columns + 2 * (h - 1) * columns + GetCapTriangles(n))) return;

    // The tip, then column by column down to the rim.
    const float radiusStep = m_diameter / 2 / float(h), heightStep = m_height / float(h);
    const float step = float(kTwoPi / double(n));
    SetVertexPosition(0, {0, m_height / 2, 0});
    // Rings count from 1, which leaves index 0 to the tip. With n = 8 and h = 2, the indices run
    // from vertex(0, 1) = 1 to vertex(7, 2) = 16.
    auto vertex = [h](int column, int ring) { return column * int(h) + ring; };
    for (int j = 0; j < n; j++) {
        const float x = std::cos(float(j) * step), z = std::sin(float(j) * step);
        for (int i = 1; i <= h; i++) {
            const float radius = float(i) * radiusStep;
            SetVertexPosition(vertex(j, i), {radius * x, m_height / 2 - float(i) * heightStep, radius * z});
        }
    }
    for (int j = 0; j < columns; j++) AddTriangleFace(0, vertex((j + 1) % int(n), 1), vertex(j, 1));
    for (int i = 1; i < h; i++) {
        for (int j = 0; j < columns; j++) {
            const int next = (j + 1) % int(n);
            AddQuadFace(vertex(j, i + 1), vertex(j, i), vertex(next, i), vertex(next, i + 1));
        }
    }
    // The base runs through the rim, the last ring of each column, and takes the same flag as the
    // cylinder's bottom cap.
    if (n > 2) AddRingFace(int(n), vertex(0, int(h)), int(h), m_reversed);
    EndTopology();
}

// ---- Sphere

void CZMeshSphere::CopyBuildParams(const CZMeshPrimitive& source) {
    const CZMeshSphere& sphere = static_cast<const CZMeshSphere&>(source);
    m_radius = sphere.m_radius;
    m_segments = sphere.m_segments;
    m_bands = sphere.m_bands;
}

const CZParamRow* CZMeshSphere::FindParam(int id) {
    using T = CZMeshSphere;
    static constexpr CZParamRow kRows[] = {
        BuildParam<&T::m_radius>(kZParamSphereRadius),
        BuildCount<&T::m_segments, 2, &T::m_bands>(kZParamSphereSegments),
        BuildCount<&T::m_bands, 2, &T::m_segments>(kZParamSphereBands),
    };
    return ZFindParam<kRows>(id);
}

int CZMeshSphere::WriteData(CZOStream& stream) {
    const int status = CZMeshPrimitive::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_radius);
    stream.WriteLong(m_segments);
    return stream.WriteLong(m_bands);
}

int CZMeshSphere::ReadData(CZIStream& stream) {
    const int status = CZMeshPrimitive::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadFloat(&m_radius);
    stream.ReadLong(&m_segments);
    return stream.ReadLong(&m_bands);
}

void CZMeshSphere::Rebuild() {
    const int64_t n = GetBuildCount(m_segments, 2), m = GetBuildCount(m_bands, 2);
    const int64_t columns = GetFaceColumns(n);
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    // m bands have m - 1 rings between the poles. With n = 8 and m = 4, there are 26 vertices and
    // 16 + 32 = 48 triangles.
    if (!BeginRebuild((m - 1) * n + 2, 2 * columns + 2 * (m - 2) * columns)) return;

    // The north pole, column by column down, the south pole.
    const float step = float(kTwoPi / double(n)), latitudeStep = float(kTwoPi / 2 / double(m));
    // The vertex count is that of the new sphere only once BeginRebuild has succeeded, so this
    // can't move up.
    const int southPole = GetVertexCount() - 1;
    SetVertexPosition(0, {0, m_radius, 0});
    SetVertexPosition(southPole, {0, -m_radius, 0});
    auto vertex = [m](int column, int ring) { return column * int(m - 1) + ring; };
    for (int j = 0; j < n; j++) {
        const float x = m_radius * std::cos(float(j) * step), z = m_radius * std::sin(float(j) * step);
        for (int i = 1; i < m; i++) {
            // Counting from the equator makes the rings symmetric: with 4 bands, i = 1, 2, 3 gives
            // 45, 0 and -45 degrees, and the middle ring is exactly 0.
            const float latitude = float((double(m) * 0.5 - i) * double(latitudeStep));
            const float c = std::cos(latitude);
            SetVertexPosition(vertex(j, i), {x * c, m_radius * std::sin(latitude), z * c});
        }
    }
    for (int j = 0; j < columns; j++) AddTriangleFace(0, vertex((j + 1) % int(n), 1), vertex(j, 1));
    // With 2 bands there is just the ring at the equator, this loop adds nothing, and the two fans
    // of triangles meet there.
    for (int i = 1; i < m - 1; i++) {
        for (int j = 0; j < columns; j++) {
            const int next = (j + 1) % int(n);
            AddQuadFace(vertex(j, i + 1), vertex(j, i), vertex(next, i), vertex(next, i + 1));
        }
    }
    const int last = int(m) - 1;
    // The order of the two ring vertices is the reverse of that at the north pole, so that these
    // triangles face outwards as well.
    for (int j = 0; j < columns; j++)
        AddTriangleFace(southPole, vertex(j, last), vertex((j + 1) % int(n), last));
    EndTopology();
}

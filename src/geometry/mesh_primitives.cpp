// The common base of all primitives, and the grid and the box. The round ones are in round_primitives.
#include "geometry/mesh_primitives.h"

#include <algorithm>

#include "core/persist_context.h"
#include "core/status.h"

// Setters limit the counts so that a primitive has at most about this many triangles. Streams may contain
// more, up to the second limit.
constexpr int kTriangleLimit = 10000;
// GetBuildCount clamps each count to this limit, and BeginRebuild refuses more triangles than
// this. The 64-bit type matters: two counts of 4000000 multiply to 1.6e13, which would overflow an
// int before BeginRebuild could reject it.
constexpr int64_t kBuildLimit = 4000000;

// The cast is unchecked, so the source must be a primitive, and the CopyBuildParams overrides also
// cast it to their own class. Both entities must therefore have the same concrete type.
void CZMeshPrimitive::CopyEntityDataFrom(CZEntity* source) {
    CZMeshSurface::CopyEntityDataFrom(source);
    CopyBuildParams(*static_cast<CZMeshPrimitive*>(source));
}

void CZMeshPrimitive::CopyFrom(CZEntity* source) {
    CZMeshSurface::CopyFrom(source);
    CopyBuildParams(*static_cast<CZMeshPrimitive*>(source));
}

// The triangle limit is shared between the two counts, at two triangles per cell. With an other
// count of 10, the upper limit is 10000 / 20 = 500. An other count of 0 or less is treated as 1,
// which avoids a division by zero, and atLeast wins if the quotient falls below it.
void CZMeshPrimitive::SetBuildCount(int* param, int value, int atLeast, int otherCount) {
    const int atMost = std::max(atLeast, kTriangleLimit / (2 * std::max(otherCount, 1)));
    SetBuildParam(param, std::clamp(value, atLeast, atMost));
}

int64_t CZMeshPrimitive::GetBuildCount(int count, int atLeast) {
    return std::clamp<int64_t>(count, atLeast, kBuildLimit);
}

// The old vertex data is freed before the limits are tested, so a refused rebuild leaves the mesh
// without it. After true, the caller must set the positions, add the faces and call EndTopology.
bool CZMeshPrimitive::BeginRebuild(int64_t vertexCount, int64_t triangleCount) {
    FreeVertexData();
    if (vertexCount >= 1 << 28 || triangleCount > kBuildLimit) return false;
    if (!ReserveGenerated(triangleCount) || InsertVertices(int(vertexCount), 0) != kZDone) return false;
    BeginTopology(int(triangleCount));
    return true;
}

// The corners are given counter-clockwise as seen from outside, and m_reversed is passed on so
// that the callers needn't handle the reversed case themselves.
void CZMeshPrimitive::AddQuadFace(int a, int b, int c, int d) {
    const int corners[4] = {a, b, c, d};
    AddQuad(corners, m_reversed, true);
}

void CZMeshPrimitive::AddTriangleFace(int a, int b, int c) {
    const int corners[3] = {a, b, c};
    AddTriangle(corners, m_reversed);
}

// ---- Grid

void CZMeshGrid::CopyBuildParams(const CZMeshPrimitive& source) {
    const CZMeshGrid& grid = static_cast<const CZMeshGrid&>(source);
    m_divisionsU = grid.m_divisionsU;
    m_divisionsV = grid.m_divisionsV;
    m_plane = grid.m_plane;
}

// Each row names the other count as well, because the upper limit of one depends on the current
// value of the other. Setting both can thus give different results in a different order.
const CZParamRow* CZMeshGrid::FindParam(int id) {
    using T = CZMeshGrid;
    static constexpr CZParamRow kRows[] = {
        BuildCount<&T::m_divisionsU, 1, &T::m_divisionsV>(kZParamGridDivisionsU),
        BuildCount<&T::m_divisionsV, 1, &T::m_divisionsU>(kZParamGridDivisionsV),
    };
    return ZFindParam<kRows>(id);
}

// ReadData must read the same fields in the same order: the base data, both counts, then the plane
// as a value bounded by 4.
int CZMeshGrid::WriteData(CZOStream& stream) {
    const int status = CZMeshPrimitive::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteLong(m_divisionsU);
    stream.WriteLong(m_divisionsV);
    return stream.WriteBoundedValue(4, unsigned(m_plane));
}

// The counts are stored as they come from the stream, without clamping. Rebuild passes them
// through GetBuildCount, so a zero or negative count still builds one division.
int CZMeshGrid::ReadData(CZIStream& stream) {
    int status = CZMeshPrimitive::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadLong(&m_divisionsU);
    if (!ZFailed(status)) status = stream.ReadLong(&m_divisionsV);
    return ZFailed(status) ? status : stream.ReadBoundedValue(4, &m_plane);
}

void CZMeshGrid::Rebuild() {
    if (m_plane >= kZGridNone) return;
    const int64_t u = GetBuildCount(m_divisionsU, 1), v = GetBuildCount(m_divisionsV, 1);
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    // A grid of 10 x 10 divisions needs 11 * 11 = 121 vertices and 2 * 10 * 10 = 200 triangles.
    if (!BeginRebuild((u + 1) * (v + 1), 2 * u * v)) return;

    // Row by row, always 10 units wide.
    int next = 0;
    for (int row = 0; row <= v; row++) {
        const float b = float(row * 10.0 / double(v) - 5);
        for (int column = 0; column <= u; column++) {
            const float a = float(column * 10.0 / double(u) - 5);
            // In the XZ plane b is negated so that the same corner order gives a normal along +y.
            // The XY plane gives +z and the YZ plane +x.
            const CZVector3 position = m_plane == kZGridXY   ? CZVector3(a, b, 0)
                                       : m_plane == kZGridXZ ? CZVector3(a, 0, -b)
                                                             : CZVector3(0, a, b);
            SetVertexPosition(next++, position);
        }
    }
    const int width = int(u) + 1;
    for (int row = 0; row < v; row++) {
        for (int column = 0; column < u; column++) {
            // Each row has one vertex more than it has divisions. With 10 divisions the width is
            // 11, so row 1, column 2 starts at vertex 13 and its face is 13, 14, 25, 24.
            const int corner = row * width + column;
            AddQuadFace(corner, corner + 1, corner + width + 1, corner + width);
        }
    }
    EndTopology();
}

// All faces of a generated grid share one normal, so that of the first triangle will do. A frozen
// grid no longer follows its parameters, so the base class examines it, as it does an empty one.
bool CZMeshGrid::IsPlanar(CZVector3* normal) {
    CZGeometryAccess access(this, kZGeomReadFaceNormals | kZGeomReadTopology);
    if (m_frozen || GetTriangleCount() == 0) return CZMeshPrimitive::IsPlanar(normal);
    *normal = GetFaceNormal(0);
    return true;
}

void CZMeshGrid::RegenerateNow() {
    MarkLoaded();
    Regenerate();
}

// ---- Box

void CZMeshCube::CopyBuildParams(const CZMeshPrimitive& source) {
    m_size = static_cast<const CZMeshCube&>(source).m_size;
}

const CZParamRow* CZMeshCube::FindParam(int id) {
    using T = CZMeshCube;
    static constexpr CZParamRow kRows[] = {
        BuildParam<[](T& self) -> float& { return self.m_size.x; }>(kZParamCubeSizeX),
        BuildParam<[](T& self) -> float& { return self.m_size.y; }>(kZParamCubeSizeY),
        BuildParam<[](T& self) -> float& { return self.m_size.z; }>(kZParamCubeSizeZ),
    };
    return ZFindParam<kRows>(id);
}

int CZMeshCube::WriteData(CZOStream& stream) {
    const int status = CZMeshPrimitive::WriteData(stream);
    return ZFailed(status) ? status : m_size.Write(stream);
}

int CZMeshCube::ReadData(CZIStream& stream) {
    const int status = CZMeshPrimitive::ReadData(stream);
    return ZFailed(status) ? status : m_size.Read(stream);
}

// Eight shared corners and two triangles for each of the six sides. Corner i + 4 lies straight
// behind corner i, so size (2, 4, 6) puts corner 0 at (-1, -2, 3) and corner 4 at (-1, -2, -3).
void CZMeshCube::Rebuild() {
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    if (!BeginRebuild(8, 12)) return;

    // The front corners counter-clockwise, then those behind them.
    constexpr int signs[4][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
    const CZVector3 half = m_size * 0.5f;
    for (int i = 0; i < 8; i++) {
        const int* sign = signs[i % 4];
        SetVertexPosition(i, {half.x * float(sign[0]), half.y * float(sign[1]), i < 4 ? half.z : -half.z});
    }
    // Each face lists its corners counter-clockwise as seen from outside the box. A changed order
    // would turn that side's normal inwards.
    AddQuadFace(0, 1, 2, 3);  // front
    AddQuadFace(3, 2, 6, 7);  // top
    AddQuadFace(7, 6, 5, 4);  // back
    AddQuadFace(4, 5, 1, 0);  // bottom
    AddQuadFace(1, 5, 6, 2);  // right
    AddQuadFace(4, 0, 3, 7);  // left
    EndTopology();
}

// The corners are shared by three sides, so flat shading depends on the faceted normal mode, which
// is set before the mesh is built.
void CZMeshCube::RegenerateUnlit() {
    MarkLoaded();
    SetNormalMode(kZNormalsFaceted);
    Regenerate();
}

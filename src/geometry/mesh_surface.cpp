// Accesses, attribute modes, release and copies of meshes, and points on their surface.
#include "geometry/mesh_surface.h"

#include <algorithm>

#include "core/scalar.h"
#include "core/status.h"
#include "entity/universe_mgr.h"
#include "geometry/kd_tree.h"
#include "geometry/mesh_circulators.h"
#include "geometry/mesh_topology_build.h"
#include "geometry/mesh_uv_projection.h"
#include "geometry/polygon_2d.h"
#include "material/texture_placement.h"

// Keeps the derived data of a triangle mesh in step with its vertices, triangles and modes.
// BeginAccess builds what the requested access reads and what is still marked in m_pending or
// m_renderState, and EndAccess marks what the writes made stale. The colour and texture coordinate
// setters open such accesses themselves, so the next reader rebuilds. Release functions drop
// arrays and set the same bits, while copying takes over the source's arrays together with its
// bits. Points on the surface are addressed by a location: x is the triangle number, y and z are
// the weights of its second and third corners.
CZMeshSurface::CZMeshSurface() {
    RestoreMeshDefaults();
}

CZMeshSurface::~CZMeshSurface() = default;

// These fields have no initialisers, so the constructor depends on this function. It leaves arrays
// and stale bits alone, which is why ClearCustomParams and Reset free the mesh data first.
void CZMeshSurface::RestoreMeshDefaults() {
    m_normalMode = kZNormalsSmooth;
    m_uvMode = kZUVNone;
    m_colorMode = kZColorNone;
    m_creaseAngle = 1.0471976f;  // 60 degrees
    m_smoothShading = true;
    m_useCreaseAngle = false;
    m_ownUVs = true;
    m_uvProjection = kZUVDominantAxis;
    m_uvProjectionAxis = 0;
    m_singleSided = true;
}

// ---- Accesses

void CZMeshSurface::BeginAccess(unsigned mode) {
    CZSurface::BeginAccess(mode);

    // Between BeginTopology and EndTopology, nothing can be derived.
    if (m_build) return;

    // Update the data that the access needs. Later steps use the results of earlier ones.
    constexpr unsigned drawing = kZGeomReadEdgeLines | kZGeomReadRenderVertices;
    // Texture coordinates live only in the render vertices, so even an access that just writes
    // them needs a layout to write into.
    constexpr unsigned layoutUsers =
        drawing | kZGeomReadRenderLayout | kZGeomReadNormals | kZGeomReadUVs | kZGeomWriteUVs;
    const bool smooth = m_normalMode == kZNormalsSmooth;
    const bool crease = m_normalMode == kZNormalsCrease;
    // Worked out in advance, because building the layout of a crease mesh needs face normals and
    // edge classes that the access itself may not name.
    const bool buildLayout = (mode & layoutUsers) && (m_renderState & kLayoutStale);

    // Smooth meshes draw without face normals; the other two modes need them. An access that only
    // reads texture coordinates still gets here in crease mode if the layout is stale, through the
    // last condition.
    if ((m_pending & kFaceNormalsPending) &&
        ((mode & (kZGeomReadFaceNormals | kZGeomReadNormals | kZGeomReadHardEdges | kZGeomReadEdgeLines)) ||
         ((mode & (kZGeomReadRenderVertices | kZGeomReadRenderLayout)) && !smooth) ||
         (buildLayout && crease)))
        BuildFaceNormals();
    if ((m_pending & kVertexNormalsPending) && ((mode & (kZGeomReadVertexNormals | kZGeomReadNormals)) ||
                                                ((mode & drawing) && m_normalMode != kZNormalsFaceted) ||
                                                ((mode & kZGeomReadRenderLayout) && crease)))
        BuildVertexNormals();
    if ((m_pending & kEdgeClassesPending) &&
        ((mode & (kZGeomReadNormals | kZGeomReadHardEdges | kZGeomReadEdgeLines)) ||
         ((mode & (kZGeomReadRenderVertices | kZGeomReadRenderLayout)) && crease) || (buildLayout && crease)))
        MarkCreaseEdges();

    // Data that is about to be overwritten needn't be preserved in the render vertices.
    if (mode & kZGeomWriteTopology) {
        // kContentsStale is 0x3C, the sum of the position, normal, texture coordinate and colour
        // bits 0x04, 0x08, 0x10 and 0x20, so one assignment covers them all.
        m_renderState |= kContentsStale;
    } else {
        if (mode & kZGeomWritePositions) m_renderState |= kPositionsStale | kNormalsStale;
        // An access that reads as well as writes coordinates expects to find the old ones, so they
        // must not be marked as disposable.
        if ((mode & kZGeomWriteUVs) && !(mode & kZGeomReadUVs)) m_renderState |= kUVsStale;
        if (mode & (kZGeomWriteVertexColors | kZGeomWriteFaceColors)) m_renderState |= kColorsStale;
    }
    // Runs after the stale bits are set, so that it can tell what is worth keeping. The steps
    // below test kLayoutStale again and are skipped if the layout is still stale.
    if (buildLayout) BuildRenderVertices();

    // Fill in data that is only stored in render vertices, before equal ones are merged.
    constexpr unsigned contentUsers = drawing | kZGeomReadRenderLayout;
    if ((m_pending & kAutoUVPending) && !(m_renderState & kLayoutStale) &&
        (mode & (contentUsers | kZGeomReadUVs)) && m_uvMode != kZUVNone)
        ComputeAutoUV();
    if ((m_pending & kCreaseNormalsPending) && !(m_renderState & kLayoutStale) &&
        (mode & (contentUsers | kZGeomReadNormals)) && crease)
        BuildCreaseNormals();
    // kRenderFinal keeps merged vertices from being merged again. Accesses that only concern
    // normals or texture coordinates leave them unmerged until the layout is read or the mesh is
    // drawn.
    if (!(m_renderState & (kLayoutStale | kRenderFinal)) && (mode & contentUsers)) MergeRenderVertices();
    // Only drawing pays for refreshed contents; a pure layout reader may still find stale bits set
    // afterwards.
    if ((m_renderState & kRenderFinal) && !(m_renderState & kLayoutStale) && (mode & drawing) &&
        (m_renderState & kContentsStale))
        RefreshRenderVertices();
}

// Works from the mode of the access that is still open: it first decides whether the layout
// survives the writes, then marks derived data, and lets the base class end the access last.
void CZMeshSurface::EndAccess() {
    const unsigned mode = GetAccessMode();
    const bool crease = m_normalMode == kZNormalsCrease;

    // Some writes change the number of render vertices. Corners merged in a flat area must be split when the
    // faces bend, and then stay split, so that a mesh deformed in every frame keeps its layout.
    const bool breaksAtCreases = crease && m_creaseAngle > 0 && m_creaseAngle < kZPi;
    // Unmerged faceted meshes have one render vertex per corner and one per isolated vertex, so a
    // smaller count means that corners were merged. A box of 12 triangles has 36 corners; with its
    // flat sides merged it can come down to 24, and 24 < 36 forces a split when positions change.
    const bool mergedFaces =
        IsFaceted() && !m_facesBend && GetRenderVertexCount() < GetHalfEdgeCount() + m_isolatedVertexCount;
    // Must follow the computation of mergedFaces, which reads the old flag: the first bend still
    // forces a new layout, later ones don't. Positions written before any render vertices exist
    // don't count as bending.
    if (mode & kZGeomWriteTopology)
        m_facesBend = false;
    else if ((mode & kZGeomWritePositions) && GetRenderVertexCount() > 0)
        m_facesBend = true;
    // Moving vertices can change which edges are hard only for crease angles between 0 and pi. At
    // 0 or below every corner is faceted anyway, and from pi on no two normals can differ by more
    // than the angle.
    if ((mode & (kZGeomWriteTopology | kZGeomWriteNormalMode | kZGeomWriteUVMode | kZGeomWriteFaceColors)) ||
        ((mode & kZGeomWritePositions) && (breaksAtCreases || mergedFaces)) ||
        ((mode & kZGeomWriteCreaseAngle) && crease))
        m_renderState |= kLayoutStale;

    // Mark the derived data as stale.
    if (mode & kZGeomWriteTopology) {
        m_edgeDirty |= kBackFacingDirty;
        m_pending |= kAllPending;
        m_renderState |= kContentsStale;
        ReleaseKdTree();
    }
    if (mode & kZGeomWritePositions) {
        // kAutoUVPending is left out on purpose of this list: moving vertices doesn't by itself
        // request a new projection.
        m_pending |=
            kFaceNormalsPending | kVertexNormalsPending | kCreaseNormalsPending | kEdgeClassesPending;
        m_edgeDirty |= kBackFacingDirty;
        m_renderState |= kPositionsStale | kNormalsStale;
        ReleaseKdTree();
    }
    if (mode & kZGeomWriteCreaseAngle) {
        // Edge classes depend on the angle in every normal mode, but the normals in the render
        // vertices do so only in crease mode.
        m_pending |= kCreaseNormalsPending | kEdgeClassesPending;
        if (crease) m_renderState |= kNormalsStale;
    }
    if (mode & kZGeomWriteNormalMode) {
        m_pending |= kCreaseNormalsPending | kEdgeClassesPending;
        m_renderState |= kNormalsStale;
    }
    if (mode & kZGeomWriteUVMode) {
        m_pending |= kAutoUVPending;
        m_renderState |= kUVsStale;
        // The counter tells holders of uploaded render vertices that they must upload them again.
        m_renderCount++;
    }
    // Comes after the block for the mode, so that in an access that writes both, the written
    // coordinates win: the pending and stale bits set above are cleared again.
    if (mode & kZGeomWriteUVs) {
        // Coordinates that were written replace the automatic ones.
        m_pending &= ~kAutoUVPending;
        m_renderState &= ~kUVsStale;
        m_renderCount++;
    }
    if (mode & (kZGeomWriteVertexColors | kZGeomWriteFaceColors)) m_renderState |= kColorsStale;

    CZSurface::EndAccess();
}

// ---- Colours

void CZMeshSurface::SetColorMode(int mode) {
    if (mode == m_colorMode) return;

    // Build the mesh first if that is due, since its triangles or vertices get the colours.
    CZGeometryAccess(this, kZGeomReadTopology).Close();
    // Frees by the old m_colorMode, so it must run before the new mode is stored;
    // AllocateModeColors below relies on the new one.
    FreeModeColors();
    m_renderState |= kLayoutStale;
    m_colorMode = mode;
    {
        // Naming the colour write makes EndAccess mark the colours in the render vertices as
        // stale.
        unsigned access = kZGeomWriteRenderModes | kZGeomReadTopology;
        if (mode == kZColorPerFace) access |= kZGeomWriteFaceColors;
        if (mode == kZColorPerVertex) access |= kZGeomWriteVertexColors;
        CZGeometryAccess scope(this, access);
        AllocateModeColors();
    }
    // Colours can't be kept when a mesh is rebuilt, so a generated mesh that receives them has to
    // stop being regenerated.
    if (mode != kZColorNone) FreezeIfGenerated();
}

void CZMeshSurface::FreeModeColors() {
    if (m_colorMode == kZColorPerFace) {
        if (GetTriangleCount() > 0) NotifyParamRemoved(kZParamMeshFaceColor);
        m_faceColors = {};
    } else if (m_colorMode == kZColorPerVertex) {
        FreeVertexColors();
    }
}

void CZMeshSurface::AllocateModeColors() {
    if (m_colorMode == kZColorPerFace) {
        CZColor color;
        GetMaterialColor(&color);
        // Only entries that resize adds get the material's colour; those already in the list would
        // keep theirs.
        m_faceColors.resize(size_t(GetTriangleCount()), ZColorToBytes(color));
    } else if (m_colorMode == kZColorPerVertex) {
        AllocateVertexColors();
    }
}

// Answers opaque black in other colour modes and for triangle numbers out of range.
void CZMeshSurface::GetFaceColor(int triangle, CZColor* color) const {
    const bool present =
        m_colorMode == kZColorPerFace && triangle >= 0 && size_t(triangle) < m_faceColors.size();
    *color = present ? ZColorFromBytes(m_faceColors[triangle]) : CZColor(0, 0, 0, 1);
}

// Ignores the same cases for which the getter returns black. It opens no access, so the render
// vertices follow only if the caller's access names kZGeomWriteFaceColors.
void CZMeshSurface::SetFaceColor(int triangle, const CZColor& color) {
    if (m_colorMode == kZColorPerFace && triangle >= 0 && size_t(triangle) < m_faceColors.size())
        m_faceColors[triangle] = ZColorToBytes(color);
}

// ---- Texture coordinates

void CZMeshSurface::SetUVMode(int mode) {
    if (mode == m_uvMode) return;
    m_uvMode = mode;
    // Stays open to the end of the function, so the layout is marked stale only after the flag and
    // the seams have been adjusted to the new mode.
    CZGeometryAccess access(this, kZGeomWriteRenderModes | kZGeomWriteUVMode | kZGeomReadTopology);
    if (mode == kZUVNone || mode == kZUVPerCorner) ClearUVFlag();
    if (mode == kZUVPerVertex || mode == kZUVSeams) SetUVFlag();
    // Covers the modes 0 to 2. Only kZUVSeams gives the seam bits a meaning, so they are kept just
    // for that mode.
    if (mode >= kZUVNone && mode <= kZUVPerCorner) ClearUVSeams();
    if (mode == kZUVPerCorner || mode == kZUVSeams) FreezeIfGenerated();
}

// Touches a single bit, since the lower 29 bits of the word hold the first render vertex. Nothing
// is marked stale here; the caller's access must see to the layout.
void CZMeshSurface::SetUVSeam(int vertex, bool on) {
    unsigned& word = m_vertexWords[vertex];
    word = on ? word | kZVertexUVSeam : word & ~kZVertexUVSeam;
}

// Seams belong to vertices, so switching them off for one triangle also affects every neighbour
// that shares a corner with it.
void CZMeshSurface::SetTriangleUVSeam(int triangle, bool on) {
    int vertices[3];
    GetTriangleVertices(triangle, vertices);
    for (int vertex : vertices) SetUVSeam(vertex, on);
}

void CZMeshSurface::ClearUVSeams() {
    for (unsigned& word : m_vertexWords) word &= ~kZVertexUVSeam;
}

void CZMeshSurface::GetVertexUV(int vertex, CZVector2* uv) const {
    *uv = CZVector2();
    if (vertex < 0 || vertex >= GetVertexCount() || !ZVertexFormatHasUV(m_renderFormat)) return;
    // A vertex without render vertices yields the mask itself, 536870911, which the comparison
    // with the count then rejects.
    const int r = GetFirstRenderVertex(vertex);
    if (r < GetRenderVertexCount()) *uv = *GetRenderUV(r);
}

void CZMeshSurface::SetVertexUV(int vertex, const CZVector2& uv) {
    if (vertex < 0 || vertex >= GetVertexCount() || !ZVertexFormatHasUV(m_renderFormat)) return;
    int r = GetFirstRenderVertex(vertex);
    if (r >= GetRenderVertexCount()) return;
    // The copies of a vertex follow one another. If its first render vertex is 7 and 8 and 9 are
    // continuations, 7, 8 and 9 are written and the loop stops at 10.
    do *GetRenderUV(r++) = uv;
    while (r < GetRenderVertexCount() && IsContinuation(r));
}

void CZMeshSurface::SetAutoUVProjection(int projection, int axis) {
    if (projection == kZUVOfMesh || projection == kZUVSphereMapping || KeepsUVsFor(projection, axis)) return;

    m_renderState |= kLayoutStale | kUVsStale;
    m_uvProjection = projection;
    m_uvProjectionAxis = axis;
    SetUVMode(projection == kZUVDominantAxis ? kZUVPerVertex : kZUVPerCorner);
    // Needed although SetUVMode marks the projection as pending too: that function returns early
    // when the mode stays the same, as when only the axis changes.
    m_pending |= kAutoUVPending;
}

bool CZMeshSurface::KeepsUVsFor(int projection, int axis) const {
    // The dominant axis projection fits only one pair per vertex, while the others accept any mode
    // that has coordinates.
    const bool modeFits = projection == kZUVDominantAxis ? m_uvMode == kZUVPerVertex : m_uvMode != kZUVNone;
    return projection == m_uvProjection && axis == m_uvProjectionAxis && modeFits;
}

void CZMeshSurface::ComputeAutoUV() {
    // The mode may have been changed since the projection was chosen, so it is matched to the
    // projection again before coordinates are written.
    SetUVMode(m_uvProjection == kZUVDominantAxis ? kZUVPerVertex : kZUVPerCorner);
    ZProjectUVs(this, CZUVProjection(this, m_uvProjection, m_uvProjectionAxis));
}

// ---- Topology queries

void CZMeshSurface::GetTriangleCentroid(int triangle, CZVector3* point) const {
    int v[3];
    GetTriangleVertices(triangle, v);
    *point = (m_positions[v[0]] + m_positions[v[1]] + m_positions[v[2]]) * (1.0f / 3);
}

int CZMeshSurface::FindCorner(int triangle, int vertex) const {
    int v[3];
    GetTriangleVertices(triangle, v);
    for (int k = 0; k < 3; k++)
        if (v[k] == vertex) return k;
    return -1;
}

int CZMeshSurface::CountVertexFan(int vertex) const {
    int count = 0;
    CZMeshFanCirculator fan;
    // The circulator is told whether the triangles around the vertex agree in orientation, because
    // across a seam the half-edges don't all run the same way round.
    for (fan.Begin(*this, vertex, IsSmoothVertex(vertex)); !fan.IsDone(); fan.Step()) count++;
    return count;
}

int CZMeshSurface::MergeVertices(float tolerance, int* removed, std::vector<int>* map) {
    // Renumbering vertices would leave the half-edges pointing at the wrong ones. The refusal
    // still fills in a map of each vertex to itself, such as 0, 1, 2 for three vertices, so that
    // callers can apply it regardless.
    if (m_build || GetTriangleCount() > 0) {
        *removed = 0;
        map->resize(m_positions.size());
        for (size_t i = 0; i < map->size(); i++) (*map)[i] = int(i);
        return kZFailed;
    }
    const int status = CZSurface::MergeVertices(tolerance, removed, map);
    if (*removed > 0) {
        // m_positions has already shrunk here. Without triangles there are no links to carry over,
        // so both arrays are simply refilled at the new size.
        m_vertexWords.assign(m_positions.size(), kZVertexNewWord);
        m_vertexHalfEdges.assign(m_positions.size(), -1);
    }
    return status;
}

// ---- Release

void CZMeshSurface::SetFrozen(bool on) {
    CZSurface::SetFrozen(on);
    if (on) return;

    // Drop the attributes that can't be kept when the mesh is rebuilt.
    SetColorMode(kZColorNone);
    // Neither kZColorNone nor kZUVPerVertex makes its setter call FreezeIfGenerated, so these
    // calls don't undo the unfreezing.
    if (m_uvMode == kZUVPerCorner || m_uvMode == kZUVSeams) SetUVMode(kZUVPerVertex);
}

void CZMeshSurface::ReleaseTopology() {
    m_halfEdges = {};
    m_parts = {};
    // Keeps an entry for each vertex that remains, whereas ReleaseVertexData empties the array.
    m_vertexHalfEdges.assign(m_positions.size(), -1);
    m_edgeCount = m_openEdgeCount = m_hardEdgeCount = 0;
    m_hardVertexCount = m_hardVertexCorners = m_isolatedVertexCount = 0;
    m_consistent = true;
}

void CZMeshSurface::ReleaseDerivedData() {
    ReleaseRenderData();
    m_faceNormals = {};
    m_faceColors = {};
    m_pending |= kAllPending;
}

void CZMeshSurface::ReleaseVertexData() {
    m_vertexHalfEdges = {};
    m_vertexNormals = {};
    m_vertexWords = {};
    m_pending |= kAllPending;
}

void CZMeshSurface::FreeMeshData() {
    // Must come before ReleaseTopology, after which the triangle count is 0 and the notification
    // would never be sent.
    if (m_colorMode == kZColorPerFace && GetTriangleCount() > 0) NotifyParamRemoved(kZParamMeshFaceColor);
    ReleaseTopology();
    ReleaseDerivedData();
    ReleaseVertexData();
    m_build.reset();
    FreeEdgeData();
    ReleaseKdTree();
    if (m_generatedTriangles > 0 && GetFramework())
        GetFramework()->CountGeneratedTriangles(-m_generatedTriangles);
    // Cleared so that a second release doesn't give the same triangles back to the framework
    // twice.
    m_generatedTriangles = 0;
}

// Reservations add up over several calls, and a refused one is not recorded. Without a framework
// there is no limit, and nothing to give back later.
bool CZMeshSurface::ReserveGenerated(int64_t triangles) {
    if (!GetFramework()) return true;
    if (!GetFramework()->CountGeneratedTriangles(triangles)) return false;
    m_generatedTriangles += triangles;
    return true;
}

void CZMeshSurface::FreeVertexData() {
    FreeMeshData();
    CZSurface::FreeVertexData();
}

void CZMeshSurface::Clear() {
    FreeMeshData();
    CZSurface::Clear();
}

void CZMeshSurface::ClearCustomParams() {
    FreeMeshData();
    // Follows the release because FreeMeshData reads m_colorMode to decide whether to announce the
    // loss of face colours.
    RestoreMeshDefaults();
    CZSurface::ClearCustomParams();
}

void CZMeshSurface::Reset() {
    FreeMeshData();
    // Unlike ClearCustomParams, a full reset also forgets the settings for building the tree.
    ReleaseKdTreeSettings();
    RestoreMeshDefaults();
    CZSurface::Reset();
}

// ---- Copies

void CZMeshSurface::CopyMeshData(const CZMeshSurface& source) {
    m_normalMode = source.m_normalMode;
    m_uvMode = source.m_uvMode;
    m_colorMode = source.m_colorMode;
    m_creaseAngle = source.m_creaseAngle;
    m_smoothShading = source.m_smoothShading;
    m_useCreaseAngle = source.m_useCreaseAngle;
    m_ownUVs = source.m_ownUVs;
    m_uvProjection = source.m_uvProjection;
    m_uvProjectionAxis = source.m_uvProjectionAxis;

    m_vertexHalfEdges = source.m_vertexHalfEdges;
    m_halfEdges = source.m_halfEdges;
    m_parts = source.m_parts;
    m_isolatedVertexCount = source.m_isolatedVertexCount;
    m_consistent = source.m_consistent;
    m_edgeCount = source.m_edgeCount;
    m_openEdgeCount = source.m_openEdgeCount;
    m_hardEdgeCount = source.m_hardEdgeCount;
    m_hardVertexCount = source.m_hardVertexCount;
    m_hardVertexCorners = source.m_hardVertexCorners;

    m_renderVertices = source.m_renderVertices;
    m_renderFormat = source.m_renderFormat;
    m_renderStride = source.m_renderStride;
    m_continuation = source.m_continuation;
    m_allocatedRenderCount = source.m_allocatedRenderCount;
    m_renderIndices = source.m_renderIndices;
    m_vertexWords = source.m_vertexWords;
    m_vertexNormals = source.m_vertexNormals;
    m_faceNormals = source.m_faceNormals;
    m_faceColors = source.m_faceColors;
    m_facesBend = source.m_facesBend;
    // The stale bits travel with the arrays that they describe, so the copy later derives just
    // what the source still lacked.
    m_renderState = source.m_renderState;
    m_pending = source.m_pending;
    m_lastAlpha = source.m_lastAlpha;
    m_alphaApplied = source.m_alphaApplied;
    // Counted up instead of copied: if both meshes happened to stand at 5, taking over the
    // source's number would hide the change from whoever compares it.
    m_renderCount++;
    m_indexCount++;

    // Line lists and the tree are rebuilt on demand.
    m_build.reset();
    FreeEdgeData();
    ReleaseKdTree();
}

void CZMeshSurface::CopyEntityDataFrom(CZEntity* source) {
    CZSurface::CopyEntityDataFrom(source);
    // The cast is unchecked, so the source must be a mesh. The base class has to copy its part
    // first, as CopyMeshData doesn't copy positions.
    CopyMeshData(*static_cast<CZMeshSurface*>(source));
}

void CZMeshSurface::CopyFrom(CZEntity* source) {
    ClearCustomParams();
    CopySurfaceFrom(static_cast<CZSurface*>(source));
    CopyMeshData(*static_cast<CZMeshSurface*>(source));
}

// ---- Points on the surface

void CZMeshSurface::EvaluatePoint(const CZVector3& location, CZVector3* point) {
    *point = CZVector3();
    CZGeometryAccess access(this, kZGeomReadPositions | kZGeomReadTopology);
    // The negated test also rejects NaN, and an empty mesh fails it for every x; the point then
    // stays at the origin. The weights aren't checked: (4, 0.5, 0.25) means triangle 4 with corner
    // weights 0.25, 0.5 and 0.25.
    if (!(location.x >= 0 && location.x < float(GetTriangleCount()))) return;
    int v[3];
    GetTriangleVertices(std::min(int(location.x), GetTriangleCount() - 1), v);
    const CZVector3& origin = m_positions[v[0]];
    *point = origin + (m_positions[v[1]] - origin) * location.y + (m_positions[v[2]] - origin) * location.z;
}

void CZMeshSurface::EvaluateNormal(const CZVector3& location, CZVector3* normal) {
    *normal = {0, 0, 1};
    CZGeometryAccess access(this, kZGeomReadFaceNormals | kZGeomReadTopology);
    // The normal is that of the flat triangle, whatever y and z are. Outside the range it stays
    // (0, 0, 1).
    if (location.x >= 0 && location.x < float(GetTriangleCount()))
        *normal = m_faceNormals[std::min(int(location.x), GetTriangleCount() - 1)];
}

void CZMeshSurface::GetPointAndNormalAtLocation(const CZVector3& location, CZVector3* point,
                                                CZVector3* normal) {
    EvaluatePoint(location, point);
    EvaluateNormal(location, normal);
}

void CZMeshSurface::FindNearestLocation(const CZVector3& point, CZVector3* location) {
    CZGeometryAccess access(this, kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadTopology);
    *location = {-1, 0, 0};
    // A squared distance. The 1 merely lets the loop start; while location->x is negative no
    // comparison uses it, so the first triangle is taken at any distance.
    float best = 1;
    for (int t = 0; t < GetTriangleCount() && best > 0; t++) {
        int v[3];
        GetTriangleVertices(t, v);

        // Skip the many triangles whose planes are already too far away.
        const float height = m_faceNormals[t].Dot(point - m_positions[v[0]]);
        // No point of a triangle is nearer than its plane: with a best of 4, a height of 3 gives 9
        // and the triangle is skipped. One without area has a zero normal and hence height 0, so
        // it always gets the full test.
        if (location->x >= 0 && height * height >= best) continue;
        float weights[3] = {};
        const float distance = ZNearestPointOnTriangleSquared(point, m_positions[v[0]], m_positions[v[1]],
                                                              m_positions[v[2]], m_faceNormals[t], weights);
        // At equal distances the triangle with the lower number stays.
        if (location->x >= 0 && !(distance < best)) continue;
        best = distance;
        *location = {float(t), weights[1], weights[2]};
    }
}

bool CZMeshSurface::IsPlanar(CZVector3* normal) {
    CZGeometryAccess access(this, kZGeomReadFaceNormals | kZGeomReadTopology);
    bool planar = true;
    CZVector3 sum;
    // An empty mesh skips the loop and counts as planar. Normals that cancel out, as those of a
    // box do, leave a zero sum that can't be normalised, hence the fallback to (0, 0, 1).
    for (const CZVector3& n : m_faceNormals) {
        planar &= n.NearlyEquals(m_faceNormals[0], 0.000001f);
        sum += n;
    }
    *normal = sum.IsZero() ? CZVector3(0, 0, 1) : sum;
    normal->Normalize();
    return planar;
}

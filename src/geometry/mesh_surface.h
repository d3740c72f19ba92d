// The triangle mesh: the form in which every drawable surface of a scene exists.
//
// On top of its vertices a mesh keeps the half-edges of its triangles and the modes that decide how it is
// shaded. Everything else is derived on access: normals, hard edges, the render vertices (one vertex for
// every different normal, texture coordinate or colour), line lists for outlines and a tree for ray queries.
//
// A mesh is built between BeginTopology and EndTopology: insert the vertices, then add triangles, quads and
// polygons. EndTopology repairs and orients the surface, and optimises the order for graphics cards, so
// vertex and triangle numbers change.
//
//     CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
//     mesh->InsertVertices(4, 0);                    // and set their positions
//     mesh->BeginTopology(2);
//     mesh->AddQuad(corners, false, true);
//     mesh->EndTopology(&vertexMap, &triangleMap, &splits, nullptr, true);
//
// The work is spread over several sources: mesh_surface (parameters, modes, copies), mesh_topology and
// vertex_cache_order (building), mesh_shading and mesh_render_vertices (normals and render vertices),
// mesh_stream (the record), mesh_ray_queries, mesh_edge_buffers and mesh_uv_projection.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "entity/entity_addr.h"
#include "geometry/index_buffer.h"
#include "geometry/surface.h"
#include "geometry/vertex_format.h"

class CZLocalFrame;
class CZKdTree;
class CZKdTreeBuildBuffers;
class CZKdTreeTraversalState;
class CZUVProjection;
struct CZHitAttributes;
struct CZKdTreeParams;
struct CZMeshTopologyBuild;
struct CZRTPixelHit;
struct CZRTRay;
struct CZVertexArrayLayout;

// Parameters of a mesh, besides those of geometries and surfaces.
constexpr int kZParamMeshTriangleCount = 10305000;
constexpr int kZParamMeshSmoothShading = 10305001;
constexpr int kZParamMeshUseCreaseAngle = 10305002;
constexpr int kZParamMeshCreaseAngle = 10305003;
constexpr int kZParamMeshColorMode = 10305004;
constexpr int kZParamMeshFaceColor = 10305005;  // of one triangle
constexpr int kZParamMeshUVMode = 10305007;
constexpr int kZParamMeshUnused = 10305009;  // has no value
constexpr int kZParamMeshVertexCount2 = 10305013;
constexpr int kZParamMeshTriangleCount2 = 10305014;
constexpr int kZParamMeshZero = 10305015;  // always 0
constexpr int kZParamMeshEdgeCount = 10305016;
constexpr int kZParamMeshPartCount = 10305017;
constexpr int kZParamMeshClosed = 10305018;
constexpr int kZParamMeshConsistent = 10305019;

enum EZNormalMode : int {
    kZNormalsFaceted = 0,  // one normal a triangle
    kZNormalsSmooth = 1,   // one a vertex
    kZNormalsCrease = 2,   // one a vertex, broken at edges sharper than the crease angle
};

enum EZUVMode : int {
    kZUVNone = 0,
    kZUVPerVertex = 1,
    kZUVPerCorner = 2,
    kZUVSeams = 3,  // one pair a vertex, but at seam vertices one pair a triangle corner
};

enum EZMeshColorMode : int {
    kZColorNone = 0,
    kZColorPerFace = 1,
    kZColorPerVertex = 2,
};

// Twins of half-edges that have no triangle on their other side. Test twin < 0.
constexpr int kZTwinOpen = -2;
constexpr int kZTwinNonManifold = -3;  // shared by more than two triangles; only while a build is open

// One side of an edge. Half-edge 3t + k runs from corner k to corner k + 1 of triangle t and stores the
// vertex where it ends, so the corners 0, 1 and 2 of t are the ends of 3t + 2, 3t and 3t + 1.
struct CZHalfEdge {
    static constexpr unsigned kVertexMask = 0x0FFFFFFF;
    static constexpr unsigned kSeam = 0x10000000;      // the two triangles disagree in orientation
    static constexpr unsigned kInternal = 0x20000000;  // the diagonal of a quad or polygon
    static constexpr unsigned kHard = 0x40000000;
    static constexpr unsigned kMark = 0x80000000;  // scratch of walks, clear between them

    unsigned word = 0;
    int twin = kZTwinOpen;

    int GetVertex() const { return int(word & kVertexMask); }
    void SetVertex(int vertex) { word = (word & ~kVertexMask) | unsigned(vertex); }
    bool Has(unsigned flags) const { return (word & flags) != 0; }
};

constexpr int ZNextHalfEdge(int h) {
    return h % 3 == 2 ? h - 2 : h + 1;
}
constexpr int ZPrevHalfEdge(int h) {
    return h % 3 == 0 ? h + 2 : h - 1;
}

// A mesh's data for each vertex, besides its position.
constexpr unsigned kZVertexRenderMask = 0x1FFFFFFF;  // its first render vertex; all ones for none
constexpr unsigned kZVertexUVSeam = 0x20000000;      // its corners have differing texture coordinates
constexpr unsigned kZVertexConsistent = 0x40000000;  // it lies on no orientation seam
constexpr unsigned kZVertexHard = 0x80000000;        // it lies on a hard edge
constexpr unsigned kZVertexNewWord = kZVertexRenderMask | kZVertexConsistent;

// A group of connected triangles.
struct CZMeshPart {
    int seedTriangle = 0;
    int triangleCount = 0;
    int vertexCount = 0;
    bool closed = true;
    bool consistent = true;
};

// A vertex at which several fans of triangles met, and its copies for all fans but the first.
struct CZVertexSplit {
    int vertex = 0;
    std::vector<int> copies;
};

// The view onto a mesh, in the mesh's own frame.
struct CZMeshView {
    CZVector3 eye{0, 0, 0};
    CZVector3 towardsViewer{0, 0, 1};  // in parallel views
    bool isParallel = false;
    bool isTwoSided = false;  // back faces show

    bool IsSamePlace(const CZMeshView& other) const {
        return isParallel == other.isParallel && eye.Equals(other.eye) &&
               towardsViewer.Equals(other.towardsViewer);
    }
};

class CZMeshSurface : public CZTabledClass<CZMeshSurface, CZSurface, kZClassMeshSurface, kZTagMeshSurface> {
public:
    CZMeshSurface();
    ~CZMeshSurface() override;

    void Reset() override;
    bool IsCopyable() const override { return true; }
    void CopyEntityDataFrom(CZEntity* source) override;
    void CopyFrom(CZEntity* source) override;

    static const CZParamRow* FindParam(int id);
    int GetParamElementCount(int id) const override;
    void GetParamVct2At(int id, int element, int qualifier, CZVector2* value) override;
    void SetParamVct2At(int id, int element, int qualifier, const CZVector2& value) override;
    void GetParamColorAt(int id, int element, int qualifier, CZColor* value) override;
    void SetParamColorAt(int id, int element, int qualifier, const CZColor& value) override;
    void ClearCustomParams() override;

    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) override;
    int ReadModeData(CZIStream& stream, int mode) override;

    int DuplicateVertex(int vertex, int count, std::vector<int>* copies) override;
    // Refuses a mesh that has triangles.
    int MergeVertices(float tolerance, int* removed, std::vector<int>* map) override;
    void BeginAccess(unsigned mode) override;
    void EndAccess() override;
    void SetFrozen(bool on) override;
    void Clear() override;
    int InsertVertices(int count, int index) override;
    void FreeVertexData() override;

    void EvaluatePoint(const CZVector3& location, CZVector3* point) override;
    void EvaluateNormal(const CZVector3& location, CZVector3* normal) override;
    void GetPointAndNormalAtLocation(const CZVector3& location, CZVector3* point, CZVector3* normal) override;
    void FindNearestLocation(const CZVector3& point, CZVector3* location) override;

    // Whether all triangles lie in one plane, and its normal.
    virtual bool IsPlanar(CZVector3* normal);

    // ---- Building.

    // Triangles may be added to existing ones. Does nothing while a build is already open.
    void BeginTopology(int expectedTriangles);
    // For meshes that build themselves from parameters: call before allocating memory. Returns false when the
    // scene's generated meshes would have too many triangles in total. The triangles count until the mesh is
    // emptied.
    bool ReserveGenerated(int64_t triangles);
    // Returns kZDone, or -1 for invalid or equal corners and for a triangle that already exists. flip
    // reverses its orientation.
    int AddTriangle(const int corners[3], bool flip);
    // These return the number of added triangles. The optional lists are a texture coordinate for each given
    // corner, whether each triangle was added, and the coordinates of each triangle's corners.
    int AddQuad(const int corners[4], bool flip, bool keepFirstDiagonal, const CZVector2* cornerUVs = nullptr,
                std::vector<bool>* added = nullptr, std::vector<CZVector2>* triangleUVs = nullptr);
    int AddConvexPolygon(const int* corners, int count, bool flip, const CZVector2* cornerUVs = nullptr,
                         std::vector<bool>* added = nullptr, std::vector<CZVector2>* triangleUVs = nullptr);
    // A plane polygon of any outline, seen along the normal.
    int AddPolygon(const int* corners, int count, const CZVector3& normal, bool flip,
                   const CZVector2* cornerUVs = nullptr, std::vector<bool>* added = nullptr,
                   std::vector<CZVector2>* triangleUVs = nullptr);
    // The maps give the new number of every vertex and triangle; flipped, if given, marks the triangles whose
    // orientation was reversed. Returns kZNothingToDo when no build is open.
    int EndTopology(std::vector<int>* vertexMap, std::vector<int>* triangleMap,
                    std::vector<CZVertexSplit>* splits, std::vector<bool>* flipped, bool optimise);
    // For builders that don't need the maps.
    int EndTopology();

    // ---- Shading.

    int GetNormalMode() const { return m_normalMode; }
    void SetNormalMode(int mode);
    void SetSmoothShading(bool on);
    void SetUseCreaseAngle(bool on);
    bool HasNormals() const { return m_smoothShading; }
    bool HasSmoothNormals() const { return m_useCreaseAngle; }
    float GetCreaseAngle() const { return m_creaseAngle; }
    void SetCreaseAngle(float radians);
    // Whether none of the edges are hard, all of them, or some. At most one is set.
    void GetCreaseState(bool* noneHard, bool* allHard, bool* someHard);
    int GetHardEdgeCount() const { return m_hardEdgeCount; }
    int GetHardVertexCount() const { return m_hardVertexCount; }      // vertices on hard edges
    int GetHardVertexCorners() const { return m_hardVertexCorners; }  // and the triangle corners at them

    int GetColorMode() const { return m_colorMode; }
    void SetColorMode(int mode);
    void GetFaceColor(int triangle, CZColor* color) const;
    void SetFaceColor(int triangle, const CZColor& color);

    // ---- Texture coordinates. They live in the render vertices only.

    int GetUVMode() const { return m_uvMode; }
    void SetUVMode(int mode);
    // Projections are computed by the next access that needs the coordinates.
    void SetAutoUVProjection(int projection, int axis);
    // Whether the mesh keeps its present coordinates when it is given this projection.
    bool KeepsUVsFor(int projection, int axis) const;
    int GetUVProjectionAxis() const { return m_uvProjectionAxis; }
    void ComputeAutoUV();
    // Coordinates of the mesh's own are stored with it, projected ones are computed again.
    bool HasOwnUVs() const { return m_ownUVs; }
    void SetOwnUVs(bool on) { m_ownUVs = on; }
    // The setter writes to all render vertices made from a vertex. Without texture coordinates in the render
    // vertices, the getter returns (0, 0), and the setter does nothing.
    void GetVertexUV(int vertex, CZVector2* uv) const;
    void SetVertexUV(int vertex, const CZVector2& uv);
    // Direct access, for render formats with texture coordinates.
    CZVector2* GetRenderUV(int renderVertex) {
        return reinterpret_cast<CZVector2*>(GetRenderVertex(renderVertex) + kZVertexUVOffset);
    }
    const CZVector2* GetRenderUV(int renderVertex) const {
        return reinterpret_cast<const CZVector2*>(GetRenderVertex(renderVertex) + kZVertexUVOffset);
    }
    CZVector2* GetVertexRenderUV(int vertex) { return GetRenderUV(GetFirstRenderVertex(vertex)); }
    bool IsUVSeamVertex(int vertex) const { return (m_vertexWords[vertex] & kZVertexUVSeam) != 0; }
    void SetUVSeam(int vertex, bool on);
    void SetTriangleUVSeam(int triangle, bool on);
    void ClearUVSeams();

    // ---- Topology. Open a kZGeomReadTopology access first.

    int GetTriangleCount() const { return int(m_halfEdges.size()) / 3; }
    void GetTriangleVertices(int triangle, int vertices[3]) const {
        const CZHalfEdge* edges = &m_halfEdges[size_t(triangle) * 3];
        vertices[0] = edges[2].GetVertex();
        vertices[1] = edges[0].GetVertex();
        vertices[2] = edges[1].GetVertex();
    }
    void GetTriangleCentroid(int triangle, CZVector3* point) const;
    // The corner of the triangle at a vertex; -1 for none.
    int FindCorner(int triangle, int vertex) const;
    int GetHalfEdgeCount() const { return int(m_halfEdges.size()); }
    const CZHalfEdge* GetHalfEdges() const { return m_halfEdges.data(); }
    const CZHalfEdge& GetHalfEdge(int halfEdge) const { return m_halfEdges[halfEdge]; }
    // A half-edge that starts at the vertex; -1 for a vertex without triangles.
    int GetVertexHalfEdge(int vertex) const { return m_vertexHalfEdges[vertex]; }
    unsigned GetVertexWord(int vertex) const { return m_vertexWords[vertex]; }
    bool IsHardVertex(int vertex) const { return (m_vertexWords[vertex] & kZVertexHard) != 0; }
    // Whether the triangles around the vertex agree in orientation.
    bool IsSmoothVertex(int vertex) const {
        return m_consistent || (m_vertexWords[vertex] & kZVertexConsistent) != 0;
    }
    int CountVertexFan(int vertex) const;  // triangles around a vertex
    int GetPartCount() const { return int(m_parts.size()); }
    const CZMeshPart& GetPart(int part) const { return m_parts[part]; }
    int GetEdgeCount() const { return m_edgeCount; }
    int GetOpenEdgeCount() const { return m_openEdgeCount; }
    int GetIsolatedVertexCount() const { return m_isolatedVertexCount; }  // they are numbered last
    bool IsClosed() const { return m_edgeCount > 0 && m_openEdgeCount == 0; }
    bool IsConsistent() const { return m_consistent; }

    // ---- Derived data. Open an access that names it first.

    const CZVector3& GetFaceNormal(int triangle) const { return m_faceNormals[triangle]; }
    // The half of a quad that has no area, as at the tip of a turned thing, has no normal. In outlines, it
    // faces as the other half does: otherwise they would run along its sides.
    const CZVector3& GetOutlineNormal(int triangle) const {
        if (m_faceNormals[triangle].IsZero()) {
            for (int h = 3 * triangle; h < 3 * triangle + 3; h++) {
                const CZHalfEdge& edge = m_halfEdges[h];
                if (edge.Has(CZHalfEdge::kInternal) && edge.twin >= 0) return m_faceNormals[edge.twin / 3];
            }
        }
        return m_faceNormals[triangle];
    }
    // Whether an edge has no length, as on the axis of a turned thing. Thick outlines would put a dot there.
    bool IsPoint(int halfEdge) const {
        return m_positions[m_halfEdges[halfEdge].GetVertex()].Equals(
            m_positions[m_halfEdges[ZPrevHalfEdge(halfEdge)].GetVertex()]);
    }
    // Whether an edge can be part of the outline. Of the diagonals, only that of a bent quad can: larger
    // polygons are flat, but may contain slivers that face anywhere.
    bool CanBeOutline(int halfEdge) const;
    const CZVector3* GetVertexNormals() const { return m_vertexNormals.data(); }
    // Works at any time, during a build too.
    void ComputeFaceNormal(int triangle, CZVector3* normal) const;

    int GetRenderVertexCount() const { return int(m_continuation.size()); }
    int GetRenderFormat() const { return m_renderFormat; }
    int GetRenderStride() const { return m_renderStride; }
    uint8_t* GetRenderVertex(int renderVertex) {
        return m_renderVertices.data() + size_t(renderVertex) * m_renderStride;
    }
    const uint8_t* GetRenderVertex(int renderVertex) const {
        return m_renderVertices.data() + size_t(renderVertex) * m_renderStride;
    }
    const CZVector3& GetRenderPosition(int renderVertex) const {
        return *reinterpret_cast<const CZVector3*>(GetRenderVertex(renderVertex));
    }
    const CZVector3& GetRenderNormal(int renderVertex) const {
        return *reinterpret_cast<const CZVector3*>(GetRenderVertex(renderVertex) + kZVertexNormalOffset);
    }
    // The render vertices of the three corners of each triangle.
    const unsigned* GetRenderIndices() const { return m_renderIndices.data(); }
    // The first render vertex made from a vertex; the others follow directly after it.
    int GetFirstRenderVertex(int vertex) const { return int(m_vertexWords[vertex] & kZVertexRenderMask); }
    // True when the render vertex belongs to the same vertex as the one before it.
    bool IsContinuation(int renderVertex) const { return m_continuation[renderVertex] != 0; }
    // These change whenever the render vertices, or the render indices, must be uploaded again.
    int GetRenderChangeCount() const { return m_renderCount; }
    int GetIndexChangeCount() const { return m_indexCount; }
    void SetVertexAlpha(float alpha);
    // Diagnostics.
    bool CheckRenderData() const;
    bool IsRenderDataReady() const;

    // ---- For renderers. The counter of a view is set even when the view is empty.

    void GetPositionLayout(CZVertexArrayLayout* layout) const;
    // With colours, all vertices get the given alpha first.
    void GetRenderLayout(bool colors, float alpha, CZVertexArrayLayout* layout);

    void GetTriangleIndexBuffer(CZIndexBufferView* view) const;
    // All edges except the diagonals inside quads and polygons; optionally with the number of lines in each
    // part.
    void GetWireframeLines(CZIndexBufferView* view, std::vector<int>* partLineCounts = nullptr);
    void GetCreaseEdgeLines(CZIndexBufferView* view);
    // Hard edges whose two triangles face the camera, and the edges of the outline.
    void GetVisibleCreaseEdgeLines(const CZMeshView& from, CZIndexBufferView* view);
    void GetSilhouetteEdgeLines(const CZMeshView& from, CZIndexBufferView* view);
    // Two vertices per edge, from which the graphics card finds the outline itself. Rebuilt on every call.
    void GetSilhouetteEdgeVertices(CZVertexArrayLayout* layout, int* edgeCount);
    void UpdateBackFacing(const CZMeshView& from);
    void FreeEdgeData();

    // ---- Ray queries, in the mesh's own frame. Open an access for positions, face normals and render
    // vertices first. The ray's side mode decides which faces of a single-sided mesh are hit.

    // Sets the parameters for building the mesh's tree, and optionally builds it now. Workers may prepare
    // different meshes in parallel.
    void PrepareKdTree(bool buildNow, const CZKdTreeParams* params, CZKdTreeBuildBuffers* buffers);
    void ReleaseKdTree();
    void ReleaseKdTreeSettings();
    const CZKdTree* GetKdTree() const { return m_kdTree.get(); }

    // IntersectRay finds the closest hit, which shortens the ray; IntersectShadowRay finds any hit. Workers
    // pass their traversal state. Queries without one come from the user interface, and build a missing tree
    // first.
    bool IntersectRay(CZRTRay* ray, CZRTPixelHit* hit, CZKdTreeTraversalState* state = nullptr);
    // Without a record for the hit, the ray keeps its length.
    bool IntersectShadowRay(CZRTRay* ray, CZKdTreeTraversalState* state = nullptr,
                            CZRTPixelHit* hit = nullptr);
    // Tests the triangle that the hit record names.
    bool IntersectRayTriangle(CZRTRay* ray, CZRTPixelHit* hit) const;

    // The attributes of a hit in world coordinates. The ray may be null; two-sided meshes turn their normals
    // towards it. A projection replaces the mesh's own texture coordinates. Picking needs only one normal.
    void GetHitAttributes(const CZRTPixelHit& hit, const CZRTRay* ray, bool uvs, bool derivatives,
                          const CZLocalFrame* state, CZHitAttributes* attributes,
                          const CZUVProjection* projection = nullptr) const;
    void GetPickAttributes(const CZRTPixelHit& hit, const CZRTRay* ray, bool uvs, bool derivatives,
                           const CZLocalFrame* state, CZHitAttributes* attributes) const;

    // The first returns the area seen from a direction. The second returns the total area; its table gives,
    // for each triangle, the share of the area up to and including it.
    float ComputeProjectedArea(const CZLocalFrame* state, const CZVector3& direction) const;
    float ComputeAreaTable(const CZLocalFrame* state, std::vector<float>* table) const;

    // ---- Derivation and release, called by accesses and by builders.

    void BuildFaceNormals();
    void BuildVertexNormals();
    void MarkCreaseEdges();
    void BuildCreaseNormals();
    void BuildRenderVertices();
    void MergeRenderVertices();
    void RefreshRenderVertices();
    int ChooseVertexFormat() const;  // an EZVertexFormat

    void ReleaseTopology();
    void ReleaseRenderData();
    void ReleaseDerivedData();
    void ReleaseVertexData();
    void FreeMeshData();
    void CopyMeshData(const CZMeshSurface& source);

protected:
    friend class CZKdTree;

    // Stale parts of the render vertices.
    enum ERenderState : uint8_t {
        kLayoutStale = 0x01,
        kRenderFinal = 0x02,  // merged
        kPositionsStale = 0x04,
        kNormalsStale = 0x08,
        kUVsStale = 0x10,
        kColorsStale = 0x20,
        kContentsStale = 0x3C,
    };
    // Other stale data.
    enum EPending : uint8_t {
        kFaceNormalsPending = 0x01,
        kVertexNormalsPending = 0x02,
        kCreaseNormalsPending = 0x04,
        kEdgeClassesPending = 0x08,
        kAutoUVPending = 0x20,
        kAllPending = 0x2F,
    };
    // Stale line lists.
    enum EEdgeDirty : uint8_t {
        kWireframeDirty = 0x02,
        kCreaseLinesDirty = 0x04,
        kVisibleCreasesDirty = 0x08,
        kSilhouettesDirty = 0x10,
        kBackFacingDirty = 0x20,
        kSilhouettesTwoSided = 0x40,  // the mode that they were built for
        kAllLinesDirty = 0x1F,
        kAllEdgesDirty = 0x3F,
    };

    // Sets every mode and flag as in a new mesh.
    void RestoreMeshDefaults();
    void AllocateModeColors();
    void FreeModeColors();

    // Normals, in mesh_shading.
    void ComputeVertexNormal(int vertex);
    void AddCornerNormal(int vertex, int triangle, bool negate, CZVector3* sum) const;

    // Render vertices, in mesh_render_vertices.
    bool CornerSplits(int vertex) const;
    // Every corner shows the normal of its triangle.
    bool IsFaceted() const {
        return m_normalMode == kZNormalsFaceted || (m_normalMode == kZNormalsCrease && m_creaseAngle <= 0);
    }
    void CarryOverRenderVertices(const std::vector<unsigned>& newIndices, int newFormat,
                                 std::vector<uint8_t>* newVertices) const;
    int CountRenderVertices(int vertex) const;
    bool HasCornerUVs() const;
    std::vector<uint8_t> FindMergingVertices() const;
    void ShareCornerUVs(const std::vector<uint8_t>& merges);
    void RemoveMergedRenderVertices(const std::vector<uint8_t>& merges);

    // Building, in mesh_topology and vertex_cache_order.
    bool HasTriangle(const int corners[3], const int edges[3]) const;
    void RebuildVertexFans();
    void PairNonManifoldEdges();
    void FindVerticesWithSeveralFans();
    int SplitVertices(std::vector<CZVertexSplit>* splits);
    int GrowPart(CZMeshPart* part, std::vector<bool>* flipped);
    void GrowParts(std::vector<bool>* flipped);
    void ReverseTriangle(int triangle);
    bool ShouldReversePart(const int* triangles, int triangleCount, const int* vertices, int vertexCount,
                           int reversedCount) const;
    void OrderTrianglesForCache(bool smallCache, std::vector<int>* order) const;
    void OrderTrianglesByFans(int cacheSize, std::vector<int>* order) const;
    void OrderVerticesByFirstUse(const std::vector<int>& order, std::vector<int>* vertexOrder,
                                 std::vector<int>* vertexMap, int* isolatedCount) const;
    void ApplyTopologyOrder(const std::vector<int>& order, const std::vector<int>& triangleMap,
                            const std::vector<int>& vertexOrder, const std::vector<int>& vertexMap,
                            std::vector<CZVertexSplit>* splits, std::vector<bool>* flipped);

    // The record, in mesh_stream and, for old streams, mesh_legacy_stream.
    int WriteMeshFields(CZOStream& stream);
    int ReadMeshFields(CZIStream& stream);
    int WritePackedMesh(CZOStream& stream);
    int ReadPackedMesh(CZIStream& stream);
    int ReadParts(CZIStream& stream, int vertexCode, int triangleCode, int* triangleCount);
    int ReadHalfEdges(CZIStream& stream, int count, int edgeCode);
    int ReadRenderLayout(CZIStream& stream, int vertexCode, int triangleCount, std::vector<int>* vertexOf);
    int ReadCorners(CZIStream& stream, int vertexCode, int triangleCount, const std::vector<int>& vertexOf);
    bool CompleteTopology();
    bool HasStoredUVs() const;
    int WriteUVs(CZOStream& stream) const;
    int ReadUVs(CZIStream& stream);
    int CheckModes(CZIStream& stream);
    int ReadLegacyFields(CZIStream& stream, const std::vector<CZVector2>& vertexUVs);
    int ReadLegacyFaceLists(CZIStream& stream, const std::vector<CZVector2>& vertexUVs);

    // Line lists, in mesh_edge_buffers.
    bool CanMakeLines(uint8_t pending) const;
    void AddEdgeLine(CZIndexBuffer* lines, int halfEdge) const;

    // Ray queries, in mesh_ray_queries.
    void BuildKdTree(CZKdTreeBuildBuffers* buffers);
    void BuildMissingKdTree();
    bool CanHit(const CZRTRay& ray, int triangle) const;
    bool TestTriangle(CZRTRay* ray, int triangle, CZRTPixelHit* hit) const;
    bool IntersectTriangles(CZRTRay* ray, bool anyHit, CZRTPixelHit* hit) const;
    void GetHitSurface(const CZRTPixelHit& hit, bool uvs, bool derivatives, const CZLocalFrame* state,
                       const CZUVProjection* projection, CZHitAttributes* attributes) const;
    float GetWorldArea(const CZLocalFrame* state, int triangle) const;

    // Stores a value that the mesh is built from, so that the next read access rebuilds it. A stand-in also
    // keeps the old value, which is restored if the content turns out to be frozen.
    template <class T>
    void SetBuildParam(T* param, T value) {
        if (IsStandIn()) m_replacedParams.try_emplace(param, [param, old = *param] { *param = old; });
        CZGeometryAccess access(this, kZGeomWriteBuildInputs);
        *param = value;
    }
    // A table row for such a value. Setting an equal value rebuilds nothing.
    template <auto param, auto limit = std::identity()>
    static constexpr CZParamRow BuildParam(int id) {
        constexpr auto set = [](auto& mesh, const auto& given) {
            auto value = limit(given);
            if constexpr (requires { value == mesh.*param; }) {
                if (value == mesh.*param) return;
            } else if (value.Equals(mesh.*param)) {
                return;
            }
            mesh.SetBuildParam(&(mesh.*param), value);
        };
        return ZParam<param, set>(id).template SettableIf<&CZMeshSurface::TakesBuildInputs>();
    }

    int m_normalMode;
    int m_uvMode;
    int m_colorMode;
    float m_creaseAngle;
    bool m_smoothShading;
    bool m_useCreaseAngle;
    bool m_ownUVs;
    int m_uvProjection;
    int m_uvProjectionAxis;
    // Settings made while the mesh was a stand-in.
    struct WantedShading {
        std::optional<bool> smooth;
        std::optional<bool> useCreaseAngle;
        std::optional<float> creaseAngle;
    } m_wantedShading;
    std::map<void*, std::function<void()>> m_replacedParams;  // to restore the old value of each

    std::vector<int> m_vertexHalfEdges;   // one that starts at each vertex, -1 for none
    std::vector<CZHalfEdge> m_halfEdges;  // three a triangle
    std::vector<CZMeshPart> m_parts;
    int m_isolatedVertexCount = 0;
    bool m_consistent = true;
    int m_edgeCount = 0;
    int m_openEdgeCount = 0;
    int m_hardEdgeCount = 0;
    int m_hardVertexCount = 0;
    int m_hardVertexCorners = 0;
    std::unique_ptr<CZMeshTopologyBuild> m_build;  // while a build is open

    std::vector<uint8_t> m_renderVertices;
    int m_renderFormat = kZVertexFormatNone;
    int m_renderStride = 0;
    std::vector<uint8_t> m_continuation;  // one a render vertex
    int m_allocatedRenderCount = 0;
    std::vector<unsigned> m_renderIndices;  // three a triangle
    std::vector<unsigned> m_vertexWords;
    int m_renderCount = 0;
    int m_indexCount = 0;
    std::vector<CZVector3> m_vertexNormals;
    std::vector<CZVector3> m_faceNormals;
    std::vector<CZColorBytes> m_faceColors;
    bool m_facesBend = false;  // positions were written since the mesh was built
    uint8_t m_renderState = kLayoutStale | kContentsStale;
    uint8_t m_pending = kAllPending;
    float m_lastAlpha = -1;  // the alpha last written into the render vertices
    bool m_alphaApplied = false;

    std::vector<CZVector3> m_silhouetteVertices;
    std::unique_ptr<CZIndexBuffer> m_wireframeLines;
    std::vector<int> m_partLineCounts;
    std::unique_ptr<CZIndexBuffer> m_creaseLines;
    std::unique_ptr<CZIndexBuffer> m_visibleCreaseLines;
    std::unique_ptr<CZIndexBuffer> m_silhouetteLines;
    std::vector<uint8_t> m_backFacing;  // one a triangle
    int m_wireframeCount = 0;
    int m_creaseLineCount = 0;
    int m_silhouetteCount = 0;
    CZMeshView m_backFacingFrom;
    uint8_t m_edgeDirty = kAllEdgesDirty;

    int64_t m_generatedTriangles = 0;  // as counted by the framework
    std::unique_ptr<CZKdTree> m_kdTree;
    std::unique_ptr<const CZKdTreeParams> m_kdTreeParams;
};

// Vertices that scene objects share, and the rules for accessing them.
//
// Code that reads or writes the data of a geometry must open an access first. CZGeometryAccess does so, given
// the bits of the data that is read or written, and closes the access at the end of its scope. Opening an
// access for reading rebuilds a parametric geometry whose inputs have changed; closing one that wrote bumps
// the change counters that drawing, deformers and trees compare with the values they saw last.
//
//     CZGeometryAccess access(geometry, kZGeomReadPositions);
//     for (int i = 0; i < geometry->GetVertexCount(); i++) ... geometry->GetPosition(i) ...
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/box.h"
#include "core/color.h"
#include "core/vectors.h"
#include "entity/data_map.h"
#include "entity/param_table.h"

class CZCameraOptions;
class CZMaterial;
class CZObject;
class CZPersistContext;
class IZGraphPort3D;

enum EZGeomAccess : unsigned {
    // Reading. Any of these carries out a pending rebuild.
    kZGeomReadPositions = 0x00000001,
    kZGeomReadVertexNormals = 0x00000002,
    kZGeomReadFaceNormals = 0x00000004,
    kZGeomReadNormals = 0x00000008,  // all of them, and the edge classes
    kZGeomReadHardEdges = 0x00000010,
    kZGeomReadTopology = 0x00001000,  // including all counts
    kZGeomReadVertexColors = 0x00010000,
    kZGeomReadUVs = 0x00020000,
    kZGeomReadFaceColors = 0x00040000,
    kZGeomReadMask = 0x0007101F,

    // For meshes only.
    kZGeomReadEdgeLines = 0x00002000,
    kZGeomReadRenderLayout = 0x00004000,
    kZGeomReadRenderVertices = 0x00080000,

    // Writing. Closing the access counts the change.
    kZGeomWritePositions = 0x00000100,
    kZGeomWriteTopology = 0x00008000,
    kZGeomWriteVertexColors = 0x00100000,
    kZGeomWriteUVs = 0x00200000,
    kZGeomWriteUVMode = 0x00400000,
    kZGeomWriteFaceColors = 0x00800000,
    kZGeomWriteCreaseAngle = 0x10000000,
    kZGeomWriteBuildInputs = 0x20000000,
    kZGeomWriteRenderModes = 0x40000000,
    kZGeomWriteNormalMode = 0x80000000,
    kZGeomWriteMask = 0xF0F08100,
};

// Parameters of every geometry.
constexpr int kZParamGeomVertices = 10300000;  // all vertex data, for references only
constexpr int kZParamGeomVertexCount = 10300001;
constexpr int kZParamGeomPosition = 10300002;     // of one vertex
constexpr int kZParamGeomVertexColor = 10300004;  // of one vertex
constexpr int kZParamGeomUV = 10300005;           // of one vertex; meshes only
constexpr int kZParamGeomPositions = 10300006;    // all at once
constexpr int kZParamGeomStreamMode2 = 10300010;
constexpr int kZParamGeomStreamGroup = 10300011;
constexpr int kZParamGeomFrozen = 10300012;

// Colours of vertices and faces, alpha included.
CZColorBytes ZColorToBytes(const CZColor& color);
CZColor ZColorFromBytes(const CZColorBytes& bytes);

class CZGeometry : public CZTabledParams<CZGeometry, CZKindOf<CZDataMap, kZClassGeometry>> {
public:
    CZGeometry() = default;
    ~CZGeometry() override;

    void Reset() override;
    void CopyEntityDataFrom(CZEntity* source) override;
    void ClearCustomParams() override;

    bool MatchParamId(int a, int b) const override;
    static const CZParamRow* FindParam(int id);
    int GetParamElementCount(int id) const override;
    void GetParamVct3At(int id, int element, int qualifier, CZVector3* value) override;
    void SetParamVct3At(int id, int element, int qualifier, const CZVector3& value) override;
    void GetParamColorAt(int id, int element, int qualifier, CZColor* value) override;
    void SetParamColorAt(int id, int element, int qualifier, const CZColor& value) override;
    void GetParamEntities(int id, int qualifier, CZPtrArray<CZVector3*>* list) override;
    void SetParamEntities(int id, int qualifier, const CZPtrArray<CZVector3*>& list) override;

    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) override;
    int ReadModeData(CZIStream& stream, int mode) override;

    // ---- Functions that kinds of geometry override, in slot order.

    virtual void RemoveVertices(const std::vector<int>& vertices) {}
    // Appends copies of a vertex and lists their indices.
    virtual int DuplicateVertex(int vertex, int count, std::vector<int>* copies);
    // Merges vertices that are closer to each other than a fraction of the largest box edge. A negative
    // tolerance uses that of the current world. The map gives the new index of every old vertex.
    virtual int MergeVertices(float tolerance, int* removed, std::vector<int>* map);
    virtual void Draw(CZObject* owner, const CZCameraOptions& options, IZGraphPort3D* port) {}
    // Whether it is a picture that always faces the viewer, and whether the picture follows the object.
    virtual bool IsBillboard() const { return false; }
    virtual bool FollowsObject() const { return true; }
    virtual void Subdivide(int unused, int enable) {}
    virtual bool CanSubdivide() { return true; }
    // Removes vertices where the outline is nearly straight; all are candidates when the list is null.
    virtual bool Simplify(const std::vector<int>* vertices, float maxAngle, float percent) { return false; }
    virtual void ReverseDirection() {}
    virtual void BeginAccess(unsigned mode);
    virtual void EndAccess();
    // Built from parameters or inputs rather than stored.
    virtual bool IsGenerated() const { return false; }
    // A frozen geometry keeps its data when its parameters change; thawing rebuilds it.
    virtual void SetFrozen(bool on);
    virtual void Clear();
    // The new positions are set by the caller. Returns -1 when there would be too many vertices.
    virtual int InsertVertices(int count, int index);
    virtual void UpdateBoundingBox();
    virtual void UpdateVolume();
    virtual void UpdateCentroid();
    virtual void FreeVertexData();
    // Builds from two source shapes (sweeps), or from the geometry's own parameters (primitives).
    virtual void BuildFromInputs(CZObject* first, CZObject* second) {}
    virtual void Rebuild() {}

    // ---- Vertices. None of these opens an access unless it says so.

    int GetVertexCount() const { return int(m_positions.size()); }
    CZVector3* GetPositions() { return m_positions.data(); }
    const CZVector3& GetPosition(int vertex) const { return m_positions[vertex]; }
    // Sets the position and, when they are kept, the rest position; ignored out of range.
    void SetVertexPosition(int vertex, const CZVector3& position);
    // The rest position if these are kept, otherwise the current one.
    void GetRestPosition(int vertex, CZVector3* position) const;
    // The first vertex nearer than the tolerance in each axis; -1 for none.
    int FindVertex(const CZVector3& point, float tolerance) const;
    void RemoveVertex(int vertex);

    bool HasVertexColors() const { return m_hasColors; }
    const CZColorBytes* GetVertexColors() const { return m_colors.data(); }
    // Opaque black out of range and without colours.
    void GetVertexColor(int vertex, CZColor* color) const;
    void SetVertexColor(int vertex, const CZColor& color);
    void AllocateVertexColors();
    void FreeVertexColors();

    void SetUVFlag() { m_hasUVs = true; }
    void ClearUVFlag();

    // ---- The rest shape, from which deformers start at every update.

    bool KeepsRestPositions() const { return m_keepsRestPositions; }
    int GetRestPositionCount() const { return int(m_restPositions.size()); }
    void StoreRestPositions();
    void ReleaseRestPositions();
    void RestorePositions();
    void SyncRestPositions();

    // ---- Measures. Each opens an access and brings its value up to date.

    const CZBox3D& GetBoundingBox();
    float GetVolume();
    void GetCentroid(CZVector3* centroid);
    // For vertices that form one loop: its normal, and whether all lie in one plane.
    bool ComputePolygonNormal(CZVector3* normal);

    // The material that all shapes with this geometry share, else the framework's default; may be null.
    CZMaterial* GetMaterial() const override;
    void GetMaterialColor(CZColor* color) const;

    // ---- Building.

    void Regenerate();
    void RegenerateFromInputs(CZObject* first, CZObject* second);
    bool NeedsRegeneration() const {
        return !m_frozen && (m_regenerationForced || m_buildInputCount != m_seenBuildInputCount);
    }
    void ForceRegeneration() { m_regenerationForced = true; }
    bool IsFrozen() const { return m_frozen; }
    // Whether the values that it is built from can be set. This includes stand-ins, which are frozen but will
    // be built later.
    bool TakesBuildInputs() const { return !m_frozen || IsStandIn(); }
    bool IsReversed() const { return m_reversed; }
    void SetReversed(bool on) { m_reversed = on; }
    void MarkBoundingBoxStale() { m_boxStale = true; }

    // ---- Change counters. They only ever move when something was written.

    int GetPositionChangeCount() const { return m_positionCount; }
    int GetNormalChangeCount() const { return m_normalCount; }
    int GetTopologyChangeCount() const { return m_topologyCount; }
    int GetBuildInputChangeCount() const { return m_buildInputCount; }
    int GetColorChangeCount() const { return m_colorCount; }
    int GetUVChangeCount() const { return m_uvCount; }
    int GetRenderModeChangeCount() const { return m_renderModeCount; }
    int GetRegenerationCount() const { return m_regenerationCount; }

    // The access that was opened last, 0 when none is open.
    unsigned GetAccessMode() const { return m_accesses.empty() ? 0 : m_accesses.back(); }
    bool HasOpenAccess() const { return !m_accesses.empty(); }

    void CopyGeometryData(const CZGeometry& source);
    // The entity's base data and the geometry data.
    void CopyGeometryFrom(CZGeometry* source);

protected:
    // The record after the entity's own data. Old streams have another format, which includes texture
    // coordinates of the vertices; these are added to the list, if given.
    static bool HasOldRecords(const CZPersistContext& stream);
    int WriteRecord(CZOStream& stream);
    int ReadRecord(CZIStream& stream, std::vector<CZVector2>* uvs, bool modeRecord);
    int ReadOldRecord(CZIStream& stream, std::vector<CZVector2>* uvs, bool modeRecord);
    int ReadVertexCount(CZIStream& stream, int vertexSize, int* count);
    bool StartVertices(int count);
    void MarkForRebuild(bool due);
    // Whether a stream file stores an empty stand-in here, and the content later.
    bool IsContentStreamedLater(const CZOStream& stream) const;

    bool IsSwept() const;  // built from other shapes
    bool HasGenerator() const;
    bool IsStoredFrozen() const;  // it couldn't be rebuilt after loading
    // Freezes a generated geometry whose data is edited by hand, since a rebuild would undo the edit.
    void FreezeIfGenerated();
    void TellVerticesInserted(int count, int index);
    void TellVertexCountChanged(int difference);
    void NotifyVertexRemoved(int vertex);

    std::vector<CZVector3> m_positions;
    std::vector<CZVector3> m_restPositions;
    std::vector<CZColorBytes> m_colors;
    std::vector<unsigned> m_accesses;

    CZBox3D m_box;
    float m_volume = 0;
    CZVector3 m_centroid;

    bool m_hasColors = false;
    bool m_hasUVs = false;
    bool m_keepsRestPositions = false;
    bool m_frozen = false;
    bool m_reversed = false;  // builders flip every face

    bool m_boxStale = true;
    bool m_volumeStale = true;
    bool m_centroidStale = true;
    bool m_regenerating = false;
    bool m_regenerationForced = false;

    int m_positionCount = 0;
    int m_normalCount = 0;
    int m_topologyCount = 0;
    int m_buildInputCount = 0;
    int m_colorCount = 0;
    int m_uvCount = 0;
    int m_renderModeCount = 0;
    int m_regenerationCount = 0;

    // The counters as they were after the last rebuild.
    int m_seenPositionCount = 0;
    int m_seenTopologyCount = 0;
    int m_seenBuildInputCount = 0;
    int m_seenColorCount = 0;
    int m_seenUVCount = 0;

private:
    void BeginRegeneration();
    void EndRegeneration();
    void SnapshotCounters();
    void SetToMean(int vertex, const std::vector<int>& group, const std::vector<CZVector3>& positions);
    void RemoveMerged(const std::vector<bool>& merged, int count);
};

// Holds an access open for a scope.
class CZGeometryAccess {
public:
    CZGeometryAccess(CZGeometry* geometry, unsigned mode) : m_geometry(geometry) {
        m_geometry->BeginAccess(mode);
    }
    ~CZGeometryAccess() { Close(); }
    CZGeometryAccess(const CZGeometryAccess&) = delete;
    CZGeometryAccess& operator=(const CZGeometryAccess&) = delete;

    // Ends the access before the scope does.
    void Close() {
        if (m_geometry) m_geometry->EndAccess();
        m_geometry = nullptr;
    }

private:
    CZGeometry* m_geometry;
};

// The stream record of meshes.
//
// It carries the finished topology, so that a loaded mesh needs no building: one entry for every edge, the
// layout of the render vertices, and the render vertex of every triangle corner. Numbers are stored in the
// narrowest width that holds all of their kind.
//
// Nothing in it is trusted: counts are recomputed, and a mesh with an inconsistent record is emptied.
#include <algorithm>
#include <climits>
#include <cstring>
#include <utility>

#include "core/persist_context.h"
#include "core/status.h"
#include "geometry/mesh_low_res.h"
#include "geometry/mesh_surface.h"
#include "material/texture_placement.h"

namespace {

// The limits are below the full range by one because the counts themselves are written at these
// widths too. A count of 256 has indices up to 255 that fit into one byte, but the number 256
// doesn't, so it gets code 3 and two bytes.
int WidthCodeFor(int64_t count) {
    return count < 256 ? 1 : count < 65536 ? 3 : count < 0x1000000 ? 5 : 7;
}

// The width in bytes of an unsigned number; 0 for all other codes.
int WidthOf(int code) {
    return code == 1 ? 1 : code == 3 ? 2 : code == 5 ? 3 : code == 7 ? 4 : 0;
}

// Expands packed numbers of the given width, which fill the last bytes of the array, to one per element.
template <size_t width>
void SpreadNumbers(std::vector<unsigned>* values) {
    // Going forward in place works because the packed input starts 4 - width bytes per element
    // into the array, so no write reaches input that is still unread. With three numbers of one
    // byte, the input lies at bytes 9 to 11; the first two writes fill bytes 0 to 7, and the last
    // number is read before bytes 8 to 11 are written.
    auto* bytes = reinterpret_cast<uint8_t*>(values->data());
    const uint8_t* from = bytes + values->size() * (4 - width);
    for (size_t i = 0; i < values->size(); i++) {
        // The zero supplies the upper bytes that the stream leaves out. Copying into the lowest
        // bytes relies on little-endian numbers.
        unsigned value = 0;
        memcpy(&value, from + i * width, width);
        memcpy(bytes + i * 4, &value, 4);
    }
}

// Reads all numbers at once.
int ReadWidthCodedArray(CZIStream& stream, int code, std::vector<unsigned>* values, size_t count) {
    const size_t width = size_t(WidthOf(code));
    values->resize(count);
    // The packed bytes go to the end of the final array, where SpreadNumbers expects them, so no
    // second buffer is needed. Numbers of four bytes fill the array exactly and need no spreading.
    // The caller must have checked the count, since the array is allocated before anything is
    // read.
    auto* end = reinterpret_cast<uint8_t*>(values->data() + count);
    const int status = stream.ReadBytes(end - count * width, int64_t(count * width));
    if (width == 1) SpreadNumbers<1>(values);
    if (width == 2) SpreadNumbers<2>(values);
    if (width == 3) SpreadNumbers<3>(values);
    return status;
}

int WriteWidthCodedArray(CZOStream& stream, int code, const std::vector<unsigned>& values) {
    const size_t width = size_t(WidthOf(code));
    // Each number is copied with all four bytes, and the next one overwrites the surplus. The four
    // spare bytes make room for the surplus of the last one. Two numbers at width 1 touch bytes 0
    // to 4 of a buffer of 6, and only the first two bytes are written to the stream.
    std::vector<uint8_t> bytes(values.size() * width + 4);
    for (size_t i = 0; i < values.size(); i++) memcpy(bytes.data() + i * width, &values[i], 4);
    return stream.WriteBytes(bytes.data(), int64_t(values.size() * width));
}

}  // namespace

// ---- The record around the packed block

int CZMeshSurface::WriteData(CZOStream& stream) {
    // Stream files store the content of some meshes in separate blocks. Until that arrives, an empty mesh
    // stands in.
    if (IsContentStreamedLater(stream)) {
        CZMeshLowRes standIn;
        standIn.SetFrozen(true);
        if (m_keepsRestPositions) standIn.StoreRestPositions();
        int status = CZDataMap::WriteData(stream);
        if (!ZFailed(status)) status = standIn.WriteRecord(stream);
        if (!ZFailed(status)) status = stream.WriteBool(m_singleSided);
        return ZFailed(status) ? status : standIn.WriteMeshFields(stream);
    }
    const int status = CZSurface::WriteData(stream);
    return ZFailed(status) ? status : WriteMeshFields(stream);
}

int CZMeshSurface::ReadData(CZIStream& stream) {
    std::vector<CZVector2> vertexUVs;
    // The texture coordinates of the vertices are collected here only for old records, whose
    // fields are read with their help. Newer records carry theirs in the packed block.
    const int status = ReadSurfaceData(stream, &vertexUVs);
    if (ZFailed(status)) return status;
    return HasOldRecords(stream) ? ReadLegacyFields(stream, vertexUVs) : ReadMeshFields(stream);
}

int CZMeshSurface::WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) {
    const int status = CZSurface::WriteModeData(stream, mode, keepUncompressed);
    // Only kZDone goes on to the mesh fields. Any other status, whether a failure or not, is
    // returned and nothing more is written.
    return status != kZDone ? status : WriteMeshFields(stream);
}

int CZMeshSurface::ReadModeData(CZIStream& stream, int mode) {
    if (mode != kZUpdateStreamMode) return kZNothingToDo;

    // Settings of the stand-in also apply to its content. The projection is reset, because drawing must apply
    // it again to the content. Projections other than along the dominant axis need coordinates for each
    // corner. That mode isn't set here, since it would freeze the mesh before it is built.
    const bool wantsRestPositions = m_keepsRestPositions;
    const int wantedUVMode = m_uvProjection == kZUVDominantAxis ? m_uvMode : int(kZUVNone);
    // The wishes are moved out before Clear and before the content is read, and the members are
    // left empty, so they are applied once and not again to later content.
    const WantedShading wantedShading = std::exchange(m_wantedShading, {});
    const auto replacedParams = std::exchange(m_replacedParams, {});
    Clear();
    m_uvProjection = kZUVDominantAxis;
    m_uvProjectionAxis = 0;
    std::vector<CZVector2> vertexUVs;
    int status = ReadRecord(stream, &vertexUVs, true);
    if (ZFailed(status)) return status;
    m_topologyCount++;

    if (HasOldRecords(stream)) {
        status = stream.ReadBoundedValue(3, &m_colorMode);
        if (!ZFailed(status)) status = stream.ReadBoundedValue(4, &m_uvMode);
        if (!ZFailed(status)) status = CheckModes(stream);
        if (!ZFailed(status) && (m_frozen || !IsGenerated())) status = ReadLegacyFaceLists(stream, vertexUVs);
    } else {
        status = ReadMeshFields(stream);
    }
    if (ZFailed(status)) return status;
    if (m_frozen)
        for (const auto& [param, restore] : replacedParams) restore();
    // The wish for projected coordinates gives way to a mode that came with the content. This
    // waits until the mesh has been read, for the reason given above.
    if (m_uvMode == kZUVNone) SetUVMode(wantedUVMode);
    // The shading wishes are separate, and one that was never made leaves the content's own
    // setting. They go through the setters, so the normal mode follows the flags: for faceted
    // content, wishes for smooth shading and a crease angle lead first to kZNormalsSmooth, then to
    // kZNormalsCrease.
    if (wantedShading.smooth) SetSmoothShading(*wantedShading.smooth);
    if (wantedShading.useCreaseAngle) SetUseCreaseAngle(*wantedShading.useCreaseAngle);
    if (wantedShading.creaseAngle) SetCreaseAngle(*wantedShading.creaseAngle);
    if (wantsRestPositions && !m_keepsRestPositions) StoreRestPositions();
    if (GetTypeId() != kZClassTextGeom) MarkLoaded();
    return status;
}

int CZMeshSurface::WriteMeshFields(CZOStream& stream) {
    // A generated mesh that isn't stored frozen writes only its settings. The flag hasData tells
    // ReadMeshFields whether a packed block follows.
    const bool hasData = IsStoredFrozen() || !IsGenerated();
    if (hasData) {
        // Derive what will be written.
        CZGeometryAccess access(this, kZGeomReadRenderLayout);
    }
    stream.WriteBoundedValue(3, unsigned(m_normalMode));
    stream.WriteBoundedValue(4, unsigned(m_uvMode));
    stream.WriteBoundedValue(3, unsigned(m_colorMode));
    stream.WriteFloat(m_creaseAngle);
    const int status = stream.WriteBools4(m_smoothShading, m_useCreaseAngle, m_ownUVs, hasData);
    return ZFailed(status) || !hasData ? status : WritePackedMesh(stream);
}

int CZMeshSurface::ReadMeshFields(CZIStream& stream) {
    int normalMode, uvMode, colorMode;
    float creaseAngle = 0;
    bool hasData = false;
    stream.ReadBoundedValue(3, &normalMode);
    stream.ReadBoundedValue(4, &uvMode);
    stream.ReadBoundedValue(3, &colorMode);
    stream.ReadFloat(&creaseAngle);
    int status = stream.ReadBools4(&m_smoothShading, &m_useCreaseAngle, &m_ownUVs, &hasData);
    if (ZFailed(status)) return status;
    // The modes are read into locals and checked before they are assigned, because the code after
    // this chooses by them which parts of the record to expect.
    if (normalMode > kZNormalsCrease || uvMode > kZUVSeams || colorMode > kZColorPerVertex)
        return stream.Fail();
    m_normalMode = normalMode;
    m_uvMode = uvMode;
    m_colorMode = colorMode;
    m_creaseAngle = creaseAngle;
    // Colours for each vertex need their array even when no packed block follows. Colours for each
    // face are sized in ReadPackedMesh, once the number of triangles is known.
    if (m_colorMode == kZColorPerVertex) AllocateVertexColors();
    if (!hasData) return status;

    // Don't keep a partly read mesh.
    status = ReadPackedMesh(stream);
    if (ZFailed(status)) FreeVertexData();
    return status;
}

// ---- The packed block

int CZMeshSurface::WritePackedMesh(CZOStream& stream) {
    const int renderCount = GetRenderVertexCount();
    // Each kind of number has its own width. A mesh with 300 render vertices, 90 triangles and 270
    // half-edges gets codes 3, 1 and 3: two bytes for vertices and edges, one for triangles. The
    // codes come first, since the reader can't find the end of any later number without them.
    const int vertexCode = WidthCodeFor(renderCount);
    const int triangleCode = WidthCodeFor(GetTriangleCount());
    const int edgeCode = WidthCodeFor(GetHalfEdgeCount());
    for (int code : {vertexCode, triangleCode, edgeCode}) stream.WriteBoundedValue(8, unsigned(code));

    stream.WriteLong(GetPartCount());
    for (const CZMeshPart& part : m_parts) {
        stream.WriteWidthCodedInt(triangleCode, part.seedTriangle);
        stream.WriteWidthCodedInt(triangleCode, part.triangleCount);
        stream.WriteWidthCodedUInt(vertexCode, part.vertexCount);
        stream.WriteBools2(part.closed, part.consistent);
    }
    stream.WriteWidthCodedUInt(edgeCode, m_edgeCount);
    stream.WriteWidthCodedUInt(edgeCode, m_openEdgeCount);
    // These three counts are there only in crease mode. The reader decides by the normal mode it
    // has already read, so both conditions must stay the same.
    if (m_normalMode == kZNormalsCrease) {
        stream.WriteWidthCodedUInt(edgeCode, m_hardEdgeCount);
        stream.WriteWidthCodedUInt(vertexCode, m_hardVertexCount);
        stream.WriteUInt(unsigned(m_hardVertexCorners));
    }
    stream.WriteWidthCodedUInt(vertexCode, m_isolatedVertexCount);

    // Every edge once, at its first half-edge.
    for (int h = 0; h < GetHalfEdgeCount(); h++) {
        const CZHalfEdge& edge = m_halfEdges[h];
        // A linked edge is written at the lower of its two half-edges, with the number of the
        // higher one. Two triangles with one common edge have six half-edges but five entries, and
        // only one of these carries a number.
        if (edge.twin >= 0 && edge.twin < h) continue;
        // ReadHalfEdges takes this byte apart by bits: 2 for internal, 4 for hard and 8 for
        // linked. A change of the order here must be made there too.
        stream.WriteBools4(edge.Has(CZHalfEdge::kSeam), edge.Has(CZHalfEdge::kInternal),
                           edge.Has(CZHalfEdge::kHard), edge.twin >= 0);
        if (edge.twin >= 0) stream.WriteWidthCodedUInt(edgeCode, edge.twin);
    }

    // The layout of the render vertices.
    stream.WriteBoundedValue(9, unsigned(m_renderFormat));
    stream.WriteUChar(m_renderStride);
    stream.WriteUInt(unsigned(m_allocatedRenderCount));
    stream.WriteWidthCodedUInt(vertexCode, renderCount);
    stream.WriteFlagArray(this, renderCount,
                          [](CZMeshSurface* mesh, int r) { return mesh->IsContinuation(r); });
    WriteWidthCodedArray(stream, vertexCode, m_renderIndices);
    if (m_uvMode == kZUVSeams)
        stream.WriteFlagArray(this, GetVertexCount(),
                              [](CZMeshSurface* mesh, int v) { return mesh->IsUVSeamVertex(v); });

    // ReadPackedMesh asks the same question to learn whether coordinates follow. By then it has
    // restored all that the answer depends on: the mode, the ownership flag, the render format and
    // the render vertices.
    if (HasStoredUVs()) WriteUVs(stream);
    if (m_colorMode == kZColorPerFace)
        stream.WriteBytes(m_faceColors.data(), int64_t(m_faceColors.size()) * 4);
    return stream.GetStatus();
}

int CZMeshSurface::ReadPackedMesh(CZIStream& stream) {
    const int vertexCount = GetVertexCount();
    int vertexCode, triangleCode, edgeCode;
    for (int* code : {&vertexCode, &triangleCode, &edgeCode}) {
        const int status = stream.ReadBoundedValue(8, code);
        if (ZFailed(status)) return status;
        // Codes below 8 that stand for no width are bad arguments, while larger ones are reported
        // as an unknown command. Going on with a width of 0 would read no bytes for the numbers
        // that depend on it.
        if (WidthOf(*code) == 0) return *code < 8 ? kZBadArguments : kZUnknownCommand;
    }

    // The sizes of the parts add up to the number of triangles.
    int triangleCount = 0;
    int status = ReadParts(stream, vertexCode, triangleCode, &triangleCount);
    if (ZFailed(status)) return status;

    // Skip the counts that are recomputed.
    int unused = 0;
    // The values are dropped, but they must be read with exactly the widths they were written
    // with, or all that follows would be misplaced.
    stream.ReadWidthCodedUInt(edgeCode, &unused);
    stream.ReadWidthCodedUInt(edgeCode, &unused);
    if (m_normalMode == kZNormalsCrease) {
        stream.ReadWidthCodedUInt(edgeCode, &unused);
        stream.ReadWidthCodedUInt(vertexCode, &unused);
        // Records up to version 6.0.1 have the corner count in the width of the vertices, later
        // ones in four bytes. This count can be much larger than that of the vertices: 200
        // vertices with 6 triangles around each make 1200 corners, too many for one byte.
        if (stream.IsVersionAtMost(6, 0, 1))
            stream.ReadWidthCodedUInt(vertexCode, &unused);
        else
            stream.ReadInt(&unused);
    }
    status = stream.ReadWidthCodedUInt(vertexCode, &unused);
    if (ZFailed(status)) return status;

    // The order is fixed by more than the stream. ReadCorners enters vertices into the half-edges
    // made here and looks them up in the table that ReadRenderLayout fills, and CompleteTopology
    // compares the vertices at both sides of each link.
    status = ReadHalfEdges(stream, triangleCount * 3, edgeCode);
    std::vector<int> vertexOf;  // of each render vertex
    if (!ZFailed(status)) status = ReadRenderLayout(stream, vertexCode, triangleCount, &vertexOf);
    if (!ZFailed(status)) status = ReadCorners(stream, vertexCode, triangleCount, vertexOf);
    if (ZFailed(status)) return status;
    if (!CompleteTopology()) return stream.Fail();

    // These flags must be set before ReadUVs, which uses them to tell how many coordinates a
    // vertex has in the stream.
    if (m_uvMode == kZUVSeams) {
        status = stream.ReadFlagArray(this, vertexCount,
                                      [](CZMeshSurface* mesh, int v, bool on) { mesh->SetUVSeam(v, on); });
        if (ZFailed(status)) return status;
    }

    // The positions, normals and colours of the render vertices are derived from the mesh. A layout that
    // doesn't fit the mesh's texture coordinates or colours is rebuilt.
    m_renderCount++;
    m_indexCount++;
    m_renderState = kRenderFinal | kPositionsStale | kNormalsStale | kUVsStale | kColorsStale;
    const int wanted = ChooseVertexFormat();
    if (ZVertexFormatHasUV(m_renderFormat) != ZVertexFormatHasUV(wanted) ||
        ZVertexFormatHasColor(m_renderFormat) != ZVertexFormatHasColor(wanted) || m_renderStride == 0)
        m_renderState |= kLayoutStale;
    m_pending = kAllPending;
    // In crease mode the hard edges came with the record and CompleteTopology has counted them, so
    // they needn't be classified again. In the other modes ReadHalfEdges dropped the flags, and
    // the classes stay pending.
    if (m_normalMode == kZNormalsCrease) m_pending &= ~kEdgeClassesPending;
    m_edgeDirty |= kAllEdgesDirty;

    if (HasStoredUVs()) {
        status = ReadUVs(stream);
        if (ZFailed(status)) return status;
        // The coordinates went straight into the render vertices. With these marks left set, they
        // would count as outdated and as still to be generated.
        m_renderState &= ~kUVsStale;
        m_pending &= ~kAutoUVPending;
    }
    if (m_colorMode == kZColorPerFace) {
        // The count is checked against the stream before memory is allocated for it.
        if (ZFailed(stream.CheckCount(triangleCount, 4))) return stream.GetStatus();
        m_faceColors.resize(size_t(triangleCount));
        return stream.ReadBytes(m_faceColors.data(), int64_t(triangleCount) * 4);
    }
    return kZDone;
}

int CZMeshSurface::ReadParts(CZIStream& stream, int vertexCode, int triangleCode, int* triangleCount) {
    int partCount = 0;
    int status = stream.ReadCount(4, &partCount);
    if (ZFailed(status)) return status;
    m_parts.resize(size_t(partCount));
    // The sum has 64 bits, so that many large parts can't wrap around to a small total. Three
    // corners for each triangle must still fit into an int, which allows at most 715827882
    // triangles.
    int64_t total = 0;
    for (CZMeshPart& part : m_parts) {
        stream.ReadWidthCodedInt(triangleCode, &part.seedTriangle);
        stream.ReadWidthCodedInt(triangleCode, &part.triangleCount);
        stream.ReadWidthCodedUInt(vertexCode, &part.vertexCount);
        status = stream.ReadBools2(&part.closed, &part.consistent);
        if (ZFailed(status)) return status;
        // A negative size could be hidden in the total by a larger part, and CompleteTopology
        // would then walk over wrong ranges of half-edges.
        if (part.triangleCount < 0) return stream.Fail();
        total += part.triangleCount;
    }
    // The check uses the size of the corner array that ReadCorners will read later. It comes this
    // early because ReadHalfEdges allocates by the same count.
    if (total * 3 > INT_MAX || ZFailed(stream.CheckCount(total * 3, WidthOf(vertexCode))))
        return stream.Fail();
    // Seeds can be checked only now, in a second pass, as a part may name any triangle of the mesh
    // and the total must be known. With no triangles at all, every seed fails.
    for (const CZMeshPart& part : m_parts)
        if (part.seedTriangle < 0 || part.seedTriangle >= total) return stream.Fail();
    *triangleCount = int(total);
    return status;
}

int CZMeshSurface::ReadHalfEdges(CZIStream& stream, int count, int edgeCode) {
    m_halfEdges.assign(size_t(count), CZHalfEdge());
    CZHalfEdge* edges = m_halfEdges.data();
    const int width = WidthOf(edgeCode);
    for (int h = 0; h < count; h++) {
        if (edges[h].twin >= 0) continue;  // already read with its twin

        // The seam flag is ignored: seams are recomputed from the corners.
        uint8_t flags = 0;
        int status = stream.ReadByte(&flags);
        if (ZFailed(status)) return status;
        const bool internal = flags & 2, hard = flags & 4, linked = flags & 8;
        if (internal) edges[h].word |= CZHalfEdge::kInternal;
        // An open edge has no twin number in the stream. Its hard flag is ignored, in keeping with
        // MarkCreaseEdges, where open edges are never hard.
        if (!linked) continue;
        if (hard && m_normalMode == kZNormalsCrease) edges[h].word |= CZHalfEdge::kHard;

        int twin = -1;
        status = stream.ReadLow(&twin, width);
        if (ZFailed(status)) return status;
        // The twin must come later, exist and be free, so each half-edge ends up in one pair at
        // most. If half-edge 2 names 5, then 5 is skipped when its turn comes, and an entry at 4
        // that also names 5 fails.
        if (twin <= h || twin >= count || edges[twin].twin >= 0) return stream.Fail();
        edges[h].twin = twin;
        // The twin takes over the internal and hard flags, which both sides of an edge share, and
        // links back. Its vertex is still missing and is entered by ReadCorners.
        edges[twin] = {edges[h].word, h};
    }
    return kZDone;
}

// Reads the layout of the render vertices, and the vertex that each was made from.
int CZMeshSurface::ReadRenderLayout(CZIStream& stream, int vertexCode, int triangleCount,
                                    std::vector<int>* vertexOf) {
    const int vertexCount = GetVertexCount();
    int format = 0;
    uint8_t stride = 0;
    unsigned allocatedCount = 0;
    int renderCount = 0;
    stream.ReadBoundedValue(9, &format);
    stream.ReadUChar(&stride);
    stream.ReadUInt(&allocatedCount);
    int status = stream.ReadWidthCodedUInt(vertexCode, &renderCount);
    if (ZFailed(status)) return status;
    // Each vertex needs at least one render vertex, and there can't be more extra ones than
    // triangle corners. The last limit is there because the index of a render vertex must fit into
    // the masked bits of a vertex word.
    if (format > kZVertexFormatSplitUVColor || stride != ZVertexFormatStride(format) ||
        renderCount < vertexCount || renderCount > vertexCount + int64_t(triangleCount) * 3 ||
        unsigned(renderCount) >= kZVertexRenderMask)
        return stream.Fail();
    m_renderFormat = format;
    m_renderStride = stride;
    m_allocatedRenderCount = int(std::min(allocatedCount, unsigned(INT_MAX)));
    m_continuation.assign(size_t(renderCount), 0);
    status = stream.ReadFlagArray(this, renderCount,
                                  [](CZMeshSurface* mesh, int r, bool on) { mesh->m_continuation[r] = on; });
    if (ZFailed(status)) return status;
    m_renderVertices.assign(size_t(renderCount) * stride, 0);

    // Each vertex gets a render vertex and those that continue it.
    vertexOf->resize(size_t(renderCount));
    int vertex = -1;
    // A render vertex that isn't a continuation starts the next vertex. The flags 0, 1, 0 give the
    // vertices 0, 0, 1, and the words of the two vertices receive the indices 0 and 2. A
    // continuation at the very start has nothing to continue and fails.
    for (int r = 0; r < renderCount; r++) {
        if (!m_continuation[r]) {
            if (++vertex == vertexCount) return stream.Fail();
            m_vertexWords[vertex] = (m_vertexWords[vertex] & ~kZVertexRenderMask) | unsigned(r);
        } else if (vertex < 0) {
            return stream.Fail();
        }
        (*vertexOf)[r] = vertex;
    }
    // The loop stops at too many vertices, and this finds too few. An empty mesh passes, since
    // both sides are -1.
    return vertex == vertexCount - 1 ? status : stream.Fail();
}

// The corners name render vertices, and through these their vertices.
int CZMeshSurface::ReadCorners(CZIStream& stream, int vertexCode, int triangleCount,
                               const std::vector<int>& vertexOf) {
    const int status = ReadWidthCodedArray(stream, vertexCode, &m_renderIndices, size_t(triangleCount) * 3);
    if (ZFailed(status)) return status;
    for (int t = 0; t < triangleCount; t++) {
        int corners[3];
        for (int k = 0; k < 3; k++) {
            const unsigned r = m_renderIndices[3 * size_t(t) + size_t(k)];
            if (r >= vertexOf.size()) return stream.Fail();
            corners[k] = vertexOf[r];
        }
        // Different render vertices may belong to the same vertex, so the corners are compared as
        // vertices. With all three different, every half-edge has two distinct ends, which
        // CompleteTopology needs to tell seams from ordinary edges.
        if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0])
            return stream.Fail();
        for (int k = 0; k < 3; k++) {
            // A half-edge stores the vertex it leads to, and its start is the vertex of the
            // half-edge before it. Half-edge 8, the last of triangle 2, therefore gets that
            // triangle's first corner.
            m_halfEdges[3 * size_t(t) + size_t(k)].SetVertex(corners[(k + 1) % 3]);
            // A vertex keeps a half-edge that starts at it. When several triangles meet there, the
            // last one read stays.
            m_vertexHalfEdges[corners[k]] = 3 * t + k;
        }
    }
    return status;
}

// Recomputes the counts and finds the orientation seams, once every half-edge has its vertex. Returns false
// when linked half-edges don't form one edge.
bool CZMeshSurface::CompleteTopology() {
    m_consistent = true;
    m_edgeCount = m_openEdgeCount = m_hardEdgeCount = 0;
    m_hardVertexCount = m_hardVertexCorners = 0;
    for (unsigned& word : m_vertexWords) word = (word & ~kZVertexHard) | kZVertexConsistent;

    int h = 0;
    for (CZMeshPart& part : m_parts) {
        part.closed = part.consistent = true;
        // Each part owns a run of consecutive triangles. Parts of 2 and 1 triangles cover the
        // half-edges 0 to 5 and 6 to 8, and h goes on from one part to the next.
        for (const int end = h + 3 * part.triangleCount; h < end; h++) {
            CZHalfEdge& edge = m_halfEdges[h];
            const int a = m_halfEdges[ZPrevHalfEdge(h)].GetVertex(), b = edge.GetVertex();
            if (edge.twin < 0) {
                m_edgeCount++;
                m_openEdgeCount++;
                part.closed = false;
                continue;
            }
            const int c = m_halfEdges[ZPrevHalfEdge(edge.twin)].GetVertex();
            const int d = m_halfEdges[edge.twin].GetVertex();
            // Neighbours of the same orientation run along their common edge in opposite
            // directions. If one half-edge leads from 4 to 7, a twin from 7 to 4 is ordinary, one
            // from 4 to 7 is a seam, and one from 4 to 9 is no common edge and fails.
            const bool seam = a == c && b == d;
            if (!seam && !(a == d && b == c)) return false;
            if (seam) {
                edge.word |= CZHalfEdge::kSeam;
                part.consistent = m_consistent = false;
                m_vertexWords[a] &= ~kZVertexConsistent;
                m_vertexWords[b] &= ~kZVertexConsistent;
            }
            if (edge.Has(CZHalfEdge::kHard)) {
                m_vertexWords[a] |= kZVertexHard;
                m_vertexWords[b] |= kZVertexHard;
            }
            // The flags above are set from both half-edges, so that each gets its own seam flag,
            // but the edge is counted only at the first.
            if (edge.twin < h) continue;
            m_edgeCount++;
            m_hardEdgeCount += edge.Has(CZHalfEdge::kHard);
        }
    }

    m_isolatedVertexCount = 0;
    for (int v = 0; v < GetVertexCount(); v++) {
        m_isolatedVertexCount += m_vertexHalfEdges[v] < 0;
        // This waits for a loop of its own, so that fans are counted after all links have been
        // checked, and each hard vertex once, however many hard edges it has.
        if (!IsHardVertex(v)) continue;
        m_hardVertexCount++;
        m_hardVertexCorners += CountVertexFan(v);
    }
    return true;
}

// ---- Texture coordinates

bool CZMeshSurface::HasStoredUVs() const {
    return m_ownUVs && m_uvMode != kZUVNone && !m_renderVertices.empty() &&
           ZVertexFormatHasUV(m_renderFormat);
}

int CZMeshSurface::WriteUVs(CZOStream& stream) const {
    std::vector<CZVector2> uvs;
    // The corner mode writes one pair for each corner, so a render vertex shared by several
    // corners appears several times. The reader does the same walk, and no count is stored.
    if (m_uvMode == kZUVPerCorner) {
        for (unsigned r : m_renderIndices) uvs.push_back(*GetRenderUV(int(r)));
    } else {
        // One for the vertex, or one for each of its render vertices.
        int v = -1;
        for (int r = 0; r < GetRenderVertexCount(); r++) {
            v += !IsContinuation(r);
            // Only at a seam vertex can the render vertices differ in their coordinates. If vertex
            // 0 has the render vertices 0 and 1, and vertex 1 has 2, three pairs are written when
            // vertex 0 is on a seam, and two otherwise.
            const bool each = m_uvMode == kZUVSeams && IsUVSeamVertex(v);
            if (each || !IsContinuation(r)) uvs.push_back(*GetRenderUV(r));
        }
    }
    return stream.WriteBytes(uvs.data(), int64_t(uvs.size()) * 8);
}

int CZMeshSurface::ReadUVs(CZIStream& stream) {
    if (m_uvMode == kZUVPerCorner) {
        for (unsigned r : m_renderIndices) stream.ReadBytes(GetRenderUV(int(r)), 8);
    } else {
        int v = -1;
        for (int r = 0; r < GetRenderVertexCount(); r++) {
            v += !IsContinuation(r);
            const bool each = m_uvMode == kZUVSeams && IsUVSeamVertex(v);
            // A continuation without its own pair copies the render vertex before it, which has
            // been filled by then. One before it always exists, because ReadRenderLayout rejects a
            // layout that starts with a continuation.
            if (each || !IsContinuation(r))
                stream.ReadBytes(GetRenderUV(r), 8);
            else
                *GetRenderUV(r) = *GetRenderUV(r - 1);
        }
    }
    return stream.GetStatus();
}

// Meshes in streams up to version 5.0.103: plain lists of triangles and quads, from which the mesh is built.
#include <climits>

#include "core/persist_context.h"
#include "core/status.h"
#include "geometry/mesh_surface.h"
#include "geometry/mesh_utilities.h"

namespace {

// The triangles or the quads of a record.
struct FaceList {
    // Can stay negative after a successful Read. ReadLegacyFaceLists refuses that for triangles,
    // but takes it as no quads.
    int count = 0;
    std::vector<int> corners;
    std::vector<CZColorBytes> colors;  // with colours per face
    std::vector<CZVector2> uvs;        // one a corner
    std::vector<bool> hasUVs;
    // Stays true for an empty list, so a mesh without quads can still have coordinates per corner.
    bool allHaveUVs = true;

    int Read(CZIStream& stream, int cornersPerFace, bool withColors, int vertexCount);
};

// Fills the list from the stream and returns a status. A count below 1 ends the record at once,
// with the arrays left empty.
int FaceList::Read(CZIStream& stream, int cornersPerFace, bool withColors, int vertexCount) {
    int status = stream.ReadLong(&count);
    if (ZFailed(status)) return status;
    if (count < 1) return status;
    // A face takes at least 4 bytes for each corner index, 12 for a triangle and 16 for a quad.
    // The count is checked against this before it sizes the arrays.
    if (ZFailed(stream.CheckCount(count, cornersPerFace * 4))) return stream.GetStatus();

    // Attributes of the faces, then the corners of all.
    const size_t n = size_t(cornersPerFace);
    uvs.resize(size_t(count) * n);
    hasUVs.resize(size_t(count), false);
    // Older streams hold no flag here. Reading one would shift all that follows, so their faces
    // count as having no coordinates.
    const bool mayHaveUVs = stream.IsVersionAtLeast(1, 0, 809);
    for (int i = 0; i < count; i++) {
        if (withColors) {
            CZColor color;
            color.Read(stream);
            colors.push_back(ZColorToBytes(color));
        }
        bool present = false;
        if (mayHaveUVs) stream.ReadBool(&present);
        // The coordinates are read only where the flag is set, but each face keeps its slots:
        // those of quad 2 are always 8 to 11.
        if (present)
            for (size_t k = 0; k < n; k++) uvs[size_t(i) * n + k].Read(stream);
        if (ZFailed(stream.GetStatus())) return stream.GetStatus();
        hasUVs[i] = present;
        allHaveUVs &= present;
    }
    corners.resize(size_t(count) * n);
    status = stream.ReadBytes(corners.data(), int64_t(corners.size()) * 4);
    if (ZFailed(status)) return status;
    // The corners become vertex indices when the mesh is built, so one out of range fails the
    // whole record.
    for (int corner : corners)
        if (corner < 0 || corner >= vertexCount) return stream.Fail();
    return kZDone;
}

// Attributes of the faces, for the triangles made from them, in order of creation.
struct TriangleAttributes {
    std::vector<CZVector2> uvs;  // three a triangle
    std::vector<bool> hasUVs;
};

}  // namespace

// The order of the reads is that of the stream. The unused float has to be read too, or the flags
// after it would come from the wrong bytes.
int CZMeshSurface::ReadLegacyFields(CZIStream& stream, const std::vector<CZVector2>& vertexUVs) {
    float creaseAngle = 0, unused = 0;
    bool hasFaces = false;
    stream.ReadBoundedValue(3, &m_normalMode);
    stream.ReadBoundedValue(3, &m_colorMode);
    stream.ReadBoundedValue(4, &m_uvMode);
    stream.ReadFloat(&creaseAngle);
    stream.ReadFloat(&unused);
    stream.ReadBools2(&m_smoothShading, &m_useCreaseAngle);
    int status = stream.ReadBool(&hasFaces);
    if (!ZFailed(status)) status = CheckModes(stream);
    if (ZFailed(status)) return status;
    m_creaseAngle = creaseAngle;
    return hasFaces ? ReadLegacyFaceLists(stream, vertexUVs) : status;
}

// Refuses modes that don't exist, which the stream can contain.
int CZMeshSurface::CheckModes(CZIStream& stream) {
    // The defaults are restored before failing, so that the mesh doesn't keep a mode that other
    // code can't handle.
    if (m_normalMode <= kZNormalsCrease && m_colorMode <= kZColorPerVertex && m_uvMode <= kZUVSeams)
        return kZDone;
    RestoreMeshDefaults();
    return stream.Fail();
}

int CZMeshSurface::ReadLegacyFaceLists(CZIStream& stream, const std::vector<CZVector2>& vertexUVs) {
    if (m_colorMode == kZColorPerVertex) AllocateVertexColors();
    const int vertexCount = GetVertexCount();
    const bool faceColors = m_colorMode == kZColorPerFace;

    FaceList triangles, quads;
    int status = triangles.Read(stream, 3, faceColors, vertexCount);
    if (ZFailed(status)) return status;
    if (triangles.count < 0) return stream.Fail();
    status = quads.Read(stream, 4, faceColors, vertexCount);
    if (ZFailed(status)) return status;
    if (quads.count < 0) quads.count = 0;
    // A quad gives up to two triangles. The sum is made in 64 bits, and the limit ensures that
    // three half-edges a triangle can still be numbered with an int.
    if (triangles.count + int64_t(quads.count) * 2 >= INT_MAX / 3) return stream.Fail();

    // Drop texture coordinates that don't fit the mode.
    const bool byVertex = m_uvMode == kZUVPerVertex || m_uvMode == kZUVSeams;
    // Modes by vertex need one coordinate for each position; the mode by corner needs them on each
    // face. Otherwise the mesh is still read, but without coordinates.
    if ((byVertex && vertexUVs.size() != m_positions.size()) ||
        (m_uvMode == kZUVPerCorner && !(triangles.allHaveUVs && quads.allHaveUVs))) {
        m_uvMode = kZUVNone;
        m_hasUVs = false;
    }

    // Build the mesh, keeping the attributes of each accepted triangle.
    std::vector<int> vertexMap, triangleMap;
    std::vector<CZVertexSplit> splits;
    std::vector<bool> flipped;
    TriangleAttributes attributes;
    {
        CZGeometryAccess access(this, kZGeomWriteTopology);
        BeginTopology(triangles.count + 2 * quads.count);
        // The size of hasUVs is the number of the triangle just accepted, so it must be used
        // before the push_back. If the third triangle is refused, the fourth gets number 2, and
        // its attributes go there.
        auto keep = [&](const FaceList& list, int face, const CZVector2* uvs) {
            if (faceColors) m_faceColors[attributes.hasUVs.size()] = list.colors[face];
            if (m_uvMode == kZUVSeams && list.hasUVs[face])
                SetTriangleUVSeam(int(attributes.hasUVs.size()), true);
            attributes.uvs.insert(attributes.uvs.end(), uvs, uvs + 3);
            attributes.hasUVs.push_back(list.hasUVs[face]);
        };
        for (int i = 0; i < triangles.count; i++)
            if (AddTriangle(&triangles.corners[3 * size_t(i)], false) == kZDone)
                keep(triangles, i, &triangles.uvs[3 * size_t(i)]);
        // A quad may yield fewer than two triangles. AddQuad tells which were added and gives
        // three coordinates for each, so the second uses uvs 3 to 5. Both take the colour of the
        // quad.
        for (int i = 0; i < quads.count; i++) {
            std::vector<bool> added;
            std::vector<CZVector2> uvs;
            AddQuad(&quads.corners[4 * size_t(i)], false, false, &quads.uvs[4 * size_t(i)], &added, &uvs);
            for (size_t k = 0; k < added.size(); k++)
                if (added[k]) keep(quads, i, &uvs[3 * k]);
        }
        // Vertices and triangles may be renumbered here. The maps lead from the stream's vertices
        // and the order of creation to the final numbers.
        status = EndTopology(&vertexMap, &triangleMap, &splits, &flipped, true);
    }
    if (ZFailed(status) || m_uvMode == kZUVNone) return status;

    // Texture coordinates are stored in the render vertices, so create these first.
    if (m_normalMode == kZNormalsCrease) {
        BuildFaceNormals();
        MarkCreaseEdges();
    }
    BuildRenderVertices();
    if (m_uvMode != kZUVPerCorner) {
        for (size_t v = 0; v < vertexUVs.size(); v++) SetVertexUV(vertexMap[v], vertexUVs[v]);
        // Copies of split vertices don't occur in the stream's list. They take the coordinate of
        // their original, which the loop above must have set already.
        for (const CZVertexSplit& split : splits) {
            CZVector2 uv;
            GetVertexUV(split.vertex, &uv);
            for (int copy : split.copies) SetVertexUV(copy, uv);
        }
    }
    // With kZUVSeams, this comes after the coordinates by vertex, and overrides them on the faces
    // that have their own.
    if (m_uvMode != kZUVPerVertex && ZVertexFormatHasUV(m_renderFormat)) {
        for (size_t i = 0; i < attributes.hasUVs.size(); i++) {
            if (!attributes.hasUVs[i]) continue;
            // The attributes are in order of creation, but flipped is indexed by the final number,
            // t. An empty flipped means that no triangle was turned around.
            const int t = triangleMap[i];
            const CZVector2* uvs = &attributes.uvs[3 * i];
            ZWriteTriangleUVs(this, t, uvs[0], uvs[1], uvs[2], !flipped.empty() && flipped[t]);
        }
    }
    // Marks the coordinates as the mesh's own and cancels the pending automatic ones, which would
    // otherwise still be due.
    m_ownUVs = true;
    m_renderState &= ~kUVsStale;
    m_pending &= ~kAutoUVPending;
    return kZDone;
}

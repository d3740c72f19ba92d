// Render vertices: the vertices of a mesh in the form in which a graphics card draws them.
//
// A vertex has one render vertex for each different normal, texture coordinate or colour of its triangles. At
// first there is one for every triangle corner that may differ. Once their contents are known, a vertex whose
// render vertices are all equal keeps only one.
#include <algorithm>
#include <cstring>

#include "geometry/mesh_circulators.h"
#include "geometry/mesh_surface.h"
#include "render_gl/graph_port.h"

// The format is a base value plus 1 for colours and plus 2 for texture coordinates, so a mesh with
// both gets the base plus 3. The split formats start from another base and tell that a vertex may
// have several render vertices. A mesh without vertices has no format.
int CZMeshSurface::ChooseVertexFormat() const {
    if (m_positions.empty()) return kZVertexFormatNone;

    // Without triangles, each vertex has one render vertex.
    if (m_halfEdges.empty()) {
        if (m_uvMode < kZUVNone || m_uvMode > kZUVSeams || m_colorMode < kZColorNone ||
            m_colorMode > kZColorPerVertex)
            return kZVertexFormatNone;
        const bool uvs = m_uvMode == kZUVPerVertex || m_uvMode == kZUVSeams;
        return kZVertexFormatPlain + (m_colorMode == kZColorPerVertex ? 1 : 0) + (uvs ? 2 : 0);
    }

    // If everything is the same at all corners of a vertex, it needs only one render vertex.
    const bool uvs = m_uvMode != kZUVNone;
    const bool colors = m_colorMode != kZColorNone;
    const bool single = m_normalMode == kZNormalsSmooth && m_uvMode <= kZUVPerVertex &&
                        (m_colorMode == kZColorNone || m_colorMode == kZColorPerVertex);
    return (single ? kZVertexFormatPlain : kZVertexFormatSplitPlain) + (colors ? 1 : 0) + (uvs ? 2 : 0);
}

// Whether the triangle corners at a vertex may need different render vertices.
bool CZMeshSurface::CornerSplits(int vertex) const {
    if (m_normalMode == kZNormalsFaceted || m_uvMode == kZUVPerCorner || m_colorMode == kZColorPerFace)
        return true;
    // Crease and seam modes are decided by flag bits in the vertex word, so a smooth vertex in a
    // creased mesh still gets a single render vertex. The answer is the same for all corners of a
    // vertex.
    const unsigned word = m_vertexWords[vertex];
    return (m_normalMode == kZNormalsCrease && (word & kZVertexHard)) ||
           (m_uvMode == kZUVSeams && (word & kZVertexUVSeam));
}

// Lays out the render vertices anew: counts them, numbers them, assigns the triangle corners, then
// carries over what is still valid. The render vertices of one vertex are consecutive and in
// vertex order, which CountRenderVertices, RefreshRenderVertices and the merging rely on.
void CZMeshSurface::BuildRenderVertices() {
    // Count the render vertices for each vertex: one for every corner that splits, and one for all others
    // together.
    const size_t vertexCount = m_positions.size();
    std::vector<unsigned> splitCount(vertexCount, 0);
    std::vector<uint8_t> shared(vertexCount, 0);
    for (const CZHalfEdge& edge : m_halfEdges) {
        const int v = edge.GetVertex();
        if (CornerSplits(v))
            splitCount[v]++;
        else
            shared[v] = 1;
    }
    size_t renderCount = 0;
    // At least one is counted, so that a vertex without triangles has a render vertex too.
    for (size_t v = 0; v < vertexCount; v++) renderCount += std::max(1u, splitCount[v] + shared[v]);
    // The number of the first render vertex is kept in the low bits of the vertex word, so it must
    // fit under the mask. Otherwise the render data is released, and the layout stays stale.
    if (renderCount >= kZVertexRenderMask) return ReleaseRenderData();

    // Number them vertex by vertex.
    std::vector<unsigned> nextCorner(vertexCount);
    m_continuation.assign(renderCount, 1);
    unsigned next = 0;
    for (size_t v = 0; v < vertexCount; v++) {
        // The other bits of the word hold flags such as kZVertexHard, which CornerSplits still
        // reads below, so just the number is replaced.
        m_vertexWords[v] = (m_vertexWords[v] & ~kZVertexRenderMask) | next;
        // A 0 marks the first render vertex of each vertex and a 1 those that follow. Vertices
        // with 1, 3 and 1 render vertices start at 0, 1 and 4, and the marks are 0, 0, 1, 1, 0.
        m_continuation[next] = 0;
        nextCorner[v] = next + shared[v];
        next += std::max(1u, splitCount[v] + shared[v]);
    }
    std::vector<unsigned> indices(m_halfEdges.size());
    for (int t = 0; t < GetTriangleCount(); t++) {
        int corners[3];
        GetTriangleVertices(t, corners);
        for (int k = 0; k < 3; k++) {
            const int v = corners[k];
            // A corner that splits takes the next free number of its vertex. The other corners all
            // use the vertex's first one.
            indices[3 * size_t(t) + size_t(k)] =
                CornerSplits(v) ? nextCorner[v]++ : m_vertexWords[v] & kZVertexRenderMask;
        }
    }

    // Create the new vertices, and copy the contents of the old ones that still apply.
    const int format = ChooseVertexFormat();
    const int stride = ZVertexFormatStride(format);
    std::vector<uint8_t> vertices(renderCount * size_t(stride));
    // This must come before the swaps, because it reads the old vertices, indices and format from
    // the members.
    CarryOverRenderVertices(indices, format, &vertices);
    m_renderVertices.swap(vertices);
    m_renderIndices.swap(indices);
    m_renderFormat = format;
    m_renderStride = stride;
    m_allocatedRenderCount = int(renderCount);
    m_renderCount++;
    m_indexCount++;
    m_renderState &= ~(kLayoutStale | kRenderFinal);
    m_edgeDirty |= kAllLinesDirty;
}

// Old and new render vertices are matched by triangle corner, so the triangles must be in the same
// order in both index lists. Contents marked stale are skipped, and so are colours or texture
// coordinates that one of the formats lacks.
void CZMeshSurface::CarryOverRenderVertices(const std::vector<unsigned>& newIndices, int newFormat,
                                            std::vector<uint8_t>* newVertices) const {
    if (m_renderVertices.empty() || m_renderIndices.size() != newIndices.size()) return;
    const int newStride = ZVertexFormatStride(newFormat);
    const bool positions = !(m_renderState & kPositionsStale);
    const bool normals = !(m_renderState & kNormalsStale);
    const bool uvs =
        !(m_renderState & kUVsStale) && ZVertexFormatHasUV(newFormat) && ZVertexFormatHasUV(m_renderFormat);
    const bool colors = !(m_renderState & kColorsStale) && ZVertexFormatHasColor(newFormat) &&
                        ZVertexFormatHasColor(m_renderFormat);
    if (!positions && !normals && !uvs && !colors) return;

    // The place of the colour depends on the format, so it is looked up for both. The other
    // contents have the same offset in each format.
    const int oldColor = ZVertexFormatColorOffset(m_renderFormat);
    const int newColor = ZVertexFormatColorOffset(newFormat);
    for (size_t i = 0; i < newIndices.size(); i++) {
        const uint8_t* from = GetRenderVertex(int(m_renderIndices[i]));
        uint8_t* to = newVertices->data() + size_t(newIndices[i]) * size_t(newStride);
        if (positions) memcpy(to, from, 12);
        if (normals) memcpy(to + kZVertexNormalOffset, from + kZVertexNormalOffset, 12);
        if (uvs) memcpy(to + kZVertexUVOffset, from + kZVertexUVOffset, 8);
        if (colors) memcpy(to + newColor, from + oldColor, 4);
    }
}

// ---- Merging

namespace {

// Whether two texture coordinates are equal, relative to the length of the first.
bool AreUVsAlike(const CZVector2& first, const CZVector2& other) {
    constexpr float tolerance = 0.0001f;
    // The limit is squared to avoid a square root. For (3, 4), of length 5, each coordinate may
    // differ by just under 0.0005.
    const float limit = tolerance * tolerance * first.LengthSquared();
    const CZVector2 difference = other - first;
    // The test for zero is needed when the first coordinates are (0, 0): the limit is then 0, and
    // even equal values would fail the comparison.
    auto fits = [limit](float d) { return d == 0 || d * d < limit; };
    return fits(difference.x) && fits(difference.y);
}

constexpr float kNormalTolerance = 0.001f;

}  // namespace

// Marks the render vertices as final even if nothing can be merged; BuildRenderVertices clears the
// mark again. A faceted mesh whose faces bend is left split.
void CZMeshSurface::MergeRenderVertices() {
    m_renderState |= kRenderFinal;
    if (m_renderVertices.empty() || (IsFaceted() && m_facesBend)) return;

    const std::vector<uint8_t> merges = FindMergingVertices();
    if (std::find(merges.begin(), merges.end(), 1) == merges.end()) return;
    // This has to happen before the removal, because ShareCornerUVs still needs the old number of
    // render vertices of each vertex.
    if (HasCornerUVs()) ShareCornerUVs(merges);
    RemoveMergedRenderVertices(merges);
}

// The count follows from where the next vertex begins, so it holds as long as the numbers are
// consecutive. The last vertex ends at the total.
int CZMeshSurface::CountRenderVertices(int vertex) const {
    const int end = vertex + 1 < GetVertexCount() ? GetFirstRenderVertex(vertex + 1) : GetRenderVertexCount();
    return end - GetFirstRenderVertex(vertex);
}

// Whether the render vertices hold texture coordinates that can differ at the corners of a vertex.
bool CZMeshSurface::HasCornerUVs() const {
    return (m_uvMode == kZUVPerCorner || m_uvMode == kZUVSeams) && ZVertexFormatHasUV(m_renderFormat) &&
           !(m_pending & kAutoUVPending);
}

// Marks the vertices with several render vertices that are all equal.
std::vector<uint8_t> CZMeshSurface::FindMergingVertices() const {
    const int vertexCount = GetVertexCount();
    std::vector<uint8_t> merges(static_cast<size_t>(vertexCount));
    // Starts with all vertices that have more than one render vertex; the tests below can just
    // take marks away. A vertex without triangles has one, so the walk around a marked vertex has
    // a triangle to start from.
    for (int v = 0; v < vertexCount; v++) merges[v] = CountRenderVertices(v) > 1;

    // Their triangles must have the same face attributes.
    const bool testFaceNormals = m_normalMode == kZNormalsFaceted && !(m_pending & kFaceNormalsPending);
    const bool testFaceColors = m_colorMode == kZColorPerFace;
    if (testFaceNormals || testFaceColors) {
        for (int v = 0; v < vertexCount; v++) {
            if (!merges[v]) continue;
            CZMeshFanCirculator fan;
            fan.Begin(*this, v, IsSmoothVertex(v));
            const int first = fan.GetTriangle();
            // Each triangle is compared with the first one, not with its neighbour, so small
            // differences can't add up around the vertex. The walk ends at the first mismatch.
            for (; merges[v] && !fan.IsDone(); fan.Step()) {
                const int t = fan.GetTriangle();
                if (testFaceNormals && !m_faceNormals[t].NearlyEquals(m_faceNormals[first], kNormalTolerance))
                    merges[v] = false;
                if (testFaceColors && memcmp(&m_faceColors[t], &m_faceColors[first], 4) != 0)
                    merges[v] = false;
            }
        }
    }

    // Their render vertices must have equal normals and texture coordinates, if these are only stored there.
    const bool testNormals = m_normalMode == kZNormalsCrease && !(m_pending & kCreaseNormalsPending);
    const bool testUVs = HasCornerUVs();
    if (testNormals || testUVs) {
        for (int v = 0; v < vertexCount; v++) {
            const int first = GetFirstRenderVertex(v), end = first + CountRenderVertices(v);
            for (int r = first + 1; merges[v] && r < end; r++) {
                if (testNormals && !GetRenderNormal(r).NearlyEquals(GetRenderNormal(first), kNormalTolerance))
                    merges[v] = false;
                if (testUVs && !AreUVsAlike(*GetRenderUV(first), *GetRenderUV(r))) merges[v] = false;
            }
        }
    }
    return merges;
}

// Texture coordinates that are equal at all corners of a vertex become those of the vertex.
void CZMeshSurface::ShareCornerUVs(const std::vector<uint8_t>& merges) {
    const bool hadSeams = m_uvMode == kZUVSeams;
    auto staysSplit = [&](int v) { return !merges[v] && CountRenderVertices(v) > 1; };
    bool allShared = true;
    for (int v = 0; v < GetVertexCount(); v++)
        if (staysSplit(v) && (!hadSeams || IsUVSeamVertex(v))) allShared = false;

    m_uvMode = allShared ? kZUVPerVertex : kZUVSeams;
    if (!hadSeams) SetUVFlag();
    if (allShared) {
        if (hadSeams) ClearUVSeams();
        return;
    }
    for (int v = 0; v < GetVertexCount(); v++) {
        // A merged vertex has equal coordinates at all its corners, so it is no longer a seam.
        if (hadSeams && merges[v]) SetUVSeam(v, false);
        if (!hadSeams && staysSplit(v)) SetUVSeam(v, true);
    }
}

// Keeps one render vertex of each marked vertex, and closes the gaps. All render vertices that another vertex
// keeps move by the same distance.
void CZMeshSurface::RemoveMergedRenderVertices(const std::vector<uint8_t>& merges) {
    std::vector<int> removedBefore(merges.size());
    int removed = 0, next = 0;
    for (int v = 0; v < GetVertexCount(); v++) {
        removedBefore[v] = removed;
        const int first = GetFirstRenderVertex(v);
        // The count must be taken before this vertex's word is changed below. The next vertex's
        // word still holds its old number, as the loop goes upwards.
        const int count = CountRenderVertices(v);
        const int kept = merges[v] ? 1 : count;
        // The vertices move down or stay, so those not yet visited aren't overwritten. Source and
        // target can overlap, hence memmove.
        memmove(GetRenderVertex(next), GetRenderVertex(first), size_t(kept) * size_t(m_renderStride));
        for (int i = 0; i < kept; i++) m_continuation[next + i] = i > 0;
        m_vertexWords[v] = (m_vertexWords[v] & ~kZVertexRenderMask) | unsigned(next);
        next += kept;
        removed += count - kept;
    }
    // Shortening has to wait until the loop is done, since the count of the last vertex depends on
    // the old total.
    m_renderVertices.resize(size_t(next) * size_t(m_renderStride));
    m_continuation.resize(size_t(next));

    for (int t = 0; t < GetTriangleCount(); t++) {
        int corners[3];
        GetTriangleVertices(t, corners);
        for (int k = 0; k < 3; k++) {
            unsigned& index = m_renderIndices[3 * size_t(t) + size_t(k)];
            const int v = corners[k];
            // The vertex words already hold the new numbers here. An index of a vertex that wasn't
            // merged keeps its place among that vertex's render vertices.
            index = merges[v] ? unsigned(GetFirstRenderVertex(v)) : index - unsigned(removedBefore[v]);
        }
    }
    m_renderCount++;
    m_indexCount++;
    m_edgeDirty |= kAllLinesDirty;
}

// ---- Contents

void CZMeshSurface::RefreshRenderVertices() {
    if (m_renderVertices.empty()) return;
    const uint8_t stale = m_renderState;
    m_renderState &= ~kContentsStale;

    // Copies a vertex's value into all render vertices made from it.
    auto spread = [this](int offset, const auto* values) {
        const uint8_t* continuation = m_continuation.data();
        uint8_t* to = m_renderVertices.data() + offset;
        ptrdiff_t v = -1;
        for (size_t r = 0; r < m_continuation.size(); r++, to += m_renderStride) {
            // The vertex number advances at each mark of 0, so it starts at -1. Marks 0, 0, 1, 1,
            // 0 give vertices 0, 1, 1, 1, 2. An extra or missing 0 would shift the values of all
            // later vertices.
            v += !continuation[r];
            memcpy(to, &values[v], sizeof(*values));
        }
        m_renderCount++;
    };
    // Copies a triangle's value into the render vertices of its corners.
    auto spreadFaces = [this](int offset, const auto* values) {
        for (size_t i = 0; i < m_renderIndices.size(); i++)
            memcpy(GetRenderVertex(int(m_renderIndices[i])) + offset, &values[i / 3], sizeof(*values));
        m_renderCount++;
    };

    if (stale & kPositionsStale) spread(kZVertexPositionOffset, m_positions.data());
    if (stale & kNormalsStale) {
        if (m_normalMode == kZNormalsSmooth) spread(kZVertexNormalOffset, m_vertexNormals.data());
        if (m_normalMode == kZNormalsFaceted) spreadFaces(kZVertexNormalOffset, m_faceNormals.data());
    }
    if ((stale & kColorsStale) && ZVertexFormatHasColor(m_renderFormat)) {
        const int offset = ZVertexFormatColorOffset(m_renderFormat);
        if (m_colorMode == kZColorPerFace) spreadFaces(offset, m_faceColors.data());
        // The sizes are compared because spread reads one colour for each vertex and would
        // otherwise run past the end of a shorter array.
        if (m_colorMode == kZColorPerVertex && m_colors.size() == m_positions.size())
            spread(offset, m_colors.data());
        // The copied colours bring their own alpha byte, so the alpha of the last drawing has to
        // be written again.
        m_alphaApplied = false;
    }
}

// Overwrites the alpha of all render vertices, the last of the four colour bytes. The format must
// have colours, or the offset would be meaningless; GetRenderLayout checks this first.
void CZMeshSurface::SetVertexAlpha(float alpha) {
    const uint8_t value = ZColorToBytes({0, 0, 0, alpha}).a;
    const int offset = ZVertexFormatColorOffset(m_renderFormat) + 3;
    for (int r = 0; r < GetRenderVertexCount(); r++) GetRenderVertex(r)[offset] = value;
    m_renderCount++;
}

// The layout points into the mesh's own storage, so it must be fetched again after the render
// vertices are rebuilt, merged or released. Without render vertices its data stays at the default.
void CZMeshSurface::GetPositionLayout(CZVertexArrayLayout* layout) const {
    *layout = CZVertexArrayLayout();
    if (m_renderVertices.empty()) return;
    layout->data = m_renderVertices.data();
    layout->size = m_renderVertices.size();
    layout->stride = m_renderStride;
    layout->position = kZVertexPositionOffset;
}

void CZMeshSurface::GetRenderLayout(bool colors, float alpha, CZVertexArrayLayout* layout) {
    const bool hasColors = colors && ZVertexFormatHasColor(m_renderFormat);
    // The alpha is written into the vertices just when it differs from the last one or the colours
    // were refreshed. Repeated drawing with the same alpha thus changes neither the vertices nor
    // m_renderCount.
    if (hasColors && (!m_alphaApplied || alpha != m_lastAlpha)) {
        SetVertexAlpha(alpha);
        m_lastAlpha = alpha;
        m_alphaApplied = true;
    } else if (!hasColors) {
        // Forgets the last alpha, so the next drawing with colours writes it again whatever its
        // value.
        m_lastAlpha = -1;
        m_alphaApplied = false;
    }

    GetPositionLayout(layout);
    if (!layout->data) return;
    layout->normal = kZVertexNormalOffset;
    if (ZVertexFormatHasUV(m_renderFormat)) layout->texCoord = kZVertexUVOffset;
    if (hasColors) layout->color = ZVertexFormatColorOffset(m_renderFormat);
}

// ---- Release and diagnostics

void CZMeshSurface::ReleaseRenderData() {
    m_renderVertices = {};
    m_renderIndices = {};
    m_continuation.clear();
    m_renderFormat = kZVertexFormatNone;
    m_renderStride = 0;
    m_allocatedRenderCount = 0;
    m_renderCount++;
    m_indexCount++;
    m_edgeDirty |= kAllLinesDirty;
    m_facesBend = false;
    m_renderState = kLayoutStale | kContentsStale;
}

// Tests whether the render data fits together. Without render vertices, the format and stride must
// be reset as ReleaseRenderData leaves them.
bool CZMeshSurface::CheckRenderData() const {
    if (m_renderVertices.empty()) return m_renderFormat == kZVertexFormatNone && m_renderStride == 0;
    const int renderCount = GetRenderVertexCount();
    if (m_renderStride == 0 || m_renderStride != ZVertexFormatStride(m_renderFormat)) return false;
    if (m_renderIndices.size() != m_halfEdges.size() || m_vertexWords.size() != m_positions.size())
        return false;
    if (renderCount < GetVertexCount() || m_allocatedRenderCount < GetVertexCount()) return false;
    // Each vertex must have exactly one first render vertex, since RefreshRenderVertices counts
    // the vertices by these marks.
    if (std::count(m_continuation.begin(), m_continuation.end(), 0) != GetVertexCount()) return false;
    for (unsigned index : m_renderIndices)
        if (index >= unsigned(renderCount)) return false;
    for (int v = 0; v < GetVertexCount(); v++)
        if (GetFirstRenderVertex(v) >= renderCount) return false;
    return true;
}

// A mesh without triangles counts as ready even if it has no render vertices. The comparison of
// sizes notices triangles or vertices added since the last build. Stale contents don't matter
// here, just the layout.
bool CZMeshSurface::IsRenderDataReady() const {
    if (m_renderState & kLayoutStale) return false;
    const bool hasVertices = !m_renderVertices.empty() && !m_continuation.empty();
    return (m_halfEdges.empty() || hasVertices) && m_renderIndices.size() == m_halfEdges.size() &&
           m_vertexWords.size() == m_positions.size();
}

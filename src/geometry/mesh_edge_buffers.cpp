// The outlines of a mesh: lists of all its edges, of the hard ones, and of those where it turns away from the
// camera. A list is only rebuilt when its inputs have changed.
#include <algorithm>

#include "geometry/mesh_surface.h"
#include "render_gl/graph_port.h"

// The mesh's own index array is handed out without a copy, so the pointer in the view is good only
// as long as m_renderIndices isn't changed.
void CZMeshSurface::GetTriangleIndexBuffer(CZIndexBufferView* view) const {
    *view = CZIndexBufferView();
    // Set before the early return, so that a caller can compare counters even when it gets no
    // data.
    view->changeCounter = m_indexCount;
    if (!CanMakeLines(0) || m_renderIndices.empty()) return;
    view->data = m_renderIndices.data();
    view->byteSize = m_renderIndices.size() * sizeof(unsigned);
    view->primitiveCount = GetTriangleCount();
    view->elementType = kZComponentUInt;
}

// Whether lines can be made: the render vertices and the data given by EPending flags must be up to date.
bool CZMeshSurface::CanMakeLines(uint8_t pending) const {
    // The mask adds conditions to the fixed ones. With 0, pending normals or edge classes don't
    // matter; with kFaceNormalsPending, the answer is false until the face normals are made.
    return !m_build && !(m_renderState & kLayoutStale) && !m_renderVertices.empty() && !(m_pending & pending);
}

// A half-edge number holds both the triangle and the corner. Number 8 is corner 2 of triangle 2,
// whose corners start at index 6. The next corner wraps around to 0, so the line joins entries 6
// and 8 of m_renderIndices.
void CZMeshSurface::AddEdgeLine(CZIndexBuffer* lines, int halfEdge) const {
    // From corner k to the next one, the end first.
    const unsigned* corners = &m_renderIndices[size_t(halfEdge / 3) * 3];
    const int k = halfEdge % 3;
    lines->AddLine(corners[(k + 1) % 3], corners[k]);
}

// An internal edge, which divides a polygon, qualifies only when neither of its triangles has
// another one. The two then form a quad, which can be bent along its diagonal. In a pentagon cut
// into three triangles, the middle one has two internal edges, so neither diagonal passes.
bool CZMeshSurface::CanBeOutline(int halfEdge) const {
    const CZHalfEdge& edge = m_halfEdges[halfEdge];
    if (!edge.Has(CZHalfEdge::kInternal)) return true;
    auto isHalfOfQuad = [this](int diagonal) {
        return !m_halfEdges[ZNextHalfEdge(diagonal)].Has(CZHalfEdge::kInternal) &&
               !m_halfEdges[ZPrevHalfEdge(diagonal)].Has(CZHalfEdge::kInternal);
    };
    // The twin is tested first because the last call uses it as an index.
    return edge.twin >= 0 && isHalfOfQuad(halfEdge) && isHalfOfQuad(edge.twin);
}

namespace {

// Creates the list on first use and empties it on later ones. Callers check CanMakeLines first,
// since a vertex count of 0 would wrap the maximum index around to the largest unsigned value. A
// line takes two indices, so 50 expected lines reserve 100.
CZIndexBuffer* StartLines(std::unique_ptr<CZIndexBuffer>* lines, int renderVertexCount, int expectedLines) {
    if (!*lines) *lines = std::make_unique<CZIndexBuffer>(false);
    (*lines)->Clear();
    (*lines)->SetMaxIndex(unsigned(renderVertexCount) - 1);
    (*lines)->Reserve(unsigned(expectedLines) * 2);
    return lines->get();
}

// Sets the view of a list that may not exist yet. The counter is always set.
void ExportLines(const CZIndexBuffer* lines, bool valid, int changeCounter, CZIndexBufferView* view) {
    *view = CZIndexBufferView();
    view->changeCounter = changeCounter;
    // An earlier list may still exist while the mesh isn't ready. It is withheld then, and the
    // view stays empty.
    if (valid && lines) lines->Export(view);
}

}  // namespace

void CZMeshSurface::GetWireframeLines(CZIndexBufferView* view, std::vector<int>* partLineCounts) {
    const bool valid = CanMakeLines(0);
    if (valid && ((m_edgeDirty & kWireframeDirty) || !m_wireframeLines)) {
        CZIndexBuffer* lines = StartLines(&m_wireframeLines, GetRenderVertexCount(), m_edgeCount);
        m_partLineCounts.clear();
        int h = 0;
        for (const CZMeshPart& part : m_parts) {
            const int before = lines->GetPrimitiveCount();
            // h runs on from part to part, since their triangles follow each other: parts of 2 and
            // 3 triangles cover half-edges 0 to 5 and 6 to 14.
            for (const int end = h + 3 * part.triangleCount; h < end; h++) {
                const CZHalfEdge& edge = m_halfEdges[h];
                // Of a linked pair, only the lower number draws: half-edges 4 and 9 give one line,
                // at 4. An open edge has no twin, so it draws itself.
                const bool first = edge.twin < 0 || edge.twin > h;
                if (first && !edge.Has(CZHalfEdge::kInternal)) AddEdgeLine(lines, h);
            }
            m_partLineCounts.push_back(lines->GetPrimitiveCount() - before);
        }
        m_edgeDirty &= ~kWireframeDirty;
        m_wireframeCount++;
    }
    ExportLines(m_wireframeLines.get(), valid, m_wireframeCount, view);
    if (partLineCounts) *partLineCounts = valid ? m_partLineCounts : std::vector<int>();
}

void CZMeshSurface::GetCreaseEdgeLines(CZIndexBufferView* view) {
    const bool valid = CanMakeLines(kEdgeClassesPending);
    if (valid && ((m_edgeDirty & kCreaseLinesDirty) || !m_creaseLines)) {
        CZIndexBuffer* lines = StartLines(&m_creaseLines, GetRenderVertexCount(), m_hardEdgeCount);
        for (int h = 0; h < GetHalfEdgeCount(); h++) {
            const CZHalfEdge& edge = m_halfEdges[h];
            // The comparison with h also drops open edges, whose twin is -1, so borders are never
            // in this list.
            if (edge.Has(CZHalfEdge::kHard) && edge.twin > h && !IsPoint(h)) AddEdgeLine(lines, h);
        }
        m_edgeDirty &= ~kCreaseLinesDirty;
        m_creaseLineCount++;
    }
    ExportLines(m_creaseLines.get(), valid, m_creaseLineCount, view);
}

void CZMeshSurface::GetVisibleCreaseEdgeLines(const CZMeshView& from, CZIndexBufferView* view) {
    const bool valid = CanMakeLines(kFaceNormalsPending | kEdgeClassesPending);
    // This has to come before the dirty bits are tested, because a new viewpoint sets
    // kVisibleCreasesDirty in there.
    if (valid) UpdateBackFacing(from);
    if (valid && ((m_edgeDirty & kVisibleCreasesDirty) || !m_visibleCreaseLines)) {
        CZIndexBuffer* lines = StartLines(&m_visibleCreaseLines, GetRenderVertexCount(), m_hardEdgeCount);
        for (int h = 0; h < GetHalfEdgeCount(); h++) {
            const CZHalfEdge& edge = m_halfEdges[h];
            if (edge.Has(CZHalfEdge::kHard) && edge.twin > h && !m_backFacing[h / 3] &&
                !m_backFacing[edge.twin / 3])
                AddEdgeLine(lines, h);
        }
        m_edgeDirty &= ~kVisibleCreasesDirty;
        // GetCreaseEdgeLines uses the same counter, so rebuilding either list changes the value
        // that both report.
        m_creaseLineCount++;
    }
    ExportLines(m_visibleCreaseLines.get(), valid, m_creaseLineCount, view);
}

void CZMeshSurface::GetSilhouetteEdgeLines(const CZMeshView& from, CZIndexBufferView* view) {
    const bool valid = CanMakeLines(kFaceNormalsPending);
    if (valid) {
        UpdateBackFacing(from);
        const bool twoSided = from.isTwoSided || !m_singleSided;
        // This bit isn't a dirty mark: it remembers the mode in which the present list was made,
        // so that a change of mode alone forces a rebuild.
        const bool madeTwoSided = (m_edgeDirty & kSilhouettesTwoSided) != 0;
        if ((m_edgeDirty & kSilhouettesDirty) || twoSided != madeTwoSided || !m_silhouetteLines) {
            CZIndexBuffer* lines =
                StartLines(&m_silhouetteLines, GetRenderVertexCount(), std::max(16, GetHalfEdgeCount() / 20));
            for (int h = 0; h < GetHalfEdgeCount(); h++) {
                const CZHalfEdge& edge = m_halfEdges[h];
                // Across a seam the two triangles have opposite orientations, so their facing
                // flags can't be compared.
                if (edge.Has(CZHalfEdge::kSeam) || !CanBeOutline(h)) continue;
                // No test for the first half-edge is needed here. If triangle 0 faces the viewer
                // and triangle 1 doesn't, their edge passes from the side of triangle 0 only.
                const bool front = !m_backFacing[h / 3];
                // A border, or the front side of an edge whose other side faces away.
                const bool shows = edge.twin < 0 ? twoSided || front : front && m_backFacing[edge.twin / 3];
                if (shows && !IsPoint(h)) AddEdgeLine(lines, h);
            }
            m_edgeDirty &= ~(kSilhouettesDirty | kSilhouettesTwoSided);
            if (twoSided) m_edgeDirty |= kSilhouettesTwoSided;
            m_silhouetteCount++;
        }
    }
    ExportLines(m_silhouetteLines.get(), valid, m_silhouetteCount, view);
}

// Takes no viewpoint: it lists the edges that could be an outline from somewhere, with what is
// needed to decide that later. Nothing is cached, so each call refills the array and changes the
// counter, and the pointer in an earlier layout is no longer good.
void CZMeshSurface::GetSilhouetteEdgeVertices(CZVertexArrayLayout* layout, int* edgeCount) {
    *layout = CZVertexArrayLayout();
    *edgeCount = 0;
    m_silhouetteCount++;
    m_silhouetteVertices.clear();
    if (!CanMakeLines(kFaceNormalsPending)) return;

    m_silhouetteVertices.reserve(size_t(m_edgeCount) * 10);
    auto renderPosition = [this](int triangle, int corner) {
        return GetRenderPosition(int(m_renderIndices[size_t(triangle) * 3 + size_t(corner)]));
    };
    for (int h = 0; h < GetHalfEdgeCount(); h++) {
        const CZHalfEdge& edge = m_halfEdges[h];
        const bool first = edge.twin < 0 || edge.twin > h;
        // CanBeOutline passes an internal edge only if it has a twin, so the comparison of normals
        // below can use edge.twin as an index.
        if (!first || edge.Has(CZHalfEdge::kSeam) || !CanBeOutline(h) || IsPoint(h)) continue;
        // Flat quads are common, and need no room for their diagonals.
        if (edge.Has(CZHalfEdge::kInternal) &&
            GetOutlineNormal(h / 3).Equals(GetOutlineNormal(edge.twin / 3)))
            continue;

        // Both ends of the edge, each with the normals of both triangles and a point on each. At a border,
        // both normals are (5, 5, 5), by which the edge programs recognise it.
        const int t = h / 3, k = h % 3;
        const CZVector3 ends[2] = {renderPosition(t, k), renderPosition(t, (k + 1) % 3)};
        const bool open = edge.twin < 0;
        const CZVector3 border(5, 5, 5);
        for (const CZVector3& end : ends) {
            m_silhouetteVertices.push_back(end);
            m_silhouetteVertices.push_back(open ? border : GetOutlineNormal(t));
            m_silhouetteVertices.push_back(open ? border : GetOutlineNormal(edge.twin / 3));
            // Corner 1 will do for the point, since each corner of a triangle lies in its plane.
            m_silhouetteVertices.push_back(open ? ends[0] : renderPosition(t, 1));
            m_silhouetteVertices.push_back(open ? ends[1] : renderPosition(edge.twin / 3, 1));
        }
        (*edgeCount)++;
    }
    if (*edgeCount == 0) return;
    layout->data = m_silhouetteVertices.data();
    layout->size = m_silhouetteVertices.size() * sizeof(CZVector3);
    // Five vectors of 12 bytes each. The offsets follow the order in which the loop above appends
    // them, so the two must change together.
    layout->stride = 60;
    layout->position = 0;
    layout->normal = 12;
    layout->normal2 = 24;
    layout->controlPoint = 36;
    layout->controlPoint2 = 48;
}

void CZMeshSurface::UpdateBackFacing(const CZMeshView& from) {
    if (m_build || (!(m_edgeDirty & kBackFacingDirty) && m_backFacingFrom.IsSamePlace(from))) return;
    m_backFacing.resize(size_t(GetTriangleCount()));
    for (int t = 0; t < GetTriangleCount(); t++) {
        // The first corner stands for the whole triangle, as the sign of the product below is the
        // same for each point of its plane.
        const CZVector3& point = m_positions[m_halfEdges[3 * size_t(t)].GetVertex()];
        const CZVector3 towardsViewer = from.isParallel ? from.towardsViewer : from.eye - point;
        // A triangle seen exactly edge-on counts as facing away. With the normal (0, 0, 1) and the
        // point at the origin, an eye at (0, 0, 5) gives 5, a front; an eye at (3, 0, 0) gives 0,
        // a back.
        m_backFacing[t] = GetOutlineNormal(t).Dot(towardsViewer) <= 0;
    }
    m_backFacingFrom = from;
    m_edgeDirty &= ~kBackFacingDirty;
    // Only these two lists depend on the viewpoint. The wireframe and the full crease list stay
    // valid when the camera moves.
    m_edgeDirty |= kVisibleCreasesDirty | kSilhouettesDirty;
}

void CZMeshSurface::FreeEdgeData() {
    m_silhouetteVertices = {};
    m_wireframeLines.reset();
    m_creaseLines.reset();
    m_visibleCreaseLines.reset();
    m_silhouetteLines.reset();
    m_partLineCounts.clear();
    m_backFacing = {};
    // The counters move on although nothing is rebuilt, so that holders of the old buffers notice
    // that these are gone.
    m_wireframeCount++;
    m_creaseLineCount++;
    m_silhouetteCount++;
    m_edgeDirty = kAllEdgesDirty;
}

// Building meshes: linking new triangles to existing ones, repairing places that aren't a surface, and giving
// the triangles of each part the same orientation.
#include <algorithm>
#include <climits>
#include <numeric>

#include "core/polygon_math.h"
#include "core/status.h"
#include "entity/universe_mgr.h"
#include "geometry/mesh_circulators.h"
#include "geometry/mesh_surface.h"
#include "geometry/mesh_topology_build.h"
#include "geometry/mesh_utilities.h"
#include "geometry/polygon_2d.h"

// Links triangles one at a time into half-edges while a build is open, then turns the result into
// a surface. BeginTopology opens the build, AddTriangle extends it, with AddQuad and the polygon
// methods cutting larger faces into triangles, and EndTopology closes it. Half-edge 3t + k belongs
// to triangle t and stores the vertex it ends at, so its start is the end of the previous one. Its
// twin is the half-edge across the edge, or a negative marker. An edge with a third triangle is
// only marked during adding; EndTopology pairs such edges where it can, splits vertices, orients
// the parts and reorders the mesh.
constexpr int kMaxVertices = 1 << 28;
// Up to this size, the better but slower triangle order is used.
constexpr int kSmallMesh = 2048;
constexpr int kFanCacheSize = 12;

using Build = CZMeshTopologyBuild;

// Lists the half-edges touching a vertex in pairs: the one that leaves it, then the one that
// arrives in the same triangle. A vertex with five triangles gets ten entries. The index behind
// the list is built at the first call and not updated, so no triangle may be added afterwards; the
// callers run inside EndTopology, which then drops the build.
void CZMeshTopologyBuild::GetHalfEdgesAt(int vertex, const std::vector<CZHalfEdge>& halfEdges,
                                         std::vector<int>* list) {
    if (m_cornersFrom.empty()) {
        m_cornersFrom.resize(fans.size() + 1, 0);
        // Counting by end vertex gives the same numbers as counting by start vertex, because a
        // triangle has one half-edge arriving and one leaving at each corner. The running sum
        // turns counts of 2, 0 and 3 into the offsets 0, 2, 2, 5.
        for (const CZHalfEdge& edge : halfEdges) m_cornersFrom[edge.GetVertex() + 1]++;
        std::partial_sum(m_cornersFrom.begin(), m_cornersFrom.end(), m_cornersFrom.begin());
        m_corners.resize(halfEdges.size());
        std::vector<int> next(m_cornersFrom.begin(), m_cornersFrom.end() - 1);
        for (int h = 0; h < int(halfEdges.size()); h++)
            m_corners[next[halfEdges[ZPrevHalfEdge(h)].GetVertex()]++] = h;
    }
    list->clear();
    for (int i = m_cornersFrom[vertex]; i < m_cornersFrom[vertex + 1]; i++) {
        list->push_back(m_corners[i]);
        list->push_back(ZPrevHalfEdge(m_corners[i]));
    }
}

// ---- Vertices

int CZMeshSurface::InsertVertices(int count, int index) {
    // Taken before the base class adds its vertices, since the checks and the padding below need
    // the old count.
    const int old = GetVertexCount();
    if (count <= 0) return kZNothingToDo;
    if (int64_t(old) + count >= kMaxVertices || index < 0 || index > old) return kZFailed;
    // During a build, edges are registered under their vertex numbers, and nothing here renumbers
    // those entries. Once there are triangles, vertices can therefore only be appended.
    if (m_build && index < old && GetTriangleCount() > 0) return kZFailed;
    const int status = CZSurface::InsertVertices(count, index);
    if (ZFailed(status)) return status;

    // The resize brings the array to the old vertex count first, so that the insertion at index is
    // within range and the array ends up with one entry per vertex.
    m_vertexWords.resize(size_t(old), kZVertexNewWord);
    m_vertexWords.insert(m_vertexWords.begin() + index, size_t(count), kZVertexNewWord);
    m_vertexHalfEdges.resize(size_t(old), -1);
    m_vertexHalfEdges.insert(m_vertexHalfEdges.begin() + index, size_t(count), -1);
    if (m_build) m_build->fans.insert(m_build->fans.begin() + index, size_t(count), Build::Fan());

    // The vertices after the new ones have new numbers.
    if (index < old) {
        // With index 2 and count 3, a half-edge that ended at vertex 4 now ends at 7, while one
        // ending at 1 stays as it is.
        for (CZHalfEdge& edge : m_halfEdges)
            if (edge.GetVertex() >= index) edge.SetVertex(edge.GetVertex() + count);
    }
    return status;
}

// A copy takes over only the UV seam flag from the words of its original. The other flags are
// worked out again in GrowParts.
int CZMeshSurface::DuplicateVertex(int vertex, int count, std::vector<int>* copies) {
    const int status = CZSurface::DuplicateVertex(vertex, count, copies);
    if (status != kZDone) return status;
    for (int copy : *copies) m_vertexWords[copy] |= m_vertexWords[vertex] & kZVertexUVSeam;
    return status;
}

// ---- Adding faces

void CZMeshSurface::BeginTopology(int expectedTriangles) {
    // A second call during a build changes nothing, so edges registered so far are kept.
    if (m_build) return;
    ReleaseRenderData();
    m_pending |= kAllPending;
    m_build = std::make_unique<Build>();
    // Triangles the mesh already has must be registered too, or new ones couldn't be linked to
    // them.
    RebuildVertexFans();
    if (expectedTriangles <= 0) return;

    const size_t total = size_t(GetTriangleCount()) + size_t(expectedTriangles);
    m_halfEdges.reserve(total * 3);
    m_build->blocks.reserve(total * 5 / 8);
    if (m_colorMode == kZColorPerFace) m_faceColors.reserve(total);
}

// Registers each half-edge under its two ends. A triangle has exactly one half-edge starting at
// each of its corners, so counting at the start vertex counts every triangle once per corner.
// Non-manifold counts need no rebuilding, because SplitVertices leaves no such marker in a
// finished mesh.
void CZMeshSurface::RebuildVertexFans() {
    m_build->fans.resize(m_positions.size());
    for (int h = 0; h < GetHalfEdgeCount(); h++) {
        const int start = m_halfEdges[ZPrevHalfEdge(h)].GetVertex();
        const int end = m_halfEdges[h].GetVertex();
        m_build->SetEdge(start, end, h);
        m_build->fans[start].triangleCount++;
    }
}

// Whether a triangle has the same corners as a new one, whose edges all exist.
bool CZMeshSurface::HasTriangle(const int corners[3], const int edges[3]) const {
    // Three open edges of different triangles are the border of a hole.
    auto isOpen = [&](int k) { return m_halfEdges[edges[k]].twin == kZTwinOpen; };
    const int t0 = edges[0] / 3, t1 = edges[1] / 3, t2 = edges[2] / 3;
    if (isOpen(0) && isOpen(1) && isOpen(2) && t0 != t1 && t1 != t2 && t2 != t0) return false;

    // Test the triangle at an open edge or, without one, those on both sides of a linked edge.
    int open = -1, linked = -1;
    // Counting down leaves the lowest matching k in each variable. An open edge belongs to a
    // single triangle, so testing that one settles the question.
    for (int k = 2; k >= 0; k--) {
        if (isOpen(k)) open = k;
        if (m_halfEdges[edges[k]].twin >= 0) linked = k;
    }
    auto hasCorners = [&](int triangle) {
        int other[3];
        GetTriangleVertices(triangle, other);
        // The order of the corners doesn't matter, so a triangle facing the other way counts as
        // the same one.
        return std::is_permutation(corners, corners + 3, other);
    };
    if (open >= 0) return hasCorners(edges[open] / 3);
    // If no edge is linked either, edge 0 is used. Its twin is a negative marker then, and only
    // its own triangle is tested.
    const int edge = edges[std::max(linked, 0)], twin = m_halfEdges[edge].twin;
    return hasCorners(edge / 3) || (twin >= 0 && hasCorners(twin / 3));
}

// Appends one triangle and links its edges, or returns kZFailed and leaves the mesh as it was. It
// fails without an open build, with a repeated or unknown corner, with a triangle that exists
// already, and when half-edge numbers would no longer fit an int. Neighbours are linked even if
// they face opposite ways; GrowPart sorts that out later.
int CZMeshSurface::AddTriangle(const int corners[3], bool flip) {
    if (!m_build || int64_t(GetTriangleCount() + 1) * 3 > INT_MAX) return kZFailed;
    const int c[3] = {corners[0], flip ? corners[2] : corners[1], flip ? corners[1] : corners[2]};
    if (c[0] == c[1] || c[1] == c[2] || c[2] == c[0]) return kZFailed;
    for (int corner : c)
        if (corner < 0 || corner >= GetVertexCount()) return kZFailed;

    // Look for its edges among those at its corners, the latest first.
    int found[3];
    for (int k = 0; k < 3; k++) found[k] = m_build->FindEdge(c[k], c[(k + 1) % 3]);
    if (found[0] >= 0 && found[1] >= 0 && found[2] >= 0 && HasTriangle(c, found)) return kZFailed;

    // Link its half-edges.
    const int first = GetHalfEdgeCount();
    // There are three cases for an edge that exists. If it is open, the two half-edges become
    // twins. If it is marked as non-manifold, the new one just joins the others. If it is linked,
    // this is the third triangle, so the old pair is separated and all three are marked. An edge
    // shared by four triangles thus adds 3 and then 1 to the count at both its ends.
    for (int k = 0; k < 3; k++) {
        const int a = c[k], b = c[(k + 1) % 3];
        CZHalfEdge edge;
        edge.SetVertex(b);
        if (found[k] >= 0) {
            CZHalfEdge& other = m_halfEdges[found[k]];
            Build::Fan* ends[] = {&m_build->fans[a], &m_build->fans[b]};
            if (other.twin == kZTwinOpen) {
                // The number first + k is that of the half-edge appended at the end of this pass.
                other.twin = first + k;
                edge.twin = found[k];
            } else if (other.twin == kZTwinNonManifold) {
                edge.twin = kZTwinNonManifold;
                for (Build::Fan* fan : ends) fan->nonManifoldCount++;
            } else {
                // The old partner has to be marked first, as the next line overwrites the number
                // that leads to it.
                m_halfEdges[other.twin].twin = kZTwinNonManifold;
                other.twin = edge.twin = kZTwinNonManifold;
                for (Build::Fan* fan : ends) {
                    fan->state = Build::kNonManifold;
                    fan->nonManifoldCount += 3;
                }
            }
        }
        // This may move the array, so the reference to the other half-edge must not be used after
        // it.
        m_halfEdges.push_back(edge);
        m_vertexHalfEdges[a] = first + k;
    }

    // Register the new edges at the corners.
    for (int k = 0; k < 3; k++) {
        // Done after all three lookups, so later triangles find these half-edges before older ones
        // on the same edge.
        m_build->fans[c[k]].triangleCount++;
        m_build->SetEdge(c[k], c[(k + 1) % 3], first + k);
    }
    // Keeps one colour per triangle, so that the array stays as long as the triangle list.
    if (m_colorMode == kZColorPerFace) m_faceColors.push_back({0, 0, 0, 1});
    return kZDone;
}

namespace {

// Both lists are optional. The UV list needs three entries per triangle, one for each corner.
void ReserveLists(int triangles, std::vector<bool>* added, std::vector<CZVector2>* triangleUVs) {
    if (added) added->reserve(added->size() + size_t(triangles));
    if (triangleUVs) triangleUVs->reserve(triangleUVs->size() + size_t(triangles) * 3);
}

}  // namespace

// Splits the quad along the diagonal from corner f to f + 2 and returns how many triangles were
// added. With f = 1 they are 1, 2, 3 and 1, 3, 0. Corners are checked first because choosing the
// diagonal reads their positions. One triangle may be refused while the other is added.
int CZMeshSurface::AddQuad(const int corners[4], bool flip, bool keepFirstDiagonal,
                           const CZVector2* cornerUVs, std::vector<bool>* added,
                           std::vector<CZVector2>* triangleUVs) {
    for (int i = 0; i < 4; i++)
        if (corners[i] < 0 || corners[i] >= GetVertexCount()) return 0;
    ReserveLists(2, added, triangleUVs);

    // A concave quad is split at its reflex corner.
    int f = 0;
    if (!keepFirstDiagonal) {
        f = ZQuadSplitVertex(&m_positions[corners[0]], &m_positions[corners[1]], &m_positions[corners[2]],
                             &m_positions[corners[3]]);
        f = std::max(f, 0);
    }

    // Mark the edge between the two triangles as internal.
    int count = 0;
    if (ZAddTriangleFromList(this, f, (f + 1) % 4, (f + 2) % 4, corners, flip, cornerUVs, added,
                             triangleUVs)) {
        // The new triangle's half-edges are the last three. In f, f + 1, f + 2 the diagonal closes
        // the triangle and is the last one; flipping exchanges the second and third corners, which
        // makes it the first, three from the end.
        m_halfEdges[m_halfEdges.size() - (flip ? 3 : 1)].word |= CZHalfEdge::kInternal;
        count++;
    }
    if (ZAddTriangleFromList(this, f, (f + 2) % 4, (f + 3) % 4, corners, flip, cornerUVs, added,
                             triangleUVs)) {
        // Here the diagonal f to f + 2 comes first, so the two positions are the other way round.
        m_halfEdges[m_halfEdges.size() - (flip ? 1 : 3)].word |= CZHalfEdge::kInternal;
        count++;
    }
    return count;
}

// Cuts the polygon into count - 2 triangles without any geometric test, which only works for
// convex ones. Six corners give 0 1 2, 0 2 5, 5 2 3 and 5 3 4. Returns the number of triangles
// really added.
int CZMeshSurface::AddConvexPolygon(const int* corners, int count, bool flip, const CZVector2* cornerUVs,
                                    std::vector<bool>* added, std::vector<CZVector2>* triangleUVs) {
    if (count < 3) return 0;
    ReserveLists(count - 2, added, triangleUVs);

    // A zigzag strip: corners are taken alternately from the front and the back of the list.
    int addedCount = 0;
    int front = 1, back = 0;
    for (int i = 0; i < count - 2; i++) {
        const int next = i % 2 == 0 ? front + 1 : (back + count - 1) % count;
        addedCount +=
            ZAddTriangleFromList(this, back, front, next, corners, flip, cornerUVs, added, triangleUVs);
        (i % 2 == 0 ? front : back) = next;
    }
    return addedCount;
}

namespace {

// How far ear clipping moves on after each ear, so that it doesn't cut a polygon into slivers from one
// end. Any numbers do, if they stay the same.
struct AdvanceTable {
    int steps[100];
    constexpr AdvanceTable() : steps() {
        // Unsigned overflow wraps by definition, so the table is the same on every platform. The
        // mask limits each step to 0 to 15; the first one is 6.
        unsigned seed = 1;
        for (int& step : steps) {
            seed = seed * 1103515245u + 12345u;
            step = int(seed >> 16 & 15);
        }
    }
};
constexpr AdvanceTable kAdvance;

}  // namespace

// Cuts a polygon of any shape into triangles by ear clipping. The remaining corners form a ring in
// two index arrays, which makes removing one cheap, and the ear test gets the list of reflex
// corners as possible obstacles. Returns the number of triangles added, at most count - 2, or 0 if
// a corner doesn't exist.
int CZMeshSurface::AddPolygon(const int* corners, int count, const CZVector3& normal, bool flip,
                              const CZVector2* cornerUVs, std::vector<bool>* added,
                              std::vector<CZVector2>* triangleUVs) {
    if (count < 3) return 0;
    for (int i = 0; i < count; i++)
        if (corners[i] < 0 || corners[i] >= GetVertexCount()) return 0;
    ReserveLists(count - 2, added, triangleUVs);

    // Project the polygon onto its plane, in its rest shape.
    std::vector<CZVector3> points(static_cast<size_t>(count));
    std::vector<CZVector2> flat(static_cast<size_t>(count));
    for (int i = 0; i < count; i++) GetRestPosition(corners[i], &points[i]);
    bool clockwise = false;
    ZProjectPolygonTo2D(count, points.data(), normal, flat.data(), &clockwise);

    // The corners that remain, as a ring, and the reflex ones among them.
    std::vector<int> next(static_cast<size_t>(count)), previous(static_cast<size_t>(count));
    for (int i = 0; i < count; i++) {
        next[i] = (i + 1) % count;
        previous[i] = (i + count - 1) % count;
    }
    auto isReflex = [&](int i) { return ZCornerTest(flat[i], flat[previous[i]], flat[next[i]], clockwise); };
    std::vector<int> reflex;
    for (int i = 0; i < count; i++)
        if (isReflex(i)) reflex.push_back(i);
    // Cutting an ear narrows the angles at its two neighbours. A reflex corner may become convex
    // by that, but not the reverse, so the list only ever shrinks.
    auto dropIfConvex = [&](int i) {
        const auto place = std::find(reflex.begin(), reflex.end(), i);
        if (place != reflex.end() && !isReflex(i)) reflex.erase(place);
    };

    int addedCount = 0;
    auto emit = [&](int a, int b, int c) {
        addedCount += ZAddTriangleFromList(this, a, b, c, corners, flip, cornerUVs, added, triangleUVs);
    };

    // Cut off one ear after the other. If a whole round finds none, the polygon is degenerate, and any corner
    // is cut off. After a few such rounds, ears aren't searched for any more.
    constexpr int kMaxLostRounds = 8;
    int lostRounds = 0;
    // The candidate is the corner before current, so the first one tested is corner 1. A triangle
    // skips the loop and goes straight to the last emit.
    int current = 2;
    int left = count;
    int failures = 0;
    while (left > 3) {
        const int ear = previous[current];
        // Failures counts the corners rejected in a row. Once it reaches the number left, a whole
        // round was in vain and the present corner is taken, which guarantees that the loop ends.
        const bool anyCorner = failures >= left || lostRounds == kMaxLostRounds;
        if (!anyCorner &&
            !ZIsEar(flat.data(), ear, previous[ear], current, reflex.data(), int(reflex.size()), clockwise)) {
            current = next[current];
            failures++;
            continue;
        }
        const int before = previous[ear];
        // Current, before, ear is the same cyclic order as before, ear, current, so the triangle
        // keeps the polygon's direction.
        emit(current, before, ear);
        next[before] = current;
        previous[current] = before;
        if (failures >= left) lostRounds++;
        // A corner cut off without passing the test may be reflex. It has left the ring, so it
        // must leave the list as well.
        if (anyCorner) reflex.erase(std::remove(reflex.begin(), reflex.end(), ear), reflex.end());
        left--;
        failures = 0;
        // The ring must already be joined across the gap, as the corner test looks at the new
        // neighbours.
        dropIfConvex(current);
        dropIfConvex(before);
        // With 100 corners left, the table gives 6 steps. At least three corners remain here, so
        // the remainder is never taken by zero.
        for (int steps = kAdvance.steps[left % 100] % left; steps > 0; steps--) current = next[current];
    }
    emit(current, next[current], previous[current]);
    return addedCount;
}

// ---- Closing the build

int CZMeshSurface::EndTopology() {
    // For callers that don't need the lists. Without a flipped list, GrowParts never turns a whole
    // part round, though single triangles are still turned to agree with their neighbours.
    std::vector<int> vertexMap, triangleMap;
    std::vector<CZVertexSplit> splits;
    return EndTopology(&vertexMap, &triangleMap, &splits, nullptr, true);
}

// Runs the repair steps in a fixed order: pairing first, since it joins fans that would otherwise
// be split, then splitting, then orientation, which relies on edges with at most two triangles.
// Both maps lead from old to new numbers. The flipped list stays empty if no triangle had to be
// turned. Without an open build, the lists are cleared and kZNothingToDo is returned.
int CZMeshSurface::EndTopology(std::vector<int>* vertexMap, std::vector<int>* triangleMap,
                               std::vector<CZVertexSplit>* splits, std::vector<bool>* flipped,
                               bool optimise) {
    vertexMap->clear();
    triangleMap->clear();
    splits->clear();
    if (flipped) flipped->clear();
    if (!m_build) return kZNothingToDo;

    // Make it a surface, with at most two triangles at each edge and one fan at each vertex.
    PairNonManifoldEdges();
    FindVerticesWithSeveralFans();
    const int status = SplitVertices(splits);
    if (ZFailed(status)) {
        // Splitting may have stopped halfway, so the linking is given up altogether and the splits
        // recorded so far are withdrawn.
        m_build.reset();
        splits->clear();
        ReleaseTopology();
        ReleaseDerivedData();
        m_vertexWords.assign(m_positions.size(), kZVertexNewWord);
        return status;
    }

    GrowParts(flipped);

    // Put the triangles into the order that suits the vertex cache, and the vertices into that of their
    // first use.
    std::vector<int> order(static_cast<size_t>(GetTriangleCount()));
    if (!optimise)
        std::iota(order.begin(), order.end(), 0);
    else if (GetTriangleCount() < kSmallMesh)
        OrderTrianglesForCache(true, &order);
    else
        OrderTrianglesByFans(kFanCacheSize, &order);
    triangleMap->resize(order.size());
    // Order lists old numbers by new place, and the map is its inverse: the order 2, 0, 1 gives
    // the map 1, 2, 0.
    for (size_t i = 0; i < order.size(); i++) (*triangleMap)[order[i]] = int(i);
    std::vector<int> vertexOrder;
    // The first use of a vertex depends on the triangle order, so this can't come earlier.
    OrderVerticesByFirstUse(order, &vertexOrder, vertexMap, &m_isolatedVertexCount);
    ApplyTopologyOrder(order, *triangleMap, vertexOrder, *vertexMap, splits, flipped);

    m_build.reset();
    return kZDone;
}

// Links marked half-edges that bound the same fan. Where two closed boxes share an edge, four
// triangles meet there, and a walk round an end of that edge through one box returns to the edge
// itself; its two borders become twins, and each box is closed again. Half-edges left without a
// partner become borders in SplitVertices.
void CZMeshSurface::PairNonManifoldEdges() {
    std::vector<int> halfEdges;
    std::vector<bool> visited;
    std::vector<int> work;
    for (int first = 0; first < GetVertexCount(); first++) {
        work.push_back(first);
        while (!work.empty()) {
            const int vertex = work.back();
            work.pop_back();
            // A pair needs two marked half-edges. Each pairing lowers the count at both ends by
            // two, so the repeated visits come to an end.
            if (m_build->fans[vertex].nonManifoldCount < 2) continue;
            m_build->GetHalfEdgesAt(vertex, m_halfEdges, &halfEdges);
            visited.assign(halfEdges.size(), false);

            for (size_t i = 0; i + 1 < halfEdges.size(); i++) {
                if (m_build->fans[vertex].nonManifoldCount < 2) break;
                const int start = halfEdges[i];
                if (visited[i] || m_halfEdges[start].twin != kZTwinNonManifold) continue;

                // Walk from the edge across the linked triangles to the other border.
                int steps = 0, last = start;
                CZMeshVertexRing ring;
                for (ring.Begin(*this, vertex, false, start); !ring.IsDone(); ring.Step()) {
                    last = ring.GetHalfEdge();
                    steps++;
                }
                // The far border is ticked off, because a walk from there would cross the same
                // triangles backwards.
                for (size_t j = 0; j < halfEdges.size(); j++)
                    if (halfEdges[j] == last) visited[j] = true;

                // The fan closes when that border is the same edge.
                const int a = m_halfEdges[ZPrevHalfEdge(start)].GetVertex(),
                          b = m_halfEdges[start].GetVertex();
                const int c = m_halfEdges[ZPrevHalfEdge(last)].GetVertex(), d = m_halfEdges[last].GetVertex();
                const bool sameEdge = (a == c && b == d) || (a == d && b == c);
                if (steps <= 2 || m_halfEdges[last].twin != kZTwinNonManifold || !sameEdge) continue;
                m_halfEdges[start].twin = last;
                m_halfEdges[last].twin = start;
                m_build->fans[a].nonManifoldCount -= 2;
                m_build->fans[b].nonManifoldCount -= 2;
                const int other = a == vertex ? b : a;
                // The new link also joins triangles at the other end of the edge, where a walk may
                // now get further than before. That vertex is therefore looked at again, even if
                // its turn was over.
                if (m_build->fans[other].nonManifoldCount >= 2) work.push_back(other);
            }
        }
    }
}

// Finds vertices where separate fans touch without sharing an edge. If two cones of six triangles
// meet at their tips, the walk takes 6 steps but the count is 12. Vertices already marked as
// non-manifold are skipped, since SplitVertices examines them anyway.
void CZMeshSurface::FindVerticesWithSeveralFans() {
    for (int v = 0; v < GetVertexCount(); v++) {
        Build::Fan& fan = m_build->fans[v];
        if (fan.state != Build::kOrdinary || fan.triangleCount == 0) continue;
        int steps = 0;
        CZMeshFanCirculator circulator;
        for (circulator.Begin(*this, v, false); !circulator.IsDone(); circulator.Step()) steps++;
        if (steps != fan.triangleCount) fan.state = Build::kSeveralFans;
    }
}

// Gives each fan at a marked vertex a vertex of its own. The fans are stored one after the other,
// with their ends in fanEnds: fans of 4 and 3 triangles give 4 and 7. A vertex that turns out to
// have a single fan, perhaps thanks to pairing, is left alone.
int CZMeshSurface::SplitVertices(std::vector<CZVertexSplit>* splits) {
    std::vector<int> halfEdges;
    std::vector<int> triangles;  // at the vertex, fan after fan
    std::vector<int> fanEnds;
    // Fixed before the loop, as copies are added during it. Each copy owns one fan and needs no
    // visit.
    const int vertexCount = GetVertexCount();
    for (int v = 0; v < vertexCount; v++) {
        if (m_build->fans[v].state == Build::kOrdinary) continue;

        // Walk from every triangle that no walk has reached yet.
        const size_t triangleCount = size_t(m_build->fans[v].triangleCount);
        m_build->GetHalfEdgesAt(v, m_halfEdges, &halfEdges);
        triangles.clear();
        fanEnds.clear();
        for (const int start : halfEdges) {
            if (triangles.size() >= triangleCount) break;
            const CZHalfEdge& edge = m_halfEdges[start];
            // Arriving half-edges are passed over, which leaves one possible start per triangle.
            // The mark shows that an earlier walk has reached the triangle.
            if (edge.GetVertex() == v || edge.Has(CZHalfEdge::kMark)) continue;
            CZMeshFanCirculator circulator;
            for (circulator.Begin(*this, v, false, start); !circulator.IsDone(); circulator.Step()) {
                triangles.push_back(circulator.GetTriangle());
                for (int h = 3 * triangles.back(); h < 3 * triangles.back() + 3; h++)
                    m_halfEdges[h].word |= CZHalfEdge::kMark;
            }
            fanEnds.push_back(int(triangles.size()));
        }
        // Neighbouring vertices share these triangles, so a mark left behind would hide them from
        // the next walks.
        for (int t : triangles)
            for (int h = 3 * t; h < 3 * t + 3; h++) m_halfEdges[h].word &= ~CZHalfEdge::kMark;
        if (fanEnds.size() < 2) continue;

        // The first fan keeps the vertex; each other fan gets a copy.
        CZVertexSplit split;
        split.vertex = v;
        const int status = DuplicateVertex(v, int(fanEnds.size()) - 1, &split.copies);
        // The caller only tests for failure, so any other result without copies has to be turned
        // into one.
        if (status != kZDone) return ZFailed(status) ? status : kZFailed;
        for (size_t i = 0; i < fanEnds.size(); i++) {
            const int begin = i == 0 ? 0 : fanEnds[i - 1];
            const int owner = i == 0 ? v : split.copies[i - 1];
            for (int j = begin; j < fanEnds[i]; j++) {
                for (int h = 3 * triangles[j]; h < 3 * triangles[j] + 3; h++) {
                    if (m_halfEdges[h].GetVertex() != v) continue;
                    m_halfEdges[h].SetVertex(owner);
                    // The half-edge after one that ends here starts here. The original vertex
                    // needs this too, as its stored half-edge may lie in a fan that has just gone
                    // to a copy.
                    if (j == begin || i > 0) m_vertexHalfEdges[owner] = ZNextHalfEdge(h);
                }
            }
            m_build->fans[owner].triangleCount = fanEnds[i] - begin;
        }
        splits->push_back(std::move(split));
    }

    // Unpaired half-edges are borders.
    for (CZHalfEdge& edge : m_halfEdges)
        if (edge.twin == kZTwinNonManifold) edge.twin = kZTwinOpen;
    return kZDone;
}

// ---- Parts and their orientation

// Exchanges corners 1 and 2. The first and the last edge of the triangle change places.
void CZMeshSurface::ReverseTriangle(int triangle) {
    // Edge 1 keeps its place and its twin, and just runs the other way. Edges 0 and 2 are
    // exchanged as whole records, so their flags and twins move with them, and the twins must be
    // told the new numbers. Corner 0 still starts half-edge 0.
    CZHalfEdge* edges = &m_halfEdges[size_t(triangle) * 3];
    int corners[3];
    GetTriangleVertices(triangle, corners);
    std::swap(edges[0], edges[2]);
    edges[0].SetVertex(corners[2]);
    edges[1].SetVertex(corners[1]);
    edges[2].SetVertex(corners[0]);
    for (int k : {0, 2})
        if (edges[k].twin >= 0) m_halfEdges[edges[k].twin].twin = 3 * triangle + k;

    // Update vertices whose outgoing half-edge was one of the flipped edges.
    int& out1 = m_vertexHalfEdges[corners[1]];
    // Corner 1 used to start edge 1 and now starts edge 2; for corner 2 it is the reverse.
    if (out1 == 3 * triangle + 1) out1 = 3 * triangle + 2;
    int& out2 = m_vertexHalfEdges[corners[2]];
    if (out2 == 3 * triangle + 2) out2 = 3 * triangle + 1;
}

// Collects the triangles connected to the part's seed, breadth first, and turns them to agree with it.
// Returns how many were turned.
int CZMeshSurface::GrowPart(CZMeshPart* part, std::vector<bool>* flipped) {
    // All parts share these lists, each taking a stretch at the end. The stretch of triangles is
    // also the queue of the search, and it grows while the loop runs, so it is read by index.
    std::vector<int>& triangles = m_build->partTriangles;
    std::vector<int>& vertices = m_build->partVertices;
    const size_t firstTriangle = triangles.size(), firstVertex = vertices.size();
    Build::FreeTriangles& free = m_build->freeTriangles;
    std::vector<bool>& seenVertices = m_build->seenVertices;
    int reversedCount = 0;
    auto take = [&](int triangle) {
        free.Take(triangle);
        triangles.push_back(triangle);
    };

    take(part->seedTriangle);
    for (size_t i = firstTriangle; i < triangles.size(); i++) {
        const int first = 3 * triangles[i];
        for (int h = first; h < first + 3; h++) {
            CZHalfEdge& edge = m_halfEdges[h];
            const int end = edge.GetVertex();
            if (!seenVertices[end]) {
                seenVertices[end] = true;
                vertices.push_back(end);
            }
            if (edge.twin < 0) {
                m_openEdgeCount++;
                part->closed = false;
                continue;
            }

            const int neighbour = edge.twin / 3;
            // Twins of triangles that agree run in opposite directions. If both end at the same
            // vertex, they run the same way.
            const bool disagrees = m_halfEdges[edge.twin].GetVertex() == end;
            if (free.IsFree(neighbour)) {
                // A new triangle is turned to agree with this one.
                if (disagrees) {
                    ReverseTriangle(neighbour);
                    reversedCount++;
                    if (flipped) {
                        // The list gets its size at the first reversal, so an empty list means
                        // that nothing was turned.
                        flipped->resize(size_t(GetTriangleCount()), false);
                        (*flipped)[neighbour] = true;
                    }
                }
                // Taken when found, not when its turn comes, so that a second neighbour can't
                // queue it again.
                take(neighbour);
            } else if (disagrees && !edge.Has(CZHalfEdge::kSeam)) {
                // Both have their orientation already: the surface has one side only.
                edge.word |= CZHalfEdge::kSeam;
                m_halfEdges[edge.twin].word |= CZHalfEdge::kSeam;
                part->consistent = false;
                m_vertexWords[end] &= ~kZVertexConsistent;
                m_vertexWords[m_halfEdges[ZPrevHalfEdge(h)].GetVertex()] &= ~kZVertexConsistent;
            }
        }
    }
    part->triangleCount = int(triangles.size() - firstTriangle);
    part->vertexCount = int(vertices.size() - firstVertex);
    return reversedCount;
}

// Divides the triangles into connected parts and orients each one from its seed. Results of an
// earlier build are cleared first, except for the UV seam flags, which can't be derived from the
// links.
void CZMeshSurface::GrowParts(std::vector<bool>* flipped) {
    for (unsigned& word : m_vertexWords) word = (word & kZVertexUVSeam) | kZVertexNewWord;
    for (CZHalfEdge& edge : m_halfEdges) edge.word &= ~CZHalfEdge::kSeam;  // of an earlier build
    m_parts.clear();
    m_consistent = true;
    m_openEdgeCount = 0;

    const int triangleCount = GetTriangleCount();
    std::vector<int>& triangles = m_build->partTriangles;
    std::vector<int>& vertices = m_build->partVertices;
    triangles.reserve(size_t(triangleCount));
    vertices.reserve(m_positions.size());
    m_build->seenVertices.assign(m_positions.size(), false);
    m_build->freeTriangles.Reset(triangleCount);
    bool allClosed = true;
    int highest = -1;
    while (int(triangles.size()) < triangleCount) {
        // The next part begins after the last one, if there are triangles left.
        CZMeshPart part;
        part.seedTriangle = m_build->freeTriangles.Find(highest + 1);
        // The search starts again from 0 if nothing is free after the last part. The loop
        // condition ensures that a free triangle exists.
        if (part.seedTriangle == triangleCount) part.seedTriangle = m_build->freeTriangles.Find(0);
        const size_t firstTriangle = triangles.size(), firstVertex = vertices.size();
        const int reversedCount = GrowPart(&part, flipped);
        highest = *std::max_element(triangles.begin() + ptrdiff_t(firstTriangle), triangles.end());

        // If some triangles were reversed, the whole part may be facing the wrong way.
        if (reversedCount > 0 && flipped &&
            ShouldReversePart(&triangles[firstTriangle], part.triangleCount, &vertices[firstVertex],
                              part.vertexCount, reversedCount)) {
            // Turning every triangle keeps them in agreement with each other. Those turned before
            // are back in their first orientation, so their entries become false again.
            for (size_t i = firstTriangle; i < triangles.size(); i++) {
                ReverseTriangle(triangles[i]);
                (*flipped)[triangles[i]] = !(*flipped)[triangles[i]];
            }
        }
        m_consistent &= part.consistent;
        allClosed &= part.closed;
        m_parts.push_back(part);
    }
    // A linked edge has two half-edges and an open one has one, so open edges are added once more
    // before halving. Two triangles forming a quad give (6 + 4) / 2 = 5.
    m_edgeCount = (GetHalfEdgeCount() + m_openEdgeCount) / 2;

    // A surface whose outside is in doubt shows both sides.
    if (!m_consistent || (flipped && !flipped->empty() && !allClosed)) m_singleSided = false;
}

// The world's settings for the orientation of parts with flipped triangles.
enum EPartSide : int {
    kSideOfMajority = 1,
    kSideFarthest = 2,  // the triangle farthest from the middle faces outwards
    kSideLargestX = 3,  // the triangle with the largest x faces outwards
    // The value minus kSideLargestX is the axis, so 5 means axis 2. The value 4 passes the range
    // check as well and selects y.
    kSideLargestZ = 5,
};

// Decides whether a part that now agrees with its seed should be turned as a whole. Without a
// framework, or with any other mode, the seed's side is kept.
bool CZMeshSurface::ShouldReversePart(const int* triangles, int triangleCount, const int* vertices,
                                      int vertexCount, int reversedCount) const {
    const int mode = GetFramework() ? GetFramework()->GetOrientationMode() : 0;
    // If 7 of 10 triangles had to follow the seed, the seed was in the minority and the part is
    // turned back; with 5 of 10 it isn't.
    if (mode == kSideOfMajority) return double(reversedCount) >= 0.6 * triangleCount;
    if (mode < kSideFarthest || mode > kSideLargestZ) return false;

    // Added up in double, since a float sum over many vertices would lose precision.
    double sum[3] = {};
    for (int i = 0; i < vertexCount; i++)
        for (int axis = 0; axis < 3; axis++) sum[axis] += m_positions[vertices[i]][axis];
    const CZVector3 middle(float(sum[0] / vertexCount), float(sum[1] / vertexCount),
                           float(sum[2] / vertexCount));

    int outermost = triangles[0];
    float best = 0;
    CZVector3 bestCentroid;
    for (int i = 0; i < triangleCount; i++) {
        CZVector3 centroid;
        GetTriangleCentroid(triangles[i], &centroid);
        const float value =
            mode == kSideFarthest ? (centroid - middle).LengthSquared() : centroid[mode - kSideLargestX];
        // The first triangle is always accepted, because coordinates can be negative and 0 is no
        // valid starting value. On a tie, the earlier triangle stays.
        if (i > 0 && value <= best) continue;
        best = value;
        outermost = triangles[i];
        bestCentroid = centroid;
    }
    CZVector3 normal;
    ComputeFaceNormal(outermost, &normal);
    // A normal pointing back towards the middle means that the outermost triangle faces inwards. A
    // zero normal leaves the part as it is.
    return normal.Dot(bestCentroid - middle) < 0;
}

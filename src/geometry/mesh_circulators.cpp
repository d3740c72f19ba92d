/*
 * Walks over a mesh by its half-edges: once over each edge, through connected triangles, and
 * around a vertex by edges, triangles or neighbours. Three successive half-edges form a triangle,
 * so index / 3 is the triangle; a negative twin marks a border. Begin sets the first result or
 * ends the walk at once, and Next moves on until m_done is set. Walks around a vertex go forward
 * first; if they are stopped before the ring closes, they return to the start and go backward.
 */
#include "geometry/mesh_circulators.h"

#include "geometry/mesh_surface.h"

int CZMeshWalk::GetEnd(int halfEdge) const {
    return m_edges[halfEdge].GetVertex();
}

int CZMeshWalk::GetStart(int halfEdge) const {
    return m_edges[ZPrevHalfEdge(halfEdge)].GetVertex();
}

bool CZMeshWalk::TouchesVertex(int halfEdge) const {
    return GetEnd(halfEdge) == m_vertex || GetStart(halfEdge) == m_vertex;
}

// Given one of the triangle's two half-edges at the vertex, returns the other. Testing the
// direction lets walks pass between triangles of opposite orientation, where twins run the same
// way.
int CZMeshWalk::OtherEdgeAtVertex(int halfEdge) const {
    return GetEnd(halfEdge) == m_vertex ? ZNextHalfEdge(halfEdge) : ZPrevHalfEdge(halfEdge);
}

// ---- Edges

void CZMeshEdgeIterator::Begin(const CZMeshSurface& mesh) {
    m_edges = mesh.GetHalfEdges();
    m_edgeCount = mesh.GetHalfEdgeCount();
    if (m_edgeCount == 0) return End();
    m_visited.assign(size_t(m_edgeCount), false);
    m_current = 0;
    m_done = false;
    Visit();
}

// Marks both halves, so that Next skips the second. If 2 and 7 are twins, the edge is reported at
// 2, and 7 is passed over.
void CZMeshEdgeIterator::Visit() {
    const int twin = m_edges[m_current].twin;
    m_twin = twin >= 0 ? twin : -1;
    m_visited[m_current] = true;
    if (twin >= 0) m_visited[twin] = true;
}

void CZMeshEdgeIterator::Next() {
    if (m_done) return;
    do {
        if (++m_current == m_edgeCount) return End();
    } while (m_visited[m_current]);
    Visit();
}

void CZMeshEdgeIterator::End() {
    m_current = m_twin = -1;
    m_visited.clear();
    m_done = true;
}

// ---- Connected triangles

void CZMeshFaceFloodIterator::Begin(const CZMeshSurface& mesh, int startTriangle) {
    if (startTriangle < 0 || startTriangle >= mesh.GetTriangleCount()) return End();
    m_edges = mesh.GetHalfEdges();
    m_visited.assign(size_t(mesh.GetTriangleCount()), false);
    m_visited[startTriangle] = true;
    m_stack.clear();
    m_current = m_tried = startTriangle;
    m_edge = 0;
    m_done = false;
}

// A triangle is reported when found but searched later: m_tried is the one being searched, m_edge
// its next edge, and the stack holds those still to be searched.
void CZMeshFaceFloodIterator::Next() {
    while (!m_done) {
        // Find the next neighbour of the current triangle.
        while (m_edge < 3) {
            const int twin = m_edges[3 * m_tried + m_edge++].twin;
            if (twin < 0 || m_visited[twin / 3]) continue;
            m_current = twin / 3;
            // Marked when found, not when searched, or a triangle with two searched neighbours
            // could be reported twice.
            m_visited[m_current] = true;
            m_stack.push_back(m_current);
            return;
        }

        // Go on from the triangle that was found last.
        if (m_stack.empty()) return End();
        m_tried = m_stack.back();
        m_stack.pop_back();
        m_edge = 0;
    }
}

void CZMeshFaceFloodIterator::End() {
    m_visited.clear();
    m_stack.clear();
    m_current = m_tried = -1;
    m_edge = 0;
    m_done = true;
}

// ---- Around a vertex while it is being built

void CZMeshVertexRing::Begin(const CZMeshSurface& mesh, int vertex, bool regular, int startHalfEdge) {
    m_edges = mesh.GetHalfEdges();
    m_vertex = vertex;
    m_regular = regular && startHalfEdge < 0;
    m_backward = m_lastStep = false;
    m_start = startHalfEdge >= 0 ? startHalfEdge : mesh.GetVertexHalfEdge(vertex);
    if (m_start < 0 || !TouchesVertex(m_start)) return End();

    // Regular walks use half-edges that start at the vertex.
    if (m_regular && GetEnd(m_start) == vertex) m_start = ZNextHalfEdge(m_start);
    m_current = m_start;
    m_done = false;
}

// Forward, crosses the current edge and takes the other one of the triangle behind it. Backward,
// takes the other edge first and reports its twin, which already lies in the next triangle.
void CZMeshVertexRing::Next() {
    if (m_done) return;
    if (!m_backward) {
        const int twin = m_edges[m_current].twin;
        if (twin >= 0) {
            m_current = OtherEdgeAtVertex(twin);
            if (m_current == m_start) End();
            return;
        }

        // A border: return to the start and walk in the other direction.
        m_backward = true;
        m_current = m_start;
    }

    // The border edge at the far end has no twin and is reported itself; the walk ends one call
    // later.
    if (m_lastStep) return End();
    m_current = OtherEdgeAtVertex(m_current);
    const int twin = m_edges[m_current].twin;
    if (twin >= 0)
        m_current = twin;
    else
        m_lastStep = true;
}

// Needs a current half-edge that starts at the vertex, and neighbours oriented alike: the twin
// then ends at the vertex, and its successor starts there.
void CZMeshVertexRing::NextRegular() {
    if (m_done) return;
    if (!m_backward) {
        const int twin = m_edges[m_current].twin;
        if (twin >= 0) {
            m_current = ZNextHalfEdge(twin);
            if (m_current == m_start) End();
            return;
        }
        m_backward = true;
        m_current = m_start;
    }

    if (m_lastStep) return End();
    m_current = ZPrevHalfEdge(m_current);
    const int twin = m_edges[m_current].twin;
    if (twin >= 0)
        m_current = twin;
    else
        m_lastStep = true;
}

void CZMeshVertexRing::End() {
    m_done = true;
    m_current = -1;
}

// ---- Fans

bool ZMayCrossEdge(const CZHalfEdge& edge, EZMeshCrossing crossing) {
    // Indexed by the crossing mode, whose values must keep to this order.
    constexpr unsigned barriers[] = {0, CZHalfEdge::kSeam, CZHalfEdge::kHard,
                                     CZHalfEdge::kSeam | CZHalfEdge::kHard};
    return edge.twin >= 0 && !edge.Has(barriers[crossing]);
}

void CZMeshFanCirculator::Begin(const CZMeshSurface& mesh, int vertex, bool regular, int startHalfEdge) {
    m_edges = mesh.GetHalfEdges();
    m_vertex = vertex;
    m_regular = regular;
    m_backward = m_flipped = false;
    m_orientation = 0;
    m_start = startHalfEdge >= 0 ? startHalfEdge : mesh.GetVertexHalfEdge(vertex);
    m_startTriangle = -1;
    if (m_start < 0 || !TouchesVertex(m_start)) return End();

    m_startTriangle = m_start / 3;
    if (regular && GetEnd(m_start) == vertex) m_start = ZNextHalfEdge(m_start);
    // Forward, m_current is the edge by which the triangle was entered; backward, the one to cross
    // next. The start serves as both, so the two directions leave its triangle over different
    // edges.
    m_current = m_start;
    m_done = false;
}

// Goes forward over an edge of the current triangle; false at a barrier.
bool CZMeshFanCirculator::CrossForward(int halfEdge) {
    const CZHalfEdge& edge = m_edges[halfEdge];
    if (!ZMayCrossEdge(edge, m_crossing)) return false;
    m_current = edge.twin;
    // The ring is closed. The result is still true, since false would make the caller turn back.
    if (m_current / 3 == m_startTriangle) {
        End();
    } else {
        m_flipped = edge.Has(CZHalfEdge::kSeam);
        if (m_flipped) m_orientation ^= 1;
    }
    return true;
}

// Doesn't test for the start triangle: the walk ends at a barrier, at the latest at the one that
// stopped the way forward. Flags must therefore block from both sides of an edge.
void CZMeshFanCirculator::StepBackward() {
    const CZHalfEdge& edge = m_edges[m_current];
    if (!ZMayCrossEdge(edge, m_crossing)) return End();

    // The first step backwards starts at the start triangle again, so its flip also undoes those of the way
    // forward.
    m_flipped = edge.Has(CZHalfEdge::kSeam) != (m_orientation == 1);
    // After one seam forward, m_orientation is 1: a first step back over a plain edge counts as
    // flipped, one over a seam doesn't. The 2 ends this correction for later steps.
    m_orientation = 2;
    m_current = m_regular ? ZNextHalfEdge(edge.twin) : OtherEdgeAtVertex(edge.twin);
}

void CZMeshFanCirculator::Next() {
    if (m_done) return;
    if (!m_backward) {
        if (CrossForward(OtherEdgeAtVertex(m_current))) return;
        m_backward = true;
        m_current = m_start;
    }
    StepBackward();
}

void CZMeshFanCirculator::NextRegular() {
    if (m_done) return;
    if (!m_backward) {
        if (CrossForward(ZPrevHalfEdge(m_current))) return;
        m_backward = true;
        m_current = m_start;
    }
    StepBackward();
}

void CZMeshFanCirculator::End() {
    m_done = true;
    m_orientation = 2;
    m_flipped = false;
    m_current = -1;
}

// Fills two parallel lists, with the start triangle first, then those forward and those backward
// of it. Returns the number of fans, 0 for a vertex without a half-edge. A walk in progress isn't
// disturbed.
int CZMeshFanCirculator::CollectFans(const CZMeshSurface& mesh, int vertex, std::vector<int>* triangles,
                                     std::vector<int>* fans) const {
    triangles->clear();
    fans->clear();
    const int start = mesh.GetVertexHalfEdge(vertex);
    if (start < 0) return 0;

    CZMeshFanCirculator walk;
    walk.m_edges = mesh.GetHalfEdges();
    walk.m_vertex = vertex;
    int fanCount = 1;
    auto add = [&](int triangle, int fan) {
        triangles->push_back(triangle);
        fans->push_back(fan);
    };
    add(start / 3, 0);

    // Forward, until the ring closes or a border is met. An edge that can't be crossed opens a new fan.
    int current = start;
    while (true) {
        const CZHalfEdge& edge = walk.m_edges[walk.OtherEdgeAtVertex(current)];
        if (edge.twin < 0) break;
        const bool joined = ZMayCrossEdge(edge, m_crossing);
        if (edge.twin / 3 == start / 3) {
            // The last fan continues in the first.
            if (joined && fanCount > 1) {
                // Four triangles with barriers after the first and third have fans 0, 1, 1, 2; the
                // 2 becomes 0, and two fans remain. A single barrier doesn't divide a ring.
                fanCount--;
                for (int& fan : *fans)
                    if (fan == fanCount) fan = 0;
            }
            return fanCount;
        }
        if (!joined) fanCount++;
        add(edge.twin / 3, fanCount - 1);
        current = edge.twin;
    }

    // Backward from the start, first into the first fan.
    int fan = 0;
    current = start;
    // Only an open ring gets here, so the loop ends at its other border.
    while (walk.m_edges[current].twin >= 0) {
        const CZHalfEdge& edge = walk.m_edges[current];
        if (!ZMayCrossEdge(edge, m_crossing)) fan = fanCount++;
        add(edge.twin / 3, fan);
        current = walk.OtherEdgeAtVertex(edge.twin);
    }
    return fanCount;
}

// ---- Neighbours

void CZMeshOutgoingCirculator::Begin(const CZMeshSurface& mesh, int vertex, bool regular) {
    m_edges = mesh.GetHalfEdges();
    m_vertex = vertex;
    m_backward = false;
    m_start = mesh.GetVertexHalfEdge(vertex);
    if (m_start < 0 || !regular) return End();
    m_current = m_start;
    m_firstEnd = GetEnd(m_start);
    m_done = false;
}

// Each result ends at a neighbour, but forward ones after the first lie opposite the vertex. With
// neighbours a, b and c in a ring, they are vertex to a, a to b and b to c; c to a ends at
// m_firstEnd and closes the walk.
void CZMeshOutgoingCirculator::Next() {
    if (m_done) return;
    if (!m_backward) {
        // The edge opposite the vertex ends at the next neighbour. Then continue with the next triangle.
        m_current = ZNextHalfEdge(m_current);
        if (GetEnd(m_current) != m_vertex) return;
        const int twin = m_edges[m_current].twin;
        if (twin >= 0) {
            m_current = ZNextHalfEdge(twin);
            if (GetEnd(m_current) == m_firstEnd) End();
            return;
        }
        m_backward = true;
        m_current = m_start;
    }
    const int twin = m_edges[m_current].twin;
    if (twin < 0) return End();
    m_current = ZNextHalfEdge(twin);
}

void CZMeshOutgoingCirculator::End() {
    m_done = true;
    m_current = -1;
}

// Small stack objects that walk the triangles and edges of a mesh.
//
// They read the half-edges of a CZMeshSurface, and become invalid when the mesh is edited. A walk goes on
// while it isn't at its end:
//
//     for (ring.Begin(mesh, vertex, regular); !ring.IsDone(); ring.Step())
#pragma once

#include <cstdint>
#include <vector>

class CZMeshSurface;
struct CZHalfEdge;

// The common base: the current position, and whether the walk has ended.
class CZMeshWalk {
public:
    bool IsDone() const { return m_done; }
    // The current half-edge, -1 at the end, and its triangle.
    int GetHalfEdge() const { return m_current; }
    int GetTriangle() const { return m_current / 3; }

protected:
    // The half-edge of the same triangle on the other side of the vertex.
    int OtherEdgeAtVertex(int halfEdge) const;
    int GetEnd(int halfEdge) const;
    int GetStart(int halfEdge) const;
    bool TouchesVertex(int halfEdge) const;

    const CZHalfEdge* m_edges = nullptr;
    int m_current = -1;
    int m_vertex = -1;
    int m_start = -1;
    bool m_done = true;
    bool m_regular = true;
    bool m_backward = false;
    bool m_lastStep = false;
};

// Visits every undirected edge once, at its first half-edge.
class CZMeshEdgeIterator : public CZMeshWalk {
public:
    void Begin(const CZMeshSurface& mesh);
    void Next();
    void End();

    // The opposite half-edge, -1 for an open edge.
    int GetTwin() const { return m_twin; }

private:
    void Visit();

    int m_edgeCount = 0;
    int m_twin = -1;
    std::vector<bool> m_visited;
};

// Visits all triangles connected to the start triangle, depth first.
class CZMeshFaceFloodIterator {
public:
    void Begin(const CZMeshSurface& mesh, int startTriangle);
    void Next();
    void End();

    bool IsDone() const { return m_done; }
    int GetTriangle() const { return m_current; }

private:
    const CZHalfEdge* m_edges = nullptr;
    int m_tried = -1;
    int m_current = -1;
    int m_edge = 0;
    bool m_done = true;
    std::vector<bool> m_visited;
    std::vector<int> m_stack;
};

// Rotates around a vertex across all linked edges, one half-edge per triangle. The topology builder uses it
// while triangles are still being linked. In an open fan, it makes one step more than there are triangles,
// and ends at the far border.
class CZMeshVertexRing : public CZMeshWalk {
public:
    // With a start half-edge of -1, begins at the vertex's own. Regular walks rely on all triangles around
    // the vertex having the same orientation. A walk with an explicit start half-edge is never regular.
    void Begin(const CZMeshSurface& mesh, int vertex, bool regular, int startHalfEdge = -1);
    void Step() { m_regular ? NextRegular() : Next(); }
    void Next();
    void NextRegular();
    void End();
};

// The edges that a fan walk may cross. Open edges are never crossed.
enum EZMeshCrossing : int {
    kZCrossLinked = 0,       // every edge with a triangle on its other side
    kZCrossNotReversed = 1,  // but no orientation seam
    kZCrossSoft = 2,         // but no hard edge
    kZCrossSoftNotReversed = 3,
};

// Whether a walk of the given kind may cross this half-edge to its twin.
bool ZMayCrossEdge(const CZHalfEdge& edge, EZMeshCrossing crossing);

// Visits the triangles around a vertex, one a step, the start triangle first.
class CZMeshFanCirculator : public CZMeshWalk {
public:
    explicit CZMeshFanCirculator(EZMeshCrossing crossing = kZCrossLinked) : m_crossing(crossing) {}

    void Begin(const CZMeshSurface& mesh, int vertex, bool regular, int startHalfEdge = -1);
    void Step() { m_regular ? NextRegular() : Next(); }
    void Next();
    void NextRegular();
    void End();

    // Whether the last step led into a triangle of the opposite orientation. To track the orientation
    // relative to the first triangle, toggle a flag whenever this is true.
    bool IsFlipped() const { return m_flipped; }

    // Lists the triangles around the vertex with the fan of each, and returns the number of fans. A fan is a
    // run of triangles connected by edges that this walk may cross. A run that closes around the vertex is
    // one fan.
    int CollectFans(const CZMeshSurface& mesh, int vertex, std::vector<int>* triangles,
                    std::vector<int>* fans) const;

private:
    bool CrossForward(int halfEdge);
    void StepBackward();

    EZMeshCrossing m_crossing;
    int m_startTriangle = -1;
    bool m_flipped = false;
    int m_orientation = 0;  // parity of the seams crossed forward; 2 when walking backward
};

// Visits the neighbours of a vertex whose triangles agree in orientation: each half-edge ends at one.
class CZMeshOutgoingCirculator : public CZMeshWalk {
public:
    void Begin(const CZMeshSurface& mesh, int vertex, bool regular);
    void Next();
    void End();

private:
    int m_firstEnd = -1;
};

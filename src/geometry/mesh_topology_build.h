// What a mesh keeps while its topology is being built: which edges meet at each vertex, and, at the end,
// the parts that it falls into. Only the sources of CZMeshSurface include this.
#pragma once

#include <cstdint>
#include <vector>

struct CZMeshTopologyBuild {
    // A half-edge that starts or ends at a vertex. All pairs stand in one array; those of a vertex are
    // linked from the last one back.
    struct Pair {
        int origin;
        int halfEdge;
        int previous;
    };

    enum EFanState : uint8_t {
        kOrdinary = 0,
        kNonManifold = 1,  // touches an edge of more than two triangles
        kSeveralFans = 2,  // one walk around it doesn't reach all its triangles
    };

    struct Fan {
        int lastPair = -1;
        int triangleCount = 0;
        int nonManifoldCount = 0;  // half-edges at the vertex that lie on such edges
        EFanState state = kOrdinary;
    };

    void AddPair(int vertex, int origin, int halfEdge) {
        pairs.push_back({origin, halfEdge, fans[vertex].lastPair});
        fans[vertex].lastPair = int(pairs.size()) - 1;
    }
    // The pairs of a vertex in the order in which they came.
    void GetPairs(int vertex, std::vector<Pair>* list) const;

    std::vector<Pair> pairs;
    std::vector<Fan> fans;  // one a vertex

    // The triangles and vertices of each part in the order of their discovery, part after part.
    std::vector<int> partTriangles;
    std::vector<int> partVertices;
};

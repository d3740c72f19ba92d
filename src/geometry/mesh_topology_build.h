// What a mesh keeps while its topology is being built: which edges meet at each vertex, and, at the end,
// the parts that it falls into. Only the sources of CZMeshSurface include this.
#pragma once

#include <cstdint>
#include <vector>

struct CZMeshTopologyBuild {
    // A half-edge that starts or ends at a vertex, and the vertex at its other end.
    struct Pair {
        int other;
        int halfEdge;
    };

    // The pairs of a vertex stand in a chain of blocks, the latest first. A block fills a line of the
    // processor's cache.
    struct PairBlock {
        int previous;
        int count;
        Pair pairs[7];
    };

    enum EFanState : uint8_t {
        kOrdinary = 0,
        kNonManifold = 1,  // touches an edge of more than two triangles
        kSeveralFans = 2,  // one walk around it doesn't reach all its triangles
    };

    struct Fan {
        int lastBlock = -1;
        int triangleCount = 0;
        int nonManifoldCount = 0;  // half-edges at the vertex that lie on such edges
        EFanState state = kOrdinary;
    };

    void AddPair(int vertex, int other, int halfEdge) {
        int& last = fans[vertex].lastBlock;
        if (last < 0 || blocks[last].count == 7) {
            blocks.push_back({last, 0, {}});
            last = int(blocks.size()) - 1;
        }
        blocks[last].pairs[blocks[last].count++] = {other, halfEdge};
    }
    // The latest half-edge between two vertices; -1 for none.
    int FindEdge(int vertex, int other) const {
        for (int b = fans[vertex].lastBlock; b >= 0; b = blocks[b].previous)
            for (int i = blocks[b].count - 1; i >= 0; i--)
                if (blocks[b].pairs[i].other == other) return blocks[b].pairs[i].halfEdge;
        return -1;
    }
    // The pairs of a vertex in the order in which they came.
    void GetPairs(int vertex, std::vector<Pair>* list) const;

    std::vector<PairBlock> blocks;
    std::vector<Fan> fans;  // one a vertex

    // The triangles and vertices of each part in the order of their discovery, part after part.
    std::vector<int> partTriangles;
    std::vector<int> partVertices;
};

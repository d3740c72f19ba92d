// Temporary data while the topology of a mesh is built: the edges at each vertex and, at the end, the
// connected parts. Only the sources of CZMeshSurface include this.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <vector>

#include "geometry/mesh_surface.h"

struct CZMeshTopologyBuild {
    // Each vertex has a chain of small blocks with its edges to higher-numbered vertices, the newest first.
    // Each edge has one entry, with the half-edge added last. Where very many edges meet, as at the tip of a
    // cone, all but the first are listed at their other ends.
    struct Edge {
        int other;
        int halfEdge;
    };
    struct EdgeBlock {
        static constexpr int kSize = 3;
        static constexpr int kLongestChain = 16;
        int previous;
        int count;
        Edge edges[kSize];
    };

    enum EFanState : uint8_t {
        kOrdinary = 0,
        kNonManifold = 1,  // touches an edge of more than two triangles
        kSeveralFans = 2,  // one walk around it doesn't reach all its triangles
    };

    struct Fan {
        int lastBlock = -1;
        int triangleCount = 0;
        int nonManifoldCount = 0;  // half-edges at the vertex on edges of more than two triangles
        EFanState state = kOrdinary;
    };

    // Finds the next free triangle at or after a position, skipping long runs of taken ones.
    class FreeTriangles {
    public:
        void Reset(int count) {
            m_next.resize(size_t(count) + 1);
            std::iota(m_next.begin(), m_next.end(), 0);
        }
        bool IsFree(int i) const { return m_next[i] == i; }
        void Take(int i) { m_next[i] = i + 1; }
        int Find(int i) {
            while (m_next[i] != i) {
                m_next[i] = m_next[m_next[i]];
                i = m_next[i];
            }
            return i;
        }

    private:
        std::vector<int> m_next;
    };

    // The half-edge added last between two vertices; -1 for none.
    int FindEdge(int a, int b) {
        int vertex;
        const Edge* edge = FindEntry(a, b, &vertex);
        return edge ? edge->halfEdge : -1;
    }
    void SetEdge(int a, int b, int halfEdge) {
        int vertex;
        if (Edge* edge = FindEntry(a, b, &vertex)) {
            edge->halfEdge = halfEdge;
            return;
        }
        int& last = fans[vertex].lastBlock;
        if (last < 0 || blocks[last].count == EdgeBlock::kSize) {
            blocks.push_back({last, 0, {}});
            last = int(blocks.size()) - 1;
        }
        blocks[last].edges[blocks[last].count++] = {vertex == a ? b : a, halfEdge};
    }

    // Lists the half-edges that start or end at a vertex, in the order of the triangles. As this is needed
    // for few vertices only, the lists are built on the first call, from the triangles at that time.
    void GetHalfEdgesAt(int vertex, const std::vector<CZHalfEdge>& halfEdges, std::vector<int>* list);

    std::vector<EdgeBlock> blocks;
    std::vector<Fan> fans;  // one a vertex

    // The triangles and vertices of each part in the order of their discovery, part after part.
    std::vector<int> partTriangles;
    std::vector<int> partVertices;
    FreeTriangles freeTriangles;  // in no part yet
    std::vector<bool> seenVertices;

private:
    Edge* FindInChain(int vertex, int other, int* length) {
        *length = 0;
        for (int i = fans[vertex].lastBlock; i >= 0; i = blocks[i].previous, ++*length)
            for (int k = blocks[i].count - 1; k >= 0; k--)
                if (blocks[i].edges[k].other == other) return &blocks[i].edges[k];
        return nullptr;
    }
    // Null for an edge without an entry. vertex is the end at which the edge is or must be listed.
    Edge* FindEntry(int a, int b, int* vertex) {
        int length;
        *vertex = std::min(a, b);
        Edge* edge = FindInChain(*vertex, std::max(a, b), &length);
        if (edge || length < EdgeBlock::kLongestChain) return edge;
        *vertex = std::max(a, b);
        return FindInChain(*vertex, std::min(a, b), &length);
    }

    std::vector<int> m_corners;      // the outgoing half-edges of each vertex, by vertex
    std::vector<int> m_cornersFrom;  // where those of each vertex begin
};

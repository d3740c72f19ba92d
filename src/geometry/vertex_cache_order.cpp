// The order in which a mesh stores its triangles and vertices.
//
// Graphics cards cache the last few transformed vertices. Small meshes are ordered by always choosing the
// triangle with the best-scoring corners: recently used ones, and those that are nearly used up. Large meshes
// are ordered from fan to fan, in linear time. Both methods handle one part after the other.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "geometry/mesh_circulators.h"
#include "geometry/mesh_surface.h"
#include "geometry/mesh_topology_build.h"

namespace {

// The scores of the simulated cache.
struct VertexCacheScoreTables {
    // By position in the cache; entry 0 is for a vertex outside it.
    float position[34];
    // By the number of remaining triangles minus 1: nearly finished vertices score high.
    float valence[33];

    VertexCacheScoreTables() {
        auto round = [](double x) { return float(std::round(x * 1e6) / 1e6); };
        position[0] = position[33] = 0;
        for (int i = 1; i < 4; i++) position[i] = 0.75f;
        for (int i = 4; i < 33; i++) position[i] = round(std::pow(1 - (i - 4) / 29.0, 1.5));
        for (int i = 0; i < 32; i++) valence[i] = round(2 / std::sqrt(i + 1.0));
        valence[32] = 0;
    }

    float GetScore(int cachePosition, int live) const {
        if (live == 0) return -1;
        return position[std::min(cachePosition + 1, 33)] + valence[std::min(live - 1, 32)];
    }
};

// The cache of a graphics card, with scores for the triangles that haven't been drawn yet.
class SimulatedCache {
public:
    SimulatedCache(int size, int vertexCount, int triangleCount)
        : m_size(size), m_triangleScores(size_t(triangleCount), 0) {
        m_vertices.reserve(size_t(vertexCount));
        m_waiting.reserve(size_t(triangleCount) * 3);
        Empty();
    }

    // Add the vertices in order, each with the triangles around it.
    void AddVertex(int triangleCount) {
        m_vertices.push_back({int(m_waiting.size()), 0, -1, s_tables.GetScore(-1, triangleCount)});
    }
    void AddTriangle(int triangle) {
        m_waiting.push_back(triangle);
        m_vertices.back().waitingCount++;
        m_triangleScores[triangle] += m_vertices.back().score;
    }

    float GetScore(int triangle) const { return m_triangleScores[triangle]; }
    void Empty() { std::fill(std::begin(m_cache), std::end(m_cache), -1); }

    // Moves the corners of a triangle to the front.
    void Draw(int triangle, const int corners[3]) {
        for (int k = 0; k < 3; k++) {
            Vertex& vertex = m_vertices[corners[k]];
            int* first = &m_waiting[vertex.firstWaiting];
            std::swap(*std::find(first, first + vertex.waitingCount, triangle),
                      first[vertex.waitingCount - 1]);
            vertex.waitingCount--;

            const int from = vertex.place >= 0 ? vertex.place : m_size + k;
            for (int place = from; place > k; place--) {
                m_cache[place] = m_cache[place - 1];
                if (m_cache[place] >= 0) m_vertices[m_cache[place]].place = place;
            }
            m_cache[k] = corners[k];
            vertex.place = k;
        }
    }

    // Drops the vertices that no longer fit, and updates the scores. Returns the best triangle at a vertex
    // that was in the cache, -1 when there is none.
    int Update() {
        int next = -1;
        float best = 0;
        for (int place = 0; place < m_size + 3; place++) {
            if (m_cache[place] < 0) continue;
            Vertex& vertex = m_vertices[m_cache[place]];
            if (place >= m_size) m_cache[place] = vertex.place = -1;
            const float score = s_tables.GetScore(vertex.place, vertex.waitingCount);
            const float change = score - vertex.score;
            vertex.score = score;
            for (int i = 0; i < vertex.waitingCount; i++) {
                const int triangle = m_waiting[vertex.firstWaiting + i];
                m_triangleScores[triangle] += change;
                if (next < 0 || m_triangleScores[triangle] > best) {
                    best = m_triangleScores[triangle];
                    next = triangle;
                }
            }
        }
        return next;
    }

private:
    struct Vertex {
        int firstWaiting;  // its triangles that haven't been drawn yet
        int waitingCount;
        int place;  // in the cache, or -1
        float score;
    };

    static inline const VertexCacheScoreTables s_tables;

    const int m_size;
    int m_cache[32 + 3];  // with room for a triangle that is added
    std::vector<Vertex> m_vertices;
    std::vector<int> m_waiting;
    std::vector<float> m_triangleScores;
};

// Vertices that the fan walk has passed and may return to, the newest first.
class DeadEnds {
public:
    void Clear() { m_count = 0; }
    void Push(int vertex) {
        m_top = (m_top + 1) % kSize;
        m_vertices[m_top] = vertex;
        m_count = std::min(m_count + 1, kSize);
    }
    int Pop() {
        if (m_count == 0) return -1;
        m_count--;
        const int vertex = m_vertices[m_top];
        m_top = (m_top + kSize - 1) % kSize;
        return vertex;
    }

private:
    static constexpr int kSize = 128;
    int m_vertices[kSize];
    int m_top = 0;
    int m_count = 0;
};

}  // namespace

void CZMeshSurface::OrderTrianglesForCache(bool smallCache, std::vector<int>* order) const {
    order->clear();
    order->reserve(size_t(GetTriangleCount()));
    SimulatedCache cache(smallCache ? 8 : 32, GetVertexCount(), GetTriangleCount());
    for (int v = 0; v < GetVertexCount(); v++) {
        cache.AddVertex(m_build->fans[v].triangleCount);
        CZMeshFanCirculator fan;
        for (fan.Begin(*this, v, IsSmoothVertex(v)); !fan.IsDone(); fan.Step())
            cache.AddTriangle(fan.GetTriangle());
    }

    std::vector<bool> emitted(size_t(GetTriangleCount()), false);
    const int* partTriangles = m_build->partTriangles.data();
    for (const CZMeshPart& part : m_parts) {
        // Begin with the best triangle of the part and an empty cache.
        const int* fallback = partTriangles;
        partTriangles += part.triangleCount;
        int next = *std::max_element(fallback, partTriangles,
                                     [&](int a, int b) { return cache.GetScore(a) < cache.GetScore(b); });
        cache.Empty();

        while (next >= 0) {
            int corners[3];
            GetTriangleVertices(next, corners);
            emitted[next] = true;
            order->push_back(next);
            cache.Draw(next, corners);
            next = cache.Update();

            // If there is none nearby, take the next triangle of the part.
            while (next < 0 && fallback != partTriangles) {
                if (!emitted[*fallback]) next = *fallback;
                fallback++;
            }
        }
    }
}

void CZMeshSurface::OrderTrianglesByFans(int cacheSize, std::vector<int>* order) const {
    order->clear();
    order->reserve(size_t(GetTriangleCount()));
    std::vector<int> live(m_positions.size());
    for (size_t v = 0; v < live.size(); v++) live[v] = m_build->fans[v].triangleCount;
    std::vector<unsigned> cacheTime(m_positions.size(), 0);
    std::vector<bool> emitted(size_t(GetTriangleCount()), false);
    std::vector<int> candidates;
    DeadEnds deadEnds;

    const int* partVertices = m_build->partVertices.data();
    for (const CZMeshPart& part : m_parts) {
        const int* fallback = partVertices;
        partVertices += part.vertexCount;
        unsigned now = unsigned(cacheSize) + 1;
        deadEnds.Clear();
        int fanning = fallback != partVertices ? *fallback++ : -1;

        while (fanning >= 0) {
            // Add the remaining triangles of the fan.
            candidates.clear();
            CZMeshFanCirculator fan;
            const bool regular = part.consistent || (m_vertexWords[fanning] & kZVertexConsistent);
            for (fan.Begin(*this, fanning, regular); !fan.IsDone(); fan.Step()) {
                const int triangle = fan.GetTriangle();
                if (emitted[triangle]) continue;
                emitted[triangle] = true;
                order->push_back(triangle);
                int corners[3];
                GetTriangleVertices(triangle, corners);
                for (int v : corners) {
                    live[v]--;
                    if (live[v] > 0 && v != fanning) {
                        deadEnds.Push(v);
                        candidates.push_back(v);
                    }
                    if (now - cacheTime[v] > unsigned(cacheSize)) cacheTime[v] = now++;
                }
            }

            // Go on at the oldest vertex that will still be cached when its own fan is done.
            fanning = -1;
            int best = -1;
            for (size_t i = candidates.size(); i-- > 0;) {
                const int v = candidates[i];
                if (live[v] < 1) continue;
                const int age = int(now - cacheTime[v]);
                const int priority = live[v] + age - 1 > cacheSize ? 0 : age;
                if (priority > best) {
                    best = priority;
                    fanning = v;
                }
            }

            // Otherwise return to a vertex passed earlier, or any other one left.
            while (fanning < 0) {
                const int v = deadEnds.Pop();
                if (v < 0) break;
                if (live[v] > 0) fanning = v;
            }
            while (fanning < 0 && fallback != partVertices) {
                if (live[*fallback] != 0) fanning = *fallback;
                fallback++;
            }
        }
    }
}

void CZMeshSurface::OrderVerticesByFirstUse(const std::vector<int>& order, std::vector<int>* vertexOrder,
                                            std::vector<int>* vertexMap, int* isolatedCount) const {
    vertexMap->assign(m_positions.size(), -1);
    vertexOrder->clear();
    vertexOrder->reserve(m_positions.size());
    auto append = [&](int v) {
        if ((*vertexMap)[v] >= 0) return;
        (*vertexMap)[v] = int(vertexOrder->size());
        vertexOrder->push_back(v);
    };
    for (int triangle : order) {
        int corners[3];
        GetTriangleVertices(triangle, corners);
        for (int v : corners) append(v);
    }

    // Unused vertices come last.
    const size_t used = vertexOrder->size();
    for (int v = 0; v < GetVertexCount(); v++) append(v);
    *isolatedCount = int(vertexOrder->size() - used);
}

namespace {

// Element i becomes the old element order[i].
template <class T>
void Reorder(const std::vector<int>& order, std::vector<T>* values) {
    if (values->size() != order.size()) return;
    std::vector<T> reordered(values->size());
    for (size_t i = 0; i < order.size(); i++) reordered[i] = (*values)[order[i]];
    values->swap(reordered);
}

}  // namespace

void CZMeshSurface::ApplyTopologyOrder(const std::vector<int>& order, const std::vector<int>& triangleMap,
                                       const std::vector<int>& vertexOrder, const std::vector<int>& vertexMap,
                                       std::vector<CZVertexSplit>* splits, std::vector<bool>* flipped) {
    auto mapHalfEdge = [&](int h) { return h < 0 ? h : 3 * triangleMap[h / 3] + h % 3; };

    // Triangles, with the vertices and half-edges that they refer to.
    std::vector<CZHalfEdge> edges(m_halfEdges.size());
    for (size_t i = 0; i < order.size(); i++) {
        for (size_t k = 0; k < 3; k++) {
            CZHalfEdge& edge = edges[3 * i + k];
            edge = m_halfEdges[3 * size_t(order[i]) + k];
            edge.SetVertex(vertexMap[edge.GetVertex()]);
            edge.twin = mapHalfEdge(edge.twin);
        }
    }
    m_halfEdges.swap(edges);
    Reorder(order, &m_faceColors);
    if (flipped) Reorder(order, flipped);

    // Vertices.
    Reorder(vertexOrder, &m_positions);
    Reorder(vertexOrder, &m_restPositions);
    Reorder(vertexOrder, &m_colors);
    Reorder(vertexOrder, &m_vertexWords);
    for (int& h : m_vertexHalfEdges) h = mapHalfEdge(h);
    Reorder(vertexOrder, &m_vertexHalfEdges);

    for (CZMeshPart& part : m_parts) part.seedTriangle = triangleMap[part.seedTriangle];
    for (CZVertexSplit& split : *splits) {
        split.vertex = vertexMap[split.vertex];
        for (int& copy : split.copies) copy = vertexMap[copy];
    }
    m_renderState |= kLayoutStale | kContentsStale;
    m_pending |= kAllPending;
}

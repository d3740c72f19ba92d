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
    static const VertexCacheScoreTables tables;
    const int cacheSize = smallCache ? 8 : 32;
    const int vertexCount = GetVertexCount();
    order->clear();
    order->reserve(size_t(GetTriangleCount()));

    // The triangles that each vertex still has, in one array.
    std::vector<int> live(static_cast<size_t>(vertexCount)), firstLive(static_cast<size_t>(vertexCount));
    std::vector<int> liveTriangles;
    liveTriangles.reserve(m_halfEdges.size());
    std::vector<float> vertexScores(static_cast<size_t>(vertexCount));
    std::vector<float> triangleScores(size_t(GetTriangleCount()), 0);
    for (int v = 0; v < vertexCount; v++) {
        const float score = tables.GetScore(-1, m_build->fans[v].triangleCount);
        vertexScores[v] = score;
        firstLive[v] = int(liveTriangles.size());
        CZMeshFanCirculator fan;
        for (fan.Begin(*this, v, IsSmoothVertex(v)); !fan.IsDone(); fan.Step()) {
            triangleScores[fan.GetTriangle()] += score;
            liveTriangles.push_back(fan.GetTriangle());
        }
        live[v] = int(liveTriangles.size()) - firstLive[v];
    }

    std::vector<int8_t> cachePosition(size_t(vertexCount), -1);
    std::vector<bool> emitted(size_t(GetTriangleCount()), false);
    const int* partTriangles = m_build->partTriangles.data();
    for (const CZMeshPart& part : m_parts) {
        // Begin with the best triangle of the part and an empty cache.
        const int* fallback = partTriangles;
        partTriangles += part.triangleCount;
        int next = *fallback;
        for (const int* t = fallback; t != partTriangles; t++)
            if (triangleScores[*t] > triangleScores[next]) next = *t;
        int cache[32 + 3];
        std::fill(std::begin(cache), std::end(cache), -1);

        while (next >= 0) {
            const int triangle = next;
            emitted[triangle] = true;
            order->push_back(triangle);

            // Move its corners to the front.
            int corners[3];
            GetTriangleVertices(triangle, corners);
            for (int k = 0; k < 3; k++) {
                const int v = corners[k];
                int* list = &liveTriangles[firstLive[v]];
                std::swap(*std::find(list, list + live[v], triangle), list[live[v] - 1]);
                live[v]--;

                const int from = cachePosition[v] >= 0 ? cachePosition[v] : cacheSize + k;
                for (int slot = from; slot > k; slot--) {
                    cache[slot] = cache[slot - 1];
                    if (cache[slot] >= 0) cachePosition[cache[slot]] = int8_t(slot);
                }
                cache[k] = v;
                cachePosition[v] = int8_t(k);
            }

            // Update the scores of the cached vertices and their triangles; the best triangle is next.
            next = -1;
            float best = 0;
            for (int slot = 0; slot < cacheSize + 3; slot++) {
                const int v = cache[slot];
                if (v < 0) continue;
                if (slot >= cacheSize) {
                    cache[slot] = -1;
                    cachePosition[v] = -1;
                }
                const float score = tables.GetScore(cachePosition[v], live[v]);
                const float change = score - vertexScores[v];
                vertexScores[v] = score;
                for (int i = firstLive[v]; i < firstLive[v] + live[v]; i++) {
                    const int t = liveTriangles[i];
                    triangleScores[t] += change;
                    if (next < 0 || triangleScores[t] > best) {
                        best = triangleScores[t];
                        next = t;
                    }
                }
            }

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

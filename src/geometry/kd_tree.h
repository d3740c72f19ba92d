// A tree to find the objects or triangles that a ray hits.
//
// A mesh tree holds the triangles of one mesh, in the mesh's own frame; the scene tree holds the objects of
// the scene in world coordinates and passes a ray on to the mesh of each object that it may hit. Both are
// built to minimise the expected cost of a random ray.
//
// A built tree is read-only: any number of workers may query it at once, each with its own traversal state.
// Each worker also has its own build buffers, which it reuses for many trees. A tree doesn't notice when its
// triangles or objects move; it must then be rebuilt.
#pragma once

#include <cstdint>
#include <vector>

#include "core/box.h"
#include "core/vectors.h"

class CZLocalFrame;
class CZMeshSurface;
struct CZRTPixelHit;
struct CZRTRay;

struct CZKdTreeParams {
    unsigned maxDepth = 0;  // 0: by the number of primitives
    unsigned minPrimsPerTree = 4;
    unsigned minPrimsPerLeaf = 2;
    unsigned maxBadSplits = 0;
    float traversalCost = 40;
    float intersectionCost = 80;
    float emptyBonus = 0.2f;
};

// Statistics of built trees.
struct CZKdTreeBuildStats {
    int treeCount = 0;
    unsigned buildTimeMs = 0;
    int64_t memoryUsed = 0;
    int maxDepth = 0;
    int64_t depthSum = 0;
    float minFill = 1;
    float maxFill = 0;
    double fillSum = 0;
    int64_t interiorNodes = 0;
    int64_t badSplits = 0;
    int64_t leaves = 0;
    std::vector<unsigned> leafSizes;  // the number of leaves with i primitives

    void Merge(const CZKdTreeBuildStats& other);
    double GetAverageDepth() const { return treeCount ? double(depthSum) / treeCount : 0; }
    double GetAverageFill() const { return treeCount ? fillSum / treeCount : 0; }
};

// Each worker has its own counts, which are added up after a pass. A ray that continues from the scene tree
// into a mesh's tree counts in both.
struct CZKdTreeTraversalStats {
    struct Counts {
        int64_t rays = 0;
        int64_t nodes = 0;
        int64_t interiorNodes = 0;
        int64_t leaves = 0;

        double GetAverageNodes() const { return rays ? double(nodes) / double(rays) : 0; }
    };
    Counts shadowRays;
    Counts otherRays;

    void Merge(const CZKdTreeTraversalStats& other);
};

// Buffers for building trees, one set for each worker. The blocks are kept from one tree to the next.
class CZKdTreeBuildBuffers {
public:
    // Makes room for a number of primitives and a depth; 0 is the depth that suits the number.
    void Reserve(int primitives, int depth);
    void Release() { *this = CZKdTreeBuildBuffers(); }

    int GetCapacity() const { return m_capacity; }

private:
    friend class CZKdTree;

    int m_capacity = 0;
    int m_depth = 0;
    // Where primitives begin and end along each axis, in order: the lists of a node and, behind them, of
    // the upper children that wait.
    std::vector<uint64_t> m_events[3];
    std::vector<uint8_t> m_sides;  // the sides of a split on which each primitive lies
};

// State of a worker while it follows a ray through the scene tree and, within that, through a mesh tree.
class CZKdTreeTraversalState {
public:
    CZKdTreeTraversalStats stats;

private:
    friend class CZKdTree;

    static constexpr int kMaxDepth = 64;  // of any tree

    // A node that the ray reaches later, and where.
    struct Entry {
        uint32_t node;
        float enter;
        float exit;
    };
    struct Level {
        Entry stack[kMaxDepth];
    };

    Level m_scene;
    Level m_mesh;
};

// A placed mesh. Objects without a mesh, or with an empty box, can't be hit.
struct CZKdTreeObject {
    CZMeshSurface* mesh = nullptr;
    const CZLocalFrame* frame = nullptr;  // with its matrices up to date, for workers on several threads
    bool castsShadow = false;
    CZBox3D box;  // in the scene's frame
};

class CZKdTree {
public:
    CZKdTree() = default;
    CZKdTree(const CZKdTree&) = delete;
    CZKdTree& operator=(const CZKdTree&) = delete;

    // Makes this the tree of a mesh.
    void SetMesh(const CZMeshSurface* mesh) { m_mesh = mesh; }

    // Both return the number of nodes. The triangles' positions must be up to date. If the buffers are too
    // small for the primitives, nothing is built. Hits refer to objects by their index in the list.
    int BuildOverTriangles(const CZKdTreeParams& params, CZKdTreeBuildBuffers* buffers);
    int BuildOverObjects(std::vector<CZKdTreeObject> objects, const CZKdTreeParams& params,
                         CZKdTreeBuildBuffers* buffers);

    // Closest hit and any hit. A hit shortens the ray's best distance and fills the hit record. For any hit,
    // the record may be null; the ray then doesn't change. The ray's side mode decides which faces of
    // single-sided meshes are hit.
    bool IntersectTriangles(CZRTRay* ray, CZKdTreeTraversalState* state, CZRTPixelHit* hit) const;
    bool OccludedByTriangles(CZRTRay* ray, CZKdTreeTraversalState* state, CZRTPixelHit* hit) const;
    bool IntersectObjects(CZRTRay* ray, bool shadowCastersOnly, CZKdTreeTraversalState* state,
                          CZRTPixelHit* hit) const;
    // The closest hit of one object alone.
    bool IntersectObject(CZRTRay* ray, int object, CZKdTreeTraversalState* state, CZRTPixelHit* hit) const;
    // Only tests objects that cast shadows, on both sides of their faces. For the object that the ray starts
    // from, tests only back faces, and not the ray's origin triangle.
    bool OccludedByObjects(CZRTRay* ray, int originObject, CZKdTreeTraversalState* state,
                           CZRTPixelHit* hit) const;
    // The same for the single triangle in the record, even if its object casts no shadow.
    bool OccludedByTriangle(const CZRTRay& ray, int originObject, CZRTPixelHit* hit) const;

    // Reset empties the tree before a rebuild; Clear also forgets the mesh and frees the memory.
    void Reset();
    void Clear();

    bool IsEmpty() const { return m_nodes.size() <= 1; }
    int GetDepth() const { return m_depth; }
    const CZBox3D& GetBounds() const { return m_bounds; }
    const CZKdTreeBuildStats& GetBuildStats() const { return m_buildStats; }

private:
    // Two words. An interior node holds the index of its first child and the split axis, then the split
    // position; the second child follows the first. A leaf holds the top bit and the number of primitives,
    // then its only primitive, or the index of the first one in the list of leaf primitives. In a finished
    // mesh tree, the second word is the index of the leaf's first group of triangles.
    struct Node {
        uint32_t word;
        union {
            float split;
            uint32_t primitives;
        };
    };
    static constexpr uint32_t kLeaf = 0x80000000;
    static constexpr uint32_t kRoot = 1;

    // Four triangles of a leaf, which are tested together. Places without a triangle have edges of length 0.
    using Four [[gnu::vector_size(16)]] = float;
    struct TriangleGroup {
        Four corner[3] = {};
        Four edge1[3] = {};
        Four edge2[3] = {};
        int triangles[4] = {-1, -1, -1, -1};
    };

    struct FourRays;

    class Builder;

    const int* GetLeafPrimitives(const Node& leaf) const {
        return (leaf.word & ~kLeaf) == 1 ? reinterpret_cast<const int*>(&leaf.primitives)
                                         : m_leafPrimitives.data() + leaf.primitives;
    }
    void PackTriangles();
    bool TestGroup(const FourRays& four, const TriangleGroup& group, CZRTRay* ray, CZRTPixelHit* hit) const;

    // The ray in an object's frame.
    CZRTRay MakeLocalRay(const CZRTRay& ray, int object, bool anyHit, int originObject) const;
    bool TestObject(CZRTRay* ray, int object, bool anyHit, int originObject, CZKdTreeTraversalState* state,
                    CZRTPixelHit* hit) const;
    template <class Visit>
    void Follow(const CZRTRay& ray, CZKdTreeTraversalState::Level* level,
                CZKdTreeTraversalStats::Counts* counts, Visit&& visit) const;
    template <class Test>
    void FollowObjects(const CZRTRay& ray, CZKdTreeTraversalState* state,
                       CZKdTreeTraversalStats::Counts* counts, Test&& test) const;

    std::vector<Node> m_nodes;  // the first is unused, so that both children of a node share a cache line
    std::vector<int> m_leafPrimitives;  // for leaves with more than one
    std::vector<TriangleGroup> m_triangleGroups;
    std::vector<CZKdTreeObject> m_objects;
    int m_depth = 0;
    CZBox3D m_bounds;
    CZBox3D m_clipBox;  // a little larger, so that rays along a face aren't lost
    const CZMeshSurface* m_mesh = nullptr;
    CZKdTreeBuildStats m_buildStats;
};

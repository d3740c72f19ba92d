// The tree that finds what a ray hits.
//
// A mesh tree holds the triangles of one mesh, in the mesh's own frame; the scene tree holds the objects
// of the scene in world coordinates and hands a ray on to the mesh of each object that it may hit. Both
// are built by the same rule, the one that expects the least work for a random ray.
//
// A built tree is only read: any number of workers may query it at once, each with its own traversal
// state. Build buffers belong to a worker too and serve one tree after the other. A tree doesn't notice
// when its triangles or objects move: whoever moves them has it built again.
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

// How trees came out; nothing depends on it.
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
    std::vector<unsigned> leafSizes;  // how many leaves hold i primitives

    void Merge(const CZKdTreeBuildStats& other);
    double GetAverageDepth() const { return treeCount ? double(depthSum) / treeCount : 0; }
    double GetAverageFill() const { return treeCount ? fillSum / treeCount : 0; }
};

// Each worker counts for itself; the counts are added up after a pass. A ray that goes on from the scene tree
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

// What one worker needs to build trees; the blocks are kept from one tree to the next.
class CZKdTreeBuildBuffers {
public:
    // Makes room for a number of primitives and a depth; 0 is the depth that suits the number.
    void Reserve(int primitives, int depth);
    void Release() { *this = CZKdTreeBuildBuffers(); }

    int GetCapacity() const { return m_capacity; }
    int GetDepth() const { return m_depth; }

private:
    friend class CZKdTree;

    int m_capacity = 0;
    int m_depth = 0;
    // Where primitives begin and end along each axis, in order: the lists of a node and, behind them, of
    // the upper children that wait.
    std::vector<uint64_t> m_events[3];
    std::vector<uint8_t> m_sides;  // on which sides of a split each primitive lies
};

// What one worker needs to follow a ray through the scene tree and, inside it, through a mesh tree.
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

// A placed mesh. Without a mesh, or with an empty box, nothing can be hit.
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

    // Both answer the number of nodes. The triangles' positions must be up to date. Nothing is built when
    // the buffers hold fewer primitives than there are. An object's index in hits is its place in the list.
    int BuildOverTriangles(const CZKdTreeParams& params, CZKdTreeBuildBuffers* buffers);
    int BuildOverObjects(std::vector<CZKdTreeObject> objects, const CZKdTreeParams& params,
                         CZKdTreeBuildBuffers* buffers);

    // Closest hit and any hit. A hit shortens the ray's best distance and fills the hit record, which the
    // any-hit queries can do without. The ray's side mode decides which faces of single-sided meshes are
    // hit.
    bool IntersectTriangles(CZRTRay* ray, CZKdTreeTraversalState* state, CZRTPixelHit* hit) const;
    bool OccludedByTriangles(CZRTRay* ray, CZKdTreeTraversalState* state, CZRTPixelHit* hit) const;
    bool IntersectObjects(CZRTRay* ray, bool shadowCastersOnly, CZKdTreeTraversalState* state,
                          CZRTPixelHit* hit) const;
    // The closest hit of one object alone.
    bool IntersectObject(CZRTRay* ray, int object, CZKdTreeTraversalState* state, CZRTPixelHit* hit) const;
    // Only objects that cast shadows count, with both sides of their faces. Of the object that the ray
    // leaves only the back faces do, and not the ray's origin triangle.
    bool OccludedByObjects(CZRTRay* ray, int originObject, CZKdTreeTraversalState* state,
                           CZRTPixelHit* hit) const;
    // The same for the triangle that the record names, whatever shadow its object casts.
    bool OccludedByTriangle(const CZRTRay& ray, int originObject, CZRTPixelHit* hit) const;

    // Empties the tree before a rebuild; Clear also forgets the mesh and gives the memory back.
    void Reset();
    void Clear();

    bool IsEmpty() const { return m_nodes.size() <= 1; }
    int GetDepth() const { return m_depth; }
    const CZBox3D& GetBounds() const { return m_bounds; }
    const CZKdTreeBuildStats& GetBuildStats() const { return m_buildStats; }

private:
    // Two words. Interior: the index of the first child and the split axis; the split position. The second
    // child follows the first. Leaf: the top bit and the primitive count; the object, or the first of them
    // in the list of leaf primitives; in a mesh tree the first group of triangles.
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

    std::vector<Node> m_nodes;  // the first one is unused, so that no two children straddle a cache line
    std::vector<int> m_leafPrimitives;  // of leaves with several
    std::vector<TriangleGroup> m_triangleGroups;
    std::vector<CZKdTreeObject> m_objects;
    int m_depth = 0;
    CZBox3D m_bounds;
    CZBox3D m_clipBox;  // a little larger, so that rays along a face aren't lost
    const CZMeshSurface* m_mesh = nullptr;
    CZKdTreeBuildStats m_buildStats;
};

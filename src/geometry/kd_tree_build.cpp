// Builds kd-trees.
//
// A node is split where the expected cost of a random ray is lowest: each side counts with its share of the
// node's surface, multiplied by its number of primitives. The best plane is always one where a primitive
// begins or ends. These events are sorted once for the whole tree. Splits preserve their order, so that each
// level of the tree takes linear time.
#include <algorithm>
#include <bit>
#include <cfloat>
#include <chrono>
#include <cmath>
#include <utility>

#include "geometry/kd_tree.h"
#include "geometry/mesh_surface.h"
#include "platform/memory.h"

namespace {

// An event is one number, which sorts by position, then by type, then by primitive.
using Event = uint64_t;

// The types of events: a primitive ends, lies in the plane, or begins. At equal positions, they are sorted in
// this order.
enum EEventType : unsigned { kEnd = 0, kPlanar = 1, kStart = 2 };

constexpr int kPrimitiveBits = 30;

// The limit of leaf entries per primitive, on average. Only strongly overlapping primitives, such as layers
// of a drawing, would exceed it.
constexpr float kMostCopies = 16;

Event MakeEvent(float position, EEventType type, int primitive) {
    // Negative floats sort backwards as integers. Adding zero turns -0 into 0.
    const uint32_t bits = std::bit_cast<uint32_t>(position + 0.0f);
    const uint32_t ordered = bits ^ (bits >> 31 ? 0xFFFFFFFF : 0x80000000);
    return Event(ordered) << 32 | Event(type) << kPrimitiveBits | unsigned(primitive);
}

float GetPosition(Event event) {
    const uint32_t ordered = uint32_t(event >> 32);
    return std::bit_cast<float>(ordered ^ (ordered >> 31 ? 0x80000000 : 0xFFFFFFFF));
}

unsigned GetType(Event event) {
    return unsigned(event) >> kPrimitiveBits;
}

int GetPrimitive(Event event) {
    return int(event & ((1u << kPrimitiveBits) - 1));
}

enum ESide : uint8_t { kBelow = 1, kAbove = 2 };

int GetUsualDepth(int primitives) {
    return int(1.3f * float(std::bit_width(unsigned(std::max(primitives, 1)))));
}

// False for empty boxes and for NaNs.
bool IsProper(const CZBox3D& box) {
    for (int a = 0; a < 3; a++)
        if (!(box.min[a] >= -FLT_MAX && box.min[a] <= box.max[a] && box.max[a] <= FLT_MAX)) return false;
    return true;
}

}  // namespace

// ---- Buffers and statistics

void CZKdTreeBuildBuffers::Reserve(int primitives, int depth) {
    m_depth = std::max(m_depth, depth > 0 ? depth : GetUsualDepth(primitives));
    if (primitives <= m_capacity) return;
    m_capacity = primitives;
    m_sides.resize(size_t(primitives));
    // Two events for each primitive, and as many for children that wait. More is rarely needed.
    for (std::vector<Event>& events : m_events) {
        events = {};
        ZReserveLargePages(&events, size_t(primitives) * 4);
        events.resize(size_t(primitives) * 4);
    }
}

void CZKdTreeBuildStats::Merge(const CZKdTreeBuildStats& other) {
    treeCount += other.treeCount;
    buildTimeMs += other.buildTimeMs;
    memoryUsed += other.memoryUsed;
    maxDepth = std::max(maxDepth, other.maxDepth);
    depthSum += other.depthSum;
    minFill = std::min(minFill, other.minFill);
    maxFill = std::max(maxFill, other.maxFill);
    fillSum += other.fillSum;
    interiorNodes += other.interiorNodes;
    badSplits += other.badSplits;
    leaves += other.leaves;
    if (leafSizes.size() < other.leafSizes.size()) leafSizes.resize(other.leafSizes.size());
    for (size_t i = 0; i < other.leafSizes.size(); i++) leafSizes[i] += other.leafSizes[i];
}

// ---- The builder

class CZKdTree::Builder {
public:
    Builder(CZKdTree* tree, const CZKdTreeParams& params, CZKdTreeBuildBuffers* buffers, int primitives);

    // Adds a primitive. Those without a proper box can't be hit, and are skipped.
    void Add(int primitive, const CZBox3D& box);
    // Returns the number of nodes.
    int Build();

private:
    // The part of an event list that belongs to a node.
    struct Range {
        size_t begin = 0;
        size_t count = 0;
    };
    struct NodeEvents {
        Range axes[3];
        size_t primitives = 0;
    };
    struct Split {
        float cost = FLT_MAX;
        int axis = -1;
        size_t event = 0;
        ESide planarSide = kBelow;
        size_t below = 0;
        size_t above = 0;
    };

    int BuildNode(uint32_t node, const CZBox3D& box, const NodeEvents& events, int depth, unsigned badSplits,
                  float copiesLeft);
    void MakeLeaf(uint32_t node, const NodeEvents& events);
    Split FindSplit(const CZBox3D& box, const NodeEvents& events) const;
    void SweepAxis(const CZBox3D& box, const NodeEvents& events, int axis, Split* best) const;
    void MarkSides(const NodeEvents& events, const Split& split);
    void Distribute(const NodeEvents& events, const Split& split, NodeEvents* below, NodeEvents* above);

    CZKdTree* m_tree;
    const CZKdTreeParams& m_params;
    std::vector<Event> (&m_events)[3];
    std::vector<uint8_t>& m_sides;
    int m_depthLimit;
    NodeEvents m_all;
    size_t m_tops[3] = {0, 0, 0};  // where the free room in each list begins
    const std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
    CZKdTreeBuildStats& m_stats;
};

CZKdTree::Builder::Builder(CZKdTree* tree, const CZKdTreeParams& params, CZKdTreeBuildBuffers* buffers,
                           int primitives)
    : m_tree(tree),
      m_params(params),
      m_events(buffers->m_events),
      m_sides(buffers->m_sides),
      m_stats(tree->m_buildStats) {
    const int depth = params.maxDepth > 0 ? int(std::min(params.maxDepth, 1000u)) : GetUsualDepth(primitives);
    m_depthLimit = std::min({depth, buffers->m_depth, CZKdTreeTraversalState::kMaxDepth});
}

void CZKdTree::Builder::Add(int primitive, const CZBox3D& box) {
    if (!IsProper(box)) return;
    m_tree->m_bounds.Union(box);
    m_all.primitives++;
    for (int a = 0; a < 3; a++) {
        Event* events = m_events[a].data();
        if (box.min[a] == box.max[a]) {
            events[m_tops[a]++] = MakeEvent(box.min[a], kPlanar, primitive);
        } else {
            events[m_tops[a]++] = MakeEvent(box.min[a], kStart, primitive);
            events[m_tops[a]++] = MakeEvent(box.max[a], kEnd, primitive);
        }
    }
}

int CZKdTree::Builder::Build() {
    if (m_all.primitives == 0) return 0;
    for (int a = 0; a < 3; a++) {
        m_all.axes[a] = {0, m_tops[a]};
        std::sort(m_events[a].begin(), m_events[a].begin() + ptrdiff_t(m_tops[a]));
    }

    // Enlarge the bounds a little, so that rays along a face don't miss it, even far from the origin.
    CZBox3D& clipBox = m_tree->m_clipBox;
    clipBox.SetScaledAboutCenter(m_tree->m_bounds, 1e-6f);
    for (int a = 0; a < 3; a++) {
        clipBox.min[a] -= std::abs(clipBox.min[a]) * 1e-6f;
        clipBox.max[a] += std::abs(clipBox.max[a]) * 1e-6f;
    }
    m_tree->m_nodes.resize(kRoot + 1);
    m_tree->m_depth = BuildNode(kRoot, m_tree->m_bounds, m_all, 1, 0, kMostCopies);
    std::vector<Node> nodes;
    ZReserveLargePages(&nodes, m_tree->m_nodes.size());
    nodes = m_tree->m_nodes;
    m_tree->m_nodes.swap(nodes);
    m_tree->m_leafPrimitives.shrink_to_fit();
    if (m_tree->m_mesh) m_tree->PackTriangles();

    const auto time = std::chrono::steady_clock::now() - m_start;
    m_stats.treeCount = 1;
    m_stats.buildTimeMs = unsigned(std::chrono::duration_cast<std::chrono::milliseconds>(time).count());
    m_stats.memoryUsed =
        int64_t(m_tree->m_nodes.size() * sizeof(Node) + m_tree->m_leafPrimitives.size() * sizeof(int) +
                m_tree->m_triangleGroups.size() * sizeof(TriangleGroup) +
                m_tree->m_objects.size() * sizeof(CZKdTreeObject));
    m_stats.maxDepth = m_tree->m_depth;
    m_stats.depthSum = m_tree->m_depth;
    m_stats.fillSum = double(m_stats.interiorNodes) / (std::exp2(double(m_tree->m_depth)) - 1);
    m_stats.minFill = m_stats.maxFill = float(m_stats.fillSum);
    return int(m_tree->m_nodes.size() - kRoot);
}

// Builds a node with everything below it, and returns their depth. A split copies primitives that lie on both
// sides; copiesLeft is how many leaf entries each primitive may still get, on average.
int CZKdTree::Builder::BuildNode(uint32_t node, const CZBox3D& box, const NodeEvents& events, int depth,
                                 unsigned badSplits, float copiesLeft) {
    const CZVector3 size = box.max - box.min;
    const bool isFlat = size.x == 0 || size.y == 0 || size.z == 0;
    if (events.primitives <= m_params.minPrimsPerLeaf || depth >= m_depthLimit || copiesLeft < 1 ||
        (events.primitives == 1 && isFlat)) {
        MakeLeaf(node, events);
        return 1;
    }

    // A split that costs more than it saves is only tried if the parameters allow it and neither side would
    // be empty.
    const Split split = FindSplit(box, events);
    const float leafCost = float(events.primitives) * m_params.intersectionCost;
    const bool isGood = split.cost <= leafCost;
    if (!isGood) badSplits++;
    if (split.axis < 0 || !(isGood || (split.below > 0 && split.above > 0)) ||
        badSplits > m_params.maxBadSplits) {
        MakeLeaf(node, events);
        return 1;
    }
    m_stats.interiorNodes++;
    if (badSplits > 0) m_stats.badSplits++;

    const int axis = split.axis;
    const float position = GetPosition(m_events[axis][events.axes[axis].begin + split.event]);
    const uint32_t child = uint32_t(m_tree->m_nodes.size());
    m_tree->m_nodes.resize(child + 2);
    m_tree->m_nodes[node].word = child << 2 | uint32_t(axis);
    m_tree->m_nodes[node].split = position;

    // The upper child's events wait at the end of the lists while the lower child is built.
    const size_t tops[3] = {m_tops[0], m_tops[1], m_tops[2]};
    NodeEvents below, above;
    Distribute(events, split, &below, &above);
    CZBox3D lowerBox = box, upperBox = box;
    lowerBox.max[axis] = upperBox.min[axis] = position;
    copiesLeft *= float(events.primitives) / float(below.primitives + above.primitives);
    const int lowerDepth = BuildNode(child, lowerBox, below, depth + 1, badSplits, copiesLeft);
    const int upperDepth = BuildNode(child + 1, upperBox, above, depth + 1, badSplits, copiesLeft);
    std::copy(tops, tops + 3, m_tops);
    return std::max(lowerDepth, upperDepth) + 1;
}

void CZKdTree::Builder::MakeLeaf(uint32_t node, const NodeEvents& events) {
    m_stats.leaves++;
    if (m_stats.leafSizes.size() <= events.primitives) m_stats.leafSizes.resize(events.primitives + 1);
    m_stats.leafSizes[events.primitives]++;

    std::vector<int>& list = m_tree->m_leafPrimitives;
    Node& leaf = m_tree->m_nodes[node];
    leaf.word = kLeaf | uint32_t(events.primitives);
    leaf.primitives = uint32_t(list.size());
    const Event* first = &m_events[0][events.axes[0].begin];
    for (size_t i = 0; i < events.axes[0].count; i++) {
        if (GetType(first[i]) == kEnd) continue;
        if (events.primitives == 1)
            leaf.primitives = uint32_t(GetPrimitive(first[i]));
        else
            list.push_back(GetPrimitive(first[i]));
    }
}

// Tries the longest axis first, and the others only if it has no useful split.
CZKdTree::Builder::Split CZKdTree::Builder::FindSplit(const CZBox3D& box, const NodeEvents& events) const {
    const CZVector3 size = box.max - box.min;
    const int longest = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
    const float leafCost = float(events.primitives) * m_params.intersectionCost;
    Split best;
    for (int i = 0; i < 3 && !(best.cost < leafCost); i++) SweepAxis(box, events, (longest + i) % 3, &best);
    return best;
}

void CZKdTree::Builder::SweepAxis(const CZBox3D& box, const NodeEvents& events, int axis, Split* best) const {
    const float low = box.min[axis], high = box.max[axis];
    const CZVector3 size = box.max - box.min;
    const float side1 = size[(axis + 1) % 3], side2 = size[(axis + 2) % 3];
    const float rim = side1 + side2, face = side1 * side2;
    const float scale = m_params.intersectionCost / (size[axis] * rim + face);

    const auto getCost = [&](float x, size_t below, size_t above) {
        const bool emptySide = (below == 0 && x > low) || (above == 0 && x < high);
        const float work = ((x - low) * rim + face) * float(below) + ((high - x) * rim + face) * float(above);
        return m_params.traversalCost + (emptySide ? 1 - m_params.emptyBonus : 1) * scale * work;
    };
    const auto consider = [&](float cost, size_t event, ESide planarSide, size_t below, size_t above) {
        if (cost < best->cost) *best = {cost, axis, event, planarSide, below, above};
    };

    // The numbers of primitives on the two sides of each event. Those across it count on both.
    size_t below = 0, above = events.primitives;
    const Event* first = &m_events[axis][events.axes[axis].begin];
    for (size_t i = 0; i < events.axes[axis].count; i++) {
        const unsigned type = GetType(first[i]);
        const float x = GetPosition(first[i]);
        if (type != kStart) above--;
        const bool isInside = x > low && x < high;
        const bool isUseful =
            x >= low && x <= high && below + (type == kPlanar) > 0 && above + (type == kPlanar) > 0;
        if (isInside || isUseful) {
            // A primitive in the plane is added to the cheaper side.
            if (type == kPlanar) {
                const float costBelow = getCost(x, below + 1, above),
                            costAbove = getCost(x, below, above + 1);
                if (costAbove <= costBelow)
                    consider(costAbove, i, kAbove, below, above + 1);
                else
                    consider(costBelow, i, kBelow, below + 1, above);
            } else {
                consider(getCost(x, below, above), i, kBelow, below, above);
            }
        }
        if (type != kEnd) below++;
    }
}

// Marks the sides of the split on which each primitive of a node lies.
void CZKdTree::Builder::MarkSides(const NodeEvents& events, const Split& split) {
    const Range& range = events.axes[split.axis];
    const Event* first = &m_events[split.axis][range.begin];
    uint8_t* sides = m_sides.data();
    for (size_t i = 0; i < split.event; i++)
        if (GetType(first[i]) != kEnd) sides[GetPrimitive(first[i])] = kBelow;
    for (size_t i = split.event; i < range.count; i++) {
        uint8_t& side = sides[GetPrimitive(first[i])];
        if (GetType(first[i]) != kEnd)
            side = kAbove;
        else if (i > split.event)
            side |= kAbove;
    }
    if (GetType(first[split.event]) == kPlanar) sides[GetPrimitive(first[split.event])] = split.planarSide;
}

// The events of the lower child stay in the node's part of the list; those of the upper child are moved to
// free space.
void CZKdTree::Builder::Distribute(const NodeEvents& events, const Split& split, NodeEvents* below,
                                   NodeEvents* above) {
    MarkSides(events, split);
    below->primitives = split.below;
    above->primitives = split.above;
    for (int a = 0; a < 3; a++) {
        const Range& range = events.axes[a];
        if (m_events[a].size() < m_tops[a] + range.count)
            m_events[a].resize((m_tops[a] + range.count) * 3 / 2);
        Event* const first = &m_events[a][range.begin];
        Event* const free = m_events[a].data() + m_tops[a];
        size_t lower = 0, upper = 0;
        for (size_t i = 0; i < range.count; i++) {
            const Event event = first[i];
            const uint8_t side = m_sides[GetPrimitive(event)];
            first[lower] = event;
            free[upper] = event;
            lower += side & kBelow;
            upper += side >> 1;
        }
        below->axes[a] = {range.begin, lower};
        above->axes[a] = {m_tops[a], upper};
        m_tops[a] += upper;
    }
}

// ---- Building

int CZKdTree::BuildOverTriangles(const CZKdTreeParams& params, CZKdTreeBuildBuffers* buffers) {
    Reset();
    const int count = m_mesh ? m_mesh->GetTriangleCount() : 0;
    if (count == 0 || count > buffers->GetCapacity()) return 0;

    Builder builder(this, params, buffers, count);
    for (int t = 0; t < count; t++) {
        int v[3];
        m_mesh->GetTriangleVertices(t, v);
        CZBox3D box;
        box.SetFromPoints(m_mesh->GetPosition(v[0]), m_mesh->GetPosition(v[1]));
        box.min.SetMin(m_mesh->GetPosition(v[2]));
        box.max.SetMax(m_mesh->GetPosition(v[2]));
        builder.Add(t, box);
    }
    return builder.Build();
}

int CZKdTree::BuildOverObjects(std::vector<CZKdTreeObject> objects, const CZKdTreeParams& params,
                               CZKdTreeBuildBuffers* buffers) {
    Reset();
    const int count = int(objects.size());
    if (count == 0 || count > buffers->GetCapacity()) return 0;

    m_objects = std::move(objects);
    Builder builder(this, params, buffers, count);
    for (int i = 0; i < count; i++)
        if (m_objects[i].mesh && !m_objects[i].box.IsEmpty()) builder.Add(i, m_objects[i].box);
    return builder.Build();
}

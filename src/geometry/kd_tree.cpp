#include "geometry/kd_tree.h"

#include <algorithm>

#include "core/local_frame.h"
#include "core/rt_ray.h"
#include "geometry/mesh_surface.h"

void CZKdTreeTraversalStats::Merge(const CZKdTreeTraversalStats& other) {
    for (auto [counts, more] :
         {std::pair(&shadowRays, &other.shadowRays), std::pair(&otherRays, &other.otherRays)}) {
        counts->rays += more->rays;
        counts->nodes += more->nodes;
        counts->interiorNodes += more->interiorNodes;
        counts->leaves += more->leaves;
    }
}

// Distances to planes are rounded. Where a ray runs through an edge that several leaves share, this fraction
// more of it makes sure that it visits all of them and doesn't slip through.
constexpr float kSlack = 1e-6f;

// Takes the ray through the leaves in the order in which it reaches them, and hands their primitives to the
// test until that answers true or has shortened the ray to what lies behind it.
template <class Test>
void CZKdTree::Follow(const CZRTRay& ray, CZKdTreeTraversalState::Level* level,
                      CZKdTreeTraversalStats::Counts* counts, Test&& test) const {
    float enter, exit;
    if (IsEmpty() || !m_clipBox.IntersectRay(ray, &enter, &exit)) return;

    const Node* nodes = m_nodes.data();
    const CZVector3 origin = ray.origin, direction = ray.direction, inverse = ray.inverseDirection;
    CZKdTreeTraversalState::Entry* top = level->stack;
    std::fill_n(level->mailbox, 8, -1);
    unsigned letters = 0;
    int64_t interiorNodes = 0, leaves = 0;

    *top++ = {kRoot, enter, exit};
    while (top > level->stack) {
        // On with the nearest part that waits, unless it lies behind a hit.
        --top;
        if (top->enter > ray.hitDistance) continue;
        uint32_t current = top->node;
        enter = top->enter;
        exit = top->exit;

        // Down to the leaf that the ray reaches first. What lies beyond the planes on the way has to wait.
        Node node = nodes[current];
        while (!(node.word & kLeaf)) {
            interiorNodes++;
            const int axis = int(node.word & 3);
            const float t = (node.split - origin[axis]) * inverse[axis];
            const bool lowerFirst =
                node.split > origin[axis] || (node.split == origin[axis] && direction[axis] > 0);
            const uint32_t lower = node.word >> 2;
            const uint32_t near = lower + !lowerFirst, far = lower + lowerFirst;
            const float early = t * (1 - kSlack), late = t * (1 + kSlack);
            if (early > exit || t < 0) {
                current = near;
            } else if (late < enter) {
                current = far;
            } else {
                // A ray within the plane has no t (it isn't a number) and runs through both all the way.
                *top++ = {far, early > enter ? early : enter, exit};
                exit = late < exit ? late : exit;
                current = near;
            }
            node = nodes[current];
        }

        leaves++;
        const uint32_t count = node.word & ~kLeaf;
        const int* primitives = count == 1 ? reinterpret_cast<const int*>(&node.primitives)
                                           : m_leafPrimitives.data() + node.primitives;
        for (uint32_t i = 0; i < count; i++) {
            const int primitive = primitives[i];
            bool tested = false;
            for (int letter : level->mailbox) tested |= letter == primitive;
            if (tested) continue;
            level->mailbox[letters++ & 7] = primitive;
            if (test(primitive)) {
                top = level->stack;
                break;
            }
        }
    }

    counts->rays++;
    counts->interiorNodes += interiorNodes;
    counts->leaves += leaves;
    counts->nodes += interiorNodes + leaves;
}

// ---- Triangles

bool CZKdTree::IntersectTriangles(CZRTRay* ray, CZKdTreeTraversalState* state, CZRTPixelHit* hit) const {
    bool found = false;
    Follow(*ray, &state->m_mesh, &state->stats.otherRays, [&](int triangle) {
        found |= m_mesh->TestTriangle(ray, triangle, hit);
        return false;
    });
    return found;
}

bool CZKdTree::OccludedByTriangles(CZRTRay* ray, CZKdTreeTraversalState* state, CZRTPixelHit* hit) const {
    bool found = false;
    Follow(*ray, &state->m_mesh, &state->stats.shadowRays,
           [&](int triangle) { return found = m_mesh->TestTriangle(ray, triangle, hit); });
    return found;
}

// ---- Objects

// Carries the ray into the object's frame, where distances along it stay the same, and asks its mesh.
bool CZKdTree::TestObject(CZRTRay* ray, int object, bool anyHit, int originObject,
                          CZKdTreeTraversalState* state, CZRTPixelHit* hit) const {
    const CZKdTreeObject& record = m_objects[object];
    const bool isOrigin = object == originObject;
    CZRTRay local;
    record.frame->RayToLocal(*ray, &local);
    local.originPrimitive = isOrigin ? ray->originPrimitive : -1;

    bool found;
    if (anyHit) {
        local.sideMode = isOrigin ? kZSideBack : kZSideBoth;
        found = record.mesh->IntersectShadowRay(&local, state, hit);
    } else {
        local.sideMode = ray->sideMode;
        found = record.mesh->IntersectRay(&local, hit, state);
    }
    if (!found) return false;
    ray->hitDistance = local.hitDistance;
    if (hit) hit->shape = object;
    return true;
}

bool CZKdTree::IntersectObjects(CZRTRay* ray, bool shadowCastersOnly, CZKdTreeTraversalState* state,
                                CZRTPixelHit* hit) const {
    bool found = false;
    Follow(*ray, &state->m_scene, &state->stats.otherRays, [&](int object) {
        if (!shadowCastersOnly || m_objects[object].castsShadow)
            found |= TestObject(ray, object, false, ray->originObject, state, hit);
        return false;
    });
    return found;
}

bool CZKdTree::OccludedByObjects(CZRTRay* ray, int originObject, CZKdTreeTraversalState* state,
                                 CZRTPixelHit* hit) const {
    bool found = false;
    Follow(*ray, &state->m_scene, &state->stats.shadowRays, [&](int object) {
        return found =
                   m_objects[object].castsShadow && TestObject(ray, object, true, originObject, state, hit);
    });
    return found;
}

// ---- Emptying

void CZKdTree::Reset() {
    m_nodes.clear();
    m_leafPrimitives.clear();
    m_objects.clear();
    m_depth = 0;
    m_bounds.Clear();
    m_clipBox.Clear();
}

void CZKdTree::Clear() {
    Reset();
    m_nodes.shrink_to_fit();
    m_leafPrimitives.shrink_to_fit();
    m_objects.shrink_to_fit();
    m_mesh = nullptr;
}

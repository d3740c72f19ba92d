#include "geometry/kd_tree.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "core/local_frame.h"
#include "core/rt_ray.h"
#include "geometry/mesh_surface.h"
#include "geometry/polygon_2d.h"
#include "platform/memory.h"

void CZKdTreeTraversalStats::Merge(const CZKdTreeTraversalStats& other) {
    for (auto [counts, more] :
         {std::pair(&shadowRays, &other.shadowRays), std::pair(&otherRays, &other.otherRays)}) {
        counts->rays += more->rays;
        counts->nodes += more->nodes;
        counts->interiorNodes += more->interiorNodes;
        counts->leaves += more->leaves;
    }
}

// Distances to planes are rounded. A ray through an edge shared by several leaves could slip between them, so
// each part of the ray is extended by this fraction.
constexpr float kSlack = 1e-6f;

// Visits the leaves along the ray, in the order in which it reaches them, until the visitor returns true or
// has shortened the ray to a hit in front of the rest.
template <class Visit>
void CZKdTree::Follow(const CZRTRay& ray, CZKdTreeTraversalState::Level* level,
                      CZKdTreeTraversalStats::Counts* counts, Visit&& visit) const {
    float enter, exit;
    if (IsEmpty() || !m_clipBox.IntersectRay(ray, &enter, &exit)) return;

    // Precomputed values for planes across an axis.
    struct Axis {
        float origin;
        float early;
        float late;
    };
    Axis axes[3];
    // The axes along which the ray reaches the upper child first. The bits are repeated, so that the lowest
    // five bits of a node's first word select the bit of its axis.
    uint32_t upperFirst = 0;
    for (int a = 0; a < 3; a++) {
        const float inverse = ray.inverseDirection[a];
        axes[a] = {ray.origin[a], inverse * (1 - kSlack), inverse * (1 + kSlack)};
        if (std::signbit(inverse)) upperFirst |= 0x11111111u << a;
    }

    const Node* nodes = m_nodes.data();
    CZKdTreeTraversalState::Entry* top = level->stack;
    int64_t interiorNodes = 0, leaves = 0;

    *top++ = {kRoot, enter, exit};
    while (top > level->stack) {
        // Continue with the nearest waiting part, unless it is behind a hit.
        --top;
        if (top->enter > ray.hitDistance) continue;
        uint32_t current = top->node;
        enter = top->enter;
        exit = top->exit;

        // Descend to the first leaf that the ray reaches. The parts beyond the planes wait.
        Node node = nodes[current];
        while (!(node.word & kLeaf)) {
            interiorNodes++;
            const Axis& axis = axes[node.word & 3];
            const float way = node.split - axis.origin;
            const float early = way * axis.early, late = way * axis.late;
            const uint32_t near = (node.word >> 2) + (upperFirst >> (node.word & 31) & 1), far = near ^ 1;
            if (early > exit) {
                current = near;
            } else if (late < enter) {
                current = far;
            } else {
                // For a ray within the plane, the distances are NaN. It passes through both children all the
                // way.
                *top++ = {far, early > enter ? early : enter, exit};
                exit = late < exit ? late : exit;
                current = near;
            }
            node = nodes[current];
        }

        leaves++;
        if (visit(node)) break;
    }

    counts->rays++;
    counts->interiorNodes += interiorNodes;
    counts->leaves += leaves;
    counts->nodes += interiorNodes + leaves;
}

// ---- Triangles

void CZKdTree::PackTriangles() {
    size_t groups = 0;
    for (const Node& node : m_nodes)
        if (node.word & kLeaf) groups += ((node.word & ~kLeaf) + 3) / 4;
    ZReserveLargePages(&m_triangleGroups, groups);
    for (Node& node : m_nodes) {
        if (!(node.word & kLeaf)) continue;
        const uint32_t count = node.word & ~kLeaf;
        const int* triangles = GetLeafPrimitives(node);
        const size_t firstGroup = m_triangleGroups.size();
        for (uint32_t i = 0; i < count; i++) {
            if (i % 4 == 0) m_triangleGroups.emplace_back();
            TriangleGroup& group = m_triangleGroups.back();
            int v[3];
            m_mesh->GetTriangleVertices(triangles[i], v);
            const CZVector3& corner = m_mesh->GetPosition(v[0]);
            const CZVector3 edge1 = m_mesh->GetPosition(v[1]) - corner;
            const CZVector3 edge2 = m_mesh->GetPosition(v[2]) - corner;
            for (int a = 0; a < 3; a++) {
                group.corner[a][i % 4] = corner[a];
                group.edge1[a][i % 4] = edge1[a];
                group.edge2[a][i % 4] = edge2[a];
            }
            group.triangles[i % 4] = triangles[i];
        }
        node.primitives = uint32_t(firstGroup);
    }
    m_leafPrimitives = {};
}

// A ray, prepared for the test of four triangles at once.
struct CZKdTree::FourRays {
    explicit FourRays(const CZRTRay& ray) {
        for (int a = 0; a < 3; a++) {
            origin[a] = Four{} + ray.origin[a];
            direction[a] = Four{} + ray.direction[a];
        }
    }
    Four origin[3];
    Four direction[3];
};

// Uses the same arithmetic as ZIntersectRayTriangle, in the same order, for four triangles. So a mesh gives
// the same answers with and without its tree.
inline bool CZKdTree::TestGroup(const FourRays& four, const TriangleGroup& group, CZRTRay* ray,
                                CZRTPixelHit* hit) const {
    const Four *from = four.origin, *d = four.direction, *e1 = group.edge1, *e2 = group.edge2;
    const Four px = d[1] * e2[2] - d[2] * e2[1], py = d[2] * e2[0] - d[0] * e2[2],
               pz = d[0] * e2[1] - d[1] * e2[0];
    const Four determinant = e1[0] * px + e1[1] * py + e1[2] * pz;
    const Four inverse = 1 / determinant;
    const Four tx = from[0] - group.corner[0], ty = from[1] - group.corner[1], tz = from[2] - group.corner[2];
    const Four u = (tx * px + ty * py + tz * pz) * inverse;
    const Four qx = ty * e1[2] - tz * e1[1], qy = tz * e1[0] - tx * e1[2], qz = tx * e1[1] - ty * e1[0];
    const Four v = (d[0] * qx + d[1] * qy + d[2] * qz) * inverse;
    const Four distance = (e2[0] * qx + e2[1] * qy + e2[2] * qz) * inverse;

    const float least = kZLeastDeterminant * ray->length;
    const auto isHit = ((determinant >= least) | (determinant <= -least)) & (u >= 0) & (v >= 0) &
                       (u + v <= 1) & (distance > ray->nearLimit) & (distance < ray->hitDistance);
    const auto halves = std::bit_cast<std::array<uint64_t, 2>>(isHit);
    if (!(halves[0] | halves[1])) return false;

    float closest = ray->hitDistance;
    int lane = -1;
    for (int i = 0; i < 4; i++) {
        if (!isHit[i] || !(distance[i] < closest) || !m_mesh->CanHit(*ray, group.triangles[i])) continue;
        closest = distance[i];
        lane = i;
    }
    if (lane < 0) return false;
    if (hit) {
        ray->hitDistance = closest;
        hit->u = u[lane];
        hit->v = v[lane];
        hit->SetPrimitive(group.triangles[lane]);
    }
    return true;
}

bool CZKdTree::IntersectTriangles(CZRTRay* ray, CZKdTreeTraversalState* state, CZRTPixelHit* hit) const {
    const FourRays four(*ray);
    bool found = false;
    Follow(*ray, &state->m_mesh, &state->stats.otherRays, [&](const Node& leaf) {
        const TriangleGroup* group = m_triangleGroups.data() + leaf.primitives;
        for (int left = int(leaf.word & ~kLeaf); left > 0; left -= 4)
            found |= TestGroup(four, *group++, ray, hit);
        return false;
    });
    return found;
}

bool CZKdTree::OccludedByTriangles(CZRTRay* ray, CZKdTreeTraversalState* state, CZRTPixelHit* hit) const {
    const FourRays four(*ray);
    bool found = false;
    Follow(*ray, &state->m_mesh, &state->stats.shadowRays, [&](const Node& leaf) {
        const TriangleGroup* group = m_triangleGroups.data() + leaf.primitives;
        for (int left = int(leaf.word & ~kLeaf); left > 0 && !found; left -= 4)
            found = TestGroup(four, *group++, ray, hit);
        return found;
    });
    return found;
}

// ---- Objects

// Transforms the ray into the object's frame, in which distances along it don't change.
CZRTRay CZKdTree::MakeLocalRay(const CZRTRay& ray, int object, bool anyHit, int originObject) const {
    const bool isOrigin = object == originObject;
    CZRTRay local;
    m_objects[object].frame->RayToLocal(ray, &local);
    local.originPrimitive = isOrigin ? ray.originPrimitive : -1;
    local.sideMode = !anyHit ? ray.sideMode : isOrigin ? kZSideBack : kZSideBoth;
    return local;
}

bool CZKdTree::TestObject(CZRTRay* ray, int object, bool anyHit, int originObject,
                          CZKdTreeTraversalState* state, CZRTPixelHit* hit) const {
    CZRTRay local = MakeLocalRay(*ray, object, anyHit, originObject);
    CZMeshSurface* mesh = m_objects[object].mesh;
    const bool found =
        anyHit ? mesh->IntersectShadowRay(&local, state, hit) : mesh->IntersectRay(&local, hit, state);
    if (!found) return false;
    ray->hitDistance = local.hitDistance;
    if (hit) hit->shape = object;
    return true;
}

// Follows the ray through the scene and tests objects until the test ends it. An object that lies in several
// leaves is skipped if it was tested recently.
template <class Test>
void CZKdTree::FollowObjects(const CZRTRay& ray, CZKdTreeTraversalState* state,
                             CZKdTreeTraversalStats::Counts* counts, Test&& test) const {
    int mailbox[8];
    std::fill_n(mailbox, 8, -1);
    unsigned letters = 0;
    Follow(ray, &state->m_scene, counts, [&](const Node& leaf) {
        const int* objects = GetLeafPrimitives(leaf);
        for (uint32_t i = 0; i < (leaf.word & ~kLeaf); i++) {
            const int object = objects[i];
            if (std::find(mailbox, mailbox + 8, object) != mailbox + 8) continue;
            mailbox[letters++ & 7] = object;
            if (test(object)) return true;
        }
        return false;
    });
}

bool CZKdTree::IntersectObjects(CZRTRay* ray, bool shadowCastersOnly, CZKdTreeTraversalState* state,
                                CZRTPixelHit* hit) const {
    bool found = false;
    FollowObjects(*ray, state, &state->stats.otherRays, [&](int object) {
        if (!shadowCastersOnly || m_objects[object].castsShadow)
            found |= TestObject(ray, object, false, ray->originObject, state, hit);
        return false;
    });
    return found;
}

bool CZKdTree::OccludedByObjects(CZRTRay* ray, int originObject, CZKdTreeTraversalState* state,
                                 CZRTPixelHit* hit) const {
    bool found = false;
    FollowObjects(*ray, state, &state->stats.shadowRays, [&](int object) {
        return found =
                   m_objects[object].castsShadow && TestObject(ray, object, true, originObject, state, hit);
    });
    return found;
}

bool CZKdTree::IntersectObject(CZRTRay* ray, int object, CZKdTreeTraversalState* state,
                               CZRTPixelHit* hit) const {
    return TestObject(ray, object, false, ray->originObject, state, hit);
}

bool CZKdTree::OccludedByTriangle(const CZRTRay& ray, int originObject, CZRTPixelHit* hit) const {
    CZRTRay local = MakeLocalRay(ray, hit->shape, true, originObject);
    return m_objects[hit->shape].mesh->IntersectRayTriangle(&local, hit);
}

// ---- Emptying

void CZKdTree::Reset() {
    m_nodes.clear();
    m_leafPrimitives.clear();
    m_triangleGroups.clear();
    m_objects.clear();
    m_depth = 0;
    m_buildStats = {};
    m_bounds.Clear();
    m_clipBox.Clear();
}

void CZKdTree::Clear() {
    Reset();
    m_nodes.shrink_to_fit();
    m_leafPrimitives.shrink_to_fit();
    m_triangleGroups.shrink_to_fit();
    m_objects.shrink_to_fit();
    m_mesh = nullptr;
}

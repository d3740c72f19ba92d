/*
 * Turns an object and its parts into a tree of oriented boxes, and compares two such trees by
 * looking for axes that separate their boxes. Build stores each box relative to its parent, and
 * Place then works out world centres and axes from the root down, so the tests see the pose that
 * was placed last. Overlap, clearance and sweep share one enumeration of axes and differ in the
 * function they pass to it. Each descends to the pairs of child boxes only while the outer boxes
 * can't settle the answer.
 */
#include "interaction/obb_tree.h"

#include <algorithm>
#include <cmath>

#include "core/box.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"

namespace {

// The cross product of nearly parallel edges is no usable axis.
constexpr double kMinCrossLengthSquared = 1e-10;

// A macro object is judged by itself and its contents aren't searched; other groups are searched
// recursively.
bool HoldsObstacle(const CZCompositeObject& group) {
    for (const CZObject* child : group.GetChildren()) {
        if (child->IsMacroObject()
                ? ZIsObstacle(child)
                : child->IsCompositeObject() && HoldsObstacle(static_cast<const CZCompositeObject&>(*child)))
            return true;
    }
    return false;
}

// ---- Separating axes

// A vector in the frame of the first box.
struct Vector {
    double x, y, z;
    double Dot(const Vector& v) const { return x * v.x + y * v.y + z * v.z; }
};

// Takes the dot product with each axis, which is a multiplication by the transpose. This undoes
// the rotation only while the axes are perpendicular and of unit length.
Vector ToFrame(const CZMatrix3& axes, const Vector& v) {
    const float* m = axes.m;
    return {m[0] * v.x + m[3] * v.y + m[6] * v.z, m[1] * v.x + m[4] * v.y + m[7] * v.z,
            m[2] * v.x + m[5] * v.y + m[8] * v.z};
}

// Widening to double before subtracting keeps small distances exact when the boxes are far from
// the world's origin.
Vector GetWay(const CZOBBNode& from, const CZOBBNode& to) {
    const CZVector3 &a = from.GetCentre(), &b = to.GetCentre();
    return {double(b.x) - a.x, double(b.y) - a.y, double(b.z) - a.z};
}

// Compares squares to avoid the root. With the tolerance added to the reach, close pairs are left
// to the finer axis test.
bool AreSpheresApart(const CZOBBNode& a, const CZOBBNode& b, float tolerance) {
    const Vector way = GetWay(a, b);
    const double reach = double(a.GetRadius()) + b.GetRadius() + tolerance;
    return way.Dot(way) >= reach * reach;
}

// Calls the function with each possible separating axis, of unit length and in the frame of a, and the sum of
// both boxes' extents along it. Stops and returns true once the function does.
template <class F>
bool AnyAxis(const CZOBBNode& a, const CZOBBNode& b, const F& function) {
    const CZVector3 &ha = a.GetHalfExtents(), &hb = b.GetHalfExtents();
    // The axes of b in the frame of a, one in each column.
    double c[3][3], abs[3][3];
    // c[i][j] is the component of b's axis j along a's axis i. The absolute values serve the
    // extents, since a box reaches equally far to both sides of its centre.
    for (int j = 0; j < 3; j++) {
        const CZVector3 axis = b.GetAxes().GetColumn(j);
        const Vector inA = ToFrame(a.GetAxes(), {axis.x, axis.y, axis.z});
        c[0][j] = inA.x, c[1][j] = inA.y, c[2][j] = inA.z;
        for (int i = 0; i < 3; i++) abs[i][j] = std::abs(c[i][j]);
    }

    // The normals of both boxes.
    for (int i = 0; i < 3; i++) {
        // Along its own normal, a reaches just its half extent, while b adds each half extent
        // weighted by the slant of its axis. For two cubes with half extents of 1, b turned by 45
        // degrees about z, the reach along x is 1 + 0.707 + 0.707 = 2.414.
        const double reach = ha[i] + hb.x * abs[i][0] + hb.y * abs[i][1] + hb.z * abs[i][2];
        if (function(Vector{i == 0 ? 1.0 : 0.0, i == 1 ? 1.0 : 0.0, i == 2 ? 1.0 : 0.0}, reach)) return true;
    }
    for (int j = 0; j < 3; j++) {
        const double reach = hb[j] + ha.x * abs[0][j] + ha.y * abs[1][j] + ha.z * abs[2][j];
        if (function(Vector{c[0][j], c[1][j], c[2][j]}, reach)) return true;
    }

    // The cross products of their edges.
    for (int i = 0; i < 3; i++) {
        const int i1 = (i + 1) % 3, i2 = (i + 2) % 3;
        for (int j = 0; j < 3; j++) {
            const int j1 = (j + 1) % 3, j2 = (j + 2) % 3;
            // This is the squared sine of the angle between the two edges, so pairs less than
            // about 0.00001 radians from parallel are skipped.
            const double lengthSquared = c[i1][j] * c[i1][j] + c[i2][j] * c[i2][j];
            if (lengthSquared < kMinCrossLengthSquared) continue;
            // The axis needs unit length because the functions compare distances along it with the
            // tolerance, which is a length.
            const double scale = 1 / std::sqrt(lengthSquared);
            double axis[3];
            axis[i] = 0;
            axis[i1] = -c[i2][j] * scale;
            axis[i2] = c[i1][j] * scale;
            // Edge i of a and edge j of b are perpendicular to the axis and add nothing, so two
            // half extents of each box remain.
            const double reach =
                (ha[i1] * abs[i2][j] + ha[i2] * abs[i1][j] + hb[j1] * abs[i][j2] + hb[j2] * abs[i][j1]) *
                scale;
            if (function(Vector{axis[0], axis[1], axis[2]}, reach)) return true;
        }
    }
    return false;
}

bool NodesOverlap(const CZOBBNode& a, const CZOBBNode& b, float tolerance) {
    if (AreSpheresApart(a, b, tolerance)) return false;
    const Vector way = ToFrame(a.GetAxes(), GetWay(a, b));
    // The function returns true for an axis that separates. With a reach of 2 and a tolerance of
    // 0.1, centres 1.95 apart are separated, as 2 < 2.05, but centres 1.85 apart are not.
    return !AnyAxis(a, b, [&](const Vector& axis, double reach) {
        const double distance = std::abs(way.Dot(axis));
        return distance >= tolerance && reach < distance + tolerance;
    });
}

// The distance between the boxes along the axis that separates them best; 0 or less when they overlap.
double GetNodeClearance(const CZOBBNode& a, const CZOBBNode& b, float tolerance) {
    const Vector worldWay = GetWay(a, b);
    const double apart =
        std::sqrt(worldWay.Dot(worldWay)) - a.GetRadius() - double(b.GetRadius()) - tolerance;
    if (apart > 0) return apart;
    const Vector way = ToFrame(a.GetAxes(), worldWay);
    // Overlaps are not measured deeper than -1; for them only the sign is meaningful.
    double best = -1;
    AnyAxis(a, b, [&](const Vector& axis, double reach) {
        const double distance = std::abs(way.Dot(axis));
        // The smaller term tells how far the centres can approach before either condition of
        // NodesOverlap fails: with distance 3, reach 2 and tolerance 0.1, min(2.9, 1.1) = 1.1. One
        // separating axis is enough, so the largest value counts, and returning false lets all
        // axes be tried.
        best = std::max(best, std::min(distance - tolerance, distance + tolerance - reach));
        return false;
    });
    return best;
}

// Narrows the span to the lengths at which the boxes overlap; false when it becomes empty.
bool SweepNode(const CZOBBNode& moving, const CZOBBNode& obstacle, float tolerance, const Vector& direction,
               CZSpan* span) {
    // Skip boxes far from the path.
    const Vector way = GetWay(moving, obstacle);
    const double reach = double(moving.GetRadius()) + obstacle.GetRadius() + tolerance;
    // The length within the span at which the centres are closest. For a way of (5, 1, 0),
    // direction x and a span of 0 to 3 it is 3, which leaves (2, 1, 0) between the centres.
    const double nearest = std::clamp(way.Dot(direction), span->low, span->high);
    const Vector left{way.x - nearest * direction.x, way.y - nearest * direction.y,
                      way.z - nearest * direction.z};
    if (left.Dot(left) >= reach * reach) return false;

    // Along each axis, the boxes overlap between two lengths, always, or never.
    const Vector start = ToFrame(moving.GetAxes(), way), step = ToFrame(moving.GetAxes(), direction);
    return !AnyAxis(moving, obstacle, [&](const Vector& axis, double axisReach) {
        const double distance = start.Dot(axis), speed = step.Dot(axis);
        // Merges both conditions of NodesOverlap into one: the boxes overlap along this axis while
        // their distance is within this limit.
        const double limit = std::max<double>(tolerance, axisReach - tolerance);
        // Without movement along the axis, the division below would fail. The axis then either
        // separates the boxes for the whole span or leaves the span as it is.
        if (std::abs(speed) < 1e-12)
            return std::abs(distance) >= tolerance && axisReach < std::abs(distance) + tolerance;
        // With distance 5, speed 1 and limit 1.9, the boxes overlap from 3.1 to 6.9. A negative
        // speed swaps the two ends, hence min and max below.
        const double one = (distance - limit) / speed, other = (distance + limit) / speed;
        span->low = std::max(span->low, std::min(one, other));
        span->high = std::min(span->high, std::max(one, other));
        return span->low > span->high;
    });
}

// Calls the function for the pairs one level down; a leaf is paired with all children of the other node.
template <class F>
void ForEachPairBelow(const CZOBBNode& a, const CZOBBNode& b, const F& function) {
    // A leaf stands in as an array of one, itself. Callers must rule out two leaves first, or the
    // same pair would come back without end.
    const CZOBBNode* firstA = a.GetChildren().empty() ? &a : a.GetChildren().data();
    const CZOBBNode* firstB = b.GetChildren().empty() ? &b : b.GetChildren().data();
    const size_t countA = std::max<size_t>(a.GetChildren().size(), 1);
    const size_t countB = std::max<size_t>(b.GetChildren().size(), 1);
    for (size_t i = 0; i < countA; i++)
        for (size_t j = 0; j < countB; j++)
            if (firstA[i].HasBox() && firstB[j].HasBox()) function(firstA[i], firstB[j]);
}

bool AreLeaves(const CZOBBNode& a, const CZOBBNode& b) {
    return a.GetChildren().empty() && b.GetChildren().empty();
}

void SweepPair(const CZOBBNode& moving, const CZOBBNode& obstacle, float tolerance, const Vector& direction,
               CZSpan span, std::vector<CZSpan>* overlaps) {
    // The span is a copy, so the children start from the narrowed range without affecting their
    // siblings. Only pairs of leaves append a span, since a group's box also covers empty space.
    if (!SweepNode(moving, obstacle, tolerance, direction, &span)) return;
    if (AreLeaves(moving, obstacle)) return overlaps->push_back(span);
    ForEachPairBelow(moving, obstacle, [&](const CZOBBNode& a, const CZOBBNode& b) {
        SweepPair(a, b, tolerance, direction, span, overlaps);
    });
}

}  // namespace

// ---- Building and placing

CZOBBNode::CZOBBNode(CZObject* object) {
    if (!object || !object->GetKS()) return;
    const CZFullKS& state = *object->GetKS();
    // Passing the object's own pose makes the root's offset relative to its own frame. Build
    // leaves the world centre and axes unset, so Place must follow.
    Build(object, state.GetPosition(), state.GetRotation().GetMatrix());
    Place(state.GetPosition(), state.GetRotation().GetMatrix());
}

void CZOBBNode::Build(CZObject* object, const CZVector3& position, const CZMatrix3& orientation) {
    // Each early return leaves the half extent x at -1, which marks the node as having no box.
    if (!object || !object->GetKS()) return;
    if (object->IsMacroObject() && !ZIsObstacle(object)) return;
    if (object->IsUnitObject() && !object->IsVisible()) return;

    // The object's box; a box without extent doesn't count.
    CZBox3D box;
    object->GetLocalBBox(kZBoxObstacles, &box);
    if (box.IsEmpty()) return;
    const CZFullKS& state = *object->GetKS();
    const CZVector3 size = box.GetSize();
    // The scale is fixed here and Place doesn't change it, so a rescaled object needs a new tree.
    // The absolute value allows for negative scales.
    const CZVector3 half{std::abs(size.x / 2 * state.GetScaleX()), std::abs(size.y / 2 * state.GetScaleY()),
                         std::abs(size.z / 2 * state.GetScaleZ())};
    // Written as a negation so that NaN is rejected, too. A flat box passes, as its diagonal still
    // has a length.
    if (!(half.Length() > 0)) return;
    m_half = half;
    m_radius = half.Length();

    // Its place in the frame of the parent node.
    const CZMatrix3 inverse = orientation.GetTranspose();
    const CZMatrix3& axes = state.GetRotation().GetMatrix();
    CZVector3 centre;
    state.TransformPoint(box.GetCenter(), &centre);
    m_offset.SetMatrix3Product(inverse, centre - position);
    m_relative.SetProduct(inverse, axes);

    if (!object->IsCompositeObject()) return;
    auto* group = static_cast<CZCompositeObject*>(object);
    // A group without obstacles stays a leaf and collides as one whole box.
    if (!HoldsObstacle(*group)) return;
    m_children.reserve(size_t(group->GetChildCount()));
    for (CZObject* child : group->GetChildren()) {
        CZOBBNode node;
        // The children's frame is the centre of this box, not the group's origin, and must match
        // what Place hands down.
        node.Build(child, centre, axes);
        m_children.push_back(std::move(node));
    }
}

void CZOBBNode::Place(const CZVector3& position, const CZMatrix3& orientation) {
    if (!HasBox()) return;
    m_centre.SetMatrix3Product(orientation, m_offset);
    m_centre += position;
    m_axes.SetProduct(orientation, m_relative);
    // The children depend on the centre and axes computed just above, so they come last.
    for (CZOBBNode& child : m_children) child.Place(m_centre, m_axes);
}

// ---- Two trees

bool ZTreesOverlap(const CZOBBNode& a, const CZOBBNode& b, float tolerance) {
    if (!a.HasBox() || !b.HasBox() || !NodesOverlap(a, b, tolerance)) return false;
    if (AreLeaves(a, b)) return true;
    bool overlap = false;
    ForEachPairBelow(a, b, [&](const CZOBBNode& childA, const CZOBBNode& childB) {
        // Once a pair overlaps, the remaining ones are still visited but no longer tested.
        overlap = overlap || ZTreesOverlap(childA, childB, tolerance);
    });
    return overlap;
}

double ZGetTreeClearance(const CZOBBNode& a, const CZOBBNode& b, float tolerance) {
    if (!a.HasBox() || !b.HasBox()) return HUGE_VAL;
    const double clearance = GetNodeClearance(a, b, tolerance);
    if (clearance > 0 || AreLeaves(a, b)) return clearance;
    // Stays infinite when no pair below has boxes on both sides, as nothing can then collide.
    double least = HUGE_VAL;
    ForEachPairBelow(a, b, [&](const CZOBBNode& childA, const CZOBBNode& childB) {
        // Once a pair overlaps, the rest can't change the answer and are skipped, so a result of 0
        // or less need not be the lowest.
        if (least > 0) least = std::min(least, ZGetTreeClearance(childA, childB, tolerance));
    });
    return least;
}

void ZSweepTree(const CZOBBNode& moving, const CZOBBNode& obstacle, float tolerance,
                const double direction[3], double length, std::vector<CZSpan>* overlaps) {
    if (!moving.HasBox() || !obstacle.HasBox()) return;
    SweepPair(moving, obstacle, tolerance, {direction[0], direction[1], direction[2]}, {0, length}, overlaps);
}

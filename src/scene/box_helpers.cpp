/*
 * Places boxes by a matrix or a kinematic state and works out bounds, enclosing spheres,
 * separating moves, sphere contacts and the turns that bring two points together. A placed box is
 * mostly handled through its eight transformed corners; the sphere contact instead brings the
 * sphere into the box's turned frame. ZObjectBoxSeparation builds on two of the others: it bounds
 * both boxes in the parent frame, then separates those bounds. No state is kept between calls, and
 * results go out through pointers.
 */
#include "scene/box_helpers.h"

#include <algorithm>
#include <cmath>

#include "core/box.h"
#include "core/plane_and_lines.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/object.h"

// ---- Boxes in other frames

void ZTransformBox(const CZBox3D& box, const CZMatrix4& matrix, CZBox3D* out) {
    const CZBox3D source = box;  // out may be the same box
    out->Clear();
    if (source.IsEmpty()) return;
    // The result bounds the turned corners, so it can be larger than the box: a square of side 1
    // turned by 45 degrees gets bounds about 1.41 wide.
    for (int i = 0; i < 8; i++) {
        CZVector3 corner = source.GetCorner(i);
        corner.TransformPoint(matrix);
        out->Extend(corner);
    }
}

void ZExtendBoxByTransformedBox(const CZBox3D* box, const CZFullKS& state, CZBox3D* out,
                                const CZFullKS* reference) {
    // Unlike in ZTransformBox, out isn't cleared, so several calls add up to the bounds of all the
    // boxes passed.
    if (!box || box->IsEmpty()) return;
    // The copy keeps the corners fixed while out grows, in case both are the same box.
    const CZBox3D source = *box;
    for (int i = 0; i < 8; i++) {
        CZVector3 corner;
        if (reference)
            reference->TransformPointFrom(source.GetCorner(i), state, &corner);
        else
            state.TransformPoint(source.GetCorner(i), &corner);
        out->Extend(corner);
    }
}

void ZBoundingSphereOfBox(const CZBox3D* box, const CZFullKS* state, CZBoundingSphere* sphere) {
    sphere->Clear();
    if (!box || box->IsEmpty()) return;
    CZVector3 corners[8];
    box->GetCorners(corners);
    if (state)
        for (CZVector3& corner : corners) state->TransformPointInPlace(&corner);

    // A box that is turned no longer fills its bounds, so the corners themselves are measured.
    const CZVector3 centre = (corners[0] + corners[7]) * 0.5f;
    double radius = 0;
    for (const CZVector3& corner : corners) radius = std::max(radius, CZVector3::Distance(centre, corner));
    sphere->Set(centre, float(radius));
}

// ---- Separating boxes

void ZBoxSeparation(const CZBox3D& a, const CZBox3D& b, CZVector3* move) {
    *move = {0, 0, 0};
    if (a.IsEmpty() || b.IsEmpty()) return;

    // Forwards, then backwards, on each axis; the first of equal ways wins.
    float shortest = FLT_MAX;
    for (int axis = 0; axis < 3; axis++) {
        // If a spans 0 to 4 and b spans 3 to 5, b gets clear by 1 forwards or by 5 backwards, so
        // +1 is chosen on this axis.
        const float forwards = a.max[axis] - b.min[axis], backwards = b.max[axis] - a.min[axis];
        for (const auto& [way, sign] : {std::pair(forwards, 1.0f), std::pair(backwards, -1.0f)}) {
            // A negative way means that b already lies beyond a on that side.
            if (way < 0 || way >= shortest) continue;
            shortest = way;
            *move = {0, 0, 0};
            (*move)[axis] = way * sign;
        }
    }
}

bool ZObjectBoxSeparation(const CZBox3D& boxA, const CZFullKS& stateA, const CZBox3D& boxB,
                          const CZFullKS& stateB, CZVector3* move) {
    CZBox3D worldA, worldB;
    ZExtendBoxByTransformedBox(&boxA, stateA, &worldA);
    ZExtendBoxByTransformedBox(&boxB, stateB, &worldB);
    // ZBoxSeparation doesn't check that the boxes overlap on all three axes, so that is settled
    // here. When this returns false, move keeps its old value.
    if (worldA.IsEmpty() || worldB.IsEmpty() || !worldA.Intersects(worldB)) return false;
    ZBoxSeparation(worldA, worldB, move);
    return true;
}

int ZFindOverlappingBox(const CZBox3D& box, const CZBox3DPtrFArray& boxes, float factor) {
    const CZVector3 size = box.GetSize();
    // For a box of 2 by 1 by 4 and a factor of 0.1 the margin is 0.4.
    const float margin = factor * std::max({size.x, size.y, size.z});
    for (int i = 0; i < boxes.GetCount(); ++i)
        if (boxes[i]->OverlapsBy(box, margin)) return i;
    return -1;
}

bool ZSphereBoxContact(const CZBox3D& box, const CZFullKS& state, const CZVector3& point, float radius,
                       CZVector3* contact, CZVector3* push) {
    // In the box's turned frame the box lies around the origin.
    CZVector3 centre;
    state.TransformPoint(box.GetCenter(), &centre);
    const CZOrientation& rotation = state.GetRotation();
    // Only the rotation is undone, not the scale, so lengths stay comparable with the radius. The
    // scale goes into the half sizes, where abs takes care of mirrored axes.
    const CZVector3 local = rotation.InverseRotate(point - centre);
    const CZVector3 size = box.GetSize(), scale = state.GetScale();
    const CZVector3 half{std::abs(size.x * scale.x) / 2, std::abs(size.y * scale.y) / 2,
                         std::abs(size.z * scale.z) / 2};

    CZVector3 nearest = local;
    // Clamping gives the point of the box nearest to the sphere's centre. It changes nothing when
    // the centre is inside, which is how the two cases are told apart.
    for (int i = 0; i < 3; i++) nearest[i] = std::clamp(nearest[i], -half[i], half[i]);
    CZVector3 away{0, 0, 0};
    if (nearest.Equals(local)) {
        // Inside: out through the nearest face.
        int axis = 0;
        for (int i = 1; i < 3; i++)
            if (half[i] - std::abs(local[i]) < half[axis] - std::abs(local[axis])) axis = i;
        const float side = local[axis] < 0 ? -1.0f : 1.0f;
        // With a half size of 2, a centre at 1.5 and a radius of 1, the push is 1.5. The centre
        // ends at 3, where the sphere just touches the face.
        away[axis] = side * (half[axis] - std::abs(local[axis]) + radius);
        nearest[axis] = side * half[axis];
    } else {
        // Outside: as far as the sphere reaches into the box.
        if (!(radius > 0)) return false;
        away = local - nearest;
        if (away.LengthSquared() >= radius * radius) return false;
        // A radius of 1 and a distance of 0.4 give a push of 0.6.
        away.SetLength(radius - away.Length());
    }
    *contact = centre + rotation.Rotate(nearest);
    *push = rotation.Rotate(away);
    return true;
}

// ---- Rotations

void ZRotationBetweenPoints(const CZVector3& a, const CZFullKS& stateA, const CZVector3& b,
                            const CZFullKS& stateB, CZOrientation* rotation) {
    constexpr float kTolerance = 1e-6f;
    rotation->SetIdentity();
    CZVector3 worldA, worldB;
    stateA.TransformPoint(a, &worldA);
    stateB.TransformPoint(b, &worldB);
    const CZVector3& pivot = stateB.GetPosition();
    // The last digits of places are noise. A joint that turned its child by it would never let it rest.
    const float noise = std::max(kTolerance, 2e-7f * std::max(worldA.Length(), pivot.Length()));
    // Up to a distance of 5 the fixed tolerance decides; at 1000 the noise is 0.0002. A point on
    // the pivot has no direction to turn from or to, so the identity stays.
    if ((worldA - worldB).IsNearlyZero(noise) || b.IsNearlyZero(kTolerance) || worldA.Equals(pivot)) return;
    rotation->SetRotationBetween(worldB - pivot, worldA - pivot);
}

void ZRotationAndPullBetweenPoints(const CZVector3& a, const CZFullKS& stateA, const CZVector3& b,
                                   const CZFullKS& stateB, CZOrientation* rotation, CZVector3* pull) {
    rotation->SetIdentity();
    *pull = {0, 0, 0};
    CZVector3 worldA, worldB;
    stateA.TransformPoint(a, &worldA);
    stateB.TransformPoint(b, &worldB);
    // Turning about B's position keeps the length of armB, so the pull covers the rest along armA:
    // with armB 3 long and armA 5 long it is 5 * (1 - 3/5) = 2.
    const CZVector3 armA = worldA - stateB.GetPosition(), armB = worldB - stateB.GetPosition();
    if (worldA.Equals(worldB) || b.IsZero() || armA.IsZero()) return;
    rotation->SetRotationBetween(armB, armA);
    *pull = armA * (1 - armB.Length() / armA.Length());
}

void ZSortObjectsByCameraDistance(CZObjectPtrFArray* objects, CZCamera* camera) {
    // The comparison isn't given the camera, so the distances have to be worked out before the
    // sort.
    for (CZObject* object : *objects) object->GetDistanceToCamera(camera);
    // Equally near ones keep their order, such as imported parts with one origin, or a button and its label.
    std::stable_sort(objects->begin(), objects->end(),
                     [&](CZObject* a, CZObject* b) { return objects->CompareElements(&a, &b) < 0; });
}

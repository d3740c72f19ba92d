/*
 * Measures how far an object can move along its own axes before its bounding box meets that of an
 * obstacle. ZGetObjectFreeSpace either asks a curve constraint or passes the framework's objects
 * to ZComputeFreeSpace. That function gathers the objects that move along, collects the remaining
 * outermost obstacles, and lets ZCollectObstacleBounds narrow a pair of limits for each moving
 * member. The smallest gap found on each side is the answer. Collecting borrows the hierarchy mark
 * of the objects as scratch space, so nothing else may rely on that mark meanwhile.
 */
#include "scene/free_space.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "core/box.h"
#include "core/flex_array.h"
#include "entity/universe_mgr.h"
#include "scene/box_helpers.h"
#include "scene/composite_object.h"
#include "scene/constraint.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/pose_lookup.h"

namespace {

// The check for a state also lets the code below dereference GetKS() without testing it again.
bool TakesSpace(const CZObject* object) {
    return object->IsVisible() && object->GetKS() && ZIsObstacle(object);
}

bool HasMarkedAncestor(const CZObject* object) {
    for (const CZObject* parent = object->GetParent(); parent; parent = parent->GetParent())
        if (parent->HasMark(kZMarkHierarchy)) return true;
    return false;
}

// The state is borrowed from the object, and the box is in that object's local space.
struct CZObstacle {
    const CZFullKS* state;
    CZBox3D box;
};

// Collects the outermost obstacles of a list, without the group that moves.
std::vector<CZObstacle> CollectObstacles(const CZObjectPtrFArray& objects, const CZObjectPtrFArray& group) {
    for (CZObject* object : objects) object->SetMark(kZMarkHierarchy, TakesSpace(object));
    std::vector<CZObject*> inner;
    for (CZObject* object : objects)
        if (object->HasMark(kZMarkHierarchy) && HasMarkedAncestor(object)) inner.push_back(object);
    // With A over B over C, all taking space, only A keeps its mark and stands for the whole
    // branch.
    for (CZObject* object : inner) object->SetMark(kZMarkHierarchy, false);
    // The group loses its marks only after the inner objects have lost theirs. Done earlier, the
    // children of a moving object would pass for outermost obstacles and block their own parent.
    for (CZObject* object : group) object->SetMark(kZMarkHierarchy, false);

    std::vector<CZObstacle> obstacles;
    for (CZObject* object : objects) {
        if (!object->HasMark(kZMarkHierarchy)) continue;
        CZObstacle obstacle{object->GetKS(), {}};
        object->GetLocalBBox(kZBoxObstacles, &obstacle.box);
        if (!obstacle.box.IsEmpty()) obstacles.push_back(obstacle);
    }
    for (CZObject* object : objects) object->SetMark(kZMarkHierarchy, false);
    return obstacles;
}

}  // namespace

void ZCollectObstacleBounds(const CZFullKS& reference, const CZFullKS& obstacle, const CZBox3D& obstacleBox,
                            const CZVector3& referenceMin, const CZVector3& referenceMax,
                            const CZVector3& margin, CZVector3* lower, CZVector3* upper) {
    CZBox3D box;
    ZExtendBoxByTransformedBox(&obstacleBox, obstacle, &box, &reference);
    // The margin shrinks the reference box, so an obstacle that merely touches it, or reaches in
    // by less than the margin, doesn't count as overlapping.
    const auto overlaps = [&](int axis) {
        return box.max[axis] > referenceMin[axis] + margin[axis] &&
               box.min[axis] < referenceMax[axis] - margin[axis];
    };
    for (int axis = 0; axis < 3; axis++) {
        // Moving along one axis can only hit something that overlaps on both other axes.
        if (!overlaps((axis + 1) % 3) || !overlaps((axis + 2) % 3)) continue;
        // With a reference from 0 to 10 and a margin of 0.1, an obstacle ending at -3 gives a
        // lower limit of -3. One ending at 0.05 gives 0, so a slight overlap never yields a
        // negative distance. The outer max keeps the nearest obstacle.
        if (box.max[axis] < referenceMin[axis] + margin[axis])
            (*lower)[axis] = std::max((*lower)[axis], std::min(box.max[axis], referenceMin[axis]));
        else if (box.min[axis] > referenceMax[axis] - margin[axis])
            (*upper)[axis] = std::min((*upper)[axis], std::max(box.min[axis], referenceMax[axis]));
    }
}

bool ZComputeFreeSpace(CZObject* object, const CZObjectPtrFArray& objects, float margin, CZVector3* minFree,
                       CZVector3* maxFree) {
    *minFree = *maxFree = {FLT_MAX, FLT_MAX, FLT_MAX};
    // The outputs are already FLT_MAX here, also when false is returned.
    if (!TakesSpace(object)) return false;

    // Objects that move along are no obstacles, but can run into some.
    CZObjectPtrFArray group;
    group.Add(object);
    ZCollectConstrainedGroup(object, &group);
    const std::vector<CZObstacle> obstacles = CollectObstacles(objects, group);

    const CZFullKS& frame = *object->GetKS();
    // Magnitudes only, since a mirrored axis must not turn distances negative.
    const CZVector3 scale{std::abs(frame.GetScaleX()), std::abs(frame.GetScaleY()),
                          std::abs(frame.GetScaleZ())};
    // Boxes are compared in the object's scaled frame, so the margin has to go there too: 0.1 at
    // scale 2 becomes 0.05.
    const CZVector3 localMargin = ZDivideEach({margin, margin, margin}, scale);
    for (CZObject* member : group) {
        if (!TakesSpace(member)) continue;
        CZBox3D local, box;
        member->GetLocalBBox(kZBoxObstacles, &local);
        // Every member's box is brought into the frame of the moved object, so all gaps are
        // measured along the same axes.
        ZExtendBoxByTransformedBox(&local, *member->GetKS(), &box, &frame);
        if (box.IsEmpty()) continue;

        CZVector3 lower{-FLT_MAX, -FLT_MAX, -FLT_MAX}, upper{FLT_MAX, FLT_MAX, FLT_MAX};
        for (const CZObstacle& obstacle : obstacles)
            ZCollectObstacleBounds(frame, *obstacle.state, obstacle.box, box.min, box.max, localMargin,
                                   &lower, &upper);
        for (int axis = 0; axis < 3; axis++) {
            // Untouched limits are skipped so that FLT_MAX survives as the sign of a free way.
            // Otherwise, a limit of 7, a box ending at 5 and scale 2 give a distance of 4.
            if (upper[axis] < FLT_MAX)
                (*maxFree)[axis] = std::min((*maxFree)[axis], (upper[axis] - box.max[axis]) * scale[axis]);
            if (lower[axis] > -FLT_MAX)
                (*minFree)[axis] = std::min((*minFree)[axis], (box.min[axis] - lower[axis]) * scale[axis]);
        }
    }
    return true;
}

void ZGetObjectFreeSpace(CZObject* object, CZVector3* minFree, CZVector3* maxFree) {
    // When a constraint places the object among others on a curve, ask it for the space left on the curve.
    CZConstraint* curve = object->GetKS() ? ZGetCurveCns(object->GetKS()) : nullptr;
    const CZFullKS* placed = curve ? curve->GetConstrainedKS() : nullptr;
    // If the object's own state is the constrained one, the box test below applies instead.
    if (placed && placed != object->GetKS()) {
        if (!object->IsVisible() || !curve->GetMoveLimits(object, minFree, maxFree))
            *minFree = *maxFree = {-1, -1, -1};
        return;
    }

    IZUniverseMgr* framework = object->GetFramework();
    const CZObjectPtrFArray* objects = framework ? framework->GetMacroObjects() : nullptr;
    // Without a framework or a list, or when the object takes no space itself, the result is -1 in
    // all directions.
    if (objects && ZComputeFreeSpace(object, *objects, framework->GetLengthTolerance(), minFree, maxFree))
        return;
    *minFree = *maxFree = {-1, -1, -1};
}

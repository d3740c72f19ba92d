/*
 * Keeps the poses from which a drag is measured, finds the box and pivot behaviour of the dragged
 * targets, and prepares the collision set for them. Adding or removing a collidable target only
 * marks the obstacles as stale; PrepareCollision collects them when a test needs them. The start
 * poses handed to the collision set are copies, so each change of the targets' starts here ends by
 * collecting them again.
 */
#include "interaction/dragged_objects.h"

#include <cmath>

#include "core/box.h"
#include "core/flex_array.h"
#include "entity/universe_mgr.h"
#include "scene/box_helpers.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/texture_projector.h"

CZDragTarget::CZDragTarget(CZPoseMixer* newMixer, CZObject* newObject) : mixer(newMixer), object(newObject) {
    TakeStart();
}

// The mixer must have a state. All reference poses become equal here; ReturnToLastFree later moves
// the start but not dragStartPosition.
void CZDragTarget::TakeStart() {
    const CZFullKS& state = *GetMixer()->GetKS();
    startPosition = dragStartPosition = lastPosition = state.GetPosition();
    startOrientation = lastOrientation = state.GetRotation();
    startScale = state.GetScale();
}

CZPoseMixer* CZDragTarget::GetMixer() const {
    return static_cast<CZPoseMixer*>(mixer.GetEntity());
}

CZObject* CZDragTarget::GetObject() const {
    return static_cast<CZObject*>(object.GetEntity());
}

// ---- Common properties

bool CZDraggedObjects::IsOrbiting() const {
    switch (settings.m_pivotMode) {
        case kZPivotBoxCentre:
        case kZPivotWorldPoint:
            return true;
        case kZPivotLocalPoint:
            return IsSingle();
        case kZPivotAutomatic:
            return !IsSingle() || !settings.m_pivotPoint.IsZero();
        default:
            return false;
    }
}

// A pose that belongs to no object may be the frame of a texture projector.
static const CZBox3D* GetLocalBox(const CZDragTarget& target) {
    if (CZObject* object = target.GetObject()) return object->GetLocalBBoxRef();
    const auto* projector = ZCastTo<CZTextureProjector>(target.GetMixer()->GetKS()->GetFirstOwner());
    return projector ? &projector->GetGizmoBox() : nullptr;
}

// Both results stay zero if no target has a box with content. The centre is in world space in
// either case, but a single target's size is along its own axes.
void CZDraggedObjects::FindBox(CZVector3* size, CZVector3* centre) const {
    *size = *centre = {};
    CZBox3D all;
    for (const auto& target : targets) {
        const CZBox3D* box = GetLocalBox(*target);
        if (!box || box->IsEmpty()) continue;
        const CZFullKS& state = *target->GetMixer()->GetKS();
        if (IsSingle()) {
            // A mirrored object has a negative scale, hence the absolute values: a width of 2
            // scaled by -3 gives 6.
            const CZVector3 scaled = ZMultiplyEach(box->GetSize(), state.GetScale());
            *size = {std::abs(scaled.x), std::abs(scaled.y), std::abs(scaled.z)};
            state.TransformPoint(box->GetCenter(), centre);
            return;
        }
        ZExtendBoxByTransformedBox(box, state, &all);
    }
    if (all.IsEmpty()) return;
    *size = all.GetSize();
    *centre = all.GetCenter();
}

// ---- Obstacles

void CZDraggedObjects::AddCollidable(CZDragTarget* target) {
    CZObject* object = target->GetObject();
    if (!ZIsObstacle(object)) return;
    if (!m_collisionSet) {
        m_collisionSet = std::make_unique<CZCollisionSet>();
        m_collisionSet->SetTolerance(object->GetFramework());
    }
    m_collisionSet->AddMovingObject(object);
    m_collisionSet->ClearObstacles();
    // The moving objects and their followers are left out of the obstacles, so a new moving object
    // makes the collected ones invalid.
    m_areObstaclesStale = target->collidable = true;
}

// The collidable flag stays set, so CollectStartPoses counts this target until it is taken out of
// targets.
void CZDraggedObjects::RemoveCollidable(const CZDragTarget& target) {
    if (!target.collidable) return;
    m_collisionSet->RemoveMovingAt(m_collisionSet->FindMoving(target.GetObject()));
    m_collisionSet->ClearObstacles();
    m_areObstaclesStale = true;
}

bool CZDraggedObjects::HasCollision() const {
    return settings.m_collisionOn && m_collisionSet && m_collisionSet->GetMovingCount() > 0;
}

// While collision is off the stale mark is kept, so the obstacles are still collected once it is
// turned on.
bool CZDraggedObjects::PrepareCollision() {
    if (!HasCollision()) return false;
    if (m_areObstaclesStale) {
        std::unordered_set<CZObject*> objects;
        // Targets that aren't collidable count here too, because what is tied to them moves along
        // just the same.
        for (const auto& target : targets)
            if (CZObject* object = target->GetObject()) objects.insert(object);
        CZObjectPtrFArray followers;
        ZCollectFollowers(objects, &followers);
        m_collisionSet->CollectObstacles(targets[0]->GetMixer()->GetFramework(), &followers);
        CollectStartPoses();
        m_areObstaclesStale = false;
    }
    return true;
}

void CZDraggedObjects::TakeStarts() {
    for (const auto& target : targets) target->TakeStart();
    CollectStartPoses();
}

// If a drag began at 0 and the last free place was 4, displacements now count from 4, while
// dragStartPosition is still 0.
void CZDraggedObjects::ReturnToLastFree() {
    for (const auto& target : targets) {
        target->startPosition = target->lastPosition;
        target->startOrientation = target->lastOrientation;
    }
    CollectStartPoses();
}

// The collision set matches these lists to its moving objects by position, so they hold collidable
// targets only, and those must have been added in their order in targets.
void CZDraggedObjects::CollectStartPoses() {
    m_startPositions.clear();
    m_startOrientations.clear();
    for (const auto& target : targets) {
        if (!target->collidable) continue;
        m_startPositions.push_back(target->startPosition);
        m_startOrientations.push_back(target->startOrientation);
    }
}

// ---- Objects that move along

static bool HasAncestorAmong(const CZObject* object, const std::unordered_set<CZObject*>& others) {
    // An object can have several parents, so each chain is followed upwards until one meets the
    // set. The object itself doesn't count.
    for (int i = 0; i < object->GetParentCount(); i++) {
        CZCompositeObject* parent = object->GetParentAt(i);
        if (others.contains(parent) || HasAncestorAmong(parent, others)) return true;
    }
    return false;
}

// Takes the groups tied to the objects themselves first, then those tied to macro objects at any
// depth inside them. An empty set leaves macroObjects null and collects nothing.
void ZCollectFollowers(const std::unordered_set<CZObject*>& objects, CZObjectPtrFArray* followers) {
    const CZObjectPtrFArray* macroObjects = nullptr;
    for (CZObject* object : objects) {
        ZCollectConstrainedGroup(object, followers);
        macroObjects = object->GetFramework()->GetMacroObjects();
    }
    if (!macroObjects) return;
    for (CZObject* part : *macroObjects)
        if (HasAncestorAmong(part, objects)) ZCollectConstrainedGroup(part, followers);
}

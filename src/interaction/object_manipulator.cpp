#include "interaction/object_manipulator.h"

#include <algorithm>

#include "core/flex_array.h"
#include "core/scalar.h"
#include "entity/universe_mgr.h"
#include "interaction/collision_set.h"
#include "interaction/pos_aligner.h"
#include "interaction/snap_result.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/object.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"

CZKSManipulator::Target::Target(CZPoseMixer* newMixer, CZObject* newObject)
    : mixer(newMixer), object(newObject) {
    TakeStart();
}

void CZKSManipulator::Target::TakeStart() {
    const CZFullKS& state = *GetMixer()->GetKS();
    startPosition = dragStartPosition = lastPosition = state.GetPosition();
    startOrientation = lastOrientation = state.GetRotation();
    startScale = state.GetScale();
}

CZPoseMixer* CZKSManipulator::Target::GetMixer() const {
    return static_cast<CZPoseMixer*>(mixer.GetEntity());
}

CZObject* CZKSManipulator::Target::GetObject() const {
    return static_cast<CZObject*>(object.GetEntity());
}

CZKSManipulator::CZKSManipulator() = default;
CZKSManipulator::~CZKSManipulator() = default;

void CZKSManipulator::Reset() {
    ForgetDrag();
    CZMixableProcessor::Reset();
}

void CZKSManipulator::ForgetDrag() {
    for (const auto& target : m_targets) ReleaseTarget(target.get());
    m_targets.clear();
    m_aligner.reset();
    m_collisionSet.reset();
    m_alignerReady = m_collisionReady = m_obstaclesDirty = m_dragging = m_dragStarted = false;
    m_velocity = {};
}

void CZKSManipulator::Setup(int channel, bool controller, bool scheduled, float step, float angleDivisor) {
    MarkLoaded();
    ForgetDrag();
    static_cast<CZManipulatorSettings&>(*this) = {};

    m_channel = channel;
    m_step = step;
    m_angleDivisor = angleDivisor;
    SetController(controller);
    SetScheduled(scheduled);
}

void CZKSManipulator::SetSettings(const CZManipulatorSettings& settings) {
    static_cast<CZManipulatorSettings&>(*this) = settings;
    m_dragTransparency = ZLimit(m_dragTransparency, 0, 1);
}

// ---- What the processor graph asks

// The guides go on moving while the mouse rests.
bool CZKSManipulator::IsTimeDependent() const {
    return m_alignOn && m_alignerReady && m_showGuides && m_guidePeriod > 0;
}

void CZKSManipulator::GetOutput(int slot, CZIOEntity** entity, int* paramId) const {
    if (slot < 0 || slot >= GetTargetCount()) return;
    *entity = m_targets[size_t(slot)]->GetMixer();
    if (m_channel == kZParamKSOrientation)
        *paramId = IsOrbiting() ? kZMixPosOri : kZMixOrientation;
    else
        *paramId = m_channel == kZParamKSScale ? kZMixPosScale : kZMixPosition;
}

int CZKSManipulator::GetPriority() const {
    if (!IsController() && !IsScheduled()) return kZMixerPriorityGroup;
    return m_channel == kZParamKSOrientation ? kZMixerPriorityTurn : kZMixerPriorityNormal;
}

// ---- Settings that take effect at once

// Tells the framework when the manipulator begins or ceases to need the time.
template <class F>
void CZKSManipulator::ChangeTimeDependence(const F& change) {
    const bool before = IsTimeDependent();
    change();
    if (IsTimeDependent() != before && GetFramework())
        GetFramework()->OnProcessorActiveChanged(this, !before);
}

void CZKSManipulator::SetAlignEnabled(bool on) {
    ChangeTimeDependence([&] { m_alignOn = on; });
}

void CZKSManipulator::SetShowAlignGuides(bool on) {
    ChangeTimeDependence([&] { m_showGuides = on; });
}

void CZKSManipulator::SetGuideRange(float seconds) {
    ChangeTimeDependence([&] { m_guidePeriod = seconds; });
}

void CZKSManipulator::SetDragTransparency(float value) {
    value = ZLimit(value, 0, 1);
    if (value == m_dragTransparency) return;
    m_dragTransparency = value;
    for (const auto& target : m_targets) ShowTransparency(target.get());
}

// Gives the object the transparency of the drag, or its own when there is none.
void CZKSManipulator::ShowTransparency(Target* target) const {
    CZObject* object = target->GetObject();
    if (!object || !GetFramework()->IsInteractive()) return;
    if (target->givenTransparency == 0) target->ownTransparency = object->GetOwnTransparency();
    target->givenTransparency = m_dragTransparency;
    ZSetObjectTransparency(object, m_dragTransparency > 0 ? m_dragTransparency : target->ownTransparency);
}

// ---- Targets

CZObject* CZKSManipulator::GetTargetObject(const CZFullKS* state) {
    return state && state->GetOwnerCount() > 0 ? ZAsObject(state->GetOwner(0)) : nullptr;
}

bool CZKSManipulator::AddTarget(CZPoseMixer* mixer) {
    CZObject* object = mixer ? GetTargetObject(mixer->GetKS()) : nullptr;
    if (!object) return false;
    for (const auto& target : m_targets)
        if (target->GetMixer() == mixer) return false;

    ChangeTimeDependence([&] {
        m_targets.push_back(std::make_unique<Target>(mixer, object));
        Target* target = m_targets.back().get();
        mixer->AddDriver(this);
        if (m_dragTransparency > 0) ShowTransparency(target);
        AddCollidable(target);

        // Only a single object snaps to others.
        if (m_targets.size() > 1)
            m_alignerReady = m_dragStarted = false;
        else if (object->IsMacroObject() && m_channel == kZParamKSPosition)
            CreateAligner(object);
    });
    return true;
}

// Obstacles that are dragged stay out of others.
void CZKSManipulator::AddCollidable(Target* target) {
    CZObject* object = target->GetObject();
    const CZMacroObjectInfo* info = object->GetMacroObjectInfo();
    if (!GetFramework()->IsInteractive() || !info || !info->HasFlag(kZMOObstacle) ||
        m_channel == kZParamKSScale)
        return;
    if (!m_collisionSet) {
        m_collisionSet = std::make_unique<CZCollisionSet>();
        m_collisionSet->SetTolerance(GetFramework());
        if (m_aligner) m_aligner->SetCollisionSet(m_collisionSet.get());
    }
    m_collisionSet->AddMovingObject(object);
    m_collisionSet->ClearObstacles();
    m_obstaclesDirty = m_collisionReady = target->collidable = true;
}

static bool HasAncestorAmong(const CZObject* object, const std::unordered_set<CZObject*>& others) {
    for (int i = 0; i < object->GetParentCount(); i++) {
        CZCompositeObject* parent = object->GetParentAt(i);
        if (others.contains(parent) || HasAncestorAmong(parent, others)) return true;
    }
    return false;
}

// What is tied to the objects or to macro objects in them, and so moves along.
void CZKSManipulator::CollectFollowers(const std::unordered_set<CZObject*>& objects,
                                       CZObjectPtrFArray* followers) const {
    for (CZObject* object : objects) ZCollectConstrainedGroup(object, followers);
    if (const CZObjectPtrFArray* macroObjects = GetFramework()->GetMacroObjects())
        for (CZObject* part : *macroObjects)
            if (HasAncestorAmong(part, objects)) ZCollectConstrainedGroup(part, followers);
}

void CZKSManipulator::CreateAligner(CZObject* object) {
    if (!m_aligner) {
        m_aligner = std::make_unique<CZPosAligner>();
        m_aligner->SetTolerance(GetFramework());
        m_aligner->SetMovingObject(object);
        CZObjectPtrFArray candidates;
        if (const CZObjectPtrFArray* macroObjects = GetFramework()->GetMacroObjects())
            ZFilterObjectsBySnapType(*macroObjects, object->GetMacroObjectInfo()->GetSnapTypeText(),
                                     &candidates);

        // What moves along can't hold the object.
        CZObjectPtrFArray companions;
        companions.Add(object);
        CollectFollowers({object}, &companions);
        for (int i = candidates.GetCount() - 1; i >= 0; i--) {
            const auto holds = [candidate = candidates[i]](const CZObject* companion) {
                return candidate == companion || candidate->HasAncestor(companion);
            };
            if (std::any_of(companions.begin(), companions.end(), holds)) candidates.RemoveAt(i);
        }
        ZRefreshSnapBoxes(candidates);
        m_aligner->SetCandidates(candidates);
        m_aligner->SetCollisionSet(m_collisionSet.get());
    }
    m_alignerReady = true;
}

void CZKSManipulator::RemoveTarget(CZPoseMixer* mixer) {
    const auto found = std::find_if(m_targets.begin(), m_targets.end(),
                                    [mixer](const auto& target) { return target->GetMixer() == mixer; });
    if (!mixer || found == m_targets.end()) return;
    ChangeTimeDependence([&] {
        const CZObject* object = (*found)->GetObject();
        if ((*found)->collidable && m_collisionSet) {
            m_collisionSet->RemoveMovingAt(m_collisionSet->FindMoving(object));
            m_collisionSet->ClearObstacles();
            m_obstaclesDirty = true;
            m_collisionReady = m_collisionSet->GetMovingCount() > 0;
        }
        if (m_aligner && m_aligner->GetMovingObject() == object) {
            m_aligner.reset();
            m_alignerReady = false;
        }
        ReleaseTarget(found->get());
        m_targets.erase(found);
    });

    // Its group holds the object again.
    GetFramework()->OnProcessorPriorityChanged(mixer);
}

// The target may be half gone already.
void CZKSManipulator::ReleaseTarget(Target* target) {
    if (CZPoseMixer* mixer = target->GetMixer()) mixer->RemoveDriver(this);
    CZObject* object = target->GetObject();
    if (object && target->givenTransparency > 0 && object->GetOwnTransparency() == target->givenTransparency)
        ZSetObjectTransparency(object, target->ownTransparency);
}

void CZKSManipulator::GetSnapResult(CZPoseMixer* mixer, CZSnapResult* result) const {
    result->Clear();
    if (!m_alignOn || !m_alignerReady || !m_aligner) return;

    // The object may have moved since the last picture.
    if (m_dragStarted && m_aligner->IsOutdated()) FindSnaps(GetFramework()->GetActiveCamera());
    for (const auto& target : m_targets) {
        if (target->GetMixer() != mixer) continue;
        if (m_aligner->IsMandatoryUnmet()) {
            result->SetPosition(target->dragStartPosition);
            result->SetRevert(true);
        } else {
            m_aligner->GetSnapResult(true, result);
        }
        return;
    }
}

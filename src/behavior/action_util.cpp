/*
 * Writes parameters of other entities for actions, undoes such writes, and plays animation
 * drivers. A write settles the object in its group, sets the value, and then lets the group's
 * constraint adopt the new pose; CZSavedParam restores through the same path. A played driver
 * reports its end as a universe event, which goes to the action's Stop and from there back to
 * CZDriverPlay::Stop.
 */
#include "behavior/action_util.h"

#include <algorithm>
#include <utility>

#include "animation/anim_driver.h"
#include "core/persist_context.h"
#include "entity/action.h"
#include "entity/clock.h"
#include "entity/universe_mgr.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/pose_lookup.h"

namespace {

// Places an object in its group, which an earlier action of the same tick may have moved.
void SettleInGroups(CZEntity* entity) {
    if (const auto* state = ZCastTo<CZFullKS>(entity)) ZSettleInGroups(state->GetFirstObject());
}

void HoldInGroup(CZEntity* entity, int paramId) {
    if (auto* state = ZCastTo<CZFullKS>(entity)) ZHoldInGroup(state, paramId);
}

CZKeyedAnimMap* GetTwoKeyMap(const CZAnimDriver* driver) {
    CZKeyedAnimMap* map = driver ? driver->GetAnimMap() : nullptr;
    return map && map->GetKeyCount() == 2 ? map : nullptr;
}

}  // namespace

void ZHoldInGroup(CZFullKS* state, int paramId) {
    CZGroupCns* constraint = ZGetGroupCns(state);
    if (!constraint) return;
    constraint->RecaptureForParam(paramId);

    // Additive animations start from the place in the group. Without them, the next picture would show the
    // object there. Parts of the pose that others write still contain what was added.
    bool isPlaced = false;
    for (CZProcessor* writer : state->GetDrivers()) {
        auto* driver = ZCastTo<CZAnimDriver>(writer);
        if (!driver || !driver->IsAdditive() || !driver->IsActive() || !constraint->IsActive()) continue;
        // Settle once, before the first additive driver. Settling again before the second would
        // discard what the first has added.
        if (!std::exchange(isPlaced, true)) constraint->Settle();
        if (constraint->Places(driver->GetTargetParamId())) driver->Update();
    }
}

void ZApplyParam(CZEntity* entity, int paramId, int element, const CZParamValue& value) {
    // The write may delete the entity, so it is reached through this link afterwards.
    const CZEntityAddr target(entity);
    SettleInGroups(entity);
    entity->SetParamAt(paramId, element, value);
    HoldInGroup(target.GetEntity(), paramId);
}

void ZApplyParamOffset(CZEntity* entity, int paramId, int element, const CZParamValue& offset) {
    const CZEntityAddr target(entity);
    // The offset adds to the current value, so the group's move must come first: if the group
    // takes a 2 to 5, an offset of 1 must give 6, not 3.
    SettleInGroups(entity);
    entity->OffsetParamAt(paramId, element, offset);
    HoldInGroup(target.GetEntity(), paramId);
}

// ---- Restoring parameters

void CZSavedParam::Save(CZEntity* entity, int paramId, int element) {
    SettleInGroups(entity);
    m_value.SetType(kZParamTypeNone);  // requests the parameter's own type
    entity->GetParamAt(paramId, element, &m_value);
    m_saved = true;
}

void CZSavedParam::Restore(CZEntity* entity, int paramId, int element) {
    // A null entity returns before the flag is cleared, so the value stays available for a later
    // call.
    if (!entity || !std::exchange(m_saved, false)) return;
    // Copied because the write may delete the action, and m_value with it.
    const CZParamValue value = m_value;
    ZApplyParam(entity, paramId, element, value);
}

bool ZHasSavedState(const CZPersistContext& stream) {
    return stream.GetMode() == kZStreamOfNames && stream.IsVersionAtLeast(1, 0, 838);
}

int CZSavedParam::Write(CZOStream& stream) const {
    if (!ZHasSavedState(stream)) return kZDone;
    const int status = stream.WriteBool(m_saved);
    if (!ZFailed(status) && m_saved) m_value.Write(stream);
    return stream.GetStatus();
}

int CZSavedParam::Read(CZIStream& stream) {
    if (!ZHasSavedState(stream)) return kZDone;
    const int status = stream.ReadBool(&m_saved);
    // A value that can't be read clears the flag, so Restore then does nothing.
    if (!ZFailed(status) && m_saved) m_saved = !ZFailed(m_value.Read(stream));
    return stream.GetStatus();
}

// ---- Playing a driver

void CZDriverPlay::SetDriver(CZAnimDriver* driver) {
    // Stop must run while m_driver still refers to the old driver.
    if (m_running) Stop();
    m_driver.SetEntity(driver);
    if (driver && driver->IsActive()) m_action->GetFramework()->DeactivateProcessor(driver);
}

CZAnimDriver* CZDriverPlay::GetDriver() const {
    return static_cast<CZAnimDriver*>(m_driver.GetEntity());
}

void CZDriverPlay::Start(bool forward, float late) {
    CZAnimDriver* driver = GetDriver();
    if (!driver) return;
    IZUniverseMgr* framework = m_action->GetFramework();

    driver->Resume(false);
    driver->SetForward(forward);
    // At clock time 10 with late 0.2 the start time is 9.8, so the driver joins where it would be
    // by now.
    driver->SetStartTime(framework->GetClock()->GetTime() - late);
    if (!driver->IsActive()) framework->ActivateProcessor(driver);
    framework->AddUniverseEventHandler(this, driver);
    m_running = true;
}

void CZDriverPlay::Stop() {
    IZUniverseMgr* framework = m_action->GetFramework();
    CZAnimDriver* driver = GetDriver();
    if (driver && m_running) {
        driver->Pause();
        framework->DeactivateProcessor(driver);
    }
    m_running = false;
    framework->RemoveUniverseEventHandler(this);
}

// A null entity ends a running play like the driver's own event. If nothing is playing, it just
// removes the handler.
void CZDriverPlay::OnUniverseEvent(CZEntity* entity) {
    if (m_running && (!entity || entity == m_driver.GetEntity()))
        m_action->Stop();
    else if (!entity)
        m_action->GetFramework()->RemoveUniverseEventHandler(this);
}

// Hides the base method without overriding it, so a call through CZDriverPlay skips the key check.
// A refused driver still stops and replaces the old one.
bool CZGoalPlay::SetDriver(CZAnimDriver* driver) {
    const bool fits = GetTwoKeyMap(driver);
    CZDriverPlay::SetDriver(fits ? driver : nullptr);
    return fits;
}

void CZGoalPlay::Start(const CZParamValue& from, const CZParamValue& to, float duration, int interp,
                       float late) {
    CZAnimDriver* driver = GetDriver();
    CZKeyedAnimMap* map = GetTwoKeyMap(driver);
    if (!map) return;

    // Keep the keys in order while their times change.
    map->SetKeyTime(1, std::max(map->GetKeyTime(1), duration) + 1, false);
    map->SetKeyTime(0, 0, false);
    map->SetKeyTime(1, duration, false);
    map->SetParamAt(kZParamAnimKeyValue, 0, from);
    map->SetParamAt(kZParamAnimKeyValue, 1, to);

    driver->SetInterpolation(interp);
    CZDriverPlay::Start(true, late);
}

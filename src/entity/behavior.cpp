/*
 * Keeps the membership lists of a behaviour in step with the links that its sensors and actions
 * hold back to it. Public calls change one side and then the other, and the release functions
 * clear the back links before they empty a list. Adding or removing an action also walks down
 * through composite actions, while the private "Only" variants handle a single action. Streams
 * store the two flags in the data part and the members as references, sensors before actions, and
 * reading rebuilds the links through the same add functions.
 */
#include "entity/behavior.h"

#include "core/persist_context.h"
#include "entity/composite_action.h"
#include "entity/sensor.h"
#include "entity/universe_mgr.h"

namespace {

// Calls visit for every action that a composite action can run, at any depth.
template <class Visit>
void ForSubActions(const CZAction* action, const Visit& visit) {
    // The cast below relies on this test. A sub-action that is reachable by two routes is visited
    // twice, so visit must tolerate repeats, as AddActionOnly and RemoveActionOnly do.
    if (!action->IsComposite()) return;
    const CZCompositeScope scope;
    if (scope.IsTooDeep()) return;
    const auto* composite = static_cast<const CZCompositeAction*>(action);
    for (int i = 0; i < composite->GetSubTriggerCount(); i++) {
        if (CZAction* sub = composite->GetSubAction(i)) {
            visit(sub);
            ForSubActions(sub, visit);
        }
    }
}

// Writes references to the members that belong in the stream, preceded by their count.
template <class T>
int WriteMembers(CZOStream& stream, IZUniverseMgr* manager, const CZFlexArray<T*>& members) {
    const int64_t countAt = stream.Tell();
    // The zero written here is a placeholder, since the filter below decides how many members are
    // stored. With three members of which one is skipped, WriteLongAt finally replaces the 0 at
    // countAt by 2.
    int count = 0;
    int status = stream.WriteInt(0);
    for (T* member : members) {
        if (ZFailed(status)) return status;
        // Only file streams leave members out, and there a member needs both conditions to be
        // stored. Other modes write every member.
        if (stream.GetMode() == kZStreamFile && !(member->IsPersistent() && member->GetPersistentFlag()))
            continue;
        status = manager->WriteEntityRef(stream, member);
        count++;
    }
    return ZFailed(status) ? status : stream.WriteLongAt(countAt, count);
}

template <class T, class Add>
int ReadMembers(CZIStream& stream, IZUniverseMgr* manager, int typeId, const Add& add) {
    int count = 0;
    int status = stream.ReadCount(4, &count);
    for (int i = 0; i < count && !ZFailed(status); i++) {
        CZEntity* member = nullptr;
        status = manager->ReadEntityRef(stream, typeId, &member);
        if (!ZFailed(status)) add(static_cast<T*>(member));
    }
    return status;
}

}  // namespace

// Members are released before the base class is reset, so that none of them keeps a pointer to
// this behaviour.
void CZBehavior::Reset() {
    ReleaseAllSensors();
    ReleaseAllActions();
    CZIOEntity::Reset();
}

const CZParamRow* CZBehavior::FindParam(int id) {
    using T = CZBehavior;
    // Setting the parameter goes through SwitchSensors, because storing m_enabled alone would not
    // reach the sensors.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_enabled, &T::SwitchSensors>(kZParamBehaviorEnabled),
    };
    return ZFindParam<kRows>(id);
}

void CZBehavior::SwitchSensors(bool on) {
    m_enabled = on;
    // This reaches the sensors that are members now. AddSensor itself does not look at m_enabled.
    for (CZSensor* sensor : m_sensors) sensor->SetEnabled(on);
}

void CZBehavior::SetImplicit(bool on) {
    MarkLoaded();
    m_implicit = on;
}

// ---- Members

bool CZBehavior::AddSensor(CZSensor* sensor) {
    if (sensor->GetBehavior() == this) return false;
    // A sensor has a single back link, so it leaves its former behaviour first. In the other
    // order, RemoveSensor would clear the link that was just set.
    if (sensor->GetBehavior()) sensor->GetBehavior()->RemoveSensor(sensor);
    m_sensors.Append(sensor);
    sensor->SetBehavior(this);
    return true;
}

bool CZBehavior::RemoveSensor(CZSensor* sensor) {
    // Find gives a negative index for a sensor that isn't a member, which RemoveSensorAt turns
    // into false.
    return RemoveSensorAt(m_sensors.Find(sensor));
}

bool CZBehavior::RemoveSensorAt(int index) {
    if (index < 0 || index >= m_sensors.GetCount()) return false;
    m_sensors[index]->SetBehavior(nullptr);
    m_sensors.RemoveAt(index);
    return true;
}

bool CZBehavior::AddActionOnly(CZAction* action) {
    // Membership is looked up on the action's side, so m_actions and the action's own list must
    // always change together.
    if (action->GetBehaviors().IndexOf(this) >= 0) return false;
    m_actions.Append(action);
    action->AddBehavior(this);
    return true;
}

bool CZBehavior::RemoveActionOnly(CZAction* action) {
    const int index = m_actions.Find(action);
    if (index < 0) return false;
    m_actions.RemoveAt(index);
    action->RemoveBehavior(this);
    return true;
}

bool CZBehavior::AddAction(CZAction* action) {
    const bool added = AddActionOnly(action);
    // The descent doesn't depend on added: adding a composite action again brings in sub-actions
    // it has gained since. The result concerns only the action itself.
    ForSubActions(action, [this](CZAction* sub) { AddActionOnly(sub); });
    return added;
}

bool CZBehavior::RemoveAction(CZAction* action) {
    const bool removed = RemoveActionOnly(action);
    ForSubActions(action, [this](CZAction* sub) { RemoveActionOnly(sub); });
    return removed;
}

void CZBehavior::ReleaseAllSensors() {
    // The links are cleared directly, as RemoveSensor would change the list during the loop.
    for (CZSensor* sensor : m_sensors) sensor->SetBehavior(nullptr);
    m_sensors.RemoveAll();
}

void CZBehavior::ReleaseAllActions() {
    for (CZAction* action : m_actions) action->RemoveBehavior(this);
    m_actions.RemoveAll();
}

// An action counts as contained even if its composite action belongs to another behaviour.
void CZBehavior::CollectRootActions(CZActionPtrFArray* list) const {
    for (CZAction* action : m_actions)
        if (!action->GetCompositeCount()) list->Append(action);
}

// ---- Record

int CZBehavior::WriteData(CZOStream& stream) {
    int status = CZIOEntity::WriteData(stream);
    if (!ZFailed(status)) status = stream.WriteBools2(m_enabled, m_implicit);
    return status;
}

int CZBehavior::ReadData(CZIStream& stream) {
    int status = CZIOEntity::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadBools2(&m_enabled, &m_implicit);
    return status;
}

int CZBehavior::WriteRefs(CZOStream& stream) {
    int status = WriteMembers(stream, GetFramework(), GetSensors());
    if (!ZFailed(status)) status = WriteMembers(stream, GetFramework(), GetActions());
    return status;
}

int CZBehavior::ReadRefs(CZIStream& stream) {
    int status = ReadMembers<CZSensor>(stream, GetFramework(), kZClassSensor,
                                       [this](CZSensor* sensor) { AddSensor(sensor); });
    if (!ZFailed(status))
        status = ReadMembers<CZAction>(stream, GetFramework(), kZClassAction,
                                       [this](CZAction* action) { AddActionOnly(action); });
    return status;
}

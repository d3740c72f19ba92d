/*
 * Keeps the events of a sensor and gives access to them by index. Input arrives through FireEvent
 * or FireEventFiltered, which hand it to the port of that event, and the port fires its triggers.
 * An index is also the element number of the events parameter, so inserting, removing and moving
 * events must also update the references to those elements. In a stream, the enabled flag belongs
 * to the data and the events with their triggers belong to the references.
 */
#include "entity/sensor.h"

#include "core/persist_context.h"
#include "entity/action.h"
#include "entity/action_trigger.h"
#include "entity/sensor_event_port.h"

namespace {

// Such an event writes only a trigger count and an empty string, see
// CZSensorEventPort::WriteRecord.
constexpr int kEventRecordSize = 5;  // of an event without name and triggers

}  // namespace

// Constructor and destructor are defined here because the header only declares CZSensorEventPort,
// and unique_ptr needs the complete type to delete it.
CZSensor::CZSensor() = default;
CZSensor::~CZSensor() = default;

void CZSensor::Reset() {
    // Comes before the reset of the base, so the notification about the removed events is sent
    // while the base part is still intact.
    RemoveAllEvents();
    CZIOEntity::Reset();
}

// ---- Parameters

const CZParamRow* CZSensor::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {
        ZParamWithoutValue(kZParamSensorEvents, kZParamTypeNone).NotAnimatable(),
        ZParam<&CZSensor::m_enabled>(kZParamSensorEnabled),
    };
    return ZFindParam<kRows>(id);
}

int CZSensor::GetParamElementCount(int id) const {
    return id == kZParamSensorEvents ? GetEventCount() : CZIOEntity::GetParamElementCount(id);
}

void CZSensor::SelectParam(int id, int element) {
    if (id != kZParamSensorEvents)
        CZIOEntity::SelectParam(id, element);
    else if (CZSensorEventPort* event = GetEvent(element))
        event->SetSelected(true);
}

void CZSensor::UnselectParam(int id, int element) {
    if (id != kZParamSensorEvents)
        CZIOEntity::UnselectParam(id, element);
    else if (CZSensorEventPort* event = GetEvent(element))
        event->SetSelected(false);
}

bool CZSensor::IsParamSelected(int id, int element) const {
    if (id != kZParamSensorEvents) return CZIOEntity::IsParamSelected(id, element);
    const CZSensorEventPort* event = GetEvent(element);
    return event && event->IsSelected();
}

// ---- Events

int CZSensor::AddEvent(const char* name) {
    // Appending shifts no index, so unlike InsertEvent it has no element references to adjust.
    m_events.push_back(std::make_unique<CZSensorEventPort>());
    m_events.back()->Bind(this, name);
    return GetEventCount() - 1;
}

void CZSensor::InsertEvent(const char* name, int index) {
    // An index equal to the count is accepted and appends the event.
    if (index < 0 || index > GetEventCount()) return;
    auto event = std::make_unique<CZSensorEventPort>();
    event->Bind(this, name);
    m_events.insert(m_events.begin() + index, std::move(event));
    InsertParamElementRefs(kZParamSensorEvents, index);
}

void CZSensor::RemoveEvent(int index) {
    CZSensorEventPort* event = GetEvent(index);
    if (!event) return;
    // The triggers go while the event is still in the list, so GetEventIndex still finds it during
    // their removal. References are told only after the erase, with the index that the event had.
    event->RemoveAllTriggers();
    m_events.erase(m_events.begin() + index);
    NotifyParamElementRemoved(kZParamSensorEvents, index);
}

void CZSensor::MoveEvent(int from, int to) {
    if (from == to || !GetEvent(from) || !GetEvent(to)) return;
    auto event = std::move(m_events[size_t(from)]);
    m_events.erase(m_events.begin() + from);
    // The target is the final index, counted after the erase. With events A B C D, a move from 0
    // to 2 first leaves B C D and then gives B C A D.
    m_events.insert(m_events.begin() + to, std::move(event));
    MoveParamElementRefs(kZParamSensorEvents, from, to);
}

void CZSensor::RemoveAllEvents() {
    // Triggers of all events are removed before any event is destroyed, so the ports still exist
    // while triggers are reset.
    for (const auto& event : m_events) event->RemoveAllTriggers();
    m_events.clear();
    NotifyParamRemoved(kZParamSensorEvents);
}

CZSensorEventPort* CZSensor::GetEvent(int event) const {
    // The range check on which the functions taking an event index rely; they only have to handle
    // null.
    return event >= 0 && event < GetEventCount() ? m_events[size_t(event)].get() : nullptr;
}

const char* CZSensor::GetEventName(int event) const {
    const CZSensorEventPort* port = GetEvent(event);
    return port ? port->GetName() : "InvalidEvent";
}

int CZSensor::FindEvent(const CZSensorEventPort* port) const {
    for (int i = 0; i < GetEventCount(); i++)
        if (m_events[size_t(i)].get() == port) return i;
    return -1;
}

// ---- Triggers

int CZSensor::GetTriggerCount(int event) const {
    const CZSensorEventPort* port = GetEvent(event);
    return port ? port->GetTriggerCount() : 0;
}

CZActionTrigger* CZSensor::GetTrigger(int index, int event) const {
    const CZSensorEventPort* port = GetEvent(event);
    return port ? port->GetTrigger(index) : nullptr;
}

CZAction* CZSensor::GetTriggerAction(int index, int event) const {
    const CZActionTrigger* trigger = GetTrigger(index, event);
    return trigger ? trigger->GetAction() : nullptr;
}

CZActionTrigger* CZSensor::FindTrigger(const CZAction* action, int event) const {
    const CZSensorEventPort* port = GetEvent(event);
    return port ? port->FindTriggerTo(action) : nullptr;
}

bool CZSensor::HasAnyTrigger() const {
    for (const auto& event : m_events)
        if (event->GetTriggerCount()) return true;
    return false;
}

CZActionTrigger* CZSensor::AddTrigger(CZAction* action, int event) {
    CZSensorEventPort* port = GetEvent(event);
    // A sensor in a behaviour binds only actions of that behaviour, while one without a behaviour
    // has no such limit. The action must not be null when the event exists.
    if (!port || (m_behavior && action->GetBehaviors().IndexOf(m_behavior) < 0)) return nullptr;
    if (action->GetCompositeCount() || port->HasTriggerTo(action)) return nullptr;
    return port->AddTrigger(action);
}

void CZSensor::RemoveTrigger(CZAction* action, int event) {
    if (CZSensorEventPort* port = GetEvent(event)) port->RemoveTriggerTo(action);
}

void CZSensor::ClearTriggers(int event) {
    if (CZSensorEventPort* port = GetEvent(event)) port->RemoveAllTriggers();
}

// In a stream, a sensor may have fewer events than its class fires.
bool CZSensor::FireEvent(int event, bool state, float late) {
    CZSensorEventPort* port = GetEvent(event);
    // Nothing of the sensor is used after Fire returns, because an action may have deleted it.
    return port && port->Fire(state, late, GetFramework());
}

bool CZSensor::FireEventFiltered(int event, bool state, int modifiers, float late) {
    CZSensorEventPort* port = GetEvent(event);
    return port && port->FireFiltered(state, modifiers, late, GetFramework());
}

void CZSensor::LinkTo(CZIOEntity* entity) {
    entity->AddSensor(this);
}

void CZSensor::UnlinkFrom(CZIOEntity* entity) {
    entity->RemoveSensor(this);
}

// ---- Record

int CZSensor::WriteData(CZOStream& stream) {
    int status = CZIOEntity::WriteData(stream);
    if (!ZFailed(status)) status = stream.WriteBool(m_enabled);
    return status;
}

int CZSensor::ReadData(CZIStream& stream) {
    int status = CZIOEntity::ReadData(stream);
    // For older streams the flag isn't read and m_enabled keeps its value, which is true in a new
    // sensor.
    if (!ZFailed(status) && stream.IsVersionAfter(1, 5, 110)) status = stream.ReadBool(&m_enabled);
    return status;
}

// Writes the number of events and then each record in index order, stopping at the first failure.
// The order matters because events are known by their index.
int CZSensor::WriteRefs(CZOStream& stream) {
    int status = stream.WriteInt(GetEventCount());
    for (size_t i = 0; i < m_events.size() && !ZFailed(status); i++)
        status = m_events[i]->WriteRecord(stream, GetFramework());
    return status;
}

int CZSensor::ReadRefs(CZIStream& stream) {
    int count = 0;
    int status = stream.ReadCount(kEventRecordSize, &count);
    for (int i = 0; i < count && !ZFailed(status); i++) {
        auto event = std::make_unique<CZSensorEventPort>();
        // The event needs its sensor before its triggers are read; the name comes from the record.
        // It isn't in the list yet, so GetEventIndex gives -1 during ReadRecord.
        event->Bind(this, nullptr);
        status = event->ReadRecord(stream, GetFramework());
        // An event joins the list only when its record was read completely. After a failure the
        // events before it stay, and the incomplete one is destroyed.
        if (!ZFailed(status)) m_events.push_back(std::move(event));
    }
    return status;
}

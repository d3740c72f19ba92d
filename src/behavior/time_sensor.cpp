/*
 * Fires triggers when the clock passes set times. The times are kept in ascending order, and each
 * shares its index with an event, so the methods that edit them change both lists together. Adding
 * a trigger creates its time, and removing the last trigger of a time usually removes the time as
 * well. Test fires what the clock has passed since the test before.
 */
#include "behavior/time_sensor.h"

#include <algorithm>

#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/time_stamp.h"
#include "entity/clock.h"
#include "entity/universe_mgr.h"

namespace {

constexpr char kEventName[] = "AtTime";
constexpr float kEndMargin = 0.1f;           // times beyond the clock's end are moved this far before it
constexpr float kAllTimesBefore = 10000.0f;  // seconds, longer than any scene

}  // namespace

void CZTimeSensor::Reset() {
    RemoveAll();
    CZUniverseSensor::Reset();
}

int CZTimeSensor::GetParamType(int id) const {
    return id == kZParamSensorEvents ? kZParamTypeFloat : CZUniverseSensor::GetParamType(id);
}

// The element is an index into the times; one out of range reads as 0, and setting it does
// nothing.
float CZTimeSensor::GetParamFloatAt(int id, int element, int qualifier) {
    if (id != kZParamSensorEvents) return CZUniverseSensor::GetParamFloatAt(id, element, qualifier);
    return element >= 0 && element < GetTimeCount() ? m_times[element] : 0;
}

void CZTimeSensor::SetParamFloatAt(int id, int element, int qualifier, float value) {
    if (id == kZParamSensorEvents)
        SetTimeAt(element, value);
    else
        CZUniverseSensor::SetParamFloatAt(id, element, qualifier, value);
}

// ---- Times

int CZTimeSensor::FindInterval(float t) const {
    return int(std::upper_bound(m_times.begin(), m_times.end(), t) - m_times.begin()) - 1;
}

// Returns the index of the new event. With a clock that ends at 100, a time of 120 becomes 99.9;
// without a clock, t is taken as it is.
int CZTimeSensor::InsertTime(float t, bool reuseEqual) {
    if (const CZClock* clock = GetFramework()->GetClock()) {
        if (t < clock->GetStart())
            t = clock->GetStart();
        else if (t > clock->GetEnd())
            t = clock->GetEnd() - kEndMargin;
    }

    const int before = FindInterval(t);
    if (reuseEqual && before >= 0 && m_times[before] == t) return before;
    // A time equal to others goes behind them, so their indices don't change.
    const int index = before + 1;
    m_times.InsertAt(1, index);
    m_times[index] = t;
    InsertEvent(kEventName, index);
    return index;
}

void CZTimeSensor::SetTimeAt(int index, float t) {
    if (index < 0 || index >= GetTimeCount()) return;
    // Negative times become 0. The range of the clock isn't applied here, unlike in InsertTime.
    t = t > 0 ? ZRoundToTenth(t) : 0;

    // The new time may change its place in the order; its event moves with it.
    int place = index;
    if ((index > 0 && t < m_times[index - 1]) || (index + 1 < GetTimeCount() && t > m_times[index + 1])) {
        const int before = FindInterval(t);
        // Moving up, the element's own removal shifts the others down by one, so the place is one
        // lower than for an insertion. In 1, 3, 5, 7, changing the 1 to 6 gives place 2, and
        // changing the 7 to 2 gives place 1.
        place = before < index ? before + 1 : before;
        m_times.MoveElement(index, place);
        MoveEvent(index, place);
    }
    m_times[place] = t;
}

void CZTimeSensor::RemoveTimeAt(int index) {
    if (index < 0 || index >= GetTimeCount()) return;
    m_times.RemoveAt(index);
    RemoveEvent(index);
}

void CZTimeSensor::RemoveAll() {
    m_times.Free();
    RemoveAllEvents();
}

// ---- Triggers

CZActionTrigger* CZTimeSensor::AddTriggerAtTime(CZAction* action, float t) {
    // Equal times aren't shared, so each call creates an event of its own.
    return AddTrigger(action, InsertTime(t, false));
}

void CZTimeSensor::RemoveTrigger(CZAction* action, int event) {
    CZUniverseSensor::RemoveTrigger(action, event);
    DropUnusedTime(event);
}

void CZTimeSensor::ClearTriggers(int event) {
    CZUniverseSensor::ClearTriggers(event);
    DropUnusedTime(event);
}

void CZTimeSensor::DropUnusedTime(int event) {
    // The last time stays even without triggers. Removing any other moves the later events down by
    // one, so indices held by callers may change.
    if (GetTriggerCount(event) == 0 && GetEventCount() > 1) RemoveTimeAt(event);
}

void CZTimeSensor::Test() {
    const CZClock* clock = GetFramework()->GetClock();
    if (!clock) return;

    // Times passed while the clock is stopped or running backwards never fire.
    const float now = clock->GetTime();
    if (!clock->IsRunning() || !clock->IsForward()) {
        // Keeping up with the clock here stops these times from firing once it runs forward again.
        m_lastTest = now;
        return;
    }

    // After a jump back, all times before the new one are still due.
    if (now < m_lastTest) m_lastTest = now - kAllTimesBefore;

    // The sensor's actions can call the page, which can delete this sensor.
    const CZEntityAddr self(this);
    for (int i = 0; i < GetTimeCount(); i++) {
        // The span includes its start but not its end. With tests at 2 and 2.5, a time of 2 fires
        // half a second late, and one of 2.5 waits for the next test, so neither is missed nor
        // fired twice.
        if (!(now > m_times[i] && m_times[i] >= m_lastTest)) continue;
        FireEvent(i, true, now - m_times[i]);
        // After a deletion no member may be touched, not even m_lastTest.
        if (!self.GetEntity()) return;
    }
    m_lastTest = now;
}

// ---- Record

int CZTimeSensor::WriteData(CZOStream& stream) {
    const int status = CZUniverseSensor::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteInt(GetTimeCount());
    return stream.WriteFloats(m_times.GetData(), GetTimeCount());
}

int CZTimeSensor::ReadData(CZIStream& stream) {
    int status = CZUniverseSensor::ReadData(stream);
    int count = 0;
    if (!ZFailed(status)) status = stream.ReadCount(sizeof(float), &count);
    if (ZFailed(status) || count == 0) return status;

    // The times are added behind those already present. Room is made first, as ReadFloats writes
    // straight into the array.
    const int first = GetTimeCount();
    m_times.InsertAt(count, first);
    return stream.ReadFloats(m_times.GetData() + first, count);
}

/*
 * Turns the triggers of the time sensor into start and stop points sorted by time, and plays them
 * against the clock. Tick compares the clock with m_lastTime and then fires the points in between,
 * undoes and replays from the start, or just runs the processors. Rebuild moves the old list to
 * m_previousItems, because that list tells which starts to undo if the new one differs. Init must
 * come before the first Tick, as the three pointers are null until then.
 */
#include "behavior/action_timeline.h"

#include <algorithm>
#include <cfloat>

#include "behavior/event_dispatcher.h"
#include "behavior/processor_runner.h"
#include "behavior/time_sensor.h"
#include "entity/action_trigger.h"
#include "entity/clock.h"
#include "entity/composite_action.h"

CZActionItem::CZActionItem(CZAction* action, float time, bool start)
    : m_action(action), m_time(time), m_start(start) {}

CZAction* CZActionItem::GetAction() const {
    return static_cast<CZAction*>(m_action.GetEntity());
}

// An item whose action was deleted equals nothing, so a list that lost an action counts as changed
// and is replayed.
bool CZActionItem::Equals(const CZActionItem& other) const {
    return m_time == other.m_time && m_start == other.m_start && GetAction() &&
           GetAction() == other.GetAction();
}

CZActionTimeline::CZActionTimeline() : m_lastTime(FLT_MAX) {}
CZActionTimeline::~CZActionTimeline() = default;

void CZActionTimeline::Init(CZEventDispatcher* dispatcher, IZProcessorRunner* processors, CZClock* clock) {
    m_dispatcher = dispatcher;
    m_processors = processors;
    m_clock = clock;
    m_lastTime = clock->GetTime();
    m_rebuildPending = true;
}

// With both lists empty, the next tick undoes nothing, and any point it finds counts as a change.
void CZActionTimeline::ClearItems() {
    m_items.clear();
    m_previousItems.clear();
    m_rebuildPending = true;
}

// ---- Building the list of points

// Turns each trigger into a point at which its action starts, whatever the trigger's condition and mode.
void CZActionTimeline::BuildItems() {
    const CZTimeSensor* sensor = m_dispatcher->GetTimeSensor();
    if (!sensor) return;
    // The loop ends at the first time past the clock's end, so it relies on ascending sensor
    // times.
    for (int i = 0; i < sensor->GetTimeCount() && sensor->GetTime(i) <= m_clock->GetEnd(); i++)
        for (int k = 0; k < sensor->GetTriggerCount(i); k++)
            AddTriggerItems(sensor->GetTrigger(k, i), sensor->GetTime(i));
}

// Delays add up through nested composites: a trigger at 2 with delay 1, whose sub-trigger has
// delay 0.5, starts the inner action at 3.5.
void CZActionTimeline::AddTriggerItems(const CZActionTrigger* trigger, float time) {
    CZAction* action = trigger->GetAction();
    if (!action) return;
    time += trigger->GetDelay();
    if (!action->IsComposite()) return AddActionItems(action, time);

    // If a composite would choose one of its actions, the timeline uses the first.
    const CZCompositeScope scope;
    if (scope.IsTooDeep()) return;
    const auto* composite = static_cast<const CZCompositeAction*>(action);
    const int count = composite->GetRunMode() == kZRunAll ? composite->GetSubTriggerCount()
                                                          : std::min(composite->GetSubTriggerCount(), 1);
    for (int i = 0; i < count; i++) AddTriggerItems(composite->GetSubTrigger(i), time);
}

// On a clock from 0 to 10, an action of duration 5 placed at 8 starts at 8 and stops at 10. Placed
// at -3, it gets just a stop at 2, which ApplyItem skips if the action isn't running.
void CZActionTimeline::AddActionItems(CZAction* action, float time) {
    if (!action->IsTimed()) return;
    const float start = m_clock->GetStart();
    const float end = m_clock->GetEnd();
    if (time >= start && time <= end) InsertItem(action, time, true);

    const float duration = action->GetDuration();
    if (duration <= 0) return;
    const float stop = std::min(time + duration, end);
    if (stop >= start) InsertItem(action, stop, false);
}

// Points with the same time keep their order.
void CZActionTimeline::InsertItem(CZAction* action, float time, bool start) {
    const auto place = std::upper_bound(m_items.begin(), m_items.end(), time,
                                        [](float t, const auto& item) { return t < item->GetTime(); });
    m_items.insert(place, std::make_unique<CZActionItem>(action, time, start));
}

bool CZActionTimeline::NeedsRebuild() const {
    return m_rebuildPending ||
           std::any_of(m_items.begin(), m_items.end(), [](const auto& item) { return !item->GetAction(); });
}

// Returns whether the list has changed.
bool CZActionTimeline::Rebuild() {
    m_items.swap(m_previousItems);
    if (m_processors->IsGraphDirty() && !m_processors->IsGraphHeld()) m_processors->RunProcessors();
    m_items.clear();
    BuildItems();
    // Cleared after the processors have run, so a request made during that pass is met by the list
    // just built.
    m_rebuildPending = false;
    return !std::equal(m_items.begin(), m_items.end(), m_previousItems.begin(), m_previousItems.end(),
                       [](const auto& a, const auto& b) { return a->Equals(*b); });
}

// ---- Playing it

void CZActionTimeline::Tick() {
    const float now = m_clock->GetTime();
    if (NeedsRebuild() && Rebuild()) {
        RestoreItems(m_previousItems, m_clock->GetStart(), m_lastTime);
        FireItemsBetween(m_clock->GetStart(), now);
    } else if (now > m_lastTime) {
        // Both ends count, so points at m_lastTime are visited again. ApplyItem skips those whose
        // action is already in the wanted state.
        FireItemsBetween(m_lastTime, now);
    } else if (now < m_lastTime) {
        RestoreItems(m_items, m_clock->GetStart(), m_lastTime);
        FireItemsBetween(m_clock->GetStart(), now);
    } else {
        m_processors->RunProcessors();
    }
    m_lastTime = now;
}

void CZActionTimeline::ApplyItem(const CZActionItem& item, bool* ranProcessors) {
    CZAction* action = item.GetAction();
    if (!action || action->IsRunning() == item.IsStart()) return;

    if (item.IsStart()) {
        // Bring the scene up to date first, as the action reads its state at this time.
        if (!*ranProcessors) {
            m_processors->RunProcessors();
            *ranProcessors = true;
        }
        // The link is read again because the processor pass may have deleted the action.
        if (item.GetAction()) item.GetAction()->Start(0);
    } else if (action->GetTypeId() == kZClassPlaySoundAction ||
               action->GetTypeId() == kZClassPlayMovieAction) {
        // All other actions end by themselves.
        action->Stop();
    }
}

void CZActionTimeline::FireItemsBetween(float from, float to) {
    // A pending edit applies to the present time only, so hold it while earlier times are replayed.
    const float present = m_clock->GetTime();
    const bool hold = m_processors->IsGraphDirty() && !m_processors->IsGraphHeld();
    if (hold && !m_items.empty()) m_processors->HoldGraph();

    bool presentIsDone = false;
    for (size_t i = 0; i < m_items.size();) {
        const float time = m_items[i]->GetTime();
        if (time < from || time > to) {
            i++;
            continue;
        }

        // Apply all points of one moment, then run the processors.
        m_clock->SetTime(time);
        bool ranProcessors = false;
        bool needsPass = false;
        for (; i < m_items.size() && m_items[i]->GetTime() == time; i++) {
            ApplyItem(*m_items[i], &ranProcessors);
            // Applying the point may have shortened the list, so check the index again before
            // using it.
            if (i >= m_items.size()) break;
            const CZAction* action = m_items[i]->GetAction();
            if (action && action->NeedsProcessorPass()) needsPass = true;
        }
        if (needsPass) {
            m_processors->RunProcessors();
            ranProcessors = true;
        }
        // The last moment decides: the final pass can be dropped if that moment is the present and
        // the processors ran there.
        presentIsDone = i == m_items.size() && time == present && ranProcessors;
    }

    if (hold) m_processors->ReleaseGraph();
    // After a hold the final pass is still needed, as the pending edit has to take effect at the
    // present time.
    if (presentIsDone && !hold) return;
    m_clock->SetTime(present);
    m_processors->RunProcessors();
}

// Undoes the actions started within a range, the last one first.
void CZActionTimeline::RestoreItems(const ItemList& items, float from, float to) {
    // Going backwards matters when two actions changed the same value. If the first saved 1 and
    // the second saved 5, undoing the second gives 5, then undoing the first gives back 1.
    for (size_t i = items.size(); i-- > 0;) {
        const CZActionItem& item = *items[i];
        CZAction* action = item.GetAction();
        if (!action || !item.IsStart() || item.GetTime() < from || item.GetTime() > to) continue;
        if (action->IsRunning()) action->Stop();
        action->RestoreInitialState();
    }
}

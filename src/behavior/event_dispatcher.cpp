/*
 * Keeps track of which sensors take part in a scene, runs their timed triggers, and ends what they
 * have begun. Registration sorts each sensor by type into a list or a single slot. Two gates steer
 * the rest: one for being active, which the per-tick work needs, and one for input, which a
 * suspension closes on its own. Whenever a gate closes, a sensor is unregistered or a tick finds
 * one disabled, the release methods walk the same lists of pressed buttons, hovered sensors and
 * held keys, and send made-up end events. SetScene has to come first, since these events and the
 * clock are reached through it.
 */
#include "behavior/event_dispatcher.h"

#include <cmath>
#include <tuple>
#include <utility>

#include "behavior/input_sensors.h"
#include "behavior/selection_sensor.h"
#include "behavior/time_sensor.h"
#include "entity/action_trigger.h"
#include "entity/behavior.h"
#include "entity/clock.h"
#include "entity/growing_list.h"
#include "entity/input_event.h"
#include "entity/load_host.h"
#include "entity/trigger_source.h"

namespace {

constexpr int kMostFirings = 10000;  // delayed triggers fired in one tick

template <class T>
void Remove(CZFlexArray<T*>* list, T* element) {
    list->RemoveAt(list->IndexOf(element));
}

// Compares through the base class, so callers can pass a sensor of any type to any slot without
// casting it first.
template <class T>
void ClearSlot(T** slot, const CZSensor* sensor) {
    if (*slot == sensor) *slot = nullptr;
}

}  // namespace

CZEventDispatcher::CZEventDispatcher() = default;
CZEventDispatcher::~CZEventDispatcher() = default;

void CZEventDispatcher::SetScene(IZLoadHost* framework, std::unique_ptr<IZEventView> view) {
    m_framework = framework;
    m_view = std::move(view);
    m_mouse = framework->GetMouseState();
}

// The releases read the mouse position for each sensor they notify, and queued triggers need the
// clock. Call Reset before this if presses, hovers or triggers may still be pending.
void CZEventDispatcher::DetachFramework() {
    m_framework = nullptr;
    m_view.reset();
    m_mouse = nullptr;
}

// ---- Life

void CZEventDispatcher::Activate() {
    // A second call changes nothing, so it does not lift a suspension; that takes Resume.
    if (m_active) return;
    m_active = true;
    m_inputEnabled = true;
}

// The dispatcher stays active, so delayed triggers keep firing and universe sensors are still
// tested each tick. Input is switched off before the releases, so code that runs in response to
// them already finds it disabled.
void CZEventDispatcher::Suspend() {
    if (!m_active || !m_inputEnabled) return;
    m_inputEnabled = false;
    ReleaseSensors({Release::kAll});
}

void CZEventDispatcher::Resume() {
    if (m_active) m_inputEnabled = true;
}

void CZEventDispatcher::Pause() {
    if (!m_active) return;
    m_paused = true;
    // Must be read before the flag is cleared below. If input was suspended when the pause began,
    // Continue leaves it suspended. Delayed triggers and manipulation records stay in place
    // meanwhile.
    m_inputBeforePause = m_inputEnabled;
    m_active = false;
    m_inputEnabled = false;
    ReleaseSensors({Release::kAll});
}

void CZEventDispatcher::Continue() {
    if (!std::exchange(m_paused, false)) return;
    m_active = true;
    m_inputEnabled = m_inputBeforePause;
}

void CZEventDispatcher::Reset() {
    // A paused dispatcher is not active, yet it still holds triggers and records, so the pause has
    // to count as something to reset.
    const bool wasPaused = std::exchange(m_paused, false);
    if (!m_active && !wasPaused) return;
    m_active = false;
    m_inputEnabled = false;
    ReleaseSensors({Release::kAll});
    DropDelayedTriggers();
    // Counts only if there was a record to drop, so that observers comparing the number see no
    // change when the set was already empty.
    if (!m_manipRecords.empty()) m_manipulatorState++;
    m_manipRecords.clear();
}

// ---- Registration

void CZEventDispatcher::RegisterSensor(CZSensor* sensor) {
    if (auto* mouseSensor = ZCastTo<CZMouseSensor>(sensor)) {
        ZAppendOnce(&m_mouseSensors, mouseSensor);
        // Only sensors without targets can stand for the whole view. If several claim the same
        // slot, the last one registered holds it.
        if (mouseSensor->GetTargetCount()) return;
        if (mouseSensor->GetScope() == kZMouseScopeViewAfterPick) m_viewAfterPick = mouseSensor;
        if (mouseSensor->GetScope() == kZMouseScopeViewBeforePick) m_viewBeforePick = mouseSensor;
    } else if (auto* timeSensor = ZCastTo<CZTimeSensor>(sensor)) {
        // Kept out of the list of universe sensors, which TestSensors goes through.
        // FireDueTriggers tests this one instead, ahead of the queue.
        m_timeSensor = timeSensor;
    } else if (auto* universeSensor = ZCastTo<CZUniverseSensor>(sensor)) {
        ZAppendOnce(&m_universeSensors, universeSensor);
    } else if (auto* browserSensor = ZCastTo<CZBrowserSensor>(sensor)) {
        m_browserSensor = browserSensor;
    } else if (auto* selectionSensor = ZCastTo<CZSelectionSensor>(sensor)) {
        m_selectionSensor = selectionSensor;
    } else if (auto* keyboardSensor = ZCastTo<CZKeyboardSensor>(sensor)) {
        ZAppendOnce(&m_keyboardSensors, keyboardSensor);
    }
}

// Clears only slots that hold this very sensor: a merge may be deleting duplicates of the registered ones.
void CZEventDispatcher::UnregisterSensor(CZSensor* sensor) {
    DropDelayedTriggersOf(sensor);
    ReleaseSensors({Release::kOne, sensor});
    if (auto* mouseSensor = ZCastTo<CZMouseSensor>(sensor)) {
        Remove(&m_mouseSensors, mouseSensor);
        ClearSlot(&m_viewBeforePick, sensor);
        ClearSlot(&m_viewAfterPick, sensor);
    } else if (auto* universeSensor = ZCastTo<CZUniverseSensor>(sensor)) {
        ClearSlot(&m_timeSensor, sensor);
        Remove(&m_universeSensors, universeSensor);
    } else if (auto* keyboardSensor = ZCastTo<CZKeyboardSensor>(sensor)) {
        Remove(&m_keyboardSensors, keyboardSensor);
    }
    ClearSlot(&m_browserSensor, sensor);
    ClearSlot(&m_selectionSensor, sensor);
}

void CZEventDispatcher::OnBehaviorAdded(CZBehavior* behavior) {
    if (behavior->IsImplicit()) m_defaultBehavior = behavior;
}

void CZEventDispatcher::OnBehaviorRemoved(CZBehavior* behavior) {
    if (m_defaultBehavior == behavior) m_defaultBehavior = nullptr;
}

void CZEventDispatcher::OnObjectAdded(CZObject* object) {
    if (object->Is3DCursor()) m_cursor = object;
}

void CZEventDispatcher::OnObjectRemoved(CZObject* object) {
    if (m_cursor == object) m_cursor = nullptr;
}

// ---- Delayed triggers

CZTriggerInfo::CZTriggerInfo(CZActionTrigger* trigger, bool activate, bool isLate)
    : m_trigger(trigger), m_activate(activate), m_isLate(isLate) {}

CZActionTrigger* CZTriggerInfo::GetTrigger() const {
    // The cast relies on the constructor, which accepts nothing but an action trigger.
    return static_cast<CZActionTrigger*>(m_trigger.GetEntity());
}

void CZTriggerInfo::Fire(float late) {
    CZActionTrigger* trigger = GetTrigger();
    if (!trigger) return;
    const bool counts = m_activate ? trigger->Activate(late) : trigger->Deactivate(late);
    // The page may have deleted the trigger by now.
    if (counts && m_isLate && GetTrigger()) trigger->GetSource()->OnLateFiring();
}

CZTriggerInfo* CZEventDispatcher::AddDelayedTrigger(CZActionTrigger* trigger, bool activate, float delay) {
    // Rounded, so that triggers due at the same moment keep their order despite rounding errors in their
    // delays.
    const float due = std::round((m_framework->GetClock()->GetTime() + delay) * 1000) / 1000;
    // A multimap puts equal keys in the order of insertion, which is why rounding preserves the
    // order. A delay of 0.2501 queued at 10.0 and one of 0.15 queued at 10.1 both get the key
    // 10.25, and the first still fires first. Its nodes do not move either, so the returned
    // pointer survives later insertions.
    return &m_delayedTriggers
                .emplace(std::piecewise_construct, std::tuple(due), std::tuple(trigger, activate, delay <= 0))
                ->second;
}

void CZEventDispatcher::DropDelayedTriggers() {
    m_delayedTriggers.clear();
}

void CZEventDispatcher::DropDelayedTriggersOf(const CZSensor* sensor) {
    // Entries whose trigger has been deleted stay queued, as their source can no longer be asked.
    // Fire skips them when their time comes.
    std::erase_if(m_delayedTriggers, [sensor](const auto& entry) {
        const CZActionTrigger* trigger = entry.second.GetTrigger();
        return trigger && trigger->GetSourceSensor() == sensor;
    });
}

void CZEventDispatcher::FireDueTriggers() {
    if (!m_active) return;
    // Runs before the queue is examined, so whatever it queues that is already due fires in this
    // same call.
    if (m_timeSensor && m_timeSensor->IsEnabled()) m_timeSensor->Test();

    // A trigger can queue others, and the page can empty the queue. Actions that restart each other with
    // almost no delay continue in the next tick.
    for (int i = 0; i < kMostFirings && m_active && !m_delayedTriggers.empty(); i++) {
        // Read anew for each trigger. With the clock at 5.0, a trigger due at 4.75 is 0.25 late
        // and fires, while one due at 5.2 gives a negative value and ends the loop, since all
        // behind it are due no earlier.
        const float late = m_framework->GetClock()->GetTime() - m_delayedTriggers.begin()->first;
        if (late < 0) break;
        // The entry leaves the queue before it fires, and the extracted node keeps it alive during
        // the call, even if the page empties the queue.
        m_delayedTriggers.extract(m_delayedTriggers.begin()).mapped().Fire(late);
    }
}

// ---- Once per tick

void CZEventDispatcher::TestSensors() {
    if (!m_active) return;
    ReleaseSensors({Release::kDisabled});

    ZForEach(m_universeSensors, [](CZUniverseSensor* sensor) {
        if (sensor->IsEnabled()) sensor->Test();
    });
}

void CZEventDispatcher::NotifyBrowserEvent(int event) {
    if (m_active && m_browserSensor && m_browserSensor->IsEnabled()) m_browserSensor->Fire(event);
}

// ---- Releases

bool CZEventDispatcher::Release::Takes(const CZSensor* waiting) const {
    switch (which) {
        case kDisabled:
            return !waiting->IsEnabled();
        case kOne:
            return waiting == sensor;
        default:
            return true;
    }
}

// Disabled sensors get their end event only from the check in each tick. Other releases just drop them.
bool CZEventDispatcher::Release::Tells(const CZSensor* waiting) const {
    return which == kDisabled || waiting->IsEnabled();
}

void CZEventDispatcher::ReleaseSensors(const Release& release) {
    ReleaseButtons(release);
    ReleaseHover(release);
    ReleaseKeys(release);
}

// Each sensor is removed from its list before it is notified, as the list may change meanwhile.

void CZEventDispatcher::ReleaseButtons(const Release& release) {
    for (int button = 0; button < kButtonCount; button++) {
        CZMouseSensorPtrFArray& pressed = m_pressed[button];
        for (int i = 0; i < pressed.GetCount();) {
            CZMouseSensor* sensor = pressed[i];
            if (!release.Takes(sensor)) {
                i++;
                continue;
            }
            // The next sensor moves into this index, so i stays as it is. If only B of A, B and C
            // is taken, C is examined next at index 1.
            pressed.RemoveAt(i);
            if (!release.Tells(sensor)) continue;
            // Stands in for the release the user has not made yet, at the pointer's present
            // position. When the real one arrives, the sensor is no longer listed as pressed and
            // is treated like any other.
            CZInputEvent event;
            event.SetButton(button, false, false, 0, m_mouse->GetPosition(), 0);
            sensor->TestButton(event);
        }
    }
}

void CZEventDispatcher::ReleaseHover(const Release& release) {
    for (int i = 0; i < m_hovered.GetCount();) {
        CZMouseSensor* sensor = m_hovered[i];
        if (!release.Takes(sensor)) {
            i++;
            continue;
        }
        m_hovered.RemoveAt(i);
        if (!release.Tells(sensor)) continue;
        CZInputEvent event;
        event.SetCursorQuery(false, 0, m_mouse->GetPosition(), 0);
        sensor->TestHover(event);
    }
    // Checked apart from the hover list, because a press on the selection can also make a sensor's
    // cursor the shown one. Without this, the pointer would outlive a sensor that is being
    // unregistered.
    if (m_cursorSensor && release.Takes(m_cursorSensor)) RestoreCursor();
}

void CZEventDispatcher::ReleaseKeys(const Release& release) {
    for (size_t i = 0; i < m_keysDown.size();) {
        // A copy, because the entry is erased before its sensor is notified. A sensor holding
        // several keys has an entry for each and gets a release for each.
        const CZKeyDownInfo key = m_keysDown[i];
        if (!release.Takes(key.sensor)) {
            i++;
            continue;
        }
        m_keysDown.erase(m_keysDown.begin() + ptrdiff_t(i));
        if (!release.Tells(key.sensor)) continue;
        CZInputEvent event;
        event.SetKey(key.keyCode, false, 0);
        event.modifiers = key.modifiers;  // needed to recognise digits of the keypad
        key.sensor->TestKey(event);
    }
}

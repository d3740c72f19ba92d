// The framework's registry of sensors, and the way of user input to them.
//
// It decides which mouse sensors see a click, a hover or a turn of the wheel: those of the picked object
// and its parents, of the selection, of the world and of the whole view. A sensor that saw a button or a
// key go down also gets its release, wherever the pointer is by then. Once per tick it fires the triggers
// whose delay has passed and lets the time sensor and its like look for themselves. It also keeps a record
// of the places that camera controllers and manipulators move, by which viewers tell whether the user is
// at work.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "behavior/event_view.h"
#include "core/flex_array.h"
#include "entity/entity_addr.h"

class CZActionTrigger;
class CZBehavior;
class CZBrowserSensor;
class CZInputEvent;
class CZKeyboardSensor;
class CZMouseState;
class CZSelectionSensor;
class CZTimeSensor;
class CZUniverseSensor;
class IZLoadHost;

// A firing that waits for its time on the clock. It does nothing when the trigger has gone by then.
class CZTriggerInfo {
public:
    CZTriggerInfo(CZActionTrigger* trigger, bool activate, bool isLate);

    CZActionTrigger* GetTrigger() const;
    void Fire(float late);

private:
    CZEntityAddr m_trigger;
    bool m_activate;
    bool m_isLate;  // it was due when it was queued
};

// A key that went down and fired.
class CZKeyDownInfo {
public:
    CZKeyboardSensor* sensor;
    int keyCode;
    int modifiers;
};

// A kinematic state that a controller or manipulator moves.
class CZKSManipRecord {
public:
    CZKSManipRecord(CZProcessor* processor, CZFullKS* state);

    bool IsDead() const { return !m_processor.GetEntity() || !m_state.GetEntity(); }
    bool IsOf(const CZProcessor* processor) const;
    CZFullKS* GetState() const;
    bool HasChanged() const;  // since the record was made

private:
    CZEntityAddr m_processor;
    CZEntityAddr m_state;
    int m_changeCount;
};

class CZEventDispatcher {
public:
    CZEventDispatcher();
    ~CZEventDispatcher();
    CZEventDispatcher(const CZEventDispatcher&) = delete;
    CZEventDispatcher& operator=(const CZEventDispatcher&) = delete;

    void SetScene(IZLoadHost* framework, std::unique_ptr<IZEventView> view);
    void DetachFramework();

    // Nothing but registration works before Activate and after Reset. Suspend only holds back the input.
    // Pause stops as much as Reset does, but forgets nothing: Continue takes everything up again.
    void Activate();
    void Suspend();
    void Resume();
    void Pause();
    void Continue();
    void Reset();
    bool IsActive() const { return m_active; }
    bool IsInputEnabled() const { return m_inputEnabled; }

    // Told by the framework as things enter and leave a world.
    void RegisterSensor(CZSensor* sensor);
    void UnregisterSensor(CZSensor* sensor);
    void OnBehaviorAdded(CZBehavior* behavior);
    void OnBehaviorRemoved(CZBehavior* behavior);
    void OnObjectAdded(CZObject* object);
    void OnObjectRemoved(CZObject* object);

    // What has been registered; null when there is none.
    CZTimeSensor* GetTimeSensor() const { return m_timeSensor; }
    CZBrowserSensor* GetBrowserSensor() const { return m_browserSensor; }
    CZSelectionSensor* GetSelectionSensor() const { return m_selectionSensor; }
    int GetMouseSensorCount() const { return m_mouseSensors.GetCount(); }
    CZBehavior* GetDefaultBehavior() const { return m_defaultBehavior; }
    CZObject* Get3DCursor() const { return m_cursor; }

    // Triggers that fire later; delay in seconds of the clock, below 0 for what should have fired already.
    // The answer lives until the firing.
    CZTriggerInfo* AddDelayedTrigger(CZActionTrigger* trigger, bool activate, float delay);
    bool HasDelayedTriggers() const { return !m_delayedTriggers.empty(); }
    void DropDelayedTriggers();

    // Once per tick, in this order. What the time sensor and delays have set for a moment of this tick
    // happens in the order of these moments, however long the tick was.
    void FireDueTriggers();
    void TestSensors();

    // Input. Each answers whether a sensor consumed the event.
    bool OnMouseButton(const CZInputEvent& event);
    bool OnMouseMove(const CZInputEvent& event, CZEntity* underPointer);
    bool OnWheel(const CZInputEvent& event);
    bool OnKey(const CZInputEvent& event);
    void RefreshCursor();
    void ResetCursor();

    // event is an EZBrowserSensorEvent.
    void NotifyBrowserEvent(int event);

    // What camera controllers and manipulators move.
    void AddManipRecords(CZProcessor* processor);
    void RemoveManipRecords(CZProcessor* processor);
    void OnProcessorChanged(CZProcessor* processor);
    void PruneManipRecords();
    bool HasManipulators() const { return !m_manipRecords.empty(); }
    // Whether a recorded state has moved since its processor was last registered; cameraMoved tells
    // whether one of them is a camera's.
    bool HasManipulatedStateChanged(bool* cameraMoved);
    bool WasMovedByManipulator(const CZEntity* entity);
    // Rises whenever the set of records changes.
    int GetManipulatorState() const { return m_manipulatorState; }

private:
    static constexpr int kButtonCount = 3;

    // Which of the sensors that wait for an end get it now.
    struct Release {
        enum { kAll, kDisabled, kOne } which;
        const CZSensor* sensor = nullptr;  // the one
        bool Takes(const CZSensor* waiting) const;
        bool Tells(const CZSensor* waiting) const;
    };
    void ReleaseSensors(const Release& release);
    void ReleaseButtons(const Release& release);
    void ReleaseHover(const Release& release);
    void ReleaseKeys(const Release& release);
    void DropDelayedTriggersOf(const CZSensor* sensor);

    // Where a pointer event goes. Each answers whether a sensor fired.
    enum EZWorldSensors : int { kBeforePick, kAfterPick };
    bool TestPointer(CZMouseSensor* sensor, const CZInputEvent& event);
    bool TestWorldSensors(EZWorldSensors which, const CZInputEvent& event);
    bool TestEntitySensors(CZIOEntity* entity, const CZInputEvent& event, CZEntityAddr* cursorSensor);
    bool TestPickedAndParents(CZEntity* picked, const CZInputEvent& event, CZEntityAddr* cursorSensor);
    bool RouteToPicked(const CZInputEvent& event);
    bool RouteInTurn(const CZInputEvent& event, bool isConsumed = false);
    bool RouteRelease(const CZInputEvent& event);
    bool IsPressed(const CZMouseSensor* sensor, const CZInputEvent& event) const;
    bool OfferSelection(const CZInputEvent& event, CZEntity* picked);
    bool EndSelectionDrag(const CZInputEvent& event);

    CZIOEntity* GetShownWorld() const;
    int ComputeCursorKind() const;
    void ShowCursorOf(CZMouseSensor* sensor);
    void RestoreCursor();

    IZLoadHost* m_framework = nullptr;
    std::unique_ptr<IZEventView> m_view;
    CZMouseState* m_mouse = nullptr;
    bool m_active = false;
    bool m_inputEnabled = false;
    bool m_paused = false;
    bool m_inputBeforePause = false;
    CZFlexArray<CZUniverseSensor*> m_universeSensors;
    CZMouseSensorPtrFArray m_mouseSensors;
    CZMouseSensor* m_viewBeforePick = nullptr;
    CZMouseSensor* m_viewAfterPick = nullptr;
    CZFlexArray<CZKeyboardSensor*> m_keyboardSensors;
    CZTimeSensor* m_timeSensor = nullptr;
    CZBrowserSensor* m_browserSensor = nullptr;
    CZSelectionSensor* m_selectionSensor = nullptr;
    CZBehavior* m_defaultBehavior = nullptr;
    CZObject* m_cursor = nullptr;
    CZMouseSensorPtrFArray m_pressed[kButtonCount];
    CZMouseSensorPtrFArray m_hovered;
    CZMouseSensor* m_cursorSensor = nullptr;  // its cursor is shown
    std::vector<CZKeyDownInfo> m_keysDown;
    std::multimap<float, CZTriggerInfo> m_delayedTriggers;  // by the time on the clock
    std::vector<std::unique_ptr<CZKSManipRecord>> m_manipRecords;
    int m_manipulatorState = 0;
};

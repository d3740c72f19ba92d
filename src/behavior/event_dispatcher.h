// The framework's registry of sensors, which also routes user input to them.
//
// It decides which mouse sensors receive a click, a hover or a turn of the wheel: those of the picked object
// and its parents, of the selection, of the world and of the whole view. A sensor that received the press of
// a button or a key also gets its release, wherever the pointer is by then. Once per tick it fires the
// triggers whose delay has passed, and tests sensors that watch the state of the scene. It also records the
// objects that camera controllers and manipulators move, so that viewers can tell whether the user is at
// work.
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

// A trigger waiting for its time on the clock. Does nothing if the trigger has been deleted by then.
class CZTriggerInfo {
public:
    CZTriggerInfo(CZActionTrigger* trigger, bool activate, bool isLate);

    CZActionTrigger* GetTrigger() const;
    void Fire(float late);

private:
    CZEntityAddr m_trigger;
    bool m_activate;
    bool m_isLate;  // already due when it was queued
};

// A key that is held down, and the sensor that fired for it.
class CZKeyDownInfo {
public:
    CZKeyboardSensor* sensor;
    int keyCode;
    int modifiers;
};

// A kinematic state moved by a controller or manipulator.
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

    // Before Activate and after Reset, only registration works. Suspend only blocks input. Pause stops
    // everything, like Reset, but keeps the state: Continue resumes from it.
    void Activate();
    void Suspend();
    void Resume();
    void Pause();
    void Continue();
    void Reset();
    bool IsActive() const { return m_active; }
    bool IsInputEnabled() const { return m_inputEnabled; }

    // Called by the framework when things enter or leave a world.
    void RegisterSensor(CZSensor* sensor);
    void UnregisterSensor(CZSensor* sensor);
    void OnBehaviorAdded(CZBehavior* behavior);
    void OnBehaviorRemoved(CZBehavior* behavior);
    void OnObjectAdded(CZObject* object);
    void OnObjectRemoved(CZObject* object);

    // The registered sensors and other entities; null when there are none.
    CZTimeSensor* GetTimeSensor() const { return m_timeSensor; }
    CZBrowserSensor* GetBrowserSensor() const { return m_browserSensor; }
    CZSelectionSensor* GetSelectionSensor() const { return m_selectionSensor; }
    int GetMouseSensorCount() const { return m_mouseSensors.GetCount(); }
    CZBehavior* GetDefaultBehavior() const { return m_defaultBehavior; }
    CZObject* Get3DCursor() const { return m_cursor; }

    // Queues a trigger. The delay is in seconds of the clock, and negative if the trigger is already overdue.
    // The result is valid until the trigger fires.
    CZTriggerInfo* AddDelayedTrigger(CZActionTrigger* trigger, bool activate, float delay);
    bool HasDelayedTriggers() const { return !m_delayedTriggers.empty(); }
    void DropDelayedTriggers();

    // Called once per tick, in this order. Triggers due within a tick fire in the order of their times,
    // however long the tick was.
    void FireDueTriggers();
    void TestSensors();

    // Input. All return whether a sensor consumed the event.
    bool OnMouseButton(const CZInputEvent& event);
    bool OnMouseMove(const CZInputEvent& event, CZEntity* underPointer);
    bool OnWheel(const CZInputEvent& event);
    bool OnKey(const CZInputEvent& event);
    // The releases that sensors wait for, one for each held key.
    std::vector<CZInputEvent> GetAwaitedKeyReleases() const;
    void RefreshCursor();
    void ResetCursor();

    // event is an EZBrowserSensorEvent.
    void NotifyBrowserEvent(int event);

    // Records of the states moved by camera controllers and manipulators.
    void AddManipRecords(CZProcessor* processor);
    void RemoveManipRecords(CZProcessor* processor);
    void OnProcessorChanged(CZProcessor* processor);
    void PruneManipRecords();
    bool HasManipulators() const { return !m_manipRecords.empty(); }
    // Whether a recorded state has moved since its processor was last registered. cameraMoved tells whether
    // one of them is a camera's.
    bool HasManipulatedStateChanged(bool* cameraMoved);
    bool WasMovedByManipulator(const CZEntity* entity);
    // Changes whenever the set of records changes.
    int GetManipulatorState() const { return m_manipulatorState; }

private:
    static constexpr int kButtonCount = 3;

    // The sensors that get their pending end events now.
    struct Release {
        enum { kAll, kDisabled, kOne } which;
        const CZSensor* sensor = nullptr;  // for kOne
        bool Takes(const CZSensor* waiting) const;
        bool Tells(const CZSensor* waiting) const;
    };
    void ReleaseSensors(const Release& release);
    void ReleaseButtons(const Release& release);
    void ReleaseHover(const Release& release);
    void ReleaseKeys(const Release& release);
    void DropDelayedTriggersOf(const CZSensor* sensor);

    // Routing of pointer events. All return whether a sensor fired.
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
    CZMouseSensor* m_cursorSensor = nullptr;  // whose cursor is shown
    std::vector<CZKeyDownInfo> m_keysDown;
    std::multimap<float, CZTriggerInfo> m_delayedTriggers;  // by their time on the clock
    std::vector<std::unique_ptr<CZKSManipRecord>> m_manipRecords;
    int m_manipulatorState = 0;
};

// Receives the user's input for a framework.
//
// Translates window messages into input events and passes them on: to the event dispatcher in interactive
// mode, to an outside input host in timeline mode. It also tracks the entity under the pointer, notices
// buttons released outside the window, and delivers the events that a scene queues for actions that run over
// time.
#pragma once

#include <map>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "entity/entity_addr.h"
#include "entity/universe_event_handler.h"
#include "platform/types.h"

class CZEntity;
class CZEventDispatcher;
class CZFramework;
class CZInputEvent;
class CZKeyboardState;
class CZMouseState;
class CZViewer3D;

// Receives the input of a framework in timeline mode. The control has none.
class IZInputHost {
public:
    virtual bool OnButton(const CZInputEvent& event) = 0;
    virtual bool OnWheel(const CZInputEvent& event) = 0;
    virtual bool OnHover(const CZInputEvent& notice, CZEntity* entity) = 0;
    virtual void OnPointerMove() = 0;

protected:
    ~IZInputHost() = default;
};

class CZInputHandler {
public:
    CZInputHandler();
    ~CZInputHandler();
    CZInputHandler(const CZInputHandler&) = delete;
    CZInputHandler& operator=(const CZInputHandler&) = delete;

    void Init(CZFramework* framework, IZInputHost* host);
    void Reset();

    // Messages of the control's window are first translated, then handled. Both functions return false for
    // input that the scene doesn't use.
    bool TranslateMessage(UINT message, WPARAM wParam, LPARAM lParam, CZInputEvent* event);
    bool HandleEvent(const CZInputEvent& event);

    // Called by the frame loop.
    void ReleaseLostButtons();
    void ReleaseLostKeys();
    void RefreshHover();
    void DeliverUniverseEvents();
    // Whether a button is held whose press the scene has handled.
    bool IsHoldingPointer() const { return m_leftHeld || m_rightHeld || m_middleHeld; }

    void AddUniverseEventInfo(CZEntity* entity);
    void AddUniverseEventHandler(IZUniverseEventHandler* handler, const CZEntity* entity = nullptr);
    void RemoveUniverseEventHandler(IZUniverseEventHandler* handler);
    void ClearUniverseEvents();
    void NotifyHandlersReset();

    // Without notify, the object under the pointer isn't told that the pointer has left it.
    void EndHover(bool notify, int modifiers);
    CZEntity* GetHoveredEntity() const;
    // Makes the next hover refresh end the hover.
    void NoteCameraSwitched() { m_cameraSwitched = true; }

    bool IsInteractive() const { return m_interactive; }
    bool IsTimelineMode() const { return m_timeline; }
    void EnterTimelineMode();
    void LeaveTimelineMode();
    void EnterInteractiveMode();
    void LeaveInteractiveMode();

private:
    struct UniverseEventInfo;
    // Identifies a handler: the entity whose events it receives (only compared; null for all entities), and a
    // running number.
    using UniverseEventPlace = std::pair<const CZEntity*, unsigned>;
    void NotifyHandlers(const CZEntity* place, const CZEntityAddr& entity);

    CZViewer3D* GetActiveViewer() const;
    int GetPointerModifiers(WPARAM keys) const;
    void ReleaseLostButton(int button, bool held, bool down);
    void FinishMove();
    void SetCapture(bool capture);
    void NotifyHover(bool enter, CZEntity* entity, int modifiers);
    bool RouteButton(const CZInputEvent& event);
    bool RouteKey(const CZInputEvent& event);
    bool RouteWheel(const CZInputEvent& event);
    void RouteHover(const CZInputEvent& notice, CZEntity* entity);
    bool* GetHeldFlag(int button);

    CZFramework* m_framework = nullptr;
    CZEventDispatcher* m_dispatcher = nullptr;
    CZMouseState* m_mouse = nullptr;
    CZKeyboardState* m_keyboard = nullptr;
    IZInputHost* m_host = nullptr;
    std::map<UniverseEventPlace, IZUniverseEventHandler*> m_listeners;
    std::unordered_map<IZUniverseEventHandler*, UniverseEventPlace> m_listenerPlaces;
    unsigned m_listenerNumber = 0;
    std::vector<std::unique_ptr<UniverseEventInfo>> m_events;
    bool m_interactive = false;
    bool m_timeline = false;
    bool m_leftHeld = false;
    bool m_rightHeld = false;
    bool m_middleHeld = false;
    std::vector<int> m_lostKeys;  // released while events were dropped
    bool m_focusLost = false;     // keys may have been released in another window
    CZEntityAddr m_hovered;
    bool m_pointerInside = false;
    bool m_overTarget = false;
    bool m_cameraSwitched = false;
};

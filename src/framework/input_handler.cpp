/*
 * Turns window messages into input events and sends them to the host's timeline or to the scene's
 * event dispatcher. TranslateMessage updates the shared mouse state and fills an event;
 * HandleEvent passes it to a Route method, which for buttons and the wheel asks the host first in
 * timeline mode. RefreshHover and the ReleaseLost methods make up for changes that no message
 * reported. Universe events are queued and reach their handlers in DeliverUniverseEvents. Init
 * must come first, and after Reset events are ignored.
 */
#include "framework/input_handler.h"

#include <algorithm>
#include <climits>
#include <iterator>

#include "behavior/event_dispatcher.h"
#include "core/rect.h"
#include "entity/input_event.h"
#include "entity/mouse_state.h"
#include "entity/page_host.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "platform/window.h"
#include "scene/object.h"

namespace {

constexpr int kPickMode = 1;
constexpr int kPickSize = 4;  // pixels around the pointer

}  // namespace

// An entity that the scene reports; detached when the entity is deleted.
struct CZInputHandler::UniverseEventInfo {
    explicit UniverseEventInfo(CZEntity* entity) : entity(entity), classId(entity->GetTypeId()) {}
    CZEntityAddr entity;
    int classId;
};

// Defined here because the header only declares UniverseEventInfo, and destroying the unique_ptrs
// in m_events needs the whole type.
CZInputHandler::CZInputHandler() = default;
CZInputHandler::~CZInputHandler() = default;

// The dispatcher and the mouse and keyboard states are fetched once and kept, so the framework
// must already have them. The host may be null; timeline mode can then not be entered.
void CZInputHandler::Init(CZFramework* framework, IZInputHost* host) {
    m_framework = framework;
    m_dispatcher = framework->GetEventDispatcher();
    m_host = host;
    m_mouse = framework->GetMouseState();
    m_keyboard = framework->GetKeyboardState();
    m_interactive = true;
    m_timeline = false;
}

void CZInputHandler::Reset() {
    m_hovered.Detach();
    m_framework = nullptr;
    m_dispatcher = nullptr;
    m_host = nullptr;
    m_mouse = nullptr;
    m_keyboard = nullptr;
    m_leftHeld = m_rightHeld = m_middleHeld = false;
    m_interactive = m_timeline = false;
    m_pointerInside = m_overTarget = m_cameraSwitched = false;
}

CZViewer3D* CZInputHandler::GetActiveViewer() const {
    const CZViewerSet* viewers = m_framework ? m_framework->GetViewerSet() : nullptr;
    return viewers ? viewers->GetActiveViewer() : nullptr;
}

// ---- From messages to events

int CZInputHandler::GetPointerModifiers(WPARAM keys) const {
    // Mouse messages carry Control and Shift in their key flags but not Alt, so Alt is read from
    // the keyboard.
    int modifiers = ZGetModifierKeys() & kZModifierAlt;
    if (keys & MK_CONTROL) modifiers |= kZModifierControl;
    if (keys & MK_SHIFT) modifiers |= kZModifierShift;
    return modifiers;
}

bool CZInputHandler::TranslateMessage(UINT message, WPARAM wParam, LPARAM lParam, CZInputEvent* event) {
    event->Clear();
    const CZViewer3D* viewer = GetActiveViewer();
    if (!viewer || !viewer->GetOwner() || !m_mouse || !m_keyboard) return false;
    CZRect client;
    viewer->GetOwner()->GetClientRect(&client);

    // Positions are signed: the pointer may be dragged out of the window on any side.
    const auto storePosition = [&] {
        m_mouse->SetPosition({GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)}, &client);
    };
    const auto translateButton = [&](int button, bool* state, bool down, bool doubleClick) {
        storePosition();
        *state = down;
        event->SetButton(button, down, doubleClick, GetPointerModifiers(wParam), m_mouse->GetPosition(), 0);
        return true;
    };

    switch (message) {
        case WM_SETCURSOR:
            event->SetCursorQuery(false, 0, m_mouse->GetPosition(), 0);
            return true;
        case WM_KILLFOCUS:
            // Gives no event. The flag makes the next ReleaseLostKeys release every key that the
            // dispatcher still waits for, as their releases now go to another window.
            m_focusLost = true;
            return false;
        case WM_KEYDOWN:
            return event->SetKeyFromVirtualKey(int(wParam), true, (lParam & kZKeyWasDown) != 0, 0);
        case WM_KEYUP:
            return event->SetKeyFromVirtualKey(int(wParam), false, false, 0);
        case WM_MOUSEMOVE:
            storePosition();
            // The button flags are taken from every move, so a release outside the window shows
            // here once the pointer returns. ReleaseLostButtons compares them with the held flags.
            m_mouse->leftDown = (wParam & MK_LBUTTON) != 0;
            m_mouse->middleDown = (wParam & MK_MBUTTON) != 0;
            m_mouse->rightDown = (wParam & MK_RBUTTON) != 0;
            event->SetMove(GetPointerModifiers(wParam), m_mouse->GetPosition(), 0);
            return true;

        case WM_LBUTTONDOWN:
        case WM_LBUTTONUP:
        case WM_LBUTTONDBLCLK:
            // Windows sends the double-click message in place of the second press, so anything but
            // the up message counts as down.
            return translateButton(kZButtonLeft, &m_mouse->leftDown, message != WM_LBUTTONUP,
                                   message == WM_LBUTTONDBLCLK);
        case WM_RBUTTONDOWN:
        case WM_RBUTTONUP:
        case WM_RBUTTONDBLCLK:
            return translateButton(kZButtonRight, &m_mouse->rightDown, message != WM_RBUTTONUP,
                                   message == WM_RBUTTONDBLCLK);
        case WM_MBUTTONDOWN:
        case WM_MBUTTONUP:
        case WM_MBUTTONDBLCLK:
            return translateButton(kZButtonMiddle, &m_mouse->middleDown, message != WM_MBUTTONUP,
                                   message == WM_MBUTTONDBLCLK);

        case WM_MOUSEWHEEL: {
            // Wheel messages give the position on the screen. For a windowless control it is converted
            // already.
            POINT point = {GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
            if (viewer->GetWindow()) ScreenToClient(viewer->GetWindow(), &point);
            m_mouse->SetPosition(point, &client);
            // The upper word is signed. One notch towards the user is -120, stored as 0xFF88;
            // unsigned it would read as 65416, but as int16_t it gives -120 / 120 = -1.
            event->SetWheel(float(int16_t(HIWORD(wParam))) / WHEEL_DELTA, GetPointerModifiers(LOWORD(wParam)),
                            m_mouse->GetPosition(), 0);
            return true;
        }
        default:
            return false;
    }
}

// ---- Routing events

bool CZInputHandler::HandleEvent(const CZInputEvent& event) {
    if (!m_framework || !m_mouse || !m_keyboard || m_framework->IsPassive()) return false;
    if (m_framework->IsDownloadInProgress()) {
        // Input is dropped during a download, but a key release is remembered, or the scene would
        // take the key as still held. ReleaseLostKeys sends it before the next press.
        if (event.kind == kZInputKey && !event.IsKeyDown()) m_lostKeys.push_back(event.code);
        return false;
    }
    if (m_interactive && !m_dispatcher->IsInputEnabled()) return false;

    // The event's effects may include the end of the framework.
    const CZFramework::CallScope call(m_framework);
    switch (event.kind) {
        case kZInputButton: {
            // The button is already held, so its release was lost: send one first.
            const bool* held = GetHeldFlag(event.code);
            // Say left was pressed, let go unseen and pressed again: held is still true, so a
            // release is routed and then the press. RouteButton clears the flag on that release.
            if (event.IsButtonDown() && held && *held) {
                CZInputEvent release;
                release.SetButtonAt(event.code, false, false, event.modifiers, event.x, event.y, 0);
                RouteButton(release);
            } else {
                FinishMove();
            }
            return RouteButton(event);
        }
        case kZInputMove:
            if (m_timeline && m_host)
                m_host->OnPointerMove();
            else if (m_interactive)
                m_mouse->ApplyCursor(true);
            // Answers from the last RefreshHover; a move does no pick of its own.
            return m_overTarget;
        case kZInputWheel:
            return RouteWheel(event);
        case kZInputKey:
            if (!m_interactive && event.IsKeyDown() && (event.modifiers & kZModifierRepeat)) return false;
            FinishMove();
            // A new press must come after the lost release of the last one.
            if (event.IsKeyDown()) ReleaseLostKeys();
            return RouteKey(event);
        default:
            return false;
    }
}

// Dragged objects follow the pointer only in ticks. Before an event ends the drag or starts something else,
// move them to where the pointer is now.
void CZInputHandler::FinishMove() {
    if (!m_interactive) return;
    CZUpdateScheduler* scheduler = m_framework->GetUpdateScheduler();
    if (m_dispatcher->HasManipulators()) scheduler->RequestUpdate();
    scheduler->FinishUpdate();
}

bool* CZInputHandler::GetHeldFlag(int button) {
    switch (button) {
        case kZButtonLeft:
            return &m_leftHeld;
        case kZButtonMiddle:
            return &m_middleHeld;
        case kZButtonRight:
            return &m_rightHeld;
        default:
            return nullptr;
    }
}

void CZInputHandler::SetCapture(bool capture) {
    const CZViewer3D* viewer = GetActiveViewer();
    if (viewer && viewer->GetOwner()) viewer->GetOwner()->SetMouseCapture(capture);
}

bool CZInputHandler::RouteButton(const CZInputEvent& event) {
    bool* held = GetHeldFlag(event.code);
    const bool isPress = event.action == kZInputDown;
    if (isPress) {
        m_framework->GetWebIntegration()->RequestFocus(true);
    } else {
        // Cleared before IsHoldingPointer is asked, so that this button no longer counts when the
        // capture is to end.
        if (held) *held = false;
        if (!IsHoldingPointer()) SetCapture(false);
    }

    bool handled = m_timeline && m_host && m_host->OnButton(event);
    if (!handled && m_interactive) handled = m_dispatcher->OnMouseButton(event);
    if (isPress && handled) {
        // Only a press that was handled captures the mouse and is marked as held, so an ignored
        // press does not lead to a made-up release later.
        SetCapture(true);
        if (held) *held = true;
    }
    return handled;
}

bool CZInputHandler::RouteKey(const CZInputEvent& event) {
    return m_interactive && m_dispatcher->OnKey(event);
}

bool CZInputHandler::RouteWheel(const CZInputEvent& event) {
    if (m_timeline && m_host && m_host->OnWheel(event)) return true;
    return m_interactive && m_dispatcher->OnWheel(event);
}

void CZInputHandler::RouteHover(const CZInputEvent& notice, CZEntity* entity) {
    if (m_timeline && m_host && m_host->OnHover(notice, entity)) return;
    if (m_interactive) m_dispatcher->OnMouseMove(notice, entity);
}

// Handles buttons that were released outside the window.
void CZInputHandler::ReleaseLostButtons() {
    if (!m_keyboard || !m_mouse) return;
    ReleaseLostButton(kZButtonLeft, m_leftHeld, m_mouse->leftDown);
    ReleaseLostButton(kZButtonRight, m_rightHeld, m_mouse->rightDown);
    ReleaseLostButton(kZButtonMiddle, m_middleHeld, m_mouse->middleDown);
}

void CZInputHandler::ReleaseLostButton(int button, bool held, bool down) {
    // A release is owed when a handled press set held but the mouse state shows the button up.
    // RouteButton clears the held flag, so it is sent once.
    if (!held || down) return;
    CZInputEvent release;
    release.SetButton(button, false, false, ZGetModifierKeys(), m_mouse->GetPosition(), 0);
    RouteButton(release);
}

// Without its release, a key would stay held for the scene.
void CZInputHandler::ReleaseLostKeys() {
    // Both records are emptied before any release is routed, so keys lost while the scene reacts
    // are kept for the next call.
    const std::vector<int> lost = std::exchange(m_lostKeys, {});
    const bool all = std::exchange(m_focusLost, false);
    if (!m_dispatcher || (lost.empty() && !all)) return;
    // Goes by the dispatcher's list, not by the lost codes: a code it does not wait for is
    // skipped, and one recorded twice gives no second release.
    for (const CZInputEvent& release : m_dispatcher->GetAwaitedKeyReleases())
        if (all || std::find(lost.begin(), lost.end(), release.code) != lost.end()) RouteKey(release);
}

// ---- Hover

CZEntity* CZInputHandler::GetHoveredEntity() const {
    return m_hovered.GetEntity();
}

void CZInputHandler::RefreshHover() {
    if (!m_mouse) return;
    const int modifiers = ZGetModifierKeys();
    // Done before the tests of the viewer, so the old hover ends after a camera switch even if no
    // picking is possible now.
    if (m_cameraSwitched) EndHover(true, modifiers);
    m_cameraSwitched = false;

    CZViewer3D* viewer = GetActiveViewer();
    if (!viewer || !viewer->IsReadyToDraw() || !viewer->GetOwner()) return;
    // While a button is down the hovered entity stays as it was, so that dragging across other
    // entities does not change it.
    if (m_mouse->leftDown || m_mouse->middleDown || m_mouse->rightDown) return;

    // Find the entity under the pointer. Picking costs a frame, so do it only if there are sensors for it.
    const bool wasInside = m_pointerInside;
    m_pointerInside = viewer->GetOwner()->IsMouseInside();
    CZEntity* picked = nullptr;
    if (m_pointerInside) {
        if (!wasInside) m_dispatcher->RefreshCursor();
        if (m_dispatcher->GetMouseSensorCount() > 0) {
            viewer->Pick(kPickMode, m_mouse->x, m_mouse->y, kPickSize, kPickSize);
            picked = viewer->GetPickedObject();
        }
    }
    m_overTarget = picked != nullptr;

    // Notify the entity that the pointer left, then the one it entered. The first notification may delete the
    // second entity.
    if (picked != m_hovered.GetEntity()) {
        // m_hovered is replaced before the notices go out, so a handler that asks for the hovered
        // entity gets the new one. Both are read through CZEntityAddr, which is detached when its
        // entity is deleted, and NotifyHover skips null.
        const CZEntityAddr previous(m_hovered.GetEntity());
        m_hovered.SetEntity(picked);
        NotifyHover(false, previous.GetEntity(), modifiers);
        NotifyHover(true, m_hovered.GetEntity(), modifiers);
    }
    if (wasInside && !m_pointerInside) m_dispatcher->ResetCursor();
}

void CZInputHandler::NotifyHover(bool enter, CZEntity* entity, int modifiers) {
    if (!entity || !m_mouse) return;
    CZInputEvent notice;
    notice.SetCursorQuery(enter, modifiers, m_mouse->GetPosition(), 0);
    RouteHover(notice, entity);
}

void CZInputHandler::EndHover(bool notify, int modifiers) {
    if (notify) NotifyHover(false, m_hovered.GetEntity(), modifiers);
    m_hovered.Detach();
    m_overTarget = false;
    // Tested before m_pointerInside is cleared. The cleared flag then makes the next RefreshHover
    // treat the pointer as newly arrived and refresh the cursor.
    if (notify && m_pointerInside) m_dispatcher->ResetCursor();
    m_pointerInside = false;
}

// ---- Universe events

void CZInputHandler::AddUniverseEventInfo(CZEntity* entity) {
    m_events.push_back(std::make_unique<UniverseEventInfo>(entity));
}

void CZInputHandler::AddUniverseEventHandler(IZUniverseEventHandler* handler, const CZEntity* entity) {
    const auto present = m_listenerPlaces.find(handler);
    // Registering again for the same entity changes nothing, not even the order. For another
    // entity the handler moves there with a new number and so counts as the latest. A null entity
    // means the events of every entity.
    if (present != m_listenerPlaces.end() && present->second.first == entity) return;
    RemoveUniverseEventHandler(handler);
    const UniverseEventPlace place(entity, m_listenerNumber++);
    m_listeners[place] = handler;
    m_listenerPlaces[handler] = place;
}

void CZInputHandler::RemoveUniverseEventHandler(IZUniverseEventHandler* handler) {
    const auto present = m_listenerPlaces.find(handler);
    if (present == m_listenerPlaces.end()) return;
    m_listeners.erase(present->second);
    m_listenerPlaces.erase(present);
}

void CZInputHandler::DeliverUniverseEvents() {
    // A handler may queue more events, unregister itself, or delete the entity.
    for (size_t i = 0; i < m_events.size(); ++i) {
        // Moved out, so the info stays alive if a handler makes m_events grow or clears it. A
        // delivery started by a handler finds null for the entries already taken.
        const std::unique_ptr<UniverseEventInfo> info = std::move(m_events[i]);
        if (!info) continue;
        NotifyHandlers(info->entity.GetEntity(), info->entity);
        NotifyHandlers(nullptr, info->entity);
    }
    m_events.clear();
}

// Handlers are notified in reverse order of registration.
void CZInputHandler::NotifyHandlers(const CZEntity* place, const CZEntityAddr& entity) {
    // The map is sorted by entity and then by number, so this is just past the newest handler of
    // the place. With numbers 3 and 7 the walk calls 7, then 3.
    auto end = m_listeners.upper_bound({place, UINT_MAX});
    while (entity.GetEntity() && end != m_listeners.begin()) {
        const auto [next, handler] = *std::prev(end);
        if (next.first != place) return;
        handler->OnUniverseEvent(entity.GetEntity());
        // The handler may have erased its own entry, so the position is found again from the
        // copied key. A handler added meanwhile has a higher number and waits for the next event.
        end = m_listeners.lower_bound(next);
    }
}

void CZInputHandler::ClearUniverseEvents() {
    m_events.clear();
    NotifyHandlersReset();
}

void CZInputHandler::NotifyHandlersReset() {
    // If a handler unregistered itself, start over.
    for (auto next = m_listeners.begin(); next != m_listeners.end();) {
        const size_t count = m_listeners.size();
        // Copied, because the entry may be gone after the call. Starting over tells the remaining
        // handlers again, so they must accept null more than once.
        const UniverseEventPlace place = next->first;
        next->second->OnUniverseEvent(nullptr);
        next = m_listeners.size() < count ? m_listeners.begin() : m_listeners.upper_bound(place);
    }
}

// ---- Input modes. Entering one leaves the other, and the reverse

void CZInputHandler::EnterTimelineMode() {
    if (!m_host || m_timeline) return;
    // Set before the call, as LeaveInteractiveMode calls back here; the set flag ends that
    // recursion.
    m_timeline = true;
    LeaveInteractiveMode();
}

void CZInputHandler::LeaveInteractiveMode() {
    if (!m_dispatcher || !m_interactive) return;
    // The leave notice and the waiting events go out while m_interactive is still true, or
    // RouteHover would not pass the notice to the dispatcher.
    EndHover(true, 0);
    DeliverUniverseEvents();
    NotifyHandlersReset();
    m_interactive = false;
    // Without a host this does nothing, and neither mode is then active.
    EnterTimelineMode();
}

void CZInputHandler::EnterInteractiveMode() {
    if (!m_dispatcher || m_interactive) return;
    DeliverUniverseEvents();
    NotifyHandlersReset();
    m_dispatcher->DropDelayedTriggers();
    m_interactive = true;
    LeaveTimelineMode();
    m_pointerInside = m_overTarget = false;
}

void CZInputHandler::LeaveTimelineMode() {
    if (!m_host || !m_timeline) return;
    // Cleared first for the same reason as in EnterTimelineMode: EnterInteractiveMode calls back
    // and must find this mode already left.
    m_timeline = false;
    EnterInteractiveMode();
}

// Finds the sensors that should receive an input event.
#include <algorithm>

#include "behavior/event_dispatcher.h"
#include "behavior/input_sensors.h"
#include "behavior/selection_sensor.h"
#include "entity/growing_list.h"
#include "entity/input_event.h"
#include "entity/load_host.h"
#include "scene/composite_object.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {

constexpr int kNoCursor = 0;

CZMouseSensor* AsSensor(const CZEntityAddr& reference) {
    return static_cast<CZMouseSensor*>(reference.GetEntity());
}

// Calls visit for each enabled sensor. Its actions can call the page, which can delete sensors and the entity
// that lists them.
template <class Visit>
void ForEnabledSensors(CZIOEntity* entity, const Visit& visit) {
    const CZEntityAddr owner(entity);
    const CZSensorPtrFArray& sensors = entity->GetMouseSensors();
    for (int i = 0; owner.GetEntity() && i < sensors.GetCount();) {
        auto* sensor = static_cast<CZMouseSensor*>(sensors[i]);
        if (sensor->IsEnabled()) visit(sensor);
        if (owner.GetEntity() && i < sensors.GetCount() && sensors[i] == sensor) i++;
    }
}

}  // namespace

// Viewers show the current world.
CZIOEntity* CZEventDispatcher::GetShownWorld() const {
    return m_view && m_view->IsShown() ? m_framework->GetUniverse()->GetCurrentWorld() : nullptr;
}

// ---- Sensors

bool CZEventDispatcher::IsPressed(const CZMouseSensor* sensor, const CZInputEvent& event) const {
    if (event.kind != kZInputButton || event.code < 0 || event.code >= kButtonCount) return false;
    return ZFindFromEnd(m_pressed[event.code], sensor) >= 0;
}

// Offers a pointer event to one sensor. A sensor that fires for a press or the start of a hover is recorded
// for its end. If it has already received that end, it is skipped.
bool CZEventDispatcher::TestPointer(CZMouseSensor* sensor, const CZInputEvent& event) {
    if (event.kind == kZInputWheel) return sensor->TestWheel(event);

    const CZEntityAddr alive(sensor);
    if (event.kind == kZInputMove) {
        const bool fired = sensor->TestHover(event);
        if (fired && event.IsHoverStart() && alive.GetEntity()) ZAppendOnce(&m_hovered, sensor);
        return fired;
    }
    if (!event.IsButtonDown() && IsPressed(sensor, event)) return false;
    const bool fired = sensor->TestButton(event);
    if (fired && event.IsButtonDown() && alive.GetEntity()) ZAppendOnce(&m_pressed[event.code], sensor);
    return fired;
}

bool CZEventDispatcher::TestWorldSensors(EZWorldSensors which, const CZInputEvent& event) {
    CZIOEntity* world = GetShownWorld();
    bool fired = false;
    if (!world) return fired;
    ForEnabledSensors(world, [&](CZMouseSensor* sensor) {
        if (sensor->IsBeforePick() == (which == kBeforePick) && TestPointer(sensor, event)) fired = true;
    });
    return fired;
}

// Tests the sensors of one entity. cursorSensor becomes the first with a cursor, preferably not the arrow.
bool CZEventDispatcher::TestEntitySensors(CZIOEntity* entity, const CZInputEvent& event,
                                          CZEntityAddr* cursorSensor) {
    const bool isWorld = entity == GetShownWorld();
    bool fired = false;
    ForEnabledSensors(entity, [&](CZMouseSensor* sensor) {
        // These sensors have already received the click.
        if (isWorld && sensor->IsBeforePick() && event.kind != kZInputMove) return;

        const CZEntityAddr alive(sensor);
        if (TestPointer(sensor, event))
            fired = true;
        else if (event.kind == kZInputWheel)
            fired = false;  // for the wheel, the last sensor decides
        if (!cursorSensor || !alive.GetEntity()) return;
        if (event.kind == kZInputMove && !event.IsHoverStart()) return;
        const CZMouseSensor* candidate = AsSensor(*cursorSensor);
        if ((!candidate || candidate->GetCursorKind() == kZCursorArrow) &&
            sensor->GetCursorKind() != kNoCursor)
            cursorSensor->SetEntity(sensor);
    });
    return fired;
}

bool CZEventDispatcher::TestPickedAndParents(CZEntity* picked, const CZInputEvent& event,
                                             CZEntityAddr* cursorSensor) {
    if (!picked || !picked->IsKindOf(kZClassIOEntity)) return false;
    CZEntityAddr current(picked);
    while (current.GetEntity()) {
        if (TestEntitySensors(static_cast<CZIOEntity*>(current.GetEntity()), event, cursorSensor))
            return true;
        CZEntity* entity = current.GetEntity();
        if (!entity || !entity->IsObject()) return false;
        current.SetEntity(static_cast<CZObject*>(entity)->GetParent());
    }
    return false;
}

// ---- The picked object

bool CZEventDispatcher::RouteToPicked(const CZInputEvent& event) {
    // Objects receive no events while a rubber band is being drawn.
    if (!m_view->IsShown() || (m_selectionSensor && m_selectionSensor->IsDragging())) return false;

    const CZEntityAddr picked(m_view->PickObject(int(event.x), int(event.y)));
    bool consumed = TestPickedAndParents(picked.GetEntity(), event, nullptr);
    const bool selected = event.IsButtonDown() && OfferSelection(event, picked.GetEntity());

    // Objects in the selection also trigger the sensors of the selection.
    CZObject* group = nullptr;
    CZSelectionInfo* selection = m_selectionSensor ? m_selectionSensor->GetSelection() : nullptr;
    if (picked.GetEntity() && selection && !m_selectionSensor->IsDragging() &&
        ZFindSelectedMacroObject(static_cast<CZObject*>(picked.GetEntity()), &group)) {
        CZEntityAddr cursorSensor;
        const bool wantsCursor = event.kind == kZInputButton;
        if (TestEntitySensors(selection, event, wantsCursor ? &cursorSensor : nullptr)) {
            consumed = true;
            if (selected && AsSensor(cursorSensor)) ShowCursorOf(AsSensor(cursorSensor));
        }
    }
    return consumed || selected;
}

// Offers a press to the selection sensor, and redraws the selection.
bool CZEventDispatcher::OfferSelection(const CZInputEvent& event, CZEntity* picked) {
    if (!m_selectionSensor || !m_selectionSensor->IsEnabled()) return false;
    // A press on nothing may clear the selection and still be passed on.
    const bool isTaken = m_selectionSensor->OnButtonDown(event, picked);
    m_view->RequestRedraw();
    if (isTaken && m_selectionSensor && m_selectionSensor->IsDragging()) m_view->SetPointerHeld(true);
    return isTaken;
}

bool CZEventDispatcher::EndSelectionDrag(const CZInputEvent& event) {
    int x = 0, y = 0, width = 0, height = 0;
    const bool hasBand = m_selectionSensor->GetDragRect(event, &x, &y, &width, &height);
    const CZEntityPtrFArray* picked = hasBand ? m_view->PickAll(x, y, width, height) : nullptr;
    const bool consumed = m_selectionSensor->OnButtonUp(event, picked);
    if (consumed) m_view->RequestRedraw();
    if (!m_selectionSensor || !m_selectionSensor->IsDragging()) m_view->SetPointerHeld(false);
    return consumed;
}

// ---- Buttons

bool CZEventDispatcher::OnMouseButton(const CZInputEvent& event) {
    if (!m_inputEnabled || event.code < 0 || event.code >= kButtonCount) return false;
    return event.IsButtonDown() ? RouteInTurn(event) : RouteRelease(event);
}

// Sensors before the pick receive every event. The others are asked in turn until one of them consumes it;
// they are skipped if it is already consumed.
bool CZEventDispatcher::RouteInTurn(const CZInputEvent& event, bool isConsumed) {
    bool early = m_viewBeforePick && m_viewBeforePick->IsEnabled() && TestPointer(m_viewBeforePick, event);
    if (TestWorldSensors(kBeforePick, event)) early = true;

    if (isConsumed || RouteToPicked(event)) return true;
    if (TestWorldSensors(kAfterPick, event)) return true;
    if (m_viewAfterPick && m_viewAfterPick->IsEnabled() && TestPointer(m_viewAfterPick, event)) return true;
    return early;
}

bool CZEventDispatcher::RouteRelease(const CZInputEvent& event) {
    // First the sensors that received the press, wherever the pointer is now.
    bool consumed = false;
    ZForEach(m_pressed[event.code], [&](CZMouseSensor* sensor) {
        if (sensor->IsEnabled() && sensor->TestButton(event)) consumed = true;
    });
    if (event.code == kZButtonLeft && m_selectionSensor && m_selectionSensor->IsDragging() &&
        EndSelectionDrag(event))
        consumed = true;

    // Then the others, in the same order as for a press.
    consumed = RouteInTurn(event, consumed);
    m_pressed[event.code].RemoveAll();
    return consumed;
}

// ---- Wheel

// The wheel works even while input is blocked.
bool CZEventDispatcher::OnWheel(const CZInputEvent& event) {
    return RouteInTurn(event);
}

// ---- Hover

bool CZEventDispatcher::OnMouseMove(const CZInputEvent& event, CZEntity* underPointer) {
    if (!m_inputEnabled) return false;
    const CZEntityAddr under(underPointer);
    const bool over = event.IsHoverStart();
    bool fired = false;

    // Sensors that saw the pointer enter also see it leave.
    if (!over) {
        while (m_hovered.GetCount()) {
            CZMouseSensor* sensor = m_hovered[0];
            m_hovered.RemoveAt(0);
            if (sensor->IsEnabled() && sensor->TestHover(event)) fired = true;
        }
    }

    // Ask the entity and its parents, then the selection.
    CZEntityAddr cursorSensor;
    if (!fired) fired = TestPickedAndParents(under.GetEntity(), event, &cursorSensor);
    CZSelectionInfo* selection = m_selectionSensor ? m_selectionSensor->GetSelection() : nullptr;
    if (!fired && under.GetEntity() && selection && !m_selectionSensor->IsDragging() &&
        ZFindSelectableMacroObject(under.GetEntity()))
        fired = TestEntitySensors(selection, event, &cursorSensor);

    if (over && AsSensor(cursorSensor))
        ShowCursorOf(AsSensor(cursorSensor));
    else if (m_cursorSensor)
        RestoreCursor();
    return fired;
}

// ---- Keys

bool CZEventDispatcher::OnKey(const CZInputEvent& event) {
    if (!m_inputEnabled) return false;
    bool fired = false;

    // A sensor that received a key's press also gets its release, whatever modifiers are held now.
    if (!event.IsKeyDown()) {
        for (size_t i = 0; i < m_keysDown.size();) {
            const CZKeyDownInfo key = m_keysDown[i];
            if (key.keyCode != event.code) {
                i++;
                continue;
            }
            m_keysDown.erase(m_keysDown.begin() + ptrdiff_t(i));
            if (key.sensor->IsEnabled() && key.sensor->TestKey(event)) fired = true;
        }
        if (fired) return true;
    }

    for (int i = 0; i < m_keyboardSensors.GetCount();) {
        CZKeyboardSensor* sensor = m_keyboardSensors[i];
        const bool sensorFired = sensor->IsEnabled() && sensor->TestKey(event);
        if (sensorFired) fired = true;
        if (i >= m_keyboardSensors.GetCount() || m_keyboardSensors[i] != sensor) continue;
        // A held key repeats its press, but is released only once.
        const auto isSame = [&](const CZKeyDownInfo& key) {
            return key.sensor == sensor && key.keyCode == event.code;
        };
        if (sensorFired && event.IsKeyDown() && std::none_of(m_keysDown.begin(), m_keysDown.end(), isSame))
            m_keysDown.push_back({sensor, event.code, event.modifiers});
        i++;
    }
    return fired;
}

std::vector<CZInputEvent> CZEventDispatcher::GetAwaitedKeyReleases() const {
    std::vector<CZInputEvent> releases;
    for (const CZKeyDownInfo& key : m_keysDown) {
        const auto isSame = [&key](const CZInputEvent& known) { return known.code == key.keyCode; };
        if (std::any_of(releases.begin(), releases.end(), isSame)) continue;
        CZInputEvent& release = releases.emplace_back();
        release.SetKey(key.keyCode, false, 0);
        release.modifiers = key.modifiers;  // needed to recognise digits of the keypad
    }
    return releases;
}

// ---- Cursor

int CZEventDispatcher::ComputeCursorKind() const {
    if (m_selectionSensor && m_selectionSensor->IsEnabled() &&
        m_selectionSensor->GetCursorKind() != kZCursorArrow)
        return m_selectionSensor->GetCursorKind();
    if (const CZIOEntity* world = GetShownWorld()) {
        for (const CZSensor* sensor : world->GetMouseSensors()) {
            const int kind = static_cast<const CZMouseSensor*>(sensor)->GetCursorKind();
            if (sensor->IsEnabled() && kind != kNoCursor && kind != kZCursorArrow) return kind;
        }
    }
    if (m_viewAfterPick && m_viewAfterPick->IsEnabled() && m_viewAfterPick->GetCursorKind() != kNoCursor)
        return m_viewAfterPick->GetCursorKind();
    return kZCursorArrow;
}

void CZEventDispatcher::ShowCursorOf(CZMouseSensor* sensor) {
    m_mouse->SetCursorKind(sensor->GetCursorKind());
    m_cursorSensor = sensor;
}

void CZEventDispatcher::RestoreCursor() {
    m_cursorSensor = nullptr;
    m_mouse->SetCursorKind(ComputeCursorKind());
}

void CZEventDispatcher::RefreshCursor() {
    if (m_inputEnabled) m_mouse->SetCursorKind(ComputeCursorKind());
}

void CZEventDispatcher::ResetCursor() {
    if (m_inputEnabled) m_mouse->SetCursorKind(kZCursorArrow);
}

/*
 * Turns presses and releases of the left button into changes of one shared CZSelectionInfo, and
 * fires an event for each change that had an effect. A press over a selectable object selects it
 * at once; a press elsewhere may clear the selection and records the corner where a rubber band
 * starts. While the band shows, GetDragRect and DrawRubberBand measure it from that corner, and
 * the release resolves the entities passed in to selectable objects. Each change empties the
 * change lists first, alters the selection next and calls FireSelectionEvent last, which judges by
 * those lists what to report.
 */
#include "behavior/selection_sensor.h"

#include <algorithm>
#include <cstdlib>

#include "entity/entity_refs.h"
#include "entity/input_event.h"
#include "render_gl/graph_port.h"
#include "scene/draw_helpers.h"

namespace {

// A band is never thinner than this, so a release at the place of the press still gives a
// rectangle of 4 by 4.
constexpr int kSmallestBand = 4;  // pixels
constexpr int kBandLayer = 3;

}  // namespace

void CZSelectionSensor::Reset() {
    // The link has to go while the pointer is still known.
    if (m_selection) UnlinkFrom(m_selection);
    m_selection = nullptr;
    CZSensor::Reset();
}

void CZSelectionSensor::SetDefaults() {
    m_mode = kZSelectReplace;
    m_cursorKind = kZCursorArrow;
    m_rubberBand = true;
    m_color = CZColor(1, 1, 0, 1);
}

void CZSelectionSensor::SetSelection(CZSelectionInfo* selection) {
    BeginSetUp();
    SetDefaults();
    m_selection = selection;
    LinkTo(selection);
    // The order of the two names must match the numbers in EZSelectionEvent, which
    // FireSelectionEvent passes on.
    AddEvent("OnSelectionChanged");
    AddEvent("OnSelectionCleared");
    m_dragging = false;
}

// ---- Parameters

const CZParamRow* CZSelectionSensor::FindParam(int id) {
    using T = CZSelectionSensor;
    // A mode outside the range is ignored and the former one stays. The cursor kind below works
    // the same way.
    constexpr auto setMode = [](T& self, int mode) {
        if (mode >= kZSelectReplace && mode <= kZSelectAdd) self.m_mode = mode;
    };
    constexpr auto setCursorKind = [](T& self, int kind) {
        if (kind >= kZCursorGrab && kind <= kZCursorArrowSelectPlus) self.m_cursorKind = kind;
    };
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_rubberBand>(kZParamSelectionRubberBand),
        ZParam<&T::m_mode, setMode>(kZParamSelectionMode),
        ZParam<&T::m_cursorKind, setCursorKind>(kZParamSelectionCursor),
        ZParam<&T::m_color>(kZParamSelectionBandColor),
    };
    return ZFindParam<kRows>(id);
}

// ---- Reports

void CZSelectionSensor::FireSelectionEvent() {
    if (!m_selection) return;
    // Both lists are texts, so a zero first character means that nothing was added to them.
    const bool selected = m_selection->GetSelectedMoids()[0];
    const bool unselected = m_selection->GetUnselectedMoids()[0];
    // Cleared needs an empty selection that lost something; clearing an empty one fires nothing.
    // Replacing two objects by a third leaves a count of 1, so that is reported as changed.
    if (m_selection->GetCount() == 0 && unselected)
        FireEvent(kZOnSelectionCleared, true, 0);
    else if (selected || unselected)
        FireEvent(kZOnSelectionChanged, true, 0);
}

void CZSelectionSensor::ClearAndReport() {
    if (!m_selection) return;
    m_selection->ClearChangeLists();
    m_selection->Clear();
    FireSelectionEvent();
}

void CZSelectionSensor::SelectOneAndReport(CZObject* object) {
    if (!m_selection) return;
    m_selection->ClearChangeLists();
    m_selection->SelectObject(object, m_mode);
    FireSelectionEvent();
}

void CZSelectionSensor::SelectManyAndReport(const CZObjectPtrFArray& objects) {
    if (!m_selection) return;
    m_selection->ClearChangeLists();
    m_selection->SelectObjects(objects, m_mode);
    FireSelectionEvent();
}

// ---- The left button

bool CZSelectionSensor::OnButtonDown(const CZInputEvent& event, CZEntity* picked) {
    if (event.code != kZButtonLeft || !IsEnabled()) return false;
    if (ClickSelect(picked)) return true;

    // There is nothing to select here: the click clears the selection and starts a rubber band.
    if (m_mode == kZSelectReplace) ClearAndReport();
    // Without rubber bands the press isn't taken, even if it has just cleared the selection.
    if (!m_rubberBand) return false;
    m_dragging = true;
    m_startX = int16_t(int(event.x));
    m_startY = int16_t(int(event.y));
    return true;
}

// A click on a selected object selects the next group around it.
bool CZSelectionSensor::ClickSelect(CZEntity* picked) {
    CZObject* object = picked ? ZFindNextSelectableMacroObject(picked) : nullptr;
    if (object) SelectOneAndReport(object);
    return object != nullptr;
}

bool CZSelectionSensor::OnButtonUp(const CZInputEvent& event, const CZEntityPtrFArray* picked) {
    if (event.code != kZButtonLeft) return false;
    // Both values depend on m_dragging, so they are read before it is cleared. A sensor that was
    // disabled during the drag still takes the release, but selects nothing.
    const bool wasDragging = m_dragging;
    const bool resolves = ShowsRubberBand();
    m_dragging = false;
    if (resolves) ResolveDrag(picked);
    return wasDragging;
}

// An empty band clears the selection in replace mode only. The press has normally done that
// already, and then no second event follows.
void CZSelectionSensor::ResolveDrag(const CZEntityPtrFArray* picked) {
    CZObjectPtrFArray objects;
    if (picked) ZResolveSelectableObjects(*picked, false, &objects);
    if (objects.GetCount())
        SelectManyAndReport(objects);
    else if (m_mode == kZSelectReplace)
        ClearAndReport();
}

bool CZSelectionSensor::GetDragRect(const CZInputEvent& event, int* centerX, int* centerY, int* width,
                                    int* height) const {
    // Gives the centre and size in pixels, whichever way the user drags. From a start at 100 to an
    // x of 40, the centre is 70 and the width 60.
    if (!ShowsRubberBand()) return false;
    const int x = int(event.x);
    const int y = int(event.y);
    *centerX = (x + m_startX) / 2;
    *centerY = (y + m_startY) / 2;
    *width = std::max(std::abs(x - m_startX), kSmallestBand);
    *height = std::max(std::abs(y - m_startY), kSmallestBand);
    return true;
}

void CZSelectionSensor::DrawRubberBand(IZGraphPort3D* port) const {
    const CZMouseState* mouse = GetFramework()->GetMouseState();
    const int width = port->GetWidth();
    const int height = port->GetHeight();
    // The size check also protects the divisions below from zero.
    if (!ShowsRubberBand() || !mouse || width <= 0 || height <= 0) return;

    const bool lighting = port->IsLighting();
    port->SetLighting(false);

    // From pixels, counted from the top, to normalised device coordinates.
    const auto toDeviceX = [=](int x) { return 2.0f * float(x) / float(width) - 1; };
    // Device y points up while pixels count down: with a height of 600, y = 0 becomes 1 and y =
    // 600 becomes -1.
    const auto toDeviceY = [=](int y) { return 2.0f * float(height - y) / float(height) - 1; };
    ZDrawScreenRect(port, toDeviceX(m_startX), toDeviceY(m_startY), toDeviceX(mouse->x), toDeviceY(mouse->y),
                    kBandLayer, true, false, m_color, m_color);
    // Later drawing finds opaque black as the current colour, and the lighting as it was before.
    port->SetColor4f(0, 0, 0, 1);
    port->SetLighting(lighting);
}

// ---- Record

int CZSelectionSensor::WriteData(CZOStream& stream) {
    const int status = CZSensor::WriteData(stream);
    if (ZFailed(status)) return status;
    // ReadData expects the same order and the same limits, 3 and 20, so change both methods
    // together. A drag in progress isn't stored.
    stream.WriteBoundedValue(3, unsigned(m_mode));
    stream.WriteBoundedValue(20, unsigned(m_cursorKind));
    stream.WriteBool(m_rubberBand);
    return m_color.Write(stream);
}

int CZSelectionSensor::ReadData(CZIStream& stream) {
    int status = CZSensor::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadBoundedValue(3, &m_mode);
    stream.ReadBoundedValue(20, &m_cursorKind);
    stream.ReadBool(&m_rubberBand);
    return m_color.Read(stream);
}

int CZSelectionSensor::WriteRefs(CZOStream& stream) {
    int status = CZSensor::WriteRefs(stream);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_selection);
    return status;
}

int CZSelectionSensor::ReadRefs(CZIStream& stream) {
    int status = CZSensor::ReadRefs(stream);
    // Reading into a local keeps m_selection as it was if the reference can't be read.
    CZSelectionInfo* selection = nullptr;
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassSelectionInfo, &selection);
    if (ZFailed(status)) return status;
    m_selection = selection;
    LinkTo(m_selection);
    return status;
}

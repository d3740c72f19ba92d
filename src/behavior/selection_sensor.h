// Lets the user select macro objects, by a click or by a rubber band around them, and reports every
// change of the selection.
//
// The event dispatcher passes it presses and releases of the left button. Code that changes the selection in
// other ways calls FireSelectionEvent.
#pragma once

#include "core/color.h"
#include "entity/mouse_state.h"
#include "entity/sensor.h"
#include "scene/selection_info.h"

class CZInputEvent;
class IZGraphPort3D;

constexpr int kZParamSelectionRubberBand = 60009000;
constexpr int kZParamSelectionMode = 60009001;
constexpr int kZParamSelectionCursor = 60009002;
constexpr int kZParamSelectionBandColor = 60009003;

enum EZSelectionEvent : int { kZOnSelectionChanged = 0, kZOnSelectionCleared = 1 };

class CZSelectionSensor
    : public CZTabledClass<CZSelectionSensor, CZSensor, kZClassSelectionSensor, kZTagSelectionSensor> {
public:
    void Reset() override;
    bool HasName() const override { return false; }
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetTargetCount() const override { return 1; }
    CZIOEntity* GetTarget(int index) const override { return m_selection; }

    // Initialises a new sensor for the selection of a scene.
    void SetSelection(CZSelectionInfo* selection);
    CZSelectionInfo* GetSelection() const { return m_selection; }
    int GetCursorKind() const { return m_cursorKind; }
    bool IsDragging() const { return m_dragging; }
    // Whether a rubber band is visible: the sensor is enabled, and the user is drawing one.
    bool ShowsRubberBand() const { return IsEnabled() && m_rubberBand && m_dragging; }

    // Reports the changes to the selection since the change texts were last cleared.
    void FireSelectionEvent();
    void ClearAndReport();
    void SelectOneAndReport(CZObject* object);
    void SelectManyAndReport(const CZObjectPtrFArray& objects);

    // Both return whether the sensor took the event. picked and the list may be null.
    bool OnButtonDown(const CZInputEvent& event, CZEntity* picked);
    bool OnButtonUp(const CZInputEvent& event, const CZEntityPtrFArray* picked);
    // The rectangle up to the event's position; false when no band is being drawn.
    bool GetDragRect(const CZInputEvent& event, int* centerX, int* centerY, int* width, int* height) const;
    void DrawRubberBand(IZGraphPort3D* port) const;

private:
    void SetDefaults();
    bool ClickSelect(CZEntity* picked);
    void ResolveDrag(const CZEntityPtrFArray* picked);

    CZSelectionInfo* m_selection = nullptr;
    int m_mode = kZSelectReplace;
    int m_cursorKind = kZCursorArrow;
    bool m_rubberBand = false;
    CZColor m_color{0, 0, 0, 1};
    bool m_dragging = false;
    int16_t m_startX = 0;
    int16_t m_startY = 0;
};

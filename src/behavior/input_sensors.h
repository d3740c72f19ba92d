// Sensors for input from the user and the page: the pointer on an entity or on the view, the keys of one set,
// and the page's downloads.
//
// The event dispatcher decides which of them receive an input event. Each maps it to one of its own events;
// the test functions return whether a trigger fired.
#pragma once

#include "entity/mouse_state.h"
#include "entity/sensor.h"

class CZInputEvent;

constexpr int kZParamMouseCursor = 60004000;
constexpr int kZParamMouseBeforePick = 60004001;

enum EZMouseSensorScope : int {
    kZMouseScopeTarget = 1,
    kZMouseScopeViewBeforePick = 2,
    kZMouseScopeViewAfterPick = 3,
};

enum EZMouseSensorEvent : int {
    kZOnLeftClick = 0,
    kZOnMiddleClick = 1,
    kZOnRightClick = 2,
    kZOnMouseOver = 3,
    kZOnWheelForward = 4,
    kZOnWheelBackward = 5,
};

class CZMouseSensor : public CZTabledClass<CZMouseSensor, CZSensor, kZClassMouseSensor, kZTagMouseSensor> {
public:
    void Reset() override;
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetTargetCount() const override { return m_target ? 1 : 0; }
    CZIOEntity* GetTarget(int index) const override { return index == 0 ? m_target : nullptr; }
    // Removing the last trigger also removes the cursor.
    void RemoveTrigger(CZAction* action, int event) override;
    void ClearTriggers(int event) override;

    // Initialises a new sensor. target is null for the scopes of the whole view.
    void SetTarget(int scope, CZIOEntity* target);
    int GetScope() const { return m_scope; }
    int GetCursorKind() const { return m_cursorKind; }  // an EZCursorKind, 0 for none
    // For sensors of the world: asked before the object under the pointer, not after it.
    bool IsBeforePick() const { return m_beforePick; }

    bool TestButton(const CZInputEvent& event);
    bool TestHover(const CZInputEvent& event);
    bool TestWheel(const CZInputEvent& event);

private:
    CZIOEntity* m_target = nullptr;
    int m_scope = 0;
    int m_cursorKind = kZCursorArrow;
    bool m_beforePick = false;
};

enum EZKeySet : int {
    kZKeySetNone = 0,
    kZKeySetLetters = 1,
    kZKeySetArrows = 2,
    kZKeySetDigits = 3,
    kZKeySetKeypad = 4,
    kZKeySetFunctionKeys = 5,
    kZKeySetSpecialKeys = 6,
};

class CZKeyboardSensor : public CZClassOf<CZSensor, kZClassKeyboardSensor, kZTagKeyboardSensor> {
public:
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetTargetCount() const override { return 0; }
    CZIOEntity* GetTarget(int index) const override { return nullptr; }

    // Initialises a new sensor.
    void SetKeySet(int keySet);
    int GetKeySet() const { return m_keySet; }
    bool TestKey(const CZInputEvent& event);

private:
    int m_keySet = kZKeySetNone;
};

enum EZBrowserSensorEvent : int { kZOnFinalDownload = 0, kZOnInitialDownload = 1 };

class CZBrowserSensor : public CZClassOf<CZSensor, kZClassBrowserSensor, kZTagBrowserSensor> {
public:
    bool HasName() const override { return false; }

    int GetTargetCount() const override { return 0; }
    CZIOEntity* GetTarget(int index) const override { return nullptr; }

    void SetUp();
    bool Fire(int event);
};

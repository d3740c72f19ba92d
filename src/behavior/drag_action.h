// The base of actions that follow the mouse from the press of a button to its release.
#pragma once

#include "behavior/action_kinds.h"

class CZDragAction : public CZAction {
public:
    int DefaultCondition() const override { return kZConditionRisingEdge; }

protected:
    // How the drag competes with other processors that move the same object. A controller suspends them, a
    // scheduled drag runs among them; otherwise it runs before them.
    void SetController(bool on) {
        m_controller = on;
        if (on) m_scheduled = false;
    }
    void SetScheduled(bool on) {
        m_scheduled = on;
        if (on) m_controller = false;
    }

    bool m_controller = false;
    bool m_scheduled = false;
    float m_weight = 1;
};

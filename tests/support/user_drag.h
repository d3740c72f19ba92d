// Drags objects with the mouse, in the active view of a real framework.
//
//     UserDrag drag(scene.framework, {quad}, {.mode = kZTranslateHorizontal}, 32, 24);
//     drag.MoveTo(40, 24);
//     drag.Release();
//
// An action of the scene for each object starts and ends the drag. Each movement of the mouse runs one tick.
// After the manipulator has been deleted, moving and releasing have no effect.
#pragma once

#include <deque>
#include <vector>

#include "core/vectors.h"
#include "entity/entity_addr.h"
#include "interaction/object_manipulator.h"
#include "interaction/snap_result.h"
#include "scene/full_ks.h"

class TestFramework;

// Moves the mouse, in window pixels with y from the top, and runs one tick.
void MoveMouse(TestFramework& framework, int x, int y, float seconds = 0.05f);

struct UserDragSettings {
    int channel = kZParamKSPosition;
    int mode = 1;  // a mode of the channel
    int pivotMode = kZPivotAutomatic;
    CZVector3 pivotPoint = {};
    float step = 0;
    float transparency = 0;
    bool keepVolume = false;
    bool collision = false;
    bool align = false;
    bool controller = false;
    bool scheduled = false;
};

class UserDrag {
public:
    UserDrag(TestFramework& framework, const std::vector<CZObject*>& objects,
             const UserDragSettings& settings, int x, int y);
    // Releases the mouse button, if it is still down.
    ~UserDrag();
    UserDrag(const UserDrag&) = delete;

    void MoveTo(int x, int y) { MoveMouse(m_framework, x, y); }
    // Returns what the last object has snapped to.
    CZSnapResult Release();

    // Null when nothing is dragged.
    CZKSManipulator* GetManipulator() const;

private:
    TestFramework& m_framework;
    std::deque<CZEntityAddr> m_actions;  // deleted with their objects
};

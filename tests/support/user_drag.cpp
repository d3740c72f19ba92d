/*
 * Simulates a mouse drag by setting the framework's mouse state and running its actions. The
 * constructor starts one action per object, MoveMouse supplies positions and ticks, and Release
 * stops the actions after asking the manipulator for snap results.
 */
#include "support/user_drag.h"

#include "behavior/manip_object_action.h"
#include "entity/mouse_state.h"
#include "scene/object.h"
#include "support/test_framework.h"

void MoveMouse(TestFramework& framework, int x, int y, float seconds) {
    framework->GetMouseState()->x = x;
    framework->GetMouseState()->y = y;
    framework.Tick(seconds);
}

UserDrag::UserDrag(TestFramework& framework, const std::vector<CZObject*>& objects,
                   const UserDragSettings& settings, int x, int y)
    : m_framework(framework) {
    // The mouse must be at the starting point before the actions start, so that the drag begins
    // there.
    MoveMouse(framework, x, y);
    // The mode goes to a different parameter for each channel. Any channel but position and
    // orientation is taken as scale.
    const int modeParam = settings.channel == kZParamKSPosition      ? kZParamManipTranslationMode
                          : settings.channel == kZParamKSOrientation ? kZParamManipRotationMode
                                                                     : kZParamManipScaleMode;
    for (CZObject* object : objects) {
        auto* action = framework.Add<CZManipObjectAction>();
        action->Init(object, settings.channel);
        action->SetParamLong(modeParam, 0, settings.mode);
        action->SetParamLong(kZParamManipPivotMode, 0, settings.pivotMode);
        action->SetParamVct3(kZParamManipPivotPoint, 0, settings.pivotPoint);
        action->SetParamFloat(kZParamManipStep, 0, settings.step);
        action->SetParamFloat(kZParamManipDragTransparency, 0, settings.transparency);
        action->SetParamBool(kZParamManipKeepVolume, settings.keepVolume);
        action->SetParamBool(kZParamManipCollision, settings.collision);
        action->SetParamBool(kZParamManipAlign, settings.align);
        action->SetParamBool(kZParamManipController, settings.controller);
        action->SetParamBool(kZParamManipScheduled, settings.scheduled);
        action->Start(0);
        m_actions.emplace_back(action);
    }
}

UserDrag::~UserDrag() {
    Release();
}

CZKSManipulator* UserDrag::GetManipulator() const {
    return static_cast<CZKSManipulator*>(m_framework->FindProcessorByType(kZClassKSManipulator));
}

CZSnapResult UserDrag::Release() {
    CZSnapResult result;
    for (const CZEntityAddr& address : m_actions) {
        // The address gives null once its action was deleted, for example with its object.
        auto* action = static_cast<CZManipObjectAction*>(address.GetEntity());
        if (!action) continue;
        CZKSManipulator* manipulator = GetManipulator();
        // The snap result is read before Stop ends the drag. The same variable is passed for each
        // object, so the last one decides.
        if (manipulator)
            manipulator->GetSnapResult(
                m_framework->GetPoseMixer(action->GetSubject()->GetKS(), manipulator->GetPriority(), false),
                &result);
        action->Stop();
    }
    // With no addresses left, a second Release, such as that of the destructor, does nothing.
    m_actions.clear();
    return result;
}

#include "support/user_drag.h"

#include "animation/ks_edit_driver.h"
#include "animation/sticky_constraints.h"
#include "core/flex_array.h"
#include "core/param_value.h"
#include "entity/mouse_state.h"
#include "scene/constraint.h"
#include "scene/object.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "support/test_framework.h"

namespace {

// The only free axis of an object that constraints hold.
bool FindFreeAxis(int freedom, const CZParamValue& value, CZVector3* axis) {
    if (freedom != kZFreedomAxis || value.GetType() != kZParamTypeVct3) return false;
    *axis = value.GetVector3();
    axis->Normalize();
    return true;
}

}  // namespace

void MoveMouse(TestFramework& framework, int x, int y, float seconds) {
    framework->GetMouseState()->x = x;
    framework->GetMouseState()->y = y;
    framework.Tick(seconds);
}

UserDrag::UserDrag(TestFramework& framework, std::vector<CZObject*> objects, const UserDragSettings& settings,
                   int x, int y)
    : m_framework(framework) {
    MoveMouse(framework, x, y);
    for (CZObject* object : objects) {
        m_objects.push_back(std::make_unique<CZEntityAddr>(object));
        ReleaseSticky(object);
    }

    auto* manipulator = static_cast<CZKSManipulator*>(framework->CreateProcessor(kZClassKSManipulator));
    manipulator->Setup(settings.channel, settings.controller, settings.scheduled, settings.step, 1);
    manipulator->SetDragTransparency(settings.transparency);
    manipulator->SetCollisionEnabled(settings.collision);
    manipulator->SetAlignEnabled(settings.align);
    manipulator->SetKeepVolume(settings.keepVolume);
    manipulator->SetPivotMode(settings.pivotMode);
    manipulator->SetPivotPoint(settings.pivotPoint);
    ChooseMode(manipulator, settings);

    for (CZObject* object : objects)
        manipulator->AddTarget(framework->GetPoseMixer(object->GetKS(), manipulator->GetPriority(), true));
    framework->AddProcessor(manipulator, true);
    manipulator->BeginDrag();
    m_manipulator.SetEntity(manipulator);
}

// What holds an object where it has snapped lets go, or goes.
void UserDrag::ReleaseSticky(CZObject* object) {
    CZConstraintPtrFArray constraints;
    ZCollectStickyConstraints(object->GetKS(), &constraints);
    for (CZConstraint* constraint : constraints) {
        bool remove = false;
        constraint->BeginManipulation(&remove);
        if (remove) m_framework->DeleteProcessor(constraint);
    }
}

void UserDrag::ChooseMode(CZKSManipulator* manipulator, const UserDragSettings& settings) {
    manipulator->SetTranslationMode(settings.mode);
    manipulator->SetRotationMode(settings.mode);
    manipulator->SetScaleMode(settings.mode);
    if (m_objects.size() != 1) return;

    // A single object goes along or about the axis that its constraints leave free.
    CZFullKS* state = static_cast<CZObject*>(m_objects[0]->GetEntity())->GetKS();
    CZParamValue value;
    CZVector3 axis;
    if (settings.channel == kZParamKSPosition && settings.mode == kZTranslateFree &&
        FindFreeAxis(ZGetTranslationFreedom(state, &value), value, &axis)) {
        manipulator->SetTranslationMode(kZTranslateGivenAxis);
        manipulator->SetTranslationAxis(axis);
    }
    if (settings.channel != kZParamKSOrientation) return;
    if (settings.mode == kZTrackballFree && FindFreeAxis(ZGetRotationFreedom(state, &value), value, &axis)) {
        manipulator->SetRotationMode(kZTrackballGivenAxis);
        manipulator->SetRotationAxis(axis);
    }
    if (settings.pivotMode == kZPivotAutomatic && settings.pivotPoint.IsZero() &&
        ZGetTranslationFreedom(state, &value) == kZFreedomFixed && value.GetType() == kZParamTypeVct3)
        manipulator->SetPivotPoint(value.GetVector3());
}

CZSnapResult UserDrag::Release() {
    CZSnapResult result;
    CZKSManipulator* manipulator = GetManipulator();
    if (!manipulator) return result;
    m_manipulator.Detach();
    CZKSEditDriver* edits = nullptr;
    for (const auto& address : m_objects) {
        auto* object = static_cast<CZObject*>(address->GetEntity());
        if (!object) continue;
        CZPoseMixer* mixer = m_framework->GetPoseMixer(object->GetKS(), manipulator->GetPriority(), false);
        manipulator->GetSnapResult(mixer, &result);

        // The pose to which it snaps is applied once.
        if (result.HasPosition() || result.HasOrientation()) {
            if (!edits) {
                edits = static_cast<CZKSEditDriver*>(m_framework->CreateProcessor(kZClassKSEditDriver));
                edits->ClearEdits();
            }
            const int target =
                edits->AddTarget(m_framework->GetPoseMixer(object->GetKS(), kZMixerPriorityGroup, true));
            if (result.HasPosition()) edits->SetPosition(target, result.GetPosition());
            if (result.HasOrientation()) edits->SetOrientation(target, result.GetOrientation());
        }
        ZApplyStickyConstraints(m_framework, object, result, true);
        manipulator->RemoveTarget(mixer);
    }
    manipulator->EndDrag();
    m_framework->DeleteProcessor(manipulator);
    if (edits) m_framework->AddProcessor(edits, true);
    return result;
}

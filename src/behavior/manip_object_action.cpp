/*
 * Drags objects by a manipulator, a processor that all actions dragging at the same time share.
 * Start frees the objects from what would hold them, then joins the manipulator in progress or
 * creates one, and adds a pose mixer for each object. Stop takes the action's objects out again,
 * throws them or keeps their snapped pose, and the last one to leave deletes the manipulator.
 * Snapped poses wait in an edit driver among the universe processors until then. The selection
 * action reuses all this, but collects its objects at each start.
 */
#include "behavior/manip_object_action.h"

#include <algorithm>
#include <cfloat>
#include <utility>

#include "animation/joint_cns.h"
#include "animation/ks_edit_driver.h"
#include "animation/rigid_body_simulator.h"
#include "core/flex_array.h"
#include "core/scalar.h"
#include "entity/entity_refs.h"
#include "interaction/snap_result.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/macro_object_info.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/selection_info.h"

// The period in which a thrown object loses the share given as friction: a frame at the usual rate, whatever
// the present rate is. The scene's own simulations run in small steps, and apply damping in each.
constexpr float kFrictionPeriod = 0.05f;

void CZManipObjectAction::Reset() {
    // The order matters: the target is unlinked and the drag stopped while the address still
    // yields the object, since Stop goes through the targets. Stop is virtual, so a selection
    // action also drops its collected objects here.
    if (CZObject* target = ZAsObject(m_target.GetEntity())) UnlinkTarget(target);
    Stop();
    m_target.Detach();
    CZAction::Reset();
}

void CZManipObjectAction::Init(CZObject* object, int channel) {
    BeginSetUp();
    // The object may be null, as it is for a selection action, which then has nothing to link.
    m_target.SetEntity(object);
    m_channel = channel;
    if (object) LinkTarget(object);
}

CZObject* CZManipObjectAction::GetSubject() const {
    return ZAsObject(m_target.GetEntity());
}

bool CZManipObjectAction::AcceptsCondition(int condition) const {
    return condition == kZConditionTrue || condition == kZConditionRisingEdge;
}

CZIOEntity* CZManipObjectAction::GetOutput(int index) const {
    return GetTarget(index);
}

// ---- Parameters

struct CZManipObjectAction::Params {
    using Action = CZManipObjectAction;
    using Settings = CZManipulatorSettings;

    // A mode. Its values start at 1.
    template <auto mode, int last>
    static constexpr CZParamRow Mode(int id) {
        return ZParam<[](const Action& action) { return action.m_settings.*mode; },
                      [](Action& action, int value) {
                          // Values outside the range are ignored, so the mode stays as it was.
                          // With a last value of 3, neither 0 nor 4 changes anything.
                          if (value >= 1 && value <= last) action.m_settings.*mode = value;
                      }>(id);
    }
    // A setting that also applies to a drag in progress. Numbers are limited to the range from 0 to the
    // greatest.
    template <auto setting, auto tell, float greatest = 1.0f>
    static constexpr CZParamRow Setting(int id) {
        using Value = std::remove_cvref_t<decltype(std::declval<Settings>().*setting)>;
        return ZParam<[](const Action& action) { return action.m_settings.*setting; },
                      [](Action& action, const Value& value) {
                          // With the default limit, 1.7 is stored as 1 and -0.5 as 0. Colors and
                          // switches are stored unchanged.
                          if constexpr (std::is_same_v<Value, float>)
                              action.m_settings.*setting = ZLimit(value, 0, greatest);
                          else
                              action.m_settings.*setting = value;
                          // The manipulator gets the stored value, so it sees the limited number.
                          // As it can be shared, the change reaches the objects of other actions
                          // in the same drag too.
                          if (CZKSManipulator* manipulator = action.GetManipulator())
                              (manipulator->*tell)(action.m_settings.*setting);
                      }>(id);
    }
    template <auto option>
    static constexpr CZParamRow Option(int id) {
        // A running manipulator isn't told; it works on the copy of the settings made when it was
        // created.
        return ZParam<[](const Action& action) { return action.m_settings.*option; },
                      [](Action& action, bool on) { action.m_settings.*option = on; }>(id);
    }
};

const CZParamRow* CZManipObjectAction::FindParam(int id) {
    using Action = CZManipObjectAction;
    using Settings = CZManipulatorSettings;
    // The second argument of a mode is its last valid value. The guide period is limited to
    // FLT_MAX, which in effect only keeps it from being negative.
    static constexpr CZParamRow kRows[] = {
        Params::Mode<&Settings::m_translationMode, kZTranslateBackFront>(kZParamManipTranslationMode),
        Params::Mode<&Settings::m_rotationMode, kZTrackballLocalXOrWorldZ>(kZParamManipRotationMode),
        Params::Mode<&Settings::m_scaleMode, kZScaleUniform>(kZParamManipScaleMode),
        Params::Mode<&Settings::m_pivotMode, kZPivotAutomatic>(kZParamManipPivotMode),
        Params::Option<&Settings::m_keepVolume>(kZParamManipKeepVolume),
        Params::Option<&Settings::m_trackballOption>(kZParamManipTrackballOption),
        Params::Setting<&Settings::m_dragTransparency, &CZKSManipulator::SetDragTransparency>(
            kZParamManipDragTransparency),
        Params::Setting<&Settings::m_collisionOn, &CZKSManipulator::SetCollisionEnabled>(
            kZParamManipCollision),
        Params::Setting<&Settings::m_alignOn, &CZKSManipulator::SetAlignEnabled>(kZParamManipAlign),
        Params::Setting<&Settings::m_showGuides, &CZKSManipulator::SetShowAlignGuides>(
            kZParamManipShowGuides),
        Params::Setting<&Settings::m_feedbackColor, &CZKSManipulator::SetFeedbackColor>(
            kZParamManipFeedbackColor),
        Params::Setting<&Settings::m_guideFillColor, &CZKSManipulator::SetGuideFillColor>(
            kZParamManipGuideFillColor),
        Params::Setting<&Settings::m_guideOutlineColor, &CZKSManipulator::SetGuideOutlineColor>(
            kZParamManipGuideOutlineColor),
        Params::Setting<&Settings::m_guideTransparency, &CZKSManipulator::SetGuideTransparency>(
            kZParamManipGuideTransparency),
        Params::Setting<&Settings::m_guidePeriod, &CZKSManipulator::SetGuideRange, FLT_MAX>(
            kZParamManipGuidePeriod),
        ZParam<&Action::GetPivotPoint, &Action::SetPivotPoint>(kZParamManipPivotPoint),
        ZParam<&Action::m_controller, &Action::SetController>(kZParamManipController),
        ZParam<&Action::m_scheduled, &Action::SetScheduled>(kZParamManipScheduled),
        ZParam<[](const Action& action) { return action.m_weight; },
               [](Action& action, float weight) {
                   // Unlike the settings above, the weight is stored without a limit.
                   action.m_weight = weight;
                   if (CZKSManipulator* manipulator = action.GetManipulator()) manipulator->SetWeight(weight);
               }>(kZParamManipWeight),
        ZParam<&Action::m_reverseJoints>(kZParamManipReverseJoints),
        ZParam<&Action::m_throws>(kZParamManipThrow),
        ZParam<&Action::m_throwFriction,
               [](Action& action, float friction) { action.m_throwFriction = ZLimit(friction, 0, 1); }>(
            kZParamManipThrowFriction),
        ZParam<&Action::m_step>(kZParamManipStep),
    };
    return ZFindParam<kRows>(id);
}

// The pivot is stored in the frame of the single target. On request it is read and set in world coordinates.
const CZFullKS* CZManipObjectAction::GetPivotFrame(int qualifier) const {
    // Returns null when the stored point is to be used as it is: without a request for world
    // coordinates, in a pivot mode that isn't local, or unless there is exactly one target to
    // supply the frame.
    const bool isLocal =
        m_settings.m_pivotMode == kZPivotLocalPoint || m_settings.m_pivotMode == kZPivotAutomatic;
    if (qualifier != kZWorldCoordinates || !isLocal || GetTargetCount() != 1) return nullptr;
    const CZObject* target = GetTarget(0);
    return target ? target->GetKS() : nullptr;
}

CZVector3 CZManipObjectAction::GetPivotPoint(int qualifier) const {
    // For a target at (10, 0, 0) without rotation or scale, a stored pivot of (1, 0, 0) reads as
    // (11, 0, 0) in world coordinates.
    CZVector3 point = m_settings.m_pivotPoint;
    if (const CZFullKS* frame = GetPivotFrame(qualifier)) frame->TransformPointInPlace(&point);
    return point;
}

void CZManipObjectAction::SetPivotPoint(int qualifier, const CZVector3& point) {
    // Stored first, then converted in place if there is a frame. The pivot mode and target at this
    // moment decide about that, and a later change of either doesn't convert the point again. Set
    // them before the pivot.
    m_settings.m_pivotPoint = point;
    if (const CZFullKS* frame = GetPivotFrame(qualifier))
        frame->InverseTransformPointInPlace(&m_settings.m_pivotPoint);
}

// ---- Start of the drag

void CZManipObjectAction::Start(float) {
    // Names the class to avoid the virtual call: the selection action's Stop would clear the
    // objects that its Start has just collected.
    if (IsRunning()) CZManipObjectAction::Stop();
    const int count = GetTargetCount();
    if (count == 0) return;

    // Release constraints made by snapping, and reverse joints, so that they don't hold the objects back.
    for (int i = 0; i < count; i++) ReleaseSticky(GetTarget(i));
    // Only moving needs this; turning and scaling leave the joints as they are.
    if (m_reverseJoints && m_channel == kZParamKSPosition)
        for (int i = 0; i < count; i++) ReverseJoints(GetTarget(i)->GetKS());

    // Join the drag in progress, if there is one.
    IZUniverseMgr* framework = GetFramework();
    // Only a new manipulator gets this action's channel, weight and settings. One that is joined
    // keeps those of the action that created it.
    auto* manipulator = static_cast<CZKSManipulator*>(framework->FindProcessorByType(kZClassKSManipulator));
    const bool isShared = manipulator;
    if (!isShared) manipulator = CreateManipulator();

    // Counts the objects that the manipulator accepts. Objects without a state are passed over,
    // and a mixer requested for a refused object is given back at once.
    int taken = 0;
    for (int i = 0; i < count; i++) {
        CZFullKS* state = GetTarget(i)->GetKS();
        if (!state) continue;
        if (manipulator->AddTarget(framework->GetPoseMixer(state, manipulator->GetPriority(), true)))
            taken++;
        else
            framework->DeleteUnusedPoseMixers(state);
    }
    if (taken == 0) {
        // The new manipulator isn't in the framework yet, so it is deleted here. A shared one
        // still serves other actions and must stay.
        if (!isShared) framework->DeleteProcessor(manipulator);
        return;
    }
    // A shared manipulator is already in the framework, which only needs to hear that its targets
    // have changed.
    if (isShared)
        framework->OnProcessorPriorityChanged(manipulator);
    else
        framework->AddProcessor(manipulator, true);
    // From here on GetManipulator finds the drag, so changed settings reach it and Stop can end
    // it. It is not set on the early returns above.
    m_manipulator.SetEntity(manipulator);
    manipulator->BeginDrag();
}

void CZManipObjectAction::ReleaseSticky(const CZObject* object) {
    if (!object->GetKS()) return;
    // Collected into a separate list first, so that deleting a constraint doesn't disturb the
    // loop.
    CZConstraintPtrFArray constraints;
    ZCollectStickyConstraints(object->GetKS(), &constraints);
    for (CZConstraint* constraint : constraints) {
        // The constraint itself decides whether it goes; unless it sets the flag, it stays.
        bool remove = false;
        constraint->BeginManipulation(&remove);
        if (remove) GetFramework()->DeleteProcessor(constraint);
    }
}

// Makes the object the root of its joints, so that the objects joined to it follow.
void CZManipObjectAction::ReverseJoints(CZFullKS* state) {
    // Collect the joints up to the old root, each one once, as joints can form a cycle.
    std::vector<CZJointCns*> joints;
    // The list grows during the loop, hence the index instead of an iterator. A state enters once,
    // which also ends the search in a cycle. With a hand joined to an arm and the arm to a body,
    // starting at the hand yields the joints hand-arm and arm-body. The loop below swaps arm-body
    // first and then hand-arm, which leaves the hand as root.
    std::vector<const CZFullKS*> states = {state};
    for (size_t next = 0; next < states.size(); next++) {
        // The starting state or the parent of a joint can be null. It has no joints to follow.
        if (!states[next]) continue;
        CZConstraintPtrFArray found;
        ZCollectJointConstraints(states[next], &found);
        for (CZConstraint* constraint : found) {
            joints.push_back(static_cast<CZJointCns*>(constraint));
            const CZFullKS* parent = constraint->GetReferenceKS();
            if (std::find(states.begin(), states.end(), parent) == states.end()) states.push_back(parent);
        }
    }

    // Start from the old root.
    for (size_t i = joints.size(); i-- > 0;)
        if (CZFullKS* parent = joints[i]->GetReferenceKS())
            joints[i]->SwapParentChild(GetFramework()->GetPoseMixer(parent, joints[i]->GetPriority(), true));
}

CZKSManipulator* CZManipObjectAction::CreateManipulator() {
    ApplySnaps();  // left over from an interrupted drag
    auto* manipulator = static_cast<CZKSManipulator*>(GetFramework()->CreateProcessor(kZClassKSManipulator));
    // The manipulator is set up completely before it gets a target. It isn't added to the
    // framework here: Start does so once an object has been accepted.
    manipulator->Setup(m_channel, m_controller, m_scheduled, m_step, 1);
    manipulator->SetWeight(m_weight);
    manipulator->SetSettings(GetDragSettings());
    return manipulator;
}

// If constraints leave a single object one free axis, the drag moves it along or about that axis.
CZManipulatorSettings CZManipObjectAction::GetDragSettings() const {
    // A copy, so that an axis or pivot found from the constraints holds for this drag only and
    // isn't stored in the action.
    CZManipulatorSettings settings = m_settings;
    CZFullKS* state = GetTargetCount() == 1 ? GetTarget(0)->GetKS() : nullptr;
    if (!state) return settings;
    CZParamValue value;
    // The call of the freedom query is an argument, so it is evaluated before the body runs, and
    // value already holds its result here. An axis of (0, 0, 2) is returned as (0, 0, 1).
    const auto hasAxis = [&](int freedom, CZVector3* axis) {
        if (freedom != kZFreedomAxis || value.GetType() != kZParamTypeVct3) return false;
        *axis = value.GetVector3();
        axis->Normalize();
        return true;
    };

    // Only the free mode is replaced; a mode chosen by the user stands. The channel and mode are
    // tested first, so the constraints are queried only when the answer matters.
    if (m_channel == kZParamKSPosition && settings.m_translationMode == kZTranslateFree &&
        hasAxis(ZGetTranslationFreedom(state, &value), &settings.m_translationAxis))
        settings.m_translationMode = kZTranslateGivenAxis;
    // The rest concerns turning only.
    if (m_channel != kZParamKSOrientation) return settings;

    if (settings.m_rotationMode == kZTrackballFree &&
        hasAxis(ZGetRotationFreedom(state, &value), &settings.m_rotationAxis))
        settings.m_rotationMode = kZTrackballGivenAxis;

    // A member of a group turns about its own place. Its bounds or a formula may hold it beside that in the
    // group.
    const CZGroupCns* tie = ZGetGroupCns(state);
    // With an active group constraint on the position, the pivot stays as set, even if the
    // position is found to be fixed.
    if (tie && tie->IsActive() && tie->IsPositionEnabled()) return settings;
    // A pivot of zero in automatic mode counts as not chosen. If the constraints fix the position
    // and supply a point, that point becomes the pivot. The query fills value, so it must come
    // before the test of its type.
    if (settings.m_pivotMode == kZPivotAutomatic && settings.m_pivotPoint.IsZero() &&
        ZGetTranslationFreedom(state, &value) == kZFreedomFixed && value.GetType() == kZParamTypeVct3)
        settings.m_pivotPoint = value.GetVector3();
    return settings;
}

// ---- End of the drag

void CZManipObjectAction::Stop() {
    // Without a manipulator there is no drag of this action, so a repeated call does nothing.
    CZKSManipulator* manipulator = GetManipulator();
    if (!manipulator) return;
    // Detached before the objects are taken out, so that GetManipulator no longer reports this
    // drag. The local pointer serves for the rest.
    m_manipulator.Detach();
    for (int i = 0; i < GetTargetCount(); i++) {
        CZObject* object = GetTarget(i);
        CZFullKS* state = object ? object->GetKS() : nullptr;
        // Looked up with the priority that Start used, to get the mixer that was added as target.
        // Objects without a state or mixer have nothing to finish.
        CZPoseMixer* mixer =
            state ? GetFramework()->GetPoseMixer(state, manipulator->GetPriority(), false) : nullptr;
        if (!mixer) continue;
        // The velocity is read while the manipulator still has its targets.
        if (m_throws && m_channel == kZParamKSPosition) Throw(object, manipulator->GetDragVelocity());

        CZSnapResult result;
        // The snap result belongs to the mixer, so it is fetched before the mixer is removed as a
        // target. Position and orientation can snap independently, and either is enough to keep
        // the pose.
        manipulator->GetSnapResult(mixer, &result);
        if (result.HasPosition() || result.HasOrientation()) KeepSnap(object, result);
        ZApplyStickyConstraints(GetFramework(), object, result, true);
        manipulator->RemoveTarget(mixer);
    }
    // May delete the manipulator, so it comes last.
    EndDrag(manipulator);
}

void CZManipObjectAction::Throw(CZObject* object, const CZVector3& velocity) {
    // An object that already has a simulator keeps it, together with its damping period. Only a
    // new one is set up with kFrictionPeriod.
    CZRigidBodySimulator* simulator = ZFindRigidBodySimulator(object);
    if (!simulator) {
        simulator =
            static_cast<CZRigidBodySimulator*>(GetFramework()->CreateProcessor(kZClassRigidBodySimulator));
        simulator->Attach(object);
        simulator->SetDampingPeriod(kFrictionPeriod);
        GetFramework()->AddProcessor(simulator, true);
    }
    // The simulator takes the share that remains, not the one that is lost. A friction of 0.2
    // gives 0.8, so a speed of 10 falls to 8 within one damping period; 0 keeps the speed.
    simulator->SetLinearDamping(1 - m_throwFriction);
    CZFullKS* state = object->GetKS();
    // Both motions are created together, so a missing linear motion stands for both. Only the
    // linear one then receives a velocity.
    if (!state->GetLinearMotion()) {
        state->CreateLinearMotion();
        state->CreateAngularMotion();
    }
    state->GetLinearMotion()->first = velocity;
}

// The pose from snapping is only applied when no drag is in progress any more.
void CZManipObjectAction::KeepSnap(CZObject* object, const CZSnapResult& result) {
    IZUniverseMgr* framework = GetFramework();
    // One driver gathers the snapped poses of all objects until the drag is over. Edits are
    // cleared only when it is new, so that poses kept from other objects survive.
    auto* edits = static_cast<CZKSEditDriver*>(framework->FindUniverseProcessorByType(kZClassKSEditDriver));
    if (!edits) {
        edits = static_cast<CZKSEditDriver*>(framework->CreateProcessor(kZClassKSEditDriver));
        edits->ClearEdits();
        framework->AddUniverseProcessor(edits);
    }
    // Uses the group priority and not the manipulator's, whose mixer is about to be removed from
    // the drag.
    const int target = edits->AddTarget(framework->GetPoseMixer(object->GetKS(), kZMixerPriorityGroup, true));
    // Only the part that snapped is set; the other has no value in the result.
    if (result.HasPosition()) edits->SetPosition(target, result.GetPosition());
    if (result.HasOrientation()) edits->SetOrientation(target, result.GetOrientation());
}

void CZManipObjectAction::ApplySnaps() {
    // Without a driver, nothing has snapped since the last call.
    CZProcessor* edits = GetFramework()->FindUniverseProcessorByType(kZClassKSEditDriver);
    if (!edits) return;
    // Moves the driver from the universe processors to the regular ones. As it is no longer found
    // among the former, the next KeepSnap starts with a new driver.
    GetFramework()->RemoveUniverseProcessor(edits);
    GetFramework()->AddProcessor(edits, true);
}

// Takes a single object out of a running drag. Unlike Stop, it neither throws the object nor keeps
// its snapped pose, and the remaining objects go on being dragged.
void CZManipObjectAction::LetGo(CZObject* object) {
    CZKSManipulator* manipulator = GetManipulator();
    CZFullKS* state = object->GetKS();
    if (!manipulator || !state) return;
    manipulator->RemoveTarget(GetFramework()->GetPoseMixer(state, manipulator->GetPriority(), false));
    if (manipulator->GetTargetCount() == 0) EndDrag(manipulator);
}

// If objects of other actions are still being dragged, the manipulator goes on.
void CZManipObjectAction::EndDrag(CZKSManipulator* manipulator) {
    if (manipulator->GetTargetCount() > 0) {
        GetFramework()->OnProcessorPriorityChanged(manipulator);
        return;
    }
    // The manipulator finishes before it is deleted, and the kept poses follow once it is gone, so
    // that the two don't compete for the objects.
    manipulator->EndDrag();
    GetFramework()->DeleteProcessor(manipulator);
    ApplySnaps();
}

// ---- Record

int CZManipObjectAction::WriteData(CZOStream& stream) {
    const int status = CZAction::WriteData(stream);
    if (ZFailed(status)) return status;
    const CZManipulatorSettings& s = m_settings;
    // The channel goes first, as it decides which settings follow. Those of the other channels
    // aren't stored.
    stream.WriteInt(m_channel);
    if (m_channel == kZParamKSScale) {
        stream.WriteBoundedValue(13, unsigned(s.m_scaleMode));
        stream.WriteBool(s.m_keepVolume);
    } else if (m_channel == kZParamKSOrientation) {
        stream.WriteBoundedValue(17, unsigned(s.m_rotationMode));
        stream.WriteBoundedValue(6, unsigned(s.m_pivotMode));
        s.m_pivotPoint.Write(stream);
        stream.WriteBool(s.m_trackballOption);
    } else if (m_channel == kZParamKSPosition) {
        stream.WriteBoundedValue(15, unsigned(s.m_translationMode));
    }
    stream.WriteBools7(m_controller, m_scheduled, m_reverseJoints, m_throws, s.m_collisionOn, s.m_alignOn,
                       s.m_showGuides);
    // The order is part of the format: ReadData reads the first three numbers from every stream,
    // and the last three only from those with guides.
    for (const float value :
         {m_weight, m_throwFriction, m_step, s.m_dragTransparency, s.m_guideTransparency, s.m_guidePeriod})
        stream.WriteFloat(value);
    for (const CZColor& color : {s.m_feedbackColor, s.m_guideFillColor, s.m_guideOutlineColor})
        color.Write(stream);
    return stream.GetStatus();
}

int CZManipObjectAction::ReadData(CZIStream& stream) {
    const int status = CZAction::ReadData(stream);
    if (ZFailed(status)) return status;
    CZManipulatorSettings& s = m_settings;
    stream.ReadInt(&m_channel);
    if (m_channel == kZParamKSScale) {
        stream.ReadBoundedValue(13, &s.m_scaleMode);
        stream.ReadBool(&s.m_keepVolume);
    } else if (m_channel == kZParamKSOrientation) {
        stream.ReadBoundedValue(17, &s.m_rotationMode);
        // Streams before 3.0.42 have no pivot mode and get the automatic one. The pivot point
        // itself is in all of them, between two values that depend on the version.
        s.m_pivotMode = kZPivotAutomatic;
        if (stream.IsVersionAtLeast(3, 0, 42)) stream.ReadBoundedValue(6, &s.m_pivotMode);
        s.m_pivotPoint.Read(stream);
        if (stream.IsVersionAtLeast(3, 0, 49)) stream.ReadBool(&s.m_trackballOption);
    } else if (m_channel == kZParamKSPosition) {
        stream.ReadBoundedValue(15, &s.m_translationMode);
    }

    // Older streams have no settings for collisions and guides.
    const bool hasGuides = stream.IsVersionAtLeast(3, 0, 44);
    // The older form has four switches, the same as the first four of the newer one and in the
    // same order.
    if (hasGuides)
        stream.ReadBools7(&m_controller, &m_scheduled, &m_reverseJoints, &m_throws, &s.m_collisionOn,
                          &s.m_alignOn, &s.m_showGuides);
    else
        stream.ReadBools4(&m_controller, &m_scheduled, &m_reverseJoints, &m_throws);
    for (float* value : {&m_weight, &m_throwFriction, &m_step}) stream.ReadFloat(value);
    if (hasGuides) {
        for (float* value : {&s.m_dragTransparency, &s.m_guideTransparency, &s.m_guidePeriod})
            stream.ReadFloat(value);
        s.m_feedbackColor.Read(stream);
        s.m_guideFillColor.Read(stream);
    }
    // The outline got a color of its own in 3.0.46. A stream of version 3.0.45 has guides but only
    // two colors, so its outline takes the feedback color.
    s.m_guideOutlineColor = s.m_feedbackColor;
    if (stream.IsVersionAtLeast(3, 0, 46)) s.m_guideOutlineColor.Read(stream);
    return stream.GetStatus();
}

int CZManipObjectAction::WriteRefs(CZOStream& stream) {
    const CZObject* target = ZAsObject(m_target.GetEntity());
    // The flag tells ReadRefs whether a reference follows. A selection action has no target of its
    // own and writes false.
    const int status = stream.WriteBool(target != nullptr);
    return ZFailed(status) || !target ? status : ZWriteRef(*this, stream, target);
}

int CZManipObjectAction::ReadRefs(CZIStream& stream) {
    // Streams before 3.0.39 have no flag; in them a reference always follows, hence the initial
    // true.
    bool hasTarget = true;
    int status = kZDone;
    if (stream.IsVersionAtLeast(3, 0, 39)) status = stream.ReadBool(&hasTarget);
    if (ZFailed(status) || !hasTarget) return status;
    CZObject* target = nullptr;
    status = ZReadRef(*this, stream, kZClassObject, &target);
    if (ZFailed(status)) return status;
    m_target.SetEntity(target);
    // Linked only after the reference was read successfully, as Init does for a new action.
    LinkTarget(target);
    return status;
}

// ---- Dragging the selection

void CZManipSelectionAction::Reset() {
    m_selection.Detach();
    CZManipObjectAction::Reset();
}

void CZManipSelectionAction::Init(CZSelectionInfo* selection, int channel) {
    // The base class gets no object, as the targets are collected from the selection at each
    // start.
    CZManipObjectAction::Init(nullptr, channel);
    m_selection.SetEntity(selection);
}

CZObject* CZManipSelectionAction::GetSubject() const {
    return ZAsObject(m_selection.GetEntity());
}

CZObject* CZManipSelectionAction::GetTarget(int index) const {
    // An index outside the collected objects yields null, and so does an entry whose address no
    // longer leads to an object.
    const bool exists = index >= 0 && index < GetTargetCount();
    return exists ? ZAsObject(m_objects[size_t(index)]->GetEntity()) : nullptr;
}

// Whether the object allows this kind of drag.
bool CZManipSelectionAction::CanDrag(const CZObject* object) const {
    // Moving and turning also need the current mode among those the object's info lists, so an
    // object without info can't be dragged that way. Scaling asks the object alone.
    const CZMacroObjectInfo* info = object->GetMacroObjectInfo();
    switch (m_channel) {
        case kZParamKSPosition:
            return object->CanMove() && info &&
                   info->GetTranslationModes().IndexOf(m_settings.m_translationMode) >= 0;
        case kZParamKSOrientation:
            return object->CanRotate() && info &&
                   info->GetRotationModes().IndexOf(m_settings.m_rotationMode) >= 0;
        case kZParamKSScale:
            return object->CanScale();
        default:
            return false;
    }
}

void CZManipSelectionAction::Start(float late) {
    // Ends the previous drag and empties the list, so that no object is collected twice.
    Stop();
    const auto* selection = static_cast<const CZSelectionInfo*>(m_selection.GetEntity());
    // The list is a snapshot: objects selected later don't join this drag. A missing selection
    // ends the loop at once, and the base class then returns without a target.
    for (int i = 0; selection && i < selection->GetCount(); i++) {
        CZObject* object = selection->GetObject(i);
        if (!object || !CanDrag(object)) continue;
        // Each address is allocated separately, so it keeps its place in memory when the vector
        // grows.
        m_objects.push_back(std::make_unique<CZEntityAddr>(object));
        LinkTarget(object);
    }
    CZManipObjectAction::Start(late);
}

void CZManipSelectionAction::Stop() {
    // The base class needs the collected objects to take them out of the manipulator, so the list
    // is cleared afterwards.
    CZManipObjectAction::Stop();
    for (int i = 0; i < GetTargetCount(); i++)
        if (CZObject* object = GetTarget(i)) UnlinkTarget(object);
    m_objects.clear();
}

void CZManipSelectionAction::UnlinkEntity(CZEntity* entity, int paramId) {
    // A change to a single parameter of an object doesn't end its drag.
    if (paramId != kZWholeEntity) return;
    const auto found = std::find_if(m_objects.begin(), m_objects.end(),
                                    [=](const auto& object) { return object->GetEntity() == entity; });
    if (found == m_objects.end()) return;
    // The entity was found in the list, which Start fills with objects only, so the cast is valid.
    auto* object = static_cast<CZObject*>(entity);
    // Leaves the drag before its entry is erased. The erased entry also keeps Stop from handling
    // this object again.
    LetGo(object);
    UnlinkTarget(object);
    m_objects.erase(found);
}

int CZManipSelectionAction::WriteRefs(CZOStream& stream) {
    // The base class writes its flag for the missing target first, and the selection follows.
    // ReadRefs keeps this order.
    const int status = CZManipObjectAction::WriteRefs(stream);
    return ZFailed(status) ? status : ZWriteRef(*this, stream, m_selection.GetEntity());
}

int CZManipSelectionAction::ReadRefs(CZIStream& stream) {
    int status = CZManipObjectAction::ReadRefs(stream);
    CZSelectionInfo* selection = nullptr;
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassSelectionInfo, &selection);
    // The selection is replaced only if both reads succeed; after a failure the earlier one stays.
    if (!ZFailed(status)) m_selection.SetEntity(selection);
    return status;
}

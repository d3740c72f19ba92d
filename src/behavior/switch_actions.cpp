/*
 * Swaps a shape's geometry or material, the active camera, or an object's pose on Start, and puts
 * the earlier one back on RestoreInitialState. The first three share a pattern: Start notes the
 * present entity in m_previous before switching, and restoring detaches it, so a second restore
 * does nothing. A pose is a value and not an entity, so that action copies it into m_before, then
 * sets the new one at once or hands the move to a driver. What was replaced is recorded only in
 * streams with saved state, and each read follows the order of its write.
 */
#include "behavior/switch_actions.h"

#include "animation/ks_anim_drivers.h"
#include "core/persist_context.h"
#include "entity/entity_refs.h"
#include "geometry/geometry.h"
#include "material/material.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/pose_lookup.h"
#include "scene/shape.h"

// ---- The common base

void CZSwitchAction::Reset() {
    SetTarget(&m_target, nullptr);
    SetSource(&m_replacement, nullptr);
    // Start fills m_previous directly and not through SetTarget or SetSource, so a plain Detach
    // undoes it.
    m_previous.Detach();
    CZLinkedAction::Reset();
}

int CZSwitchAction::WriteLinks(CZOStream& stream) const {
    const int status = ZWriteRef(*this, stream, m_target.GetEntity());
    return ZFailed(status) ? status : ZWriteRef(*this, stream, m_replacement.GetEntity());
}

// Reads both references before it sets either, so a failed read leaves the present links as they
// were. The order, target then replacement, is that of WriteLinks.
int CZSwitchAction::ReadLinks(CZIStream& stream, int targetClass, int replacementClass) {
    CZIOEntity *target = nullptr, *replacement = nullptr;
    int status = ZReadRef(*this, stream, targetClass, &target);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, replacementClass, &replacement);
    if (ZFailed(status)) return status;
    SetTarget(&m_target, target);
    SetSource(&m_replacement, replacement);
    return status;
}

int CZSwitchAction::WritePrevious(CZOStream& stream) const {
    if (!ZHasSavedState(stream)) return kZDone;
    // The flag tells ReadPrevious whether a reference follows. It is false before a start, after a
    // restore, and when the replaced entity has been deleted.
    const int status = stream.WriteBool(m_previous.GetEntity() != nullptr);
    return ZFailed(status) || !m_previous.GetEntity() ? status : m_previous.Write(stream, GetFramework());
}

int CZSwitchAction::ReadPrevious(CZIStream& stream, int classId) {
    if (!ZHasSavedState(stream)) return kZDone;
    bool hasPrevious = false;
    int status = stream.ReadBool(&hasPrevious);
    if (ZFailed(status) || !hasPrevious) return status;
    status = m_previous.Read(stream, GetFramework());
    // An entity of another class is dropped, which leaves nothing to restore, as if it had been
    // deleted.
    if (m_previous.GetEntity() && !m_previous.GetEntity()->IsKindOf(classId)) m_previous.Detach();
    return status;
}

// ---- Geometries

void CZGeomSwitchAction::SetUp(CZShape* shape, CZGeometry* geometry) {
    BeginSetUp();
    SetTarget(&m_target, shape);
    SetSource(&m_replacement, geometry);
}

// Does nothing unless both the shape and the geometry still exist, so a start without them also
// leaves m_previous alone.
void CZGeomSwitchAction::Start(float late) {
    auto* shape = ZGetLinked<CZShape>(m_target);
    auto* geometry = ZGetLinked<CZGeometry>(m_replacement);
    if (!shape || !geometry) return;
    // Noted before the switch, since afterwards the shape no longer knows its old geometry. It is
    // noted even when both geometries are the same.
    if (shape->GetGeometry()) m_previous.SetEntityParam(shape->GetGeometry(), kZWholeEntity);
    if (geometry != shape->GetGeometry()) shape->SetGeometry(geometry);
}

void CZGeomSwitchAction::RestoreInitialState() {
    auto* shape = ZGetLinked<CZShape>(m_target);
    auto* previous = ZGetLinked<CZGeometry>(m_previous);
    if (!shape || !previous) return;
    // The pointer was fetched above, so the reference can go. GetHelper also looks at m_previous:
    // once it is detached, the replacement is again the geometry not in use.
    m_previous.Detach();
    shape->SetGeometry(previous);
}

int CZGeomSwitchAction::WriteRefs(CZOStream& stream) {
    const int status = WriteLinks(stream);
    return ZFailed(status) ? status : WritePrevious(stream);
}

int CZGeomSwitchAction::ReadRefs(CZIStream& stream) {
    const int status = ReadLinks(stream, kZClassShape, kZClassGeometry);
    return ZFailed(status) ? status : ReadPrevious(stream, kZClassGeometry);
}

// ---- Materials

void CZMaterialSwitchAction::SetUp(CZShape* shape, CZMaterial* material) {
    BeginSetUp();
    SetTarget(&m_target, shape);
    SetSource(&m_replacement, material);
}

void CZMaterialSwitchAction::Reset() {
    m_hadNone = false;
    CZStoppableAction::Reset();
}

void CZMaterialSwitchAction::Start(float late) {
    auto* shape = ZGetLinked<CZShape>(m_target);
    auto* material = ZGetLinked<CZMaterial>(m_replacement);
    if (!shape || !material) return;
    // Having no material is also a state to restore. The flag tells it apart from an empty
    // m_previous, which means that nothing was replaced or that the old material is gone.
    m_hadNone = !shape->GetMaterial();
    if (!m_hadNone) m_previous.SetEntityParam(shape->GetMaterial(), kZWholeEntity);
    if (material != shape->GetMaterial()) shape->SetMaterial(material);
}

void CZMaterialSwitchAction::RestoreInitialState() {
    auto* shape = ZGetLinked<CZShape>(m_target);
    auto* previous = ZGetLinked<CZMaterial>(m_previous);
    // Without the flag and without a previous material there is nothing to put back: no start came
    // before, it was restored already, or the material was deleted. The shape then keeps what it
    // has.
    if (!shape || (!m_hadNone && !previous)) return;
    shape->SetMaterial(m_hadNone ? nullptr : previous);
    // Both marks are cleared, or a second stop would take away a material set in the meantime.
    m_hadNone = false;
    m_previous.Detach();
}

int CZMaterialSwitchAction::WriteRefs(CZOStream& stream) {
    int status = WriteLinks(stream);
    if (ZFailed(status) || !ZHasSavedState(stream)) return status;
    status = stream.WriteBool(m_hadNone);
    // With the flag set, m_previous has no meaning and is left out of the record; ReadRefs skips
    // it on the same condition.
    return ZFailed(status) || m_hadNone ? status : WritePrevious(stream);
}

int CZMaterialSwitchAction::ReadRefs(CZIStream& stream) {
    int status = ReadLinks(stream, kZClassShape, kZClassMaterial);
    if (ZFailed(status) || !ZHasSavedState(stream)) return status;
    status = stream.ReadBool(&m_hadNone);
    return ZFailed(status) || m_hadNone ? status : ReadPrevious(stream, kZClassMaterial);
}

// ---- Cameras

void CZCameraSwitchAction::SetUp(CZCamera* camera) {
    BeginSetUp();
    // The camera to switch to is the target. m_replacement stays empty, so this action reports an
    // output but no input.
    SetTarget(&m_target, camera);
}

void CZCameraSwitchAction::Start(float late) {
    auto* camera = ZGetLinked<CZCamera>(m_target);
    CZCamera* active = GetFramework()->GetActiveCamera();
    if (!camera) return;
    // With no active camera there is nothing to note, and m_previous stays as it is.
    if (active) m_previous.SetEntityParam(active, kZWholeEntity);
    if (camera != active) GetFramework()->SwitchCamera(camera);
}

// Needs only the previous camera, so it works even if the target has been deleted. It doesn't
// check which camera is active now: one chosen by something else meanwhile is replaced too.
void CZCameraSwitchAction::RestoreInitialState() {
    auto* previous = ZGetLinked<CZCamera>(m_previous);
    if (!previous) return;
    m_previous.Detach();
    GetFramework()->SwitchCamera(previous);
}

// Writes the target alone and not through WriteLinks, which would add a reference to the unused
// replacement.
int CZCameraSwitchAction::WriteRefs(CZOStream& stream) {
    const int status = ZWriteRef(*this, stream, m_target.GetEntity());
    return ZFailed(status) ? status : WritePrevious(stream);
}

int CZCameraSwitchAction::ReadRefs(CZIStream& stream) {
    CZCamera* camera = nullptr;
    const int status = ZReadRef(*this, stream, kZClassCamera, &camera);
    if (ZFailed(status)) return status;
    SetTarget(&m_target, camera);
    return ReadPrevious(stream, kZClassCamera);
}

// ---- Poses

const CZParamRow* CZPoseSwitchAction::FindParam(int id) {
    using Action = CZPoseSwitchAction;
    // A local pose is also relative, so the relative flag can't be set while the local one is on.
    constexpr auto isGlobal = [](const Action& action) { return !action.m_local; };
    // The parts of the pose are reached by reference, so setting them only changes what the next
    // Start uses. The flags go through their setters, which keep them consistent.
    static constexpr CZParamRow kRows[] = {
        ZParam<[](Action& action) -> CZVector3& { return action.m_pose.position; }>(kZParamPoseSwitchPosition)
            .Unit(kZParamUnitLength),
        ZParam<[](Action& action) -> CZOrientation& { return action.m_pose.orientation; }>(
            kZParamPoseSwitchOrientation)
            .Unit(kZParamUnitAngle),
        ZParam<[](Action& action) -> CZVector3& { return action.m_pose.scale; }>(kZParamPoseSwitchScale)
            .Unit(kZParamUnitScale),
        ZParam<&Action::m_duration, &Action::SetDuration>(kZParamPoseSwitchDuration),
        ZParam<&Action::m_relative, &Action::SetRelative>(kZParamPoseSwitchRelative).SettableIf<isGlobal>(),
        ZParam<&Action::m_local, &Action::SetLocal>(kZParamPoseSwitchLocal),
        ZParam<&Action::m_interp, &Action::SetInterpolation>(kZParamPoseSwitchInterp),
    };
    return ZFindParam<kRows>(id);
}

void CZPoseSwitchAction::SetRelative(bool on) {
    if (!m_local) m_relative = on;
}

// Turning it on forces the relative flag on; turning it off leaves that flag on. After
// SetLocal(true) and SetLocal(false), an action that was absolute is relative.
void CZPoseSwitchAction::SetLocal(bool on) {
    m_local = on;
    if (on) m_relative = true;
}

CZFullKS* CZPoseSwitchAction::GetState() const {
    return ZGetLinked<CZFullKS>(m_state);
}

void CZPoseSwitchAction::SetState(CZFullKS* state) {
    SetTarget(&m_state, state);
}

// The object must not be null, as its pose is read here. That pose is absolute: if the action is
// made relative later, the stored values should be set anew, or an object at x = 2 would be sent
// to x = 4.
void CZPoseSwitchAction::SetUp(CZFullKS* state, int part, CZAnimDriver* driver) {
    BeginSetUp();
    SetState(state);
    m_part = part;
    m_pose = GetPose(*state);
    SetDriver(driver);
}

void CZPoseSwitchAction::Reset() {
    SetState(nullptr);
    m_hasBefore = false;
    CZTabledParams::Reset();
}

CZPoseSwitchAction::Pose CZPoseSwitchAction::GetPose(const CZFullKS& state) {
    return {state.GetPosition(), state.GetOrientation(), state.GetScale()};
}

// Needs an existing object when the values are relative or local. With (1, 0, 0) stored and the
// object at (5, 0, 0), a relative goal is (6, 0, 0). If the object has unit scale and its x axis
// points along y, the local goal is (5, 1, 0). Scales are added and not multiplied, so a stored
// scale of zero keeps the size.
CZPoseSwitchAction::Pose CZPoseSwitchAction::GetGoal() const {
    Pose goal = m_pose;
    if (!m_relative && !m_local) return goal;
    const CZFullKS& state = *GetState();
    // The side of the multiplication decides whose axes the turn is about, so the two branches
    // can't be merged.
    if (m_local) {
        state.TransformVectorInPlace(&goal.position);
        goal.orientation.PreMultiplyBy(state.GetOrientation());
    } else {
        goal.orientation.MultiplyBy(state.GetOrientation());
    }
    goal.position += state.GetPosition();
    goal.scale += state.GetScale();
    return goal;
}

// The part is kZNoParam until SetUp or a read sets it, and a stream can hold any number, so
// callers check it before ApplyPose.
bool CZPoseSwitchAction::HasPart() const {
    return m_part == kZParamKSPosition || m_part == kZParamKSOrientation || m_part == kZParamKSScale ||
           m_part == kZWholeEntity;
}

// The object must exist; both callers check that first.
void CZPoseSwitchAction::ApplyPose(const Pose& pose) {
    CZFullKS* state = GetState();
    const bool all = m_part == kZWholeEntity;
    if (all || m_part == kZParamKSPosition) state->SetPosition(pose.position);
    if (all || m_part == kZParamKSOrientation) state->SetOrientation(pose.orientation);
    if (all || m_part == kZParamKSScale) state->SetScale(pose.scale);
    ZHoldInGroup(state, m_part);
}

void CZPoseSwitchAction::Start(float late) {
    if (!GetState()) return;
    m_play.Stop();  // the play of an earlier start
    // Comes before the pose is read, so that m_before and the goal both start from the settled
    // state.
    ZSettleInGroups(GetState()->GetFirstObject());
    // All three parts are kept, whatever m_part is; RestoreInitialState picks the one it needs.
    m_before = GetPose(*GetState());
    m_hasBefore = true;
    if (!TakesTime()) {
        // When all three parts are set together, the stored values are always absolute.
        if (HasPart()) ApplyPose(m_part == kZWholeEntity ? m_pose : GetGoal());
        return;
    }

    // The group of the object may move meanwhile. A relative move goes on within it; an absolute one ends at
    // its place in the world. So do turns: seen from a group, half and full ones could take another way.
    Pose goal = GetGoal();
    CZVector3 start = m_before.position;
    // Only moves are tied to the group. Turns, scales and absolute moves get no reference object.
    const bool isRelativeMove = (m_relative || m_local) && m_part == kZParamKSPosition;
    const CZGroupCns* tie = isRelativeMove ? ZGetGroupCns(GetState()) : nullptr;
    CZFullKS* group = tie && tie->IsActive() ? tie->GetReferenceKS() : nullptr;
    if (group) {
        // Both ends must be in the same frame. With an unturned group of unit scale at x = 10, a
        // move from 12 to 13 becomes one from 2 to 3. If the group is at x = 20 when the move
        // ends, the object arrives at 23.
        group->InverseTransformPointInPlace(&start);
        group->InverseTransformPointInPlace(&goal.position);
    }

    // To set all three parts, the keys of the map are used as they are.
    CZParamValue from, to;
    if (m_part == kZParamKSPosition) {
        from.SetVector3(start);
        to.SetVector3(goal.position);
    } else if (m_part == kZParamKSOrientation) {
        from.SetOrientation(m_before.orientation);
        to.SetOrientation(goal.orientation);
    } else if (m_part == kZParamKSScale) {
        from.SetVector3(m_before.scale);
        to.SetVector3(goal.scale);
    }
    // The cast is unchecked, so SetUp must be given a driver of this class; ReadRefs asks for the
    // class when it reads one.
    auto* driver = static_cast<CZBaseKSAnimDriver*>(GetDriver());
    // Set on each start, even to null, because the driver may still hold the group of an earlier
    // one.
    driver->SetReferenceKS(group);
    driver->SetRelative(group != nullptr);
    m_play.Start(from, to, m_duration, m_interp, late);
}

// Puts back only the part that was switched. If that was the position, a turn made by something
// else meanwhile is kept.
void CZPoseSwitchAction::RestoreInitialState() {
    if (!m_hasBefore || !GetState() || !HasPart()) return;
    m_hasBefore = false;
    ApplyPose(m_before);
}

// ---- Their records

int CZPoseSwitchAction::WritePose(CZOStream& stream) const {
    // The part comes first because it decides which values follow. With kZNoParam, none do.
    const bool all = m_part == kZWholeEntity;
    stream.WriteInt(m_part);
    if (all || m_part == kZParamKSPosition) m_pose.position.Write(stream);
    if (all || m_part == kZParamKSOrientation) m_pose.orientation.Write(stream);
    if (all || m_part == kZParamKSScale) m_pose.scale.Write(stream);
    return stream.GetStatus();
}

// Parts that the record lacks keep their present values.
int CZPoseSwitchAction::ReadPose(CZIStream& stream) {
    stream.ReadInt(&m_part);
    const bool all = m_part == kZWholeEntity;
    if (all || m_part == kZParamKSPosition) m_pose.position.Read(stream);
    if (all || m_part == kZParamKSOrientation) m_pose.orientation.Read(stream);
    if (all || m_part == kZParamKSScale) m_pose.scale.Read(stream);
    return stream.GetStatus();
}

// Old streams always switch the whole pose.
int CZPoseSwitchAction::ReadOldPose(CZIStream& stream) {
    // The old record has the rotation as a quaternion with w first, between position and scale,
    // and no field for the part.
    CZQuat rotation;
    m_pose.position.Read(stream);
    stream.ReadFloat(&rotation.w);
    stream.ReadFloat(&rotation.x);
    stream.ReadFloat(&rotation.y);
    stream.ReadFloat(&rotation.z);
    ZSetOrientationFromQuat(&m_pose.orientation, rotation);
    m_part = kZWholeEntity;
    return m_pose.scale.Read(stream);
}

int CZPoseSwitchAction::WriteData(CZOStream& stream) {
    const int status = CZTabledParams::WriteData(stream);
    if (ZFailed(status)) return status;
    WritePose(stream);
    stream.WriteFloat(m_duration);
    stream.WriteBoundedValue(kZInterpLast, unsigned(m_interp));
    stream.WriteBools2(m_relative, m_local);
    // The pose from before the start matters only to an action saved while running. Unlike the
    // stored pose, it is written with all three parts.
    if (!ZHasSavedState(stream)) return stream.GetStatus();
    stream.WriteBool(m_hasBefore);
    if (!m_hasBefore) return stream.GetStatus();
    m_before.position.Write(stream);
    m_before.orientation.Write(stream);
    return m_before.scale.Write(stream);
}

int CZPoseSwitchAction::ReadData(CZIStream& stream) {
    const int status = CZTabledParams::ReadData(stream);
    if (ZFailed(status)) return status;
    // Must be tested before ReadPose: an old record begins with the position, which would be taken
    // for the part. Nothing follows the old pose, so the duration, flags and m_before keep their
    // values.
    if (stream.IsVersionBefore(1, 0, 827)) return ReadOldPose(stream);
    ReadPose(stream);
    stream.ReadFloat(&m_duration);
    // Streams before this version have no interpolation, and the present one is kept.
    if (stream.IsVersionAtLeast(3, 0, 27)) stream.ReadBoundedValue(kZInterpLast, &m_interp);
    stream.ReadBools2(&m_relative, &m_local);
    if (!ZHasSavedState(stream)) return stream.GetStatus();
    stream.ReadBool(&m_hasBefore);
    if (!m_hasBefore) return stream.GetStatus();
    m_before.position.Read(stream);
    m_before.orientation.Read(stream);
    return m_before.scale.Read(stream);
}

int CZPoseSwitchAction::WriteRefs(CZOStream& stream) {
    int status = ZWriteRef(*this, stream, GetState());
    if (!ZFailed(status)) status = stream.WriteBool(GetDriver() != nullptr);
    return ZFailed(status) || !GetDriver() ? status : ZWriteRef(*this, stream, GetDriver());
}

int CZPoseSwitchAction::ReadRefs(CZIStream& stream) {
    CZFullKS* state = nullptr;
    CZBaseKSAnimDriver* driver = nullptr;
    bool hasDriver = false;
    int status = ZReadRef(*this, stream, kZClassFullKS, &state);
    // Older streams have no such flag, so hasDriver stays false and the action ends up without a
    // driver.
    if (!ZFailed(status) && stream.IsVersionAtLeast(1, 0, 827)) status = stream.ReadBool(&hasDriver);
    if (!ZFailed(status) && hasDriver) status = ZReadRef(*this, stream, kZClassBaseKSAnimDriver, &driver);
    if (ZFailed(status)) return status;
    // Links are set only after all reads have succeeded, so a failure changes neither.
    SetState(state);
    SetDriver(driver);
    return status;
}

// The constraint itself: links, record, parameters, and the placement of a single object.
#include "animation/curve_cns.h"

#include <algorithm>

#include "animation/constraint_util.h"
#include "core/param_value.h"
#include "entity/entity_refs.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"

// Input slots 0 to 2 are the constraint itself, the curve and the pose of the curve's shape; the
// placed objects' poses follow.
constexpr int kFirstObjectInput = 3;
constexpr int kLastCornerTangent = kZTangentAverage;
constexpr int kLastUpMode = 3;  // means none, too

// ---- Links

void CZCurveCns::Attach(CZFullKS* state, CZShape* curveShape, CZPoseMixer* mixer) {
    AttachTo(state, curveShape, mixer);
}

// Fetches the curve and its pose from the shape and gives both to the guide, which keeps pointers
// of its own. The two change together: with either missing, HasCurve is false and nothing is
// placed. A null target clears the pose.
void CZCurveCns::TakeTarget(CZEntity* target) {
    const auto* shape = static_cast<CZShape*>(target);
    m_guide.curve = ZCastTo<CZCurve>(ZGetGeometryOf(shape));
    m_guide.state = m_target = shape ? shape->GetKS() : nullptr;
}

void CZCurveCns::Reset() {
    Unlink();
    // Clear the records while the guide still names the curve's pose: RemoveInfo compares with it
    // to keep an input link that the curve needs as well. With false, the framework isn't asked to
    // delete unused mixers.
    m_layout.Clear(false);
    m_guide.curve = nullptr;
    m_guide.state = nullptr;
    CZTargetCns::Reset();
}

// In multi-object mode the count follows the records and not the group, so it changes when Sync
// changes the list. Four records make 7 inputs; a single object makes 4.
int CZCurveCns::GetInputCount() const {
    return kFirstObjectInput + (m_multiObject ? m_layout.GetCount() : 1);
}

int CZCurveCns::GetOutputCount() const {
    if (m_multiObject) return m_layout.GetCount();
    // The second output is the constraint's own position parameter, which the projection can
    // rewrite during an update.
    return m_project ? 2 : 1;
}

CZSlot CZCurveCns::GetInput(int slot) const {
    if (slot == 0) return {const_cast<CZCurveCns*>(this), kZWholeEntity};
    if (slot == 1) return {m_guide.curve, kZWholeEntity};
    if (slot == 2) return {m_target, kZWholeEntity};
    if (!m_multiObject) return {m_state, kZParamKSPosition};
    // Slot 5 stands for record 2. A record that has lost a link keeps its slot, with a null
    // entity, so that the slots after it don't shift before the next Sync.
    const CZCurveCnsedObjInfo* placed = m_layout.GetInfo(slot - kFirstObjectInput);
    return {placed ? placed->GetKS() : nullptr, kZParamKSPosition};
}

int CZCurveCns::GetChannel() const {
    return m_guide.settings.orient ? kZMixPosOri : kZMixPosition;
}

CZSlot CZCurveCns::GetOutput(int slot) const {
    if (m_multiObject) {
        const CZCurveCnsedObjInfo* placed = m_layout.GetInfo(slot);
        return {placed ? placed->GetMixer() : nullptr, GetChannel()};
    }
    if (slot == 0) return {m_mixer, GetChannel()};
    return {const_cast<CZCurveCns*>(this), kZParamCurveCnsPosition};
}

// The constraint reads an object's pose and also adds to it. With priority 5 it reads the pose at
// level 4, and so doesn't ask for the result that it helps to make.
int CZCurveCns::GetSlotPriority(int slot) const {
    return slot < kFirstObjectInput ? CZTargetCns::GetSlotPriority(slot) : m_priority - 1;
}

// The constraint can lose any object that it places, but not its own mixer.
bool CZCurveCns::DrivesParam(CZEntity* entity, int paramId) const {
    return paramId == kZWholeEntity && entity == m_mixer;
}

bool CZCurveCns::DependsOnParam(CZEntity* entity, int paramId) const {
    return CZTargetCns::DependsOnParam(entity, paramId) ||
           (paramId == kZWholeEntity && entity == m_guide.curve);
}

void CZCurveCns::UnlinkOutput(CZEntity* entity, int paramId) {
    if (paramId == kZWholeEntity) m_layout.ReplaceMixer(entity, nullptr);
}

void CZCurveCns::UnlinkInput(CZEntity* entity, int paramId) {
    if (paramId != kZWholeEntity || !m_layout.DropState(entity)) CZTargetCns::UnlinkInput(entity, paramId);
}

bool CZCurveCns::SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) {
    if (oldMixer == m_mixer) return CZTargetCns::SetPoseMixer(oldMixer, newMixer);
    return m_multiObject && m_layout.ReplaceMixer(oldMixer, newMixer);
}

CZConstraint* CZCurveCns::CloneFor(CZFullKS* state) {
    CZPoseMixer* mixer = nullptr;
    auto* clone = MakeClone<CZCurveCns>(state, &mixer);
    if (!clone) return nullptr;
    // Attach first: GetGroup finds the group through the constrained pose, and the multi-object
    // test below relies on it.
    clone->Attach(state, static_cast<CZShape*>(GetTarget()), mixer);
    clone->m_guide.settings = m_guide.settings;
    clone->m_layout.settings = m_layout.settings;
    clone->m_position = m_position;
    clone->m_positionSet = m_positionSet;
    clone->m_byLength = m_byLength;
    clone->m_project = m_project;
    clone->m_spare = m_spare;
    clone->m_priority = m_priority;
    clone->m_multiObject = m_multiObject && clone->m_layout.GetGroup();
    // Sync requests the children's mixers at the clone's priority, so that has to be copied
    // before. The records then exist by the time the framework gets the clone and can ask for its
    // slots.
    if (clone->m_multiObject) clone->m_layout.Sync();
    GetFramework()->AddProcessor(clone, true);
    return clone;
}

int CZCurveCns::GetTranslationFreedom(CZParamValue* value) {
    value->SetType(kZParamTypeNone);
    return m_project ? kZFreedomAxis : kZFreedomFixed;
}

bool CZCurveCns::GetMoveLimits(CZObject* object, CZVector3* minFree, CZVector3* maxFree) {
    return m_multiObject && m_layout.GetMoveLimits(object, minFree, maxFree);
}

// ---- The record

int CZCurveCns::WriteData(CZOStream& stream) {
    // Order and packing must match what ReadData does for the newest version. The records aren't
    // stored: after loading, the first update in multi-object mode builds them from the group.
    const int status = CZTargetCns::WriteData(stream);
    if (ZFailed(status)) return status;
    const CZCurveGuide::Settings& guide = m_guide.settings;
    const CZCurveLayout::Settings& layout = m_layout.settings;
    stream.WriteFloat(m_position);
    stream.WriteBools7(m_project, m_byLength, guide.orient, layout.cacheBoxes, m_multiObject,
                       layout.keepApart, !layout.resolveOverlaps);
    stream.WriteFloat(guide.tolerance);
    stream.WriteFloat(layout.searchStep);
    stream.WriteFloat(layout.snapBackDistance);
    guide.axis.Write(stream);
    stream.WriteBoundedValue(3, unsigned(guide.cornerTangent));
    stream.WriteBoundedValue(4, unsigned(guide.upMode));
    for (const CZVector3& v : {guide.upAxis, guide.upPoint, guide.upVector}) v.Write(stream);
    stream.WriteFloat(m_spare);
    return stream.WriteLong(m_priority);
}

int CZCurveCns::ReadData(CZIStream& stream) {
    const int status = CZTargetCns::ReadData(stream);
    if (ZFailed(status)) return status;
    CZCurveGuide::Settings& guide = m_guide.settings;
    CZCurveLayout::Settings& layout = m_layout.settings;
    // Older versions wrote flags that have no field any more. They still have to be read, so that
    // the later ones land in the right variables.
    bool dropped = false, leaveOverlaps = false;
    stream.ReadFloat(&m_position);
    // The oldest layout ends after the axis. It holds no priority, so one is derived from whether
    // the object turns; fields that aren't read keep the values they had.
    if (stream.IsVersionAtMost(1, 0, 813)) {
        float droppedValue = 0;
        stream.ReadFloat(&droppedValue);
        stream.ReadBool(&guide.orient);
        stream.ReadFloat(&guide.tolerance);
        m_priority = guide.orient ? kZMixerPriorityTurn : kZMixerPriorityNormal;
        return guide.axis.Read(stream);
    }

    // These flags were added later.
    if (stream.IsVersionBefore(1, 5, 125))
        stream.ReadBools4(&m_project, &m_byLength, &guide.orient, &dropped);
    else if (stream.IsVersionBefore(1, 5, 126))
        stream.ReadBools7(&m_project, &m_byLength, &guide.orient, &dropped, &dropped, &m_multiObject,
                          &layout.keepApart);
    else if (stream.IsVersionBefore(1, 5, 127))
        stream.ReadBools6(&m_project, &m_byLength, &guide.orient, &dropped, &m_multiObject,
                          &layout.keepApart);
    else
        stream.ReadBools7(&m_project, &m_byLength, &guide.orient, &layout.cacheBoxes, &m_multiObject,
                          &layout.keepApart, &leaveOverlaps);
    // The flag is stored inverted. The older branches leave it false, so files without it get
    // their overlaps resolved.
    layout.resolveOverlaps = !leaveOverlaps;

    stream.ReadFloat(&guide.tolerance);
    if (stream.IsVersionAtLeast(1, 5, 127)) {
        stream.ReadFloat(&layout.searchStep);
        stream.ReadFloat(&layout.snapBackDistance);
    }
    guide.axis.Read(stream);
    if (stream.IsVersionAtLeast(1, 5, 126)) {
        stream.ReadBoundedValue(3, &guide.cornerTangent);
        stream.ReadBoundedValue(4, &guide.upMode);
        // A file may name a mode beyond the last known one. It is cut down to that, and for the up
        // mode this means none.
        guide.cornerTangent = std::min(guide.cornerTangent, kLastCornerTangent);
        guide.upMode = std::min(guide.upMode, kLastUpMode);
        for (CZVector3* v : {&guide.upAxis, &guide.upPoint, &guide.upVector}) v->Read(stream);
    }
    stream.ReadFloat(&m_spare);
    // Versions up to 1.5.106 store no priority and keep this one; for later ones the stored value
    // replaces it. Negative values become 0.
    m_priority = guide.orient ? kZMixerPriorityTurn : kZMixerPriorityNormal;
    if (stream.IsVersionAfter(1, 5, 106)) stream.ReadLong(&m_priority);
    m_priority = std::max(m_priority, 0);
    return stream.GetStatus();
}

// ---- Parameters

// Zero vectors are ignored.
static void SetDirection(CZVector3* direction, const CZVector3& value) {
    if (!value.IsZero()) *direction = value;
}

const CZParamRow* CZCurveCns::FindParam(int id) {
    using T = CZCurveCns;
    // Some setters limit a value or update what depends on it, so writes to these parameters
    // should go through the table. The axis presets have no field: they are worked out from the
    // axis, and writing one overwrites it.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_project, &T::SetProject>(kZParamCurveCnsProject),
        ZParam<&T::m_position,
               [](T& self, float position) {
                   self.m_position = position;
                   // Tells UpdateProjection to keep this value for one update. Otherwise, while
                   // projecting, the point nearest to the object's old place would replace it
                   // before it took effect.
                   self.m_positionSet = true;
               }>(kZParamCurveCnsPosition),
        ZParam<[](const T& self) { return self.m_guide.settings.tolerance; },
               [](T& self, float value) { self.m_guide.settings.tolerance = std::max(value, 0.0f); }>(
            kZParamCurveCnsTolerance),
        ZParam<[](const T& self) { return self.m_guide.settings.orient; }, &T::SetOrient>(
            kZParamCurveCnsOrient),
        ZParam<&T::GetAxis, &T::SetAxis>(kZParamCurveCnsAxis),
        ZParam<[](const T& self) { return self.m_byLength ? 0 : 1; },
               [](T& self, int mode) { self.SetPositionMode(mode == 0); }>(kZParamCurveCnsParamMode)
            .NotAnimatable(),
        ZParam<&T::m_spare>(kZParamCurveCnsSpare),
        ZParam<[](const T& self) { return ZFindBoxFace(self.m_guide.settings.axis); },
               [](T& self, int preset) { ZSetAxisPreset(preset, &self.m_guide.settings.axis); }>(
            kZParamCurveCnsAxisPreset),
        ZParam<[](const T& self) { return self.m_layout.settings.cacheBoxes; },
               [](T& self, bool on) { self.m_layout.settings.cacheBoxes = on; }>(kZParamCurveCnsCacheBoxes),
        ZParam<&T::IsMultiObject, &T::SetMultiObject>(kZParamCurveCnsMultiObject),
        ZParam<[](const T& self) { return self.m_layout.settings.keepApart; }, &T::SetKeepApart>(
            kZParamCurveCnsKeepApart),
        ZParam<[](const T& self) { return self.m_guide.settings.upMode; },
               [](T& self, int mode) { self.m_guide.settings.upMode = std::clamp(mode, 0, kLastUpMode); }>(
            kZParamCurveCnsUpMode),
        ZParam<[](const T& self) { return self.m_guide.settings.upAxis; },
               [](T& self, const CZVector3& axis) { SetDirection(&self.m_guide.settings.upAxis, axis); }>(
            kZParamCurveCnsUpAxis),
        ZParam<[](const T& self) { return ZFindBoxFace(self.m_guide.settings.upAxis); },
               [](T& self, int preset) { ZSetAxisPreset(preset, &self.m_guide.settings.upAxis); }>(
            kZParamCurveCnsUpAxisPreset),
        ZParam<[](const T& self) { return self.m_guide.settings.upPoint; },
               [](T& self, const CZVector3& point) { self.m_guide.settings.upPoint = point; }>(
            kZParamCurveCnsUpPoint),
        ZParam<[](const T& self) { return self.m_guide.settings.upVector; },
               [](T& self, const CZVector3& up) { SetDirection(&self.m_guide.settings.upVector, up); }>(
            kZParamCurveCnsUpVector),
        ZParam<[](const T& self) { return self.m_guide.settings.cornerTangent; },
               [](T& self, int side) {
                   self.m_guide.settings.cornerTangent = std::clamp(side, 0, kLastCornerTangent);
               }>(kZParamCurveCnsCornerTangent),
        ZParam<[](const T& self) { return self.m_layout.settings.searchStep; },
               [](T& self, float step) { self.m_layout.settings.searchStep = std::max(step, 0.0f); }>(
            kZParamCurveCnsSearchStep),
        ZParam<[](const T& self) { return self.m_layout.settings.snapBackDistance; },
               [](T& self, float distance) { self.m_layout.settings.snapBackDistance = distance; }>(
            kZParamCurveCnsSnapBackDistance),
        ZParam<[](const T& self) { return self.m_layout.settings.resolveOverlaps; },
               [](T& self, bool on) { self.m_layout.settings.resolveOverlaps = on; }>(
            kZParamCurveCnsResolveOverlaps),
    };
    return ZFindParam<kRows>(id);
}

CZVector3 CZCurveCns::GetAxis(int qualifier) const {
    CZVector3 axis = m_guide.settings.axis;
    // The axis is kept in the object's frame and so turns with the object. World coordinates pass
    // through the present pose here, and through its inverse in SetAxis.
    if (qualifier == kZWorldCoordinates && m_state) m_state->TransformVectorInPlace(&axis);
    return axis;
}

void CZCurveCns::SetAxis(int qualifier, const CZVector3& axis) {
    CZVector3 local = axis;
    if (qualifier == kZWorldCoordinates && m_state) m_state->InverseTransformVectorInPlace(&local);
    SetDirection(&m_guide.settings.axis, local);
}

void CZCurveCns::SetProject(bool on) {
    if (on == m_project) return;
    m_project = on;
    TellSlotsChanged();
}

void CZCurveCns::SetOrient(bool on) {
    const int priority = on ? kZMixerPriorityOrient : kZMixerPriorityNormal;
    // Both must match for an early return: a constraint read from a file can have another priority
    // than the one set here, and setting the same value again then still changes it.
    if (on == m_guide.settings.orient && priority == m_priority) return;
    m_guide.settings.orient = on;
    m_priority = priority;
    TellSlotsChanged();
}

// The object keeps its place; only the unit of the position changes.
void CZCurveCns::SetPositionMode(bool byLength) {
    if (byLength == m_byLength) return;
    m_byLength = byLength;
    // Records count control points in either mode, so their places are found again from the poses
    // and not converted. Sync comes first to give children added since the last update a record.
    if (m_multiObject) {
        const bool changed = m_layout.Sync();
        m_layout.FindPlaces();
        if (changed) TellSlotsChanged();
    } else if (m_state) {
        // In the middle of a straight open curve with 5 evenly spaced control points, the position
        // is 0.5 by length and 2 by points. Without a curve it becomes 0.
        m_position = m_guide.FindNearest(m_state->GetPosition(), byLength);
    }
}

void CZCurveCns::SetMultiObject(bool on) {
    if (on == m_multiObject || (on && !m_layout.GetGroup())) return;
    // Change the mode before touching the records: removing them can make the framework ask for
    // the slots, which then have to fit the new mode.
    m_multiObject = on;
    m_layout.Clear(true);
    if (on) m_layout.Sync();
    TellSlotsChanged();
}

void CZCurveCns::SetKeepApart(bool on) {
    if (m_multiObject) m_layout.SetKeepApart(on);
}

// ---- One object on the curve

void CZCurveCns::UpdateProjection() {
    // A position set to 0.25 through the parameter is still 0.25 after the next update; the one
    // after that follows the object again. The flag is cleared even when not projecting, so that
    // an old one can't hold up a later projection.
    if (m_project && !m_positionSet && m_state)
        m_position = m_guide.FindNearest(m_state->GetPosition(), m_byLength);
    m_positionSet = false;
}

int CZCurveCns::Update() {
    if (m_multiObject) {
        if (m_layout.Update()) TellSlotsChanged();
        return kZDone;
    }
    // GetPose uses the curve and its pose without testing them, so HasCurve has to come first. If
    // anything is missing, the mixer gets nothing.
    if (!m_state || !m_mixer || !m_guide.HasCurve()) return kZDone;
    UpdateProjection();
    CZVector3 position;
    CZOrientation orientation;
    const bool turns = m_guide.GetPose(m_state, m_position, m_byLength, &position, &orientation);
    m_mixer->AddPosition(position, GetWeight());
    if (turns) m_mixer->AddOrientation(orientation, GetWeight());
    return kZDone;
}

int CZCurveCns::GetEditParamFor(int flags, int paramId) const {
    return !m_multiObject && (flags & kZRecaptureValues) ? kZParamCurveCnsPosition : kZNoParam;
}

bool CZCurveCns::RecaptureOffsets(int flags, int paramId) {
    if (m_multiObject) return false;
    // Values are recaptured by projecting the object again, offsets by taking over the axis that
    // lies along the curve. If both flags are set, the values win.
    if (flags & kZRecaptureValues) {
        UpdateProjection();
        return true;
    }
    return (flags & kZRecaptureOffsets) && m_guide.settings.orient && m_mixer &&
           m_mixer->MatchParamId(paramId, kZMixAll) && CaptureAxis();
}

// Makes the axis that points along the curve now the one to keep aligned.
bool CZCurveCns::CaptureAxis() {
    if (!m_state || !m_guide.HasCurve()) return false;
    CZVector3 tangent = m_guide.GetTangent(m_position, m_byLength);
    // Where the curve has no direction, the old axis stays.
    if (tangent.IsZero()) return false;
    // For an unscaled object turned 90 degrees about z, a tangent along the world's x gives the
    // axis (0, -1, 0) in the object's frame. The axis is then aligned with the curve in the
    // present pose, so the object needn't turn to follow it.
    m_state->InverseTransformVectorInPlace(&tangent);
    tangent.Normalize();
    m_guide.settings.axis = tangent;
    return true;
}

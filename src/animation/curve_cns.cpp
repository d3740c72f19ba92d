// The constraint itself: links, record, parameters, and the place of a single object.
#include "animation/curve_cns.h"

#include <algorithm>

#include "animation/constraint_util.h"
#include "core/param_value.h"
#include "entity/entity_refs.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"

constexpr int kFirstObjectInput = 3;
constexpr int kLastCornerTangent = kZTangentAverage;
constexpr int kLastUpMode = 3;  // another way to have none

// ---- Links

void CZCurveCns::Attach(CZFullKS* state, CZShape* curveShape, CZPoseMixer* mixer) {
    AttachTo(state, curveShape, mixer);
}

void CZCurveCns::TakeTarget(CZEntity* target) {
    const auto* shape = static_cast<CZShape*>(target);
    CZGeometry* geometry = GetGeometryOf(shape);
    m_curve = ZCastTo<CZCurve>(geometry);
    m_target = shape ? shape->GetKS() : nullptr;
}

void CZCurveCns::Reset() {
    Unlink();
    RemoveAllInfos(false);
    m_curve = nullptr;
    CZTargetCns::Reset();
}

int CZCurveCns::GetInputCount() const {
    return kFirstObjectInput + (m_settings.multiObject ? int(m_infos.size()) : 1);
}

int CZCurveCns::GetOutputCount() const {
    if (m_settings.multiObject) return int(m_infos.size());
    return m_settings.project ? 2 : 1;
}

void CZCurveCns::GetInput(int slot, CZIOEntity** entity, int* paramId) const {
    *paramId = kZWholeEntity;
    if (slot == 0) {
        *entity = const_cast<CZCurveCns*>(this);
    } else if (slot == 1) {
        *entity = m_curve;
    } else if (slot == 2) {
        *entity = m_target;
    } else {
        const Info* info = m_settings.multiObject ? GetLiveInfo(slot - kFirstObjectInput) : nullptr;
        *entity = info ? info->GetKS() : m_settings.multiObject ? nullptr : m_state;
        *paramId = kZParamKSPosition;
    }
}

int CZCurveCns::GetChannel() const {
    return m_settings.orient ? kZMixPosOri : kZMixPosition;
}

void CZCurveCns::GetOutput(int slot, CZIOEntity** entity, int* paramId) const {
    if (m_settings.multiObject) {
        const Info* info = GetLiveInfo(slot);
        *entity = info ? info->GetMixer() : nullptr;
        *paramId = GetChannel();
    } else if (slot == 0) {
        *entity = m_mixer;
        *paramId = GetChannel();
    } else {
        *entity = const_cast<CZCurveCns*>(this);
        *paramId = kZParamCurveCnsPosition;
    }
}

int CZCurveCns::GetSlotPriority(int slot) const {
    return slot < kFirstObjectInput ? CZTargetCns::GetSlotPriority(slot) : m_priority - 1;
}

// It can lose any of the objects that it places, but not what it is made of.
bool CZCurveCns::DrivesParam(CZEntity* entity, int paramId) const {
    return paramId == kZWholeEntity && entity == m_mixer;
}

bool CZCurveCns::DependsOnParam(CZEntity* entity, int paramId) const {
    return CZTargetCns::DependsOnParam(entity, paramId) || (paramId == kZWholeEntity && entity == m_curve);
}

void CZCurveCns::UnlinkOutput(CZEntity* entity, int paramId) {
    Info* info = paramId == kZWholeEntity ? FindInfo(entity) : nullptr;
    if (!info || info->mixer.GetEntity() != entity) return;
    info->GetMixer()->RemoveDriver(this);
    info->mixer.Detach();
}

void CZCurveCns::UnlinkInput(CZEntity* entity, int paramId) {
    Info* info = paramId == kZWholeEntity ? FindInfo(entity) : nullptr;
    if (!info || info->state.GetEntity() != entity) return CZTargetCns::UnlinkInput(entity, paramId);
    info->GetKS()->RemoveInputUser(this);
    info->state.Detach();
}

bool CZCurveCns::SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) {
    if (oldMixer == m_mixer) return CZTargetCns::SetPoseMixer(oldMixer, newMixer);
    Info* info = m_settings.multiObject ? FindInfo(oldMixer) : nullptr;
    if (!info) return false;
    oldMixer->RemoveDriver(this);
    info->mixer.SetEntity(newMixer);
    if (newMixer) newMixer->AddDriver(this);
    return true;
}

CZConstraint* CZCurveCns::CloneFor(CZFullKS* state) {
    CZPoseMixer* mixer = nullptr;
    auto* clone = MakeClone<CZCurveCns>(state, &mixer);
    if (!clone) return nullptr;
    clone->Attach(state, static_cast<CZShape*>(GetTarget()), mixer);
    clone->m_settings = m_settings;
    clone->m_priority = m_priority;
    if (clone->m_settings.multiObject) {
        clone->m_settings.multiObject = clone->GetGroup() != nullptr;
        clone->SyncInfos();
    }
    GetFramework()->AddProcessor(clone, true);
    return clone;
}

int CZCurveCns::GetTranslationFreedom(CZParamValue* value) {
    value->SetType(kZParamTypeNone);
    return m_settings.project ? kZFreedomAxis : kZFreedomFixed;
}

// ---- The record

int CZCurveCns::WriteData(CZOStream& stream) {
    const int status = CZTargetCns::WriteData(stream);
    if (ZFailed(status)) return status;
    const Settings& s = m_settings;
    stream.WriteFloat(s.position);
    stream.WriteBools7(s.project, s.byLength, s.orient, s.cacheBoxes, s.multiObject, s.keepApart,
                       !s.resolveOverlaps);
    stream.WriteFloat(s.tolerance);
    stream.WriteFloat(s.searchStep);
    stream.WriteFloat(s.snapBackDistance);
    s.axis.Write(stream);
    stream.WriteBoundedValue(3, unsigned(s.cornerTangent));
    stream.WriteBoundedValue(4, unsigned(s.upMode));
    for (const CZVector3& v : {s.upAxis, s.upPoint, s.upVector}) v.Write(stream);
    stream.WriteFloat(s.spare);
    return stream.WriteLong(m_priority);
}

int CZCurveCns::ReadData(CZIStream& stream) {
    const int status = CZTargetCns::ReadData(stream);
    if (ZFailed(status)) return status;
    Settings& s = m_settings;
    bool dropped = false, leaveOverlaps = false;
    stream.ReadFloat(&s.position);
    if (stream.IsVersionAtMost(1, 0, 813)) {
        float droppedValue = 0;
        stream.ReadFloat(&droppedValue);
        stream.ReadBool(&s.orient);
        stream.ReadFloat(&s.tolerance);
        m_priority = s.orient ? kZMixerPriorityTurn : kZMixerPriorityNormal;
        return s.axis.Read(stream);
    }

    // The flags that came since.
    if (stream.IsVersionAtMost(1, 5, 124))
        stream.ReadBools4(&s.project, &s.byLength, &s.orient, &dropped);
    else if (stream.IsVersionAtMost(1, 5, 125))
        stream.ReadBools7(&s.project, &s.byLength, &s.orient, &dropped, &dropped, &s.multiObject,
                          &s.keepApart);
    else if (stream.IsVersionAtMost(1, 5, 126))
        stream.ReadBools6(&s.project, &s.byLength, &s.orient, &dropped, &s.multiObject, &s.keepApart);
    else
        stream.ReadBools7(&s.project, &s.byLength, &s.orient, &s.cacheBoxes, &s.multiObject, &s.keepApart,
                          &leaveOverlaps);
    s.resolveOverlaps = !leaveOverlaps;

    stream.ReadFloat(&s.tolerance);
    if (stream.IsVersionAtLeast(1, 5, 127)) {
        stream.ReadFloat(&s.searchStep);
        stream.ReadFloat(&s.snapBackDistance);
    }
    s.axis.Read(stream);
    if (stream.IsVersionAtLeast(1, 5, 126)) {
        stream.ReadBoundedValue(3, &s.cornerTangent);
        stream.ReadBoundedValue(4, &s.upMode);
        s.cornerTangent = std::min(s.cornerTangent, kLastCornerTangent);
        s.upMode = std::min(s.upMode, kLastUpMode);
        for (CZVector3* v : {&s.upAxis, &s.upPoint, &s.upVector}) v->Read(stream);
    }
    stream.ReadFloat(&s.spare);
    m_priority = s.orient ? kZMixerPriorityTurn : kZMixerPriorityNormal;
    if (stream.IsVersionAfter(1, 5, 106)) stream.ReadLong(&m_priority);
    m_priority = std::max(m_priority, 0);
    return stream.GetStatus();
}

// ---- Parameters

// Zero is no direction.
static void SetDirection(CZVector3* direction, const CZVector3& value) {
    if (!value.IsZero()) *direction = value;
}

const CZParamRow* CZCurveCns::FindParam(int id) {
    using T = CZCurveCns;
    static constexpr CZParamRow kRows[] = {
        ZParam<[](const T& self) { return self.m_settings.project; }, &T::SetProject>(kZParamCurveCnsProject),
        ZParam<[](const T& self) { return self.m_settings.position; },
               [](T& self, float position) {
                   self.m_settings.position = position;
                   self.m_settings.positionSet = true;
               }>(kZParamCurveCnsPosition),
        ZParam<[](const T& self) { return self.m_settings.tolerance; },
               [](T& self, float value) { self.m_settings.tolerance = std::max(value, 0.0f); }>(
            kZParamCurveCnsTolerance),
        ZParam<[](const T& self) { return self.m_settings.orient; }, &T::SetOrient>(kZParamCurveCnsOrient),
        ZParam<&T::GetAxis, &T::SetAxis>(kZParamCurveCnsAxis),
        ZParam<[](const T& self) { return self.m_settings.byLength ? 0 : 1; },
               [](T& self, int mode) { self.SetPositionMode(mode == 0); }>(kZParamCurveCnsParamMode)
            .NotAnimatable(),
        ZParam<[](const T& self) { return self.m_settings.spare; },
               [](T& self, float value) { self.m_settings.spare = value; }>(kZParamCurveCnsSpare),
        ZParam<[](const T& self) { return ZFindBoxFace(self.m_settings.axis); },
               [](T& self, int preset) { ZSetAxisPreset(preset, &self.m_settings.axis); }>(
            kZParamCurveCnsAxisPreset),
        ZParam<[](const T& self) { return self.m_settings.cacheBoxes; },
               [](T& self, bool on) { self.m_settings.cacheBoxes = on; }>(kZParamCurveCnsCacheBoxes),
        ZParam<&T::IsMultiObject, &T::SetMultiObject>(kZParamCurveCnsMultiObject),
        ZParam<[](const T& self) { return self.m_settings.keepApart; }, &T::SetKeepApart>(
            kZParamCurveCnsKeepApart),
        ZParam<[](const T& self) { return self.m_settings.upMode; },
               [](T& self, int mode) { self.m_settings.upMode = std::clamp(mode, 0, kLastUpMode); }>(
            kZParamCurveCnsUpMode),
        ZParam<[](const T& self) { return self.m_settings.upAxis; },
               [](T& self, const CZVector3& axis) { SetDirection(&self.m_settings.upAxis, axis); }>(
            kZParamCurveCnsUpAxis),
        ZParam<[](const T& self) { return ZFindBoxFace(self.m_settings.upAxis); },
               [](T& self, int preset) { ZSetAxisPreset(preset, &self.m_settings.upAxis); }>(
            kZParamCurveCnsUpAxisPreset),
        ZParam<[](const T& self) { return self.m_settings.upPoint; },
               [](T& self, const CZVector3& point) { self.m_settings.upPoint = point; }>(
            kZParamCurveCnsUpPoint),
        ZParam<[](const T& self) { return self.m_settings.upVector; },
               [](T& self, const CZVector3& up) { SetDirection(&self.m_settings.upVector, up); }>(
            kZParamCurveCnsUpVector),
        ZParam<[](const T& self) { return self.m_settings.cornerTangent; },
               [](T& self, int side) {
                   self.m_settings.cornerTangent = std::clamp(side, 0, kLastCornerTangent);
               }>(kZParamCurveCnsCornerTangent),
        ZParam<[](const T& self) { return self.m_settings.searchStep; },
               [](T& self, float step) { self.m_settings.searchStep = std::max(step, 0.0f); }>(
            kZParamCurveCnsSearchStep),
        ZParam<[](const T& self) { return self.m_settings.snapBackDistance; },
               [](T& self, float distance) { self.m_settings.snapBackDistance = distance; }>(
            kZParamCurveCnsSnapBackDistance),
        ZParam<[](const T& self) { return self.m_settings.resolveOverlaps; },
               [](T& self, bool on) { self.m_settings.resolveOverlaps = on; }>(
            kZParamCurveCnsResolveOverlaps),
    };
    return ZFindParam<kRows>(id);
}

CZVector3 CZCurveCns::GetAxis(int qualifier) const {
    CZVector3 axis = m_settings.axis;
    if (qualifier == kZWorldCoordinates && m_state) m_state->TransformVectorInPlace(&axis);
    return axis;
}

void CZCurveCns::SetAxis(int qualifier, const CZVector3& axis) {
    CZVector3 local = axis;
    if (qualifier == kZWorldCoordinates && m_state) m_state->InverseTransformVectorInPlace(&local);
    SetDirection(&m_settings.axis, local);
}

void CZCurveCns::SetProject(bool on) {
    if (on == m_settings.project) return;
    m_settings.project = on;
    TellSlotsChanged();
}

void CZCurveCns::SetOrient(bool on) {
    const int priority = on ? kZMixerPriorityOrient : kZMixerPriorityNormal;
    if (on == m_settings.orient && priority == m_priority) return;
    m_settings.orient = on;
    m_priority = priority;
    TellSlotsChanged();
}

// The object stays where it is: its position is told in the other way.
void CZCurveCns::SetPositionMode(bool byLength) {
    if (byLength == m_settings.byLength) return;
    m_settings.byLength = byLength;
    if (m_settings.multiObject) {
        const bool changed = SyncInfos();
        for (const auto& info : m_infos)
            if (info->IsAlive()) info->place.param = FindNearest(info->GetKS()->GetPosition(), false);
        if (changed) TellSlotsChanged();
    } else if (m_state) {
        m_settings.position = FindNearest(m_state->GetPosition(), byLength);
    }
}

void CZCurveCns::SetMultiObject(bool on) {
    if (on == m_settings.multiObject || (on && !GetGroup())) return;
    m_settings.multiObject = on;
    RemoveAllInfos(true);
    if (on) SyncInfos();
    TellSlotsChanged();
}

void CZCurveCns::SetKeepApart(bool on) {
    if (!m_settings.multiObject || on == m_settings.keepApart) return;
    m_settings.keepApart = on;
    for (const auto& info : m_infos) info->needsPlacement = true;
}

// ---- One object on the curve

bool CZCurveCns::HasCurve() const {
    return m_target && HasContent(m_curve);
}

float CZCurveCns::FindNearest(const CZVector3& worldPoint, bool byLength) const {
    float position = 0;
    if (!m_curve || !m_target) return position;
    CZVector3 point;
    m_target->InverseTransformPoint(worldPoint, &point);
    if (byLength)
        m_curve->FindNearestLength(point, &position);
    else
        m_curve->FindNearestParam(point, &position);
    return position;
}

void CZCurveCns::UpdateProjection() {
    if (m_settings.project && !m_settings.positionSet && m_state)
        m_settings.position = FindNearest(m_state->GetPosition(), m_settings.byLength);
    m_settings.positionSet = false;
}

// An object that is near enough stays where it is, another is pulled to the border of the tolerance.
CZVector3 CZCurveCns::KeepNear(const CZVector3& curvePoint, const CZVector3& position) const {
    const float tolerance = m_settings.tolerance;
    if (!(tolerance > 0)) return curvePoint;
    const CZVector3 away = position - curvePoint;
    const float distance = away.Length();
    return tolerance < distance && distance > 0.0001f ? curvePoint + away * (tolerance / distance) : position;
}

void CZCurveCns::ComputeTarget(CZFullKS* state, float position, bool byLength, CZVector3* target,
                               CZOrientation* orientation, bool* oriented) const {
    const Settings& s = m_settings;
    CZVector3 point, tangent;
    if (byLength)
        m_curve->GetPointAndTangentAtLength(position, s.cornerTangent, &point, &tangent);
    else
        m_curve->GetPointAndTangentAtParam(position, s.cornerTangent, &point, &tangent);
    m_target->TransformPointInPlace(&point);

    *oriented = s.orient;
    if (s.orient) {
        m_target->TransformVectorInPlace(&tangent);
        tangent.Normalize();
        CZVector3 up;
        if (s.upMode == kZUpTowardPoint) up = s.upPoint - point;
        if (s.upMode == kZUpAlongVector) up = s.upVector;
        up.Normalize();
        *oriented = ZAimWithUp(tangent, up, s.axis, s.upAxis, orientation) ||
                    ZAimShortestWay(*state, s.axis, tangent, orientation);
    }
    *target = KeepNear(point, state->GetPosition());
}

int CZCurveCns::Update() {
    if (m_settings.multiObject) return UpdateObjects();
    if (!m_state || !m_mixer || !HasCurve()) return kZDone;
    UpdateProjection();
    CZVector3 position;
    CZOrientation orientation;
    bool oriented = false;
    ComputeTarget(m_state, m_settings.position, m_settings.byLength, &position, &orientation, &oriented);
    m_mixer->AddPosition(position, GetWeight());
    if (oriented) m_mixer->AddOrientation(orientation, GetWeight());
    return kZDone;
}

int CZCurveCns::GetEditParamFor(int flags, int paramId) const {
    return !m_settings.multiObject && (flags & 1) ? kZParamCurveCnsPosition : kZNoParam;
}

bool CZCurveCns::RecaptureOffsets(int flags, int paramId) {
    if (m_settings.multiObject) return false;
    if (flags & 1) {
        UpdateProjection();
        return true;
    }
    return (flags & 2) && m_settings.orient && m_mixer && m_mixer->MatchParamId(paramId, kZMixAll) &&
           CaptureAxis();
}

// The axis that points along the curve now shall do so from now on.
bool CZCurveCns::CaptureAxis() {
    if (!m_state || !HasCurve()) return false;
    CZVector3 tangent;
    if (m_settings.byLength)
        m_curve->GetTangentAtLength(m_settings.position, m_settings.cornerTangent, &tangent);
    else
        m_curve->GetTangentAtParam(m_settings.position, m_settings.cornerTangent, &tangent);
    m_target->TransformVectorInPlace(&tangent);
    if (tangent.IsZero()) return false;
    m_state->InverseTransformVectorInPlace(&tangent);
    tangent.Normalize();
    m_settings.axis = tangent;
    return true;
}

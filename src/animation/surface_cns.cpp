/*
 * Pulls a point of an object onto a surface and, if asked, turns one of the object's axes along
 * the normal there. Each update takes the point to world space, settles on a surface location, and
 * passes the wished position and orientation to the mixer rather than writing the pose itself. The
 * location in the settings is either projected from the point or given through SetLocation. The
 * align and project settings also shape the output slots, so their setters report to the
 * framework.
 */
#include "animation/surface_cns.h"

#include <algorithm>

#include "animation/constraint_util.h"
#include "core/param_value.h"
#include "entity/entity_refs.h"
#include "geometry/surface.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"

// ---- Links

void CZSurfaceCns::Attach(CZFullKS* state, CZShape* surfaceShape, CZPoseMixer* mixer) {
    AttachTo(state, surfaceShape, mixer);
}

// AttachTo calls this before it makes the links, because GetInput lists the surface and the pose
// that are found here. Without a shape m_target is null, and Update then does nothing.
void CZSurfaceCns::TakeTarget(CZEntity* target) {
    const auto* shape = static_cast<CZShape*>(target);
    m_surface = ZCastTo<CZSurface>(ZGetGeometryOf(shape));
    m_target = shape ? shape->GetKS() : nullptr;
}

void CZSurfaceCns::Reset() {
    Unlink();
    m_surface = nullptr;
    CZTargetCns::Reset();
}

// The slot must be 0 to 3, as nothing checks it. Slot 0 is the constraint itself, which ListenTo
// skips when the links are made. Of the object only the position is listed, not the whole pose.
CZSlot CZSurfaceCns::GetInput(int slot) const {
    CZIOEntity* const inputs[] = {const_cast<CZSurfaceCns*>(this), m_surface, m_target, m_state};
    return {inputs[slot], slot == 3 ? kZParamKSPosition : kZWholeEntity};
}

// Slot 1 counts only while project is on: UpdateProjection then writes the constraint's own
// location, which makes it an output.
CZSlot CZSurfaceCns::GetOutput(int slot) const {
    if (slot == 0) return {m_mixer, m_settings.align ? kZMixPosOri : kZMixPosition};
    return {const_cast<CZSurfaceCns*>(this), kZParamSurfaceCnsLocation};
}

bool CZSurfaceCns::DependsOnParam(CZEntity* entity, int paramId) const {
    return CZTargetCns::DependsOnParam(entity, paramId) || (paramId == kZWholeEntity && entity == m_surface);
}

// The object's position is read one priority below the constraint's own, because the constraint's
// result goes back into that same position through the mixer.
int CZSurfaceCns::GetSlotPriority(int slot) const {
    return slot == 3 ? m_priority - 1 : CZTargetCns::GetSlotPriority(slot);
}

CZConstraint* CZSurfaceCns::CloneFor(CZFullKS* state) {
    CZPoseMixer* mixer = nullptr;
    auto* clone = MakeClone<CZSurfaceCns>(state, &mixer);
    if (!clone) return nullptr;
    clone->Attach(state, static_cast<CZShape*>(GetTarget()), mixer);
    // Settings and priority are assigned directly, without the setters' notice to the framework.
    // That works because the clone is added only afterwards, with its final slots and priority.
    // The links made by Attach don't suffer either, since the inputs are the same for all
    // settings.
    clone->m_settings = m_settings;
    clone->m_priority = m_priority;
    GetFramework()->AddProcessor(clone, true);
    return clone;
}

// ---- The record

int CZSurfaceCns::WriteData(CZOStream& stream) {
    const int status = CZTargetCns::WriteData(stream);
    if (ZFailed(status)) return status;
    // ReadData must read the same fields in the same order. The locationSet flag isn't written.
    for (const CZVector3& v : {m_settings.point, m_settings.axis, m_settings.location}) v.Write(stream);
    stream.WriteBools2(m_settings.align, m_settings.project);
    stream.WriteFloat(m_settings.stepLimit);
    return stream.WriteLong(m_priority);
}

int CZSurfaceCns::ReadData(CZIStream& stream) {
    const int status = CZTargetCns::ReadData(stream);
    if (ZFailed(status)) return status;
    for (CZVector3* v : {&m_settings.point, &m_settings.axis, &m_settings.location}) v->Read(stream);
    stream.ReadBools2(&m_settings.align, &m_settings.project);
    stream.ReadFloat(&m_settings.stepLimit);
    stream.ReadLong(&m_priority);
    // A negative priority in the stream, such as -5, becomes 0.
    m_priority = std::max(m_priority, 0);
    return stream.GetStatus();
}

// ---- Parameters

const CZParamRow* CZSurfaceCns::FindParam(int id) {
    using T = CZSurfaceCns;
    // A negative step limit, such as -2, is stored as 0 and so means no limit.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::GetPoint, &T::SetPoint>(kZParamSurfaceCnsPoint),
        ZParam<&T::GetAxis, &T::SetAxis>(kZParamSurfaceCnsAxis).NotSettable().NotAnimatable(),
        ZParam<[](const T& self) { return ZFindBoxFace(self.m_settings.axis); },
               [](T& self, int preset) { ZSetAxisPreset(preset, &self.m_settings.axis); }>(
            kZParamSurfaceCnsAxisPreset)
            .NotSettable()
            .NotAnimatable(),
        ZParam<[](const T& self) { return self.m_settings.align; }, &T::SetAlign>(kZParamSurfaceCnsAlign)
            .NotSettable()
            .NotAnimatable(),
        ZParam<[](const T& self) { return self.m_settings.stepLimit; },
               [](T& self, float limit) { self.m_settings.stepLimit = std::max(limit, 0.0f); }>(
            kZParamSurfaceCnsStepLimit),
        ZParam<[](const T& self) { return self.m_settings.location; }, &T::SetLocation>(
            kZParamSurfaceCnsLocation)
            .NotSettable()
            .NotAnimatable(),
        ZParam<[](const T& self) { return self.m_settings.project; }, &T::SetProject>(
            kZParamSurfaceCnsProject)
            .NotSettable()
            .NotAnimatable(),
    };
    return ZFindParam<kRows>(id);
}

// World coordinates need a pose. Before the constraint is attached, the local point is returned
// even if the world point was asked for, and SetPoint likewise stores its argument unconverted.
CZVector3 CZSurfaceCns::GetPoint(int qualifier) const {
    return qualifier == kZWorldCoordinates && m_state ? GetWorldPoint() : m_settings.point;
}

void CZSurfaceCns::SetPoint(int qualifier, const CZVector3& point) {
    m_settings.point = point;
    if (qualifier == kZWorldCoordinates && m_state) m_state->InverseTransformPointInPlace(&m_settings.point);
}

CZVector3 CZSurfaceCns::GetAxis(int qualifier) const {
    CZVector3 axis = m_settings.axis;
    if (qualifier == kZWorldCoordinates && m_state) m_state->TransformNormalInPlace(&axis);
    return axis;
}

void CZSurfaceCns::SetAxis(int qualifier, const CZVector3& axis) {
    CZVector3 local = axis;
    if (qualifier == kZWorldCoordinates && m_state) m_state->InverseTransformNormalInPlace(&local);
    // A zero axis has no direction to align, so the previous axis stays.
    if (!local.IsZero()) m_settings.axis = local;
}

void CZSurfaceCns::SetLocation(const CZVector3& location) {
    m_settings.location = location;
    // With project on, the flag protects the given location from the next update only; the one
    // after that projects again. With project off, the location stays until it is set anew.
    m_settings.locationSet = true;
}

void CZSurfaceCns::SetAlign(bool on) {
    if (on == m_settings.align) return;
    m_settings.align = on;
    // Set before the framework is told, so that it sees the new priority together with the new
    // slots.
    m_priority = on ? kZMixerPriorityOrient : kZMixerPriorityNormal;
    TellSlotsChanged();
}

void CZSurfaceCns::SetProject(bool on) {
    if (on == m_settings.project) return;
    m_settings.project = on;
    TellSlotsChanged();
}

// ---- On the surface

CZVector3 CZSurfaceCns::GetWorldPoint() const {
    CZVector3 point;
    m_state->TransformPoint(m_settings.point, &point);
    return point;
}

// A projected point can slide along the surface, so its freedom is a plane and no value is given.
// Otherwise the point is fixed, and the value holds its world position, or stays without a type if
// there is no pose.
int CZSurfaceCns::GetTranslationFreedom(CZParamValue* value) {
    value->SetType(kZParamTypeNone);
    if (m_settings.project) return kZFreedomPlane;
    if (m_state) value->SetVector3(GetWorldPoint());
    return kZFreedomFixed;
}

void CZSurfaceCns::UpdateProjection(const CZVector3& worldPoint) {
    if (m_settings.project && !m_settings.locationSet) {
        CZVector3 local;
        // The surface is defined in the target's frame, so the search needs the point there too.
        m_target->InverseTransformPoint(worldPoint, &local);
        m_surface->FindNearestLocation(local, &m_settings.location);
    }
    m_settings.locationSet = false;
}

int CZSurfaceCns::Update() {
    if (!m_state || !m_mixer || !m_target || !ZHasContent(m_surface)) return kZDone;
    const CZVector3 present = GetWorldPoint();
    UpdateProjection(present);
    CZVector3 target, normal;
    m_surface->GetPointAndNormalAtLocation(m_settings.location, &target, &normal);
    m_target->TransformPointInPlace(&target);

    // With a step limit, move by one step, or stay if the rest is less than that.
    CZVector3 way = target - present;
    const float distance = way.Length(), limit = m_settings.stepLimit;
    // With a limit of 2, a distance of 10 gives the factor 0.2 and a move of 2, while a distance
    // of 1 gives 0 and no move. The lower bound avoids dividing by a tiny distance when the limit
    // itself is tiny.
    if (limit > 0) way *= distance > limit && distance > 0.0001f ? limit / distance : 0;
    // Shifting the whole object by the way its point must go brings the point there, wherever it
    // lies in the object.
    m_mixer->AddPosition(m_state->GetPosition() + way, GetWeight());
    if (m_settings.align) Align(normal);
    return kZDone;
}

void CZSurfaceCns::Align(const CZVector3& localNormal) {
    CZVector3 normal, axis;
    m_target->TransformNormal(localNormal, &normal);
    m_state->TransformNormal(m_settings.axis, &axis);
    if (normal.IsZero() || axis.IsZero()) return;
    // The rotation is found between two world directions, so it multiplies the present orientation
    // from the left.
    m_mixer->AddOrientation(CZOrientation::Between(axis, normal) * m_state->GetOrientation(), GetWeight());
}

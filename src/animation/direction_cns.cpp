/*
 * Turns the direction from an object to its target into an orientation, and adds that to the pose
 * mixer with the constraint's weight. The axis to aim is kept in the object's own frame, so
 * capturing it, or exchanging it in world coordinates, goes through the object's state. Update
 * reads this axis, the up settings and both positions afresh, and changes none of them. When it
 * finds no orientation, it adds nothing to the mixer.
 */
#include "animation/direction_cns.h"

#include <algorithm>

#include "core/box.h"
#include "core/orientation.h"
#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "render_gl/graph_port.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"

namespace {

// Zero vectors are ignored.
void SetDirection(CZVector3* direction, const CZVector3& value) {
    if (!value.IsZero()) *direction = value;
}

// Modes from parameters and streams pass through here, so one out of range becomes the nearest
// valid mode: -3 gives kZUpNone.
int LimitUpMode(int mode) {
    return std::clamp(mode, int(kZUpNone), int(kZUpAlongVector));
}

}  // namespace

// AttachTo has to come first, because CaptureAxis reads the linked objects. The axis is also +Y
// when a capture was asked for but both objects are in the same place.
void CZDirectionCns::Attach(CZFullKS* state, CZFullKS* target, CZPoseMixer* mixer, bool captureAxis) {
    AttachTo(state, target, mixer);
    if (!captureAxis || !CaptureAxis()) m_axis = {0, 1, 0};
}

// Needs both objects linked. The world direction is turned back into the object's frame: for an
// unturned object at the origin and a target at (0, 0, 5), the axis becomes (0, 0, 1). On false,
// the old axis stays.
bool CZDirectionCns::CaptureAxis() {
    CZVector3 direction = m_target->GetPosition() - m_state->GetPosition();
    if (direction.IsZero()) return false;
    m_state->InverseTransformVectorInPlace(&direction);
    m_axis.SetNormalized(direction);
    return true;
}

// ---- The processor

CZSlot CZDirectionCns::GetOutput(int slot) const {
    return {m_mixer, kZMixOrientation};
}

int CZDirectionCns::Update() {
    if (!IsAttached()) return kZNothingToDo;
    const CZVector3& position = m_state->GetPosition();
    CZVector3 direction;
    direction.SetNormalized(m_target->GetPosition() - position);
    // In point mode the reference is the way from the object to the point, so it changes as the
    // object moves.
    const CZVector3 up = m_upMode == kZUpTowardPoint ? m_upPoint - position : m_upVector;
    CZOrientation orientation;
    // The order matters: the shortest way is tried only without an up mode, or after aiming with
    // the up reference has failed.
    if ((m_upMode == kZUpNone || !ZAimWithUp(direction, up, m_axis, m_upAxis, &orientation)) &&
        !ZAimShortestWay(*m_state, m_axis, direction, &orientation))
        return kZNothingToDo;
    m_mixer->AddOrientation(orientation, GetWeight());
    return kZDone;
}

// The tests run from left to right: IsAttached guards the use of the mixer, and CaptureAxis comes
// last because it changes the axis. The flags are not consulted.
bool CZDirectionCns::RecaptureOffsets(int flags, int paramId) {
    return IsAttached() && m_mixer->MatchParamId(paramId, kZMixAll) && CaptureAxis();
}

// ---- Parameters

const CZParamRow* CZDirectionCns::FindParam(int id) {
    using T = CZDirectionCns;
    // Axes and the up vector ignore a zero value, which has no direction. The up point is bound
    // directly, since the origin is a valid point.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::GetAxis, &T::SetAxis>(kZParamDirectionCnsAxis),
        ZParam<[](const T& self) { return ZFindBoxFace(self.m_axis); },
               [](T& self, int preset) { ZSetAxisPreset(preset, &self.m_axis); }>(
            kZParamDirectionCnsAxisPreset),
        ZParam<[](const T& self) { return self.m_upAxis; },
               [](T& self, const CZVector3& axis) { SetDirection(&self.m_upAxis, axis); }>(
            kZParamDirectionCnsUpAxis),
        ZParam<[](const T& self) { return ZFindBoxFace(self.m_upAxis); },
               [](T& self, int preset) { ZSetAxisPreset(preset, &self.m_upAxis); }>(
            kZParamDirectionCnsUpAxisPreset),
        ZParam<[](const T& self) { return self.m_upMode; },
               [](T& self, int mode) { self.m_upMode = LimitUpMode(mode); }>(kZParamDirectionCnsUpMode),
        ZParam<&T::m_upPoint>(kZParamDirectionCnsUpPoint),
        ZParam<[](const T& self) { return self.m_upVector; },
               [](T& self, const CZVector3& up) { SetDirection(&self.m_upVector, up); }>(
            kZParamDirectionCnsUpVector),
    };
    return ZFindParam<kRows>(id);
}

CZVector3 CZDirectionCns::GetAxis(int qualifier) const {
    CZVector3 axis = m_axis;
    if (qualifier == kZWorldCoordinates && m_state) m_state->TransformVectorInPlace(&axis);
    return axis;
}

// Without a state there is no frame to convert from, so a world axis is then stored as given. The
// length is not normalized here: a local (0, 0, 5) stays that long.
void CZDirectionCns::SetAxis(int qualifier, const CZVector3& axis) {
    CZVector3 local = axis;
    if (qualifier == kZWorldCoordinates && m_state) m_state->InverseTransformVectorInPlace(&local);
    SetDirection(&m_axis, local);
}

// ---- The record in a stream

int CZDirectionCns::WriteData(CZOStream& stream) {
    const int status = CZPairCns::WriteData(stream);
    if (ZFailed(status)) return status;
    // ReadData takes the fields in this same order, so a change here needs a version test there.
    for (const CZVector3* vector : {&m_axis, &m_upAxis, &m_upPoint, &m_upVector}) vector->Write(stream);
    stream.WriteBoundedValue(4, unsigned(m_upMode));
    stream.WriteInt(m_priority);
    return stream.GetStatus();
}

int CZDirectionCns::ReadData(CZIStream& stream) {
    const int status = CZPairCns::ReadData(stream);
    if (ZFailed(status)) return status;
    if (stream.IsVersionAtMost(1, 5, 123)) {
        // A number and a flag from that time are no longer used.
        float number = 0;
        uint8_t flag = 0;
        // Both must still be read, or the axis would start at the wrong place in the stream.
        stream.ReadFloat(&number);
        stream.ReadByte(&flag);
        m_axis.Read(stream);
        // A default for records without a priority. Version 1.5.100 keeps it, while 1.5.110 also
        // takes this branch but then reads its own priority below.
        m_priority = kZMixerPriorityTurn;
    } else {
        for (CZVector3* vector : {&m_axis, &m_upAxis, &m_upPoint, &m_upVector}) vector->Read(stream);
        stream.ReadBoundedValue(4, &m_upMode);
        m_upMode = LimitUpMode(m_upMode);
    }
    if (stream.IsVersionAfter(1, 5, 106)) stream.ReadInt(&m_priority);
    m_priority = std::max(m_priority, 0);
    return stream.GetStatus();
}

// ---- The gizmo: a line with an arrow head

void CZDirectionCns::DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {
    if (!m_state || !m_target) return;
    SetGizmoColor(port, {kZParamDirectionCnsAxis});
    ZDrawLine(port, m_state->GetPosition(), m_target->GetPosition());
    const CZVector3 way = m_target->GetPosition() - m_state->GetPosition();
    // Without a length there is no direction for the arrow head.
    if (way.IsZero()) return;
    CZVector3 middle;
    GetGizmoPosition(&middle);
    // The head grows with the distance: objects 10 apart give sizes of 0.5 and 1.
    ZDrawArrowHead(port, middle, way, 0.05f * way.Length(), 0.1f * way.Length());
}

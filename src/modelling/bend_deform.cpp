/*
 * Wraps the vertices of a target geometry onto an arc and writes them back in place. Update is the
 * centre: for an animated bend it first turns the mouse's motion and the elapsed time into an
 * angle, and in both modes BendVertices then applies the angle. Without animation, NeedsUpdate
 * compares the inputs with those that SaveState recorded after the last bend, so unchanged
 * parameters cause no work. The bend adds to whatever positions it finds, so the rest shape has to
 * be restored before each Update.
 */
#include "modelling/bend_deform.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "core/persist_context.h"
#include "core/scalar.h"
#include "core/status.h"
#include "core/time_stamp.h"
#include "entity/entity_refs.h"
#include "entity/mouse_state.h"
#include "entity/universe_mgr.h"
#include "geometry/geometry.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

constexpr float kNoAngle = 0.001f;
constexpr float kTurnPerUpdate = 0.174533f;  // 10 degrees, at full strength

// The presets for the axis: +x, +y, +z, -x, -y, -z, and any other.
constexpr int kFreeAxis = 6;

// With the largest double as last time, the first UpdateProgress just records the clock instead of
// computing a step from a meaningless interval.
CZBendDeform::CZBendDeform() : m_minimum(-kZTwoPi), m_maximum(kZTwoPi), m_lastTime(DBL_MAX) {
    SaveState();
    m_saved.regenerationCount = 0;
}

void CZBendDeform::SetShape(CZShape* shape) {
    MarkLoaded();
    Link(shape->GetGeometry(), shape->GetKS());
    // The bend reaches up to the top of the geometry by default. A geometry that lies wholly at or
    // below y = 0 gets no positive length, and Update then leaves it unbent.
    if (m_target) m_length = m_target->GetBoundingBox().max.y;
}

void CZBendDeform::Link(CZGeometry* target, CZFullKS* state) {
    m_target = target;
    m_state.SetEntity(state);
    LinkSlots();
}

void CZBendDeform::Reset() {
    // Unlink while m_target is still set, because GetInput reports it as slot 1.
    UnlinkSlots();
    m_target = nullptr;
    m_state.Detach();
    CZGeomModifier::Reset();
}

CZFullKS* CZBendDeform::GetState() const {
    return static_cast<CZFullKS*>(m_state.GetEntity());
}

// ---- Parameters

const CZParamRow* CZBendDeform::FindParam(int id) {
    using T = CZBendDeform;
    // A minimum above the maximum is cut to it, so the range can't turn inside out: with a maximum
    // of 1, a minimum of 2 becomes 1. SetAngle then moves the current angle into the new range.
    constexpr auto setMinimum = [](T& self, float angle) {
        self.m_minimum = std::min(angle, self.m_maximum);
        self.SetAngle(self.m_angle);
    };
    constexpr auto setMaximum = [](T& self, float angle) {
        self.m_maximum = std::max(angle, self.m_minimum);
        self.SetAngle(self.m_angle);
    };
    // Presets 0 to 5 point the axis along a box face normal. The free preset changes the axis to a
    // diagonal only if it lies on a face normal now, so that a direction which is already free
    // survives.
    constexpr auto setAxisPreset = [](T& self, int preset) {
        if (preset >= 0 && preset < kFreeAxis)
            self.SetBendDirection(ZGetBoxFaceNormal(preset));
        else if (preset == kFreeAxis && ZFindBoxFace(self.m_frame.orientation.GetZAxis()) != kFreeAxis)
            self.SetBendDirection({1, 1, 1});
    };
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::GetPivot, &T::SetPivot>(kZParamBendPivot).Unit(kZParamUnitLength),
        ZParam<[](const T& self) { return self.m_frame.orientation.GetZAxis(); }, &T::SetBendDirection>(
            kZParamBendAxis),
        ZParam<&T::m_angle, &T::SetAngle>(kZParamBendAngle).Unit(kZParamUnitAngle),
        ZParam<&T::m_length, [](T& self, float length) { self.m_length = std::max(0.0f, length); }>(
            kZParamBendLength),
        ZParam<&T::m_minimum, setMinimum>(kZParamBendMinimum).Unit(kZParamUnitAngle),
        ZParam<&T::m_maximum, setMaximum>(kZParamBendMaximum).Unit(kZParamUnitAngle),
        ZParam<[](const T& self) { return ZFindBoxFace(self.m_frame.orientation.GetZAxis()); },
               setAxisPreset>(kZParamBendAxisPreset),
    };
    return ZFindParam<kRows>(id);
}

void CZBendDeform::SetAngle(float angle) {
    m_angle = angle < m_minimum ? m_minimum : angle > m_maximum ? m_maximum : angle;
}

CZVector3 CZBendDeform::GetPivot(int qualifier) const {
    CZVector3 point = m_frame.position;
    // Without a state there is no transform to apply, and the local point is returned even for
    // world coordinates.
    CZFullKS* state = qualifier == kZWorldCoordinates ? GetState() : nullptr;
    if (state) state->TransformPointInPlace(&point);
    return point;
}

void CZBendDeform::SetPivot(int qualifier, const CZVector3& point) {
    m_frame.position = point;
    CZFullKS* state = qualifier == kZWorldCoordinates ? GetState() : nullptr;
    if (state) state->InverseTransformPointInPlace(&m_frame.position);
}

void CZBendDeform::SetBendDirection(const CZVector3& direction) {
    // A zero vector has no direction, so the old axis stays. Otherwise the orientation starts from
    // the identity, so that earlier axes don't influence the new one. Axis 2 is z, the axis of the
    // bend.
    if (direction.IsZero()) return;
    m_frame.orientation.SetIdentity();
    m_frame.orientation.PointAxisAt(2, direction);
}

// ---- Stream

int CZBendDeform::WriteData(CZOStream& stream) {
    int status = CZGeomModifier::WriteData(stream);
    if (!ZFailed(status)) status = m_frame.Write(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_angle);
    stream.WriteFloat(m_minimum);
    stream.WriteFloat(m_maximum);
    return stream.WriteFloat(m_length);
}

int CZBendDeform::ReadData(CZIStream& stream) {
    float unused;
    const int status = CZGeomModifier::ReadData(stream);
    if (ZFailed(status)) return status;
    m_frame.Read(stream);
    stream.ReadFloat(&m_angle);
    stream.ReadFloat(&m_minimum);
    stream.ReadFloat(&m_maximum);
    // Streams up to this version hold one more float between the maximum and the length. It must
    // be consumed, or the length would be read from the wrong place.
    if (stream.IsVersionAtMost(1, 0, 803)) stream.ReadFloat(&unused);
    return stream.ReadFloat(&m_length);
}

int CZBendDeform::WriteRefs(CZOStream& stream) {
    return ZWriteRef(*this, stream, m_target);
}

int CZBendDeform::ReadRefs(CZIStream& stream) {
    CZGeometry* target = nullptr;
    const int status = ZReadOptionalRef(*this, stream, kZClassGeometry, &target);
    // Only the geometry is in the stream; the state is found again through the geometry's owner.
    if (target) Link(target, ZGetOwnerKS(*target));
    return status;
}

// ---- Slots

CZSlot CZBendDeform::GetInput(int slot) const {
    if (slot < 0 || slot >= GetInputCount()) return {};
    return {slot == 0 ? const_cast<CZBendDeform*>(this) : static_cast<CZIOEntity*>(m_target), kZWholeEntity};
}

bool CZBendDeform::NeedsUpdate() {
    if (!m_target) return false;
    // An animated bend is due each time, as the mouse and the clock don't show up in the saved
    // inputs.
    return m_animated || m_target->NeedsRegeneration() ||
           m_target->GetRegenerationCount() != m_saved.regenerationCount || m_angle != m_saved.angle ||
           m_minimum != m_saved.minimum || m_maximum != m_saved.maximum || m_length != m_saved.length ||
           !m_frame.position.Equals(m_saved.frame.position) ||
           !m_frame.orientation.Equals(m_saved.frame.orientation);
}

void CZBendDeform::SaveState() {
    m_saved = {m_frame,   m_angle,  m_minimum,
               m_maximum, m_length, m_target ? m_target->GetRegenerationCount() : 0};
}

// ---- Following the mouse

void CZBendDeform::StartBend() {
    m_rate = m_bendSpeed;
    m_animated = true;
    m_atRest = false;
}

bool CZBendDeform::StartUnbend() {
    m_rate = -m_unbendSpeed;
    if (m_progress <= 0) {
        m_atRest = true;
        return true;
    }
    // Unbending always starts at progress 1, however far the bend had come, because Update scales
    // the release angle with it. At a speed of 0.5, a release angle of 0.8 has shrunk to 0.6 after
    // half a second and to 0 after two.
    m_unbending = true;
    m_turnFactor = 0;
    m_progress = 1;
    return false;
}

void CZBendDeform::TrackMouse() {
    CZCamera* camera = GetFramework()->GetActiveCamera();
    IZGraphPort3D* port = GetFramework()->GetActiveGraphPort();
    const CZMouseState* mouse = GetFramework()->GetMouseState();
    CZVector3 point;
    if (!camera || !camera->GetKS() || !port || !mouse ||
        !camera->ScreenToWorld(float(int16_t(mouse->x)), float(int16_t(mouse->y)), port, &point))
        return;

    const CZVector3 motion = point - m_mousePoint;
    m_mouseDirection = motion;
    // In an orthographic view, only the sign of the sideways motion counts: the direction becomes
    // the camera's right or left.
    if (camera->IsOrthographic()) {
        const CZVector3 right = camera->GetKS()->GetRotation().GetXAxis();
        m_mouseDirection = right.Dot(motion) < 0 ? -right : right;
    }
    m_mouseDirection.Normalize();
    m_mousePoint = point;
}

void CZBendDeform::UpdateProgress() {
    const double now = ZGetTimeSeconds();
    // Also true if the clock stands still or steps back. The time is then taken over without a
    // step.
    if (!(now > m_lastTime)) {
        m_lastTime = now;
        return;
    }

    // Find out how much of the mouse's motion is along the bend.
    if (!m_unbending) {
        const CZVector3 across = m_frame.orientation.Rotate(m_frame.orientation.GetXAxis());
        const float along = m_mouseDirection.Dot(across);
        // Motion nearly at right angles to the bend keeps the previous factor.
        if (std::abs(along) >= kNoAngle) m_turnFactor = along;
    }

    const float progress = m_progress + float(now - m_lastTime) * m_rate;
    if (progress > 0) {
        m_progress = std::min(progress, 1.0f);
    } else {
        // Tests the old progress, so the event is raised once, on the step that reaches 0, and not
        // again while progress stays there.
        if (m_progress > 0) {
            m_unbending = false;
            m_atRest = true;
            GetFramework()->AddUniverseEventInfo(this);
        }
        m_progress = 0;
    }
    m_lastTime = now;
}

// ---- Bending

int CZBendDeform::Update() {
    if (!m_target) return kZDone;
    if (m_animated && m_length > 0) {
        if (!m_unbending) TrackMouse();
        UpdateProgress();
        // At progress 0 there is no bend left, and the vertices stay as they are.
        if (m_progress <= 0) return kZDone;
        if (m_unbending) {
            SetAngle(m_releaseAngle * m_progress);
        } else {
            // The angle grows by a step per update: a factor of 0.5 at progress 0.4 adds 2 of the
            // 10 degrees. The last angle is kept as the one from which unbending starts.
            SetAngle(m_angle + m_turnFactor * kTurnPerUpdate * m_progress);
            m_releaseAngle = m_angle;
        }
    }
    // Both conditions protect the divisions in BendVertices, by the length and by the angle per
    // length.
    if (m_length > 0 && std::abs(m_angle) >= kNoAngle) BendVertices();

    // A bend by parameters isn't repeated until one of them changes. Do a rebuild that is due first, so that
    // it doesn't count as a change.
    if (!m_animated) {
        CZGeometryAccess(m_target, kZGeomReadPositions).Close();
        SaveState();
    }
    return kZDone;
}

void CZBendDeform::BendVertices() {
    CZGeometryAccess access(m_target, kZGeomReadPositions | kZGeomWritePositions);
    const CZMatrix3& frame = m_frame.orientation.GetMatrix();
    const float perLength = m_angle / m_length;
    // The arc's centre lies at x = radius, y = 0 in the frame. A negative angle gives a negative
    // radius and so bends towards -x.
    const float radius = 1 / perLength;
    CZVector3* positions = m_target->GetPositions();
    for (int i = 0; i < m_target->GetVertexCount(); i++) {
        CZVector3 q;
        // The transposed matrix takes the vertex into the frame; the multiplication after the bend
        // takes it back out. Vertices at or below y = 0 are left untouched.
        q.SetTransposedMatrix3Product(frame, positions[i] - m_frame.position);
        if (!(q.y > 0)) continue;

        // Up to the bend length, vertices move along the arc; beyond, the shape continues straight.
        const float swept = std::min(q.y, m_length);
        // Rotates around the arc's centre by the angle swept so far. With a quarter turn over
        // length 1, the radius is about 0.64: a vertex at (0, 1) moves to (0.64, 0.64), and one at
        // (0, 2) to (1.64, 0.64), a straight continuation along x.
        const float c = std::cos(swept * perLength), s = std::sin(swept * perLength);
        const float x = q.x - radius, y = q.y - swept;
        q = {c * x + s * y + radius, -s * x + c * y, q.z};
        q.MultiplyByMatrix3(frame);
        positions[i] = q + m_frame.position;
    }
}

/*
 * Keeps a child on a straight rail fixed to its parent and describes its place there by one
 * number, m_value. While the joint is free, UpdateValue measures that number from the child's
 * pose, unless SetPosition has just set it; GetWantedAnchor turns it back into the point where the
 * child's anchor belongs. The setters and the measuring both go through ApplyLimits. The gizmo is
 * drawn from the same numbers, with the rail along x.
 */
#include "animation/slider_joint_cns.h"

#include <algorithm>

#include "core/color.h"
#include "core/param_value.h"
#include "entity/entity_refs.h"
#include "render_gl/graph_port.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

std::span<const CZJointParamId> CZSliderJointCns::GetJointParams() const {
    using enum EZJointParam;
    // Static, because the returned span only points to the table.
    static constexpr CZJointParamId kParams[] = {
        {kZParamSliderChildAnchorPos, kChildPosition},
        {kZParamSliderParentAnchorPos, kParentPosition},
        {kZParamSliderChildAnchorOri, kChildOrientation},
        {kZParamSliderParentAnchorOri, kParentOrientation},
        {kZParamSliderFree, kFree},
        {kZParamSliderPosition, kValue},
        {kZParamSliderLimited, kLimited},
        {kZParamSliderMin, kMin},
        {kZParamSliderMax, kMax},
        {kZParamSliderRange, kRange},
        {kZParamSliderAnchorPos, kAnchorPosition},
        {kZParamSliderAnchorOri, kAnchorOrientation},
        {kZParamSliderAxis, kAxis},
        {kZParamSliderAxisCode, kAxisCode},
    };
    return kParams;
}

// Anything but kValue and kMin is taken for the maximum, so only those two and kMax may arrive
// here.
void CZSliderJointCns::SetNumber(EZJointParam param, float value) {
    if (param == EZJointParam::kValue)
        SetPosition(value);
    else if (param == EZJointParam::kMin)
        SetMin(value);
    else
        SetMax(value);
}

// ---- The references in a record, which begin with the parent

int CZSliderJointCns::WriteRefs(CZOStream& stream) {
    int status = CZConstraint::WriteRefs(stream);
    for (const CZEntity* entity :
         {static_cast<CZEntity*>(m_target), static_cast<CZEntity*>(m_state), static_cast<CZEntity*>(m_mixer)})
        if (!ZFailed(status)) status = ZWriteRef(*this, stream, entity);
    return status;
}

int CZSliderJointCns::ReadRefs(CZIStream& stream) {
    const int status = CZAxisJointCns::ReadRefs(stream);
    if (ZFailed(status)) return status;
    Unlink();
    AttachTo(m_target, m_state, m_mixer);
    return status;
}

// ---- The position

void CZSliderJointCns::ApplyLimits() {
    if (!m_limited) return;
    if (m_value < m_min)
        m_value = m_min;
    else if (m_value > m_max)
        m_value = m_max;
}

void CZSliderJointCns::SetPosition(float position) {
    m_value = position;
    ApplyLimits();
    // Makes the next UpdateValue keep this value; measuring the child, which may still be at its
    // old place, would undo it.
    m_valueSet = true;
}

void CZSliderJointCns::SetLimited(bool on) {
    m_limited = on;
    ApplyLimits();
}

void CZSliderJointCns::SetMin(float min) {
    // The bounds can't cross: with a maximum of 5, SetMin(8) gives 5. To move the range from 0..5
    // to 8..10, set the maximum first.
    m_min = std::min(min, m_max);
    ApplyLimits();
}

void CZSliderJointCns::SetMax(float max) {
    m_max = std::max(max, m_min);
    ApplyLimits();
}

void CZSliderJointCns::UpdateValue() {
    m_noise = 0;
    if (m_free && !m_valueSet) {
        const CZVector3 start = GetAnchorPosition();
        // Only the part of this vector along the axis counts: away = (3, 0.2, 0) on the axis (1,
        // 0, 0) gives 3, so GetWantedAnchor yields a point on the rail.
        const CZVector3 away = ZPointToWorld(m_state, m_childAnchor.position) - start;
        const CZVector3 axis = GetAxis();
        // After many turns, the axis isn't quite a unit vector.
        m_value = axis.Dot(away) / axis.Dot(axis);
        // Ignore noise from solving, which grows with all lengths involved, or the child would never rest.
        const float lengths = m_state->GetPosition().Length() + start.Length() + away.Length();
        // Lengths that add up to 200 give a tolerance of 0.0001.
        m_noise = 5e-7f * lengths;
        ApplyLimits();
    }
    m_valueSet = false;
}

CZVector3 CZSliderJointCns::GetWantedAnchor() const {
    return GetAnchorPosition() + GetAxis() * m_value;
}

void CZSliderJointCns::OnAnchorTurned() {
    RecaptureChildOrientation();
    RecaptureChildPosition();
}

int CZSliderJointCns::GetRotationFreedom(CZParamValue* value) {
    value->SetOrientation(GetAnchorOrientation());
    return kZFreedomFixed;
}

// The value is a direction for kZFreedomAxis, but a point for kZFreedomFixed.
int CZSliderJointCns::GetTranslationFreedom(CZParamValue* value) {
    if (m_free) {
        value->SetVector3(ZTurnToWorld(m_state, m_childAnchor.orientation).GetXAxis());
        return kZFreedomAxis;
    }
    value->SetVector3(GetAnchorPosition());
    return kZFreedomFixed;
}

// ---- The gizmo: the rail, its ends, and the carriage

void CZSliderJointCns::GetDrawnRange(float size, float* low, float* high) const {
    *low = m_limited ? m_min : m_value - 3 * size;
    *high = m_limited ? m_max : m_value + 3 * size;
}

void CZSliderJointCns::DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {
    const float size = ZGetGizmoSizeBetween(m_state, m_target, 0.3f);
    const float half = 0.5f * size, thickness = 0.05f * size;
    float low = 0, high = 0;
    // Without limits, the rail reaches 3 sizes to either side of the value: size 0.5 and value 2
    // give 0.5 to 3.5.
    GetDrawnRange(size, &low, &high);
    port->PushMatrix();
    EnterGizmoFrame(port);

    SetGizmoColor(port, {kZParamSliderAxis}, CZColor(0.5f, 1, 1, 1));
    port->PushMatrix();
    // Shapes one unit long, centred at 0, are stretched to the range: 1 to 5 gives the centre 3
    // and the scale 4.
    port->Translate((low + high) / 2, 0, 0);
    port->Scale(high - low, size, size);
    // With limits, only the four long edges are drawn, since the end plates close the box.
    if (m_limited) {
        for (const float y : {-0.5f, 0.5f})
            for (const float z : {-0.5f, 0.5f}) ZDrawLine(port, {-0.5f, y, z}, {0.5f, y, z});
    } else {
        ZDrawWireCube(port, 1);
    }
    port->PopMatrix();

    if (IsActive()) {
        SetGizmoColor(port, {kZParamSliderPosition}, CZColor(1, 0.5f, 1, 1));
        port->BeginLineLoop();
        port->Vertex3f(m_value, half, half);
        port->Vertex3f(m_value, -half, half);
        port->Vertex3f(m_value, -half, -half);
        port->Vertex3f(m_value, half, -half);
        port->End();
        ZDrawLine(port, {m_value, half, half}, {m_value, -half, -half});
        ZDrawLine(port, {m_value, -half, half}, {m_value, half, -half});
    }

    if (m_limited) {
        const auto drawEnd = [&](float x, int paramId) {
            SetGizmoColor(port, {paramId, kZParamSliderRange}, CZColor(1, 1, 0, 1));
            port->PushMatrix();
            port->Translate(x, 0, 0);
            port->Scale(thickness, size, size);
            ZDrawWireCube(port, 1);
            port->PopMatrix();
        };
        // Shifted outwards by half the thickness, so that the inner faces lie at the limits.
        drawEnd(low - thickness / 2, kZParamSliderMin);
        drawEnd(high + thickness / 2, kZParamSliderMax);
    }
    port->PopMatrix();
}

void CZSliderJointCns::ComputeGizmoBox() {
    const float size = ZGetGizmoSizeBetween(m_state, m_target, 0.3f);
    // The thickness of the end plates. This factor and the 0.3 must stay equal to those in
    // DrawGizmo, or the box wouldn't fit the drawing.
    const float margin = m_limited ? 0.05f * size : 0;
    float low = 0, high = 0;
    GetDrawnRange(size, &low, &high);
    m_gizmoBox.Clear();
    m_gizmoBox.Extend({low - margin, -0.5f * size, -0.5f * size});
    m_gizmoBox.Extend({high + margin, 0.5f * size, 0.5f * size});
}

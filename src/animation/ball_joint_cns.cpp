/*
 * Holds a child's rotation relative to its parent, and turns it back when an axis of the child
 * leaves a cone around an axis of the parent. UpdateValue takes the rotation from the child's
 * present pose if the joint is free, unless SetRotation has just supplied one, and then applies
 * the cone. GetWantedOrientation gives the result in world coordinates. In all of this, m_state is
 * the child and m_target the parent. The rest stores the joint, maps its parameters to the roles
 * shared by joints, and draws the gizmo.
 */
#include "animation/ball_joint_cns.h"

#include <cmath>

#include "animation/constraint_util.h"
#include "core/color.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "render_gl/graph_port.h"
#include "scene/box_helpers.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"

// ---- The record in a stream

int CZBallJointCns::WriteData(CZOStream& stream) {
    // Only the base's status is checked at once; that of the other writes is collected from the
    // stream at the end.
    const int status = CZJointCns::WriteData(stream);
    if (ZFailed(status)) return status;
    m_parentAnchor.position.Write(stream);
    m_childAnchor.position.Write(stream);
    m_rotation.Write(stream);
    stream.WriteBools3(m_free, m_limited, m_storedFlag);
    m_parentAnchor.orientation.Write(stream);
    m_childAnchor.orientation.Write(stream);
    stream.WriteFloat(m_coneAngle);
    stream.WriteFloat(m_min);
    stream.WriteFloat(m_max);
    stream.WriteFloat(m_storedValue);
    return stream.GetStatus();
}

int CZBallJointCns::ReadData(CZIStream& stream) {
    const int status = CZJointCns::ReadData(stream);
    if (ZFailed(status)) return status;
    // Records up to this version have two flags instead of three and no last float. Reading those
    // anyway would shift all that follows; the two members keep their values instead.
    const bool old = stream.IsVersionAtMost(1, 0, 813);
    m_parentAnchor.position.Read(stream);
    m_childAnchor.position.Read(stream);
    m_rotation.Read(stream);
    if (old)
        stream.ReadBools2(&m_free, &m_limited);
    else
        stream.ReadBools3(&m_free, &m_limited, &m_storedFlag);
    m_parentAnchor.orientation.Read(stream);
    m_childAnchor.orientation.Read(stream);
    stream.ReadFloat(&m_coneAngle);
    stream.ReadFloat(&m_min);
    stream.ReadFloat(&m_max);
    if (!old) stream.ReadFloat(&m_storedValue);
    // Values from a stream get the same limits as those from the setters: a maximum of 4 becomes
    // pi.
    SetConeAngle(m_coneAngle);
    m_min = ZLimit(m_min, -kZPi, kZPi);
    m_max = ZLimit(m_max, -kZPi, kZPi);
    return stream.GetStatus();
}

// ---- Parameters

std::span<const CZJointParamId> CZBallJointCns::GetJointParams() const {
    using enum EZJointParam;
    static constexpr CZJointParamId kParams[] = {
        {kZParamBallChildAnchorPos, kChildPosition},
        {kZParamBallParentAnchorPos, kParentPosition},
        {kZParamBallFree, kFree},
        {kZParamBallRotation, kRotation},
        {kZParamBallConeLimited, kLimited},
        {kZParamBallChildFrame, kChildOrientation},
        {kZParamBallChildFrameX, kChildAxisX},
        {kZParamBallChildFrameY, kChildAxisY},
        {kZParamBallConeFrame, kParentOrientation},
        {kZParamBallConeAxis, kParentAxisX},
        {kZParamBallConeFrameY, kParentAxisY},
        {kZParamBallConeAngle, kConeAngle},
        {kZParamBallMinTwist, kMin},
        {kZParamBallMaxTwist, kMax},
        {kZParamBallTwistRange, kRange},
        {kZParamBallAnchorPos, kAnchorPosition},
        {kZParamBallAnchorOri, kAnchorOrientation},
        {kZParamBallAxisCode, kAxisCode},
    };
    return kParams;
}

float CZBallJointCns::GetNumber(EZJointParam param) const {
    return param == EZJointParam::kConeAngle ? m_coneAngle : CZJointCns::GetNumber(param);
}

void CZBallJointCns::SetNumber(EZJointParam param, float value) {
    // Roles other than the cone's angle and the minimum end up in m_max, so only numeric limits
    // may be passed here.
    if (param == EZJointParam::kConeAngle)
        SetConeAngle(value);
    else
        (param == EZJointParam::kMin ? m_min : m_max) = ZLimit(value, -kZPi, kZPi);
}

void CZBallJointCns::GetParamOri(int id, int qualifier, CZOrientation* value) {
    // The rotation is stored relative to the parent, so only world coordinates need a conversion,
    // here and in SetParamOri.
    if (id != kZParamBallRotation)
        CZJointCns::GetParamOri(id, qualifier, value);
    else
        *value = qualifier == kZWorldCoordinates ? GetWantedOrientation() : m_rotation;
}

void CZBallJointCns::SetParamOri(int id, int qualifier, const CZOrientation& value) {
    if (id != kZParamBallRotation)
        CZJointCns::SetParamOri(id, qualifier, value);
    else
        SetRotation(qualifier == kZWorldCoordinates ? ZTurnToLocal(GetReferenceKS(), value) : value);
}

// The child's frame also turns about the parent's anchor.
static int GetPivotOwner(int id) {
    return id == kZParamBallChildFrame ? kZParamBallConeFrame : id;
}

void CZBallJointCns::GetParamPivot(int id, int qualifier, CZVector3* pivot) {
    CZJointCns::GetParamPivot(GetPivotOwner(id), qualifier, pivot);
}

void CZBallJointCns::SetParamPivot(int id, int qualifier, const CZVector3& pivot) {
    CZJointCns::SetParamPivot(GetPivotOwner(id), qualifier, pivot);
}

// The code names the axis of the child that the cone limits.
int CZBallJointCns::GetAxisCode() const {
    return ZFindBoxFace(m_childAnchor.orientation.GetXAxis());
}

void CZBallJointCns::SetAxisCode(int code) {
    CZVector3 axis = m_childAnchor.orientation.GetXAxis();
    // An unknown code leaves the frame as it is.
    if (ZSetAxisPreset(code, &axis)) m_childAnchor.orientation.PointAxisAt(0, axis);
}

// ---- The rotation

void CZBallJointCns::SetRotation(const CZOrientation& rotation) {
    m_rotation.Set(rotation);
    // Makes the next UpdateValue keep this rotation; a free joint would otherwise replace it with
    // the child's present one.
    m_valueSet = true;
}

void CZBallJointCns::UpdateValue() {
    // A joint that isn't free skips this and holds its stored rotation, whatever the child's pose
    // is.
    if (m_free && !m_valueSet) {
        // The child's rotation, turned so that its anchor points at the parent's.
        CZOrientation swing;
        ZRotationBetweenPoints(m_parentAnchor.position, *m_target, m_childAnchor.position, *m_state, &swing);
        swing.MultiplyBy(m_state->GetRotation());
        const CZOrientation rotation = ZTurnToLocal(m_target, swing);
        // Ignore noise from solving, also in the lengths of the quaternions, or the child would never rest.
        const CZQuat change = ZQuatMultiplyInverse(rotation.GetQuat(), m_rotation.GetQuat());
        // For a small turn, the vector part is about half the angle, so turns below some 6e-7
        // radians count as noise. The comparison is with the stored rotation, not the last pose,
        // so a slow drift still gets through once it has added up.
        const bool isNoise = CZVector3(change.x, change.y, change.z).IsNearlyZero(3e-7f) &&
                             ZQuatNearlyEquals(rotation.GetQuat(), m_rotation.GetQuat(), 1e-4f);
        if (!isNoise) m_rotation = rotation;
    }
    // A set rotation is spared for one update only. The cone limits it all the same.
    m_valueSet = false;
    if (m_limited) ApplyConeLimit();
}

// Turns the child until its axis is within the cone.
void CZBallJointCns::ApplyConeLimit() {
    CZVector3 coneAxis = m_parentAnchor.orientation.GetXAxis();
    m_target->TransformVectorInPlace(&coneAxis);
    CZOrientation turned = GetWantedOrientation();
    const CZVector3 childAxis = turned.Rotate(m_childAnchor.orientation.GetXAxis());
    // The cone's angle is the full opening, hence the half. With an opening of 90 degrees and axes
    // 70 degrees apart, the excess is 25 degrees, and the child is turned back by that much, onto
    // the cone's surface.
    const float excess = ZVectorAngle(coneAxis, childAxis) - m_coneAngle / 2;
    if (!(excess > 0)) return;
    CZVector3 axis;
    // A positive turn about this axis leads from the cone's axis to the child's, so the negative
    // excess leads back.
    axis.SetCross(coneAxis, childAxis);
    turned.PreMultiplyByQuat(ZQuatFromAxisAngleVector(axis, -excess));
    m_rotation = ZTurnToLocal(m_target, turned);
}

CZOrientation CZBallJointCns::GetWantedOrientation() const {
    return ZTurnToWorld(m_target, m_rotation);
}

// Keeps the direction of the limited axis after the child has been turned.
void CZBallJointCns::RecaptureChildOrientation() {
    // Takes the anchor's frame to the world with the wanted orientation, then back with the
    // child's actual one. The child must therefore have its new pose already.
    CZOrientation frame = GetWantedOrientation();
    frame.MultiplyBy(m_childAnchor.orientation);
    m_childAnchor.orientation = ZTurnToLocal(m_state, frame);
}

// ---- The gizmo: a globe without the cone in which the child can move

void CZBallJointCns::DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {
    const CZColor axisColor(0.5f, 1, 1, 1), limitColor(1, 1, 0, 1);
    const float size = ZGetGizmoSizeBetween(m_state, m_target);
    // Without a limit, half is 0 and height is 1: the meridians run from pole to pole, and the rim
    // is left out.
    const float half = m_limited ? m_coneAngle / 2 : 0, height = std::cos(half);
    port->PushMatrix();
    EnterGizmoFrame(port);
    port->Scale(size, size, size);

    // Meridians, and the edges of the cone.
    port->PushMatrix();
    for (int i = 0; i < 10; ++i) {
        // The turns add up, so ten steps of 36 degrees go once around the axis.
        port->Rotate(36, 1, 0, 0);
        port->SetColor(axisColor);
        ZDrawArc(port, 1, half, kZPi, 0);
        if (!m_limited) continue;
        SetGizmoColor(port, {kZParamBallConeAngle}, limitColor);
        ZDrawLine(port, {0, 0, 0}, {height, std::sin(half), 0});
    }
    port->PopMatrix();

    // The rim of the cone, and the circles of latitude below it.
    port->PushMatrix();
    // Turns the port's Z axis onto the cone's axis, X, so that circles can be placed by moving
    // along Z.
    port->Rotate(90, 0, 1, 0);
    if (height < 1) {
        SetGizmoColor(port, {kZParamBallConeAngle}, limitColor);
        port->PushMatrix();
        port->Translate(0, 0, height);
        ZDrawCircle(port, std::sin(half), 48);
        port->PopMatrix();
    }
    port->SetColor(axisColor);
    port->Translate(0, 0, 1);
    for (int i = 2; i >= -2; --i) {
        const float z = float(i) / 3;
        // Moves on even if the circle is skipped, to keep in step with z. With an opening of 120
        // degrees, height is 0.5, so the circle at 2/3 is left out and the one at 1/3 is drawn.
        port->Translate(0, 0, -1.0f / 3);
        if (z < height) ZDrawCircle(port, std::sqrt(1 - z * z), 48);
    }
    port->PopMatrix();

    // The axis that is kept within the cone.
    if (m_limited && !IsOwnedByChain()) {
        SetGizmoColor(port, {kZParamBallChildFrameX}, axisColor);
        const CZVector3 axis = ZTurnToWorld(m_state, m_childAnchor.orientation).GetXAxis();
        // The port is in the gizmo's frame and scaled by its size, so the direction is turned into
        // that frame, and 3 means three radii of the globe.
        const CZVector3 tip = GetAnchorOrientation().InverseRotate(axis) * 3;
        ZDrawLine(port, {0, 0, 0}, tip);
        ZDrawArrowHead(port, tip, tip, 0.2f, 0.4f);
    }
    port->PopMatrix();
}

void CZBallJointCns::ComputeGizmoBox() {
    const float size = ZGetGizmoSizeBetween(m_state, m_target);
    m_gizmoBox = CZBox3D({-size, -size, -size}, {size, size, size});
}

/*
 * Works out the angle of a hinge joint, keeps it within its limits and draws its gizmo.
 * UpdateValue takes an angle that was just set, or else measures a free joint from the poses of
 * both objects, and then applies the limits; GetTurn gives the result as a rotation about the
 * hinge, which is the X axis of the anchors. Angles are in radians and can go past half a turn, so
 * a measured angle, which can't, is first moved by a full turn to suit the limits or the previous
 * value. The flags m_valueSet and m_atLimit carry decisions from one update to the next.
 */
#include "animation/pin_joint_cns.h"

#include <cmath>

#include "core/color.h"
#include "core/param_value.h"
#include "core/polygon_math.h"
#include "core/status.h"
#include "render_gl/graph_port.h"
#include "scene/box_helpers.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"

namespace {

// Adds a full turn to the angle if the limits require it: with positive limits the range is 0 to two pi, and
// so on.
float AngleForLimits(float angle, float low, float high) {
    // With limits of 0 and 1.5 pi, a measured -0.5 pi becomes 1.5 pi, which is in range. If the
    // limits lie on both sides of zero, the angle stays as it is.
    angle = ZLimit(angle, -kZPi, kZPi);
    if (low >= 0 && high >= 0) return angle < 0 ? angle + kZTwoPi : angle;
    if (low <= 0 && high <= 0) return angle > 0 ? angle - kZTwoPi : angle;
    return angle;
}

// Adds a full turn to the angle if that brings it nearer to the reference, which may exceed half a turn.
float NearestTurn(float angle, float reference) {
    // Lets a hinge turn past pi without a jump: for an angle of -3 and a reference of 3.2, the
    // result is 3.28, as that is only 0.08 away. Results beyond a full turn are not considered.
    angle = ZLimit(angle, -kZPi, kZPi);
    reference = ZLimit(reference, -kZTwoPi, kZTwoPi);
    float nearest = angle;
    for (const float turn : {kZTwoPi, -kZTwoPi}) {
        const float other = angle + turn;
        if (std::fabs(other) <= kZTwoPi && std::fabs(other - reference) < std::fabs(nearest - reference))
            nearest = other;
    }
    return nearest;
}

}  // namespace

int CZPinJointCns::ReadData(CZIStream& stream) {
    const int status = CZAxisJointCns::ReadData(stream);
    // Values from the stream haven't been through SetLimit, so its range is applied here, even
    // after a failed read.
    m_min = ZLimit(m_min, -kZTwoPi, kZTwoPi);
    m_max = ZLimit(m_max, -kZTwoPi, kZTwoPi);
    return status;
}

std::span<const CZJointParamId> CZPinJointCns::GetJointParams() const {
    using enum EZJointParam;
    static constexpr CZJointParamId kParams[] = {
        {kZParamPinParentAnchorPos, kParentPosition},
        {kZParamPinParentAnchorOri, kParentOrientation},
        {kZParamPinChildAnchorPos, kChildPosition},
        {kZParamPinChildAnchorOri, kChildOrientation},
        {kZParamPinParentAxis, kParentAxisX},
        {kZParamPinChildAxis, kChildAxisX},
        {kZParamPinFree, kFree},
        {kZParamPinAngle, kValue},
        {kZParamPinLimited, kLimited},
        {kZParamPinMinAngle, kMin},
        {kZParamPinMaxAngle, kMax},
        {kZParamPinRange, kRange},
        {kZParamPinAnchorPos, kAnchorPosition},
        {kZParamPinAnchorOri, kAnchorOrientation},
        {kZParamPinAxis, kAxis},
        {kZParamPinAxisCode, kAxisCode},
    };
    return kParams;
}

void CZPinJointCns::SetNumber(EZJointParam param, float value) {
    // Whatever is neither the value nor the minimum goes to the maximum, so another numeric
    // parameter would need its own branch.
    if (param == EZJointParam::kValue)
        SetAngle(value);
    else
        SetLimit(param == EZJointParam::kMin ? &m_min : &m_max, value);
}

// ---- The angle

void CZPinJointCns::SetAngle(float angle) {
    // An angle beyond half a turn is kept exactly as given, since the caller has then chosen the
    // turn. Setting m_valueSet makes the next UpdateValue use this angle instead of measuring over
    // it.
    const bool inOneTurn = angle >= -kZPi && angle <= kZPi;
    m_value = m_limited && inOneTurn ? AngleForLimits(angle, m_min, m_max) : angle;
    m_valueSet = true;
    m_atLimit = false;
}

void CZPinJointCns::SetLimit(float* limit, float angle) {
    angle = ZLimit(angle, -kZTwoPi, kZTwoPi);
    // Setting the same limit again must not release a joint that is being held at it. The minimum
    // may be greater than the maximum; the range then runs through zero.
    if (angle == *limit) return;
    *limit = angle;
    m_atLimit = false;
}

CZOrientation CZPinJointCns::GetTurn() const {
    return CZOrientation::FromAxisAngle({1, 0, 0}, m_value);
}

// Measures the rotation of the child's anchor about the axis, with the child turned so that its anchor points
// at the hinge.
float CZPinJointCns::MeasureAngle() const {
    // Both objects must exist, as their poses are used without a check. After the swing the
    // child's X axis is laid along the hinge, so the one difference left is the turn between the
    // two Y axes.
    const CZOrientation parent = GetAnchorOrientation();
    CZOrientation child = ZTurnToWorld(m_state, m_childAnchor.orientation);
    CZOrientation swing;
    ZRotationBetweenPoints(m_parentAnchor.position, *m_target, m_childAnchor.position, *m_state, &swing);
    child.PreMultiplyBy(swing);
    child.PointAxisAt(0, parent.GetXAxis());
    const float angle = ZSignedVectorAngle(parent.GetYAxis(), child.GetYAxis(), parent.GetXAxis());

    // Ignore noise from solving, and keep full turns.
    if (ZNearlyEqual(angle, ZWrapAngle(m_value), 0.0001f)) return m_value;
    return m_limited ? AngleForLimits(angle, m_min, m_max) : NearestTurn(angle, m_value);
}

void CZPinJointCns::UpdateValue() {
    // An angle that was set wins for one update; after that a free joint is measured again. A
    // joint that isn't free keeps its value.
    const float angle = m_free && !m_valueSet ? MeasureAngle() : m_value;
    m_valueSet = false;
    if (!m_limited) {
        m_value = angle;
        return;
    }

    const float wrapped = ZWrapAngle(angle), low = ZWrapAngle(m_min), high = ZWrapAngle(m_max);
    // The test uses wrapped angles, but the value keeps its full turns. Limits a whole turn apart
    // allow every angle, and have to be checked separately because they wrap to the same
    // direction.
    if (std::fabs(m_max - m_min) >= kZTwoPi || ZAngleInArc(wrapped, low, high)) {
        m_atLimit = angle == m_min || angle == m_max;
        m_value = angle;
    } else if (m_atLimit) {
        // Stay at the limit that was reached, even if the other one is nearer now.
        m_value = ZLimit(m_value, -kZTwoPi, kZTwoPi);
    } else {
        // Picks the limit with the shorter way round, the maximum in a tie. For limits of 0 and 90
        // degrees, 170 goes to 90, and -60 goes to 0. The flag then holds it there until the angle
        // is back in range or is set anew.
        const bool nearMax = std::fabs(ZAngleDelta(wrapped, high)) <= std::fabs(ZAngleDelta(wrapped, low));
        m_value = nearMax ? m_max : m_min;
        m_atLimit = true;
    }
}

void CZPinJointCns::SwapParentChild(CZPoseMixer* newMixer) {
    // Seen from the other object the angle has the opposite sign, so a range of 0 to 90 degrees
    // becomes -90 to 0.
    const float min = m_min;
    m_min = -m_max;
    m_max = -min;
    m_atLimit = false;
    CZAxisJointCns::SwapParentChild(newMixer);
}

int CZPinJointCns::GetRotationFreedom(CZParamValue* value) {
    CZVector3 axis = m_childAnchor.orientation.GetXAxis();
    // The axis is in world coordinates if there is a pose, and otherwise stays in the child's own.
    if (m_state) m_state->TransformVectorInPlace(&axis);
    value->SetVector3(axis);
    return kZFreedomAxis;
}

// ---- The gizmo: a barrel along the axis, with hands for the angle and its limits

void CZPinJointCns::DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {
    const float size = ZGetGizmoSizeBetween(m_state, m_target, 0.3f);
    port->PushMatrix();
    EnterGizmoFrame(port);
    if (!IsOwnedByChain()) DrawAxis(size, port);

    // The directions of angle 0 and of the child.
    const CZColor angleColor(1, 0.5f, 1, 1);
    SetGizmoColor(port, {kZParamPinAngle}, angleColor);
    ZDrawLine(port, {0, 0, 0}, {0, 0.5f * size, 0});
    const CZVector3 hand = ZTurnToWorld(m_state, m_childAnchor.orientation).GetYAxis();
    // The gizmo's frame follows the parent's anchor, so the child's direction has to be brought
    // into it before drawing.
    ZDrawLine(port, {0, 0, 0}, GetAnchorOrientation().InverseRotate(hand) * (0.5f * size));

    // Arcs lie in the XY plane.
    port->Rotate(90, 1, 0, 0);
    // The two rotations put the arcs' X on the gizmo's Y, where the angle is 0, and their Y on its
    // Z. Positive angles thus turn about the hinge.
    port->Rotate(90, 0, 1, 0);
    if (m_limited) DrawLimits(0.75f * size, port);
    if (IsActive()) {
        SetGizmoColor(port, {kZParamPinAngle}, angleColor);
        // A longer arc would only cover itself, so at most one full turn is drawn.
        ZDrawArc(port, 0.5f * size, 0, ZLimit(m_value, -kZTwoPi, kZTwoPi), 0);
    }
    port->PopMatrix();
}

void CZPinJointCns::DrawAxis(float size, IZGraphPort3D* port) const {
    const CZColor color(0.5f, 1, 1, 1);
    SetGizmoColor(port, {kZParamPinAxis}, color);
    ZDrawLine(port, {1.1f * size, 0, 0}, {-1.1f * size, 0, 0});
    port->PushMatrix();
    port->Translate(1.1f * size, 0, 0);
    // Turns the Y axis of the arrow head along the hinge.
    port->Rotate(-90, 0, 0, 1);
    port->Scale(0.5f, 1, 0.5f);
    ZDrawArrowHead(port, 0.22f * size);
    port->PopMatrix();

    // The barrel.
    const float radius = 0.25f * size, length = 1.5f * size;
    port->SetColor(color);
    port->PushMatrix();
    port->Rotate(90, 0, 1, 0);
    // One end circle is at plus half the length and the other at minus half. The frame stays at
    // the second, so the ten lines can start at z = 0 and run the full length.
    port->Translate(0, 0, length / 2);
    ZDrawCircle(port, radius, 48);
    port->Translate(0, 0, -length);
    ZDrawCircle(port, radius, 48);
    for (int i = 0; i < 10; ++i) {
        const float turn = float(i) * 0.1f * kZTwoPi;
        const float x = radius * std::cos(turn), y = radius * std::sin(turn);
        ZDrawLine(port, {x, y, 0}, {x, y, length});
    }
    port->PopMatrix();
}

void CZPinJointCns::DrawLimits(float radius, IZGraphPort3D* port) const {
    const CZColor color(1, 1, 0, 1);
    // Each hand is tied to its own limit and to the range, while the arc is tied to the range
    // alone.
    SetGizmoColor(port, {kZParamPinMinAngle, kZParamPinRange}, color);
    ZDrawLine(port, {0, 0, 0}, {radius * std::cos(m_min), radius * std::sin(m_min), 0});
    SetGizmoColor(port, {kZParamPinMaxAngle, kZParamPinRange}, color);
    ZDrawLine(port, {0, 0, 0}, {radius * std::cos(m_max), radius * std::sin(m_max), 0});
    SetGizmoColor(port, {kZParamPinRange}, color);
    // If the range runs through zero, the end moves up a full turn: from 270 to 90 degrees is
    // drawn as 270 to 450.
    ZDrawArc(port, radius, m_min, m_min > m_max ? m_max + kZTwoPi : m_max, 0);
}

// The box stays marked stale, like those of all joints: the objects may move at any time.
void CZPinJointCns::ComputeGizmoBox() {
    const float size = ZGetGizmoSizeBetween(m_state, m_target, 0.3f);
    // These factors repeat those in DrawGizmo and must change with them: 0.75 for the limits, 0.5
    // for the hands and 1.1 for the axis. In a chain the axis and barrel aren't drawn, so the box
    // is thin along X.
    const float half = (m_limited ? 0.75f : 0.5f) * size;
    const CZVector3 corner(IsOwnedByChain() ? 0.1f * half : 1.1f * size, half, half);
    m_gizmoBox = CZBox3D(-corner, corner);
}

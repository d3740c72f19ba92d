#include "interaction/trackball.h"

#include <algorithm>
#include <cmath>

#include "core/plane_and_lines.h"
#include "core/scalar.h"

namespace {

// A drag over the whole radius turns by 90 degrees.
constexpr float kTurnPerRadius = kZPi / 2;
constexpr float kEdgeOn = 1e-4f;         // the ring is seen edge-on
constexpr float kSamePoint = 1e-5f;      // closer points define no line
constexpr float kLeastMove = 0.001f;     // to choose an axis
constexpr float kFirstAxisBonus = 1.2f;  // favours the first of two axes
constexpr float kSecondAxisMalus = 0.8f;

enum EZCrossing { kNoLine, kMissed, kTangent, kCrossed };

// Intersects the line from a to b with the circle around the origin.
EZCrossing IntersectCircle(const CZVector2& a, const CZVector2& b, float radius, CZVector2* enter,
                           CZVector2* exit) {
    const double dx = double(b.x) - a.x, dy = double(b.y) - a.y;
    if (std::abs(dx) < kSamePoint && std::abs(dy) < kSamePoint) return kNoLine;

    // Solve along the axis on which the line is longer: v = slope u + offset.
    const bool alongX = std::abs(dx) > std::abs(dy);
    const double slope = alongX ? dy / dx : dx / dy;
    const double offset = alongX ? a.y - slope * a.x : a.x - slope * a.y;
    const double square = 1 + slope * slope, linear = 2 * slope * offset;
    const double discriminant = linear * linear - 4 * square * (offset * offset - double(radius) * radius);
    if (discriminant < 0) return kMissed;
    const double root = std::sqrt(discriminant), sign = (alongX ? dx : dy) > 0 ? 1 : -1;
    auto at = [&](double side) {
        const double u = (-linear + side * root) / (2 * square), v = slope * u + offset;
        return alongX ? CZVector2(float(u), float(v)) : CZVector2(float(v), float(u));
    };
    *enter = at(-sign);
    *exit = at(sign);
    return root > 0 ? kCrossed : kTangent;
}

}  // namespace

void CZTrackball::Init(const CZOrientation& startOrientation, const CZVector3& centre, float angleStep,
                       float angleDivisor) {
    *this = {};
    m_startOrientation = m_result = startOrientation;
    m_centre = centre;
    m_angleStep = angleStep;
    m_angleDivisor = angleDivisor;
}

void CZTrackball::SetViewer(bool perspective, const CZVector3& eye, const CZOrientation& viewOrientation) {
    m_perspective = perspective;
    m_eye = eye;
    m_viewOrientation = viewOrientation;
    m_viewDirection = viewOrientation.GetZAxis();
}

void CZTrackball::SetMode(int mode, const CZVector3* localAxis) {
    m_mode = mode;
    m_axisValid = false;
    m_axisIndex = -1;
    if (mode >= kZTrackballLocalX && mode <= kZTrackballViewZ) {
        const CZOrientation world;
        const CZOrientation& frame = mode <= kZTrackballLocalZ   ? m_startOrientation
                                     : mode <= kZTrackballWorldZ ? world
                                                                 : m_viewOrientation;
        SetAxis(frame, (mode - kZTrackballLocalX) % 3);
    } else if (mode == kZTrackballGivenAxis && localAxis) {
        m_axis = m_startOrientation.Rotate(*localAxis);
        m_axisValid = !m_axis.IsZero();
    }
}

void CZTrackball::SetAxis(const CZOrientation& frame, int index) {
    m_axis = frame.GetAxis(index);
    m_axisIndex = index;
    m_axisValid = true;
}

bool CZTrackball::IsAxisPending() const {
    return !m_axisValid && (m_mode == kZTrackballLocalXOrWorldY || m_mode == kZTrackballViewXOrViewY ||
                            m_mode == kZTrackballLocalXOrWorldZ);
}

void CZTrackball::Reset() {
    m_viewDirection = {};
}

// ---- The drag

// Projects a point along the line of sight onto the plane through the centre that faces the viewer. The
// result is relative to the centre.
CZVector3 CZTrackball::GetDragVector(const CZVector3& worldPoint) const {
    CZPlane plane;
    plane.SetFromPointNormal(m_centre, m_viewDirection);
    CZVector3 hit;
    if (!plane.IntersectLine(worldPoint, GetSightLine(worldPoint), &hit))
        hit = plane.ProjectPoint(worldPoint);
    return hit - m_centre;
}

CZVector3 CZTrackball::GetSightLine(const CZVector3& worldPoint) const {
    return m_perspective ? worldPoint - m_eye : m_viewDirection;
}

void CZTrackball::BeginDrag(const CZVector3& worldPoint) {
    m_grabPoint = worldPoint;
    m_startVector = m_currentVector = GetDragVector(worldPoint);
    if (m_mode == kZTrackballNearestRing && !m_axisValid) PickRingAxis();
    m_dragDirection = {};
    m_angle = 0;
}

void CZTrackball::ContinueFrom(const CZVector3& worldPoint) {
    const CZVector3 direction = m_dragDirection;
    BeginDrag(worldPoint);
    m_dragDirection = direction;
}

void CZTrackball::Drag(const CZVector3& worldPoint, bool settles) {
    m_currentVector = GetDragVector(worldPoint);
    if (m_mode == kZTrackballFree)
        ComputeFreeAxis();
    else if (IsAxisPending())
        ChooseAxis(worldPoint - m_grabPoint);

    m_angle = 0;
    m_rotation.SetIdentity();
    m_result = m_startOrientation;
    const CZVector3 way = m_currentVector - m_startVector;
    if (!m_axisValid) return;
    if (m_mode == kZTrackballFree) {
        m_angle = way.Length() * kTurnPerRadius / m_radius;
    } else {
        // The sign of the angle depends on the first direction of the drag.
        CZVector3 direction = m_dragDirection;
        if (direction.IsZero()) {
            direction.SetNormalized(way);
            if (direction.IsZero()) return;
            // The mouse grabs the front of the ball, even though it moves in the plane of the centre.
            CZVector3 turn;
            turn.SetCross(m_grabPoint - m_centre + m_viewDirection * m_frontDistance,
                          worldPoint - m_grabPoint);
            if (turn.Dot(m_axis) < 0) direction = -direction;
            if (settles) m_dragDirection = direction;
        }
        m_angle = way.Dot(direction) * kTurnPerRadius / m_radius;
    }
    if (m_angleDivisor > 0) m_angle /= m_angleDivisor;
    if (m_angleStep > 0) m_angle = std::round(m_angle / m_angleStep) * m_angleStep;
    m_rotation.SetAxisAngle(m_axis, m_angle);
    m_result.SetProduct(m_rotation, m_startOrientation);
}

// ---- Finding the axis

// Chooses the ring around the ball that runs nearest to the grabbed point.
void CZTrackball::PickRingAxis() {
    float errors[3];
    for (int i = 0; i < 3; i++) {
        CZPlane plane;
        plane.SetFromPointNormal(m_centre, m_startOrientation.GetAxis(i));
        CZVector3 hit;
        if (std::abs(plane.normal.Dot(m_viewDirection)) < kEdgeOn ||
            !plane.IntersectLine(m_grabPoint, GetSightLine(m_grabPoint), &hit))
            hit = plane.ProjectPoint(m_grabPoint);
        errors[i] = std::abs((hit - m_centre).Length() - m_radius);
    }
    const bool first = errors[0] < errors[1] && errors[0] < errors[2];
    const bool second = errors[0] > errors[1] && errors[1] < errors[2];
    SetAxis(m_startOrientation, first ? 0 : second ? 1 : 2);
}

void CZTrackball::ChooseAxis(const CZVector3& move) {
    if (move.IsNearlyZero(kLeastMove)) return;
    const CZOrientation world;
    const CZOrientation& firstFrame =
        m_mode == kZTrackballViewXOrViewY ? m_viewOrientation : m_startOrientation;
    const CZOrientation& secondFrame = m_mode == kZTrackballViewXOrViewY ? m_viewOrientation : world;
    const int secondIndex = m_mode == kZTrackballLocalXOrWorldZ ? 2 : 1;
    const float a = std::abs(firstFrame.GetAxis(0).Dot(move));
    const float b = std::abs(secondFrame.GetAxis(secondIndex).Dot(move));
    if (b * kFirstAxisBonus > a * kSecondAxisMalus)
        SetAxis(firstFrame, 0);
    else
        SetAxis(secondFrame, secondIndex);
}

// A drag whose line crosses the ball rolls it. Any other drag turns it like a wheel.
void CZTrackball::ComputeFreeAxis() {
    m_axisValid = false;
    const CZOrientation frame = CZOrientation::Between({0, 0, 1}, m_viewDirection);
    const CZVector3 start = frame.InverseRotate(m_startVector),
                    current = frame.InverseRotate(m_currentVector);
    CZVector2 enter, exit;
    const EZCrossing crossing =
        IntersectCircle({start.x, start.y}, {current.x, current.y}, m_radius, &enter, &exit);
    if (crossing == kNoLine) return;
    if (crossing != kCrossed) {
        const bool counterClockwise = start.x * current.y - start.y * current.x > 0;
        m_axis = counterClockwise ? m_viewDirection : -m_viewDirection;
        m_axisValid = true;
        return;
    }

    // In front of the middle of the chord, the surface of the ball moves along the chord.
    const CZVector2 middle = (enter + exit) * 0.5f, chord = exit - enter;
    m_axis.SetCross(ProjectOntoSphere(frame.Rotate({middle.x, middle.y, 0})),
                    frame.Rotate({chord.x, chord.y, 0}));
    m_axis.Normalize();
    m_axisValid = !m_axis.IsZero();
}

// Projects a point from the plane through the centre onto the front of the ball. Points outside are moved to
// its outline.
CZVector3 CZTrackball::ProjectOntoSphere(const CZVector3& point) const {
    const float distance = point.Length();
    if (distance > m_radius) return point * (m_radius / distance);
    return point + m_viewDirection * std::sqrt(m_radius * m_radius - distance * distance);
}

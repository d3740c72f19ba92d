// Turns the drag of a mouse into a rotation.
//
// The owner places the ball, says from where it is looked at, and hands over world points of the mouse. The
// rotation is free, as if the hand turned a ball, or goes about one axis: a given one, or one that is chosen
// by where the drag begins or by its first direction. It counts from the start of the drag.
//
//     CZTrackball ball;
//     ball.Init(orientation, centre, 0, 1);
//     ball.SetViewer(true, eye, view);
//     ball.SetRadius(radius);
//     ball.SetMode(kZTrackballFree);
//     ball.BeginDrag(mousePoint);
//     ball.Drag(otherPoint);
//     ball.GetRotation(&rotation);
#pragma once

#include "core/orientation.h"
#include "core/vectors.h"

enum EZTrackballMode : int {
    kZTrackballFree = 1,
    kZTrackballNearestRing = 2,  // the start orientation's axis whose ring is grabbed
    kZTrackballLocalX = 3,
    kZTrackballLocalY = 4,
    kZTrackballLocalZ = 5,
    kZTrackballWorldX = 6,
    kZTrackballWorldY = 7,
    kZTrackballWorldZ = 8,
    kZTrackballViewX = 9,
    kZTrackballViewY = 10,
    kZTrackballViewZ = 11,
    kZTrackballLocalXOrWorldY = 12,  // by the first direction, as the other two
    kZTrackballViewXOrViewY = 13,
    kZTrackballNone = 14,
    kZTrackballGivenAxis = 15,
    kZTrackballLocalXOrWorldZ = 16,
};

class CZTrackball {
public:
    // Step and divisor of the angle, in radians; 0 for none.
    void Init(const CZOrientation& startOrientation, const CZVector3& centre, float angleStep,
              float angleDivisor);
    void SetViewer(bool perspective, const CZVector3& eye, const CZOrientation& viewOrientation);
    void SetRadius(float radius) { m_radius = radius; }  // above 0
    // The axis, in the frame of the start orientation, belongs to kZTrackballGivenAxis.
    void SetMode(int mode, const CZVector3* localAxis = nullptr);

    void BeginDrag(const CZVector3& worldPoint);
    // The first direction can still change until a drag settles it.
    void Drag(const CZVector3& worldPoint, bool settles = true);
    void Reset();

    // The mode chooses its axis by the first direction and hasn't yet.
    bool IsAxisPending() const;
    const CZVector3& GetCentre() const { return m_centre; }
    // What the drag has turned so far, and the start orientation turned by it.
    void GetRotation(CZOrientation* rotation) const { *rotation = m_rotation; }
    void GetOrientation(CZOrientation* orientation) const { *orientation = m_result; }
    // The rotation as an axis and an angle, which goes on counting behind a whole turn. The angle is 0 while
    // there is no axis.
    const CZVector3& GetAxis() const { return m_axis; }
    float GetAngle() const { return m_angle; }

private:
    void SetAxis(const CZOrientation& frame, int index);
    CZVector3 GetSightLine(const CZVector3& worldPoint) const;
    CZVector3 GetDragVector(const CZVector3& worldPoint) const;
    void PickRingAxis();
    void ChooseAxis(const CZVector3& move);
    void ComputeFreeAxis();
    CZVector3 ProjectOntoSphere(const CZVector3& point) const;

    int m_mode = kZTrackballFree;
    CZOrientation m_startOrientation;
    CZVector3 m_centre;
    float m_radius = 1;
    bool m_perspective = false;
    CZVector3 m_eye;
    CZOrientation m_viewOrientation;
    CZVector3 m_viewDirection;
    CZVector3 m_grabPoint;
    CZVector3 m_dragDirection;  // zero until it is decided
    CZVector3 m_startVector;
    CZVector3 m_currentVector;
    CZVector3 m_axis;
    bool m_axisValid = false;
    int m_axisIndex = -1;
    float m_angle = 0;
    float m_angleStep = 0;
    float m_angleDivisor = 0;
    CZOrientation m_rotation;
    CZOrientation m_result;
};

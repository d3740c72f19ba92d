// Converts a mouse drag into a rotation.
//
// The owner places the ball, sets the viewpoint, and passes in the mouse as world points. The rotation is
// free, as if a hand turned the ball, or about one axis. The axis can be given, or be chosen by the grabbed
// point or by the first direction of the drag. The rotation is measured from the start of the drag.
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
#include "scene/drag_modes.h"

class CZTrackball {
public:
    // The angle is divided by the divisor, then rounded to the step, which is in radians; 0 for none.
    void Init(const CZOrientation& startOrientation, const CZVector3& centre, float angleStep,
              float angleDivisor);
    void SetViewer(bool perspective, const CZVector3& eye, const CZOrientation& viewOrientation);
    void SetRadius(float radius) { m_radius = m_frontDistance = radius; }  // above 0
    // The mouse grabs the front of the ball, which is normally a radius away from the centre. If it is much
    // farther away, a drag turns the ball to the same side wherever it begins.
    void SetFrontDistance(float distance) { m_frontDistance = distance; }
    // localAxis is for kZTrackballGivenAxis, in the frame of the start orientation.
    void SetMode(int mode, const CZVector3* localAxis = nullptr);

    void BeginDrag(const CZVector3& worldPoint);
    // Grabs the ball anew, but keeps the direction of the drag.
    void ContinueFrom(const CZVector3& worldPoint);
    // With settles false, the first direction can still change.
    void Drag(const CZVector3& worldPoint, bool settles = true);
    void Reset();

    // Whether the axis is still to be chosen by the first direction of the drag.
    bool IsAxisPending() const;
    const CZVector3& GetCentre() const { return m_centre; }
    // The rotation since the start of the drag, and the start orientation turned by it.
    void GetRotation(CZOrientation* rotation) const { *rotation = m_rotation; }
    void GetOrientation(CZOrientation* orientation) const { *orientation = m_result; }
    // The rotation as an axis and an angle. The angle isn't limited to a full turn, and is 0 while there is
    // no axis.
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
    float m_frontDistance = 1;
    bool m_perspective = false;
    CZVector3 m_eye;
    CZOrientation m_viewOrientation;
    CZVector3 m_viewDirection;
    CZVector3 m_grabPoint;
    CZVector3 m_dragDirection;  // zero until decided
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

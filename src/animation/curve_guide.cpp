/*
 * Turns a place on a curve into a position and an orientation in the world, and a world point back
 * into the nearest place. The curve works in its own frame, so points and tangents pass through
 * its shape's pose on the way in or out. FindNearest and HasCurve allow for a missing curve; the
 * other calls need HasCurve to be true first.
 */
#include "animation/curve_guide.h"

#include "animation/constraint_util.h"
#include "scene/full_ks.h"

bool CZCurveGuide::HasCurve() const {
    return state && ZHasContent(curve);
}

float CZCurveGuide::FindNearest(const CZVector3& worldPoint, bool byLength) const {
    float place = 0;
    if (!curve || !state) return place;
    CZVector3 point;
    state->InverseTransformPoint(worldPoint, &point);
    if (byLength)
        curve->FindNearestLength(point, &place);
    else
        curve->FindNearestParam(point, &place);
    return place;
}

CZVector3 CZCurveGuide::GetTangent(float place, bool byLength) const {
    CZVector3 tangent;
    if (byLength)
        curve->GetTangentAtLength(place, settings.cornerTangent, &tangent);
    else
        curve->GetTangentAtParam(place, settings.cornerTangent, &tangent);
    state->TransformVectorInPlace(&tangent);
    return tangent;
}

// Keeps an object where it is if it is near enough; otherwise moves it to the border of the tolerance.
CZVector3 CZCurveGuide::KeepNear(const CZVector3& curvePoint, const CZVector3& position) const {
    if (!(settings.tolerance > 0)) return curvePoint;
    const CZVector3 away = position - curvePoint;
    const float distance = away.Length();
    // With a tolerance of 2, an object 5 away moves to 2/5 of that way, 2 from the curve.
    return settings.tolerance < distance && distance > 0.0001f
               ? curvePoint + away * (settings.tolerance / distance)
               : position;
}

bool CZCurveGuide::GetPose(CZFullKS* object, float place, bool byLength, CZVector3* position,
                           CZOrientation* orientation) const {
    const Settings& s = settings;
    CZVector3 point, tangent;
    if (byLength)
        curve->GetPointAndTangentAtLength(place, s.cornerTangent, &point, &tangent);
    else
        curve->GetPointAndTangentAtParam(place, s.cornerTangent, &point, &tangent);
    state->TransformPointInPlace(&point);
    *position = KeepNear(point, object->GetPosition());
    if (!s.orient) return false;

    state->TransformVectorInPlace(&tangent);
    tangent.Normalize();
    CZVector3 up;
    if (s.upMode == kZUpTowardPoint) up = s.upPoint - point;
    if (s.upMode == kZUpAlongVector) up = s.upVector;
    up.Normalize();
    // Aim both axes if the up direction allows it; otherwise turn the object just so that its axis
    // meets the tangent.
    return ZAimWithUp(tangent, up, s.axis, s.upAxis, orientation) ||
           ZAimShortestWay(*object, s.axis, tangent, orientation);
}

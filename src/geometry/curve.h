// Lines in space, for objects to follow, sweeps to run along and tools to sketch.
//
// Two numbers address a point of a curve. A length is a fraction of the whole: 0 the first point, 1 the
// last. A parameter counts control points: 2.5 lies halfway, by length, between the third and the fourth.
// Closed curves wrap both; on open ones points beyond the ends are extrapolated.
#pragma once

#include "geometry/geometry.h"

// The tangent to use at a corner of a polyline.
enum EZTangentSide : int {
    kZTangentIncoming = 0,
    kZTangentOutgoing = 1,
    kZTangentAverage = 2,
};

class CZCurve : public CZKindOf<CZGeometry, kZClassCurve> {
public:
    // By length.
    virtual void GetPointAtLength(float length, CZVector3* point) = 0;
    virtual void GetTangentAtLength(float length, int side, CZVector3* tangent) = 0;
    virtual void GetPointAndTangentAtLength(float length, int side, CZVector3* point, CZVector3* tangent) = 0;
    virtual void FindNearestLength(const CZVector3& point, float* length) = 0;

    // By control points.
    virtual void GetPointAtParam(float param, CZVector3* point) = 0;
    virtual void GetTangentAtParam(float param, int side, CZVector3* tangent) = 0;
    virtual void GetPointAndTangentAtParam(float param, int side, CZVector3* point, CZVector3* tangent) = 0;
    virtual void FindNearestParam(const CZVector3& point, float* param) = 0;

    // Returns the parameter at a distance along the curve; on an open curve, at most that of its end.
    virtual float MoveParamByLength(float param, float distance, bool forward) = 0;
    virtual float GetLengthBetween(float param1, float param2, bool forward) = 0;

    virtual void GetPlaneNormal(CZVector3* normal) = 0;
    virtual bool IsClosed() = 0;
};

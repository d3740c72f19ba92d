// Functions on polygons, curves and angles, for mesh building, snapping and animation.
#pragma once

#include <cstdint>

#include "core/vectors.h"

// The unit normal of the side from which the points run counter-clockwise. False, with (0, 0, 1), for points
// without an area.
bool ZPolygonNormal(int count, const CZVector3* points, CZVector3* normal);

// Borders belong to the triangle.
bool ZPointInTriangle2D(const CZVector2& p, const CZVector2& a, const CZVector2& b, const CZVector2& c);
// Projects the points along the normal's dominant axis. The weights are those of b and c.
bool ZPointInTriangle3D(const CZVector3& p, const CZVector3& a, const CZVector3& b, const CZVector3& c,
                        const CZVector3& normal, float weights[2]);

// The corner k from which a quadrilateral is split into the triangles (k, k + 1, k + 2) and
// (k, k + 2, k + 3): the reflex corner of a concave one, -1 for a convex one.
int ZQuadSplitVertex(const CZVector3* p0, const CZVector3* p1, const CZVector3* p2, const CZVector3* p3);

// The weights of four points: a cubic Bezier curve, and a cardinal spline between the middle two.
void ZBezierWeights(double t, double weights[4]);
void ZCardinalWeights(double t, double tension, double weights[4]);
// A smooth transition from 0 to 1.
float ZEaseInOut(float x);
constexpr float ZLerp(float a, float b, float c) {
    return (1 - a) * b + a * c;
}

// Brings an angle into [-pi, pi].
float ZWrapAngle(float x);
// The turn from angle a to angle b, for angles within one turn of 0: b - a if both have the same sign,
// otherwise the shorter way.
float ZAngleDelta(float a, float b);
bool ZAngleInArc(float a, float start, float end);

// Compares numbers with the same sign by their quotient, others by their difference: 1, -1, or 0 within the
// tolerance.
int ZCompareRelative(double a, double b, double tolerance);
int ZCompareRelativeF(float a, float b, float tolerance);

// The exponent of a power of two from 2^0 to 2^30, otherwise -1.
int ZLog2OfPowerOfTwo(uint32_t n);

// The number of real roots of a x^2 + b x + c.
int ZSolveQuadratic(float a, float b, float c, float* r1, float* r2);

// The sign of a sum in which large terms may cancel: positive and negative terms are added up separately and
// compared. The sum itself is an optional result.
int ZSignOfSum4(const double terms[4], double tolerance, double* sum = nullptr);
bool ZSumNearlyZero6(const double terms[6], double tolerance, double* sum = nullptr);
bool ZSumNearlyZero8(const double terms[8], double tolerance, double* sum = nullptr);
bool ZSumIsZero6(const double terms[6], double* sum = nullptr);
double ZSumSplit8(const double terms[8]);

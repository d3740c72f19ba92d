// Rotations as unit quaternions, scalar first.
//
// A rotation by the angle t about the unit axis a is (cos(t/2), a sin(t/2)); the product a b rotates by b
// first, then by a. The functions that make a quaternion return it, those that change one take its pointer
// first. Products are normalised unless stated otherwise.
#pragma once

#include "core/vectors.h"

struct CZQuat {
    float w = 1;
    float x = 0;
    float y = 0;
    float z = 0;

    constexpr CZQuat() = default;
    constexpr CZQuat(float newW, float newX, float newY, float newZ) : w(newW), x(newX), y(newY), z(newZ) {}

    float& operator[](int i) { return reinterpret_cast<float*>(this)[i]; }
    float operator[](int i) const { return reinterpret_cast<const float*>(this)[i]; }
};

// Scales to unit length, unless the squared length is within 1e-5 of 1 already; (0, 0, 0, 0) becomes
// the identity.
void ZQuatNormalize(CZQuat* q);

CZQuat ZQuatMultiply(const CZQuat& a, const CZQuat& b);
// a times the inverse of b.
CZQuat ZQuatMultiplyInverse(const CZQuat& a, const CZQuat& b);
// q = q b, b q, q times the inverse of b, b times the inverse of q.
void ZQuatMultiplyBy(CZQuat* q, const CZQuat& b);
void ZQuatPreMultiplyBy(CZQuat* q, const CZQuat& b);
void ZQuatMultiplyByInverse(CZQuat* q, const CZQuat& b);
void ZQuatInvertAndPreMultiply(CZQuat* q, const CZQuat& b);

// (0, v) q, not normalised, for integrating an angular velocity.
CZQuat ZQuatPureProduct(const CZVector3& v, const CZQuat& q);
// (a, b, c, d) (e, f, g, h) in double precision, not normalised.
void ZQuatProductD(double a, double b, double c, double d, double e, double f, double g, double h,
                   double product[4]);

// The inverse of a unit quaternion.
constexpr void ZQuatConjugate(CZQuat* q) {
    *q = {q->w, -q->x, -q->y, -q->z};
}
// The same rotation, in the other hemisphere.
constexpr void ZQuatSetNegated(CZQuat* q, const CZQuat& other) {
    *q = {-other.w, -other.x, -other.y, -other.z};
}
constexpr void ZQuatNegate(CZQuat* q) {
    ZQuatSetNegated(q, *q);
}

constexpr float ZQuatDot(const CZQuat& a, const CZQuat& b) {
    return a.w * b.w + a.x * b.x + a.y * b.y + a.z * b.z;
}
constexpr bool ZQuatEquals(const CZQuat& a, const CZQuat& b) {
    return a.w == b.w && a.x == b.x && a.y == b.y && a.z == b.z;
}
constexpr bool ZQuatIsIdentity(const CZQuat& q) {
    return q.w == 1 && q.x == 0 && q.y == 0 && q.z == 0;
}
// Every component differs by at most the tolerance; exact for a tolerance of 0.
bool ZQuatNearlyEquals(const CZQuat& a, const CZQuat& b, float tolerance);
// An order for sorting: -1, 0 or 1. The scalar is compared in reverse.
int ZQuatCompare(const CZQuat& a, const CZQuat& b);

// The rotation of q with its angle scaled by t.
CZQuat ZQuatPower(const CZQuat& q, float t);
inline void ZQuatPowerInPlace(CZQuat* q, float t) {
    *q = ZQuatPower(*q, t);
}
// The exponential of the vector part, and the logarithm, whose scalar is 0.
CZQuat ZQuatExp(const CZQuat& q);
CZQuat ZQuatLog(const CZQuat& q);

// Interpolates on the great arc from q1 (t = 0) to q2 (t = 1); on request, takes the shorter way.
CZQuat ZQuatSlerp(const CZQuat& q1, const CZQuat& q2, float t, bool shortest);
// The cubic interpolation from p to q with the inner control points a and b.
CZQuat ZQuatSquad(const CZQuat& p, const CZQuat& a, const CZQuat& b, const CZQuat& q, float t);

// Rotate v by the unit quaternion q, in place or as a copy.
void ZQuatRotateVector(const CZQuat& q, CZVector3* v);
inline CZVector3 ZQuatRotateVectorTo(const CZQuat& q, CZVector3 v) {
    ZQuatRotateVector(q, &v);
    return v;
}

// Axes needn't have unit length; a zero axis gives the identity. Angles are in radians.
CZQuat ZQuatFromAxisAngle(float x, float y, float z, float angle);
inline CZQuat ZQuatFromAxisAngleVector(const CZVector3& axis, float angle) {
    return ZQuatFromAxisAngle(axis.x, axis.y, axis.z, angle);
}
// From the axis and the scalar, the cosine of half the angle.
CZQuat ZQuatFromAxisAndCos(float x, float y, float z, float w);
// The unit axis, or (0, 0, 0) for the identity.
void ZQuatToAxisAngle(const CZQuat& q, CZVector3* axis, float* angle);

// w, x, y, z as four floats.
int ZQuatRead(CZQuat* q, CZIStream& stream);
int ZQuatWrite(const CZQuat& q, CZOStream& stream);

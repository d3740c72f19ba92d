// The vectors that the engine uses for positions, directions, scales and texture coordinates.
//
// They are plain values of single-precision floats. A Set... operation overwrites the vector that it is
// called on; the arguments may be that vector itself. Vectors aren't kept at unit length: functions that need
// a unit vector normalise it.
//
// The operations that apply a matrix are defined with the matrix: include core/matrix3.h or
// core/matrix4.h to call them.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "core/scalar.h"

class CZIStream;
class CZOStream;
struct CZMatrix2;
struct CZMatrix3;
struct CZMatrix4;

struct CZVector2 {
    float x = 0;
    float y = 0;

    constexpr CZVector2() = default;
    constexpr CZVector2(float newX, float newY) : x(newX), y(newY) {}

    float& operator[](int i) { return reinterpret_cast<float*>(this)[i]; }
    float operator[](int i) const { return reinterpret_cast<const float*>(this)[i]; }

    constexpr float Dot(const CZVector2& other) const { return x * other.x + y * other.y; }
    constexpr float LengthSquared() const { return x * x + y * y; }
    float Length() const { return std::sqrt(LengthSquared()); }

    // Scales to unit length; the zero vector becomes (1, 0).
    void Normalize();

    void SetMax(const CZVector2& v) { *this = {std::max(x, v.x), std::max(y, v.y)}; }
    void SetMin(const CZVector2& v) { *this = {std::min(x, v.x), std::min(y, v.y)}; }
    float GetMaxComponent() const { return std::max(x, y); }
    float GetMinComponent() const { return std::min(x, y); }

    // Moves each component to the nearest multiple of step, halves away from zero.
    void SnapToGrid(float step);

    // Classifies this direction relative to the counter-clockwise sector from a to b: 0 inside, 1 outside, 2
    // on a border.
    int ClassifyInSector(const CZVector2& a, const CZVector2& b) const;

    constexpr bool Equals(const CZVector2& other) const { return x == other.x && y == other.y; }
    constexpr bool NearlyEquals(const CZVector2& other, float tolerance) const {
        return ZNearlyEqual(x, other.x, tolerance) && ZNearlyEqual(y, other.y, tolerance);
    }
    // The tolerance is a fraction of this vector's length.
    bool NearlyEqualsRelative(const CZVector2& other, float tolerance) const;
    constexpr bool IsNearlyZero(float tolerance) const {
        return ZIsNearlyZero(x, tolerance) && ZIsNearlyZero(y, tolerance);
    }
    // Compares lengths: -1 when this is the shorter one, 1 when it is the longer one, otherwise 0.
    int Compare(const CZVector2& other) const;

    // Transform a point: by a texture placement, by a transform restricted to the plane z = 0, by sixteen
    // floats in rows, by two rows of three floats, and by a 2x2 matrix.
    inline void Transform(const CZMatrix3& placement, const CZVector2& v);
    inline void TransformByMatrix4(const CZMatrix4& m, const CZVector2& v);
    inline void TransformByRowMatrix4(const float rows[16], const CZVector2& v);
    inline void TransformAffine(const float rows[6], const CZVector2& v);
    inline void TransformByMatrix2(const CZMatrix2& m, const CZVector2& v);
    inline void TransformByTransposedMatrix2(const CZMatrix2& m, const CZVector2& v);
    // The same in place.
    inline void Transform(const CZMatrix3& placement);
    inline void TransformByMatrix4(const CZMatrix4& m);
    void TransformByRowMatrix4(const float rows[16]) { TransformByRowMatrix4(rows, *this); }
    void TransformAffine(const float rows[6]) { TransformAffine(rows, *this); }
    void TransformByMatrix2(const CZMatrix2& m) { TransformByMatrix2(m, *this); }
    void TransformByTransposedMatrix2(const CZMatrix2& m) { TransformByTransposedMatrix2(m, *this); }

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
};

struct CZVector3 {
    float x = 0;
    float y = 0;
    float z = 0;

    constexpr CZVector3() = default;
    constexpr CZVector3(float newX, float newY, float newZ) : x(newX), y(newY), z(newZ) {}

    float& operator[](int i) { return reinterpret_cast<float*>(this)[i]; }
    float operator[](int i) const { return reinterpret_cast<const float*>(this)[i]; }

    constexpr float Dot(const CZVector3& other) const { return x * other.x + y * other.y + z * other.z; }
    constexpr float LengthSquared() const { return x * x + y * y + z * z; }
    float Length() const { return std::sqrt(LengthSquared()); }

    // Scales to unit length, unless the squared length is within 1e-5 of 1 already, and clamps each
    // component to [-1, 1]. The zero vector stays zero.
    void Normalize();
    void SetNormalized(const CZVector3& v) {
        *this = v;
        Normalize();
    }
    // Keeps the direction; the zero vector stays zero.
    void SetLength(float length);

    // this = a x b, this x b, b x this.
    constexpr void SetCross(const CZVector3& a, const CZVector3& b) {
        *this = {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
    }
    constexpr void Cross(const CZVector3& b) { SetCross(*this, b); }
    constexpr void PreCross(const CZVector3& b) { SetCross(b, *this); }

    // Distances between two points, in double precision.
    static double DistanceSquared(const CZVector3& a, const CZVector3& b) {
        double dx = double(a.x) - b.x, dy = double(a.y) - b.y, dz = double(a.z) - b.z;
        return dx * dx + dy * dy + dz * dz;
    }
    static double Distance(const CZVector3& a, const CZVector3& b) {
        return std::sqrt(DistanceSquared(a, b));
    }

    void SetMax(const CZVector3& v) { *this = {std::max(x, v.x), std::max(y, v.y), std::max(z, v.z)}; }
    void SetMin(const CZVector3& v) { *this = {std::min(x, v.x), std::min(y, v.y), std::min(z, v.z)}; }

    // Moves each component to the nearest multiple of step, halves away from zero.
    void SnapToGrid(float step);

    // The index of the component of largest magnitude; the lower index wins a tie.
    int GetDominantAxis() const;
    // The same axis with its sign: 0 +x, 1 +y, 2 +z, 3 -x, 4 -y, 5 -z.
    int GetDominantDirection() const;
    // The indices of the components from the largest to the smallest signed value.
    void GetAxisOrder(int order[3]) const;

    constexpr bool Equals(const CZVector3& other) const {
        return x == other.x && y == other.y && z == other.z;
    }
    constexpr bool IsZero() const { return x == 0 && y == 0 && z == 0; }
    constexpr bool NearlyEquals(const CZVector3& other, float tolerance) const {
        return ZNearlyEqual(x, other.x, tolerance) && ZNearlyEqual(y, other.y, tolerance) &&
               ZNearlyEqual(z, other.z, tolerance);
    }
    // The tolerance is a fraction of this vector's length.
    bool NearlyEqualsRelative(const CZVector3& other, float tolerance) const;
    constexpr bool IsNearlyZero(float tolerance) const {
        return ZIsNearlyZero(x, tolerance) && ZIsNearlyZero(y, tolerance) && ZIsNearlyZero(z, tolerance);
    }
    // Compares lengths: -1 when this is the shorter one, 1 when it is the longer one, otherwise 0.
    int Compare(const CZVector3& other) const;

    // this = M p for a 3x3 matrix, and its transpose times p.
    inline void SetMatrix3Product(const CZMatrix3& m, const CZVector3& p);
    inline void SetTransposedMatrix3Product(const CZMatrix3& m, const CZVector3& p);
    // A point moves with the translation, a direction doesn't.
    inline void SetTransformedPoint(const CZMatrix4& m, const CZVector3& p);
    inline void SetTransformedDirection(const CZMatrix4& m, const CZVector3& d);
    // Uses the transpose of the upper 3x3 part, which is the inverse for pure rotations.
    inline void SetInverseTransformedDirection(const CZMatrix4& m, const CZVector3& d);
    // The matrix is given as sixteen floats, in rows.
    inline void SetTransformedPointRows(const float rows[16], const CZVector3& p);
    // The same in place.
    inline void MultiplyByMatrix3(const CZMatrix3& m);
    inline void MultiplyByTransposedMatrix3(const CZMatrix3& m);
    inline void TransformPoint(const CZMatrix4& m);
    inline void TransformDirection(const CZMatrix4& m);
    inline void InverseTransformDirection(const CZMatrix4& m);

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
};

// Four components, or a homogeneous point.
struct CZVector4 {
    float x = 0;
    float y = 0;
    float z = 0;
    float w = 0;

    constexpr CZVector4() = default;
    constexpr CZVector4(float newX, float newY, float newZ, float newW)
        : x(newX), y(newY), z(newZ), w(newW) {}

    float& operator[](int i) { return reinterpret_cast<float*>(this)[i]; }
    float operator[](int i) const { return reinterpret_cast<const float*>(this)[i]; }

    constexpr void SetDifference(const CZVector4& a, const CZVector4& b) {
        *this = {a.x - b.x, a.y - b.y, a.z - b.z, a.w - b.w};
    }
    constexpr float LengthSquared() const { return x * x + y * y + z * z + w * w; }

    constexpr bool Equals(const CZVector4& other) const {
        return x == other.x && y == other.y && z == other.z && w == other.w;
    }
    // Unlike those of the shorter vectors, this test accepts a difference equal to the tolerance.
    bool NearlyEquals(const CZVector4& other, float tolerance) const;
    int Compare(const CZVector4& other) const;

    // this = M v, M (p, 1) with all four results, and the transpose of M times v.
    inline void SetTransformed(const CZMatrix4& m, const CZVector4& v);
    inline void SetTransformedPoint(const CZMatrix4& m, const CZVector3& p);
    inline void SetTransposedTransformed(const CZMatrix4& m, const CZVector4& v);

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
};

// The 2x2 matrix [a b; c d].
struct CZMatrix2 {
    float a = 1;
    float b = 0;
    float c = 0;
    float d = 1;

    constexpr void SetIdentity() { *this = {}; }
    constexpr float Determinant() const { return a * d - b * c; }
};

struct CZVector3Pair {
    CZVector3 first;
    CZVector3 second;

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
};

constexpr CZVector2 operator+(const CZVector2& a, const CZVector2& b) {
    return {a.x + b.x, a.y + b.y};
}
constexpr CZVector2 operator-(const CZVector2& a, const CZVector2& b) {
    return {a.x - b.x, a.y - b.y};
}
constexpr CZVector2 operator*(const CZVector2& v, float factor) {
    return {v.x * factor, v.y * factor};
}

constexpr CZVector3 operator+(const CZVector3& a, const CZVector3& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
constexpr CZVector3 operator-(const CZVector3& a, const CZVector3& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr CZVector3 operator-(const CZVector3& v) {
    return {-v.x, -v.y, -v.z};
}
constexpr CZVector3 operator*(const CZVector3& v, float factor) {
    return {v.x * factor, v.y * factor, v.z * factor};
}
constexpr CZVector3& operator+=(CZVector3& a, const CZVector3& b) {
    return a = a + b;
}
constexpr CZVector3& operator-=(CZVector3& a, const CZVector3& b) {
    return a = a - b;
}
constexpr CZVector3& operator*=(CZVector3& v, float factor) {
    return v = v * factor;
}

// The unsigned angle between two vectors in radians; 0 when one of them is zero.
float ZVectorAngle(const CZVector3& a, const CZVector3& b);
// The angle from a to b, positive when a x b points to the side of the reference. Neither a nor b may
// be zero.
float ZSignedVectorAngle(const CZVector3& a, const CZVector3& b, const CZVector3& reference);
// Whether (a x b) . c > 0.
bool ZTripleProductPositive(const CZVector3& a, const CZVector3& b, const CZVector3& c);
// The unit vector along the part of b that is perpendicular to a; zero when b points along a.
CZVector3 ZPerpendicularPart(const CZVector3& a, const CZVector3& b);
// Appends the part of v that is perpendicular to a basis of up to three unit vectors; false, without any
// change, when there is no such part.
bool ZAddToOrthonormalBasis(const CZVector3& v, CZVector3 basis[3], int* count);
// False, without any change, when the determinant is within 1e-5 of 0.
bool ZInvertMatrix2(CZMatrix2* m);
// False, without any change, when the columns are parallel or nearly so, however short they are.
bool ZInvertMatrix2OfAnySize(CZMatrix2* m);
// Divide or multiply the components one by one; a division by 0 is handled as in ZDivideFloat.
constexpr CZVector3 ZDivideVector(const CZVector3& v, float divisor) {
    return {ZDivideFloat(v.x, divisor), ZDivideFloat(v.y, divisor), ZDivideFloat(v.z, divisor)};
}
constexpr CZVector3 ZDivideEach(const CZVector3& a, const CZVector3& b) {
    return {ZDivideFloat(a.x, b.x), ZDivideFloat(a.y, b.y), ZDivideFloat(a.z, b.z)};
}
constexpr CZVector3 ZMultiplyEach(const CZVector3& a, const CZVector3& b) {
    return {a.x * b.x, a.y * b.y, a.z * b.z};
}

// Single numbers in a stream.
int ZReadByte(uint8_t* value, CZIStream& stream);
int ZReadShort(int16_t* value, CZIStream& stream);
int ZReadInt(int32_t* value, CZIStream& stream);
int ZWriteByte(uint8_t value, CZOStream& stream);
int ZWriteShort(int16_t value, CZOStream& stream);
int ZWriteInt(int32_t value, CZOStream& stream);

inline void CZVector2::TransformByRowMatrix4(const float rows[16], const CZVector2& v) {
    *this = {rows[0] * v.x + rows[1] * v.y + rows[3], rows[4] * v.x + rows[5] * v.y + rows[7]};
}

inline void CZVector2::TransformAffine(const float rows[6], const CZVector2& v) {
    *this = {rows[0] * v.x + rows[1] * v.y + rows[2], rows[3] * v.x + rows[4] * v.y + rows[5]};
}

inline void CZVector2::TransformByMatrix2(const CZMatrix2& m, const CZVector2& v) {
    *this = {m.a * v.x + m.b * v.y, m.c * v.x + m.d * v.y};
}

inline void CZVector2::TransformByTransposedMatrix2(const CZMatrix2& m, const CZVector2& v) {
    *this = {m.a * v.x + m.c * v.y, m.b * v.x + m.d * v.y};
}

inline void CZVector3::SetTransformedPointRows(const float rows[16], const CZVector3& p) {
    *this = {rows[0] * p.x + rows[1] * p.y + rows[2] * p.z + rows[3],
             rows[4] * p.x + rows[5] * p.y + rows[6] * p.z + rows[7],
             rows[8] * p.x + rows[9] * p.y + rows[10] * p.z + rows[11]};
}

inline void CZVector3::Normalize() {
    double squared = double(x) * x + double(y) * y + double(z) * z;
    if (std::abs(squared - 1) >= 1e-5 && squared != 0) {
        double factor = 1 / std::sqrt(squared);
        *this = {float(x * factor), float(y * factor), float(z * factor)};
    }
    // Written so that a NaN stays.
    for (float* component : {&x, &y, &z}) {
        if (*component < -1) *component = -1;
        if (*component > 1) *component = 1;
    }
}

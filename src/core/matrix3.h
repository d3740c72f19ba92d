// Rotations as 3x3 matrices, and the conversions between matrices, quaternions and Euler angles.
//
// A matrix is stored row by row and acts on columns: v' = M v. Column i is the image of the unit axis i.
// Euler angles (x, y, z) in radians mean Rz(z) Ry(y) Rx(x): a turn about X first, then about the fixed Y
// axis, then about the fixed Z axis.
//
// The same nine floats also serve as the placement of a texture (core/texture_transform.h).
#pragma once

#include "core/quaternion.h"
#include "core/vectors.h"

struct CZMatrix3 {
    float m[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

    void SetIdentity() { *this = {}; }
    bool IsIdentity() const { return Equals({}); }
    bool Equals(const CZMatrix3& other) const { return std::equal(m, m + 9, other.m); }

    float GetElement(int row, int column) const { return m[3 * row + column]; }
    void SetElement(int row, int column, float value) { m[3 * row + column] = value; }
    CZVector3 GetColumn(int i) const { return {m[i], m[i + 3], m[i + 6]}; }
    void SetColumn(int i, const CZVector3& v) { SetColumnXYZ(i, v.x, v.y, v.z); }
    void SetColumnXYZ(int i, float x, float y, float z) {
        m[i] = x;
        m[i + 3] = y;
        m[i + 6] = z;
    }
    CZVector3 GetRow(int i) const { return {m[3 * i], m[3 * i + 1], m[3 * i + 2]}; }
    void SetRow(int i, const CZVector3& v) {
        m[3 * i] = v.x;
        m[3 * i + 1] = v.y;
        m[3 * i + 2] = v.z;
    }

    CZMatrix3 GetTranspose() const { return {{m[0], m[3], m[6], m[1], m[4], m[7], m[2], m[5], m[8]}}; }
    void SetTranspose(const CZMatrix3& other) { *this = other.GetTranspose(); }
    void Transpose() { SetTranspose(*this); }

    // this = a b, this b, b this.
    void SetProduct(const CZMatrix3& a, const CZMatrix3& b) {
        CZMatrix3 product;
        for (int row = 0; row < 3; row++) {
            for (int column = 0; column < 3; column++) {
                product.m[3 * row + column] = a.m[3 * row] * b.m[column] +
                                              a.m[3 * row + 1] * b.m[column + 3] +
                                              a.m[3 * row + 2] * b.m[column + 6];
            }
        }
        *this = product;
    }
    void Multiply(const CZMatrix3& b) { SetProduct(*this, b); }
    void PreMultiply(const CZMatrix3& b) { SetProduct(b, *this); }

    // Element by element.
    void SetSum(const CZMatrix3& a, const CZMatrix3& b) {
        for (int i = 0; i < 9; i++) m[i] = a.m[i] + b.m[i];
    }
    void Add(const CZMatrix3& b) { SetSum(*this, b); }
    void SetDifference(const CZMatrix3& a, const CZMatrix3& b) {
        for (int i = 0; i < 9; i++) m[i] = a.m[i] - b.m[i];
    }
    void Subtract(const CZMatrix3& b) { SetDifference(*this, b); }
    void SetScaled(const CZMatrix3& a, float factor) {
        for (int i = 0; i < 9; i++) m[i] = a.m[i] * factor;
    }
    void Scale(float factor) { SetScaled(*this, factor); }
};

CZMatrix3 ZMatrix3FromEuler(const CZVector3& angles);
CZMatrix3 ZMatrix3FromQuat(const CZQuat& q);
CZQuat ZQuatFromEuler(const CZVector3& angles);
CZQuat ZQuatFromMatrix3(const CZMatrix3& m);

// Each rotation has two sets of Euler angles. These functions choose the one closer to the previous angles,
// which the caller passes and which are overwritten.
void ZEulerFromMatrix3(const CZMatrix3& m, CZVector3* angles);
void ZEulerFromQuat(const CZQuat& q, CZVector3* angles);
// Computes x and z for a given cosine of y; y in the result doesn't change. When the cosine is 0, except for
// rounding, only a combination of x and z is defined, and the reference's x is used.
void ZEulerFromMatrix3ForPitch(const CZMatrix3& m, double cosY, const CZVector3& reference,
                               CZVector3* result);

inline void CZVector3::SetMatrix3Product(const CZMatrix3& m, const CZVector3& p) {
    *this = {m.m[0] * p.x + m.m[1] * p.y + m.m[2] * p.z, m.m[3] * p.x + m.m[4] * p.y + m.m[5] * p.z,
             m.m[6] * p.x + m.m[7] * p.y + m.m[8] * p.z};
}

inline void CZVector3::SetTransposedMatrix3Product(const CZMatrix3& m, const CZVector3& p) {
    *this = {m.m[0] * p.x + m.m[3] * p.y + m.m[6] * p.z, m.m[1] * p.x + m.m[4] * p.y + m.m[7] * p.z,
             m.m[2] * p.x + m.m[5] * p.y + m.m[8] * p.z};
}

// Texture placements are stored by columns.
inline void CZVector2::Transform(const CZMatrix3& placement, const CZVector2& v) {
    const float* m = placement.m;
    *this = {m[0] * v.x + m[3] * v.y + m[6], m[1] * v.x + m[4] * v.y + m[7]};
}

// The same in place.
inline void CZVector2::Transform(const CZMatrix3& placement) {
    Transform(placement, *this);
}
inline void CZVector3::MultiplyByMatrix3(const CZMatrix3& m) {
    SetMatrix3Product(m, *this);
}
inline void CZVector3::MultiplyByTransposedMatrix3(const CZMatrix3& m) {
    SetTransposedMatrix3Product(m, *this);
}

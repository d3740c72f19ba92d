// The affine transforms that place objects, in the column order of OpenGL.
//
// Row r and column c is e[4c + r]; a point is a column: v' = M v. The upper 3x3 holds rotation and scale, the
// last column the translation, and the bottom row is (0, 0, 0, 1). The inverses don't check whether the
// transform can be inverted.
#pragma once

#include "core/matrix3.h"
#include "core/vectors.h"

class CZOrientation;

struct CZMatrix4 {
    float e[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

    void SetIdentity() { *this = {}; }
    void SetZero() { std::fill(e, e + 16, 0.0f); }

    float GetElement(int column, int row) const { return e[4 * column + row]; }
    void SetElementAt(int index, float value) { e[index] = value; }
    // The first three elements of a column; column 3 is the translation.
    CZVector3 GetColumn(int column) const { return {e[4 * column], e[4 * column + 1], e[4 * column + 2]}; }
    void SetColumn(int column, const CZVector3& v) {
        e[4 * column] = v.x;
        e[4 * column + 1] = v.y;
        e[4 * column + 2] = v.z;
    }
    void SetColumn4(int column, float x, float y, float z, float w) {
        SetColumn(column, {x, y, z});
        e[4 * column + 3] = w;
    }
    // Sets the upper 3x3 only.
    void SetRotation(const CZMatrix3& r) {
        for (int column = 0; column < 3; column++) SetColumn(column, r.GetColumn(column));
    }

    // Scales, then rotates, then moves; and the inverse of that. No component of the scale may be 0 in
    // an inverse.
    void SetTransform(const CZVector3& position, const CZOrientation& orientation, const CZVector3& scale);
    void SetInverseTransform(const CZVector3& position, const CZOrientation& orientation,
                             const CZVector3& scale);
    // Splits such a transform. Every scale is at least 0.01 and positive, except on axes where signs is
    // negative. Pass the previous scale as signs, so that a mirrored axis stays mirrored.
    void Decompose(CZVector3* position, CZOrientation* orientation, CZVector3* scale,
                   const CZVector3* signs = nullptr) const;

    // The transform that applies a first, then b: this = b a.
    void SetProduct(const CZMatrix4& a, const CZMatrix4& b) {
        CZMatrix4 product;
        for (int column = 0; column < 4; column++) {
            for (int row = 0; row < 4; row++) {
                product.e[4 * column + row] =
                    b.e[row] * a.e[4 * column] + b.e[4 + row] * a.e[4 * column + 1] +
                    b.e[8 + row] * a.e[4 * column + 2] + b.e[12 + row] * a.e[4 * column + 3];
            }
        }
        *this = product;
    }
    // this = this b, b this.
    void Multiply(const CZMatrix4& b) { SetProduct(b, *this); }
    void PreMultiply(const CZMatrix4& b) { SetProduct(*this, b); }

    // Element by element.
    void SetSum(const CZMatrix4& a, const CZMatrix4& b) {
        for (int i = 0; i < 16; i++) e[i] = a.e[i] + b.e[i];
    }
    void Add(const CZMatrix4& b) { SetSum(*this, b); }
    void SetDifference(const CZMatrix4& a, const CZMatrix4& b) {
        for (int i = 0; i < 16; i++) e[i] = a.e[i] - b.e[i];
    }
    void Subtract(const CZMatrix4& b) { SetDifference(*this, b); }
    void SetScaled(const CZMatrix4& a, float factor) {
        for (int i = 0; i < 16; i++) e[i] = a.e[i] * factor;
    }
    void Scale(float factor) { SetScaled(*this, factor); }

    // this = the transpose of other.
    void Transpose(const CZMatrix4& other) {
        CZMatrix4 transpose;
        for (int i = 0; i < 16; i++) transpose.e[i] = other.e[4 * (i % 4) + i / 4];
        *this = transpose;
    }
    void TransposeInPlace() { Transpose(*this); }

    bool Equals(const CZMatrix4& other) const { return std::equal(e, e + 16, other.e); }
    // Every element differs by at most the tolerance.
    bool NearlyEquals(const CZMatrix4& other, float tolerance) const;
    // The same against the transpose of other.
    bool EqualsTransposed(const CZMatrix4& other) const;
    bool NearlyEqualsTransposed(const CZMatrix4& other, float tolerance) const;

    void Invert();
    CZMatrix3 GetInverse3x3() const;

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
};

inline void CZVector3::SetTransformedPoint(const CZMatrix4& m, const CZVector3& p) {
    const float* e = m.e;
    *this = {e[0] * p.x + e[4] * p.y + e[8] * p.z + e[12], e[1] * p.x + e[5] * p.y + e[9] * p.z + e[13],
             e[2] * p.x + e[6] * p.y + e[10] * p.z + e[14]};
}

inline void CZVector3::SetTransformedDirection(const CZMatrix4& m, const CZVector3& d) {
    const float* e = m.e;
    *this = {e[0] * d.x + e[4] * d.y + e[8] * d.z, e[1] * d.x + e[5] * d.y + e[9] * d.z,
             e[2] * d.x + e[6] * d.y + e[10] * d.z};
}

inline void CZVector3::SetInverseTransformedDirection(const CZMatrix4& m, const CZVector3& d) {
    const float* e = m.e;
    *this = {e[0] * d.x + e[1] * d.y + e[2] * d.z, e[4] * d.x + e[5] * d.y + e[6] * d.z,
             e[8] * d.x + e[9] * d.y + e[10] * d.z};
}

inline void CZVector4::SetTransformed(const CZMatrix4& m, const CZVector4& v) {
    const float* e = m.e;
    *this = {e[0] * v.x + e[4] * v.y + e[8] * v.z + e[12] * v.w,
             e[1] * v.x + e[5] * v.y + e[9] * v.z + e[13] * v.w,
             e[2] * v.x + e[6] * v.y + e[10] * v.z + e[14] * v.w,
             e[3] * v.x + e[7] * v.y + e[11] * v.z + e[15] * v.w};
}

inline void CZVector4::SetTransformedPoint(const CZMatrix4& m, const CZVector3& p) {
    SetTransformed(m, {p.x, p.y, p.z, 1});
}

inline void CZVector4::SetTransposedTransformed(const CZMatrix4& m, const CZVector4& v) {
    const float* e = m.e;
    *this = {e[0] * v.x + e[1] * v.y + e[2] * v.z + e[3] * v.w,
             e[4] * v.x + e[5] * v.y + e[6] * v.z + e[7] * v.w,
             e[8] * v.x + e[9] * v.y + e[10] * v.z + e[11] * v.w,
             e[12] * v.x + e[13] * v.y + e[14] * v.z + e[15] * v.w};
}

inline void CZVector2::TransformByMatrix4(const CZMatrix4& m, const CZVector2& v) {
    const float* e = m.e;
    *this = {e[0] * v.x + e[4] * v.y + e[12], e[1] * v.x + e[5] * v.y + e[13]};
}

// The same in place.
inline void CZVector2::TransformByMatrix4(const CZMatrix4& m) {
    TransformByMatrix4(m, *this);
}
inline void CZVector3::TransformPoint(const CZMatrix4& m) {
    SetTransformedPoint(m, *this);
}
inline void CZVector3::TransformDirection(const CZMatrix4& m) {
    SetTransformedDirection(m, *this);
}
inline void CZVector3::InverseTransformDirection(const CZMatrix4& m) {
    SetInverseTransformedDirection(m, *this);
}

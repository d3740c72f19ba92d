#include "core/matrix4.h"

#include "core/orientation.h"
#include "core/persist_context.h"

void CZMatrix4::SetTransform(const CZVector3& position, const CZOrientation& orientation,
                             const CZVector3& scale) {
    const CZMatrix3& r = orientation.GetMatrix();
    for (int axis = 0; axis < 3; axis++) {
        CZVector3 column = r.GetColumn(axis) * scale[axis];
        SetColumn4(axis, column.x, column.y, column.z, 0);
    }
    SetColumn4(3, position.x, position.y, position.z, 1);
}

void CZMatrix4::SetInverseTransform(const CZVector3& position, const CZOrientation& orientation,
                                    const CZVector3& scale) {
    // Row i of the upper 3x3 is the local axis i, divided by the scale along it.
    const CZMatrix3& r = orientation.GetMatrix();
    for (int axis = 0; axis < 3; axis++) {
        double factor = 1 / double(scale[axis]);
        for (int i = 0; i < 3; i++) e[4 * i + axis] = float(r.GetElement(i, axis) * factor);
        e[4 * axis + 3] = 0;
    }
    CZVector3 moved;
    moved.SetTransformedDirection(*this, position);
    SetColumn4(3, -moved.x, -moved.y, -moved.z, 1);
}

void CZMatrix4::Decompose(CZVector3* position, CZOrientation* orientation, CZVector3* scale,
                          const CZVector3* signs) const {
    *position = GetColumn(3);
    CZMatrix3 r;
    for (int axis = 0; axis < 3; axis++) {
        // Give a collapsed axis some length, to avoid a division by zero.
        CZVector3 column = GetColumn(axis);
        float length = column.Length();
        if (!(length > 0.01f)) length = 0.01f;
        if (signs && (*signs)[axis] < 0) length = -length;
        (*scale)[axis] = length;
        r.SetColumn(axis, column * (1 / length));
    }
    orientation->SetMatrix(r);
    // If the quaternion is exactly the identity, use that, even if rounding left the matrix slightly off.
    ZSetOrientationFromQuat(orientation, CZQuat(orientation->GetQuat()));
}

bool CZMatrix4::NearlyEquals(const CZMatrix4& other, float tolerance) const {
    for (int i = 0; i < 16; i++) {
        if (!(std::abs(e[i] - other.e[i]) <= tolerance)) return false;
    }
    return true;
}

bool CZMatrix4::EqualsTransposed(const CZMatrix4& other) const {
    CZMatrix4 transpose;
    transpose.Transpose(other);
    return Equals(transpose);
}

bool CZMatrix4::NearlyEqualsTransposed(const CZMatrix4& other, float tolerance) const {
    CZMatrix4 transpose;
    transpose.Transpose(other);
    return NearlyEquals(transpose, tolerance);
}

void CZMatrix4::Invert() {
    // The 2x2 determinants of the first two columns and of the last two: every cofactor is a sum of
    // them, and so is the determinant.
    const CZMatrix4 m = *this;
    auto minor = [&m](int column, int row1, int row2) {
        const float* a = m.e + 4 * column;
        const float* b = a + 4;
        return a[row1] * b[row2] - a[row2] * b[row1];
    };
    float s01 = minor(0, 0, 1), s02 = minor(0, 0, 2), s03 = minor(0, 0, 3);
    float s12 = minor(0, 1, 2), s13 = minor(0, 1, 3), s23 = minor(0, 2, 3);
    float t01 = minor(2, 0, 1), t02 = minor(2, 0, 2), t03 = minor(2, 0, 3);
    float t12 = minor(2, 1, 2), t13 = minor(2, 1, 3), t23 = minor(2, 2, 3);
    float k = 1 / (s01 * t23 - s02 * t13 + s03 * t12 + s12 * t03 - s13 * t02 + s23 * t01);

    const float *c0 = m.e, *c1 = c0 + 4, *c2 = c0 + 8, *c3 = c0 + 12;
    e[0] = (c1[1] * t23 - c1[2] * t13 + c1[3] * t12) * k;
    e[4] = (-c1[0] * t23 + c1[2] * t03 - c1[3] * t02) * k;
    e[8] = (c1[0] * t13 - c1[1] * t03 + c1[3] * t01) * k;
    e[12] = (-c1[0] * t12 + c1[1] * t02 - c1[2] * t01) * k;
    e[1] = (-c0[1] * t23 + c0[2] * t13 - c0[3] * t12) * k;
    e[5] = (c0[0] * t23 - c0[2] * t03 + c0[3] * t02) * k;
    e[9] = (-c0[0] * t13 + c0[1] * t03 - c0[3] * t01) * k;
    e[13] = (c0[0] * t12 - c0[1] * t02 + c0[2] * t01) * k;
    e[2] = (c3[1] * s23 - c3[2] * s13 + c3[3] * s12) * k;
    e[6] = (-c3[0] * s23 + c3[2] * s03 - c3[3] * s02) * k;
    e[10] = (c3[0] * s13 - c3[1] * s03 + c3[3] * s01) * k;
    e[14] = (-c3[0] * s12 + c3[1] * s02 - c3[2] * s01) * k;
    e[3] = (-c2[1] * s23 + c2[2] * s13 - c2[3] * s12) * k;
    e[7] = (c2[0] * s23 - c2[2] * s03 + c2[3] * s02) * k;
    e[11] = (-c2[0] * s13 + c2[1] * s03 - c2[3] * s01) * k;
    e[15] = (c2[0] * s12 - c2[1] * s02 + c2[2] * s01) * k;
}

CZMatrix3 CZMatrix4::GetInverse3x3() const {
    // Row i of the inverse is the cross product of the two other columns over the determinant.
    CZVector3 columns[3] = {GetColumn(0), GetColumn(1), GetColumn(2)};
    CZVector3 rows[3];
    for (int i = 0; i < 3; i++) rows[i].SetCross(columns[(i + 1) % 3], columns[(i + 2) % 3]);
    float k = 1 / columns[0].Dot(rows[0]);
    CZMatrix3 inverse;
    for (int i = 0; i < 3; i++) inverse.SetRow(i, rows[i] * k);
    return inverse;
}

int CZMatrix4::Read(CZIStream& stream) {
    return stream.ReadFloats(e, 16);
}

int CZMatrix4::Write(CZOStream& stream) const {
    return stream.WriteFloats(e, 16);
}

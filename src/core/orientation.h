// One rotation in three forms: a quaternion, a matrix and Euler angles.
//
// Each form is computed on demand. Euler angles that were set are returned unchanged until the rotation
// changes. Recomputed ones stay as close as possible to the previous ones, so that a turning object doesn't
// jump between equivalent angles.
//
// Reading a form may bring it up to date, also through a const reference: before several threads read
// one orientation, update the forms that they need.
#pragma once

#include <cstdint>

#include "core/matrix3.h"
#include "core/quaternion.h"
#include "core/vectors.h"

struct CZMatrix4;

class CZOrientation {
public:
    // The identity.
    CZOrientation() = default;

    // Create rotations in the same ways as the setters below.
    static CZOrientation FromAngles(const CZVector3& angles) {
        CZOrientation made;
        made.SetFromAngles(angles);
        return made;
    }
    static CZOrientation FromAxisAngle(const CZVector3& axis, float angle) {
        CZOrientation made;
        made.SetAxisAngle(axis, angle);
        return made;
    }
    static CZOrientation FromAxes(const CZVector3& x, const CZVector3& y, const CZVector3& z) {
        CZOrientation made;
        made.SetAxes(x, y, z);
        return made;
    }
    static CZOrientation FromQuat(const CZQuat& q) {
        CZOrientation made;
        ZSetOrientationFromQuat(&made, q);
        return made;
    }
    static CZOrientation Between(const CZVector3& from, const CZVector3& to) {
        CZOrientation made;
        made.SetRotationBetween(from, to);
        return made;
    }
    CZOrientation operator*(const CZOrientation& b) const {
        CZOrientation made;
        made.SetProduct(*this, b);
        return made;
    }
    CZOrientation GetInverse() const {
        CZOrientation made;
        made.SetInverse(*this);
        return made;
    }

    void UpdateQuat() const;
    void UpdateMatrix() const;
    void UpdateAngles() const;

    void SetIdentity();
    // Angles in radians.
    void SetEulerAngles(float x, float y, float z);
    void SetFromAngles(const CZVector3& angles) { SetEulerAngles(angles.x, angles.y, angles.z); }
    void Set(const CZOrientation& other);
    void SetMatrix(const CZMatrix3& m);
    // Sets the local axes in the parent frame, without checks.
    void SetAxes(const CZVector3& x, const CZVector3& y, const CZVector3& z);
    void SetAxisAngle(const CZVector3& axis, float angle);
    // The shortest rotation that turns one direction onto another.
    void SetRotationBetween(const CZVector3& from, const CZVector3& to);
    // Turns further, so that the local axis 0, 1 or 2 points along the direction.
    void PointAxisAt(int axis, const CZVector3& direction);
    // The larger (smaller) of both angles on each axis.
    void SetMaxAngles(const CZOrientation& other);
    void SetMinAngles(const CZOrientation& other);

    // this = a b, this b, b this, q this.
    void SetProduct(const CZOrientation& a, const CZOrientation& b);
    void MultiplyBy(const CZOrientation& b);
    void PreMultiplyBy(const CZOrientation& b);
    void PreMultiplyByQuat(const CZQuat& q);
    // this = a times the inverse of b, this times the inverse of b or q, b times the inverse of this.
    void SetRelative(const CZOrientation& a, const CZOrientation& b);
    void MultiplyByInverse(const CZOrientation& b);
    void MultiplyByInverseQuat(const CZQuat& q);
    void InvertAndPreMultiply(const CZOrientation& b);
    void SetInverse(const CZOrientation& b);
    void Invert() { SetInverse(*this); }
    // The rotation of b with its angle scaled by t.
    void SetPower(const CZOrientation& b, float t);

    // The shortest way from q1 to q2.
    void SetSlerp(const CZQuat& q1, const CZQuat& q2, float t);
    void SetSquad(const CZOrientation& p, const CZOrientation& a, const CZOrientation& b,
                  const CZOrientation& q, float t);
    // Takes the shortest way from a to b, unless their Euler angles differ by a full turn or more: then it
    // interpolates the angles, to make all turns.
    void SetInterpolated(const CZOrientation& a, const CZOrientation& b, float t);

    bool IsIdentity() const;
    bool Equals(const CZOrientation& other) const;
    // Whether the angle between the two, ignoring full turns, is below the tolerance.
    bool IsNear(const CZOrientation& other, float tolerance) const;
    bool IsNearIdentity(float tolerance) const;
    int Compare(const CZOrientation& other) const;

    // Each getter computes its form if it is stale.
    const CZQuat& GetQuat() const;
    const CZMatrix3& GetMatrix() const;
    const CZVector3& GetAngles() const;
    float GetEulerY() const { return GetAngles().y; }
    float GetEulerZ() const { return GetAngles().z; }
    float GetMaxAngle() const;
    float GetMinAngle() const;
    // The total angle, from 0 to 2 pi, and the unit axis.
    float GetAngle() const;
    float GetRotationAxisX() const { return GetRotationAxis().x; }
    float GetRotationAxisY() const { return GetRotationAxis().y; }
    float GetRotationAxisZ() const { return GetRotationAxis().z; }
    CZVector3 GetRotationAxis() const;
    // The local axis i in the parent frame.
    CZVector3 GetAxis(int i) const { return GetMatrix().GetColumn(i); }
    CZVector3 GetXAxis() const { return GetAxis(0); }
    CZVector3 GetYAxis() const { return GetAxis(1); }
    CZVector3 GetZAxis() const { return GetAxis(2); }

    // From the local frame to the parent's, and back.
    CZVector3 Rotate(const CZVector3& v) const;
    void RotateInPlace(CZVector3* v) const { *v = Rotate(*v); }
    CZVector3 InverseRotate(const CZVector3& v) const;
    void InverseRotateInPlace(CZVector3* v) const { *v = InverseRotate(*v); }
    // The same as Rotate, by the form that costs less: for a few vectors, not for many.
    CZVector3 RotateVector(const CZVector3& v) const;
    void RotateVectorInPlace(CZVector3* v) const { *v = RotateVector(*v); }
    CZVector3 RotateAbout(const CZVector3& p, const CZVector3& centre) const {
        return centre + RotateVector(p - centre);
    }

    // Whether the angles are valid, or are the source of the other forms.
    bool HasAngles() const;
    bool IsQuatStale() const { return m_stale & kStaleQuat; }
    bool IsMatrixStale() const { return m_stale & kStaleMatrix; }
    bool AreAnglesStale() const { return m_stale & kStaleAngles; }
    // To edit the matrix in place, change it, then mark the valid and stale forms.
    CZMatrix3& EditMatrix() { return m_matrix; }
    void MarkMatrixValid() { m_stale &= ~kStaleMatrix; }
    void MarkAnglesStale() { m_stale |= kStaleAngles; }

    // Streams contain the Euler angles if they are valid, otherwise the quaternion.
    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;

private:
    enum EZStaleForm : uint8_t { kStaleQuat = 1, kStaleMatrix = 2, kStaleAngles = 4, kStaleAll = 7 };

    void SetQuat(const CZQuat& q);
    void SetValidForm(EZStaleForm form);

    friend void ZSetOrientationFromQuat(CZOrientation* orientation, const CZQuat& q);
    friend void ZSetOrientationFromTwoQuats(CZOrientation* orientation, const CZQuat& a, const CZQuat& b);

    mutable CZQuat m_quat;
    mutable CZMatrix3 m_matrix;
    mutable CZVector3 m_angles;
    // While every form is stale, the angles are the source.
    mutable uint8_t m_stale = kStaleAll;
};

void ZSetOrientationFromQuat(CZOrientation* orientation, const CZQuat& q);
// a times the inverse of b.
void ZSetOrientationFromTwoQuats(CZOrientation* orientation, const CZQuat& a, const CZQuat& b);

// A rigid placement: world = position + R local.
struct CZPosOri {
    CZVector3 position;
    CZOrientation orientation;

    void SetIdentity();

    CZVector3 LocalToWorld(const CZVector3& p) const { return position + orientation.Rotate(p); }
    CZVector3 WorldToLocal(const CZVector3& p) const { return orientation.InverseRotate(p - position); }
    CZVector3 Rotate(const CZVector3& v) const { return orientation.Rotate(v); }
    CZVector3 InverseRotate(const CZVector3& v) const { return orientation.InverseRotate(v); }
    void InverseRotateInPlace(CZVector3* v) const { orientation.InverseRotateInPlace(v); }

    // The placement as a transform without a scale.
    CZMatrix4 GetMatrix() const;

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
};

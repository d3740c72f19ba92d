/*
 * Keeps a rotation as a quaternion, a matrix and Euler angles, and converts between them on
 * demand. Most setters store one form and mark the others stale in m_stale; the getters rebuild a
 * stale form from a valid one and cache it, so even const methods write to the object. Products,
 * inverses and interpolation mostly work on quaternions, with shortcuts for identities that keep
 * the forms already valid. CZPosOri adds a position to such a rotation.
 */
#include "core/orientation.h"

#include "core/matrix4.h"
#include "core/persist_context.h"

namespace {

// The angle of a rotation, 0 to 2 pi.
float WholeAngle(const CZQuat& q) {
    // Rounding can push w slightly beyond 1, where acos would return NaN. A w of 1 gives 0, 0
    // gives pi, and -1 gives 2 pi.
    return 2 * std::acos(std::clamp(q.w, -1.0f, 1.0f));
}

// Whether the angle is near 0 or a full turn.
bool IsAngleNear(float angle, float tolerance) {
    // A quaternion and its negative are the same rotation, so almost no rotation can also show up
    // as an angle near 2 pi.
    return ZIsNearlyZero(angle, tolerance) || ZIsNearlyZero(angle - kZTwoPi, tolerance);
}

}  // namespace

void CZOrientation::UpdateQuat() const {
    if (!IsQuatStale()) return;
    // A valid matrix is the preferred source. If it is stale too, the angles are all that is left,
    // also when every form is marked stale.
    m_quat = IsMatrixStale() ? ZQuatFromEuler(m_angles) : ZQuatFromMatrix3(m_matrix);
    m_stale &= ~kStaleQuat;
}

void CZOrientation::UpdateMatrix() const {
    if (!IsMatrixStale()) return;
    m_matrix = IsQuatStale() ? ZMatrix3FromEuler(m_angles) : ZMatrix3FromQuat(m_quat);
    // Clearing just this bit keeps the source form valid, since both now describe the same
    // rotation.
    m_stale &= ~kStaleMatrix;
}

void CZOrientation::UpdateAngles() const {
    if (!AreAnglesStale()) return;
    // If every form is marked stale, the angles are the source.
    if (m_stale != kStaleAll) {
        // Angles are derived from the matrix, so an orientation with just a quaternion gets its
        // matrix cached on the way.
        UpdateMatrix();
        ZEulerFromMatrix3(m_matrix, &m_angles);
    }
    m_stale &= ~kStaleAngles;
}

const CZQuat& CZOrientation::GetQuat() const {
    UpdateQuat();
    return m_quat;
}

const CZMatrix3& CZOrientation::GetMatrix() const {
    UpdateMatrix();
    return m_matrix;
}

const CZVector3& CZOrientation::GetAngles() const {
    UpdateAngles();
    return m_angles;
}

bool CZOrientation::HasAngles() const {
    // This must agree with the update methods, which fall back on the angles when everything is
    // stale.
    return !AreAnglesStale() || m_stale == kStaleAll;
}

// Declares one form valid and the other two stale. The caller must have stored that form, because
// the others will be rebuilt from it.
void CZOrientation::SetValidForm(EZStaleForm form) {
    m_stale = kStaleAll & ~form;
}

void CZOrientation::SetQuat(const CZQuat& q) {
    m_quat = q;
    SetValidForm(kStaleQuat);
}

void CZOrientation::SetIdentity() {
    m_quat = {};
    m_angles = {};
    // The quaternion and the angles are both set, so later identity tests need no conversion; the
    // matrix is built when it is asked for.
    m_stale = kStaleMatrix;
}

void CZOrientation::SetEulerAngles(float x, float y, float z) {
    if (x == 0 && y == 0 && z == 0) return SetIdentity();
    m_angles = {x, y, z};
    SetValidForm(kStaleAngles);
}

void CZOrientation::Set(const CZOrientation& other) {
    if (other.IsIdentity()) return SetIdentity();
    // Keep the old angles as the reference for new ones if the other has no valid angles.
    if (other.HasAngles()) m_angles = other.m_angles;
    if (!other.IsQuatStale()) m_quat = other.m_quat;
    if (!other.IsMatrixStale()) m_matrix = other.m_matrix;
    m_stale = other.m_stale;
}

void CZOrientation::SetMatrix(const CZMatrix3& m) {
    if (m.IsIdentity()) return SetIdentity();
    // Storing an equal matrix again would needlessly mark the quaternion and the angles stale.
    if (!IsMatrixStale() && m_matrix.Equals(m)) return;
    m_matrix = m;
    SetValidForm(kStaleMatrix);
}

// The vectors become the columns as they are, without normalizing, so they should be perpendicular
// unit vectors.
void CZOrientation::SetAxes(const CZVector3& x, const CZVector3& y, const CZVector3& z) {
    m_matrix.SetColumn(0, x);
    m_matrix.SetColumn(1, y);
    m_matrix.SetColumn(2, z);
    SetValidForm(kStaleMatrix);
}

void CZOrientation::SetAxisAngle(const CZVector3& axis, float angle) {
    SetQuat(ZQuatFromAxisAngleVector(axis, angle));
}

void CZOrientation::SetRotationBetween(const CZVector3& from, const CZVector3& to) {
    CZVector3 axis;
    axis.SetCross(from, to);
    if (axis.IsZero()) {
        // A zero cross product means parallel vectors or a zero vector. With the same direction,
        // or a zero vector, there is nothing to turn.
        if (from.Dot(to) >= 0) return SetQuat({});
        // Opposite directions: turn by 180 degrees about any perpendicular axis.
        axis = from.x != 0 || from.y != 0 ? CZVector3(-from.y, from.x, 0) : CZVector3(0, from.z, 0);
        // (-y, x, 0) is perpendicular to from, but would be zero for a vector along z. That case
        // uses the y axis: (0, 0, 1) gives (0, 1, 0).
        return SetAxisAngle(axis, kZPi);
    }
    SetAxisAngle(axis, ZVectorAngle(from, to));
}

void CZOrientation::PointAxisAt(int axis, const CZVector3& direction) {
    CZVector3 target;
    target.SetNormalized(direction);
    // The turn starts from where the axis points now and is multiplied from the left, so that it
    // applies after the present rotation.
    PreMultiplyBy(Between(GetAxis(axis), target));
}

// Takes the larger angle for each component separately, so the result can differ from both
// orientations.
void CZOrientation::SetMaxAngles(const CZOrientation& other) {
    CZVector3 angles = GetAngles();
    angles.SetMax(other.GetAngles());
    SetFromAngles(angles);
}

void CZOrientation::SetMinAngles(const CZOrientation& other) {
    CZVector3 angles = GetAngles();
    angles.SetMin(other.GetAngles());
    SetFromAngles(angles);
}

// Products skip identities, so that the other factor keeps its valid forms.

void CZOrientation::SetProduct(const CZOrientation& a, const CZOrientation& b) {
    if (a.IsIdentity()) return Set(b);
    if (b.IsIdentity()) return Set(a);
    // The product is complete before SetQuat stores it, so a or b may be this object, as in
    // MultiplyBy and PreMultiplyBy.
    SetQuat(ZQuatMultiply(a.GetQuat(), b.GetQuat()));
}

void CZOrientation::MultiplyBy(const CZOrientation& b) {
    if (!b.IsIdentity()) SetProduct(*this, b);
}

void CZOrientation::PreMultiplyBy(const CZOrientation& b) {
    if (!b.IsIdentity()) SetProduct(b, *this);
}

void CZOrientation::PreMultiplyByQuat(const CZQuat& q) {
    if (!ZQuatIsIdentity(q)) SetQuat(ZQuatMultiply(q, GetQuat()));
}

// Sets this to a times the inverse of b. If a is the identity, just the inverse remains.
void CZOrientation::SetRelative(const CZOrientation& a, const CZOrientation& b) {
    if (a.IsIdentity()) return SetInverse(b);
    if (b.IsIdentity()) return Set(a);
    SetQuat(ZQuatMultiplyInverse(a.GetQuat(), b.GetQuat()));
}

void CZOrientation::MultiplyByInverse(const CZOrientation& b) {
    if (!b.IsIdentity()) SetRelative(*this, b);
}

void CZOrientation::MultiplyByInverseQuat(const CZQuat& q) {
    if (!ZQuatIsIdentity(q)) SetQuat(ZQuatMultiplyInverse(GetQuat(), q));
}

void CZOrientation::InvertAndPreMultiply(const CZOrientation& b) {
    SetRelative(b, *this);
}

void CZOrientation::SetInverse(const CZOrientation& b) {
    if (b.IsIdentity()) return SetIdentity();
    // The inverse is made from the quaternion or the matrix, so one of them must be valid.
    // Negating Euler angles would not give the inverse in general, which is why the angles are
    // marked stale below.
    if (b.IsMatrixStale()) b.UpdateQuat();
    uint8_t stale = b.m_stale | kStaleAngles;
    if (!(stale & kStaleQuat)) {
        m_quat = b.m_quat;
        // For a unit quaternion the conjugate is the inverse, as the transpose is for a rotation
        // matrix.
        ZQuatConjugate(&m_quat);
    }
    if (!(stale & kStaleMatrix)) m_matrix.SetTranspose(b.m_matrix);
    m_stale = stale;
}

void CZOrientation::SetPower(const CZOrientation& b, float t) {
    SetQuat(ZQuatPower(b.GetQuat(), t));
}

void CZOrientation::SetSlerp(const CZQuat& q1, const CZQuat& q2, float t) {
    SetQuat(ZQuatSlerp(q1, q2, t, true));
}

void CZOrientation::SetSquad(const CZOrientation& p, const CZOrientation& a, const CZOrientation& b,
                             const CZOrientation& q, float t) {
    SetQuat(ZQuatSquad(p.GetQuat(), a.GetQuat(), b.GetQuat(), q.GetQuat(), t));
}

void CZOrientation::SetInterpolated(const CZOrientation& a, const CZOrientation& b, float t) {
    // Only angles that were set can contain full turns. Rounding can make these slightly smaller.
    if (a.HasAngles() && b.HasAngles()) {
        constexpr float kFullTurn = kZTwoPi * (1 - 1e-5f);
        // Quaternions can't tell a full turn from none, so the angles are interpolated if a
        // component differs by a full turn or more. From 0 to 4 pi, a t of 0.25 gives pi.
        const CZVector3 difference = b.GetAngles() - a.GetAngles();
        if (std::abs(difference[difference.GetDominantAxis()]) >= kFullTurn)
            return SetFromAngles(a.GetAngles() + difference * t);
    }
    SetSlerp(a.GetQuat(), b.GetQuat(), t);
}

bool CZOrientation::IsIdentity() const {
    // Angles of a full turn aren't zero and don't count as the identity. Otherwise Set would
    // replace them with zeros, and SetInterpolated would lose the turn.
    if (HasAngles()) return m_angles.IsZero();
    return IsQuatStale() ? m_matrix.IsIdentity() : ZQuatIsIdentity(m_quat);
}

bool CZOrientation::Equals(const CZOrientation& other) const {
    // Angles are compared as numbers, so 0 and 2 pi differ although they give the same rotation.
    if (HasAngles() && other.HasAngles()) return m_angles.Equals(other.m_angles);
    if (IsQuatStale() || other.IsQuatStale()) {
        // Two valid matrices are compared directly, which saves deriving a missing quaternion.
        if (!IsMatrixStale() && !other.IsMatrixStale()) return m_matrix.Equals(other.m_matrix);
    }
    return ZQuatEquals(GetQuat(), other.GetQuat());
}

bool CZOrientation::IsNear(const CZOrientation& other, float tolerance) const {
    CZOrientation way;
    // The rotation that leads from this one to the other has an angle near 0 or 2 pi if they
    // nearly agree.
    way.SetRelative(other, *this);
    return IsAngleNear(way.GetAngle(), tolerance);
}

bool CZOrientation::IsNearIdentity(float tolerance) const {
    // With angles, a full turn isn't near the identity; without them, it is.
    return HasAngles() ? m_angles.IsNearlyZero(tolerance) : IsAngleNear(GetAngle(), tolerance);
}

int CZOrientation::Compare(const CZOrientation& other) const {
    if (HasAngles() && other.HasAngles()) return m_angles.Compare(other.m_angles);
    return ZQuatCompare(GetQuat(), other.GetQuat());
}

float CZOrientation::GetMaxAngle() const {
    const CZVector3& angles = GetAngles();
    return std::max({angles.x, angles.y, angles.z});
}

float CZOrientation::GetMinAngle() const {
    const CZVector3& angles = GetAngles();
    return std::min({angles.x, angles.y, angles.z});
}

float CZOrientation::GetAngle() const {
    return WholeAngle(GetQuat());
}

CZVector3 CZOrientation::GetRotationAxis() const {
    CZVector3 axis;
    float angle;
    ZQuatToAxisAngle(GetQuat(), &axis, &angle);
    return axis;
}

CZVector3 CZOrientation::Rotate(const CZVector3& v) const {
    CZVector3 rotated;
    rotated.SetMatrix3Product(GetMatrix(), v);
    return rotated;
}

CZVector3 CZOrientation::InverseRotate(const CZVector3& v) const {
    CZVector3 rotated;
    // The transpose of a rotation matrix is its inverse, so nothing has to be inverted.
    rotated.SetTransposedMatrix3Product(GetMatrix(), v);
    return rotated;
}

CZVector3 CZOrientation::RotateVector(const CZVector3& v) const {
    // The matrix is used if it spares deriving the quaternion. Otherwise the quaternion rotates
    // the vector without a matrix being built.
    return IsQuatStale() && !IsMatrixStale() ? Rotate(v) : ZQuatRotateVectorTo(GetQuat(), v);
}

int CZOrientation::Read(CZIStream& stream) {
    // A form's bit is cleared only after it was read successfully. If reading fails before that,
    // or neither flag is set, everything stays stale and the angles act as the source.
    m_stale = kStaleAll;
    bool hasAngles, hasQuat, unused;
    // The flags tell which forms follow, angles before quaternion. The third is read to keep the
    // stream in step, but not used.
    int status = stream.ReadBools3(&hasAngles, &hasQuat, &unused);
    if (!ZFailed(status) && hasAngles) {
        status = m_angles.Read(stream);
        if (!ZFailed(status)) m_stale &= ~kStaleAngles;
    }
    if (!ZFailed(status) && hasQuat) {
        status = ZQuatRead(&m_quat, stream);
        if (!ZFailed(status)) m_stale &= ~kStaleQuat;
    }
    return status;
}

int CZOrientation::Write(CZOStream& stream) const {
    // One form is written: valid angles, which can hold full turns, or else the quaternion. The
    // matrix is never stored.
    bool hasAngles = !AreAnglesStale();
    int status = stream.WriteBools3(hasAngles, !hasAngles, false);
    if (ZFailed(status)) return status;
    return hasAngles ? m_angles.Write(stream) : ZQuatWrite(GetQuat(), stream);
}

void ZSetOrientationFromQuat(CZOrientation* orientation, const CZQuat& q) {
    if (ZQuatIsIdentity(q)) return orientation->SetIdentity();
    // An equal quaternion changes nothing, so the matrix and angles already derived stay valid.
    if (!orientation->IsQuatStale() && ZQuatEquals(orientation->m_quat, q)) return;
    orientation->SetQuat(q);
}

// Sets the orientation to a times the inverse of b, with the same shortcuts for identities as
// SetRelative.
void ZSetOrientationFromTwoQuats(CZOrientation* orientation, const CZQuat& a, const CZQuat& b) {
    if (ZQuatIsIdentity(b)) return ZSetOrientationFromQuat(orientation, a);
    if (ZQuatIsIdentity(a)) {
        CZQuat inverse = b;
        ZQuatConjugate(&inverse);
        return orientation->SetQuat(inverse);
    }
    orientation->SetQuat(ZQuatMultiplyInverse(a, b));
}

void CZPosOri::SetIdentity() {
    position = {};
    orientation.SetIdentity();
}

CZMatrix4 CZPosOri::GetMatrix() const {
    // A new matrix is the identity, and the two setters leave its bottom row at (0, 0, 0, 1).
    CZMatrix4 m;
    m.SetRotation(orientation.GetMatrix());
    m.SetColumn(3, position);
    return m;
}

int CZPosOri::Read(CZIStream& stream) {
    // The position comes first in the stream, as in Write, and a failure there leaves the
    // orientation untouched.
    int status = position.Read(stream);
    return ZFailed(status) ? status : orientation.Read(stream);
}

int CZPosOri::Write(CZOStream& stream) const {
    int status = position.Write(stream);
    return ZFailed(status) ? status : orientation.Write(stream);
}

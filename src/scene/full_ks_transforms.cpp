// Points, directions and rays on their way between the frame of an object and those around it.

#include "core/rt_ray.h"
#include "scene/full_ks.h"

// Built only when asked for, then kept until m_matrixStale is set again. Code that changes
// position, orientation or scale has to set the flag, or callers go on getting the old matrix.
const CZMatrix4& CZFullKS::GetMatrix() const {
    if (m_matrixStale) {
        m_matrix.SetTransform(m_position, m_orientation, m_scale);
        m_matrixStale = false;
    }
    return m_matrix;
}

// Has a flag of its own and is built from the pose, not by inverting m_matrix, so either matrix
// can be asked for without the other.
const CZMatrix4& CZFullKS::GetInverseMatrix() const {
    if (m_inverseStale) {
        m_inverse.SetInverseTransform(m_position, m_orientation, m_scale);
        m_inverseStale = false;
    }
    return m_inverse;
}

// Called for its side effect: afterwards both getters just return what is stored, until a flag is
// set again.
void CZFullKS::UpdateMatrices() const {
    GetMatrix();
    GetInverseMatrix();
}

// ---- Between the object and its parent

void CZFullKS::TransformPoint(const CZVector3& in, CZVector3* out) const {
    out->SetTransformedPoint(GetMatrix(), in);
}

void CZFullKS::TransformPointInPlace(CZVector3* p) const {
    p->TransformPoint(GetMatrix());
}

void CZFullKS::InverseTransformPoint(const CZVector3& in, CZVector3* out) const {
    out->SetTransformedPoint(GetInverseMatrix(), in);
}

void CZFullKS::InverseTransformPointInPlace(CZVector3* p) const {
    p->TransformPoint(GetInverseMatrix());
}

void ZTransformVectorByKS(const CZFullKS& state, const CZVector3& in, CZVector3* out) {
    out->SetTransformedDirection(state.GetMatrix(), in);
}

void CZFullKS::TransformVectorInPlace(CZVector3* v) const {
    v->TransformDirection(GetMatrix());
}

void CZFullKS::InverseTransformVector(const CZVector3& in, CZVector3* out) const {
    out->SetTransformedDirection(GetInverseMatrix(), in);
}

void CZFullKS::InverseTransformVectorInPlace(CZVector3* v) const {
    v->TransformDirection(GetInverseMatrix());
}

// Normals go by the transpose of the way back.
void CZFullKS::TransformNormal(const CZVector3& in, CZVector3* out) const {
    // Example: a scale of (2, 1, 1) turns the direction (1, -1, 0) within a surface into (2, -1,
    // 0). The normal (1, 1, 0) has to become (0.5, 1, 0) to stay perpendicular; the plain matrix
    // would give (2, 1, 0).
    out->SetInverseTransformedDirection(GetInverseMatrix(), in);
}

void CZFullKS::TransformNormalInPlace(CZVector3* n) const {
    n->InverseTransformDirection(GetInverseMatrix());
}

void CZFullKS::InverseTransformNormalInPlace(CZVector3* n) const {
    // Seen from the parent, the way back is the forward matrix, so no inverse is needed.
    n->InverseTransformDirection(GetMatrix());
}

// ---- Between two objects

void CZFullKS::TransformPointFrom(const CZVector3& in, const CZFullKS& other, CZVector3* out) const {
    // The point goes up to the parent frame and then down into this one; out holds the value in
    // between. Both states must lie in the same parent frame.
    other.TransformPoint(in, out);
    InverseTransformPointInPlace(out);
}

void CZFullKS::TransformPointTo(const CZVector3& in, CZVector3* out, const CZFullKS& other) const {
    other.TransformPointFrom(in, *this, out);
}

void CZFullKS::TransformVectorFrom(const CZVector3& in, const CZFullKS& other, CZVector3* out) const {
    ZTransformVectorByKS(other, in, out);
    InverseTransformVectorInPlace(out);
}

void CZFullKS::TransformVectorTo(const CZVector3& in, CZVector3* out, const CZFullKS& other) const {
    other.TransformVectorFrom(in, *this, out);
}

void CZFullKS::TransformNormalFrom(const CZVector3& in, const CZFullKS& other, CZVector3* out) const {
    other.TransformNormal(in, out);
    InverseTransformNormalInPlace(out);
}

void CZFullKS::TransformNormalFromInPlace(CZVector3* n, const CZFullKS& other) const {
    // Source and target are the same vector, so each step must read it whole before writing.
    TransformNormalFrom(*n, other, n);
}

void CZFullKS::TransformNormalTo(const CZVector3& in, CZVector3* out, const CZFullKS& other) const {
    other.TransformNormalFrom(in, *this, out);
}

// ---- Rays

// The parameter along a ray is the same in every frame, and so are its limits.
static void AimTransformed(const CZMatrix4& matrix, const CZRTRay& in, CZRTRay* out) {
    // Computed into locals, because in and out are the same ray when called from the in-place
    // methods.
    CZVector3 origin, direction;
    origin.SetTransformedPoint(matrix, in.origin);
    direction.SetTransformedDirection(matrix, in.direction);
    const float nearLimit = in.nearLimit, farLimit = in.farLimit, hitDistance = in.hitDistance;
    // The limits go back in after Aim, so nothing it does to them lasts. Example: at scale 2, a
    // hit at 3 along (1, 0, 0) from the origin is x = 3 locally; in the parent, 3 along (2, 0, 0)
    // is x = 6, the same point.
    out->Aim(origin, direction);
    out->nearLimit = nearLimit;
    out->farLimit = farLimit;
    out->hitDistance = hitDistance;
}

void CZFullKS::RayToLocal(const CZRTRay& in, CZRTRay* out) const {
    AimTransformed(GetInverseMatrix(), in, out);
}

void CZFullKS::RayToLocalInPlace(CZRTRay* ray) const {
    AimTransformed(GetInverseMatrix(), *ray, ray);
}

void CZFullKS::RayToParent(const CZRTRay& in, CZRTRay* out) const {
    AimTransformed(GetMatrix(), in, out);
}

void CZFullKS::RayToParentInPlace(CZRTRay* ray) const {
    AimTransformed(GetMatrix(), *ray, ray);
}

void CZFullKS::RayFrom(const CZRTRay& in, const CZFullKS& other, CZRTRay* out) const {
    other.RayToParent(in, out);
    RayToLocalInPlace(out);
}

void CZFullKS::RayTo(const CZRTRay& in, CZRTRay* out, const CZFullKS& other) const {
    other.RayFrom(in, *this, out);
}

/*
 * Converts points, vectors, normals and rays between a frame, its parent and other frames in the
 * same parent. The conversions take their matrix from GetMatrix or GetInverseMatrix, which
 * recompute it when its stale flag is set. Converting between two frames goes through the parent:
 * up with one frame's matrix, then down with the other's inverse.
 */
#include "core/local_frame.h"

#include "core/rt_ray.h"

const CZMatrix4& CZLocalFrame::GetMatrix() const {
    if (m_matrixStale) {
        m_matrix.SetTransform(m_position, m_orientation, m_scale);
        m_matrixStale = false;
    }
    return m_matrix;
}

const CZMatrix4& CZLocalFrame::GetInverseMatrix() const {
    // The inverse has its own flag and is computed from the pose, not from m_matrix. A change of
    // pose must therefore set both flags, or one matrix would still describe the old pose.
    if (m_inverseStale) {
        m_inverse.SetInverseTransform(m_position, m_orientation, m_scale);
        m_inverseStale = false;
    }
    return m_inverse;
}

// Afterwards, until the pose changes, conversions only read the two matrices, as neither flag is
// set.
void CZLocalFrame::UpdateMatrices() const {
    GetMatrix();
    GetInverseMatrix();
}

// ---- Between the frame and its parent

void CZLocalFrame::TransformPoint(const CZVector3& in, CZVector3* out) const {
    out->SetTransformedPoint(GetMatrix(), in);
}

void CZLocalFrame::TransformPointInPlace(CZVector3* p) const {
    p->TransformPoint(GetMatrix());
}

void CZLocalFrame::InverseTransformPoint(const CZVector3& in, CZVector3* out) const {
    out->SetTransformedPoint(GetInverseMatrix(), in);
}

void CZLocalFrame::InverseTransformPointInPlace(CZVector3* p) const {
    p->TransformPoint(GetInverseMatrix());
}

void ZTransformVectorByKS(const CZLocalFrame& state, const CZVector3& in, CZVector3* out) {
    out->SetTransformedDirection(state.GetMatrix(), in);
}

void CZLocalFrame::TransformVectorInPlace(CZVector3* v) const {
    v->TransformDirection(GetMatrix());
}

void CZLocalFrame::InverseTransformVector(const CZVector3& in, CZVector3* out) const {
    out->SetTransformedDirection(GetInverseMatrix(), in);
}

void CZLocalFrame::InverseTransformVectorInPlace(CZVector3* v) const {
    v->TransformDirection(GetInverseMatrix());
}

// Normals are transformed by the transpose of the inverse.
void CZLocalFrame::TransformNormal(const CZVector3& in, CZVector3* out) const {
    // With a scale of (2, 1, 1), the tangent (1, -1, 0) becomes (2, -1, 0). The normal (1, 1, 0)
    // becomes (0.5, 1, 0), still perpendicular to it; the plain matrix would give (2, 1, 0).
    out->SetInverseTransformedDirection(GetInverseMatrix(), in);
}

void CZLocalFrame::TransformNormalInPlace(CZVector3* n) const {
    n->InverseTransformDirection(GetInverseMatrix());
}

void CZLocalFrame::InverseTransformNormalInPlace(CZVector3* n) const {
    // Here the inverse of the wanted transform is the forward matrix itself, so its transpose is
    // what applies.
    n->InverseTransformDirection(GetMatrix());
}

// ---- Between two frames

void CZLocalFrame::TransformPointFrom(const CZVector3& in, const CZLocalFrame& other, CZVector3* out) const {
    // Between the two steps, out holds the point in the parent frame, so both frames must have the
    // same parent.
    other.TransformPoint(in, out);
    InverseTransformPointInPlace(out);
}

void CZLocalFrame::TransformPointTo(const CZVector3& in, CZVector3* out, const CZLocalFrame& other) const {
    other.TransformPointFrom(in, *this, out);
}

void CZLocalFrame::TransformVectorFrom(const CZVector3& in, const CZLocalFrame& other, CZVector3* out) const {
    ZTransformVectorByKS(other, in, out);
    InverseTransformVectorInPlace(out);
}

void CZLocalFrame::TransformVectorTo(const CZVector3& in, CZVector3* out, const CZLocalFrame& other) const {
    other.TransformVectorFrom(in, *this, out);
}

void CZLocalFrame::TransformNormalFrom(const CZVector3& in, const CZLocalFrame& other, CZVector3* out) const {
    other.TransformNormal(in, out);
    InverseTransformNormalInPlace(out);
}

void CZLocalFrame::TransformNormalFromInPlace(CZVector3* n, const CZLocalFrame& other) const {
    // Input and output are the same vector, so the first step of TransformNormalFrom has to read
    // its input before writing the result.
    TransformNormalFrom(*n, other, n);
}

void CZLocalFrame::TransformNormalTo(const CZVector3& in, CZVector3* out, const CZLocalFrame& other) const {
    other.TransformNormalFrom(in, *this, out);
}

// ---- Rays

// The parameter along a ray is the same in every frame, and so are its limits.
static void AimTransformed(const CZMatrix4& matrix, const CZRTRay& in, CZRTRay* out) {
    // The direction isn't normalised, which keeps the parameter valid. At a scale of 2, the parent
    // direction (1, 0, 0) becomes (0.5, 0, 0) locally, so a hit at 6 lies 6 units away in the
    // parent and 3 in the frame.
    CZVector3 origin, direction;
    origin.SetTransformedPoint(matrix, in.origin);
    direction.SetTransformedDirection(matrix, in.direction);
    // Copied before Aim resets the ray: in the in-place calls, in and out are the same object, and
    // the values would be lost.
    const float nearLimit = in.nearLimit, farLimit = in.farLimit, hitDistance = in.hitDistance;
    out->Aim(origin, direction);
    out->nearLimit = nearLimit;
    out->farLimit = farLimit;
    out->hitDistance = hitDistance;
}

void CZLocalFrame::RayToLocal(const CZRTRay& in, CZRTRay* out) const {
    AimTransformed(GetInverseMatrix(), in, out);
}

void CZLocalFrame::RayToLocalInPlace(CZRTRay* ray) const {
    AimTransformed(GetInverseMatrix(), *ray, ray);
}

void CZLocalFrame::RayToParent(const CZRTRay& in, CZRTRay* out) const {
    AimTransformed(GetMatrix(), in, out);
}

void CZLocalFrame::RayToParentInPlace(CZRTRay* ray) const {
    AimTransformed(GetMatrix(), *ray, ray);
}

void CZLocalFrame::RayFrom(const CZRTRay& in, const CZLocalFrame& other, CZRTRay* out) const {
    other.RayToParent(in, out);
    RayToLocalInPlace(out);
}

void CZLocalFrame::RayTo(const CZRTRay& in, CZRTRay* out, const CZLocalFrame& other) const {
    other.RayFrom(in, *this, out);
}

// A local frame's position, orientation and scale within its parent frame.
//
// It caches the matrix of that pose and its inverse, which are computed on demand. "Local" is the frame
// itself, "parent" the one that contains it. Code that changes the pose must mark the matrices stale.
//
// Every transform may have to compute a matrix first. Code that transforms in several threads calls
// UpdateMatrices before.
#pragma once

#include "core/matrix4.h"
#include "core/orientation.h"
#include "core/vectors.h"

struct CZRTRay;

class CZLocalFrame {
public:
    const CZVector3& GetPosition() const { return m_position; }
    const CZVector3& GetScale() const { return m_scale; }
    const CZMatrix4& GetMatrix() const;         // local to parent
    const CZMatrix4& GetInverseMatrix() const;  // parent to local
    void UpdateMatrices() const;

    // Points are moved, turned and scaled; vectors are turned and scaled; normals stay perpendicular to
    // transformed surfaces, and aren't normalised.
    void TransformPoint(const CZVector3& in, CZVector3* out) const;
    void TransformPointInPlace(CZVector3* p) const;
    void InverseTransformPoint(const CZVector3& in, CZVector3* out) const;
    void InverseTransformPointInPlace(CZVector3* p) const;
    void TransformVectorInPlace(CZVector3* v) const;
    void InverseTransformVector(const CZVector3& in, CZVector3* out) const;
    void InverseTransformVectorInPlace(CZVector3* v) const;
    void TransformNormal(const CZVector3& in, CZVector3* out) const;
    void TransformNormalInPlace(CZVector3* n) const;
    void InverseTransformNormalInPlace(CZVector3* n) const;

    // Convert between two local frames in the same parent frame. "From" converts from the other's frame into
    // this one, "To" the opposite way.
    void TransformPointFrom(const CZVector3& in, const CZLocalFrame& other, CZVector3* out) const;
    void TransformPointTo(const CZVector3& in, CZVector3* out, const CZLocalFrame& other) const;
    void TransformVectorFrom(const CZVector3& in, const CZLocalFrame& other, CZVector3* out) const;
    void TransformVectorTo(const CZVector3& in, CZVector3* out, const CZLocalFrame& other) const;
    void TransformNormalFrom(const CZVector3& in, const CZLocalFrame& other, CZVector3* out) const;
    void TransformNormalFromInPlace(CZVector3* n, const CZLocalFrame& other) const;
    void TransformNormalTo(const CZVector3& in, CZVector3* out, const CZLocalFrame& other) const;

    // Rays of the ray tracer. The scale changes the length of the direction. The range and the distance of
    // the closest hit are copied; everything else is reset as in CZRTRay::Aim.
    void RayToLocal(const CZRTRay& in, CZRTRay* out) const;
    void RayToLocalInPlace(CZRTRay* ray) const;
    void RayToParent(const CZRTRay& in, CZRTRay* out) const;
    void RayToParentInPlace(CZRTRay* ray) const;
    void RayFrom(const CZRTRay& in, const CZLocalFrame& other, CZRTRay* out) const;
    void RayTo(const CZRTRay& in, CZRTRay* out, const CZLocalFrame& other) const;

protected:
    CZVector3 m_position{0, 0, 0};
    mutable CZOrientation m_orientation;
    CZVector3 m_scale{1, 1, 1};
    mutable CZMatrix4 m_matrix;
    mutable CZMatrix4 m_inverse;
    mutable bool m_matrixStale = true;
    mutable bool m_inverseStale = true;
};

// Turns and scales a vector from the frame into the parent frame.
void ZTransformVectorByKS(const CZLocalFrame& state, const CZVector3& in, CZVector3* out);

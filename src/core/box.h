// An axis-aligned box, such as the bounds of an object or a geometry.
//
// A box is empty when min.x > max.x. Corner i takes the maximum on x for bit 0 of i, on y for bit 1 and
// on z for bit 2. Faces are numbered by their outward normal: 0 +x, 1 +y, 2 +z, 3 -x, 4 -y, 5 -z.
#pragma once

#include "core/vectors.h"

struct CZRTRay;

struct CZBox3D {
    CZVector3 min = {0.01f, 0, 0};
    CZVector3 max = {-0.01f, 0, 0};

    // The empty box.
    constexpr CZBox3D() = default;
    constexpr CZBox3D(const CZVector3& newMin, const CZVector3& newMax) : min(newMin), max(newMax) {}

    void Clear() { *this = {}; }
    constexpr bool IsEmpty() const { return min.x > max.x; }

    // The box between two points, in any order.
    void SetFromPoints(const CZVector3& a, const CZVector3& b) {
        min = max = a;
        min.SetMin(b);
        max.SetMax(b);
    }
    // Grows to hold a point; an empty box becomes that point.
    void Extend(const CZVector3& p) {
        if (IsEmpty()) {
            min = max = p;
        } else {
            ExtendXYZ(p.x, p.y, p.z);
        }
    }
    void Extend(float x, float y, float z) { Extend({x, y, z}); }
    // The same for boxes that are known not to be empty.
    void ExtendXYZ(float x, float y, float z) {
        ExtendAxis(x, &min.x, &max.x);
        ExtendAxis(y, &min.y, &max.y);
        ExtendAxis(z, &min.z, &max.z);
    }
    // Grows to hold another box; an empty one changes nothing.
    void Union(const CZBox3D& other);
    // The source scaled by 1 + growth about its centre; empty for a growth of -1 or less.
    void SetScaledAboutCenter(const CZBox3D& source, float growth);

    CZVector3 GetCenter() const { return (min + max) * 0.5f; }
    CZVector3 GetSize() const { return IsEmpty() ? CZVector3() : max - min; }
    void GetExtents(float* width, float* height, float* depth) const;
    CZVector3 GetCorner(int index) const {
        return {(index & 1 ? max : min).x, (index & 2 ? max : min).y, (index & 4 ? max : min).z};
    }
    void GetCorners(CZVector3 corners[8]) const;
    // Counter-clockwise seen from outside.
    void GetFaceCorners(int face, CZVector3 corners[4]) const;
    // The corners of the face as two edges parallel to the axis (modulo 3), or to the higher axis of the face
    // if the given one is its normal.
    void GetFaceEdges(int face, int axis, CZVector3 corners[4]) const;
    // The edge shared by two faces; false, without a result, for faces on the same axis.
    bool GetSharedEdge(int faceA, int faceB, CZVector3 ends[2]) const;

    bool Contains(const CZVector3& p) const;
    // Whether the boxes overlap or touch.
    bool Intersects(const CZBox3D& other) const;
    // Whether they overlap by at least the margin on every axis.
    bool OverlapsBy(const CZBox3D& other, float margin) const;
    // Whether a gap wider than the margin separates the boxes on any axis.
    bool IsSeparatedBy(const CZBox3D& other, float margin) const;
    // On each axis the smaller distance between opposite sides of the two; zero when one is empty.
    CZVector3 GetGaps(const CZBox3D& other) const;
    // Two empty boxes are equal.
    bool NearlyEquals(const CZBox3D& other, float tolerance) const;
    bool NearlyEqualsRelative(const CZBox3D& other, float tolerance) const;

    // Clips the ray, within its near and far limits, to the box, and finds the face through which it leaves
    // (7 when it ends inside). Writes nothing when it misses.
    bool IntersectRay(const CZRTRay& ray, float* enter, float* exit, int* exitFace = nullptr) const;

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;

private:
    static void ExtendAxis(float value, float* low, float* high) {
        if (value < *low) {
            *low = value;
        } else if (value > *high) {
            *high = value;
        }
    }
};

// The unit normal of a box face.
CZVector3 ZGetBoxFaceNormal(int face);
// The face that has nearly this unit normal; 6 when none has.
int ZFindBoxFace(const CZVector3& normal);

// A planar quadrilateral, such as a face of an object, for snapping and alignment.
#pragma once

#include "core/orientation.h"
#include "core/plane_and_lines.h"
#include "core/vectors.h"

struct CZQuad3D {
    CZPlane plane;
    // In order around the quad.
    CZVector3 corners[4];
    CZVector3 centre;

    // False when the corners define no normal; the plane then faces +z.
    bool Set(const CZVector3& c0, const CZVector3& c1, const CZVector3& c2, const CZVector3& c3);

    // The point must be in the quad's plane.
    bool Contains(const CZVector3& point) const;
    float DistanceSquared(const CZVector3& point) const;
    // Returns the same squared distance.
    float ClosestPoint(const CZVector3& point, CZVector3* closest) const;
    // The squared distance between two quads, measured from the closest corner of either. Optionally returns
    // that corner, and the point closest to it on the other quad.
    float QuadDistanceSquared(const CZQuad3D& other, CZVector3* corner = nullptr,
                              CZVector3* point = nullptr) const;
};

// The orientation whose Z axis is the quad's normal and whose X axis runs along its first edge.
CZOrientation ZOrientationFromNormalAndEdge(const CZQuad3D& quad);

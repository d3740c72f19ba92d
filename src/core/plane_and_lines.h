// Planes, bounding spheres, segments and infinite lines, for bounding and distance queries.
#pragma once

#include "core/vectors.h"

// The points p with normal . p + d = 0. The operations expect a unit normal.
struct CZPlane {
    CZVector3 normal;
    float d = 0;

    void SetFromPointNormal(const CZVector3& p, const CZVector3& n, bool normalize = false) {
        normal = n;
        if (normalize) normal.Normalize();
        d = -normal.Dot(p);
    }

    CZVector3 ProjectPoint(const CZVector3& p) const { return p - normal * (normal.Dot(p) + d); }
    CZVector3 ProjectDirection(const CZVector3& v) const { return v - normal * normal.Dot(v); }
    CZVector3 GetPointNearestOrigin() const { return normal * -d; }

    // Intersects the line through p in direction v with the plane; false when they are parallel.
    bool IntersectLine(const CZVector3& p, const CZVector3& v, CZVector3* hit) const;
    // The same for a ray. False unless it runs towards the plane, from either side. The angle is the
    // elevation of the ray's origin above the plane, seen from the hit.
    bool IntersectRayTowards(const CZVector3& origin, const CZVector3& v, CZVector3* hit,
                             float* angle = nullptr) const;
};

struct CZBoundingSphere {
    CZVector3 centre;
    float radius = 0;
    float radiusSquared = 0;

    void Set(const CZVector3& newCentre, float newRadius) {
        centre = newCentre;
        radius = newRadius;
        radiusSquared = newRadius * newRadius;
    }
    void Clear() { *this = {}; }

    // Whether the whole line through the origin along a unit direction passes within the radius.
    bool IntersectsRayLine(const CZVector3& origin, const CZVector3& direction) const;

    // Centre and radius.
    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
};

class CZSegment {
public:
    CZSegment() = default;
    CZSegment(const CZVector3& p0, const CZVector3& p1) { Set(p0, p1); }

    void Set(const CZVector3& p0, const CZVector3& p1);
    void SetXYZ(float x0, float y0, float z0, float x1, float y1, float z1) {
        Set({x0, y0, z0}, {x1, y1, z1});
    }

    const CZVector3& GetP0() const { return m_p0; }
    const CZVector3& GetP1() const { return m_p1; }
    const CZVector3& GetDirection() const { return m_direction; }
    const CZVector3& GetMidpoint() const { return m_midpoint; }
    float GetLengthSquared() const { return m_lengthSquared; }

    virtual float DistanceSquared(const CZVector3& point) const;
    // Returns the squared distance. The parameter is 0 at the first end and 1 at the second.
    virtual float ClosestPointParam(const CZVector3& point, float* t, CZVector3* closest) const;
    // The closest point of the segment, even when called on a CZLine.
    virtual CZVector3 ClosestPoint(const CZVector3& point) const;

protected:
    CZVector3 m_p0;
    CZVector3 m_p1;
    CZVector3 m_direction;
    CZVector3 m_midpoint;
    float m_lengthSquared = 0;
};

// The infinite line through the two points: its parameter isn't limited to the segment.
class CZLine : public CZSegment {
public:
    using CZSegment::CZSegment;

    float DistanceSquared(const CZVector3& point) const override;
    float ClosestPointParam(const CZVector3& point, float* t, CZVector3* closest) const override;
};

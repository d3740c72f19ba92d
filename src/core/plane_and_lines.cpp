/*
 * Intersects lines and rays with planes, tests lines against spheres, and measures distances from
 * points to segments and lines. CZSegment::Set computes the direction and squared length once, and
 * the distance functions rely on them. Segments limit t to the range 0 to 1, lines don't.
 */
#include "core/plane_and_lines.h"

#include "core/persist_context.h"

bool CZPlane::IntersectLine(const CZVector3& p, const CZVector3& v, CZVector3* hit) const {
    // Points x of the plane satisfy normal.x + d = 0; putting in p + v * t gives t. For normal
    // (0,0,1), d = -2, p = 0 and v = (0,0,4), t = 0.5 and the hit is at z = 2. A negative t counts
    // too, so the hit can lie behind p.
    float slope = normal.Dot(v);
    if (slope == 0) return false;
    *hit = p + v * (-(normal.Dot(p) + d) / slope);
    return true;
}

bool CZPlane::IntersectRayTowards(const CZVector3& origin, const CZVector3& v, CZVector3* hit,
                                  float* angle) const {
    float height = normal.Dot(origin - GetPointNearestOrigin());
    float slope = normal.Dot(v);
    // An origin in the plane counts as moving towards it in either direction. A slope of 0 never
    // does, so IntersectLine below can't fail.
    bool towards = (height >= 0 && slope < 0) || (height <= 0 && slope > 0);
    if (!towards) {
        if (angle) *angle = 0;
        return false;
    }
    IntersectLine(origin, v, hit);
    if (angle) {
        CZVector3 back = origin - *hit;
        *angle = ZVectorAngle(back, ProjectDirection(back));
    }
    return true;
}

bool CZBoundingSphere::IntersectsRayLine(const CZVector3& origin, const CZVector3& direction) const {
    CZVector3 toCentre = centre - origin;
    float along = direction.Dot(toCentre);
    // By Pythagoras, the right side is the squared distance of the centre from the line, provided
    // the direction has length 1. For toCentre (3,4,0) and direction (1,0,0) it is 25 - 9 = 16, so
    // a radius of 4 just touches. A sphere behind the origin counts as well.
    return radiusSquared >= toCentre.LengthSquared() - along * along;
}

int CZBoundingSphere::Read(CZIStream& stream) {
    int status = centre.Read(stream);
    if (!ZFailed(status)) status = stream.ReadFloat(&radius);
    // The square isn't stored in the stream, so it must be renewed whenever the radius changes.
    radiusSquared = radius * radius;
    return status;
}

int CZBoundingSphere::Write(CZOStream& stream) const {
    int status = centre.Write(stream);
    return ZFailed(status) ? status : stream.WriteFloat(radius);
}

void CZSegment::Set(const CZVector3& p0, const CZVector3& p1) {
    m_p0 = p0;
    m_p1 = p1;
    m_direction = p1 - p0;
    m_midpoint = (p0 + p1) * 0.5f;
    m_lengthSquared = m_direction.LengthSquared();
}

float CZSegment::DistanceSquared(const CZVector3& point) const {
    float t;
    CZVector3 closest;
    return CZSegment::ClosestPointParam(point, &t, &closest);
}

float CZSegment::ClosestPointParam(const CZVector3& point, float* t, CZVector3* closest) const {
    // This is t times the squared length, so the ends are found without dividing. A segment of
    // length 0 gives 0 and takes the first branch, which avoids a division by zero.
    float along = m_direction.Dot(point - m_p0);
    if (along <= 0) {
        *t = 0;
        *closest = m_p0;
    } else if (along >= m_lengthSquared) {
        *t = 1;
        *closest = m_p1;
    } else {
        *t = along / m_lengthSquared;
        *closest = m_p0 + m_direction * *t;
    }
    return (point - *closest).LengthSquared();
}

CZVector3 CZSegment::ClosestPoint(const CZVector3& point) const {
    float t;
    CZVector3 closest;
    CZSegment::ClosestPointParam(point, &t, &closest);
    return closest;
}

float CZLine::DistanceSquared(const CZVector3& point) const {
    CZVector3 offset = point - m_p0;
    if (m_lengthSquared == 0) return offset.LengthSquared();
    offset.PreCross(m_direction);
    // The squared cross product is the squared distance times the squared length of the direction.
    return offset.LengthSquared() / m_lengthSquared;
}

float CZLine::ClosestPointParam(const CZVector3& point, float* t, CZVector3* closest) const {
    *t = m_lengthSquared == 0 ? 0 : m_direction.Dot(point - m_p0) / m_lengthSquared;
    *closest = m_p0 + m_direction * *t;
    return (point - *closest).LengthSquared();
}

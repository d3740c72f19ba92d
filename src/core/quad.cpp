/*
 * Builds a quad's plane from its corners and answers containment and distance queries by
 * projecting points onto that plane. A projection inside the quad is the closest point; otherwise
 * the edges are searched. Set has to run first, because the queries rely on the plane matching the
 * corners.
 */
#include "core/quad.h"

#include <cfloat>

#include "core/polygon_math.h"

namespace {

// The nearest point on the quad's edges; returns its squared distance.
float ClosestPointOnEdges(const CZQuad3D& quad, const CZVector3& point, CZVector3* closest) {
    float best = FLT_MAX;
    for (int i = 0; i < 4; i++) {
        CZSegment edge(quad.corners[i], quad.corners[(i + 1) % 4]);
        float t;
        CZVector3 candidate;
        float distance = edge.ClosestPointParam(point, &t, &candidate);
        // On a tie the earlier edge wins.
        if (distance < best) {
            best = distance;
            *closest = candidate;
        }
    }
    return best;
}

}  // namespace

bool CZQuad3D::Set(const CZVector3& c0, const CZVector3& c1, const CZVector3& c2, const CZVector3& c3) {
    corners[0] = c0;
    corners[1] = c1;
    corners[2] = c2;
    corners[3] = c3;
    centre = (c0 + c1 + c2 + c3) * 0.25f;
    CZVector3 normal;
    bool defined = ZPolygonNormal(4, corners, &normal);
    plane.SetFromPointNormal(c0, normal);
    return defined;
}

bool CZQuad3D::Contains(const CZVector3& point) const {
    float weights[2];
    // The quad is split along the diagonal from corner 0 to corner 2, and points on that diagonal
    // belong to both triangles.
    return ZPointInTriangle3D(point, corners[0], corners[1], corners[2], plane.normal, weights) ||
           ZPointInTriangle3D(point, corners[0], corners[2], corners[3], plane.normal, weights);
}

float CZQuad3D::DistanceSquared(const CZVector3& point) const {
    CZVector3 closest;
    return ClosestPoint(point, &closest);
}

float CZQuad3D::ClosestPoint(const CZVector3& point, CZVector3* closest) const {
    CZVector3 projected = plane.ProjectPoint(point);
    *closest = projected;
    // Searching from the projection finds the right edge point, because the height above the plane
    // adds the same amount to the squared distance of every point in it.
    if (!Contains(projected)) ClosestPointOnEdges(*this, projected, closest);
    return (point - *closest).LengthSquared();
}

float CZQuad3D::QuadDistanceSquared(const CZQuad3D& other, CZVector3* corner, CZVector3* point) const {
    const CZQuad3D* quads[2] = {this, &other};
    CZVector3 bestCorner, bestPoint;

    // Find the shortest distance from a corner straight down to the face of the other quad.
    float best = FLT_MAX;
    for (int i = 0; i < 2; i++) {
        const CZQuad3D& face = *quads[1 - i];
        for (const CZVector3& candidate : quads[i]->corners) {
            CZVector3 projected = face.plane.ProjectPoint(candidate);
            float distance = (candidate - projected).LengthSquared();
            // The containment test is the costlier one, so it runs only for a corner that would
            // improve the result.
            if (distance < best && face.Contains(projected)) {
                best = distance;
                bestCorner = candidate;
                bestPoint = projected;
            }
        }
    }

    // If no corner is above a face, take the one closest to an edge, projected onto the face's plane.
    if (best == FLT_MAX) {
        for (int i = 0; i < 2; i++) {
            const CZQuad3D& face = *quads[1 - i];
            for (const CZVector3& candidate : quads[i]->corners) {
                CZVector3 closest;
                // This distance lies within the face's plane and leaves out the corner's height
                // above it.
                float distance = ClosestPointOnEdges(face, face.plane.ProjectPoint(candidate), &closest);
                if (distance < best) {
                    best = distance;
                    bestCorner = candidate;
                    bestPoint = closest;
                }
            }
        }
    }

    if (corner) *corner = bestCorner;
    if (point) *point = bestPoint;
    // Measured anew, because the second search ranks corners without their height: a corner 4
    // beside the edge and 3 above the plane is ranked by 16 but returns 25.
    return (bestCorner - bestPoint).LengthSquared();
}

CZOrientation ZOrientationFromNormalAndEdge(const CZQuad3D& quad) {
    const CZVector3& normal = quad.plane.normal;
    CZVector3 edge = quad.corners[1] - quad.corners[0];
    // If the first two corners coincide, the edge to the last corner gives the X axis instead. If
    // that is zero too, the result depends on the normal alone.
    if (edge.IsZero()) edge = quad.corners[3] - quad.corners[0];
    if (edge.IsZero()) return CZOrientation::Between({0, 0, 1}, normal);
    edge.Normalize();
    CZVector3 across;
    // This order makes the axes right-handed: the normal (0, 0, 1) and the edge (1, 0, 0) give (0,
    // 1, 0).
    across.SetCross(normal, edge);
    return CZOrientation::FromAxes(edge, across, normal);
}

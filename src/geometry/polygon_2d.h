// Points, segments and polygons in the plane, and triangles in space, for ear clipping, mesh queries, the ray
// tracer, sweeps and the interaction tools.
//
// A polygon is a closed array of points, of which only x and y are used. Each edge has the index of the point
// where it starts; the last one ends at the first point.
#pragma once

#include "core/vectors.h"

struct CZRTPixelHit;
struct CZRTRay;

// 1 when a, b and c run clockwise, -1 when they run counter-clockwise, 0 when they are in line.
int ZOrientation2D(const CZVector2& a, const CZVector2& b, const CZVector2& c);

// Whether a corner is reflex or straight, given the corner, its neighbours and the direction of the polygon.
bool ZCornerTest(const CZVector2& corner, const CZVector2& previous, const CZVector2& next, bool clockwise);

// Whether the corner (given by its index and those of its neighbours) can be cut off: it is convex, and no
// reflex corner lies in its triangle.
bool ZIsEar(const CZVector2* points, int corner, int previous, int next, const int* reflexCorners,
            int reflexCount, bool clockwise);

// Projects a polygon along a normal, and finds out whether the result runs clockwise.
void ZProjectPolygonTo2D(int count, const CZVector3* points, const CZVector3& normal, CZVector2* projected,
                         bool* clockwise);

void ZPointsCentroid(int count, const CZVector3* points, CZVector3* centroid);
void ZReversePointOrder(CZVector3* points, int count);

// True when four times the signed area is at least the square of the size.
bool ZIsPolygonCounterClockwise(const CZVector3* points, int count, float size);

// The normal at corner i; false when there is none.
bool ZComputePolygonCornerNormal(const CZVector3* points, int count, int corner, CZVector3* normal);

enum EZPointInPolygon : int {
    kZPointInside = 0,
    kZPointOutside = 1,
    kZPointOnBorder = 2,
    kZPointNoPolygon = 3,
};
int ZClassifyPointInPolygon(const CZVector3& point, const CZVector3* polygon, int count);

// Intersects the line point + t direction with the line a + s (b - a); s is from 0 to 1 for a crossing
// between a and b. Returns 0 when they don't meet, 2 when they are collinear and the segment from a to b is
// ahead of the point or contains it, otherwise 1.
int ZIntersectLines2D(const CZVector3& point, const CZVector3& direction, const CZVector3& a,
                      const CZVector3& b, float* t, float* s);

// Parameters on both segments of a crossing.
struct CZSegmentCrossing {
    float onFirst = 0;
    float onSecond = 0;
};

// Returns 0, 1, or 2 for the two ends of an overlap. Parallel segments only count if overlaps are allowed.
int ZIntersectSegments2D(const CZVector3& p0, const CZVector3& p1, const CZVector3& q0, const CZVector3& q1,
                         bool allowOverlap, CZSegmentCrossing crossings[2]);

// Counts the crossings of a segment with the polygon's edges, and finds the one nearest to the start. Without
// endsCount, crossings at the ends of the segment are ignored.
bool ZIntersectSegmentWithPolygon(const CZVector3& start, const CZVector3& end, const CZVector3* polygon,
                                  int count, bool stopAtFirst, bool endsCount, CZVector3* hit, int* hitCount);

bool ZPolygonsIntersect(const CZVector3* a, int countA, const CZVector3* b, int countB);

// The edge that the line point + t direction crosses nearest to the point, a crossing within an edge
// before one outside it. Returns t; the edge is -1 without a crossing. The second form prefers crossings
// ahead of the point.
float ZFindPolygonEdgeHit(const CZVector3& point, const CZVector3& direction, const CZVector3* polygon,
                          int count, int* edge, float* edgeParameter);
float ZFindPolygonEdgeHitAhead(const CZVector3& point, const CZVector3& direction, const CZVector3* polygon,
                               int count, int* edge, float* edgeParameter);

// True when the direction points into the angle swept counter-clockwise from the edge towards the next
// point to the edge towards the previous one, or along its border.
bool ZIsDirectionInPolygonCorner(const CZVector3* polygon, int count, int corner, const CZVector3& direction);

// The nearest point of the polygon's edges; the point itself when there are none.
void ZNearestPointOnPolygon(const CZVector3& point, const CZVector3* polygon, int count, CZVector3* nearest);

// The nearest point of a triangle as the weights of its corners; returns the distance, or its square.
float ZNearestPointOnTriangle(const CZVector3& point, const CZVector3& a, const CZVector3& b,
                              const CZVector3& c, const CZVector3& normal, float weights[3]);
float ZNearestPointOnTriangleSquared(const CZVector3& point, const CZVector3& a, const CZVector3& b,
                                     const CZVector3& c, const CZVector3& normal, float weights[3]);

// A ray is parallel to a triangle if their determinant is smaller than this, for a direction of length 1.
// Meshes may have millions of triangles within one unit, so it is close to 0.
constexpr float kZLeastDeterminant = 1e-15f;

// A hit must be beyond the ray's near limit and closer than the best hit so far. With a hit record it becomes
// the new best, and the weights of b and c are stored. Both sides of the triangle can be hit.
bool ZIntersectRayTriangle(CZRTRay* ray, const CZVector3& a, const CZVector3& b, const CZVector3& c,
                           CZRTPixelHit* hit);

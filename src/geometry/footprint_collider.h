// Pushes a polygon in the plane out of another one, or back into it.
//
// Both polygons are given in a common frame, of which only x and y are used, and run counter-clockwise. A
// collider keeps its buffers between calls, so using one for many calls saves allocations.
#pragma once

#include <vector>

#include "core/vectors.h"

class CZFootprintCollider {
public:
    // Whether the moving polygon has to end up inside the obstacle instead of outside.
    void SetInsideMode(bool inside) { m_inside = inside; }

    // Computes the push that frees the moving polygon. size is that of its object: when the polygon is
    // entirely on the wrong side, it is pushed a thousandth of the size beyond the border.
    void ComputePushOut(const CZVector3* moving, int movingCount, float size, const CZVector3* obstacle,
                        int obstacleCount, CZVector3* push);

private:
    struct Polygon {
        std::vector<CZVector3> points;
        std::vector<char> wrong;         // whether the point is on the wrong side
        std::vector<CZVector3> anchors;  // of each edge: where it leaves the wrong side

        int GetCount() const { return int(points.size()); }
        void Classify(int wrongClass, const Polygon& other);
        bool FindWayOut(int vertex, CZVector3* direction) const;
    };

    bool Pass(float size, CZVector3* push);
    CZVector3 FindWayForVertex(int vertex) const;
    CZVector3 FindWayForWhole(float size, float* squared) const;
    CZVector3 FindWayForCorner(int corner) const;

    bool m_inside = false;
    Polygon m_moving;
    Polygon m_obstacle;
};

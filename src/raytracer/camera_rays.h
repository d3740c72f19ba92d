// The rays that a camera sends through the pixels of a picture.
//
// Places in the picture are given as shares of its width and height, from the lower left corner.
#pragma once

#include "core/hit_differentials.h"
#include "core/matrix4.h"
#include "core/rt_ray.h"
#include "core/vectors.h"

class CZCamera;

class CZRTCameraRays {
public:
    // Takes over how the camera looks at a picture of this size. A panoramic picture shows all directions.
    void Setup(CZCamera* camera, int width, int height, bool panoramic);

    // A ray of unit length without limits, that sees front faces only.
    void MakeRay(float u, float v, CZRTRay* ray) const;
    // The rays through the next pixels to the right and above.
    void MakeNeighbours(float u, float v, CZOffsetRay rays[2]) const;

private:
    CZOffsetRay GetLine(float u, float v) const;

    CZVector3 m_eye;
    CZVector3 m_corner;  // on the near plane, lower left
    CZVector3 m_right;   // to its other corners
    CZVector3 m_up;
    CZVector3 m_forward;
    bool m_parallel = false;
    bool m_panoramic = false;
    CZMatrix4 m_pose;
    float m_pixelWidth = 1;  // as a share of the picture
    float m_pixelHeight = 1;
};

// The rays that a camera sends through the pixels of a picture.
//
// Positions are fractions of the picture's width and height, from the lower left corner.
#pragma once

#include "core/hit_differentials.h"
#include "core/matrix4.h"
#include "core/rt_ray.h"
#include "core/vectors.h"

class CZCamera;

class CZRTCameraRays {
public:
    // Sets up the rays for a picture of this size. A panoramic picture shows all directions.
    void Setup(CZCamera* camera, int width, int height, bool panoramic);

    // Makes a ray with a direction of length 1 and unlimited reach, which only hits front faces.
    void MakeRay(float u, float v, CZRTRay* ray) const;
    // Makes the rays through the next pixels to the right and above.
    void MakeNeighbours(float u, float v, CZOffsetRay rays[2]) const;

private:
    CZOffsetRay GetLine(float u, float v) const;

    CZVector3 m_eye;
    CZVector3 m_corner;  // from the eye to the near plane, at position (0, 0)
    CZVector3 m_right;   // from there to position (1, 0)
    CZVector3 m_up;      // and to position (0, 1)
    CZVector3 m_forward;
    bool m_parallel = false;
    bool m_panoramic = false;
    CZMatrix4 m_pose;
    float m_pixelWidth = 1;  // as a fraction of the picture's
    float m_pixelHeight = 1;
};

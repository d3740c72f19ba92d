#include "raytracer/camera_rays.h"

#include <cfloat>
#include <cmath>

#include "core/rect.h"
#include "core/scalar.h"
#include "scene/camera.h"
#include "scene/full_ks.h"

void CZRTCameraRays::Setup(CZCamera* camera, int width, int height, bool panoramic) {
    const CZRect viewport(0, 0, width, height);
    CZVector3 right, up, back;
    camera->GetViewAxes(&right, &up, &back);
    m_eye = camera->GetKS()->GetPosition();
    m_pose = camera->GetKS()->GetMatrix();
    m_forward = -back;
    m_parallel = camera->IsOrthographic();
    m_panoramic = panoramic;
    m_pixelWidth = 1.0f / float(width);
    m_pixelHeight = 1.0f / float(height);

    // The near plane can be so close to a camera far from the origin that the difference of two world
    // positions would be rounded away. So its points are relative to the camera.
    camera->GetInverseViewProjection(viewport);  // updates the projection
    const CZMatrix4& inverse = camera->GetInverseProjection(&viewport);
    const CZMatrix4 toWorld = camera->GetCameraMatrix();
    const auto getPoint = [&](float x, float y) {
        CZVector3 point;
        ZUnprojectScreenPoint(x, y, viewport, inverse, &point);
        point.TransformDirection(toWorld);
        return point;
    };
    // Positions run from the picture's lower left corner to one pixel before the upper right one.
    m_corner = getPoint(0, float(height - 1));
    m_right = getPoint(float(width - 1), float(height - 1)) - m_corner;
    m_up = getPoint(0, 0) - m_corner;
}

CZOffsetRay CZRTCameraRays::GetLine(float u, float v) const {
    if (m_panoramic) {
        const float theta = kZPi * v - kZPi / 2, phi = kZTwoPi * u;
        CZVector3 direction(-std::sin(phi) * std::cos(theta), std::sin(theta),
                            std::cos(phi) * std::cos(theta));
        direction.TransformDirection(m_pose);
        return {m_eye, direction};
    }
    const CZVector3 point = m_corner + m_right * u + m_up * v;
    return m_parallel ? CZOffsetRay{m_eye + point, m_forward} : CZOffsetRay{m_eye, point};
}

void CZRTCameraRays::MakeRay(float u, float v, CZRTRay* ray) const {
    const CZOffsetRay line = GetLine(u, v);
    const float length = line.direction.Length();
    ray->Aim(line.point, length > 0 ? line.direction * (1 / length) : m_forward);
    ray->nearLimit = 0;
    ray->farLimit = ray->hitDistance = FLT_MAX;
    ray->sideMode = kZSideFront;
}

void CZRTCameraRays::MakeNeighbours(float u, float v, CZOffsetRay rays[2]) const {
    rays[0] = GetLine(u + m_pixelWidth, v);
    rays[1] = GetLine(u, v + m_pixelHeight);
}

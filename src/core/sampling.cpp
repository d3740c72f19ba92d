#include "core/sampling.h"

namespace {

// The unit vector at a height above the XY plane, turned about Z by a fraction of a circle.
CZVector3 AtHeight(float z, float turn) {
    float r = std::sqrt(std::max(0.0f, 1 - z * z));
    float phi = kZTwoPi * turn;
    return {std::cos(phi) * r, std::sin(phi) * r, z};
}

}  // namespace

CZVector3 ZSampleCone(float u, float v, float cosHalfAngle) {
    return AtHeight((1 - u) * cosHalfAngle + u, v);
}

CZVector3 ZSampleConeSquared(float u, float v, float cosHalfAngle) {
    return AtHeight(1 - u * u + u * u * cosHalfAngle, v);
}

CZVector3 ZSampleHemisphere(float u, float v) {
    return AtHeight(u, v);
}

CZVector3 ZSampleSphere(float u, float v) {
    return AtHeight(1 - 2 * u, v);
}

CZVector3 ZSampleHemisphereCosine(float u, float v) {
    CZVector2 p = ZSampleDisk(u, v);
    return {p.x, p.y, std::sqrt(std::max(0.0f, 1 - p.x * p.x - p.y * p.y))};
}

CZVector2 ZSampleDisk(float u, float v) {
    return ZSampleDiskLinear(std::sqrt(u), v);
}

CZVector2 ZSampleDiskLinear(float u, float v) {
    float phi = kZTwoPi * v;
    return {std::cos(phi) * u, std::sin(phi) * u};
}

// The records that every ray query of the ray tracer reads and writes.
#pragma once

#include <cfloat>
#include <cmath>
#include <cstdint>

#include "core/vectors.h"

// Which sides of single-sided meshes a ray hits.
enum EZRTSideMode : int { kZSideBoth = 1, kZSideFront = 2, kZSideBack = 3 };

enum EZRTRayFlag : uint8_t {
    kZRayWantsReflection = 1 << 1,
    kZRayWantsTransmission = 1 << 2,
    kZRayIsReflection = 1 << 5,
    kZRayUnboundedReflection = 1 << 7,
};

struct CZRTRay {
    CZVector3 origin;
    CZVector3 direction;
    // 1 / each component; infinite for a component of 0.
    CZVector3 inverseDirection;
    float length = 0;

    // Hits at or below the near limit are ignored; the far limit ends the segment.
    float nearLimit = 0;
    float farLimit = FLT_MAX;
    // The distance of the closest hit so far. Only closer triangles count, and lower it.
    float hitDistance = FLT_MAX;

    // The object and the triangle where the ray starts, which it must not hit again; -1 for none.
    int originObject = -1;
    int originPrimitive = -1;
    int sideMode = kZSideBoth;

    // The sample's light so far, and the factors for the light of its secondary rays; not limited to 1.
    CZVector3 color;
    CZVector3 transmissionColor;
    CZVector3 reflectionColor;
    // Beyond this distance a reflection fades into the light cache.
    float reflectionDistance = 1e15f;
    float weight = 1;
    uint8_t flags = 0;
    int samplerIndex = 0;
    int parentIndex = 0;
    float lightFactor = 1;
    float occlusion = 0;
    float reflectionWeight = 0;

    // Points the ray along a direction of any length, and resets it.
    void Aim(const CZVector3& newOrigin, const CZVector3& newDirection) {
        origin = newOrigin;
        direction = newDirection;
        length = direction.Length();
        inverseDirection = {1 / direction.x, 1 / direction.y, 1 / direction.z};
        Reset();
    }

    // Resets everything except the origin, direction, limits, hit distance, side mode and light factor.
    void Reset() {
        originObject = originPrimitive = -1;
        color = transmissionColor = reflectionColor = {};
        reflectionDistance = 1e15f;
        weight = 1;
        flags = 0;
        samplerIndex = parentIndex = 0;
        occlusion = reflectionWeight = 0;
    }
};

// Bits 0 to 28 of a pixel's flags tell which lights reach the point.
enum EZRTPixelFlag : uint32_t {
    kZPixelLightBits = (1u << 29) - 1,
    kZPixelSingleSided = 1u << 29,
};

// The hit of one sample. Indices are -1 for none.
struct CZRTPixelHit {
    int shape = -1;
    int primitive = -1;
    // Barycentric coordinates in the triangle.
    float u = 0;
    float v = 0;
    uint32_t flags = 0;
    // The first hits of the sample's secondary rays.
    int reflectionShape = -1;
    int transmissionShape = -1;
    // The pixel or parent sample that the record belongs to.
    int pixelKey = 0;

    // Stores the triangle of a hit, and clears the hits of earlier secondary rays. The caller stores the
    // shape.
    void SetPrimitive(int triangle) {
        primitive = triangle;
        shape &= 0x7FFFFFFF;
        reflectionShape = transmissionShape = -1;
    }
};

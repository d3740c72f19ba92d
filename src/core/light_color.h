// Colours as light. The channels are linear red, green and blue, and aren't limited to 1.
#pragma once

#include "core/vectors.h"

constexpr float ZGetLuminance(const CZVector3& color) {
    return 0.212671f * color.x + 0.71516f * color.y + 0.072169f * color.z;
}

constexpr float ZGetMean(const CZVector3& color) {
    return (color.x + color.y + color.z) * (1 / 3.0f);
}

// The reflectance for a surface colour. No surface is completely black or reflects all light.
constexpr float ZGetAlbedo(float channel) {
    return channel * 0.869f + 0.031f;
}
constexpr CZVector3 ZGetAlbedo(const CZVector3& color) {
    return {ZGetAlbedo(color.x), ZGetAlbedo(color.y), ZGetAlbedo(color.z)};
}

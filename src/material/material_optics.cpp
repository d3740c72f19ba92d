/*
 * Converts roughness to a highlight exponent, stored divided by 128, and back, by way of the angle
 * at which the highlight falls to 1/e. Two more functions split a colour into a reflected and an
 * emitted part by its luminosity, and rebuild it from these parts. No state is kept between calls.
 */
#include "material/material_optics.h"

#include <algorithm>
#include <cmath>

#include "core/color.h"

namespace {

constexpr float kHalfPi = 1.5707964f;

// Keeps the highlights of the smoothest surfaces from shrinking to a point.
constexpr double kSpread = 1.06;

}  // namespace

float ZShininessFromRoughness(float roughness) {
    const double smooth = 1 - std::clamp(roughness, 0.0f, 1.0f);
    // Roughness 0.5 gives a cosine of about 0.675 and a shininess of about 0.02. At roughness 1,
    // the clamp removes a tiny negative cosine, which would have no logarithm.
    const double cosine = std::clamp(std::cos((1 - smooth * 0.9433963) * kHalfPi), 0.0, 1.0);
    return float(std::clamp(-1 / (std::log(cosine) * 128), 0.0, 1.0));
}

float ZRoughnessFromShininess(float shininess) {
    if (!(shininess > 0)) return 1;
    const double exponent = 128 * double(std::min(shininess, 1.0f));
    const double angle = std::min(std::acos(std::exp(-1 / exponent)) / kHalfPi, 1.0);
    // Shininess 1 gives about 0.024, not 0.
    return float(std::clamp(1 - (1 - angle) * kSpread, 0.0, 1.0));
}

void ZDeriveLightingColors(const CZColor& color, float luminosity, float shininess, CZColor* ambient,
                           CZColor* diffuse, CZColor* specular, CZColor* emissive) {
    ZClampFloat(&luminosity, 0, 1);
    ambient->SetScaled(color, 1 - luminosity);
    diffuse->SetScaled(color, 1 - luminosity);
    *specular = {shininess, shininess, shininess, 1};
    emissive->SetScaled(color, luminosity);
}

void ZColorFromGLColors(const CZColor& diffuse, const CZColor& emissive, CZColor* color, float* luminosity) {
    float d = diffuse.r, e = emissive.r;
    for (int channel = 1; channel < 3; ++channel) {
        if (diffuse[channel] <= d && emissive[channel] <= e) continue;
        d = diffuse[channel];
        e = emissive[channel];
    }

    // Recover the colour from the one that contains more of it.
    const float sum = d + e;
    *luminosity = sum < 0.0001f ? 0 : e / sum;
    // Dividing by the larger share keeps the factor at 2 or less. Diffuse 0.6 and emissive 0.2
    // give luminosity 0.25 and colour 0.8.
    if (*luminosity < 0.5f)
        color->SetScaled(diffuse, 1 / (1 - *luminosity));
    else
        color->SetScaled(emissive, 1 / *luminosity);
}

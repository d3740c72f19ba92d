// Gradient noise for procedural textures: smooth, about [-1, 1], 0 at every whole coordinate, and
// repeating every 256 units.
#pragma once

float ZNoise2(float x, float y);
float ZNoise3(float x, float y, float z);

// Octaves of noise, each of twice the frequency and half the strength of the one before; turbulence
// sums their magnitudes.
float ZFractalNoise2(float x, float y, unsigned octaves);
float ZFractalNoise3(float x, float y, float z, unsigned octaves);
float ZTurbulence2(float x, float y, unsigned octaves);
float ZTurbulence3(float x, float y, float z, unsigned octaves);

// The parts of the noise: the curve between two cells, interpolation along it, and the gradient for a hash at
// an offset from its corner.
constexpr float ZNoiseFade(float t) {
    return (3 - 2 * t) * t * t;
}
constexpr float ZNoiseLerp(float t, float a, float b) {
    return a + (b - a) * t;
}
constexpr float ZNoiseGrad2(int hash, float dx, float dy) {
    return (hash & 1 ? -dx : dx) + (hash & 2 ? -dy : dy);
}
constexpr float ZNoiseGrad3(int hash, float dx, float dy, float dz) {
    int k = hash & 15;
    float a = k < 8 ? dx : dy;
    float b = k < 4 ? dy : k == 12 || k == 14 ? dx : dz;
    return (k & 1 ? -a : a) + (k & 2 ? -b : b);
}

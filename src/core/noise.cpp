/*
 * Computes gradient noise by blending the gradients at the corners of the cell that holds a point.
 * Cell splits each coordinate, chained Hash lookups pick a gradient for every corner, and the fade
 * curve weights the blend one axis at a time. The octave functions pass this noise to SumOctaves
 * as a lambda. Nothing keeps state, so equal input gives equal output.
 */
#include "core/noise.h"

#include <cmath>
#include <cstdint>

namespace {

// A permutation of 0 to 255; patterns depend on it. Indices wrap.
constexpr uint8_t kPermutation[256] = {
    127, 229, 100, 135, 118, 91,  29,  228, 162, 203, 94,  183, 104, 108, 171, 187, 28,  142, 15,  126,
    146, 167, 83,  181, 41,  129, 53,  125, 70,  210, 209, 96,  223, 66,  85,  39,  192, 245, 179, 211,
    43,  90,  233, 163, 158, 13,  89,  42,  215, 141, 12,  113, 21,  238, 19,  170, 201, 231, 97,  20,
    226, 237, 18,  102, 157, 17,  174, 63,  34,  117, 110, 76,  185, 40,  235, 205, 14,  153, 32,  38,
    1,   60,  212, 10,  9,   4,   33,  86,  164, 23,  193, 107, 220, 218, 30,  156, 79,  144, 45,  149,
    82,  72,  224, 200, 232, 239, 48,  169, 55,  67,  188, 131, 214, 49,  64,  190, 57,  219, 74,  234,
    69,  250, 159, 249, 154, 120, 111, 115, 240, 52,  227, 165, 178, 73,  87,  255, 123, 194, 95,  198,
    168, 197, 54,  3,   221, 182, 147, 46,  254, 81,  11,  244, 246, 133, 99,  173, 143, 44,  27,  139,
    202, 22,  101, 150, 98,  47,  191, 109, 65,  130, 8,   176, 106, 180, 136, 160, 75,  80,  51,  138,
    253, 137, 88,  248, 78,  172, 50,  25,  175, 152, 112, 216, 77,  124, 204, 184, 199, 92,  62,  151,
    247, 119, 59,  145, 222, 196, 114, 58,  186, 242, 2,   148, 243, 6,   5,   236, 84,  26,  161, 61,
    252, 195, 71,  121, 189, 0,   208, 251, 166, 116, 105, 225, 7,   132, 24,  56,  213, 103, 177, 128,
    122, 206, 134, 31,  68,  16,  207, 217, 230, 155, 36,  35,  241, 37,  93,  140,
};

// The mask lets callers pass sums such as Hash(a) + cz.index + 1, up to 511, without reducing them
// first.
int Hash(int index) {
    return kPermutation[index & 255];
}

// A coordinate, split into its cell and the position within it. Values slightly below a whole number, due to
// rounding, count as that number.
struct Cell {
    int index;
    float offset;
    float fade;

    explicit Cell(float x) {
        // This is a floor under the default rounding mode: -0.25 becomes -0.75, rounds to -1 and
        // leaves an offset of 0.75. With exactly 0.5, the 3 would become 2.5 and round to the even
        // 2. Only a double can hold the tiny difference.
        double whole = std::nearbyint(double(x) - 0.49999999999);
        // Converting a double outside the range of int is undefined, so huge values and NaN use
        // cell 0. The mask also wraps negative cells: -1 becomes 255.
        index = std::abs(whole) < 2147483648.0 ? int(whole) & 255 : 0;
        offset = x - float(whole);
        fade = ZNoiseFade(offset);
    }
};

// Sums octaves of a noise that is called with the frequency.
template <class TNoise>
float SumOctaves(unsigned octaves, TNoise noise) {
    // The sum isn't normalized: three octaves weigh 1 + 0.5 + 0.25 = 1.75 in total. Zero octaves
    // give 0.
    float sum = 0, frequency = 1, amplitude = 1;
    for (unsigned i = 0; i < octaves; i++) {
        sum += noise(frequency) * amplitude;
        frequency *= 2;
        amplitude *= 0.5f;
    }
    return sum;
}

}  // namespace

// a and b stand for the cell's two sides in x, and adding 1 to them steps to the far corner in y.
// A gradient is taken at the offset from its own corner, hence fx - 1 and fy - 1.
float ZNoise2(float x, float y) {
    Cell cx(x), cy(y);
    float fx = cx.offset, fy = cy.offset;
    int a = Hash(cx.index) + cy.index, b = Hash(cx.index + 1) + cy.index;
    float near = ZNoiseLerp(cx.fade, ZNoiseGrad2(Hash(a), fx, fy), ZNoiseGrad2(Hash(b), fx - 1, fy));
    float far =
        ZNoiseLerp(cx.fade, ZNoiseGrad2(Hash(a + 1), fx, fy - 1), ZNoiseGrad2(Hash(b + 1), fx - 1, fy - 1));
    return ZNoiseLerp(cy.fade, near, far);
}

// The same with one more lookup: in aa, ab, ba and bb the first letter is the side in x, the
// second the side in y.
float ZNoise3(float x, float y, float z) {
    Cell cx(x), cy(y), cz(z);
    float fx = cx.offset, fy = cy.offset;
    int a = Hash(cx.index) + cy.index, b = Hash(cx.index + 1) + cy.index;
    int aa = Hash(a) + cz.index, ab = Hash(a + 1) + cz.index;
    int ba = Hash(b) + cz.index, bb = Hash(b + 1) + cz.index;

    // The square of corners at the cell's near side (0), then at its far side (1).
    auto side = [&](int i) {
        float fz = cz.offset - i;
        float low = ZNoiseLerp(cx.fade, ZNoiseGrad3(Hash(aa + i), fx, fy, fz),
                               ZNoiseGrad3(Hash(ba + i), fx - 1, fy, fz));
        float high = ZNoiseLerp(cx.fade, ZNoiseGrad3(Hash(ab + i), fx, fy - 1, fz),
                                ZNoiseGrad3(Hash(bb + i), fx - 1, fy - 1, fz));
        return ZNoiseLerp(cy.fade, low, high);
    };
    return ZNoiseLerp(cz.fade, side(0), side(1));
}

float ZFractalNoise2(float x, float y, unsigned octaves) {
    // The frequencies are whole numbers, so the sum is still 0 at whole coordinates.
    return SumOctaves(octaves, [=](float f) { return ZNoise2(x * f, y * f); });
}

float ZFractalNoise3(float x, float y, float z, unsigned octaves) {
    return SumOctaves(octaves, [=](float f) { return ZNoise3(x * f, y * f, z * f); });
}

// The magnitude is taken per octave, before summing, so octaves can't cancel each other.
float ZTurbulence2(float x, float y, unsigned octaves) {
    return SumOctaves(octaves, [=](float f) { return std::abs(ZNoise2(x * f, y * f)); });
}

float ZTurbulence3(float x, float y, float z, unsigned octaves) {
    return SumOctaves(octaves, [=](float f) { return std::abs(ZNoise3(x * f, y * f, z * f)); });
}

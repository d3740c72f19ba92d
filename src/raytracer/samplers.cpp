/*
 * Produces evenly spread coordinates as radical inverses, with a prime base for each dimension.
 * The two sequences keep a point index and a dimension: Reset goes to the next point, and each
 * Next1D takes the next dimension. CZRTSampler computes no sequence, but shifts entries of a ready
 * table by an offset for its pixel, and turns to random numbers when the table ends.
 */
#include "raytracer/samplers.h"

#include <array>

#include "core/random.h"

namespace {

// Computed at compile time. Dividing by the primes up to the square root is enough, because a
// composite number has a prime factor no greater than that: 49 is rejected by 7.
constexpr std::array<int, kZHaltonPrimeCount> kPrimes = [] {
    std::array<int, kZHaltonPrimeCount> primes{};
    int count = 0;
    for (int candidate = 2; count < kZHaltonPrimeCount; candidate++) {
        bool isPrime = true;
        for (int i = 0; i < count && primes[i] * primes[i] <= candidate; i++)
            isPrime = isPrime && candidate % primes[i] != 0;
        if (isPrime) primes[count++] = candidate;
    }
    return primes;
}();
static_assert(kPrimes.back() == 1511);

// Adds an offset to a number from 0 to 1, wrapping around.
float Rotate(float value, float offset) {
    // The offset is below 1, so one subtraction suffices: 0.7 + 0.5 gives 0.2. A sum of exactly 1
    // stays 1.
    const float sum = value + offset;
    return sum > 1 ? sum - 1 : sum;
}

// The offset of a pixel in the shared table.
float GetPixelOffset(int x, int y, int64_t factorX, int64_t factorY) {
    // For pixel (1, 0) and a factorX of 131071, the remainder is 300 and the offset 300 / 521,
    // about 0.58. Pixel (0, 0) has offset 0. The products are 64 bits wide so that large
    // coordinates don't overflow.
    constexpr int kSteps = 521;
    return float(((y * factorY) ^ (x * factorX)) % kSteps) * (1 / float(kSteps));
}

}  // namespace

double ZRadicalInverse(int index, int base) {
    const double inverse = 1.0 / base;
    double sum = 0, scale = inverse;
    unsigned rest = unsigned(index);
    // Digits above the highest one are zero, but are rotated too, so continue to the limit of precision.
    for (unsigned position = 0;; position++) {
        // Index 0 in base 2 has the rotated digits 0, 1, 0, 1 and so on, which gives 1/4 + 1/16 +
        // ... = 1/3.
        sum += double((position + rest) % unsigned(base)) * scale;
        rest /= unsigned(base);
        scale *= inverse;
        // base * scale is the most that all remaining digits can add. Once it no longer changes
        // the sum, they can't either.
        if (sum + base * scale == sum) return sum;
    }
}

float ZNextUniform(CZRandom* random) {
    return float(random->NextU32() * 2.3283064365e-10);
}

// ---- The Halton sequence

void CZHalton::Init() {
    m_index = m_dimension = 0;
}

void CZHalton::Reset() {
    // NextPoint2D and its variants come through here first, so after Init they begin with index 1.
    // Index 0 is used only if Next1D or Next2D is called directly.
    m_index++;
    m_dimension = 0;
}

float CZHalton::Next1D() {
    if (m_dimension >= kZHaltonPrimeCount) m_dimension = 0;
    return float(ZRadicalInverse(m_index, kPrimes[m_dimension++]));
}

void CZHalton::Next2D(float* u, float* v) {
    *u = Next1D();
    *v = Next1D();
}

void CZHalton::NextPoint2D(float* u, float* v) {
    Reset();
    Next2D(u, v);
}

void CZHalton::NextPoint3D(float* u, float* v, float* w) {
    NextPoint2D(u, v);
    *w = Next1D();
}

void CZHalton::NextPoint4D(float* a, float* b, float* c, float* d) {
    NextPoint2D(a, b);
    Next2D(c, d);
}

// ---- Hammersley's points

void CZHammersley::Init(int pointCount) {
    m_pointCount = pointCount;
    m_index = m_dimension = 0;
}

void CZHammersley::Reset() {
    m_index++;
    m_dimension = 0;
}

float CZHammersley::Next1D() {
    // One more dimension than there are primes, since dimension 0 uses no base. Hence the
    // comparison differs from the one in CZHalton.
    if (m_dimension > kZHaltonPrimeCount) m_dimension = 0;
    const int dimension = m_dimension++;
    // With 4 points, NextPoint2D yields 0.25, 0.5, 0.75 and 1 as first coordinates. The count must
    // not be 0.
    return dimension == 0 ? float(m_index) / float(m_pointCount)
                          : float(ZRadicalInverse(m_index, kPrimes[dimension - 1]));
}

void CZHammersley::Next2D(float* u, float* v) {
    *u = Next1D();
    *v = Next1D();
}

void CZHammersley::NextPoint2D(float* u, float* v) {
    Reset();
    Next2D(u, v);
}

// ---- One pixel's samples

void CZRTSampler::SetPixel(int x, int y, const CZRTSampleTableEntry* table, int tableSize, CZRandom* random,
                           bool rotate) {
    // Different factors give the image and light pairs separate offsets. Without rotation, every
    // pixel reads the same unshifted points.
    m_imageOffset = rotate ? GetPixelOffset(x, y, 131071, 524287) : 0;
    m_lightOffset = rotate ? GetPixelOffset(x, y, 132049, 2976221) : 0;
    m_table = table;
    m_tableSize = tableSize;
    m_random = random;
}

void CZRTSampler::GetImageSample(int index, float* u, float* v) const {
    Get(index, &CZRTSampleTableEntry::image, m_imageOffset, u, v);
}

void CZRTSampler::GetLightSample(int index, float* u, float* v) const {
    Get(index, &CZRTSampleTableEntry::light, m_lightOffset, u, v);
}

// The last entry isn't used: its index already counts as past the end.
void CZRTSampler::Get(int index, float (CZRTSampleTableEntry::*pair)[2], float offset, float* u,
                      float* v) const {
    // A table of 64 entries serves indices 0 to 62. With a size of 0 or 1 the table is never read,
    // but the generator is always needed past the end.
    if (index < m_tableSize - 1) {
        const float* values = m_table[index].*pair;
        *u = Rotate(values[0], offset);
        *v = Rotate(values[1], offset);
    } else {
        *u = ZNextUniform(m_random);
        *v = ZNextUniform(m_random);
    }
}

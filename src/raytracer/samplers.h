// The ray tracer's sample positions: sequences that cover the unit square, and its higher-dimensional
// versions, evenly.
//
// Light tracing uses a Halton sequence of its own. The pixels of a picture share a table of four-dimensional
// Halton points. Each reads it through a CZRTSampler with its own offset, so that neighbours don't show the
// same noise.
#pragma once

#include <cstdint>

class CZRandom;

// The radical inverse of a non-negative index in a base of at least 2, in [0, 1). Each digit is rotated by
// its position, so that index 0 doesn't give 0.
double ZRadicalInverse(int index, int base);

// A uniform random number from 0 to 1, inclusive.
float ZNextUniform(CZRandom* random);

// The prime numbers that serve as bases, 2 to 1511.
constexpr int kZHaltonPrimeCount = 240;

class CZHalton {
public:
    void Init();   // call before the first point
    void Reset();  // starts the next point

    // Return the next coordinates of the current point.
    float Next1D();
    void Next2D(float* u, float* v);

    // Start the next point and return its first coordinates; Next1D and Next2D continue with the rest.
    void NextPoint2D(float* u, float* v);
    void NextPoint3D(float* u, float* v, float* w);
    void NextPoint4D(float* a, float* b, float* c, float* d);

private:
    int m_index = 0;
    int m_dimension = 0;
};

// The same for a known number of points: the first coordinate is evenly spaced.
class CZHammersley {
public:
    void Init(int pointCount);
    void Reset();
    float Next1D();
    void Next2D(float* u, float* v);
    void NextPoint2D(float* u, float* v);

private:
    int m_pointCount = 1;
    int m_index = 0;
    int m_dimension = 0;
};

// One point of the shared table: a position in the pixel, and one on a light.
struct CZRTSampleTableEntry {
    float image[2];
    float light[2];
};

// Reads the shared table for one pixel. Beyond its end, the numbers are random.
class CZRTSampler {
public:
    // x and y count from the picture's first pixel. The table and the generator must outlive the sampler's
    // use.
    void SetPixel(int x, int y, const CZRTSampleTableEntry* table, int tableSize, CZRandom* random,
                  bool rotate);

    void GetImageSample(int index, float* u, float* v) const;
    void GetLightSample(int index, float* u, float* v) const;

private:
    void Get(int index, float (CZRTSampleTableEntry::*pair)[2], float offset, float* u, float* v) const;

    float m_imageOffset = 0;
    float m_lightOffset = 0;
    const CZRTSampleTableEntry* m_table = nullptr;
    int m_tableSize = 0;
    CZRandom* m_random = nullptr;
};

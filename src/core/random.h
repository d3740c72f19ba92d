// Random numbers.
//
// CZRandom is a small generator for samplers and particles: its sequence depends on its seed alone. ZRand is
// the shared generator for values that only need to vary.
#pragma once

#include <algorithm>
#include <cstdint>

// A combined Tausworthe generator of three components (L'Ecuyer's taus88).
class CZRandom {
public:
    CZRandom() { Seed(0, 0, 0); }

    // Each component has a smallest seed.
    void Seed(uint32_t a, uint32_t b, uint32_t c) {
        m_s1 = std::max(a, 2u);
        m_s2 = std::max(b, 8u);
        m_s3 = std::max(c, 16u);
    }

    // Starts the sequence that samplers and particles use.
    void Restart() { Seed(2105472, 33565824, 1208516706); }

    uint32_t NextU32() {
        m_s1 = ((m_s1 & 0xFFFFFFFE) << 12) ^ (((m_s1 << 13) ^ m_s1) >> 19);
        m_s2 = ((m_s2 & 0xFFFFFFF8) << 4) ^ (((m_s2 << 2) ^ m_s2) >> 25);
        m_s3 = ((m_s3 & 0xFFFFFFF0) << 17) ^ (((m_s3 << 3) ^ m_s3) >> 11);
        return m_s1 ^ m_s2 ^ m_s3;
    }

private:
    uint32_t m_s1;
    uint32_t m_s2;
    uint32_t m_s3;
};

// The largest value of ZRand; the smallest is 0.
constexpr int kZRandMax = 32767;
int ZRand();
void ZSeedRand(uint32_t seed);

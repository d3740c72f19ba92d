// Small arithmetic on single numbers: tolerance tests, rounding and bit counts.
#pragma once

#include <bit>
#include <cfloat>
#include <cmath>
#include <cstdint>

constexpr float kZPi = 3.1415927f;
constexpr float kZTwoPi = 6.2831855f;

inline void ZClamp(double* value, double low, double high) {
    if (*value < low) {
        *value = low;
    } else if (*value > high) {
        *value = high;
    }
}

// Brings a value into a range; a NaN, which a damaged stream can hold, becomes the lower limit.
constexpr float ZLimit(float value, float low, float high) {
    return value > low ? (value < high ? value : high) : low;
}

// The second solution of an arcsine.
constexpr float ZSupplementAngle(float x) {
    return (x >= 0 ? kZPi : -kZPi) - x;
}

constexpr bool ZIsNearlyZero(float x, float tolerance) {
    return -tolerance < x && x < tolerance;
}
constexpr bool ZNearlyEqual(float a, float b, float tolerance) {
    return ZIsNearlyZero(a - b, tolerance);
}

// Not the negation of the two above: for a NaN, both are false.
constexpr bool ZIsNotNearlyZero(float x, float tolerance) {
    return x >= tolerance || x <= -tolerance;
}
constexpr bool ZIsNotNearlyZero(double x, double tolerance) {
    return x >= tolerance || x <= -tolerance;
}
constexpr bool ZNotNearlyEqual(float a, float b, float tolerance) {
    return ZIsNotNearlyZero(a - b, tolerance);
}
constexpr bool ZNotNearlyEqual(double a, double b, double tolerance) {
    return ZIsNotNearlyZero(a - b, tolerance);
}

inline float ZFloorF(float x) {
    return std::floor(x);
}

// The remainder of a / b with the sign of a.
inline float ZFmodF(float a, float b) {
    return float(std::fmod(double(a), double(b)));
}

// A quotient that stays finite: anything divided by 0 is the largest float with the sign of a.
constexpr float ZDivideFloat(float a, float b) {
    if (b != 0) return a / b;
    return a >= 0 ? FLT_MAX : -FLT_MAX;
}

constexpr int ZCountBits(uint32_t value) {
    return std::popcount(value);
}
constexpr int ZCountBits64(uint64_t value) {
    return std::popcount(value);
}

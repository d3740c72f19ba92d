// The engine's colour value. All operations keep the channels within [0, 1], except that a NaN remains.
#pragma once

#include <cstdint>

#include "platform/types.h"

class CZIStream;
class CZOStream;

// A colour in four bytes: vertex colours and compact stream records.
struct CZColorBytes {
    uint8_t r = 0;
    uint8_t g = 0;
    uint8_t b = 0;
    uint8_t a = 255;
};

struct CZColor {
    float r = 0;
    float g = 0;
    float b = 0;
    float a = 1;

    constexpr CZColor() = default;
    constexpr CZColor(float red, float green, float blue, float alpha = 1)
        : r(red), g(green), b(blue), a(alpha) {}

    float& operator[](int i) { return reinterpret_cast<float*>(this)[i]; }
    float operator[](int i) const { return reinterpret_cast<const float*>(this)[i]; }

    void Clamp();
    void ClampRGB();
    void SetAlpha(float value);

    // Channel by channel on all four, then clamped. A channel divided by 0 becomes 1.
    void Add(const CZColor& other);
    void Subtract(const CZColor& other);
    void Multiply(const CZColor& other);
    void Divide(const CZColor& other);

    // this += other x factor.
    void AddScaled(float factor, const CZColor& other);
    void AddScaledRGB(float factor, const CZColor& other);
    void ScaleRGBA(float factor);
    void ScaleRGB(float factor);
    // this = other x factor; SetScaled keeps this colour's alpha.
    void SetScaledRGBA(const CZColor& other, float factor);
    void SetScaled(const CZColor& other, float factor);

    // first x t + second x (1 - t).
    void Blend(const CZColor& first, const CZColor& second, float t);
    void Min(const CZColor& other);
    // Turns this colour into one that contrasts with base. Before the call, it holds the strength of the
    // contrast for each channel.
    void ContrastShift(const CZColor& base);

    constexpr bool Equals(const CZColor& other) const {
        return r == other.r && g == other.g && b == other.b && a == other.a;
    }
    // Every channel differs by at most the tolerance; exact for a tolerance of 0.
    bool NearlyEquals(const CZColor& other, float tolerance) const;
    bool IsWithin(const CZColor& low, const CZColor& high) const;
    // Returns 0 for equal colours, otherwise compares r + g + b.
    int Compare(const CZColor& other) const;

    // Rounds r, g and b to bytes; the alpha byte is always 255.
    CZColorBytes ToBytes() const;
    void SetFromBytesRGB(const CZColorBytes& bytes);
    COLORREF ToColorRef() const;

    // Four floats.
    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
    // Four bytes.
    static int ReadBytes(CZColorBytes* bytes, CZIStream& stream);
    static int WriteBytes(const CZColorBytes& bytes, CZOStream& stream);
};

// Brings a value into [low, high].
constexpr void ZClampFloat(float* value, float low, float high) {
    if (*value < low) {
        *value = low;
    } else if (*value > high) {
        *value = high;
    }
}

constexpr bool ZFloatEquals(float a, float b) {
    return a <= b && a >= b;
}

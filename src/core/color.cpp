/*
 * Does arithmetic on colours with float channels and converts them to bytes and streams. Most
 * operations compute freely and clamp at the end, so intermediate values may leave the range. The
 * RGB variants leave alpha alone, and the four-channel ones build on them and clamp alpha
 * themselves. Streams take the four channels as one run starting at r, so the order of the fields
 * is part of the stored format.
 */
#include "core/color.h"

#include <algorithm>
#include <cmath>

#include "core/persist_context.h"

namespace {

uint8_t ToByte(float channel) {
    // A channel of 0.5 gives 127.5, which becomes 128.
    float value = std::nearbyint(channel * 255);  // halves to the even neighbour
    // The negated test also catches NaN, whose conversion to an integer would be undefined.
    if (!(value > 0)) return 0;
    return value < 255 ? uint8_t(value) : 255;
}

}  // namespace

void CZColor::Clamp() {
    ClampRGB();
    ZClampFloat(&a, 0, 1);
}

void CZColor::ClampRGB() {
    ZClampFloat(&r, 0, 1);
    ZClampFloat(&g, 0, 1);
    ZClampFloat(&b, 0, 1);
}

void CZColor::SetAlpha(float value) {
    a = value;
    ZClampFloat(&a, 0, 1);
}

void CZColor::Add(const CZColor& other) {
    AddScaled(1, other);
}

void CZColor::Subtract(const CZColor& other) {
    AddScaled(-1, other);
}

void CZColor::Multiply(const CZColor& other) {
    *this = {r * other.r, g * other.g, b * other.b, a * other.a};
    Clamp();
}

void CZColor::Divide(const CZColor& other) {
    // Besides avoiding infinity, this keeps 0 / 0 from producing a NaN, which clamping would let
    // through.
    auto divide = [](float channel, float divisor) { return divisor == 0 ? 1 : channel / divisor; };
    *this = {divide(r, other.r), divide(g, other.g), divide(b, other.b), divide(a, other.a)};
    Clamp();
}

void CZColor::AddScaled(float factor, const CZColor& other) {
    a += other.a * factor;
    AddScaledRGB(factor, other);
    ZClampFloat(&a, 0, 1);
}

void CZColor::AddScaledRGB(float factor, const CZColor& other) {
    r += other.r * factor;
    g += other.g * factor;
    b += other.b * factor;
    ClampRGB();
}

void CZColor::ScaleRGBA(float factor) {
    // Working in place is fine, because each channel is computed only from its own old value.
    SetScaledRGBA(*this, factor);
}

void CZColor::ScaleRGB(float factor) {
    SetScaled(*this, factor);
}

void CZColor::SetScaledRGBA(const CZColor& other, float factor) {
    a = other.a * factor;
    SetScaled(other, factor);
    ZClampFloat(&a, 0, 1);
}

void CZColor::SetScaled(const CZColor& other, float factor) {
    r = other.r * factor;
    g = other.g * factor;
    b = other.b * factor;
    ClampRGB();
}

void CZColor::Blend(const CZColor& first, const CZColor& second, float t) {
    // The result is complete before it is assigned, so either source may be this colour. A t
    // outside [0, 1] extrapolates, and the clamp limits the outcome.
    float rest = 1 - t;
    *this = {first.r * t + second.r * rest, first.g * t + second.g * rest, first.b * t + second.b * rest,
             first.a * t + second.a * rest};
    Clamp();
}

void CZColor::Min(const CZColor& other) {
    *this = {std::min(r, other.r), std::min(g, other.g), std::min(b, other.b), std::min(a, other.a)};
}

void CZColor::ContrastShift(const CZColor& base) {
    // Dark channels get lighter, light ones darker.
    auto shift = [](float amount, float channel) {
        // With an amount of 0.3, a base channel of 0.2 gives 0.3 + 0.12 = 0.42, and one of 0.8
        // gives the mirror image, 0.58.
        return channel < 0.5f ? amount + 0.6f * channel : 1 - amount - 0.6f * (1 - channel);
    };
    r = shift(r, base.r);
    g = shift(g, base.g);
    b = shift(b, base.b);
    Clamp();
}

bool CZColor::NearlyEquals(const CZColor& other, float tolerance) const {
    if (tolerance == 0) return Equals(other);
    return std::abs(r - other.r) <= tolerance && std::abs(g - other.g) <= tolerance &&
           std::abs(b - other.b) <= tolerance && std::abs(a - other.a) <= tolerance;
}

bool CZColor::IsWithin(const CZColor& low, const CZColor& high) const {
    return r >= low.r && r <= high.r && g >= low.g && g <= high.g && b >= low.b && b <= high.b &&
           a >= low.a && a <= high.a;
}

int CZColor::Compare(const CZColor& other) const {
    if (Equals(other)) return 0;
    float sum = r + g + b, otherSum = other.r + other.g + other.b;
    // Different colours can also give 0: pure red and pure green both add up to 1. Alpha has no
    // part in the sum.
    return sum < otherSum ? -1 : sum > otherSum ? 1 : 0;
}

CZColorBytes CZColor::ToBytes() const {
    return {ToByte(r), ToByte(g), ToByte(b), 255};
}

void CZColor::SetFromBytesRGB(const CZColorBytes& bytes) {
    // About 1/255. Alpha keeps its value, and ToBytes turns the channels back into the same bytes.
    constexpr float kPerByte = 0.003921569f;
    r = bytes.r * kPerByte;
    g = bytes.g * kPerByte;
    b = bytes.b * kPerByte;
}

COLORREF CZColor::ToColorRef() const {
    return RGB(ToByte(r), ToByte(g), ToByte(b));
}

int CZColor::Read(CZIStream& stream) {
    return stream.ReadFloats(&r, 4);
}

int CZColor::Write(CZOStream& stream) const {
    return stream.WriteFloats(&r, 4);
}

int CZColor::ReadBytes(CZColorBytes* bytes, CZIStream& stream) {
    // Relies on the struct being exactly four bytes in the order r, g, b, a.
    return stream.ReadBytes(bytes, 4);
}

int CZColor::WriteBytes(const CZColorBytes& bytes, CZOStream& stream) {
    return stream.WriteBytes(&bytes, 4);
}

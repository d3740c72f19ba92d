/*
 * Filters a picture at the size that a lookup asks for. The constructor turns the bytes into
 * floats, with colours in linear light, and AddLevel halves the picture until one texel is left.
 * The lookups blend stored channels from Read and turn just the result into a colour with ToColor.
 * LookupElliptical picks a level by the shorter side of an ellipse and averages the texels within
 * it; the other two lookups use the full size.
 */
#include "raytracer/mip_map.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "image/image_buffer.h"

namespace {

// Tables from byte to value: linear light for colours, a plain fraction for alpha.
struct CZByteTable {
    CZByteTable() {
        for (int i = 0; i < 256; i++) {
            // The factor is 1 / 255. Byte 128 has a share of 0.502 and, raised to 2.2, a light of
            // about 0.22.
            share[i] = float(i) * 0.003921569f;
            light[i] = std::pow(share[i], 2.2f);
        }
    }
    float share[256];
    float light[256];
};

// The weight of a texel in the ellipse, by the squared distance from the centre.
constexpr int kWeightCount = 128;
constexpr std::array<float, kWeightCount> kWeights = [] {
    constexpr struct {
        int index;
        float weight;
    } kGiven[] = {{0, 1.0f},       {1, 0.984436f},  {16, 0.766632f}, {32, 0.568622f},  {48, 0.405940f},
                  {64, 0.275910f}, {80, 0.174589f}, {96, 0.097619f}, {112, 0.040728f}, {127, 0.002140f}};
    std::array<float, kWeightCount> weights{};
    int next = 1;
    for (int i = 0; i < kWeightCount; i++) {
        // Index 8 lies 7/15 of the way from 1 to 16, which gives a weight of about 0.883. The last
        // given index must be kWeightCount - 1, or next would run past the list.
        if (i > kGiven[next].index) next++;
        const auto &a = kGiven[next - 1], &b = kGiven[next];
        const float share = float(i - a.index) / float(b.index - a.index);
        weights[i] = a.weight * (1 - share) + b.weight * share;
    }
    return weights;
}();

int Wrap(int index, int size, bool tile) {
    if (index >= 0 && index < size) return index;
    if (!tile) return index < 0 ? 0 : size - 1;
    // The remainder takes the sign of the index: -1 with a size of 4 gives -1, and adding the size
    // makes it 3.
    index %= size;
    return index < 0 ? index + size : index;
}

// Moves a coordinate close to the picture without changing what it shows, to avoid overflow.
float BringNear(float value, bool tile) {
    constexpr float kFar = 100;
    // A tiled picture repeats with each whole number, so 7.25 shows the same as 0.25. Otherwise
    // the border texels go on outwards, and 1000 shows the same as 100.
    return tile ? value - std::floor(value) : std::clamp(value, -kFar, kFar);
}

// The texels of the larger level that make up one texel of the smaller level, with their weights.
struct CZTaps {
    int first = 0;
    int count = 1;
    float weights[3] = {1, 0, 0};

    CZTaps(int index, int oldSize) {
        // A side of one texel can't shrink, so the defaults pass that texel on.
        if (oldSize < 2) return;
        const int size = oldSize / 2;
        first = 2 * index;
        if (oldSize % 2 == 0) {
            count = 2;
            weights[0] = weights[1] = 0.5f;
        } else {
            // Of an odd size, three texels overlap each new one. They are weighted by their overlap.
            count = 3;
            // With 5 texels, size is 2 and the weights are 2/5, 2/5, 1/5 for index 0 and 1/5, 2/5,
            // 2/5 for index 1. The middle texel goes half to each, so each old texel counts the
            // same.
            const float whole = float(oldSize);
            weights[0] = float(size - index) / whole;
            weights[1] = float(size) / whole;
            weights[2] = float(index + 1) / whole;
        }
    }
};

CZVector4& operator+=(CZVector4& a, const CZVector4& b) {
    return a = {a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w};
}

CZVector4 operator*(const CZVector4& v, float factor) {
    return {v.x * factor, v.y * factor, v.z * factor, v.w * factor};
}

}  // namespace

// ---- Its levels

CZRTMipMap::CZRTMipMap(const CZImageBuffer& image)
    : m_source(image.GetPixels()),
      m_pixelType(image.GetType()),
      m_channels(ZPixelTypeChannelCount(image.GetType())) {
    static const CZByteTable table;
    Level level;
    level.width = image.GetWidth();
    level.height = image.GetHeight();
    level.texels.resize(size_t(level.width) * level.height * m_channels);
    const uint8_t* source = image.GetPixels();
    const int colors = ZPixelTypeHasAlpha(m_pixelType) ? m_channels - 1 : m_channels;
    // The bytes are read as one run, so rows must follow each other without padding. Alpha, if
    // there is one, is the last channel.
    for (size_t i = 0; i < level.texels.size(); i += m_channels) {
        for (int c = 0; c < colors; c++) level.texels[i + c] = table.light[source[i + c]];
        if (colors < m_channels) level.texels[i + colors] = table.share[source[i + colors]];
    }
    m_levels.push_back(std::move(level));
    while (m_levels.back().width > 1 || m_levels.back().height > 1) AddLevel();

    // Divide the width by the largest power of 2 that it reaches.
    int halved = m_levels[0].width;
    for (; halved > 1; halved /= 2) m_scaleS *= 2;
    // The result is at least 1 and less than 2: a width of 300 gives 300 / 256 = 1.17.
    // LookupElliptical divides by it to find the level.
    m_scaleS = float(m_levels[0].width) / m_scaleS;
}

void CZRTMipMap::AddLevel() {
    // old refers into m_levels, so the new level may be added just at the end, when old is no
    // longer read.
    const Level& old = m_levels.back();
    Level level;
    level.width = std::max(old.width / 2, 1);
    level.height = std::max(old.height / 2, 1);
    level.texels.resize(size_t(level.width) * level.height * m_channels);
    float* texel = level.texels.data();
    for (int y = 0; y < level.height; y++) {
        const CZTaps rows(y, old.height);
        for (int x = 0; x < level.width; x++, texel += m_channels) {
            const CZTaps columns(x, old.width);
            for (int i = 0; i < rows.count; i++) {
                const float* source =
                    &old.texels[(size_t(rows.first + i) * old.width + columns.first) * m_channels];
                for (int j = 0; j < columns.count; j++, source += m_channels)
                    for (int c = 0; c < m_channels; c++)
                        texel[c] += rows.weights[i] * columns.weights[j] * source[c];
            }
        }
    }
    m_levels.push_back(std::move(level));
}

bool CZRTMipMap::IsMadeFrom(const CZImageBuffer& image) const {
    // This compares the address, type and size but not the pixels, so a change within the same
    // buffer doesn't count here.
    return image.GetPixels() == m_source && image.GetType() == m_pixelType &&
           image.GetWidth() == m_levels[0].width && image.GetHeight() == m_levels[0].height;
}

// ---- Texels

CZVector4 CZRTMipMap::Read(const Level& level, int x, int y) const {
    const float* texel = &level.texels[(size_t(y) * level.width + x) * m_channels];
    switch (m_channels) {
        case 1:
            return {texel[0], 0, 0, 0};
        case 2:
            return {texel[0], texel[1], 0, 0};
        case 3:
            return {texel[0], texel[1], texel[2], 0};
        default:
            return {texel[0], texel[1], texel[2], texel[3]};
    }
}

CZVector4 CZRTMipMap::ToColor(const CZVector4& v) const {
    // A picture without alpha is opaque, and one with alpha alone is black.
    switch (m_pixelType) {
        case kZPixelRGB:
            return {v.x, v.y, v.z, 1};
        case kZPixelRGBA:
            return v;
        case kZPixelRed:
            return {v.x, 0, 0, 1};
        case kZPixelGreen:
            return {0, v.x, 0, 1};
        case kZPixelBlue:
            return {0, 0, v.x, 1};
        case kZPixelAlpha:
            return {0, 0, 0, v.x};
        case kZPixelLuminance:
            return {v.x, v.x, v.x, 1};
        case kZPixelLuminanceAlpha:
            return {v.x, v.x, v.x, v.y};
        default:
            return {1, 1, 1, 1};
    }
}

CZVector4 CZRTMipMap::GetTexel(int level, int x, int y) const {
    return ToColor(Read(m_levels[level], x, y));
}

// ---- Lookups

bool CZRTMipMap::LookupNearest(const CZVector2& st, const CZRTTextureWrap& wrap, CZVector4* color) const {
    if (!std::isfinite(st.x + st.y)) return false;
    const Level& level = m_levels[0];
    const int x = int(BringNear(st.x, wrap.tileS) * float(level.width));
    const int y = int(BringNear(st.y, wrap.tileT) * float(level.height));
    *color = GetTexel(0, Wrap(x, level.width, wrap.tileS), Wrap(y, level.height, wrap.tileT));
    return true;
}

bool CZRTMipMap::LookupBilinear(const CZVector2& st, const CZRTTextureWrap& wrap, CZVector4* color) const {
    if (!std::isfinite(st.x + st.y)) return false;
    *color = ToColor(ReadBilinear(st, wrap));
    return true;
}

CZVector4 CZRTMipMap::ReadBilinear(const CZVector2& st, const CZRTTextureWrap& wrap) const {
    const Level& level = m_levels[0];
    // Texel centres lie at half numbers, hence the 0.5. With a width of 4, a coordinate of 0.5
    // gives x = 1.5, the even mean of texels 1 and 2. A coordinate of 0 gives -0.5, which mixes
    // texel 0 with texel 3 if tiled and with itself if not.
    const float x = BringNear(st.x, wrap.tileS) * float(level.width) - 0.5f;
    const float y = BringNear(st.y, wrap.tileT) * float(level.height) - 0.5f;
    const float left = std::floor(x), first = std::floor(y), fx = x - left, fy = y - first;
    const int x0 = Wrap(int(left), level.width, wrap.tileS),
              x1 = Wrap(int(left) + 1, level.width, wrap.tileS);
    const int y0 = Wrap(int(first), level.height, wrap.tileT),
              y1 = Wrap(int(first) + 1, level.height, wrap.tileT);
    CZVector4 sum = Read(level, x0, y0) * ((1 - fx) * (1 - fy));
    sum += Read(level, x1, y0) * (fx * (1 - fy));
    sum += Read(level, x0, y1) * ((1 - fx) * fy);
    sum += Read(level, x1, y1) * (fx * fy);
    return sum;
}

bool CZRTMipMap::LookupElliptical(const CZVector2& st, const CZVector2& along0, const CZVector2& along1,
                                  const CZRTTextureWrap& wrap, CZVector4* color) const {
    if (!std::isfinite(st.x + st.y + along0.x + along0.y + along1.x + along1.y)) return false;

    // Widen ellipses that are too narrow.
    constexpr float kNarrowest = 6;
    const CZVector2 size(float(m_levels[0].width), float(m_levels[0].height));
    CZVector2 longer = along0, shorter = along1;
    float longLength = std::hypot(longer.x * size.x, longer.y * size.y);
    float shortLength = std::hypot(shorter.x * size.x, shorter.y * size.y);
    if (shortLength > longLength) {
        std::swap(longer, shorter);
        std::swap(longLength, shortLength);
    }
    if (longLength > kNarrowest * shortLength) {
        // With lengths of 60 and 2, the shorter side grows by 60 / 12 = 5 to 10. A side of length
        // 0 has no direction to stretch; its vector stays 0, and ReadElliptical gives the ellipse
        // its width.
        if (shortLength > 0) shorter = shorter * (longLength / (kNarrowest * shortLength));
        shortLength = longLength / kNarrowest;
    }

    // Choose the level on which the shorter side of the ellipse is one to two texels long.
    const int last = GetLevelCount() - 1;
    // For 10 texels and a scale of 1 this is 3.3, so level 3 is used, where a texel spans 8 and
    // the side is 1.25 long. A length of 0 gives minus infinity and ends up on level 0.
    const float lod = std::log2(shortLength / m_scaleS);
    const int index = lod > 0 ? int(std::min(lod, float(last))) : 0;
    if (index == last) {
        *color = GetTexel(last, 0, 0);
        return true;
    }
    *color = ToColor(ReadElliptical(m_levels[index], st, longer, shorter, wrap));
    return true;
}

// The weighted mean of the texels within an ellipse.
CZVector4 CZRTMipMap::ReadElliptical(const Level& level, const CZVector2& st, const CZVector2& longer,
                                     const CZVector2& shorter, const CZRTTextureWrap& wrap) const {
    const float w = float(level.width), h = float(level.height);
    const float s = BringNear(st.x, wrap.tileS) * w - 0.5f, t = BringNear(st.y, wrap.tileT) * h - 0.5f;
    const float ds0 = longer.x * w, dt0 = longer.y * h, ds1 = shorter.x * w, dt1 = shorter.y * h;

    // The ellipse is where a ds^2 + b ds dt + c dt^2 < 1. Its half sizes are the roots of c and a before
    // they are scaled.
    float a = dt0 * dt0 + dt1 * dt1 + 1, c = ds0 * ds0 + ds1 * ds1 + 1, b = -2 * (ds0 * dt0 + ds1 * dt1);
    // The 1 added to a and c widens the ellipse, so that it finds texels even when both sides are
    // 0: that leaves a circle of radius 1. It also keeps the divisor below from reaching 0.
    const float halfS = std::sqrt(c), halfT = std::sqrt(a);
    const float scale = 1 / (a * c - b * b / 4);
    a *= scale;
    b *= scale;
    c *= scale;
    // Limit the ellipse, in case rounding has made it far too large.
    constexpr float kLargest = 64;
    const int s0 = int(std::ceil(s - std::min(halfS, kLargest)));
    const int s1 = int(std::floor(s + std::min(halfS, kLargest)));
    const int t0 = int(std::ceil(t - std::min(halfT, kLargest)));
    const int t1 = int(std::floor(t + std::min(halfT, kLargest)));

    CZVector4 sum;
    float weights = 0;
    for (int y = t0; y <= t1; y++) {
        const float dt = float(y) - t;
        const int row = Wrap(y, level.height, wrap.tileT);
        for (int x = s0; x <= s1; x++) {
            const float ds = float(x) - s;
            const float r2 = a * ds * ds + b * ds * dt + c * dt * dt;
            if (!(r2 < 1)) continue;
            // An r2 of 0.25 picks entry 32, a weight of 0.568622.
            const float weight = kWeights[std::clamp(int(r2 * kWeightCount), 0, kWeightCount - 1)];
            sum += Read(level, Wrap(x, level.width, wrap.tileS), row) * weight;
            weights += weight;
        }
    }
    // Dividing by the weights that were used keeps the brightness independent of the number of
    // texels. If none counted, four texels of the full size are mixed instead.
    return weights > 0 ? sum * (1 / weights) : ReadBilinear(st, wrap);
}

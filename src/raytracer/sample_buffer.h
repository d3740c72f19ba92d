// One layer of a film: for every pixel the weighted mean of the samples that it got.
//
// A layer with the tent filter spreads a sample over the pixels around it. Workers render tiles of 8 x 8
// pixels side by side, so each tile keeps a border of one pixel for what leaves it, and a pixel's value is
// put together from its own tile and its neighbours' borders when it is read. Nothing needs a lock as long as
// one worker writes a tile and nobody reads it meanwhile. A tile that is rendered again starts with
// ClearTile, which also takes back what it had spread.
//
// Rows count from the bottom of the picture. Coordinates aren't checked.
#pragma once

#include <vector>

#include "core/engine_string.h"
#include "core/vectors.h"

constexpr int kZRTTileSize = 8;  // pixels along each side

class CZRTSampleBuffer {
public:
    explicit CZRTSampleBuffer(bool isColor) : m_isColor(isColor) {}

    bool IsColor() const { return m_isColor; }
    const char* GetName() const { return m_name.c_str(); }
    void SetName(const char* name) { m_name = name; }

    // Tiles start in the given column and row (0 to 7). Both operations clear the layer when they change it.
    void Resize(int width, int height, int tileColumn, int tileRow);
    void SetFilter(bool on);
    bool HasFilter() const { return m_border != 0; }

    void Clear();
    void ClearTile(int x, int y);  // the one that holds the pixel

    // Set replaces what the pixel's own tile has gathered for it; Add counts one sample. A gray layer keeps a
    // colour's luminance, a colour layer a scalar in each channel.
    void Set(int x, int y, const CZVector3& color);
    void SetScalar(int x, int y, float value);
    void Add(int x, int y, const CZVector3& color);
    void AddScalar(int x, int y, float value);
    // With the filter only. The offset from the pixel's centre lies in [-0.5, 0.5).
    void Splat(int x, int y, const CZVector3& color, float offsetX, float offsetY);
    void SplatScalar(int x, int y, float value, float offsetX, float offsetY);

    // Black where nothing was written.
    CZVector3 Get(int x, int y) const;
    float GetLuminance(int x, int y) const;

    // How its values become displayed ones.
    bool isGammaEncoded = false;
    bool isToneMapped = false;
    bool isInverted = false;

private:
    // The sum of the weights, and of each channel times its weight.
    struct Sums {
        float weight = 0;
        CZVector3 value;
    };

    void Allocate();
    int GetChannels() const { return m_isColor ? 3 : 1; }
    int GetRowFloats() const { return (kZRTTileSize + 2 * m_border) * (1 + GetChannels()); }
    size_t GetTileFloats() const { return size_t(kZRTTileSize + 2 * m_border) * GetRowFloats(); }
    // What a tile has gathered for a pixel of its own or of its border (-1 and 8).
    const float* GetTilePixel(int column, int row, int x, int y) const {
        return m_values.data() + (size_t(row) * m_across + column) * GetTileFloats() +
               (y + m_border) * GetRowFloats() + (x + m_border) * (1 + GetChannels());
    }
    float* GetPixel(int x, int y) {
        x += m_shiftX;
        y += m_shiftY;
        return const_cast<float*>(
            GetTilePixel(x / kZRTTileSize, y / kZRTTileSize, x % kZRTTileSize, y % kZRTTileSize));
    }
    void Write(float* pixel, float weight, const CZVector3& color) const;
    void Spread(int x, int y, const CZVector3& color, float offsetX, float offsetY);
    void Accumulate(const float* pixel, Sums* sums) const;
    Sums GetSums(int x, int y) const;

    bool m_isColor;
    CZString m_name;
    int m_width = 0;
    int m_height = 0;
    int m_border = 0;  // of each tile: 1 with the filter
    // How much of the first tile lies outside of the picture.
    int m_shiftX = 0;
    int m_shiftY = 0;
    int m_across = 0;
    int m_down = 0;
    std::vector<float> m_values;  // tile by tile: weight and weighted channels of each pixel
};

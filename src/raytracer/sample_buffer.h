// One layer of a film: the weighted mean of all samples for every pixel.
//
// A layer with the tent filter spreads a sample over the pixels around it. Workers render tiles of 8 x 8
// pixels in parallel, so each tile has a border of one pixel for samples that spread beyond it. Reading a
// pixel adds up its own tile and the borders of its neighbours. No locks are needed as long as only one
// worker writes a tile, and nobody reads it meanwhile. ClearTile starts a tile again, and also removes what
// it has spread into its border.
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

    // The first full tile begins in the given column and row (0 to 7) of the picture. Both functions clear
    // the layer if the value changes.
    void Resize(int width, int height, int tileColumn, int tileRow);
    void SetFilter(bool on);
    bool HasFilter() const { return m_border != 0; }

    void Clear();
    void ClearTile(int x, int y);  // the tile that contains the pixel

    // Set replaces the samples of a pixel in its own tile; Add adds a sample. Gray layers store the luminance
    // of a colour; colour layers store a scalar in each channel.
    void Set(int x, int y, const CZVector3& color);
    void SetScalar(int x, int y, float value);
    void Add(int x, int y, const CZVector3& color);
    void AddScalar(int x, int y, float value);
    // Adds a sample that isn't at the pixel's centre, but at an offset in [-0.5, 0.5). Only the filter uses
    // the offset.
    void AddAt(int x, int y, const CZVector3& color, const CZVector2& offset);
    // Only for layers with the filter.
    void Splat(int x, int y, const CZVector3& color, float offsetX, float offsetY);
    void SplatScalar(int x, int y, float value, float offsetX, float offsetY);

    // Black for pixels without samples.
    CZVector3 Get(int x, int y) const;
    float GetLuminance(int x, int y) const;

    // How the values are converted for display.
    bool isGammaEncoded = false;
    bool isToneMapped = false;
    bool isInverted = false;

private:
    // The sum of the weights, and the weighted sum of each channel.
    struct Sums {
        float weight = 0;
        CZVector3 value;
    };

    void Allocate();
    int GetChannels() const { return m_isColor ? 3 : 1; }
    int GetRowFloats() const { return (kZRTTileSize + 2 * m_border) * (1 + GetChannels()); }
    size_t GetTileFloats() const { return size_t(kZRTTileSize + 2 * m_border) * GetRowFloats(); }
    // The sums in a tile for one of its pixels, or for one in its border (-1 and 8).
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
    int m_border = 0;  // around each tile: 1 with the filter
    // The part of the first tile outside of the picture.
    int m_shiftX = 0;
    int m_shiftY = 0;
    int m_across = 0;
    int m_down = 0;
    std::vector<float> m_values;  // by tile: the weight and weighted channels of each pixel
};

/*
 * Stores sums for each pixel, a weight and then the weighted channels, and divides them only when
 * the pixel is read. Samples are written to the block of the tile that owns the pixel, and with
 * the filter also to that block's border. GetSums collects a pixel's share from the neighbouring
 * blocks. Size, shift, border and channels determine the layout, so changing it means allocating
 * anew and losing all samples.
 */
#include "raytracer/sample_buffer.h"

#include <algorithm>
#include <cfloat>

#include "core/light_color.h"

// ---- Tiles

void CZRTSampleBuffer::Resize(int width, int height, int tileColumn, int tileRow) {
    // If the first full tile begins in column 3, the shift is 5: pixels 0 to 2 fall into tile 0,
    // and pixel 3 starts tile 1, as (3 + 5) / 8 = 1. The modulo turns a shift of 8 into 0 for
    // column 0.
    const int shiftX = (kZRTTileSize - tileColumn) % kZRTTileSize;
    const int shiftY = (kZRTTileSize - tileRow) % kZRTTileSize;
    if (width == m_width && height == m_height && shiftX == m_shiftX && shiftY == m_shiftY) return;
    m_width = std::max(width, 0);
    m_height = std::max(height, 0);
    m_shiftX = shiftX;
    m_shiftY = shiftY;
    Allocate();
}

void CZRTSampleBuffer::SetFilter(bool on) {
    if (on == HasFilter()) return;
    m_border = on ? 1 : 0;
    Allocate();
}

void CZRTSampleBuffer::Allocate() {
    const bool isEmpty = m_width == 0 || m_height == 0;
    // Rounds up, so partial tiles get a whole block. A width of 20 with a shift of 5 takes (20 + 5
    // + 7) / 8 = 4 tiles.
    m_across = isEmpty ? 0 : (m_width + m_shiftX + kZRTTileSize - 1) / kZRTTileSize;
    m_down = isEmpty ? 0 : (m_height + m_shiftY + kZRTTileSize - 1) / kZRTTileSize;
    // Free the old block first: there may not be memory for both.
    std::vector<float>().swap(m_values);
    // The vector is empty now, so resizing sets every float to zero and the layer starts out
    // cleared.
    m_values.resize(size_t(m_across) * m_down * GetTileFloats());
}

void CZRTSampleBuffer::Clear() {
    std::fill(m_values.begin(), m_values.end(), 0.0f);
}

void CZRTSampleBuffer::ClearTile(int x, int y) {
    const int column = (x + m_shiftX) / kZRTTileSize, row = (y + m_shiftY) / kZRTTileSize;
    // Clears the whole block with its border. What neighbouring tiles have spread onto this tile's
    // pixels lies in their blocks and remains until they are cleared.
    std::fill_n(m_values.data() + (size_t(row) * m_across + column) * GetTileFloats(), GetTileFloats(), 0.0f);
}

// ---- Writing

// Adds a weighted sample. A gray layer uses the first channel.
void CZRTSampleBuffer::Write(float* pixel, float weight, const CZVector3& color) const {
    pixel[0] += weight;
    pixel[1] += weight * color.x;
    if (!m_isColor) return;
    pixel[2] += weight * color.y;
    pixel[3] += weight * color.z;
}

void CZRTSampleBuffer::Set(int x, int y, const CZVector3& color) {
    std::fill_n(GetPixel(x, y), 1 + GetChannels(), 0.0f);
    Add(x, y, color);
}

void CZRTSampleBuffer::SetScalar(int x, int y, float value) {
    std::fill_n(GetPixel(x, y), 1 + GetChannels(), 0.0f);
    AddScalar(x, y, value);
}

void CZRTSampleBuffer::Add(int x, int y, const CZVector3& color) {
    if (!m_isColor) return AddScalar(x, y, ZGetLuminance(color));
    Write(GetPixel(x, y), 1, color);
}

void CZRTSampleBuffer::AddScalar(int x, int y, float value) {
    Write(GetPixel(x, y), 1, {value, value, value});
}

void CZRTSampleBuffer::AddAt(int x, int y, const CZVector3& color, const CZVector2& offset) {
    if (HasFilter())
        Splat(x, y, color, offset.x, offset.y);
    else
        Add(x, y, color);
}

void CZRTSampleBuffer::Splat(int x, int y, const CZVector3& color, float offsetX, float offsetY) {
    if (!m_isColor) return SplatScalar(x, y, ZGetLuminance(color), offsetX, offsetY);
    Spread(x, y, color, offsetX, offsetY);
}

void CZRTSampleBuffer::SplatScalar(int x, int y, float value, float offsetX, float offsetY) {
    Spread(x, y, {value, value, value}, offsetX, offsetY);
}

// A tent filter that reaches to the centres of the neighbouring pixels.
void CZRTSampleBuffer::Spread(int x, int y, const CZVector3& color, float offsetX, float offsetY) {
    // The weights add up to 1 in each direction. An offset of 0.25 gives 0, 0.75 and 0.25, so a
    // quarter goes to the pixel on the right; -0.5 gives 0.5, 0.5 and 0.
    const float across[3] = {std::max(-offsetX, 0.0f), 1 - std::abs(offsetX), std::max(offsetX, 0.0f)};
    const float down[3] = {std::max(-offsetY, 0.0f), 1 - std::abs(offsetY), std::max(offsetY, 0.0f)};
    const int pixelFloats = 1 + GetChannels();
    // Starts at the neighbour below and to the left. For a pixel at the tile's edge this lies in
    // the border, so without a border the writes would hit other pixels or leave the block.
    float* pixel = GetPixel(x, y) - GetRowFloats() - pixelFloats;
    for (int row = 0; row < 3; row++, pixel += GetRowFloats())
        for (int column = 0; column < 3; column++)
            Write(pixel + column * pixelFloats, across[column] * down[row], color);
}

// ---- Reading

void CZRTSampleBuffer::Accumulate(const float* pixel, Sums* sums) const {
    sums->weight += pixel[0];
    sums->value += m_isColor ? CZVector3(pixel[1], pixel[2], pixel[3]) : CZVector3(pixel[1], 0, 0);
}

CZRTSampleBuffer::Sums CZRTSampleBuffer::GetSums(int x, int y) const {
    x += m_shiftX;
    y += m_shiftY;
    const int column = x / kZRTTileSize, row = y / kZRTTileSize;
    x %= kZRTTileSize;
    y %= kZRTTileSize;
    Sums sums;
    Accumulate(GetTilePixel(column, row, x, y), &sums);
    if (m_border == 0) return sums;

    // Pixels at an edge also receive samples from the neighbouring tile; corner pixels receive them from
    // three.
    const int dx = x == 0 ? -1 : x == kZRTTileSize - 1 ? 1 : 0;
    const int dy = y == 0 ? -1 : y == kZRTTileSize - 1 ? 1 : 0;
    const bool hasX = dx != 0 && column + dx >= 0 && column + dx < m_across;
    const bool hasY = dy != 0 && row + dy >= 0 && row + dy < m_down;
    // The same pixel as the neighbouring tile counts it: x = 7 becomes -1 in the tile to the
    // right, and x = 0 becomes 8 in the tile to the left. Both are border positions.
    const int nextX = x - dx * kZRTTileSize, nextY = y - dy * kZRTTileSize;
    if (hasX) Accumulate(GetTilePixel(column + dx, row, nextX, y), &sums);
    if (hasY) Accumulate(GetTilePixel(column, row + dy, x, nextY), &sums);
    if (hasX && hasY) Accumulate(GetTilePixel(column + dx, row + dy, nextX, nextY), &sums);
    return sums;
}

CZVector3 CZRTSampleBuffer::Get(int x, int y) const {
    const Sums sums = GetSums(x, y);
    // A pixel without samples has zero sums. The tiny minimum keeps the factor finite, so the
    // result is 0 and not NaN.
    const CZVector3 mean = sums.value * (1 / std::max(sums.weight, FLT_MIN));
    return m_isColor ? mean : CZVector3(mean.x, mean.x, mean.x);
}

float CZRTSampleBuffer::GetLuminance(int x, int y) const {
    const CZVector3 mean = Get(x, y);
    return m_isColor ? ZGetLuminance(mean) : mean.x;
}

/*
 * Divides a rectangle of pixels into square tiles and keeps their samples, colours and flags in
 * flat arrays, with a block of fixed size for each tile. Build sizes everything; GetTile then
 * gives out pointers into these arrays, which the next Build invalidates. The other methods test
 * or set the flags by tile, by neighbourhood or by rectangle of pixels.
 */
#include "raytracer/tiles.h"

#include <algorithm>

void CZRTTiles::Build(const CZRTPixelBox& box) {
    m_box = box;
    // Both ends are inclusive: with tiles of 8 pixels, columns 0 to 16 give 16 / 8 + 1 = 3 tiles,
    // the last one a single pixel wide.
    m_across = box.IsEmpty() ? 0 : (box.x1 - box.x0) / kZRTTileSize + 1;
    m_down = box.IsEmpty() ? 0 : (box.y1 - box.y0) / kZRTTileSize + 1;
    m_hits.clear();
    m_hits.resize(size_t(GetCount()) * kZRTTilePixels);
    m_colors.assign(m_hits.size(), {});
    m_aa.clear();
    m_aa.resize(size_t(GetCount()));
    m_flags.assign(size_t(GetCount()), kZTileTrace | kZTileTraceAA | kZTileShow);
}

CZRTTileRef CZRTTiles::GetTile(int index) {
    CZRTTileRef tile;
    if (index < 0 || index >= GetCount()) return tile;
    tile.index = index;
    tile.x = m_box.x0 + kZRTTileSize * (index % m_across);
    tile.y = m_box.y0 + kZRTTileSize * (index / m_across);
    tile.width = std::min(kZRTTileSize, m_box.x1 + 1 - tile.x);
    tile.height = std::min(kZRTTileSize, m_box.y1 + 1 - tile.y);
    tile.hits = &m_hits[size_t(index) * kZRTTilePixels];
    tile.colors = &m_colors[size_t(index) * kZRTTilePixels];
    tile.aa = &m_aa[index];
    tile.flags = &m_flags[index];
    return tile;
}

CZRTMainSample CZRTTiles::GetMainSample(int x, int y) const {
    if (x < m_box.x0 || x > m_box.x1 || y < m_box.y0 || y > m_box.y1) return {};
    x -= m_box.x0;
    y -= m_box.y0;
    const int column = x / kZRTTileSize, row = y / kZRTTileSize;
    // A tile cut off by the right edge packs its rows at its own width. In a box that starts at
    // (0, 0) and ends at column 9, pixel (9, 3) is in a tile of width 2, at 64 + 3 * 2 + 1 = 71.
    const int tileWidth = std::min(kZRTTileSize, m_box.x1 + 1 - m_box.x0 - column * kZRTTileSize);
    const size_t i =
        size_t(row * m_across + column) * kZRTTilePixels + y % kZRTTileSize * tileWidth + x % kZRTTileSize;
    return {&m_hits[i], &m_colors[i]};
}

bool CZRTTiles::HasFlags(uint8_t flags) const {
    return std::any_of(m_flags.begin(), m_flags.end(), [flags](uint8_t tile) { return tile & flags; });
}

bool CZRTTiles::HasFlagsAround(int index, uint8_t flags) const {
    const int column = index % m_across, row = index / m_across;
    for (int y = std::max(row - 1, 0); y <= std::min(row + 1, m_down - 1); y++)
        for (int x = std::max(column - 1, 0); x <= std::min(column + 1, m_across - 1); x++)
            if (m_flags[size_t(y) * m_across + x] & flags) return true;
    return false;
}

bool CZRTTiles::HasAAInFilm() const {
    return std::any_of(m_aa.begin(), m_aa.end(), [](const CZRTTileAA& tile) { return tile.isInFilm; });
}

void CZRTTiles::MarkAll(uint8_t flags) {
    for (uint8_t& tile : m_flags) tile |= flags;
}

void CZRTTiles::MarkPixels(int x0, int y0, int x1, int y1, uint8_t flags) {
    x0 = std::max(x0, m_box.x0);
    y0 = std::max(y0, m_box.y0);
    x1 = std::min(x1, m_box.x1);
    y1 = std::min(y1, m_box.y1);
    // Division rounds towards zero, so a rectangle just outside of the box would otherwise mark
    // the tiles at its edge.
    if (x1 < x0 || y1 < y0) return;
    for (int row = (y0 - m_box.y0) / kZRTTileSize; row <= (y1 - m_box.y0) / kZRTTileSize; row++)
        for (int column = (x0 - m_box.x0) / kZRTTileSize; column <= (x1 - m_box.x0) / kZRTTileSize; column++)
            m_flags[size_t(row) * m_across + column] |= flags;
}

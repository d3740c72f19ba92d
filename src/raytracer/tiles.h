// The tiles of 8 x 8 pixels in which a picture is rendered, row by row from the bottom, with the samples that
// are kept for the next render.
#pragma once

#include <cstdint>
#include <vector>

#include "core/rt_ray.h"
#include "raytracer/sample_buffer.h"

constexpr int kZRTTilePixels = kZRTTileSize * kZRTTileSize;

// Flags for stale results, separately for main samples, one per pixel, and for further samples at edges. New
// hits require new shadows, and these new colours.
enum EZRTTileFlag : uint8_t {
    kZTileTrace = 1 << 0,
    kZTileLight = 1 << 1,
    kZTileShade = 1 << 2,
    kZTileSelect = 1 << 3,  // the selection of pixels for further samples
    kZTileTraceAA = 1 << 4,
    kZTileLightAA = 1 << 5,
    kZTileShadeAA = 1 << 6,
    kZTileShow = 1 << 7,  // the picture is older than the film
};
constexpr uint8_t kZTileMain = kZTileTrace | kZTileLight | kZTileShade;
constexpr uint8_t kZTileAA = kZTileTraceAA | kZTileLightAA | kZTileShadeAA;

// A tile's pixels with further samples, as bits, and those samples.
struct CZRTTileAA {
    uint64_t selected = 0;
    std::vector<CZRTPixelHit> samples;
    bool isInFilm = false;
};

// A worker's reference to one tile; its index is -1 for none.
struct CZRTTileRef {
    int index = -1;
    int x = 0;  // of the first pixel
    int y = 0;
    int width = 0;
    int height = 0;
    CZRTPixelHit* hits = nullptr;  // width x height, in rows
    CZVector3* colors = nullptr;   // of the same samples
    CZRTTileAA* aa = nullptr;
    uint8_t* flags = nullptr;

    int GetPixelCount() const { return width * height; }
};

// The main sample of a pixel.
struct CZRTMainSample {
    const CZRTPixelHit* hit = nullptr;
    const CZVector3* color = nullptr;
};

// The rendered rectangle of a picture, both ends inclusive.
struct CZRTPixelBox {
    int x0 = 0;
    int x1 = -1;
    int y0 = 0;
    int y1 = -1;

    bool IsEmpty() const { return x1 < x0 || y1 < y0; }
    int64_t GetPixelCount() const { return IsEmpty() ? 0 : int64_t(x1 - x0 + 1) * (y1 - y0 + 1); }
    bool operator==(const CZRTPixelBox&) const = default;
};

class CZRTTiles {
public:
    // Divides the box into tiles without samples, with everything stale.
    void Build(const CZRTPixelBox& box);
    void Clear() { Build({}); }

    const CZRTPixelBox& GetBox() const { return m_box; }
    int GetCount() const { return m_across * m_down; }
    int GetAcross() const { return m_across; }
    int GetDown() const { return m_down; }
    // An index out of range gives an empty reference.
    CZRTTileRef GetTile(int index);
    // Empty for a pixel outside of the box.
    CZRTMainSample GetMainSample(int x, int y) const;

    uint8_t& GetFlags(int index) { return m_flags[index]; }
    bool HasFlags(uint8_t flags) const;                   // any of these flags, in any tile
    bool HasFlagsAround(int index, uint8_t flags) const;  // in the tile or its neighbours
    bool HasAAInFilm() const;
    void MarkAll(uint8_t flags);
    // Marks all tiles that overlap a rectangle of pixels.
    void MarkPixels(int x0, int y0, int x1, int y1, uint8_t flags);

    // The brightness is estimated from every second column and row of tiles. This grid has its own size.
    int GetHalfAcross() const { return (m_across + 1) / 2; }
    int GetHalfDown() const { return (m_down + 1) / 2; }
    int GetHalfGridTile(int position) const {
        return 2 * (position % GetHalfAcross()) + 2 * (position / GetHalfAcross()) * m_across;
    }

private:
    CZRTPixelBox m_box;
    int m_across = 0;
    int m_down = 0;
    std::vector<CZRTPixelHit> m_hits;
    std::vector<CZVector3> m_colors;
    std::vector<CZRTTileAA> m_aa;
    std::vector<uint8_t> m_flags;
};

// A picture as linear floats in ever smaller sizes, from which textures are read at any scale.
//
// Texture coordinates run from 0 to 1 over the picture, from its first row. Beyond that it is repeated, or
// its edge goes on, as the wrap says. Coordinates may be any numbers, also infinite ones.
#pragma once

#include <vector>

#include "core/vectors.h"

class CZImageBuffer;

struct CZRTTextureWrap {
    bool tileS = true;
    bool tileT = true;
};

class CZRTMipMap {
public:
    explicit CZRTMipMap(const CZImageBuffer& image);

    int GetLevelCount() const { return int(m_levels.size()); }
    int GetLevelWidth(int level) const { return m_levels[level].width; }
    int GetLevelHeight(int level) const { return m_levels[level].height; }
    // Red, green, blue and alpha of one texel.
    CZVector4 GetTexel(int level, int x, int y) const;
    // Whether it was made from these pixels.
    bool IsMadeFrom(const CZImageBuffer& image) const;

    // Each answers false, and no colour, for a place that isn't a number.
    bool LookupNearest(const CZVector2& st, const CZRTTextureWrap& wrap, CZVector4* color) const;
    bool LookupBilinear(const CZVector2& st, const CZRTTextureWrap& wrap, CZVector4* color) const;
    // Averages over an ellipse, given by how the place changes along two directions.
    bool LookupElliptical(const CZVector2& st, const CZVector2& along0, const CZVector2& along1,
                          const CZRTTextureWrap& wrap, CZVector4* color) const;

private:
    struct Level {
        int width = 0;
        int height = 0;
        std::vector<float> texels;  // row by row
    };

    void AddLevel();
    // The channels as they are stored, with 0 for those that there aren't.
    CZVector4 Read(const Level& level, int x, int y) const;
    CZVector4 ToColor(const CZVector4& channels) const;
    CZVector4 ReadBilinear(const CZVector2& st, const CZRTTextureWrap& wrap) const;

    const void* m_source;
    int m_pixelType;
    int m_channels;
    std::vector<Level> m_levels;
    // How much larger the first level is than a power of 2 above the last one.
    float m_scaleS = 1;
};

// A picture as linear floats in successively halved sizes, for texture lookups at any scale.
//
// Texture coordinates run from 0 to 1 over the picture, starting at its first row. Outside, the picture is
// repeated or its edge continued, as the wrap says. Coordinates may have any finite value.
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
    // Whether the map was built from these pixels.
    bool IsMadeFrom(const CZImageBuffer& image) const;

    // All lookups return false, and no colour, if a coordinate is infinite or NaN.
    bool LookupNearest(const CZVector2& st, const CZRTTextureWrap& wrap, CZVector4* color) const;
    bool LookupBilinear(const CZVector2& st, const CZRTTextureWrap& wrap, CZVector4* color) const;
    // Averages over an ellipse, given by the change of the coordinates in two directions.
    bool LookupElliptical(const CZVector2& st, const CZVector2& along0, const CZVector2& along1,
                          const CZRTTextureWrap& wrap, CZVector4* color) const;

private:
    struct Level {
        int width = 0;
        int height = 0;
        std::vector<float> texels;  // in rows
    };

    void AddLevel();
    // Reads the stored channels; missing ones are 0.
    CZVector4 Read(const Level& level, int x, int y) const;
    CZVector4 ToColor(const CZVector4& channels) const;
    CZVector4 ReadBilinear(const CZVector2& st, const CZRTTextureWrap& wrap) const;
    CZVector4 ReadElliptical(const Level& level, const CZVector2& st, const CZVector2& longer,
                             const CZVector2& shorter, const CZRTTextureWrap& wrap) const;

    const void* m_source;
    int m_pixelType;
    int m_channels;
    std::vector<Level> m_levels;
    // The width of the first level, divided by the largest power of 2 that it reaches.
    float m_scaleS = 1;
};

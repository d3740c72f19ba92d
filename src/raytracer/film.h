// The samples of a render so far, in named layers, and their conversion into a picture.
//
// Adding a layer returns the index by which it is addressed; -1 stands for no layer.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/vectors.h"
#include "raytracer/sample_buffer.h"
#include "raytracer/tone_mapper.h"

class CZImageBuffer;

// How a layer's values are converted for display.
struct CZRTLayerMode {
    bool gammaEncoded = false;
    bool toneMapped = false;
    bool inverted = false;
};

class CZRTFilm {
public:
    // Find the layer of this kind and name, or create it. An existing layer keeps its content unless its
    // filter changes.
    int AddColorLayer(const char* name, bool filter, const CZRTLayerMode& mode);
    int AddGrayLayer(const char* name, bool filter, const CZRTLayerMode& mode);
    void DeleteLayers();
    int GetLayerCount() const { return int(m_layers.size()); }
    CZRTSampleBuffer* GetLayer(int index) const { return m_layers[index].get(); }

    // The first full tile begins in the given column and row (0 to 7).
    void Resize(int width, int height, int tileColumn, int tileRow);
    int GetWidth() const { return m_width; }
    int GetHeight() const { return m_height; }

    // The displayed value of one pixel of a layer. The luminance of a mask dims it before tone mapping; a
    // cut-out is multiplied in at the end.
    CZVector3 GetLayerColor(int layer, int mask, float maskStrength, int cutOut, int x, int y) const;
    float GetLayerValue(int layer, int mask, float maskStrength, int cutOut, int x, int y) const;
    // Mixes two layers, each with its mask: a at share 0, b at 1.
    CZVector3 BlendLayers(int a, int b, int maskA, int maskB, int cutOut, float share, float maskStrength,
                          int x, int y) const;
    void GetPixelRGB8(int layer, int x, int y, uint8_t rgb[3]) const;
    // Converts any light as if it were in the layer.
    void GetRGB8(int layer, const CZVector3& light, uint8_t rgb[3]) const;

    // Write a whole layer into an image, as RGB or as a single alpha channel. flip puts the last row first.
    int ExportColorLayer(int layer, int mask, float maskStrength, int cutOut, bool flip,
                         CZImageBuffer* image) const;
    int ExportGrayLayer(int layer, int mask, float maskStrength, int cutOut, bool flip,
                        CZImageBuffer* image) const;

    CZRTToneMapper toneMapper;

private:
    int AddLayer(bool isColor, const char* name, bool filter, const CZRTLayerMode& mode);
    CZVector3 GetMasked(int layer, int mask, float maskStrength, int x, int y) const;
    CZVector3 Display(const CZVector3& light, bool toneMap, bool gamma, int cutOut, int x, int y) const;
    template <class TWrite>
    int Export(int layer, int pixelType, bool flip, CZImageBuffer* image, TWrite&& write) const;

    std::vector<std::unique_ptr<CZRTSampleBuffer>> m_layers;
    int m_width = 0;
    int m_height = 0;
    int m_tileColumn = 0;
    int m_tileRow = 0;
};

// Converts a displayed colour to bytes, rounded to nearest.
void ZWriteRGB8(const CZVector3& color, uint8_t rgb[3]);

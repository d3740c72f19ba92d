/*
 * Holds a render's sample buffers as an indexed list of layers and converts their stored light for
 * display. A pixel passes through GetMasked, which inverts and dims it, then Display, which tone
 * maps, gamma encodes and cuts out, and last ZWriteRGB8 or a gray conversion. Export runs this
 * chain for each pixel of an image. The layers share the film's size and tile offset, and the
 * caller's indices hold until DeleteLayers.
 */
#include "raytracer/film.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/aligned_block.h"
#include "core/status.h"
#include "image/image_buffer.h"

namespace {

constexpr CZVector3 kWhite(1, 1, 1);

// Negative channels become 0 first, since pow of a negative base with a fractional exponent gives
// NaN. A channel of 0.5 comes out as about 0.73.
CZVector3 EncodeGamma(const CZVector3& color) {
    constexpr float kExponent = 0.454545f;
    return {std::pow(std::max(color.x, 0.0f), kExponent), std::pow(std::max(color.y, 0.0f), kExponent),
            std::pow(std::max(color.z, 0.0f), kExponent)};
}

uint8_t ToByte(float value) {
    // The comparison turns a NaN into 0.
    return uint8_t(std::lrint((value > 0 ? std::min(value, 1.0f) : 0) * 255));
}

}  // namespace

// Channels outside 0 to 1 are clamped here, so callers can pass unbounded light: 1.7 becomes 255
// and -0.2 becomes 0.
void ZWriteRGB8(const CZVector3& color, uint8_t rgb[3]) {
    rgb[0] = ToByte(color.x);
    rgb[1] = ToByte(color.y);
    rgb[2] = ToByte(color.z);
}

// ---- Layers

int CZRTFilm::AddLayer(bool isColor, const char* name, bool filter, const CZRTLayerMode& mode) {
    auto found = std::find_if(m_layers.begin(), m_layers.end(), [&](const auto& layer) {
        return layer->IsColor() == isColor && std::strcmp(layer->GetName(), name) == 0;
    });
    // push_back can move the vector's storage and so invalidates found, which is why it is set
    // anew.
    if (found == m_layers.end()) {
        m_layers.push_back(std::make_unique<CZRTSampleBuffer>(isColor));
        found = m_layers.end() - 1;
        (*found)->SetName(name);
    }
    CZRTSampleBuffer* layer = found->get();
    // Set for a layer that already existed too, so the latest call decides how it is displayed.
    layer->isGammaEncoded = mode.gammaEncoded;
    layer->isToneMapped = mode.toneMapped;
    layer->isInverted = mode.inverted;
    layer->SetFilter(filter);
    layer->Resize(m_width, m_height, m_tileColumn, m_tileRow);
    return int(found - m_layers.begin());
}

int CZRTFilm::AddColorLayer(const char* name, bool filter, const CZRTLayerMode& mode) {
    return AddLayer(true, name, filter, mode);
}

int CZRTFilm::AddGrayLayer(const char* name, bool filter, const CZRTLayerMode& mode) {
    return AddLayer(false, name, filter, mode);
}

void CZRTFilm::DeleteLayers() {
    m_layers.clear();
}

// The size is kept as well as passed on, because AddLayer gives it to layers that are added later.
void CZRTFilm::Resize(int width, int height, int tileColumn, int tileRow) {
    m_width = std::max(width, 0);
    m_height = std::max(height, 0);
    m_tileColumn = tileColumn;
    m_tileRow = tileRow;
    for (const auto& layer : m_layers) layer->Resize(m_width, m_height, tileColumn, tileRow);
}

// ---- Displayed pixels

// A layer's light, dimmed by a mask.
CZVector3 CZRTFilm::GetMasked(int layer, int mask, float maskStrength, int x, int y) const {
    CZVector3 color = m_layers[layer]->Get(x, y);
    // The inversion comes before the mask, so the mask dims the value as it will be seen.
    if (m_layers[layer]->isInverted) color = kWhite - color;
    if (mask < 0) return color;
    const float luminance = m_layers[mask]->GetLuminance(x, y) * maskStrength;
    // The luminance is the mask's raw value, so its own inversion is applied here. With luminance
    // 0.5 and strength 0.4, an inverted mask keeps 0.8 of the light and a plain one 0.2.
    return color * (m_layers[mask]->isInverted ? 1 - luminance : luminance);
}

CZVector3 CZRTFilm::Display(const CZVector3& light, bool toneMap, bool gamma, int cutOut, int x,
                            int y) const {
    CZVector3 color = toneMap ? toneMapper.MapPixel(light) : light;
    if (gamma) color = EncodeGamma(color);
    if (cutOut < 0) return color;
    // Applied after gamma, so the share scales the displayed value directly. A stored 0.25 keeps a
    // quarter of the colour if the cut-out layer is inverted, otherwise three quarters.
    const float share = m_layers[cutOut]->GetLuminance(x, y);
    return color * (m_layers[cutOut]->isInverted ? share : 1 - share);
}

CZVector3 CZRTFilm::GetLayerColor(int layer, int mask, float maskStrength, int cutOut, int x, int y) const {
    return Display(GetMasked(layer, mask, maskStrength, x, y), m_layers[layer]->isToneMapped,
                   m_layers[layer]->isGammaEncoded, cutOut, x, y);
}

float CZRTFilm::GetLayerValue(int layer, int mask, float maskStrength, int cutOut, int x, int y) const {
    return GetLayerColor(layer, mask, maskStrength, cutOut, x, y).x;
}

CZVector3 CZRTFilm::BlendLayers(int a, int b, int maskA, int maskB, int cutOut, float share,
                                float maskStrength, int x, int y) const {
    // The mix is made of light, before tone mapping and gamma, and each of these follows only if
    // both layers ask for it.
    const CZVector3 light = GetMasked(a, maskA, maskStrength, x, y) * (1 - share) +
                            GetMasked(b, maskB, maskStrength, x, y) * share;
    return Display(light, m_layers[a]->isToneMapped && m_layers[b]->isToneMapped,
                   m_layers[a]->isGammaEncoded && m_layers[b]->isGammaEncoded, cutOut, x, y);
}

void CZRTFilm::GetPixelRGB8(int layer, int x, int y, uint8_t rgb[3]) const {
    ZWriteRGB8(GetLayerColor(layer, -1, 1, -1, x, y), rgb);
}

void CZRTFilm::GetRGB8(int layer, const CZVector3& light, uint8_t rgb[3]) const {
    // The layer supplies only its tone mapping and gamma modes; its inversion isn't applied.
    // Without a cut-out the position isn't read, so 0, 0 will do.
    ZWriteRGB8(Display(light, m_layers[layer]->isToneMapped, m_layers[layer]->isGammaEncoded, -1, 0, 0), rgb);
}

// ---- Whole layers

template <class TWrite>
int CZRTFilm::Export(int layer, int pixelType, bool flip, CZImageBuffer* image, TWrite&& write) const {
    // A layer that was never added has index -1 and ends here, with the image untouched. Mask and
    // cut-out indices aren't checked: they must be valid or negative.
    if (layer < 0 || layer >= GetLayerCount()) return -1;
    const int channels = ZPixelTypeChannelCount(pixelType);
    // The cast comes first so that the whole product is computed in size_t and can't overflow an
    // int.
    CZBufferPtr pixels = ZAllocBuffer(size_t(m_width) * m_height * channels);
    uint8_t* next = pixels.get();
    for (int row = 0; row < m_height; row++)
        for (int x = 0; x < m_width; x++, next += channels) write(x, flip ? m_height - 1 - row : row, next);
    image->Clear();
    image->SetPixels(std::move(pixels), m_width, m_height, pixelType);
    return kZDone;
}

int CZRTFilm::ExportColorLayer(int layer, int mask, float maskStrength, int cutOut, bool flip,
                               CZImageBuffer* image) const {
    return Export(layer, kZPixelRGB, flip, image, [&](int x, int y, uint8_t* pixel) {
        ZWriteRGB8(GetLayerColor(layer, mask, maskStrength, cutOut, x, y), pixel);
    });
}

int CZRTFilm::ExportGrayLayer(int layer, int mask, float maskStrength, int cutOut, bool flip,
                              CZImageBuffer* image) const {
    return Export(layer, kZPixelAlpha, flip, image, [&](int x, int y, uint8_t* pixel) {
        // Cuts off the fraction where ToByte rounds: 0.5 gives 127 here and 128 there.
        const float value = GetLayerValue(layer, mask, maskStrength, cutOut, x, y);
        *pixel = uint8_t((value > 0 ? std::min(value, 1.0f) : 0) * 255);
    });
}

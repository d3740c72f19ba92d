// The separate layers of a multi-pass render, from which a page can compose pictures.
#include "core/status.h"
#include "raytracer/rt_controller.h"
#include "scene/object.h"
#include "scene/shape.h"

// IsInLayers reads the flag from the copied shapes, so a change to an object has no effect on the
// layers until this has run. A shape without an object keeps its flag.
void CZRTController::RefreshLayerExclusion() {
    for (const auto& shape : m_copy.GetShapes())
        if (shape->GetObject()) shape->isExcludedFromLayers = shape->GetObject()->IsExcludedFromLayers();
}

void CZRTController::AddOutputLayers() {
    const bool filter = m_settings.filmFilter;
    // A layer that isn't requested gets -1, which SplatLayers takes as a sign to skip it.
    auto addColor = [&](int bit, const char* name, const CZRTLayerMode& mode) {
        return m_layerRequest & bit ? m_film.AddColorLayer(name, filter, mode) : -1;
    };
    // Gray layers are inverted for display: a stored 1 is exported as black and a stored 0 as
    // white.
    auto addGray = [&](bool wanted, const char* name) {
        return wanted ? m_film.AddGrayLayer(name, filter, {false, false, true}) : -1;
    };
    const CZRTLayerMode picture{true, true, false};
    m_layers.base = addColor(kZRTLayerBase, "Base", picture);
    // Wanted for more than its own bit, as GetLayerImage can cut out the base image with it.
    m_layers.alpha = addGray(m_layerRequest != 0, "Alpha");
    m_layers.shadow = addGray(m_layerRequest & kZRTLayerShadow, "Shadow");
    m_layers.reflection = addColor(kZRTLayerReflection, "Reflection", picture);
    m_layers.reflectAlpha = addGray(m_layerRequest & kZRTLayerReflectAlpha, "ReflectAlpha");
    // The default mode leaves out tone mapping and gamma, so the exported values stay plain
    // factors.
    m_layers.reflectance = addColor(kZRTLayerReflectance, "Reflectance", {});
}

// A negative shape means that nothing was hit; testing it first keeps it from being used as an
// index.
bool CZRTController::IsInLayers(const CZRTPixelHit& hit) const {
    return hit.shape >= 0 && !m_copy.GetShapes()[hit.shape]->isExcludedFromLayers;
}

// The mean colour of a pixel's reflection rays that hit a shape of the layers. Returns their share.
float CZRTController::GetLayerReflection(int pixel, CZRTThreadContext* context, CZVector3* color) const {
    *color = {};
    int count = 0, shown = 0;
    const bool isTraced =
        context->GetLevel(0).rays[pixel].flags & kZRayWantsReflection && m_settings.reflectionSamples > 0;
    // Level 1 holds the reflection rays, and those of one pixel lie in a row from first on.
    const int first = isTraced ? context->FindHits(1, pixel, &count) : -1;
    if (first < 0) return 0;
    const CZRTLevel& reflected = context->GetLevel(1);
    for (int k = first; k < first + count; k++) {
        if (!IsInLayers(reflected.hits[k])) continue;
        *color += reflected.rays[k].color;
        shown++;
    }
    // The mean is taken over the shown rays alone, and the share over all. If 2 of 4 rays hit
    // shapes of the layers, the colour is the sum of those two halved, and the share is 0.5.
    if (shown > 0) *color *= 1 / float(shown);
    return float(shown) / float(count);
}

// Splits the samples of one round in a tile into the layers.
void CZRTController::SplatLayers(CZRTWorker* worker) {
    CZRTThreadContext& context = worker->context;
    const CZRTTileRef& tile = context.tile;
    const CZRTLevel& level = context.GetLevel(0);
    for (int i = 0; i < tile.GetPixelCount(); i++) {
        // Pixels are numbered row by row: in a tile 8 wide, pixel 10 is in column 2 of row 1.
        const int x = tile.x + i % tile.width, y = tile.y + i / tile.width;
        float u, v;
        // The sample's position within its pixel, counted from the corner. Subtracting 0.5 makes
        // it relative to the centre, so 0.75 becomes 0.25.
        context.samplers[i].GetImageSample(m_round, &u, &v);
        auto add = [&](int layer, const CZVector3& color) {
            if (layer >= 0) m_film.GetLayer(layer)->AddAt(x, y, color, {u - 0.5f, v - 0.5f});
        };
        auto addValue = [&](int layer, float value) { add(layer, CZVector3(value, value, value)); };

        const CZRTRay& sample = level.rays[i];
        const bool visible = IsInLayers(level.hits[i]);
        const CZVector3 reflectance =
            sample.flags & kZRayWantsReflection ? sample.reflectionColor : CZVector3();
        CZVector3 base = sample.color;

        // The reflection is taken out of the base only when one of the two reflection layers is
        // requested; otherwise it stays in the base.
        if (m_layerRequest & (kZRTLayerReflection | kZRTLayerReflectAlpha)) {
            CZVector3 reflection;
            const float share = GetLayerReflection(i, &context, &reflection);
            add(m_layers.reflection, reflection);
            addValue(m_layers.reflectAlpha, share);
            // With a reflectance of 0.5 and a reflection of 0.8, a channel loses 0.4. One that
            // held only 0.3 would turn negative, hence the limit at 0.
            base = base - ZMultiplyEach(reflectance, reflection);
            base.SetMax(CZVector3(0, 0, 0));
        }

        // A sample outside the layers adds nothing to the base, not even black, whereas alpha and
        // reflectance do record a zero for it.
        if (visible) add(m_layers.base, base);
        if (m_layerRequest & (kZRTLayerBase | kZRTLayerAlpha)) addValue(m_layers.alpha, visible ? 1 : 0);
        add(m_layers.reflectance, visible ? reflectance : CZVector3());
        const CZRTShadowSums& sums = context.shadowSums[i];
        const int count = sums.lightCount + sums.occlusionCount;
        // The mean over light and occlusion tests together: sums of 1.5 and 0.5 from two tests
        // each give 0.5. Without any tests it is 0, which also avoids a division by zero.
        addValue(m_layers.shadow, count > 0 ? (sums.lightSum + sums.occlusionSum) / float(count) : 0);
    }
}

int CZRTController::GetLayerImage(CZImageBuffer* image, int layer) const {
    // The request must contain this layer's bit. Pass a single bit, since a combination matches no
    // case below and fails.
    if (!(m_layerRequest & layer)) return kZFailed;
    const int mask = m_layers.occlusion;
    const float strength = m_settings.occlusionStrength;
    switch (layer) {
        case kZRTLayerBase:
            // The occlusion mask dims just the base and the reflection. As alpha is an inverted
            // layer, cutting out with it multiplies the finished colour by the stored alpha.
            return m_film.ExportColorLayer(m_layers.base, mask, strength,
                                           m_premultBaseAlpha ? m_layers.alpha : -1, true, image);
        case kZRTLayerAlpha:
            return m_film.ExportColorLayer(m_layers.alpha, -1, 1, -1, true, image);
        case kZRTLayerShadow:
            return m_film.ExportColorLayer(m_layers.shadow, -1, 1, -1, true, image);
        case kZRTLayerReflection:
            return m_film.ExportColorLayer(m_layers.reflection, mask, strength, -1, true, image);
        case kZRTLayerReflectAlpha:
            return m_film.ExportColorLayer(m_layers.reflectAlpha, -1, 1, -1, true, image);
        case kZRTLayerReflectance:
            return m_film.ExportColorLayer(m_layers.reflectance, -1, 1, -1, true, image);
    }
    return kZFailed;
}

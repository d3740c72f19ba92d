// The passes that compute the picture in tiles, on all workers: one sample per pixel, further samples at
// edges, and the rounds that add soft shadows, occlusion and glossy reflections.
#include <algorithm>
#include <atomic>
#include <bit>

#include "raytracer/aa_selection.h"
#include "raytracer/rt_controller.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

// ---- Common to all passes

// Renders tiles until all are done or time is up. renderTile renders the tile in the worker's context, and
// returns whether the film has changed. getPixel then reads a pixel's displayed colour.
void CZRTController::LaunchTiles(const std::function<bool(CZRTWorker*)>& renderTile,
                                 const std::function<void(int x, int y, uint8_t rgb[3])>& getPixel) {
    // The workers wait for each other after every launch, so the launches get larger while they take little
    // time.
    constexpr int kTilesPerWorker = 50;
    const int count = m_tiles.GetCount();
    int64_t launchSize = kTilesPerWorker * m_workerCount;
    const CZTimeStamp start = CZTimeStamp::Now();
    ResetWorkerStats();
    while (!m_timedOut && m_nextItem < count) {
        const CZTimeStamp launchStart = CZTimeStamp::Now();
        const int end = int(std::min<int64_t>(m_nextItem + launchSize, count));
        m_renderedTiles.assign(size_t(count), 0);
        m_queue.Fill(m_nextItem, end);

        // Samples spread one pixel beyond their tile. So pixels, including those next to the rendered tiles,
        // are only written when all tiles of the launch are rendered. A round reaches all tiles anyway, so it
        // leaves the tiles ahead to its next launches.
        const int across = m_tiles.GetAcross();
        const int firstToWrite = std::max(m_nextItem / across - 1, 0) * across;
        const int endToWrite =
            m_state == kZRTStateMultiPass ? end : std::min(((end - 1) / across + 2) * across, count);
        m_writeQueue.Fill(firstToWrite, endToWrite);
        std::atomic<int> tilesLeft = end - m_nextItem;
        RunWorkers([&](CZRTWorker* worker) {
            try {
                for (int t; m_queue.Pop(&t);) {
                    worker->context.tile = m_tiles.GetTile(t);
                    m_renderedTiles[t] = renderTile(worker);
                    if (--tilesLeft == 0) tilesLeft.notify_all();
                }
            } catch (...) {
                tilesLeft = -count;  // don't make the others wait for this tile
                tilesLeft.notify_all();
                throw;
            }
            for (int left; (left = tilesLeft) > 0;) tilesLeft.wait(left);
            for (int t; m_writeQueue.Pop(&t);) WritePixels(t, getPixel);
        });
        m_nextItem = end;
        CheckDeadline();
        const CZTimeStamp now = CZTimeStamp::Now();
        if (!m_timedOut && now.ElapsedMs(launchStart) < m_deadline.ElapsedMs(now) / 4) launchSize *= 2;
    }
    MergeWorkerStats();
    m_stats.shadingTime += start.GetAgeMs();
}

// Writes the pixels of a tile that this launch has changed: all of them, or only those next to a rendered
// neighbour.
void CZRTController::WritePixels(int index,
                                 const std::function<void(int x, int y, uint8_t rgb[3])>& getPixel) {
    const int across = m_tiles.GetAcross(), down = m_tiles.GetDown();
    const int column = index % across, row = index / across;
    bool isRendered[3][3], isTouched = false;
    for (int dy = -1; dy <= 1; dy++) {
        for (int dx = -1; dx <= 1; dx++) {
            const int x = column + dx, y = row + dy;
            const bool exists = x >= 0 && x < across && y >= 0 && y < down;
            isTouched |= isRendered[dy + 1][dx + 1] = exists && m_renderedTiles[size_t(y) * across + x];
        }
    }
    const CZRTTileRef tile = m_tiles.GetTile(index);
    // Skip tiles that have no main samples yet.
    if (!isTouched || (*tile.flags & kZTileMain)) return;

    for (int y = 0; y < tile.height; y++) {
        const int dy = y == 0 ? 0 : y == tile.height - 1 ? 2 : 1;
        for (int x = 0; x < tile.width; x++) {
            const int dx = x == 0 ? 0 : x == tile.width - 1 ? 2 : 1;
            if (isRendered[1][1] || isRendered[1][dx] || isRendered[dy][1] || isRendered[dy][dx])
                getPixel(tile.x + x, tile.y + y,
                         m_image.GetPixels() + (size_t(tile.y + y) * m_width + tile.x + x) * 3);
        }
    }
}

// Sets up a first-level ray through a point of the picture, for one pixel of the tile.
void CZRTController::MakeRay(float x, float y, int pixel, int index, CZRTThreadContext* context) const {
    if (int(context->places.size()) <= index) context->places.resize(size_t(context->GetCapacity()));
    const CZVector2 place(x / float(m_width), y / float(m_height));
    context->places[index] = place;
    CZRTRay* ray = &context->GetLevel(0).rays[index];
    m_rays.MakeRay(place.x, place.y, ray);
    ray->samplerIndex = pixel;
}

void CZRTController::TraceLevel(const CZRTShading& shading, int count, CZRTWorker* worker) const {
    CZRTLevel& level = worker->context.GetLevel(0);
    for (int i = 0; i < count; i++) {
        level.hits[i] = CZRTPixelHit();
        shading.Trace(&level.rays[i], &level.hits[i], worker);
    }
}

// ---- 6: one sample for each pixel

void CZRTController::PassMainSamples() {
    if (m_subState == 0) {
        m_round = kZRTRoundMain;
        m_nextItem = 0;
        m_subState = 1;
    }
    const CZRTShading shading = MakeShading(kZRTRoundMain);
    LaunchTiles([&](CZRTWorker* worker) { return RenderMainSamples(shading, worker); },
                [&](int x, int y, uint8_t rgb[3]) { m_film.GetPixelRGB8(m_layers.luminance1, x, y, rgb); });
    if (m_nextItem < m_tiles.GetCount()) return;
    m_stale.FinishPicture();
    AdvanceState();
}

// Renders only the stale parts of a tile; the rest is kept from the last render.
bool CZRTController::RenderMainSamples(const CZRTShading& shading, CZRTWorker* worker) {
    CZRTThreadContext& context = worker->context;
    const CZRTTileRef& tile = context.tile;
    const int count = tile.GetPixelCount();
    context.stats.stepsDone += m_mainSteps;
    context.stats.computedPixels += count;
    const uint8_t stale = *tile.flags;
    *tile.flags &= ~(kZTileMain | kZTileShow);
    if (!(stale & kZTileMain)) return stale & kZTileShow;

    CZRTLevel& level = context.GetLevel(0);
    level.hits = tile.hits;
    if (m_settings.multiPass) context.SetupPixelSamplers();
    for (int i = 0; i < count; i++)
        MakeRay(float(tile.x + i % tile.width), float(tile.y + i / tile.width), i, i, &context);
    if (stale & kZTileTrace) TraceLevel(shading, count, worker);
    shading.GetHitAttributes(count, 0, worker);
    if (m_settings.shadowTests && (stale & (kZTileTrace | kZTileLight)))
        shading.ComputeLightVisibility(count, 0, worker);
    shading.ShadeBatch(count, 0, worker);
    for (int i = 0; i < count; i++) tile.colors[i] = level.rays[i].color;

    // New colours may have new edges.
    StartTileInFilm(tile);
    *tile.flags |= kZTileSelect | kZTileShadeAA;
    if (m_layers.occlusion < 0) return true;
    CZRTSampleBuffer* occlusion = m_film.GetLayer(m_layers.occlusion);
    occlusion->ClearTile(tile.x, tile.y);
    for (int i = 0; i < count; i++)
        occlusion->SetScalar(tile.x + i % tile.width, tile.y + i / tile.width, level.rays[i].occlusion);
    return true;
}

// Resets a tile in the film to its main samples.
void CZRTController::StartTileInFilm(const CZRTTileRef& tile) {
    CZRTSampleBuffer* luminance = m_film.GetLayer(m_layers.luminance1);
    luminance->ClearTile(tile.x, tile.y);
    for (int i = 0; i < tile.GetPixelCount(); i++)
        luminance->Set(tile.x + i % tile.width, tile.y + i / tile.width, tile.colors[i]);
    tile.aa->isInFilm = false;
}

// ---- 8: further samples at edges

// Above a size limit, samples aren't kept, but traced again in each render.
bool CZRTController::KeepsAASamples() const {
    constexpr int64_t kMostBytes = int64_t(1) << 30;
    return int64_t(m_tiles.GetCount()) * kZRTTilePixels * (m_settings.samplesPerPixel - 1) *
               int64_t(sizeof(CZRTPixelHit)) <=
           kMostBytes;
}

void CZRTController::PassAASamples() {
    if (m_subState == 0) {
        // Without anti-aliasing, there is nothing to do unless the film has samples from before.
        m_nextItem = m_aaSteps > 0 || m_tiles.HasAAInFilm() ? 0 : m_tiles.GetCount();
        m_subState = 1;
        ZGetAAOffsets(m_settings.samplesPerPixel);
    }
    CZRTShading shading = MakeShading(kZRTRoundMain);
    shading.withOcclusion = false;
    LaunchTiles([&](CZRTWorker* worker) { return RenderAASamples(shading, worker); },
                [&](int x, int y, uint8_t rgb[3]) { m_film.GetPixelRGB8(m_layers.luminance1, x, y, rgb); });
    if (m_nextItem == m_tiles.GetCount()) AdvanceState();
}

bool CZRTController::RenderAASamples(const CZRTShading& shading, CZRTWorker* worker) {
    CZRTThreadContext& context = worker->context;
    const CZRTTileRef& tile = context.tile;
    context.stats.stepsDone += m_aaSteps;
    const uint8_t stale = *tile.flags;
    *tile.flags &= ~kZTileAA;
    if (!(stale & kZTileAA)) return false;
    const bool wasInFilm = tile.aa->isInFilm;
    if (wasInFilm) StartTileInFilm(tile);

    const bool all = m_settings.antiAliasing == kZRTAntiAliasingAll;
    const int pixels = all ? tile.GetPixelCount() : std::popcount(tile.aa->selected);
    const int perPixel = m_settings.samplesPerPixel - 1, count = pixels * perPixel;
    if (count == 0) return wasInFilm;

    // Reuse the samples of the last render, or make room for new ones.
    CZRTLevel& level = context.GetLevel(0);
    const bool keeps = KeepsAASamples();
    const bool traces = !keeps || (stale & kZTileTraceAA);
    tile.aa->samples.resize(keeps ? size_t(count) : 0);
    level.hits = keeps ? tile.aa->samples.data() : level.ownHits.data();

    if (m_settings.multiPass) context.SetupPixelSamplers();
    const CZVector2* offsets = ZGetAAOffsets(m_settings.samplesPerPixel);
    int sample = 0;
    for (int i = 0; i < tile.GetPixelCount(); i++) {
        if (!all && !(tile.aa->selected >> i & 1)) continue;
        const float x = float(tile.x + i % tile.width) - 0.5f, y = float(tile.y + i / tile.width) - 0.5f;
        for (int k = 0; k < perPixel; k++, sample++) {
            MakeRay(x + offsets[k].x, y + offsets[k].y, i, sample, &context);
        }
    }
    if (traces) TraceLevel(shading, count, worker);
    shading.GetHitAttributes(count, 0, worker);
    const bool withShadows = m_settings.shadowTests && (traces || (stale & kZTileLightAA));
    if (withShadows && !m_settings.reuseShadows) {
        shading.ComputeLightVisibility(count, 0, worker);
    } else if (withShadows) {
        for (int i = 0; i < count; i++) {
            const uint32_t lights = tile.hits[level.rays[i].samplerIndex].flags & kZPixelLightBits;
            level.hits[i].flags = (level.hits[i].flags & ~uint32_t(kZPixelLightBits)) | lights;
        }
    }
    shading.ShadeBatch(count, 0, worker);

    CZRTSampleBuffer* luminance = m_film.GetLayer(m_layers.luminance1);
    for (int i = 0; i < count; i++) {
        const int pixel = level.rays[i].samplerIndex;
        const int x = tile.x + pixel % tile.width, y = tile.y + pixel / tile.width;
        luminance->AddAt(x, y, level.rays[i].color, offsets[i % perPixel] - CZVector2(0.5f, 0.5f));
    }
    tile.aa->isInFilm = true;
    context.stats.antiAliasedPixels += pixels;
    return true;
}

// ---- 9: rounds

void CZRTController::PassMultiPass() {
    if (m_subState == 0) {
        m_subState = 1;
        m_nextItem = 0;
        m_round = 1;
        if (m_layers.luminance2 >= 0) m_film.GetLayer(m_layers.luminance2)->Clear();
        for (int layer : {m_layers.base, m_layers.alpha, m_layers.shadow, m_layers.reflection,
                          m_layers.reflectAlpha, m_layers.reflectance})
            if (layer >= 0) m_film.GetLayer(layer)->Clear();
    }
    while (!m_timedOut && m_round <= m_settings.multiPassCount) {
        if (m_stopRounds) {
            m_stopRounds = false;
            m_round = m_settings.multiPassCount + 1;
            break;
        }
        const CZRTShading shading = MakeShading(m_round);
        const float share = std::min(1.0f, float(m_round) / float(std::max(m_settings.blendPasses, 1)));
        const Layers& l = m_layers;
        LaunchTiles([&](CZRTWorker* worker) { return RenderRound(shading, worker); },
                    [&](int x, int y, uint8_t rgb[3]) {
                        ZWriteRGB8(l.luminance2 >= 0
                                       ? m_film.BlendLayers(l.luminance1, l.luminance2, -1, l.occlusion, -1,
                                                            share, m_settings.occlusionStrength, x, y)
                                       : m_film.GetLayerColor(l.luminance1, l.occlusion,
                                                              m_settings.occlusionStrength, -1, x, y),
                                   rgb);
                    });
        if (m_nextItem < m_tiles.GetCount()) continue;
        m_round++;
        m_nextItem = 0;
    }
    if (m_round > m_settings.multiPassCount) AdvanceState();
}

bool CZRTController::RenderRound(const CZRTShading& shading, CZRTWorker* worker) {
    CZRTThreadContext& context = worker->context;
    const CZRTTileRef& tile = context.tile;
    const int count = tile.GetPixelCount();
    CZRTLevel& level = context.GetLevel(0);
    level.hits = level.ownHits.data();

    context.SetupPixelSamplers();
    CZVector2 places[kZRTTilePixels];  // within the pixel
    for (int i = 0; i < count; i++) {
        context.samplers[i].GetImageSample(m_round, &places[i].x, &places[i].y);
        MakeRay(float(tile.x + i % tile.width) - 0.5f + places[i].x,
                float(tile.y + i / tile.width) - 0.5f + places[i].y, i, i, &context);
    }
    TraceLevel(shading, count, worker);
    shading.GetHitAttributes(count, 0, worker);
    std::fill(std::begin(context.shadowSums), std::end(context.shadowSums), CZRTShadowSums());
    shading.ShadeBatch(count, 0, worker);

    CZRTSampleBuffer* luminance =
        m_film.GetLayer(m_layers.luminance2 >= 0 ? m_layers.luminance2 : m_layers.luminance1);
    CZRTSampleBuffer* occlusion = m_layers.occlusion < 0 ? nullptr : m_film.GetLayer(m_layers.occlusion);
    for (int i = 0; i < count; i++) {
        const int x = tile.x + i % tile.width, y = tile.y + i / tile.width;
        const CZVector2 offset = m_settings.filmFilter ? places[i] - CZVector2(0.5f, 0.5f) : CZVector2();
        luminance->AddAt(x, y, level.rays[i].color, offset);
        if (occlusion) occlusion->SplatScalar(x, y, level.rays[i].occlusion, offset.x, offset.y);
    }
    if (m_layerRequest != 0) SplatLayers(worker);
    context.stats.stepsDone += kRoundSteps;
    context.stats.computedPixels += count;
    return true;
}

// ---- 10: the end

void CZRTController::PassFinish() {
    m_stats.stepsDone = m_stats.stepsTotal;
    AdvanceState();
}

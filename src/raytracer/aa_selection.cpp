// Which pixels get further samples: those at the edge of a shape, of a shadow, or of what is reflected.
#include "raytracer/aa_selection.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "raytracer/rt_controller.h"

const CZVector2* ZGetAAOffsets(int samplesPerPixel) {
    static const CZVector2 kFor5[] = {{0.3f, 0.1f}, {0.7f, 0.9f}, {0.9f, 0.3f}, {0.1f, 0.7f}};
    static const CZVector2 kFor9[] = {
        {5 / 18.0f, 17 / 18.0f}, {7 / 18.0f, 3 / 18.0f},  {0.5666667f, 15 / 18.0f}, {1 / 18.0f, 5 / 18.0f},
        {15 / 18.0f, 7 / 18.0f}, {3 / 18.0f, 11 / 18.0f}, {17 / 18.0f, 13 / 18.0f}, {13 / 18.0f, 1 / 18.0f}};
    static const CZVector2 kFor16[] = {
        {0.625f, 0.0625f}, {0.875f, 0.1875f}, {0.125f, 0.0625f}, {0.375f, 0.6875f}, {0.875f, 0.4375f},
        {0.625f, 0.5625f}, {0.375f, 0.9375f}, {0.625f, 0.3125f}, {0.125f, 0.5625f}, {0.125f, 0.8125f},
        {0.375f, 0.1875f}, {0.875f, 0.9375f}, {0.875f, 0.6875f}, {0.125f, 0.3125f}, {0.625f, 0.8125f}};
    switch (samplesPerPixel) {
        case 5:
            return kFor5;
        case 9:
            return kFor9;
        case 16:
            return kFor16;
        case 256:
            break;
        default:
            return nullptr;
    }
    static const auto kFor256 = [] {
        std::array<CZVector2, 255> offsets;
        CZHammersley sequence;
        sequence.Init(256);
        float u, v;
        sequence.NextPoint2D(&u, &v);
        for (CZVector2& offset : offsets) sequence.NextPoint2D(&offset.x, &offset.y);
        return offsets;
    }();
    return kFor256.data();
}

// ---- 7: the selection

void CZRTController::PassSelectAA() {
    if (m_redo.aaSelection) {
        const bool selects = m_settings.antiAliasing == kZRTAntiAliasingAdaptive &&
                             m_settings.samplesPerPixel > 1 && m_width > 1 && m_height > 1;
        ResetAASelection(!selects);
        for (int t = 0; selects && t < m_tiles.GetCount(); t++) {
            // Each pair of neighbours is compared once, by the one to the left or below.
            const CZRTTileRef tile = m_tiles.GetTile(t);
            const CZRTPixelBox& box = m_tiles.GetBox();
            for (int y = tile.y; y < tile.y + tile.height; y++) {
                for (int x = tile.x; x < tile.x + tile.width; x++) {
                    for (auto [dx, dy] : {std::pair(1, 0), {0, 1}, {1, 1}, {1, -1}}) {
                        const int nx = x + dx, ny = y + dy;
                        if (nx > box.x1 || ny > box.y1 || ny < box.y0) continue;
                        const int column = (nx - box.x0) / kZRTTileSize, row = (ny - box.y0) / kZRTTileSize;
                        const int other = row * m_tiles.GetAcross() + column;
                        CompareForAA(tile, other == t ? tile : m_tiles.GetTile(other), x, y, nx, ny);
                    }
                }
            }
            m_stats.stepsDone++;
        }
        m_redo.aaSelection = false;
    }
    AdvanceState();
}

void CZRTController::ResetAASelection(bool all) {
    for (int t = 0; t < m_tiles.GetCount(); t++) {
        const CZRTTileRef tile = m_tiles.GetTile(t);
        if (!all && !m_redo.directLight && m_aaChanges.Any() && !(*tile.flags & kZTileTraceAA)) {
            *tile.flags &= ~kZTileSelectAA;
            continue;
        }
        *tile.flags |= kZTileSelectAA;
        for (int i = 0; i < tile.GetPixelCount(); i++) tile.hits[i].flags &= ~uint32_t(kZPixelAntiAliased);
        tile.aa->selectedPixels = 0;
        tile.aa->samples.clear();
    }
}

void CZRTController::CompareForAA(const CZRTTileRef& a, const CZRTTileRef& b, int ax, int ay, int bx,
                                  int by) {
    CZRTPixelHit& hitA = a.hits[(ay - a.y) * a.width + ax - a.x];
    CZRTPixelHit& hitB = b.hits[(by - b.y) * b.width + bx - b.x];
    if (hitA.flags & hitB.flags & kZPixelAntiAliased) return;
    if (hitA.shape == hitB.shape) {
        // Within a shape only what is seen as an edge counts, and only where there can be one.
        const bool sameLight = !m_settings.shadowTests || ((hitA.flags ^ hitB.flags) & kZPixelLightBits) == 0;
        if (hitA.primitive == hitB.primitive && hitA.reflectionShape == hitB.reflectionShape &&
            hitA.transmissionShape == hitB.transmissionShape && sameLight)
            return;
        const uint8_t* colorA = m_image.GetPixels() + (size_t(ay) * m_width + ax) * 3;
        const uint8_t* colorB = m_image.GetPixels() + (size_t(by) * m_width + bx) * 3;
        int difference = 0;
        for (int i = 0; i < 3; i++) difference = std::max(difference, std::abs(colorA[i] - colorB[i]));
        if (difference < m_settings.antiAliasingThreshold8) return;
    }
    for (auto [hit, tile] : {std::pair(&hitA, &a), std::pair(&hitB, &b)}) {
        if ((hit->flags & kZPixelAntiAliased) || !(*tile->flags & kZTileSelectAA)) continue;
        hit->flags |= kZPixelAntiAliased;
        tile->aa->selectedPixels++;
    }
}

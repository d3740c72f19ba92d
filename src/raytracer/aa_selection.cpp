// Selects the pixels that get further samples: those at the edge of a shape, of a shadow, or of a reflection.
#include "raytracer/aa_selection.h"

#include <algorithm>
#include <array>
#include <bit>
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
    const bool selects = m_settings.antiAliasing == kZRTAntiAliasingAdaptive &&
                         m_settings.samplesPerPixel > 1 && m_width > 1 && m_height > 1;
    // An edge lies between two pixels, so also check the tiles next to a stale one.
    std::vector<int> stale;
    for (int t = 0; t < m_tiles.GetCount(); t++)
        if (m_tiles.HasFlagsAround(t, kZTileSelect)) stale.push_back(t);
    std::vector<uint64_t> selected(stale.size());
    if (selects) {
        m_queue.Fill(0, int(stale.size()));
        ZRunRTWorkers(m_workerCount, [&](int) {
            for (int i; m_queue.Pop(&i);) selected[i] = FindEdgePixels(stale[i]);
        });
        m_stats.stepsDone += m_tiles.GetCount();
    }
    for (size_t i = 0; i < stale.size(); i++) {
        const CZRTTileRef tile = m_tiles.GetTile(stale[i]);
        *tile.flags &= ~kZTileSelect;
        if (selected[i] == tile.aa->selected) continue;
        tile.aa->selected = selected[i];
        *tile.flags |= kZTileTraceAA;
    }
    AdvanceState();
}

// Finds the pixels of a tile that differ from any of their eight neighbours; the result has a bit for each.
uint64_t CZRTController::FindEdgePixels(int index) {
    const CZRTTileRef tile = m_tiles.GetTile(index);

    // The samples of the tile's pixels and of those around it.
    constexpr int kSide = kZRTTileSize + 2;
    CZRTMainSample samples[kSide * kSide];
    for (int y = -1; y <= tile.height; y++)
        for (int x = -1; x <= tile.width; x++)
            samples[(y + 1) * kSide + x + 1] = m_tiles.GetMainSample(tile.x + x, tile.y + y);

    // The displayed colours, computed on demand.
    struct Shown {
        bool isKnown = false;
        uint8_t rgb[3];
    };
    Shown shown[kSide * kSide];
    const auto getShown = [&](int place) {
        if (!shown[place].isKnown)
            m_film.GetRGB8(m_layers.luminance1, *samples[place].color, shown[place].rgb);
        shown[place].isKnown = true;
        return shown[place].rgb;
    };

    uint64_t selected = 0;
    constexpr int kNeighbours[8] = {1, -1, kSide, -kSide, kSide + 1, kSide - 1, -kSide + 1, -kSide - 1};
    for (int y = 0; y < tile.height; y++) {
        for (int x = 0; x < tile.width; x++) {
            const int place = (y + 1) * kSide + x + 1;
            for (int step : kNeighbours) {
                const CZRTPixelHit *own = samples[place].hit, *other = samples[place + step].hit;
                if (!other || !IsEdge(*own, *other)) continue;
                if (own->shape == other->shape && !HasOtherColor(getShown(place), getShown(place + step)))
                    continue;
                selected |= uint64_t(1) << (y * tile.width + x);
                break;
            }
        }
    }
    return selected;
}

// Whether there can be an edge between two pixels: another shape, triangle, shadow or reflection.
bool CZRTController::IsEdge(const CZRTPixelHit& a, const CZRTPixelHit& b) const {
    return a.shape != b.shape || a.primitive != b.primitive || a.reflectionShape != b.reflectionShape ||
           a.transmissionShape != b.transmissionShape ||
           (m_settings.shadowTests && ((a.flags ^ b.flags) & kZPixelLightBits) != 0);
}

bool CZRTController::HasOtherColor(const uint8_t a[3], const uint8_t b[3]) const {
    for (int i = 0; i < 3; i++)
        if (std::abs(a[i] - b[i]) >= m_settings.antiAliasingThreshold8) return true;
    return false;
}

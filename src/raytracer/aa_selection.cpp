// Which pixels get further samples: those at the edge of a shape, of a shadow, or of what is reflected.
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
    if (m_redo.aaSelection) {
        const bool selects = m_settings.antiAliasing == kZRTAntiAliasingAdaptive &&
                             m_settings.samplesPerPixel > 1 && m_width > 1 && m_height > 1;
        ResetAASelection(!selects);
        if (selects) {
            // Workers only look at the hits; the marks are set when all have ended.
            std::vector<uint64_t> selected(size_t(m_tiles.GetCount()));
            m_queue.Reserve(m_tiles.GetCount());
            for (int t = 0; t < m_tiles.GetCount(); t++)
                if (m_tiles.GetFlags(t) & kZTileSelectAA) m_queue.Push(t);
            ZRunRTWorkers(m_workerCount, [&](int) {
                for (int t; m_queue.Pop(&t);) selected[t] = FindEdgePixels(t);
            });
            for (int t = 0; t < m_tiles.GetCount(); t++) {
                const CZRTTileRef tile = m_tiles.GetTile(t);
                tile.aa->selectedPixels += std::popcount(selected[t]);
                for (uint64_t rest = selected[t]; rest != 0; rest &= rest - 1)
                    tile.hits[std::countr_zero(rest)].flags |= kZPixelAntiAliased;
            }
            m_stats.stepsDone += m_tiles.GetCount();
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

// The pixels of a tile that differ from one of their eight neighbours, as bits.
uint64_t CZRTController::FindEdgePixels(int index) {
    const CZRTTileRef tile = m_tiles.GetTile(index);
    const CZRTPixelBox& box = m_tiles.GetBox();

    // The tile's pixels and those around it, null outside of the picture.
    constexpr int kSide = kZRTTileSize + 2;
    const CZRTPixelHit* hits[kSide * kSide] = {};
    CZRTTileRef around[3][3];
    for (int dy = 0; dy < 3; dy++) {
        for (int dx = 0; dx < 3; dx++) {
            const int column = index % m_tiles.GetAcross() + dx - 1;
            if (column >= 0 && column < m_tiles.GetAcross())
                around[dy][dx] = m_tiles.GetTile(index + (dy - 1) * m_tiles.GetAcross() + dx - 1);
        }
    }
    for (int y = -1; y <= tile.height; y++) {
        for (int x = -1; x <= tile.width; x++) {
            if (tile.x + x < box.x0 || tile.x + x > box.x1 || tile.y + y < box.y0 || tile.y + y > box.y1)
                continue;
            const CZRTTileRef& at = around[y < 0             ? 0
                                           : y < tile.height ? 1
                                                             : 2][x < 0            ? 0
                                                                  : x < tile.width ? 1
                                                                                   : 2];
            hits[(y + 1) * kSide + x + 1] = &at.hits[(tile.y + y - at.y) * at.width + tile.x + x - at.x];
        }
    }

    uint64_t selected = 0;
    constexpr int kNeighbours[8] = {1, -1, kSide, -kSide, kSide + 1, kSide - 1, -kSide + 1, -kSide - 1};
    for (int y = 0; y < tile.height; y++) {
        for (int x = 0; x < tile.width; x++) {
            const int place = (y + 1) * kSide + x + 1;
            for (int step : kNeighbours) {
                const CZRTPixelHit* other = hits[place + step];
                if (!other || !IsEdge(*hits[place], *other)) continue;
                const int dy = (step + kSide + 1) / kSide - 1, dx = step - dy * kSide;
                if (hits[place]->shape == other->shape &&
                    !HasOtherColor(tile.x + x, tile.y + y, tile.x + x + dx, tile.y + y + dy))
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

bool CZRTController::HasOtherColor(int ax, int ay, int bx, int by) const {
    const uint8_t* a = m_image.GetPixels() + (size_t(ay) * m_width + ax) * 3;
    const uint8_t* b = m_image.GetPixels() + (size_t(by) * m_width + bx) * 3;
    for (int i = 0; i < 3; i++)
        if (std::abs(a[i] - b[i]) >= m_settings.antiAliasingThreshold8) return true;
    return false;
}

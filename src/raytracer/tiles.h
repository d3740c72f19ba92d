// The tiles of 8 x 8 pixels in which a picture is rendered, row by row from the bottom, and what a render
// keeps of their samples for the next one.
#pragma once

#include <cstdint>
#include <vector>

#include "core/rt_ray.h"
#include "raytracer/sample_buffer.h"

constexpr int kZRTTilePixels = kZRTTileSize * kZRTTileSize;

// What has to be done again in a tile.
enum EZRTTileFlag : uint8_t {
    kZTileTraceMain = 1 << 0,
    kZTileTraceAA = 1 << 1,
    kZTileShade = 1 << 2,
    kZTileSelectAA = 1 << 3,
    kZTileMainReplaced = 1 << 4,  // the main samples were shaded again, so the others have to follow
};

// The pixels of a tile that get further samples, and those samples.
struct CZRTTileAA {
    int selectedPixels = 0;
    std::vector<CZRTPixelHit> samples;
};

// One tile as a worker holds it. Without a tile the index is -1.
struct CZRTTileRef {
    int index = -1;
    int x = 0;  // of the first pixel
    int y = 0;
    int width = 0;
    int height = 0;
    CZRTPixelHit* hits = nullptr;  // width x height, row by row
    CZRTTileAA* aa = nullptr;
    uint8_t* flags = nullptr;

    int GetPixelCount() const { return width * height; }
};

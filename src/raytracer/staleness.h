// Tracks which results the next render must compute again.
//
// Code that detects a change marks the results that it makes stale; only the pass that recomputes a result
// clears its mark. So changes may come together, in any order and in the middle of a render, independently of
// each other.
#pragma once

#include "raytracer/tiles.h"

class CZRTStaleness {
public:
    explicit CZRTStaleness(CZRTTiles* tiles) : m_tiles(tiles) {}

    // ---- The scene

    bool shapes = true;  // the list of shapes
    bool sceneTree = true;
    bool meshTrees = true;
    bool lights = true;
    bool lightCache = true;  // and the brightness that depends on it
    bool brightness = true;

    // ---- The picture: all of it, unless a function names tiles

    void MarkEverything();  // including the scene
    void MarkHits();
    void MarkTile(int tile) { m_tiles->GetFlags(tile) |= kZTileTrace | kZTileTraceAA; }
    void MarkPixels(int x0, int y0, int x1, int y1) {
        m_tiles->MarkPixels(x0, y0, x1, y1, kZTileTrace | kZTileTraceAA);
    }
    void MarkShadows() { m_tiles->MarkAll(kZTileLight | kZTileLightAA); }
    void MarkColors() { m_tiles->MarkAll(kZTileShade | kZTileShadeAA); }
    void MarkColors(int tile) { m_tiles->GetFlags(tile) |= kZTileShade | kZTileShadeAA; }
    void MarkSmoothing() { m_tiles->MarkAll(kZTileSelect | kZTileTraceAA); }

    // Whether every pixel has a current sample, except in marked tiles. If not, it isn't worth looking for
    // changes in single tiles.
    bool HasPicture() const { return m_hasPicture; }
    void FinishPicture() { m_hasPicture = true; }

private:
    CZRTTiles* m_tiles;
    bool m_hasPicture = false;
};

// What the next render has to work out again.
//
// Whoever notices a change marks what it makes stale; only the pass that works something out again takes the
// mark back. So changes may come together, in any order and in the middle of a render, and nobody has to know
// what others have marked.
#pragma once

#include "raytracer/tiles.h"

class CZRTStaleness {
public:
    explicit CZRTStaleness(CZRTTiles* tiles) : m_tiles(tiles) {}

    // ---- Of the scene

    bool shapes = true;  // the list of them
    bool sceneTree = true;
    bool meshTrees = true;
    bool lights = true;
    bool lightCache = true;  // and the brightness that follows from it
    bool brightness = true;

    // ---- Of the picture. All of it, unless tiles are named.

    void MarkEverything();  // the scene, too
    void MarkHits();
    void MarkTile(int tile) { m_tiles->GetFlags(tile) |= kZTileTrace | kZTileTraceAA; }
    void MarkPixels(int x0, int y0, int x1, int y1) {
        m_tiles->MarkPixels(x0, y0, x1, y1, kZTileTrace | kZTileTraceAA);
    }
    void MarkShadows() { m_tiles->MarkAll(kZTileLight | kZTileLightAA); }
    void MarkColors() { m_tiles->MarkAll(kZTileShade | kZTileShadeAA); }
    void MarkColors(int tile) { m_tiles->GetFlags(tile) |= kZTileShade | kZTileShadeAA; }
    void MarkSmoothing() { m_tiles->MarkAll(kZTileSelect | kZTileTraceAA); }

    // Whether every pixel has a sample of the scene as it is, but for tiles that are marked. Else changes of
    // single tiles aren't worth looking for.
    bool HasPicture() const { return m_hasPicture; }
    void FinishPicture() { m_hasPicture = true; }

private:
    CZRTTiles* m_tiles;
    bool m_hasPicture = false;
};

/*
 * Makes the next render trace the whole picture again, with or without the scene's results.
 */
#include "raytracer/staleness.h"

void CZRTStaleness::MarkEverything() {
    shapes = sceneTree = meshTrees = lights = lightCache = brightness = true;
    MarkHits();
}

void CZRTStaleness::MarkHits() {
    m_tiles->MarkAll(kZTileTrace | kZTileTraceAA);
    m_hasPicture = false;
}

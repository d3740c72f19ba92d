// Tells whether a picture of the scene is still up to date.
#pragma once

#include <cstdint>

class CZCamera;
class CZWorld;

// A number that changes with everything visible of the world through the camera: places, shapes, surfaces,
// lights and visibility. The world may be null.
uint64_t ZGetSceneStamp(CZWorld* world, const CZCamera& camera);

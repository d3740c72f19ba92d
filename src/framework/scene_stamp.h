// Tells whether a picture still shows the scene as it is.
#pragma once

#include <cstdint>

class CZCamera;
class CZWorld;

// A number that changes with whatever can be seen of the world through the camera: places, shapes, surfaces,
// lights and what is shown at all. The world may be null.
uint64_t ZGetSceneStamp(CZWorld* world, const CZCamera& camera);

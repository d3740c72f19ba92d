// The small meshes with which particles are drawn.
#pragma once

#include <vector>

#include "core/vectors.h"

constexpr int kZParticleShapeCount = 7;  // triangle, star, square, disc, cube, sphere, cone

// The format in which it is uploaded to a graph port.
struct CZParticleVertex {
    CZVector3 position;
    CZVector2 uv;
};

// Three vertices per triangle. A particle of size 1 is about 0.1 wide.
std::vector<CZParticleVertex> ZMakeParticleTemplate(int shape);

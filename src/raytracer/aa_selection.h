// Where the further samples of an anti-aliased pixel lie.
#pragma once

#include "core/vectors.h"

// One place less than samples (the main sample isn't among them), from the pixel's corner; null for a number
// of samples that there is no pattern for. The largest pattern is made on first use: ask before workers
// start.
const CZVector2* ZGetAAOffsets(int samplesPerPixel);

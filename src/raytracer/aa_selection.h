// The positions of further samples within an anti-aliased pixel.
#pragma once

#include "core/vectors.h"

// Returns samplesPerPixel - 1 offsets from the pixel's corner, as the main sample isn't among them; null when
// there is no pattern for this number. The largest pattern is built on first use, so call this before workers
// start.
const CZVector2* ZGetAAOffsets(int samplesPerPixel);

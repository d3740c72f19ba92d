// How many samples a pixel can have.
#pragma once

// The nearest of 1, 5, 9, 16 and 256, and the smaller one in a tie; negative counts give the largest.
int ZRTQuantizeSampleCount(int count);

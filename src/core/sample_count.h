// How many samples a pixel can have.
#pragma once

// The nearest of 1, 5, 9, 16 and 256, the smaller one of two that are equally near; a negative count
// stands for the most.
int ZRTQuantizeSampleCount(int count);

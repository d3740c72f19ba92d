/*
 * Rounds a count to an allowed one by linear search.
 */
#include "core/sample_count.h"

#include <cstdlib>

int ZRTQuantizeSampleCount(int count) {
    constexpr int kCounts[] = {1, 5, 9, 16, 256};
    if (count < 0 || count > 256) return 256;
    int nearest = kCounts[0];
    // Ascending order and '<' settle ties downwards: 7 gives 5.
    for (int candidate : kCounts)
        if (std::abs(candidate - count) < std::abs(nearest - count)) nearest = candidate;
    return nearest;
}

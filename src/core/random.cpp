/*
 * One shared Mersenne Twister, whose upper 15 bits become the result.
 */
#include "core/random.h"

#include <random>

static std::mt19937 s_generator;

int ZRand() {
    return int(s_generator() >> 17);
}

void ZSeedRand(uint32_t seed) {
    s_generator.seed(seed);
}

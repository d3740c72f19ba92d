// Feeds damaged bytes to a reader and reports every input at which it hangs or takes too much memory.
//
// The damage is the same on every run: the good bytes are cut off everywhere, and bytes and words in
// them are replaced by others, extreme ones above all. A crash needs no report of its own, but the input
// is printed before it kills the program; the sanitizer build finds what doesn't crash.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

struct FuzzLimits {
    int rounds = 2000;                  // changed inputs, besides those that are cut off
    size_t memory = size_t(512) << 20;  // held at once
    int seconds = 5;                    // for one input
    unsigned seed = 1;
};

// The reader takes any bytes; what it answers doesn't matter.
void FuzzRecord(const std::string& good, const std::function<void(const uint8_t* bytes, size_t size)>& read,
                const FuzzLimits& limits = {});

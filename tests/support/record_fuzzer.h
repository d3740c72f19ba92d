// Passes damaged bytes to a reader, and reports every input at which it hangs or allocates too much memory.
//
// The damage is the same in every run: the valid bytes are truncated at each place, and bytes and words in
// them are replaced, often by extreme values. After a crash, the input is printed before the program ends.
// The sanitizer build also finds errors that don't crash.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

struct FuzzLimits {
    int rounds = 2000;                  // changed inputs, in addition to the truncated ones
    size_t memory = size_t(512) << 20;  // bytes allocated at the same time
    int seconds = 5;                    // for one input
    unsigned seed = 1;
};

// The reader must accept any bytes; its result doesn't matter.
void FuzzRecord(const std::string& good, const std::function<void(const uint8_t* bytes, size_t size)>& read,
                const FuzzLimits& limits = {});

// The data maps of a stream during loading, for use by its later blocks.
//
// Entry n stands for the n-th data map of the stream's interface block. It is a tracked reference: a data map
// that is dropped as a duplicate, or deleted while the download goes on, leaves an empty entry, and its bulk
// data is skipped.
#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "entity/entity_addr.h"

struct CZLoadedDataMap {
    // The loaded data map, which later blocks fill.
    CZEntityAddr loaded;
    int classId = 0;  // of the loaded one, even after its deletion
    // Older data maps with the same name, which take over the loaded content.
    std::vector<std::unique_ptr<CZEntityAddr>> substitutes;
};

// A deque, because a reference may not move in memory.
using CZLoadedDataMaps = std::deque<CZLoadedDataMap>;

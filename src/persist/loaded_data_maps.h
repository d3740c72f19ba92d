// The data maps of a stream that is being loaded, as its later blocks find them.
//
// Entry n stands for the n-th data map of the stream's interface block. It is a tracked reference: a
// data map that is dropped as a duplicate, or deleted while the download goes on, leaves an empty
// entry, and its bulk data is skipped.
#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "entity/entity_addr.h"

struct CZLoadedDataMap {
    // What was loaded, and fills itself from the later blocks.
    CZEntityAddr loaded;
    int classId = 0;  // of the loaded one, also when it is gone
    // Older data maps of the same name that take over what was loaded.
    std::vector<std::unique_ptr<CZEntityAddr>> substitutes;
};

// A deque, because a reference may not move in memory.
using CZLoadedDataMaps = std::deque<CZLoadedDataMap>;

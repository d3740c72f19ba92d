/*
 * Checks an allocator that serves requests from blocks and keeps them across resets, by comparing
 * returned addresses and the reported footprint.
 */
#include "core/pool_allocator.h"

#include <cstdint>
#include <cstring>
#include <gtest/gtest.h>

TEST(PoolAllocator, FillsItsBlocksInSteps) {
    CZPoolAllocator pool;
    pool.Init(CZAlignment(64), 0);
    EXPECT_EQ(pool.GetMemoryFootprint(), 1024u);
    char* first = static_cast<char*>(pool.Alloc(1));
    EXPECT_EQ(reinterpret_cast<uintptr_t>(first) % 64, 0u);
    EXPECT_EQ(pool.Alloc(8), first + 8);
    // An empty request returns the next free address but takes no space, so the 126 calls below
    // fill bytes 16 to 1024 exactly and one more needs a second block.
    EXPECT_EQ(pool.Alloc(0), first + 16);
    for (int i = 2; i < 128; i++) pool.Alloc(8);
    EXPECT_EQ(pool.GetMemoryFootprint(), 1024u);
    pool.Alloc(8);
    EXPECT_EQ(pool.GetMemoryFootprint(), 2048u);
}

TEST(PoolAllocator, ReusesEveryBlockAfterAReset) {
    CZPoolAllocator pool;
    pool.Init(CZAlignment(), 1);
    void* oversize = nullptr;
    size_t footprint = 0;
    for (int round = 0; round < 5; round++) {
        for (int i = 0; i < 10; i++) memset(pool.Alloc(600), round, 600);
        void* large = pool.Alloc(5000);
        memset(large, round, 5000);
        // The first round sets what later ones must repeat: after Reset, the large request gets
        // its old address again and the footprint doesn't grow.
        if (round == 0) {
            oversize = large;
            footprint = pool.GetMemoryFootprint();
        }
        EXPECT_EQ(large, oversize);
        EXPECT_EQ(pool.GetMemoryFootprint(), footprint);
        pool.Reset();
    }
    EXPECT_EQ(footprint, 11 * 1024u);
    pool.FreeAll();
    EXPECT_EQ(pool.GetMemoryFootprint(), 0u);
}

/*
 * Checks that an allocation beyond the counter's limit calls the new-handler and is tried again,
 * or throws when no handler is installed.
 */
#include "core/aligned_block.h"

#include <gtest/gtest.h>
#include <new>

#include "core/flex_array.h"
#include "support/allocation_counter.h"

// When memory runs out, the out-of-memory handler is called, and the allocation is tried again.
TEST(AlignedBlock, AsksTheOutOfMemoryHandlerAndTriesAgain) {
    static AllocationCounter* s_memory;
    static int s_calls;
    // A lambda passed as std::new_handler can't capture, so it works through statics, and a
    // repeated run must count from zero again.
    s_calls = 0;
    CZLongFArray array;
    {
        AllocationCounter memory(1000);
        s_memory = &memory;
        const std::new_handler old = std::set_new_handler([] {
            if (++s_calls == 2) s_memory->SetLimit(100000);
        });
        array.Reserve(1000);
        std::set_new_handler(old);
    }
    EXPECT_EQ(s_calls, 2);
    EXPECT_EQ(array.GetCapacity(), 1000);
}

TEST(AlignedBlock, ThrowsWithoutAHandler) {
    AllocationCounter memory(1000);
    CZLongFArray array;
    array.Add(5);
    EXPECT_THROW(array.Reserve(1000), std::bad_alloc);
    // The failed Reserve must leave the old block intact.
    EXPECT_EQ(array[0], 5);
    EXPECT_THROW(array.Reserve(INT_MAX), std::bad_alloc);
}

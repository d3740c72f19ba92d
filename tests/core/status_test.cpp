#include "core/status.h"

#include <gtest/gtest.h>

TEST(Status, NothingToDoIsASuccess) {
    EXPECT_FALSE(ZFailed(kZDone));
    EXPECT_FALSE(ZFailed(kZNothingToDo));
    EXPECT_TRUE(ZFailed(kZBadStream));
}

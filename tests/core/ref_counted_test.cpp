/*
 * Checks objects that count their owners, and the pointers that do the counting, with a class that
 * records its last releases and living instances in two counters. Each test clears these first,
 * since they outlast it.
 */
#include "core/ref_counted.h"

#include <gtest/gtest.h>

namespace {

int s_lastReleases, s_living;

class Shared : public CZRefCounted {
public:
    Shared() { s_living++; }

protected:
    ~Shared() override { s_living--; }
    void OnLastRelease() override { s_lastReleases++; }
};

}  // namespace

TEST(RefCounted, TheLastReleaseDeletesTheObject) {
    s_lastReleases = s_living = 0;
    Shared* object = new Shared;
    // A new object already has a count of 1 for its creator.
    EXPECT_EQ(object->AddRef(), 2);
    EXPECT_EQ(object->Release(), 1);
    EXPECT_EQ(s_living, 1);
    EXPECT_EQ(object->Release(), 0);
    EXPECT_EQ(s_lastReleases, 1);
    EXPECT_EQ(s_living, 0);
}

TEST(RefCounted, PointersCountForTheirOwners) {
    s_lastReleases = s_living = 0;
    {
        CZRefPtr<Shared> first = ZMakeRef<Shared>();
        CZRefPtr<Shared> second = first;
        EXPECT_EQ(first->GetRefCount(), 2);
        CZRefPtr<Shared> moved = std::move(second);
        EXPECT_FALSE(second);
        EXPECT_EQ(first->GetRefCount(), 2);
        moved = moved;
        // Share adds an owner for the raw pointer, and the assignment drops the one that moved
        // had, so the count is 2 again.
        moved = CZRefPtr<Shared>::Share(first.Get());
        EXPECT_EQ(first->GetRefCount(), 2);
        moved = nullptr;
        EXPECT_EQ(first->GetRefCount(), 1);
        // Detach gives up the pointer without releasing it, and Adopt takes over that count
        // without adding one. The temporary ends with this statement and deletes the object.
        CZRefPtr<Shared>::Adopt(first.Detach());
        EXPECT_EQ(s_living, 0);
    }
    EXPECT_EQ(s_lastReleases, 1);
}

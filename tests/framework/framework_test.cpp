#include "framework/framework.h"

#include "core/status.h"
#include "framework/framework_mgr.h"
#include "scene/null_object.h"
#include "scene/universe.h"
#include "scene/world.h"
#include "support/test_framework.h"

#include <gtest/gtest.h>

TEST(Framework, ComesAndGoesWithItsScene) {
    for (const bool passive : {false, true}) {
        TestFramework framework(passive);
        TestFramework other(!passive);
        ASSERT_TRUE(framework->CreateWorld());
        framework.Add<CZNullObject>();
        EXPECT_EQ(framework->GetCurrentWorld()->GetObjects().GetCount(), 1);
        framework.Tick(0.05f);
        other.Tick(0.05f);
    }
}

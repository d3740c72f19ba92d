// The helpers that actions share: writing parameters, and playing drivers to their end.
#include "behavior/action_util.h"

#include <gtest/gtest.h>

#include "animation/ks_anim_drivers.h"
#include "animation/value_anim_drivers.h"
#include "entity/action.h"
#include "entity/clock.h"
#include "scene/composite_object.h"
#include "scene/null_object.h"
#include "scene/pose_mixer.h"
#include "scene/world.h"
#include "support/test_framework.h"

namespace {

// Moves an object along the x axis.
class MoveAction : public CZAction {
public:
    int GetTypeId() const override { return kZClassSetParamValAction; }
    void Reset() override {
        // The play is stopped before the base class resets the rest of the action.
        play.Stop();
        CZAction::Reset();
    }
    // Covers 8 units in 2 seconds, so each second is worth 4 units along x. The late time is
    // passed on, which makes a late start begin further along the way.
    void Start(float late) override {
        CZParamValue from, to;
        from.SetVector3({0, 0, 0});
        to.SetVector3({8, 0, 0});
        play.Start(from, to, 2, kZInterpLinear, late);
    }
    void Stop() override { play.Stop(); }

    CZGoalPlay play{this};
};

class ActionUtilTest : public testing::Test {
protected:
    ActionUtilTest() {
        world = framework->CreateWorld();
        framework->GetClock()->Run();
        group = framework.Add<CZCompositeObject>();
        world->AddChild(group);
        object = framework.Add<CZNullObject>();
        group->AddChild(object);
        TieToGroup(framework, object->GetKS(), group->GetKS());
        framework.Tick(0.1f);
    }

    // The keys get times but no values here. In the tests of the play, the positions come from the
    // from and to values that MoveAction hands over. The driver is added as active and writes to
    // the pose mixer of the object.
    CZKSPosAnimDriver* MakeDriver(std::initializer_list<float> times) {
        auto* map = framework.Add<CZKeyedAnimMap_Vct3>();
        for (const float time : times) map->CreateKeyAt(time, false);
        auto* driver = static_cast<CZKSPosAnimDriver*>(framework->CreateProcessor(kZClassKSPosAnimDriver));
        driver->Init(nullptr, 0, framework->GetPoseMixer(object->GetKS(), driver->GetPriority(), true),
                     nullptr, map);
        framework->AddProcessor(driver, true);
        return driver;
    }
    // Lets the scene run in steps of 0.1 and returns the x position after the last one.
    float Run(int tenths) {
        for (int i = 0; i < tenths; i++) framework.Tick(0.1f);
        return object->GetKS()->GetPosition().x;
    }

    TestFramework framework;
    CZWorld* world;
    CZCompositeObject* group;
    CZNullObject* object;
};

}  // namespace

TEST_F(ActionUtilTest, AnEditedObjectKeepsItsNewPlaceInItsGroup) {
    CZParamValue value;
    value.SetVector3({1, 2, 3});
    ZApplyParam(object->GetKS(), kZParamKSPosition, 0, value);
    // Running on after the edit shows that the tie to the group doesn't pull the object back to
    // its old place.
    EXPECT_EQ(Run(3), 1);
    // The offset is added to the present position, so x goes from 1 to 2. With the group at 10,
    // the object ends at 10 + 2 = 12.
    ZApplyParamOffset(object->GetKS(), kZParamKSPosition, 0, value);
    EXPECT_EQ(Run(3), 2);

    // From there, it follows the group.
    value.SetVector3({10, 0, 0});
    ZApplyParam(group->GetKS(), kZParamKSPosition, 0, value);
    EXPECT_EQ(Run(3), 12);
}

// An additive animation lifts the object, also in the picture that follows the action.
TEST_F(ActionUtilTest, AnEditedObjectKeepsWhatAnAnimationAdds) {
    auto* map = framework.Add<CZKeyedAnimMap_Float>();
    // The single key has the value 1, so the additive driver lifts y from 0 to 1 and holds it
    // there.
    map->SetKeyValue(map->CreateKeyAt(0, false), 1);
    auto* driver = static_cast<CZFloatAnimDriver*>(framework->CreateProcessor(kZClassFloatAnimDriver));
    driver->Init(nullptr, 0, map, object->GetKS(), kZParamKSPositionY);
    driver->SetAdditive(true);
    driver->SetEndModes(kZAnimHold);
    framework->AddProcessor(driver, true);
    Run(1);
    CZParamValue value;
    value.SetFloat(5);
    // Writing x or z must not take the lifted y as the new base, or the driver would add its 1
    // again and y would become 2. It is checked before the next tick and again after two.
    for (const int part : {kZParamKSPositionX, kZParamKSPositionZ}) {
        ZApplyParam(object->GetKS(), part, 0, value);
        EXPECT_FLOAT_EQ(object->GetKS()->GetPosition().y, 1);
    }
    EXPECT_FLOAT_EQ(Run(2), 5);
    EXPECT_FLOAT_EQ(object->GetKS()->GetPosition().y, 1);

    // It isn't added twice to what another animation writes.
    MakeDriver({0})->SetEndModes(kZAnimHold);
    Run(2);
    ZApplyParam(object->GetKS(), kZParamKSScaleX, 0, value);
    EXPECT_FLOAT_EQ(object->GetKS()->GetPosition().y, 1);
}

TEST_F(ActionUtilTest, PlaysToTheGoalAndStops) {
    auto* action = framework.Add<MoveAction>();
    // This driver has three keys and is refused, while the ones accepted below are added in the
    // same way but have two. After the refusal the play has no driver.
    CZKSPosAnimDriver* other = MakeDriver({0, 1, 2});
    EXPECT_FALSE(action->play.SetDriver(other));
    EXPECT_FALSE(action->play.GetDriver());
    // Otherwise it would go on writing to the same pose mixer as the drivers below.
    framework->DeactivateProcessor(other);

    // The times of the keys can be later or earlier than the duration of the play.
    for (const auto& times : {std::initializer_list<float>{5, 7}, {0, 0.5f}}) {
        CZKSPosAnimDriver* driver = MakeDriver(times);
        ASSERT_TRUE(action->play.SetDriver(driver));
        // Taking over a driver switches it off until the play starts.
        EXPECT_FALSE(driver->IsActive());
        action->Start(0.5f);
        // The start is 0.5 late and five ticks add 0.5, so 1 of the 2 seconds has passed and x is
        // halfway, at 4. Twelve more ticks go beyond the end, where x stays at 8 and the driver is
        // switched off.
        EXPECT_NEAR(Run(5), 4, 0.01f);
        EXPECT_TRUE(action->play.IsRunning());
        EXPECT_NEAR(Run(12), 8, 0.01f);
        EXPECT_FALSE(action->play.IsRunning());
        EXPECT_FALSE(driver->IsActive());
    }
}

TEST_F(ActionUtilTest, OutlivesItsDriver) {
    auto* action = framework.Add<MoveAction>();
    CZKSPosAnimDriver* driver = MakeDriver({0, 1});
    action->play.SetDriver(driver);
    action->Start(0);
    Run(2);
    // The driver is deleted in the middle of the play. The play has to forget it, so that Stop
    // does no harm and a new Start doesn't count as running.
    framework->DeleteProcessor(driver);
    Run(2);
    EXPECT_FALSE(action->play.GetDriver());
    action->Stop();
    EXPECT_FALSE(action->play.IsRunning());
    action->Start(0);
    EXPECT_FALSE(action->play.IsRunning());
}

/*
 * Checks, with numbers small enough to work by hand, how weighted wishes for position, rotation
 * and scale become one pose, and how a constraint derives such wishes from a reference object.
 * Wishes go into the mixer, its Update writes the blend to the attached CZFullKS, and the tests
 * read the result from there. The constraint tests put a step in front: the constraint's Update
 * reads the reference and hands wishes to the same mixer, so it has to run first.
 */
#include "scene/pose_mixer.h"

#include <gtest/gtest.h>

#include "core/byte_streams.h"
#include "core/status.h"
#include "scene/full_ks.h"
#include "scene/pose_cns.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"
#include "support/near.h"

namespace {

constexpr float kQuarter = 1.5707964f;

struct MixerTest : testing::Test {
    // Must stay the first member, because the initialisers after it call Make and members are
    // built in the order of declaration.
    CZFrameworkStub framework;
    CZFullKS* state = framework.Make<CZFullKS>();
    CZPoseMixer* mixer = framework.Make<CZPoseMixer>();
    void SetUp() override { mixer->Attach(state, 2000); }
};

// Reads the angle off the turned X axis: a quarter turn takes (1, 0) to (0, 1), and atan2(1, 0) is
// pi/2. The result describes turns about Z alone, in radians from -pi to pi.
float GetTurnAboutZ(const CZFullKS& state) {
    const CZVector3 x = state.GetRotation().GetXAxis();
    return std::atan2(x.y, x.x);
}

}  // namespace

TEST_F(MixerTest, BlendsWishesByWeightAndSpendsThem) {
    struct Wish {
        float x, weight;
    };
    // Absolute wishes give a weighted mean: 0 and 4 with weights 1 and 3 make 12 / 4 = 3, and
    // weights of zero or less are ignored. Offsets come on top: 2 at weight 0.5 adds 1. Several
    // offsets don't simply add up: 2 and 4 give 3, and three times 3 gives 2.
    const struct {
        std::vector<Wish> absolute, offsets;
        float expected;
    } cases[] = {
        {{{0, 1}, {3, 1}, {6, 1}}, {}, 3},  {{{0, 1}, {4, 3}}, {}, 3},
        {{{1, 0}, {2, -1}, {5, 1}}, {}, 5}, {{{0, 1}}, {{2, 0.5f}}, 1},
        {{{0, 1}}, {{2, 1}, {4, 1}}, 3},    {{{0, 1}}, {{3, 1}, {3, 1}, {3, 1}}, 2},
        {{{10, 1}}, {{2, 1}}, 12},
    };
    for (const auto& c : cases) {
        state->SetPosition({-7, 0, 0});
        for (const Wish& wish : c.absolute) mixer->AddPosition({wish.x, 0, 0}, wish.weight);
        for (const Wish& wish : c.offsets) mixer->AddPositionOffset({wish.x, 0, 0}, wish.weight);
        EXPECT_EQ(mixer->Update(), kZDone);
        EXPECT_NEAR(state->GetPosition().x, c.expected, 1e-5f);
        // This update has nothing left to apply. If the offset of the last row were kept, x would
        // become 14 instead of 12.
        mixer->Update();
        EXPECT_NEAR(state->GetPosition().x, c.expected, 1e-5f) << "a wish lasted for two updates";
    }
}

TEST_F(MixerTest, BlendsRotationsAlongTheShorterArc) {
    mixer->AddOrientationEuler(0, 0, 0, 1);
    mixer->AddOrientationEuler(0, 0, kQuarter, 1);
    mixer->Update();
    EXPECT_NEAR(GetTurnAboutZ(*state), kQuarter / 2, 1e-5f);

    // No absolute wish is pending here, so the offset builds on the pose of the last update: pi/4
    // plus half of pi/2 is pi/2.
    mixer->AddOrientationOffsetQuat(ZQuatFromAxisAngle(0, 0, 1, kQuarter), 0.5f);
    mixer->Update();
    EXPECT_NEAR(GetTurnAboutZ(*state), kQuarter, 1e-5f);
}

TEST_F(MixerTest, KeepsScaleFromZero) {
    mixer->AddScale({0, 1, 1}, 1);
    mixer->Update();
    EXPECT_FLOAT_EQ(state->GetScaleX(), kZMinKSScale);
}

TEST_F(MixerTest, HidesJitterFromObservers) {
    mixer->CreateSnapshot();
    const int before = state->GetChangeCount();
    mixer->AddPosition({1e-7f, 0, 0}, 1);
    mixer->Update();
    EXPECT_EQ(state->GetChangeCount(), before);
    mixer->AddPosition({1e-3f, 0, 0}, 1);
    mixer->Update();
    EXPECT_NE(state->GetChangeCount(), before);

    // The hand of a clock goes far in tiny steps, with pauses.
    const int reported = state->GetChangeCount();
    // The thirty steps add up to 3e-6, though one alone isn't reported, so the mixer must compare
    // with the pose last reported and not with the previous frame. The second Update is the pause,
    // which must not restart that comparison.
    for (int i = 0; i < 30; i++) {
        mixer->AddPositionOffset({1e-7f, 0, 0}, 1);
        mixer->Update();
        mixer->Update();
    }
    EXPECT_NE(state->GetChangeCount(), reported);
}

TEST_F(MixerTest, MatchesChannelsThatShareAPart) {
    const struct {
        int a, b;
        bool match;
    } cases[] = {
        {kZMixPosOri, kZMixOriScale, true}, {kZMixPosition, kZMixPositionOffset, false},
        {kZMixAll, kZMixScale, true},       {kZMixAllOffset, kZMixScale, false},
        {kZWholeEntity, kZMixScale, true},  {40302000, kZMixPosScale, true},
        {40302000, kZMixScale, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(mixer->MatchParamId(c.a, c.b), c.match) << c.a << ' ' << c.b;
        EXPECT_EQ(mixer->MatchParamId(c.b, c.a), c.match) << c.b << ' ' << c.a;
    }
}

struct PoseCnsTest : MixerTest {
    CZFullKS* reference = framework.Make<CZFullKS>();
    CZPoseCns* constraint = framework.Make<CZPoseCns>();
    // The constraint hands over its wishes first; in the other order the mixer would apply them
    // one Run late.
    void Run() {
        constraint->Update();
        mixer->Update();
    }
};

TEST_F(PoseCnsTest, FollowsItsReferenceInWhatIsSwitchedOn) {
    reference->SetPosition({1, 0, 0});
    reference->SetScale({2, 2, 2});
    state->SetPosition({3, 0, 0});
    constraint->Attach(reference, mixer, true);
    // The offset is kept in the reference's own scale: (3 - 1) / 2 = 1. With the reference at 2,
    // the object belongs at 2 + 2 * 1 = 4.
    EXPECT_TRUE(Near(constraint->GetPositionOffset(), {1, 0, 0}));

    reference->SetPosition({2, 0, 0});
    Run();
    EXPECT_TRUE(Near(state->GetPosition(), {4, 0, 0}));

    // A quarter turn carries the object around, unless rotation is ignored.
    reference->SetOrientation(CZOrientation::FromAngles({0, 0, kQuarter}));
    Run();
    EXPECT_TRUE(Near(state->GetPosition(), {2, 2, 0}));
    // Switching this off must not move the object, so the offset has to be taken anew without the
    // rotation. The old (1, 0, 0) would lead to (4, 0, 0).
    constraint->SetFollowRotation(false);
    reference->SetOrientation(CZOrientation());
    Run();
    EXPECT_TRUE(Near(state->GetPosition(), {2, 2, 0}));

    // When it is enabled again, it captures the object's present place.
    constraint->SetPositionEnabled(false);
    state->SetPosition({9, 9, 9});
    Run();
    constraint->SetPositionEnabled(true);
    Run();
    EXPECT_TRUE(Near(state->GetPosition(), {9, 9, 9}));
}

TEST_F(PoseCnsTest, SaysWhatItReadsAndWrites) {
    constraint->Attach(reference, mixer, true);
    // The output names the channels that are switched on, the input what they need from the
    // reference. Position also reads orientation or scale if the follow flags say so; for
    // orientation and scale themselves these flags change nothing.
    const struct {
        bool position, orientation, scale, followRotation, followScale;
        int input, output;
    } cases[] = {
        {true, false, false, true, true, kZWholeEntity, kZMixPosition},
        {true, false, false, false, true, kZParamKSPositionScale, kZMixPosition},
        {true, false, false, true, false, kZParamKSPositionOrientation, kZMixPosition},
        {true, false, false, false, false, kZParamKSPosition, kZMixPosition},
        {false, true, false, true, true, kZParamKSOrientation, kZMixOrientation},
        {true, true, false, false, true, kZWholeEntity, kZMixPosOri},
        {true, true, false, false, false, kZParamKSPositionOrientation, kZMixPosOri},
        {true, false, true, true, false, kZWholeEntity, kZMixPosScale},
        {true, false, true, false, false, kZParamKSPositionScale, kZMixPosScale},
        {false, true, true, true, true, kZParamKSOrientationScale, kZMixOriScale},
        {true, true, true, false, false, kZWholeEntity, kZMixAll},
    };
    for (const auto& c : cases) {
        constraint->SetPositionEnabled(c.position);
        constraint->SetOrientationEnabled(c.orientation);
        constraint->SetScaleEnabled(c.scale);
        constraint->SetFollowRotation(c.followRotation);
        constraint->SetFollowScale(c.followScale);
        EXPECT_EQ(constraint->GetInput(1).entity, reference);
        EXPECT_EQ(constraint->GetInput(1).paramId, c.input) << &c - cases;
        EXPECT_EQ(constraint->GetOutput(0).paramId, c.output) << &c - cases;
    }
    for (int id : {kZParamPoseCnsPosition, kZParamPoseCnsOrientation, kZParamPoseCnsScale})
        constraint->SetParamBool(id, false);
    EXPECT_EQ(constraint->Update(), kZNothingToDo);
    EXPECT_EQ(constraint->GetInputCount(), 0);
}

TEST_F(PoseCnsTest, StoresWhatItHolds) {
    reference->SetPosition({1, 2, 3});
    constraint->Attach(reference, mixer, true);
    constraint->SetSticky(true);
    constraint->SetHoldDistances(2, 3);
    constraint->SetFollowScale(false);
    const CZStreamVersion version{6, 1, 0, 32};
    MemoryOStream out;
    out.SetStreamVersion(&version);
    ASSERT_FALSE(ZFailed(constraint->WriteData(out)));

    CZIMemoryStream in;
    out.OpenInput(&in);
    // The copy is never attached to a reference, so its offset can only come from the stream.
    auto* copy = framework.Make<CZPoseCns>();
    ASSERT_FALSE(ZFailed(copy->ReadData(in)));
    EXPECT_TRUE(in.IsAtEnd());
    EXPECT_TRUE(copy->IsSticky());
    EXPECT_EQ(copy->GetSecondHoldDistance(), 3);
    EXPECT_TRUE(Near(copy->GetPositionOffset(), {-1, -2, -3}));
    EXPECT_FALSE(copy->GetParamBool(kZParamPoseCnsFollowScale));
}

/*
 * Reads and writes values of scene objects through the texts that a page uses, either by a path
 * such as "Quad[1].Position" or by a name that was bound to a parameter before. The fixture builds
 * two quads that can be told apart only by their index, and the tests compare the answers with the
 * state of the objects. Later tests cover what else a write has to deal with: constraints that
 * drive the object, a clock at rest, digits lost in texts, and entities deleted while they are
 * being set. ZMO, ZWPG and ZPID in a name lead to macro objects, groups of names and numbered
 * parameters.
 */
#include "webhost/web_param.h"

#include <gtest/gtest.h>

#include "behavior/page_actions.h"
#include "entity/action.h"
#include "entity/clock.h"
#include "framework/update_scheduler.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/page_commands.h"
#include "support/test_framework.h"
#include "support/viewer_scene.h"
#include "webhost/command_cases.h"

namespace {

class WebParams : public testing::Test {
protected:
    WebParams() {
        // Two quads with the same name, the second with a picture.
        for (int i = 0; i < 2; ++i) {
            // The quads differ in x, so a position that is read back shows which of them was
            // found.
            quads[i] = scene.AddQuad({float(i), 2, 3}, 4, 4, {1, 0, 0});
            quads[i]->SetName("Quad");
            quads[i]->GetMaterial()->SetName("Paint");
        }
        CZImage* picture = scene.MakeImage("wood.png", std::vector<CZColor>(4));
        picture->SetName("Wood");
        // Only the second quad has a picture, so a texture path must fail for the first one.
        quads[1]->GetMaterial()->SetImageMap(picture);
    }
    // Binds a parameter of an entity to a name, in a group or outside of all groups. A failed
    // assertion leaves only this helper, and the test goes on without the name.
    void Name(const char* name, CZEntity* entity, int paramId, int unitKind = kZUnitNone,
              int group = kZNoGroup) {
        auto param = std::make_shared<CZWebParam>();
        ASSERT_EQ(param->Bind(entity, paramId, 0, unitKind), kZDone);
        param->SetName(name);
        manager->AddWebParam(std::move(param), group);
    }

    ViewerScene scene;
    CZShape* quads[2];
    PageCommands page{scene.framework};
    CZWebIntegrationMgr* manager = CZWebIntegrationMgr::Get(scene.framework);
};

}  // namespace

TEST_F(WebParams, AreFoundByPath) {
    // A path without an index means the first match, and so does one whose bracket isn't closed.
    // Indexes outside the range, -1 included, are unknown here, although -1 means all matches for
    // bound names.
    const std::vector<CommandCase> reads = {
        {"Quad.Pos", nullptr, kZDone, "0.00 2.00 3.00"},
        {"Quad[1].Position", nullptr, kZDone, "1.00 2.00 3.00"},
        {"Quad[1.Position", nullptr, kZDone, "0.00 2.00 3.00"},
        {"Quad[2].Position", nullptr, kZUnknownParam},
        {"Quad[-1].Position", nullptr, kZUnknownParam},
        {"quad.Position", nullptr, kZUnknownParam},
        {"Quad.Scale", nullptr, kZDone, "1.00 1.00 1.00"},
        {"Quad.Visible", nullptr, kZDone, "Yes"},
        {"Quad.ZPID_30000002", nullptr, kZDone, "Yes"},
        {"Quad.ZPID_20002004", nullptr, kZUnknownParam},
        {"Quad.ZPID_", nullptr, kZUnknownParam},
        {"Quad.Material_ZPID_20001005", nullptr, kZDone, "255 0 0"},
        {"Quad.Paint.ZPID_20001005", nullptr, kZDone, "255 0 0"},
        {"Quad.Paint.Visible", nullptr, kZUnknownParam},
        {"Quad.Texture_ZPID_10200002", nullptr, kZUnknownParam},
        {"Quad[1].Texture_ZPID_10200002", nullptr, kZDone, "16"},
        {"Quad[1].Paint.Wood.ZPID_10200002", nullptr, kZDone, "16"},
        {".", nullptr, kZUnknownParam},
    };

    // The rows build on each other. "5 6" lacks a number and must leave the position as it was,
    // which the next row checks before "5 6 7" replaces it.
    const std::vector<CommandCase> writes = {
        {"Quad.Pos", "5 6", kZBadStream},
        {"Quad.Pos", nullptr, kZDone, "0.00 2.00 3.00"},
        {"Quad.Pos", "5 6 7", kZDone},
        {"Quad.Pos", nullptr, kZDone, "5.00 6.00 7.00"},
        {"Quad.Ori", "0 90 0", kZDone},
        {"Quad.Ori", nullptr, kZDone, "0.00 90.00 0.00"},
        {"Quad[1].Texture_ZPID_10200002", "9", kZWriteFailed},
        {"Quad[1].Texture_ZPID_10200002", nullptr, kZDone, "16"},
        {"Nobody.Pos", "5 6 7", kZUnknownParam},
        {"Nobody.Pos", nullptr, kZUnknownParam},
    };
    for (const bool reportErrors : {true, false}) {
        // The writes leave the first quad moved and turned, so the second pass has to put it back
        // before the reads can give the same answers.
        quads[0]->GetKS()->SetPosition({0, 2, 3});
        quads[0]->GetKS()->SetOrientation({});
        ExpectAnswers(scene.framework, reportErrors, reads);
        ExpectAnswers(scene.framework, reportErrors, writes);
    }
}

TEST_F(WebParams, AreSwitchedByTrueAndFalseInABatch) {
    EXPECT_EQ(page.Run(R"([{"cmd":"SetWebParamValue","name":"Quad.Visible","value":false}])"),
              R"(7 [{"rc":7}])");
    EXPECT_FALSE(quads[0]->IsVisible());
}

TEST_F(WebParams, AreFoundByNameAndGroup) {
    const int groups[] = {manager->AddGroup(), manager->AddGroup()};
    for (int i = 0; i < 2; ++i)
        Name("Color", quads[i]->GetMaterial(), kZParamMaterialColor, kZUnitNone, groups[i]);
    // The dot makes this name look like a path. It is found if its group is given, but "A.B" alone
    // is searched for as an object named A.
    Name("A.B", quads[0], kZParamObjectVisible, kZUnitNone, groups[0]);

    // Index -1 sets all parameters of that name, and the next line then changes the second one
    // alone. Afterwards the first colour is green and the second one blue.
    EXPECT_EQ(page.Set("Color[-1]", "0 255 0"), kZDone);
    EXPECT_EQ(page.Set("Color[1]", "0 0 255"), kZDone);
    EXPECT_EQ(page.Set("Color[2]", "0 0 255"), kZUnknownParam);
    const std::pair<const char*, const char*> reads[] = {
        {"Color", "7 0 255 0"},         {"Color[0]", "7 0 255 0"},   {"Color[-1]", "7 0 255 0"},
        {"ZWPG[1].Color", "7 0 0 255"}, {"ZWPG[7].Color", "-12345"}, {"ZWPG[-1].Color", "-12345"},
        {"ZWPG[0].A.B", "7 Yes"},       {"A.B", "-12345"},
    };
    for (const auto& [name, answer] : reads) EXPECT_EQ(page.Get(name), answer) << name;

    // If one parameter refuses the value, the status is a failure, but the others are set.
    Name("Color", quads[0], kZParamObjectVisible);
    // The visibility can't take this text, but the colours read it as hexadecimal: FF, 00 and 80
    // are 255, 0 and 128.
    EXPECT_EQ(page.Set("Color[-1]", "FF0080"), kZBadStream);
    EXPECT_EQ(page.Get("Color[1]"), "7 255 0 128");

    // Names are removed with their entity.
    scene.framework->DeleteEntityLater(quads[0]);
    // Deletion is only requested above and carried out here, so the names disappear now.
    scene.framework->ProcessDeferredDeletions();
    EXPECT_EQ(page.Get("ZWPG[0].A.B"), "-12345");
    EXPECT_EQ(page.Get("Color"), "7 255 0 128");
}

// The constraint to a group must learn of the new place, or it would restore the old one.
TEST_F(WebParams, MovePastWhatDrivesTheObject) {
    CZFullKS* state = quads[0]->GetKS();
    CZFullKS* group = scene.MakeState({0, 0, 0});
    TieToGroup(scene.framework, state, group);

    // The new place must also change the offset to the group. With the old offset, the update
    // after the group's move would put the quad at (0, 7, 3) instead of (10, 5, 0).
    EXPECT_EQ(page.Set("Quad.Pos", "10 0 0"), kZDone);
    group->SetPosition({0, 5, 0});
    scene.framework->ForceUpdate();
    EXPECT_EQ(page.Get("Quad.Pos"), "7 10.00 5.00 0.00");

    // The same is true just after the page has moved the group itself.
    TieToGroup(scene.framework, group, scene.MakeState({0, 0, 0}));
    scene.framework->ForceUpdate();
    ZGetGroupCns(group)->SetPositionOffset({0, 9, 0});
    // The group's new offset is only pending when the page sets the position. The group must be
    // brought up to date first, or the quad's offset would be computed from an outdated place and
    // the next update would shift the quad.
    scene.framework->RequestUpdate();
    EXPECT_EQ(page.Set("Quad.Pos", "20 0 0"), kZDone);
    EXPECT_EQ(page.Get("Quad.Pos"), "7 20.00 0.00 0.00");
}

// With a stopped clock, only the change itself can update objects that follow the moved one.
TEST_F(WebParams, MoveAlsoWhatFollowsWhileTheClockRests) {
    CZFullKS* group = scene.MakeState({0, 0, 0});
    TieToGroup(scene.framework, quads[0]->GetKS(), group);
    Name("Height", group, kZParamKSPositionY);
    scene.framework->GetUpdateScheduler()->EnableAutoClock();
    for (int i = 0; i < 3; ++i) scene.framework.Tick(0.05f);
    // The test means something only if the clock has stopped by now, since a running clock would
    // update the quad anyway.
    ASSERT_FALSE(scene.framework->GetClock()->IsRunning());

    EXPECT_EQ(page.Set("Height", "5"), kZDone);
    scene.framework.Tick(0.05f);
    // The quad started at y = 2 and follows the group's rise by 5, so it ends at 7.
    EXPECT_EQ(page.Get("Quad.Pos"), "7 0.00 7.00 3.00");
}

// The scale of a model in inches, 0.0254, reads as "0.03".
TEST_F(WebParams, GiveBackWhatTheirTextsRoundOff) {
    const CZVector3 inches{0.0254f, 0.0254f, 0.0254f};
    quads[0]->SetMacroObject(true);
    for (const char* name : {"Quad.Scale", "ZMO[0].RelScl"}) {
        // The second name starts from the exact scale again, because the first pass ends with a
        // different one.
        quads[0]->GetKS()->SetScale(inches);
        ASSERT_EQ(page.Get(name), "7 0.03 0.03 0.03");
        // The text that was read has to bring back 0.0254 whatever was set in between, even a
        // scale of zero.
        for (const char* other : {"2 2 2", "0 0 0", "1.2345 1 1"}) {
            EXPECT_EQ(page.Set(name, other), kZDone);
            EXPECT_EQ(page.Set(name, "0.03 0.03 0.03"), kZDone);
            EXPECT_TRUE(Near(quads[0]->GetKS()->GetScale(), inches)) << name << " after " << other;
        }
        // This text differs from the one that was read, so it is taken literally, including the
        // two numbers that didn't change.
        EXPECT_EQ(page.Set(name, "0.031 0.03 0.03"), kZDone);
        EXPECT_TRUE(Near(quads[0]->GetKS()->GetScale(), {0.031f, 0.03f, 0.03f}));
    }
}

// Setting a value can start an action that calls a page function, which may delete any of the entities
// involved.
TEST_F(WebParams, SurviveWhatThePageDoesMeanwhile) {
    auto* action = scene.framework.Add<CZHyperlinkAction>();
    action->SetParamString(kZParamHyperlinkText, 0, "Gone()");
    action->SetParamBool(kZParamHyperlinkFunction, true);
    quads[0]->SetMacroObject(true);
    // Each name is bound once within a group and once outside, so "Go[-1]" has parameters of both
    // kinds to walk through when the page removes them.
    for (const int group : {manager->AddGroup(), kZNoGroup}) {
        Name("Go", action, kZParamActionRun, kZUnitNone, group);
        Name("Go", quads[0], kZParamObjectVisible, kZUnitNone, group);
    }
    // The address reads as null once the entity is gone, while a plain pointer couldn't tell.
    const CZEntityAddr quad(quads[0]);
    // During the first parameter's write, this deletes the running action, all names including
    // those still to be set, and the quad. The quad may disappear only after the outer call has
    // finished with it.
    scene.framework.page.onCall = [&](const std::string&) {
        scene.framework->DeleteAction(action);
        manager->ClearWebParams();
        EXPECT_EQ(page.Set("ZMO_Delete", "0"), kZDone);
        EXPECT_EQ(quad.GetEntity(), quads[0]) << "it is still being set";
    };
    // The status is a failure because the targets vanished on the way. The page function is called
    // just once, as the second binding of the action has nothing left to run.
    EXPECT_EQ(page.Set("Go[-1]", "Yes"), kZFailed);
    EXPECT_EQ(scene.framework.page.calls.size(), 1u);
    EXPECT_EQ(quad.GetEntity(), nullptr);
    EXPECT_EQ(page.Get("Go"), "-12345");
}

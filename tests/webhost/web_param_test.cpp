#include "webhost/web_param.h"

#include "entity/input_event.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/full_ks.h"
#include "scene/pose_cns.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/page_commands.h"
#include "support/viewer_scene.h"

#include <gtest/gtest.h>

namespace {

class WebParams : public testing::Test {
protected:
    WebParams() {
        // Two quads of one name, the second with a picture.
        for (int i = 0; i < 2; ++i) {
            quads[i] = scene.AddQuad({float(i), 2, 3}, 4, 4, {1, 0, 0});
            quads[i]->SetName("Quad");
            quads[i]->GetMaterial()->SetName("Paint");
        }
        CZImage* picture = scene.MakeImage("wood.png", std::vector<CZColor>(4));
        picture->SetName("Wood");
        quads[1]->GetMaterial()->SetImageMap(picture);
    }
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
    CZWebIntegrationMgr* manager = scene.framework->GetWebIntegrationMgr();
};

}  // namespace

TEST_F(WebParams, AreFoundByPath) {
    const struct {
        const char* path;
        const char* answer;
    } reads[] = {
        {"Quad.Pos", "7 0.00 2.00 3.00"},
        {"Quad[1].Position", "7 1.00 2.00 3.00"},
        {"Quad[1.Position", "7 0.00 2.00 3.00"},
        {"Quad[2].Position", "-12345"},
        {"Quad[-1].Position", "-12345"},
        {"quad.Position", "-12345"},
        {"Quad.Scale", "7 1.00 1.00 1.00"},
        {"Quad.Visible", "7 Yes"},
        {"Quad.ZPID_30000002", "7 Yes"},
        {"Quad.ZPID_20002004", "-12345"},
        {"Quad.ZPID_", "-12345"},
        {"Quad.Material_ZPID_20001005", "7 255 0 0"},
        {"Quad.Paint.ZPID_20001005", "7 255 0 0"},
        {"Quad.Paint.Visible", "-12345"},
        {"Quad.Texture_ZPID_10200002", "-12345"},
        {"Quad[1].Texture_ZPID_10200002", "7 16"},
        {"Quad[1].Paint.Wood.ZPID_10200002", "7 16"},
        {".", "-12345"},
    };
    for (const auto& read : reads) EXPECT_EQ(page.Get(read.path), read.answer) << read.path;

    const struct {
        const char* path;
        const char* value;
        int status;
        const char* after;
    } writes[] = {
        {"Quad.Pos", "5 6", kZBadStream, "7 0.00 2.00 3.00"},
        {"Quad.Pos", "5 6 7", kZDone, "7 5.00 6.00 7.00"},
        {"Quad.Ori", "0 90 0", kZDone, "7 0.00 90.00 0.00"},
        {"Quad[1].Texture_ZPID_10200002", "9", kZWriteFailed, "7 16"},
        {"Nobody.Pos", "5 6 7", kZUnknownParam, "-12345"},
    };
    for (const auto& write : writes) {
        EXPECT_EQ(page.Set(write.path, write.value), write.status) << write.path;
        EXPECT_EQ(page.Get(write.path), write.after) << write.path;
    }
}

TEST_F(WebParams, AreFoundByNameAndGroup) {
    const int groups[] = {manager->AddGroup(), manager->AddGroup()};
    for (int i = 0; i < 2; ++i)
        Name("Color", quads[i]->GetMaterial(), kZParamMaterialColor, kZUnitNone, groups[i]);
    Name("A.B", quads[0], kZParamObjectVisible, kZUnitNone, groups[0]);

    EXPECT_EQ(page.Set("Color[-1]", "0 255 0"), kZDone);
    EXPECT_EQ(page.Set("Color[1]", "0 0 255"), kZDone);
    EXPECT_EQ(page.Set("Color[2]", "0 0 255"), kZUnknownParam);
    const std::pair<const char*, const char*> reads[] = {
        {"Color", "7 0 255 0"},         {"Color[0]", "7 0 255 0"},   {"Color[-1]", "7 0 255 0"},
        {"ZWPG[1].Color", "7 0 0 255"}, {"ZWPG[7].Color", "-12345"}, {"ZWPG[-1].Color", "-12345"},
        {"ZWPG[0].A.B", "7 Yes"},       {"A.B", "-12345"},
    };
    for (const auto& [name, answer] : reads) EXPECT_EQ(page.Get(name), answer) << name;

    // A failure stays, and the others get their values.
    Name("Color", quads[0], kZParamObjectVisible);
    EXPECT_EQ(page.Set("Color[-1]", "FF0080"), kZBadStream);
    EXPECT_EQ(page.Get("Color[1]"), "7 255 0 128");

    // Names go with what they name.
    scene.framework->DeleteEntityLater(quads[0]);
    scene.framework->ProcessDeferredDeletions();
    EXPECT_EQ(page.Get("ZWPG[0].A.B"), "-12345");
    EXPECT_EQ(page.Get("Color"), "7 255 0 128");
}

// A group's constraint would take a child back to its place.
TEST_F(WebParams, MovePastWhatDrivesTheObject) {
    CZFullKS* state = quads[0]->GetKS();
    CZFullKS* group = scene.MakeState({0, 0, 0});
    auto* constraint = static_cast<CZGroupCns*>(scene.framework->CreateProcessor(kZClassGroupCns));
    constraint->Attach(group, scene.framework->GetPoseMixer(state, kZMixerPriorityGroup, true), true);
    scene.framework->AddProcessor(constraint, true);

    EXPECT_EQ(page.Set("Quad.Pos", "10 0 0"), kZDone);
    group->SetPosition({0, 5, 0});
    scene.framework->ForceUpdate();
    EXPECT_EQ(page.Get("Quad.Pos"), "7 10.00 5.00 0.00");
}

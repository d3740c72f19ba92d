// A page that reads a value, changes it, and writes the old text back leaves the scene unaffected.
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <sstream>

#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/macro_object_info.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/page_commands.h"
#include "support/stream_builder.h"
#include "support/test_framework.h"
#include "support/viewer_scene.h"
#include "webhost/web_param.h"

namespace {

// With this seed, Play changes nothing and gives the outcome to compare with.
constexpr int kNoSeed = 0;

// There are four measures for each object, in the order position, x axis, y axis and scale. The
// test uses this order to tell from an index which measure differs.
struct Outcome {
    std::vector<std::pair<std::string, CZVector3>> measures;
    CZPicture picture;
};

// Returns a different value of the same type as the old one, which is recognised by its text.
std::string GetOther(const std::string& old, std::mt19937& random) {
    if (old == "Yes") return "No";
    if (old == "No") return "Yes";
    // A text that starts with a brace is a whole material, so it needs another such object as its
    // replacement.
    if (old.starts_with('{'))
        return R"({"Typ":"metal","Rgh":7,"Col":[1,2,3],"Tex":{"Scl":[3,0.01],"Ori":9}})";
    // The numbers are picked without knowing what the parameter accepts. If it refuses them, Play
    // just goes on to the next one.
    const char* const values[] = {"3 2 1 4", "0 0 0 0", "-7 0.5 90 1", "100 1 20 0"};
    return values[random() % std::size(values)];
}

// Plays two seconds of a sample scene. In each frame, a page changes random values and restores them:
// immediately or, in scenes without motion, after another frame.
Outcome Play(const std::string& stream, bool isStill, unsigned seed) {
    TestFramework framework;
    EXPECT_EQ(ReadSceneStream(framework, stream), kZDone);
    CZViewer3DOwnerStub owner;
    CZViewer3D viewer;
    viewer.Init(false, framework);
    viewer.AttachWindowless(&owner, 80, 60, false);
    framework->AddViewer(&viewer);
    framework->GetViewerSet()->SetActiveViewer(&viewer);
    framework->GetViewerSet()->ShowFirstCamera(&viewer);
    framework->GetActiveCamera()->SetViewMode(kZViewByMaterial);
    viewer.PauseDrawing();
    framework->StartClock();

    // Collect parameters by path, properties of macro objects, and materials of items.
    std::vector<std::string> names;
    CZWebIntegrationMgr* manager = CZWebIntegrationMgr::Get(framework);
    const CZObjectPtrFArray& objects = framework->GetCurrentWorld()->GetObjects();
    for (int i = 0; i < objects.GetCount(); ++i) {
        CZObject* object = objects[i];
        if (object->IsWorld()) continue;
        const std::string name = "Object" + std::to_string(i);
        // Names made from the index are unique, so a path can't lead to another object that has
        // the same name in the sample. They are also equal in both runs.
        object->SetName(name.c_str());
        // This must come before the number of the macro object is read below.
        object->SetMacroObject(true);
        for (const char* property : {".Position", ".Orientation", ".Scale", ".Visible"})
            names.push_back(name + property);
        const std::string macroObject =
            "ZMO[" + std::to_string(object->GetMacroObjectInfo()->GetMoid()) + "].";
        for (const char* property : {"RelPos", "RelOri", "RelScl", "Visible", "Transparency", "Selectable",
                                     "Obstacle", "SnapType", "TranslationModes", "RotationModes"})
            names.push_back(macroObject + property);
        CZMaterial* material = object->GetMaterial();
        if (!material) continue;
        // Trying a range of ids and keeping those for which the material reports a type avoids a
        // list of parameters here.
        for (int id = kZParamMaterialColor - 5; id < kZParamMaterialColor + 600; ++id)
            if (id != kZParamMaterialGloss &&
                material->GetParamType(id) != kZParamTypeNone)  // gloss changes several parameters
                names.push_back(name + ".Material_ZPID_" + std::to_string(id));
        // These are added for materials without an image too. Reading them then gives no "7 " and
        // the loop below skips them.
        for (const int id : {kZParamImageFileName, kZParamImageBySource})
            names.push_back(name + ".Texture_ZPID_" + std::to_string(id));

        // Each object gets a group of its own, so the same item name can be used for all of them.
        // "Mat[Paint]" is then looked up as "Item_Paint" in the group of that object.
        const int group = manager->AddGroup();
        object->GetMacroObjectInfo()->SetWebParamGroup(group);
        auto item = std::make_shared<CZWebParam>();
        item->Bind(material, kZParamMaterialColor, 0, kZUnitNone);
        item->SetName("Item_Paint");
        manager->AddWebParam(std::move(item), group);
        names.push_back(macroObject + "Mat[Paint]");
    }

    // A fixed seed repeats the same sequence of changes, so a failure can be reproduced.
    std::mt19937 random(seed);
    const PageCommands page(framework);
    for (int frame = 0; frame < 40; ++frame) {
        framework.Tick(0.05f);
        // Without a seed this loop is skipped but the ticks above still happen, so both runs play
        // the same 40 frames of 0.05 seconds.
        for (int i = 0; i < 25 && seed != kNoSeed; ++i) {
            const char* name = names[random() % names.size()].c_str();
            const std::string answer = page.Get(name);
            // An answer is the status, a blank and the value, and 7 is kZDone. Parameters that
            // can't be read are skipped, since there would be no old text to write back.
            if (!answer.starts_with("7 ")) continue;
            const std::string old = answer.substr(2);
            // Nothing is written back after a refusal, so a refused value must leave the old one
            // in place.
            if (page.Set(name, GetOther(old, random).c_str()) != kZDone) continue;
            // The additional tick lets the changed value take effect in the scene before it is
            // undone. It also advances the clock, which would bring a moving scene to a different
            // time than in the undisturbed run.
            if (isStill) framework.Tick(0.05f);
            EXPECT_EQ(page.Set(name, old.c_str()), kZDone) << name << " " << old;
            EXPECT_EQ(page.Get(name), answer) << name;
        }
    }

    Outcome outcome;
    for (const CZObject* object : objects) {
        const CZFullKS* place = object->GetKS();
        // Two axes determine a rotation. Unlike angles, they don't differ between two descriptions
        // of the same rotation.
        for (const CZVector3& value : {place->GetPosition(), place->GetRotation().GetXAxis(),
                                       place->GetRotation().GetYAxis(), place->GetScale()})
            outcome.measures.emplace_back(object->GetName(), value);
    }
    outcome.picture = ViewerScene::Draw(&viewer);
    // The framework has to let go of the viewer before the viewer itself is taken apart.
    framework->RemoveViewer(&viewer);
    viewer.Detach();
    viewer.Release();
    return outcome;
}

}  // namespace

struct Sample {
    const char* name;
    bool isStill;
};
// GoogleTest finds this function through the namespace of Sample and uses it to show the parameter
// in its messages.
void PrintTo(const Sample& sample, std::ostream* out) {
    *out << sample.name;
}

class UndoInSample : public testing::TestWithParam<Sample> {};
INSTANTIATE_TEST_SUITE_P(All, UndoInSample,
                         testing::Values(Sample{"first.tks", true}, Sample{"room.tks", true},
                                         Sample{"motion.tks", false}, Sample{"touch.tks", false}));

TEST_P(UndoInSample, LeavesTheSceneAsItWas) {
    std::ifstream file(std::filesystem::path(SAMPLE_FOLDER) / GetParam().name, std::ios::binary);
    std::ostringstream stream;
    stream << file.rdbuf();
    // Both runs start from the same stream in a framework of their own, so they can differ only by
    // what the page did.
    const Outcome alone = Play(stream.str(), GetParam().isStill, kNoSeed);
    const Outcome disturbed = Play(stream.str(), GetParam().isStill, 1);
    // The loop below uses one index for both lists, so it must not start if their lengths differ.
    ASSERT_EQ(disturbed.measures.size(), alone.measures.size());
    for (size_t i = 0; i < alone.measures.size(); ++i)
        EXPECT_TRUE(Near(disturbed.measures[i].second, alone.measures[i].second, 1e-3f))
            << alone.measures[i].first << ", " << i % 4;
    // The picture covers what the measures leave out, such as colours and textures.
    EXPECT_LT(disturbed.picture.Difference(alone.picture, 4), 0.001);
}

namespace {

// Returns the final pose of an object in a group that moves, turns and grows. If a name is given, the page
// changes and restores that value in each frame.
std::vector<CZVector3> MoveGroup(const char* name) {
    ViewerScene scene;
    CZFramework* framework = scene.framework;
    auto* group = scene.framework.Add<CZCompositeObject>();
    scene.world->AddChild(group);
    // These numbers have more digits than the page's texts show. If the rounded text were taken
    // literally, a scale of 0.0254 would return as 0.03, which is more than the allowed 0.001
    // away.
    CZShape* part = scene.AddQuad({3.1234f, 1.0567f, 0.3333f}, 4, 4, {1, 0, 0});
    part->GetKS()->SetScale({0.0254f, 1.777f, 1.123f});
    // AddQuad has put the part into the world, so it is taken out there before it becomes a child
    // of the group.
    scene.world->RemoveChildAt(scene.world->IndexOfChild(part));
    group->AddChild(part);
    group->SetName("Group");
    part->SetName("Part");
    part->SetMacroObject(true);
    TieToGroup(framework, part->GetKS(), group->GetKS());
    framework->StartClock();

    const PageCommands page(framework);
    for (int frame = 0; frame < 50; ++frame) {
        // The value runs from 0 to 49 * 0.0371 = 1.8179, so at the end the group has moved by
        // about 5.45 and grown to about 2.82 times its size.
        const float way = float(frame) * 0.0371f;
        group->GetKS()->SetPosition({3 * way, 0, 0});
        group->GetKS()->SetOrientation(CZOrientation::FromAngles({0, 0, way}));
        group->GetKS()->SetScale({1 + way, 1 + way, 1 + way});
        scene.framework.Tick(0.05f);
        if (!name) continue;
        const std::string old = page.Get(name);
        EXPECT_EQ(page.Set(name, "2 3 4"), kZDone) << name;
        // The old text starts behind the status "7 ". Undoing the change in each of the 50 frames
        // makes even a small error add up until it shows.
        EXPECT_EQ(page.Set(name, old.substr(2).c_str()), kZDone);
    }
    const CZFullKS* place = part->GetKS();
    return {place->GetPosition(), place->GetRotation().GetXAxis(), place->GetScale()};
}

}  // namespace

TEST(UndoByPage, LeavesAMovingGroupAsItWas) {
    const std::vector<CZVector3> alone = MoveGroup(nullptr);
    // The values belong to the group or to the part in it. The part is the only macro object, so
    // ZMO[0] and Group.Part lead to the same object by different ways.
    for (const char* name :
         {"Group.Position", "Group.Orientation", "Group.Scale", "Group.Part.Position",
          "Group.Part.Orientation", "Group.Part.Scale", "ZMO[0].RelPos", "ZMO[0].RelOri", "ZMO[0].RelScl"}) {
        const std::vector<CZVector3> disturbed = MoveGroup(name);
        for (size_t i = 0; i < alone.size(); ++i) EXPECT_TRUE(Near(disturbed[i], alone[i], 1e-3f)) << name;
    }
}

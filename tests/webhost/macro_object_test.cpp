/*
 * Drives the objects that a page addresses as ZMO[n] through the same text interface the page
 * uses: properties, item queries, commands and batches. The fixture builds a small scene and ties
 * named parameters to it, and each test sends texts and compares the status and the answer, often
 * also the state of the scene itself. Many tests depend on when a change takes effect: at once,
 * with the next tick, or after the running call has ended. Tables of cases run twice on one scene,
 * with and without error reports, so their rows must also work on what the first round left
 * behind.
 */
#include <gtest/gtest.h>

#include "animation/pin_joint_cns.h"
#include "behavior/script_holders.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/composite_object.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/pose_mixer.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/page_commands.h"
#include "support/script_parser.h"
#include "support/test_framework.h"
#include "support/viewer_scene.h"
#include "webhost/command_cases.h"
#include "webhost/web_param.h"

namespace {

// A chair (MOID 0) with a seat, a leg and a pillow (1), and a lamp (2) beside it.
class MacroObjects : public testing::Test {
protected:
    MacroObjects() {
        // The chair has no shape of its own; it is a group below the world, and its parts are hung
        // into it further down.
        chair = MakeGroup(scene.world);
        seat = scene.AddQuad({0, 0, 0}, 10, 10, {1, 0, 0});
        leg = scene.AddQuad({0, -10, 0}, 2, 10, {1, 0, 0});
        // Seat and leg share one material, so a query for the wood finds two shapes and answers "0
        // 0": both belong to the chair, once for each shape.
        leg->SetMaterial(seat->GetMaterial());
        pillow = scene.AddQuad({0, 4, 1}, 4, 4, {0, 0, 1});
        for (CZShape* part : {seat, leg, pillow}) {
            // The parts are children of the world at first and have to leave it before the chair
            // takes them.
            scene.world->RemoveChildAt(scene.world->IndexOfChild(part));
            chair->AddChild(part);
        }
        lamp = scene.AddQuad({15, 0, 0}, 4, 4, {0, 1, 0});
        // The order decides the MOIDs: chair 0, pillow 1, lamp 2. The casts give the list a single
        // element type, which the loop needs.
        for (CZObject* object :
             {static_cast<CZObject*>(chair), static_cast<CZObject*>(pillow), static_cast<CZObject*>(lamp)})
            object->SetMacroObject(true);

        picture = scene.MakeImage("cloth.png", std::vector<CZColor>(4));
        pillow->GetMaterial()->SetImageMap(picture);
        CZWebIntegrationMgr* manager = CZWebIntegrationMgr::Get(scene.framework);
        const int group = manager->AddGroup();
        // Only the chair gets the group of parameters. That is why ZMO[0].Color works, while
        // ZMO[1].Color is unknown.
        chair->GetMacroObjectInfo()->SetWebParamGroup(group);
        // A plain name becomes a property of the chair, such as ZMO[0].Color. Names with Item_ are
        // what the brackets refer to, so [Wood] means Item_Wood. Items can be bound to a material,
        // an image or an object. Item_Lamp belongs to the group although the lamp isn't part of
        // the chair, which the queries below rely on.
        const std::tuple<const char*, CZEntity*, int> names[] = {
            {"Color", seat->GetMaterial(), kZParamMaterialColor},
            {"Item_Wood", seat->GetMaterial(), kZParamMaterialColor},
            {"Item_Cloth", picture, kZParamImageFileName},
            {"Item_Pillow", pillow, kZParamObjectVisible},
            {"Item_Lamp", lamp->GetMaterial(), kZParamMaterialColor},
        };
        for (const auto& [name, entity, paramId] : names) {
            auto param = std::make_shared<CZWebParam>();
            param->Bind(entity, paramId, 0, kZUnitNone);
            param->SetName(name);
            manager->AddWebParam(std::move(param), group);
        }
    }
    CZCompositeObject* MakeGroup(CZCompositeObject* parent) {
        auto* group = scene.framework.Add<CZCompositeObject>();
        parent->AddChild(group);
        return group;
    }

    ViewerScene scene;
    CZCompositeObject* chair;
    CZShape *seat, *leg, *pillow, *lamp;
    CZImage* picture;
    // Has to stay behind the scene, since members are initialized in the order of their
    // declaration and this one uses the framework of the scene.
    PageCommands page{scene.framework};
};

}  // namespace

TEST_F(MacroObjects, HaveProperties) {
    // A row with a null value reads the property, the others write it. The reads after refused
    // writes show that the old value stays: "4 5" isn't a position, so 1 2 3 remains. Scales keep
    // their sign but not a size below 0.01, so 2 0 -0.001 becomes 2.00 0.01 -0.01. A transparency
    // of 3 is limited to 1.
    const std::vector<CommandCase> writes = {
        {"ZMO[2].Visible", "n", kZDone},
        {"ZMO[2].Visible", nullptr, kZDone, "No"},
        {"ZMO[2].Visible", "?", kZFailed},
        {"ZMO[2].Visible", nullptr, kZDone, "No"},
        {"ZMO[2].RelPos", "1 2 3", kZDone},
        {"ZMO[2].RelPos", nullptr, kZDone, "1.00 2.00 3.00"},
        {"ZMO[2].RelPos", "4 5", kZFailed},
        {"ZMO[2].RelPos", nullptr, kZDone, "1.00 2.00 3.00"},
        {"ZMO[2].RelOri", "0 0 90", kZDone},
        {"ZMO[2].RelOri", nullptr, kZDone, "0.00 0.00 90.00"},
        {"ZMO[2].RelScl", "2 0 -0.001", kZDone},
        {"ZMO[2].RelScl", nullptr, kZDone, "2.00 0.01 -0.01"},
        {"ZMO[2].SnapType", "wall floor", kZDone},
        {"ZMO[2].SnapType", nullptr, kZDone, "wall floor"},
        {"ZMO[2].Selectable", "1", kZDone},
        {"ZMO[2].Selectable", nullptr, kZDone, "Yes"},
        {"ZMO[2].Obstacle", "Yes", kZDone},
        {"ZMO[2].Obstacle", nullptr, kZDone, "Yes"},
        {"ZMO[2].TranslationModes", "Free", kZDone},
        {"ZMO[2].TranslationModes", nullptr, kZDone, "Free"},
        {"ZMO[2].RotationModes", "Turn", kZDone},
        {"ZMO[2].RotationModes", nullptr, kZDone, "Turn"},
        {"ZMO[2].Transparency", "3", kZDone},
        {"ZMO[2].Transparency", nullptr, kZDone, "1.00"},
        {"ZMO[2].Selected", "Yes", kZUnknownParam},
        {"ZMO[2].Selected", nullptr, kZDone, "No"},
        {"ZMO[2].HingeValue", "0.5", kZDone},
        {"ZMO[2].HingeValue", nullptr, kZUnknownParam},
        {"ZMO[0].Color", "0 255 0", kZDone},
        {"ZMO[0].Color", nullptr, kZDone, "0 255 0"},
        {"ZMO[1].Color", "0 255 0", kZUnknownParam},
        {"ZMO[1].Color", nullptr, kZUnknownParam},
        {"ZMO[3].Visible", "No", kZFailed},
        {"ZMO[3].Visible", nullptr, kZFailed},
        {"ZMO[].Visible", "No", kZFailed},
        {"ZMO[].Visible", nullptr, kZFailed},
        {"ZMO[0].", "No", kZFailed},
        {"ZMO[0].", nullptr, kZFailed},
        {"ZMO.Visible", "No", kZFailed},
        {"ZMO.Visible", nullptr, kZFailed},
    };
    // The second round starts with the values the first one left, so reads of writable properties
    // have to follow a write in the table.
    for (const bool reportErrors : {true, false}) ExpectAnswers(scene.framework, reportErrors, writes);

    // An item that exists but has nothing within the object is a success with an empty answer, as
    // for MOIDs[Lamp]. An unknown or empty item name is a failure. Mat needs an item with a
    // material inside the object, so Mat[Lamp] fails too.
    const std::vector<CommandCase> reads = {
        {"ZMO[0].AllChildrenMOIDs", nullptr, kZDone, "1"},
        {"ZMO[1].ParentMOIDs", nullptr, kZDone, "0"},
        {"ZMO[2].AllChildrenMOIDs", nullptr, kZDone, ""},
        {"ZMO[0].MOIDs[Wood]", nullptr, kZDone, "0 0"},
        {"ZMO[0].MOIDs[Cloth]", nullptr, kZDone, "1"},
        {"ZMO[0].ChildrenMOIDs[Pillow]", nullptr, kZDone, "1"},
        {"ZMO[0].MOIDs[Lamp]", nullptr, kZDone, ""},
        {"ZMO[0].MOIDs[Nothing]", nullptr, kZFailed},
        {"ZMO[0].MOIDs[]", nullptr, kZFailed},
        {"ZMO[0].Mat", nullptr, kZFailed},
        {"ZMO[0].Mat[Lamp]", nullptr, kZFailed},
        {"ZMO[0].ScreenBBoxExtent(L)", nullptr, kZFailed},
        {"ZMO[0].MeasurementInfo(Exclude=Nothing)", nullptr, kZFailed},
    };
    for (const bool reportErrors : {true, false}) ExpectAnswers(scene.framework, reportErrors, reads);

    // A query for an unknown name stores its status only once.
    EXPECT_EQ(page.Get("ZMO[0].Nothing"), "0");
    // Answers of the page start with the status, which is 7 for success, followed by the text if
    // there is one.
    EXPECT_EQ(page.Get("ZLastError"), "7 -12345");
}

TEST_F(MacroObjects, TellFormulasOfTheirMaterials) {
    auto* map = scene.framework.Add<CZScriptMap>();
    // The formula just passes on x, which is the roughness of the wood, and the relation writes
    // the result to the lamp.
    map->SetTree(ParseScript("x", {{"x", {seat->GetMaterial(), kZParamMaterialRoughness}}}));
    auto* relation = static_cast<CZCustomRelation*>(scene.framework->CreateProcessor(kZClassCustomRelation));
    relation->SetUp(map, lamp->GetMaterial(), kZParamMaterialRoughness, 0, kZUnitNone);
    scene.framework->AddProcessor(relation, true);
    // The relation gets its first run before the page changes anything, so the result below takes
    // another run after the change.
    scene.framework.Tick(0);

    // The relation is updated even while the clock is stopped.
    EXPECT_EQ(page.Set("ZMO[0].Mat[Wood]", R"({"Typ":"other","Rgh":30})"), kZDone);
    scene.framework.Tick(0);
    EXPECT_FLOAT_EQ(lamp->GetMaterial()->GetRoughness(), 0.3f);
}

// The page replaces the picture of an item several times, and finally restores the original one.
TEST_F(MacroObjects, KeepTheItemsWhosePicturesAreReplaced) {
    // Sends a material text that names just a type and a picture. The type can't be left out,
    // since a text without it is answered with kZBadArguments.
    const auto show = [&](const char* name, const char* item = "ZMO[0].Mat[Cloth]") {
        return page.Set(item, (R"({"Typ":"other","Tex":{"Img":")" + std::string(name) + "\"}}").c_str());
    };
    // Showing the cloth's picture on the wood doesn't make the wood part of the cloth item.
    for (const char* name : {picture->GetSource(), "http://host/oak.png"})
        EXPECT_EQ(show(name, "ZMO[0].Mat[Wood]"), kZDone);
    // Taken before any replacement, to show at the end that the same material gets its picture
    // back.
    const CZMaterial* material = pillow->GetMaterial();
    // This picture is known by its file name, so the page can choose it among those already in the
    // scene. The http names aren't in the scene yet.
    scene.MakeImage("plain.png", std::vector<CZColor>(4))->SetBySource(false);
    // From here on the lamp shows the cloth's picture too. While the pillow shows others, the lamp
    // is the only one left that does.
    lamp->GetMaterial()->SetImageMap(picture);
    for (const char* name : {"http://host/silk.png", "plain.png", "http://host/wool.png"}) {
        EXPECT_EQ(show(name), kZDone);
        EXPECT_NE(page.Get("ZMO[0].Mat[Cloth]").find(name), std::string::npos);
        // The item is bound to the original picture, yet the pillow is still found after each
        // replacement. Neither the lamp, which isn't in the chair, nor the wood is added.
        EXPECT_EQ(page.Get("ZMO[0].MOIDs[Cloth]"), "7 1");
    }
    EXPECT_EQ(page.Set("ZMO_Delete", "2"), kZDone) << "the last one that shows it";
    const std::string old = picture->GetSource();
    EXPECT_EQ(show(old.c_str()), kZDone);
    // It must be the same image object and not another one with an equal name, although nothing
    // showed it in between.
    EXPECT_EQ(material->GetImageMap(), picture);

    // The picture is deleted with the last object for which it could be restored.
    EXPECT_EQ(show("plain.png"), kZDone);
    // The address doesn't keep the picture alive and gives null once it is gone, whereas the plain
    // pointer would dangle.
    const CZEntityAddr kept(picture);
    EXPECT_EQ(page.Set("ZMO_Delete", "1"), kZDone);
    EXPECT_EQ(kept.GetEntity(), nullptr);
}

TEST_F(MacroObjects, TellWhereTheyAreOnTheScreen) {
    scene.AddWindowlessViewer(64, 48);
    // One unit covers one pixel, and the middle of the view is at x = 32. The lamp reaches from 13
    // to 17, hence from 45 to 49. Higher places have smaller y values, so corner 0 at the bottom
    // has 25 and corner 3 at the top 21. Corners are numbered from 0 to 7, and the letter of an
    // extent must be a capital.
    const std::vector<CommandCase> reads = {
        {"ZMO[2].ScreenBBoxExtent(L)", nullptr, kZDone, "45 25"},
        {"ZMO[2].ScreenBBoxCorner(0)", nullptr, kZDone, "45 25"},
        {"ZMO[2].ScreenBBoxCorner(3)", nullptr, kZDone, "49 21"},
        {"ZMO[2].ScreenBBoxCorner(8)", nullptr, kZFailed},
        {"ZMO[2].ScreenBBoxCorner", nullptr, kZFailed},
        {"ZMO[2].ScreenBBoxExtent(l)", nullptr, kZFailed},
        {"ZMO[2].ScreenBBoxExtent(", nullptr, kZFailed},
    };
    for (const bool reportErrors : {true, false}) ExpectAnswers(scene.framework, reportErrors, reads);
    page.Set("ZFunction", "StartErrorReport");
    // The view reaches 32 units to each side, so at x = 100 the lamp is outside and the answer is
    // a status without coordinates.
    lamp->GetKS()->SetPosition({100, 0, 0});
    EXPECT_EQ(page.Get("ZMO[2].ScreenBBoxCorner(0)"), "-1");
}

TEST_F(MacroObjects, FollowTheGroupThatHoldsThem) {
    CZFullKS* state = lamp->GetKS();
    // From now on the position of the lamp counts from the chair, so moving the chair takes the
    // lamp along.
    TieToGroup(scene.framework, state, chair->GetKS());

    EXPECT_EQ(page.Set("ZMO[2].RelPos", "3 0 0"), kZDone);
    EXPECT_EQ(page.Set("ZMO[2].RelOri", "0 0 90"), kZDone);
    EXPECT_EQ(page.Set("ZMO[0].RelPos", "0 7 0"), kZDone);
    scene.framework.Tick(0.1f);
    // The relative place is still what the page has set, although the chair has moved by 7. Only
    // the absolute position below contains both: 3 from the lamp and 7 from the chair.
    EXPECT_EQ(page.Get("ZMO[2].RelPos"), "7 3.00 0.00 0.00");
    EXPECT_EQ(page.Get("ZMO[2].RelOri"), "7 0.00 0.00 90.00");
    EXPECT_TRUE(state->GetPosition().Equals({3, 7, 0}));
}

TEST_F(MacroObjects, GetMaterialsFromBatches) {
    // The value is a JSON text inside a JSON string. Its inner quotes arrive with backslashes,
    // which have to be removed before the material can read it.
    constexpr char kBatch[] =
        R"([{"cmd":"SetWebParamValue","name":"ZMO[0].Mat[Wood]","value":"{\"Typ\":\"metal\"}"}])";
    // The batch as a whole has a status, and the list holds one rc for its single command.
    EXPECT_EQ(page.Run(kBatch), R"(7 [{"rc":7}])");
    EXPECT_EQ(seat->GetMaterial()->GetKind(), kZMaterialMetal);
}

// Queries immediately after a move already use the new places.
TEST_F(MacroObjects, AreAtOnceWhereThePagePutsThem) {
    scene.AddWindowlessViewer(64, 48);
    TieToGroup(scene.framework, lamp->GetKS(), chair->GetKS());
    const char* const questions[] = {"ZMO[2].ScreenBBoxExtent(L)", "ZMO[2].MeasurementInfo",
                                     "ZGetImageStream_JPEG"};
    // Each question is asked before the move, right after it and after a tick. The second answer
    // must differ from the first and equal the third, so nothing may wait for the tick. The lamp
    // is asked about although only the chair is moved.
    for (const char* question : questions) {
        const std::string before = page.Get(question);
        EXPECT_EQ(page.Set("ZMO[0].RelPos", "-10 0 0"), kZDone);
        const std::string after = page.Get(question);
        EXPECT_NE(after, before) << question;
        scene.framework.Tick(0.1f);
        EXPECT_EQ(page.Get(question), after) << question;
        // Puts the chair back and lets that settle, so the next question starts from the same
        // place.
        page.Set("ZMO[0].RelPos", "0 0 0");
        scene.framework.Tick(0.1f);
    }
}

TEST_F(MacroObjects, TellWhereAHingeHasPutThem) {
    EXPECT_EQ(page.Set("ZFunctionAddHinge", "_TO(2)_FROM(0)_RAN(90)"), kZDone);
    scene.framework.Tick(0.1f);
    EXPECT_EQ(page.Set("ZMO[0].RelPos", "0 7 0"), kZDone);
    // Unlike a lamp tied to the group, a hinged one tells its place in the world: it starts at 15
    // 0 0 and the chair carries it 7 up. No tick lies between the move and the query.
    EXPECT_EQ(page.Get("ZMO[2].RelPos"), "7 15.00 7.00 0.00");
}

TEST_F(MacroObjects, TakeCommands) {
    EXPECT_EQ(page.Set("ZMO_Select", "1"), kZFailed) << "without a selection";
    // Selecting needs this object, and the call before it shows the failure without one.
    scene.framework->EnsureSelectionInfo();
    for (const char* name : {"ZMO[0].Selectable", "ZMO[1].Selectable", "ZMO[2].Selectable"})
        page.Set(name, "1");
    const CZSelectionInfo* selection = scene.framework->GetSelectionInfo();
    // The last column is the selection after the command, so the rows build on each other. "1 9 2"
    // fails because there is no object 9, but still selects 1 and 2. Unselecting 1 leaves 2, and
    // the refused arguments of ZMO_UnselectAll change nothing. The rows end with an empty
    // selection, as the second round expects. Option names may be written in any case, and an
    // empty list is kZNothingToDo and not a failure.
    const struct {
        const char* name;
        const char* value;
        int status;
        const char* selected;
    } cases[] = {
        {"ZMO_Select", "", kZNothingToDo, ""},
        {"ZMO_Select", "MOIDs=1&What=2", kZBadArguments, ""},
        {"ZMO_Select", "MOIDs=1&SendSelectionEvents=?", kZBadArguments, ""},
        {"ZMO_Select", "SendSelectionEvents=Yes", kZFailed, ""},
        {"ZMO_Select", "1 9 2", kZFailed, "1 2"},
        {"ZMO_Unselect", "sendselectionevents=no&moids=1", kZDone, "2"},
        {"ZMO_UnselectAll", "2", kZBadArguments, "2"},
        {"ZMO_UnselectAll", "SendSelectionEvents=Yes", kZDone, ""},
        {"ZMO_Dance", "1", kZFailed, ""},
        {"ZMO_UpdateCollisionStates_Full", "", kZNothingToDo, ""},
        {"ZMO_UpdateCollisionStates_Full", "0 2", kZDone, ""},
        {"ZMO_AddSnapSource", "Nature=PointAllCorners", kZFailed, ""},
        {"ZMO_AddSnapSource", "MOID=2&Nonsense=1", kZFailed, ""},
        {"ZMO_AddStickyCnsFor", "2", kZNothingToDo, ""},
        {"ZMO_RemoveStickyCnsFor", "2 x", kZFailed, ""},
        {"ZMO_Delete", "", kZNothingToDo, ""},
    };
    for (const bool reportErrors : {true, false}) {
        for (const auto& test : cases) {
            ExpectAnswers(scene.framework, reportErrors, {{test.name, test.value, test.status}});
            EXPECT_STREQ(selection->GetCurrentMoids(), test.selected) << test.name << " " << test.value;
        }
    }
    // The refused snap source named the lamp by a valid MOID, yet no half-made definition may
    // remain there.
    EXPECT_EQ(lamp->GetMacroObjectInfo()->GetSnapDefinitionCount(), 0);
}

TEST_F(MacroObjects, TellWhatCollides) {
    // The boxes get the next free MOIDs, 3 and 4. Both stay where they are created, so they
    // overlap completely.
    for (const char* name : {"ZMO[3].Obstacle", "ZMO[4].Obstacle"}) {
        auto* box = scene.framework.Add<CZNullObject>();
        box->SetUnitBox();
        box->SetMacroObject(true);
        EXPECT_EQ(page.Set(name, "Yes"), kZDone);
    }
    // The listed objects count as moving. The minimal update tests them against the others only,
    // so 3 meets 4 when listed alone but not when both are listed. The full update also tests the
    // listed ones against each other.
    EXPECT_EQ(page.Set("ZMO_UpdateCollisionStates_Minimal", "3"), kZDone);
    EXPECT_EQ(page.Get("ZMO[3].Colliding"), "7 Yes");
    EXPECT_EQ(page.Set("ZMO_UpdateCollisionStates_Minimal", "3 4"), kZDone);
    EXPECT_EQ(page.Get("ZMO[3].Colliding"), "7 No") << "both are on the move";
    EXPECT_EQ(page.Set("ZMO_UpdateCollisionStates_Full", "3 4"), kZDone);
    EXPECT_EQ(page.Get("ZMO[4].Colliding"), "7 Yes");

    // Moving the group that contains one of them counts immediately.
    TieToGroup(scene.framework, scene.world->GetMacroObject(4)->GetKS(), chair->GetKS());
    // Box 4 now follows the chair. At 50 it is clear of box 3, and back at 0 they overlap again,
    // without a tick in either case.
    for (const auto& [place, answer] : {std::pair("50 0 0", "7 No"), {"0 0 0", "7 Yes"}}) {
        page.Set("ZMO[0].RelPos", place);
        page.Set("ZMO_UpdateCollisionStates_Full", "3 4");
        EXPECT_EQ(page.Get("ZMO[4].Colliding"), answer) << place;
    }

    // Within a tick or an event, a deletion has to wait. The object is no obstacle until then.
    const CZFramework::CallScope tick(scene.framework);
    EXPECT_EQ(page.Set("ZMO_Delete", "3"), kZDone);
    // The boxes overlap at this point, so a "No" can only come from the pending deletion of box 3.
    EXPECT_EQ(page.Set("ZMO_UpdateCollisionStates_Full", "4"), kZDone);
    EXPECT_EQ(page.Get("ZMO[4].Colliding"), "7 No");
}

TEST_F(MacroObjects, StickToWhatTheyTouch) {
    // Target and source are the centers of the +Z faces of the pillow and the lamp. Sticky on the
    // target is what lets the lamp hang on to it.
    EXPECT_EQ(page.Set("ZMO_AddSnapTarget", "Nature=Point_FaceCenter&MOID=1&BBoxFace=+Z&Sticky=Yes"), kZDone);
    EXPECT_EQ(page.Set("ZMO_AddSnapSource", "MOID=2&Nature=Point_FaceCenter&BBoxFace=+Z"), kZDone);
    EXPECT_EQ(page.Set("ZMO_AddStickyCnsFor", "2"), kZNothingToDo) << "too far away";
    // This is the place of the pillow, so the two face centers coincide and the connection can be
    // made.
    page.Set("ZMO[2].RelPos", "0 4 1");
    EXPECT_EQ(page.Set("ZMO_AddStickyCnsFor", "2"), kZDone);

    // The forced update stands in for a tick, so the connection has moved the lamp before its
    // place is read.
    const auto movePillow = [&](const char* position) {
        page.Set("ZMO[1].RelPos", position);
        page.Set("ZFunction", "ForceImmediateUpdate");
        return page.Get("ZMO[2].RelPos");
    };
    EXPECT_EQ(movePillow("7 0 0"), "7 7.00 0.00 0.00");
    EXPECT_EQ(page.Set("ZMO_RemoveStickyCnsFor", "2"), kZDone);
    // Without the connection the lamp stays where the last move took it, while the pillow goes on
    // to 9.
    EXPECT_EQ(movePillow("9 0 0"), "7 7.00 0.00 0.00");
}

TEST_F(MacroObjects, AreDeletedWhenNothingWorksOnThem) {
    // The world becomes number 3, to show that it can be addressed but not deleted.
    scene.world->SetMacroObject(true);
    // The status tells that something failed, not that nothing happened: object 1 is deleted
    // although 7 doesn't exist and the world has to stay.
    EXPECT_EQ(page.Set("ZMO_Delete", "1 7 3"), kZFailed);
    EXPECT_EQ(scene.world->GetMacroObject(1), nullptr);
    EXPECT_EQ(scene.world->GetMacroObject(3), scene.world);
    // The parameter of the item is still there, but its object is gone, so the query fails.
    EXPECT_EQ(page.Get("ZMO[0].MOIDs[Pillow]"), "-1");

    // Within a tick or an event, the object is only hidden, and deleted afterwards.
    {
        // The end of this block closes the scope. Until then the lamp can still be found by its
        // number; right after it the lamp is gone, without a further tick.
        const CZFramework::CallScope tick(scene.framework);
        EXPECT_EQ(page.Set("ZMO_Delete", "2"), kZDone);
        EXPECT_EQ(scene.world->GetMacroObject(2), lamp);
        EXPECT_FALSE(lamp->IsVisible());
    }
    EXPECT_EQ(scene.world->GetMacroObject(2), nullptr);
}

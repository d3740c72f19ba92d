// Objects that follow the pointer, in a real framework.
#include "interaction/cursor_3d.h"

#include <cmath>
#include <gtest/gtest.h>
#include <map>

#include "core/status.h"
#include "framework/viewer_set.h"
#include "scene/camera.h"
#include "scene/pose_cns.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/record_fuzzer.h"
#include "support/records.h"
#include "support/stream_builder.h"
#include "support/user_drag.h"
#include "support/viewer_scene.h"

namespace {

// Checks that a 3D cursor carries objects along under the mouse while each keeps its own depth.
// When the pointer moves, the updater writes the attached states of the cursor, and a pose
// constraint passes each state on to a quad through a pose mixer. The depths come from separate
// null objects, matched to the attached states by index. The tests also change and delete cameras,
// sources and the cursor, and store the scene in records and streams, some of them damaged.
constexpr int kWidth = 64, kHeight = 48;
constexpr float kDepths[] = {0, 40, 70};

// Three quads tied to a cursor, each at the depth of a null object that doesn't move. One pixel of the view
// is one unit at z = 0.
struct PointerScene : ViewerScene {
    // Without a cursor, only the null objects and the quads are made. This variant shows what
    // should be left when a merge drops the cursor.
    explicit PointerScene(bool withCursor = true) {
        for (const float depth : kDepths) {
            sources.push_back(framework.Add<CZNullObject>());
            // The x and y of 5 differ from those of the quads, so a quad that took over more than
            // the depth would be noticed.
            sources.back()->GetKS()->SetPosition({5, 5, depth});
            world->AddChild(sources.back());
            quads.push_back(AddQuad({0, 0, depth}, 4, 4, {1, 0, 0}));
        }
        if (!withCursor) return;
        cursor = framework.Add<CZ3DCursor>();
        world->AddChild(cursor);
        std::vector<CZFullKS*> depthStates;
        for (size_t i = 0; i < quads.size(); i++) {
            CZFullKS* attached = MakeState({0, 0, 0});
            cursor->AttachState(attached);
            // Source i gives the depth of attached state i, so both lists have to grow in the same
            // order.
            depthStates.push_back(sources[i]->GetKS());
            auto* constraint = static_cast<CZPoseCns*>(framework->CreateProcessor(kZClassPoseCns));
            constraint->Attach(
                attached, framework->GetPoseMixer(quads[i]->GetKS(), kZMixerPriorityNormal, true), false);
            framework->AddProcessor(constraint, true);
        }
        updater = static_cast<CZ3DCursorUpdater*>(framework->CreateProcessor(kZClass3DCursorUpdater));
        updater->Attach(cursor, camera, depthStates);
        framework->AddProcessor(updater, true);
    }
    void Point(int x, int y) { MoveMouse(framework, x, y); }

    std::vector<CZObject*> sources;
    std::vector<CZShape*> quads;
    CZ3DCursor* cursor = nullptr;
    CZ3DCursorUpdater* updater = nullptr;
};

template <class T>
T* Find(const CZFlexArray<T*>& entities, int classId) {
    // Only the exact class counts, not a derived one. The first match is returned, or null if
    // there is none.
    for (T* entity : entities)
        if (entity->GetTypeId() == classId) return entity;
    return nullptr;
}

// Counts the entities of each class in a world.
std::map<int, int> CountEntities(const CZWorld* world) {
    std::map<int, int> counts;
    const auto count = [&counts](const auto& entities) {
        for (const CZEntity* entity : entities) counts[entity->GetTypeId()]++;
    };
    count(world->GetObjects());
    count(world->GetProperties());
    count(world->GetProcessors());
    return counts;
}

}  // namespace

TEST(Cursor3D, CarriesThingsUnderThePointerEachAtItsDepth) {
    PointerScene scene;
    scene.AddWindowlessViewer(kWidth, kHeight);
    scene.framework->StartClock();
    for (const bool orthographic : {true, false}) {
        scene.camera->SetOrthographic(orthographic);
        if (!orthographic) scene.camera->SetFieldOfView(2 * std::atan(kHeight / 200.0f));
        for (const POINT& point : {POINT{40, 10}, POINT{2, 45}}) {
            scene.Point(int(point.x), int(point.y));
            // The mouse counts rows from the top and the screen from the bottom, so (40, 10) is
            // expected at (40, 37).
            const CZVector2 expected{float(point.x), float(kHeight - 1 - point.y)};
            for (size_t i = 0; i < scene.quads.size(); i++) {
                const CZVector3 place = scene.quads[i]->GetKS()->GetPosition();
                CZVector3 seen;
                ASSERT_TRUE(scene.camera->WorldToScreen(place, scene.framework->GetActiveGraphPort(), &seen));
                EXPECT_TRUE(Near(CZVector2{seen.x, seen.y}, expected, 0.01f));
                EXPECT_NEAR(place.z, kDepths[i], 1e-3f);
            }
            CZVector2 normalized;
            scene.cursor->GetParamVct2(kZParamCursorPosition, 0, &normalized);
            // The normalized position divides by the full size of the view: (40, 10) becomes 40 /
            // 64 = 0.625 and 1 - 10 / 48, about 0.79.
            EXPECT_TRUE(Near(normalized, {float(point.x) / kWidth, 1 - float(point.y) / kHeight}));
        }
    }

    // The quads turn with the view, and the depth factor brings them nearer.
    const CZOrientation turned = CZOrientation::FromAngles({0, 0, 0.5f});
    scene.camera->GetKS()->SetOrientation(turned);
    // The factor tells how much of the way from the near plane to the source remains. The first
    // quad keeps 1 and stays at the depth of its source, 0.5 ends half way, and 0 ends on the near
    // plane.
    scene.cursor->SetParamFloatAt(kZParamCursorDepthFactor, 1, 0, 0.5f);
    scene.cursor->SetParamFloatAt(kZParamCursorDepthFactor, 2, 0, 0);
    scene.Point(30, 20);
    EXPECT_TRUE(scene.quads[0]->GetKS()->GetRotation().IsNear(turned, 1e-4f));
    // The camera is at z = 100 and has only rolled about the z axis, so the near plane still has a
    // single z.
    const float near = 100 - scene.camera->GetNearDistance();
    EXPECT_NEAR(scene.quads[1]->GetKS()->GetPosition().z, (near + kDepths[1]) / 2, 1e-3f);
    EXPECT_NEAR(scene.quads[2]->GetKS()->GetPosition().z, near, 1e-3f);

    // While the pointer rests, the attached states don't count as changed.
    const int moves = scene.cursor->GetAttachedState(0)->GetChangeCount();
    scene.Point(30, 20);
    EXPECT_EQ(scene.cursor->GetAttachedState(0)->GetChangeCount(), moves);
}

TEST(Cursor3D, FollowsTheCameraOfTheView) {
    PointerScene scene;
    CZViewer3D* viewer = scene.AddWindowlessViewer(kWidth, kHeight);
    scene.framework->StartClock();
    scene.Point(32, 23);
    CZCamera* other = scene.AddCamera({1000, 0, 100});
    scene.framework->SwitchCamera(other);
    EXPECT_EQ(scene.updater->GetFollowedCamera(), other);
    scene.Point(33, 23);
    // The pixel at x = 33 is one to the right of the middle of the view, and this camera is at x =
    // 1000.
    EXPECT_NEAR(scene.quads[0]->GetKS()->GetPosition().x, 1001, 0.1f);

    // The camera is deleted, and the view switches to another one.
    scene.framework->DeleteObject(other, false);
    EXPECT_EQ(scene.updater->GetFollowedCamera(), scene.camera);
    scene.Point(34, 23);
    EXPECT_NEAR(scene.quads[0]->GetKS()->GetPosition().x, 2, 0.1f);

    // A program deletes its own camera directly.
    auto* own = static_cast<CZCamera*>(scene.framework->CreateObject(kZClassCamera));
    own->SetKinematicState(scene.MakeState({0, 0, 100}), false);
    scene.framework->SwitchCamera(own);
    EXPECT_EQ(scene.updater->GetFollowedCamera(), own);
    // This bypasses the framework's DeleteObject(), so no other camera takes over. The updater
    // must still drop its pointer, or it would go on using a deleted camera.
    delete own;
    EXPECT_EQ(scene.updater->GetFollowedCamera(), nullptr);
    scene.framework->SwitchCamera(scene.camera);

    // The cursor doesn't move without a camera, or without a view.
    scene.updater->FollowCamera(nullptr);
    EXPECT_EQ(scene.updater->Update(), kZNothingToDo);
    scene.updater->FollowCamera(scene.camera);
    EXPECT_EQ(scene.updater->Update(), kZDone);
    scene.RemoveViewer(viewer);
    EXPECT_EQ(scene.updater->Update(), kZNothingToDo);
}

TEST(Cursor3D, LosesWhatFollowedASourceThatGoes) {
    PointerScene scene;
    scene.AddWindowlessViewer(kWidth, kHeight);
    scene.framework->StartClock();
    // This puts the quads at x = 0, where the one that loses its source has to stay later.
    scene.Point(32, 23);
    scene.cursor->SetFactor(2, 0.25f);
    // The factor, the selection and the address below refer to element 2. All of them have to
    // follow when element 1 goes.
    scene.cursor->SelectParam(kZParamCursorDepthFactor, 2);
    CZFullKS* last = scene.cursor->GetAttachedState(2);
    const CZEntityAddr middle(scene.cursor->GetAttachedState(1));
    const CZEntityAddr factor(scene.cursor, kZParamCursorDepthFactor, 2);

    scene.framework->DeleteObject(scene.sources[1], false);
    EXPECT_EQ(middle.GetEntity(), nullptr);
    // The state and the factor of element 1 go with its source, and element 2 moves down to 1. If
    // only one of the lists shrank, the remaining states would get the wrong depths or factors.
    ASSERT_EQ(scene.cursor->GetParamElementCount(kZParamCursorDepthFactor), 2);
    EXPECT_EQ(scene.cursor->GetAttachedState(1), last);
    EXPECT_EQ(scene.cursor->GetParamFloatAt(kZParamCursorDepthFactor, 1, 0), 0.25f);
    EXPECT_TRUE(scene.cursor->IsParamSelected(kZParamCursorDepthFactor, 1));
    EXPECT_EQ(factor.GetElement(), 1);
    scene.Point(40, 23);
    EXPECT_NEAR(scene.quads[0]->GetKS()->GetPosition().x, 8, 0.01f);
    EXPECT_NEAR(scene.quads[1]->GetKS()->GetPosition().x, 0, 0.01f) << "nothing moves it any more";
    EXPECT_NEAR(scene.quads[2]->GetKS()->GetPosition().x, 8, 0.01f);

    // When the cursor is deleted, a state that belongs to an object, too, stays. The others are deleted.
    CZFullKS* shared = scene.quads[1]->GetKS();
    // The state now belongs to the quad and to the cursor, so deleting the cursor may take away
    // only one of two owners.
    scene.cursor->AttachState(shared);
    const CZEntityAddr updater(scene.updater), first(scene.cursor->GetAttachedState(0));
    scene.framework->DeleteObject(scene.cursor, false);
    EXPECT_EQ(updater.GetEntity(), nullptr);
    EXPECT_EQ(first.GetEntity(), nullptr);
    EXPECT_EQ(shared->GetOwnerCount(), 1);
    // This move must not reach the deleted updater or the deleted states.
    scene.Point(20, 20);
}

TEST(Cursor3D, IsStoredByteForByte) {
    CZFrameworkStub framework;
    int address = 0;
    const auto make = [&]<class T>(T* entity) {
        // The entities that others refer to get an address of their own. The updater gets none,
        // because nothing here refers to it.
        framework.AssignAddress(entity, ++address);
        return entity;
    };
    auto* cursor = make(framework.Make<CZ3DCursor>());
    auto* camera = make(framework.Make<CZCamera>());
    for (CZObject* object : {static_cast<CZObject*>(cursor), static_cast<CZObject*>(camera)})
        object->SetKS(make(framework.Make<CZFullKS>()));
    std::vector<CZFullKS*> sources;
    for (const float factor : {0.5f, 1.0f, 0.0f}) {
        cursor->AttachState(make(framework.Make<CZFullKS>()), factor);
        sources.push_back(make(framework.Make<CZFullKS>()));
    }
    auto* updater = framework.Make<CZ3DCursorUpdater>();
    updater->Attach(cursor, camera, sources);
    EXPECT_EQ(ExpectSameRecord(&framework, cursor)->GetFactor(0), 0.5f);
    EXPECT_EQ(ExpectSameRecord(&framework, updater)->GetFollowedCamera(), camera);

    // The camera may be missing.
    updater->FollowCamera(nullptr);
    EXPECT_EQ(ExpectSameRecord(&framework, updater)->GetOutputCount(), 0);
}

TEST(Cursor3D, ComesBackFromAStream) {
    std::string stream, without;
    {
        // The scene is gone at the end of this block, so what is found below can only come from
        // the stream.
        PointerScene scene;
        scene.cursor->SetFactor(1, 0.5f);
        stream = WriteSceneStream(scene.framework);
        without = WriteSceneStream(PointerScene(false).framework);
    }
    TestFramework framework;
    ASSERT_EQ(ReadSceneStream(framework, stream), kZDone);
    const CZWorld* world = framework->GetCurrentWorld();
    auto* cursor = static_cast<CZ3DCursor*>(Find(world->GetObjects(), kZClass3DCursor));
    ASSERT_TRUE(cursor);
    EXPECT_EQ(framework->Get3DCursor(), cursor);
    EXPECT_TRUE(cursor->IsVisible());
    EXPECT_EQ(cursor->GetAttachedCount(), 3);
    EXPECT_EQ(cursor->GetFactor(1), 0.5f);

    // A scene merged into another one doesn't bring its cursor, nor any entities that only serve the cursor.
    TestFramework merged, expected;
    // Both worlds start empty. Equal counts after the merges therefore mean that the attached
    // states, constraints, mixers and the updater stayed out together with the cursor.
    merged->CreateWorld();
    expected->CreateWorld();
    ASSERT_EQ(ReadSceneStream(merged, stream, kZReaderModeMerge), kZDone);
    ASSERT_EQ(ReadSceneStream(expected, without, kZReaderModeMerge), kZDone);
    EXPECT_EQ(CountEntities(merged->GetCurrentWorld()), CountEntities(expected->GetCurrentWorld()));
    EXPECT_EQ(merged->Get3DCursor(), nullptr);

    // Incomplete and damaged streams do no harm.
    ViewerScene scene;
    CZViewer3D* viewer = scene.AddWindowlessViewer(8, 6);
    int round = 0;
    FuzzRecord(StoreUncompressed(stream), [&](const uint8_t* bytes, size_t size) {
        // A damaged stream may leave any number of worlds behind, so they are deleted until none
        // is left.
        while (scene.framework->GetCurrentWorld())
            scene.framework->DeleteWorld(scene.framework->GetCurrentWorld()->GetWorldIndex());
        scene.MakeWorld();
        // The status is ignored, because a damaged stream may fail to load. The rounds take turns
        // with the reader modes 0 to 4.
        ReadSceneStream(scene.framework, std::string(reinterpret_cast<const char*>(bytes), size),
                        EZReaderMode(round++ % 5));
        // The earlier camera went with its world, so the viewer needs one from the new world
        // before the mouse moves can drive a cursor that was read.
        scene.framework->GetViewerSet()->ShowFirstCamera(viewer);
        scene.framework->StartClock();
        for (int i = 0; i < 2; i++) MoveMouse(scene.framework, i, i);
    });
}

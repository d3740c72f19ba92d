// The sample scenes: used with mouse and keys, without some of their parts, loaded slowly, and merged.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <sstream>

#include "behavior/event_dispatcher.h"
#include "core/status.h"
#include "entity/action.h"
#include "entity/behavior.h"
#include "entity/clock.h"
#include "entity/data_map.h"
#include "entity/entity_addr.h"
#include "entity/input_event.h"
#include "entity/sensor.h"
#include "framework/input_handler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "geometry/geometry.h"
#include "material/image.h"
#include "material/material.h"
#include "persist/interface_persister.h"
#include "persist/stream_header.h"
#include "platform/window.h"
#include "scene/camera.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/memory_ostream.h"
#include "support/near.h"
#include "support/stream_builder.h"
#include "support/test_framework.h"
#include "support/viewer_scene.h"

namespace {

// Loads sample scenes from SAMPLE_FOLDER and checks how they behave under simulated input,
// deletion, loading block by block and merging. ShownSample joins a framework, an owner stub and a
// viewer, and turns pixel positions into window messages. Time passes only in the ticks that a
// test asks for, so the tests alternate between input or edits, ticks and expectations. For the
// loading and merging tests, Measure reduces a scene at a fixed time to named vectors and a
// picture, so that two runs can be compared. The view size here is also the one that PointAt uses
// for its pixels.
constexpr int kWidth = 640, kHeight = 480;

std::string ReadSample(const char* name) {
    // Binary mode keeps the bytes as they are. Text mode would convert line ends on Windows and
    // damage the stream.
    std::ifstream file(std::filesystem::path(SAMPLE_FOLDER) / name, std::ios::binary);
    std::ostringstream bytes;
    bytes << file.rdbuf();
    return bytes.str();
}

// Returns references, since deleting an entity can delete others.
std::deque<CZEntityAddr> ListEntities(const CZWorld* world) {
    std::deque<CZEntityAddr> entities;
    const auto append = [&](const auto& list) {
        for (CZEntity* entity : list) entities.emplace_back(entity);
    };
    // The order of these lists gives each entity its index, by which the deletion rounds pick
    // every tenth one.
    append(world->GetObjects());
    append(world->GetProcessors());
    append(world->GetProperties());
    append(world->GetDataMaps());
    append(world->GetSensors());
    append(world->GetActions());
    append(world->GetBehaviors());
    return entities;
}

void Move(TestFramework& framework) {
    for (int i = 0; i < 3; ++i) framework.Tick(0.04f);
}

// A scene in a view, with simulated input from mouse and keyboard.
class ShownSample {
public:
    explicit ShownSample(const std::string& stream) {
        EXPECT_EQ(ReadSceneStream(framework, stream), kZDone);
        Show(kWidth, kHeight);
        Pass(0.1f);
    }
    ShownSample() = default;
    // The viewer is a member, so it has to leave the framework and its window here, before the
    // members are destroyed in reverse order: viewer, owner, framework.
    ~ShownSample() {
        framework->RemoveViewer(&viewer);
        viewer.Detach();
        viewer.Release();
    }

    // The viewer is attached and registered before it becomes active and gets a camera. The clock
    // starts last, so scene time begins with the view even if further blocks of the scene are
    // still to come.
    void Show(int width, int height) {
        owner.clientRect = {0, 0, width, height};
        viewer.Init(false, framework);
        viewer.AttachWindowless(&owner, width, height, false);
        framework->AddViewer(&viewer);
        framework->GetViewerSet()->SetActiveViewer(&viewer);
        framework->GetViewerSet()->ShowFirstCamera(&viewer);
        framework->StartClock();
    }

    // Runs whole ticks of 0.05 seconds until the time is used up: 0.1 gives two ticks, and 0 gives
    // none. A rounding remainder can add one more tick for longer times, so expectations after a
    // call need some tolerance.
    void Pass(float seconds) {
        for (; seconds > 0; seconds -= 0.05f) framework.Tick(0.05f);
    }
    // Takes the first shape of that name and passes over other objects with the same name. Callers
    // use the result without a test, so the name has to exist in the sample.
    CZShape* Find(const char* name) {
        for (CZObject* object : framework->GetCurrentWorld()->GetObjects())
            if (object->IsShape() && strcmp(object->GetName(), name) == 0)
                return static_cast<CZShape*>(object);
        ADD_FAILURE() << "no " << name;
        return nullptr;
    }
    CZVector3 GetPlace(const char* name) { return Find(name)->GetKS()->GetPosition(); }

    // The second argument becomes the wParam: the held buttons for mouse messages, the virtual key
    // code for keys. A message that the input handler doesn't translate into an event has no
    // effect.
    void Send(UINT message, WPARAM keys) {
        CZInputEvent event;
        if (framework->GetInputHandler()->TranslateMessage(message, keys, MAKELPARAM(x, y), &event))
            framework->GetInputHandler()->HandleEvent(event);
    }
    // RefreshHover takes no position, so the owner's cursor is kept equal to the position sent in
    // the messages. During a drag, the held button must be passed with each move. One tick
    // follows, so a caller sees the result of the move at once.
    void MoveTo(int newX, int newY, WPARAM buttons = 0) {
        owner.cursorX = x = newX;
        owner.cursorY = y = newY;
        Send(WM_MOUSEMOVE, buttons);
        framework->GetInputHandler()->RefreshHover();
        Pass(0.05f);
    }
    // Maps view coordinates from -1 to 1 onto pixels, with y turned round since pixels count
    // downwards: (0, 0) becomes (320, 240), and (-0.5, 0.5) becomes (160, 120). It aims at the
    // position of the shape, so this point must be in view and not behind another shape.
    void PointAt(const char* name) {
        CZVector3 point;
        framework->GetActiveCamera()->ToNormalizedViewCoords(GetPlace(name), &point);
        MoveTo(int((point.x + 1) * kWidth / 2), int((1 - point.y) * kHeight / 2));
    }
    // No tick follows the release. A movement started by the click only shows after a call of
    // Pass.
    void Click(const char* name) {
        PointAt(name);
        Send(WM_LBUTTONDOWN, MK_LBUTTON);
        Send(WM_LBUTTONUP, 0);
    }

    TestFramework framework;
    CZViewer3DOwnerStub owner;
    CZViewer3D viewer;
    int x = 0, y = 0;
};

// Runs each test with the sample as it is, and with a copy that was loaded and written again.
class SampleScenes : public testing::TestWithParam<bool> {
protected:
    // With the parameter set, the sample goes through a framework of its own and comes back as
    // newly written bytes. A part that the writer loses then fails the same expectations as a part
    // that doesn't work.
    std::string Load(const char* name) const {
        const std::string sample = ReadSample(name);
        if (!GetParam()) return sample;
        TestFramework framework;
        EXPECT_EQ(ReadSceneStream(framework, sample), kZDone);
        return WriteSceneStream(framework);
    }
};
INSTANTIATE_TEST_SUITE_P(All, SampleScenes, testing::Bool());

}  // namespace

TEST_P(SampleScenes, ReactToTheMouseAndTheKeys) {
    ShownSample scene(Load("touch.tks"));
    const CZFullKS* lid = scene.Find("Lid")->GetKS();
    // The angle between the lid's y axis and the vertical, in radians. A level axis has z = 0 and
    // gives about 1.57; the fully open lid, at 1.9, has its axis tilted below the horizon, with z
    // near -0.32.
    const auto getOpening = [&] { return std::acos(lid->GetRotation().GetYAxis().z); };

    // A second click reverses the lid's movement at once.
    const float closed = getOpening();
    scene.Click("Front");
    scene.Pass(0.6f);
    const float halfOpen = getOpening();
    EXPECT_GT(halfOpen, closed + 0.3f);
    EXPECT_LT(halfOpen, 1.6f);
    scene.Click("Front");
    // After this short time the lid must be on its way, below where it turned but not yet closed.
    // This tells a reversed movement from a jump to the closed position.
    scene.Pass(0.2f);
    EXPECT_LT(getOpening(), halfOpen);
    EXPECT_GT(getOpening(), closed + 0.05f);
    scene.Pass(1);
    EXPECT_NEAR(getOpening(), closed, 0.01f);
    scene.Click("Front");
    scene.Pass(1.5f);
    EXPECT_NEAR(getOpening(), 1.9f, 0.01f);

    CZShape* ball = scene.Find("Ball");
    const CZMaterial* blue = ball->GetMaterial();
    scene.PointAt("Ball");
    // Materials are compared by address, so hovering has to switch to another material object, and
    // leaving has to bring back the very same one.
    EXPECT_NE(ball->GetMaterial(), blue);
    EXPECT_STREQ(ball->GetTooltip(), "A ball");
    scene.MoveTo(5, 5);
    EXPECT_EQ(ball->GetMaterial(), blue);
    EXPECT_STREQ(ball->GetTooltip(), "");

    // The crate stays on the floor, and out of the cushion.
    const CZVector3 start = scene.GetPlace("Crate");
    scene.PointAt("Crate");
    scene.Send(WM_LBUTTONDOWN, MK_LBUTTON);
    scene.MoveTo(scene.x - 20, scene.y + 40, MK_LBUTTON);
    const CZVector3 moved = scene.GetPlace("Crate");
    EXPECT_GT((moved - start).Length(), 0.5f);
    EXPECT_NEAR(moved.z, start.z, 1e-3f);
    // Many short moves, 150 pixels left and 60 up in all, with a tick after each, so the crate
    // meets the cushion during a continuous drag instead of jumping past it.
    for (int i = 0; i < 15; i++) scene.MoveTo(scene.x - 10, scene.y - 4, MK_LBUTTON);
    scene.Send(WM_LBUTTONUP, 0);
    EXPECT_GT((scene.GetPlace("Crate") - scene.GetPlace("Cushion")).Length(), 1);

    // The crate stays on the floor even if the user drags it out of the view.
    scene.PointAt("Crate");
    scene.Send(WM_LBUTTONDOWN, MK_LBUTTON);
    // The cursor travels 800 pixels to the right in a view of 640, so it ends outside wherever in
    // the view the drag began.
    for (int i = 0; i < 20; i++) scene.MoveTo(scene.x + 40, scene.y + 10, MK_LBUTTON);
    scene.Send(WM_LBUTTONUP, 0);
    scene.Pass(0.1f);
    EXPECT_LT(scene.GetPlace("Crate").Length(), 5.5f);
    EXPECT_NEAR(scene.GetPlace("Crate").z, start.z, 1e-3f);
    const CZVector3 left = scene.GetPlace("Crate");
    // The button is up by now, so this move must not drag the crate any further.
    scene.MoveTo(600, 400);
    EXPECT_TRUE(Near(scene.GetPlace("Crate"), left));

    scene.Click("Board");
    // Since Click ends without a tick, the page call has to come from handling the mouse events
    // themselves.
    EXPECT_EQ(scene.framework.page.calls.back(), "OpenURL(new https://example.org/)");

    // Turn and tilt the view with the right button, and switch cameras with the keys.
    const CZCamera* camera = scene.framework->GetActiveCamera();
    const CZVector3 eye = camera->GetKS()->GetPosition();
    scene.MoveTo(100, 60);
    scene.Send(WM_RBUTTONDOWN, MK_RBUTTON);
    for (int i = 0; i < 5; i++) scene.MoveTo(scene.x + 20, scene.y, MK_RBUTTON);
    scene.Send(WM_RBUTTONUP, 0);
    EXPECT_GT((camera->GetKS()->GetPosition() - eye).Length(), 1);
    // This drag goes down by 50 pixels and has to raise the eye. Its height is compared with the
    // one before both drags.
    scene.Send(WM_RBUTTONDOWN, MK_RBUTTON);
    for (int i = 0; i < 5; i++) scene.MoveTo(scene.x, scene.y + 10, MK_RBUTTON);
    scene.Send(WM_RBUTTONUP, 0);
    EXPECT_GT(camera->GetKS()->GetPosition().z, eye.z + 1);
    EXPECT_NEAR(camera->GetKS()->GetRotation().GetXAxis().z, 0, 1e-4f) << "the horizon stays level";
    // The virtual key codes of digits equal their characters. Key 2 must leave the first camera
    // and key 1 must return to it, hence this order.
    for (const int key : {'2', '1'}) {
        scene.Send(WM_KEYDOWN, WPARAM(key));
        scene.Send(WM_KEYUP, WPARAM(key));
        scene.Pass(0.1f);
        EXPECT_EQ(scene.framework->GetActiveCamera() == camera, key == '1');
    }
}

TEST_P(SampleScenes, KeepTheTableInTheRoomAndOutOfTheLamp) {
    ShownSample scene(Load("room.tks"));
    const CZVector3 lamp = scene.GetPlace("Globe");
    scene.PointAt("Top");
    scene.Send(WM_LBUTTONDOWN, MK_LBUTTON);
    // Takes the expected z from the table itself, so only x and y are tested, to within 1.
    const auto expectPlace = [&](const char* corner, float x, float y) {
        EXPECT_TRUE(Near(scene.GetPlace("Top"), {x, y, scene.GetPlace("Top").z}, 1)) << corner;
    };
    // One drag with three legs, and the button stays down between them. The legs are 400, 800 and
    // 800 pixels long, more than the view leaves room for, so the limits decide where the table
    // stops and not the cursor. The last leg ends 112 to the right of the lamp's x.
    for (int i = 0; i < 20; i++) scene.MoveTo(scene.x + 20, scene.y + 20, MK_LBUTTON);
    expectPlace("right", 190, -185);
    for (int i = 0; i < 20; i++) scene.MoveTo(scene.x, scene.y - 40, MK_LBUTTON);
    expectPlace("back", 190, 185);
    for (int i = 0; i < 40; i++) scene.MoveTo(scene.x - 20, scene.y, MK_LBUTTON);
    expectPlace("at the lamp", lamp.x + 22 + 90, 185);
    scene.Send(WM_LBUTTONUP, 0);
}

TEST_P(SampleScenes, KeepAddedChairsInTheRoomWhileTheyAreDragged) {
    ShownSample scene(Load("room.tks"));
    ASSERT_EQ(ReadSceneStream(scene.framework, Load("chair.tks"), kZReaderModeMergeAndConnect), kZDone);
    // The chair is found by its index among the macro objects of the merged world, so another
    // macro object in either sample can shift it.
    CZObject* chair = scene.framework->GetCurrentWorld()->GetMacroObject(2);
    ASSERT_TRUE(chair);
    const CZVector3 outside{0, -300, 0}, corner{249, -199, 0};
    // Setting the position directly must leave the chair outside the room even after some ticks.
    // The limits are only expected to hold while the user drags.
    chair->GetKS()->SetPosition(outside);
    scene.Pass(0.1f);
    EXPECT_EQ(chair->GetKS()->GetPosition().y, outside.y) << "the page can place it anywhere";

    chair->GetKS()->SetPosition({0, -100, 0});
    scene.Pass(0.1f);
    scene.PointAt("_Seat");
    scene.Send(WM_LBUTTONDOWN, MK_LBUTTON);
    for (int i = 0; i < 20; i++) scene.MoveTo(scene.x + 20, scene.y + 20, MK_LBUTTON);
    scene.Send(WM_LBUTTONUP, 0);
    scene.Pass(0.1f);
    EXPECT_TRUE(Near(chair->GetKS()->GetPosition(), corner, 1));
}

TEST_P(SampleScenes, RunByFormulas) {
    ShownSample scene(Load("clockwork.tks"));
    // Find only returns shapes, so the light is looked up here by name.
    const CZLight* light = nullptr;
    for (const CZObject* object : scene.framework->GetCurrentWorld()->GetObjects())
        if (strcmp(object->GetName(), "Bulb light") == 0) light = static_cast<const CZLight*>(object);
    ASSERT_TRUE(light);
    const float inside = scene.GetPlace("Bird").y;
    int changes = 0, calls = 0;
    bool wasRight = false, wasOut = false;
    for (int i = 0; i < 250; i++) {
        scene.framework.Tick(0.1f);
        const float x = scene.GetPlace("Weight").x;
        // Within 0.1 of the centre the light isn't compared with the weight, so switching a tick
        // early or late there is no error.
        if (std::fabs(x) > 0.1f) {
            EXPECT_EQ(light->IsOn(), x > 0) << i;
        }
        // Counts the crossings of the centre. In 250 ticks of 0.1 seconds, 25 crossings mean about
        // one per second. The tolerance of 1 also covers a weight that is on the right at the
        // first tick, which counts as a change.
        changes += (x > 0) != wasRight;
        wasRight = x > 0;
        const bool isOut = scene.GetPlace("Bird").y < inside - 0.3f;
        // Only the tick on which the bird comes out counts, so a bird that stays out for several
        // ticks is still one call.
        calls += isOut && !wasOut;
        wasOut = isOut;
    }
    EXPECT_NEAR(changes, 25, 1);
    EXPECT_EQ(calls, 3);

    // The scene loops: after a day, the page loads it again.
    scene.framework->GetClock()->SetTime(24 * 60 * 60);
    scene.framework.Tick(0.1f);
    EXPECT_EQ(scene.framework.page.calls.back(), "ReloadUniverse");
}

class MovingSample : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(All, MovingSample,
                         testing::Values("motion.tks", "forces.tks", "pointer.tks", "touch.tks",
                                         "clockwork.tks", "room.tks"));

TEST_P(MovingSample, RunsOnWithoutAnyOfItsParts) {
    // Each round deletes every tenth entity, one after the other.
    constexpr size_t kRounds = 10;
    const std::string sample = ReadSample(GetParam());
    for (size_t round = 0; round < kRounds; ++round) {
        TestFramework framework;
        ASSERT_EQ(ReadSceneStream(framework, sample), kZDone);
        framework->GetClock()->Run();
        Move(framework);
        const std::deque<CZEntityAddr> entities = ListEntities(framework->GetCurrentWorld());
        // Makes sure that there is something to delete, as the loop below would pass with an empty
        // list.
        EXPECT_GT(entities.size(), 40u);
        // Round 3 deletes the entities 3, 13, 23 and so on, so over the ten rounds each index
        // comes up once, while the deletions of one round add up.
        for (size_t i = round; i < entities.size(); i += kRounds) {
            // This entity may have gone together with one deleted before it.
            if (!entities[i].GetEntity()) continue;
            SCOPED_TRACE(testing::Message()
                         << "without " << i << ", of class " << entities[i].GetEntity()->GetTypeId());
            framework->DeleteEntity(entities[i].GetEntity());
            Move(framework);
        }
        // What is left of the scene must also be writable, so references to deleted entities must
        // not stop the writer.
        MemoryOStream stream;
        stream.SetStreamVersion(&kZWriterVersion);
        stream.SetMode(kZStreamFile);
        EXPECT_FALSE(ZFailed(framework->GetInterfacePersister()->WriteInterface(stream)));
    }
}

// ---- Over a slow line

namespace {

// The sample with its meshes and pictures in the first block instead of in separate ones.
std::string StoreInOneBlock(const std::string& sample) {
    TestFramework framework;
    EXPECT_EQ(ReadSceneStream(framework, sample), kZDone);
    for (CZDataMap* dataMap : framework->GetCurrentWorld()->GetDataMaps())
        dataMap->SetStreamMode(kZUpdateStreamMode, false);
    return WriteSceneStream(framework);
}

// Measures have the form of a name and a vector, whatever they stand for, so one comparison fits
// them all. An object adds six entries, or seven if its material has an image, and each geometry
// adds two. Names can occur many times.
struct Outcome {
    std::vector<std::pair<std::string, CZVector3>> measures;
    CZPicture picture;
};

Outcome Measure(ShownSample& scene) {
    Outcome outcome;
    const CZWorld* world = scene.framework->GetCurrentWorld();
    for (CZObject* object : world->GetObjects()) {
        const CZFullKS* place = object->GetKS();
        CZBox3D box;
        object->GetLocalBBox(kZBoxAll, &box);
        for (const CZVector3& value : {place->GetPosition(), place->GetRotation().GetXAxis(),
                                       place->GetRotation().GetYAxis(), place->GetScale(), box.min, box.max})
            outcome.measures.emplace_back(object->GetName(), value);
        CZImageMap* image = object->GetMaterial() ? object->GetMaterial()->GetImageMap() : nullptr;
        if (!image) continue;
        CZColor color;
        image->GetColor(false, &color);
        // The colour is stored as a vector so that it can be compared like a position; the vertex
        // count below goes into x for the same reason.
        outcome.measures.emplace_back(object->GetName(), CZVector3(color.r, color.g, color.b));
    }
    for (CZDataMap* dataMap : world->GetDataMaps()) {
        if (!dataMap->IsKindOf(kZClassGeometry)) continue;
        auto* geometry = static_cast<CZGeometry*>(dataMap);
        CZVector3 centroid;
        geometry->GetCentroid(&centroid);
        outcome.measures.emplace_back(geometry->GetName(), centroid);
        outcome.measures.emplace_back(geometry->GetName(),
                                      CZVector3(float(geometry->GetVertexCount()), 0, 0));
    }
    outcome.picture = ViewerScene::Draw(&scene.viewer);
    return outcome;
}

// Shows a scene once its first block is loaded, draws a frame after each further block, and measures the
// scene after 2 seconds.
Outcome Play(const std::string& stream) {
    ShownSample scene;
    int frames = 0;
    const auto pass = [&] {
        if (frames++ == 0) {
            scene.Show(80, 60);
            scene.framework->GetActiveCamera()->SetViewMode(kZViewByMaterial);  // tracing takes long
        }
        scene.framework.Tick(0.05f);
    };
    EXPECT_EQ(ReadSceneBlocks(scene.framework, stream, pass), kZDone);
    // With more than 40 blocks, loading alone would run past the 2 seconds, and the results could
    // no longer be compared.
    EXPECT_LE(frames, 40);
    while (frames < 40) pass();
    return Measure(scene);
}

}  // namespace

class ArrivingSample : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(All, ArrivingSample,
                         testing::Values("first.tks", "forces.tks", "motion.tks", "pointer.tks", "room.tks",
                                         "touch.tks", "traced.tks"));

TEST_P(ArrivingSample, BecomesWhatItIsAtOnce) {
    const std::string sample = ReadSample(GetParam());
    const Outcome slowly = Play(sample), atOnce = Play(StoreInOneBlock(sample));
    // The loop pairs the measures by index, so it needs lists of equal length and in the same
    // order.
    ASSERT_EQ(atOnce.measures.size(), slowly.measures.size());
    for (size_t i = 0; i < atOnce.measures.size(); i++)
        EXPECT_TRUE(Near(slowly.measures[i].second, atOnce.measures[i].second, 1e-3f))
            << atOnce.measures[i].first << ", " << i;
    EXPECT_LT(slowly.picture.Difference(atOnce.picture, 4), 0.001);
}

// ---- Merged

namespace {

struct Part {
    const char* sample;
    bool isKept;
};

// Merges parts into a scene whose clock is stopped, then runs the clock for a second and measures the whole
// scene. With interleaved, each part starts to load after the first block of the one before it.
Outcome Merge(const std::vector<Part>& parts, bool interleaved) {
    ShownSample scene(ReadSample("pointer.tks"));
    scene.framework->StopClock();
    // A reference to the world's own list, so its count grows while parts are loaded.
    const CZObjectPtrFArray& objects = scene.framework->GetCurrentWorld()->GetObjects();
    std::deque<CZEntityAddr> unwanted;
    // Loads part i and, through itself, the parts after it. With interleaved, the next part loads
    // completely inside the first callback of this one, so the parts nest: the last one to start
    // is the first to finish.
    const std::function<void(size_t)> load = [&](size_t i) {
        const int oldCount = objects.GetCount();
        int blocks = 0;
        const auto onBlock = [&] {
            if (blocks++ == 0) {
                // The objects added since oldCount belong to this part: if the count was 20 and is
                // now 26, they are 20 to 25. They must be noted before the next part loads, or its
                // objects would be taken for this part's.
                for (int j = oldCount; j < objects.GetCount() && !parts[i].isKept; j++)
                    unwanted.emplace_back(objects[j]);
                if (interleaved && i + 1 < parts.size()) load(i + 1);
            }
            if (interleaved) scene.framework.Tick(0.05f);
        };
        EXPECT_EQ(ReadSceneBlocks(scene.framework, ReadSample(parts[i].sample), onBlock, kZReaderModeMerge),
                  kZDone);
        if (!interleaved && i + 1 < parts.size()) load(i + 1);
    };
    load(0);
    // Unwanted objects are deleted after all parts have been loaded, so they are still there while
    // the others arrive.
    for (const CZEntityAddr& object : unwanted) scene.framework->DeleteEntityLater(object.GetEntity());
    // The clock stood still during the loads, so scene time doesn't depend on the number of blocks
    // or on their ticks.
    scene.framework->StartClock();
    scene.Pass(1);
    return Measure(scene);
}

}  // namespace

TEST(MergedSamples, EndInTheSameSceneInAnyOrder) {
    const Outcome expected = Merge({{"chair.tks", true}, {"forces.tks", true}, {"motion.tks", true}}, false);
    for (const bool interleaved : {false, true}) {
        // The chair comes twice, once to be deleted, so the test also fails if deleting one chair
        // takes something from the other.
        const std::vector<Part> parts = {{"motion.tks", true},
                                         {"touch.tks", false},
                                         {"forces.tks", true},
                                         {"chair.tks", false},
                                         {"chair.tks", true}};
        Outcome actual = Merge(parts, interleaved);
        // Geometries are measured as well as objects, so equal counts also mean that the unwanted
        // parts left no extra meshes behind.
        EXPECT_EQ(actual.measures.size(), expected.measures.size());
        for (const auto& [name, value] : expected.measures) {
            // The order of the objects depends on the order of loading, so measures are matched by
            // name and value. Each match is erased, so that two equal measures need two partners.
            const auto match = std::find_if(
                actual.measures.begin(), actual.measures.end(),
                [&](const auto& other) { return other.first == name && Near(other.second, value, 1e-3f); });
            if (match == actual.measures.end())
                ADD_FAILURE() << name << " differs "
                              << (interleaved ? "over a slow line" : "in another order");
            else
                actual.measures.erase(match);
        }
    }
}

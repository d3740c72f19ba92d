// The five ways of loading a stream into a scene.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "animation/curve_cns.h"
#include "animation/sticky_constraints.h"
#include "behavior/page_actions.h"
#include "behavior/playback_actions.h"
#include "behavior/time_sensor.h"
#include "entity/action_trigger.h"
#include "entity/behavior.h"
#include "entity/composite_action.h"
#include "framework/input_handler.h"
#include "geometry/mesh_surface.h"
#include "material/image.h"
#include "material/material.h"
#include "material/movie.h"
#include "material/sound.h"
#include "material/texture_buffer.h"
#include "modelling/bend_deform.h"
#include "persist/load_fixture.h"
#include "persist/smallest_scene.h"
#include "scene/composite_geometry.h"
#include "scene/full_ks.h"
#include "scene/lights.h"
#include "scene/null_object.h"
#include "scene/pose_lookup.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/message_box_answers.h"
#include "support/record_fuzzer.h"
#include "support/test_framework.h"
#include "support/viewer_scene.h"

using testing::ElementsAre;

namespace {
// A scene into which streams are loaded, or from which they are written.
class Scene : public CZLoadFramework {
public:
    // Loading the smallest scene gives the framework a current world, which the helpers below need
    // when they add entities with the world index 0.
    Scene() { EXPECT_EQ(Load(GetSmallestScene()), kZDone); }

    // Gives the new object a state of its own and registers both in world 0. Without a parent, the
    // object becomes a child of the world. Objects that are added one after the other are
    // therefore siblings in that order.
    template <class T>
    T* Add(const char* name, const CZVector3& position, CZCompositeObject* parent = nullptr) {
        T* object = Make<T>();
        auto* state = Make<CZFullKS>();
        state->SetPosition(position);
        AddPropertyToWorld(state, 0);
        object->SetKS(state);
        object->SetName(name);
        AddObjectToWorld(object, 0);
        (parent ? parent : GetWorld())->AddChild(object);
        return object;
    }

    CZCompositeObject* AddGroup(const char* name, const CZVector3& position) {
        auto* group = Add<CZCompositeObject>(name, position);
        auto* geometry = Make<CZCompositeGeom>();
        AddDataMapToWorld(geometry, 0);
        // The group keeps the state that Add gave it, since this call sets the state and the
        // geometry together.
        group->SetKSAndGeom(group->GetKS(), geometry);
        return group;
    }

    // Adds a shape whose mesh is one triangle. The vertices are written to a data block.
    CZShape* AddShape(const char* name, const char* meshName, float size,
                      CZCompositeObject* parent = nullptr) {
        auto* mesh = Make<CZMeshSurface>();
        mesh->SetName(meshName);
        mesh->SetStreamMode(kZUpdateStreamMode, true);
        mesh->MarkLoaded();
        {
            // The braces end the write access before the mesh is added to the world and used by a
            // shape.
            CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
            mesh->InsertVertices(3, 0);
            mesh->SetVertexPosition(0, {0, 0, 0});
            // This corner has the largest x of the three, so the size can be read back from the
            // mesh by GetSize.
            mesh->SetVertexPosition(1, {size, 0, 0});
            mesh->SetVertexPosition(2, {0, size, 0});
            const int corners[] = {0, 1, 2};
            mesh->BeginTopology(1);
            mesh->AddTriangle(corners, false);
            mesh->EndTopology();
        }
        AddDataMapToWorld(mesh, 0);
        auto* shape = Add<CZShape>(name, {0, 0, 0}, parent);
        shape->SetGeometry(mesh);
        return shape;
    }

    // Adds an action that a time sensor triggers. Both belong to a new behaviour.
    CZTimeSensor* AddTimedAction(const char* name, float time) {
        auto* action = Make<CZCompositeAction>();
        action->SetName(name);
        action->MarkLoaded();
        auto* sensor = Make<CZTimeSensor>();
        auto* behavior = Make<CZBehavior>();
        behavior->AddSensor(sensor);
        behavior->AddAction(action);
        // The sensor is returned to the caller, who finds this first trigger with GetTrigger(0, 0)
        // and its time with GetTime(0).
        EXPECT_TRUE(sensor->AddTriggerAtTime(action, time));
        AddActionToWorld(action, 0);
        AddSensorToWorld(sensor, 0);
        AddBehaviorToWorld(behavior, 0);
        return sensor;
    }

    // Adds a material that shows a picture from a file.
    CZMaterial* AddMaterial(const char* name, const char* fileName) {
        auto* image = Make<CZImage>();
        image->SetName(fileName);
        // The file name serves as the name, too. Merging looks for pictures that the scene has
        // already, and the tests offer them under this file name.
        image->SetFileName(fileName);
        AddDataMapToWorld(image, 0);
        auto* material = Make<CZMaterial>();
        material->SetName(name);
        material->SetImageMap(image);
        material->MarkLoaded();
        AddPropertyToWorld(material, 0);
        return material;
    }
    // Returns the first property of that name in the current world, so after several loads it is
    // the one that was added earliest. The cast isn't checked: the name must belong to a material,
    // not to another property.
    CZMaterial* FindMaterial(const char* name) {
        for (CZProperty* property : GetWorld()->GetProperties())
            if (strcmp(property->GetName(), name) == 0) return static_cast<CZMaterial*>(property);
        return nullptr;
    }

    // Compares names exactly, including case, and returns the first match in the current world or
    // null. Objects inside groups are found as well, since the list holds the objects of the whole
    // world.
    CZObject* Find(const char* name) {
        for (CZObject* object : GetWorld()->GetObjects())
            if (strcmp(object->GetName(), name) == 0) return object;
        return nullptr;
    }
    // Returns the size that AddShape gave to the mesh of a shape, or -1 without vertices.
    float GetSize(const char* shapeName) {
        // The name must belong to a shape, because the cast isn't checked. A missing object, a
        // missing geometry and a vertex count other than 3 all give -1, which no mesh of AddShape
        // can give.
        auto* shape = static_cast<CZShape*>(Find(shapeName));
        if (!shape || !shape->GetGeometry() || shape->GetGeometry()->GetVertexCount() != 3) return -1;
        float size = 0;
        for (int i = 0; i < 3; ++i) size = std::max(size, shape->GetGeometry()->GetPosition(i).x);
        return size;
    }
    // Keeps the order of the children, which the tests compare with ElementsAre. Children of
    // children aren't listed.
    std::vector<std::string> GetNames(const CZCompositeObject* parent) {
        std::vector<std::string> names;
        for (CZObject* child : parent->GetChildren()) names.push_back(child->GetName());
        return names;
    }
    std::vector<std::string> GetNames() { return GetNames(GetWorld()); }
};

// The caller must hold the returned reference while the load runs, because LoadWith takes a plain
// pointer. A temporary in the argument list is enough, since it lives until the end of the whole
// expression.
CZRefPtr<CZDownloadRequest> MakeRequest(EZReaderMode mode, IZDownloadRequester* requester) {
    auto request = ZMakeRef<CZDownloadRequest>();
    request->Setup("a.tks", 1, false, mode, false, 0, nullptr, nullptr, requester, -1);
    return request;
}

// Unlike Load, this goes through a downloader and a request, by which a requester can take part.
// Pieces of 1000 bytes take no account of where blocks begin and end, so a block may be spread
// over several pieces.
int LoadWith(Scene& scene, const std::string& stream, CZDownloadRequest* request) {
    CZWebBrowserStub page;
    page.framework = &scene;
    PieceDownloader downloader(stream);
    downloader.Start(&page, request);
    return downloader.Feed(1000);
}

// Tells the loader which object is to be replaced, and remembers the object that came instead. A
// test sets target before the load. OnAttached stores root before it calls onAttached, so the
// function may already use root, for instance to delete it.
struct Attacher : IZDownloadRequester {
    CZEntityAddr target;
    CZObject* root = nullptr;
    // The empty default function lets OnAttached call it without a check. An empty std::function
    // would throw.
    std::function<void()> onAttached = [] {};

    void OnStart(float value) override {}
    void OnDataInMemory(const uint8_t* data, size_t size) override {}
    void OnDataInFile(const char* path) override {}
    void OnStatus(int status) override {}
    void GetAttachTarget(CZEntityAddr* out) override { out->CopyFrom(target); }
    void OnAttached(CZObject* object) override {
        root = object;
        onAttached();
    }
};
}  // namespace

TEST(LoadModes, ReplaceBringsTheBulkDataInBlocksOfItsOwn) {
    Scene source;
    CZCompositeObject* group = source.AddGroup("Group", {1, 2, 3});
    source.AddShape("A", "MeshA", 2, group);
    source.AddShape("B", "MeshB", 3);
    const std::string stream = WriteSceneStream(&source);

    // The blocks are the interface block and one for each mesh.
    CZIMemoryStream input;
    input.SetView(stream.data(), int64_t(stream.size()));
    CZFileHeaderReaderZWS header;
    // The three parts must be read in the order in which they stand in the stream, since each read
    // starts where the last one ended.
    header.ReadTag(input);
    header.ReadBannerAndVersion(input);
    header.ReadHeader(input);
    EXPECT_EQ(header.GetHeader().m_blockCount, 3u);

    // This framework has no world yet, while a Scene starts with one. Replacing must work in both
    // cases.
    CZLoadFramework empty;
    ASSERT_EQ(empty.Load(stream), kZDone);
    Scene full;
    full.Add<CZNullObject>("Old", {0, 0, 0});
    ASSERT_EQ(full.Load(stream), kZDone);
    // The old world isn't removed: it keeps index 0, and the loaded one becomes the current world
    // with index 1. That one holds the group, A and B, which makes 3 objects without "Old".
    EXPECT_EQ(full.universe.GetWorldCount(), 2);
    EXPECT_EQ(full.universe.GetCurrentWorldIndex(), 1);
    EXPECT_EQ(full.universe.GetCurrentWorld()->GetObjects().GetCount(), 3);

    // The loaded scene is written to the same stream again.
    EXPECT_EQ(empty.GetInterface(), source.GetInterface());
    EXPECT_EQ(WriteSceneStream(&empty), stream);
}

TEST(LoadModes, MergeAddsToTheCurrentWorld) {
    Scene source;
    source.Add<CZNullObject>("First", {1, 0, 0});
    source.AddShape("Second", "Mesh", 2);
    const std::string stream = WriteSceneStream(&source);

    Scene scene;
    scene.Add<CZNullObject>("Old", {0, 0, 0});
    // Counted before the load, so that the difference shows which data maps came with the stream.
    // Here that is the mesh of "Second".
    const int dataMaps = scene.GetWorld()->GetDataMaps().GetCount();
    ASSERT_EQ(scene.Load(stream, kZReaderModeMerge), kZDone);
    // Loaded objects follow the existing ones in reverse order: the stream has "First" before
    // "Second".
    EXPECT_THAT(scene.GetNames(), ElementsAre("Old", "Second", "First"));
    EXPECT_EQ(scene.GetSize("Second"), 2);
    EXPECT_EQ(scene.universe.GetWorldCount(), 1);
    EXPECT_EQ(scene.GetWorld()->GetDataMaps().GetCount(), dataMaps + 1);  // without that of the loaded world

    // Merging needs a current world to add to. A framework without one reports kZNoScene instead
    // of making a world.
    CZLoadFramework empty;
    EXPECT_EQ(empty.Load(stream, kZReaderModeMerge), kZNoScene);
}

TEST(LoadModes, MergeShowsPicturesThatTheSceneHasAlready) {
    Scene source;
    source.AddShape("A", "Mesh", 1)->SetMaterial(source.AddMaterial("Wall", "wall.png"));
    source.AddShape("B", "Mesh2", 1)->SetMaterial(source.AddMaterial("Floor", "floor.png"));
    // The object expression is evaluated before the arguments, so end()[-1] is already the image
    // that AddMaterial has just added. Detaching it leaves an image in the stream that no material
    // shows.
    source.AddMaterial("Unused", "unused.png")
        ->DetachImageMap(source.GetWorld()->GetDataMaps().end()[-1], false);
    const std::string stream = WriteSceneStream(&source);

    Scene scene;
    CZImageMap* wall = scene.AddMaterial("Old", "wall.png")->GetImageMap();
    // The stub finds media by file name in this table. The floor isn't entered, so its image has
    // to come from the stream.
    scene.media["wall.png"] = wall;
    ASSERT_EQ(scene.Load(stream, kZReaderModeMerge), kZDone);
    EXPECT_EQ(scene.FindMaterial("Wall")->GetImageMap(), wall);
    EXPECT_STREQ(scene.FindMaterial("Floor")->GetImageMap()->GetFileName(), "floor.png");
    int images = 0;
    for (CZDataMap* dataMap : scene.GetWorld()->GetDataMaps()) images += dataMap->IsKindOf(kZClassImage);
    // These are the wall that the scene had and the floor from the stream. Neither a second wall
    // nor the unused image may remain.
    EXPECT_EQ(images, 2);

    // An image isn't shared if it still waits for its pixels, or couldn't be loaded.
    for (const bool hasFailed : {false, true}) {
        Scene broken;
        auto* old = static_cast<CZImage*>(broken.AddMaterial("Old", "wall.png")->GetImageMap());
        // The two cases need different preparation: an image that failed is one loaded by its
        // source, whose request then reports an error. The other one is merely marked as not
        // loaded yet.
        old->SetBySource(hasFailed);
        if (hasFailed)
            old->OnStatus(kZRequestFailed);
        else
            old->SetLoaded(false);
        broken.media["wall.png"] = old;
        ASSERT_EQ(broken.Load(stream, kZReaderModeMerge), kZDone);
        EXPECT_NE(broken.FindMaterial("Wall")->GetImageMap(), old) << hasFailed;

        // The next load shares the complete image.
        const CZImageMap* whole = broken.FindMaterial("Wall")->GetImageMap();
        // The table still names the old image, so the complete one has to be found among the data
        // of the world.
        ASSERT_EQ(broken.Load(stream, kZReaderModeMerge), kZDone);
        int others = 0;
        for (CZDataMap* dataMap : broken.GetWorld()->GetDataMaps())
            others += dataMap->IsKindOf(kZClassImage) && dataMap != old && dataMap != whole;
        EXPECT_EQ(others, 2) << hasFailed;  // the images of the floor, which the stub doesn't find
    }
}

TEST(LoadModes, MergePlaysMoviesAndSoundsThatTheSceneHasAlready) {
    // Both scenes get their media from the same two functions below, so the file names agree while
    // the entities differ.
    Scene source, scene;
    const auto addMovie = [](Scene& to) {
        auto* movie = to.Make<CZMovie>();
        movie->SetImageFile("sea.gif");
        to.AddDataMapToWorld(movie, 0);
        return movie;
    };
    const auto addSound = [](Scene& to) {
        auto* sound = to.Make<CZSound>();
        sound->SetFile("sea.mp3", kZSoundMp3);
        to.AddDataMapToWorld(sound, 0);
        return sound;
    };
    auto* playMovie = source.Make<CZPlayMovieAction>();
    playMovie->SetUp(addMovie(source));
    source.AddActionToWorld(playMovie, 0);
    auto* playSound = source.Make<CZPlaySoundAction>();
    playSound->SetUp(addSound(source));
    source.AddActionToWorld(playSound, 0);

    scene.media["sea.gif"] = addMovie(scene);
    scene.media["sea.mp3"] = addSound(scene);
    // Counted after the movie and the sound were added to the scene. The number must be the same
    // after the load, which shows that the copies from the stream didn't stay.
    const int dataMaps = scene.GetWorld()->GetDataMaps().GetCount();
    ASSERT_EQ(scene.Load(WriteSceneStream(&source), kZReaderModeMerge), kZDone);
    const CZActionPtrFArray& actions = scene.GetWorld()->GetActions();
    ASSERT_EQ(actions.GetCount(), 2);
    // The comparison is one of pointers: the loaded action must play the very movie of the scene,
    // not an equal one. The movie action was added to the source first and has index 0.
    EXPECT_EQ(actions[0]->GetInput(0), scene.media["sea.gif"]);
    EXPECT_EQ(actions[1]->GetInput(0), scene.media["sea.mp3"]);
    EXPECT_EQ(scene.GetWorld()->GetDataMaps().GetCount(), dataMaps);
}

TEST(LoadModes, MergeConnectsToTheSensorsThatASceneHasOnce) {
    Scene source;
    CZTimeSensor* loaded = source.AddTimedAction("New", 5);
    // The limit is a setting of the trigger, not of the sensor or the action. It shows below
    // whether the trigger is carried over with its settings when its sensor is replaced by the
    // existing one.
    loaded->GetTrigger(0, 0)->SetRepeatLimit(7);
    const std::string stream = WriteSceneStream(&source);

    for (const bool hasSensor : {true, false}) {
        Scene scene;
        CZTimeSensor* existing = scene.AddTimedAction("Old", 3);
        // The framework names the sensor that is to be shared. Without that entry, the loaded
        // sensor is added beside the old one, although the world has a time sensor in both cases.
        scene.timeSensor = hasSensor ? existing : nullptr;
        ASSERT_EQ(scene.Load(stream, kZReaderModeMerge), kZDone);
        EXPECT_EQ(scene.GetWorld()->GetSensors().GetCount(), hasSensor ? 1 : 2);
        EXPECT_EQ(scene.GetWorld()->GetActions().GetCount(), 2);
        // With sharing, the old sensor has the time 3 at index 0 and gets the loaded time 5 at
        // index 1. Otherwise it keeps its single time, and the loop goes on to the next case.
        ASSERT_EQ(existing->GetTimeCount(), hasSensor ? 2 : 1);
        if (!hasSensor) continue;
        EXPECT_EQ(existing->GetTime(1), 5);
        EXPECT_STREQ(existing->GetTriggerAction(0, 1)->GetName(), "New");
        EXPECT_EQ(existing->GetTrigger(0, 1)->GetRepeatLimit(), 7);
        // The loaded action has moved to the behaviour of the existing sensor, next to "Old".
        EXPECT_EQ(existing->GetBehavior()->GetActions().GetCount(), 2);
    }
}

TEST(LoadModes, MergeAndConnectTakesThePlaceOfObjectsOfTheSameName) {
    Scene source;
    // This position must not survive the load, because the chair takes over that of the object it
    // replaces. "Alone" below has no counterpart in the scene and keeps its own.
    CZCompositeObject* group = source.AddGroup("Chair", {9, 9, 9});
    source.AddShape("Leg", "Mesh", 2, group);
    source.Add<CZNullObject>("", {0, 0, 0});
    source.Add<CZNullObject>("Alone", {7, 0, 0});

    Scene scene;
    CZCompositeObject* room = scene.AddGroup("Room", {0, 0, 0});
    CZObject* old = scene.Add<CZNullObject>("Chair", {1, 2, 3}, room);
    // The two distances differ, so that the check at the end can tell the second one, 8, from the
    // first.
    ASSERT_TRUE(ZCreateStickyContourCns(&scene, room, old, 0, 7, 8));
    scene.Add<CZNullObject>("", {5, 5, 5});
    ASSERT_EQ(scene.Load(WriteSceneStream(&source), kZReaderModeMergeAndConnect), kZDone);

    // The old chair isn't deleted. The new one becomes its sibling in the room, and an underscore
    // in front keeps the two names apart.
    EXPECT_THAT(scene.GetNames(room), ElementsAre("Chair", "_Chair"));
    CZObject* chair = scene.Find("_Chair");
    ASSERT_TRUE(chair);
    EXPECT_EQ(chair->GetKS()->GetPosition().y, 2);
    // The part of the chair gets the underscore as well, although the scene has no "Leg". An
    // object without a counterpart, such as "Alone", keeps its name.
    EXPECT_THAT(scene.GetNames(static_cast<CZCompositeObject*>(chair)), ElementsAre("_Leg"));
    EXPECT_EQ(scene.Find("Alone")->GetKS()->GetPosition().x, 7);

    // It has snapped like the old chair, and lets go as easily.
    CZFlexArray<CZConstraint*> snapped;
    ZCollectStickyConstraints(chair->GetKS(), &snapped);
    ASSERT_EQ(snapped.GetCount(), 1);
    EXPECT_EQ(snapped[0]->GetSecondHoldDistance(), 8);
}

TEST(LoadModes, SubstituteUpdatesDataOfTheSameName) {
    Scene source;
    source.AddShape("New", "Mesh", 5);
    source.AddShape("Other", "OtherMesh", 6);

    Scene scene;
    scene.AddShape("A", "Mesh", 1);
    // Two meshes may have the same name. Both must get the new vertices, not just the first that
    // is found.
    scene.AddShape("B", "Mesh", 2);
    // This mesh has no data block of its own, but is updated, too.
    scene.AddShape("Whole", "OtherMesh", 2)->GetGeometry()->SetStreamMode(kZUpdateStreamMode, false);
    // Names are compared with regard to case, so this mesh doesn't match "Mesh" and keeps the size
    // 3.
    scene.AddShape("C", "MESH", 3);
    const int objects = scene.GetWorld()->GetObjects().GetCount();
    ASSERT_EQ(scene.Load(WriteSceneStream(&source), kZReaderModeSubstitute), kZDone);
    // Substituting takes over data but no objects: the shapes "New" and "Other" of the stream must
    // not appear.
    EXPECT_EQ(scene.GetWorld()->GetObjects().GetCount(), objects);
    EXPECT_EQ(scene.GetSize("A"), 5);
    EXPECT_EQ(scene.GetSize("B"), 5);
    EXPECT_EQ(scene.GetSize("Whole"), 6);
    EXPECT_EQ(scene.GetSize("C"), 3);
}

TEST(LoadModes, SubstitutedMeshesAreBentAgain) {
    ViewerScene scene;
    CZShape* shape = scene.AddQuad({0, 0, 0}, 10, 10, {1, 1, 1});
    CZGeometry* mesh = shape->GetGeometry();
    mesh->SetName("Mesh");
    // Written before the bend exists, so the stream holds the flat vertices.
    const std::string flat = WriteSceneStream(scene.framework);

    auto* bend = new CZBendDeform;
    bend->SetFramework(scene.framework);
    bend->SetShape(shape);
    bend->SetParamFloat(kZParamBendAngle, 0, 1);
    scene.framework->AddProcessor(bend, true);
    scene.framework->StartClock();
    scene.framework.Tick(0.05f);
    const float bent = mesh->GetBoundingBox().max.y;
    // The quad is 10 high and centred, so its top is at 5 while it is flat. Another value proves
    // that the bend has had an effect.
    ASSERT_NE(bent, 5);
    scene.framework->StopClock();
    ASSERT_EQ(ReadSceneStream(scene.framework, flat, kZReaderModeSubstitute), kZDone);
    scene.framework.Tick(0.05f);
    // Bending the flat vertices anew gives the same height as before. A result of 5 would mean
    // that the mesh stayed flat after the load.
    EXPECT_FLOAT_EQ(mesh->GetBoundingBox().max.y, bent);
}

TEST(LoadModes, AttachPutsTheRootInThePlaceOfAnObject) {
    Scene source;
    // The root's own position must give way to that of the target, {4, 5, 6}.
    source.AddShape("Root", "Mesh", 5)->GetKS()->SetPosition({1, 1, 1});

    Scene scene;
    CZCompositeObject* room = scene.AddGroup("Room", {0, 0, 0});
    // The deletion of its mesh changes the indices of all data maps behind it, including those of the stream.
    CZShape* target = scene.AddShape("Target", "OldMesh", 1, room);
    target->GetKS()->SetPosition({4, 5, 6});
    // The negative factor mirrors the target. The checks below want the sign on the same axis, so
    // the mirroring must not move to another one on its way to the root.
    target->GetKS()->SetScale({2, 2, -2});
    // The constraint that places the children of the group must not be copied for the new object.
    auto* curve = static_cast<CZCurveCns*>(scene.CreateProcessor(kZClassCurveCns));
    curve->Attach(room->GetKS(), nullptr, scene.GetPoseMixer(room->GetKS(), 2000, true));
    curve->SetParamBool(kZParamCurveCnsMultiObject, true);
    scene.AddProcessor(curve, true);
    Attacher attacher;
    attacher.target.SetEntity(target);
    const auto request = MakeRequest(kZReaderModeAttach, &attacher);
    ASSERT_EQ(LoadWith(scene, WriteSceneStream(&source), request.Get()), kZDone);
    // The curve is the one constraint that may exist afterwards. Processors of other kinds are
    // allowed.
    for (const CZProcessor* processor : scene.GetWorld()->GetProcessors())
        EXPECT_TRUE(processor == curve || !processor->IsConstraint());

    // The requester must be told about the object that is really in the scene, not about a
    // temporary one.
    EXPECT_EQ(attacher.root, scene.Find("Root"));
    EXPECT_THAT(scene.GetNames(room), ElementsAre("Root"));
    EXPECT_FALSE(scene.Find("Target"));
    EXPECT_EQ(scene.GetSize("Root"), 5);
    const CZFullKS* state = scene.Find("Root")->GetKS();
    EXPECT_NEAR(state->GetPosition().z, 6, 1e-5f);
    EXPECT_NEAR(state->GetScale().x, 2, 1e-5f);
    EXPECT_NEAR(state->GetScale().z, -2, 1e-5f);

    // If the page deletes the root as soon as it is notified, the old object stays.
    attacher.target.SetEntity(scene.AddShape("Other", "OtherMesh", 1, room));
    // The function runs inside the load, at the moment of the notification. Afterwards
    // attacher.root refers to a deleted object and must not be used.
    attacher.onAttached = [&] { scene.Delete(attacher.root); };
    ASSERT_EQ(LoadWith(scene, WriteSceneStream(&source), MakeRequest(kZReaderModeAttach, &attacher).Get()),
              kZDone);
    // "Root" is the object from the first load. The second one is gone, and "Other", which it
    // should have replaced, is still there.
    EXPECT_THAT(scene.GetNames(room), ElementsAre("Root", "Other"));

    // Without a requester, the stream is ignored.
    const std::string before = scene.GetInterface();
    EXPECT_EQ(LoadWith(scene, WriteSceneStream(&source), MakeRequest(kZReaderModeAttach, nullptr).Get()),
              kZDone);
    EXPECT_EQ(scene.GetInterface(), before);
}

// The action then belongs to the loaded object, and can replace that in turn.
TEST(LoadModes, ADownloadActionHasTheStreamTakeThePlaceOfItsObject) {
    Scene source;
    source.AddShape("Root", "Mesh", 5);
    Scene scene;
    CZCompositeObject* room = scene.AddGroup("Room", {0, 0, 0});
    auto* action = scene.Make<CZDownloadZWSAction>();
    const std::string record = BytesFromHex("00 612e746b7300 04 00");
    CZIMemoryStream input;
    input.SetData(record.data(), int64_t(record.size()));
    input.SetStreamVersion(&kZWriterVersion);
    ASSERT_EQ(action->ReadData(input), kZDone);
    // The test calls this itself to make the target the object of the action. In the rounds below,
    // the load does so with each new root.
    action->OnAttached(scene.AddShape("Target", "OldMesh", 1, room));

    // The first round replaces "Target", the second the "Root" of the first. The room has one
    // child after each, so no old object is left over.
    for (int round = 0; round < 2; round++) {
        action->Start(0);
        // The action's start is recorded as a call by the stub. The request and the arrival of the
        // stream are played by the test, with the action as the requester.
        const auto request = MakeRequest(kZReaderModeAttach, action);
        request->SetStatus(kZRequestStarted);
        ASSERT_EQ(LoadWith(scene, WriteSceneStream(&source), request.Get()), kZDone);
        // The load alone doesn't finish the download. The action has to hear of the end to be idle
        // again, from where the next round can start it.
        request->NotifyComplete(kZRequestDone);
        EXPECT_EQ(scene.CountCalls("DownloadStream(a.tks, 4)"), round + 1);
        EXPECT_THAT(scene.GetNames(room), ElementsAre("Root"));
        EXPECT_EQ(action->GetOutput(0), scene.Find("Root"));
        EXPECT_EQ(action->GetParamLong(kZParamDownloadState, 0), CZDownloadZWSAction::kZDownloadIdle);
    }
}

// Frames run between two blocks. Entities that are deleted in them change the indices of the others.
TEST(LoadModes, BlocksFindTheirDataWhateverWasDeletedMeanwhile) {
    Scene source;
    source.AddShape("A", "MeshA", 2);
    source.AddShape("B", "MeshB", 3);
    source.AddShape("C", "MeshC", 4);
    const std::string stream = WriteSceneStream(&source);

    for (const EZReaderMode mode : {kZReaderModeReplace, kZReaderModeMerge}) {
        Scene scene;
        CZShape* old = scene.AddShape("Old", "OldMesh", 1);
        const auto deleteSome = [&] {
            // The function is called repeatedly during the load. It deletes during its first call
            // and then finds old empty.
            if (!old) return;
            // The mesh must be fetched before the shape is deleted, because it is reached through
            // the shape. The exchange clears old in the same step.
            CZGeometry* oldMesh = old->GetGeometry();
            scene.Delete(std::exchange(old, nullptr));
            scene.Delete(oldMesh);
            CZDataMap* gone = nullptr;
            // This searches the current world, which in replace mode is the one being loaded.
            // "MeshA" is there already, since the interface block comes before the data blocks.
            for (CZDataMap* dataMap : scene.universe.GetCurrentWorld()->GetDataMaps())
                if (strcmp(dataMap->GetName(), "MeshA") == 0) gone = dataMap;
            // The shape goes before its mesh. With "MeshA" gone, the meshes B and C move down by
            // one index, and in merge mode by one more for "OldMesh".
            scene.Delete(gone->GetFirstOwner());
            scene.Delete(gone);
        };
        ASSERT_EQ(ReadSceneBlocks(&scene, stream, deleteSome, mode), kZDone);
        for (CZDataMap* dataMap : scene.universe.GetCurrentWorld()->GetDataMaps()) {
            if (!dataMap->IsKindOf(kZClassMeshSurface)) continue;
            auto* mesh = static_cast<CZMeshSurface*>(dataMap);
            // Just "MeshB" and "MeshC" are left. An empty mesh would mean that its block was lost,
            // and a wrong size that the block went to the other mesh.
            ASSERT_EQ(mesh->GetVertexCount(), 3);
            const float size = strcmp(mesh->GetName(), "MeshB") == 0 ? 3 : 4;
            float largest = 0;
            for (int i = 0; i < 3; ++i) largest = std::max(largest, mesh->GetPosition(i).x);
            EXPECT_EQ(largest, size) << mesh->GetName();
        }
    }
}

// A stream can name the world as the child of a group. The current world must not move into that group.
TEST(LoadModes, NoGroupTakesTheWorldIn) {
    Scene source;
    CZCompositeObject* group = source.AddGroup("Group", {0, 0, 0});
    // The group is taken out of the world before the world becomes its child, so that the two
    // don't contain each other.
    source.GetWorld()->RemoveChildAt(0);
    group->AddChild(source.GetWorld());
    const std::string stream = WriteSceneStream(&source);

    for (const EZReaderMode mode : {kZReaderModeReplace, kZReaderModeMerge, kZReaderModeMergeAndConnect}) {
        Scene scene;
        ASSERT_EQ(scene.Load(stream, mode), kZDone);
        EXPECT_EQ(scene.universe.GetCurrentWorld()->GetParentCount(), 0) << mode;
    }
}

TEST(LoadModes, AFailedLoadLeavesTheSceneAsItWas) {
    Scene source;
    source.AddShape("A", "Mesh", 2, source.AddGroup("Group", {1, 2, 3}))
        ->SetMaterial(source.AddMaterial("Wall", "wall.png"));
    source.AddTimedAction("Action", 3);
    // These are the bytes of the interface block alone, without the header and the framing of a
    // stream.
    const std::string stream = BytesFromHex(source.GetInterface().c_str());

    Scene scene;
    scene.AddShape("Old", "Mesh", 1);
    const std::string before = scene.GetInterface();
    // The count shows entities that were created but aren't part of the world, which the written
    // interface block wouldn't reveal.
    const int entities = scene.GetEntityCount();
    for (const EZReaderMode mode : {kZReaderModeReplace, kZReaderModeMerge, kZReaderModeSubstitute,
                                    kZReaderModeMergeAndConnect, kZReaderModeAttach}) {
        // The last five bytes are the order of the processors, which is optional.
        for (size_t missing = 6; missing < stream.size(); missing += 23) {
            // The stream is built anew around the shortened block, so its header and framing are
            // intact and the load fails inside the block.
            CZStreamBuilder builder;
            builder.AddBlock(kZInterfaceBlock, stream.substr(0, stream.size() - missing));
            EXPECT_LT(scene.Load(builder.Build(), mode), 0) << mode << ", without the last " << missing;
            EXPECT_EQ(scene.GetEntityCount(), entities);
            // Comparing within ASSERT_TRUE keeps both long texts out of the message when they
            // differ.
            ASSERT_TRUE(scene.GetInterface() == before);
            EXPECT_FALSE(scene.graphFrozen);
        }
    }
}

TEST(LoadModes, SharesEqualMeshesWhenAsked) {
    Scene source;
    source.AddShape("New", "Mesh", 1);
    // Only data in the interface block can be compared.
    for (CZDataMap* dataMap : source.GetWorld()->GetDataMaps())
        dataMap->SetStreamMode(kZUpdateStreamMode, false);
    // Written after the change of the mode, so the vertices stand in the interface block and not
    // in a block of their own.
    const std::string stream = WriteSceneStream(&source);

    // The first case meets all conditions. Each of the others breaks one: sharing is off, the
    // vertices differ, or the name does.
    const struct {
        const char* name;
        float size;
        bool sharing;
        bool shared;
    } cases[] = {
        {"Mesh", 1, true, true},
        {"Mesh", 1, false, false},
        {"Mesh", 2, true, false},
        {"Other", 1, true, false},
    };
    for (const auto& test : cases) {
        Scene scene;
        const CZShape* old = scene.AddShape("Old", test.name, test.size);
        // Must be set before the load, since the decision to share is made while the stream is
        // read.
        scene.persister->SetGeometrySharing(test.sharing);
        ASSERT_EQ(scene.Load(stream, kZReaderModeMerge), kZDone);
        const auto* loaded = static_cast<CZShape*>(scene.Find("New"));
        EXPECT_EQ(loaded->GetGeometry() == old->GetGeometry(), test.shared) << test.name << ' ' << test.size;
    }
}

// Signs with the same margin have the same sample in front of their pixels, but aren't the same picture.
TEST(LoadModes, MergedPicturesThatBeginAlikeShowThemselves) {
    // Returns a reference, so the same function changes the sample and reads it. The sample is in
    // row 7, column 7 of a picture 16 wide with 3 bytes per pixel: (7 * 16 + 7) * 3 = 357.
    const auto getMiddle = [](const CZImage* sign) -> uint8_t& {
        return sign->GetTextureBuffer()->GetPixels()[(7 * 16 + 7) * 3];
    };
    const auto makePart = [&](uint8_t middle) {
        ViewerScene source;
        CZImage* sign = source.MakeImage("sign.png", std::vector<CZColor>(4));
        // The picture must travel as pixels in the stream. Loaded by its file name, both versions
        // of "sign.png" would be the same.
        sign->SetBySource(false);
        sign->SetStreamMode(kZUpdateStreamMode, true);
        getMiddle(sign) = middle;
        CZMaterial* material = source.MakeMaterial({1, 1, 1});
        material->SetImageMap(sign);
        source.AddShape(source.MakeQuadMesh(1, 1), material, {0, 0, 0});
        return WriteSceneStream(source.framework);
    };
    const std::string parts[] = {makePart(1), makePart(2)};
    ViewerScene scene;
    // Each load adds a material. The first two loads bring new pictures, and the other three must
    // find the right one of the two, although both have the same name.
    for (const int part : {0, 1, 1, 0, 1})
        ASSERT_EQ(ReadSceneStream(scene.framework, parts[part], kZReaderModeMerge), kZDone);

    // Equal pictures are stored once.
    std::vector<std::pair<int, int>> middlesAndUsers;
    for (CZDataMap* dataMap : scene.world->GetDataMaps())
        if (const auto* sign = ZCastTo<CZImage>(dataMap))
            middlesAndUsers.emplace_back(getMiddle(sign), sign->GetOwnerCount());
    // Part 0 was loaded twice and part 1 three times. The picture with the middle 1 therefore has
    // 2 users, and that with the middle 2 has 3.
    EXPECT_THAT(middlesAndUsers, ElementsAre(std::pair(1, 2), std::pair(2, 3)));
}

// The modes in a complete framework, whose managers take part.
TEST(LoadModes, JoinALivingFramework) {
    Scene source;
    source.AddShape("A", "Mesh", 2, source.AddGroup("Group", {1, 2, 3}))
        ->SetMaterial(source.AddMaterial("Wall", "wall.png"));
    source.AddTimedAction("Action", 3);
    const std::string stream = WriteSceneStream(&source);

    TestFramework framework;
    const auto load = [&](EZReaderMode mode) {
        CZIMemoryStream input;
        input.SetView(stream.data(), int64_t(stream.size()));
        CZStreamVersion version;
        CZReaderZWS reader;
        reader.SetReaderMode(mode);
        const int status = reader.ReadAll(input, framework, false, &version);
        // A frame runs after each load, even a failed one, so that the managers work with the
        // changed scene before the next check.
        framework.Tick(0.05f);
        return status;
    };
    ASSERT_EQ(load(kZReaderModeReplace), kZDone);
    // The pointer stays in use to the end of the test, because the other modes change the current
    // world instead of adding a new one.
    const CZWorld* world = framework->GetCurrentWorld();
    EXPECT_EQ(world->GetObjects().GetCount(), 2);
    EXPECT_EQ(WriteSceneStream(framework), stream);

    ASSERT_EQ(load(kZReaderModeMerge), kZDone);
    // The group and A have come a second time. The sensor and the image are shared with those from
    // the first load, so their numbers stay at 1.
    EXPECT_EQ(world->GetObjects().GetCount(), 4);
    EXPECT_EQ(world->GetSensors().GetCount(), 1);
    int images = 0;
    for (CZDataMap* dataMap : world->GetDataMaps()) images += dataMap->IsKindOf(kZClassImage);
    EXPECT_EQ(images, 1);

    ASSERT_EQ(load(kZReaderModeSubstitute), kZDone);
    ASSERT_EQ(load(kZReaderModeMergeAndConnect), kZDone);
    // Substituting adds no objects, and connecting adds the two of the stream: 4 + 0 + 2 = 6.
    EXPECT_EQ(world->GetObjects().GetCount(), 6);
}

// The holder of an object has moved since the last tick. A new part must be placed where the object is now.
TEST(LoadModes, PlacePartsByWhereThingsAre) {
    Scene source;
    source.Add<CZNullObject>("Chair", {0, 0, 0});
    const std::string stream = WriteSceneStream(&source);
    TestFramework framework;
    ASSERT_EQ(ReadSceneStream(framework, stream), kZDone);
    // A reference to the array of the world, not a copy, so it shows the object that the second
    // load adds.
    const CZObjectPtrFArray& objects = framework->GetCurrentWorld()->GetObjects();
    CZFullKS* holder = framework.Add<CZFullKS>();
    TieToGroup(framework, objects[0]->GetKS(), holder);
    framework.Tick(0.1f);

    holder->SetPosition({7, 0, 0});
    // An update is requested but no tick runs, so the chair hasn't followed its holder yet when
    // the load begins. Placing the new part by the last computed position would give 0 instead of
    // 7.
    framework->RequestUpdate();
    ASSERT_EQ(ReadSceneStream(framework, stream, kZReaderModeMergeAndConnect), kZDone);
    ASSERT_EQ(objects.GetCount(), 2);
    EXPECT_EQ(objects[1]->GetKS()->GetPosition().x, 7);
}

// Registers entities as the framework would, and counts the objects.
class RegistrationHost : public IZRegistrationHost {
public:
    explicit RegistrationHost(CZFramework* framework) : m_framework(framework) {
        // The host enters itself, so creating it is enough. The framework has to exist before it.
        framework->SetRegistrationHost(this);
    }
    int objects = 0;

    void AddDataMap(CZDataMap* map, int world, int) override { m_framework->AddDataMapToWorld(map, world); }
    void AddProperty(CZProperty* property, int world, int) override {
        m_framework->AddPropertyToWorld(property, world);
    }
    void AddObject(CZObject* object, int world, int) override {
        // Having a host means that the framework leaves the registration to it. Without this call
        // the object would be counted but wouldn't get into the world.
        m_framework->AddObjectToWorld(object, world);
        objects++;
    }
    void AddProcessor(CZProcessor* processor, int world, int) override {
        m_framework->AddProcessorToWorld(processor, world, true);
    }
    void AddAction(CZAction* action, int world, int) override {
        m_framework->AddActionToWorld(action, world);
    }
    void AddSensor(CZSensor* sensor, int world, int) override {
        m_framework->AddSensorToWorld(sensor, world);
    }
    void AddBehavior(CZBehavior* behavior, int world, int) override {
        m_framework->AddBehaviorToWorld(behavior, world);
    }

private:
    CZFramework* m_framework;
};

TEST(LoadModes, AProgramCanPlaceMergedEntitiesItself) {
    Scene source;
    source.AddShape("A", "Mesh", 2);
    const std::string stream = WriteSceneStream(&source);
    TestFramework framework;
    RegistrationHost host(framework);
    ASSERT_EQ(ReadSceneStream(framework, stream), kZDone);
    ASSERT_EQ(ReadSceneStream(framework, stream, kZReaderModeMerge), kZDone);
    // Neither loading nor merging asks the host while the framework is in interactive mode,
    // although it was set before both.
    EXPECT_EQ(host.objects, 0);
    framework->GetInputHandler()->LeaveInteractiveMode();
    ASSERT_EQ(ReadSceneStream(framework, stream, kZReaderModeMerge), kZDone);
    EXPECT_EQ(host.objects, 1);
    // One object from each of the three loads. The last one is in the world because the host put
    // it there.
    EXPECT_EQ(framework->GetCurrentWorld()->GetObjects().GetCount(), 3);
}

// Loading a damaged scene in any mode must end soon and take little memory.
TEST(LoadModes, SurviveDamagedScenes) {
    Scene source;
    CZCompositeObject* group = source.AddGroup("Group", {1, 2, 3});
    // The macro flag, the nested group, the light and the timed action bring more kinds of records
    // into the stream than the other tests do.
    group->SetMacroObject(true);
    source.AddShape("A", "Mesh", 2, group);
    source.AddShape("B", "MeshB", 3, source.AddGroup("Inner", {0, 0, 0}))
        ->SetMaterial(source.AddMaterial("Wall", "wall.png"));
    source.Add<CZPointLight>("Light", {0, 0, 9});
    source.AddTimedAction("Action", 3);
    // Without compression, a changed byte reaches the readers of the records instead of being
    // caught when the data is unpacked.
    const std::string stream = StoreUncompressed(WriteSceneStream(&source));

    // Answers message boxes that a damaged stream may bring up, so that the test doesn't wait for
    // a user.
    MessageBoxAnswers answers({IDOK});
    int round = 0;
    FuzzRecord(stream, [&round](const uint8_t* bytes, size_t size) {
        Scene scene;
        Attacher attacher;
        // The object and its mesh have the names of those in the stream, so the modes that compare
        // names find something to work on. The same object is the target for attaching.
        attacher.target.SetEntity(scene.AddShape("A", "Mesh", 1, scene.AddGroup("Room", {0, 0, 0})));
        scene.persister->SetGeometrySharing(round % 2 == 0);
        // The round is counted up here, after the line above has used it, so both see the same
        // number. Round 7, for example, has mode 2 without sharing. As 2 and 5 have no common
        // factor, ten rounds go through all combinations.
        const auto mode = EZReaderMode(round++ % 5);
        LoadWith(scene, std::string(reinterpret_cast<const char*>(bytes), size),
                 MakeRequest(mode, &attacher).Get());
        // Writing visits what the damaged load has left in the scene, so broken references between
        // entities show up here. The result itself doesn't matter.
        scene.GetInterface();
        attacher.target.Detach();
    });
}

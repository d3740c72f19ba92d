// The users of expressions: custom relations, sensors and actions, and how they react to deletions.
#include "behavior/script_holders.h"

#include <algorithm>
#include <random>

#include "behavior/event_dispatcher.h"
#include "behavior_fixture.h"
#include "framework/update_scheduler.h"
#include "geometry/mesh_primitives.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/null_object.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/allocation_counter.h"
#include "support/near.h"
#include "support/record_fuzzer.h"
#include "support/records.h"
#include "support/script_parser.h"
#include "support/stream_builder.h"
#include "support/test_framework.h"

namespace {

// Expressions read parameter x of the source object, and write the result and the pose of the target.
class ScriptScene : public testing::Test {
protected:
    // The world must exist before MakeObject adds to it, and the parameters before names can refer
    // to them. Tests add further names of their own.
    ScriptScene() {
        world = framework->CreateWorld();
        framework->StartClock();
        source = MakeObject();
        target = MakeObject();
        x = source->AddCustomParam("x", kZParamTypeFloat);
        result = target->AddCustomParam("result", kZParamTypeFloat);
        names["x"] = {source, x};
        names["result"] = {target, result};
        behavior = framework.Add<CZBehavior>();
    }

    CZObject* MakeObject() {
        CZObject* object = framework.Add<CZNullObject>();
        world->AddChild(object);
        return object;
    }
    // Names are looked up while parsing, so a test has to enter a name before it calls this or one
    // of the functions that build on it. Later changes to names don't redirect a tree that exists.
    CZScriptMap* MakeMap(const char* text) {
        auto* map = framework.Add<CZScriptMap>();
        map->SetTree(ParseScript(text, names));
        return map;
    }
    CZCustomRelation* MakeRelation(const char* text) { return MakeRelation(text, target, result); }
    // The relation gets its expression and its output first and joins the framework afterwards.
    // From then on each update can write the value of the expression to the given parameter.
    CZCustomRelation* MakeRelation(const char* text, CZIOEntity* written, int paramId) {
        auto* relation = static_cast<CZCustomRelation*>(framework->CreateProcessor(kZClassCustomRelation));
        relation->SetUp(MakeMap(text), written, paramId, 0, kZUnitNone);
        framework->AddProcessor(relation, true);
        return relation;
    }
    // Makes a sensor with an action for each event, which logs t for true, f for false or c for changed.
    CZCustomSensor* MakeSensor(const char* text) {
        auto* sensor = framework.Add<CZCustomSensor>();
        sensor->SetUp(MakeMap(text));
        behavior->AddSensor(sensor);
        for (int event = 0; event < 3; event++) {
            auto* action = MakeAction<RecordingAction>();
            action->name = "tfc"[event];
            action->sharedLog = &log;
            sensor->AddTrigger(action, event);
        }
        return sensor;
    }
    template <class T>
    T* MakeAction() {
        T* action = framework.Add<T>();
        behavior->AddAction(action);
        return action;
    }
    // Runs exactly one tick between writing x and reading the result. Tests that expect a value
    // "at once" rely on this: a relation that ran too early would still show the result of the old
    // input.
    float GetResult(float newX) {
        source->SetParamFloat(x, 0, newX);
        framework.Tick(0.1f);
        return target->GetParamFloat(result, 0);
    }
    // Returns what the sensors logged and empties the log, so that each call shows only the events
    // since the last one.
    std::string TakeLog(float newX) {
        GetResult(newX);
        return std::exchange(log, {});
    }

    TestFramework framework;
    CZWorld* world;
    CZObject* source;
    CZObject* target;
    CZBehavior* behavior;
    // These are the ids of the two parameters, not their values.
    int x, result;
    ScriptNames names;
    std::string log;
};

}  // namespace

TEST_F(ScriptScene, RelationsWriteParametersAndPoses) {
    MakeRelation("x * 2 + 1");
    EXPECT_EQ(GetResult(3), 7);
    EXPECT_EQ(GetResult(4), 9);

    // This relation turns an object like the hand of a clock, in degrees.
    auto* relation = static_cast<CZCustomRelation*>(framework->CreateProcessor(kZClassCustomRelation));
    // The mixer is requested with the priority of the relation that will write to it, and takes
    // the place of the target object in SetUp.
    CZPoseMixer* mixer = framework->GetPoseMixer(target->GetKS(), relation->GetPriority(), true);
    relation->SetUp(MakeMap("makeOrientation(0, 0, clockTime() * 10)"), mixer, kZMixOrientation,
                    kZUnitDegrees);
    framework->AddProcessor(relation, true);
    framework.Tick(0.1f);
    // The expression gives degrees, 10 for each second, while the angles of the object are
    // radians, hence the factor pi / 180.
    EXPECT_TRUE(Near(target->GetKS()->GetOrientation().GetAngles(),
                     {0, 0, framework->GetClock()->GetTime() * 10 * kZPi / 180}));
}

// Processors that move or deform an object run before relations that read its centre or size.
TEST_F(ScriptScene, RelationsFollowWhatMovesAndDeformsAtOnce) {
    auto* mesh = framework.Add<CZMeshSurface>();
    ASSERT_EQ(mesh->InsertVertices(2, 0), kZDone);
    auto* shape = framework.Add<CZShape>();
    shape->SetGeometry(mesh);
    world->AddChild(shape);
    CZFullKS* group = MakeObject()->GetKS();
    names["center"] = {shape, kZParamObjectWorldCenter, 0, kZComponentX};
    names["size"] = {shape, kZParamObjectSize, 0, kZComponentX};
    // The reader is added before the processors it depends on. The right order must therefore come
    // from what they read and write, not from the order in which they were added.
    CZCustomRelation* reader = MakeRelation("center + size * 100");
    TieToGroup(framework, shape->GetKS(), group);
    MakeRelation("x", group, kZParamKSPositionX);
    // Both vertices are still in the same place, so the size is 0 and only the shift of the group,
    // 3, remains.
    EXPECT_EQ(GetResult(3), 3);
    MakeRelation("[x * 2, 0, 0]", mesh, kZParamGeomPosition);
    // One vertex moves to 2 * 5 = 10 while the other stays at 0. The size is then 10 and the
    // centre of the mesh 5, to which the group adds another 5.
    EXPECT_EQ(GetResult(5), 5 + 5 + 10 * 100);

    // While the clock is resting there is only one update, so the order must be right at once.
    reader->GetScriptMap()->SetTree(ParseScript("center + size * 100", names));
    framework->GetClock()->Rest();
    framework->GetUpdateScheduler()->RequestUpdate();
    EXPECT_EQ(GetResult(7), 7 + 7 + 14 * 100);
}

// A group is placed by the size of its member, while the position of the member depends on the group.
TEST_F(ScriptScene, GroupsThatAMemberSizesTakeItAlongAtOnce) {
    auto* mesh = framework.Add<CZMeshCube>();
    auto* shape = framework.Add<CZShape>();
    shape->SetGeometry(mesh);
    world->AddChild(shape);
    CZFullKS* group = MakeObject()->GetKS();
    TieToGroup(framework, shape->GetKS(), group);
    // Three more objects follow the shape, so that it is a member of one group and the parent of
    // others at the same time.
    for (int i = 0; i < 3; i++) TieToGroup(framework, MakeObject()->GetKS(), shape->GetKS());
    names["size"] = {shape, kZParamObjectSize, 0, kZComponentX};
    names["center"] = {shape, kZParamObjectWorldCenter, 0, kZComponentX};
    MakeRelation("center");
    // This looks like a circle, but isn't one: the size of the cube doesn't depend on where the
    // group is. With x = 3 the cube must be resized first, then the group goes to 3 + 3 * 100 =
    // 303, then the shape follows and its centre can be read.
    MakeRelation("x + size * 100", group, kZParamKSPositionX);
    MakeRelation("x", mesh, kZParamCubeSizeX);
    for (const float newX : {3.0f, 5.0f}) {
        EXPECT_NEAR(GetResult(newX), newX + newX * 100, 0.01f);
        EXPECT_NEAR(group->GetPosition().x, newX + newX * 100, 0.01f);
        EXPECT_NEAR(shape->GetKS()->GetPosition().x, group->GetPosition().x, 0.01f);
    }
}

TEST_F(ScriptScene, RelationsFollowWhatOthersHideAtOnce) {
    auto* group = framework.Add<CZCompositeObject>();
    group->SetKSAndGeom(group->GetKS(), framework.Add<CZCompositeGeom>());
    world->AddChild(group);
    auto* shape = framework.Add<CZShape>();
    shape->SetGeometry(framework.Add<CZMeshCube>());
    group->AddChild(shape);
    names["size"] = {group, kZParamObjectSize, 0, kZComponentX};
    // Added before the relation that shows and hides the cube, although it has to run after it. A
    // hidden cube doesn't count for the size of the group, which falls from 1 to 0.
    CZCustomRelation* reader = MakeRelation("size");
    MakeRelation("x > 1", shape, kZParamObjectVisible);
    EXPECT_EQ(GetResult(2), 1);
    EXPECT_EQ(GetResult(0), 0);
    // The order has to hold for a replaced tree too, and in the first tick after the replacement.
    reader->GetScriptMap()->SetTree(ParseScript("size", names));
    EXPECT_EQ(GetResult(2), 1);
}

// Each cupboard of a row is placed by its own width and that of the one before, whatever was added first.
TEST_F(ScriptScene, RowsOfGroupsFollowTheWidthsOfTheirMembersAtOnce) {
    for (unsigned seed = 0; seed < 8; ++seed) {
        // Ties and relations are collected as steps and carried out later in a shuffled order. The
        // seed decides the order, so a failure can be repeated from the number in its message.
        std::vector<std::function<void()>> steps;
        CZObject* last = nullptr;
        for (int i = 0; i < 3; ++i) {
            auto* group = framework.Add<CZCompositeObject>();
            group->SetKSAndGeom(group->GetKS(), framework.Add<CZCompositeGeom>());
            world->AddChild(group);
            // The two cubes have their centres 2 apart and are x wide, so a group measures 2 + x:
            // half a cube sticks out on either side.
            for (const float place : {0.0f, 2.0f}) {
                auto* mesh = framework.Add<CZMeshCube>();
                auto* shape = framework.Add<CZShape>();
                shape->SetGeometry(mesh);
                group->AddChild(shape);
                shape->GetKS()->SetPosition({place, 0, 0});
                // The pointers are captured by value, because these variables are gone or point to
                // the next group when the step runs.
                steps.push_back([=, this] { TieToGroup(framework, shape->GetKS(), group->GetKS()); });
                steps.push_back([=, this] { MakeRelation("x", mesh, kZParamCubeSizeX); });
            }
            names["width"] = {group, kZParamObjectSize, 0, kZComponentX};
            if (last) {
                names["lastWidth"] = {last, kZParamObjectSize, 0, kZComponentX};
                names["lastPlace"] = {last->GetKS(), kZParamKSPosition, 0, kZComponentX};
            }
            // The step keeps its own copy of names, since the next group overwrites the entries
            // width, lastWidth and lastPlace. It puts the copy back before MakeRelation parses the
            // text. The captured last is null for the first group, which has no neighbour to lean
            // on.
            steps.push_back([=, this, names = names] {
                this->names = names;
                MakeRelation(last ? "lastPlace + lastWidth / 2 + width / 2" : "width / 2", group->GetKS(),
                             kZParamKSPositionX);
            });
            last = group;
        }
        std::shuffle(steps.begin(), steps.end(), std::mt19937(seed));
        for (const auto& step : steps) step();
        for (const float width : {1.0f, 5.0f, 3.0f}) {
            GetResult(width);
            // Three groups of width w stand side by side from 0, so their centres are at w / 2, 3
            // w / 2 and 5 w / 2. The last is at 2.5 * (2 + width), for example 7.5 for cubes of
            // width 1.
            EXPECT_NEAR(last->GetKS()->GetPosition().x, 2.5f * (2 + width), 0.01f) << seed;
        }
    }
}

TEST_F(ScriptScene, RelationsKnowWhatTheyDependOn) {
    CZCustomRelation* relation = MakeRelation("result + x");
    EXPECT_FALSE(relation->IsTimeDependent());
    EXPECT_EQ(relation->GetSlotPriority(0), relation->GetPriority() - 1);
    EXPECT_EQ(relation->GetSlotPriority(1), 1000000);
    relation->GetScriptMap()->SetTree(ParseScript("clockTime()"));
    EXPECT_TRUE(relation->IsTimeDependent());
    // The new expression no longer reads x, so the relation must have signed off from the source
    // object.
    EXPECT_EQ(source->GetInputUsers().GetCount(), 0);
    relation->GetScriptMap()->SetTree(ParseScript("seconds()"));
    EXPECT_FALSE(relation->IsTimeDependent());
}

TEST_F(ScriptScene, SensorsFireWhenTheTruthChanges) {
    MakeSensor("x > 1");
    // The first test reports the truth but no change, as there is no earlier truth to compare
    // with. Later tests report both, and nothing while the truth stays the same.
    EXPECT_EQ(TakeLog(2), "t");
    EXPECT_EQ(TakeLog(3), "");
    EXPECT_EQ(TakeLog(0), "fc");
    EXPECT_EQ(TakeLog(5), "tc");
}

TEST_F(ScriptScene, ActionsWriteOnce) {
    auto* action = MakeAction<CZCustomAction>();
    action->SetUp(MakeMap("result + x"), target, result, 0, kZUnitNone);
    GetResult(3);
    action->Start(0);
    action->Start(0);
    // Each start adds 3 once: 0, 3, 6. The tick in between reading and starting must not write
    // again, or the result would be larger.
    EXPECT_EQ(GetResult(3), 6);

    // An action that starts itself through another one runs only once.
    auto* other = MakeAction<RecordingAction>();
    auto* starter = MakeAction<CZCustomAction>();
    starter->SetUp(MakeMap("true"), other, kZParamActionRun, 0, kZUnitNone);
    // The other action sets the run parameter of the starter while the starter is still busy with
    // it. Without a stop to this, the two would call each other endlessly.
    other->onStart = [=] { starter->SetParamBool(kZParamActionRun, true); };
    starter->SetParamBool(kZParamActionRun, true);
    EXPECT_EQ(other->TakeLog(), "s");
    // The block ends with the run: a later start from outside works again and reaches the other
    // action once more.
    starter->SetParamBool(kZParamActionRun, true);
    EXPECT_EQ(other->TakeLog(), "s");
}

// Only the users of expressions that read the deleted object stop working.
TEST_F(ScriptScene, StopWhenWhatTheyReadIsDeleted) {
    CZObject* other = MakeObject();
    const int y = other->AddCustomParam("y", kZParamTypeFloat);
    names["y"] = {other, y};
    // Kept as addresses instead of pointers, so that the test can ask after the deletion whether
    // the entities still exist.
    const CZEntityAddr relation(MakeRelation("x + y"));
    const CZEntityAddr sensor(MakeSensor("x > y"));
    auto* action = MakeAction<CZCustomAction>();
    action->SetUp(MakeMap("y"), target, result, 0, kZUnitNone);
    const CZEntityAddr unrelated(MakeSensor("x > 10"));
    other->SetParamFloat(y, 0, 5);
    // Both sensors give their first report here: neither 1 > 5 nor 1 > 10 is true.
    EXPECT_EQ(TakeLog(1), "ff");
    EXPECT_EQ(GetResult(1), 6);

    const int count = world->GetObjects().GetCount();
    // Only marks the object: it goes in the tick that follows.
    framework->DeleteEntityLater(other);
    framework.Tick(0.1f);
    EXPECT_EQ(world->GetObjects().GetCount(), count - 1);
    EXPECT_TRUE(relation.GetEntity() && sensor.GetEntity());
    // The relation still exists but no longer writes, so the result remains 1 + 5 = 6 for any new
    // x.
    EXPECT_EQ(GetResult(7), 6);
    EXPECT_EQ(TakeLog(8), "");
    action->Start(0);
    EXPECT_EQ(GetResult(8), 6);
    EXPECT_EQ(source->GetInputUsers().GetCount(), 0);
    // What is left is the sensor for x > 10, which never read y. The one that compared x with y no
    // longer listens to the source, although it read x as well.
    EXPECT_EQ(source->GetSensors().GetCount(), 1);
    EXPECT_EQ(TakeLog(11), "tc");

    // Removing the parameter has the same effect as deleting the object.
    framework->RemoveCustomParam(source, x);
    EXPECT_FALSE(static_cast<CZCustomSensor*>(unrelated.GetEntity())->GetScriptMap()->HasTree());
}

// An expression keeps reading its vertex when others are removed, and is dropped with it.
TEST_F(ScriptScene, ReadOneElementOfAList) {
    auto* mesh = framework.Add<CZMeshSurface>();
    ASSERT_EQ(mesh->InsertVertices(4, 0), kZDone);
    for (int i = 0; i < 4; i++) mesh->SetVertexPosition(i, {float(i), 0, 0});
    // Refers to vertex 1, whose x is 1. Removing vertex 3 doesn't affect its index, but removing
    // vertex 0 makes it vertex 0, and the expression has to follow: 1 + 5 = 6.
    names["vertex"] = {mesh, kZParamGeomPosition, 1, kZComponentX};
    CZCustomRelation* relation = MakeRelation("vertex + x");
    CZCustomSensor* sensor = MakeSensor("vertex > 0");
    mesh->RemoveVertex(3);
    mesh->RemoveVertex(0);
    EXPECT_EQ(GetResult(5), 6);
    EXPECT_TRUE(sensor->GetScriptMap()->HasTree());
    // Index 0 is now the very vertex that is read, so both expressions lose their trees.
    mesh->RemoveVertex(0);
    EXPECT_FALSE(relation->GetScriptMap()->HasTree());
    EXPECT_FALSE(sensor->GetScriptMap()->HasTree());
}

// Reading a mesh made from parameters can rebuild it, which drops expressions that read its old vertices.
TEST_F(ScriptScene, ReadMeshesThatBuildThemselves) {
    auto* grid = framework.Add<CZMeshGrid>();
    names["vertex"] = {grid, kZParamGeomPosition, 0, kZComponentX};
    CZCustomRelation* relation = MakeRelation("1 + vertex * 2 + x");
    const float before = GetResult(5);
    EXPECT_EQ(before, 6 + 2 * grid->GetPosition(0).x);
    grid->SetParamLong(kZParamGridDivisionsU, 0, 3);
    const float after = GetResult(7);
    // The relation lost its tree while it was being evaluated. It must not write a half-finished
    // value, so the result is still that for x = 5.
    EXPECT_EQ(after, before);
    EXPECT_FALSE(relation->GetScriptMap()->HasTree());
}

TEST_F(ScriptScene, GoWithWhatTheyWrite) {
    CZCustomRelation* relation = MakeRelation("x");
    // The address of the map is kept too, because the relation has to take its map along when it
    // goes.
    const CZEntityAddr gone(relation), map(relation->GetScriptMap());
    framework->DeleteObject(target, true);
    EXPECT_EQ(gone.GetEntity(), nullptr);
    EXPECT_EQ(map.GetEntity(), nullptr);
}

TEST_F(ScriptScene, OutliveTheirMap) {
    CZCustomRelation* relation = MakeRelation("x");
    CZCustomSensor* sensor = MakeSensor("x");
    framework->DeleteEntity(relation->GetScriptMap());
    framework->DeleteEntity(sensor->GetScriptMap());
    // Called directly, since a relation without a map must cope with an update and report that
    // there was nothing to do.
    EXPECT_EQ(relation->Update(), kZNothingToDo);
    EXPECT_EQ(TakeLog(1), "");
    EXPECT_EQ(source->GetInputUsers().GetCount() + source->GetSensors().GetCount(), 0);

    // A relation without its map isn't written, as it couldn't be read again.
    framework->DeleteSensor(sensor);
    while (world->GetActions().GetCount() > 0) framework->DeleteAction(world->GetActions()[0]);
    TestFramework loaded;
    EXPECT_EQ(ReadSceneStream(loaded, WriteSceneStream(framework)), kZDone);
}

// An action can call the page, which can delete the sensor.
TEST_F(ScriptScene, SensorsCanGoWhileTheyFire) {
    CZCustomSensor* sensor = MakeSensor("x");
    EXPECT_EQ(TakeLog(1), "t");
    // Event 1 is the one for false. The cast holds because MakeSensor creates only recording
    // actions.
    static_cast<RecordingAction*>(sensor->GetTriggerAction(0, 1))->onStart = [=, this] {
        framework->DeleteSensor(sensor);
    };
    // A change would normally be logged as "fc". The sensor is deleted during the first of the two
    // events, so the second must not follow.
    EXPECT_EQ(TakeLog(0), "f");
}

TEST_F(ScriptScene, NeedNoMemoryInAQuietTick) {
    // The comparison stays false by a wide margin, so no event fires during the measurement. The
    // tick before it takes care of work that is needed only the first time.
    MakeSensor("x * 2 > clockTime() + 1000");
    MakeRelation("x + clockTime()");
    GetResult(1);
    const AllocationCounter allocations;
    // Sensors and the relation are run directly, which leaves the other work of a tick out of the
    // count.
    framework->GetEventDispatcher()->TestSensors();
    framework->FindProcessorByType(kZClassCustomRelation)->Update();
    EXPECT_EQ(allocations.GetCount(), 0);
}

TEST_F(ScriptScene, WorkInALoadedScene) {
    source->SetName("source");
    target->SetName("target");
    MakeRelation("x * 2 + 1");
    MakeSensor("x > 1");
    source->SetParamFloat(x, 0, 4);
    // The recording actions can't be written.
    while (world->GetActions().GetCount() > 0) framework->DeleteAction(world->GetActions()[0]);
    const std::string stream = WriteSceneStream(framework);

    TestFramework loaded;
    ASSERT_EQ(ReadSceneStream(loaded, stream), kZDone);
    loaded->StartClock();
    loaded.Tick(0.1f);
    const CZWorld* copy = loaded->GetCurrentWorld();
    std::map<std::string, CZObject*> objects;
    // The loaded objects are new ones, so they are found by the names given above. The parameter
    // ids are still valid, as the scene keeps them.
    for (CZObject* object : copy->GetObjects()) objects[object->GetName()] = object;
    ASSERT_TRUE(objects["source"] && objects["target"]);
    EXPECT_EQ(objects["target"]->GetParamFloat(result, 0), 9);
    ASSERT_EQ(copy->GetSensors().GetCount(), 1);
    EXPECT_EQ(copy->GetSensors()[0]->GetTarget(0), objects["source"]);

    // Deleting the source in the loaded scene shows that the links work there as well: the
    // relation stops at 4 * 2 + 1 = 9, and the sensor stays.
    loaded->DeleteObject(objects["source"], true);
    loaded.Tick(0.1f);
    EXPECT_EQ(objects["target"]->GetParamFloat(result, 0), 9);
    EXPECT_EQ(copy->GetSensors().GetCount(), 1);
}

// ---- Streams

class ScriptRecords : public BehaviorTest {
protected:
    ScriptRecords() {
        object = framework.Make<CZNullObject>();
        object->AddCustomParam("x", kZParamTypeFloat);
        // The addresses are fixed by hand, because the tests below read records that refer to
        // entities by number.
        framework.AssignAddress(object, 1);
        framework.AssignAddress(clock, 3);
        map = framework.Make<CZScriptMap>();
        map->SetTree(
            ParseScript("x + clockTime()", {{"x", {object, kZFirstCustomParam, 0, kZComponentNumber}}}));
        framework.AssignAddress(map, 2);
    }

    CZNullObject* object;
    CZScriptMap* map;
};

TEST_F(ScriptRecords, ComeBackAsTheyWere) {
    map->SetUserUnits(false);
    CZScriptMap* copy = ExpectSameRecord(&framework, map);
    // The object and the clock are both inputs, as clockTime() reads the clock. This also makes
    // the relation time-dependent and gives the sensor two targets.
    EXPECT_EQ(copy->GetInputCount(), 2);
    EXPECT_TRUE(copy->ReadsParam(object, kZFirstCustomParam));
    EXPECT_FALSE(copy->UsesUserUnits());

    auto* relation = framework.Make<CZCustomRelation>();
    relation->SetUp(map, object, kZFirstCustomParam, 0, kZUnitDegrees);
    EXPECT_TRUE(ExpectSameRecord(&framework, relation)->IsTimeDependent());
    auto* sensor = framework.Make<CZCustomSensor>();
    sensor->SetUp(map);
    EXPECT_EQ(ExpectSameRecord(&framework, sensor)->GetTargetCount(), 2);
    auto* action = framework.Make<CZCustomAction>();
    action->SetUp(map, object, kZFirstCustomParam, 0, kZUnitPercent);
    EXPECT_EQ(ExpectSameRecord(&framework, action)->GetOutput(0), object);

    // An expression whose parameter doesn't exist isn't written.
    map->SetTree(ParseScript("x", {{"x", {nullptr, 1}}}));
    EXPECT_FALSE(ExpectSameRecord(&framework, map)->HasTree());
}

TEST_F(ScriptRecords, AreReadInOldForms) {
    const CZStreamVersion version = {4, 5, 3, 0};
    EXPECT_EQ(ReadDataOf(map, BytesFromHex("01 e24f 03000000 07000000 e34f"), version), kZBadArguments);
    EXPECT_EQ(ReadDataOf(map, BytesFromHex("01 0250 03000000 07000000 0350"), version), kZDone);
    CZParamValue value;
    EXPECT_TRUE(map->Evaluate(&value));
    EXPECT_EQ(value.GetLong(), 7);
    EXPECT_TRUE(map->UsesUserUnits());
    EXPECT_EQ(ReadDataOf(map, BytesFromHex("6100 00"), {6, 1, 0, 0}, kZStreamOfNames), kZDone);
    EXPECT_STREQ(map->GetSourceText(), "a");

    // Later versions added the component, the unit and the position in the source text.
    const std::string target = "01000000 a037a000 00000000";
    const std::pair<CZStreamVersion, std::string> cases[] = {{{1, 0, 812, 0}, ""},
                                                             {{1, 5, 104, 0}, "02"},
                                                             {{1, 5, 108, 0}, "0a 02"},
                                                             {{1, 5, 109, 0}, "0a 02 00000000 01000000"}};
    for (const auto& [old, rest] : cases) {
        // An identifier without a target, into which ReadRefs enters the object and the parameter
        // that it finds in the stream.
        map->SetTree(std::make_unique<CZJSNode_WorldIdentifier>());
        const std::string refs = BytesFromHex((target + rest).c_str());
        CZIMemoryStream input;
        input.SetData(refs.data(), int64_t(refs.size()));
        input.SetStreamVersion(&old);
        input.SetMode(kZStreamOfNames);
        EXPECT_EQ(map->ReadRefs(input), kZDone);
        // Being at the end shows that exactly the fields of this version were read. One field too
        // many or too few would shift everything behind it in a real scene.
        EXPECT_TRUE(input.IsAtEnd()) << old.build;
        EXPECT_TRUE(map->ReadsParam(object, kZFirstCustomParam));
    }

    // Up to 1.5.113, the record of a relation has an entity exactly when it has no mixer.
    auto* relation = framework.Make<CZCustomRelation>();
    CZIMemoryStream stream;
    const std::string record = BytesFromHex("02000000 00 01000000 a037a000 00000000 03");
    stream.SetData(record.data(), int64_t(record.size()));
    const CZStreamVersion oldVersion = {1, 5, 113, 0};
    stream.SetStreamVersion(&oldVersion);
    EXPECT_EQ(relation->ReadRefs(stream), kZDone);
    EXPECT_TRUE(stream.IsAtEnd());
    EXPECT_TRUE(relation->DrivesParam(object, kZFirstCustomParam));
}

TEST_F(ScriptRecords, SurviveDamage) {
    // Writes the entity, reads a copy from each damaged form and uses it. The status is ignored on
    // purpose of the check: even a copy that was read only in part has to withstand its use. Each
    // copy is deleted before the next is made.
    const auto damage = [this](auto* entity, const auto& use) {
        using T = std::remove_pointer_t<decltype(entity)>;
        FileOStream written;
        entity->WriteChunk(written);
        FuzzRecord(written.GetBytes(), [&](const uint8_t* bytes, size_t size) {
            FileOStream damaged;
            damaged.WriteBytes(bytes, int64_t(size));
            int status = 0;
            T* copy = ReadCopy<T>(&framework, damaged, &status);
            use(copy);
            framework.Delete(copy);
        });
    };
    damage(map, [](CZScriptMap* copy) {
        CZParamValue value;
        copy->Evaluate(&value);
    });
    auto* relation = framework.Make<CZCustomRelation>();
    relation->SetUp(map, object, kZFirstCustomParam, 0, kZUnitDegrees);
    // Each kind of entity is used in the way that evaluates its map: relations update, sensors
    // test and actions start.
    damage(relation, [](CZCustomRelation* copy) { copy->Update(); });
    auto* sensor = framework.Make<CZCustomSensor>();
    sensor->SetUp(map);
    damage(sensor, [](CZCustomSensor* copy) { copy->Test(); });
    auto* action = framework.Make<CZCustomAction>();
    action->SetUp(map, object, kZFirstCustomParam, 0, kZUnitPercent);
    damage(action, [](CZCustomAction* copy) { copy->Start(0); });
}

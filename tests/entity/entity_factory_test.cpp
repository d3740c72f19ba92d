#include "entity/entity_factory.h"

#include <gtest/gtest.h>

#include "behavior/register_classes.h"
#include "core/status.h"
#include "entity/data_map.h"
#include "entity/property.h"
#include "geometry/register_classes.h"
#include "persist/load_fixture.h"
#include "persist/smallest_scene.h"
#include "scene/composite_object.h"
#include "scene/register_classes.h"
#include "scene/world.h"

TEST(EntityFactory, CreatesTheClassOfATag) {
    CZEntityFactory factory;
    RegisterSceneClasses(factory);
    RegisterGeometryClasses(factory);
    CZDataMap* const unset = reinterpret_cast<CZDataMap*>(1);
    const struct {
        int tag;
        int classId;  // 0 if the tag is refused
    } cases[] = {
        {kZTagMeshSurface, kZClassMeshSurface},
        {0x10000 + kZTagMeshSurface, kZClassMeshSurface},  // only the lower 16 bits count
        {kZTagMeshSurface + 1, 0},
        {kZTagNullObject, 0},  // not a data map
        {kZTagMovie, 0},       // not registered
        {0, 0},
    };
    for (const auto& test : cases) {
        CZDataMap* dataMap = unset;
        EXPECT_EQ(factory.CreateDataMapFromTag(test.tag, &dataMap), test.classId ? kZDone : kZBadArguments);
        EXPECT_EQ(dataMap ? dataMap->GetTypeId() : 0, test.classId) << test.tag;
        delete dataMap;
    }
    EXPECT_EQ(factory.CreateDataMap(-1), nullptr);
    EXPECT_EQ(factory.CreateDataMap(1000), nullptr);
}

TEST(EntityFactory, KnowsTheTagsOfGroupsAndWorlds) {
    CZEntityFactory factory;
    RegisterSceneClasses(factory);
    for (const int tag : {kZTagCompositeObject, kZTagCompositeObjectShared}) {
        CZObject* object = nullptr;
        ASSERT_EQ(factory.CreateObjectFromTag(tag, &object), kZDone);
        EXPECT_EQ(object->GetChunkBeginTag(), tag);
        delete object;
    }

    CZObject* object = reinterpret_cast<CZObject*>(1);
    EXPECT_EQ(factory.CreateObjectFromTag(kZTagWorld, &object), kZBadArguments);
    EXPECT_EQ(object, reinterpret_cast<CZObject*>(1));
    EXPECT_EQ(factory.CreateObjectFromTag(kZTagUniverse, &object), kZDone);
    EXPECT_EQ(object, nullptr);
}

TEST(EntityAddress, FindsWhatIsBeingLoadedAndTheClock) {
    CZLoadFramework framework;
    CZInterfacePersister& persister = *framework.persister;
    EXPECT_EQ(persister.FindEntityByAddr(kZClockAddress), framework.clock);
    EXPECT_EQ(uint32_t(kZClockAddress), 0xFFD20000u);

    // A framework with a timeline keeps the tables after a load.
    framework.hasTimeline = true;
    ASSERT_EQ(framework.Load(GetSmallestScene()), kZDone);
    CZWorld* world = framework.GetWorld();
    EXPECT_EQ(persister.FindEntityByAddr(ZWorldAddress(0)), world);
    EXPECT_EQ(persister.FindEntity(0, kZKindDataMap, 0), world->GetDataMaps()[0]);
    EXPECT_EQ(persister.FindEntity(0, kZKindProperty, 0), world->GetProperties()[0]);
    for (const int address : {ZEntityAddress(0, kZKindDataMap, 1), ZEntityAddress(1, kZKindDataMap, 0),
                              ZEntityAddress(0, EZEntityKind(4), 0), ZWorldAddress(1), -1})
        EXPECT_EQ(persister.FindEntityByAddr(address), nullptr) << std::hex << address;

    persister.ClearTables();
    EXPECT_EQ(persister.FindEntity(0, kZKindDataMap, 0), nullptr);
}

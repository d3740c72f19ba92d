// Whole scenes, written to a stream by one framework and loaded by another.
#include <gtest/gtest.h>

#include "framework/processor_graph.h"
#include "framework/update_scheduler.h"
#include "persist/interface_persister.h"
#include "persist/stream_reader.h"
#include "scene/composite_object.h"
#include "scene/null_object.h"
#include "scene/pose_cns.h"
#include "scene/pose_mixer.h"
#include "scene/universe.h"
#include "scene/world.h"
#include "support/allocation_counter.h"
#include "support/memory_ostream.h"
#include "support/test_framework.h"

namespace {

constexpr int kLinks = 5;

std::string Write(CZFramework* framework) {
    MemoryOStream stream;
    stream.SetStreamVersion(&kZWriterVersion);
    stream.SetMode(kZStreamFile);
    EXPECT_FALSE(ZFailed(framework->GetInterfacePersister()->WriteInterface(stream)));
    return stream.GetBytes();
}

// A row of objects in a group, each of which follows the one before it. The constraints are created in
// reverse, so the graph has to sort them.
std::string WriteScene(bool withOrder) {
    TestFramework framework;
    CZWorld* world = framework->CreateWorld();
    auto* group = framework.Add<CZCompositeObject>();
    world->AddChild(group);
    std::vector<CZObject*> objects;
    for (int i = 0; i <= kLinks; ++i) {
        objects.push_back(framework.Add<CZNullObject>());
        group->AddChild(objects.back());
    }
    for (int i = kLinks; i > 0; --i) {
        auto* constraint = static_cast<CZPoseCns*>(framework->CreateProcessor(kZClassPoseCns));
        constraint->Attach(objects[size_t(i - 1)]->GetKS(),
                           framework->GetPoseMixer(objects[size_t(i)]->GetKS(), kZMixerPriorityNormal, true),
                           true);
        framework->AddProcessor(constraint, true);
    }
    framework.Tick(0.05f);

    framework->GetUpdateScheduler()->SetKeepStreamOrder(withOrder);
    return Write(framework);
}

int Load(CZFramework* framework, const std::string& bytes) {
    CZIMemoryStream stream;
    stream.SetView(bytes.data(), int64_t(bytes.size()));
    stream.SetStreamVersion(&kZWriterVersion);
    stream.SetMode(kZStreamFile);
    CZLoadedDataMaps dataMaps;
    CZInterfacePersister* persister = framework->GetInterfacePersister();
    const int status = persister->LoadReplace(stream, &dataMaps, nullptr);
    persister->ClearTables();
    return status;
}

// Moves the first object, and expects the last one to follow within one tick.
void ExpectRowFollows(TestFramework& framework) {
    const CZWorld* world = framework->GetCurrentWorld();
    ASSERT_TRUE(world);
    std::vector<CZObject*> objects;
    for (CZObject* object : world->GetObjects())
        if (object->IsKindOf(kZClassNullObject)) objects.push_back(object);
    ASSERT_EQ(objects.size(), size_t(kLinks + 1));
    const float start = objects.back()->GetKS()->GetPosition().x;
    CZVector3 position = objects.front()->GetKS()->GetPosition();
    position.x += 10;
    objects.front()->GetKS()->SetPosition(position);
    framework->GetUpdateScheduler()->RequestUpdate();
    framework.Tick(0.05f);
    EXPECT_NEAR(objects.back()->GetKS()->GetPosition().x, start + 10, 1e-4f);
}

}  // namespace

TEST(SceneLoading, RunsProcessorsInTheStoredOrder) {
    for (const bool withOrder : {false, true}) {
        const std::string bytes = WriteScene(withOrder);
        TestFramework framework;
        ASSERT_EQ(Load(framework, bytes), kZDone);
        EXPECT_EQ(framework->GetUpdateScheduler()->GetGraph()->GetNodeCount(), 2 * kLinks);
        framework.Tick(0.05f);
        ExpectRowFollows(framework);
    }
}

TEST(SceneLoading, DamagedOrderStopsNothing) {
    const std::string bytes = WriteScene(true);
    const std::string plain = WriteScene(false);

    // Both scenes end with the order. In the plain one, this is only its length and the flag for no order, 5
    // bytes. Damage must not stop the load, since other blocks follow in a stream.
    for (size_t i = plain.size() - 5; i < bytes.size(); i += 3) {
        std::string damaged = bytes;
        damaged[i] = char(~damaged[i]);
        TestFramework framework;
        EXPECT_EQ(Load(framework, damaged), kZDone) << i;
        framework.Tick(0.05f);
        ExpectRowFollows(framework);
    }
}

// Processors are loaded even if their target was deleted or never set.
TEST(SceneLoading, ProcessorsComeBackWithoutATarget) {
    constexpr int kTypes[] = {kZClassPushSurfaceDeform, kZClassBendDeform, kZClassWaveDeform,
                              kZClassCopyGeometry, kZClassGeometryGenerator};
    std::string bytes;
    {
        TestFramework framework;
        framework->CreateWorld();
        framework.Add<CZNullObject>();
        for (int type : kTypes) framework->AddProcessor(framework->CreateProcessor(type), true);
        bytes = Write(framework);
    }
    TestFramework framework;
    ASSERT_EQ(Load(framework, bytes), kZDone);
    for (int type : kTypes) EXPECT_NE(framework->FindProcessorByType(type), nullptr) << type;
    framework.Tick(0.05f);
}

// The page does this with a looping scene each time that it ends.
TEST(SceneLoading, ManyTimesOverLeavesNothingBehind) {
    const std::string bytes = WriteScene(true);
    TestFramework framework;
    const AllocationCounter memory;
    int64_t held = 0;
    for (int i = 0; i < 100; ++i) {
        if (framework->GetUniverse()->GetWorldCount() > 0) framework->DeleteWorld(0);
        EXPECT_EQ(framework->GetUpdateScheduler()->GetGraph()->GetNodeCount(), 0);
        EXPECT_EQ(framework->GetUpdateScheduler()->GetGraph()->GetTimeDependentCount(), 0);
        ASSERT_EQ(Load(framework, bytes), kZDone);
        framework.Tick(0.05f);
        if (i == 10) held = memory.GetHeld();
    }
    EXPECT_LT(memory.GetHeld(), held + 1000);
    EXPECT_EQ(framework->GetUniverse()->GetWorldCount(), 1);
    ExpectRowFollows(framework);
}

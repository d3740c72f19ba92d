/*
 * Checks which entities go along when the framework deletes one, which merely lose a link, and
 * which stay because others need them. DependsOn decides whether a linked entity dies with its
 * target; if not, UnlinkEntity has to drop the link. The tests hold CZEntityAddr references next
 * to plain pointers, since a reference becomes null on deletion and can still be asked afterwards,
 * and Check turns them into a row of digits. The fixture creates a world first, because added
 * entities are listed there. Deletion runs at once or is put off until a later tick.
 */
#include <gtest/gtest.h>

#include "entity/action.h"
#include "entity/sensor.h"
#include "framework/stub_processor.h"
#include "framework/update_scheduler.h"
#include "geometry/mesh_surface.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/composite_object.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/pose_mixer.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/texture_projector.h"
#include "scene/universe.h"
#include "scene/world.h"
#include "support/test_framework.h"

namespace {

// A sensor linked to one entity. When that is deleted, the sensor drops the link if canUnlink is set;
// otherwise it is deleted, too.
class LinkedSensor : public CZSensor {
public:
    explicit LinkedSensor(CZIOEntity* target, bool canUnlink = false) : m_canUnlink(canUnlink) {
        LinkTo(m_target = target);
    }
    int GetTypeId() const override { return kZClassParamChangeSensor; }
    int GetTargetCount() const override { return 1; }
    CZIOEntity* GetTarget(int) const override { return m_target; }
    // A true answer makes the framework delete the sensor with its target. With m_canUnlink set
    // the answer is false, and the sensor is unlinked instead.
    bool DependsOn(const CZEntity* entity, int paramId) const override {
        return !m_canUnlink && CZSensor::DependsOn(entity, paramId);
    }
    void UnlinkEntity(CZEntity*, int) override {
        if (m_canUnlink) Unlink();
    }
    void Reset() override {
        Unlink();
        CZSensor::Reset();
    }

private:
    void Unlink() {
        // std::exchange empties m_target before UnlinkFrom runs, so a nested or second call finds
        // null and does nothing.
        if (m_target) UnlinkFrom(std::exchange(m_target, nullptr));
    }
    CZIOEntity* m_target = nullptr;
    bool m_canUnlink;
};

class LinkedAction : public CZAction {
public:
    explicit LinkedAction(CZIOEntity* target) { LinkTarget(m_target = target); }
    int GetTypeId() const override { return kZClassToggleParamAction; }
    void Start(float) override {}
    int GetOutputCount() const override { return 1; }
    CZIOEntity* GetOutput(int) const override { return m_target; }
    // An action outlives its target when that is deleted directly. It is unlinked, and IsValid
    // returns false from then on, which marks it for removal by a later tick.
    bool DependsOn(const CZEntity*, int) const override { return false; }
    void UnlinkEntity(CZEntity*, int) override { Unlink(); }
    bool IsValid() const override { return m_target; }
    void Reset() override {
        Unlink();
        CZAction::Reset();
    }

private:
    void Unlink() {
        if (m_target) UnlinkTarget(std::exchange(m_target, nullptr));
    }
    CZIOEntity* m_target = nullptr;
};

class EntityDeletion : public testing::Test {
protected:
    EntityDeletion() { m_framework->CreateWorld(); }
    CZWorld* GetWorld() { return m_framework->GetCurrentWorld(); }
    StubProcessor* AddProcessor() { return m_framework.Add<StubProcessor>("", nullptr); }
    CZShape* AddShape(CZMeshSurface* mesh, CZMaterial* material = nullptr) {
        CZShape* shape = m_framework.Add<CZShape>();
        shape->SetGeometry(mesh);
        shape->SetMaterial(material);
        return shape;
    }
    // A digit for each entity: 1 if it exists, 0 if it was deleted.
    static std::string Check(std::initializer_list<const CZEntityAddr*> entities) {
        std::string result;
        for (const CZEntityAddr* entry : entities) result += entry->GetEntity() ? '1' : '0';
        return result;
    }

    TestFramework m_framework;
};

}  // namespace

TEST_F(EntityDeletion, TakesAlongWhatCantLiveWithoutTheEntity) {
    auto* object = m_framework.Add<CZNullObject>();
    const CZEntityAddr sensor(m_framework.Add<LinkedSensor>(object));
    const CZEntityAddr other(m_framework.Add<LinkedSensor>(object, true));
    const CZEntityAddr action(m_framework.Add<LinkedAction>(object));
    StubProcessor* driver = AddProcessor();
    driver->Write(object);
    StubProcessor* reader = AddProcessor();
    reader->Read(object);
    const CZEntityAddr driverRef(driver), readerRef(reader), state(object->GetKS());

    // Removing parameters only removes links.
    m_framework->OnParamsRemoved(object, 20002000, 20002002);
    EXPECT_EQ(Check({&sensor, &other, &action, &driverRef, &readerRef}), "11111");
    EXPECT_EQ(static_cast<LinkedSensor*>(other.GetEntity())->GetTarget(0), nullptr);

    m_framework->DeleteEntity(object);
    // In the order of the list: the sensor that depends on the object goes, the one that can
    // unlink and the action stay, and both processors go, whether they write or read the object.
    // Its pose goes as well.
    EXPECT_EQ(Check({&sensor, &other, &action, &driverRef, &readerRef, &state}), "011000");
    EXPECT_EQ(GetWorld()->GetObjects().GetCount(), 0);
}

TEST_F(EntityDeletion, EndsWhereEntitiesDependOnEachOther) {
    StubProcessor* a = AddProcessor();
    StubProcessor* b = AddProcessor();
    // Each reads the other, so deleting a leads to b and from there back to a. The deletion has to
    // end there with both gone.
    a->Read(b);
    b->Read(a);
    m_framework->DeleteProcessor(a);
    EXPECT_EQ(GetWorld()->GetProcessors().GetCount(), 0);

    // An animation is deleted with the last action that plays it. Deleting the animation itself keeps the
    // actions.
    for (const bool deleteDriver : {false, true}) {
        StubProcessor* driver = m_framework.Add<StubProcessor>("", nullptr);
        driver->animDriver = true;
        auto* first = m_framework.Add<LinkedAction>(driver);
        auto* second = m_framework.Add<LinkedAction>(driver);
        // If just the actions go, the first leaves the driver because the second still plays it,
        // so the count is 1 and then 0. If the driver goes first, the count is 0 throughout and
        // both actions remain to be deleted.
        if (deleteDriver) {
            m_framework->DeleteEntity(driver);
            EXPECT_EQ(GetWorld()->GetActions().GetCount(), 2);
        }
        m_framework->DeleteAction(first);
        EXPECT_EQ(GetWorld()->GetProcessors().GetCount(), deleteDriver ? 0 : 1);
        m_framework->DeleteAction(second);
        EXPECT_EQ(GetWorld()->GetProcessors().GetCount(), 0);
    }
}

TEST_F(EntityDeletion, LeavesWhatOthersUse) {
    auto* mesh = m_framework.Add<CZMeshSurface>();
    auto* image = m_framework.Add<CZImage>();
    auto* material = m_framework.Add<CZMaterial>();
    material->SetImageMap(image);
    CZShape* first = AddShape(mesh, material);
    CZShape* second = AddShape(mesh, material);
    // The shapes now share the pose as well as mesh and material, so these still have a user after
    // the first shape is deleted. The image is held through the material alone and goes with it.
    second->SetKS(first->GetKS());
    const CZEntityAddr meshRef(mesh), materialRef(material), imageRef(image), state(first->GetKS());

    // A delete action can name the mesh or the pose of an object. These must stay, since the object needs
    // them.
    m_framework->DeleteEntity(mesh);
    m_framework->DeleteEntity(first->GetKS());
    EXPECT_EQ(Check({&meshRef, &materialRef, &imageRef, &state}), "1111");

    m_framework->DeleteObject(first, true);
    EXPECT_EQ(Check({&meshRef, &materialRef, &imageRef, &state}), "1111");
    m_framework->DeleteObject(second, true);
    EXPECT_EQ(Check({&meshRef, &materialRef, &imageRef, &state}), "0000");

    // The default material stays, since all objects without a material use it.
    auto* plain = new CZMaterial;
    plain->SetFramework(m_framework);
    plain->SetDefaultFlag(true);
    m_framework->AddPropertyToCurrentWorld(plain);
    // This shape is the sole user of plain, so an ordinary material would go with it, like the one
    // above. The default flag is what keeps it.
    m_framework->DeleteObject(AddShape(nullptr, plain), true);
    EXPECT_EQ(m_framework->GetDefaultMaterial(), plain);
}

TEST_F(EntityDeletion, TakesTheFrameOfAProjection) {
    auto* mesh = m_framework.Add<CZMeshSurface>();
    auto* frame = m_framework.Add<CZFullKS>();
    auto* projector = m_framework.Add<CZTextureProjector>();
    projector->SetTarget(frame, mesh, 0);
    const CZEntityAddr meshRef(mesh), frameRef(frame);
    m_framework->DeleteProcessor(projector);
    // The frame goes with the projector that used it. The mesh is merely what the projector is
    // aimed at and stays, though nothing else uses it here.
    EXPECT_EQ(Check({&meshRef, &frameRef}), "10");
}

TEST_F(EntityDeletion, DeletesGroupsWithTheirContents) {
    auto* group = m_framework.Add<CZCompositeObject>();
    auto* inner = m_framework.Add<CZCompositeObject>();
    group->AddChild(m_framework.Add<CZNullObject>());
    group->AddChild(inner);
    inner->AddChild(m_framework.Add<CZNullObject>());
    auto* kept = m_framework.Add<CZCompositeObject>();
    kept->AddChild(m_framework.Add<CZNullObject>());
    m_framework->DeleteObject(group, true);
    // Six objects exist at first. Deleting group takes its child, inner and the child of inner
    // along, which leaves kept and its child. With false, kept goes alone and its child remains,
    // so the count is 2 and then 1.
    EXPECT_EQ(GetWorld()->GetObjects().GetCount(), 2);
    m_framework->DeleteObject(kept, false);
    EXPECT_EQ(GetWorld()->GetObjects().GetCount(), 1);
}

TEST_F(EntityDeletion, WaitsForTheNextTick) {
    auto* object = m_framework.Add<CZNullObject>();
    const CZEntityAddr action(m_framework.Add<LinkedAction>(object)), objectRef(object);
    StubProcessor* processor = AddProcessor();
    // The request is made twice within a tick to show that a duplicate does no harm. The callback
    // then replaces itself, since a later tick would pass on an object that no longer exists.
    processor->onUpdate = [&] {
        m_framework->DeleteEntityLater(object);
        m_framework->DeleteEntityLater(object);
        processor->onUpdate = [] {};
    };
    m_framework.Tick(0.05f);
    // The tick in which a deletion is requested doesn't carry it out, so the object is still there
    // for the rest of that update.
    EXPECT_EQ(Check({&objectRef, &action}), "11");

    // Ticks requested by the page delete nothing. The next normal tick deletes the object, and with it the
    // action that has lost its target.
    m_framework.Tick(0.05f, false);
    EXPECT_EQ(Check({&objectRef, &action}), "11");
    m_framework.Tick(0.05f);
    EXPECT_EQ(Check({&objectRef, &action}), "00");
}

TEST_F(EntityDeletion, UnselectsWhatGoes) {
    m_framework->EnsureSelectionInfo();
    auto* object = m_framework.Add<CZNullObject>();
    object->SetMacroObject(true);
    m_framework->RegisterMacroObject(object);
    CZSelectionInfo* selection = m_framework->GetSelectionInfo();
    ASSERT_TRUE(selection);
    selection->Select(object);
    EXPECT_EQ(selection->GetCount(), 1);
    m_framework->DeleteEntityLater(object);
    // Put-off deletions can also be run without a tick. The object has to leave the selection as
    // it goes, or the selection would keep a dead entry.
    m_framework->ProcessDeferredDeletions();
    EXPECT_EQ(selection->GetCount(), 0);

    // The framework forgets a deleted selection object.
    m_framework->DeleteObject(selection, true);
    EXPECT_EQ(m_framework->GetSelectionInfo(), nullptr);
}

TEST_F(EntityDeletion, PoseMixersWithoutFeedersCanBeSwept) {
    auto* object = m_framework.Add<CZNullObject>();
    // The last argument tells whether a missing mixer is created or just looked up. Three are
    // made, but a processor writes to the one at 2000 alone, so one driver survives the sweep. The
    // sweep returns whether it deleted something, hence false the second time.
    for (const int priority : {1000, 2000, 4000}) m_framework->GetPoseMixer(object->GetKS(), priority, true);
    AddProcessor()->Write(m_framework->GetPoseMixer(object->GetKS(), 2000, false));
    EXPECT_TRUE(m_framework->DeleteUnusedPoseMixers(object->GetKS()));
    EXPECT_EQ(object->GetKS()->GetDrivers().GetCount(), 1);
    EXPECT_TRUE(m_framework->GetPoseMixer(object->GetKS(), 2000, false));
    EXPECT_FALSE(m_framework->DeleteUnusedPoseMixers(object->GetKS()));
}

TEST_F(EntityDeletion, EmptiesWholeWorlds) {
    auto* mesh = m_framework.Add<CZMeshSurface>();
    CZShape* shape = AddShape(mesh, m_framework.Add<CZMaterial>());
    GetWorld()->AddChild(shape);
    m_framework.Add<LinkedSensor>(shape);
    m_framework.Add<LinkedAction>(shape);
    AddProcessor()->Read(shape);
    AddProcessor()->Write(shape);
    GetWorld()->SetMacroObject(true);
    // The second world keeps the universe from being empty once world 0 is gone. The tick at the
    // end then runs on what is left and must not meet the deleted processors.
    m_framework->CreateWorld();
    const CZEntityAddr meshRef(mesh), shapeRef(shape), worldInfo(GetWorld()->GetMacroObjectInfo());
    m_framework->DeleteWorld(0);
    EXPECT_EQ(Check({&meshRef, &shapeRef, &worldInfo}), "000");
    EXPECT_EQ(m_framework->GetUniverse()->GetWorldCount(), 1);
    m_framework.Tick(0.05f);
}

// Actions and pages can ask to delete a world, since it is an object like any other.
TEST_F(EntityDeletion, LeavesWorldsInTheUniverse) {
    const CZEntityAddr world(GetWorld());
    m_framework->DeleteEntity(GetWorld());
    m_framework->DeleteObject(GetWorld(), true);
    m_framework->DeleteEntityLater(GetWorld());
    // The two calls before act at once, while the third request needs this tick to be carried out.
    // None of the three may remove the world; DeleteWorld is the way to do that.
    m_framework.Tick(0.05f);
    EXPECT_EQ(Check({&world}), "1");
}

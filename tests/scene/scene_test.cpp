// Whole scenes: storing, reading and deleting them.

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <vector>

#include "core/param_value.h"
#include "core/status.h"
#include "geometry/mesh_surface.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/lights.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/selection_bbox_updater.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/allocation_counter.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"
#include "support/record_fuzzer.h"

namespace {

// Reads one entity and drives another, and can be unlinked from both.
class Follower : public CZProcessor {
public:
    CZIOEntity* source = nullptr;
    CZIOEntity* target = nullptr;

    // Registers with both neighbours, which then know this object. Call it once per follower: a
    // second call would overwrite source and target without signing off from the old ones.
    void Link(CZIOEntity* from, CZIOEntity* to) {
        (source = from)->AddInputUser(this);
        (target = to)->AddDriver(this);
    }
    int GetTypeId() const override { return kZClassProcessor; }
    // Sign off before the base class resets, while both pointers are still known. A null pointer
    // means there is nothing to sign off from, because Link never ran or UnlinkInput has dropped
    // the source.
    void Reset() override {
        if (source) source->RemoveInputUser(this);
        if (target) target->RemoveDriver(this);
        CZProcessor::Reset();
    }
    bool DependsOnParam(CZEntity* entity, int paramId) const override { return false; }
    // Forgetting the pointer keeps a later Reset from calling into an entity that this object is
    // no longer linked to.
    void UnlinkInput(CZEntity* entity, int paramId) override { source = nullptr; }
    int Update() override { return kZDone; }
};

// A world with three nested groups, shapes that share a mesh, lights, a picture and macro objects.
class Scene {
public:
    CZFrameworkStub framework;
    CZSelectionInfo* selection = nullptr;
    // The index in this list is the entity's address in the stream, so Write and Read must walk it
    // in the same order. Build puts the world at 0 and the selection last, and tests rely on both,
    // so add new entities before the selection.
    std::vector<CZEntity*> entities;

    void Build() {
        framework.AddWorld();
        CZWorld* world = framework.GetWorld();
        entities = {world, world->GetKS()};
        auto* mesh = Add(framework.Make<CZMeshSurface>());
        {
            CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
            mesh->InsertVertices(4, 0);
            // Vertices 1, 2 and 3 go to (1, 0, 0), (0, 1, 0) and (0, 0, 1); vertex 0 stays as
            // InsertVertices made it.
            for (int i = 0; i < 3; i++)
                mesh->SetVertexPosition(i + 1, {float(i == 0), float(i == 1), float(i == 2)});
            // A closed tetrahedron: each edge belongs to two triangles that run along it in
            // opposite directions, such as 0 to 2 in the first and 2 to 0 in the last, so all
            // faces wind the same way round.
            const int corners[][3] = {{0, 2, 1}, {0, 1, 3}, {1, 2, 3}, {0, 3, 2}};
            mesh->BeginTopology(4);
            for (const auto& triangle : corners) mesh->AddTriangle(triangle, false);
            mesh->EndTopology();
        }
        auto* material = framework.Make<CZMaterial>();
        material->SetTransmission(0.5f);
        framework.AddPropertyToWorld(material, 0);
        entities.push_back(material);
        CZCompositeObject* group = world;
        // Each group becomes the parent of the next, so they nest three deep below the world.
        // After the loop, group is the innermost one, which then gets the transparency and the
        // marked object.
        for (int i = 0; i < 3; i++) {
            auto* inner = AddObject(framework.Make<CZCompositeObject>(), group);
            inner->SetKSAndGeom(inner->GetKS(), Add(framework.Make<CZCompositeGeom>()));
            group = inner;
            for (int j = 0; j < 2; j++) {
                auto* shape = AddObject(framework.Make<CZShape>(), group);
                shape->SetGeometry(mesh);
                shape->SetMaterial(material);
            }
            MakeMacroObject(group);
        }
        // Objects inside the group inherit this value, which gives the comparison of inherited
        // transparency after reading something to find.
        ZSetObjectTransparency(group, 0.25f);
        AddObject(framework.Make<CZSpotLight>(), world)->SetRadius(5);
        AddObject(framework.Make<CZPointLight>(), world)->SetIntensity(2);
        AddObject(framework.Make<CZDirectionalLight>(), world);
        auto* picture = AddObject(framework.Make<CZImageObject>(), world);
        // Anchoring makes the screen position read-only, which the parameter table expects for id
        // 30500002.
        picture->SetParamBool(kZParamImageWorldAnchored, true);
        picture->SetImage(Add(framework.Make<CZImage>()));
        auto* marked = AddObject(framework.Make<CZNullObject>(), group);
        marked->SetName("marked");
        marked->SetParamFloat(marked->AddCustomParam("Weight", kZParamTypeFloat), 0, 2);
        MakeMacroObject(marked);
        marked->GetMacroObjectInfo()->AddSnapDefinition(true);
        selection = framework.Make<CZSelectionInfo>();
        AddObject(selection, world);
    }

private:
    // Registers a data map with the world and lists it, then returns it with its own type so that
    // calls can be nested.
    template <class T>
    T* Add(T* entity) {
        framework.AddDataMapToWorld(entity, 0);
        entities.push_back(entity);
        return entity;
    }
    // Gives the object a state of its own, registers both and hangs the object below the group.
    // The state is listed just before its object.
    template <class T>
    T* AddObject(T* object, CZCompositeObject* group) {
        auto* state = framework.Make<CZFullKS>();
        // The growing list makes each position different: the first group gets (4, 1, 2), as the
        // world, its state, the mesh and the material come before it. Mixed-up states would
        // therefore show in the stored bytes.
        state->SetPosition({float(entities.size()), 1, 2});
        framework.AddPropertyToWorld(state, 0);
        entities.push_back(state);
        object->SetKS(state);
        framework.AddObjectToWorld(object, 0);
        entities.push_back(object);
        group->AddChild(object);
        return object;
    }
    // The object must become a macro object first, because its info is used right afterwards. The
    // info is an entity with a record of its own, so it is listed too.
    void MakeMacroObject(CZObject* object) {
        object->SetMacroObject(true);
        object->GetMacroObjectInfo()->SetFlag(kZMOSelectable, true);
        entities.push_back(object->GetMacroObjectInfo());
    }
};

// Writes the data of all entities, then their references.
void Write(Scene* scene, MemoryOStream* out) {
    const CZStreamVersion version{6, 1, 0, 32};
    out->SetStreamVersion(&version);
    // All addresses are handed out before the first chunk is written, because a record may refer
    // to an entity further down the list.
    for (size_t i = 0; i < scene->entities.size(); i++)
        scene->framework.AssignAddress(scene->entities[i], int(i));
    // Two passes allow references in both directions: when the second one is read, all entities
    // already exist.
    for (int pass : {1, 2}) {
        out->SetPass(pass);
        // On failure ASSERT_EQ leaves just this function, which has to return void for it; the
        // type id in the message shows whose chunk failed.
        for (CZEntity* entity : scene->entities)
            ASSERT_EQ(entity->WriteChunk(*out), kZDone) << entity->GetTypeId();
    }
}

// Makes an empty entity for a record. Objects, states and macro object infos are created from the
// tag in the stream; the world, materials, images and geometry are chosen by the type of the
// original. Read has already compared the tag with the original's, so a damaged tag never gets
// here.
CZEntity* CreateLike(const CZEntity* original, int tag, CZFrameworkStub* framework) {
    if (original->GetTypeId() == kZClassWorld) return framework->Make<CZWorld>();
    if (original->IsObject()) {
        CZObject* object = nullptr;
        framework->CreateObjectFromTag(tag, &object);
        return object;
    }
    switch (original->GetTypeId()) {
        case kZClassMaterial:
            return framework->Make<CZMaterial>();
        case kZClassImage:
            return framework->Make<CZImage>();
        case kZClassMeshSurface:
            return framework->Make<CZMeshSurface>();
        case kZClassCompositeGeom:
            return framework->Make<CZCompositeGeom>();
        default:
            break;
    }
    CZProperty* property = nullptr;
    framework->CreatePropertyFromTag(tag, &property);
    return property;
}

// Reads a scene written by Write. Stops at the first invalid record, and returns false.
bool Read(CZIStream& in, const Scene& original, Scene* copy) {
    for (int pass : {1, 2}) {
        in.SetPass(pass);
        for (size_t i = 0; i < original.entities.size(); i++) {
            int tag = 0;
            in.ReadUShortToInt(&tag);
            // The original tells which record comes next, so a wrong tag ends the reading before
            // anything is created for it. In the first pass, copy then holds just the entities up
            // to that point.
            if (tag != original.entities[i]->GetChunkBeginTag()) return false;
            if (pass == 1) {
                copy->entities.push_back(CreateLike(original.entities[i], tag, &copy->framework));
                // The new entity gets the address that Write gave its original, so the references
                // of the second pass find the same partners. One entity is pushed per index, which
                // makes entities[i] the new one.
                copy->framework.AssignAddress(copy->entities[i], int(i));
            }
            if (copy->entities[i]->ReadChunk(in) != kZDone) return false;
        }
    }
    return true;
}

}  // namespace

// Pages and stored scenes contain these ids, so their meaning must never change. That is why the test has the
// numbers themselves, not the constants of the code.
TEST(Scene, AnswersEveryParameter) {
    constexpr int kNone = kZParamTypeNone, kBool = kZParamTypeBool, kFloat = kZParamTypeFloat,
                  kLong = kZParamTypeLong, kVct2 = kZParamTypeVct2, kVct3 = kZParamTypeVct3,
                  kOri = kZParamTypeOri, kColor = kZParamTypeColor, kText = kZParamTypeString;
    // A row covers all ids from firstId to lastId, both included: the first one stands for four
    // colours of a material that can be animated but not set. Ids between the rows, such as
    // 20001008, aren't checked.
    struct {
        int classId, firstId, lastId, type;
        bool settable, animatable;
    } const cases[] = {
        {kZClassMaterial, 20001000, 20001003, kColor, false, true},
        {kZClassMaterial, 20001004, 20001004, kFloat, false, true},
        {kZClassMaterial, 20001005, 20001005, kColor, true, true},
        {kZClassMaterial, 20001006, 20001007, kFloat, true, true},
        {kZClassMaterial, 20001009, 20001009, kLong, true, true},
        {kZClassMaterial, 20001010, 20001010, kBool, true, true},
        {kZClassMaterial, 20001011, 20001011, kFloat, true, true},
        {kZClassMaterial, 20001012, 20001012, kColor, true, true},
        {kZClassMaterial, 20001013, 20001014, kFloat, true, true},
        {kZClassMaterial, 20001015, 20001017, kBool, true, true},
        {kZClassMaterial, 20001018, 20001018, kFloat, true, true},
        {kZClassMaterial, 20001019, 20001019, kBool, true, true},
        {kZClassMaterial, 20001020, 20001021, kFloat, false, true},
        {kZClassMaterial, 20001022, 20001022, kBool, false, true},
        {kZClassMaterial, 20001023, 20001023, kFloat, true, true},
        {kZClassMaterial, 20001024, 20001024, kBool, true, true},
        {kZClassMaterial, 20001025, 20001025, kColor, true, true},
        {kZClassMaterial, 20001026, 20001026, kLong, true, true},
        {kZClassMaterial, 20001027, 20001027, kFloat, true, true},
        {kZClassMaterial, 20001028, 20001028, kLong, true, true},
        {kZClassMaterial, 20001029, 20001029, kBool, true, true},
        {kZClassMaterial, 20001030, 20001031, kFloat, true, true},
        {kZClassMaterial, 20001032, 20001032, kBool, true, true},
        {kZClassMaterial, 20001033, 20001033, kLong, true, true},
        {kZClassMaterial, 20001034, 20001034, kFloat, true, true},
        {kZClassMaterial, 20001035, 20001035, kBool, true, true},
        {kZClassMaterial, 20001036, 20001036, kFloat, true, true},
        {kZClassMaterial, 20001037, 20001037, kVct3, true, true},
        {kZClassMaterial, 20001038, 20001039, kFloat, true, true},
        {kZClassMaterial, 20001500, 20001500, kBool, true, true},
        {kZClassMaterial, 20001501, 20001501, kLong, true, true},
        {kZClassMaterial, 20001502, 20001504, kBool, true, true},
        {kZClassMaterial, 20001505, 20001505, kVct2, true, true},
        {kZClassMaterial, 20001506, 20001506, kFloat, true, true},
        {kZClassMaterial, 20001507, 20001507, kVct2, true, true},
        {kZClassMaterial, 20001508, 20001509, kBool, true, true},
        {kZClassMaterial, 20001510, 20001511, kLong, true, true},
        {kZClassFullKS, 20002000, 20002000, kVct3, true, true},
        {kZClassFullKS, 20002001, 20002003, kFloat, true, true},
        {kZClassFullKS, 20002004, 20002004, kOri, true, true},
        {kZClassFullKS, 20002005, 20002005, kVct3, true, true},
        {kZClassFullKS, 20002006, 20002008, kFloat, true, true},
        {kZClassFullKS, 20002009, 20002009, kOri, true, true},
        {kZClassMacroObjectInfo, 20003000, 20003000, kText, true, true},
        {kZClassMacroObjectInfo, 20003001, 20003001, kBool, true, true},
        {kZClassMacroObjectInfo, 20003002, 20003002, kBool, false, false},
        {kZClassMacroObjectInfo, 20003003, 20003004, kText, true, true},
        {kZClassMacroObjectInfo, 20003005, 20003005, kBool, true, true},
        {kZClassMacroObjectInfo, 20003007, 20003007, kLong, false, false},
        {kZClassMacroObjectInfo, 20003008, 20003008, kBool, false, false},
        {kZClassCompositeObject, 30000016, 30000016, kFloat, true, true},
        {kZClassCompositeObject, 30002004, 30002004, kBool, true, false},
        {kZClassCompositeObject, 30002005, 30002005, kLong, true, false},
        {kZClassCompositeObject, 30002006, 30002006, kNone, true, true},
        {kZClassCompositeObject, 30002007, 30002008, kLong, false, false},
        {kZClassWorld, 30003001, 30003002, kLong, false, true},
        {kZClassWorld, 30003003, 30003003, kFloat, false, true},
        {kZClassWorld, 30003004, 30003004, kFloat, true, true},
        {kZClassWorld, 30003005, 30003005, kFloat, false, true},
        {kZClassWorld, 30003006, 30003007, kFloat, true, true},
        {kZClassWorld, 30003009, 30003009, kLong, true, true},
        {kZClassWorld, 30003010, 30003010, kFloat, true, true},
        {kZClassWorld, 30003101, 30003102, kLong, true, true},
        {kZClassWorld, 30003103, 30003105, kBool, true, true},
        {kZClassWorld, 30003106, 30003109, kLong, true, true},
        {kZClassWorld, 30003110, 30003110, kFloat, true, true},
        {kZClassWorld, 30003111, 30003112, kBool, true, true},
        {kZClassWorld, 30003113, 30003114, kFloat, true, true},
        {kZClassWorld, 30003115, 30003117, kBool, true, true},
        {kZClassWorld, 30003201, 30003201, kBool, true, true},
        {kZClassWorld, 30003202, 30003203, kLong, true, true},
        {kZClassWorld, 30003204, 30003206, kFloat, true, true},
        {kZClassWorld, 30003301, 30003301, kBool, true, true},
        {kZClassWorld, 30003302, 30003302, kLong, true, true},
        {kZClassWorld, 30003303, 30003304, kBool, true, true},
        {kZClassWorld, 30003305, 30003305, kLong, true, true},
        {kZClassWorld, 30003306, 30003306, kFloat, true, true},
        {kZClassWorld, 30003307, 30003308, kLong, true, true},
        {kZClassWorld, 30003309, 30003309, kFloat, true, true},
        {kZClassWorld, 30003310, 30003310, kLong, true, true},
        {kZClassWorld, 30003311, 30003311, kBool, true, true},
        {kZClassWorld, 30003312, 30003312, kLong, true, true},
        {kZClassWorld, 30003313, 30003314, kFloat, true, true},
        {kZClassWorld, 30003315, 30003315, kBool, true, true},
        {kZClassWorld, 30003401, 30003401, kLong, true, true},
        {kZClassWorld, 30003402, 30003407, kFloat, true, true},
        {kZClassWorld, 30003408, 30003408, kBool, true, true},
        {kZClassWorld, 30003409, 30003410, kFloat, true, true},
        {kZClassWorld, 30003501, 30003501, kBool, true, true},
        {kZClassWorld, 30003502, 30003502, kColor, true, true},
        {kZClassWorld, 30003503, 30003506, kFloat, true, true},
        {kZClassWorld, 30003507, 30003508, kColor, true, true},
        {kZClassWorld, 30003509, 30003509, kFloat, true, true},
        {kZClassWorld, 30003510, 30003510, kColor, true, true},
        {kZClassSelectionInfo, 30004000, 30004000, kLong, false, false},
        {kZClassSelectionInfo, 30004001, 30004003, kText, false, false},
        {kZClassSelectionInfo, 30004100, 30004101, kBool, true, true},
        {kZClassSelectionInfo, 30004200, 30004201, kText, false, false},
        {kZClassSelectionInfo, 30004202, 30004202, kColor, true, true},
        {kZClassSpotLight, 30100000, 30100000, kBool, true, true},
        {kZClassSpotLight, 30100002, 30100004, kColor, true, true},
        {kZClassSpotLight, 30100005, 30100007, kFloat, true, true},
        {kZClassSpotLight, 30101003, 30101003, kLong, true, true},
        {kZClassSpotLight, 30101004, 30101005, kFloat, true, true},
        {kZClassSpotLight, 30102000, 30102002, kFloat, true, true},
        {kZClassSpotLight, 30102011, 30102011, kFloat, true, true},
        {kZClassCamera, 30200000, 30200001, kBool, true, true},
        {kZClassCamera, 30200002, 30200006, kFloat, true, true},
        {kZClassCamera, 30200007, 30200007, kColor, true, true},
        {kZClassCamera, 30200008, 30200008, kBool, true, true},
        {kZClassCamera, 30200009, 30200010, kLong, true, true},
        {kZClassCamera, 30200011, 30200011, kFloat, true, true},
        {kZClassCamera, 30200012, 30200012, kBool, true, true},
        {kZClassCamera, 30200013, 30200013, kLong, true, true},
        {kZClassCamera, 30200014, 30200014, kFloat, false, false},
        {kZClassCamera, 30200015, 30200016, kBool, true, true},
        {kZClassCamera, 30200017, 30200017, kVct2, true, true},
        {kZClassCamera, 30200018, 30200018, kBool, true, true},
        {kZClassImageObject, 30500000, 30500000, kBool, true, true},
        {kZClassImageObject, 30500001, 30500001, kFloat, true, true},
        {kZClassImageObject, 30500002, 30500002, kVct2, false,
         false},  // read-only for a picture anchored in the world
        {kZClassImageObject, 30500003, 30500004, kLong, true, true},
        {kZClassImageObject, 30500005, 30500005, kFloat, false, false},
        {kZClassImageObject, 30500006, 30500006, kBool, true, true},
    };
    Scene scene;
    scene.Build();
    // Build makes no camera, so one is listed here for the rows that need it.
    scene.entities.push_back(scene.framework.Make<CZCamera>());
    for (const auto& test : cases) {
        // Take the last settable entity of the class: the poses of the world and the selection can't be
        // changed.
        const CZEntity* entity = nullptr;
        // The question about the pose is put to all classes, so a material or a light must answer
        // true as well, or the assertion below stops the test.
        for (const CZEntity* candidate : scene.entities)
            if (candidate->GetTypeId() == test.classId && candidate->IsParamSettable(kZParamKSPosition))
                entity = candidate;
        ASSERT_NE(entity, nullptr);
        for (int id = test.firstId; id <= test.lastId; id++) {
            EXPECT_EQ(entity->GetParamType(id), test.type) << id;
            EXPECT_EQ(entity->IsParamSettable(id), test.settable) << id;
            EXPECT_EQ(entity->IsParamAnimatable(id), test.animatable) << id;
        }
    }
}

// Operations that run in every frame must not allocate memory.
TEST(Scene, RunsWithoutAllocations) {
    Scene scene;
    scene.Build();
    auto* shape = scene.framework.Make<CZShape>();
    auto* state = scene.framework.Make<CZFullKS>();
    auto* camera = scene.framework.Make<CZCamera>();
    camera->SetKS(scene.framework.Make<CZFullKS>());
    CZWorld* world = scene.framework.GetWorld();
    for (CZEntity* entity : scene.entities)
        if (entity->GetTypeId() == kZClassMeshSurface)
            shape->SetKSAndGeometry(state, static_cast<CZGeometry*>(entity));
    world->AddChild(shape);
    // Called once before the counting starts, so that work done on first use isn't charged to the
    // frames.
    shape->GetBoundingSphere();

    AllocationCounter counter;
    for (int i = 0; i < 10; i++) {
        // The state moves from round to round, so the matrices, the world centre and the bounding
        // sphere can't just be repeated from the round before.
        CZVector3 value{float(i), 0, 0};
        state->SetParamVct3(kZParamKSPosition, 0, value);
        state->SetParamFloat(kZParamKSPositionZ, 0, float(i));
        state->GetParamVct3(kZParamKSPosition, 0, &value);
        state->UpdateMatrices();
        shape->SetParamFloat(kZParamObjectTransparency, 0, float(i) / 10);
        shape->GetParamVct3(kZParamObjectWorldCenter, 0, &value);
        shape->GetBoundingSphere();
        shape->GetDistanceToCamera(camera);
        world->GetParamLong(30003101, 0);
        CZBox3D box;
        for (int j = 0; j < world->GetChildCount(); j++) world->GetChildAt(j)->GetLocalBBox(kZBoxAll, &box);
    }
    EXPECT_EQ(counter.GetCount(), 0);
}

TEST(Scene, ComesBackAsItWasStored) {
    // Build isn't called on the copy, so whatever it holds has come through the stream.
    Scene scene, copy;
    scene.Build();
    MemoryOStream first, second;
    Write(&scene, &first);

    CZIMemoryStream in;
    first.OpenInput(&in);
    ASSERT_TRUE(Read(in, scene, &copy));
    EXPECT_TRUE(in.IsAtEnd());
    // Writing the copy again and comparing the bytes covers all stored values without naming them.
    // This works because both scenes list their entities in the same order and so hand out the
    // same addresses.
    Write(&copy, &second);
    EXPECT_EQ(first.GetHex(), second.GetHex());

    // Inherited transparency is updated once the whole world has been read.
    auto* world = static_cast<CZWorld*>(copy.entities[0]);
    world->ClearInheritedTransparency();
    EXPECT_EQ(world->CountDescendants(), scene.framework.GetWorld()->CountDescendants());
    for (size_t i = 0; i < scene.entities.size(); i++) {
        // The same index means the same entity in both lists. States, meshes and materials aren't
        // objects, so they must not reach the casts below.
        if (!scene.entities[i]->IsObject()) continue;
        EXPECT_EQ(static_cast<CZObject*>(copy.entities[i])->GetInheritedTransparency(),
                  static_cast<CZObject*>(scene.entities[i])->GetInheritedTransparency());
    }
}

TEST(Scene, SurvivesDamagedStreams) {
    Scene scene;
    scene.Build();
    MemoryOStream out;
    Write(&scene, &out);
    FuzzRecord(out.GetBytes(), [&](const uint8_t* bytes, size_t size) {
        CZIMemoryStream in;
        in.SetView(bytes, int64_t(size));
        const CZStreamVersion version{6, 1, 0, 32};
        in.SetStreamVersion(&version);
        // Each attempt gets a fresh copy, so the remains of one failed read can't influence the
        // next.
        Scene copy;
        // The result is ignored, as false is a normal outcome for damaged data. What counts is
        // that neither this call nor the walk over the objects below crashes, even if reading
        // stopped before the pass with the references.
        Read(in, scene, &copy);
        for (CZEntity* entity : copy.entities)
            if (entity->IsObject()) static_cast<CZObject*>(entity)->GetBoundingSphere();
    });
}

TEST(Scene, SurvivesDeletionInAnyOrder) {
    // The fixed seed makes std::mt19937 produce the same numbers in each run, so a failing round
    // can be repeated.
    std::mt19937 random(11);
    for (int round = 0; round < 1000; round++) {
        Scene scene;
        scene.Build();
        CZFrameworkStub& framework = scene.framework;
        auto* updater = framework.Make<CZSelectionBBoxUpdater>();
        updater->SetSelectionInfo(scene.selection);
        std::vector<CZEntityAddr> references(scene.entities.size());  // the last one refers to the selection
        for (size_t i = 0; i < references.size(); i++) {
            // A CZEntityAddr doesn't keep its entity alive: after a deletion GetEntity returns
            // null, which the loop below uses to skip what is gone.
            references[i].Set(scene.entities[i], int(random() % 3), 0);
            auto* follower = framework.Make<Follower>();
            const auto pick = [&] {
                return static_cast<CZIOEntity*>(scene.entities[random() % references.size()]);
            };
            // Both ends are drawn at random, so an entity may have several followers or none, and
            // a follower may read and drive the same entity. C++ leaves open which pick runs
            // first, so the roles may swap between compilers.
            follower->Link(pick(), pick());
            if (random() % 3 == 0 && scene.entities[i]->IsObject())
                scene.selection->Select(static_cast<CZObject*>(scene.entities[i]));
        }

        // Delete entities in random order. Shared ones are only deleted when no object uses them any more.
        while (framework.GetWorld()->GetObjects().GetCount() > 0) {
            // An entry may be picked again after its entity has gone. The loop still ends, because
            // an object below the world counts 0 owners and is deleted once it is picked.
            const CZEntityAddr& picked = references[random() % references.size()];
            CZEntity* entity = picked.GetEntity();
            // The world itself stays, since the loop condition and the checks at the end ask for
            // it.
            if (!entity || entity->IsKindOf(kZClassWorld)) continue;
            // The mesh, for example, is shared by six shapes and is passed over until the last of
            // them has been deleted.
            const int owners = entity->IsProperty()  ? static_cast<CZProperty*>(entity)->GetOwnerCount()
                               : entity->IsDataMap() ? static_cast<CZDataMap*>(entity)->GetOwnerCount()
                                                     : 0;
            if (owners > 0) continue;
            framework.Delete(entity);
            ASSERT_EQ(picked.GetEntity(), nullptr);
            // Now and then the updater runs on a selection whose objects may just have been
            // deleted, but not once the selection itself, the last entry, is gone.
            if (random() % 4 == 0 && references.back().GetEntity()) updater->Update();
        }
        CZWorld* world = framework.GetWorld();
        EXPECT_EQ(world->GetChildCount(), 0);
        EXPECT_EQ(world->GetMacroObjects().GetCount(), 0);
        // States, materials and data maps may be left over, as the loop stops with the last
        // object. For them and for the world, the one address still counted is the reference held
        // here; a higher count would mean that something deleted hasn't let go of its own.
        for (const CZEntityAddr& reference : references) {
            if (!reference.GetEntity()) continue;
            EXPECT_EQ(reference.GetEntity()->GetAddressCount(), 1);
        }
    }
}

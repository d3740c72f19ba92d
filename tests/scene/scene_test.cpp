// Whole scenes: what is stored comes back, and whatever is deleted leaves nothing behind.

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "animation/full_ks.h"
#include "core/param_value.h"
#include "core/status.h"
#include "geometry/composite_geometry.h"
#include "geometry/mesh_surface.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/image_object.h"
#include "scene/lights.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/selection_bbox_updater.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"

namespace {

// Reads one entity and drives another; lets go of either when it is told to.
class Follower : public CZProcessor {
public:
    CZIOEntity* source = nullptr;
    CZIOEntity* target = nullptr;

    void Link(CZIOEntity* from, CZIOEntity* to) {
        (source = from)->AddInputUser(this);
        (target = to)->AddDriver(this);
    }
    int GetTypeId() const override { return kZClassProcessor; }
    void Reset() override {
        if (source) source->RemoveInputUser(this);
        if (target) target->RemoveDriver(this);
        CZProcessor::Reset();
    }
    bool DependsOnParam(CZEntity* entity, int paramId) const override { return false; }
    void UnlinkInput(CZEntity* entity, int paramId) override { source = nullptr; }
    int Update() override { return kZDone; }
};

// A world with three groups in one another, shapes that share a mesh, lights, a picture and macro objects.
class Scene {
public:
    CZFrameworkStub framework;
    CZSelectionInfo* selection = nullptr;
    std::vector<CZEntity*> entities;

    void Build() {
        framework.AddWorld();
        CZWorld* world = framework.GetWorld();
        entities = {world, world->GetKS()};
        auto* mesh = Add(framework.Make<CZMeshSurface>());
        {
            CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
            mesh->InsertVertices(4, 0);
            for (int i = 0; i < 3; i++)
                mesh->SetVertexPosition(i + 1, {float(i == 0), float(i == 1), float(i == 2)});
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
        ZSetObjectTransparency(group, 0.25f);
        AddObject(framework.Make<CZSpotLight>(), world)->SetRadius(5);
        AddObject(framework.Make<CZPointLight>(), world)->SetIntensity(2);
        AddObject(framework.Make<CZDirectionalLight>(), world);
        auto* picture = AddObject(framework.Make<CZImageObject>(), world);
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
    template <class T>
    T* Add(T* entity) {
        framework.AddDataMapToWorld(entity, 0);
        entities.push_back(entity);
        return entity;
    }
    template <class T>
    T* AddObject(T* object, CZCompositeObject* group) {
        auto* state = framework.Make<CZFullKS>();
        state->SetPosition({float(entities.size()), 1, 2});
        framework.AddPropertyToWorld(state, 0);
        entities.push_back(state);
        object->SetKS(state);
        framework.AddObjectToWorld(object, 0);
        entities.push_back(object);
        group->AddChild(object);
        return object;
    }
    void MakeMacroObject(CZObject* object) {
        object->SetMacroObject(true);
        object->GetMacroObjectInfo()->SetFlag(kZMOSelectable, true);
        entities.push_back(object->GetMacroObjectInfo());
    }
};

// Each entity's own data, then each one's references.
void Write(Scene* scene, MemoryOStream* out) {
    const CZStreamVersion version{6, 1, 0, 32};
    out->SetStreamVersion(&version);
    for (size_t i = 0; i < scene->entities.size(); i++)
        scene->framework.AssignAddress(scene->entities[i], int(i));
    for (int pass : {1, 2}) {
        out->SetPass(pass);
        for (CZEntity* entity : scene->entities)
            ASSERT_EQ(entity->WriteChunk(*out), kZDone) << entity->GetTypeId();
    }
}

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

}  // namespace

TEST(Scene, ComesBackAsItWasStored) {
    Scene scene, copy;
    scene.Build();
    MemoryOStream first, second;
    Write(&scene, &first);

    CZIMemoryStream in;
    first.OpenInput(&in);
    for (int pass : {1, 2}) {
        in.SetPass(pass);
        for (size_t i = 0; i < scene.entities.size(); i++) {
            int tag = 0;
            in.ReadUShortToInt(&tag);
            ASSERT_EQ(tag, scene.entities[i]->GetChunkBeginTag());
            if (pass == 1) {
                copy.entities.push_back(CreateLike(scene.entities[i], tag, &copy.framework));
                ASSERT_NE(copy.entities[i], nullptr);
                copy.framework.AssignAddress(copy.entities[i], int(i));
            }
            ASSERT_EQ(copy.entities[i]->ReadChunk(in), kZDone) << scene.entities[i]->GetTypeId();
        }
    }
    EXPECT_TRUE(in.IsAtEnd());
    Write(&copy, &second);
    EXPECT_EQ(first.GetHex(), second.GetHex());

    // Groups know their vertices, and transparency is in force, once the whole world has been read.
    auto* world = static_cast<CZWorld*>(copy.entities[0]);
    world->ClearInheritedTransparency();
    EXPECT_EQ(world->CountDescendants(), scene.framework.GetWorld()->CountDescendants());
    for (size_t i = 0; i < scene.entities.size(); i++) {
        if (!scene.entities[i]->IsObject()) continue;
        EXPECT_EQ(static_cast<CZObject*>(copy.entities[i])->GetInheritedTransparency(),
                  static_cast<CZObject*>(scene.entities[i])->GetInheritedTransparency());
    }
}

TEST(Scene, SurvivesDeletionInAnyOrder) {
    std::mt19937 random(11);
    for (int round = 0; round < 1000; round++) {
        Scene scene;
        scene.Build();
        CZFrameworkStub& framework = scene.framework;
        auto* updater = framework.Make<CZSelectionBBoxUpdater>();
        updater->SetSelectionInfo(scene.selection);
        std::vector<CZEntityAddr> references(scene.entities.size());  // the last one to the selection
        for (size_t i = 0; i < references.size(); i++) {
            references[i].Set(scene.entities[i], int(random() % 3), 0);
            auto* follower = framework.Make<Follower>();
            const auto pick = [&] {
                return static_cast<CZIOEntity*>(scene.entities[random() % references.size()]);
            };
            follower->Link(pick(), pick());
            if (random() % 3 == 0 && scene.entities[i]->IsObject())
                scene.selection->Select(static_cast<CZObject*>(scene.entities[i]));
        }

        // What objects share goes when no object uses it any more.
        while (framework.GetWorld()->GetObjects().GetCount() > 0) {
            const CZEntityAddr& picked = references[random() % references.size()];
            CZEntity* entity = picked.GetEntity();
            if (!entity || entity->IsKindOf(kZClassWorld)) continue;
            const int owners = entity->IsProperty()  ? static_cast<CZProperty*>(entity)->GetOwnerCount()
                               : entity->IsDataMap() ? static_cast<CZDataMap*>(entity)->GetOwnerCount()
                                                     : 0;
            if (owners > 0) continue;
            framework.Delete(entity);
            ASSERT_EQ(picked.GetEntity(), nullptr);
            if (random() % 4 == 0 && references.back().GetEntity()) updater->Update();
        }
        CZWorld* world = framework.GetWorld();
        EXPECT_EQ(world->GetChildCount(), 0);
        EXPECT_EQ(world->GetMacroObjects().GetCount(), 0);
        for (const CZEntityAddr& reference : references) {
            if (!reference.GetEntity()) continue;
            EXPECT_EQ(reference.GetEntity()->GetAddressCount(), 1);
        }
    }
}

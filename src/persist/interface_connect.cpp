// Connecting loaded objects to objects of the scene, which they replace or join.
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "animation/curve_cns.h"
#include "entity/download_request.h"
#include "entity/load_host.h"
#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "persist/interface_persister.h"
#include "scene/constraint.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"

namespace {
// Calls visit once for an object and each one below it, even if it can be reached in several ways.
template <class Visit>
void ForTree(CZObject* root, const Visit& visit) {
    std::vector<CZObject*> pending = {root};
    std::unordered_set<CZObject*> seen = {root};
    while (!pending.empty()) {
        CZObject* object = pending.back();
        pending.pop_back();
        visit(object);
        if (!object->IsCompositeObject()) continue;
        for (CZObject* child : static_cast<CZCompositeObject*>(object)->GetChildren())
            if (seen.insert(child).second) pending.push_back(child);
    }
}

// The material that represents an object: a shape's own, or that of the first shape in a group.
CZMaterial* FindMaterial(CZObject* object) {
    if (object->IsCompositeObject()) {
        auto* composite = static_cast<CZCompositeObject*>(object);
        object = composite->GetChildCount() > 0 ? composite->GetChildAt(0) : nullptr;
    }
    return object && object->IsShape() ? object->GetMaterial() : nullptr;
}

// Gives the material to every shape that has none.
void ApplyMaterial(CZObject* root, CZMaterial* material) {
    ForTree(root, [material](CZObject* object) {
        if (!object->IsShape() || object->GetMaterial()) return;
        auto* shape = static_cast<CZShape*>(object);
        shape->SetMaterial(material);

        // Its mesh needs texture coordinates only if the material has a picture.
        CZGeometry* geometry = shape->GetGeometry();
        auto* mesh = ZCastTo<CZMeshSurface>(geometry);
        if (!mesh) return;
        if (!material->GetImageMap())
            mesh->SetUVMode(kZUVNone);
        else if (mesh->GetUVMode() == kZUVNone)
            mesh->SetUVMode(kZUVPerVertex);
    });
}

// Whether the constraint places a group's children along a curve: it then includes new children
// automatically.
bool PlacesChildren(const CZConstraint* constraint) {
    const auto* curve = ZCastTo<CZCurveCns>(constraint);
    return curve && curve->IsMultiObject();
}

// Copies the pose constraints of one object to another.
void CopyPoseConstraints(const CZObject* from, const CZObject* to) {
    if (!from->GetKS() || !to->GetKS()) return;

    // Copies are registered at once, so list the constraints before copying the first.
    std::vector<CZConstraint*> constraints;
    for (CZProcessor* mixer : from->GetKS()->GetDrivers()) {
        if (mixer->GetTypeId() != kZClassPoseMixer) continue;
        for (CZProcessor* processor : mixer->GetDrivers())
            if (processor->IsConstraint()) constraints.push_back(static_cast<CZConstraint*>(processor));
    }
    for (CZConstraint* constraint : constraints) {
        if (PlacesChildren(constraint)) continue;
        CZConstraint* copy = constraint->CloneFor(to->GetKS());
        if (!copy || !constraint->IsSticky()) continue;
        // The new object can be pulled off like the old one.
        copy->SetSticky(true);
        copy->SetHoldDistances(constraint->GetFirstHoldDistance(), constraint->GetSecondHoldDistance());
    }
}

// Puts "_" in front of the names, as the older objects keep theirs.
void PrefixNames(CZObject* root) {
    ForTree(root, [](CZObject* object) {
        if (object->IsNamed()) object->SetName(("_" + std::string(object->GetName())).c_str());
    });
}
}  // namespace

void CZInterfacePersister::ConnectByName(CZWorld* world, int oldObjectCount) {
    const CZObjectPtrFArray& objects = world->GetObjects();
    std::unordered_map<std::string_view, CZObject*> existing;
    for (int i = 0; i < oldObjectCount; ++i)
        if (objects[i]->IsNamed()) existing.emplace(objects[i]->GetName(), objects[i]);

    for (int i = oldObjectCount; i < objects.GetCount(); ++i) {
        CZObject* object = objects[i];
        if (object->GetParentCount() != 1 || !object->GetParent()->IsWorld() || !object->IsNamed()) continue;
        const auto match = existing.find(object->GetName());
        if (match == existing.end()) continue;

        // The new object gets the pose, the parent and the constraints of the old one, which stays in the
        // scene.
        CZObject* old = match->second;
        if (object->GetKS() && old->GetKS()) object->GetKS()->CopyPose(*old->GetKS());
        CZCompositeObject* parent = old->GetParent();
        if (parent && !parent->IsWorld()) {
            parent->AddChild(object);
            m_framework->RetargetKSAnimDrivers(object, parent);
        }
        CopyPoseConstraints(old, object);
        PrefixNames(object);
    }
}

void CZInterfacePersister::AttachRootFor(IZDownloadRequester* requester, CZObject* root) {
    // Notify the requester first: attaching may delete it with the target. The requester may delete the root.
    CZEntityAddr target;
    const CZEntityAddr arrived(root);
    requester->GetAttachTarget(&target);
    requester->OnAttached(root);

    CZEntity* entity = target.GetEntity();
    target.Detach();
    if (arrived.GetEntity() && entity && entity->IsObject() && !static_cast<CZObject*>(entity)->IsWorld())
        AttachRoot(static_cast<CZObject*>(entity), root);
}

void CZInterfacePersister::AttachRoot(CZObject* target, CZObject* root) {
    // Move the root, with everything below it, to the target's pose.
    if (target->GetKS() && root->GetKS()) {
        CZMatrix4 move = target->GetKS()->GetMatrix();
        move.Multiply(root->GetKS()->GetInverseMatrix());
        const CZVector3 mirrored = ZMultiplyEach(root->GetKS()->GetScale(), target->GetKS()->GetScale());
        std::unordered_set<CZFullKS*> moved;  // objects can share a state
        ForTree(root, [&](CZObject* object) {
            CZFullKS* state = object->GetKS();
            if (state && moved.insert(state).second) state->PreMultiplyByMatrix(move, &mirrored);
        });
        root->GetLocalBBoxRef();
    }

    CZCompositeObject* parent = target->GetParent();
    if (parent && !parent->IsWorld()) {
        parent->AddChild(root);
        m_framework->RetargetKSAnimDrivers(root, parent);
    }

    CZMaterial* material = FindMaterial(target);
    if (material && !material->IsDefaultMaterial()) ApplyMaterial(root, material);
    CopyPoseConstraints(target, root);
    m_framework->DeleteObject(target, true);
}

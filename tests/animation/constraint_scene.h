// Boxes, groups and curves in a real framework, for tests of constraints.
#pragma once

#include <vector>

#include "geometry/mesh_primitives.h"
#include "modelling/subdiv_curve.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/group_cns.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/test_framework.h"

class ConstraintScene {
public:
    // Starts the clock, so that every tick updates the scene.
    ConstraintScene() {
        framework->CreateWorld();
        framework->StartClock();
    }

    TestFramework framework;

    template <class T = CZCompositeObject>
    T* Add(const CZVector3& position, CZCompositeObject* group = nullptr) {
        T* object = framework.Add<T>();
        object->GetKS()->SetPosition(position);
        (group ? group : framework->GetCurrentWorld())->AddChild(object);
        return object;
    }

    CZShape* AddShape(CZGeometry* geometry, const CZVector3& position, CZCompositeObject* group = nullptr) {
        CZShape* shape = Add<CZShape>(position, group);
        shape->SetGeometry(geometry);
        return shape;
    }

    // Adds a box whose origin is in its centre.
    CZShape* AddBox(const CZVector3& size, const CZVector3& position, CZCompositeObject* group = nullptr) {
        auto* mesh = framework.Add<CZMeshSurface>();
        {
            CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
            mesh->InsertVertices(8, 0);
            const CZBox3D box(size * -0.5f, size * 0.5f);
            for (int i = 0; i < 8; i++) mesh->SetVertexPosition(i, box.GetCorner(i));
        }
        return AddShape(mesh, position, group);
    }

    // Makes the geometry wait for its vertices, as if a stream were still bringing them.
    void AwaitContent(CZGeometry* geometry) {
        framework.page.downloading = true;
        geometry->SetStreamMode(kZUpdateStreamMode, true);
        geometry->SetLoaded(false);
    }

    // Adds a group with a box that follows it.
    CZCompositeObject* AddGroupWithBox(const CZVector3& size, const CZVector3& position,
                                       CZCompositeObject* parent = nullptr) {
        auto* group = Add(position, parent);
        group->SetKSAndGeom(group->GetKS(), framework.Add<CZCompositeGeom>());
        CZShape* box = AddBox(size, position, group);
        auto* tie = static_cast<CZGroupCns*>(framework->CreateProcessor(kZClassGroupCns));
        tie->Attach(group->GetKS(), GetMixer(box, kZMixerPriorityGroup), true);
        framework->AddProcessor(tie, true);
        return group;
    }

    CZShape* AddCurve(const std::vector<CZVector3>& points, bool closed, const CZVector3& position = {}) {
        auto* curve = framework.Add<CZSubdivCurve>();
        for (const CZVector3& point : points) curve->AppendControlPoint(point);
        curve->SetParamBool(kZParamCurveClosed, closed);
        return AddShape(curve, position);
    }

    CZPoseMixer* GetMixer(CZObject* object, int priority = kZMixerPriorityNormal) {
        return framework->GetPoseMixer(object->GetKS(), priority, true);
    }

    // Constrains an object to a target, which is an object or its kinematic state.
    template <class T, class TTarget>
    T* Constrain(CZObject* object, TTarget* target, int priority = kZMixerPriorityNormal) {
        auto* constraint = static_cast<T*>(framework->CreateProcessor(T().GetTypeId()));
        constraint->Attach(object->GetKS(), target, GetMixer(object, priority));
        framework->AddProcessor(constraint, true);
        return constraint;
    }

    void Tick(int count = 1) {
        for (int i = 0; i < count; i++) framework.Tick(0.04f);
    }
};

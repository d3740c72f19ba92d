#include "animation/bounding_cns.h"

#include <gtest/gtest.h>

#include "animation/constraint_scene.h"
#include "animation/ks_edit_driver.h"
#include "animation/rigid_body_simulator.h"
#include "core/plane_and_lines.h"
#include "core/status.h"
#include "entity/camera_options.h"
#include "framework/processor_graph.h"
#include "framework/update_scheduler.h"
#include "support/near.h"
#include "support/recording_port.h"

namespace {

class BoundingCns : public testing::Test, public ConstraintScene {
protected:
    CZShape* m_target = AddBox({8, 6, 4}, {1, 0, 0});
    CZShape* m_box = AddBox({2, 2, 2}, {0, 0, 0});
};

}  // namespace

TEST_F(BoundingCns, KeepsToTheBox) {
    auto* constraint = Constrain<CZBoundingBoxCns>(m_box, m_target->GetKS(), kZMixerPriorityBounds);
    struct Case {
        bool inside, useShape;
        CZVector3 from, to;
    };
    for (const Case& c : {
             Case{false, false, {9, 0, 0}, {9, 0, 0}},
             Case{false, false, {4, 0, 0}, {5, 0, 0}},
             Case{false, true, {5.5f, 0, 0}, {6, 0, 0}},
             Case{false, true, {0, 0, -2.5f}, {0, 0, -3}},
             Case{true, false, {2, 1, 1}, {2, 1, 1}},
             Case{true, false, {9, -8, 1}, {5, -3, 1}},
         }) {
        constraint->SetParamBool(kZParamBoxCnsInside, c.inside);
        constraint->SetParamBool(kZParamBoxCnsUseShape, c.useShape);
        m_box->GetKS()->SetPosition(c.from);
        EXPECT_EQ(constraint->Update(), c.from.Equals(c.to) ? kZNothingToDo : kZDone);
        Tick(2);
        EXPECT_TRUE(Near(m_box->GetKS()->GetPosition(), c.to, 1e-4f));
    }

    // Inside the box, useShape keeps the bounding sphere of the object within the walls.
    constraint->SetParamBool(kZParamBoxCnsUseShape, true);
    m_box->GetKS()->SetPosition({9, 0, 0});
    Tick(2);
    EXPECT_NEAR(m_box->GetBoundingSphere()->centre.x + m_box->GetBoundingSphere()->radius, 5, 1e-4f);
}

TEST_F(BoundingCns, HoldsStillWhatPressesAgainstTheWall) {
    Constrain<CZBoundingBoxCns>(m_box, m_target->GetKS(), kZMixerPriorityBounds)
        ->SetParamBool(kZParamBoxCnsInside, true);
    Tick(2);
    CZVector3 atWall;
    for (int i = 0; i < 6; i++) {
        m_box->GetKS()->SetPosition({float(9 + i), 0, 0});
        Tick();
        if (i == 0) atWall = m_box->GetKS()->GetPosition();
        EXPECT_TRUE(Near(m_box->GetKS()->GetPosition(), atWall, 1e-4f)) << i;
    }
}

// It slides on along the wall, up to the corner.
TEST_F(BoundingCns, KeepsInsideWhatIsThrown) {
    auto* constraint = Constrain<CZBoundingBoxCns>(m_box, m_target->GetKS(), kZMixerPriorityBounds);
    constraint->SetParamBool(kZParamBoxCnsInside, true);
    constraint->SetParamBool(kZParamBoxCnsUseShape, false);
    auto* body = static_cast<CZRigidBodySimulator*>(framework->CreateProcessor(kZClassRigidBodySimulator));
    body->Attach(m_box);
    framework->AddProcessor(body, true);
    m_box->GetKS()->SetPosition({0, 0, 0});
    m_box->GetKS()->GetLinearMotion()->first = {50, 10, 0};
    for (const CZVector3& place : {CZVector3(4, 0.8f, 0), {5, 1.6f, 0}, {5, 2.4f, 0}, {5, 3, 0}}) {
        Tick(2);
        EXPECT_TRUE(Near(m_box->GetKS()->GetPosition(), place, 1e-4f));
    }

    // Far from the origin, too, what slides on the floor comes to rest before it reaches the wall.
    for (CZShape* shape : {m_target, m_box}) shape->GetKS()->SetPosition({3000, 0, 0});
    m_box->GetKS()->GetLinearMotion()->first = {0.5f, 0, 0};
    body->SetGravity({0, 0, -9.81f});
    body->SetLinearDamping(0.99f);
    Tick(400);
    EXPECT_LT(m_box->GetKS()->GetPosition().x, 3002);
}

TEST_F(BoundingCns, KeepsToTheSphere) {
    auto* constraint = Constrain<CZBoundingSphereCns>(m_box, m_target->GetKS(), kZMixerPriorityBounds);
    const CZBoundingSphere volume = *m_target->GetBoundingSphere();
    for (bool inside : {false, true}) {
        for (bool useShape : {false, true}) {
            constraint->SetParamBool(kZParamSphereCnsInside, inside);
            constraint->SetParamBool(kZParamSphereCnsUseShape, useShape);

            // On the wrong side, the object moves straight to the border. On the right side, it isn't moved.
            m_box->GetKS()->SetPosition(inside ? CZVector3(20, 5, 0) : CZVector3(3, 1, 0));
            EXPECT_EQ(constraint->Update(), kZDone);
            Tick(2);
            const CZBoundingSphere own = *m_box->GetBoundingSphere();
            const CZVector3 middle = useShape ? own.centre : m_box->GetKS()->GetPosition();
            const float radius = useShape ? (inside ? -own.radius : own.radius) : 0;
            EXPECT_NEAR((middle - volume.centre).Length(), volume.radius + radius, 0.001f);
            m_box->GetKS()->SetPosition(inside ? CZVector3(1, 1, 0) : CZVector3(20, 5, 0));
            EXPECT_EQ(constraint->Update(), kZNothingToDo);
        }
    }

    // Exactly in the centre, no direction is the shortest, so the object moves along x.
    constraint->SetParamBool(kZParamSphereCnsInside, false);
    constraint->SetParamBool(kZParamSphereCnsUseShape, false);
    m_box->GetKS()->SetPosition(volume.centre);
    Tick(2);
    EXPECT_TRUE(Near(m_box->GetKS()->GetPosition(), volume.centre + CZVector3(volume.radius, 0, 0)));
}

// The sizes of the volumes are unknown until the meshes have been loaded.
TEST_F(BoundingCns, WaitsForTheMeshes) {
    Constrain<CZBoundingBoxCns>(m_box, m_target->GetKS(), kZMixerPriorityBounds)
        ->SetParamBool(kZParamBoxCnsInside, true);
    AwaitContent(m_target->GetGeometry());
    m_box->GetKS()->SetPosition({9, 0, 0});
    Tick(2);
    EXPECT_TRUE(Near(m_box->GetKS()->GetPosition(), {9, 0, 0}));
    m_target->GetGeometry()->MarkLoaded();
    m_box->GetKS()->SetPosition({8, 0, 0});
    Tick(2);
    EXPECT_LT(m_box->GetKS()->GetPosition().x, 5);

    // If the target waits for further content later, the constraint stays in effect.
    AwaitContent(m_target->GetGeometry());
    m_box->GetKS()->SetPosition({9, 0, 0});
    Tick(2);
    EXPECT_LT(m_box->GetKS()->GetPosition().x, 5);
}

TEST_F(BoundingCns, WaitsForNoMeshThatDoesNotCount) {
    auto* constraint = Constrain<CZBoundingBoxCns>(m_box, m_target->GetKS(), kZMixerPriorityBounds);
    constraint->SetParamBool(kZParamBoxCnsInside, true);
    constraint->SetParamBool(kZParamBoxCnsUseShape, false);
    AwaitContent(m_box->GetGeometry());
    m_box->GetKS()->SetPosition({9, 0, 0});
    Tick(2);
    EXPECT_TRUE(Near(m_box->GetKS()->GetPosition(), {5, 0, 0}));
}

// After a download has failed, a room keeps objects inside with the walls that it has.
TEST_F(BoundingCns, WaitsForNothingThatNeverComes) {
    CZCompositeObject* room = AddGroupWithBox({8, 8, 8}, {50, 0, 0});
    AwaitContent(AddBox({1, 1, 1}, {50, 0, 0}, room)->GetGeometry());
    Constrain<CZBoundingBoxCns>(m_box, room->GetKS(), kZMixerPriorityBounds)
        ->SetParamBool(kZParamBoxCnsInside, true);
    m_box->GetKS()->SetPosition({70, 0, 0});
    Tick(2);
    EXPECT_TRUE(Near(m_box->GetKS()->GetPosition(), {70, 0, 0}));
    framework.page.downloading = false;
    m_box->GetKS()->SetPosition({71, 0, 0});
    Tick(2);
    EXPECT_LT(m_box->GetKS()->GetPosition().x, 54);
}

// The parts of a group follow it only after its constraints have run, so the constraint must account for
// their coming positions.
TEST_F(BoundingCns, MeasuresAGroupWhereItIsGoing) {
    CZCompositeObject* group = AddGroupWithBox({2, 2, 2}, {-20, 0, 0});
    CZFullKS* state = group->GetKS();
    auto* sphere = Constrain<CZBoundingSphereCns>(group, m_target->GetKS(), kZMixerPriorityBounds);
    Tick(2);
    state->SetPosition({-3, 0, 0});
    Tick();
    EXPECT_NEAR(state->GetPosition().x,
                1 - m_target->GetBoundingSphere()->radius - group->GetBoundingSphere()->radius, 0.05f);
    framework->DeactivateProcessor(sphere);

    // While the constraint is inactive, the parts follow the group as usual.
    auto* box = Constrain<CZBoundingBoxCns>(group, m_target->GetKS(), kZMixerPriorityBounds);
    state->SetPosition({-20, 0, 0});
    Tick(2);
    framework->DeactivateProcessor(box);
    state->SetPosition({-10, 0, 0});
    Tick(2);
    framework->ActivateProcessor(box);
    Tick(2);
    EXPECT_TRUE(Near(state->GetPosition(), {-10, 0, 0}));

    // A simulation that moves the group, too, doesn't send it farther than to the wall, even in small steps.
    auto* body = static_cast<CZRigidBodySimulator*>(framework->CreateProcessor(kZClassRigidBodySimulator));
    body->Attach(group);
    framework->AddProcessor(body, true);
    box->SetParamBool(kZParamBoxCnsInside, true);
    framework->GetUpdateScheduler()->GetGraph()->MarkSubStepNodes();
    state->GetLinearMotion()->first = {-20, 0, 0};
    Tick(2);
    EXPECT_NEAR(group->GetBoundingSphere()->centre.x - group->GetBoundingSphere()->radius, -3, 1e-4f);
}

// Whatever keeps it out of one side of the gap would send it back to the other one.
TEST_F(BoundingCns, AnObjectRestsInAGapThatIsTooNarrow) {
    CZShape *opposite = AddBox({8, 6, 4}, {11.5f, 0, 0}), *room = AddBox({20, 20, 20}, {-4, 0, 0});
    for (const bool isAtWall : {false, true}) {
        for (CZObject* object : {static_cast<CZObject*>(AddBox({3, 2, 2}, {20, 0, 0})),
                                 static_cast<CZObject*>(AddGroupWithBox({3, 2, 2}, {20, 0, 0}))}) {
            Constrain<CZBoundingBoxCns>(object, m_target->GetKS(), kZMixerPriorityBounds);
            auto* other = Constrain<CZBoundingBoxCns>(object, (isAtWall ? room : opposite)->GetKS(),
                                                      kZMixerPriorityBounds);
            other->SetParamBool(kZParamBoxCnsInside, isAtWall);
            other->SetParamBool(kZParamBoxCnsUseShape, !isAtWall);
            Tick(2);
            object->GetKS()->SetPosition({6, 0, 0});
            Tick(3);
            const int changeCount = object->GetKS()->GetChangeCount();
            Tick(5);
            EXPECT_EQ(object->GetKS()->GetChangeCount(), changeCount);
            EXPECT_NEAR(object->GetKS()->GetPosition().x, isAtWall ? 6 : 6.5f, 1e-4f);
        }
    }
}

TEST_F(BoundingCns, AnObjectRestsBetweenThreeObstacles) {
    for (const float x : {1.0f, 0.8f, 10.599f})
        Constrain<CZBoundingBoxCns>(m_box, AddBox({8, 6, 4}, {x, 0, 0})->GetKS(), kZMixerPriorityBounds);
    Tick(2);
    m_box->GetKS()->SetPosition({5.4f, 0, 0});
    Tick(20);
    const int changeCount = m_box->GetKS()->GetChangeCount();
    Tick(5);
    EXPECT_EQ(m_box->GetKS()->GetChangeCount(), changeCount);
}

// The second box would send the first one back, but makes room itself. So does a group of which a part is in
// the way.
TEST_F(BoundingCns, AWagonPushesARowOfBoxes) {
    CZShape *wagon = AddBox({2, 2, 2}, {-20, 0, 0}), *first = AddBox({2, 2, 2}, {-17, 0, 0}),
            *second = AddBox({2, 2, 2}, {-15, 0, 0});
    Constrain<CZBoundingBoxCns>(first, wagon->GetKS(), kZMixerPriorityBounds);
    Constrain<CZBoundingBoxCns>(first, second->GetKS(), kZMixerPriorityBounds);
    Constrain<CZBoundingBoxCns>(second, first->GetKS(), kZMixerPriorityBounds);
    CZCompositeObject* last = AddGroupWithBox({2, 2, 2}, {-13, 0, 0});
    Constrain<CZBoundingBoxCns>(second, last->GetChildren().GetAt(0)->GetKS(), kZMixerPriorityBounds);
    Constrain<CZBoundingBoxCns>(last, second->GetKS(), kZMixerPriorityBounds);
    Tick(2);
    for (int i = 1; i <= 20; i++) {
        wagon->GetKS()->SetPosition({-20 + 0.2f * float(i), 0, 0});
        Tick();
    }
    Tick(2);
    EXPECT_TRUE(Near(first->GetKS()->GetPosition(), {-14, 0, 0}, 1e-4f));
    EXPECT_TRUE(Near(second->GetKS()->GetPosition(), {-12, 0, 0}, 1e-4f));
    EXPECT_TRUE(Near(last->GetKS()->GetPosition(), {-10, 0, 0}, 1e-4f));
}

TEST_F(BoundingCns, LeavesItsObjectInTheGroup) {
    CZCompositeObject* group = Add({0, 0, 0});
    for (CZShape* part : {m_target, m_box}) {
        group->AddChild(part);
        TieToGroup(framework, part->GetKS(), group->GetKS());
    }
    Constrain<CZBoundingBoxCns>(m_box, m_target->GetKS(), kZMixerPriorityBounds);
    Tick(2);
    const CZVector3 place = m_box->GetKS()->GetPosition();
    group->GetKS()->SetPosition({50, 0, 0});
    Tick(2);
    EXPECT_TRUE(Near(m_box->GetKS()->GetPosition(), place + CZVector3(50, 0, 0)));
}

// A page can place an object first and make room for it then.
TEST_F(BoundingCns, AnObjectGoesToItsPlaceOnceItsBoundsAllowIt) {
    CZCompositeObject* group = Add({0, 0, 0});
    group->AddChild(m_box);
    TieToGroup(framework, m_box->GetKS(), group->GetKS());
    Constrain<CZBoundingBoxCns>(m_box, m_target->GetKS(), kZMixerPriorityBounds)
        ->SetParamBool(kZParamBoxCnsInside, true);
    auto* edit = static_cast<CZKSEditDriver*>(framework->CreateProcessor(kZClassKSEditDriver));
    edit->SetPosition(edit->AddTarget(GetMixer(m_box, kZMixerPriorityGroup)), {9, 0, 0});
    framework->AddProcessor(edit, true);
    Tick(2);
    EXPECT_LT(m_box->GetKS()->GetPosition().x, 5);
    m_target->GetKS()->SetScale({4, 4, 4});
    Tick(2);
    EXPECT_TRUE(Near(m_box->GetKS()->GetPosition(), {9, 0, 0}, 1e-4f));
}

// The gizmo shows both volumes at their places in the world, and an arrow from one to the other.
TEST_F(BoundingCns, DrawsWhatItGoesBy) {
    m_box->GetKS()->SetPosition({1, 10, 0});
    auto* constraint = Constrain<CZBoundingBoxCns>(m_box, m_target->GetKS(), kZMixerPriorityBounds);
    CZRecordingPort port;
    constraint->DrawGizmo({}, &port);
    CZBox3D all;
    for (const auto& primitive : port.primitives)
        for (const CZVector3& point : primitive.placed) all.Extend(point);
    EXPECT_TRUE(Near(all.min, {-3, -3, -2}, 0.1f));
    EXPECT_TRUE(Near(all.max, {5, 10 + std::sqrt(3.0f), 2}, 0.1f));
    const size_t withArrow = port.primitives.size();
    constraint->SetParamBool(kZParamBoxCnsInside, true);
    port.Forget();
    constraint->DrawGizmo({}, &port);
    EXPECT_LT(port.primitives.size(), withArrow);
}

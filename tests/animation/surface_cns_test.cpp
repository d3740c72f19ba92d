/*
 * Checks that a constraint puts a box on a surface, moves it there in steps and turns it along the
 * normal. The fixture builds a floor and a box above it, and the constraint between them acts
 * during ticks of the scene. Tests change its parameters or the pose of the box, let the scene
 * tick through Settle and compare where the box ends up. A surface without a usable place must
 * leave the object alone.
 */
#include "animation/surface_cns.h"

#include <gtest/gtest.h>

#include "animation/constraint_scene.h"
#include "core/param_value.h"
#include "support/near.h"

namespace {

class SurfaceCns : public testing::Test, public ConstraintScene {
protected:
    // A horizontal floor of 10 x 10 units at z = 1.
    CZShape* m_floor = AddShape(framework.Add<CZMeshGrid>(), {0, 0, 1});
    CZShape* m_box = AddBox({1, 1, 1}, {1, 2, 3});
    CZSurfaceCns* m_constraint = Constrain<CZSurfaceCns>(m_box, m_floor);

    // Pass 1 to see the effect of a single update.
    const CZVector3& Settle(int ticks = 2) {
        Tick(ticks);
        return m_box->GetKS()->GetPosition();
    }
};

}  // namespace

TEST_F(SurfaceCns, PutsAPointOnTheNearestPlaceOrOnTheOneThatIsSet) {
    EXPECT_TRUE(Near(Settle(), {1, 2, 1}));
    // The point is in the space of the box. When it lies on the floor at z = 1, the origin of the
    // box is 0.5 above, at 1.5.
    m_constraint->SetParamVct3(kZParamSurfaceCnsPoint, 0, {0, 0, -0.5f});
    EXPECT_TRUE(Near(Settle(), {1, 2, 1.5f}));

    // A location that is set applies to one update.
    CZVector3 location;
    m_constraint->GetParamVct3(kZParamSurfaceCnsLocation, 0, &location);
    m_constraint->SetParamBool(kZParamSurfaceCnsProject, false);
    m_box->GetKS()->SetPosition({-40, 0, 0});
    EXPECT_TRUE(Near(Settle(), {1, 2, 1.5f}));
    m_constraint->SetParamBool(kZParamSurfaceCnsProject, true);
    m_box->GetKS()->SetPosition({3, 3, 0});
    m_constraint->SetParamVct3(kZParamSurfaceCnsLocation, 0, location);
    EXPECT_TRUE(Near(Settle(1), {1, 2, 1.5f}));
    m_box->GetKS()->SetPosition({3, 3, 0});
    EXPECT_TRUE(Near(Settle(1), {3, 3, 1.5f}));
}

TEST_F(SurfaceCns, ComesNearerStepByStep) {
    // The box goes from z = 3 to 2.25 and then to 1.5. The 0.5 left is less than a step, and five
    // more ticks don't change it.
    m_constraint->SetParamFloat(kZParamSurfaceCnsStepLimit, 0, 0.75f);
    EXPECT_TRUE(Near(Settle(1), {1, 2, 2.25f}));
    EXPECT_TRUE(Near(Settle(1), {1, 2, 1.5f}));
    EXPECT_TRUE(Near(Settle(5), {1, 2, 1.5f}));
}

TEST_F(SurfaceCns, TurnsAnAxisAlongTheNormal) {
    const CZOrientation tilt = CZOrientation::FromAngles({0, 0.5f, 0});
    m_floor->GetKS()->SetOrientation(tilt);
    m_constraint->SetParamLong(kZParamSurfaceCnsAxisPreset, 0, 5);
    m_constraint->SetParamBool(kZParamSurfaceCnsAlign, true);
    Settle();
    CZVector3 normal;
    static_cast<CZSurface*>(m_floor->GetGeometry())->EvaluateNormal({0, 0, 0}, &normal);
    // Preset 5 stands for the negative z axis. The normal is given in the space of the floor, so
    // it must be tilted before the two are compared.
    EXPECT_TRUE(Near(-m_box->GetKS()->GetOrientation().GetZAxis(), tilt.Rotate(normal)));
}

// In streams, meshes can follow after the objects that use them.
TEST_F(SurfaceCns, WaitsForTheSurface) {
    // A mesh without content and a curve both offer no place to go to.
    CZShape* ball = AddBox({1, 1, 1}, {1, 2, 3});
    CZShape* later = AddShape(framework.Add<CZMeshSurface>(), {0, 0, 0});
    Constrain<CZSurfaceCns>(ball, later);
    CZShape* curve = AddCurve({{0, 0, 0}, {1, 0, 0}}, false);
    Constrain<CZSurfaceCns>(ball, curve);
    Tick(2);
    EXPECT_TRUE(Near(ball->GetKS()->GetPosition(), {1, 2, 3}));
}

/*
 * Checks a pose made of position, orientation and scale: how it counts changes, answers for its
 * parameters, carries geometry between frames, multiplies, turns about points and is stored.
 * Several checks are round trips, out with one method and back with its counterpart, so an error
 * in just one of the two shows. Place sets the starting poses, and ExpectNear compares with room
 * for rounding.
 */
#include "scene/full_ks.h"

#include <cmath>
#include <gtest/gtest.h>

#include "core/param_value.h"
#include "core/rt_ray.h"
#include "core/status.h"
#include "scene/null_object.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"

namespace {

void ExpectNear(const CZVector3& a, const CZVector3& b, float tolerance = 1e-5f) {
    EXPECT_NEAR(a.x, b.x, tolerance);
    EXPECT_NEAR(a.y, b.y, tolerance);
    EXPECT_NEAR(a.z, b.z, tolerance);
}

// Sets all three parts of the pose. The angles are in radians, and a negative scale factor mirrors
// its axis.
void Place(CZFullKS* state, const CZVector3& position, const CZVector3& angles, const CZVector3& scale) {
    state->SetPosition(position);
    state->SetOrientation(CZOrientation::FromAngles(angles));
    state->SetScale(scale);
}

// Refuses only to move, so the answers about position differ from those about orientation.
class FixedObject : public CZNullObject {
public:
    bool CanMove() const override { return false; }
};

}  // namespace

TEST(FullKS, CountsOnlyRealChanges) {
    CZFullKS state;
    // Factors closer to zero than 0.01 are pushed out to it with their sign kept, and zero becomes
    // +0.01. The identical second call meets the corrected value and so counts as no change.
    state.SetScale({0, -0.005f, 0.5f});
    EXPECT_TRUE(state.GetScale().Equals({0.01f, -0.01f, 0.5f}));
    EXPECT_EQ(state.GetScaleChangeCount(), 1);
    state.SetScale({0, -0.005f, 0.5f});
    state.SetPosition({0, 0, 0});
    state.SetOrientation(state.GetOrientation());
    EXPECT_EQ(state.GetChangeCount(), 1);
    state.SetParamFloat(kZParamKSPositionY, 0, 2);
    EXPECT_EQ(state.GetChangeCount(), 2);
    EXPECT_EQ(state.GetScaleChangeCount(), 1);

    CZKSSnapshot snapshot;
    snapshot.Capture(state);
    // An identical state gives false too, so false alone doesn't prove that something moved.
    EXPECT_FALSE(snapshot.IsNegligibleChange(state));
    state.SetPositionX(1e-7f);
    EXPECT_TRUE(snapshot.IsNegligibleChange(state));
    state.SetPositionX(1e-3f);
    EXPECT_FALSE(snapshot.IsNegligibleChange(state));

    // Far from the origin, as in a room measured in millimetres, larger changes are negligible.
    state.SetPositionX(3000);
    snapshot.Capture(state);
    // Floats near 3000 are about 0.00024 apart, so this step is only four of them. The same 0.001
    // counted as a real change near zero.
    state.SetPositionX(3000.001f);
    EXPECT_TRUE(snapshot.IsNegligibleChange(state));
    state.SetPositionX(3000.1f);
    EXPECT_FALSE(snapshot.IsNegligibleChange(state));
}

TEST(FullKS, KnowsWhichParametersOverlap) {
    struct {
        int a, b;
        bool match;
    } const cases[] = {
        {20002001, 20002002, false}, {20002001, 20002000, true}, {20002001, 20002011, true},
        {20002004, 20002011, false}, {20002004, 20002012, true}, {20002006, 20002005, true},
        {20002010, 20002005, false}, {20002010, 20002012, true}, {20002009, 20002004, false},
        {20002013, 20002000, false}, {20002013, 20002013, true}, {20002007, kZWholeEntity, true},
    };
    const CZFullKS state;
    for (const auto& test : cases) {
        // Overlap must not depend on the order of the two ids, so each pair is tried both ways.
        EXPECT_EQ(state.MatchParamId(test.a, test.b), test.match) << test.a << " " << test.b;
        EXPECT_EQ(state.MatchParamId(test.b, test.a), test.match) << test.b << " " << test.a;
    }
}

// With one object, the state passes the question on to it. With none or two, it answers by itself:
// settable, but not animatable.
TEST(FullKS, AsksItsOnlyObject) {
    CZFrameworkStub framework;
    auto* state = framework.Make<CZFullKS>();
    EXPECT_TRUE(state->IsParamSettable(kZParamKSPosition));
    EXPECT_FALSE(state->IsParamAnimatable(kZParamKSPosition));
    framework.Make<FixedObject>()->SetKS(state);
    EXPECT_FALSE(state->IsParamSettable(kZParamKSPosition));
    EXPECT_FALSE(state->IsParamAnimatable(kZParamKSPosition));
    EXPECT_TRUE(state->IsParamAnimatable(kZParamKSOrientation));
    framework.Make<CZNullObject>()->SetKS(state);
    EXPECT_TRUE(state->IsParamSettable(kZParamKSPosition));
    EXPECT_FALSE(state->IsParamAnimatable(kZParamKSOrientation));
}

TEST(FullKS, CarriesPointsVectorsAndNormals) {
    CZFullKS a, b;
    Place(&a, {1, 2, 3}, {0.3f, -0.4f, 1.2f}, {2, -0.5f, 3});
    Place(&b, {-4, 0, 1}, {1.1f, 0.2f, 0}, {1, 4, 1});
    const CZVector3 point{0.5f, -2, 1};
    CZVector3 out, back;
    a.TransformPoint(point, &out);
    a.InverseTransformPoint(out, &back);
    ExpectNear(back, point);
    a.TransformPointTo(point, &out, b);
    a.TransformPointFrom(out, b, &back);
    ExpectNear(back, point);

    // Normals stay perpendicular, in both directions.
    const CZVector3 vector{1, 2, 0}, normal{2, -1, 5};
    CZVector3 vectorOut, normalOut;
    // A normal must be divided by the scale where a vector is multiplied. Before the turn that
    // gives (1, 2, 5/3) and (2, -1, 0), whose product is 0; with both multiplied it would be 7.5.
    ZTransformVectorByKS(a, vector, &vectorOut);
    a.TransformNormal(normal, &normalOut);
    EXPECT_NEAR(vectorOut.Dot(normalOut), 0, 1e-4f);
    a.InverseTransformNormalInPlace(&normalOut);
    ExpectNear(normalOut, normal, 1e-4f);

    // A ray hits the same point at the same parameter in both frames.
    CZRTRay ray, local;
    ray.Aim({1, 1, 1}, {0, 0, 2});
    ray.farLimit = 9;
    a.RayToLocal(ray, &local);
    // The local direction isn't normalised, so parameter 3 means the same point in both frames,
    // with z = 1 + 3 * 2 = 7, and the far limit needs no conversion.
    CZVector3 hit = local.origin + local.direction * 3;
    a.TransformPointInPlace(&hit);
    ExpectNear(hit, {1, 1, 7}, 1e-4f);
    EXPECT_EQ(local.farLimit, 9);
}

// The product applies b first, then a. A single pose can hold it exactly here, because a mirrors
// along x and b turns about x, so the two don't disturb each other.
TEST(FullKS, MultipliesPoses) {
    CZFullKS a, b, product;
    Place(&a, {1, 2, 3}, {0, 0, 0.5f}, {-1, 1, 1});
    Place(&b, {0, 5, 0}, {0.7f, 0, 0}, {2, 2, 2});
    product.SetProduct(a, b);
    ExpectNear(product.GetScale(), {-2, 2, 2});
    CZVector3 point{1, 1, 1}, expected;
    b.TransformPoint(point, &expected);
    a.TransformPointInPlace(&expected);
    product.TransformPointInPlace(&point);
    ExpectNear(point, expected);

    product.MultiplyByInverse(b);
    ExpectNear(product.GetPosition(), a.GetPosition());
    ExpectNear(product.GetScale(), a.GetScale());

    const int count = product.GetChangeCount();
    product.PreMultiplyBy(CZFullKS());
    EXPECT_EQ(product.GetChangeCount(), count);
}

TEST(FullKS, TurnsAndScalesAboutPoints) {
    CZFullKS state;
    Place(&state, {3, 0, 0}, {0, 0, 0}, {2, 2, 2});
    const CZOrientation quarter = CZOrientation::FromAngles({0, 0, kZPi / 2});
    // From the centre, the position lies at (2, 0, 0). The quarter turn makes that (0, 2, 0), and
    // adding the centre gives (1, 2, 0).
    state.RotateAbout(quarter, {1, 0, 0});
    ExpectNear(state.GetPosition(), {1, 2, 0});

    // The point about which the object turns stays in its place.
    const CZVector3 corner{1, 1, 0};
    CZVector3 before, after;
    state.TransformPoint(corner, &before);
    state.RotateAboutLocalPoint(quarter, corner);
    state.TransformPoint(corner, &after);
    ExpectNear(after, before);

    // Drag the right side one unit to the right, while the left side is fixed.
    Place(&state, {0, 0, 0}, {0, 0, 0}, {1, 1, 1});
    // The arguments are the grabbed point, its target and the fixed point. The distance to the
    // fixed point grows from 2 to 3, hence the scale of 1.5, and the position moves by 0.5 to hold
    // the left side: 0.5 - 1.5 = -1.
    state.ScaleByDrag({1, 0, 0}, {2, 0, 0}, {-1, 0, 0});
    ExpectNear(state.GetScale(), {1.5f, 1, 1});
    ExpectNear(state.GetPosition(), {0.5f, 0, 0});
}

TEST(FullKS, StoresItsPoseAndMotion) {
    CZFullKS written, read;
    Place(&written, {1, 2, 3}, {0.5f, 0, 0}, {1, 1, 2});
    MemoryOStream out;
    ASSERT_EQ(written.WriteData(out), kZDone);
    // Floats have their low byte first, so 0000803f is 1. The orientation is stored as its three
    // angles, between position and scale.
    EXPECT_EQ(out.GetBytes(), BytesFromHex("00 0000803f0000004000004040 00 01 0000003f0000000000000000"
                                           "0000803f0000803f00000040"));

    written.CreateLinearMotion()->first = {1, 0, 0};
    written.CreateAngularMotion()->second = {0, 0, 4};
    MemoryOStream moving;
    ASSERT_EQ(written.WriteData(moving), kZDone);
    CZIMemoryStream in;
    moving.OpenInput(&in);
    const CZStreamVersion version{6, 1, 0, 32};
    in.SetStreamVersion(&version);
    ASSERT_EQ(read.ReadData(in), kZDone);
    EXPECT_TRUE(in.IsAtEnd());
    EXPECT_TRUE(read.GetOrientation().Equals(written.GetOrientation()));
    EXPECT_EQ(read.GetLinearVelocity().x, 1);
    EXPECT_EQ(read.GetAngularMotion()->second.z, 4);

    // A state from a truncated record is still usable.
    const std::string half = moving.GetBytes().substr(0, 30);
    // Even the record without motion takes 39 bytes, so 30 must end early. The read has to fail,
    // yet leave a scale that can still be inverted.
    in.SetView(half.data(), int64_t(half.size()));
    EXPECT_TRUE(ZFailed(read.ReadData(in)));
    EXPECT_GE(std::abs(read.GetScale().x), kZMinKSScale);
}

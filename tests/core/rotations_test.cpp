// Quaternions, rotation matrices, Euler angles and the orientation that holds all three.
#include <cmath>
#include <gtest/gtest.h>
#include <iterator>

#include "core/matrix3.h"
#include "core/orientation.h"
#include "core/quaternion.h"
#include "core/random.h"
#include "support/near.h"

namespace {

// The scalar comes first in a quaternion, so this is about (0.7071, 0, 0, 0.7071), the cosine and
// sine of half the angle. It takes +x to +y.
const CZQuat kQuarterZ = ZQuatFromAxisAngle(0, 0, 1, kZPi / 2);

}  // namespace

TEST(Quaternion, NormalizeGivesAUnitLength) {
    CZQuat zero(0, 0, 0, 0), nearlyUnit(1.000001f, 0, 0, 0), twice(0, 0, 2, 0);
    // A zero quaternion has no direction to keep, so it becomes the identity instead of being
    // divided by its length.
    ZQuatNormalize(&zero);
    ZQuatNormalize(&nearlyUnit);
    ZQuatNormalize(&twice);
    EXPECT_TRUE(ZQuatIsIdentity(zero));
    EXPECT_TRUE(ZQuatIsIdentity(nearlyUnit));
    EXPECT_TRUE(ZQuatEquals(twice, {0, 0, 1, 0}));
}

TEST(Quaternion, AProductTurnsByItsSecondFactorFirst) {
    CZQuat quarterX = ZQuatFromAxisAngle(1, 0, 0, kZPi / 2);
    // In the other order, +y would go to -x and stay there, so the check below can tell the two
    // apart.
    CZQuat product = ZQuatMultiply(kQuarterZ, quarterX);
    // The turn about X takes +y to +z, where the turn about Z leaves it.
    EXPECT_TRUE(Near(ZQuatRotateVectorTo(product, {0, 1, 0}), {0, 0, 1}));
    // The product times the inverse of its second factor leaves the first one.
    EXPECT_TRUE(Near(ZQuatMultiplyInverse(product, quarterX), kQuarterZ));
    // The vector counts as a quaternion with a scalar of 0, and multiplying it by the identity
    // only shows that form.
    EXPECT_TRUE(Near(ZQuatPureProduct({0, 0, 1}, {1, 0, 0, 0}), {0, 0, 0, 1}));
}

TEST(Quaternion, AxisAndAngleComeBack) {
    // The axis needn't have unit length, but an axis of zero gives the identity whatever the angle
    // is.
    EXPECT_TRUE(Near(ZQuatFromAxisAngle(0, 0, 2, kZPi), {0, 0, 0, 1}));
    EXPECT_TRUE(ZQuatIsIdentity(ZQuatFromAxisAngle(0, 0, 0, 1)));
    // The cosine is that of half the angle: pi / 4 for a quarter turn.
    EXPECT_TRUE(Near(ZQuatFromAxisAndCos(0, 0, 3, std::cos(kZPi / 4)), kQuarterZ));
    CZVector3 axis;
    float angle;
    ZQuatToAxisAngle(kQuarterZ, &axis, &angle);
    EXPECT_TRUE(Near(axis, {0, 0, 1}));
    EXPECT_NEAR(angle, kZPi / 2, 1e-6);
    // The identity turns about no axis in particular, which is reported as a zero axis.
    ZQuatToAxisAngle({}, &axis, &angle);
    EXPECT_TRUE(axis.IsZero());
}

TEST(Quaternion, PowersScaleTheAngle) {
    // The exponent multiplies the angle, so two quarter turns make a half turn, with a scalar of
    // cos(pi / 2) = 0.
    EXPECT_TRUE(Near(ZQuatPower(kQuarterZ, 2), {0, 0, 0, 1}));
    EXPECT_TRUE(Near(ZQuatPower(kQuarterZ, 0), {}));
    EXPECT_TRUE(Near(ZQuatExp(ZQuatLog(kQuarterZ)), kQuarterZ));
    EXPECT_TRUE(ZQuatEquals(ZQuatLog({}), {0, 0, 0, 0}));
    EXPECT_TRUE(ZQuatIsIdentity(ZQuatExp({0, 0, 0, 0})));
}

TEST(Quaternion, SlerpTakesTheAskedWay) {
    CZQuat identity, negated;
    // Negating all four components keeps the rotation but changes the way that an interpolation
    // takes to it. The last argument of ZQuatSlerp asks for the shorter way.
    ZQuatSetNegated(&negated, kQuarterZ);
    EXPECT_TRUE(Near(ZQuatSlerp(identity, kQuarterZ, 0, true), identity));
    EXPECT_TRUE(Near(ZQuatSlerp(identity, kQuarterZ, 1, true), kQuarterZ));
    EXPECT_TRUE(Near(ZQuatSlerp(identity, kQuarterZ, 0.5f, true), ZQuatFromAxisAngle(0, 0, 1, kZPi / 4)));
    // The negated quaternion is three quarters of a turn away, backwards, or a quarter on the shorter way.
    EXPECT_TRUE(Near(ZQuatSlerp(identity, negated, 0.5f, false), ZQuatFromAxisAngle(0, 0, 1, -kZPi * 3 / 4)));
    EXPECT_TRUE(Near(ZQuatSlerp(identity, negated, 0.5f, true), ZQuatFromAxisAngle(0, 0, 1, kZPi / 4)));
    // Once the sign is matched, both ends are the same and the angle between them is 0, which must
    // not end in a division by its sine.
    EXPECT_TRUE(Near(ZQuatSlerp(kQuarterZ, negated, 0.3f, true), kQuarterZ));
}

TEST(Quaternion, SquadPassesThroughItsEndsWhateverTheirSigns) {
    CZQuat p, q = kQuarterZ, a = ZQuatFromAxisAngle(1, 0, 0, 0.2f), b = ZQuatFromAxisAngle(0, 1, 0, 0.4f);
    CZQuat middle = ZQuatSquad(p, a, b, q, 0.5f);
    EXPECT_TRUE(Near(ZQuatSquad(p, a, b, q, 0), p));
    EXPECT_TRUE(Near(ZQuatSquad(p, a, b, q, 1), q));
    // The inner control quaternions describe the same rotations as before, so the curve must not
    // change when their signs do.
    ZQuatNegate(&a);
    ZQuatNegate(&b);
    EXPECT_TRUE(Near(ZQuatSquad(p, a, b, q, 0.5f), middle));
}

TEST(Quaternion, OrderCountsTheScalarBackwards) {
    // The larger scalar comes first, so 1 is less than 0.9 in this order. With equal scalars, the
    // next component decides in the usual direction.
    EXPECT_EQ(ZQuatCompare({1, 0, 0, 0}, {0.9f, 0.1f, 0, 0}), -1);
    EXPECT_EQ(ZQuatCompare({0.5f, 0.2f, 0, 0}, {0.5f, 0.1f, 0, 0}), 1);
    // If no component has the same sign in both, the magnitudes are compared.
    EXPECT_EQ(ZQuatCompare({-0.9f, 0, 0, 0}, {0.5f, 0, 0, 0}), -1);
    // Opposite quaternions are the same rotation and compare as equal.
    EXPECT_EQ(ZQuatCompare({1, 0, 0, 0}, {-1, 0, 0, 0}), 0);
}

TEST(Rotations, AllFormsDescribeTheSameTurn) {
    // Each component of the quaternion is the largest one in at least one of these cases.
    const CZVector3 cases[] = {{0.3f, 0.2f, 0.1f}, {3, 0.1f, 0.2f},   {0.1f, 1.4f, 3},
                               {0.1f, 0.2f, 3},    {-2, -1.2f, 2.5f}, {0, 3, 0}};
    for (const CZVector3& angles : cases) {
        SCOPED_TRACE(testing::Message() << angles.x << " " << angles.y << " " << angles.z);
        CZMatrix3 m = ZMatrix3FromEuler(angles);
        CZQuat q = ZQuatFromEuler(angles);
        EXPECT_TRUE(Near(ZMatrix3FromQuat(q), m, 1e-6f));
        EXPECT_TRUE(Near(ZMatrix3FromQuat(ZQuatFromMatrix3(m)), m, 1e-6f));
        // The angles passed in are also the reference for the result. Without it, {0, 3, 0} could
        // come back as (pi, pi - 3, pi), which is the same turn.
        CZVector3 again = angles;
        ZEulerFromMatrix3(m, &again);
        EXPECT_TRUE(Near(again, angles, 1e-5f));
        CZVector3 v;
        v.SetMatrix3Product(m, {1, 2, 3});
        EXPECT_TRUE(Near(ZQuatRotateVectorTo(q, {1, 2, 3}), v, 1e-5f));
        // The transpose of a rotation matrix is its inverse, so this undoes the product above.
        v.MultiplyByTransposedMatrix3(m);
        EXPECT_TRUE(Near(v, {1, 2, 3}, 1e-5f));
    }
}

TEST(Rotations, EulerAnglesStayNearTheirReference) {
    CZMatrix3 m = ZMatrix3FromEuler({0.3f, 0.2f, 0.1f});
    CZVector3 angles(-2.8f, 2.9f, -3.0f);
    ZEulerFromMatrix3(m, &angles);
    // Adding or subtracting pi for X and Z, and taking pi - y for Y, describes the same turn. Here
    // that gives about (-2.84, 2.94, -3.04), much closer to the reference than (0.3, 0.2, 0.1).
    EXPECT_TRUE(Near(angles, {0.3f - kZPi, kZPi - 0.2f, 0.1f - kZPi}));
}

TEST(Rotations, LookingStraightUpOrDownKeepsTheReferenceX) {
    for (float y : {kZPi / 2, -kZPi / 2}) {
        for (float x : {0.4f, kZPi / 2, kZPi / 2 - 1e-4f, -2.0f}) {
            // With Y at a right angle, X and Z turn about the same line, so the matrix only fixes
            // their combination. X is taken from the reference unchanged, and Z makes up for the
            // rest.
            CZMatrix3 m = ZMatrix3FromEuler({0.7f, y, -1.1f});
            CZVector3 angles(x, 0, 0);
            ZEulerFromMatrix3(m, &angles);
            EXPECT_EQ(angles.x, x);
            // The angles differ from those that made the matrix, so only the matrices can be
            // compared.
            EXPECT_TRUE(Near(ZMatrix3FromEuler(angles), m, 1e-5f)) << y << " " << x;
        }
    }
}

TEST(Rotations, NearlyStraightUpTheAnglesStillDescribeTheTurn) {
    // Near this direction, X and Z turn about almost the same axis, and rounding blurs the difference.
    for (float off : {0.0f, 1e-7f, 1e-6f, 1e-5f, 1e-4f, 1e-3f, 1e-2f}) {
        for (float x = -3; x < 3; x += 0.37f) {
            for (float side : {-1.0f, 1.0f}) {
                // The direction is approached from both sides, in steps from exactly vertical to
                // 0.01 radians off, so that the change between the special and the general case is
                // covered.
                CZQuat q = ZQuatFromEuler({x, side * (kZPi / 2 - off), 0.5f - x * x});
                CZVector3 angles;
                ZEulerFromQuat(q, &angles);
                ASSERT_TRUE(Near(ZMatrix3FromEuler(angles), ZMatrix3FromQuat(q), 1e-3f)) << off << " " << x;
            }
        }
    }
}

TEST(Orientation, ANewOneIsTheIdentityInEveryForm) {
    CZOrientation orientation;
    EXPECT_TRUE(orientation.IsIdentity());
    EXPECT_TRUE(orientation.GetAngles().IsZero());
    EXPECT_TRUE(ZQuatIsIdentity(orientation.GetQuat()));
    EXPECT_TRUE(orientation.GetMatrix().IsIdentity());
}

TEST(Orientation, SetAnglesComeBackUnchanged) {
    CZOrientation orientation = CZOrientation::FromAngles({0, 2, 0});
    // Computing the other forms must not write the angles back: 2 is beyond pi / 2, so angles
    // taken from a matrix alone could be different ones.
    orientation.UpdateQuat();
    orientation.UpdateMatrix();
    EXPECT_TRUE(orientation.GetAngles().Equals({0, 2, 0}));

    // Multiplying by an identity keeps the angles, too.
    orientation.MultiplyBy(CZOrientation());
    orientation.PreMultiplyBy(CZOrientation());
    EXPECT_FALSE(orientation.AreAnglesStale());

    // Stale angles are computed again as those nearest to the old ones, not as (pi, pi - 2, pi).
    orientation.MarkAnglesStale();
    EXPECT_TRUE(Near(orientation.GetAngles(), {0, 2, 0}));

    CZOrientation edited;
    edited.EditMatrix() = orientation.GetMatrix();
    // A new orientation holds the identity in its other forms. This call makes the edited matrix
    // the source for them, so it has to follow the edit.
    edited.MarkMatrixValid();
    EXPECT_TRUE(edited.IsNear(orientation, 1e-3f));
}

TEST(Orientation, StaleFormsLeaveTheAnglesAsTheSource) {
    CZOrientation stale = CZOrientation::FromAngles({0, 2, 0});
    // No other form has been computed yet, so the angles are all there is. Marking them stale must
    // not lose the rotation, neither here nor in a copy.
    stale.MarkAnglesStale();
    CZOrientation copy;
    copy.Set(stale);
    EXPECT_FALSE(stale.IsIdentity());
    EXPECT_TRUE(copy.Equals(CZOrientation::FromAngles({0, 2, 0})));
    EXPECT_TRUE(copy.GetAngles().Equals({0, 2, 0}));
}

TEST(Orientation, ProductsAndInversesAgree) {
    const CZOrientation a = CZOrientation::FromAngles({0.3f, -0.4f, 1.2f}),
                        b = CZOrientation::FromAngles({-1, 0.2f, 0.5f});
    const CZVector3 v(1, 2, 3);
    const CZOrientation product = a * b;
    CZOrientation result;
    // The product turns by b first and by a second, as with quaternions.
    EXPECT_TRUE(Near(product.Rotate(v), a.Rotate(b.Rotate(v))));

    // product * inverse(b) = a * b * inverse(b), which leaves a.
    result.SetRelative(product, b);
    EXPECT_TRUE(Near(result.Rotate(v), a.Rotate(v)));
    result.Set(b);
    // The same result from the other side: the old value b is inverted, then product is multiplied
    // from the left.
    result.InvertAndPreMultiply(product);
    EXPECT_TRUE(Near(result.Rotate(v), a.Rotate(v)));
    result.Set(a);
    result.MultiplyByInverse(a);
    EXPECT_TRUE(result.IsNearIdentity(1e-3f));

    // The inverse works with each form that an orientation can hold.
    CZOrientation matrixOnly, quatOnly;
    matrixOnly.SetMatrix(a.GetMatrix());
    ZSetOrientationFromQuat(&quatOnly, a.GetQuat());
    const CZOrientation* sources[] = {&a, &matrixOnly, &quatOnly};
    for (const CZOrientation* source : sources) {
        result.SetInverse(*source);
        EXPECT_TRUE(Near(result.Rotate(a.Rotate(v)), v));
        EXPECT_TRUE(Near(result.RotateVector(v), a.InverseRotate(v)));
    }
    // A point turned about itself stays where it is, whatever the rotation.
    EXPECT_TRUE(Near(a.RotateAbout({1, 0, 0}, {1, 0, 0}), {1, 0, 0}));
}

TEST(Orientation, TurnsOneDirectionOntoAnother) {
    // Lengths don't matter, only directions. Opposite vectors are the hard case: their cross
    // product is zero, so it can't supply the axis, and any perpendicular one will do.
    const CZVector3 pairs[][2] = {{{1, 0, 0}, {0, 5, 0}},    {{0.1f, 0.2f, 0.3f}, {0.1f, 0.2f, 0.3f}},
                                  {{0, 0, 1}, {0, 0, -1}},   {{0, 0, -2}, {0, 0, 1}},
                                  {{1, 2, 3}, {-1, -2, -3}}, {{3, -1, 2}, {-2, 4, 1}}};
    for (auto& pair : pairs) {
        CZVector3 from, to;
        from.SetNormalized(pair[0]);
        to.SetNormalized(pair[1]);
        EXPECT_TRUE(Near(CZOrientation::Between(pair[0], pair[1]).Rotate(from), to, 2e-4f));
    }
    // Equal directions must give exactly the identity, with no trace of rounding.
    EXPECT_TRUE(CZOrientation::Between({0.1f, 0.2f, 0.3f}, {0.1f, 0.2f, 0.3f}).IsIdentity());

    CZOrientation turned = CZOrientation::FromAngles({0.5f, 0.6f, 0.7f});
    // Axis 1 is Y, and the target is a direction of any length.
    turned.PointAxisAt(1, {0, 0, 3});
    EXPECT_TRUE(Near(turned.GetYAxis(), {0, 0, 1}, 1e-4f));
}

TEST(Orientation, InterpolationKeepsWholeTurns) {
    // Also for a tilted object, and when the rest is more than half a turn.
    for (const CZVector3& start : {CZVector3(), CZVector3(1, 0.5f, 2)}) {
        for (const float degrees : {360, 400, 600, 720, -600}) {
            for (int axis = 0; axis < 3; axis++) {
                SCOPED_TRACE(testing::Message() << degrees << " about axis " << axis);
                CZVector3 end = start, quarter = start;
                // Only one angle changes, so the motion is a turn about one fixed axis and a
                // quarter of it is easy to state. For 400 degrees that is 100, while the short way
                // of 40 degrees would give 10. 600 degrees leave a rest of 240, which must not
                // turn into -120.
                end[axis] += degrees * kZPi / 180;
                quarter[axis] += degrees * kZPi / 720;
                CZOrientation middle;
                middle.SetInterpolated(CZOrientation::FromAngles(start), CZOrientation::FromAngles(end),
                                       0.25f);
                EXPECT_TRUE(middle.IsNear(CZOrientation::FromAngles(quarter), 0.001f));
            }
        }
    }

    // Without a full turn, it takes the short way. Rotations that aren't given by angles have no full turns.
    CZOrientation middle;
    middle.SetInterpolated({}, CZOrientation::FromAngles({0, 0, 1.5f * kZPi}), 0.5f);
    // 270 degrees forwards are 90 backwards, and half of that is -pi / 4.
    EXPECT_TRUE(Near(middle.GetAngles(), {0, 0, -0.25f * kZPi}));
    const CZOrientation upsideDown = CZOrientation::FromAngles({kZPi, 0, 0});
    // This is nearly the same half turn about X with the opposite sign. The middle has to stay
    // there instead of passing through some other rotation.
    middle.SetInterpolated(upsideDown, CZOrientation::FromQuat({1e-7f, -1, 0, 0}), 0.5f);
    EXPECT_TRUE(middle.IsNear(upsideDown, 0.001f));
}

TEST(Orientation, NearCountsAlmostAFullTurn) {
    // The rest to a full turn is 0.1 degrees, about 0.0017 radians. The scalar of the quaternion
    // is close to -1 here, so its sign must not count.
    const CZOrientation almostFull = CZOrientation::FromAxisAngle({0, 0, 1}, 359.9f * kZPi / 180);
    EXPECT_TRUE(almostFull.IsNear(CZOrientation(), 0.01f));
    EXPECT_TRUE(almostFull.IsNearIdentity(0.01f));
    EXPECT_FALSE(almostFull.IsNear(CZOrientation::FromAngles({0, 0, 0.1f}), 0.01f));
}

TEST(Orientation, ComparesTheFormsThatBothHave) {
    CZOrientation angles = CZOrientation::FromAngles({0.1f, 0.2f, 0.3f}), matrixOnly;
    matrixOnly.SetMatrix(ZMatrix3FromQuat(angles.GetQuat()));
    // The quaternion is the one that matrixOnly itself returns, so both agree exactly, without the
    // rounding of another conversion.
    const CZOrientation quatOnly = CZOrientation::FromQuat(matrixOnly.GetQuat());
    EXPECT_TRUE(quatOnly.Equals(matrixOnly));
    EXPECT_FALSE(quatOnly.Equals(CZOrientation()));
}

TEST(Orientation, MaxAnglesMayBecomeTheIdentity) {
    CZOrientation a = CZOrientation::FromAngles({-1, 0, -2});
    // The larger angle is taken for each axis: max(-1, 0), max(0, -1) and max(-2, 0) are all 0.
    a.SetMaxAngles(CZOrientation::FromAngles({0, -1, 0}));
    EXPECT_TRUE(a.IsIdentity());
    EXPECT_FALSE(a.IsQuatStale() || a.AreAnglesStale());
}

TEST(Orientation, ThousandsOfSmallTurnsKeepItARotation) {
    CZOrientation orientation;
    CZRandom random;
    // Scales the 32 random bits to 0 to 1 and then to angles between -0.05 and 0.05.
    auto small = [&random] { return (random.NextU32() * 0x1p-32f - 0.5f) * 0.1f; };
    for (int i = 0; i < 10000; i++) {
        CZOrientation turn = CZOrientation::FromAngles({small(), small(), small()});
        orientation.PreMultiplyBy(turn);
        const CZQuat& q = orientation.GetQuat();
        ASSERT_NEAR(ZQuatDot(q, q), 1, 2e-5);
        // Asking for the angles after every turn makes each result the reference for the next, so
        // an error that builds up would show.
        CZVector3 previous = orientation.GetAngles();
        ASSERT_TRUE(Near(ZMatrix3FromEuler(previous), ZMatrix3FromQuat(q), 1e-3f)) << "after turn " << i;
    }
}

TEST(PosOri, TakesPointsToTheWorldAndBack) {
    CZPosOri pose;
    pose.position = {1, 2, 3};
    pose.orientation.SetEulerAngles(0, 0, kZPi / 2);
    // The point is turned first, to (0, 1, 0), and then moved by the position. The way back
    // subtracts the position before it turns.
    EXPECT_TRUE(Near(pose.LocalToWorld({1, 0, 0}), {1, 3, 3}));
    EXPECT_TRUE(Near(pose.WorldToLocal({1, 3, 3}), {1, 0, 0}));
    CZVector3 moved;
    moved.SetTransformedPoint(pose.GetMatrix(), {1, 0, 0});
    EXPECT_TRUE(Near(moved, {1, 3, 3}));
    pose.SetIdentity();
    EXPECT_TRUE(pose.position.IsZero() && pose.orientation.IsIdentity());
}

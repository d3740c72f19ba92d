/*
 * Checks the 4x4 matrix and the 2D texture transform by round trips and by sums that can be done
 * by hand. Placements are built from position, orientation and scale, taken apart again and
 * inverted. Other tests fix the order of the factors in a product and how each way of applying a
 * matrix to a vector reads its floats.
 */
#include "core/matrix4.h"

#include <cmath>
#include <gtest/gtest.h>

#include "core/orientation.h"
#include "core/texture_transform.h"
#include "support/near.h"

TEST(Matrix4, APlacementDecomposesIntoWhatItWasBuiltFrom) {
    const CZVector3 position(1, -2, 3), scale(-2, 0.5f, 3);
    const CZOrientation orientation = CZOrientation::FromAngles({0.3f, -0.7f, 2});
    CZMatrix4 m;
    m.SetTransform(position, orientation, scale);

    CZVector3 position2, scale2;
    CZOrientation orientation2;
    m.Decompose(&position2, &orientation2, &scale2, &scale);
    EXPECT_TRUE(Near(position2, position));
    EXPECT_TRUE(Near(scale2, scale));
    // The matrices are compared and not the quaternions, since q and -q are the same rotation.
    EXPECT_TRUE(Near(orientation2.GetMatrix(), orientation.GetMatrix()));

    // Without the original scale, which has the signs, the result is positive.
    m.Decompose(&position2, &orientation2, &scale2);
    EXPECT_TRUE(Near(scale2, {2, 0.5f, 3}));

    // The inverse can be built from the parts of the placement or from the matrix.
    CZMatrix4 inverse, general = m;
    inverse.SetInverseTransform(position, orientation, scale);
    general.Invert();
    EXPECT_TRUE(Near(general, inverse));
    CZVector3 p(0.4f, 5, -6);
    p.TransformPoint(m);
    p.TransformPoint(inverse);
    EXPECT_TRUE(Near(p, {0.4f, 5, -6}));

    CZVector3 direction(1, 2, 3);
    direction.TransformDirection(m);
    // A direction ignores the position, so the inverse of the 3x3 part is enough to bring it back.
    direction.MultiplyByMatrix3(m.GetInverse3x3());
    EXPECT_TRUE(Near(direction, {1, 2, 3}));
}

TEST(Matrix4, ACollapsedAxisKeepsSomeScale) {
    CZMatrix4 m;
    // The zero column has length 0. Decompose reports 0.01 for it, and the orientation must still
    // come out without NaN.
    m.SetColumn(0, {0, 0, 0});
    CZVector3 position, scale;
    CZOrientation orientation;
    m.Decompose(&position, &orientation, &scale);
    EXPECT_TRUE(Near(scale, {0.01f, 1, 1}));
    EXPECT_FALSE(std::isnan(orientation.GetQuat().w));
}

TEST(Matrix4, InvertsAnyTransform) {
    // Each group of four floats is a column, so the bottom row is (1 0 2 5). An inverse that
    // assumes (0 0 0 1) there would fail.
    CZMatrix4 m = {{2, 1, 0, 1, 0, 3, 1, 0, 1, 0, 4, 2, 1, 1, 0, 5}};
    CZMatrix4 inverse = m;
    inverse.Invert();
    inverse.Multiply(m);
    EXPECT_TRUE(Near(inverse, CZMatrix4()));
}

TEST(Matrix4, AProductAppliesItsFirstFactorFirst) {
    CZMatrix4 move, grow, both;
    move.SetColumn(3, {1, 0, 0});
    grow.SetTransform({}, CZOrientation(), {2, 2, 2});
    both.SetProduct(move, grow);
    CZVector3 origin;
    // The origin first moves to x = 1 and is then doubled to 2. In the opposite order it would end
    // at 1.
    origin.TransformPoint(both);
    EXPECT_TRUE(origin.Equals({2, 0, 0}));

    // PreMultiply applies the matrix itself first, and Multiply its argument.
    CZMatrix4 m = move;
    m.PreMultiply(grow);
    EXPECT_TRUE(m.Equals(both));
    m = grow;
    m.Multiply(move);
    EXPECT_TRUE(m.Equals(both));
}

TEST(Matrix4, EveryWayOfApplyingFloatsToAVector) {
    // The matrix m gets the rows (1 2 3 4), (5 6 7 8), (9 10 11 12) and (13 14 15 16).
    CZMatrix4 rows = {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}}, m;
    m.Transpose(rows);
    EXPECT_TRUE(m.EqualsTransposed(rows));
    // The column comes first: column 3 of row 0 holds the 4.
    EXPECT_EQ(m.GetElement(3, 0), 4);

    CZVector3 v;
    // The first row gives 1 + 2 + 3 + 4 = 10, with the last column added as the translation.
    v.SetTransformedPoint(m, {1, 1, 1});
    EXPECT_TRUE(v.Equals({10, 26, 42}));
    v.SetTransformedPointRows(rows.e, {1, 1, 1});
    EXPECT_TRUE(v.Equals({10, 26, 42}));
    // Directions leave out the last column: 1 + 2 + 3 = 6.
    v.SetTransformedDirection(m, {1, 1, 1});
    EXPECT_TRUE(v.Equals({6, 18, 30}));
    // This multiplies by the transposed 3x3 part, 1 + 5 + 9 = 15, which is the true inverse only
    // for a pure rotation.
    v.SetInverseTransformedDirection(m, {1, 1, 1});
    EXPECT_TRUE(v.Equals({15, 18, 21}));

    CZVector4 w;
    w.SetTransformedPoint(m, {1, 1, 1});
    EXPECT_TRUE(w.Equals({10, 26, 42, 58}));
    // Here whole columns are summed: 1 + 5 + 9 + 13 = 28.
    w.SetTransposedTransformed(m, {1, 1, 1, 1});
    EXPECT_TRUE(w.Equals({28, 32, 36, 40}));

    CZVector2 p;
    // A 2D point has z = 0, so the third column drops out: 1 + 2 + 4 = 7.
    p.TransformByMatrix4(m, {1, 1});
    EXPECT_TRUE(p.Equals({7, 19}));
    p.TransformByRowMatrix4(rows.e, {1, 1});
    EXPECT_TRUE(p.Equals({7, 19}));
    // TransformAffine takes the first six floats as two rows of three: 1 + 2 + 3 = 6 and 4 + 5 + 6
    // = 15.
    p.TransformAffine(rows.e, {1, 1});
    EXPECT_TRUE(p.Equals({6, 15}));
}

TEST(TextureTransform, DecomposesAndInverts) {
    const CZVector2 offset(1, 2), scale(3, 4);
    CZMatrix3 m = ZMatrix3From2DTransform(offset, 0.5f, scale);
    CZVector2 offset2, scale2;
    float angle;
    ZDecompose2DTransform(m, &offset2, &angle, &scale2);
    EXPECT_TRUE(Near(offset2, offset));
    EXPECT_TRUE(Near(scale2, scale));
    EXPECT_NEAR(angle, 0.5f, 1e-6);

    CZVector2 p(5, 6);
    p.Transform(m);
    p.Transform(ZMatrix3FromInverse2DTransform(offset, 0.5f, scale));
    EXPECT_TRUE(Near(p, {5, 6}));

    // A scale of 0.001 is reported as 0.01, the same lower limit as for a collapsed axis of a 4x4
    // matrix.
    ZDecompose2DTransform(ZMatrix3From2DTransform({}, 0, {0.001f, 1}), &offset2, &angle, &scale2);
    EXPECT_EQ(scale2.x, 0.01f);
}

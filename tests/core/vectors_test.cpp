#include "core/vectors.h"

#include <cmath>
#include <gtest/gtest.h>

#include "support/near.h"

TEST(Vectors, NormalizeLeavesNearlyUnitAndZeroVectors) {
    struct {
        CZVector3 in, out;
    } cases[] = {
        {{0, 0, 0}, {0, 0, 0}},
        {{2, 0, 0}, {1, 0, 0}},
        {{0.99999f, 0, 0}, {1, 0, 0}},  // the squared length is off by more than 1e-5
        {{0.999999f, 0, 0}, {0.999999f, 0, 0}},
        {{1.000001f, 0, 0}, {1, 0, 0}},  // the component is only clamped
        {{0, -3, 4}, {0, -0.6f, 0.8f}},
    };
    for (auto& c : cases) {
        CZVector3 v = c.in;
        v.Normalize();
        EXPECT_TRUE(v.Equals(c.out)) << v.x << " " << v.y << " " << v.z;
    }

    CZVector2 flat;
    flat.Normalize();
    EXPECT_TRUE(flat.Equals({1, 0}));
}

TEST(Vectors, SetLengthKeepsTheDirection) {
    CZVector3 v(0, 3, 4), zero;
    v.SetLength(-10);
    zero.SetLength(5);
    EXPECT_TRUE(Near(v, {0, 6, 8}));
    EXPECT_TRUE(zero.IsZero());
}

TEST(Vectors, SnapToGridRoundsHalvesAwayFromZero) {
    CZVector3 v(0.25f, -0.25f, 0.74f), zero;
    v.SnapToGrid(0.5f);
    zero.SnapToGrid(0.5f);
    EXPECT_TRUE(v.Equals({0.5f, -0.5f, 0.5f}));
    EXPECT_FALSE(std::signbit(zero.x));
}

TEST(Vectors, DominantAxisPrefersTheFirstOnATie) {
    EXPECT_EQ(CZVector3(-3, 3, 0).GetDominantDirection(), 3);
    EXPECT_EQ(CZVector3(1, 2, -2).GetDominantDirection(), 1);
    EXPECT_EQ(CZVector3(1, 2, -3).GetDominantDirection(), 5);

    struct {
        CZVector3 v;
        int order[3];
    } cases[] = {
        {{1, 1, 1}, {0, 1, 2}}, {{1, 3, 2}, {1, 2, 0}}, {{-5, 1, 1}, {1, 2, 0}}, {{2, 1, 2}, {0, 2, 1}}};
    for (auto& c : cases) {
        int order[3];
        c.v.GetAxisOrder(order);
        EXPECT_TRUE(std::equal(order, order + 3, c.order)) << order[0] << order[1] << order[2];
    }
}

TEST(Vectors, ComparisonsKeepTheirOwnRules) {
    // A difference of exactly the tolerance is accepted with four components, but not with two or three.
    EXPECT_FALSE(CZVector3(1, 0, 0).NearlyEquals({1.5f, 0, 0}, 0.5f));
    EXPECT_TRUE(CZVector4(1, 0, 0, 0).NearlyEquals({1.5f, 0, 0, 0}, 0.5f));
    EXPECT_FALSE(CZVector4(1, 0, 0, 0).NearlyEquals({1.0000001f, 0, 0, 0}, 0));

    // Vectors are ordered by their length.
    EXPECT_EQ(CZVector3(1, 0, 0).Compare({0, 1, 0}), 0);
    EXPECT_EQ(CZVector3(1, 0, 0).Compare({2, 0, 0}), -1);
    EXPECT_EQ(CZVector2(0, -3).Compare({2, 0}), 1);

    EXPECT_TRUE(CZVector3(100, 0, 0).NearlyEqualsRelative({100.5f, 0, 0}, 0.01f));
    EXPECT_FALSE(CZVector3(1, 0, 0).NearlyEqualsRelative({1.5f, 0, 0}, 0.01f));
    EXPECT_TRUE(CZVector3().NearlyEqualsRelative({}, 0.01f));
    EXPECT_FALSE(CZVector3().NearlyEqualsRelative({0.001f, 0, 0}, 0.01f));

    // A NaN counts neither as near zero nor as not near zero.
    EXPECT_FALSE(ZIsNearlyZero(NAN, 1) || ZIsNotNearlyZero(NAN, 1.0f));
    EXPECT_FALSE(CZVector3(NAN, 0, 0).Equals({NAN, 0, 0}));
}

TEST(Vectors, SectorsMayBeReflex) {
    // The first result is for the quarter from +x to +y, and the second for the three quarters from +y to +x.
    struct {
        CZVector2 p;
        int inQuarter, inRest;
    } cases[] = {{{1, 1}, 0, 1},  {{-1, 1}, 1, 0}, {{-1, 0}, 1, 0},
                 {{1, -1}, 1, 0}, {{3, 0}, 2, 2},  {{0, 2}, 2, 2}};
    for (auto& c : cases) {
        EXPECT_EQ(c.p.ClassifyInSector({1, 0}, {0, 1}), c.inQuarter) << c.p.x << " " << c.p.y;
        EXPECT_EQ(c.p.ClassifyInSector({0, 1}, {1, 0}), c.inRest) << c.p.x << " " << c.p.y;
    }
    EXPECT_EQ(CZVector2(0, 1).ClassifyInSector({1, 0}, {2, 0}), 2);
}

TEST(Vectors, AnglesStayInRange) {
    CZVector3 v(0.1f, 0.2f, 0.3f);
    EXPECT_EQ(ZVectorAngle(v, {}), 0);
    EXPECT_FALSE(std::isnan(ZVectorAngle(v, v)));
    EXPECT_NEAR(ZVectorAngle({1, 0, 0}, {-5, 0, 0}), kZPi, 1e-6);

    EXPECT_NEAR(ZSignedVectorAngle({1, 0, 0}, {0, 2, 0}, {0, 0, 1}), kZPi / 2, 1e-6);
    EXPECT_NEAR(ZSignedVectorAngle({1, 0, 0}, {0, 2, 0}, {0, 0, -1}), -kZPi / 2, 1e-6);
    EXPECT_EQ(ZSignedVectorAngle({1, 0, 0}, {0, 2, 0}, {1, 0, 0}), 0);
    EXPECT_NEAR(ZSignedVectorAngle({1, 0, 0}, {-1, 0, 0}, {0, 0, -1}), kZPi, 1e-6);
}

TEST(Vectors, PerpendicularPartsBuildABasis) {
    EXPECT_TRUE(Near(ZPerpendicularPart({2, 0, 0}, {3, 4, 0}), {0, 1, 0}));
    EXPECT_TRUE(ZPerpendicularPart({2, 0, 0}, {5, 0, 0}).IsZero());

    CZVector3 basis[3];
    int count = 0;
    EXPECT_TRUE(ZAddToOrthonormalBasis({2, 0, 0}, basis, &count));
    EXPECT_FALSE(ZAddToOrthonormalBasis({-7, 0, 0}, basis, &count));
    EXPECT_TRUE(ZAddToOrthonormalBasis({1, 1, 0}, basis, &count));
    EXPECT_TRUE(ZAddToOrthonormalBasis({1, 1, -1}, basis, &count));
    EXPECT_FALSE(ZAddToOrthonormalBasis({1, 2, 3}, basis, &count));
    ASSERT_EQ(count, 3);
    EXPECT_TRUE(Near(basis[1], {0, 1, 0}));
    EXPECT_TRUE(Near(basis[2], {0, 0, -1}));
}

TEST(Vectors, Matrix2InvertsUnlessNearlySingular) {
    for (const float size : {1.0f, 1e-4f}) {
        CZMatrix2 m = {2 * size, size, size, size}, flat = {size, size, size, 1.000005f * size};
        EXPECT_TRUE(ZInvertMatrix2OfAnySize(&m));
        CZVector2 v(3 * size, 2 * size);
        v.TransformByMatrix2(m);
        EXPECT_TRUE(Near(v, {1, 1}));
        EXPECT_FALSE(ZInvertMatrix2OfAnySize(&flat));
        EXPECT_EQ(flat.a, size);
    }
    CZMatrix2 small = {0.002f, 0, 0, 0.0025f}, zero = {0, 0, 0, 0};
    EXPECT_FALSE(ZInvertMatrix2(&small));
    EXPECT_EQ(small.a, 0.002f);
    EXPECT_FALSE(ZInvertMatrix2OfAnySize(&zero));
}

TEST(Vectors, DivisionByZeroStaysFinite) {
    EXPECT_TRUE(ZDivideVector({1, -2, 0}, 0).Equals({FLT_MAX, -FLT_MAX, FLT_MAX}));
    EXPECT_TRUE(ZDivideVector({1, -2, 0}, 2).Equals({0.5f, -1, 0}));
}

TEST(Vectors, ScalarHelpers) {
    EXPECT_EQ(ZFloorF(-0.25f), -1);
    EXPECT_EQ(ZFloorF(3), 3);
    EXPECT_EQ(ZFmodF(-7, 3), -1);
    EXPECT_FLOAT_EQ(ZSupplementAngle(-1), -kZPi + 1);
    EXPECT_EQ(ZCountBits64(0x8000000000000001), 2);
}

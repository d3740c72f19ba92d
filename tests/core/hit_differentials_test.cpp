#include "core/hit_differentials.h"

#include <gtest/gtest.h>

#include "support/near.h"

TEST(HitDifferentials, FollowTheNeighbouringRays) {
    // The surface is perpendicular to each axis in turn. The ray of the next pixel in x hits it half a unit
    // along u, and that of the next pixel in y a quarter along v.
    for (int axis = 0; axis < 3; axis++) {
        CZHitAttributes hit;
        hit.position = {1, 2, 3};
        hit.normal[axis] = 1;
        hit.dPdu[(axis + 1) % 3] = 1;
        hit.dPdv[(axis + 2) % 3] = 1;
        hit.withoutDifferentials = true;
        CZVector3 down = hit.normal * -1;
        CZOffsetRay rays[2] = {{hit.position + hit.dPdu * 0.5f + hit.normal * 4, down},
                               {hit.position + hit.dPdv * 0.25f + hit.normal * 4, down}};
        ZComputeHitDifferentials(&hit, rays, true);
        EXPECT_TRUE(Near(hit.dPdx, hit.dPdu * 0.5f));
        EXPECT_TRUE(Near(hit.dPdy, hit.dPdv * 0.25f));
        EXPECT_TRUE(Near(CZVector4(hit.dudx, hit.dvdx, hit.dudy, hit.dvdy), {0.5f, 0, 0, 0.25f}));
        EXPECT_FALSE(hit.withoutDifferentials);
    }
}

TEST(HitDifferentials, ParallelRaysAndDegenerateTexturesHaveAnswers) {
    CZHitAttributes hit;
    hit.normal = {0, 0, 1};
    hit.dPdu = {1, 0, 0};
    hit.dPdv = {0, 1, 0};
    const CZOffsetRay parallel[2] = {{{0, 0, 1}, {1, 0, 0}}, {{0, 0, 1}, {0, 1, 0}}};
    ZComputeHitDifferentials(&hit, parallel, true);
    EXPECT_TRUE(hit.dPdx.IsZero() && hit.dPdy.IsZero());
    EXPECT_TRUE(CZVector4(hit.dudx, hit.dvdx, hit.dudy, hit.dvdy).Equals({}));

    hit.dPdv = hit.dPdu;
    ZComputeHitDifferentials(&hit, parallel, true);
    EXPECT_TRUE(CZVector4(hit.dudx, hit.dvdx, hit.dudy, hit.dvdy).Equals({1, 0, 0, 1}));
}

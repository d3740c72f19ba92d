#include "core/hit_differentials.h"

#include "core/plane_and_lines.h"

void ZComputeHitDifferentials(CZHitAttributes* hit, const CZOffsetRay rays[2], bool withTexture) {
    // Compute the steps on the surface to the neighbouring pixels: 0 for a ray parallel to the surface.
    CZPlane tangentPlane;
    tangentPlane.SetFromPointNormal(hit->position, hit->normal);
    CZVector3* steps[2] = {&hit->dPdx, &hit->dPdy};
    for (int i = 0; i < 2; i++) {
        CZVector3 point = hit->position;
        tangentPlane.IntersectLine(rays[i].point, rays[i].direction, &point);
        *steps[i] = point - hit->position;
    }
    hit->withoutDifferentials = false;
    if (!withTexture) return;

    // The same steps in texture coordinates, solved in the two axes that the surface faces least.
    const float nx = std::abs(hit->normal.x), ny = std::abs(hit->normal.y), nz = std::abs(hit->normal.z);
    int i = 0, j = 1;
    if (nx > ny && nx > nz) {
        i = 1;
        j = 2;
    } else if (ny > nz) {
        j = 2;
    }
    CZMatrix2 m = {hit->dPdu[i], hit->dPdv[i], hit->dPdu[j], hit->dPdv[j]};
    CZVector2 alongX(1, 0), alongY(0, 1);
    if (ZInvertMatrix2OfAnySize(&m)) {
        alongX.TransformByMatrix2(m, {hit->dPdx[i], hit->dPdx[j]});
        alongY.TransformByMatrix2(m, {hit->dPdy[i], hit->dPdy[j]});
    }
    hit->dudx = alongX.x;
    hit->dvdx = alongX.y;
    hit->dudy = alongY.x;
    hit->dvdy = alongY.y;
}

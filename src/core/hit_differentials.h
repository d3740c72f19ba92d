// How a surface and its texture change from one pixel to the next at a ray's hit.
#pragma once

#include "core/vectors.h"

// The attributes of a hit, set by the mesh and completed by ZComputeHitDifferentials.
struct CZHitAttributes {
    CZVector3 normal;
    CZVector3 tangent;
    CZVector3 bitangent;
    CZVector3 position;
    CZVector3 geometricNormal;
    float u = 0;
    float v = 0;
    // Along the texture coordinates.
    CZVector3 dPdu;
    CZVector3 dPdv;
    // Along the picture's rows and columns, for one pixel.
    CZVector3 dPdx;
    CZVector3 dPdy;
    float dudx = 0;
    float dudy = 0;
    float dvdx = 0;
    float dvdy = 0;
    // Set when the ray tracer traced no neighbouring rays.
    bool withoutDifferentials = false;
    // Set before asking the mesh, so that texture coordinates on a line or a point count as a very narrow
    // area. Otherwise, dPdu and dPdv say nothing about them.
    bool widensUVs = false;
};

// A ray through a neighbouring pixel.
struct CZOffsetRay {
    CZVector3 point;
    CZVector3 direction;
};

// Intersects the rays through the next pixel in x and in y with the surface's tangent plane, and computes the
// derivatives from the hits. The texture derivatives need dPdu and dPdv.
void ZComputeHitDifferentials(CZHitAttributes* hit, const CZOffsetRay rays[2], bool withTexture);

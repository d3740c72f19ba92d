// Directions and disk points from two random numbers in [0, 1], for light and emitter samples.
//
// Directions are unit vectors around the Z axis.
#pragma once

#include "core/vectors.h"

// Uniform over the cap of the sphere within the half angle whose cosine is given, and a form that is
// denser towards the axis.
CZVector3 ZSampleCone(float u, float v, float cosHalfAngle);
CZVector3 ZSampleConeSquared(float u, float v, float cosHalfAngle);
CZVector3 ZSampleHemisphere(float u, float v);
CZVector3 ZSampleSphere(float u, float v);
// Denser towards the axis, by the cosine.
CZVector3 ZSampleHemisphereCosine(float u, float v);

// Uniform over the unit disk, and with the radius u itself.
CZVector2 ZSampleDisk(float u, float v);
CZVector2 ZSampleDiskLinear(float u, float v);

// The placement of a texture in the plane: an offset, a rotation and a scale as one matrix.
//
// The matrix is a CZMatrix3 read column by column; CZVector2::Transform applies it.
#pragma once

#include "core/matrix3.h"

// Scales first, then rotates by the angle (radians), then moves.
CZMatrix3 ZMatrix3From2DTransform(const CZVector2& offset, float angle, const CZVector2& scale);
// Its inverse; no component of the scale may be 0.
CZMatrix3 ZMatrix3FromInverse2DTransform(const CZVector2& offset, float angle, const CZVector2& scale);
// The returned scale is at least 0.01.
void ZDecompose2DTransform(const CZMatrix3& m, CZVector2* offset, float* angle, CZVector2* scale);

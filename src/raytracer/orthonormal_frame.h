// Completes a direction to a frame of three perpendicular unit vectors.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/scalar.h"
#include "core/vectors.h"

struct CZOrthonormalFrame {
    CZVector3 x;
    CZVector3 y;
    CZVector3 z;

    explicit CZOrthonormalFrame(const CZVector3& axis) : z(axis) {
        if (std::abs(z.x) > std::abs(z.y))
            x = CZVector3(-z.z, 0, z.x) * (1 / std::sqrt(z.x * z.x + z.z * z.z));
        else
            x = CZVector3(0, z.z, -z.y) * (1 / std::sqrt(z.y * z.y + z.z * z.z));
        y.SetCross(z, x);
    }

    // A unit vector with a given cosine to z, rotated around z by a fraction of a full turn.
    CZVector3 GetDirection(float cosine, float turn) const {
        const float r = std::sqrt(std::max(0.0f, 1 - cosine * cosine)), phi = kZTwoPi * turn;
        return x * (r * std::sin(phi)) + y * (r * std::cos(phi)) + z * cosine;
    }
};

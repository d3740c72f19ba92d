// Two directions that stand at right angles to a third one and to each other.
#pragma once

#include <cmath>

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

    CZVector3 ToWorld(const CZVector3& v) const { return x * v.x + y * v.y + z * v.z; }
};

#include "core/texture_transform.h"

CZMatrix3 ZMatrix3From2DTransform(const CZVector2& offset, float angle, const CZVector2& scale) {
    float c = std::cos(angle), s = std::sin(angle);
    return {{scale.x * c, scale.x * s, 0, -scale.y * s, scale.y * c, 0, offset.x, offset.y, 1}};
}

CZMatrix3 ZMatrix3FromInverse2DTransform(const CZVector2& offset, float angle, const CZVector2& scale) {
    float c = std::cos(angle), s = std::sin(angle);
    float m0 = c / scale.x, m1 = -s / scale.y, m3 = s / scale.x, m4 = c / scale.y;
    return {{m0, m1, 0, m3, m4, 0, -(offset.x * m0 + offset.y * m3), -(offset.x * m1 + offset.y * m4), 1}};
}

void ZDecompose2DTransform(const CZMatrix3& matrix, CZVector2* offset, float* angle, CZVector2* scale) {
    const float* m = matrix.m;
    auto length = [](const CZVector2& axis) {
        float value = axis.Length();
        return value > 0.01f ? value : 0.01f;
    };
    *offset = {m[6], m[7]};
    *scale = {length({m[0], m[1]}), length({m[3], m[4]})};
    *angle = float(std::atan2(double(m[1]) / scale->x, double(m[0]) / scale->x));
}

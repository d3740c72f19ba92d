/*
 * Converts rotations between Euler angles, quaternions and matrices. Both ways to Euler angles go
 * through a matrix: ZEulerFromMatrix3 reads Y from it, lets ZEulerFromMatrix3ForPitch find X and Z
 * for each of the two possible Y, and keeps the solution closer to the angles passed in. These
 * must therefore be initialised.
 */
#include "core/matrix3.h"

CZMatrix3 ZMatrix3FromEuler(const CZVector3& angles) {
    float cx = std::cos(angles.x), sx = std::sin(angles.x);
    float cy = std::cos(angles.y), sy = std::sin(angles.y);
    float cz = std::cos(angles.z), sz = std::sin(angles.z);
    // For the angles (0, 0, 90°) the first column is (0, 1, 0): the X axis turns to Y. The element
    // -sy depends on Y alone, so ZEulerFromMatrix3 starts from it.
    return {{cy * cz, sx * sy * cz - cx * sz, cx * sy * cz + sx * sz,  //
             cy * sz, cx * cz + sx * sy * sz, cx * sy * sz - sx * cz,  //
             -sy, sx * cy, cx * cy}};
}

CZMatrix3 ZMatrix3FromQuat(const CZQuat& q) {
    // Expects a unit quaternion and doesn't normalise it. An x of 2 with zeros elsewhere would
    // give the diagonal 1, -7, -7 instead of 1, -1, -1.
    double w = q.w, x = q.x, y = q.y, z = q.z;
    return {{float(1 - 2 * y * y - 2 * z * z), float(2 * x * y - 2 * w * z), float(2 * x * z + 2 * w * y),
             float(2 * x * y + 2 * w * z), float(1 - 2 * x * x - 2 * z * z), float(2 * y * z - 2 * w * x),
             float(2 * x * z - 2 * w * y), float(2 * y * z + 2 * w * x), float(1 - 2 * x * x - 2 * y * y)}};
}

CZQuat ZQuatFromEuler(const CZVector3& angles) {
    double cx = std::cos(angles.x / 2.0), sx = std::sin(angles.x / 2.0);
    double cy = std::cos(angles.y / 2.0), sy = std::sin(angles.y / 2.0);
    double cz = std::cos(angles.z / 2.0), sz = std::sin(angles.z / 2.0);
    CZQuat q = {float(cx * cy * cz + sx * sy * sz), float(sx * cy * cz - cx * sy * sz),
                float(cx * sy * cz + sx * cy * sz), float(cx * cy * sz - sx * sy * cz)};
    ZQuatNormalize(&q);
    return q;
}

CZQuat ZQuatFromMatrix3(const CZMatrix3& matrix) {
    const float* m = matrix.m;
    double m0 = m[0], m4 = m[4], m8 = m[8];

    // Find the largest of the four components first: the others are computed by dividing by it.
    double best = m0 + m4 + m8;
    int largest = 0;
    // For a unit quaternion the sum of the diagonal is 4w² - 1 and m[0] is 2w² + 2x² - 1, so the
    // sum is greater exactly when w² > x². The diagonal elements compare among themselves like x²,
    // y² and z².
    for (int i = 0; i < 3; i++) {
        if (m[4 * i] > best) {
            best = m[4 * i];
            largest = i + 1;
        }
    }

    CZQuat q;
    double root, k;
    switch (largest) {
        case 0:
            // The root is twice the largest component, which is at least 0.5 for a rotation, so
            // the divisor stays near 1 or above. A half turn about X has the diagonal 1, -1, -1:
            // this case would divide by 0, whereas case 1 gets a root of 2 and x = 1.
            root = std::sqrt(m0 + m4 + m8 + 1);
            k = 0.5 / root;
            q = {float(root / 2), float((double(m[7]) - m[5]) * k), float((double(m[2]) - m[6]) * k),
                 float((double(m[3]) - m[1]) * k)};
            break;
        case 1:
            root = std::sqrt(m0 - m4 - m8 + 1);
            k = 0.5 / root;
            q = {float((double(m[7]) - m[5]) * k), float(root / 2), float((double(m[3]) + m[1]) * k),
                 float((double(m[6]) + m[2]) * k)};
            break;
        case 2:
            root = std::sqrt(m4 - m0 - m8 + 1);
            k = 0.5 / root;
            q = {float((double(m[2]) - m[6]) * k), float((double(m[3]) + m[1]) * k), float(root / 2),
                 float((double(m[7]) + m[5]) * k)};
            break;
        default:
            root = std::sqrt(m8 - m0 - m4 + 1);
            k = 0.5 / root;
            q = {float((double(m[3]) - m[1]) * k), float((double(m[6]) + m[2]) * k),
                 float((double(m[7]) + m[5]) * k), float(root / 2)};
    }
    ZQuatNormalize(&q);
    return q;
}

void ZEulerFromMatrix3ForPitch(const CZMatrix3& matrix, double cosY, const CZVector3& reference,
                               CZVector3* result) {
    // The elements that determine X shrink with the cosine of Y. When only rounding errors are left of them,
    // the matrix looks straight up or down, and X is taken from the reference.
    constexpr double kStraight = 1e-6, kNearlyStraight = 1e-2;
    const float* m = matrix.m;
    // m[7] and m[8] are the sine and cosine of X, both times the cosine of Y. A negative cosine
    // would turn the result by 180°, so the sign is taken out before atan2.
    const double sign = cosY < 0 ? -1 : 1;
    const double size = cosY == 0 ? 0 : std::hypot(double(m[7]), double(m[8]));
    result->x = size > kStraight ? float(std::atan2(m[7] * sign, m[8] * sign)) : reference.x;
    if (size > kNearlyStraight) {
        result->z = float(std::atan2(m[3] * sign, m[0] * sign));
        return;
    }

    // Nearly straight up or down, X and Z rotate about almost the same axis, so compute the Z that belongs to
    // this X.
    const double sinX = std::sin(double(result->x)), cosX = std::cos(double(result->x));
    // Y cancels out here, leaving the sine and cosine of Z. If X = 10°, Y = 90°, Z = 30° made the
    // matrix and the reference X is 0, Z becomes 20°, which gives the same rotation.
    result->z = float(std::atan2(m[2] * sinX - m[1] * cosX, m[4] * cosX - m[5] * sinX));
}

void ZEulerFromMatrix3(const CZMatrix3& matrix, CZVector3* angles) {
    // Rounding can push the element slightly beyond 1, and the square root below would then be
    // NaN.
    double sinY = std::clamp(-double(matrix.m[6]), -1.0, 1.0);
    double cosY = std::sqrt(1 - sinY * sinY);
    double y = std::atan2(sinY, cosY);

    CZVector3 first, second;
    first.y = float(y);
    ZEulerFromMatrix3ForPitch(matrix, cosY, *angles, &first);
    // This Y has the same sine and the opposite cosine, for example 150° for 30° and -150° for
    // -30°, hence -cosY in the next call.
    second.y = float((y >= 0 ? kZPi : -kZPi) - y);
    ZEulerFromMatrix3ForPitch(matrix, -cosY, *angles, &second);

    // *angles is both the reference for X and the start of this distance, so it's overwritten only
    // once both solutions are complete. A tie keeps the first, whose Y is within ±90°.
    auto distance = [angles](const CZVector3& solution) {
        CZVector3 d = solution - *angles;
        return std::abs(d.x) + std::abs(d.y) + std::abs(d.z);
    };
    *angles = distance(second) < distance(first) ? second : first;
}

void ZEulerFromQuat(const CZQuat& q, CZVector3* angles) {
    ZEulerFromMatrix3(ZMatrix3FromQuat(q), angles);
}

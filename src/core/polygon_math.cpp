/*
 * Computes polygon normals, point-in-triangle tests, quad splits, curve weights, angle arithmetic
 * and sums prone to cancellation, and keeps no state between calls. The triangle tests work in
 * double and solve for the weights of two corners; a triangle without an area yields NaN or
 * infinity, which the range checks reject. The sum functions go through SplitSum, and those with a
 * tolerance end in the same relative comparison as ZCompareRelative, so a change there affects
 * them too.
 */
#include "core/polygon_math.h"

#include <bit>

namespace {

// NaN fails both comparisons, so a weight computed as 0 / 0 counts as outside.
bool IsUnitInterval(double value) {
    return value >= 0 && value <= 1;
}

// The sums of the terms that are negative and of those that aren't.
struct SplitSum {
    double negative = 0;
    double positive = 0;

    SplitSum(const double* terms, int count, double* sum = nullptr) {
        for (int i = 0; i < count; i++) (terms[i] < 0 ? negative : positive) += terms[i];
        if (sum) *sum = negative + positive;
    }
    // The tolerance is relative to the size of the terms, not of their sum. With the terms 1000001
    // and -1000000 and a tolerance of 1e-5, the quotient exceeds 1 by only 1e-6 and the sign is 0,
    // although the sum is 1.
    int Sign(double tolerance) const { return ZCompareRelative(positive, -negative, tolerance); }
};

template <class T>
int CompareRelative(T a, T b, T tolerance) {
    // Two negative numbers use the inverted quotient to keep their order: -1 against -2 gives 2 -
    // 1 = 1, so -1 is the greater.
    T r = a > 0 && b > 0 ? a / b - 1 : a < 0 && b < 0 ? b / a - 1 : a - b;
    // A result equal to the tolerance counts as different, so equal numbers give 0 only with a
    // tolerance above 0.
    return r >= tolerance ? 1 : r <= -tolerance ? -1 : 0;
}

}  // namespace

bool ZPolygonNormal(int count, const CZVector3* points, CZVector3* normal) {
    // Newell's method: the areas of the polygon's projections onto the three coordinate planes.
    double x = 0, y = 0, z = 0;
    for (int i = 0; i < count; i++) {
        const CZVector3& p = points[i];
        const CZVector3& q = points[i + 1 < count ? i + 1 : 0];
        x += (double(p.z) + q.z) * (double(p.y) - q.y);
        y += (double(p.x) + q.x) * (double(p.z) - q.z);
        z += (double(p.x) - q.x) * (double(p.y) + q.y);
    }
    double squared = x * x + y * y + z * z;
    // The length of (x, y, z) is twice the area. The negated test also catches NaN.
    if (!(squared > 0)) {
        *normal = {0, 0, 1};
        return false;
    }
    double factor = 1 / std::sqrt(squared);
    *normal = {float(x * factor), float(y * factor), float(z * factor)};
    return true;
}

bool ZPointInTriangle2D(const CZVector2& p, const CZVector2& a, const CZVector2& b, const CZVector2& c) {
    // p = a + s B + t C.
    double px = double(p.x) - a.x, py = double(p.y) - a.y;
    double bx = double(b.x) - a.x, by = double(b.y) - a.y;
    double cx = double(c.x) - a.x, cy = double(c.y) - a.y;
    double s, t;
    if (bx == 0) {
        if (cx == 0 || by == 0) return false;
        t = px / cx;
        s = (py - t * cy) / by;
    } else {
        if (cx == 0 && cy == 0) return false;
        // Points in a line make the divisor 0, and the infinite or NaN t then fails the range
        // check. With a = (0, 0), b = (4, 0), c = (0, 4) and p = (1, 2), t is 8 / 16 and s is 1 /
        // 4.
        t = (bx * py - by * px) / (bx * cy - cx * by);
        s = (px - t * cx) / bx;
    }
    return IsUnitInterval(t) && s >= 0 && s + t <= 1;
}

bool ZPointInTriangle3D(const CZVector3& p, const CZVector3& a, const CZVector3& b, const CZVector3& c,
                        const CZVector3& normal, float weights[2]) {
    if (normal.IsZero()) return false;
    float nx = std::abs(normal.x), ny = std::abs(normal.y), nz = std::abs(normal.z);
    // This component of the normal isn't 0, so a triangle with that normal keeps an area when
    // projected.
    int dropped = nz > nx && nz > ny ? 2 : ny > nx ? 1 : 0;
    int i = (dropped + 1) % 3, j = (dropped + 2) % 3;

    double pi = double(p[i]) - a[i], pj = double(p[j]) - a[j];
    double bi = double(b[i]) - a[i], bj = double(b[j]) - a[j];
    double ci = double(c[i]) - a[i], cj = double(c[j]) - a[j];
    double weightC = (pj * bi - pi * bj) / (cj * bi - ci * bj);
    if (!IsUnitInterval(weightC)) return false;
    // Divides by the larger component of b - a. Both can't be 0 here, because weightC would then
    // have had a divisor of 0 and been rejected.
    double weightB = std::abs(bi) > std::abs(bj) ? (pi - weightC * ci) / bi : (pj - weightC * cj) / bj;
    if (!(weightB >= 0 && weightB + weightC <= 1)) return false;

    weights[0] = float(weightB);
    weights[1] = float(weightC);
    return true;
}

int ZQuadSplitVertex(const CZVector3* p0, const CZVector3* p1, const CZVector3* p2, const CZVector3* p3) {
    // Project the quad along the axis on which it is flattest.
    CZVector3 low = *p0, high = *p0;
    for (const CZVector3* p : {p1, p2, p3}) {
        low.SetMin(*p);
        high.SetMax(*p);
    }
    CZVector3 extent = high - low;
    int dropped = extent.x <= extent.y && extent.x <= extent.z ? 0 : extent.y <= extent.z ? 1 : 2;
    int u = (dropped + 1) % 3, v = (dropped + 2) % 3;
    CZVector2 p[4];
    const CZVector3* corners[4] = {p0, p1, p2, p3};
    for (int i = 0; i < 4; i++) p[i] = {(*corners[i])[u], (*corners[i])[v]};

    // The edges, their normals, both diagonals, and the side of each edge on which the diagonal from its
    // start lies.
    auto normal = [](const CZVector2& d) { return CZVector2(d.y, -d.x); };
    CZVector2 edge[4], edgeNormal[4];
    for (int i = 0; i < 4; i++) {
        edge[i] = p[(i + 1) % 4] - p[i];
        edgeNormal[i] = normal(edge[i]);
    }
    CZVector2 diagonal[2] = {p[2] - p[0], p[3] - p[1]};
    float side[4];
    // For the projected corners (0, 0), (4, 0), (0, 4), (1, 1), side[0] is -16 and side[1] is -8.
    // The three products of the first test are 64, 128 and 64, so corner 3 is the reflex one.
    for (int i = 0; i < 4; i++) side[i] = edgeNormal[i].Dot(diagonal[i % 2]);

    // Only a reflex corner has its neighbours and the diagonal on these sides.
    if (-edge[3].Dot(edgeNormal[0]) * side[0] >= 0 && side[1] * side[0] >= 0 &&
        -edge[2].Dot(normal(diagonal[0])) * side[0] >= 0) {
        return 3;
    }
    if (-edge[0].Dot(edgeNormal[1]) * side[1] >= 0 && -(side[2] * side[1]) >= 0 &&
        -edge[3].Dot(normal(diagonal[1])) * side[1] >= 0) {
        return 0;
    }
    if (edge[1].Dot(edgeNormal[2]) * side[2] >= 0 && side[3] * side[2] >= 0 &&
        -edge[0].Dot(normal(diagonal[0])) * side[2] >= 0) {
        return 1;
    }
    if (edge[2].Dot(edgeNormal[3]) * side[3] >= 0 && -(side[3] * side[0]) >= 0 &&
        -edge[1].Dot(normal(diagonal[1])) * side[3] >= 0) {
        return 2;
    }
    return -1;
}

void ZBezierWeights(double t, double weights[4]) {
    double rest = 1 - t;
    weights[0] = rest * rest * rest;
    weights[1] = 3 * t * rest * rest;
    weights[2] = 3 * t * t * rest;
    weights[3] = t * t * t;
}

void ZCardinalWeights(double t, double tension, double weights[4]) {
    double s = tension;
    ZClamp(&s, -5, 5);
    double c = t * t, d = c * t;
    // The weights add up to 1 for any tension. They are (0, 1, 0, 0) at t = 0 and (0, 0, 1, 0) at
    // t = 1, so the curve passes through the middle points.
    weights[0] = 2 * s * c - s * d - s * t;
    weights[1] = (2 - s) * d + (s - 3) * c + 1;
    weights[2] = (3 - 2 * s) * c + (s - 2) * d + s * t;
    weights[3] = s * d - s * c;
}

float ZEaseInOut(float x) {
    // The formula below only comes close to the limits, with about 0.0017 just above 0, so the
    // ends are set exactly.
    if (x <= 0) return 0;
    if (x >= 1) return 1;
    constexpr double kPi = 3.141592653589793;
    double step = 0.7 / (1 + double(std::exp(6 - 12 * x)));
    return float(step + 0.5 * (1 + std::sin(kPi * x - kPi / 2)) * 0.3);
}

float ZWrapAngle(float x) {
    // Removing whole turns first leaves less than one turn either way, so one correction is
    // enough: 7 becomes 0.717, and 5 becomes -1.283.
    if (x >= kZTwoPi || x <= -kZTwoPi) x -= std::trunc(x / kZTwoPi) * kZTwoPi;
    if (x > kZPi) return x - kZTwoPi;
    if (x < -kZPi) return x + kZTwoPi;
    return x;
}

float ZAngleDelta(float a, float b) {
    if ((a >= 0 && b >= 0) || (a <= 0 && b <= 0)) return b - a;
    // For angles of different signs, compare the way through 0 with the way through pi.
    float first = b - a, second = b + kZTwoPi - a;
    if (a <= 0) {
        // The two ways swap roles here: first runs backwards through pi, second forwards through
        // 0. From -3 to 3 they are -0.283 and 6, so the result is -0.283.
        first = b - (a + kZTwoPi);
        second = b - a;
    }
    return std::abs(second) < std::abs(first) ? second : first;
}

bool ZAngleInArc(float a, float start, float end) {
    bool between = start <= a && a <= end;
    if (start <= end) return between;
    // The arc crosses pi.
    if (start >= 0 && end >= 0) return a < 0 || a >= start || a <= end;
    if (start <= 0 && end <= 0) return a > 0 || a >= start || a <= end;
    return a >= 0 ? a >= start : a <= end;
}

int ZCompareRelative(double a, double b, double tolerance) {
    return CompareRelative(a, b, tolerance);
}

int ZCompareRelativeF(float a, float b, float tolerance) {
    return CompareRelative(a, b, tolerance);
}

int ZLog2OfPowerOfTwo(uint32_t n) {
    return std::has_single_bit(n) && n < 1u << 31 ? std::countr_zero(n) : -1;
}

int ZSolveQuadratic(float a, float b, float c, float* r1, float* r2) {
    constexpr float kEpsilon = 1e-10f;
    // Treated as linear, since dividing by 2 a would be meaningless. When there is no root, r1 and
    // r2 aren't written.
    if (std::abs(a) < kEpsilon) {
        if (std::abs(b) < kEpsilon) return 0;
        *r1 = *r2 = -c / b;
        return 1;
    }
    float discriminant = b * b - 4 * a * c;
    if (discriminant < -kEpsilon) return 0;
    if (discriminant < kEpsilon) {
        *r1 = *r2 = -b / (2 * a);
        return 1;
    }
    // For a positive a, r1 is the larger root: x^2 - 3 x + 2 gives 2 and 1. A negative a reverses
    // the order.
    float root = std::sqrt(discriminant);
    *r1 = (root - b) / (2 * a);
    *r2 = (-b - root) / (2 * a);
    return 2;
}

int ZSignOfSum4(const double terms[4], double tolerance, double* sum) {
    return SplitSum(terms, 4, sum).Sign(tolerance);
}

bool ZSumNearlyZero6(const double terms[6], double tolerance, double* sum) {
    return SplitSum(terms, 6, sum).Sign(tolerance) == 0;
}

bool ZSumNearlyZero8(const double terms[8], double tolerance, double* sum) {
    return SplitSum(terms, 8, sum).Sign(tolerance) == 0;
}

bool ZSumIsZero6(const double terms[6], double* sum) {
    SplitSum split(terms, 6, sum);
    // Compared exactly, because the relative comparison returns 1 for equal sums when its
    // tolerance is 0.
    return split.positive == -split.negative;
}

double ZSumSplit8(const double terms[8]) {
    double sum;
    SplitSum(terms, 8, &sum);
    return sum;
}

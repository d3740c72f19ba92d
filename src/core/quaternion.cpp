/*
 * Implements quaternion products, powers, interpolation and conversions, mostly computing in
 * double and rounding to float at the end. Products go through ZQuatProductD; the public
 * multiplications then normalise, while vector rotation and slerp use the raw product. Inverses
 * are taken as conjugates, so inputs are expected to have unit length. Scalars are clamped before
 * acos, because rounding can push them just past 1, where acos gives NaN.
 */
#include "core/quaternion.h"

#include "core/persist_context.h"

namespace {

// The product in double precision, rounded but not normalised.
CZQuat Product(const CZQuat& a, const CZQuat& b) {
    double product[4];
    ZQuatProductD(a.w, a.x, a.y, a.z, b.w, b.x, b.y, b.z, product);
    return {float(product[0]), float(product[1]), float(product[2]), float(product[3])};
}

CZQuat Conjugate(CZQuat q) {
    ZQuatConjugate(&q);
    return q;
}

double VectorLength(const CZQuat& q) {
    return std::sqrt(double(q.x) * q.x + double(q.y) * q.y + double(q.z) * q.z);
}

// Whether q is closer to -other than to other.
bool IsOpposite(const CZQuat& q, const CZQuat& other) {
    // The difference of the two sums is -4 times the dot product, so this is true when the dot
    // product is negative.
    float difference = 0, sum = 0;
    for (int i = 0; i < 4; i++) {
        difference += (q[i] - other[i]) * (q[i] - other[i]);
        sum += (q[i] + other[i]) * (q[i] + other[i]);
    }
    return difference > sum;
}

}  // namespace

void ZQuatNormalize(CZQuat* q) {
    double squared = double(q->w) * q->w + double(q->x) * q->x + double(q->y) * q->y + double(q->z) * q->z;
    if (std::abs(squared - 1) >= 1e-5) {
        if (squared == 0) {
            *q = {};
            return;
        }
        double factor = 1 / std::sqrt(squared);
        *q = {float(q->w * factor), float(q->x * factor), float(q->y * factor), float(q->z * factor)};
    }
    // Needed even without scaling: w = 1.000004 has a squared length within the tolerance but lies
    // outside the range of acos.
    if (q->w < -1) q->w = -1;
    if (q->w > 1) q->w = 1;
}

CZQuat ZQuatMultiply(const CZQuat& a, const CZQuat& b) {
    CZQuat product = Product(a, b);
    ZQuatNormalize(&product);
    return product;
}

CZQuat ZQuatMultiplyInverse(const CZQuat& a, const CZQuat& b) {
    // The conjugate of b is its inverse times the squared length of b, a factor that normalising
    // takes out.
    return ZQuatMultiply(a, Conjugate(b));
}

void ZQuatMultiplyBy(CZQuat* q, const CZQuat& b) {
    *q = ZQuatMultiply(*q, b);
}

void ZQuatPreMultiplyBy(CZQuat* q, const CZQuat& b) {
    *q = ZQuatMultiply(b, *q);
}

void ZQuatMultiplyByInverse(CZQuat* q, const CZQuat& b) {
    *q = ZQuatMultiplyInverse(*q, b);
}

// The result is the rotation that leads from q to b: multiplied by the old q on the right, it
// gives b.
void ZQuatInvertAndPreMultiply(CZQuat* q, const CZQuat& b) {
    *q = ZQuatMultiplyInverse(b, *q);
}

CZQuat ZQuatPureProduct(const CZVector3& v, const CZQuat& q) {
    // Left unnormalised because its length carries the speed. Half of this product is the rate of
    // change of q for the angular velocity v.
    return Product({0, v.x, v.y, v.z}, q);
}

void ZQuatProductD(double a, double b, double c, double d, double e, double f, double g, double h,
                   double product[4]) {
    product[0] = a * e - b * f - c * g - d * h;
    product[1] = a * f + b * e + c * h - d * g;
    product[2] = a * g - b * h + c * e + d * f;
    product[3] = a * h + b * g - c * f + d * e;
}

bool ZQuatNearlyEquals(const CZQuat& a, const CZQuat& b, float tolerance) {
    if (tolerance == 0) return ZQuatEquals(a, b);
    for (int i = 0; i < 4; i++) {
        // The negated test makes NaN unequal. A quaternion and its negative also differ here,
        // although they are the same rotation.
        if (!(std::abs(a[i] - b[i]) <= tolerance)) return false;
    }
    return true;
}

int ZQuatCompare(const CZQuat& a, const CZQuat& b) {
    // Quaternions of the same hemisphere are compared directly, others by the magnitudes of their components.
    bool sameSide = false;
    // One component with a shared sign is enough. A quaternion and its negative share none, so
    // their magnitudes are compared and the result is 0.
    for (int i = 0; i < 4; i++) sameSide |= (a[i] > 0 && b[i] > 0) || (a[i] < 0 && b[i] < 0);

    // A larger scalar means a smaller angle.
    for (int i = 0; i < 4; i++) {
        float left = sameSide ? a[i] : std::abs(a[i]);
        float right = sameSide ? b[i] : std::abs(b[i]);
        if (left > right) return i == 0 ? -1 : 1;
        if (left < right) return i == 0 ? 1 : -1;
    }
    return 0;
}

CZQuat ZQuatPower(const CZQuat& q, float t) {
    float length = std::sqrt(q.x * q.x + q.y * q.y + q.z * q.z);
    if (length == 0) return {};
    // This scales half the rotation angle. For 90 degrees about z and t = 2, 0.785 becomes 1.571,
    // which is a turn of 180 degrees.
    float halfAngle = std::acos(std::clamp(q.w, -1.0f, 1.0f)) * t;
    float factor = std::sin(halfAngle) / length;
    return {std::cos(halfAngle), q.x * factor, q.y * factor, q.z * factor};
}

CZQuat ZQuatExp(const CZQuat& q) {
    double angle = VectorLength(q);
    // The scalar of q is ignored, and a zero vector would divide by 0, so it gives the identity.
    if (angle == 0) return {};
    double factor = std::sin(angle) / angle;
    return {float(std::cos(angle)), float(q.x * factor), float(q.y * factor), float(q.z * factor)};
}

CZQuat ZQuatLog(const CZQuat& q) {
    double sine = VectorLength(q);
    if (sine == 0) return {0, 0, 0, 0};
    // The vector part becomes the unit axis times half the angle, which ZQuatExp turns back into
    // q. A quarter turn about z gives (0, 0, 0, 0.785).
    double factor = std::atan2(sine, double(std::clamp(q.w, -1.0f, 1.0f))) / sine;
    return {0, float(q.x * factor), float(q.y * factor), float(q.z * factor)};
}

CZQuat ZQuatSlerp(const CZQuat& q1, const CZQuat& q2, float t, bool shortest) {
    CZQuat target = q2;
    if (shortest && IsOpposite(q1, q2)) ZQuatNegate(&target);

    // The rotation from q1 to the target, of which a part is applied.
    CZQuat way = Product(target, Conjugate(q1));
    float angle = std::acos(std::clamp(way.w, -1.0f, 1.0f));
    double sine = std::sin(double(angle));
    if (sine >= 1e-5f) {
        // At t = 0 the partial rotation is the identity and the result q1; at t = 1 it is the
        // whole way and the result is the target. From the identity to 90 degrees about z, t = 0.5
        // gives 45 degrees.
        double part = double(t) * angle;
        double factor = std::sin(part) / sine;
        CZQuat partial = {float(std::cos(part)), float(way.x * factor), float(way.y * factor),
                          float(way.z * factor)};
        return ZQuatMultiply(partial, q1);
    }

    // For nearly equal quaternions, linear interpolation is good enough.
    float rest = 1 - t;
    CZQuat result = {q1.w * rest + target.w * t, q1.x * rest + target.x * t, q1.y * rest + target.y * t,
                     q1.z * rest + target.z * t};
    ZQuatNormalize(&result);
    return result;
}

CZQuat ZQuatSquad(const CZQuat& p, const CZQuat& a, const CZQuat& b, const CZQuat& q, float t) {
    // The midpoints determine the hemisphere, so that the choice is the same for the whole curve.
    bool flip = IsOpposite(ZQuatSlerp(p, q, 0.5f, true), ZQuatSlerp(a, b, 0.5f, true));
    CZQuat outer = ZQuatSlerp(p, q, t, true);
    CZQuat inner = ZQuatSlerp(a, b, t, true);
    if (flip) ZQuatNegate(&inner);
    // The last factor is 0 at both ends, where the curve meets p and q, and 0.5 in the middle. The
    // shorter way isn't requested, since that would override the choice made by flip.
    return ZQuatSlerp(outer, inner, 2 * t * (1 - t), false);
}

void ZQuatRotateVector(const CZQuat& q, CZVector3* v) {
    // Uses the raw product, because normalising would lose the length of v. A q that isn't of unit
    // length scales v by its squared length.
    CZQuat rotated = Product(Product(q, {0, v->x, v->y, v->z}), Conjugate(q));
    *v = {rotated.x, rotated.y, rotated.z};
}

CZQuat ZQuatFromAxisAngle(float x, float y, float z, float angle) {
    double length = std::sqrt(double(x) * x + double(y) * y + double(z) * z);
    if (length == 0) return {};
    double half = angle / 2.0;
    double factor = std::sin(half) / length;
    return {float(std::cos(half)), float(x * factor), float(y * factor), float(z * factor)};
}

CZQuat ZQuatFromAxisAndCos(float x, float y, float z, float w) {
    float length = std::sqrt(x * x + y * y + z * z);
    if (length == 0) return {};
    w = std::clamp(w, -1.0f, 1.0f);
    // The sine of acos is never negative, so the vector part keeps the direction of the given
    // axis.
    float factor = std::sin(std::acos(w)) / length;
    return {w, x * factor, y * factor, z * factor};
}

void ZQuatToAxisAngle(const CZQuat& q, CZVector3* axis, float* angle) {
    *angle = float(2 * std::acos(std::clamp(double(q.w), -1.0, 1.0)));
    double length = VectorLength(q);
    double factor = length == 0 ? 0 : 1 / length;
    *axis = {float(q.x * factor), float(q.y * factor), float(q.z * factor)};
}

int ZQuatRead(CZQuat* q, CZIStream& stream) {
    // Reads straight into the fields from w on, so their order in the struct is also the order in
    // the stream.
    return stream.ReadFloats(&q->w, 4);
}

int ZQuatWrite(const CZQuat& q, CZOStream& stream) {
    return stream.WriteFloats(&q.w, 4);
}

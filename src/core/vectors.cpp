#include "core/vectors.h"

#include "core/persist_context.h"

namespace {

double SquaredLength(const CZVector2& v) {
    return double(v.x) * v.x + double(v.y) * v.y;
}
double SquaredLength(const CZVector3& v) {
    return double(v.x) * v.x + double(v.y) * v.y + double(v.z) * v.z;
}
double SquaredLength(const CZVector4& v) {
    return double(v.x) * v.x + double(v.y) * v.y + double(v.z) * v.z + double(v.w) * v.w;
}

template <class T>
int CompareLengths(const T& a, const T& b) {
    if (a.Equals(b)) return 0;
    double lengthA = SquaredLength(a), lengthB = SquaredLength(b);
    return lengthA < lengthB ? -1 : lengthA > lengthB ? 1 : 0;
}

// Whether all components differ by less than the tolerance, which is a fraction of the first vector's length.
template <class T>
bool DiffersByLessThan(const T& a, const T& b, int count, float tolerance) {
    double scale = SquaredLength(a);
    if (scale == 0) return SquaredLength(b) == 0;
    for (int i = 0; i < count; i++) {
        double d = double(a[i]) - b[i];
        if (!(d * d / scale < double(tolerance) * tolerance)) return false;
    }
    return true;
}

// The nearest multiple of step, halves away from zero. With a step of 0, the value doesn't change.
float SnapComponent(float value, float step) {
    if (step == 0) return value;
    float cells = std::trunc(value * (1 / step) + (value > 0 ? 0.5f : -0.5f));
    return cells * step + 0.0f;  // turns -0 into 0
}

// Scales to unit length in single precision, unless the length is already close to 1.
CZVector3 QuicklyNormalized(const CZVector3& v) {
    float squared = v.LengthSquared();
    if (squared <= 0 || std::abs(squared - 1) < 1e-5f) return v;
    return v * (1 / std::sqrt(squared));
}

}  // namespace

void CZVector2::Normalize() {
    double squared = SquaredLength(*this);
    if (std::abs(squared - 1) < 1e-5) return;
    if (squared == 0) {
        *this = {1, 0};
        return;
    }
    double factor = 1 / std::sqrt(squared);
    *this = {float(x * factor), float(y * factor)};
}

void CZVector2::SnapToGrid(float step) {
    *this = {SnapComponent(x, step), SnapComponent(y, step)};
}

int CZVector2::ClassifyInSector(const CZVector2& a, const CZVector2& b) const {
    enum { kInside, kOutside, kOnBorder };
    auto cross = [](const CZVector2& u, const CZVector2& v) { return double(u.x) * v.y - double(u.y) * v.x; };
    auto dot = [](const CZVector2& u, const CZVector2& v) { return double(u.x) * v.x + double(u.y) * v.y; };

    // Both borders have the same direction, so there is no inside.
    double opening = cross(a, b);
    if (opening == 0 && dot(a, b) >= 0) return kOnBorder;

    // The first border decides for a direction before it in a convex sector, and for one after it in a reflex
    // sector.
    double fromA = cross(a, *this);
    if (fromA == 0 && dot(*this, a) >= 0) return kOnBorder;
    if (opening > 0 && fromA < 0) return kOutside;
    if (opening <= 0 && fromA > 0) return kInside;

    // Otherwise the second border decides.
    double toB = cross(*this, b);
    return toB == 0 ? kOnBorder : toB < 0 ? kOutside : kInside;
}

bool CZVector2::NearlyEqualsRelative(const CZVector2& other, float tolerance) const {
    return DiffersByLessThan(*this, other, 2, tolerance);
}

int CZVector2::Compare(const CZVector2& other) const {
    return CompareLengths(*this, other);
}

int CZVector2::Read(CZIStream& stream) {
    return stream.ReadFloats(&x, 2);
}

int CZVector2::Write(CZOStream& stream) const {
    return stream.WriteFloats(&x, 2);
}

void CZVector3::SetLength(float length) {
    double present = std::sqrt(SquaredLength(*this));
    if (present == 0) return;
    double factor = std::abs(length) / present;
    *this = {float(x * factor), float(y * factor), float(z * factor)};
}

void CZVector3::SnapToGrid(float step) {
    *this = {SnapComponent(x, step), SnapComponent(y, step), SnapComponent(z, step)};
}

int CZVector3::GetDominantAxis() const {
    float ax = std::abs(x), ay = std::abs(y), az = std::abs(z);
    if (ax >= ay && ax >= az) return 0;
    return ay >= az ? 1 : 2;
}

int CZVector3::GetDominantDirection() const {
    int axis = GetDominantAxis();
    return (*this)[axis] < 0 ? axis + 3 : axis;
}

void CZVector3::GetAxisOrder(int order[3]) const {
    order[0] = 0;
    order[1] = 1;
    order[2] = 2;
    // Only swap for strictly larger values, so that equal ones keep their order.
    const CZVector3& v = *this;
    if (v[order[1]] > v[order[0]]) std::swap(order[0], order[1]);
    if (v[order[2]] > v[order[1]]) std::swap(order[1], order[2]);
    if (v[order[1]] > v[order[0]]) std::swap(order[0], order[1]);
}

bool CZVector3::NearlyEqualsRelative(const CZVector3& other, float tolerance) const {
    return DiffersByLessThan(*this, other, 3, tolerance);
}

int CZVector3::Compare(const CZVector3& other) const {
    return CompareLengths(*this, other);
}

int CZVector3::Read(CZIStream& stream) {
    return stream.ReadFloats(&x, 3);
}

int CZVector3::Write(CZOStream& stream) const {
    return stream.WriteFloats(&x, 3);
}

bool CZVector4::NearlyEquals(const CZVector4& other, float tolerance) const {
    if (tolerance == 0) return Equals(other);
    for (int i = 0; i < 4; i++) {
        if (!(std::abs((*this)[i] - other[i]) <= tolerance)) return false;
    }
    return true;
}

int CZVector4::Compare(const CZVector4& other) const {
    return CompareLengths(*this, other);
}

int CZVector4::Read(CZIStream& stream) {
    return stream.ReadFloats(&x, 4);
}

int CZVector4::Write(CZOStream& stream) const {
    return stream.WriteFloats(&x, 4);
}

int CZVector3Pair::Read(CZIStream& stream) {
    int status = first.Read(stream);
    return ZFailed(status) ? status : second.Read(stream);
}

int CZVector3Pair::Write(CZOStream& stream) const {
    int status = first.Write(stream);
    return ZFailed(status) ? status : second.Write(stream);
}

float ZVectorAngle(const CZVector3& a, const CZVector3& b) {
    double lengths = double(a.Length()) * b.Length();
    if (lengths == 0) return 0;
    // Rounding can make the dot product exceed the product of the lengths.
    double dot = a.Dot(b);
    return float(std::acos(dot / std::max(lengths, std::abs(dot))));
}

float ZSignedVectorAngle(const CZVector3& a, const CZVector3& b, const CZVector3& reference) {
    double scale = 1 / (double(a.Length()) * b.Length());
    double cosine = a.Dot(b) * scale;
    ZClamp(&cosine, -1, 1);
    CZVector3 normal;
    normal.SetCross(a, b);
    double sine = normal.Length() * scale;

    // Parallel vectors have no side.
    if (sine >= 1e-6) {
        float side = reference.Dot(normal);
        if (side == 0) return 0;
        if (side < 0) sine = -sine;
    }
    return float(std::atan2(sine, cosine));
}

bool ZTripleProductPositive(const CZVector3& a, const CZVector3& b, const CZVector3& c) {
    CZVector3 normal;
    normal.SetCross(a, b);
    return normal.Dot(c) > 0;
}

CZVector3 ZPerpendicularPart(const CZVector3& a, const CZVector3& b) {
    CZVector3 unitA = QuicklyNormalized(a), unitB = QuicklyNormalized(b);
    float along = unitA.Dot(unitB);
    if (std::abs(along) < 1e-5f) return unitB;
    if (std::abs(along - 1) < 1e-5f) return {};
    CZVector3 part = unitB - unitA * along;
    part.Normalize();
    return part;
}

bool ZAddToOrthonormalBasis(const CZVector3& v, CZVector3 basis[3], int* count) {
    if (*count >= 3) return false;
    CZVector3 unit;
    unit.SetNormalized(v);
    CZVector3 rest = unit;
    for (int i = 0; i < *count; i++) rest -= basis[i] * basis[i].Dot(unit);

    if (!(std::abs(rest[rest.GetDominantAxis()]) >= 1e-5f)) return false;
    rest.Normalize();
    basis[(*count)++] = rest;
    return true;
}

bool ZInvertMatrix2(CZMatrix2* m) {
    const float determinant = m->Determinant();
    if (!(std::abs(determinant) >= 1e-5f)) return false;
    const float factor = 1 / determinant;
    *m = {m->d * factor, -m->b * factor, -m->c * factor, m->a * factor};
    return true;
}

bool ZInvertMatrix2OfAnySize(CZMatrix2* m) {
    // Scale it so that the two products in its determinant add up to 1.
    const float products = std::abs(m->a * m->d) + std::abs(m->b * m->c);
    if (!(products > 0)) return false;
    const float scale = 1 / std::sqrt(products);
    CZMatrix2 scaled = {m->a * scale, m->b * scale, m->c * scale, m->d * scale};
    if (!ZInvertMatrix2(&scaled)) return false;
    *m = {scaled.a * scale, scaled.b * scale, scaled.c * scale, scaled.d * scale};
    return true;
}

int ZReadByte(uint8_t* value, CZIStream& stream) {
    return stream.ReadByte(value);
}
int ZReadShort(int16_t* value, CZIStream& stream) {
    return stream.ReadShort(value);
}
int ZReadInt(int32_t* value, CZIStream& stream) {
    return stream.ReadInt(value);
}
int ZWriteByte(uint8_t value, CZOStream& stream) {
    return stream.WriteByte(value);
}
int ZWriteShort(int16_t value, CZOStream& stream) {
    return stream.WriteShort(value);
}
int ZWriteInt(int32_t value, CZOStream& stream) {
    return stream.WriteInt(value);
}

// Evaluates maps at a time, including the curves between keys.
#include <algorithm>
#include <climits>
#include <cmath>

#include "animation/keyed_anim_map.h"
#include "core/polygon_math.h"
#include "geometry/geometry.h"

int ZTruncateToLong(double value) {
    if (std::isnan(value)) return 0;
    return value >= INT_MAX ? INT_MAX : value <= INT_MIN ? INT_MIN : int(value);
}

namespace {

// Adds a part of the difference between two values.
template <class T>
T Advance(const T& value, const T& from, const T& to, float part) {
    // With value equal to from, this interpolates; with a key's value and its two neighbours, it
    // places a control point.
    return value + (to - from) * part;
}
// The difference is taken in 64 bits, since two ints can lie further apart than an int can hold.
// The step is truncated, not the sum, so ways up and down mirror each other: half way from 10 to
// 15 is 12, and from 10 to 5 it is 8.
int Advance(int value, int from, int to, float part) {
    return ZTruncateToLong(double(value) + std::trunc(float(int64_t(to) - from) * part));
}

template <class T>
T Blend(const double weights[4], const T& a, const T& b, const T& c, const T& d) {
    return a * float(weights[0]) + b * float(weights[1]) + c * float(weights[2]) + d * float(weights[3]);
}
double BlendNumbers(const double weights[4], double a, double b, double c, double d) {
    return weights[0] * a + weights[1] * b + weights[2] * c + weights[3] * d;
}
float Blend(const double weights[4], float a, float b, float c, float d) {
    return float(BlendNumbers(weights, a, b, c, d));
}
// Truncates once, after the sum. Weights 0.125, 0.375, 0.375 and 0.125 with the values 1, 1, 3 and
// 3 give 2; truncating the products one by one would give 1.
int Blend(const double weights[4], int a, int b, int c, int d) {
    return ZTruncateToLong(BlendNumbers(weights, a, b, c, d));
}

// Types without curves use steps instead.
int WithoutCurve(int interp) {
    // FindPlace reports a part of 0 for steps, so the earlier key's value holds until the time of
    // the next key.
    return interp == kZInterpBezier ? int(kZInterpStep) : interp;
}

// Writes the results of a function to the first vertices of a geometry.
template <class F>
void WritePositions(size_t count, bool additive, CZGeometry* target, const F& getPosition) {
    const unsigned reading = additive ? unsigned(kZGeomReadPositions) : 0;
    // The access is opened before the count and the pointer are fetched, and it lasts until the
    // function returns, so it covers the whole loop. Additive writing also asks to read, as it
    // needs the old positions.
    const CZGeometryAccess access(target, kZGeomWritePositions | reading);
    // Surplus positions are dropped and surplus vertices stay as they are: 10 positions for 8
    // vertices write 8.
    count = std::min(count, size_t(target->GetVertexCount()));
    CZVector3* positions = target->GetPositions();
    for (size_t i = 0; i < count; i++)
        positions[i] = additive ? positions[i] + getPosition(i) : getPosition(i);
}

}  // namespace

// ---- Finding keys

int CZKeyedAnimMap::FindKey(float time) const {
    const int count = GetKeyCount();
    if (count == 0 || time < GetKeyTime(0)) return -1;
    // The index is just a starting point and doesn't change the result. It can be -1 after a
    // failed search, or too large when there are fewer keys than before.
    if (m_lastFound < 0 || m_lastFound >= count) m_lastFound = 0;

    // As keys are in order of time, one direction is enough. With keys at 0, 1 and 2 and a start
    // at the last one, time 0.5 goes back to index 0.
    const int step = time > GetKeyTime(m_lastFound) ? 1 : -1;
    for (int i = m_lastFound; i >= 0 && i < count; i += step)
        if (IsInKeyInterval(i, time)) return m_lastFound = i;
    // NaN ends here, because it fails the comparisons with key times.
    return m_lastFound = -1;
}

// A time exactly on a key belongs to that key, not to the one before. The last interval has no
// end, so later times find the last key.
bool CZKeyedAnimMap::IsInKeyInterval(int index, float time) const {
    return time >= GetKeyTime(index) && (index + 1 == GetKeyCount() || time < GetKeyTime(index + 1));
}

CZKeyedAnimMap::Place CZKeyedAnimMap::FindPlace(float time, int interp) const {
    const int key = FindKey(time);
    // Callers must test the key for -1 before they look at the part, which is 0 in that case too.
    // A part other than 0 guarantees that key + 1 exists.
    if (key < 0 || key + 1 == GetKeyCount() || interp <= kZInterpStep || interp > kZInterpLast)
        return {key, 0};
    const float start = GetKeyTime(key);
    // The time is at or after start and before the next key, so the divisor is above 0. Keys at 1
    // and 3 give 0.25 for time 1.5.
    const float part = (time - start) / (GetKeyTime(key + 1) - start);
    return {key, interp == kZInterpEased ? ZEaseInOut(part) : part};
}

// In a looping animation the first and last keys have the same value, so the neighbours across the ends are
// the second key from either end.
int CZKeyedAnimMap::GetPrevKeyIndex(int index, bool wrapped) const {
    if (index > 0) return index - 1;
    // With four keys, the wrapped neighbour before key 0 is key 2. A single key stays its own
    // neighbour; the subtraction would give -1.
    return wrapped && GetKeyCount() > 1 ? GetKeyCount() - 2 : 0;
}

int CZKeyedAnimMap::GetNextKeyIndex(int index, bool wrapped) const {
    if (index + 1 < GetKeyCount()) return index + 1;
    return wrapped && GetKeyCount() > 1 ? 1 : index;
}

// ---- Numbers and vectors

template <class TKey>
typename TKey::Value CZCurveKeyedAnimMap<TKey>::GetValueAt(float time, int interp, int beforeMode,
                                                           int afterMode) const {
    const auto [index, part] = this->FindPlace(time, interp);
    // The end modes don't change the time here: before the first key the result is the zero of the
    // type, even with kZAnimHold.
    if (index < 0) return Value();
    const TKey& key = this->GetKey(index);
    if (part == 0) return key.value;
    const TKey& next = this->GetKey(index + 1);
    if (interp != kZInterpBezier) return Advance(key.value, key.value, next.value, part);

    // A loop replaces just the control point at the outer end of the first or last segment. With
    // two keys, one segment can use both replacements.
    const bool fromLoop = beforeMode == kZAnimLoop && index == 0;
    const bool intoLoop = afterMode == kZAnimLoop && index + 2 == this->GetKeyCount();
    double weights[4];
    ZBezierWeights(part, weights);
    return Blend(weights, key.value, fromLoop ? m_startControl : key.outControl,
                 intoLoop ? m_endControl : next.inControl, next.value);
}

template <class TKey>
void CZCurveKeyedAnimMap<TKey>::ComputeKeyTangents(int index) {
    // The controls lie on opposite sides of the value, along the line between the neighbours.
    // Values 0, 10, 40 and a tension of 0.25 give the middle key 0 and 20. An end key counts as
    // its own neighbour.
    TKey& key = this->GetKey(index);
    const Value& previous = this->GetKeyValue(this->GetPrevKeyIndex(index, false));
    const Value& next = this->GetKeyValue(this->GetNextKeyIndex(index, false));
    key.inControl = Advance(key.value, next, previous, this->GetTension());
    key.outControl = Advance(key.value, previous, next, this->GetTension());
}

template <class TKey>
void CZCurveKeyedAnimMap<TKey>::ComputeStartTangent() {
    if (this->GetKeyCount() == 0) return;
    // With values 0, 10, 20, 0 and a tension of 0.25, the neighbours are 20 and 10, which gives
    // -2.5.
    m_startControl = Advance(this->GetKeyValue(0), this->GetKeyValue(this->GetPrevKeyIndex(0, true)),
                             this->GetKeyValue(this->GetNextKeyIndex(0, true)), this->GetTension());
}

template <class TKey>
void CZCurveKeyedAnimMap<TKey>::ComputeEndTangent() {
    const int last = this->GetKeyCount() - 1;
    if (last < 0) return;
    // The neighbours are swapped because this control arrives at the key. The same values give
    // 2.5, opposite the start control, so the curve passes the seam without a bend.
    m_endControl = Advance(this->GetKeyValue(last), this->GetKeyValue(this->GetNextKeyIndex(last, true)),
                           this->GetKeyValue(this->GetPrevKeyIndex(last, true)), this->GetTension());
}

// The member templates are defined in this source file, so a further key type needs its own line
// here, after the definitions, or other sources can't link to them.
template class CZCurveKeyedAnimMap<CZAnimKey_Float>;
template class CZCurveKeyedAnimMap<CZAnimKey_Long>;
template class CZCurveKeyedAnimMap<CZAnimKey_Vct2>;
template class CZCurveKeyedAnimMap<CZAnimKey_Vct3>;

// ---- Bools and colours

bool CZKeyedAnimMap_Bool::GetValueAt(float time) const {
    const int index = FindKey(time);
    // The index is tested first, so times before the first key give false.
    return index >= 0 && GetKeyValue(index);
}

CZColor CZKeyedAnimMap_Color::GetValueAt(float time, int interp, int beforeMode, int afterMode) const {
    const auto [index, part] = FindPlace(time, WithoutCurve(interp));
    if (index < 0) return {};
    const CZColor& from = GetKeyValue(index);
    if (part == 0) return from;
    const CZColor& to = GetKeyValue(index + 1);
    CZColor color(from.r + (to.r - from.r) * part, from.g + (to.g - from.g) * part,
                  from.b + (to.b - from.b) * part);
    color.Clamp();
    return color;
}

// ---- Orientations

CZOrientation CZKeyedAnimMap_Ori::GetValueAt(float time, int interp, int beforeMode, int afterMode) const {
    const auto [index, part] = FindPlace(time, interp);
    if (index < 0) return {};
    const CZAnimKey_Ori& key = GetKey(index);
    if (part == 0) return key.value;
    const CZAnimKey_Ori& next = GetKey(index + 1);
    if (interp != kZInterpBezier) {
        CZOrientation value;
        value.SetInterpolated(key.value, next.value, part);
        return value;
    }
    const bool fromLoop = beforeMode == kZAnimLoop && index == 0;
    const bool intoLoop = afterMode == kZAnimLoop && index + 2 == GetKeyCount();
    return CZOrientation::FromQuat(ZQuatSquad(key.GetQuat(), fromLoop ? m_startControl : key.control,
                                              intoLoop ? m_endControl : next.control, next.GetQuat(), part));
}

CZQuat CZKeyedAnimMap_Ori::ComputeSquadControl(int previous, int index, int next) const {
    const CZQuat quat = GetKey(index).GetQuat();
    // For unit quaternions the conjugate is the inverse.
    CZQuat inverse = quat;
    ZQuatConjugate(&inverse);

    // The rotations to both neighbours, each the shorter way.
    const auto wayTo = [&](int neighbour) {
        CZQuat target = GetKey(neighbour).GetQuat();
        // A quaternion and its negative are the same rotation. A negative dot product means a turn
        // of more than 180 degrees, which the negation shortens.
        if (ZQuatDot(quat, target) < 0) ZQuatNegate(&target);
        return ZQuatLog(ZQuatMultiply(inverse, target));
    };
    const CZQuat a = wayTo(next), b = wayTo(previous);
    // Equal turns to opposite sides cancel out, and the control is the key itself. At an end key
    // whose only neighbour is 40 degrees away, the bend is 10 degrees away from that neighbour.
    const CZQuat bend = ZQuatExp({0, -0.25f * (a.x + b.x), -0.25f * (a.y + b.y), -0.25f * (a.z + b.z)});
    // The tension scales the bend: 0 removes it, 1 keeps it whole.
    return ZQuatMultiply(quat, ZQuatPower(bend, GetTension()));
}

void CZKeyedAnimMap_Ori::ComputeKeyTangents(int index) {
    // One control serves both sides of the key, since the formula treats both neighbours alike.
    GetKey(index).control =
        ComputeSquadControl(GetPrevKeyIndex(index, false), index, GetNextKeyIndex(index, false));
}

void CZKeyedAnimMap_Ori::ComputeStartTangent() {
    if (GetKeyCount() == 0) return;
    m_startControl = ComputeSquadControl(GetPrevKeyIndex(0, true), 0, GetNextKeyIndex(0, true));
}

void CZKeyedAnimMap_Ori::ComputeEndTangent() {
    const int last = GetKeyCount() - 1;
    if (last < 0) return;
    m_endControl = ComputeSquadControl(GetPrevKeyIndex(last, true), last, GetNextKeyIndex(last, true));
}

// ---- Vertex positions

void CZKeyedAnimMap_Geom::ApplyAt(float time, int interp, bool additive, CZGeometry* target) const {
    const auto [index, part] = FindPlace(time, WithoutCurve(interp));
    if (index < 0) return;
    if (part == 0) return ApplyKey(index, additive, target);
    const std::vector<CZVector3>&from = GetPositions(index), &to = GetPositions(index + 1);
    // Only vertices that both keys have are blended. The part is copied by name because C++17
    // lambdas can't capture a structured binding.
    WritePositions(std::min(from.size(), to.size()), additive, target,
                   [&, part = part](size_t i) { return from[i] + (to[i] - from[i]) * part; });
}

void CZKeyedAnimMap_Geom::ApplyKey(int index, bool additive, CZGeometry* target) const {
    // The range test also covers ApplyFirst and ApplyLast on a map without keys, which pass 0 and
    // -1.
    if (index < 0 || index >= GetKeyCount() || GetBaseKey(index)->NamesPaletteEntry()) return;
    const std::vector<CZVector3>& positions = GetPositions(index);
    WritePositions(positions.size(), additive, target, [&](size_t i) { return positions[i]; });
}

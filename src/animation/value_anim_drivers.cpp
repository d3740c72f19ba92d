/*
 * Writes the values of keyed maps to entity parameters. The template evaluates its map, combines
 * the result with the present value if the driver is additive, and writes it through Param, whose
 * overloads choose the entity's call by the value's type. The geometry driver instead lets its map
 * change the vertices directly. When a driver is read, ReadData loads the parameter id, which
 * ReadLinks then uses to settle the final target.
 */
#include "animation/value_anim_drivers.h"

#include <type_traits>

#include "core/persist_context.h"
#include "entity/entity_addr.h"
#include "entity/entity_refs.h"
#include "geometry/geometry.h"

namespace {

constexpr unsigned kQualifierBound = 7;  // as much as the record's byte can hold

// Only values with several components can be in a frame that a qualifier selects.
template <class T>
constexpr bool kHasQualifier = std::is_class_v<T>;

// Orientations and colours are limited to the interpolations that IsWithoutCurve accepts; other
// types leave the choice to the base class.
template <class T>
constexpr bool kFollowsCurves = !std::is_same_v<T, CZOrientation> && !std::is_same_v<T, CZColor>;

// A parameter of an entity, by the type of its value.
struct Param {
    CZEntity* entity;
    int id;
    int qualifier;

    // Numbers have no frame, so the qualifier isn't passed on for them. There is no overload for
    // bool, because ApplyAtTime never reads the present value of one.
    void Get(int* value) const { *value = entity->GetParamLongAt(id, 0, 0); }
    void Get(float* value) const { *value = entity->GetParamFloatAt(id, 0, 0); }
    void Get(CZVector2* value) const { entity->GetParamVct2At(id, 0, qualifier, value); }
    void Get(CZVector3* value) const { entity->GetParamVct3At(id, 0, qualifier, value); }
    void Get(CZOrientation* value) const { entity->GetParamOriAt(id, 0, qualifier, value); }
    void Get(CZColor* value) const { entity->GetParamColorAt(id, 0, qualifier, value); }

    // Without this overload a bool would be promoted to int and written as a long.
    void Set(bool value) const { entity->SetParamBoolAt(id, 0, value); }
    void Set(int value) const { entity->SetParamLongAt(id, 0, 0, value); }
    void Set(float value) const { entity->SetParamFloatAt(id, 0, 0, value); }
    void Set(const CZVector2& value) const { entity->SetParamVct2At(id, 0, qualifier, value); }
    void Set(const CZVector3& value) const { entity->SetParamVct3At(id, 0, qualifier, value); }
    void Set(const CZOrientation& value) const { entity->SetParamOriAt(id, 0, qualifier, value); }
    void Set(const CZColor& value) const { entity->SetParamColorAt(id, 0, qualifier, value); }
};

// Puts the present value on the left. For int, orientation and colour the compiler prefers the
// plain functions below.
template <class T>
void AddTo(const T& current, T* value) {
    *value = current + *value;
}
// Adds as unsigned, so an overflow wraps instead of being undefined: 2147483647 plus 1 gives
// -2147483648.
void AddTo(int current, int* value) {
    *value = int(unsigned(current) + unsigned(*value));
}
void AddTo(const CZOrientation& current, CZOrientation* value) {
    // The order matters for rotations: the present orientation becomes the left factor, as in the
    // general case.
    value->PreMultiplyBy(current);
}
void AddTo(const CZColor& current, CZColor* value) {
    value->Add(current);
}

}  // namespace

template <class TMap>
CZValueAnimDriver<TMap>::CZValueAnimDriver() {
    // There is nothing between false and true to blend, so these drivers start out with steps.
    if (std::is_same_v<typename TMap::Value, bool>) SetInterpolation(kZInterpStep);
}

template <class TMap>
void CZValueAnimDriver<TMap>::Reset() {
    CZAnimDriver::Reset();
    m_targetParamId = kZNoParam;
    m_qualifier = kDefaultQualifier;
}

template <class TMap>
bool CZValueAnimDriver<TMap>::AcceptsInterpolation(int interp) const {
    return kFollowsCurves<typename TMap::Value> ? CZAnimDriver::AcceptsInterpolation(interp)
                                                : IsWithoutCurve(interp);
}

template <class TMap>
void CZValueAnimDriver<TMap>::ApplyAtTime(float localTime, int beforeMode, int afterMode) {
    using Value = typename TMap::Value;
    Value value{};
    // Without a value for this time the parameter isn't touched.
    if (!this->template Evaluate<TMap>(localTime, beforeMode, afterMode, &value)) return;
    const Param param{m_target, m_targetParamId, m_qualifier};
    // Has to be decided at compile time, since Param has no Get for bool and the block wouldn't
    // compile for it.
    if constexpr (!std::is_same_v<Value, bool>) {
        if (IsAdditive()) {
            Value current{};
            param.Get(&current);
            // If the parameter holds 5 and the map gives 2, 7 is written. Unless something
            // restores the 5 before the next update, that one writes 9.
            AddTo(current, &value);
        }
    }
    param.Set(value);
}

template <class TMap>
int CZValueAnimDriver<TMap>::WriteData(CZOStream& stream) {
    const int status = CZAnimDriver::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteLong(m_targetParamId);
    // Only types with several components carry this field, so ReadData must make the same
    // distinction or it would lose its place in the stream. The qualifier has to lie within 0 to
    // 7; the default of 2 does.
    if (kHasQualifier<typename TMap::Value>) stream.WriteBoundedValue(kQualifierBound, unsigned(m_qualifier));
    return stream.GetStatus();
}

template <class TMap>
int CZValueAnimDriver<TMap>::ReadData(CZIStream& stream) {
    int status = CZAnimDriver::ReadData(stream);
    // An orientation can't follow curves, so a Bezier setting from the stream is replaced by
    // linear.
    if (std::is_same_v<typename TMap::Value, CZOrientation> && GetInterpolation() == kZInterpBezier)
        SetInterpolation(kZInterpLinear);
    if (!ZFailed(status)) status = stream.ReadLong(&m_targetParamId);
    if (!ZFailed(status) && kHasQualifier<typename TMap::Value>)
        status = stream.ReadBoundedValue(kQualifierBound, &m_qualifier);
    return status;
}

template <class TMap>
int CZValueAnimDriver<TMap>::WriteRefs(CZOStream& stream) {
    int status = CZAnimDriver::WriteRefs(stream);
    // The map goes before the target, the order in which ReadLinks takes them.
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_map);
    return ZFailed(status) ? status : ZWriteRef(*this, stream, m_target);
}

template <class TMap>
int CZValueAnimDriver<TMap>::ReadLinks(CZIStream& stream) {
    TMap* map = nullptr;
    CZEntity* target = nullptr;
    int status = ZReadRef(*this, stream, TMap::kClass, &map);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassIOEntity, &target);
    if (ZFailed(status)) return status;

    // The members are assigned only after both references were read, so a failure leaves the
    // previous ones in place.
    m_map = map;
    // The call can hand back another entity and change the parameter id, so m_target needn't be
    // the entity that the stream named. It works on the id from ReadData, which must therefore
    // have run before.
    m_target = static_cast<CZIOEntity*>(target->FindParamOfOldStream(stream, &m_targetParamId));
    return status;
}

// The template's members are defined in this source file, so each map type needs its instantiation
// here. A driver for a new type won't link without one.
template class CZValueAnimDriver<CZKeyedAnimMap_Float>;
template class CZValueAnimDriver<CZKeyedAnimMap_Long>;
template class CZValueAnimDriver<CZKeyedAnimMap_Bool>;
template class CZValueAnimDriver<CZKeyedAnimMap_Vct2>;
template class CZValueAnimDriver<CZKeyedAnimMap_Vct3>;
template class CZValueAnimDriver<CZKeyedAnimMap_Ori>;
template class CZValueAnimDriver<CZKeyedAnimMap_Color>;

// ---- Vertices

void CZGeomAnimDriver::Init(CZIOEntity* timeSource, int timeParamId, CZKeyedAnimMap_Geom* map,
                            CZGeometry* target) {
    // Takes the exact types of map and target, as ReadLinks does, because ApplyAtTime casts both
    // back without a check.
    CZAnimDriver::Init(timeSource, timeParamId, map, target);
}

int CZGeomAnimDriver::GetTargetParamId() const {
    return kZParamGeomPositions;
}

void CZGeomAnimDriver::ApplyAtTime(float localTime, int beforeMode, int afterMode) {
    if (!m_map || !m_target) return;
    const auto* map = static_cast<const CZKeyedAnimMap_Geom*>(m_map);
    auto* target = static_cast<CZGeometry*>(m_target);
    // With keys from 1 to 5, time 0 applies the first key and time 6 the last, but only if the
    // mode on that side is hold; otherwise the vertices stay as they are. Times 1 and 5 themselves
    // still count as inside and go through ApplyAt.
    if (localTime < map->GetStartTime()) {
        if (beforeMode == kZAnimHold) map->ApplyFirst(IsAdditive(), target);
    } else if (localTime > map->GetEndTime()) {
        if (afterMode == kZAnimHold) map->ApplyLast(IsAdditive(), target);
    } else {
        map->ApplyAt(localTime, GetInterpolation(), IsAdditive(), target);
    }
}

int CZGeomAnimDriver::WriteRefs(CZOStream& stream) {
    int status = CZAnimDriver::WriteRefs(stream);
    // Map first, then geometry, to match ReadLinks.
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_map);
    return ZFailed(status) ? status : ZWriteRef(*this, stream, m_target);
}

int CZGeomAnimDriver::ReadLinks(CZIStream& stream) {
    CZKeyedAnimMap_Geom* map = nullptr;
    CZGeometry* target = nullptr;
    int status = ZReadRef(*this, stream, kZClassKeyedAnimMap_Geom, &map);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassGeometry, &target);
    if (ZFailed(status)) return status;
    m_map = map;
    m_target = target;
    return status;
}

// The keys of a map, as parameters, in streams and while they are edited.
#include "animation/keyed_anim_map.h"

#include <algorithm>
#include <cfloat>
#include <type_traits>

#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/scalar.h"
#include "core/time_stamp.h"
#include "geometry/geometry.h"

namespace {

// WriteData and ReadData must pass the same bound, or the value is read differently from how it
// was written.
constexpr int kLargestReserved = 10;
// ReadCount gets this as the least that one key takes up in a stream, so it has to stay in step
// with what the keys write.
constexpr int kSmallestKeyRecord = 8;  // time and palette index
// Three views of the same list of keys: the key as a whole, its time and its value. References to
// elements of all three must be updated together whenever an index changes.
constexpr int kKeyParams[] = {kZParamAnimKey, kZParamAnimKeyTime, kZParamAnimKeyValue};

bool IsKeyParam(int id) {
    // Relies on the numbers of the key parameters being contiguous, with kZParamAnimKey first and
    // kZParamAnimKeyValue last.
    return id >= kZParamAnimKey && id <= kZParamAnimKeyValue;
}

// The number of components that a key shows for a type of value.
int GetNumberCount(int valueType) {
    // An orientation counts as three because it is shown as its angles. Zero means that a key of
    // this type can't be shown as numbers at all.
    switch (valueType) {
        case kZParamTypeBool:
        case kZParamTypeLong:
        case kZParamTypeFloat:
            return 1;
        case kZParamTypeVct2:
            return 2;
        case kZParamTypeVct3:
        case kZParamTypeOri:
        case kZParamTypeColor:
            return 3;
        default:
            return 0;
    }
}

// The array needs room for GetNumberCount components. Types without numbers leave it untouched.
void ToNumbers(const CZParamValue& value, float* numbers) {
    switch (value.GetType()) {
        case kZParamTypeBool:
            numbers[0] = value.GetBool() ? 1.0f : 0.0f;
            break;
        case kZParamTypeLong:
            numbers[0] = float(value.GetLong());
            break;
        case kZParamTypeFloat:
            numbers[0] = value.GetFloat();
            break;
        case kZParamTypeVct2:
            for (int i = 0; i < 2; i++) numbers[i] = value.GetVector2()[i];
            break;
        case kZParamTypeVct3:
            for (int i = 0; i < 3; i++) numbers[i] = value.GetVector3()[i];
            break;
        case kZParamTypeOri:
            for (int i = 0; i < 3; i++) numbers[i] = value.GetOrientation().GetAngles()[i];
            break;
        case kZParamTypeColor:
            for (int i = 0; i < 3; i++) numbers[i] = value.GetColor()[i];
            break;
        default:
            break;
    }
}

// The reverse of ToNumbers, but not exact for each input: any number except 0 becomes true, an
// integer loses its fraction (2.7 gives 2), and a colour is clamped.
CZParamValue FromNumbers(int type, const float* numbers) {
    CZParamValue value;
    switch (type) {
        case kZParamTypeBool:
            value.SetBool(numbers[0] != 0);
            break;
        case kZParamTypeLong:
            value.SetLong(ZTruncateToLong(numbers[0]));
            break;
        case kZParamTypeFloat:
            value.SetFloat(numbers[0]);
            break;
        case kZParamTypeVct2:
            value.SetVector2({numbers[0], numbers[1]});
            break;
        case kZParamTypeVct3:
            value.SetVector3({numbers[0], numbers[1], numbers[2]});
            break;
        case kZParamTypeOri:
            value.SetEulerAngles(numbers[0], numbers[1], numbers[2]);
            break;
        case kZParamTypeColor: {
            CZColor color(numbers[0], numbers[1], numbers[2]);
            color.Clamp();
            value.SetColor(color);
            break;
        }
        default:
            break;
    }
    return value;
}

// Accessors of a parameter value for each type.
template <int kType, auto kGet, auto kSet>
struct Payload {
    // Lets the templates below compare a C++ type with the type number that a map reports at run
    // time.
    static constexpr int type = kType;
    static auto Get(const CZParamValue& param) { return (param.*kGet)(); }
    static void Set(CZParamValue* param, const auto& value) { (param->*kSet)(value); }
};
// Left undefined, so using a value type without a specialisation fails to compile.
template <class T>
struct PayloadOf;
using P = CZParamValue;
template <>
struct PayloadOf<bool> : Payload<kZParamTypeBool, &P::GetBool, &P::SetBool> {};
template <>
struct PayloadOf<int> : Payload<kZParamTypeLong, &P::GetLong, &P::SetLong> {};
template <>
struct PayloadOf<float> : Payload<kZParamTypeFloat, &P::GetFloat, &P::SetFloat> {};
template <>
struct PayloadOf<CZVector2> : Payload<kZParamTypeVct2, &P::GetVector2, &P::SetVector2> {};
template <>
struct PayloadOf<CZVector3> : Payload<kZParamTypeVct3, &P::GetVector3, &P::SetVector3> {};
template <>
struct PayloadOf<CZOrientation> : Payload<kZParamTypeOri, &P::GetOrientation, &P::SetOrientation> {};
template <>
struct PayloadOf<CZColor> : Payload<kZParamTypeColor, &P::GetColor, &P::SetColor> {};

}  // namespace

void CZKeyedAnimMap::Reset() {
    // Goes through ClearKeys so that references to the keys are told before the base class is
    // reset.
    ClearKeys();
    CZAnimMap::Reset();
}

float CZKeyedAnimMap::GetStartTime() const {
    // The keys are kept sorted by time, so the first and last ones bound the map. An empty map
    // starts and ends at 0.
    return m_keys.empty() ? 0 : m_keys.front()->time;
}

float CZKeyedAnimMap::GetEndTime() const {
    return m_keys.empty() ? 0 : m_keys.back()->time;
}

float CZKeyedAnimMap::GetDuration() const {
    // 0 for an empty map and also for a single key.
    return GetEndTime() - GetStartTime();
}

// ---- Streams

int CZKeyedAnimMap::WriteData(CZOStream& stream) {
    int status = CZAnimMap::WriteData(stream);
    // ReadData expects exactly this order: base data, reserved value, tension, count, keys. The
    // first failure skips everything after it.
    if (!ZFailed(status)) status = stream.WriteBoundedValue(kLargestReserved, unsigned(m_reserved));
    if (!ZFailed(status)) status = stream.WriteFloat(m_tension);
    if (!ZFailed(status)) status = stream.WriteLong(GetKeyCount());
    for (size_t i = 0; i < m_keys.size() && !ZFailed(status); i++) status = m_keys[i]->Write(stream);
    return status;
}

int CZKeyedAnimMap::ReadData(CZIStream& stream) {
    int count = 0;
    int status = CZAnimMap::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadBoundedValue(kLargestReserved, &m_reserved);
    if (!ZFailed(status)) status = stream.ReadFloat(&m_tension);
    if (!ZFailed(status)) status = stream.ReadCount(kSmallestKeyRecord, &count);
    // A failure up to here leaves the old keys in place, although the reserved value and the
    // tension may already have been replaced.
    if (ZFailed(status)) return status;

    // A key is only added once it has been read completely.
    m_palette = nullptr;
    // The palette was dropped along with the old keys, so SetPalette has to be called after
    // reading for keys that name palette entries to take their values from one.
    m_keys.clear();
    m_keys.reserve(size_t(count));
    for (int i = 0; i < count && !ZFailed(status); i++) {
        std::unique_ptr<CZAnimKey> key = CreateKey();
        status = key->Read(stream);
        if (!ZFailed(status)) m_keys.push_back(std::move(key));
    }
    // Also runs when a key failed to read: the keys before it are kept, and their tangents must
    // match them. The failure is still returned.
    RecomputeAllTangents();
    return status;
}

// ---- Keys

bool CZKeyedAnimMap::IsKeyIndexValid(int paramId, int index) const {
    // False for parameters that don't belong to keys, whatever the index.
    return IsKeyParam(paramId) && index >= 0 && index < GetKeyCount();
}

// Whether a time lies between a key (-1 for the start) and the next one.
bool CZKeyedAnimMap::IsFreeBehind(int index, float time) const {
    const float before = index < 0 ? -FLT_MAX : GetKeyTime(index);
    const float behind = index + 1 >= GetKeyCount() ? FLT_MAX : GetKeyTime(index + 1);
    // Both comparisons are strict, so a time that a key already has isn't free. This is what keeps
    // two keys from sharing a time.
    return before < time && time < behind;
}

// Returns false, with nothing changed, if the index is invalid or another key already has the
// wanted time. On success the key may have a different index, so callers mustn't go on using the
// old one.
bool CZKeyedAnimMap::SetKeyTime(int index, float time, bool round) {
    if (index < 0 || index >= GetKeyCount()) return false;
    // Clamped before rounding, so -0.3 becomes 0; with rounding, 1.26 becomes 1.3.
    if (time < 0) time = 0;
    if (round) time = ZRoundToTenth(time);

    // A key that stays between its neighbours keeps its index.
    const float before = index == 0 ? -FLT_MAX : GetKeyTime(index - 1);
    // The first and last keys have no neighbour on one side, and the extreme float values stand
    // for that open end.
    const float behind = index + 1 == GetKeyCount() ? FLT_MAX : GetKeyTime(index + 1);
    if (before < time && time < behind) {
        m_keys[size_t(index)]->time = time;
        return true;
    }

    // Otherwise, remove it and insert it after the last earlier key.
    const int found = FindKey(time);
    if (!IsFreeBehind(found, time)) return false;
    // Taking the key out moves the later ones down by one. Key 1 going behind key 3 therefore
    // lands at 3, while key 3 going behind key 0 lands at 1.
    const int target = index <= found ? found : found + 1;
    m_keys[size_t(index)]->time = time;
    const auto first = m_keys.begin() + std::min(index, target);
    const auto last = m_keys.begin() + std::max(index, target) + 1;
    // Rotates only the keys between the two places by one step. Moving 1 to 3, the keys at 2 and 3
    // slide down to 1 and 2; moving 3 to 1, those at 1 and 2 slide up.
    std::rotate(first, index < target ? first + 1 : last - 1, last);
    if (target == index) return true;

    // Done once the keys are in their new order, so that references follow the moved key and the
    // ones that slid.
    for (const int id : kKeyParams) MoveParamElementRefs(id, index, target);
    // RefreshAfterRemove wants the key that now follows the gap. After a move towards the start,
    // the keys in between slid up, so that key is still at index + 1; after a move towards the end
    // it has slid down to index.
    RefreshAfterRemove(target < index ? index + 1 : index);
    RefreshAfterInsert(target);
    return true;
}

// Returns the index of the new key. If a key already has the rounded time, the result is its index
// or -1, depending on returnExisting, and nothing is created.
int CZKeyedAnimMap::CreateKeyAt(float time, bool returnExisting) {
    time = ZRoundToTenth(time < 0 ? 0 : time);
    const int before = FindKey(time);
    if (!IsFreeBehind(before, time)) return returnExisting ? before : -1;

    std::unique_ptr<CZAnimKey> key = CreateKey();
    // A new key holds its own value rather than naming a palette entry, so it can be edited at
    // once.
    key->paletteIndex = kZKeyOwnValue;
    key->time = time;
    // FindKey gives -1 when the time is before the first key, which makes this an insertion at the
    // front.
    m_keys.insert(m_keys.begin() + (before + 1), std::move(key));
    for (const int id : kKeyParams) InsertParamElementRefs(id, before + 1);
    RefreshAfterInsert(before + 1);
    return before + 1;
}

void CZKeyedAnimMap::RemoveKey(int index) {
    if (index < 0 || index >= GetKeyCount()) return;
    // Held until the end of the function, so the key object outlives the notifications even though
    // it has already left the list.
    const std::unique_ptr<CZAnimKey> key = std::move(m_keys[size_t(index)]);
    m_keys.erase(m_keys.begin() + index);
    for (const int id : kKeyParams) NotifyParamElementRemoved(id, index);
    // The index now belongs to the key that followed the removed one, or equals the count if the
    // last key was removed.
    RefreshAfterRemove(index);
}

void CZKeyedAnimMap::ClearKeys() {
    m_keys.clear();
    // References are dropped for each parameter as a whole, not key by key.
    for (const int id : kKeyParams) NotifyParamRemoved(id);
}

void CZKeyedAnimMap::SetTension(float tension) {
    if (tension < 0) tension = 0;
    if (tension > 1) tension = 1;
    // Compared after clamping, so raising a tension of 1 to 5 costs no recomputation.
    if (tension == m_tension) return;
    m_tension = tension;
    RecomputeAllTangents();
}

void CZKeyedAnimMap::SetPalette(std::shared_ptr<const CZPalette> palette) {
    m_palette = std::move(palette);
    // Must come before the tangents, which are computed from the keys' values.
    TakePaletteValues();
    RecomputeAllTangents();
}

// ---- Updating the curves' control points after a change. Those of a key depend on its neighbours; at the
// ends of the map, also on the second key from the other end

void CZKeyedAnimMap::RecomputeAllTangents() {
    // Every key is computed before the two ends. The refresh functions below keep the same order:
    // keys, then end, then start.
    for (int i = 0; i < GetKeyCount(); i++) ComputeKeyTangents(i);
    ComputeEndTangent();
    ComputeStartTangent();
}

// For a changed value; the number and order of the keys are the same as before.
void CZKeyedAnimMap::RefreshAfterValueChange(int index) {
    const int count = GetKeyCount();
    ComputeKeyTangents(index);
    if (index > 0) ComputeKeyTangents(index - 1);
    if (index < count - 1) ComputeKeyTangents(index + 1);
    // With 6 keys, a change of key 0 updates only the start, key 5 only the end, keys 1 and 4
    // both, and keys 2 and 3 neither.
    if (index == 1 || index >= count - 2) ComputeEndTangent();
    if (index <= 1 || index == count - 2) ComputeStartTangent();
}

void CZKeyedAnimMap::RefreshAfterInsert(int index) {
    const int count = GetKeyCount();
    ComputeKeyTangents(index);
    if (index > 0) ComputeKeyTangents(index - 1);
    if (index < count - 1) ComputeKeyTangents(index + 1);
    // An insertion deep inside the map leaves the first two and last two keys as they were, so the
    // ends stay valid. With 6 keys after the insertion, that holds for indices 2 and 3.
    if (count > 3 && index > 1 && index < count - 2) return;
    ComputeEndTangent();
    ComputeStartTangent();
}

// The index is that of the key behind the gap and may equal the count, in which case only the key
// before the gap is updated.
void CZKeyedAnimMap::RefreshAfterRemove(int index) {
    const int count = GetKeyCount();
    if (index > 0) ComputeKeyTangents(index - 1);
    if (index < count) ComputeKeyTangents(index);
    // With 6 keys left, indices 2 to 4 leave the ends alone. Index 5 doesn't, because the removed
    // key was the second from the end.
    if (count > 2 && index > 1 && index < count - 1) return;
    // Also reached when no key is left, so both functions have to cope with an empty map.
    ComputeEndTangent();
    ComputeStartTangent();
}

// ---- Parameters

int CZKeyedAnimMap::GetParamType(int id) const {
    switch (id) {
        case kZParamAnimMapReserved:
            return kZParamTypeLong;
        case kZParamAnimKey: {
            const int numbers = GetNumberCount(GetValueType());
            // A key is shown as its time followed by its value. One number gives Vct2, two give
            // Vct3 and three give Vct4, which relies on these types having consecutive numbers.
            return numbers == 0 ? int(kZParamTypeNone) : kZParamTypeVct2 + numbers - 1;
        }
        case kZParamAnimKeyTime:
        case kZParamAnimMapTension:
            return kZParamTypeFloat;
        case kZParamAnimKeyValue:
            return GetValueType();
        default:
            return CZAnimMap::GetParamType(id);
    }
}

int CZKeyedAnimMap::GetParamElementCount(int id) const {
    return IsKeyParam(id) ? GetKeyCount() : 1;
}

// The count includes the time, so a map of floats answers only to 2 and a map of colours only to
// 4. False tells the caller to try something else.
bool CZKeyedAnimMap::GetKeyNumbers(int id, int element, int count, float* numbers) const {
    if (id != kZParamAnimKey || !IsKeyIndexValid(id, element) || GetNumberCount(GetValueType()) != count - 1)
        return false;
    CZParamValue value;
    GetKeyParam(element, &value);
    numbers[0] = GetKeyTime(element);
    ToNumbers(value, numbers + 1);
    return true;
}

bool CZKeyedAnimMap::SetKeyNumbers(int id, int element, int count, const float* numbers) {
    if (id != kZParamAnimKey || !IsKeyIndexValid(id, element) || GetNumberCount(GetValueType()) != count - 1)
        return false;
    // The value goes first, because setting the time can move the key and the index would then
    // name another one. If the time is taken, the new value stays and the key keeps its old time.
    SetKeyParam(element, FromNumbers(GetValueType(), numbers + 1));
    SetKeyTime(element, numbers[0], true);
    return true;
}

template <class T>
bool CZKeyedAnimMap::GetKeyValueOf(int id, int element, T* value) const {
    // The map's value type must match T exactly. Asking a map of colours for a float fails here,
    // and the caller goes on to its other cases.
    if (id != kZParamAnimKeyValue || GetValueType() != PayloadOf<T>::type || !IsKeyIndexValid(id, element))
        return false;
    CZParamValue param;
    GetKeyParam(element, &param);
    *value = PayloadOf<T>::Get(param);
    return true;
}

template <class T>
bool CZKeyedAnimMap::SetKeyValueOf(int id, int element, const T& value) {
    if (id != kZParamAnimKeyValue || GetValueType() != PayloadOf<T>::type || !IsKeyIndexValid(id, element))
        return false;
    CZParamValue param;
    PayloadOf<T>::Set(&param, value);
    // Goes through a CZParamValue because this class doesn't know the type of its keys. True means
    // that the parameter was handled here; a key that names a palette entry still refuses the
    // value.
    SetKeyParam(element, param);
    return true;
}

bool CZKeyedAnimMap::GetParamBoolAt(int id, int element) {
    bool value;
    // The local variable is only read when the call has filled it.
    return GetKeyValueOf(id, element, &value) ? value : CZAnimMap::GetParamBoolAt(id, element);
}

void CZKeyedAnimMap::SetParamBoolAt(int id, int element, bool value) {
    if (!SetKeyValueOf(id, element, value)) CZAnimMap::SetParamBoolAt(id, element, value);
}

int CZKeyedAnimMap::GetParamLongAt(int id, int element, int qualifier) {
    int value;
    return GetKeyValueOf(id, element, &value) ? value : CZAnimMap::GetParamLongAt(id, element, qualifier);
}

void CZKeyedAnimMap::SetParamLongAt(int id, int element, int qualifier, int value) {
    if (!SetKeyValueOf(id, element, value)) CZAnimMap::SetParamLongAt(id, element, qualifier, value);
}

float CZKeyedAnimMap::GetParamFloatAt(int id, int element, int qualifier) {
    float value;
    // A map of floats answers for kZParamAnimKeyValue here; the key's time and the tension are
    // floats in every map and are tried next.
    if (GetKeyValueOf(id, element, &value)) return value;
    if (id == kZParamAnimKeyTime && IsKeyIndexValid(id, element)) return GetKeyTime(element);
    if (id == kZParamAnimMapTension) return m_tension;
    return CZAnimMap::GetParamFloatAt(id, element, qualifier);
}

void CZKeyedAnimMap::SetParamFloatAt(int id, int element, int qualifier, float value) {
    if (SetKeyValueOf(id, element, value)) return;
    // An invalid index ends in SetKeyTime, which ignores it, and isn't passed on to the base
    // class.
    if (id == kZParamAnimKeyTime)
        SetKeyTime(element, value, true);
    else if (id == kZParamAnimMapTension)
        SetTension(value);
    else
        CZAnimMap::SetParamFloatAt(id, element, qualifier, value);
}

void CZKeyedAnimMap::GetParamVct2At(int id, int element, int qualifier, CZVector2* value) {
    // A pair can be the value of a key in a map of pairs, or the time and value of a key with a
    // single number. The second case writes through the address of x, so the components must be
    // adjacent floats.
    if (!GetKeyValueOf(id, element, value) && !GetKeyNumbers(id, element, 2, &value->x))
        CZAnimMap::GetParamVct2At(id, element, qualifier, value);
}

void CZKeyedAnimMap::SetParamVct2At(int id, int element, int qualifier, const CZVector2& value) {
    if (!SetKeyValueOf(id, element, value) && !SetKeyNumbers(id, element, 2, &value.x))
        CZAnimMap::SetParamVct2At(id, element, qualifier, value);
}

void CZKeyedAnimMap::GetParamVct3At(int id, int element, int qualifier, CZVector3* value) {
    // Likewise, either a vector value or the time and pair of a key in a map of pairs.
    if (!GetKeyValueOf(id, element, value) && !GetKeyNumbers(id, element, 3, &value->x))
        CZAnimMap::GetParamVct3At(id, element, qualifier, value);
}

void CZKeyedAnimMap::SetParamVct3At(int id, int element, int qualifier, const CZVector3& value) {
    if (!SetKeyValueOf(id, element, value) && !SetKeyNumbers(id, element, 3, &value.x))
        CZAnimMap::SetParamVct3At(id, element, qualifier, value);
}

void CZKeyedAnimMap::GetParamVct4At(int id, int element, int qualifier, CZVector4* value) {
    // No map has values of four components, so this can only be a time with a vector, a colour or
    // the angles of an orientation.
    if (!GetKeyNumbers(id, element, 4, &value->x)) CZAnimMap::GetParamVct4At(id, element, qualifier, value);
}

void CZKeyedAnimMap::SetParamVct4At(int id, int element, int qualifier, const CZVector4& value) {
    if (!SetKeyNumbers(id, element, 4, &value.x)) CZAnimMap::SetParamVct4At(id, element, qualifier, value);
}

void CZKeyedAnimMap::GetParamOriAt(int id, int element, int qualifier, CZOrientation* value) {
    if (!GetKeyValueOf(id, element, value)) CZAnimMap::GetParamOriAt(id, element, qualifier, value);
}

void CZKeyedAnimMap::SetParamOriAt(int id, int element, int qualifier, const CZOrientation& value) {
    if (!SetKeyValueOf(id, element, value)) CZAnimMap::SetParamOriAt(id, element, qualifier, value);
}

void CZKeyedAnimMap::GetParamColorAt(int id, int element, int qualifier, CZColor* value) {
    if (!GetKeyValueOf(id, element, value)) CZAnimMap::GetParamColorAt(id, element, qualifier, value);
}

void CZKeyedAnimMap::SetParamColorAt(int id, int element, int qualifier, const CZColor& value) {
    if (!SetKeyValueOf(id, element, value)) CZAnimMap::SetParamColorAt(id, element, qualifier, value);
}

void CZKeyedAnimMap::SelectParam(int id, int element) {
    // The selection belongs to the key, so selecting its time also selects its value and the key
    // as a whole. An invalid key index is ignored instead of being passed to the base class.
    if (IsKeyIndexValid(id, element))
        m_keys[size_t(element)]->selected = true;
    else if (!IsKeyParam(id))
        CZAnimMap::SelectParam(id, element);
}

void CZKeyedAnimMap::UnselectParam(int id, int element) {
    if (IsKeyIndexValid(id, element))
        m_keys[size_t(element)]->selected = false;
    else if (!IsKeyParam(id))
        CZAnimMap::UnselectParam(id, element);
}

bool CZKeyedAnimMap::IsParamSelected(int id, int element) const {
    if (IsKeyParam(id)) return IsKeyIndexValid(id, element) && m_keys[size_t(element)]->selected;
    return CZAnimMap::IsParamSelected(id, element);
}

// ---- The typed maps

template <class TKey>
bool CZTypedKeyedAnimMap<TKey>::SetKeyValue(int index, const Value& value) {
    // Integers, bools and pairs never had palettes, so their keys always have their own value.
    constexpr bool hasPalettes =
        !std::is_same_v<Value, int> && !std::is_same_v<Value, bool> && !std::is_same_v<Value, CZVector2>;
    // A key that names a palette entry refuses the change, since its value comes from the palette
    // and would be overwritten by the next SetPalette.
    if (index < 0 || index >= GetKeyCount() || (hasPalettes && GetKey(index).NamesPaletteEntry()))
        return false;
    GetKey(index).value = value;
    // The neighbours' control points depend on this value too, so storing it alone would leave the
    // curve out of date.
    RefreshAfterValueChange(index);
    return true;
}

template <class TKey>
void CZTypedKeyedAnimMap<TKey>::TakePaletteValues() {
    constexpr bool isFloat = std::is_same_v<Value, float>;
    // Only floats and vectors take values from a palette here; for other types the function does
    // nothing and the keys keep what they have.
    if constexpr (isFloat || std::is_same_v<Value, CZVector3>) {
        // When this gives null, keys that name an entry fall back to a zero value instead of
        // keeping one from an earlier palette.
        const auto* palette =
            ZCastTo<std::conditional_t<isFloat, CZFloatPalette, CZVct3Palette>>(GetPalette());
        for (int i = 0; i < GetKeyCount(); i++)
            if (GetKey(i).NamesPaletteEntry())
                GetKey(i).value = palette ? palette->GetValue(GetKey(i).paletteIndex) : Value{};
    }
}

template <class TKey>
int CZTypedKeyedAnimMap<TKey>::GetValueType() const {
    return PayloadOf<Value>::type;
}

template <class TKey>
void CZTypedKeyedAnimMap<TKey>::GetKeyParam(int index, CZParamValue* value) const {
    PayloadOf<Value>::Set(value, GetKeyValue(index));
}

template <class TKey>
void CZTypedKeyedAnimMap<TKey>::SetKeyParam(int index, const CZParamValue& value) {
    // The value must already be of this map's type. The result of SetKeyValue is dropped, so a
    // refusal goes unnoticed by the caller.
    SetKeyValue(index, PayloadOf<Value>::Get(value));
}

// The member templates are defined in this source file, so each key type used elsewhere needs its
// instantiation here.
template class CZTypedKeyedAnimMap<CZAnimKey_Float>;
template class CZTypedKeyedAnimMap<CZAnimKey_Long>;
template class CZTypedKeyedAnimMap<CZAnimKey_Vct2>;
template class CZTypedKeyedAnimMap<CZAnimKey_Vct3>;
template class CZTypedKeyedAnimMap<CZAnimKey_Bool>;
template class CZTypedKeyedAnimMap<CZAnimKey_Color>;
template class CZTypedKeyedAnimMap<CZAnimKey_Ori>;

// ---- Vertex positions

int CZKeyedAnimMap_Geom::GetValueType() const {
    // GetNumberCount gives 0 for this type, so such a map shows the times and values of its keys
    // but no combined kZParamAnimKey.
    return kZParamTypeEntityList;
}

void CZKeyedAnimMap_Geom::GetParamEntitiesAt(int id, int element, int qualifier,
                                             CZPtrArray<CZVector3*>* list) {
    if (id != kZParamAnimKeyValue || !IsKeyIndexValid(id, element))
        return CZKeyedAnimMap::GetParamEntitiesAt(id, element, qualifier, list);

    // Replace the caller's vectors by one for every vertex.
    for (CZVector3* record : *list) delete record;
    // The vectors have just been deleted, so their pointers must go before the list is filled
    // again.
    list->Free();
    const std::vector<CZVector3>& positions = GetPositions(element);
    list->InsertAt(int(positions.size()), 0);
    // The new vectors belong to the caller, who has to delete them or pass the list in again.
    for (size_t i = 0; i < positions.size(); i++) (*list)[int(i)] = new CZVector3(positions[i]);
}

void CZKeyedAnimMap_Geom::SetParamEntitiesAt(int id, int element, int qualifier,
                                             const CZPtrArray<CZVector3*>& list) {
    if (id != kZParamAnimKeyValue || !IsKeyIndexValid(id, element))
        return CZKeyedAnimMap::SetParamEntitiesAt(id, element, qualifier, list);
    std::vector<CZVector3>& positions = GetPositions(element);
    // A key's number of vertices can't be changed this way; a list of another length is ignored as
    // a whole.
    if (size_t(list.GetCount()) != positions.size()) return;
    // Copies the coordinates, so the list and its vectors remain the caller's.
    for (size_t i = 0; i < positions.size(); i++) positions[i] = *list[int(i)];
}

bool CZKeyedAnimMap_Geom::CaptureKeyFromGeometry(int index, CZGeometry* geometry) {
    if (index < 0 || index >= GetKeyCount()) return false;
    // Must be alive while the positions are read below, and ends with the function.
    const CZGeometryAccess access(geometry, kZGeomReadPositions);
    // Replaces the key's positions completely, so unlike SetParamEntitiesAt this can change their
    // number.
    GetPositions(index).assign(geometry->GetPositions(),
                               geometry->GetPositions() + geometry->GetVertexCount());
    return true;
}

// The value type for reading and writing the parameters of entities.
//
// A value has a type, a payload of that type, and a qualifier, whose meaning depends on the entity. The page
// and material records convert values to and from text, streams store them, and scripts compute with them.
#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "core/box.h"
#include "core/color.h"
#include "core/engine_string.h"
#include "core/flex_array.h"
#include "core/orientation.h"
#include "core/quaternion.h"
#include "core/vectors.h"

enum EZParamType : int {
    kZParamTypeNone = 0,
    kZParamTypeBool = 1,
    kZParamTypeFloat = 2,
    kZParamTypeLong = 3,
    kZParamTypeVct2 = 14,
    kZParamTypeVct3 = 15,
    kZParamTypeVct4 = 16,
    kZParamTypeQuat = 19,
    kZParamTypeOri = 20,
    kZParamTypeColor = 21,
    kZParamTypeString = 22,
    kZParamTypeEntityList = 23,  // records of three numbers, in practice vertex positions
    kZParamTypeBox = 24,
};

class CZParamValue {
public:
    CZParamValue() = default;
    explicit CZParamValue(int type, int qualifier = 0) { SetType(type, qualifier); }

    // Codes that EZParamType doesn't list are kept, but have no payload.
    int GetType() const { return m_type; }
    int GetQualifier() const { return m_qualifier; }
    void SetQualifier(int qualifier) { m_qualifier = uint16_t(qualifier); }
    // Gives the value a type and that type's zero; a String has no text then.
    void SetType(int type, int qualifier = 0);

    // Sets the value to zero, keeping its type.
    void Clear() { SetType(m_type, m_qualifier); }
    // The same, but a String becomes "", and lists and boxes don't change.
    void SetZero();
    void Assign(const CZParamValue& other) { *this = other; }

    // The payload; zero if the value has another type.
    bool GetBool() const { return Get<bool>(); }
    float GetFloat() const { return Get<float>(); }
    int GetLong() const { return Get<int>(); }
    const CZVector2& GetVector2() const { return Get<CZVector2>(); }
    const CZVector3& GetVector3() const { return Get<CZVector3>(); }
    const CZVector4& GetVector4() const { return Get<CZVector4>(); }
    const CZQuat& GetQuat() const { return Get<CZQuat>(); }
    const CZOrientation& GetOrientation() const { return Get<CZOrientation>(); }
    const CZColor& GetColor() const { return Get<CZColor>(); }
    const CZBox3D& GetBox() const { return Get<CZBox3D>(); }
    const char* GetString() const;  // null when there is none
    const std::vector<CZVector3>& GetList() const { return Get<std::vector<CZVector3>>(); }
    // Gives copies of the records, which the caller owns. Records that the list held aren't freed.
    void GetEntityList(CZPtrArray<CZVector3*>* list) const;

    // All of these set the type; the qualifier doesn't change.
    void SetBool(bool value) { Set(kZParamTypeBool, value); }
    void SetFloat(float value) { Set(kZParamTypeFloat, value); }
    void SetLong(int value) { Set(kZParamTypeLong, value); }
    void SetVector2(const CZVector2& value) { Set(kZParamTypeVct2, value); }
    void SetVector3(const CZVector3& value) { Set(kZParamTypeVct3, value); }
    void SetVector4(const CZVector4& value) { Set(kZParamTypeVct4, value); }
    void SetQuat(const CZQuat& value) { Set(kZParamTypeQuat, value); }
    void SetOrientation(const CZOrientation& value) { Set(kZParamTypeOri, value); }
    void SetEulerAngles(float x, float y, float z);
    void SetColor(const CZColor& value) { Set(kZParamTypeColor, value); }
    void SetBox(const CZBox3D& value) { Set(kZParamTypeBox, value); }
    void SetString(const char* text) { Set(kZParamTypeString, CZString(text)); }
    // Appends copies of the records.
    void SetEntityList(const CZPtrArray<CZVector3*>& list);

    // Texts. Parsing depends on the value's type; invalid texts return false and change nothing. With marks,
    // numbers with more than two decimals are followed by "+".
    bool FromText(const char* text);
    void ToText(CZString* text, bool markInexact = false) const;

    // Values of different types are never equal.
    int Compare(const CZParamValue& other) const;
    bool Equals(const CZParamValue& other) const;
    bool NearlyEquals(const CZParamValue& other, float tolerance) const;
    bool IsBetween(const CZParamValue& low, const CZParamValue& high) const;

    // Arithmetic in place; meaningless combinations of types change nothing. Longs wrap.
    void Add(const CZParamValue& other);
    void Subtract(const CZParamValue& other);
    void Multiply(const CZParamValue& other);
    void Divide(const CZParamValue& other);  // by zero: the largest number with the dividend's sign
    void Modulo(const CZParamValue& other);  // by zero: a value without a type
    void Scale(float factor);
    float Magnitude() const;
    void SetMagnitude(float magnitude);

    // this = f(other).
    void AssignAbs(const CZParamValue& other);
    void AssignCeil(const CZParamValue& other);
    void AssignFloor(const CZParamValue& other);
    void AssignRound(const CZParamValue& other);
    void AssignMagnitude(const CZParamValue& other);

    // A 32-bit word of type and qualifier, then the payload. Types without a stream form (None and Quat)
    // return kZFailed after that word.
    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;

private:
    // The components of a vector; none for other types.
    float* EditVector(int* count);
    const float* GetVector(int* count) const { return const_cast<CZParamValue*>(this)->EditVector(count); }
    // Combines each component of a vector with a number, or with the other vector's component.
    template <class TOperation>
    bool CombineVector(const CZParamValue& other, const TOperation& operation);
    // Changes the float, or each component of the vector or colour.
    template <class TOperation>
    void ChangeEach(const TOperation& operation);
    void MultiplyByInverse(const CZParamValue& rotation);

    template <class T>
    T& Edit() {
        return std::get<T>(m_payload);
    }
    template <class T>
    const T& Get() const {
        static const T zero{};
        const T* value = std::get_if<T>(&m_payload);
        return value ? *value : zero;
    }
    template <class T>
    void Set(EZParamType type, const T& value) {
        m_payload = value;
        m_type = type;
    }

    uint8_t m_type = kZParamTypeNone;
    uint16_t m_qualifier = 0;
    std::variant<std::monostate, bool, float, int, CZVector2, CZVector3, CZVector4, CZQuat, CZOrientation,
                 CZColor, CZString, std::vector<CZVector3>, CZBox3D>
        m_payload;
};

// How a value is shown to people. These are not the results of an entity's GetParamUnit.
enum EZUnitKind : int {
    kZUnitNone = 0,
    kZUnitDegrees = 2,       // for radians
    kZUnitPercent = 3,       // for a fraction
    kZUnitCubedPercent = 4,  // p for (p / 100)^3
    kZUnitDegreesAfterFirst = 6,
    kZUnitPercentAfterFirst = 7,
    kZUnitCubedPercentAfterFirst = 8,
    kZUnitBytesAfterFirst = 9,  // 0 to 255 for 0 to 1, in values of four floats only
    kZUnitUnconverted = 10,
};

void ZParamValueFromUserUnits(CZParamValue* value, int kind);
void ZParamValueToUserUnits(CZParamValue* value, int kind);

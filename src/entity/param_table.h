// The parameters of a class as a table: one row for each, in place of a switch in every typed accessor.
//
//     class CZHinge : public CZTabledClass<CZHinge, CZConstraint, kZClassHinge, kZTagHinge> {
//     public:
//         static const CZParamRow* FindParam(int id);
//         ...
//
//     const CZParamRow* CZHinge::FindParam(int id) {
//         static constexpr CZParamRow kRows[] = {
//             ZParam<&CZHinge::m_limited>(kZParamHingeLimited),
//             ZParam<&CZHinge::GetAngle, &CZHinge::SetAngle>(kZParamHingeAngle).Unit(kZParamUnitAngle),
//             ZParam<&CZHinge::GetAxisCode, &CZHinge::SetAxisCode>(kZParamHingeAxisCode).NotAnimatable(),
//         };
//         return ZFindParam<kRows>(id);
//     }
//
// A row names a member, or a getter and a setter: member functions, or lambdas that take the object. Each may
// take the qualifier, too: "T Get(int qualifier) const", "void Set(int qualifier, T value)". A getter that
// returns a non-const reference ("-> float&") also serves as the setter. Other rows without a setter ignore
// written values. The type is derived from the value: bool, float, int or an enumeration, vectors,
// CZOrientation, CZColor, CZString or const char*. Ids without a row go to the base class. Features without
// support in the table (elements, pivots) are overridden in the class as usual.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <iterator>
#include <type_traits>

#include "core/param_value.h"
#include "entity/entity.h"

namespace param_table {

// The class of the object that a member, function or lambda takes.
template <class T>
struct Owner : Owner<decltype(&T::operator())> {};
template <class Result, class T, class... Others>
struct Owner<Result (*)(T&, Others...)> {
    using Type = std::remove_const_t<T>;
};
template <class T, class Member>
struct Owner<Member T::*> {
    using Type = T;
};
template <class Lambda, class Result, class T, class... Others>
struct Owner<Result (Lambda::*)(T&, Others...) const> {
    using Type = std::remove_const_t<T>;
};

}  // namespace param_table

struct CZParamRow {
    int id = 0;
    int type = kZParamTypeNone;
    int unit = kZParamUnitNone;
    bool settable = true;
    bool (*condition)(const CZEntity& entity) = nullptr;  // it is only settable if this returns true
    bool animatable = true;
    void (*get)(CZEntity& entity, int qualifier, void* value) = nullptr;  // null: see ZParamWithoutValue
    void (*set)(CZEntity& entity, int qualifier, const void* value) = nullptr;

    constexpr CZParamRow NotAnimatable() const {
        CZParamRow row = *this;
        row.animatable = false;
        return row;
    }
    // Shown, but no user or page may change it.
    constexpr CZParamRow NotSettable() const {
        CZParamRow row = *this;
        row.settable = false;
        return row;
    }
    // For a condition of the object: "SettableIf<&CZHinge::IsLimited>()".
    template <auto isSettable>
    constexpr CZParamRow SettableIf() const {
        using T = typename param_table::Owner<std::remove_const_t<decltype(isSettable)>>::Type;
        CZParamRow row = *this;
        row.condition = [](const CZEntity& entity) {
            return std::invoke(isSettable, static_cast<const T&>(entity));
        };
        return row;
    }
    constexpr CZParamRow ReadOnly() const { return NotSettable().NotAnimatable(); }
    constexpr CZParamRow Unit(int code) const {
        CZParamRow row = *this;
        row.unit = code;
        return row;
    }

    bool IsSettable(const CZEntity& entity) const { return settable && (!condition || condition(entity)); }
};

namespace param_table {

// The form in which accessors pass a value, and its type.
template <class T>
struct Value {
    static_assert(std::is_integral_v<T> || std::is_enum_v<T>, "no parameter type for this value");
    using Type = int;
    static constexpr int type = kZParamTypeLong;
};
template <class T, int code>
struct Plain {
    using Type = T;
    static constexpr int type = code;
};
template <>
struct Value<bool> : Plain<bool, kZParamTypeBool> {};
template <>
struct Value<float> : Plain<float, kZParamTypeFloat> {};
template <>
struct Value<CZVector2> : Plain<CZVector2, kZParamTypeVct2> {};
template <>
struct Value<CZVector3> : Plain<CZVector3, kZParamTypeVct3> {};
template <>
struct Value<CZVector4> : Plain<CZVector4, kZParamTypeVct4> {};
template <>
struct Value<CZOrientation> : Plain<CZOrientation, kZParamTypeOri> {};
template <>
struct Value<CZColor> : Plain<CZColor, kZParamTypeColor> {};
template <>
struct Value<const char*> : Plain<const char*, kZParamTypeString> {};
template <>
struct Value<CZString> : Plain<const char*, kZParamTypeString> {};

template <auto get, class T>
decltype(auto) Get(T& object, int qualifier) {
    if constexpr (std::is_invocable_v<decltype(get), T&, int>)
        return std::invoke(get, object, qualifier);
    else
        return std::invoke(get, object);
}

template <auto get, class T>
using Got = decltype(Get<get>(std::declval<T&>(), 0));

}  // namespace param_table

template <auto get, auto set = nullptr>
constexpr CZParamRow ZParam(int id) {
    using T = typename param_table::Owner<std::remove_const_t<decltype(get)>>::Type;
    using Got = param_table::Got<get, T>;
    using Stored = std::remove_cvref_t<Got>;
    using Value = typename param_table::Value<Stored>::Type;
    CZParamRow row;
    row.id = id;
    row.type = param_table::Value<Stored>::type;
    row.get = [](CZEntity& entity, int qualifier, void* value) {
        decltype(auto) stored = param_table::Get<get>(static_cast<T&>(entity), qualifier);
        if constexpr (std::is_same_v<Stored, CZString>) {
            static_assert(std::is_reference_v<decltype(stored)>, "a text must outlive the call");
            *static_cast<Value*>(value) = stored.c_str();
        } else if constexpr (std::is_same_v<Stored, CZOrientation>) {
            static_cast<Value*>(value)->Set(stored);
        } else {
            *static_cast<Value*>(value) = Value(stored);
        }
    };
    constexpr bool isPlace =
        std::is_lvalue_reference_v<Got> && !std::is_const_v<std::remove_reference_t<Got>>;
    if constexpr (!std::is_null_pointer_v<decltype(set)>) {
        row.set = [](CZEntity& entity, int qualifier, const void* value) {
            const Value& given = *static_cast<const Value*>(value);
            T& object = static_cast<T&>(entity);
            if constexpr (std::is_invocable_v<decltype(set), T&, int, const Value&>)
                std::invoke(set, object, qualifier, given);
            else if constexpr (std::is_invocable_v<decltype(set), T&, const Value&>)
                std::invoke(set, object, given);
            else
                std::invoke(set, object, Stored(given));
        };
    } else if constexpr (isPlace) {
        row.set = [](CZEntity& entity, int qualifier, const void* value) {
            param_table::Get<get>(static_cast<T&>(entity), qualifier) =
                Stored(*static_cast<const Value*>(value));
        };
    }
    return row;
}

// A parameter with a type, but no value in the table: the class overrides its accessors, or it has none.
constexpr CZParamRow ZParamWithoutValue(int id, int type) {
    CZParamRow row;
    row.id = id;
    row.type = type;
    return row;
}

// The row of an id in constant time; null when it has none.
template <const auto& rows>
const CZParamRow* ZFindParam(int id) {
    struct Range {
        int first = rows[0].id;
        int last = rows[0].id;
    };
    static constexpr Range range = [] {
        Range found;
        for (const CZParamRow& row : rows) {
            if (row.id < found.first) found.first = row.id;
            if (row.id > found.last) found.last = row.id;
        }
        return found;
    }();
    static_assert(std::size(rows) < 256 && range.last - range.first < 8192, "too many ids for one table");

    // For each id the number of its row, counted from 1.
    static constexpr auto index = [] {
        std::array<uint8_t, size_t(range.last - range.first + 1)> numbers = {};
        for (size_t i = 0; i < std::size(rows); i++)
            numbers[size_t(rows[i].id - range.first)] = uint8_t(i + 1);
        return numbers;
    }();
    const unsigned offset = unsigned(id) - unsigned(range.first);
    const int number = offset < index.size() ? index[offset] : 0;
    return number ? &rows[number - 1] : nullptr;
}

// Inserted between a class and its base to handle the parameters in the table of the class.
template <class Self, class Base>
class CZTabledParams : public Base {
public:
    using Base::Base;

    int GetParamType(int id) const override {
        const CZParamRow* row = Self::FindParam(id);
        return row ? row->type : Base::GetParamType(id);
    }
    bool IsParamSettable(int id) const override {
        const CZParamRow* row = Self::FindParam(id);
        return row ? row->IsSettable(*this) : Base::IsParamSettable(id);
    }
    bool IsParamAnimatable(int id) const override {
        const CZParamRow* row = Self::FindParam(id);
        return row ? row->animatable : Base::IsParamAnimatable(id);
    }
    int GetParamUnit(int id) const override {
        const CZParamRow* row = Self::FindParam(id);
        return row ? row->unit : Base::GetParamUnit(id);
    }

    bool GetParamBool(int id) override {
        bool value = false;
        return ReadRow(id, kZParamTypeBool, 0, &value) ? value : Base::GetParamBool(id);
    }
    void SetParamBool(int id, bool value) override {
        if (!WriteRow(id, kZParamTypeBool, 0, &value)) Base::SetParamBool(id, value);
    }
    int GetParamLong(int id, int qualifier) override {
        int value = 0;
        return ReadRow(id, kZParamTypeLong, qualifier, &value) ? value : Base::GetParamLong(id, qualifier);
    }
    void SetParamLong(int id, int qualifier, int value) override {
        if (!WriteRow(id, kZParamTypeLong, qualifier, &value)) Base::SetParamLong(id, qualifier, value);
    }
    float GetParamFloat(int id, int qualifier) override {
        float value = 0;
        return ReadRow(id, kZParamTypeFloat, qualifier, &value) ? value : Base::GetParamFloat(id, qualifier);
    }
    void SetParamFloat(int id, int qualifier, float value) override {
        if (!WriteRow(id, kZParamTypeFloat, qualifier, &value)) Base::SetParamFloat(id, qualifier, value);
    }
    void GetParamVct2(int id, int qualifier, CZVector2* value) override {
        if (!ReadRow(id, kZParamTypeVct2, qualifier, value)) Base::GetParamVct2(id, qualifier, value);
    }
    void SetParamVct2(int id, int qualifier, const CZVector2& value) override {
        if (!WriteRow(id, kZParamTypeVct2, qualifier, &value)) Base::SetParamVct2(id, qualifier, value);
    }
    void GetParamVct3(int id, int qualifier, CZVector3* value) override {
        if (!ReadRow(id, kZParamTypeVct3, qualifier, value)) Base::GetParamVct3(id, qualifier, value);
    }
    void SetParamVct3(int id, int qualifier, const CZVector3& value) override {
        if (!WriteRow(id, kZParamTypeVct3, qualifier, &value)) Base::SetParamVct3(id, qualifier, value);
    }
    void GetParamVct4(int id, int qualifier, CZVector4* value) override {
        if (!ReadRow(id, kZParamTypeVct4, qualifier, value)) Base::GetParamVct4(id, qualifier, value);
    }
    void SetParamVct4(int id, int qualifier, const CZVector4& value) override {
        if (!WriteRow(id, kZParamTypeVct4, qualifier, &value)) Base::SetParamVct4(id, qualifier, value);
    }
    void GetParamOri(int id, int qualifier, CZOrientation* value) override {
        if (!ReadRow(id, kZParamTypeOri, qualifier, value)) Base::GetParamOri(id, qualifier, value);
    }
    void SetParamOri(int id, int qualifier, const CZOrientation& value) override {
        if (!WriteRow(id, kZParamTypeOri, qualifier, &value)) Base::SetParamOri(id, qualifier, value);
    }
    void GetParamColor(int id, int qualifier, CZColor* value) override {
        if (!ReadRow(id, kZParamTypeColor, qualifier, value)) Base::GetParamColor(id, qualifier, value);
    }
    void SetParamColor(int id, int qualifier, const CZColor& value) override {
        if (!WriteRow(id, kZParamTypeColor, qualifier, &value)) Base::SetParamColor(id, qualifier, value);
    }
    const char* GetParamString(int id, int qualifier) override {
        const char* value = nullptr;
        if (!ReadRow(id, kZParamTypeString, qualifier, &value)) return Base::GetParamString(id, qualifier);
        return value ? value : "";
    }
    void SetParamString(int id, int qualifier, const char* value) override {
        if (!WriteRow(id, kZParamTypeString, qualifier, &value)) Base::SetParamString(id, qualifier, value);
    }

private:
    // Return whether the class has such a parameter of this type.
    bool ReadRow(int id, int type, int qualifier, void* value) {
        const CZParamRow* row = Self::FindParam(id);
        if (!row || row->type != type || !row->get) return false;
        row->get(*this, qualifier, value);
        return true;
    }
    bool WriteRow(int id, int type, int qualifier, const void* value) {
        const CZParamRow* row = Self::FindParam(id);
        if (!row || row->type != type || !row->get) return false;
        if (row->set) row->set(*this, qualifier, value);
        return true;
    }
};

// A class with a table of parameters and its own class id.
template <class Self, class Base, EZClassId kClassId, EZStreamTag kTag>
using CZTabledClass = CZTabledParams<Self, CZClassOf<Base, kClassId, kTag>>;

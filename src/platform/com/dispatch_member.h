// One member of a dispatch interface, created from the function that implements it:
//
//     constexpr CZDispatchMember kMembers[] = {
//         Method<&IPlayer::Play>(1, "Play", "method Play", {"Speed", "pAnswer"}),
//         PropertyGet<&IPlayer::get_Volume>(2, "Volume", "property Volume", {"pVal"}),
//         PropertyPut<&IPlayer::put_Volume>(2, "Volume", "property Volume"),
//     };
//
// The types of the parameters are derived from the function: LONG, DWORD, float, BSTR and VARIANT_BOOL. A
// pointer to one of these is the result.
#pragma once

#include <cstddef>
#include <initializer_list>
#include <type_traits>
#include <utility>

#include "platform/com/automation.h"

struct CZDispatchMember {
    DISPID id;
    WORD kind;
    const char* name;
    const char* helpText;
    int paramCount;                                   // without the result
    VARTYPE paramTypes[kZMaxDispatchParams];          // in the order of declaration
    VARTYPE resultType;                               // VT_EMPTY when there is none
    const char* paramNames[kZMaxDispatchParams + 1];  // with the result's; null where unnamed
    // Calls the operation with converted arguments in the order of declaration.
    HRESULT (*call)(IDispatch* object, const VARIANT* arguments, VARIANT* result);
};

namespace dispatch_table {

template <class T>
struct Value;
template <>
struct Value<LONG> {
    static constexpr VARTYPE type = VT_I4;
    static constexpr auto field = &VARIANT::lVal;
};
template <>
struct Value<DWORD> {
    static constexpr VARTYPE type = VT_UI4;
    static constexpr auto field = &VARIANT::ulVal;
};
template <>
struct Value<float> {
    static constexpr VARTYPE type = VT_R4;
    static constexpr auto field = &VARIANT::fltVal;
};
template <>
struct Value<BSTR> {
    static constexpr VARTYPE type = VT_BSTR;
    static constexpr auto field = &VARIANT::bstrVal;
};
template <>
struct Value<VARIANT_BOOL> {
    static constexpr VARTYPE type = VT_BOOL;
    static constexpr auto field = &VARIANT::boolVal;
};

template <class T>
struct Result {
    static constexpr bool is = false;
};
template <class T>
requires requires {
    Value<T>::type;
}
struct Result<T*> {
    static constexpr bool is = true;
    using Type = T;
};

template <class T>
auto Pass(const VARIANT* argument, VARIANT* result) {
    if constexpr (Result<T>::is) {
        using Answer = typename Result<T>::Type;
        result->vt = Value<Answer>::type;
        return &(result->*Value<Answer>::field);
    } else {
        return argument->*Value<T>::field;
    }
}

template <auto operation, class Interface, class... Params>
constexpr CZDispatchMember Describe(HRESULT (Interface::*)(Params...), DISPID id, WORD kind, const char* name,
                                    const char* helpText, std::initializer_list<const char*> paramNames) {
    CZDispatchMember member = {};
    member.id = id;
    member.kind = kind;
    member.name = name;
    member.helpText = helpText;
    size_t count = 0;
    for (const char* paramName : paramNames) member.paramNames[count++] = paramName;

    auto add = [&member](auto* param) {
        using T = std::remove_pointer_t<decltype(param)>;
        if constexpr (Result<T>::is) {
            member.resultType = Value<typename Result<T>::Type>::type;
        } else {
            member.paramTypes[member.paramCount++] = Value<T>::type;
        }
    };
    (add(static_cast<Params*>(nullptr)), ...);
    member.call = [](IDispatch* object, const VARIANT* arguments, VARIANT* result) {
        return [&]<size_t... index>(std::index_sequence<index...>) {
            return (static_cast<Interface*>(object)->*operation)(Pass<Params>(arguments + index, result)...);
        }
        (std::index_sequence_for<Params...>());
    };
    return member;
}

}  // namespace dispatch_table

template <auto operation>
constexpr CZDispatchMember Method(DISPID id, const char* name, const char* helpText,
                                  std::initializer_list<const char*> paramNames = {}) {
    return dispatch_table::Describe<operation>(operation, id, DISPATCH_METHOD, name, helpText, paramNames);
}
template <auto operation>
constexpr CZDispatchMember PropertyGet(DISPID id, const char* name, const char* helpText,
                                       std::initializer_list<const char*> paramNames = {}) {
    return dispatch_table::Describe<operation>(operation, id, DISPATCH_PROPERTYGET, name, helpText,
                                               paramNames);
}
template <auto operation>
constexpr CZDispatchMember PropertyPut(DISPID id, const char* name, const char* helpText) {
    return dispatch_table::Describe<operation>(operation, id, DISPATCH_PROPERTYPUT, name, helpText, {});
}

// The root of every engine class that is known by a number.
#pragma once

#include <type_traits>

#include "entity/class_ids.h"

class CZIdentifiedClass {
public:
    CZIdentifiedClass() = default;
    CZIdentifiedClass(const CZIdentifiedClass&) = delete;
    CZIdentifiedClass& operator=(const CZIdentifiedClass&) = delete;
    virtual ~CZIdentifiedClass() = default;

    // True for the class's own id and those of its bases.
    virtual bool IsKindOf(int classId) const { return classId == kZClassIdentifiedClass; }
    virtual int GetTypeId() const = 0;
    virtual CZIdentifiedClass* GetInstance() { return this; }
};

// The object as a T, or null when it isn't one or there is none.
template <class T, class From>
auto* ZCastTo(From* object) {
    using To = std::conditional_t<std::is_const_v<From>, const T, T>;
    return object && object->IsKindOf(T::kClass) ? static_cast<To*>(object) : nullptr;
}

// Stands between a class and its base, and gives the class its number.
template <class Base, EZClassId kClassId>
class CZKindOf : public Base {
public:
    static constexpr EZClassId kClass = kClassId;

    using Base::Base;
    bool IsKindOf(int classId) const override { return classId == kClassId || Base::IsKindOf(classId); }
    int GetTypeId() const override { return kClassId; }
};

// The same for a class that scenes are made of, with the tag that opens its record. The next one closes it.
// Classes whose entities are never written have kZTagUnwritten.
//
//     class CZHinge : public CZClassOf<CZConstraint, kZClassHinge, kZTagHinge> {
template <class Base, EZClassId kClassId, EZStreamTag kTag>
class CZClassOf : public CZKindOf<Base, kClassId> {
public:
    using CZKindOf<Base, kClassId>::CZKindOf;
    int GetChunkBeginTag() const override { return kTag; }
    int GetChunkEndTag() const override { return kTag + 1; }
};

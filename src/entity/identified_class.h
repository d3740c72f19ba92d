// The root of every engine class that has a class id.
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

// Casts the object to T; null when it is null or has another type.
template <class T, class From>
auto* ZCastTo(From* object) {
    using To = std::conditional_t<std::is_const_v<From>, const T, T>;
    return object && object->IsKindOf(T::kClass) ? static_cast<To*>(object) : nullptr;
}

// Inserted between a class and its base to define the class's id.
template <class Base, EZClassId kClassId>
class CZKindOf : public Base {
public:
    static constexpr EZClassId kClass = kClassId;

    using Base::Base;
    bool IsKindOf(int classId) const override { return classId == kClassId || Base::IsKindOf(classId); }
    int GetTypeId() const override { return kClassId; }
};

// The same for classes that are stored in scenes, with the tag that opens their record; the next tag closes
// it. Classes that are never written have kZTagUnwritten.
//
//     class CZHinge : public CZClassOf<CZConstraint, kZClassHinge, kZTagHinge> {
template <class Base, EZClassId kClassId, EZStreamTag kTag>
class CZClassOf : public CZKindOf<Base, kClassId> {
public:
    using CZKindOf<Base, kClassId>::CZKindOf;
    int GetChunkBeginTag() const override { return kTag; }
    int GetChunkEndTag() const override { return kTag + 1; }
};

// The root of every engine class that is known by a number.
#pragma once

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

// Between a class and its base: the class's number, for IsKindOf. Enough for a class that others build on.
template <class Base, EZClassId kClassId>
class CZKindOf : public Base {
public:
    using Base::Base;
    bool IsKindOf(int classId) const override { return classId == kClassId || Base::IsKindOf(classId); }
};

// The same for a class that scenes are made of, with the tag that opens its record. The next one closes it.
//
//     class CZHinge : public CZClassOf<CZConstraint, kZClassHinge, kZTagHinge> {
template <class Base, EZClassId kClassId, EZStreamTag kTag>
class CZClassOf : public CZKindOf<Base, kClassId> {
public:
    using CZKindOf<Base, kClassId>::CZKindOf;
    int GetTypeId() const override { return kClassId; }
    int GetChunkBeginTag() const override { return kTag; }
    int GetChunkEndTag() const override { return kTag + 1; }
};

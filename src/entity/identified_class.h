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

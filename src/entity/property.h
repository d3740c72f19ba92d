// Data that objects refer to but don't contain: the kinematic state that places an object, the material that
// colours it, the information that makes it a macro object.
//
// One property can be shared by several objects. It lists them as its owners, oldest first; they add and
// remove themselves.
#pragma once

#include "core/long_list.h"
#include "entity/io_entity.h"

class IZPropertyOwners {
public:
    virtual void AddOwner(CZEntity* owner, int* index = nullptr) = 0;
    virtual void InsertOwner(CZEntity* owner, int index) = 0;
    virtual void SetOwner(int index, CZEntity* owner) = 0;
    virtual void RemoveOwner(int index) = 0;

protected:
    ~IZPropertyOwners() = default;
};

class CZProperty : public CZKindOf<CZIOEntity, kZClassProperty>, public IZPropertyOwners {
public:
    EZFamily GetFamily() const override { return kZFamilyProperty; }

    // IZPropertyOwners
    void AddOwner(CZEntity* owner, int* index = nullptr) override;
    void InsertOwner(CZEntity* owner, int index) override;
    void SetOwner(int index, CZEntity* owner) override;
    void RemoveOwner(int index) override;

    int GetOwnerCount() const { return m_owners.GetCount(); }
    CZEntity* GetOwner(int index) const { return m_owners[index]; }
    CZEntity* GetFirstOwner() const { return m_owners.GetCount() > 0 ? m_owners[0] : nullptr; }
    // Searches from the end, where recent owners are.
    int FindOwner(const CZEntity* owner) const;

private:
    CZLongList<CZEntityPtrFArray> m_owners;
};

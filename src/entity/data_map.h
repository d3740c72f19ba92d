// Data that scene objects share: geometries, images, movies, sounds, animation and script maps.
//
// A data map belongs to its world and knows the entities that use it. The first of them is its primary owner,
// whose pose is used where the data needs a single one.
#pragma once

#include "core/long_list.h"
#include "entity/io_entity.h"

// The owner list, for use by the owners, who add and remove themselves.
class IZDataMapOwners {
public:
    virtual void AddOwner(CZEntity* owner, int* index = nullptr) = 0;
    virtual void InsertOwner(CZEntity* owner, int index) = 0;
    virtual void SetOwner(int index, CZEntity* owner) = 0;
    virtual void RemoveOwner(int index) = 0;

protected:
    ~IZDataMapOwners() = default;
};

class CZDataMap : public CZKindOf<CZIOEntity, kZClassDataMap>, public IZDataMapOwners {
public:
    EZFamily GetFamily() const override { return kZFamilyDataMap; }

    // Whether it is only a stand-in for content that is still to come in a separate block.
    bool IsStandIn() const { return !IsLoaded() && SupportsStreamMode(kZUpdateStreamMode); }

    // IZDataMapOwners
    void AddOwner(CZEntity* owner, int* index = nullptr) override;
    void InsertOwner(CZEntity* owner, int index) override;
    void SetOwner(int index, CZEntity* owner) override;
    void RemoveOwner(int index) override;

    int GetOwnerCount() const { return m_owners.GetCount(); }
    CZEntity* GetOwner(int index) const { return m_owners[index]; }
    CZEntity* GetFirstOwner() const { return m_owners.GetCount() > 0 ? m_owners[0] : nullptr; }
    // Searches from the end, where recent owners are; -1 when not found.
    int FindOwner(const CZEntity* owner) const;

private:
    CZLongList<CZEntityPtrFArray> m_owners;
};

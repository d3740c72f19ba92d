// Data that scene objects share: geometries, images, movies, sounds, animation and script maps.
//
// A data map belongs to its world and knows the entities that use it. The first of them is its primary
// owner: the object in whose frame the data is shown where that matters.
#pragma once

#include "core/long_list.h"
#include "entity/io_entity.h"

// The owner list, as the owners see it. An owner puts itself in and takes itself out.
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

    // Whether it only stands for its content, which follows in a block of its own and hasn't come yet.
    bool IsStandIn() const { return !IsLoaded() && SupportsStreamMode(kZUpdateStreamMode); }

    // IZDataMapOwners
    void AddOwner(CZEntity* owner, int* index = nullptr) override;
    void InsertOwner(CZEntity* owner, int index) override;
    void SetOwner(int index, CZEntity* owner) override;
    void RemoveOwner(int index) override;

    int GetOwnerCount() const { return m_owners.GetCount(); }
    CZEntity* GetOwner(int index) const { return m_owners[index]; }
    CZEntity* GetFirstOwner() const { return m_owners.GetCount() > 0 ? m_owners[0] : nullptr; }
    // Searches from the end, where those are that came last; -1 when it is no owner.
    int FindOwner(const CZEntity* owner) const;

private:
    CZLongList<CZEntityPtrFArray> m_owners;
};

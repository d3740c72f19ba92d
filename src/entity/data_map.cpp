/*
 * Keeps the entities that use a data map in a list, and hands each call on to it, so owners are
 * addressed by their current index.
 */
#include "entity/data_map.h"

void CZDataMap::AddOwner(CZEntity* owner, int* index) {
    m_owners.Append(owner, index);
}

void CZDataMap::InsertOwner(CZEntity* owner, int index) {
    m_owners.Insert(owner, index);
}

void CZDataMap::SetOwner(int index, CZEntity* owner) {
    m_owners.SetAt(index, owner);
}

void CZDataMap::RemoveOwner(int index) {
    m_owners.RemoveAt(index);
}

int CZDataMap::FindOwner(const CZEntity* owner) const {
    return m_owners.Find(const_cast<CZEntity*>(owner));
}

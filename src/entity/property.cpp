/*
 * Passes changes of the owner list on to m_owners; owners aren't told of them.
 */
#include "entity/property.h"

void CZProperty::AddOwner(CZEntity* owner, int* index) {
    m_owners.Append(owner, index);
}

void CZProperty::InsertOwner(CZEntity* owner, int index) {
    m_owners.Insert(owner, index);
}

void CZProperty::SetOwner(int index, CZEntity* owner) {
    m_owners.SetAt(index, owner);
}

void CZProperty::RemoveOwner(int index) {
    m_owners.RemoveAt(index);
}

int CZProperty::FindOwner(const CZEntity* owner) const {
    // The cast only matches the element type of the list, which holds non-const pointers.
    return m_owners.Find(const_cast<CZEntity*>(owner));
}

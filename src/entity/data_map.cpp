#include "entity/data_map.h"

#include "core/status.h"

bool CZDataMap::IsKindOf(int classId) const {
    return classId == kZClassDataMap || CZIOEntity::IsKindOf(classId);
}

void CZDataMap::Reset() {
    CZIOEntity::Reset();
}

int CZDataMap::WriteRefs(CZOStream& stream) {
    return kZNothingToDo;
}

int CZDataMap::ReadRefs(CZIStream& stream) {
    return kZNothingToDo;
}

void CZDataMap::AddOwner(CZEntity* owner, int* index) {
    m_owners.Add(owner, index);
}

void CZDataMap::InsertOwner(CZEntity* owner, int index) {
    if (index < 0 || index > m_owners.GetCount()) return;
    m_owners.InsertOneAt(index);
    m_owners[index] = owner;
}

void CZDataMap::SetOwner(int index, CZEntity* owner) {
    if (index >= 0 && index < m_owners.GetCount()) m_owners[index] = owner;
}

void CZDataMap::RemoveOwner(int index) {
    m_owners.RemoveAt(index);
}

int CZDataMap::FindOwner(const CZEntity* owner) const {
    for (int i = m_owners.GetCount() - 1; i >= 0; i--)
        if (m_owners[i] == owner) return i;
    return -1;
}

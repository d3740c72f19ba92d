/*
 * Holds the part of an entity that all classes share: its name, stream settings, and the list of
 * references that point at it. References enter and leave that list by index, and the entity
 * clears, redirects or renumbers them when it goes away, is replaced, or its parameters change.
 * Reset and the destructor both detach whatever is left, so no reference outlives its target.
 */
#include "entity/entity.h"

#include "entity/custom_param_set.h"
#include "entity/growing_list.h"
#include "entity/universe_mgr.h"

static unsigned s_lastSerialNumber = 0;

CZEntity::CZEntity() : m_serialNumber(++s_lastSerialNumber), m_worldIndex(kZNoWorld) {}

CZEntity::~CZEntity() {
    // Usually the framework has already reset the entity. For one that was created and dropped elsewhere,
    // clear the references that point at it.
    DetachAllAddresses();
}

void CZEntity::Reset() {
    DetachAllAddresses();
    m_name.Clear();
    if (m_customParams) {
        m_customParams->Reset();
        m_customParams.reset();
    }
    m_scratchText.Clear();
}

void CZEntity::CopyEntityDataFrom(CZEntity* source) {
    CopyBaseDataFrom(source);
}

void CZEntity::CopyBaseDataFrom(CZEntity* source) {
    m_streamModes = source->m_streamModes;
    m_streamGroup = source->m_streamGroup;
    // The set is created only if the source has one. Parameters already here stay, since copying
    // appends.
    if (source->m_customParams) NeedCustomParams().CopyFrom(*source->m_customParams);
}

void CZEntity::SetName(const char* name) {
    if (ZCompareStrings(m_name.c_str(), name ? name : "") != 0) m_name = name ? name : "";
}

const char* CZEntity::GetName() const {
    return m_name.c_str();
}

// The mode is a bit number: mode 2 switches the bit of value 4.
void CZEntity::SetStreamMode(int mode, bool on) {
    if (on)
        m_streamModes |= 1 << mode;
    else
        m_streamModes &= ~(1 << mode);
}

// ---- The references that point here

void CZEntity::AddAddress(CZEntityAddr* reference, int* index) {
    m_addresses.Append(reference, index);
}

void CZEntity::SetAddressAt(int index, CZEntityAddr* reference) {
    m_addresses.SetAt(index, reference);
}

void CZEntity::RemoveAddressAt(int index) {
    m_addresses.RemoveAt(index);
}

void CZEntity::DetachAllAddresses() {
    while (m_addresses.GetCount() > 0) {
        const int last = m_addresses.GetCount() - 1;
        m_addresses[last]->Detach();
        // Detaching normally takes the reference off the list. With three entries, last is 2 and
        // the count is then 2, so nothing more is removed; a reference still listed is dropped
        // here, which makes sure that the loop ends.
        if (m_addresses.GetCount() > last) m_addresses.RemoveAt(last);
    }
    m_addresses.Free();
}

// Each reference keeps its parameter and element. Walking from the end lets references leave the
// list on the way.
void CZEntity::HandOverAddresses(CZEntity* successor) {
    ZForEachFromEnd(m_addresses, [successor](CZEntityAddr* reference) {
        reference->Set(successor, reference->m_paramId, reference->m_element);
    });
}

void CZEntity::NotifyParamRemoved(int id) {
    // Detached references remove themselves from the list, so walk from the end.
    ZForEachFromEnd(m_addresses, [id](CZEntityAddr* reference) {
        if (reference->m_paramId == id) reference->Detach();
    });
}

// When element 2 goes, a reference to 2 is cleared, one to 5 becomes 4, and one to 1 stays.
void CZEntity::NotifyParamElementRemoved(int id, int element) {
    ZForEachFromEnd(m_addresses, [=](CZEntityAddr* reference) {
        if (reference->m_paramId != id) return;
        if (reference->m_element == element)
            reference->Detach();
        else if (reference->m_element > element)
            reference->m_element--;
    });
}

void CZEntity::ForgetParam(int id) {
    NotifyParamRemoved(id);
    // Backwards, because a removal shifts the entries behind it.
    for (int i = m_selectedParams.GetCount() - 1; i >= 0; i--)
        if (m_selectedParams[i] == id) m_selectedParams.RemoveAt(i);
}

// Inserting one element at 2 turns a reference to 2 into 3 and leaves 1 alone.
void CZEntity::ShiftParamElementRefs(int id, int index, int count) {
    for (CZEntityAddr* reference : m_addresses)
        if (reference->m_paramId == id && reference->m_element >= index) reference->m_element += count;
}

// Moving 1 to 3 turns 1 into 3, 2 into 1 and 3 into 2; moving 3 to 1 does the reverse. Elements
// outside that range keep their numbers.
void CZEntity::MoveParamElementRefs(int id, int from, int to) {
    if (from == to) return;
    for (CZEntityAddr* reference : m_addresses) {
        if (reference->m_paramId != id) continue;
        int& element = reference->m_element;
        if (element == from)
            element = to;
        else if (from < element && element <= to)
            element--;
        else if (to <= element && element < from)
            element++;
    }
}

/*
 * Keeps the links from an entity to the processors and actions that use it, and tells them when
 * one of its parameters or parameter elements is removed. Adding a linked object again changes
 * nothing and reports its present place, while removing an unlisted one returns kZFailed. The
 * searches go through linked processors by class and slot. On a removal, the linked objects hear
 * of it first and the base class handles it last.
 */
#include "entity/io_entity.h"

#include "core/status.h"
#include "entity/growing_list.h"
#include "entity/processor.h"

namespace {

template <class T>
int RemoveFrom(CZFlexArray<T>* list, const T& element) {
    const int index = ZFindFromEnd(*list, element);
    if (index < 0) return kZFailed;
    list->RemoveAt(index);
    return kZDone;
}

using CZSlotCount = int (CZProcessor::*)() const;
using CZSlotAccess = CZSlot (CZProcessor::*)(int) const;

// The first processor of a class that names the entity's parameter, or all of the entity, in a slot.
int FindBySlot(const CZProcessorPtrFArray& list, const CZIOEntity* entity, int classId, int paramId,
               int start, CZSlotCount getCount, CZSlotAccess getSlot) {
    // A negative start counts as 0, and one past the end finds nothing. To go on after a match,
    // pass its index plus 1.
    for (int i = start < 0 ? 0 : start; i < list.GetCount(); i++) {
        const CZProcessor* processor = list[i];
        if (!processor->IsKindOf(classId)) continue;
        // Without a parameter the class alone decides, and the slots are not examined.
        if (paramId == kZNoParam) return i;
        // The two member pointers let one loop serve both inputs and outputs.
        for (int j = 0, count = (processor->*getCount)(); j < count; j++) {
            const CZSlot slot = (processor->*getSlot)(j);
            // For parameter 5, a slot naming the whole entity or parameter 5 matches, but one
            // naming parameter 4 or another entity does not.
            if (slot.entity == entity && (slot.paramId == kZWholeEntity || slot.paramId == paramId)) return i;
        }
    }
    return -1;
}

}  // namespace

void CZIOEntity::AddInputUser(CZProcessor* processor, int* index) {
    // Uses the list's own Find; the outcome for duplicates and for a null index is the same as
    // with ZAppendOnce.
    const int present = m_inputUsers.Find(processor);
    if (present < 0)
        m_inputUsers.Append(processor, index);
    else if (index)
        *index = present;
}

void CZIOEntity::AddDriver(CZProcessor* processor, int* index) {
    ZAppendOnce(&m_drivers, processor, index);
}

void CZIOEntity::AddSourceAction(CZAction* action, int* index) {
    ZAppendOnce(&m_sourceActions, action, index);
}

void CZIOEntity::AddTargetAction(CZAction* action, int* index) {
    ZAppendOnce(&m_targetActions, action, index);
}

int CZIOEntity::RemoveInputUser(CZProcessor* processor) {
    const int index = m_inputUsers.Find(processor);
    m_inputUsers.RemoveAt(index);
    return index < 0 ? kZFailed : kZDone;
}

int CZIOEntity::RemoveDriver(CZProcessor* processor) {
    return RemoveFrom(&m_drivers, processor);
}

int CZIOEntity::RemoveSourceAction(CZAction* action) {
    return RemoveFrom(&m_sourceActions, action);
}

int CZIOEntity::RemoveTargetAction(CZAction* action) {
    return RemoveFrom(&m_targetActions, action);
}

int CZIOEntity::FindInputUserIndex(int classId, int paramId, int start) const {
    return FindBySlot(GetInputUsers(), this, classId, paramId, start, &CZProcessor::GetInputCount,
                      &CZProcessor::GetInput);
}

int CZIOEntity::FindDriverIndex(int classId, int paramId, int start) const {
    // Drivers are matched by what they write, so their output slots are compared, not their
    // inputs.
    return FindBySlot(m_drivers, this, classId, paramId, start, &CZProcessor::GetOutputCount,
                      &CZProcessor::GetOutput);
}

CZProcessor* CZIOEntity::FindDriver(int classId, int paramId) const {
    const int index = FindDriverIndex(classId, paramId, 0);
    return index < 0 ? nullptr : m_drivers[index];
}

void CZIOEntity::NotifyLinked(const CZEntityAddr& reference, bool wholeParam) {
    const auto tell = [&](CZProcessor* processor) { processor->OnLinkedParamRemoved(reference, wholeParam); };
    // A processor may unlink itself while being told. Going backwards, that shifts only entries
    // already visited: if the one at 2 goes, 0 and 1 keep their places.
    ZForEachFromEnd(GetInputUsers(), tell);
    ZForEachFromEnd(m_drivers, tell);
    if (m_sourceActions.GetCount() || m_targetActions.GetCount() || m_sensors.GetCount())
        NotifyWatchers(reference, wholeParam);
}

void CZIOEntity::NotifyParamRemoved(int id) {
    // This address lives only for the duration of the call, so listeners must not keep a reference
    // to it.
    CZEntityAddr removed(this, id);
    NotifyLinked(removed, true);
    removed.Detach();
    CZEntity::NotifyParamRemoved(id);
}

void CZIOEntity::NotifyParamElementRemoved(int id, int element) {
    CZEntityAddr removed(this, id, element);
    // False tells listeners that the parameter itself remains and only the addressed element goes.
    NotifyLinked(removed, false);
    removed.Detach();
    CZEntity::NotifyParamElementRemoved(id, element);
}

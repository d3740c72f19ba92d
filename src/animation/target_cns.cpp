/*
 * Keeps a constraint's references to its object, target and mixer, and registers it with the
 * entities it reads. AttachTo is the common way in, for new constraints as well as for those read
 * from a stream. The links follow from the input slots, while m_linked records who was actually
 * told, so Unlink works even after the slots have changed.
 */
#include "animation/target_cns.h"

#include <algorithm>

#include "animation/constraint_util.h"
#include "entity/entity_refs.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

void CZTargetCns::Reset() {
    // Must come before the pointers are cleared, as it needs m_mixer to remove the driver.
    Unlink();
    m_targetEntity.Detach();
    m_state = m_target = nullptr;
    m_mixer = nullptr;
    CZConstraint::Reset();
}

// ---- Links

void CZTargetCns::AttachTo(CZFullKS* state, CZEntity* target, CZPoseMixer* mixer) {
    MarkLoaded();
    m_state = state;
    m_mixer = mixer;
    m_targetEntity.SetEntity(target);
    // Fills in the inputs that Link is about to ask for through GetInput, so the two can't be
    // swapped.
    TakeTarget(target);
    Link();
}

int CZTargetCns::GetTargetClass() const {
    return kZClassFullKS;
}

void CZTargetCns::TakeTarget(CZEntity* target) {
    m_target = static_cast<CZFullKS*>(target);
}

bool CZTargetCns::CanMeasure(const CZObject* object, const CZObject* target) {
    m_canMeasure = m_canMeasure || (ZIsWhole(object) && ZIsWhole(target));
    return m_canMeasure;
}

void CZTargetCns::ListenTo(CZIOEntity* entity) {
    // Each entity is registered once, however many slots name it, to match the single removal in
    // Unlink. The constraint never listens to itself.
    if (!entity || entity == this || std::find(m_linked.begin(), m_linked.end(), entity) != m_linked.end())
        return;
    entity->AddInputUser(this);
    m_linked.push_back(entity);
}

void CZTargetCns::Link() {
    for (int i = 0; i < GetInputCount(); i++) ListenTo(GetInput(i).entity);
    // Covers subclasses that don't list the object's pose as an input; if it is listed, ListenTo
    // ignores the repeat.
    ListenTo(m_state);
    if (m_mixer) m_mixer->AddDriver(this);
}

void CZTargetCns::Unlink() {
    for (CZIOEntity* entity : m_linked) entity->RemoveInputUser(this);
    m_linked.clear();
    if (m_mixer) m_mixer->RemoveDriver(this);
}

void CZTargetCns::Relink() {
    Unlink();
    Link();
    TellSlotsChanged();
}

void CZTargetCns::TellSlotsChanged() {
    // There may be no framework yet, and then nobody needs telling.
    if (GetFramework()) GetFramework()->OnProcessorPriorityChanged(this);
}

bool CZTargetCns::DependsOnParam(CZEntity* entity, int paramId) const {
    return paramId == kZWholeEntity && (entity == m_state || entity == m_target);
}

void CZTargetCns::UnlinkInput(CZEntity* entity, int paramId) {
    const auto found = std::find(m_linked.begin(), m_linked.end(), entity);
    // The link serves the entity as a whole, so it stays when just one parameter is meant.
    if (paramId != kZWholeEntity || found == m_linked.end()) return;
    (*found)->RemoveInputUser(this);
    // Forgotten here, so that a later Unlink doesn't call an entity that may be gone.
    m_linked.erase(found);
}

bool CZTargetCns::SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) {
    if (m_mixer) m_mixer->RemoveDriver(this);
    m_mixer = newMixer;
    if (m_mixer) m_mixer->AddDriver(this);
    return true;
}

CZProcessor* CZTargetCns::MakeProcessorFor(CZFullKS* state, CZPoseMixer** mixer) const {
    *mixer = GetFramework()->GetPoseMixer(state, GetPriority(), true);
    return GetFramework()->CreateProcessor(GetTypeId());
}

int CZTargetCns::WriteRefs(CZOStream& stream) {
    int status = CZConstraint::WriteRefs(stream);
    // ReadRefs expects this order: object, target, mixer. After a failure the remaining references
    // are skipped and the first error is returned.
    for (const CZEntity* entity :
         {static_cast<CZEntity*>(m_state), GetTarget(), static_cast<CZEntity*>(m_mixer)})
        if (!ZFailed(status)) status = ZWriteRef(*this, stream, entity);
    return status;
}

// If the target is missing, the constraint has none, but the rest of the stream can still be read.
int CZTargetCns::ReadRefs(CZIStream& stream) {
    CZFullKS* state = nullptr;
    CZEntity* target = nullptr;
    CZPoseMixer* mixer = nullptr;
    int status = CZConstraint::ReadRefs(stream);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassFullKS, &state);
    if (!ZFailed(status)) status = ZReadOptionalRef(*this, stream, GetTargetClass(), &target);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassPoseMixer, &mixer);
    // Done only when all references were read, so a failure leaves no partial links.
    if (!ZFailed(status)) AttachTo(state, target, mixer);
    return status;
}

// The base of constraints that place one object relative to a target: the poses of both, the mixer for its
// wishes, and their links.
//
// A constraint lists everything that it reads and writes in its slots, from which the links are made. It
// needs both poses and the mixer. Any other input may be deleted; the framework then asks the constraint to
// drop the link.
#pragma once

#include <vector>

#include "entity/entity_addr.h"
#include "scene/constraint.h"

class CZTargetCns : public CZConstraint {
public:
    void Reset() override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    int GetOutputCount() const override { return 1; }
    bool DependsOnParam(CZEntity* entity, int paramId) const override;
    void UnlinkInput(CZEntity* entity, int paramId) override;
    bool SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) override;
    CZFullKS* GetConstrainedKS() const override { return m_state; }
    CZFullKS* GetReferenceKS() const override { return m_target; }

protected:
    // The entity to which the constraint is attached in streams: a state, unless GetTargetClass says
    // otherwise. Null once it was deleted, even while others still use its pose.
    CZEntity* GetTarget() const { return m_targetEntity.GetEntity(); }
    virtual int GetTargetClass() const;
    // Gets the inputs from the target, especially m_target.
    virtual void TakeTarget(CZEntity* target);
    void AttachTo(CZFullKS* state, CZEntity* target, CZPoseMixer* mixer);

    // Whether both objects have been complete at some time; parts merged later don't interrupt the
    // constraint. The object is null if it counts as a point.
    bool CanMeasure(const CZObject* object, const CZObject* target);

    void Link();
    void Unlink();
    void ListenTo(CZIOEntity* entity);
    // Call when the slots have changed.
    void Relink();
    void TellSlotsChanged();

    // Creates a processor of the same class for another state, with its mixer; null when that isn't possible.
    template <class T>
    T* MakeClone(CZFullKS* state, CZPoseMixer** mixer) const {
        return static_cast<T*>(MakeProcessorFor(state, mixer));
    }
    CZFullKS* m_state = nullptr;
    CZFullKS* m_target = nullptr;
    CZPoseMixer* m_mixer = nullptr;

private:
    CZProcessor* MakeProcessorFor(CZFullKS* state, CZPoseMixer** mixer) const;

    CZEntityAddr m_targetEntity;
    bool m_canMeasure = false;
    std::vector<CZIOEntity*> m_linked;  // all entities that list the constraint as a reader
};

// What constraints have in common that hold one object by a target: the poses of both, the mixer to which
// the wish goes, and how they are linked.
//
// What a constraint reads and writes it names in its slots; the links follow from them. It can't live
// without the two poses and the mixer. Whatever else it reads may go, and the framework then asks it to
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
    // What the constraint is attached to, as streams name it: a state, unless it says otherwise. Null once it
    // has gone while others still use its pose.
    CZEntity* GetTarget() const { return m_targetEntity.GetEntity(); }
    virtual int GetTargetClass() const;
    // Finds in it what the constraint goes by; m_target above all.
    virtual void TakeTarget(CZEntity* target);
    void AttachTo(CZFullKS* state, CZEntity* target, CZPoseMixer* mixer);

    // Whether both have been whole. What is merged into them later doesn't hold the constraint up. The object
    // is null where it counts as a point.
    bool CanMeasure(const CZObject* object, const CZObject* target);

    void Link();
    void Unlink();
    void ListenTo(CZIOEntity* entity);
    // What the slots answer has changed.
    void Relink();
    void TellSlotsChanged();

    // A new processor of the same class and the mixer for another state; null when there is none.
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
    std::vector<CZIOEntity*> m_linked;  // all that lists the constraint among its readers
};

// What constraints have in common that hold one object by a target: the poses of both, the mixer to which
// the wish goes, and how they are linked.
//
// What a constraint reads and writes it names in its slots; the links follow from them.
#pragma once

#include "scene/constraint.h"

class CZShape;

class CZTargetCns : public CZConstraint {
public:
    void Reset() override;
    bool SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) override;
    int GetOutputCount() const override { return 1; }
    CZFullKS* GetConstrainedKS() const override { return m_state; }
    CZFullKS* GetReferenceKS() const override { return m_target; }

protected:
    // Before a change of the slots, and after it.
    virtual void Unlink();
    virtual void Link();
    // The framework sorts the constraint in anew.
    void TellSlotsChanged();
    // A new processor of the same class and the mixer for another state; null when there is none.
    template <class T>
    T* MakeClone(CZFullKS* state, CZPoseMixer** mixer) const {
        return static_cast<T*>(MakeProcessorFor(state, mixer));
    }
    // The references of the record: the object's state, the target, the mixer. A target that has gone
    // since leaves the constraint without one, and the stream readable.
    int WriteLinks(CZOStream& stream, const CZEntity* target);
    int ReadLinks(CZIStream& stream, int targetClass, CZEntity** target);

    CZFullKS* m_state = nullptr;
    CZFullKS* m_target = nullptr;
    CZPoseMixer* m_mixer = nullptr;

private:
    CZProcessor* MakeProcessorFor(CZFullKS* state, CZPoseMixer** mixer) const;
};

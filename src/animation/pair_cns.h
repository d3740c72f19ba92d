// What constraints have in common that hold one object by the place of another.
#pragma once

#include "animation/target_cns.h"

class CZPairCns : public CZTargetCns {
public:
    bool IsPoseContributor() const override { return true; }
    // The constraint itself, the target, and the object as everything else has placed it.
    int GetInputCount() const override { return 3; }
    CZSlot GetInput(int slot) const override;
    int GetSlotPriority(int slot) const override;
    // The gizmo stands between the two, upright along the line that joins them.
    void GetGizmoPosition(CZVector3* position) override;
    void GetGizmoOrientation(CZOrientation* orientation) override;
    void ComputeGizmoBox() override;

protected:
    bool IsAttached() const { return m_state && m_target && m_mixer; }

    // The parts of the poses that count.
    virtual int GetTargetParam() const { return kZWholeEntity; }
    virtual int GetStateParam() const { return kZWholeEntity; }
};

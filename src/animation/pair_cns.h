// The base of constraints that place one object relative to another.
#pragma once

#include "animation/target_cns.h"

class CZPairCns : public CZTargetCns {
public:
    bool IsPoseContributor() const override { return true; }
    // The constraint itself, the target, and the object after all other processors have placed it.
    int GetInputCount() const override { return 3; }
    CZSlot GetInput(int slot) const override;
    int GetSlotPriority(int slot) const override;
    // The gizmo is between the two, upright along the line that connects them.
    void GetGizmoPosition(CZVector3* position) override;
    void GetGizmoOrientation(CZOrientation* orientation) override;
    void ComputeGizmoBox() override;

protected:
    bool IsAttached() const { return m_state && m_target && m_mixer; }

    // The relevant parts of the poses.
    virtual int GetTargetParam() const { return kZWholeEntity; }
    virtual int GetStateParam() const { return kZWholeEntity; }
};

// A constraint that ties an object to its group, in every part of the pose that nothing else drives.
//
// Position, orientation and scale are off while other pose owners drive them. Animated values and formulas
// write straight into the pose, sometimes a single coordinate; the constraint leaves them those parts.
#pragma once

#include "scene/pose_cns.h"

class CZGroupCns : public CZClassOf<CZBasePoseCns, kZClassGroupCns, kZTagGroupCns> {
public:
    bool HasName() const override { return false; }
    bool IsParamSettable(int id) const override;
    bool IsGroupConstraint() const override { return true; }
    bool ShowsGizmo() const override { return false; }
    int GetPriority() const override;
    int Update() override;
    CZConstraint* CloneFor(CZFullKS* state) override;
    // During a drag, captures the place that the object's bounds allow, not that of the mouse.
    void RecapturePosition() override;

    void SetReference(CZFullKS* reference);
    // Takes over the parts that others no longer drive, from their present values, and gives up those that
    // others drive now. Call it while the poses of the object and the group belong to the same frame.
    void TakeFreeParts();
    void OnAllUpdated() override;
    // Places the object at once, without waiting for the next update.
    void Settle();
    // Whether a parameter of the pose comes from the group alone.
    bool Places(int stateParamId) const;

private:
    void EnableFreeParts();
    unsigned FindWrittenParts() const;
    void KeepFreedParts(unsigned freed);

    unsigned m_writtenParts = 0;  // by others, since the last frame
    // The position offset at the last update, and the one at which bounds have held the object since then.
    CZVector3 m_seenOffset{0, 0, 0};
    CZVector3 m_heldOffset{0, 0, 0};
};

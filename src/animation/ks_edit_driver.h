// Carries edits of poses past the constraints and drivers that own them.
//
// Whoever sets a pose from outside makes a driver, gives it the group-priority mixer of each kinematic state
// with the new values, and hands it to the framework. In the next pass it wishes for them once, what else
// moves the object takes the new pose as its own, and the framework deletes the driver.
//
//     auto* driver = static_cast<CZKSEditDriver*>(framework->CreateProcessor(kZClassKSEditDriver));
//     driver->ClearEdits();
//     const int target = driver->AddTarget(framework->GetPoseMixer(state, kZMixerPriorityGroup, true));
//     driver->SetPosition(target, {1, 2, 3});
//     framework->AddProcessor(driver, true);
#pragma once

#include <optional>
#include <vector>

#include "core/orientation.h"
#include "core/vectors.h"
#include "entity/processor.h"

class CZPoseMixer;

class CZKSEditDriver : public CZKindOf<CZMixableProcessor, kZClassKSEditDriver> {
public:
    void Reset() override;
    bool HasName() const override { return false; }
    bool IsPersistent() const override { return false; }

    bool IsInteractive() const override { return true; }
    bool IsIdle() const override { return true; }
    int GetOutputCount() const override { return int(m_edits.size()); }
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override;
    int Update() override;

    // Makes the driver ready. Targets stay, without values.
    void ClearEdits();
    void SetTargetCount(int count);  // never fewer than there are
    void SetTarget(int index, CZPoseMixer* mixer);
    int AddTarget(CZPoseMixer* mixer);

    // What isn't set stays as it is. An index without a target is ignored.
    void SetPosition(int index, const CZVector3& position);
    void SetOrientation(int index, const CZOrientation& orientation);
    void SetOrientationAngles(int index, const CZVector3& angles);
    void SetScale(int index, const CZVector3& scale);

private:
    struct Edit {
        CZPoseMixer* mixer = nullptr;
        std::optional<CZVector3> position;
        std::optional<CZOrientation> orientation;
        std::optional<CZVector3> scale;
    };
    Edit* FindEdit(int index);

    std::vector<Edit> m_edits;
};

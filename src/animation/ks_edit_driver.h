// Applies edits of poses despite the constraints and drivers that control them.
//
// To set a pose from outside, create a driver, give it the group-priority mixer of each kinematic state with
// the new values, and add it to the framework. In the next update it adds these wishes once, the other
// processors adopt the new pose, and the framework deletes the driver.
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

    // Prepares the driver for new values. The targets are kept.
    void ClearEdits();
    void SetTargetCount(int count);  // can only grow
    void SetTarget(int index, CZPoseMixer* mixer);
    int AddTarget(CZPoseMixer* mixer);

    // Parts that aren't set don't change. Indices without a target are ignored.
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

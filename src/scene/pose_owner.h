// The base of the processors that write a kinematic state: pose mixers and the simulators of rigid bodies.
//
// Several can write one state. The one of the highest priority writes last and keeps a snapshot of the pose,
// by which it hides moves from observers that are too small to matter. ZReelectPoseOwner hands it over.
#pragma once

#include <memory>

#include "entity/processor.h"

class CZFullKS;
struct CZKSSnapshot;

// What processors name as their output on the simulator of a rigid body.
constexpr int kZParamRigidForce = 40302000;  // pushes the position
constexpr int kZParamRigidTorque = 40302001;
constexpr int kZParamRigidForceTorque = 40302002;

class CZPoseOwner : public CZProcessor {
public:
    CZPoseOwner();
    ~CZPoseOwner() override;
    void Reset() override;
    bool IsPoseOwner() const override { return true; }
    void OnActivated() override;
    void OnDeactivated() override;

    CZFullKS* GetKS() const { return m_state; }
    // Which parts of the pose active feeders drive, so that a group leaves them alone. On request the joints
    // of a chain's end bones don't count.
    virtual void GetDrivenChannels(bool skipChainJoints, bool* position, bool* orientation,
                                   bool* scale) const = 0;

    void CreateSnapshot();
    void DeleteSnapshot();
    bool HasSnapshot() const { return m_snapshot != nullptr; }

protected:
    // After an update. Jitter below the tolerances, measured from the last pose that was reported, never
    // reaches observers. Does nothing without a snapshot.
    void SettleSnapshot();

    CZFullKS* m_state = nullptr;

private:
    std::unique_ptr<CZKSSnapshot> m_snapshot;
};

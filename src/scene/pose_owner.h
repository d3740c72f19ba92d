// The base of the processors that write a kinematic state: pose mixers and the simulators of rigid bodies.
//
// Several can write one state. The one of the highest priority writes last. It keeps a snapshot of the pose
// and hides moves too small to matter from observers. ZReelectPoseOwner hands it over.
#pragma once

#include <memory>

#include "entity/processor.h"

class CZFullKS;
struct CZKSSnapshot;

// The outputs that processors name to act on a rigid body's simulator.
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
    // The parts of the pose that active feeders drive, which a group then leaves alone. On request the joints
    // of a chain's end bones don't count.
    virtual void GetDrivenChannels(bool skipChainJoints, bool* position, bool* orientation,
                                   bool* scale) const = 0;

    void CreateSnapshot();
    void DeleteSnapshot();
    bool HasSnapshot() const { return m_snapshot != nullptr; }

protected:
    // Called after an update. Hides jitter from observers: moves below the tolerances, measured from the last
    // reported pose. Does nothing without a snapshot.
    void SettleSnapshot();

    CZFullKS* m_state = nullptr;

private:
    std::unique_ptr<CZKSSnapshot> m_snapshot;
};

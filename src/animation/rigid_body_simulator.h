// Moves one object as a point mass, under gravity and the forces that springs and particles add.
//
// The velocity is stored in the motion record of the kinematic state. The simulator writes that state itself,
// with a higher priority than any pose mixer. While the object moves, the framework uses short steps.
#pragma once

#include "animation/simulation_time.h"
#include "core/vectors.h"
#include "scene/pose_owner.h"

class CZClock;
class CZObject;

class CZRigidBodySimulator
    : public CZClassOf<CZPoseOwner, kZClassRigidBodySimulator, kZTagRigidBodySimulator> {
public:
    void Reset() override;
    bool HasName() const override { return false; }
    bool MatchParamId(int a, int b) const override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetInputCount() const override { return 3; }
    int GetOutputCount() const override { return 1; }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override;
    int GetSlotPriority(int slot) const override;
    bool IsSimulation() const override { return true; }
    float GetMaxTimeStep() const override;
    void OnActivated() override;
    int Update() override;
    void GetDrivenChannels(bool skipChainJoints, bool* position, bool* orientation,
                           bool* scale) const override;

    void Attach(CZObject* object);

    // Only acts in the next step.
    void AddForce(const CZVector3& force) { m_force += force; }

    void SetGravity(const CZVector3& gravity) { m_gravity = gravity; }
    float GetMass() const { return m_mass; }
    void SetMass(float mass);
    // The fraction of the velocity that remains after each step or, if a damping period is set, after each
    // period.
    void SetLinearDamping(float damping) { m_linearDamping = damping; }
    void SetDampingPeriod(float seconds) { m_dampingPeriod = seconds; }

private:
    void Step(float seconds);
    void MoveWithinWalls(float seconds);

    CZClock* m_clock = nullptr;
    CZVector3 m_gravity;
    float m_mass = 1;
    float m_inverseMass = 1;
    float m_linearDamping = 1;
    float m_dampingPeriod = 0;   // 0 for each step
    float m_angularDamping = 1;  // only stored: objects don't rotate
    CZVector3 m_force;
    CZSimulationTime m_steps;
};

// The simulator that moves the object; null when there is none.
CZRigidBodySimulator* ZFindRigidBodySimulator(const CZObject* object);

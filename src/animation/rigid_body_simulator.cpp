/*
 * Advances one object through time by adding up forces, turning them into an acceleration and
 * moving the object's kinematic state. Between steps, AddForce gathers forces in m_force; Update
 * asks m_steps for the elapsed time, and Step uses up the sum, moves the body and then changes its
 * velocity. The velocity lives in the state's motion record, which OnActivated creates when it is
 * absent. Attach or ReadRefs must supply the state and the clock first, since without them Update
 * moves nothing.
 */
#include "animation/rigid_body_simulator.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "entity/clock.h"
#include "entity/entity_refs.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/object.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"

namespace {

constexpr float kLongestStep = 0.01f;
constexpr float kAtRest = 0.01f;

}  // namespace

CZRigidBodySimulator* ZFindRigidBodySimulator(const CZObject* object) {
    const CZFullKS* state = object ? object->GetKS() : nullptr;
    return state ? static_cast<CZRigidBodySimulator*>(
                       state->FindDriver(kZClassRigidBodySimulator, kZWholeEntity))
                 : nullptr;
}

void CZRigidBodySimulator::Reset() {
    // GetInput and GetOutput derive the slots from m_clock and m_state, so the links are undone
    // while both are still set.
    UnlinkSlots();
    m_clock = nullptr;
    CZPoseOwner::Reset();
}

// Forces and wishes for the position affect the same part of the pose, so their parameters match.
bool CZRigidBodySimulator::MatchParamId(int a, int b) const {
    switch (a) {
        case kZParamRigidForce:
            if (b == kZParamRigidForceTorque || b == kZMixPosition) return true;
            break;
        case kZMixPosition:
            if (b == kZParamRigidForce || b == kZParamRigidForceTorque) return true;
            break;
        case kZParamRigidTorque:
            if (b == kZParamRigidForceTorque) return true;
            break;
        case kZParamRigidForceTorque:
            if (b == kZParamRigidForce || b == kZParamRigidTorque) return true;
            break;
    }
    return CZPoseOwner::MatchParamId(a, b);
}

int CZRigidBodySimulator::WriteData(CZOStream& stream) {
    const int status = CZPoseOwner::WriteData(stream);
    if (ZFailed(status)) return status;
    m_gravity.Write(stream);
    stream.WriteFloat(m_mass);
    stream.WriteFloat(m_linearDamping);
    stream.WriteFloat(m_angularDamping);
    return stream.GetStatus();
}

int CZRigidBodySimulator::ReadData(CZIStream& stream) {
    const int status = CZPoseOwner::ReadData(stream);
    if (ZFailed(status)) return status;
    float mass = 0;
    m_gravity.Read(stream);
    // SetMass also updates m_inverseMass, which isn't in the record. If the read fails, the former
    // mass stays.
    if (!ZFailed(stream.ReadFloat(&mass))) SetMass(mass);
    stream.ReadFloat(&m_linearDamping);
    stream.ReadFloat(&m_angularDamping);
    return stream.GetStatus();
}

int CZRigidBodySimulator::WriteRefs(CZOStream& stream) {
    return ZWriteRef(*this, stream, m_state);
}

int CZRigidBodySimulator::ReadRefs(CZIStream& stream) {
    CZFullKS* state = nullptr;
    const int status = ZReadRef(*this, stream, kZClassFullKS, &state);
    if (ZFailed(status)) return status;
    m_state = state;
    // The clock isn't in the record, and must be set before LinkSlots needs the inputs.
    m_clock = GetFramework()->GetClock();
    LinkSlots();
    return status;
}

// The first input is the simulator itself, so that processors which add forces run before it.
CZSlot CZRigidBodySimulator::GetInput(int slot) const {
    if (slot == 0) return {const_cast<CZRigidBodySimulator*>(this), kZWholeEntity};
    return {slot == 1 ? static_cast<CZIOEntity*>(m_clock) : m_state, kZWholeEntity};
}

CZSlot CZRigidBodySimulator::GetOutput(int slot) const {
    return {m_state, kZWholeEntity};
}

int CZRigidBodySimulator::GetPriority() const {
    return kZMixerPriorityPhysics;
}

int CZRigidBodySimulator::GetSlotPriority(int slot) const {
    // Input 2 is the state that the simulator also writes. Reading it one priority below its own
    // keeps the simulator from waiting for its own output.
    return slot == 2 ? kZMixerPriorityPhysics - 1 : kZAfterAllWriters;
}

float CZRigidBodySimulator::GetMaxTimeStep() const {
    if (!m_state) return FLT_MAX;
    // A body under a force has no velocity at its turning points, but isn't at rest: a single long step would
    // throw it far off.
    const bool isPulled = !m_gravity.IsZero() || GetDrivers().GetCount() > 0;
    const bool rests = !isPulled && m_state->GetLinearVelocity().IsNearlyZero(kAtRest) &&
                       m_state->GetAngularVelocity().IsNearlyZero(kAtRest);
    return rests ? FLT_MAX : kLongestStep;
}

void CZRigidBodySimulator::OnActivated() {
    // Time that passed before the activation isn't simulated, and forces left from an earlier run
    // are dropped.
    m_steps.Restart(m_clock);
    m_force = {0, 0, 0};
    if (m_state && !m_state->GetLinearMotion()) {
        m_state->CreateLinearMotion();
        m_state->CreateAngularMotion();
    }
    CZPoseOwner::OnActivated();
}

int CZRigidBodySimulator::Update() {
    const float seconds = m_steps.Advance(m_clock);
    const bool moves = m_state && seconds > 0;
    if (moves) Step(seconds);
    SettleSnapshot();
    return moves ? kZDone : kZNothingToDo;
}

// Moves with the velocity before the step.
void CZRigidBodySimulator::Step(float seconds) {
    const CZVector3 acceleration = m_gravity + m_force * m_inverseMass;
    // Cleared before the early returns, so that forces on a held body don't pile up and throw it
    // when it is let go.
    m_force = {0, 0, 0};
    CZVector3Pair* motion = m_state->GetLinearMotion();
    if (!motion) return;
    // While the user holds the body, it has no velocity.
    if (GetFramework()->WasMovedByManipulator(m_state->GetFirstObject())) {
        motion->first = {0, 0, 0};
        return;
    }
    motion->second = acceleration;
    // Must come before the velocity changes, and may itself reduce motion->first at a wall. With
    // velocity 2, acceleration -10 and a step of 0.01, the body moves 0.02 and then has velocity
    // 1.9 before damping.
    MoveWithinWalls(seconds);
    // A period makes the damping independent of the step length: with damping 0.5 and a period of
    // 0.1, a step of 0.01 keeps 0.5^0.1, about 0.93, and ten steps keep half.
    const float steps = m_dampingPeriod > 0 ? seconds / m_dampingPeriod : 1;
    motion->first = (motion->first + acceleration * seconds) * std::pow(m_linearDamping, steps);

    // From now on, its group keeps it here.
    if (CZGroupCns* group = ZGetGroupCns(m_state)) group->RecaptureOffsets(0, kZMixPosition);
}

// Walls that keep the body inside only leave it the velocity along them.
void CZRigidBodySimulator::MoveWithinWalls(float seconds) {
    CZVector3& velocity = m_state->GetLinearMotion()->first;
    const CZVector3 start = m_state->GetPosition(), goal = start + velocity * seconds;
    const CZVector3 end = ZGetAllowedPlace(m_state, goal, true), way = end - start;
    m_state->SetPosition(end);
    // A shorter way than planned means a wall. The velocity is then projected onto the way: (3, 4,
    // 0) with x blocked for 0.01 seconds gives the way (0, 0.04, 0), the factor 0.16 / 0.0016 =
    // 100, and the velocity (0, 4, 0). With no way at all it becomes zero.
    const float lengthSquared = way.LengthSquared();
    // The way is rounded, which mustn't speed the body up: it would never come to rest.
    if (lengthSquared < (goal - start).LengthSquared())
        velocity = way * std::clamp(velocity.Dot(way) / std::max(lengthSquared, FLT_MIN), 0.0f, 1 / seconds);
}

void CZRigidBodySimulator::GetDrivenChannels(bool skipChainJoints, bool* position, bool* orientation,
                                             bool* scale) const {
    *position = *orientation = *scale = false;
    for (const CZProcessor* driver : GetDrivers()) {
        if (!driver->IsActive()) continue;
        for (int i = 0; i < driver->GetOutputCount(); ++i) {
            const CZSlot output = driver->GetOutput(i);
            if (output.entity != this) continue;
            // An output to the whole entity drives all three channels; the scale is driven in no
            // other way.
            const bool all = output.paramId == kZWholeEntity;
            const bool both = all || output.paramId == kZParamRigidForceTorque;
            *position |= both || output.paramId == kZParamRigidForce;
            *orientation |= both || output.paramId == kZParamRigidTorque;
            *scale |= all;
        }
    }
}

void CZRigidBodySimulator::Attach(CZObject* object) {
    MarkLoaded();
    m_clock = GetFramework()->GetClock();
    m_state = object->GetKS();
    LinkSlots();
}

void CZRigidBodySimulator::SetMass(float mass) {
    m_mass = mass;
    // With mass 0 the last inverse stays, which avoids a division by zero.
    if (mass != 0) m_inverseMass = 1 / mass;
}

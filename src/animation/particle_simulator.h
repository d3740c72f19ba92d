// Simulates a particle system: emits particles from the object that shows it, moves them under gravity,
// removes dead ones, and lets force fields push them.
//
// A force field is the sphere around a shape. If a rigid-body simulator moves the shape, it is pushed back.
// Particles are in the same frame as the emitter, so they stay behind when the emitter moves on.
#pragma once

#include <vector>

#include "animation/simulation_time.h"
#include "core/color.h"
#include "core/random.h"
#include "core/vectors.h"
#include "entity/processor.h"

class CZGeometry;
class CZParticleSystem;
class CZRigidBodySimulator;
class CZShape;
struct CZBoundingSphere;

struct CZParticle {
    CZVector3 position;
    CZVector3 velocity;
    CZVector3 force;  // for the next step
    CZVector3 spinAxis;
    float angle = 15;  // in degrees
    float spinSpeed = 0;
    float age = 0;
    float lifetime = 0;
    float size = 1;
    CZColor color{1, 1, 1, 1};
    bool alive = false;
};

class CZParticleSimulator : public CZClassOf<CZProcessor, kZClassParticleSimulator, kZTagParticleSimulator> {
public:
    struct ForceField {
        CZShape* shape;
        CZFullKS* state;
        CZGeometry* geometry;        // the one that is linked; the shape may have a new one
        CZRigidBodySimulator* body;  // null when the shape isn't simulated
    };

    CZParticleSimulator();
    ~CZParticleSimulator() override;
    void Reset() override;
    bool HasName() const override { return false; }
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetInputCount() const override { return int(2 * m_fields.size()) + 3; }
    int GetOutputCount() const override;
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    bool DrivesParam(CZEntity* entity, int paramId) const override { return false; }
    bool DependsOnParam(CZEntity* entity, int paramId) const override;
    void UnlinkOutput(CZEntity* entity, int paramId) override;
    void UnlinkInput(CZEntity* entity, int paramId) override;
    bool IsSimulation() const override { return true; }
    float GetMaxTimeStep() const override;
    void OnActivated() override;
    int Update() override;

    // A shape must already show the system.
    void Attach(CZParticleSystem* system);
    // Only links the two with each other.
    void SetParticleSystem(CZParticleSystem* system);
    CZParticleSystem* GetParticleSystem() const { return m_system; }

    void AddForceField(CZShape* shape);
    const std::vector<ForceField>& GetForceFields() const { return m_fields; }
    // Null when the field has no size.
    static const CZBoundingSphere* GetFieldSphere(const ForceField& field);

    const std::vector<CZParticle>& GetParticles() const { return m_particles; }
    // Called when the vertices that represent particles have been written.
    void SetPositionsEdited(bool edited) { m_positionsEdited = edited; }

    // The emitter in streams up to version 1.0.835, in which particles had no shape; otherwise null.
    CZFullKS* GetOldReference() const;

private:
    void Link();
    void Unlink();
    void ListForceField(CZShape* shape);
    template <class TPredicate>
    void RemoveForceFields(const TPredicate& isGone);
    void FollowSwitchedGeometries();

    void TakeEmitter();
    void MoveParticles(float seconds);
    void GrowPool();
    void UpdateEmitterVelocity();
    void Emit();
    CZColor GetNewColor() const;
    float GetRandom() { return float(m_random.NextU32()) * 0x1p-32f; }
    CZVector3 GetRandomDirection(float coneCosine);
    void ApplyForceField(const ForceField& field);

    std::vector<CZParticle> m_particles;  // never shrinks
    CZParticleSystem* m_system = nullptr;
    bool m_positionsEdited = false;
    CZClock* m_clock = nullptr;
    CZFullKS* m_emitter = nullptr;
    CZEntityAddr m_oldReference;
    std::vector<ForceField> m_fields;
    CZSimulationTime m_steps;

    // The emitter's velocity, measured at intervals.
    float m_sampleTime = 0;
    CZVector3 m_samplePosition;
    CZVector3 m_emitterVelocity;
    float m_owed = 0;  // particles due by the emission rate, but not emitted yet
    CZRandom m_random;
};

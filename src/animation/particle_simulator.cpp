/*
 * Steps a pool of particles with the clock and ties it to the emitter and the force fields.
 * ReadRefs or Attach sets up the system, clock and emitter, and OnActivated restarts the time and
 * velocity samples. Each Update moves the living particles, grows the pool, emits what the rate
 * has made due, and finally collects the field forces for the next step. Fields, emitter and
 * geometries are stored as plain pointers, so every change to them must keep the registrations
 * made by Link and Unlink in step.
 */
#include "animation/particle_simulator.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <utility>

#include "animation/particle_system.h"
#include "animation/rigid_body_simulator.h"
#include "core/plane_and_lines.h"
#include "core/scalar.h"
#include "entity/entity_refs.h"
#include "material/material.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

namespace {

// Limits the step only while there are force fields; GetMaxTimeStep sets no limit otherwise.
constexpr float kLongestStepWithFields = 0.02f;
// The emitter's velocity is measured over more than this time, not from one step to the next.
constexpr float kSamplePeriod = 0.1f;
constexpr float kInverseMass = 0.5f;
// Force per unit of depth below the surface of a field's sphere.
constexpr float kFieldStrength = 350;

}  // namespace

CZParticleSimulator::CZParticleSimulator() {
    m_random.Restart();
}

CZParticleSimulator::~CZParticleSimulator() {
    // The system points back to its simulator, so that link must end first.
    SetParticleSystem(nullptr);
}

void CZParticleSimulator::Reset() {
    // Unlink goes through the emitter and the fields, so it has to run before they are cleared.
    Unlink();
    SetParticleSystem(nullptr);
    m_particles = {};
    m_fields.clear();
    m_emitter = nullptr;
    m_clock = nullptr;
    m_oldReference.Detach();
    CZProcessor::Reset();
}

// ---- The record

int CZParticleSimulator::ReadData(CZIStream& stream) {
    const int status = CZProcessor::ReadData(stream);
    if (ZFailed(status) || !CZParticleSystem::IsInSimulator(stream)) return status;

    // Old streams contain the particles' settings here, before these became a geometry. The loader has
    // already created that.
    return m_system ? m_system->ReadData(stream) : int(kZFailed);
}

int CZParticleSimulator::WriteRefs(CZOStream& stream) {
    int status = ZWriteRef(*this, stream, m_system);
    // The flag tells whether a count and the shapes follow. ReadRefs must read in this same order.
    if (!ZFailed(status)) status = stream.WriteBool(!m_fields.empty());
    if (ZFailed(status) || m_fields.empty()) return status;
    status = stream.WriteInt(int(m_fields.size()));
    for (const ForceField& field : m_fields)
        if (!ZFailed(status)) status = ZWriteRef(*this, stream, field.shape);
    return status;
}

int CZParticleSimulator::ReadRefs(CZIStream& stream) {
    int status = kZDone;
    if (!CZParticleSystem::IsInSimulator(stream)) {
        CZParticleSystem* system = nullptr;
        status = ZReadOptionalRef(*this, stream, kZClassParticleSystem, &system);
        if (system) SetParticleSystem(system);
    } else {
        CZFullKS* reference = nullptr;
        status = ZReadOptionalRef(*this, stream, kZClassFullKS, &reference);
        m_oldReference.SetEntity(reference);
    }

    bool hasFields = false;
    int count = 0;
    if (!ZFailed(status)) status = stream.ReadBool(&hasFields);
    if (!ZFailed(status) && hasFields) status = stream.ReadCount(kZEntityRefSize, &count);
    for (int i = 0; i < count && !ZFailed(status); ++i) {
        CZShape* shape = nullptr;
        status = ZReadOptionalRef(*this, stream, kZClassShape, &shape);
        // A reference that yields no shape is dropped, so there can be fewer fields than the count
        // says.
        if (shape) ListForceField(shape);
    }

    m_clock = GetFramework() ? GetFramework()->GetClock() : nullptr;
    m_emitter = m_system ? m_system->GetEmitterKS() : nullptr;
    // Links last, when both the emitter and the fields are known.
    Link();
    return status;
}

// ---- Links

void CZParticleSimulator::Attach(CZParticleSystem* system) {
    MarkLoaded();
    // Removes the links to the old emitter before m_emitter is replaced.
    Unlink();
    SetParticleSystem(system);
    m_clock = GetFramework()->GetClock();
    m_emitter = system->GetEmitterKS();
    Link();
}

void CZParticleSimulator::SetParticleSystem(CZParticleSystem* system) {
    if (system == m_system) return;
    // The member changes before the systems are told, so a nested call with the same system ends
    // at the check above.
    CZParticleSystem* old = std::exchange(m_system, system);
    // The old system may belong to another simulator by now, whose link must stay.
    if (old && old->GetSimulator() == this) old->SetSimulator(nullptr);
    if (system) system->SetSimulator(this);
}

CZFullKS* CZParticleSimulator::GetOldReference() const {
    return static_cast<CZFullKS*>(m_oldReference.GetEntity());
}

void CZParticleSimulator::Link() {
    if (m_emitter) m_emitter->AddInputUser(this);
    for (const ForceField& field : m_fields) {
        field.shape->AddInputUser(this);
        if (field.geometry) field.geometry->AddInputUser(this);
        if (field.state) field.state->AddInputUser(this);
        if (field.body) field.body->AddDriver(this);
    }
}

void CZParticleSimulator::Unlink() {
    if (m_emitter) m_emitter->RemoveInputUser(this);
    for (const ForceField& field : m_fields) {
        field.shape->RemoveInputUser(this);
        if (field.geometry) field.geometry->RemoveInputUser(this);
        if (field.state) field.state->RemoveInputUser(this);
        if (field.body) field.body->RemoveDriver(this);
    }
}

void CZParticleSimulator::AddForceField(CZShape* shape) {
    ListForceField(shape);
    Link();
    // A field adds inputs and perhaps a body as output, which can affect the processor's place in
    // the order.
    if (GetFramework()) GetFramework()->OnProcessorPriorityChanged(this);
}

void CZParticleSimulator::ListForceField(CZShape* shape) {
    // Only lists the field; the caller has to link it. The body can still be null here, and
    // OnActivated looks for it again.
    m_fields.push_back({shape, shape->GetKS(), shape->GetGeometry(), ZFindRigidBodySimulator(shape)});
}

// Fields can share entities, so all links are removed first and the remaining ones restored.
template <class TPredicate>
void CZParticleSimulator::RemoveForceFields(const TPredicate& isGone) {
    // The bodies are noted before their entries are erased, since the framework must be told about
    // them too.
    std::vector<CZProcessor*> bodies;
    for (const ForceField& field : m_fields)
        if (isGone(field) && field.body) bodies.push_back(field.body);
    Unlink();
    const size_t removed = std::erase_if(m_fields, isGone);
    Link();
    if (removed == 0 || !GetFramework()) return;
    GetFramework()->OnProcessorPriorityChanged(this);
    for (CZProcessor* body : bodies) GetFramework()->OnProcessorPriorityChanged(body);
}

// A shape may get another geometry at any time.
void CZParticleSimulator::FollowSwitchedGeometries() {
    const auto isSwitched = [](const ForceField& field) {
        return field.geometry != field.shape->GetGeometry();
    };
    if (std::none_of(m_fields.begin(), m_fields.end(), isSwitched)) return;
    // Unlinking needs the old geometry pointers, so it comes before they are overwritten.
    Unlink();
    for (ForceField& field : m_fields) field.geometry = field.shape->GetGeometry();
    Link();
}

// If another shape shows the particles, it takes over as the emitter.
bool CZParticleSimulator::DependsOnParam(CZEntity* entity, int paramId) const {
    if (paramId != kZWholeEntity || !m_emitter || entity != m_emitter) return false;
    const CZFullKS* next = m_system ? m_system->GetEmitterKS() : nullptr;
    // True only if no other emitter is available, that is, if the system names none or still names
    // this one.
    return !next || next == m_emitter;
}

void CZParticleSimulator::UnlinkOutput(CZEntity* entity, int paramId) {
    if (paramId != kZWholeEntity) return;
    RemoveForceFields([entity](const ForceField& field) { return field.body && field.body == entity; });
}

void CZParticleSimulator::UnlinkInput(CZEntity* entity, int paramId) {
    if (paramId != kZWholeEntity) return;
    // With the emitter null, the next Update looks for another one through TakeEmitter.
    if (m_emitter && entity == m_emitter) std::exchange(m_emitter, nullptr)->RemoveInputUser(this);
    // Comes first so that a field whose shape has already left the vanishing geometry doesn't
    // match below and is kept.
    FollowSwitchedGeometries();
    RemoveForceFields([entity](const ForceField& field) {
        return field.shape == entity || (field.state && field.state == entity) ||
               (field.geometry && field.geometry == entity);
    });
}

// ---- Slots

int CZParticleSimulator::GetOutputCount() const {
    // One output for the particles and one for each field with a body: 3 fields, 2 of them with
    // bodies, give 3.
    return 1 + int(std::count_if(m_fields.begin(), m_fields.end(),
                                 [](const ForceField& field) { return field.body != nullptr; }));
}

CZSlot CZParticleSimulator::GetInput(int slot) const {
    if (slot == 0) return {m_system, kZWholeEntity};
    if (slot == 1) return {m_emitter, kZWholeEntity};
    if (slot == 2) return {m_clock, kZWholeEntity};
    // Each field has two slots after the first three: 3 and 4 belong to field 0, 5 and 6 to field
    // 1. The odd one is the geometry, the even one the state.
    const int field = (slot - 3) / 2;
    if (slot < 0 || field >= int(m_fields.size())) return {};
    if (slot % 2 == 1) return {m_fields[size_t(field)].geometry, kZParamGeomVertices};
    return {m_fields[size_t(field)].state, kZWholeEntity};
}

// The pushed bodies, followed by the particles.
CZSlot CZParticleSimulator::GetOutput(int slot) const {
    // The slot counts down only at fields with a body. With two bodies, slot 1 is the second one,
    // and slot 2 falls through to the system.
    for (const ForceField& field : m_fields)
        if (field.body && slot-- == 0) return {field.body, kZParamRigidForce};
    return {m_system, kZWholeEntity};
}

float CZParticleSimulator::GetMaxTimeStep() const {
    return m_fields.empty() ? FLT_MAX : kLongestStepWithFields;
}

// ---- The step

void CZParticleSimulator::OnActivated() {
    // Bodies that come after the particles in the stream exist by now.
    for (ForceField& field : m_fields)
        if (!field.body) field.body = ZFindRigidBodySimulator(field.shape);
    Link();

    // Time and motion from before the activation must not count as a step or as emitter velocity.
    m_steps.Restart(m_clock);
    m_sampleTime = m_clock ? m_clock->GetTime() : 0;
    m_samplePosition = m_emitter ? m_emitter->GetPosition() : CZVector3();
    m_emitterVelocity = {0, 0, 0};
}

// A shape may start showing the particles at any time.
void CZParticleSimulator::TakeEmitter() {
    m_emitter = m_system->GetEmitterKS();
    if (!m_emitter) return;
    m_emitter->AddInputUser(this);
    // Sampling starts at the new emitter's place; otherwise the jump from the old sample would
    // look like velocity.
    m_samplePosition = m_emitter->GetPosition();
    m_sampleTime = m_clock ? m_clock->GetTime() : 0;
}

int CZParticleSimulator::Update() {
    const float seconds = m_steps.Advance(m_clock);
    if (!m_emitter && m_system) TakeEmitter();
    if (!m_system || !m_emitter || seconds <= 0) return kZNothingToDo;

    // Edited vertices are taken over before the move, so that the particles continue from there.
    if (m_positionsEdited) m_system->CopyVerticesToParticles(&m_particles);
    m_positionsEdited = false;
    // Moving comes before emitting: particles that die free their places, and new ones aren't
    // moved in the step that creates them.
    MoveParticles(seconds);
    GrowPool();
    // Fractions carry over. A rate of 30 and a step of 0.05 add 1.5; without a multiplier, one
    // particle is emitted and 0.5 stays owed.
    m_owed += m_system->GetSettings().rate * seconds;
    UpdateEmitterVelocity();
    Emit();
    // When there is no room, owe no more particles than one step emits.
    m_owed = std::min(m_owed, std::max(1.0f, m_system->GetSettings().rate * seconds));
    FollowSwitchedGeometries();
    // These forces act only in the next MoveParticles, and they reach the particles just emitted
    // as well.
    for (const ForceField& field : m_fields) ApplyForceField(field);
    m_system->MarkParticlesMoved();
    return kZDone;
}

void CZParticleSimulator::MoveParticles(float seconds) {
    const CZVector3 gravity = m_system->GetSettings().gravity;
    for (CZParticle& particle : m_particles) {
        if (!particle.alive) continue;
        // The age is checked before it grows. With a lifetime of 1 and steps of 0.4, a particle
        // reaches 1.2 in its third step and dies in the fourth.
        if (particle.age >= particle.lifetime) {
            particle.alive = false;
            continue;
        }

        // Move with the velocity before the step.
        particle.position += particle.velocity * seconds;
        particle.velocity += (gravity + particle.force * kInverseMass) * seconds;
        // The force is used up now; ApplyForceField adds up the next one from zero.
        particle.force = {0, 0, 0};
        particle.age += seconds;
        particle.angle += particle.spinSpeed * seconds;
        // Keeps the angle small: 365 becomes 5.
        if (particle.angle > 360)
            particle.angle -= 360;
        else if (particle.angle < -360)
            particle.angle += 360;
    }
}

void CZParticleSimulator::GrowPool() {
    const size_t needed = size_t(m_system->GetPoolSize());
    if (m_particles.size() >= needed) return;
    // Living particles move to the front, and resize then fills up with new entries, which start
    // out dead. The pool was too small, so resize can't cut off a living one.
    std::erase_if(m_particles, [](const CZParticle& particle) { return !particle.alive; });
    m_particles.resize(needed);
}

void CZParticleSimulator::UpdateEmitterVelocity() {
    const float now = m_clock->GetTime();
    const CZVector3& position = m_emitter->GetPosition();
    // Keeps the last velocity while the sample is recent. With a sample at 2.0, nothing changes at
    // 2.05; at 2.125, a move of 0.25 gives a velocity of 2.
    if (now > m_sampleTime && now <= m_sampleTime + kSamplePeriod) return;
    // If the clock stands still or has gone back, the velocity stays and only the sample restarts,
    // which also avoids a division by zero.
    if (now > m_sampleTime) m_emitterVelocity = (position - m_samplePosition) * (1 / (now - m_sampleTime));
    m_sampleTime = now;
    m_samplePosition = position;
}

CZColor CZParticleSimulator::GetNewColor() const {
    CZColor color;
    if (const CZMaterial* material = m_system->GetMaterial()) {
        color = material->GetActiveColor();
        // Opacity is the reverse of transmission: 0.25 gives an alpha of 0.75.
        color.a = std::clamp(1 - material->GetTransmission(), 0.0f, 1.0f);
    } else {
        m_system->GetMaterialColor(&color);
    }
    return color;
}

// Uniformly distributed in the cone about the Y axis.
CZVector3 CZParticleSimulator::GetRandomDirection(float coneCosine) {
    const float turn = 2 * kZPi * GetRandom();
    // Equal heights on a unit sphere have equal areas, so a uniform height spreads the directions
    // evenly. A cosine of 0.5 and a random number of 0.5 give 0.75.
    const float along = coneCosine + GetRandom() * (1 - coneCosine);
    // Rounding can take the difference slightly below zero, where the root would be NaN.
    const float across = std::sqrt(std::max(0.0f, 1 - along * along));
    return {std::cos(turn) * across, along, std::sin(turn) * across};
}

// Emits the owed particles, as long as there is room.
void CZParticleSimulator::Emit() {
    const CZParticleSettings& settings = m_system->GetSettings();
    const double perUnit = settings.isCone ? settings.countMultiplier : 1;
    const double due = std::floor(perUnit * m_owed);
    // Written as a negation so that NaN returns here too.
    if (!(due >= 1)) return;
    // Limited as a double, since a huge number might not fit in an int.
    const int count = int(std::min(due, double(m_particles.size())));

    const CZVector3 inherited = m_emitterVelocity * settings.velocityInheritance;
    const CZVector3& scale = m_emitter->GetScale();
    const CZColor color = GetNewColor();
    // The setting is the full opening angle, in radians, so half of it lies on each side of the
    // axis.
    const float coneCosine = std::cos(settings.coneAngle / 2);
    const auto between = [this](float low, float high) { return low + (high - low) * GetRandom(); };

    int emitted = 0;
    for (CZParticle& particle : m_particles) {
        if (emitted == count) break;
        if (particle.alive) continue;
        particle.lifetime = between(settings.minLifetime, settings.maxLifetime);
        const float speed = between(settings.minSpeed, settings.maxSpeed);
        const CZVector3 local = settings.isCone ? GetRandomDirection(coneCosine) : CZVector3(0, 1, 0);
        const CZVector3 direction = m_emitter->GetRotation().Rotate(local);
        // The scale acts after the rotation, so along the axes of the outer frame, and leaves the
        // inherited velocity alone.
        particle.velocity = ZMultiplyEach(direction * speed, scale) + inherited;
        // Each component is between -1 and 1; the axis is not normalised here.
        for (int axis = 0; axis < 3; ++axis) particle.spinAxis[axis] = 1 - 2 * GetRandom();
        particle.position = m_emitter->GetPosition();
        particle.age = 0;
        particle.color = color;
        particle.size = settings.size;
        particle.spinSpeed = settings.spinSpeed;
        particle.alive = true;
        ++emitted;
    }
    // Converts particles back to owed units. With a multiplier of 4 and 1.6 owed, 6 particles are
    // due and use up 1.5. If only 2 find room, 0.5 is subtracted.
    m_owed -= float(emitted / perUnit);
}

const CZBoundingSphere* CZParticleSimulator::GetFieldSphere(const ForceField& field) {
    const CZBoundingSphere* sphere = field.shape->GetBoundingSphere();
    return sphere && sphere->radius > 0 ? sphere : nullptr;
}

void CZParticleSimulator::ApplyForceField(const ForceField& field) {
    const CZBoundingSphere* sphere = GetFieldSphere(field);
    if (!sphere) return;
    const CZVector3 centre = sphere->centre;
    const float radius = sphere->radius;
    const float radiusSquared = radius * radius;
    CZVector3 sum;
    for (CZParticle& particle : m_particles) {
        if (!particle.alive) continue;
        const CZVector3 away = particle.position - centre;
        const float squared = away.Dot(away);
        // Comparing squares saves the root for particles outside the sphere, and the negation
        // skips NaN as well.
        if (!(squared < radiusSquared)) continue;

        // The force increases towards the centre.
        const float distance = std::sqrt(squared);
        // In the exact centre no direction leads away, so the emitter's Y axis is used instead of
        // dividing by zero.
        const CZVector3 direction =
            distance > 0 ? away * (1 / distance) : m_emitter->GetRotation().Rotate({0, 1, 0});
        // With a radius of 2 and a distance of 1.5, the force is 0.5 * 350 = 175.
        const CZVector3 force = direction * ((radius - distance) * kFieldStrength);
        particle.force += force;
        sum += force;
    }
    // The body gets the opposite of all pushes in this field together, the output that GetOutput
    // reports as kZParamRigidForce.
    if (field.body) field.body->AddForce(-sum);
}

/*
 * Applies a damped spring force between two objects. Update takes the vector from the second
 * object to the first, compares its length with the rest length and with the length at the
 * previous step, and adds the resulting force to the first simulator. SetUp or ReadRefs provides
 * the objects and the clock and links the slots, and OnActivated restarts the time steps and
 * forgets the previous length. The gizmo is built from the same vector.
 */
#include "animation/spring_damper.h"

#include <algorithm>

#include "animation/rigid_body_simulator.h"
#include "core/color.h"
#include "core/matrix4.h"
#include "core/orientation.h"
#include "entity/entity_refs.h"
#include "render_gl/graph_port.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

namespace {

constexpr float kMaxStiffness = 1000;
constexpr float kMaxDamping = 200;
// Below this length the spring has no usable direction, and dividing by the length would give huge
// forces.
constexpr double kShortestSpring = 1e-6;

// In the gizmo, the coil is the middle fifth of the spring.
constexpr int kCoilTurns = 5;
constexpr int kCoilSegments = 48;
constexpr float kCoilStart = 0.4f;
constexpr float kCoilEnd = 0.6f;

}  // namespace

void CZSpringDamper::Reset() {
    // Unlink before clearing the pointers, since GetInput and GetOutput report the slots from
    // them.
    UnlinkSlots();
    m_stateA = m_stateB = nullptr;
    m_simulatorA = m_simulatorB = nullptr;
    m_clock = nullptr;
    CZConstraint::Reset();
}

// ---- The record

int CZSpringDamper::WriteData(CZOStream& stream) {
    const int status = CZConstraint::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_stiffness);
    stream.WriteFloat(m_damping);
    stream.WriteFloat(m_restLength);
    return stream.GetStatus();
}

int CZSpringDamper::ReadData(CZIStream& stream) {
    const int status = CZConstraint::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadFloat(&m_stiffness);
    stream.ReadFloat(&m_damping);
    stream.ReadFloat(&m_restLength);
    return stream.GetStatus();
}

int CZSpringDamper::WriteRefs(CZOStream& stream) {
    int status = CZConstraint::WriteRefs(stream);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_stateA);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_stateB);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_simulatorA);
    // The second simulator is optional, so a flag tells ReadRefs whether a reference to it
    // follows.
    if (!ZFailed(status)) status = stream.WriteBool(m_simulatorB != nullptr);
    if (!ZFailed(status) && m_simulatorB) status = ZWriteRef(*this, stream, m_simulatorB);
    return status;
}

int CZSpringDamper::ReadRefs(CZIStream& stream) {
    CZFullKS *stateA = nullptr, *stateB = nullptr;
    CZRigidBodySimulator *simulatorA = nullptr, *simulatorB = nullptr;
    bool hasSimulatorB = false;
    int status = CZConstraint::ReadRefs(stream);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassFullKS, &stateA);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassFullKS, &stateB);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassRigidBodySimulator, &simulatorA);
    if (!ZFailed(status)) status = stream.ReadBool(&hasSimulatorB);
    if (!ZFailed(status) && hasSimulatorB)
        status = ZReadRef(*this, stream, kZClassRigidBodySimulator, &simulatorB);
    // Up to here everything is in local variables, so a failed read leaves the members unchanged.
    if (ZFailed(status)) return status;

    m_stateA = stateA;
    m_stateB = stateB;
    m_simulatorA = simulatorA;
    m_simulatorB = simulatorB;
    // The clock isn't part of the record, so the spring must already belong to a framework here.
    m_clock = GetFramework()->GetClock();
    LinkSlots();
    return status;
}

// ---- Slots

CZSlot CZSpringDamper::GetInput(int slot) const {
    CZIOEntity* const inputs[] = {const_cast<CZSpringDamper*>(this), m_stateA, m_stateB, m_clock};
    return {slot >= 0 && slot < 4 ? inputs[slot] : nullptr, kZWholeEntity};
}

CZSlot CZSpringDamper::GetOutput(int slot) const {
    return {slot == 0 ? m_simulatorA : m_simulatorB, kZParamRigidForce};
}

int CZSpringDamper::GetPriority() const {
    return kZMixerPriorityPhysics;
}

// Poses that a simulator writes are read as they were before its step.
int CZSpringDamper::GetSlotPriority(int slot) const {
    // The second object counts as simulated only if it has a simulator. Otherwise its pose is read
    // after all writers, like the remaining slots.
    return slot == 1 || (slot == 2 && m_simulatorB) ? kZMixerPriorityPhysics - 1 : kZAfterAllWriters;
}

void CZSpringDamper::SetUp(CZFullKS* stateA, CZRigidBodySimulator* simulatorA, CZFullKS* stateB,
                           CZRigidBodySimulator* simulatorB, bool captureLength) {
    MarkLoaded();
    m_stateA = stateA;
    m_simulatorA = simulatorA;
    m_stateB = stateB;
    m_simulatorB = simulatorB;
    m_clock = GetFramework()->GetClock();
    LinkSlots();
    // Measure after both objects are set, because GetSpan gives no length without them. If nothing
    // is captured, the rest length is 1.
    SetRestLength(captureLength ? GetSpan().Length() : 1);
}

// ---- The force

CZVector3 CZSpringDamper::GetSpan() const {
    return m_stateA && m_stateB ? m_stateA->GetPosition() - m_stateB->GetPosition() : CZVector3();
}

void CZSpringDamper::OnActivated() {
    m_steps.Restart(m_clock);
    // A length can't be negative, so -1 means that there is no previous one.
    m_lastLength = -1;
}

int CZSpringDamper::Update() {
    const CZVector3 span = GetSpan();
    const double length = span.Length();
    // The first step then sees no change of length and so no damping. Using the -1 itself would
    // look like a sudden stretch.
    if (m_lastLength < 0) m_lastLength = length;
    // A repeated update at the same time must not add the force twice.
    if (m_steps.IsAt(m_clock)) return kZNothingToDo;
    const double seconds = m_steps.Advance(m_clock);
    const bool pulls = m_simulatorA && seconds > 0 && length > kShortestSpring;
    if (pulls) {
        // A positive pull pushes the first object away, a negative one draws it to the second.
        // With rest length 1, length 3, stiffness 10, damping 2 and a previous length of 2.9 at
        // 0.1 seconds, it is -20 - 2 = -22. Half of that, 11, acts towards the second object;
        // dividing by the length makes the span a unit direction.
        const double pull =
            (m_restLength - length) * m_stiffness - (length - m_lastLength) * m_damping / seconds;
        // Stored scenes expect half of the force that stiffness and damping give.
        m_simulatorA->AddForce(span * float(pull * 0.5 / length));
    }
    // Also stored when no force was added, so that the next speed covers just one step.
    m_lastLength = length;
    return pulls ? kZDone : kZNothingToDo;
}

bool CZSpringDamper::RecaptureOffsets(int flags, int paramId) {
    // The rest length depends on positions alone, so changes that don't include a position are
    // refused.
    if (paramId != kZMixPosition && paramId != kZMixPosOri && paramId != kZMixPosScale && paramId != kZMixAll)
        return false;
    SetRestLength(GetSpan().Length());
    return true;
}

// ---- Parameters

const CZParamRow* CZSpringDamper::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZSpringDamper::m_restLength, &CZSpringDamper::SetRestLength>(kZParamSpringRestLength),
        ZParam<&CZSpringDamper::m_stiffness, &CZSpringDamper::SetStiffness>(kZParamSpringStiffness),
        ZParam<&CZSpringDamper::m_damping, &CZSpringDamper::SetDamping>(kZParamSpringDamping),
    };
    return ZFindParam<kRows>(id);
}

void CZSpringDamper::SetRestLength(float length) {
    // Negative values and NaN become 0.
    m_restLength = length > 0 ? length : 0;
}

void CZSpringDamper::SetStiffness(float stiffness) {
    m_stiffness = std::clamp(stiffness, 0.0f, kMaxStiffness);
}

void CZSpringDamper::SetDamping(float damping) {
    m_damping = std::clamp(damping, 0.0f, kMaxDamping);
}

// ---- The gizmo, along its own Z axis

void CZSpringDamper::GetGizmoPosition(CZVector3* position) {
    if (m_stateA && m_stateB) *position = (m_stateA->GetPosition() + m_stateB->GetPosition()) * 0.5f;
}

void CZSpringDamper::GetGizmoOrientation(CZOrientation* orientation) {
    orientation->SetIdentity();
    const CZVector3 span = GetSpan();
    // Two objects in the same place give no direction, and the identity stays.
    if (!span.IsZero()) orientation->SetRotationBetween({0, 0, 1}, span);
}

void CZSpringDamper::ComputeGizmoBox() {
    // The box is in the gizmo's own frame, centred between the objects: a span of 4 reaches from
    // -2 to 2 along Z. The radius is that of the drawn coil.
    const float radius = 0.1f * GetGizmoSize(), half = GetSpan().Length() / 2;
    m_gizmoBox.Clear();
    m_gizmoBox.Extend({radius, radius, half});
    m_gizmoBox.Extend({-radius, -radius, -half});
}

void CZSpringDamper::DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {
    const CZVector3 span = GetSpan();
    // This also covers a missing object, for which GetSpan returns an empty vector, so both
    // pointers can be used below.
    if (span.IsZero()) return;
    const CZVector3& start = m_stateA->GetPosition();
    const CZVector3 coil = start - span * kCoilStart;
    port->SetColor(IsParamSelected(kZParamSpringRestLength) ? CZColor(1, 0.5f, 0, 1)
                                                            : CZColor(0.5f, 1, 1, 1));
    ZDrawLine(port, start, coil);
    ZDrawLine(port, start - span * kCoilEnd, m_stateB->GetPosition());

    // The length of one turn: a span of 10 has a coil of 2, which makes 0.4 for each of the five
    // turns.
    const float turn = span.Length() * (kCoilEnd - kCoilStart) / kCoilTurns;
    CZMatrix4 frame;
    // Z points from the first object to the second, hence the minus. Scaling Z by the length of a
    // turn makes each turn one unit high, so the loop moves on by 1, while X and Y keep the radius
    // unscaled.
    frame.SetTransform(coil, CZOrientation::Between({0, 0, 1}, -span), {1, 1, turn});
    port->PushMatrix();
    port->MultMatrix(frame);
    for (int i = 0; i < kCoilTurns; ++i) {
        ZDrawHelixTurn(port, 0.1f * GetGizmoSize(), kCoilSegments);
        port->Translate(0, 0, 1);
    }
    port->PopMatrix();
}

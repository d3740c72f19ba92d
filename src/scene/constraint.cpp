/*
 * Supplies what constraints share: storage of the sticky state, neutral defaults for kinds that
 * override nothing, and helpers for drawing gizmos. The gizmo box is computed on demand and kept
 * until it is marked stale. The free functions at the end give the size, frame and box of a gizmo
 * that spans two objects.
 */
#include "scene/constraint.h"

#include <algorithm>

#include "core/matrix4.h"
#include "core/orientation.h"
#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "core/vectors.h"
#include "render_gl/graph_port.h"
#include "scene/full_ks.h"
#include "scene/object.h"

int CZConstraint::WriteData(CZOStream& stream) {
    const int status = CZMixableProcessor::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBool(m_sticky);
    // Both distances are left out unless the constraint is sticky; ReadData stops after the flag
    // in the same case.
    for (float distance : m_holdDistances)
        if (m_sticky) stream.WriteFloat(distance);
    return stream.GetStatus();
}

int CZConstraint::ReadData(CZIStream& stream) {
    const int status = CZMixableProcessor::ReadData(stream);

    // Streams before 3.0.38 have no sticky constraints, those before 3.0.46 only one distance.
    if (ZFailed(status) || stream.IsVersionBefore(3, 0, 38)) return status;
    stream.ReadBool(&m_sticky);
    if (!m_sticky) return stream.GetStatus();
    stream.ReadFloat(&m_holdDistances[0]);
    // A single stored distance serves as both, and newer streams then overwrite the second.
    m_holdDistances[1] = m_holdDistances[0];
    if (stream.IsVersionAtLeast(3, 0, 46)) stream.ReadFloat(&m_holdDistances[1]);
    return stream.GetStatus();
}

void CZConstraint::GetGizmoPosition(CZVector3* position) {
    *position = {0, 0, 0};
}

void CZConstraint::GetGizmoOrientation(CZOrientation* orientation) {
    orientation->SetIdentity();
}

int CZConstraint::GetRotationFreedom(CZParamValue* value) {
    value->SetType(kZParamTypeNone);
    return kZFreedomFree;
}

int CZConstraint::GetTranslationFreedom(CZParamValue* value) {
    value->SetType(kZParamTypeNone);
    return kZFreedomFree;
}

void CZConstraint::BeginManipulation(bool* remove) {
    *remove = false;
}

// An override must clear the stale flag as well, or GetGizmoBox computes the box again on each
// call.
void CZConstraint::ComputeGizmoBox() {
    m_gizmoBox.Clear();
    m_gizmoBoxStale = false;
}

const CZBox3D& CZConstraint::GetGizmoBox() {
    if (m_gizmoBoxStale) ComputeGizmoBox();
    return m_gizmoBox;
}

void CZConstraint::SetGizmoColor(IZGraphPort3D* port, std::initializer_list<int> paramIds,
                                 const CZColor& color) const {
    const bool selected = std::any_of(paramIds.begin(), paramIds.end(),
                                      [this](int paramId) { return IsParamSelected(paramId); });
    SetGizmoColor(port, selected, color);
}

void CZConstraint::SetGizmoColor(IZGraphPort3D* port, bool selected, const CZColor& color) {
    port->SetColor(selected ? CZColor(1, 0.5f, 0, 1) : color);
}

void CZConstraint::EnterGizmoFrame(IZGraphPort3D* port) {
    CZPosOri frame;
    // Both calls are virtual, so a derived kind moves its gizmo by overriding them.
    GetGizmoPosition(&frame.position);
    GetGizmoOrientation(&frame.orientation);
    port->MultMatrix(frame.GetMatrix());
}

float ZGetGizmoSizeBetween(const CZFullKS* a, const CZFullKS* b, float share) {
    float sum = 0;
    for (const CZFullKS* state : {a, b}) {
        CZObject* object = state ? state->GetFirstObject() : nullptr;
        const CZBox3D* box = object ? object->GetLocalBBoxRef() : nullptr;
        if (!box) continue;
        CZVector3 size = box->GetSize();
        // The box size is in the object's own frame, so it goes through the state before it is
        // measured.
        state->TransformVectorInPlace(&size);
        sum += size.Length();
    }
    // Diagonals of 2 and 4 with a share of 0.15 give 0.9. A sum of 0 gives 1, so the gizmo doesn't
    // shrink to nothing.
    return sum == 0 ? 1 : share * sum;
}

CZPosOri ZGetGizmoFrameBetween(const CZFullKS* a, const CZFullKS* b) {
    CZPosOri frame;
    if (!a || !b) return frame;
    const CZVector3 along = b->GetPosition() - a->GetPosition();
    frame.position = a->GetPosition() + along * 0.5f;
    // Two objects at the same place give no direction, so the orientation stays as constructed.
    if (!along.IsZero()) frame.orientation.SetRotationBetween({0, 1, 0}, along);
    return frame;
}

CZBox3D ZGetGizmoBoxBetween(const CZFullKS* a, const CZFullKS* b) {
    CZBox3D box;
    if (!a || !b) return box;
    // Fits the frame from ZGetGizmoFrameBetween, whose origin is the midpoint. For objects 10
    // apart, half is 5, and the box reaches 5 up and down but only 0.25 to each side.
    const float half = (b->GetPosition() - a->GetPosition()).Length() / 2;
    box.Extend({0.05f * half, half, 0.05f * half});
    box.Extend({-0.05f * half, -half, -0.05f * half});
    return box;
}

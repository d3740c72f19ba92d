/*
 * Moves an object along the line from its reference through its present position until the two are
 * m_distance apart, and adds the result to the pose mixer. Update also stores the direction it
 * used, which goes into the record, so a direction is at hand when both objects coincide.
 */
#include "animation/dist_cns.h"

#include "core/orientation.h"
#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "render_gl/graph_port.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

void CZDistCns::Attach(CZFullKS* state, CZFullKS* reference, CZPoseMixer* mixer, bool capture) {
    AttachTo(state, reference, mixer);
    m_distance = capture ? (state->GetPosition() - reference->GetPosition()).Length() : 1;
}

// ---- The processor

CZSlot CZDistCns::GetOutput(int slot) const {
    return {m_mixer, kZMixPosition};
}

int CZDistCns::Update() {
    if (!IsAttached()) return kZNothingToDo;
    CZVector3 away = m_state->GetPosition() - m_target->GetPosition();
    // Below this length the difference gives no reliable direction. The stored one need not be
    // normalized, as the scaling below divides by its length.
    if (away.IsNearlyZero(1e-6f))
        away = m_lastDirection;
    else
        m_lastDirection = away;
    const float length = away.Length();
    // With the object 2 away and a distance of 5, the vector is multiplied by 2.5. The test
    // prevents a division by zero if the stored direction is zero too.
    if (length != 0) away *= m_distance / length;
    CZVector3 position = m_target->GetPosition() + away;
    // Ignore noise from solving, which grows with the lengths involved, or the object would never rest.
    const float lengths = m_target->GetPosition().Length() + m_distance;
    // With the reference 99 from the origin and a distance of 1, the tolerance is 0.0001. The
    // present position is still added, so the constraint keeps its weight in the mix.
    if (position.NearlyEquals(m_state->GetPosition(), 1e-6f * lengths)) position = m_state->GetPosition();
    m_mixer->AddPosition(position, GetWeight());
    return kZDone;
}

bool CZDistCns::RecaptureOffsets(int flags, int paramId) {
    // Only a change of position matters here, since turning the object leaves the distance as it
    // is.
    if (!IsAttached() || !m_mixer->MatchParamId(paramId, kZMixPosition)) return false;
    m_distance = (m_state->GetPosition() - m_target->GetPosition()).Length();
    return true;
}

// ---- Parameters and record

const CZParamRow* CZDistCns::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZDistCns::GetDistance, &CZDistCns::SetDistance>(kZParamDistCnsDistance)};
    return ZFindParam<kRows>(id);
}

int CZDistCns::WriteData(CZOStream& stream) {
    int status = CZPairCns::WriteData(stream);
    if (!ZFailed(status)) status = stream.WriteFloat(m_distance);
    return ZFailed(status) ? status : m_lastDirection.Write(stream);
}

int CZDistCns::ReadData(CZIStream& stream) {
    int status = CZPairCns::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadFloat(&m_distance);
    // Passes the number through the setter's limit, so a negative distance in a record becomes 0.
    SetDistance(m_distance);
    return ZFailed(status) ? status : m_lastDirection.Read(stream);
}

// ---- The gizmo: a line with two arrow heads that point apart

void CZDistCns::DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {
    if (!m_state || !m_target) return;
    SetGizmoColor(port, {kZParamDistCnsDistance});
    ZDrawLine(port, m_state->GetPosition(), m_target->GetPosition());
    const CZVector3 way = m_target->GetPosition() - m_state->GetPosition();
    if (way.IsZero()) return;
    CZVector3 middle;
    GetGizmoPosition(&middle);
    const float size = 0.1f * way.Length();
    // For objects 10 apart, the heads sit 1.5 to either side of the gizmo's position, the first
    // pointing to the reference and the second to the object.
    ZDrawArrowHead(port, middle + way * 0.15f, way, size / 2, size);
    ZDrawArrowHead(port, middle - way * 0.15f, -way, size / 2, size);
}

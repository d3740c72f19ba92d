#include "animation/direction_cns.h"

#include <algorithm>

#include "core/box.h"
#include "core/orientation.h"
#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "render_gl/graph_port.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"

bool CZDirectionCns::IsKindOf(int classId) const {
    return classId == kZClassDirectionCns || CZPairCns::IsKindOf(classId);
}

void CZDirectionCns::Attach(CZFullKS* state, CZFullKS* target, CZPoseMixer* mixer, bool captureAxis) {
    AttachTo(state, target, mixer);
    if (!captureAxis || !CaptureAxis()) m_axis = {0, 1, 0};
}

bool CZDirectionCns::CaptureAxis() {
    CZVector3 direction = m_target->GetPosition() - m_state->GetPosition();
    if (direction.IsZero()) return false;
    m_state->InverseTransformVectorInPlace(&direction);
    m_axis.SetNormalized(direction);
    return true;
}

// ---- The processor

void CZDirectionCns::GetOutput(int slot, CZIOEntity** entity, int* paramId) const {
    *entity = m_mixer;
    *paramId = kZMixOrientation;
}

int CZDirectionCns::Update() {
    if (!IsAttached()) return kZNothingToDo;
    const CZVector3& position = m_state->GetPosition();
    CZVector3 direction;
    direction.SetNormalized(m_target->GetPosition() - position);
    const CZVector3 up = m_upMode == kZUpTowardPoint ? m_upPoint - position : m_upVector;
    CZOrientation orientation;
    if ((m_upMode == kZUpNone || !ZAimWithUp(direction, up, m_axis, m_upAxis, &orientation)) &&
        !ZAimShortestWay(*m_state, m_axis, direction, &orientation))
        return kZNothingToDo;
    m_mixer->AddOrientation(orientation, GetWeight());
    return kZDone;
}

bool CZDirectionCns::RecaptureOffsets(int flags, int paramId) {
    return IsAttached() && m_mixer->MatchParamId(paramId, kZMixAll) && CaptureAxis();
}

// ---- Parameters

CZVector3* CZDirectionCns::FindVector(int id) {
    switch (id) {
        case kZParamDirectionCnsAxis:
            return &m_axis;
        case kZParamDirectionCnsUpAxis:
            return &m_upAxis;
        case kZParamDirectionCnsUpPoint:
            return &m_upPoint;
        case kZParamDirectionCnsUpVector:
            return &m_upVector;
        default:
            return nullptr;
    }
}

int CZDirectionCns::GetParamType(int id) const {
    switch (id) {
        case kZParamDirectionCnsAxis:
        case kZParamDirectionCnsUpAxis:
        case kZParamDirectionCnsUpPoint:
        case kZParamDirectionCnsUpVector:
            return kZParamTypeVct3;
        case kZParamDirectionCnsAxisPreset:
        case kZParamDirectionCnsUpAxisPreset:
        case kZParamDirectionCnsUpMode:
            return kZParamTypeLong;
        default:
            return CZPairCns::GetParamType(id);
    }
}

int CZDirectionCns::GetParamLong(int id, int qualifier) {
    switch (id) {
        case kZParamDirectionCnsAxisPreset:
            return ZFindBoxFace(m_axis);
        case kZParamDirectionCnsUpAxisPreset:
            return ZFindBoxFace(m_upAxis);
        case kZParamDirectionCnsUpMode:
            return m_upMode;
        default:
            return CZPairCns::GetParamLong(id, qualifier);
    }
}

void CZDirectionCns::SetParamLong(int id, int qualifier, int value) {
    switch (id) {
        case kZParamDirectionCnsAxisPreset:
            ZSetAxisPreset(value, &m_axis);
            break;
        case kZParamDirectionCnsUpAxisPreset:
            ZSetAxisPreset(value, &m_upAxis);
            break;
        case kZParamDirectionCnsUpMode:
            m_upMode = std::clamp(value, int(kZUpNone), int(kZUpAlongVector));
            break;
        default:
            CZPairCns::SetParamLong(id, qualifier, value);
    }
}

void CZDirectionCns::GetParamVct3(int id, int qualifier, CZVector3* value) {
    const CZVector3* vector = FindVector(id);
    if (!vector) return CZPairCns::GetParamVct3(id, qualifier, value);
    *value = *vector;
    if (id == kZParamDirectionCnsAxis && qualifier == kZWorldCoordinates && m_state)
        m_state->TransformVectorInPlace(value);
}

// A direction can't be zero; a point can.
void CZDirectionCns::SetParamVct3(int id, int qualifier, const CZVector3& value) {
    CZVector3* vector = FindVector(id);
    if (!vector) return CZPairCns::SetParamVct3(id, qualifier, value);
    if (value.IsZero() && id != kZParamDirectionCnsUpPoint) return;
    *vector = value;
    if (id == kZParamDirectionCnsAxis && qualifier == kZWorldCoordinates && m_state)
        m_state->InverseTransformVectorInPlace(vector);
}

// ---- The record in a stream

int CZDirectionCns::WriteData(CZOStream& stream) {
    const int status = CZPairCns::WriteData(stream);
    if (ZFailed(status)) return status;
    for (const CZVector3* vector : {&m_axis, &m_upAxis, &m_upPoint, &m_upVector}) vector->Write(stream);
    stream.WriteBoundedValue(4, unsigned(m_upMode));
    stream.WriteInt(m_priority);
    return stream.GetStatus();
}

int CZDirectionCns::ReadData(CZIStream& stream) {
    const int status = CZPairCns::ReadData(stream);
    if (ZFailed(status)) return status;
    if (stream.IsVersionAtMost(1, 5, 123)) {
        // A number and a flag of those times mean nothing any more.
        float number = 0;
        uint8_t flag = 0;
        stream.ReadFloat(&number);
        stream.ReadByte(&flag);
        m_axis.Read(stream);
        m_priority = kZMixerPriorityTurn;
    } else {
        for (CZVector3* vector : {&m_axis, &m_upAxis, &m_upPoint, &m_upVector}) vector->Read(stream);
        stream.ReadBoundedValue(4, &m_upMode);
        m_upMode = std::clamp(m_upMode, int(kZUpNone), int(kZUpAlongVector));
    }
    if (!stream.IsVersionAtMost(1, 5, 106)) stream.ReadInt(&m_priority);
    m_priority = std::max(m_priority, 0);
    return stream.GetStatus();
}

// ---- The gizmo: a line with an arrow head

void CZDirectionCns::DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {
    if (!m_state || !m_target) return;
    SetGizmoColor(port, {kZParamDirectionCnsAxis});
    ZDrawLine(port, m_state->GetPosition(), m_target->GetPosition());
    const CZVector3 way = m_target->GetPosition() - m_state->GetPosition();
    if (way.IsZero()) return;
    CZVector3 middle;
    GetGizmoPosition(&middle);
    ZDrawArrowHead(port, middle, way, 0.05f * way.Length(), 0.1f * way.Length());
}

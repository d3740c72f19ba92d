#include "modelling/parametric_curves.h"

#include <algorithm>
#include <cmath>

#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/scalar.h"
#include "core/status.h"

constexpr int kMinSegments = 3;
constexpr int kMaxSegments = 10000;
constexpr float kFullTurn = kZTwoPi - 0.01f;

// ---- Circle

void CZCircleCurve::CopyEntityDataFrom(CZEntity* source) {
    CZSubdivCurve::CopyEntityDataFrom(source);
    CopyBuildParams(*static_cast<CZCircleCurve*>(source));
}

void CZCircleCurve::CopyFrom(CZEntity* source) {
    CZSubdivCurve::CopyFrom(source);
    CopyBuildParams(*static_cast<CZCircleCurve*>(source));
}

void CZCircleCurve::CopyBuildParams(const CZCircleCurve& source) {
    m_segments = source.m_segments;
    m_radius = source.m_radius;
    m_sweep = source.m_sweep;
}

int CZCircleCurve::GetParamType(int id) const {
    if (id == kZParamCircleSegments) return kZParamTypeLong;
    if (id == kZParamCircleRadius || id == kZParamCircleSweep) return kZParamTypeFloat;
    return CZSubdivCurve::GetParamType(id);
}

bool CZCircleCurve::IsParamSettable(int id) const {
    const bool own = id >= kZParamCircleSegments && id <= kZParamCircleSweep;
    return own ? !m_frozen : CZSubdivCurve::IsParamSettable(id);
}

template <class T>
void CZCircleCurve::SetBuildParam(T* param, T value) {
    if (m_frozen) return;
    CZGeometryAccess access(this, kZGeomWriteBuildInputs);
    *param = value;
}

int CZCircleCurve::GetParamLong(int id, int qualifier) {
    return id == kZParamCircleSegments ? m_segments : CZSubdivCurve::GetParamLong(id, qualifier);
}

void CZCircleCurve::SetParamLong(int id, int qualifier, int value) {
    if (id == kZParamCircleSegments)
        SetBuildParam(&m_segments, std::clamp(value, kMinSegments, kMaxSegments));
    else
        CZSubdivCurve::SetParamLong(id, qualifier, value);
}

float CZCircleCurve::GetParamFloat(int id, int qualifier) {
    if (id == kZParamCircleRadius) return m_radius;
    if (id == kZParamCircleSweep) return m_sweep;
    return CZSubdivCurve::GetParamFloat(id, qualifier);
}

void CZCircleCurve::SetParamFloat(int id, int qualifier, float value) {
    if (id == kZParamCircleRadius)
        SetBuildParam(&m_radius, value);
    else if (id == kZParamCircleSweep)
        SetBuildParam(&m_sweep, std::clamp(value, -kZTwoPi, kZTwoPi));
    else
        CZSubdivCurve::SetParamFloat(id, qualifier, value);
}

int CZCircleCurve::WriteData(CZOStream& stream) {
    const int status = CZSubdivCurve::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteLong(m_segments);
    stream.WriteFloat(m_radius);
    return stream.WriteFloat(m_sweep);
}

int CZCircleCurve::ReadData(CZIStream& stream) {
    int status = CZSubdivCurve::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadLong(&m_segments);
    if (!ZFailed(status)) status = stream.ReadFloat(&m_radius);
    return ZFailed(status) ? status : stream.ReadFloat(&m_sweep);
}

void CZCircleCurve::Rebuild() {
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    FreeVertexData();

    // An arc has a point at both ends.
    const int segments = std::clamp(m_segments, kMinSegments, kMaxSegments);
    const int count = std::abs(m_sweep) < kFullTurn ? segments + 1 : segments;
    const float step = (m_reversed ? -m_sweep : m_sweep) / float(segments);
    for (int i = 0; i < count; i++) {
        const float angle = float(i) * step;
        AppendControlPoint({m_radius * std::cos(angle), m_radius * std::sin(angle), 0});
    }
    if (std::abs(m_sweep) > kFullTurn) SetClosed(true);
}

// ---- Rectangle

void CZRectangleCurve::CopyEntityDataFrom(CZEntity* source) {
    CZSubdivCurve::CopyEntityDataFrom(source);
    m_width = static_cast<CZRectangleCurve*>(source)->m_width;
    m_height = static_cast<CZRectangleCurve*>(source)->m_height;
}

void CZRectangleCurve::CopyFrom(CZEntity* source) {
    CZSubdivCurve::CopyFrom(source);
    m_width = static_cast<CZRectangleCurve*>(source)->m_width;
    m_height = static_cast<CZRectangleCurve*>(source)->m_height;
}

static bool IsRectangleParam(int id) {
    return id == kZParamRectangleWidth || id == kZParamRectangleHeight;
}

int CZRectangleCurve::GetParamType(int id) const {
    return IsRectangleParam(id) ? int(kZParamTypeFloat) : CZSubdivCurve::GetParamType(id);
}

bool CZRectangleCurve::IsParamSettable(int id) const {
    return IsRectangleParam(id) ? !m_frozen : CZSubdivCurve::IsParamSettable(id);
}

void CZRectangleCurve::SetSize(float* size, float value) {
    if (m_frozen) return;
    CZGeometryAccess access(this, kZGeomWriteBuildInputs);
    *size = value;
}

float CZRectangleCurve::GetParamFloat(int id, int qualifier) {
    if (id == kZParamRectangleWidth) return m_width;
    if (id == kZParamRectangleHeight) return m_height;
    return CZSubdivCurve::GetParamFloat(id, qualifier);
}

void CZRectangleCurve::SetParamFloat(int id, int qualifier, float value) {
    if (id == kZParamRectangleWidth)
        SetSize(&m_width, value);
    else if (id == kZParamRectangleHeight)
        SetSize(&m_height, value);
    else
        CZSubdivCurve::SetParamFloat(id, qualifier, value);
}

int CZRectangleCurve::WriteData(CZOStream& stream) {
    const int status = CZSubdivCurve::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_width);
    return stream.WriteFloat(m_height);
}

int CZRectangleCurve::ReadData(CZIStream& stream) {
    int status = CZSubdivCurve::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadFloat(&m_width);
    return ZFailed(status) ? status : stream.ReadFloat(&m_height);
}

void CZRectangleCurve::Rebuild() {
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    FreeVertexData();
    const float x = m_width / 2, y = m_height / 2;
    const CZVector3 corners[4] = {{x, y, 0}, {-x, y, 0}, {-x, -y, 0}, {x, -y, 0}};
    for (int i = 0; i < 4; i++) AppendControlPoint(corners[m_reversed ? 3 - i : i]);
    SetClosed(true);
}

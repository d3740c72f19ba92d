#include "modelling/mesh_extrusion.h"

#include <algorithm>

#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "modelling/subdiv_curve.h"
#include "modelling/sweep_builder.h"
#include "scene/object.h"

constexpr int kAngleUnit = 10;

void CZMeshExtrusion::CopyEntityDataFrom(CZEntity* source) {
    CZMeshSurface::CopyEntityDataFrom(source);
    CopyBuildParams(*static_cast<CZMeshExtrusion*>(source));
    m_followPath = false;
}

void CZMeshExtrusion::CopyFrom(CZEntity* source) {
    CZMeshSurface::CopyFrom(source);
    CopyBuildParams(*static_cast<CZMeshExtrusion*>(source));
}

void CZMeshExtrusion::CopyBuildParams(const CZMeshExtrusion& source) {
    m_steps = source.m_steps;
    m_length = source.m_length;
    m_scale = source.m_scale;
    m_twist = source.m_twist;
    m_startCap = source.m_startCap;
    m_endCap = source.m_endCap;
}

// ---- Parameters

int CZMeshExtrusion::GetParamType(int id) const {
    switch (id) {
        case kZParamExtrusionTwist:
        case kZParamExtrusionScale:
            return kZParamTypeVct2;
        case kZParamExtrusionSteps:
            return kZParamTypeLong;
        case kZParamExtrusionLength:
            return kZParamTypeFloat;
        case kZParamExtrusionStartCap:
        case kZParamExtrusionEndCap:
            return kZParamTypeBool;
        default:
            return CZMeshSurface::GetParamType(id);
    }
}

bool CZMeshExtrusion::IsParamSettable(int id) const {
    const bool own = id >= kZParamExtrusionTwist && id <= kZParamExtrusionEndCap;
    return own ? TakesBuildInputs() : CZMeshSurface::IsParamSettable(id);
}

int CZMeshExtrusion::GetParamUnit(int id) const {
    return id == kZParamExtrusionTwist ? kAngleUnit : CZMeshSurface::GetParamUnit(id);
}

bool CZMeshExtrusion::GetParamBool(int id) {
    if (id == kZParamExtrusionStartCap) return m_startCap;
    if (id == kZParamExtrusionEndCap) return m_endCap;
    return CZMeshSurface::GetParamBool(id);
}

void CZMeshExtrusion::SetParamBool(int id, bool value) {
    bool* cap = id == kZParamExtrusionStartCap ? &m_startCap
                : id == kZParamExtrusionEndCap ? &m_endCap
                                               : nullptr;
    if (!cap) return CZMeshSurface::SetParamBool(id, value);
    if (value != *cap) SetBuildParam(cap, value);
}

int CZMeshExtrusion::GetParamLong(int id, int qualifier) {
    return id == kZParamExtrusionSteps ? m_steps : CZMeshSurface::GetParamLong(id, qualifier);
}

void CZMeshExtrusion::SetParamLong(int id, int qualifier, int value) {
    if (id != kZParamExtrusionSteps) return CZMeshSurface::SetParamLong(id, qualifier, value);
    value = std::clamp(value, 1, 100);
    if (value != m_steps) SetBuildParam(&m_steps, value);
}

float CZMeshExtrusion::GetParamFloat(int id, int qualifier) {
    return id == kZParamExtrusionLength ? m_length : CZMeshSurface::GetParamFloat(id, qualifier);
}

void CZMeshExtrusion::SetParamFloat(int id, int qualifier, float value) {
    if (id != kZParamExtrusionLength) return CZMeshSurface::SetParamFloat(id, qualifier, value);
    if (value != m_length) SetBuildParam(&m_length, value);
}

void CZMeshExtrusion::GetParamVct2(int id, int qualifier, CZVector2* value) {
    if (id == kZParamExtrusionTwist)
        *value = m_twist;
    else if (id == kZParamExtrusionScale)
        *value = m_scale;
    else
        CZMeshSurface::GetParamVct2(id, qualifier, value);
}

void CZMeshExtrusion::SetParamVct2(int id, int qualifier, const CZVector2& value) {
    CZVector2* param = id == kZParamExtrusionTwist   ? &m_twist
                       : id == kZParamExtrusionScale ? &m_scale
                                                     : nullptr;
    if (!param) return CZMeshSurface::SetParamVct2(id, qualifier, value);
    if (!value.Equals(*param)) SetBuildParam(param, value);
}

// ---- Stream

int CZMeshExtrusion::WriteData(CZOStream& stream) {
    const int status = CZMeshSurface::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteLong(m_steps);
    for (float value : {m_length, m_scale.x, m_scale.y, m_twist.x, m_twist.y}) stream.WriteFloat(value);
    stream.WriteBool(m_startCap);
    stream.WriteBool(m_endCap);
    return stream.WriteBool(m_followPath);
}

int CZMeshExtrusion::ReadData(CZIStream& stream) {
    int status = CZMeshSurface::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadLong(&m_steps);
    for (float* value : {&m_length, &m_scale.x, &m_scale.y, &m_twist.x, &m_twist.y})
        if (!ZFailed(status)) status = stream.ReadFloat(value);
    for (bool* value : {&m_startCap, &m_endCap, &m_followPath})
        if (!ZFailed(status)) status = stream.ReadBool(value);
    return status;
}

// ---- Building

void CZMeshExtrusion::BuildFromInputs(CZObject* profile, CZObject* path) {
    {
        CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
        FreeVertexData();
    }

    // Whether a generated outline is closed is known when it has been built.
    CZSubdivCurve* curve = ZGetShownCurve(profile);
    if (!curve) return;
    CZGeometryAccess(curve, kZGeomReadPositions).Close();
    m_profileClosed = curve->IsClosed();

    CZSweepOptions options;
    options.steps = m_steps;
    options.length = m_length;
    options.scaleStart = m_scale.x;
    options.scaleEnd = m_scale.y;
    options.twistStart = m_twist.x;
    options.twistEnd = m_twist.y;
    options.capStart = m_startCap;
    options.capEnd = m_endCap;
    options.followPath = m_followPath;
    options.profileClosed = m_profileClosed;
    ZBuildSweepMesh(this, ZGetOwnerKS(*this), profile, path, options);
}

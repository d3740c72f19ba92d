#include "modelling/mesh_revolution.h"

#include <algorithm>
#include <cmath>

#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/scalar.h"
#include "core/status.h"
#include "modelling/subdiv_curve.h"
#include "modelling/sweep_builder.h"
#include "scene/full_ks.h"
#include "scene/object.h"

constexpr int kFreeAxis = 6;  // an axis along none of the six directions
constexpr int kAngleUnit = 10;
constexpr float kFullTurn = kZTwoPi - 0.01f;

void CZMeshRevolution::CopyEntityDataFrom(CZEntity* source) {
    CZMeshSurface::CopyEntityDataFrom(source);
    CopyBuildParams(*static_cast<CZMeshRevolution*>(source));
}

void CZMeshRevolution::CopyFrom(CZEntity* source) {
    CZMeshSurface::CopyFrom(source);
    CopyBuildParams(*static_cast<CZMeshRevolution*>(source));
}

void CZMeshRevolution::CopyBuildParams(const CZMeshRevolution& source) {
    m_axis = source.m_axis;
    m_segments = source.m_segments;
    m_sweep = source.m_sweep;
    m_firstCap = source.m_firstCap;
    m_lastCap = source.m_lastCap;
    m_closeSweep = source.m_closeSweep;
}

// ---- Parameters

static bool IsRevolutionParam(int id) {
    return id == kZParamRevolutionAxis ||
           (id >= kZParamRevolutionSegments && id <= kZParamRevolutionAxisCode);
}

int CZMeshRevolution::GetParamType(int id) const {
    switch (id) {
        case kZParamRevolutionAxis:
            return kZParamTypeVct3;
        case kZParamRevolutionSegments:
        case kZParamRevolutionAxisCode:
            return kZParamTypeLong;
        case kZParamRevolutionSweep:
            return kZParamTypeFloat;
        case kZParamRevolutionFirstCap:
        case kZParamRevolutionLastCap:
        case kZParamRevolutionCloseSweep:
            return kZParamTypeBool;
        default:
            return CZMeshSurface::GetParamType(id);
    }
}

bool CZMeshRevolution::IsParamSettable(int id) const {
    return IsRevolutionParam(id) ? TakesBuildInputs() : CZMeshSurface::IsParamSettable(id);
}

bool CZMeshRevolution::IsParamAnimatable(int id) const {
    return IsRevolutionParam(id) ? id != kZParamRevolutionAxisCode : CZMeshSurface::IsParamAnimatable(id);
}

int CZMeshRevolution::GetParamUnit(int id) const {
    return id == kZParamRevolutionSweep ? kAngleUnit : CZMeshSurface::GetParamUnit(id);
}

template <class T>
void CZMeshRevolution::SetBuildParam(T* param, T value) {
    if (*param != value) CZMeshSurface::SetBuildParam(param, value);
}

bool CZMeshRevolution::GetParamBool(int id) {
    if (id == kZParamRevolutionFirstCap) return m_firstCap;
    if (id == kZParamRevolutionLastCap) return m_lastCap;
    if (id == kZParamRevolutionCloseSweep) return m_closeSweep;
    return CZMeshSurface::GetParamBool(id);
}

void CZMeshRevolution::SetParamBool(int id, bool value) {
    if (id == kZParamRevolutionFirstCap)
        SetBuildParam(&m_firstCap, value);
    else if (id == kZParamRevolutionLastCap)
        SetBuildParam(&m_lastCap, value);
    else if (id == kZParamRevolutionCloseSweep)
        SetBuildParam(&m_closeSweep, value);
    else
        CZMeshSurface::SetParamBool(id, value);
}

int CZMeshRevolution::GetParamLong(int id, int qualifier) {
    if (id == kZParamRevolutionSegments) return m_segments;
    if (id == kZParamRevolutionAxisCode) return ZFindBoxFace(m_axis.orientation.GetYAxis());
    return CZMeshSurface::GetParamLong(id, qualifier);
}

void CZMeshRevolution::SetParamLong(int id, int qualifier, int value) {
    if (id == kZParamRevolutionSegments) {
        SetBuildParam(&m_segments, std::clamp(value, 2, 100));
    } else if (id == kZParamRevolutionAxisCode) {
        if (value != kFreeAxis)
            SetAxis(ZGetBoxFaceNormal(value >= 0 && value < kFreeAxis ? value : 1));
        else if (GetParamLong(id, qualifier) != kFreeAxis)
            SetAxis({1, 1, 1});
    } else {
        CZMeshSurface::SetParamLong(id, qualifier, value);
    }
}

float CZMeshRevolution::GetParamFloat(int id, int qualifier) {
    return id == kZParamRevolutionSweep ? m_sweep : CZMeshSurface::GetParamFloat(id, qualifier);
}

void CZMeshRevolution::SetParamFloat(int id, int qualifier, float value) {
    if (id == kZParamRevolutionSweep)
        SetBuildParam(&m_sweep, std::clamp(value, -kZTwoPi, kZTwoPi));
    else
        CZMeshSurface::SetParamFloat(id, qualifier, value);
}

void CZMeshRevolution::GetParamVct3(int id, int qualifier, CZVector3* value) {
    if (id == kZParamRevolutionAxis)
        *value = m_axis.orientation.GetYAxis();
    else
        CZMeshSurface::GetParamVct3(id, qualifier, value);
}

void CZMeshRevolution::SetParamVct3(int id, int qualifier, const CZVector3& value) {
    if (id == kZParamRevolutionAxis)
        SetAxis(value);
    else
        CZMeshSurface::SetParamVct3(id, qualifier, value);
}

void CZMeshRevolution::SetAxis(const CZVector3& direction) {
    if (direction.IsZero() || direction.Equals(m_axis.orientation.GetYAxis())) return;
    CZOrientation orientation;
    orientation.PointAxisAt(1, direction);
    CZMeshSurface::SetBuildParam(&m_axis.orientation, orientation);
}

// ---- Stream

int CZMeshRevolution::WriteData(CZOStream& stream) {
    int status = CZMeshSurface::WriteData(stream);
    if (!ZFailed(status)) status = m_axis.Write(stream);
    if (ZFailed(status)) return status;
    stream.WriteLong(m_segments);
    stream.WriteFloat(m_sweep);
    stream.WriteBool(m_firstCap);
    stream.WriteBool(m_lastCap);
    return stream.WriteBool(m_closeSweep);
}

int CZMeshRevolution::ReadData(CZIStream& stream) {
    int status = CZMeshSurface::ReadData(stream);
    if (!ZFailed(status)) status = m_axis.Read(stream);
    if (!ZFailed(status)) status = stream.ReadLong(&m_segments);
    if (!ZFailed(status)) status = stream.ReadFloat(&m_sweep);
    if (!ZFailed(status)) status = stream.ReadBool(&m_firstCap);
    if (!ZFailed(status)) status = stream.ReadBool(&m_lastCap);
    return ZFailed(status) ? status : stream.ReadBool(&m_closeSweep);
}

// ---- Building

void CZMeshRevolution::BuildFromInputs(CZObject* profileObject, CZObject* unused) {
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    FreeVertexData();
    CZSubdivCurve* profile = ZGetShownCurve(profileObject);
    if (!profile) return;
    CZGeometryAccess profileAccess(profile, kZGeomReadPositions | kZGeomReadTopology);

    // A full turn joins its last ring to the first; a part of one may be closed by a column of its own.
    const int64_t segments = std::clamp(m_segments, 2, kZMaxSweepFaces);
    const bool full = std::abs(m_sweep) >= kFullTurn;
    const int64_t points = profile->GetOrderedVertexCount();
    const int64_t rings = full ? segments : segments + 1;
    const int64_t columns = segments + (m_closeSweep && !full ? 1 : 0);
    const bool closedProfile = profile->IsClosed();
    const bool mayHaveCaps = !closedProfile && (full || m_closeSweep) && columns >= 3;
    const int64_t faces = 2 * points * columns;
    if (points < 2 || faces > kZMaxSweepFaces || !ReserveGenerated(faces)) return;
    if (InsertVertices(int(rings * points), 0) != kZDone) return;

    // Turn the outline about the axis.
    const float step = m_sweep / float(segments);
    for (int j = 0; j < points; j++) {
        CZVector3 p = profile->GetOrderedVertex(j);
        if (profileObject->GetKS()) profileObject->GetKS()->TransformPointInPlace(&p);
        p = m_axis.WorldToLocal(p);
        for (int r = 0; r < rings; r++) {
            const float t = float(r) * step, c = std::cos(t), s = std::sin(t);
            SetVertexPosition(r * int(points) + j,
                              m_axis.LocalToWorld({p.x * c - p.z * s, p.y, p.x * s + p.z * c}));
        }
    }

    const int n = int(points);
    BeginTopology(int(faces));
    for (bool last : {false, true}) {
        if (!mayHaveCaps || !(last ? m_lastCap : m_firstCap)) continue;
        std::vector<int> ring(static_cast<size_t>(columns));
        for (int k = 0; k < columns; k++) ring[k] = k * n + (last ? n - 1 : 0);
        AddConvexPolygon(ring.data(), int(columns), last ? m_reversed : !m_reversed);
    }
    auto addQuad = [&](int column, int from, int to) {
        const int here = column * n, next = int((column + 1) % rings) * n;
        const int corners[4] = {here + to, here + from, next + from, next + to};
        AddQuad(corners, m_reversed, true);
    };
    for (int i = 0; i < n - 1; i++)
        for (int column = 0; column < columns; column++) addQuad(column, i, i + 1);
    if (closedProfile)
        for (int column = 0; column < columns; column++) addQuad(column, n - 1, 0);
    EndTopology();
}

/*
 * Keeps the settings of an extruded mesh, and copies, streams and applies them. BuildFromInputs
 * empties the mesh, brings the profile curve up to date to learn whether it is closed, and hands
 * the settings to ZBuildSweepMesh, which makes the vertices and faces. WriteData and ReadData have
 * to keep the same order of fields.
 */
#include "modelling/mesh_extrusion.h"

#include <algorithm>

#include "core/persist_context.h"
#include "core/status.h"
#include "modelling/subdiv_curve.h"
#include "modelling/sweep_builder.h"
#include "scene/object.h"

void CZMeshExtrusion::CopyEntityDataFrom(CZEntity* source) {
    CZMeshSurface::CopyEntityDataFrom(source);
    CopyBuildParams(*static_cast<CZMeshExtrusion*>(source));
    // CopyBuildParams leaves this flag alone, so it is switched off here, whereas CopyFrom doesn't
    // touch it in this class.
    m_followPath = false;
}

void CZMeshExtrusion::CopyFrom(CZEntity* source) {
    CZMeshSurface::CopyFrom(source);
    CopyBuildParams(*static_cast<CZMeshExtrusion*>(source));
}

// Leaves out m_followPath, which the callers treat differently, and m_profileClosed, which the
// next build with a curve sets again.
void CZMeshExtrusion::CopyBuildParams(const CZMeshExtrusion& source) {
    m_steps = source.m_steps;
    m_length = source.m_length;
    m_scale = source.m_scale;
    m_twist = source.m_twist;
    m_startCap = source.m_startCap;
    m_endCap = source.m_endCap;
}

// ---- Parameters

const CZParamRow* CZMeshExtrusion::FindParam(int id) {
    using T = CZMeshExtrusion;
    // A count of 0 becomes 1, and 250 becomes 100.
    constexpr auto limitSteps = [](int count) { return std::clamp(count, 1, 100); };
    static constexpr CZParamRow kRows[] = {
        BuildParam<&T::m_twist>(kZParamExtrusionTwist).Unit(kZParamUnitBuildAngle),
        BuildParam<&T::m_scale>(kZParamExtrusionScale),
        BuildParam<&T::m_steps, limitSteps>(kZParamExtrusionSteps),
        BuildParam<&T::m_length>(kZParamExtrusionLength),
        BuildParam<&T::m_startCap>(kZParamExtrusionStartCap),
        BuildParam<&T::m_endCap>(kZParamExtrusionEndCap),
    };
    return ZFindParam<kRows>(id);
}

// ---- Stream

int CZMeshExtrusion::WriteData(CZOStream& stream) {
    const int status = CZMeshSurface::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteLong(m_steps);
    // Both x and y of the scale come before the twist; ReadData lists the same five values in the
    // same order.
    for (float value : {m_length, m_scale.x, m_scale.y, m_twist.x, m_twist.y}) stream.WriteFloat(value);
    stream.WriteBool(m_startCap);
    stream.WriteBool(m_endCap);
    return stream.WriteBool(m_followPath);
}

int CZMeshExtrusion::ReadData(CZIStream& stream) {
    const int status = CZMeshSurface::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadLong(&m_steps);
    for (float* value : {&m_length, &m_scale.x, &m_scale.y, &m_twist.x, &m_twist.y}) stream.ReadFloat(value);
    for (bool* value : {&m_startCap, &m_endCap, &m_followPath}) stream.ReadBool(value);
    // The single reads above aren't checked; the caller gets the stream's own status instead.
    return stream.GetStatus();
}

// ---- Building

void CZMeshExtrusion::BuildFromInputs(CZObject* profile, CZObject* path) {
    {
        // The block ends this write access before the curve is opened and the mesh is passed on.
        // As the old vertices go first, a profile without a curve leaves an empty mesh.
        CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
        FreeVertexData();
    }

    // Whether a generated outline is closed is only known once it has been built.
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
    // The path is null when the generator has no second source.
    ZBuildSweepMesh(this, ZGetOwnerKS(*this), profile, path, options);
}

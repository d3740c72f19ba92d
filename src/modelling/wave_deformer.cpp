/*
 * Bends the geometry of a shape with a sine wave that moves as the clock runs. ReadRefs finds the
 * shape, takes the geometry and the clock from it and the framework, and links them as inputs.
 * Update then computes the wave from these pointers and does nothing while they are null. Reset
 * undoes the links. Both the table and the stream keep the wavelength above zero, because Update
 * divides by it.
 */
#include "modelling/wave_deformer.h"

#include <algorithm>
#include <cmath>

#include "core/persist_context.h"
#include "core/status.h"
#include "entity/clock.h"
#include "entity/entity_refs.h"
#include "entity/universe_mgr.h"
#include "geometry/mesh_surface.h"
#include "scene/shape.h"

constexpr float kMinWavelength = 1e-4f;

void CZWaveDeform::Reset() {
    // GetInput answers from m_target and m_clock, so unlink while they still name the linked
    // inputs.
    UnlinkSlots();
    m_shape.Detach();
    m_target = nullptr;
    m_clock = nullptr;
    CZGeomModifier::Reset();
}

// ---- Parameters

const CZParamRow* CZWaveDeform::FindParam(int id) {
    using T = CZWaveDeform;
    // With the limit as its first argument, std::max also turns NaN into the limit.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_amplitude, [](T& self, float value) { self.m_amplitude = std::max(0.0f, value); }>(
            kZParamWaveAmplitude),
        ZParam<&T::m_frequency, [](T& self, float value) { self.m_frequency = std::max(0.0f, value); }>(
            kZParamWaveFrequency),
        ZParam<&T::m_wavelength,
               [](T& self, float value) { self.m_wavelength = std::max(kMinWavelength, value); }>(
            kZParamWaveLength),
    };
    return ZFindParam<kRows>(id);
}

// ---- Stream

int CZWaveDeform::WriteData(CZOStream& stream) {
    // ReadData expects the same order: the base class's data, then amplitude, frequency and
    // wavelength.
    const int status = CZGeomModifier::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_amplitude);
    stream.WriteFloat(m_frequency);
    return stream.WriteFloat(m_wavelength);
}

int CZWaveDeform::ReadData(CZIStream& stream) {
    const int status = CZGeomModifier::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadFloat(&m_amplitude);
    stream.ReadFloat(&m_frequency);
    stream.ReadFloat(&m_wavelength);
    // The negated test also catches NaN.
    if (!(m_wavelength > kMinWavelength)) m_wavelength = kMinWavelength;
    return stream.GetStatus();
}

int CZWaveDeform::WriteRefs(CZOStream& stream) {
    // Only the shape is stored; ReadRefs derives the geometry and the clock from the context.
    return ZWriteRef(*this, stream, m_shape.GetEntity());
}

int CZWaveDeform::ReadRefs(CZIStream& stream) {
    CZShape* shape = nullptr;
    const int status = ZReadOptionalRef(*this, stream, kZClassShape, &shape);
    if (!shape) return status;
    m_shape.SetEntity(shape);
    m_target = shape->GetGeometry();
    m_clock = GetFramework()->GetClock();
    LinkSlots();
    return status;
}

// ---- Deforming

CZSlot CZWaveDeform::GetInput(int slot) const {
    // The number of entries must match GetInputCount. The last two are null until ReadRefs has
    // found a shape.
    CZIOEntity* const inputs[] = {const_cast<CZWaveDeform*>(this), m_target, m_clock};
    if (slot < 0 || slot >= GetInputCount()) return {};
    return {inputs[slot], kZWholeEntity};
}

int CZWaveDeform::Update() {
    if (!m_target || !m_clock) return kZDone;
    constexpr double twoPi = 6.283185307179586;
    const double perLength = twoPi / m_wavelength;
    // With the default 0.2 waves per second, the phase reaches a full turn after 5 seconds: the
    // crests have then moved by one wavelength, 5 units towards larger x.
    const double phase = twoPi * m_frequency * m_clock->GetTime();
    const bool isMesh = m_target->IsKindOf(kZClassMeshSurface);

    // The wave travels along x.
    CZGeometryAccess access(m_target, kZGeomReadPositions | kZGeomWritePositions |
                                          (isMesh ? kZGeomReadVertexNormals : kZGeomReadPositions));
    // Normals are requested above only for a mesh; null selects the other branch in the loop.
    const CZVector3* normals = isMesh ? static_cast<CZMeshSurface*>(m_target)->GetVertexNormals() : nullptr;
    CZVector3* positions = m_target->GetPositions();
    for (int i = 0; i < m_target->GetVertexCount(); i++) {
        CZVector3& p = positions[i];
        const float lift = float(m_amplitude * std::sin(perLength * p.x - phase));
        if (normals)
            p += normals[i] * lift;
        else
            p.z = lift;
    }
    return kZDone;
}

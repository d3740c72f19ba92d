// Moves the vertices of a mesh along their normals, in a travelling sine wave. On other geometries, the wave
// replaces the z coordinates.
#pragma once

#include "entity/entity_addr.h"
#include "entity/param_table.h"
#include "scene/geometry_modifier.h"

class CZClock;

constexpr int kZParamWaveAmplitude = 40502000;
constexpr int kZParamWaveFrequency = 40502001;
constexpr int kZParamWaveLength = 40502002;

class CZWaveDeform : public CZTabledClass<CZWaveDeform, CZGeomModifier, kZClassWaveDeform, kZTagWaveDeform> {
public:
    void Reset() override;
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool IsDeformer() const override { return true; }
    bool IsTimeDependent() const override { return true; }
    int GetInputCount() const override { return 3; }
    CZSlot GetInput(int slot) const override;
    int Update() override;
    CZGeometry* GetTargetGeometry() const override { return m_target; }

private:
    CZEntityAddr m_shape;  // may be deleted before this
    CZGeometry* m_target = nullptr;
    CZClock* m_clock = nullptr;
    float m_amplitude = 0.35f;
    float m_frequency = 0.2f;  // waves per second
    float m_wavelength = 5;
};

// The outline of a curve, extruded straight or along another curve. A CZGeometryGenerator rebuilds it from
// the shapes that show the curves.
#pragma once

#include "geometry/mesh_surface.h"

constexpr int kZParamExtrusionTwist = 10312003;
constexpr int kZParamExtrusionScale = 10312004;
constexpr int kZParamExtrusionSteps = 10312005;
constexpr int kZParamExtrusionLength = 10312006;
constexpr int kZParamExtrusionStartCap = 10312007;
constexpr int kZParamExtrusionEndCap = 10312008;

class CZMeshExtrusion
    : public CZTabledClass<CZMeshExtrusion, CZMeshSurface, kZClassMeshExtrusion, kZTagMeshExtrusion> {
public:
    void CopyEntityDataFrom(CZEntity* source) override;
    void CopyFrom(CZEntity* source) override;
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    bool IsGenerated() const override { return true; }
    void BuildFromInputs(CZObject* profile, CZObject* path) override;

private:
    void CopyBuildParams(const CZMeshExtrusion& source);

    int m_steps = 1;
    float m_length = 1;
    CZVector2 m_scale{1, 1};  // at the start and at the end
    CZVector2 m_twist;        // likewise
    bool m_startCap = false;
    bool m_endCap = false;
    bool m_followPath = false;
    bool m_profileClosed = true;  // at the last build
};

// The outline of a curve, drawn out straight or along another curve. A CZGeometryGenerator rebuilds it from
// the shapes that show the curves.
#pragma once

#include "geometry/mesh_surface.h"

constexpr int kZParamExtrusionTwist = 10312003;
constexpr int kZParamExtrusionScale = 10312004;
constexpr int kZParamExtrusionSteps = 10312005;
constexpr int kZParamExtrusionLength = 10312006;
constexpr int kZParamExtrusionStartCap = 10312007;
constexpr int kZParamExtrusionEndCap = 10312008;

class CZMeshExtrusion : public CZClassOf<CZMeshSurface, kZClassMeshExtrusion, kZTagMeshExtrusion> {
public:
    void CopyEntityDataFrom(CZEntity* source) override;
    void CopyFrom(CZEntity* source) override;
    int GetParamType(int id) const override;
    bool IsParamSettable(int id) const override;
    bool GetParamBool(int id) override;
    void SetParamBool(int id, bool value) override;
    int GetParamLong(int id, int qualifier) override;
    void SetParamLong(int id, int qualifier, int value) override;
    float GetParamFloat(int id, int qualifier) override;
    void SetParamFloat(int id, int qualifier, float value) override;
    void GetParamVct2(int id, int qualifier, CZVector2* value) override;
    void SetParamVct2(int id, int qualifier, const CZVector2& value) override;
    int GetParamUnit(int id) const override;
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

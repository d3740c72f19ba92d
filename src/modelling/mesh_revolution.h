// The outline of a curve, turned about an axis. A CZGeometryGenerator rebuilds it from the shape that
// shows the curve.
#pragma once

#include "core/orientation.h"
#include "core/scalar.h"
#include "geometry/mesh_surface.h"

constexpr int kZParamRevolutionAxis = 10311001;
constexpr int kZParamRevolutionSegments = 10311003;
constexpr int kZParamRevolutionSweep = 10311004;
constexpr int kZParamRevolutionFirstCap = 10311005;
constexpr int kZParamRevolutionLastCap = 10311006;
constexpr int kZParamRevolutionCloseSweep = 10311007;
constexpr int kZParamRevolutionAxisCode = 10311008;

class CZMeshRevolution
    : public CZTabledClass<CZMeshRevolution, CZMeshSurface, kZClassMeshRevolution, kZTagMeshRevolution> {
public:
    void CopyEntityDataFrom(CZEntity* source) override;
    void CopyFrom(CZEntity* source) override;
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    bool IsGenerated() const override { return true; }
    // Only the profile is used; a second source has no effect on the mesh.
    void BuildFromInputs(CZObject* profile, CZObject* unused) override;

private:
    void CopyBuildParams(const CZMeshRevolution& source);
    void SetAxis(const CZVector3& direction);
    // Returns 0 to 5 for an axis along a box face normal, otherwise the code for a free axis.
    int GetAxisCode() const;
    void SetAxisCode(int code);

    CZPosOri m_axis;  // turns about its y axis
    // Limited to 2 to 100 when set as a parameter.
    int m_segments = 8;
    // In radians, with a sign for the direction; the default is a full turn.
    float m_sweep = kZTwoPi;
    // The caps appear only on an open outline whose sweep is a full turn or is closed by
    // m_closeSweep.
    bool m_firstCap = false;
    bool m_lastCap = false;
    // Joins the last ring of a partial sweep to the first; a full turn ignores it.
    bool m_closeSweep = false;
};

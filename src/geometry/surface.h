// A geometry with an inside and an outside.
//
// Points on a surface are addressed by a location: for a triangle mesh the index of the triangle (-1 for
// none) and the weights of its second and third corner.
#pragma once

#include "geometry/geometry.h"

constexpr int kZParamSurfaceSingleSided = 10304000;

class CZSurface : public CZTabledParams<CZSurface, CZKindOf<CZGeometry, kZClassSurface>> {
public:
    void CopyEntityDataFrom(CZEntity* source) override;

    static const CZParamRow* FindParam(int id);

    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    // Points and unit normals in the surface's own frame.
    virtual void EvaluatePoint(const CZVector3& location, CZVector3* point) = 0;
    virtual void EvaluateNormal(const CZVector3& location, CZVector3* normal) = 0;
    virtual void GetPointAndNormalAtLocation(const CZVector3& location, CZVector3* point,
                                             CZVector3* normal) = 0;
    virtual void FindNearestLocation(const CZVector3& point, CZVector3* location) = 0;

    // Whether only the outside is shown.
    bool IsSingleSided() const { return m_singleSided; }

    // Copies the data of the geometry and of the surface.
    void CopySurfaceFrom(CZSurface* source);

protected:
    // ReadData, with the texture coordinates that old streams store with the vertices.
    int ReadSurfaceData(CZIStream& stream, std::vector<CZVector2>* uvs);

    bool m_singleSided = true;
};

// Meshes that build themselves from a few parameters: grid, box, cylinder, cone and sphere.
//
// Changing a parameter rebuilds the mesh at the next read access. A frozen primitive ignores such changes.
#pragma once

#include "entity/param_table.h"
#include "geometry/mesh_surface.h"

class CZMeshPrimitive : public CZMeshSurface {
public:
    CZMeshPrimitive() { ForceRegeneration(); }  // by the first read access

    bool IsGenerated() const override { return true; }
    void CopyEntityDataFrom(CZEntity* source) override;
    void CopyFrom(CZEntity* source) override;

protected:
    virtual void CopyBuildParams(const CZMeshPrimitive& source) = 0;

    // Rows of the parameter table for values that the mesh is built from. A new value rebuilds the mesh at
    // the next read access; it is ignored while the mesh is frozen. Counts are clamped; the upper limit
    // depends on the other count.
    template <auto param>
    static constexpr CZParamRow BuildParam(int id) {
        constexpr auto set = [](auto& self, auto value) {
            self.SetBuildParam(&std::invoke(param, self), value);
        };
        return ZParam<param, set>(id).template SettableIf<&CZMeshPrimitive::TakesBuildInputs>();
    }
    template <auto param, int atLeast, auto otherCount>
    static constexpr CZParamRow BuildCount(int id) {
        constexpr auto set = [](auto& self, int value) {
            self.SetBuildCount(&(self.*param), value, atLeast, self.*otherCount);
        };
        return ZParam<param, set>(id).template SettableIf<&CZMeshPrimitive::TakesBuildInputs>();
    }

    // The count to build with: at least the lowest useful one, whatever the stream contains.
    static int64_t GetBuildCount(int count, int atLeast);
    // Empties the mesh, makes room for the vertices and opens the topology. Returns false when there would be
    // too many.
    bool BeginRebuild(int64_t vertexCount, int64_t triangleCount);
    void AddQuadFace(int a, int b, int c, int d);
    void AddTriangleFace(int a, int b, int c);
    void AddRingFace(int segments, int first, int step, bool reversed);

private:
    template <class T>
    void SetBuildParam(T* param, T value) {
        if (!TakesBuildInputs() || *param == value) return;
        CZMeshSurface::SetBuildParam(param, value);
    }
    void SetBuildCount(int* param, int value, int atLeast, int otherCount);
};

enum EZGridPlane : int {
    kZGridXY = 0,
    kZGridXZ = 1,
    kZGridYZ = 2,
    kZGridNone = 3,  // rebuilding leaves the grid as it is
};

constexpr int kZParamGridDivisionsU = 10306000;
constexpr int kZParamGridDivisionsV = 10306001;

// A flat sheet of 10 x 10 units.
class CZMeshGrid : public CZTabledClass<CZMeshGrid, CZMeshPrimitive, kZClassMeshGrid, kZTagMeshGrid> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Rebuild() override;
    bool IsPlanar(CZVector3* normal) override;

    void SetPlane(int plane) { m_plane = plane; }  // an EZGridPlane, applied by the next rebuild
    void RegenerateNow();

protected:
    void CopyBuildParams(const CZMeshPrimitive& source) override;

private:
    int m_divisionsU = 10;
    int m_divisionsV = 10;
    int m_plane = kZGridXY;
};

constexpr int kZParamCubeSizeX = 10307001;
constexpr int kZParamCubeSizeY = 10307002;
constexpr int kZParamCubeSizeZ = 10307003;

class CZMeshCube : public CZTabledClass<CZMeshCube, CZMeshPrimitive, kZClassMeshCube, kZTagMeshCube> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Rebuild() override;

    // Builds the box at once, with flat faces.
    void RegenerateUnlit();

protected:
    void CopyBuildParams(const CZMeshPrimitive& source) override;

private:
    CZVector3 m_size{1, 1, 1};
};

constexpr int kZParamCylinderHeight = 10308000;
constexpr int kZParamCylinderDiameter = 10308001;
constexpr int kZParamCylinderSegments = 10308002;
constexpr int kZParamCylinderHeightSegments = 10308003;
constexpr int kZParamCylinderTopCap = 10308004;
constexpr int kZParamCylinderBottomCap = 10308005;

// Along the y axis, around the origin.
class CZMeshCylinder
    : public CZTabledClass<CZMeshCylinder, CZMeshPrimitive, kZClassMeshCylinder, kZTagMeshCylinder> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Rebuild() override;

    // Builds the cylinder at once, with both caps and smooth sides.
    void RegenerateCappedSmooth();

protected:
    void CopyBuildParams(const CZMeshPrimitive& source) override;

private:
    float m_height = 4;
    float m_diameter = 2;
    int m_segments = 12;
    int m_heightSegments = 1;
    bool m_topCap = false;
    bool m_bottomCap = false;
};

constexpr int kZParamConeHeight = 10309000;
constexpr int kZParamConeDiameter = 10309001;
constexpr int kZParamConeSegments = 10309002;
constexpr int kZParamConeHeightSegments = 10309003;

// Along the y axis, its tip up, around the origin.
class CZMeshCone : public CZTabledClass<CZMeshCone, CZMeshPrimitive, kZClassMeshCone, kZTagMeshCone> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Rebuild() override;

protected:
    void CopyBuildParams(const CZMeshPrimitive& source) override;

private:
    float m_height = 2;
    float m_diameter = 2;
    int m_segments = 12;
    int m_heightSegments = 1;
};

constexpr int kZParamSphereRadius = 10310000;
constexpr int kZParamSphereSegments = 10310001;
constexpr int kZParamSphereBands = 10310002;

class CZMeshSphere : public CZTabledClass<CZMeshSphere, CZMeshPrimitive, kZClassMeshSphere, kZTagMeshSphere> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Rebuild() override;

protected:
    void CopyBuildParams(const CZMeshPrimitive& source) override;

private:
    float m_radius = 1;
    int m_segments = 12;
    int m_bands = 12;
};

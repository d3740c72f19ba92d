// Meshes that build themselves from a few parameters: grid, box, cylinder, cone and sphere.
//
// A change of a parameter rebuilds the mesh at the next read access. A frozen primitive ignores its
// parameters and keeps the mesh it has.
#pragma once

#include "geometry/mesh_surface.h"

class CZMeshPrimitive : public CZMeshSurface {
public:
    CZMeshPrimitive() { ForceRegeneration(); }  // by the first read access

    bool IsGenerated() const override { return true; }
    bool IsParamSettable(int id) const override;
    void CopyEntityDataFrom(CZEntity* source) override;
    void CopyFrom(CZEntity* source) override;

protected:
    // The parameters that belong to the primitive itself.
    virtual bool IsOwnParam(int id) const = 0;
    virtual void CopyBuildParams(const CZMeshPrimitive& source) = 0;

    // Store a new value so that the next read access rebuilds the mesh; ignored while frozen and for a
    // value that is there already.
    template <class T>
    void SetBuildParam(T* param, T value) {
        if (!TakesBuildInputs() || *param == value) return;
        CZMeshSurface::SetBuildParam(param, value);
    }
    // Counts are kept within a limit that depends on the other count.
    void SetBuildCount(int* param, int value, int atLeast, int otherCount);

    // A count as a build uses it: at least the lowest that makes sense, whatever a stream said.
    static int64_t GetBuildCount(int count, int atLeast);
    // Replaces the mesh: empties it, makes room for the vertices and opens the topology. False when there
    // would be too many.
    bool BeginRebuild(int64_t vertexCount, int64_t triangleCount);
    void AddQuadFace(int a, int b, int c, int d);
    void AddTriangleFace(int a, int b, int c);
    void AddRingFace(int segments, int first, int step, bool reversed);
};

enum EZGridPlane : int {
    kZGridXY = 0,
    kZGridXZ = 1,
    kZGridYZ = 2,
    kZGridNone = 3,  // the grid keeps whatever it holds
};

constexpr int kZParamGridDivisionsU = 10306000;
constexpr int kZParamGridDivisionsV = 10306001;

// A flat sheet of 10 x 10 units.
class CZMeshGrid : public CZClassOf<CZMeshPrimitive, kZClassMeshGrid, kZTagMeshGrid> {
public:
    int GetParamType(int id) const override;
    int GetParamLong(int id, int qualifier) override;
    void SetParamLong(int id, int qualifier, int value) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Rebuild() override;
    bool IsPlanar(CZVector3* normal) override;

    int GetPlane() const { return m_plane; }
    void SetPlane(int plane) { m_plane = plane; }  // takes effect at the next rebuild
    void RegenerateNow();

protected:
    bool IsOwnParam(int id) const override;
    void CopyBuildParams(const CZMeshPrimitive& source) override;

private:
    int m_divisionsU = 10;
    int m_divisionsV = 10;
    int m_plane = kZGridXY;
};

constexpr int kZParamCubeSizeX = 10307001;
constexpr int kZParamCubeSizeY = 10307002;
constexpr int kZParamCubeSizeZ = 10307003;

class CZMeshCube : public CZClassOf<CZMeshPrimitive, kZClassMeshCube, kZTagMeshCube> {
public:
    int GetParamType(int id) const override;
    float GetParamFloat(int id, int qualifier) override;
    void SetParamFloat(int id, int qualifier, float value) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Rebuild() override;

    const CZVector3& GetSize() const { return m_size; }
    // Builds the box at once, with flat faces.
    void RegenerateUnlit();

protected:
    bool IsOwnParam(int id) const override;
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
class CZMeshCylinder : public CZClassOf<CZMeshPrimitive, kZClassMeshCylinder, kZTagMeshCylinder> {
public:
    int GetParamType(int id) const override;
    bool GetParamBool(int id) override;
    void SetParamBool(int id, bool value) override;
    int GetParamLong(int id, int qualifier) override;
    void SetParamLong(int id, int qualifier, int value) override;
    float GetParamFloat(int id, int qualifier) override;
    void SetParamFloat(int id, int qualifier, float value) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Rebuild() override;

    // Builds the cylinder at once, with both caps and smooth sides.
    void RegenerateCappedSmooth();

protected:
    bool IsOwnParam(int id) const override;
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
class CZMeshCone : public CZClassOf<CZMeshPrimitive, kZClassMeshCone, kZTagMeshCone> {
public:
    int GetParamType(int id) const override;
    int GetParamLong(int id, int qualifier) override;
    void SetParamLong(int id, int qualifier, int value) override;
    float GetParamFloat(int id, int qualifier) override;
    void SetParamFloat(int id, int qualifier, float value) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Rebuild() override;

protected:
    bool IsOwnParam(int id) const override;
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

class CZMeshSphere : public CZClassOf<CZMeshPrimitive, kZClassMeshSphere, kZTagMeshSphere> {
public:
    int GetParamType(int id) const override;
    int GetParamLong(int id, int qualifier) override;
    void SetParamLong(int id, int qualifier, int value) override;
    float GetParamFloat(int id, int qualifier) override;
    void SetParamFloat(int id, int qualifier, float value) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Rebuild() override;

protected:
    bool IsOwnParam(int id) const override;
    void CopyBuildParams(const CZMeshPrimitive& source) override;

private:
    float m_radius = 1;
    int m_segments = 12;
    int m_bands = 12;
};

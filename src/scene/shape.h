// A visible surface of a scene: a geometry, placed by the object's kinematic state and drawn with a material.
//
// Several shapes can share a geometry. The first shape among its owners counts its vertices into the groups
// above. The bounding spheres and the emitter data are cached, and recomputed only when a change counter of
// the geometry or the pose has moved.
#pragma once

#include <memory>
#include <vector>

#include "core/plane_and_lines.h"
#include "core/vectors.h"
#include "scene/object.h"

class CZGeometry;
class CZMeshSurface;
class CZShader;
struct CZHitAttributes;

class CZShape : public CZClassOf<CZUnitObject, kZClassShape, kZTagShape> {
public:
    CZShape();
    ~CZShape() override;
    void Reset() override;
    bool IsCopyable() const override { return true; }
    void CopyFrom(CZEntity* source) override;
    bool IsPickable() const override { return true; }
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    void DuplicateFrom(CZObject* source, CZFullKS* state) override {}  // see DuplicateShapeFrom
    bool IsShape() const override { return true; }
    bool IsTextShape() const override;
    const CZBox3D* GetLocalBBoxRef() override;
    const CZBoundingSphere* GetBoundingSphere() override;
    const CZBoundingSphere* GetQuickBoundingSphere() override;
    bool CanMove() const override;
    bool CanRotate() const override;
    bool CanScale() const override;
    void Draw(const CZCameraOptions& options, IZGraphPort3D* port) override;
    bool IsBillboard() const override;
    float GetEffectiveTransparency() const override;
    CZMaterial* GetMaterial() const override { return m_material; }
    void DropMaterial() override { SetMaterial(nullptr, true); }
    void OnVertexCountChanged(int difference) override;

    CZGeometry* GetGeometry() const { return m_geometry; }
    void SetGeometry(CZGeometry* geometry);
    void ClearGeometry();
    void ShareGeometryOf(const CZShape& other) { SetGeometry(other.m_geometry); }
    void SetKSAndGeometry(CZFullKS* state, CZGeometry* geometry);
    bool IsPrimaryGeometryOwner() const;
    // Null takes the material away. keepOldLink leaves the shape among the old material's owners.
    void SetMaterial(CZMaterial* material, bool keepOldLink = false);
    void DuplicateShapeFrom(CZShape* source, CZFullKS* state, CZGeometry* geometry);

    // The shader that draws the mesh; made by the first Draw.
    CZShader* GetShader() const { return m_shader.get(); }
    void ReleaseShader();

    // For this shape, its mesh and the picture of its material: whether they take part in update streams,
    // and the group by which writers select them.
    void SetStreamFlagRecursive(bool on);
    void SetStreamGroupRecursive(int group);

    // The shape as a light source. Call UpdateEmission before the others; the geometry must be a mesh.
    void UpdateEmission();
    const CZVector3& GetEmitterNormal() const { return m_emitterNormal; }
    const CZVector3& GetEmitterCenter() const { return m_emitterCenter; }
    bool IsPlanarEmitter() const { return m_planar; }
    float GetEmissionSolidAngle() const { return m_solidAngle; }  // pi, 2 pi or 4 pi
    float GetEmissionArea() const { return m_totalArea; }
    // The length of the surface's mean normal: 0 for a closed shape or a tube, 1 for a flat one.
    float GetFacingShare() const { return m_facingShare; }
    // Whether the shape has a front, as half a globe and flatter ones do. Lampshades, and globes with a hole
    // for the socket, have none.
    bool FacesOneSide() const { return m_facesOneSide; }
    // How far the surface extends from its center against its mean normal.
    float GetDepthBehindCenter() const { return m_depthBehindCenter; }
    // Whether the back of the surface also glows, as the inside of a lampshade does that is a single sheet.
    bool GlowsOnBothSides() const { return m_glowsOnBothSides; }
    // Picks a point on the surface by three random numbers in [0, 1), and returns its triangle. The mesh's
    // render vertices must be ready.
    int SampleEmitterPoint(float u1, float u2, float u3, CZHitAttributes* sample);
    // The area that faces the direction, projected onto a plane perpendicular to it.
    float GetProjectedArea(const CZVector3& direction);

private:
    struct CZCountsSeen {
        int geometry = -1;
        int pose = -1;
        int scale = -1;
    };

    void DetachGeometry();
    void CountVertices();
    void MarkSpheresStale();
    void MarkEmissionStale();
    void UpdateFacing(const CZMeshSurface& mesh);
    bool IsExactSphereStale() const;
    void RebuildExactSphere();
    void UpdateExactSphere();
    bool UsesShader() const;

    CZGeometry* m_geometry = nullptr;
    CZMaterial* m_material = nullptr;
    std::unique_ptr<CZShader> m_shader;

    std::vector<float> m_areaTable;  // the running total of the triangles' shares of the area
    float m_totalArea = 0;
    float m_facingShare = 0;
    float m_depthBehindCenter = 0;
    bool m_facesOneSide = false;
    bool m_glowsOnBothSides = false;
    CZVector3 m_emitterNormal{0, 0, 0};
    CZVector3 m_emitterCenter{0, 0, 0};
    bool m_planar = false;
    float m_solidAngle = 0;
    CZCountsSeen m_emissionSeen;

    CZBoundingSphere m_exactSphere;
    CZVector3 m_exactLocalCenter{0, 0, 0};
    CZCountsSeen m_exactSeen;
    CZBoundingSphere m_boxSphere;
    CZCountsSeen m_boxSeen;
};

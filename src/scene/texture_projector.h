// Keeps a picture projected onto a mesh from a frame: around it, through it, or onto its sides.
//
// It projects again whenever the mesh or the frame changes. While a scene is edited, it shows the frame as a
// wire shape, the gizmo; moving the gizmo moves the picture.
#pragma once

#include "core/vectors.h"
#include "entity/param_table.h"
#include "scene/geometry_modifier.h"

struct CZBox3D;
class CZFullKS;
class CZMeshSurface;

constexpr int kZParamProjectorShowGizmo = 40503000;
constexpr int kZParamProjectorMode = 40503001;
constexpr int kZParamProjectorScale = 40503002;

enum EZTextureProjectorMode : int { kZProjectCylinder = 0, kZProjectPlane = 1, kZProjectBox = 2 };

class CZTextureProjector : public CZTabledClass<CZTextureProjector, CZGeomModifier, kZClassTextureProjector,
                                                kZTagTextureProjector> {
public:
    void Reset() override;

    static const CZParamRow* FindParam(int id);
    bool ShowsGizmo() const override { return m_showGizmo; }

    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetInputCount() const override { return 3; }
    CZSlot GetInput(int slot) const override;
    int Update() override;
    // The mesh keeps the projected coordinates.
    void OnDeactivated() override;
    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override;
    CZGeometry* GetTargetGeometry() const override;
    CZIOEntity* GetHelper() const override;  // the frame

    // Takes a frame that lies in the mesh's own frame, and fits it to the mesh.
    void SetTarget(CZFullKS* frame, CZMeshSurface* mesh, int mode);
    // The pose of the gizmo in the world, at the mesh's first owner. Moving it moves the frame.
    CZFullKS* GetGizmoKS() const { return m_gizmoKS; }
    const CZBox3D& GetGizmoBox() const;

private:
    void SetMode(int mode);
    void BuildGizmo();
    void DeleteGizmo();
    void FitToMesh();
    CZFullKS* GetOwnerKS() const;
    void TakeFrameFromGizmo();
    void PlaceGizmo(const CZFullKS& owner, CZFullKS* placed) const;
    void Project();

    CZMeshSurface* m_gizmo = nullptr;  // the framework deletes these three
    CZFullKS* m_drawingKS = nullptr;
    CZFullKS* m_gizmoKS = nullptr;
    CZMeshSurface* m_mesh = nullptr;
    CZFullKS* m_frame = nullptr;
    int m_mode = kZProjectPlane;
    bool m_showGizmo = true;
    CZVector2 m_scale{1, 1};

    // State of the last projection, to notice changes.
    bool m_dirty = true;
    int m_seenGizmo = 0;
    int m_seenPositions = 0;
    int m_seenTopology = 0;
    int m_seenFrame = 0;
};

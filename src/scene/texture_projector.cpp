/*
 * Keeps a projected texture on a mesh up to date and draws a gizmo that shows the projection and
 * can be moved. The frame holds the projection's pose relative to the mesh, while the gizmo's
 * state holds the same pose in the world. PlaceGizmo carries the pose outwards for drawing, and
 * TakeFrameFromGizmo carries a move of the gizmo back. Update takes such a move first, then
 * projects again if the mesh, the frame or a setting has changed. Change counts tell new changes
 * from those already handled, so they must be recorded after the class's own writes.
 */
#include "scene/texture_projector.h"

#include <algorithm>
#include <cmath>

#include "core/persist_context.h"
#include "entity/camera_options.h"
#include "entity/entity_refs.h"
#include "entity/universe_mgr.h"
#include "geometry/mesh_primitives.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/object.h"
#include "scene/texture_projection.h"

// GetInput answers from m_mesh and m_frame, so the slots are unlinked while both are still set.
// The frame loses the ownership that SetTarget or ReadRefs gave it.
void CZTextureProjector::Reset() {
    DeleteGizmo();
    UnlinkSlots();
    m_mesh = nullptr;
    if (m_frame) {
        m_frame->RemoveOwner(m_frame->FindOwner(this));
        m_frame = nullptr;
    }
    CZGeomModifier::Reset();
}

// ---- The target

void CZTextureProjector::SetTarget(CZFullKS* frame, CZMeshSurface* mesh, int mode) {
    MarkLoaded();
    m_mesh = mesh;
    SetMode(mode);
    m_frame = frame;
    m_frame->AddOwner(this);
    FitToMesh();
    LinkSlots();
}

CZIOEntity* CZTextureProjector::GetHelper() const {
    return m_frame;
}

CZGeometry* CZTextureProjector::GetTargetGeometry() const {
    return m_mesh;
}

CZSlot CZTextureProjector::GetInput(int slot) const {
    CZIOEntity* const inputs[] = {const_cast<CZTextureProjector*>(this), m_mesh, m_frame};
    // The array above must have an entry for each slot that GetInputCount allows.
    if (slot < 0 || slot >= GetInputCount()) return {};
    return {inputs[slot], kZWholeEntity};
}

void CZTextureProjector::SetMode(int mode) {
    // BuildGizmo uses the mode as an array index, so a value from a stream or a parameter is
    // forced into range first.
    m_mode = std::clamp<int>(mode, kZProjectCylinder, kZProjectBox);
    BuildGizmo();
}

// Fits the frame to the mesh. A plane is laid along its two longest sides.
void CZTextureProjector::FitToMesh() {
    if (!m_mesh || !m_frame) return;
    const CZBox3D box = m_mesh->GetBoundingBox();
    const CZVector3 size = box.GetSize();
    m_frame->SetPosition(box.GetCenter());
    if (m_mode == kZProjectCylinder) {
        // The cylinder is 1.2 times as wide as the box in x and z, and exactly as high.
        m_frame->SetScale({1.2f * size.x, size.y, 1.2f * size.z});
        return;
    }
    if (m_mode == kZProjectBox) {
        m_frame->SetScale(size);
        return;
    }

    CZOrientation turned = m_frame->GetRotation();
    // The factors favour the xy plane when sides are nearly equal. A size of (10, 40, 30) passes
    // here, as 44 > 12 and 30 > 12, and gives scale (3, 4, 1) with a quarter turn around y. A size
    // of (40, 10, 30) takes the second branch, and a cube of size 10 the last, since 10 is not
    // above 11. The tenths match the 0.1 in ZProjectPlane.
    if (1.1f * size.y > 1.2f * size.x && size.z > 1.2f * size.x) {
        m_frame->SetScale({0.1f * size.z, 0.1f * size.y, 1});
        turned.SetEulerAngles(0, kZPi / 2, 0);
    } else if (1.1f * size.y < 1.2f * size.x && size.z > 1.1f * size.y) {
        m_frame->SetScale({0.1f * size.x, 0.1f * size.z, 1});
        turned.SetEulerAngles(kZPi / 2, 0, 0);
    } else {
        m_frame->SetScale({0.1f * size.x, 0.1f * size.y, 1});
    }
    m_frame->SetOrientation(turned);
}

// ---- Projecting

int CZTextureProjector::Update() {
    if (!m_mesh || !m_frame) return kZDone;
    // Must come before the comparison of counts, so that a moved gizmo shows up as a change of the
    // frame.
    TakeFrameFromGizmo();
    CZGeometryAccess access(m_mesh, kZGeomReadPositions | kZGeomReadTopology);
    if (!m_dirty && m_mesh->GetPositionChangeCount() == m_seenPositions &&
        m_mesh->GetTopologyChangeCount() == m_seenTopology && m_frame->GetChangeCount() == m_seenFrame)
        return kZDone;
    // Without texture coordinates, the mesh shows no picture.
    if (m_mesh->GetUVMode() == kZUVNone) return kZDone;

    Project();
    m_dirty = false;
    // Read after Project, so that nothing it does to the mesh counts as a new change.
    m_seenPositions = m_mesh->GetPositionChangeCount();
    m_seenTopology = m_mesh->GetTopologyChangeCount();
    m_seenFrame = m_frame->GetChangeCount();
    return kZDone;
}

void CZTextureProjector::Project() {
    const CZTextureFrame frame = {m_frame, m_scale};
    if (m_mode == kZProjectCylinder)
        ZProjectCylinder(m_mesh, frame);
    else if (m_mode == kZProjectPlane)
        ZProjectPlane(m_mesh, frame);
    else
        ZProjectBox(m_mesh, frame);
}

// Reverses the SetOwnUVs(false) of the projections, so that the mesh keeps the last coordinates as
// its own. A generated mesh is also frozen.
void CZTextureProjector::OnDeactivated() {
    if (!m_mesh) return;
    if (m_mesh->IsGenerated() && !m_mesh->IsFrozen()) m_mesh->SetFrozen(true);
    m_mesh->SetOwnUVs(true);
}

// ---- The gizmo

void CZTextureProjector::DeleteGizmo() {
    // Each pointer is tested here and cleared below, so a repeated call does nothing.
    if (m_gizmoKS) GetFramework()->DeleteProperty(m_gizmoKS);
    if (m_drawingKS) GetFramework()->DeleteProperty(m_drawingKS);
    if (m_gizmo) GetFramework()->DeleteDataMap(m_gizmo);
    m_gizmoKS = nullptr;
    m_drawingKS = nullptr;
    m_gizmo = nullptr;
}

void CZTextureProjector::BuildGizmo() {
    DeleteGizmo();
    // A change of mode comes through here, so the next Update projects again even if no count has
    // changed.
    m_dirty = true;
    const auto createKS = [this] {
        auto* state = static_cast<CZFullKS*>(GetFramework()->CreateProperty(kZClassFullKS));
        state->MarkLoaded();
        return state;
    };
    m_gizmoKS = createKS();
    m_gizmoKS->AddOwner(this);
    m_drawingKS = createKS();
    // Without this, TakeFrameFromGizmo could take the new state's initial pose for a move and
    // overwrite the frame with it.
    m_seenGizmo = m_gizmoKS->GetChangeCount();

    // An open cylinder, a sheet or a box of unit size.
    constexpr int kClasses[] = {kZClassMeshCylinder, kZClassMeshGrid, kZClassMeshCube};
    // The order of kClasses must follow the values of the modes.
    m_gizmo = static_cast<CZMeshSurface*>(GetFramework()->CreateDataMap(kClasses[m_mode]));
    if (m_mode == kZProjectCylinder) {
        m_gizmo->SetParamFloat(kZParamCylinderHeight, 0, 1);
        m_gizmo->SetParamFloat(kZParamCylinderDiameter, 0, 1);
        m_gizmo->SetParamBool(kZParamCylinderTopCap, false);
        m_gizmo->SetParamBool(kZParamCylinderBottomCap, false);
    } else if (m_mode == kZProjectPlane) {
        m_gizmo->SetParamLong(kZParamGridDivisionsU, 0, 2);
        m_gizmo->SetParamLong(kZParamGridDivisionsV, 0, 2);
    } else {
        for (const int id : {kZParamCubeSizeX, kZParamCubeSizeY, kZParamCubeSizeZ})
            m_gizmo->SetParamFloat(id, 0, 1);
    }
    m_gizmo->MarkLoaded();
    m_gizmo->Regenerate();
}

const CZBox3D& CZTextureProjector::GetGizmoBox() const {
    static const CZBox3D kNone;
    return m_gizmo ? m_gizmo->GetBoundingBox() : kNone;
}

CZFullKS* CZTextureProjector::GetOwnerKS() const {
    return m_mesh ? ZGetOwnerKS(*m_mesh) : nullptr;
}

// If the gizmo was moved in the world, updates the frame, which lies in the mesh's own frame.
void CZTextureProjector::TakeFrameFromGizmo() {
    const CZFullKS* owner = GetOwnerKS();
    // Without an owner the count isn't recorded, so a move made meanwhile is still taken once
    // there is one.
    if (!m_gizmoKS || !m_frame || !owner || m_gizmoKS->GetChangeCount() == m_seenGizmo) return;
    m_seenGizmo = m_gizmoKS->GetChangeCount();

    CZVector3 position;
    owner->InverseTransformPoint(m_gizmoKS->GetPosition(), &position);
    CZVector3 scale = m_gizmoKS->GetScale();
    for (int axis = 0; axis < 3; ++axis) {
        const float ownerScale = owner->GetScale()[axis];
        // Undoes the multiplication in PlaceGizmo: a gizmo scale of 6 under an owner scale of 2
        // gives 3. An owner scale of 0 can't be undone, so a huge finite value with the same sign
        // stands in.
        scale[axis] = ownerScale != 0 ? scale[axis] / ownerScale : std::copysign(3.4028235e38f, scale[axis]);
    }
    m_frame->SetPosition(position);
    m_frame->SetOrientation(owner->GetRotation().GetInverse() * m_gizmoKS->GetRotation());
    m_frame->SetScale(scale);
}

// The inverse of TakeFrameFromGizmo; the two must change together. The frame must exist, which
// DrawGizmo checks.
void CZTextureProjector::PlaceGizmo(const CZFullKS& owner, CZFullKS* placed) const {
    CZVector3 position;
    owner.TransformPoint(m_frame->GetPosition(), &position);
    placed->SetPosition(position);
    placed->SetOrientation(owner.GetRotation() * m_frame->GetRotation());
    const CZVector3 &inner = m_frame->GetScale(), &outer = owner.GetScale();
    placed->SetScale(ZMultiplyEach(inner, outer));
}

namespace {

// The edges of a small mesh, without the diagonals of its faces.
void DrawEdges(CZMeshSurface* mesh, IZGraphPort3D* port) {
    CZGeometryAccess access(mesh, kZGeomReadPositions | kZGeomReadTopology);
    port->BeginLines();
    for (int i = 0; i < mesh->GetHalfEdgeCount(); ++i) {
        const CZHalfEdge& edge = mesh->GetHalfEdge(i);
        // Two faces share an edge as a pair of twins, and the one with the lower index draws it:
        // of 5 and 12, 12 is skipped. A border edge has a negative twin and is drawn.
        if (edge.Has(CZHalfEdge::kInternal) || (edge.twin >= 0 && edge.twin < i)) continue;
        port->Vertex(mesh->GetPosition(mesh->GetHalfEdge(ZPrevHalfEdge(i)).GetVertex()));
        port->Vertex(mesh->GetPosition(edge.GetVertex()));
    }
    port->End();
}

}  // namespace

void CZTextureProjector::DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {
    if (!m_showGizmo || !ZIsInternalView(options) || !m_mesh || !m_frame || !m_gizmo) return;
    // PlaceGizmo overwrites the gizmo's pose below, so a move not yet taken would be lost.
    TakeFrameFromGizmo();
    const bool isSelected = HasSelectedParams() || m_frame->HasSelectedParams();

    // Draw it for every shape that shows the mesh. The first one is brighter: only there can the gizmo be
    // grabbed.
    for (int i = 0; i < m_mesh->GetOwnerCount(); ++i) {
        CZEntity* owner = m_mesh->GetOwner(i);
        if (!owner->IsKindOf(kZClassShape)) continue;
        const CZFullKS* ownerKS = static_cast<CZObject*>(owner)->GetKS();
        if (!ownerKS) continue;
        CZFullKS* placed = i == 0 ? m_gizmoKS : m_drawingKS;
        PlaceGizmo(*ownerKS, placed);
        // Placing the gizmo changes its state; recording the count keeps that from being taken for
        // a move.
        m_seenGizmo = m_gizmoKS->GetChangeCount();

        const float brightness = i == 0 ? 1 : 0.4f;
        port->SetColor4f(0, brightness, brightness, 1);
        placed->PushTransform(port);
        DrawEdges(m_gizmo, port);
        if (isSelected && options.HasDisplayFlag(kZDisplayTargetBox))
            ZDrawSelectionBox(port, &m_gizmo->GetBoundingBox(), !IsParamSelected(kZWholeEntity));
        placed->PopTransform(port);
    }
}

// ---- Parameters

const CZParamRow* CZTextureProjector::FindParam(int id) {
    using T = CZTextureProjector;
    // Choosing a mode as a parameter also fits the frame again. ReadData calls SetMode alone, so
    // loading doesn't refit the frame.
    constexpr auto setMode = [](T& self, int mode) {
        self.SetMode(mode);
        self.FitToMesh();
    };
    constexpr auto setScale = [](T& self, const CZVector2& scale) {
        self.m_scale = scale;
        self.m_dirty = true;
    };
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_showGizmo>(kZParamProjectorShowGizmo),
        ZParam<&T::m_mode, setMode>(kZParamProjectorMode).NotAnimatable(),
        ZParam<&T::m_scale, setScale>(kZParamProjectorScale),
    };
    return ZFindParam<kRows>(id);
}

// ---- The stream

constexpr unsigned kModeRange = 3;

// The order is the base class, the gizmo switch, the mode and the scale; ReadData must follow it.
// The first failure ends the writing.
int CZTextureProjector::WriteData(CZOStream& stream) {
    int status = CZGeomModifier::WriteData(stream);
    if (!ZFailed(status)) status = stream.WriteBool(m_showGizmo);
    if (!ZFailed(status)) status = stream.WriteBoundedValue(kModeRange, unsigned(m_mode));
    return ZFailed(status) ? status : m_scale.Write(stream);
}

int CZTextureProjector::ReadData(CZIStream& stream) {
    int mode = m_mode;
    int status = CZGeomModifier::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadBool(&m_showGizmo);
    if (!ZFailed(status)) status = stream.ReadBoundedValue(kModeRange, &mode);
    if (ZFailed(status)) return status;
    // The mode is read into a local and passes through SetMode, which limits it and builds the
    // matching gizmo.
    SetMode(mode);
    return m_scale.Read(stream);
}

int CZTextureProjector::WriteRefs(CZOStream& stream) {
    const int status = ZWriteRef(*this, stream, m_frame);
    return ZFailed(status) ? status : ZWriteRef(*this, stream, m_mesh);
}

// Reads the frame before the mesh, as WriteRefs writes them. The frame keeps its stored pose, as
// nothing here fits it to the mesh.
int CZTextureProjector::ReadRefs(CZIStream& stream) {
    CZGeometry* target = nullptr;
    int status = ZReadRef(*this, stream, kZClassFullKS, &m_frame);
    if (ZFailed(status)) return status;
    m_frame->AddOwner(this);

    // Other geometries have no surface for a picture.
    status = ZReadRef(*this, stream, kZClassGeometry, &target);
    // Another kind of geometry is no error: the status is returned, m_mesh isn't set and the slots
    // stay unlinked. Without a mesh, Update does nothing.
    if (ZFailed(status) || !target->IsKindOf(kZClassMeshSurface)) return status;
    m_mesh = static_cast<CZMeshSurface*>(target);
    LinkSlots();
    return status;
}

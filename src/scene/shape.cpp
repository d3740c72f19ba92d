/*
 * Joins a geometry and a material to an object of the scene, draws them, and keeps the vertex
 * counts of the groups above correct. A geometry may be shared, so its first owner alone reports
 * its vertices to its parents. SetGeometry and DetachGeometry hand that role on when owners come
 * and go, and finish pending rebuilds first so that no vertex is counted twice. Drawing picks a
 * shader that fits the port and keeps it until the port's kind, the geometry or the way of drawing
 * changes.
 */
#include "scene/shape.h"

#include <algorithm>

#include "entity/camera_options.h"
#include "entity/entity_refs.h"
#include "geometry/mesh_surface.h"
#include "material/image_map.h"
#include "material/material.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/shape_shader_ogl1.h"
#include "scene/shape_shader_ogl2.h"

CZShape::CZShape() = default;
CZShape::~CZShape() = default;

void CZShape::Reset() {
    // Must run before the base class resets, while the parents whose counts it lowers are still
    // linked.
    DetachGeometry();
    if (m_material) m_material->RemoveOwner(m_material->FindOwner(this));
    m_material = nullptr;
    m_areaTable = {};
    ReleaseShader();
    CZUnitObject::Reset();
}

void CZShape::CopyFrom(CZEntity* source) {
    // Copying a shape onto itself would first clear the custom parameters it is about to copy.
    if (source == this) return;
    ClearCustomParams();
    CopyObjectFrom(static_cast<CZObject*>(source));
    MarkSpheresStale();
}

void CZShape::DuplicateShapeFrom(CZShape* source, CZFullKS* state, CZGeometry* geometry) {
    CZUnitObject::DuplicateFrom(source, state);
    MarkSpheresStale();
    SetGeometry(geometry);
    // The material is shared with the source, not copied. The geometry is the caller's choice, and
    // null leaves the new shape without one.
    if (source->m_material) SetMaterial(source->m_material);
}

// ---- Rules for texts

bool CZShape::IsTextShape() const {
    return m_geometry && m_geometry->IsKindOf(kZClassTextGeom);
}

bool CZShape::IsBillboard() const {
    return m_geometry && m_geometry->IsBillboard();
}

bool CZShape::CanMove() const {
    // A shape without a geometry can be moved.
    return !m_geometry || m_geometry->FollowsObject();
}

bool CZShape::CanRotate() const {
    return !IsBillboard();
}

bool CZShape::CanScale() const {
    return !IsBillboard();
}

// ---- Geometry

bool CZShape::IsPrimaryGeometryOwner() const {
    return m_geometry && m_geometry->GetFirstOwner() == this;
}

// Finishes a pending rebuild, which reports new vertices to the geometry's first owner. A shape must do this
// before it becomes the first owner and counts all vertices itself.
static void BringUpToDate(CZGeometry* geometry) {
    CZGeometryAccess(geometry, kZGeomReadTopology).Close();
}

// The difference is negative when vertices go away.
void CZShape::OnVertexCountChanged(int difference) {
    for (int i = 0; i < GetParentCount(); i++) GetParentAt(i)->ChangeChildVertices(this, difference);
}

// Adds the geometry's vertices to the counts of the groups above.
void CZShape::CountVertices() {
    if (GetParentCount() == 0) return;
    // Opening the access finishes a pending rebuild, so the count read next is the new one. It
    // must stay open until the count is read.
    CZGeometryAccess access(m_geometry, kZGeomReadTopology);
    OnVertexCountChanged(m_geometry->GetVertexCount());
}

// Say A and B share a geometry of 100 vertices and A, the first owner, leaves. The groups above A
// lose 100, B becomes first, and the groups above B gain 100. A pending rebuild is finished while
// A is still first, or its report would reach B on top of B's own count.
void CZShape::DetachGeometry() {
    if (!m_geometry) return;
    ReleaseShader();  // its buffers hold the old geometry
    const bool wasPrimary = IsPrimaryGeometryOwner();
    if (wasPrimary && m_geometry->GetOwnerCount() > 1) BringUpToDate(m_geometry);
    if (wasPrimary) OnVertexCountChanged(-m_geometry->GetVertexCount());
    CZGeometry* geometry = m_geometry;
    geometry->RemoveOwner(geometry->FindOwner(this));
    m_geometry = nullptr;

    // From now on the next shape counts the geometry's vertices.
    CZEntity* next = wasPrimary ? geometry->GetFirstOwner() : nullptr;
    // If the next owner isn't a shape, nobody counts the vertices for now.
    if (auto* shape = ZCastTo<CZShape>(next)) shape->CountVertices();
}

void CZShape::SetGeometry(CZGeometry* geometry) {
    if (!geometry) {
        ClearGeometry();
        return;
    }
    // Done while this shape isn't yet linked, so that the rebuild reports to the present first
    // owner.
    if (GetParentCount() > 0) BringUpToDate(geometry);
    CZGeometry* old = m_geometry;
    DetachGeometry();
    m_geometry = geometry;

    // Shapes come before all other owners.
    const CZEntity* first = geometry->GetFirstOwner();
    // Put at the front when the first owner is of another kind, which makes this shape the one
    // that counts. Behind another shape it is added at the end and counts nothing.
    if (first && first->IsKindOf(kZClassShape))
        geometry->AddOwner(this);
    else
        geometry->InsertOwner(this, 0);
    MarkSpheresStale();
    MarkEmissionStale();
    if (IsPrimaryGeometryOwner()) CountVertices();
    // Reported last, when links and counts are settled, and just for a shape that is in a world.
    if (GetFramework() && GetWorldIndex() != kZNoWorld) GetFramework()->OnShapeGeometryChanged(this, old);
}

void CZShape::ClearGeometry() {
    CZGeometry* old = m_geometry;
    DetachGeometry();
    MarkSpheresStale();
    MarkEmissionStale();
    if (GetFramework() && GetWorldIndex() != kZNoWorld) GetFramework()->OnShapeGeometryChanged(this, old);
}

void CZShape::SetKSAndGeometry(CZFullKS* state, CZGeometry* geometry) {
    SetKS(state);
    SetGeometry(geometry);
}

// ---- Material

void CZShape::SetMaterial(CZMaterial* material, bool keepOldLink) {
    if (material == m_material) return;
    CZMaterial* old = m_material;
    // With keepOldLink the old material keeps its owner entry, for a caller that deals with that
    // list itself.
    if (old && !keepOldLink) old->RemoveOwner(old->FindOwner(this));
    m_material = material;
    if (material) material->AddOwner(this);
    if (GetFramework()) GetFramework()->OnShapeMaterialChanged(this, old);
}

float CZShape::GetEffectiveTransparency() const {
    const CZMaterial* material = m_material;
    if (!material && GetFramework()) material = GetFramework()->GetDefaultMaterial();
    // The more transparent of the two wins: 0.3 inherited and 0.5 from the material give 0.5.
    return material ? std::max(GetInheritedTransparency(), material->GetTransmission())
                    : GetInheritedTransparency();
}

// ---- Drawing

// Meshes are drawn by a shader; clip boxes and texts that are pictures draw themselves.
bool CZShape::UsesShader() const {
    return m_geometry && m_geometry->IsKindOf(kZClassMeshSurface) && !m_geometry->IsKindOf(kZClassClipBox) &&
           !IsBillboard();
}

void CZShape::Draw(const CZCameraOptions& options, IZGraphPort3D* port) {
    if (!UsesShader()) {
        ReleaseShader();
        // The mesh drawn before may have changed these.
        port->SetColorMaterial(true);
        port->SetCulling(false);
        if (m_geometry) m_geometry->Draw(this, options, port);
        return;
    }

    // The shader must be of the port's kind.
    const bool withPrograms = port->UsesShaderPipeline();
    // The shader is released when it and the port disagree on programs, whichever of the two has
    // them. The next lines then make the fitting kind, the second one for ports without programs.
    if (m_shader && m_shader->IsKindOf(kZClassShaderOGL2) != withPrograms) ReleaseShader();
    if (!m_shader && withPrograms) m_shader = std::make_unique<CZShaderOGL2>();
    if (!m_shader) m_shader = std::make_unique<CZShaderOGL1>();

    const CZMaterial* material = m_material ? m_material : options.defaultMaterial;
    const int cameraStyle = options.camera ? options.camera->GetViewMode() : int(kZViewDefault);
    const int materialStyle = material ? material->GetLightingModel() : int(kZViewShaded);
    // Set on every draw, since camera, world and material can each change the style between
    // frames.
    m_shader->SetMode(ZResolveDrawStyle(cameraStyle, options.worldViewMode, materialStyle));
    m_shader->Render(this, options, port);
}

void CZShape::ReleaseShader() {
    // The shader gives back its resources through the framework before it is destroyed.
    if (m_shader) m_shader->ReleaseResources(GetFramework());
    m_shader.reset();
}

// ---- Streams

void CZShape::SetStreamFlagRecursive(bool on) {
    SetStreamMode(kZUpdateStreamMode, on);
    // Geometry and image may be shared, so the mode set here holds for the other shapes that use
    // them too.
    if (m_geometry && m_geometry->IsKindOf(kZClassMeshSurface))
        m_geometry->SetStreamMode(kZUpdateStreamMode, on);
    CZImageMap* image = m_material ? m_material->GetImageMap() : nullptr;
    if (image) image->SetStreamMode(kZUpdateStreamMode, on);
}

void CZShape::SetStreamGroupRecursive(int group) {
    SetOwnStreamGroup(group);
    if (m_geometry && m_geometry->IsKindOf(kZClassMeshSurface)) m_geometry->SetOwnStreamGroup(group);
    CZImageMap* image = m_material ? m_material->GetImageMap() : nullptr;
    if (image) image->SetOwnStreamGroup(group);
}

int CZShape::WriteRefs(CZOStream& stream) {
    int status = CZUnitObject::WriteRefs(stream);
    // The first flag stores which shape counts the vertices, the second whether a material
    // reference follows. The geometry reference is written in either case.
    if (!ZFailed(status)) status = stream.WriteBools2(IsPrimaryGeometryOwner(), m_material != nullptr);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_geometry);
    if (!ZFailed(status) && m_material) status = ZWriteRef(*this, stream, m_material);
    return status;
}

int CZShape::ReadRefs(CZIStream& stream) {
    bool isPrimary = false, hasMaterial = false;
    CZGeometry* geometry = nullptr;
    CZMaterial* material = nullptr;
    int status = CZUnitObject::ReadRefs(stream);
    if (!ZFailed(status)) status = stream.ReadBools2(&isPrimary, &hasMaterial);
    if (!ZFailed(status)) status = ZReadOptionalRef(*this, stream, kZClassGeometry, &geometry);
    if (!ZFailed(status) && hasMaterial) status = ZReadOptionalRef(*this, stream, kZClassMaterial, &material);
    // Everything is read before anything is changed, so a failed read leaves the shape's geometry
    // and material in place.
    if (ZFailed(status)) return status;

    // Keep the owners in the order of the stored scene.
    DetachGeometry();
    // SetGeometry would put a shape behind any shape that was read earlier. Here the stored flag
    // decides, so the first owner of the saved scene is first again, whatever the order of
    // reading.
    m_geometry = geometry;
    if (geometry && isPrimary)
        geometry->InsertOwner(this, 0);
    else if (geometry)
        geometry->AddOwner(this);
    if (m_material) m_material->RemoveOwner(m_material->FindOwner(this));
    m_material = material;
    if (material) material->AddOwner(this);
    MarkSpheresStale();
    return status;
}

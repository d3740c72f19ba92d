/*
 * Decides how an object's surface gets its colour in a render, then answers for single hits.
 * UpdateMaterial chooses the material copy. Prepare derives the texture flags, the projection and
 * the emitting area from it and from the mesh, and the methods for hits rely on these results
 * without checking them again. So Prepare must follow a change of material, picture or mesh.
 * GetHitAttributes supplies the texture coordinates with which GetSurfaceColor looks up the
 * picture.
 */
#include "raytracer/rt_shape.h"

#include "core/hit_differentials.h"
#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "raytracer/material_list.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

CZRTShape::CZRTShape(CZShape* object, CZRTMaterialList* materials, CZMaterial* defaultMaterial)
    : m_object(object) {
    UpdateMaterial(materials, defaultMaterial);
}

CZShape* CZRTShape::GetObject() const {
    return static_cast<CZShape*>(m_object.GetEntity());
}

CZMeshSurface* CZRTShape::GetMesh() const {
    const CZShape* object = GetObject();
    CZGeometry* geometry = object ? object->GetGeometry() : nullptr;
    return ZCastTo<CZMeshSurface>(geometry);
}

// ---- The material

bool CZRTShape::IsMaterialStale(CZMaterial* defaultMaterial) const {
    const CZShape* object = GetObject();
    if (!object) return false;
    CZMaterial* wanted = object->GetMaterial() ? object->GetMaterial() : defaultMaterial;
    // Having no material at all, or no copy yet, also counts as stale. The first half of
    // UpdateMaterial therefore handles every case in which m_material is null.
    return !wanted || !m_material || m_material->GetMaterial() != wanted;
}

void CZRTShape::UpdateMaterial(CZRTMaterialList* materials, CZMaterial* defaultMaterial) {
    const CZShape* object = GetObject();
    if (!object) return;
    if (IsMaterialStale(defaultMaterial)) {
        m_material =
            materials->FindOrCreateMaterial(object->GetMaterial() ? object->GetMaterial() : defaultMaterial);
        // Back to the initial value, so that a count noted for the previous material isn't taken
        // for one of the new material.
        materialRevision = -1;
        return;
    }
    // m_material can't be null here, because IsMaterialStale would have returned true.
    if (m_material->NeedsTextureCheck()) m_material->RefreshTexture(materials, false);
    if (!m_material->GetTexture()) materialRevision = -1;
}

// ---- Preparing for a render

void CZRTShape::Prepare() {
    // Reset everything first: the early return below then leaves a shape without picture,
    // projection or emission, not the results of the last render.
    m_isTextured = m_needsTextureCoordinates = false;
    m_projection.reset();
    m_emittingArea = 0;
    CZShape* object = GetObject();
    CZMeshSurface* mesh = GetMesh();
    const CZMaterial* material = m_material ? m_material->GetMaterial() : nullptr;
    if (!mesh || !material) return;
    if (const CZRTTexture* texture = m_material->GetTexture(); texture && texture->IsReady()) {
        // Other shapes may show the same mesh with another projection, so the mesh itself isn't changed.
        const CZTexturePlacement& placement = material->GetPlacement();
        m_projectionKind = placement.GetUVProjection();
        m_projectionAxis = placement.GetProjectionAxis();
        // Sphere mapping counts as textured but needs no coordinates, since the texture's Lookup
        // returns its average colour. Other projections need a CZUVProjection, and kZUVOfMesh
        // needs a mesh that has coordinates; without them, the shape shows its base colour.
        const bool isSphereMapped = m_projectionKind == kZUVSphereMapping;
        if (m_projectionKind != kZUVOfMesh && !isSphereMapped)
            m_projection.emplace(mesh, m_projectionKind, m_projectionAxis);
        m_needsTextureCoordinates = m_projection || (!isSphereMapped && mesh->GetUVMode() != kZUVNone);
        m_isTextured = isSphereMapped || m_needsTextureCoordinates;
    }
    if (m_material->GetEmitterKind() == kZEmitterLight) {
        object->UpdateEmission();
        m_emittingArea = object->GetEmissionArea();
    }
}

bool CZRTShape::Projects(const CZMeshSurface& mesh) const {
    // Like OpenGL, use the coordinates that the mesh keeps for this projection. They stay in place when it is
    // bent.
    return m_projection && (projectsAnew || !mesh.KeepsUVsFor(m_projectionKind, m_projectionAxis));
}

bool CZRTShape::ShowsMeshUVs() const {
    const CZMeshSurface* mesh = GetMesh();
    // If the mesh keeps coordinates for this very projection, they count only if they are its own
    // or a texture projector drives them.
    return mesh && m_needsTextureCoordinates && !Projects(*mesh) &&
           (!m_projection || mesh->HasOwnUVs() || mesh->FindDriver(kZClassTextureProjector, kZNoParam));
}

bool CZRTShape::ShowsOthers() const {
    return m_isTextured || !m_material || m_material->IsTransmissive() ||
           m_material->GetReflectionLevel() > 0;
}

void CZRTShape::GetHitAttributes(const CZRTPixelHit& hit, const CZRTRay* ray, bool derivatives,
                                 CZHitAttributes* attributes) const {
    const CZMeshSurface* mesh = GetMesh();
    // Projects is true only if m_projection has a value, so it can be dereferenced. Derivatives
    // are pointless without coordinates and are only requested together with them.
    mesh->GetHitAttributes(hit, ray, m_needsTextureCoordinates, m_needsTextureCoordinates && derivatives,
                           GetObject()->GetKS(), attributes, Projects(*mesh) ? &*m_projection : nullptr);
    // While this is set, the picture's Lookup ignores the derivatives and takes a bilinear or
    // nearest texel.
    attributes->withoutDifferentials = true;
}

float CZRTShape::GetSurfaceColor(const CZHitAttributes& hit, CZVector3* color) const {
    if (m_material->IsMostlyTransmissive()) return 0;
    const CZVector3& base = m_material->GetBaseColor();
    *color = base;
    if (!m_isTextured) return 1;

    CZVector4 texel;
    bool hasAlpha;
    const int mode = m_material->GetTextureColor(hit, &texel, &hasAlpha);
    const CZVector3 picture(texel.x, texel.y, texel.z);
    const float alpha = hasAlpha ? texel.w : 1;
    // Only blending uses up the alpha. With a base of 0.4, a picture of 0.8 and an alpha of 0.25,
    // multiplying gives 0.32 and replacing 0.8, both with opacity 0.25. Blending gives 0.2 + 0.3 =
    // 0.5 with opacity 1.
    switch (mode) {
        case kZPictureMultiplies:
            *color = ZMultiplyEach(base, picture);
            return alpha;
        case kZPictureReplaces:
            *color = picture;
            return alpha;
        case kZPictureBlends:
            *color = picture * alpha + base * (1 - alpha);
            return 1;
        default:
            return 1;
    }
}

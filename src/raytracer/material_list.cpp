/*
 * Keeps a shared copy for each source and hands out counted references to it. The vectors own the
 * copies while the maps just point to them, so entries must leave the maps before their copies are
 * freed. A copy found under its key is checked against its source and replaced if it no longer
 * fits.
 */
#include "raytracer/material_list.h"

#include "material/image.h"
#include "material/material.h"
#include "material/texture_buffer.h"
#include "raytracer/scene_source.h"

CZImage* ZGetRayTracedImage(const CZMaterial& material) {
    const CZTexturePlacement& placement = material.GetPlacement();
    if (!placement.IsEnabled()) return nullptr;
    if (material.GetKind() == kZMaterialMetal && placement.GetUVProjection() == kZUVSphereMapping)
        return nullptr;
    CZImageMap* map = material.GetImageMap();
    if (!map || map->GetTypeId() != kZClassImage) return nullptr;
    auto* image = static_cast<CZImage*>(map);
    return image->GetRayTraceFlag() ? image : nullptr;
}

CZRefPtr<CZRTMaterial> CZRTMaterialList::FindOrCreateMaterial(CZMaterial* material) {
    if (!material) return nullptr;
    CZRTMaterial*& copy = m_materialCopies[material];
    // Looking up a new key puts a null in the map, which is filled here. A replaced copy stays in
    // m_materials for those that still hold it.
    if (!copy || copy->GetMaterial() != material) {
        m_materials.push_back(ZMakeRef<CZRTMaterial>(material));
        copy = m_materials.back().Get();
    }
    return CZRefPtr<CZRTMaterial>::Share(copy);
}

CZRefPtr<CZRTTexture> CZRTMaterialList::FindOrCreateTexture(CZMaterial* material, const CZImage* image) {
    // An image without pixels is replaced by the colour of the material.
    CZTextureBuffer* pixels = image ? image->GetTextureBuffer() : nullptr;
    // Images that share a buffer share one copy, since the buffer is the key.
    CZRTTexture*& copy = m_textureCopies[pixels ? static_cast<const void*>(pixels) : material];
    if (!copy || !(pixels ? copy->MatchesImage(image) : copy->MatchesMaterial(material))) {
        copy = pixels ? static_cast<CZRTTexture*>(new CZRTImageTexture(pixels))
                      : new CZRTConstantTexture(material);
        m_textures.push_back(CZRefPtr<CZRTTexture>::Adopt(copy));
    }
    return CZRefPtr<CZRTTexture>::Share(copy);
}

// Whether only the list still refers to the copy.
static bool IsSpare(const CZRefCounted& copy) {
    return copy.GetRefCount() == 1;
}

void CZRTMaterialList::ReleaseSpareMaterials() {
    // The map goes first, as its test reads the count through a pointer that would dangle once
    // m_materials has let go of the copy.
    std::erase_if(m_materialCopies, [](const auto& copy) { return IsSpare(*copy.second); });
    std::erase_if(m_materials, [](const CZRefPtr<CZRTMaterial>& material) {
        if (!IsSpare(*material)) return false;
        material->Detach();
        return true;
    });
}

void CZRTMaterialList::ReleaseSpareTextures() {
    std::erase_if(m_textureCopies, [](const auto& copy) { return IsSpare(*copy.second); });
    std::erase_if(m_textures, [&](const CZRefPtr<CZRTTexture>& texture) {
        if (!IsSpare(*texture)) return false;
        texture->ReleaseSource(m_scene);
        return true;
    });
}

void CZRTMaterialList::Clear() {
    m_materialCopies.clear();
    m_textureCopies.clear();
    // Detach is called on copies still in use as well, unlike in ReleaseSpareMaterials.
    for (const auto& material : m_materials) material->Detach();
    m_materials.clear();
    for (const auto& texture : m_textures) texture->ReleaseSource(m_scene);
    m_textures.clear();
}

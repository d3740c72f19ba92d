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
    for (const auto& copy : m_materials)
        if (copy->GetMaterial() == material) return copy;
    m_materials.push_back(ZMakeRef<CZRTMaterial>(material));
    return m_materials.back();
}

CZRefPtr<CZRTTexture> CZRTMaterialList::FindOrCreateTexture(CZMaterial* material, const CZImage* image) {
    if (image) {
        for (const auto& texture : m_textures)
            if (texture->HasSource() && texture->MatchesImage(image)) return texture;
        const CZTextureBuffer* pixels = image->GetTextureBuffer();
        if (CZTextureBuffer* buffer = pixels ? m_scene->FindTextureBuffer(pixels->GetName()) : nullptr) {
            m_textures.push_back(CZRefPtr<CZRTTexture>::Adopt(new CZRTImageTexture(buffer)));
            return m_textures.back();
        }
    }
    // A picture that has no pixels yet shows the colour of the material.
    for (const auto& texture : m_textures)
        if (texture->HasSource() && texture->MatchesMaterial(material)) return texture;
    m_textures.push_back(CZRefPtr<CZRTTexture>::Adopt(new CZRTConstantTexture(material)));
    return m_textures.back();
}

void CZRTMaterialList::ReleaseSpareMaterials() {
    std::erase_if(m_materials, [](const CZRefPtr<CZRTMaterial>& material) {
        if (material->GetRefCount() > 1) return false;
        material->Detach();
        return true;
    });
}

void CZRTMaterialList::ReleaseSpareTextures() {
    std::erase_if(m_textures, [&](const CZRefPtr<CZRTTexture>& texture) {
        if (texture->GetRefCount() > 1) return false;
        texture->ReleaseSource(m_scene);
        return true;
    });
}

void CZRTMaterialList::Clear() {
    for (const auto& material : m_materials) material->Detach();
    m_materials.clear();
    for (const auto& texture : m_textures) texture->ReleaseSource(m_scene);
    m_textures.clear();
}

// The copies of materials and textures that the shapes of a render share.
//
// The list holds one reference to each copy. A copy without other references is spare, and is dropped by the
// Release functions.
#pragma once

#include <unordered_map>
#include <vector>

#include "core/ref_counted.h"
#include "raytracer/rt_material.h"
#include "raytracer/rt_texture.h"

class CZImage;
class CZMaterial;
class IZRTSceneSource;

class CZRTMaterialList {
public:
    explicit CZRTMaterialList(IZRTSceneSource* scene = nullptr) : m_scene(scene) {}
    ~CZRTMaterialList() { Clear(); }
    CZRTMaterialList(const CZRTMaterialList&) = delete;
    CZRTMaterialList& operator=(const CZRTMaterialList&) = delete;

    void SetScene(IZRTSceneSource* scene) { m_scene = scene; }

    // Find the shared copy, or create it. A texture shows the image or, if that is null or has no buffer, the
    // colour of the material.
    CZRefPtr<CZRTMaterial> FindOrCreateMaterial(CZMaterial* material);
    CZRefPtr<CZRTTexture> FindOrCreateTexture(CZMaterial* material, const CZImage* image);

    const std::vector<CZRefPtr<CZRTMaterial>>& GetMaterials() const { return m_materials; }
    const std::vector<CZRefPtr<CZRTTexture>>& GetTextures() const { return m_textures; }

    void ReleaseSpareMaterials();
    void ReleaseSpareTextures();
    void Clear();

private:
    IZRTSceneSource* m_scene;
    std::vector<CZRefPtr<CZRTMaterial>> m_materials;
    std::vector<CZRefPtr<CZRTTexture>> m_textures;
    // The copies by their source: a material, or the pixels of a picture.
    std::unordered_map<const CZMaterial*, CZRTMaterial*> m_materialCopies;
    std::unordered_map<const void*, CZRTTexture*> m_textureCopies;
};

// The picture that the ray tracer shows on a material; null when there is none.
CZImage* ZGetRayTracedImage(const CZMaterial& material);

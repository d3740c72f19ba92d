/*
 * Gives the colour at a hit, either from the material's diffuse colour or from a mip map of its
 * picture. For a picture, Prepare builds the mip map and the average colour, and Lookup only reads
 * them, so Prepare must not run during lookups. The average stands in wherever no place in the
 * picture can be used.
 */
#include "raytracer/rt_texture.h"

#include <cmath>

#include "core/hit_differentials.h"
#include "material/image.h"
#include "material/material.h"
#include "material/texture_buffer.h"
#include "raytracer/mip_map.h"
#include "raytracer/scene_source.h"

// ---- Single colour

CZRTConstantTexture::CZRTConstantTexture(CZMaterial* material) : m_material(material) {}

bool CZRTConstantTexture::MatchesMaterial(const CZMaterial* material) const {
    return material && m_material.GetEntity() == material;
}

bool CZRTConstantTexture::Lookup(const CZHitAttributes& hit, const CZTexturePlacement& placement,
                                 CZVector4* color) const {
    const auto* material = static_cast<const CZMaterial*>(m_material.GetEntity());
    // If the material was deleted, the caller's colour stays unchanged.
    if (!material) return false;
    const CZColor& diffuse = material->GetDiffuse();
    *color = {diffuse.r, diffuse.g, diffuse.b, diffuse.a};
    return material->GetTransmission() >= 0.01f;
}

// ---- Picture

CZRTImageTexture::CZRTImageTexture(CZTextureBuffer* buffer) : m_buffer(buffer) {
    // ReleaseSource gives this reference back through the scene. The destructor doesn't, so
    // ReleaseSource has to come before the last reference to the texture goes.
    buffer->AddRef();
}

CZRTImageTexture::~CZRTImageTexture() = default;

void CZRTImageTexture::ReleaseSource(IZRTSceneSource* scene) {
    if (m_buffer) scene->ReleaseTextureBuffer(m_buffer);
    // A second call then finds no buffer and releases nothing.
    m_buffer = nullptr;
    m_mipMap.reset();
}

bool CZRTImageTexture::MatchesImage(const CZImage* image) const {
    return m_buffer && image && image->GetTextureBuffer() == m_buffer;
}

bool CZRTImageTexture::IsReady() const {
    return m_buffer && m_buffer->GetPixels();
}

void CZRTImageTexture::Prepare() {
    // The picture may have new pixels.
    if (!IsReady() || (m_mipMap && m_mipMap->IsMadeFrom(*m_buffer))) return;
    m_mipMap = std::make_unique<CZRTMipMap>(*m_buffer);
    const CZColor& average = m_buffer->GetAverageColor();
    // Converts to linear light, so 0.5 becomes about 0.22. Alpha is a share, not a brightness, and
    // stays as it is.
    m_averageColor = {std::pow(average.r, 2.2f), std::pow(average.g, 2.2f), std::pow(average.b, 2.2f),
                      average.a};
}

bool CZRTImageTexture::Lookup(const CZHitAttributes& hit, const CZTexturePlacement& placement,
                              CZVector4* color) const {
    *color = m_averageColor;
    if (!m_mipMap) return false;
    // A mip map implies a buffer, as ReleaseSource drops both together.
    const bool hasAlpha = ZPixelTypeHasAlpha(m_buffer->GetType());
    if (placement.GetUVProjection() == kZUVSphereMapping) return hasAlpha;

    // If the coordinates aren't numbers, return the average colour.
    const CZRTTextureWrap wrap{placement.IsTiledHorizontally(), placement.IsTiledVertically()};
    CZVector2 place, alongX, alongY;
    placement.MapTexCoord(hit, &place, &alongX, &alongY);
    if (!hit.withoutDifferentials)
        m_mipMap->LookupElliptical(place, alongX, alongY, wrap, color);
    else if (placement.IsSmooth())
        m_mipMap->LookupBilinear(place, wrap, color);
    else
        m_mipMap->LookupNearest(place, wrap, color);
    return hasAlpha;
}

// How a material sets a graph port up for the next primitives.
#include <algorithm>

#include "core/matrix4.h"
#include "entity/camera_options.h"
#include "entity/universe_mgr.h"
#include "image/image_buffer.h"
#include "material/image.h"
#include "material/material.h"
#include "material/toon_ramp.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/light_source_info.h"

namespace {

// These values index kUnitKeys and are passed to BindTextureUnit, so a new unit needs an entry in
// both places, before kUnitCount.
enum TextureUnit { kPictureUnit = 0, kSphereMapUnit = 1, kEnvironmentUnit = 2, kUnitCount = 3 };
constexpr int kUnitKeys[kUnitCount] = {kZTextureColor, kZTextureSphereMap, kZTextureCubeMap};

bool HasUnit(int unit) {
    return unit >= 0 && unit < kUnitCount;
}

// Out-of-range input is limited: a transparency of 0.25 gives alpha 0.75, and 1.5 gives 0 instead
// of -0.5.
float GetAlpha(float transparency) {
    return std::clamp(1 - transparency, 0.0f, 1.0f);
}

}  // namespace

// ---- Colours

void CZMaterial::SetupGL(IZGraphPort3D* port, float transparency) {
    // The alpha comes from the argument, and the alphas stored in the material's diffuse and
    // active colours are overridden. The plain colour is set with or without lighting, the full
    // material only with it.
    const float alpha = GetAlpha(transparency);
    if (port->IsLighting()) {
        CZColor diffuse = m_diffuse;
        diffuse.a = alpha;
        port->SetMaterial(m_ambient, diffuse, m_specular, m_emissive, m_shininess);
    }
    CZColor color = GetActiveColor();
    color.a = alpha;
    port->SetColor(color);
}

// Estimates the one colour that stands for the material and its picture together, following the
// same texture modes that drawing uses. Without an enabled picture it is the active colour with
// the requested alpha.
CZColor CZMaterial::GetEffectiveColor(bool loadImage, float transparency) const {
    CZColor color = GetActiveColor();
    color.a = GetAlpha(transparency);
    if (!m_imageMap || !m_placement.IsEnabled()) return color;

    // The picture contributes its average colour.
    CZColor picture(1, 1, 1, 1);
    // The picture colour starts out as opaque white, which changes nothing when multiplied, in
    // case GetColor has no colour to give.
    m_imageMap->GetColor(loadImage, &picture);
    switch (m_placement.GetTextureMode()) {
        case kZPictureMultiplies:
            color.Multiply(picture);
            break;
        case kZPictureReplaces:
            // Only an RGBA picture brings its own alpha; for other pixel types the material's
            // alpha stays in force.
            color = {picture.r, picture.g, picture.b,
                     m_imageMap->GetPixelType() == kZPixelRGBA ? picture.a : color.a};
            break;
        case kZPictureBlends:
            // A weighted mean by the picture's alpha: red 0.8 under a picture with red 0.2 and
            // alpha 0.25 becomes 0.8 * 0.75 + 0.2 * 0.25 = 0.65.
            color.ScaleRGB(1 - picture.a);
            color.AddScaledRGB(picture.a, picture);
            break;
    }
    return color;
}

// Combines the material's transparency with one alpha of the picture. When multiplying, the
// opacities multiply: transparency 0.5 and alpha 0.5 give 1 - 0.5 * 0.5 = 0.75. When replacing,
// the material's value is ignored, and in the other modes the picture's alpha is.
float CZMaterial::GetPictureTransparency(float transparency, float alpha) const {
    if (m_placement.GetTextureMode() == kZPictureMultiplies) return 1 - alpha * (1 - transparency);
    return m_placement.GetTextureMode() == kZPictureReplaces ? 1 - alpha : transparency;
}

// This does not load the picture, so until its pixels are there the material's own transparency
// alone decides.
bool CZMaterial::HasTransparentPicture() const {
    return m_imageMap && m_placement.IsEnabled() && m_imageMap->HasPixels() &&
           ZPixelTypeHasAlpha(m_imageMap->GetPixelType());
}

// Transparency falls as alpha rises, so the picture's smallest alpha yields the maximum here and
// its largest alpha the minimum below.
float CZMaterial::GetMaxTransparency(float transparency) const {
    return HasTransparentPicture() ? GetPictureTransparency(transparency, m_imageMap->GetMinAlpha())
                                   : transparency;
}

float CZMaterial::GetMinTransparency(float transparency) const {
    return HasTransparentPicture() ? GetPictureTransparency(transparency, m_imageMap->GetMaxAlpha())
                                   : transparency;
}

// ---- Textures

bool CZMaterial::HasTextureUnit(int unit, const CZCameraOptions& options) const {
    // The picture and sphere map units share m_imageMap; the projection decides which of them has
    // it, so at most one of the two is present.
    const bool isSphereMapped = m_placement.GetUVProjection() == kZUVSphereMapping;
    switch (unit) {
        case kPictureUnit:
            return m_imageMap && !isSphereMapped;
        case kSphereMapUnit:
            return m_imageMap && isSphereMapped;
        case kEnvironmentUnit:
            // The environment image belongs to the default material of the camera options, not to
            // the material being drawn.
            return options.defaultMaterial && options.defaultMaterial->m_environmentMapOn &&
                   options.defaultMaterial->m_environmentImage;
    }
    return false;
}

bool CZMaterial::IsTextureUnitReady(int unit, const CZCameraOptions& options) const {
    // For the environment this looks only at the surface, which must reflect and have a roughness
    // below 0.5. Whether there is an image is up to HasTextureUnit, so callers need both answers.
    if (unit == kEnvironmentUnit) return m_reflectionLevel > 0 && m_roughness < 0.5f;
    return HasTextureUnit(unit, options);
}

// Binds the textures for the next primitives and unbinds the units that are not used.
void CZMaterial::SetupGLTextures(const CZCameraOptions& options, IZGraphPort3D* port) {
    // Picking draws plain colours.
    const auto isUsed = [&](int unit) {
        return options.passIndex == 0 && HasTextureUnit(unit, options) && IsTextureUnitReady(unit, options);
    };
    const auto setUp = [&](int unit) {
        // Binding is tried only for units in use. A unit that is unused or fails to bind is
        // unbound, or the texture of an earlier primitive would show on this one.
        const bool isBound = isUsed(unit) && BindTextureUnit(unit, options, port);
        if (!isBound) port->UnbindTexture(kUnitKeys[unit]);
        return isBound;
    };
    setUp(kPictureUnit);
    // An environment reflection takes the place of a sphere map.
    if (setUp(kEnvironmentUnit))
        port->UnbindTexture(kZTextureSphereMap);
    else
        setUp(kSphereMapUnit);
}

bool CZMaterial::BindTextureUnit(int unit, const CZCameraOptions& options, IZGraphPort3D* port) {
    // An index outside the table is refused here, before it can reach kUnitKeys.
    if (!HasUnit(unit)) return false;
    return unit == kEnvironmentUnit ? BindEnvironmentTexture(options, port)
                                    : BindImageTexture(kUnitKeys[unit], port);
}

void CZMaterial::DisableTextureUnit(int unit, const CZCameraOptions& options, IZGraphPort3D* port) {
    if (HasUnit(unit)) port->UnbindTexture(kUnitKeys[unit]);
}

// Loads the picture on demand and binds it under the key; false means that the caller has no
// texture to draw with.
bool CZMaterial::BindImageTexture(int key, IZGraphPort3D* port) {
    if (!m_imageMap) return false;
    m_imageMap->EnsureLoaded();
    if (!m_imageMap->HasPixels()) {
        port->UnbindTexture(key);
        return false;
    }
    // Pictures that change from frame to frame get no mipmaps.
    const bool mipMapped = m_imageMap->IsKindOf(kZClassImage) && m_placement.IsMipMapped();
    // The placement is applied only after a successful bind, with the same mipmap choice that the
    // texture was bound with.
    if (!m_imageMap->BindTexture(key, port, mipMapped)) return false;
    m_placement.Apply(port, mipMapped);
    return true;
}

// Each failure returns before the blend colour or the texture matrix is touched, so
// SetupGLTextures can fall back to the sphere map.
bool CZMaterial::BindEnvironmentTexture(const CZCameraOptions& options, IZGraphPort3D* port) {
    CZImage* image = options.defaultMaterial ? options.defaultMaterial->m_environmentImage : nullptr;
    if (!image) return false;
    constexpr bool kMipMapped = true;
    image->EnsureLoaded();
    if (!image->HasPixels() || !image->EnsureCubeMapTexture(port, kMipMapped)) return false;
    if (!image->BindTexture(kZTextureCubeMap, port, kMipMapped)) return false;

    // The share of the surface's own colour, which is smaller for glossier surfaces.
    const float kept = 1 - GetGlossFactor() * (m_doubleLayer ? m_topWeight : 1);
    // With a gloss factor of 0.6 and a top weight of 0.5 on a double layer, the surface keeps 1 -
    // 0.6 * 0.5 = 0.7; on a single layer it keeps 0.4.
    CZColor share(kept, kept, kept, kept);
    share.Clamp();
    port->SetTextureEnvColor(share);
    port->SetTextureFilterLinear(kMipMapped);

    // Reflection vectors are in camera space: turn them back into world space.
    port->MatrixModeTexture();
    port->LoadIdentity();
    if (const CZCamera* camera = GetFramework()->GetRenderingCamera()) {
        CZMatrix4 toWorld;
        const CZMatrix4& toCamera = camera->GetKS()->GetInverseMatrix();
        // Transposes the 3 x 3 part, so e[1] takes e[4]. The transpose of a pure rotation is its
        // inverse, and the camera's position is left out because reflection vectors are
        // directions.
        for (int column = 0; column < 3; ++column)
            for (int row = 0; row < 3; ++row) toWorld.e[4 * column + row] = toCamera.e[4 * row + column];
        port->MultMatrix(toWorld);
    }
    // Go back to the model view matrix, or the caller's next matrix calls would change the texture
    // matrix.
    port->MatrixModeModelView();
    return true;
}

// ---- The toon ramp

void CZMaterial::UpdateRenderCache(const CZCameraOptions& options) {
    // The ramp is created on first use and kept; later calls only give it new colours.
    if (!m_toonRamp) m_toonRamp = std::make_unique<CZToonRamp>(GetFramework());
    m_toonRamp->SetColors(ZGetToonColors(*this, options));
}

// Fails until UpdateRenderCache has created the ramp, so that call has to come first.
bool CZMaterial::BindRenderCache(IZGraphPort3D* port) {
    return m_toonRamp && m_toonRamp->Bind(port);
}

void CZMaterial::UnbindRenderCache(IZGraphPort3D* port) {
    // The picture unit uses the same key, so without a ramp the key is left alone.
    if (m_toonRamp) port->UnbindTexture(kZTextureColor);
}

void CZMaterial::GetRenderCacheParams(float* shadowBoundary, float* highlightBoundary) const {
    *shadowBoundary = m_toonRamp ? m_toonRamp->GetShadowBoundary() : 0;
    *highlightBoundary = m_toonRamp ? m_toonRamp->GetHighlightBoundary() : 0;
}

void CZMaterial::ReleaseRenderCacheHardwareTexture() {
    // The ramp object itself stays, so its boundaries can still be asked for.
    if (m_toonRamp) m_toonRamp->ReleaseHardwareTexture();
}

void CZMaterial::ReleaseRenderCacheSoftwareTexture() {
    if (m_toonRamp) m_toonRamp->ReleaseSoftwareTexture();
}

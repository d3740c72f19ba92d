// Textures: making them, binding them to the texture units by key, and how the fixed pipeline mixes them.
#include <algorithm>
#include <bit>

#include "core/aligned_block.h"
#include "core/status.h"
#include "image/image_buffer.h"
#include "image/image_resampling.h"
#include "render_gl/gl_codes.h"
#include "render_gl/gl_entry_points.h"
#include "render_gl/graph_port_ogl.h"
#include "render_gl/texture_params.h"

namespace {

// The bits of a key that tell the kind of texture target.
constexpr int kPlainTarget = 0x1000000;
constexpr int kSphereTarget = 0x2000000;
constexpr int kCubeTarget = 0x4000000;

// A unit's environment mode once the combiner mixes reflections in.
constexpr int kCombineMode = 100;

// Sixteen pattern bits of eight texels each. As a power of two it isn't rounded by
// FindTextureSize, which matters because UpdateTexture writes nothing when that would change the
// size.
constexpr int kStippleSize = 128;
constexpr int kMinImageTextureSize = 128;

// A key needs exactly one bit set in each of three fields: bits 0 and 1, bits 20 and 21, and the
// target bits 24 to 26. So 0x1100001 passes, while 0x1100003 has two low bits and fails. Key 0
// fails too, which leaves 0 free to mark a unit without a texture.
bool IsValidKey(int key) {
    return std::has_single_bit(unsigned(key) & 0x3u) && std::has_single_bit(unsigned(key) >> 20 & 0x3u) &&
           std::has_single_bit(unsigned(key) >> 24 & 0x7u);
}

// Sphere maps are ordinary 2D textures to OpenGL; only their generated coordinates differ.
GLenum GetTarget(int key) {
    return key & kCubeTarget ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D;
}

// Works on the active unit. Plain textures use the coordinates of the vertices, so nothing is
// generated for them. Cube maps are looked up by a direction and need R besides S and T.
void SwitchGenerated(int key, bool on) {
    auto apply = [on](GLenum glSwitch) { on ? glEnable(glSwitch) : glDisable(glSwitch); };
    if (key & kPlainTarget) return;
    apply(GL_TEXTURE_GEN_S);
    apply(GL_TEXTURE_GEN_T);
    if (key & kCubeTarget) apply(GL_TEXTURE_GEN_R);
}

}  // namespace

// ---- Units and keys

int CZGraphPort_OGL::ActivateUnit(int unit) {
    // This test comes first so that unit 0 still works where OpenGL has no glActiveTexture: the
    // unit that is already active needs no call.
    if (unit == m_activeUnit) return kZNothingToDo;
    if (unit >= m_textureUnitCount || !m_gl->activeTexture) return kZFailed;
    m_gl->activeTexture(GLenum(GL_TEXTURE0 + unit));
    m_activeUnit = unit;
    return kZDone;
}

// Puts a texture into the unit that its key calls for and keeps the cache of units in step with
// OpenGL. An id of -1 empties the unit instead. It doesn't enable the target for the fixed
// pipeline, so uploads can use it alone; BindTexture adds that step for drawing.
int CZGraphPort_OGL::BindUnderKey(int key, int id) {
    if (!IsValidKey(key)) return kZBadArguments;
    if (key & kCubeTarget && !(HasCapability(kZPortMultitexture) && HasCapability(kZPortCubeMaps)))
        return kZFailed;

    // The environment gets the unit after the plain texture's, if there is one.
    int unit = !(key & kPlainTarget) && m_textureUnits[0].key & kPlainTarget ? 1 : 0;
    if (unit >= m_textureUnitCount) return kZFailed;
    // A key is held by one unit at most, or GetTextureUnit would find only the first. The unit for
    // an environment changes when a plain texture comes or goes, so the key may still sit in its
    // former unit.
    for (int other = 0; other < m_textureUnitCount; other++) {
        if (other != unit && m_textureUnits[other].key == key) ReleaseUnit(other);
    }
    // ReleaseUnit leaves its own unit active, so the wanted one is activated only after the loop.
    if (ZFailed(ActivateUnit(unit))) return kZFailed;

    TextureUnit& held = m_textureUnits[unit];
    // Another key may mean another target, so the old texture must be disabled and unbound under
    // its own key first. With the same key and a new id, the glBindTexture below simply replaces
    // it.
    if (held.key && (held.key != key || id == -1)) ReleaseUnit(unit);
    // After deletions, perhaps by another port, the id may be that of a new texture, which isn't bound yet.
    if (held.id != id || held.deletions != m_textureParams->deletions) {
        glBindTexture(GetTarget(key), id == -1 ? 0 : GLuint(id));
        held.deletions = m_textureParams->deletions;
    }
    held.id = id;
    held.key = id == -1 ? 0 : key;
    return kZDone;
}

// Leaves a unit without a texture, and active.
void CZGraphPort_OGL::ReleaseUnit(int unit) {
    // The environment calls and glBindTexture act on the active unit, so it must be this one. The
    // key is cleared last, because it tells which target to disable and unbind.
    if (ZFailed(ActivateUnit(unit))) return;
    TextureUnit& held = m_textureUnits[unit];
    DisableTarget(held.key);
    glBindTexture(GetTarget(held.key), 0);
    held.key = 0;
    held.id = -1;
}

// Releasing the others first also decides the unit: with a plain texture in unit 0, BindUnderKey
// alone would put an environment into unit 1, but here unit 0 is empty by then and gets it.
int CZGraphPort_OGL::BindExclusively(int key, int id) {
    for (int unit = 0; unit < m_textureUnitCount; unit++) {
        if (m_textureUnits[unit].key && m_textureUnits[unit].key != key) ReleaseUnit(unit);
    }
    return BindUnderKey(key, id);
}

int CZGraphPort_OGL::BindTexture(int key, int id) {
    int status = BindUnderKey(key, id);
    if (!ZFailed(status) && id != -1) EnableTarget(key);
    return status;
}

void CZGraphPort_OGL::UnbindTexture(int key) {
    int unit = GetTextureUnit(key);
    // An unbound key gives -1 and releases nothing. Unit 0 becomes active in either case, so later
    // calls that work on the active unit start from there.
    if (unit >= 0) ReleaseUnit(unit);
    ActivateUnit(0);
}

void CZGraphPort_OGL::UnbindAllTextures() {
    for (int unit = 0; unit < m_textureUnitCount; unit++) {
        if (m_textureUnits[unit].key) ReleaseUnit(unit);
    }
    ActivateUnit(0);
}

bool CZGraphPort_OGL::IsTextureBound(int key) const {
    return GetTextureUnit(key) >= 0;
}

int CZGraphPort_OGL::CountBoundTextures() const {
    return int(std::count_if(m_textureUnits.begin(), m_textureUnits.end(),
                             [](const TextureUnit& unit) { return unit.key != 0; }));
}

int CZGraphPort_OGL::GetTextureUnit(int key) const {
    for (int unit = 0; unit < int(m_textureUnits.size()); unit++) {
        // Key 0 must not match, since empty units hold it.
        if (key && m_textureUnits[unit].key == key) return unit;
    }
    return -1;
}

// ---- The fixed pipeline's environment of the active unit

void CZGraphPort_OGL::EnableTarget(int key) {
    // GLSL programs sample textures without enabled targets or generated coordinates. In the fixed
    // pipeline this relies on BindUnderKey having just made the texture's unit active.
    if (m_usesShaders) return;
    glEnable(GetTarget(key));
    if (key & kPlainTarget) return;
    int mode = key & kCubeTarget ? GL_REFLECTION_MAP : GL_SPHERE_MAP;
    glTexGeni(GL_S, GL_TEXTURE_GEN_MODE, mode);
    glTexGeni(GL_T, GL_TEXTURE_GEN_MODE, mode);
    if (key & kCubeTarget) glTexGeni(GL_R, GL_TEXTURE_GEN_MODE, mode);
    SwitchGenerated(key, true);
    if (key & kCubeTarget) SetReflectionCombiner();
}

void CZGraphPort_OGL::DisableTarget(int key) {
    if (m_usesShaders) return;
    // Undoes what EnableTarget and drawing may have left in the active unit, so that the next
    // texture there starts with modulation and no generated coordinates.
    SetTextureEnvColor({0, 0, 0, 1});
    SetTextureEnvMode(kZEnvModulate);
    glDisable(GetTarget(key));
    SwitchGenerated(key, false);
}

// Blends the environment over the result of the previous unit, with the strength of the environment colour.
void CZGraphPort_OGL::SetReflectionCombiner() {
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_COMBINE);
    // Interpolation gives source 0 * source 2 + source 1 * (1 - source 2) per channel. With 0.25
    // as the constant, a channel is a quarter of the previous result and three quarters of the
    // texture.
    glTexEnvi(GL_TEXTURE_ENV, GL_COMBINE_RGB, GL_INTERPOLATE);
    glTexEnvi(GL_TEXTURE_ENV, GL_SOURCE0_RGB, m_activeUnit ? GL_PREVIOUS : GL_PRIMARY_COLOR);
    glTexEnvi(GL_TEXTURE_ENV, GL_SOURCE1_RGB, GL_TEXTURE);
    glTexEnvi(GL_TEXTURE_ENV, GL_SOURCE2_RGB, GL_CONSTANT);
    for (GLenum operand : {GL_OPERAND0_RGB, GL_OPERAND1_RGB, GL_OPERAND2_RGB}) {
        glTexEnvi(GL_TEXTURE_ENV, operand, GL_SRC_COLOR);
    }
    // The mode was set without SetTextureEnvMode, so the cache must be told. Otherwise it could
    // still say kZEnvModulate, and DisableTarget's reset would be skipped as no change.
    m_textureUnits[m_activeUnit].envMode = kCombineMode;
}

void CZGraphPort_OGL::SetTextureEnvMode(int mode) {
    int glMode = ZGLTextureEnvMode(mode);
    if (m_usesShaders || glMode == -1 || m_textureUnits[m_activeUnit].envMode == mode) return;
    m_textureUnits[m_activeUnit].envMode = mode;
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, glMode);
}

void CZGraphPort_OGL::SetTextureEnvColor(const CZColor& color) {
    if (!m_usesShaders) glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, &color.r);
}

// ---- Wrap and filters of the bound texture

// The cached values of the 2D texture on the active unit; null when none is bound.
CZTextureParams::Values* CZGraphPort_OGL::GetBoundParams() {
    const TextureUnit& unit = m_textureUnits[m_activeUnit];
    // Wrap and filter setters do nothing for cube maps, as this gives null for them;
    // CreateCubeTexture sets those values itself. The values belong to the texture id and not to
    // the unit, so they hold when the texture moves.
    return unit.key && !(unit.key & kCubeTarget) ? &m_textureParams->byId[unit.id] : nullptr;
}

void CZGraphPort_OGL::SetTextureWrap(bool repeatS, bool repeatT) {
    CZTextureParams::Values* params = GetBoundParams();
    if (!params) return;
    int clamp = HasCapability(kZPortEdgeClamp) ? GL_CLAMP_TO_EDGE : GL_CLAMP;
    auto set = [](int* cached, int value, GLenum name) {
        // The assignment inside the call updates the cache. A direct glTexParameteri elsewhere for
        // the same value would leave the cache stale, and later changes might be skipped.
        if (*cached != value) glTexParameteri(GL_TEXTURE_2D, name, *cached = value);
    };
    set(&params->wrapS, repeatS ? GL_REPEAT : clamp, GL_TEXTURE_WRAP_S);
    set(&params->wrapT, repeatT ? GL_REPEAT : clamp, GL_TEXTURE_WRAP_T);
}

void CZGraphPort_OGL::SetTextureFilterLinear(bool mipmap) {
    SetTextureFilter(mipmap ? GL_LINEAR_MIPMAP_LINEAR : GL_LINEAR, GL_LINEAR);
    CZTextureParams::Values* params = GetBoundParams();
    // Anisotropy is raised only along with mipmaps, and once raised it stays with the texture,
    // even if a later filter uses no smaller levels.
    if (!params || !mipmap || !HasCapability(kZPortAnisotropy) || params->anisotropy == m_maxAnisotropy)
        return;
    params->anisotropy = m_maxAnisotropy;
    glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_MAX_ANISOTROPY_EXT, m_maxAnisotropy);
}

void CZGraphPort_OGL::SetTextureFilterNearest(bool mipmap) {
    SetTextureFilter(mipmap ? GL_NEAREST_MIPMAP_NEAREST : GL_NEAREST, GL_NEAREST);
}

void CZGraphPort_OGL::SetTextureFilter(int minFilter, int magFilter) {
    int hint = magFilter == GL_LINEAR ? GL_DONT_CARE : GL_NICEST;
    // The hint belongs to the context and not to a texture, so it is cached in the port and set
    // even when no texture is bound.
    if (m_perspectiveHint != hint) glHint(GL_PERSPECTIVE_CORRECTION_HINT, GLenum(m_perspectiveHint = hint));
    CZTextureParams::Values* params = GetBoundParams();
    if (!params) return;
    if (params->magFilter != magFilter) {
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, params->magFilter = magFilter);
    }
    if (params->minFilter != minFilter) {
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, params->minFilter = minFilter);
    }
}

void CZGraphPort_OGL::SetTextureBorderColor(const CZColor& color) {
    CZTextureParams::Values* params = m_usesShaders ? nullptr : GetBoundParams();
    if (!params || params->border.Equals(color)) return;
    params->border = color;
    glTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, &color.r);
}

// ---- Making textures

// Textures are unbound once they are filled. One left in unit 0 would move the next environment to unit 1.

// Finds the size, of powers of two, that OpenGL accepts for a picture.
int CZGraphPort_OGL::FindTextureSize(int* width, int* height, int pixelType, bool cube) {
    if (*width < 1 || *height < 1 || (cube && !HasCapability(kZPortCubeMaps))) return kZFailed;
    // Rounds up to a power of two, then cuts at the limit: 640 x 480 becomes 1024 x 512.
    auto round = [this](int size) {
        return std::min(int(std::bit_ceil(unsigned(size))), std::max(m_maxTextureSize, 1));
    };
    int w = round(*width), h = round(*height);
    GLenum target = cube ? GL_PROXY_TEXTURE_CUBE_MAP : GL_PROXY_TEXTURE_2D;
    // Halves the longer side first and then takes turns, to keep the proportions close: if 1024 x
    // 512 is refused, 512 x 512 and 512 x 256 follow. Cube faces must stay square, so both sides
    // shrink together. The caller's size is untouched unless a size is accepted.
    for (bool halveWidth = w > h; w > 0 && h > 0; halveWidth = !halveWidth) {
        GLint accepted = 0;
        // A proxy target allocates nothing. OpenGL reports a width of 0 for a size that it can't
        // take.
        glTexImage2D(target, 0, ZGLBaseFormat(pixelType), w, h, 0, GLenum(ZGLPixelFormat(pixelType)),
                     GL_UNSIGNED_BYTE, nullptr);
        glGetTexLevelParameteriv(target, 0, GL_TEXTURE_WIDTH, &accepted);
        if (accepted) {
            *width = w;
            *height = h;
            return kZDone;
        }
        if (cube || halveWidth) w /= 2;
        if (cube || !halveWidth) h /= 2;
    }
    return kZFailed;
}

int CZGraphPort_OGL::UploadImage(unsigned target, int pixelType, int width, int height, const uint8_t* pixels,
                                 bool buildMipmaps, bool keepSize) {
    CZBufferPtr rescaled;
    // Replaces the picture and its size for the code that follows, so each call starts from the
    // last result. Null pixels can't be resampled and give a failure.
    auto rescale = [&](int newWidth, int newHeight) {
        CZBufferPtr result;
        int status = pixels ? ZResampleBSpline(pixelType, width, height, pixels, newWidth, newHeight, &result)
                            : kZFailed;
        if (ZFailed(status)) return status;
        // The source may be the previous buffer itself, so that buffer is let go only now, after
        // the resampling has read it.
        rescaled = std::move(result);
        pixels = rescaled.get();
        width = newWidth;
        height = newHeight;
        return status;
    };

    // The picture itself, in a size that OpenGL accepts.
    int status = kZDone;
    if (!keepSize || std::max(width, height) > m_maxTextureSize) {
        int newWidth = width, newHeight = height;
        status = FindTextureSize(&newWidth, &newHeight, pixelType, target != GL_TEXTURE_2D);
        if (!ZFailed(status) && (newWidth != width || newHeight != height)) {
            int resampled = rescale(newWidth, newHeight);
            if (ZFailed(resampled)) return resampled;
        }
    }
    int level = 0;
    auto upload = [&] {
        glTexImage2D(target, level, ZGLBaseFormat(pixelType), width, height, 0,
                     GLenum(ZGLPixelFormat(pixelType)), GL_UNSIGNED_BYTE, pixels);
    };
    upload();

    // Create the smaller levels, each from the last. Tell OpenGL how many there are; otherwise it waits for
    // more, and draws nothing.
    if (buildMipmaps) {
        // Stops once the shorter side is 1: 256 x 64 gets levels of 128 x 32 down to 4 x 1, so the
        // last level is 6. A failed rescale also ends the chain, and the levels made so far remain
        // usable.
        while (width > 1 && height > 1 && !ZFailed(rescale(width / 2, height / 2))) {
            level++;
            upload();
        }
        // Parameters belong to the whole cube map, while the target here may be one of its faces.
        glTexParameteri(target == GL_TEXTURE_2D ? GL_TEXTURE_2D : GL_TEXTURE_CUBE_MAP, GL_TEXTURE_MAX_LEVEL,
                        level);
    }
    return status;
}

// Makes an empty texture and binds it; -1 on failure.
int CZGraphPort_OGL::NewTexture(int key) {
    GLuint id = 0;
    glGenTextures(1, &id);
    if (!id) return -1;
    // OpenGL may give out the id of a deleted texture again, so the cache starts afresh.
    m_textureParams->byId[int(id)] = {};
    if (!ZFailed(BindUnderKey(key, int(id)))) return int(id);
    DeleteTexture(int(id));
    return -1;
}

int CZGraphPort_OGL::CreateTexture(int width, int height, const uint8_t* pixels, int pixelType,
                                   int bytesPerPixel, bool mipmap, bool keepSize) {
    int id = NewTexture(kZTextureColor);
    if (id == -1) return -1;
    bool canGenerate = m_gl->generateMipmap != nullptr;
    // With mipmaps the size always goes through FindTextureSize, even if the caller wants to keep
    // it. Smaller levels are made here only if OpenGL can't generate them.
    if (ZFailed(UploadImage(GL_TEXTURE_2D, pixelType, width, height, pixels, mipmap && !canGenerate,
                            keepSize && !mipmap))) {
        DeleteTexture(id);
        return -1;
    }
    // Works on the bound texture, so it must come before the unbinding.
    if (mipmap && canGenerate) m_gl->generateMipmap(GL_TEXTURE_2D);
    UnbindTexture(kZTextureColor);
    return id;
}

int CZGraphPort_OGL::CreateTextureBGR(int width, int height, const uint8_t* pixels) {
    int id = NewTexture(kZTextureColor);
    if (id == -1) return -1;
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, width, height, 0, GL_BGR, GL_UNSIGNED_BYTE, pixels);
    UnbindTexture(kZTextureColor);
    return id;
}

int CZGraphPort_OGL::CreateCubeTexture(int size, const uint8_t* pixels, int pixelType, int bytesPerPixel,
                                       bool mipmap, bool keepSize) {
    int id = NewTexture(kZTextureCubeMap);
    if (id == -1) return -1;
    bool canGenerate = m_gl->generateMipmap != nullptr;
    // The faces are filled backwards: the first picture in memory goes to negative Z, the last to
    // positive X. For 64 x 64 pixels of 4 bytes, each face takes 16384 bytes and positive X starts
    // at 81920.
    for (int face = 5; face >= 0; face--) {
        if (ZFailed(UploadImage(GLenum(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face), pixelType, size, size, pixels,
                                mipmap && !canGenerate, keepSize && !mipmap))) {
            DeleteTexture(id);
            return -1;
        }
        if (pixels) pixels += size_t(size) * size * bytesPerPixel;
    }
    // Waits until all six faces are filled, since OpenGL generates levels only for a complete cube
    // map.
    if (mipmap && canGenerate) m_gl->generateMipmap(GL_TEXTURE_CUBE_MAP);

    // Without smaller levels, a filter that uses them would draw nothing.
    glTexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_MIN_FILTER, mipmap ? GL_LINEAR_MIPMAP_LINEAR : GL_LINEAR);
    glTexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    int clamp = HasCapability(kZPortEdgeClamp) ? GL_CLAMP_TO_EDGE : GL_CLAMP;
    for (GLenum wrap : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T, GL_TEXTURE_WRAP_R}) {
        glTexParameteri(GL_TEXTURE_CUBE_MAP, wrap, clamp);
    }
    UnbindTexture(kZTextureCubeMap);
    return id;
}

void CZGraphPort_OGL::DeleteTexture(int id) {
    if (id < 0) return;
    // Releases the units while the id still exists, so their targets and environments are reset
    // too.
    for (int unit = 0; unit < m_textureUnitCount; unit++) {
        if (m_textureUnits[unit].key && m_textureUnits[unit].id == id) ReleaseUnit(unit);
    }
    ActivateUnit(0);
    GLuint name = GLuint(id);
    glDeleteTextures(1, &name);
    m_textureParams->byId.erase(id);
    // Tells each port that shares these parameters to bind again even if the id looks the same.
    // OpenGL may reuse the id, and another context's cache can't tell.
    m_textureParams->deletions++;
}

int CZGraphPort_OGL::UpdateTexture(int id, int width, int height, const uint8_t* pixels, int pixelType) {
    int newWidth = width, newHeight = height;
    int status = FindTextureSize(&newWidth, &newHeight, pixelType, false);
    if (ZFailed(status)) return status;
    if (newWidth != width || newHeight != height) return kZDone;
    status = BindUnderKey(kZTextureColor, id);
    if (ZFailed(status)) return status;
    // This writes into existing storage and can't enlarge it, so the texture must be at least as
    // large as the picture.
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GLenum(ZGLPixelFormat(pixelType)),
                    GL_UNSIGNED_BYTE, pixels);
    UnbindTexture(kZTextureColor);
    return 0;
}

int CZGraphPort_OGL::UpdateTextureBGR(int id, int width, int height, const uint8_t* pixels) {
    if (!pixels) return kZNothingToDo;
    int status = BindUnderKey(kZTextureColor, id);
    if (ZFailed(status)) return status;
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GL_BGR, GL_UNSIGNED_BYTE, pixels);
    UnbindTexture(kZTextureColor);
    return 0;
}

// ---- The port's own textures

// Finds a texture large enough for a picture. These textures only grow, so that drawing pictures rarely
// allocates.
const CZGraphPort_OGL::ImageTexture* CZGraphPort_OGL::GetImageTexture(int width, int height, int pixelType) {
    int channels = ZPixelTypeChannelCount(pixelType);
    // There is one slot for each channel count. Two pixel types with equally many channels share a
    // slot and replace each other's texture.
    if (channels < 1 || channels > int(m_imageTextures.size())) return nullptr;
    ImageTexture& texture = m_imageTextures[channels - 1];
    if (texture.id != -1 && texture.pixelType == pixelType && texture.width >= width &&
        texture.height >= height) {
        return &texture;
    }

    auto grow = [this](int needed, int old) {
        // Without free sizes, a picture of 300 x 50 gets 512 x 128. If one of 100 x 200 follows,
        // the width stays 512 and the height grows to 256, so both now fit.
        needed = std::max(needed, kMinImageTextureSize);
        if (!HasCapability(kZPortAnyTextureSize)) needed = int(std::bit_ceil(unsigned(needed)));
        return std::max(needed, old);
    };
    int newWidth = grow(width, texture.width), newHeight = grow(height, texture.height);
    // Storage made from null pixels would have undefined contents, which could show beside a
    // picture smaller than the texture.
    std::vector<uint8_t> black(size_t(newWidth) * newHeight * channels);
    int id = CreateTexture(newWidth, newHeight, black.data(), pixelType, channels, false, true);
    if (id == -1) return nullptr;
    // The old texture goes only after the new one exists, so the slot stays valid if the creation
    // fails.
    if (texture.id != -1) DeleteTexture(texture.id);
    texture = {newWidth, newHeight, pixelType, id};
    return &texture;
}

void CZGraphPort_OGL::BuildStippleTexture(int factor, uint16_t pattern) {
    std::vector<uint8_t> mask(kStippleSize * 4);
    // Bit 0 covers texels 0 to 7. The pattern 0x00FF thus makes texels 0 to 63 opaque white and
    // leaves the other 64 transparent black.
    for (int texel = 0; texel < kStippleSize; texel++) {
        if (pattern >> (texel / 8) & 1) std::fill_n(&mask[size_t(texel) * 4], 4, uint8_t(255));
    }
    if (m_stippleTexture == -1)
        m_stippleTexture = CreateTexture(kStippleSize, 1, nullptr, kZPixelRGBA, 4, false, true);
    // CreateTexture has unbound the texture, but the filter and wrap setters need it on the active
    // unit. The filter must change because OpenGL's default uses smaller levels, which this
    // texture lacks.
    BindExclusively(kZTextureColor, m_stippleTexture);
    SetTextureFilterNearest(false);
    SetTextureWrap(true, true);
    // Comes last, as it unbinds the texture when the mask is written.
    UpdateTexture(m_stippleTexture, kStippleSize, 1, mask.data(), kZPixelRGBA);
}

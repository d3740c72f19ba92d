// Pictures on the frame, and frames added up.
//
// A picture over the whole surface is drawn as a textured quad. So is a picture at a position, if there is
// hardware acceleration and the port uses shaders or supports several samples per pixel. All others, and
// those larger than the largest texture, are drawn as pixels.
#include <algorithm>
#include <cmath>
#include <new>

#include "core/status.h"
#include "image/image_buffer.h"
#include "render_gl/gl_codes.h"
#include "render_gl/gl_entry_points.h"
#include "render_gl/glsl_library.h"
#include "render_gl/graph_port_ogl.h"
#include "render_gl/shader_program.h"

namespace {

constexpr CZColor kWhite(1, 1, 1, 1);

// Multiplies the colours of pixels by a tint. OpenGL's own scale factors aren't reliable.
std::vector<uint8_t> TintPixels(const uint8_t* pixels, int pixelType, size_t count, const CZColor& tint) {
    std::vector<uint8_t> tinted(count * 4);
    int channels = ZPixelTypeChannelCount(pixelType);
    for (size_t i = 0; i < count; i++) {
        const uint8_t* from = pixels + i * channels;
        for (int c = 0; c < 3; c++) {
            int value = pixelType == kZPixelRGBA ? from[c] : pixelType == kZPixelLuminanceAlpha ? from[0] : 0;
            tinted[i * 4 + c] = uint8_t(std::lround(float(value) * tint[c]));
        }
        tinted[i * 4 + 3] = from[channels - 1];
    }
    return tinted;
}

// Accumulated frames are read and drawn in bands, to save memory: OpenGL copies all data passed in one call.
int CountBandRows(const CZRect& strip) {
    constexpr int kBandPixels = 1 << 18;
    return std::max(kBandPixels / std::max(strip.width, 1), 1);
}

template <class TUse>
void ForEachBand(const CZRect& strip, TUse use) {
    const int most = CountBandRows(strip);
    for (int row = 0; row < strip.height; row += most) use(row, std::min(most, strip.height - row));
}

// On the far plane itself, a picture would be lost to rounding or to the depth of an empty frame.
float KeepInside(float depth) {
    return std::clamp(depth, -0.99999f, 0.99999f);
}

}  // namespace

// ---- At a projected point

// Computes the place of the picture, and sets the port up to draw in pixels.
bool CZGraphPort_OGL::BeginImage(int offsetX, int offsetY, int width, int height, int pixelType,
                                 const CZVector3& position, ImagePlacement* placement) {
    const int viewWidth = GetWidth(), viewHeight = GetHeight();
    if (width < 1 || height < 1 || viewWidth < 1 || viewHeight < 1) return false;
    // Drawn as pixels, the picture would only write the depth of one sample.
    placement->textured = m_hardwareAccelerated && (m_usesShaders || SupportsMultisample()) &&
                          std::max(width, height) <= m_maxTextureSize;

    // Place the offset pixel at the position. Skip the part to the left of the surface or below it: pixels
    // can't be drawn from a point outside.
    float x = position.x - float(std::clamp(offsetX, 0, width - 1)) * 2 / viewWidth;
    float y = position.y - float(std::clamp(offsetY, 0, height - 1)) * 2 / viewHeight;
    auto skip = [](float start, int size) {
        return start < -1 ? int(std::min((float(size) * (-1 - start) + 1) * 0.5f, 1e9f)) : 0;
    };
    placement->skipX = skip(x, viewWidth);
    placement->skipY = skip(y, viewHeight);
    if (placement->skipX >= width || placement->skipY >= height || !(x <= 1) || !(y <= 1)) return false;
    auto toPixel = [](float start, int size) {
        return std::trunc((float(size - 1) * (std::max(start, -1.0f) + 1) + 1) * 0.5f);
    };
    placement->x = toPixel(x, viewWidth);
    placement->y = toPixel(y, viewHeight);
    placement->depth = KeepInside(position.z);
    if (placement->textured) {
        // A quad may begin outside.
        placement->x -= float(placement->skipX);
        placement->y -= float(placement->skipY);
    }

    // Draw in pixels, with unchanged depths.
    MatrixModeProjection();
    PushMatrix();
    Ortho(0, float(viewWidth), 0, float(viewHeight), 1, -1);
    MatrixModeModelView();
    PushMatrix();
    LoadIdentity();

    placement->lighting = IsLighting();
    SetLighting(false);
    if (IsDither()) glDisable(GL_DITHER);
    placement->blended = ZPixelTypeHasAlpha(pixelType) && !IsTransparency();
    if (placement->blended) SetTransparency(true);
    return true;
}

void CZGraphPort_OGL::EndImage(const ImagePlacement& placement) {
    MatrixModeProjection();
    PopMatrix();
    MatrixModeModelView();
    PopMatrix();
    SetLighting(placement.lighting);
    if (IsDither() && !IsPicking()) glEnable(GL_DITHER);
    if (placement.blended) SetTransparency(false);
}

void CZGraphPort_OGL::DrawImage(int offsetX, int offsetY, int width, int height, const uint8_t* pixels,
                                int pixelType, const CZVector3& position) {
    ImagePlacement placement;
    if (!BeginImage(offsetX, offsetY, width, height, pixelType, position, &placement)) return;
    bool hasAlpha = ZPixelTypeHasAlpha(pixelType);
    if (placement.textured) {
        DrawTexturedQuad(placement.x, placement.y, placement.x + float(width), placement.y + float(height),
                         placement.depth, width, height, pixels, pixelType,
                         hasAlpha ? kZEnvModulate : kZEnvReplace);
    } else if (hasAlpha && !m_color.Equals({1, 1, 1, m_color.a})) {
        std::vector<uint8_t> tinted = TintPixels(pixels, pixelType, size_t(width) * height, m_color);
        DrawRaster(placement, width, height, tinted.data(), kZPixelRGBA);
    } else {
        DrawRaster(placement, width, height, pixels, pixelType);
    }
    EndImage(placement);
}

void CZGraphPort_OGL::DrawPixels(int width, int height, const uint8_t* pixels, int pixelType,
                                 const CZVector3& position) {
    ImagePlacement placement;
    if (!BeginImage(0, 0, width, height, pixelType, position, &placement)) return;
    if (placement.textured) {
        SetColor(kWhite);
        DrawTexturedQuad(placement.x, placement.y, placement.x + float(width), placement.y + float(height),
                         placement.depth, width, height, pixels, pixelType, kZEnvReplace);
    } else {
        DrawRaster(placement, width, height, pixels, pixelType);
    }
    EndImage(placement);
}

void CZGraphPort_OGL::DrawRaster(const ImagePlacement& placement, int width, int height,
                                 const uint8_t* pixels, int pixelType) {
    // OpenGL would draw the pixels with the current program and textures.
    SelectProgram(0);
    UnbindAllTextures();
    float x = placement.x, y = placement.y;
    if (m_usesShaders) {
        // Only programs get the port's matrices; without them, the surface reaches from -1 to 1.
        x = x * 2 / float(GetWidth()) - 1;
        y = y * 2 / float(GetHeight()) - 1;
    }
    glRasterPos3f(x, y, placement.depth);
    if (placement.skipX > 0 || placement.skipY > 0) {
        glBitmap(0, 0, 0, 0, float(-placement.skipX * m_sampling), float(-placement.skipY * m_sampling),
                 nullptr);
    }
    glPixelZoom(float(m_sampling), float(m_sampling));
    glDrawPixels(width, height, GLenum(ZGLPixelFormat(pixelType)), GL_UNSIGNED_BYTE, pixels);
    glPixelZoom(1, 1);
}

// Draws the picture between two corners in the current projection.
void CZGraphPort_OGL::DrawTexturedQuad(float left, float bottom, float right, float top, float depth,
                                       int width, int height, const uint8_t* pixels, int pixelType,
                                       int envMode) {
    // Copy the picture into the lower left corner of a texture reserved for pictures.
    const ImageTexture* texture = GetImageTexture(width, height, pixelType);
    if (!texture || m_extensionError || BindExclusively(kZTextureColor, texture->id) != kZDone) return;
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GLenum(ZGLPixelFormat(pixelType)),
                    GL_UNSIGNED_BYTE, pixels);
    SetTextureWrap(false, false);
    SetTextureFilterNearest(false);
    SetCulling(false);

    if (m_usesShaders) {
        if (IZShaderProgram* program = SelectProgram(kZProgramImage)) {
            program->SetInt(kZUniformColorTexture, GetTextureUnit(kZTextureColor));
            program->SetColor(kZUniformFlatColor, m_color);
        }
    } else {
        EnableTarget(kZTextureColor);
        SetTextureEnvMode(envMode);
        // The texture matrix of the last mesh may still be set.
        MatrixModeTexture();
        PushMatrix();
        LoadIdentity();
    }

    float u = float(width) / float(texture->width), v = float(height) / float(texture->height);
    const float vertices[6][5] = {
        {left, bottom, depth, 0, 0}, {right, bottom, depth, u, 0}, {right, top, depth, u, v},
        {left, bottom, depth, 0, 0}, {right, top, depth, u, v},    {left, top, depth, 0, v},
    };
    const uint8_t* meshVertices = m_clientVertices;
    UploadDynamicVertices(vertices, sizeof vertices);
    SetVertexArrays(m_dynamicBuffer, sizeof vertices[0], 0, -1, 3 * sizeof(float), -1);
    DrawArrays(kZPrimTriangles, 2);
    EndVertexArrays();
    m_clientVertices = meshVertices;

    if (!m_usesShaders) {
        PopMatrix();
        MatrixModeModelView();
    }
    UnbindTexture(kZTextureColor);
}

// ---- Over the whole surface

void CZGraphPort_OGL::DrawImageRecord(const CZPixelRecord& record, float depth) {
    DrawBackgroundImage(record.width, record.height, record.pixels.data(), record.pixelType, depth);
}

int CZGraphPort_OGL::DrawBackgroundImage(int width, int height, const uint8_t* pixels, int pixelType,
                                         float depth) {
    if (width < 1 || height < 1) return kZFailed;
    if (std::max(width, height) > m_maxTextureSize) {
        DrawPixels(width, height, pixels, pixelType, {-1, -1, depth});
        return kZDone;
    }

    MatrixModeProjection();
    PushMatrix();
    LoadIdentity();
    MatrixModeModelView();
    PushMatrix();
    LoadIdentity();
    bool isBlended = ZPixelTypeHasAlpha(pixelType) && !IsTransparency();
    if (isBlended) SetTransparency(true);

    SetColor(kWhite);
    DrawTexturedQuad(-1, -1, 1, 1, KeepInside(depth), width, height, pixels, pixelType, kZEnvReplace);

    if (isBlended) SetTransparency(false);
    MatrixModeProjection();
    PopMatrix();
    MatrixModeModelView();
    PopMatrix();
    return kZDone;
}

// ---- Accumulation

// Uses OpenGL's accumulation buffer if there is one; otherwise the sums are stored here, as three floats per
// pixel.

void CZGraphPort_OGL::AccumLoad(float value) {
    if (m_accumUsable) {
        glAccum(GL_LOAD, value);
        return;
    }
    CZRect strip;
    GetStrip(&strip);
    const size_t rowSize = size_t(std::max(strip.width, 0)) * 3;
    if (!m_accumulation)
        m_accumulation.reset(new (std::nothrow) float[rowSize * size_t(std::max(strip.height, 0))]);
    if (!m_accumScratch) m_accumScratch.reset(new (std::nothrow) float[rowSize * CountBandRows(strip)]);
    if (!m_accumulation || !m_accumScratch) {
        FreeAccumulation();
        return;
    }
    ForEachBand(strip, [&](int row, int rows) {
        float* sum = m_accumulation.get() + rowSize * row;
        const size_t count = rowSize * rows;
        ReadPixels(0, strip.y + row, strip.width, rows, kZPixelRGB, kZComponentFloat, sum,
                   count * sizeof(float));
        if (value == 1) return;
        for (size_t i = 0; i < count; i++) sum[i] *= value;
    });
}

void CZGraphPort_OGL::Accumulate(float value) {
    if (m_accumUsable) glAccum(GL_ACCUM, value);
    if (m_accumUsable || !m_accumulation) return;
    CZRect strip;
    GetStrip(&strip);
    const size_t rowSize = size_t(strip.width) * 3;
    ForEachBand(strip, [&](int row, int rows) {
        float* sum = m_accumulation.get() + rowSize * row;
        const float* frame = m_accumScratch.get();
        const size_t count = rowSize * rows;
        ReadPixels(0, strip.y + row, strip.width, rows, kZPixelRGB, kZComponentFloat, m_accumScratch.get(),
                   count * sizeof(float));
        for (size_t i = 0; i < count; i++) sum[i] += frame[i] * value;
    });
}

void CZGraphPort_OGL::AccumReturn(float value) {
    if (m_accumUsable) glAccum(GL_RETURN, value);
    if (m_accumUsable || !m_accumulation) return;
    CZRect strip;
    GetStrip(&strip);

    // Deselect the program and textures, since OpenGL would draw the pixels with them.
    SelectProgram(0);
    UnbindAllTextures();
    MatrixModeProjection();
    LoadIdentity();
    MatrixModeModelView();
    LoadIdentity();
    glRasterPos3f(-1, -1, 0);
    glClear(GL_DEPTH_BUFFER_BIT);
    const auto moveUp = [](int rows) { glBitmap(0, 0, 0, 0, 0, float(rows), nullptr); };
    moveUp(strip.y);
    const size_t rowSize = size_t(strip.width) * 3;
    ForEachBand(strip, [&](int row, int rows) {
        const float* sum = m_accumulation.get() + rowSize * row;
        if (value != 1) {
            for (size_t i = 0; i < rowSize * rows; i++) m_accumScratch[i] = sum[i] * value;
            sum = m_accumScratch.get();
        }
        glDrawPixels(strip.width, rows, GL_RGB, GL_FLOAT, sum);
        moveUp(rows);
    });
}

void CZGraphPort_OGL::FreeAccumulation() {
    m_accumulation.reset();
    m_accumScratch.reset();
}

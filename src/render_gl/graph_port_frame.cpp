// The surface and its frames: clip rectangle, clearing, offscreen frames, reading, and the matrices.
//
// Both pipelines store the matrices here. GLSL programs get them with each draw call; OpenGL's own stacks
// only hold the top entries.
#include <algorithm>
#include <cmath>

#include "core/scalar.h"
#include "core/status.h"
#include "image/image_buffer.h"
#include "render_gl/gl_codes.h"
#include "render_gl/gl_entry_points.h"
#include "render_gl/graph_port_ogl.h"
#include "render_gl/offscreen_buffer.h"

// ---- The surface

void CZGraphPort_OGL::SetClipRect(const CZRect& rect) {
    // Two rectangles result: m_clip is the new one cut to the surface, and m_effectiveClip is its
    // overlap with the clip before. On a surface 200 wide, going from x 0-100 to 50-150 gives
    // 50-150 and 50-100. The scissor box changes only at the next ClearArea.
    CZRect previous = m_clip;
    CZRect surface(0, 0, m_width, m_height);
    m_clip = {};
    if (!rect.IsEmpty() && !surface.IsEmpty()) m_clip.Intersect(rect, surface);
    if (m_clip.IsEmpty()) {
        m_clip = {};
        // An empty rectangle, or one wholly outside the surface, leaves the previous clip in
        // effect.
        m_effectiveClip = previous;
    } else {
        m_effectiveClip = {};
        if (!previous.IsEmpty()) m_effectiveClip.Intersect(m_clip, previous);
    }
}

void CZGraphPort_OGL::ResetClipRect() {
    m_clip = m_effectiveClip = {0, 0, std::max(m_width, 0), std::max(m_height, 0)};
}

void CZGraphPort_OGL::GetClipRect(CZRect* rect) const {
    *rect = m_effectiveClip;
}

void CZGraphPort_OGL::GetPortRect(CZRect* rect) const {
    *rect = {0, 0, m_width, m_height};
}

void CZGraphPort_OGL::SetSampling(int sampling) {
    m_sampling = sampling;
    // m_state keeps the unscaled width, so repeated calls don't add up: a width of 1.5 is set as 3
    // at a sampling of 2, and as 1.5 again at 1.
    glLineWidth(m_state.lineWidth * float(sampling));
    if (!m_usesShaders) glPointSize(m_state.pointSize * float(sampling));
}

void CZGraphPort_OGL::RefreshSizeFromViewport() {
    GLint viewport[4] = {};
    glGetIntegerv(GL_VIEWPORT, viewport);
    // Compare before the new size is stored; what was accumulated at another size is of no use for
    // the new one.
    if (viewport[2] != m_width || viewport[3] != m_height) FreeAccumulation();
    m_width = viewport[2];
    m_height = viewport[3];
}

void CZGraphPort_OGL::ClearArea(const CZRect& area, bool clearDepth) {
    // A pick has switched the scissor box off.
    if (IsPicking()) {
        glClear(GL_COLOR_BUFFER_BIT | (clearDepth ? GL_DEPTH_BUFFER_BIT : 0));
        return;
    }
    if (!area.IsEmpty()) {
        // glClear obeys the scissor box, so the box is set to the area for the clear and to m_clip
        // for the drawing that follows. In a strip that starts at 1000, row 1200 of the picture is
        // row 200 of the bitmap.
        glScissor(area.x, area.y - m_stripBottom, area.width, area.height);
        glClear(GL_COLOR_BUFFER_BIT | (clearDepth ? GL_DEPTH_BUFFER_BIT : 0));
    }
    if (m_clip.IsEmpty()) {
        // A box without area blocks all drawing; otherwise the box used for the clear would stay
        // in force.
        glScissor(0, 0, 0, 0);
    } else {
        glScissor(m_clip.x, m_clip.y - m_stripBottom, m_clip.width, m_clip.height);
    }
    if (m_usesShaders) InvalidateProgramLights();
}

int CZGraphPort_OGL::ReadPixels(int x, int y, int width, int height, int pixelType, int componentType,
                                void* buffer, size_t bufferSize) {
    Finish();
    int channels = ZPixelTypeChannelCount(pixelType);
    // 64 bits are needed for the size in bytes: 20000 by 20000 pixels with 3 channels of 4 bytes
    // take 4.8 billion.
    int64_t values = int64_t(width) * height * channels;
    // This depends on the order of the component codes: four-byte types first, then two-byte
    // types, then bytes.
    int64_t valueSize = componentType <= kZComponentULong ? 4 : componentType <= kZComponentUShort ? 2 : 1;
    // If the buffer is too small, nothing is written to it, but the number of values is still
    // returned.
    if (width > 0 && height > 0 && channels > 0 && uint64_t(values * valueSize) <= bufferSize) {
        if (m_currentBuffer) {
            m_currentBuffer->ReadPixels(x, y, width, height, pixelType, componentType, buffer, bufferSize);
        } else {
            glReadPixels(x, y - m_stripBottom, width, height, GLenum(ZGLBaseFormat(pixelType)),
                         GLenum(ZGLComponentType(componentType)), buffer);
        }
    }
    return int(values);
}

// ---- Offscreen frames

int CZGraphPort_OGL::BeginOffscreenFrame(int kind, int width, int height) {
    if (kind == kZOffscreenNone) {
        EndOffscreenFrame();
        return kZNothingToDo;
    }
    if (kind != kZOffscreenMultisample && kind != kZOffscreenPlain) return kZFailed;
    bool isMultisample = kind == kZOffscreenMultisample;
    auto& buffer = isMultisample ? m_multisampleBuffer : m_plainBuffer;
    // Only one buffer is current at a time, so the other kind is unbound before this one takes
    // over.
    if (m_currentBuffer && m_currentBuffer != buffer.get()) EndOffscreenFrame();

    // Make the buffer when it is first used.
    if (!buffer) {
        buffer = std::make_unique<CZOffscreenBuffer>();
        if (!buffer->Begin(this, width, height, kZPixelRGBA, 0, isMultisample ? m_maxSamples : 0)) {
            buffer.reset();
            // The port no longer reports this ability once the buffer couldn't be made.
            m_capabilities &= ~(1u << (isMultisample ? kZPortMultisampleBuffer : kZPortOffscreenBuffer));
            return kZFailed;
        }
    }
    m_currentBuffer = buffer.get();
    // The buffer is kept between frames and only resized. Even if Resize fails it stays current,
    // until EndOffscreenFrame or a frame of the other kind.
    m_currentBuffer->Bind();
    return m_currentBuffer->Resize(this, width, height);
}

void CZGraphPort_OGL::EndOffscreenFrame() {
    if (m_currentBuffer) m_currentBuffer->Unbind(0);
    m_currentBuffer = nullptr;
}

// ---- Matrices

void CZGraphPort_OGL::MatrixModeModelView() {
    m_matrices = &m_modelView;
    if (!m_usesShaders) glMatrixMode(GL_MODELVIEW);
}

void CZGraphPort_OGL::MatrixModeProjection() {
    m_matrices = &m_projection;
    if (!m_usesShaders) glMatrixMode(GL_PROJECTION);
}

void CZGraphPort_OGL::MatrixModeTexture() {
    // This points to the stack of the unit that is active now, so activate the unit first, as
    // ResetMatrixStacks does.
    m_matrices = &m_texture[m_activeUnit];
    if (!m_usesShaders) glMatrixMode(GL_TEXTURE);
}

const CZMatrix4& CZGraphPort_OGL::GetTextureMatrix(int key) const {
    // A negative unit falls back to unit 0, as there must be some matrix to refer to.
    return m_texture[std::max(GetTextureUnit(key), 0)].back();
}

void CZGraphPort_OGL::PushMatrix() {
    // OpenGL needn't be told, since the new top equals the old one.
    m_matrices->push_back(CZMatrix4(m_matrices->back()));
}

void CZGraphPort_OGL::PopMatrix() {
    // The lowest matrix stays, because the other methods use back() without a check; one PopMatrix
    // too many does nothing.
    if (m_matrices->size() < 2) return;
    m_matrices->pop_back();
    // OpenGL's own stack was never pushed, so the uncovered matrix has to be loaded again.
    LoadCurrentMatrix();
}

void CZGraphPort_OGL::LoadIdentity() {
    m_matrices->back().SetIdentity();
    LoadCurrentMatrix();
}

void CZGraphPort_OGL::MultMatrix(const CZMatrix4& matrix) {
    m_matrices->back().Multiply(matrix);
    LoadCurrentMatrix();
}

void CZGraphPort_OGL::LoadCurrentMatrix() {
    if (!m_usesShaders) glLoadMatrixf(m_matrices->back().e);
}

void CZGraphPort_OGL::ScaleV(const CZVector3& factors) {
    Scale(factors.x, factors.y, factors.z);
}

void CZGraphPort_OGL::Scale(float x, float y, float z) {
    CZMatrix4 scale;
    scale.e[0] = x;
    scale.e[5] = y;
    scale.e[10] = z;
    MultMatrix(scale);
}

void CZGraphPort_OGL::RotateV(float degrees, const CZVector3& axis) {
    Rotate(degrees, axis.x, axis.y, axis.z);
}

void CZGraphPort_OGL::Rotate(float degrees, float x, float y, float z) {
    CZVector3 axis(x, y, z);
    // An axis without length has no direction, so the matrix stays as it is.
    if (axis.IsZero()) return;
    axis.Normalize();

    // Column i is the rotated unit vector i.
    float angle = degrees * kZPi / 180;
    float cosine = std::cos(angle), sine = std::sin(angle);
    CZMatrix4 rotation;
    for (int i = 0; i < 3; i++) {
        CZVector3 unit, across;
        unit[i] = 1;
        across.SetCross(axis, unit);
        // For 90 degrees about z, unit x has cosine 0 and axis[0] 0, which leaves only the cross
        // product of z and x: column 0 becomes (0, 1, 0), so x turns into y.
        rotation.SetColumn(i, unit * cosine + across * sine + axis * (axis[i] * (1 - cosine)));
    }
    MultMatrix(rotation);
}

void CZGraphPort_OGL::TranslateV(const CZVector3& offset) {
    Translate(offset.x, offset.y, offset.z);
}

void CZGraphPort_OGL::Translate(float x, float y, float z) {
    CZMatrix4 translation;
    translation.SetColumn(3, {x, y, z});
    MultMatrix(translation);
}

void CZGraphPort_OGL::ResetMatrixStacks() {
    // Cutting to one entry keeps its old value; the loads below set the identity.
    for (MatrixStack* stack : {&m_modelView, &m_projection}) stack->resize(1);
    for (MatrixStack& stack : m_texture) stack.resize(1);
    // Counting down leaves unit 0 active at the end.
    for (int unit = m_textureUnitCount - 1; unit >= 0; unit--) {
        ActivateUnit(unit);
        MatrixModeTexture();
        LoadIdentity();
    }
    MatrixModeProjection();
    LoadIdentity();
    MatrixModeModelView();
    LoadIdentity();
}

void CZGraphPort_OGL::Ortho(float left, float right, float bottom, float top, float nearPlane,
                            float farPlane) {
    MatrixModeProjection();
    LoadIdentity();
    // A range without extent would divide by zero, so the projection stays the identity.
    // Projection mode stays selected in either case.
    if (left == right || bottom == top || nearPlane == farPlane) return;
    CZMatrix4 ortho;
    // With left 0 and right 200 the factor is 0.01 and the offset in column 3 is -1, so x = 0 maps
    // to -1 and x = 200 to 1.
    ortho.e[0] = 2 / (right - left);
    ortho.e[5] = 2 / (top - bottom);
    // The minus sign is there because the view looks along negative z: with planes at 0 and 10, z
    // = -10 maps to 1.
    ortho.e[10] = -2 / (farPlane - nearPlane);
    ortho.SetColumn(3, {-(right + left) / (right - left), -(top + bottom) / (top - bottom),
                        -(farPlane + nearPlane) / (farPlane - nearPlane)});
    MultMatrix(ortho);
}

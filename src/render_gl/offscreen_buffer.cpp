/*
 * Allocates framebuffer and renderbuffer objects for drawing off screen, and copies or reads back
 * the result. Begin loads the OpenGL functions, creates a framebuffer with colour and depth, and
 * adds a second framebuffer with only colour when it got several samples. Drawing then happens
 * between Bind and Unbind, after which the picture leaves through a blit or ReadPixels. The
 * m_samples field ties the methods together: it is 0 for plain storage and at least 2 for
 * multisampled storage, never 1. Destroy deletes the objects but keeps the functions, while
 * Release drops both.
 */
#include "render_gl/offscreen_buffer.h"

#include <string>

#include "core/status.h"
#include "image/image_buffer.h"
#include "render_gl/gl_codes.h"
#include "render_gl/gl_entry_points.h"
#include "render_gl/graph_port.h"

// Function pointers filled at run time. The type is defined here so that the header needs no
// OpenGL declarations.
struct CZOffscreenBuffer::EntryPoints {
    PFNGLGENFRAMEBUFFERSPROC genFramebuffers = nullptr;
    PFNGLGENRENDERBUFFERSPROC genRenderbuffers = nullptr;
    PFNGLBINDFRAMEBUFFERPROC bindFramebuffer = nullptr;
    PFNGLDELETEFRAMEBUFFERSPROC deleteFramebuffers = nullptr;
    PFNGLDELETERENDERBUFFERSPROC deleteRenderbuffers = nullptr;
    PFNGLRENDERBUFFERSTORAGEPROC renderbufferStorage = nullptr;
    PFNGLFRAMEBUFFERRENDERBUFFERPROC framebufferRenderbuffer = nullptr;
    PFNGLBINDRENDERBUFFERPROC bindRenderbuffer = nullptr;
    PFNGLCHECKFRAMEBUFFERSTATUSPROC checkFramebufferStatus = nullptr;
    // LoadBase doesn't fill these two; LoadEntryPoints does so when the extensions for
    // multisampling are present.
    PFNGLRENDERBUFFERSTORAGEMULTISAMPLEPROC renderbufferStorageMultisample = nullptr;
    PFNGLBLITFRAMEBUFFERPROC blitFramebuffer = nullptr;

    // Loads the functions for a buffer with one sample. True when all were found.
    bool LoadBase(const std::string& suffix) {
        bool found = true;
        // The &= doesn't short-circuit, so a missing function makes the result false but the
        // remaining ones are still looked up.
        auto load = [&](auto* entry, const char* name) { found &= ZLoadGL(entry, name + suffix); };
        load(&genFramebuffers, "glGenFramebuffers");
        load(&genRenderbuffers, "glGenRenderbuffers");
        load(&bindFramebuffer, "glBindFramebuffer");
        load(&deleteFramebuffers, "glDeleteFramebuffers");
        load(&deleteRenderbuffers, "glDeleteRenderbuffers");
        load(&renderbufferStorage, "glRenderbufferStorage");
        load(&framebufferRenderbuffer, "glFramebufferRenderbuffer");
        load(&bindRenderbuffer, "glBindRenderbuffer");
        load(&checkFramebufferStatus, "glCheckFramebufferStatus");
        return found;
    }
};

namespace {

// The colour buffer and the resolve buffer both take their format from here, so the blit between
// them needs no conversion.
GLenum GetStorageFormat(int pixelType) {
    return pixelType == kZPixelRGB ? GL_RGB8 : GL_RGBA8;
}

}  // namespace

CZOffscreenBuffer::CZOffscreenBuffer() : m_gl(std::make_unique<EntryPoints>()) {}

// Defaulted here and not in the header, because unique_ptr can only delete EntryPoints where that
// type is complete.
CZOffscreenBuffer::~CZOffscreenBuffer() = default;

// Returns at once when an earlier call succeeded; after a failure, the next call searches again.
bool CZOffscreenBuffer::LoadEntryPoints(IZGraphPort3D* port) {
    if (IsLoaded()) return true;
    bool foundBase = false;
    // The ARB extension uses the names of OpenGL 3.0 without a suffix, whereas the EXT functions
    // carry one.
    if (port->GetGLVersion() >= 3.0f || port->HasExtension("GL_ARB_framebuffer_object")) {
        foundBase = m_gl->LoadBase("");
    } else if (port->HasExtension("GL_EXT_framebuffer_object")) {
        foundBase = m_base = m_gl->LoadBase("EXT");
    }
    if ((port->HasExtension("GL_EXT_framebuffer_multisample") &&
         port->HasExtension("GL_EXT_framebuffer_blit")) ||
        port->HasExtension("GL_CHROMIUM_framebuffer_multisample")) {
        ZLoadGL(&m_gl->renderbufferStorageMultisample, "glRenderbufferStorageMultisampleEXT");
        ZLoadGL(&m_gl->blitFramebuffer, "glBlitFramebufferEXT");
    }
    m_complete = foundBase && m_gl->renderbufferStorageMultisample && m_gl->blitFramebuffer;
    return IsLoaded();
}

// The pixel type is stored first because the allocations read it. The conditions run in order and
// stop at the first failure, so no function pointer is used unless loading succeeded. Destroy then
// removes whatever was already created.
bool CZOffscreenBuffer::Begin(IZGraphPort3D* port, int width, int height, int pixelType, int minSamples,
                              int maxSamples) {
    m_pixelType = pixelType;
    if (!LoadEntryPoints(port) || !CreateObjects(width, height, minSamples, maxSamples) ||
        (m_samples > 1 && !CreateResolveTarget(width, height))) {
        Destroy();
        return false;
    }
    m_width = width;
    m_height = height;
    glViewport(0, 0, width, height);
    return true;
}

// Storage is allocated before the renderbuffers are attached and the status is checked, since a
// framebuffer is incomplete while an attachment has no storage.
bool CZOffscreenBuffer::CreateObjects(int width, int height, int minSamples, int maxSamples) {
    m_gl->genFramebuffers(1, &m_framebuffer);
    m_gl->bindFramebuffer(GL_FRAMEBUFFER, m_framebuffer);
    m_gl->genRenderbuffers(1, &m_colorBuffer);
    m_gl->genRenderbuffers(1, &m_depthBuffer);

    // Use as many samples as the driver supports.
    m_samples = 0;
    if (m_complete) {
        // Counts down to the first number that OpenGL accepts. With limits of 4 and 8 and a driver
        // that stops at 4, it tries 8, 7, 6 and 5 in vain and sets m_samples to 4. With a maximum
        // of 1 the loop doesn't run and m_samples stays 0.
        for (int samples = maxSamples; samples > 1 && samples >= minSamples && !m_samples; samples--) {
            if (AllocateSamples(samples, width, height)) m_samples = samples;
        }
    }
    if (!m_samples) AllocateSingle(width, height);

    m_gl->framebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, m_colorBuffer);
    m_gl->framebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, m_depthBuffer);
    m_gl->bindRenderbuffer(GL_RENDERBUFFER, 0);
    bool isComplete = m_gl->checkFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
    m_gl->bindFramebuffer(GL_FRAMEBUFFER, 0);
    return isComplete;
}

// Tells by glGetError whether the driver takes this number of samples. Colour and depth must both
// succeed with the same number, because a framebuffer with differing sample counts is incomplete.
bool CZOffscreenBuffer::AllocateSamples(int samples, int width, int height) {
    // Clear earlier errors, which don't concern these buffers.
    while (glGetError() != GL_NO_ERROR) {
    }
    m_gl->bindRenderbuffer(GL_RENDERBUFFER, m_colorBuffer);
    m_gl->renderbufferStorageMultisample(GL_RENDERBUFFER, samples, GetStorageFormat(m_pixelType), width,
                                         height);
    m_lastError = int(glGetError());
    if (m_lastError != GL_NO_ERROR) return false;
    m_gl->bindRenderbuffer(GL_RENDERBUFFER, m_depthBuffer);
    m_gl->renderbufferStorageMultisample(GL_RENDERBUFFER, samples, GL_DEPTH_COMPONENT, width, height);
    m_lastError = int(glGetError());
    return m_lastError == GL_NO_ERROR;
}

void CZOffscreenBuffer::AllocateSingle(int width, int height) {
    m_gl->bindRenderbuffer(GL_RENDERBUFFER, m_colorBuffer);
    m_gl->renderbufferStorage(GL_RENDERBUFFER, GetStorageFormat(m_pixelType), width, height);
    m_gl->bindRenderbuffer(GL_RENDERBUFFER, m_depthBuffer);
    m_gl->renderbufferStorage(GL_RENDERBUFFER, GL_DEPTH_COMPONENT, width, height);
}

// Creates the single-sampled copy that blits and ReadPixels go through. It has no depth buffer, as
// only colour is ever copied into it.
bool CZOffscreenBuffer::CreateResolveTarget(int width, int height) {
    m_gl->genFramebuffers(1, &m_resolveFramebuffer);
    m_gl->bindFramebuffer(GL_FRAMEBUFFER, m_resolveFramebuffer);
    m_gl->genRenderbuffers(1, &m_resolveBuffer);
    m_gl->bindRenderbuffer(GL_RENDERBUFFER, m_resolveBuffer);
    m_gl->renderbufferStorage(GL_RENDERBUFFER, GetStorageFormat(m_pixelType), width, height);
    m_gl->framebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, m_resolveBuffer);
    m_gl->bindRenderbuffer(GL_RENDERBUFFER, 0);
    bool isComplete = m_gl->checkFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
    m_gl->bindFramebuffer(GL_FRAMEBUFFER, 0);
    return isComplete;
}

// m_bound makes a second call in a row return without touching OpenGL.
void CZOffscreenBuffer::Bind() {
    if (!IsLoaded() || !m_framebuffer || m_bound) return;
    m_gl->bindFramebuffer(GL_FRAMEBUFFER, m_framebuffer);
    m_bound = true;
}

// The caller names the framebuffer to return to; 0 is the one that the context was created with.
void CZOffscreenBuffer::Unbind(unsigned returnFramebuffer) {
    if (!IsLoaded() || !m_framebuffer || !m_bound) return;
    m_gl->bindFramebuffer(GL_FRAMEBUFFER, returnFramebuffer);
    m_bound = false;
}

// Allocates new storage for the existing renderbuffers, so their attachments stay valid but the
// old picture is lost.
int CZOffscreenBuffer::Resize(IZGraphPort3D* port, int width, int height) {
    if (width == m_width && height == m_height) return kZNothingToDo;
    if (m_samples > 0) {
        AllocateSamples(m_samples, width, height);
        // The resolve buffer must keep the size of the colour buffer, because Blit uses one
        // rectangle for both.
        m_gl->bindRenderbuffer(GL_RENDERBUFFER, m_resolveBuffer);
        m_gl->renderbufferStorage(GL_RENDERBUFFER, GetStorageFormat(m_pixelType), width, height);
    } else {
        AllocateSingle(width, height);
    }
    m_gl->bindRenderbuffer(GL_RENDERBUFFER, 0);
    m_width = width;
    m_height = height;
    glViewport(0, 0, width, height);
    return kZDone;
}

// Copies colour only, at the size of the buffer, and leaves both framebuffers bound, one for
// reading and one for drawing.
void CZOffscreenBuffer::Blit(unsigned from, unsigned to) {
    m_gl->bindFramebuffer(GL_READ_FRAMEBUFFER, from);
    m_gl->bindFramebuffer(GL_DRAW_FRAMEBUFFER, to);
    // The scissor box would cut the copy, too.
    bool isScissored = glIsEnabled(GL_SCISSOR_TEST);
    if (isScissored) glDisable(GL_SCISSOR_TEST);
    m_gl->blitFramebuffer(0, 0, m_width, m_height, 0, 0, m_width, m_height, GL_COLOR_BUFFER_BIT, GL_LINEAR);
    if (isScissored) glEnable(GL_SCISSOR_TEST);
}

bool CZOffscreenBuffer::Resolve(unsigned targetFramebuffer) {
    Blit(m_framebuffer, targetFramebuffer);
    return true;
}

// The first blit merges the samples, the second copies the finished picture. This needs the
// resolve framebuffer, which Begin creates only for several samples.
bool CZOffscreenBuffer::ResolveMultisample(unsigned targetFramebuffer) {
    Blit(m_framebuffer, m_resolveFramebuffer);
    Blit(m_resolveFramebuffer, targetFramebuffer);
    return true;
}

void CZOffscreenBuffer::ReadPixels(int x, int y, int width, int height, int pixelType, int componentType,
                                   void* destination, size_t destinationSize) {
    // Multisampled buffers can't be read, so go through the one with a single sample.
    if (m_resolveFramebuffer) {
        glFinish();
        Blit(m_framebuffer, m_resolveFramebuffer);
        // Blit left the multisampled framebuffer bound for reading. GL_FRAMEBUFFER sets the read
        // and the draw binding together, so glReadPixels now takes the merged picture.
        m_gl->bindFramebuffer(GL_FRAMEBUFFER, m_resolveFramebuffer);
    }
    glReadPixels(x, y, width, height, GLenum(ZGLBaseFormat(pixelType)),
                 GLenum(ZGLComponentType(componentType)), destination);
    m_gl->bindFramebuffer(GL_FRAMEBUFFER, m_framebuffer);
}

// Names are set to 0 after deletion, so a repeated call does nothing in OpenGL. It also does
// nothing there when loading failed and no object exists.
void CZOffscreenBuffer::Destroy() {
    if (m_framebuffer) {
        m_gl->bindFramebuffer(GL_FRAMEBUFFER, 0);
        if (m_colorBuffer) m_gl->deleteRenderbuffers(1, &m_colorBuffer);
        if (m_depthBuffer) m_gl->deleteRenderbuffers(1, &m_depthBuffer);
        m_gl->deleteFramebuffers(1, &m_framebuffer);
        m_framebuffer = m_colorBuffer = m_depthBuffer = 0;
        m_samples = 0;
    }
    if (m_resolveFramebuffer) {
        m_gl->deleteFramebuffers(1, &m_resolveFramebuffer);
        if (m_resolveBuffer) m_gl->deleteRenderbuffers(1, &m_resolveBuffer);
        m_resolveFramebuffer = m_resolveBuffer = 0;
    }
    m_bound = false;
}

// Destroy must come first, as it still needs the functions that are cleared next. The size of -1
// matches no real size, and the next Begin loads the functions anew.
void CZOffscreenBuffer::Release() {
    Destroy();
    *m_gl = {};
    m_complete = m_base = false;
    m_lastError = 0;
    m_width = m_height = -1;
}

/*
 * Sets up and closes the OpenGL context of a port, finds out what the driver can do, and settles
 * on the shader or the fixed pipeline. A pixel format has to be set before CreateContext, which
 * leaves the context current for InitCapabilities. That method reads the version and the
 * extensions first, collects the features as bits in m_capabilities, and chooses the pipeline from
 * them. The choice is kept in the settings, so later ports with the same kind of format needn't
 * test the programs again. Close releases the objects while their context still exists, then
 * returns the members to their unused state.
 */
#include "render_gl/graph_port_ogl.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <string_view>

#include "core/engine_string.h"
#include "core/status.h"
#include "core/system_info.h"
#include "platform/gdi.h"
#include "render_gl/gl_entry_points.h"
#include "render_gl/offscreen_buffer.h"
#include "render_gl/pixel_format.h"
#include "render_gl/shader_program_ogl.h"
#include "render_gl/texture_params.h"

namespace {

constexpr int kDefaultLightCount = 8;
// Replaced by the driver's own limit if the fixed pipeline is chosen.
constexpr int kShaderLightLimit = 64;
// Caps what the driver offers: 8 samples become 4, while 2 stay 2.
constexpr int kMaxSamples = 4;

// OpenGL writes nothing for a name it doesn't know, so the result is then 0 and the feature counts
// as missing.
int GetGLInteger(GLenum name) {
    GLint value = 0;
    glGetIntegerv(name, &value);
    return value;
}

void ClearGLErrors() {
    // Several errors can be pending, so they are read until none is left. Without a current
    // context glGetError may keep reporting one, and the loop wouldn't end.
    while (wglGetCurrentContext() && glGetError() != GL_NO_ERROR) {
    }
}

}  // namespace

CZGraphPort_OGL::CZGraphPort_OGL()
    : m_gl(std::make_unique<CZGLEntryPoints>()),
      m_textureParams(std::make_shared<CZTextureParams>()),
      m_modelView(1),
      m_projection(1) {
    // Each stack starts with one matrix, so there is a top to read before anything is pushed.
    for (MatrixStack& stack : m_texture) stack.resize(1);
    m_matrices = &m_modelView;
}

CZGraphPort_OGL::~CZGraphPort_OGL() = default;

// ---- The context

bool CZGraphPort_OGL::IsCurrent() const {
    // Without the first test, a port without a context would count as current whenever no context
    // is.
    return m_context && wglGetCurrentContext() == m_context;
}

int CZGraphPort_OGL::MakeCurrent() {
    return m_context && wglMakeCurrent(m_hdc, m_context) ? kZDone : kZFailed;
}

int CZGraphPort_OGL::ReleaseCurrent() {
    // Leaves the context of another port current if this one isn't.
    if (!IsCurrent()) return kZNothingToDo;
    return wglMakeCurrent(nullptr, nullptr) ? kZDone : kZFailed;
}

bool CZGraphPort_OGL::SetPixelFormat(const CZPixelFormatRequest& request, CZGraphicsSettings& settings) {
    // A negative number means that no format fits the request.
    int format = settings.GetChooser().Find(m_hdc, request);
    PIXELFORMATDESCRIPTOR descriptor;
    if (format < 0 || !DescribePixelFormat(m_hdc, format, sizeof descriptor, &descriptor)) return false;
    // A generic format is drawn by the software renderer of Windows. The result also selects which
    // pipeline setting is read and written later.
    m_hardwareAccelerated = !(descriptor.dwFlags & PFD_GENERIC_FORMAT);
    return ::SetPixelFormat(m_hdc, format, &descriptor);
}

int CZGraphPort_OGL::CreateContext(IZGraphPort3D* share) {
    m_context = wglCreateContext(m_hdc);
    if (!m_context) return kZFailed;
    // Null if there is no port to share with, or if it is of another kind.
    auto other = dynamic_cast<CZGraphPort_OGL*>(share);
    // Sharing comes before the new context creates any objects, as Windows requires. Both ports
    // then use the same texture ids, so they also need the same record of texture parameters. If
    // sharing fails, the port goes on with its own.
    if (other && other->m_context && wglShareLists(other->m_context, m_context)) {
        m_textureParams = other->m_textureParams;
    }
    return MakeCurrent();
}

void CZGraphPort_OGL::SetSurfaceSize(int width, int height) {
    m_width = width;
    m_height = height;
    // Shifts the frame down so that the strip begins at the bottom of the surface: with
    // m_stripBottom at 200, row 200 of the frame lands on row 0.
    glViewport(0, -m_stripBottom, width, height);
    ResetClipRect();
    // The sums are allocated for one strip size, and AccumLoad keeps existing ones, so they must
    // go when the size changes.
    FreeAccumulation();
}

// ---- Properties of the port

bool CZGraphPort_OGL::SupportsMultisample() const {
    return HasCapability(kZPortMultisampleSurface) || HasCapability(kZPortMultisampleOffscreen);
}

bool CZGraphPort_OGL::HasExtension(const char* name) const {
    // Needs the order made by LoadExtensionList. Whole names are compared, so a name that merely
    // begins with the one asked for doesn't match.
    return name && std::binary_search(m_extensions.begin(), m_extensions.end(), std::string_view(name),
                                      std::less<>());
}

void CZGraphPort_OGL::LoadExtensionList() {
    m_extensions.clear();
    // Otherwise an older error would be taken for a failure of the queries below.
    ClearGLErrors();
    // Trims a name and drops it if it is blank, as between two consecutive spaces.
    auto add = [this](std::string_view name) {
        size_t first = name.find_first_not_of(" \t\r\n");
        if (first == name.npos) return;
        m_extensions.emplace_back(name.substr(first, name.find_last_not_of(" \t\r\n") - first + 1));
    };

    // Old versions return one text, new ones a name at a time.
    if (m_version >= 3.0f && !m_gl->getStringi) ZLoadGL(&m_gl->getStringi, "glGetStringi");
    if (m_version < 3.1f) {
        auto text = reinterpret_cast<const char*>(glGetString(GL_EXTENSIONS));
        // Kept beyond this method: DrawTexturedQuad draws nothing while an error is stored here.
        m_extensionError = int(glGetError());
        if (m_extensionError == GL_NO_ERROR && text) {
            std::string_view rest = text;
            // Cuts off a name at each space. For "A B" the loop adds A, and the call after it adds
            // B, which has no space behind it.
            for (size_t blank; (blank = rest.find(' ')) != rest.npos; rest.remove_prefix(blank + 1)) {
                add(rest.substr(0, blank));
            }
            add(rest);
        }
    } else if (m_gl->getStringi) {
        int count = GetGLInteger(GL_NUM_EXTENSIONS);
        m_extensionError = int(glGetError());
        for (int i = 0; m_extensionError == GL_NO_ERROR && i < count; i++) {
            if (auto name = m_gl->getStringi(GL_EXTENSIONS, GLuint(i)))
                add(reinterpret_cast<const char*>(name));
        }
    }
    // HasExtension uses a binary search.
    std::sort(m_extensions.begin(), m_extensions.end());
}

// ---- Initialising

int CZGraphPort_OGL::InitCapabilities(CZGraphicsSettings& settings, int requestedSamples) {
    auto version = reinterpret_cast<const char*>(glGetString(GL_VERSION));
    // Without a version text, 1.0 makes the version tests fail, which leaves just the extensions
    // to go by.
    m_version = version ? CZString(version).ScanFloat() : 1.0f;
    LoadExtensionList();
    m_lights.assign(kDefaultLightCount, {});
    m_lightCount = 0;
    LoadEntryPoints(requestedSamples);
    ApplyDefaultState();
    // Comes before the choice of a pipeline, which depends on whether offscreen frames can have
    // several samples.
    ProbeOffscreenBuffer();

    // Choose the pipeline. Without one, the port can't be used.
    int status = kZFailed;
    // If shaders aren't allowed, the fixed pipeline is the one option, and the setting records it.
    if (settings.GetAllowGLSL()) {
        status = ChooseShaderPipeline(settings, requestedSamples);
    } else if (IsFixedPipelineAvailable()) {
        m_usesShaders = false;
        settings.SetPipelineSetting(false, m_hardwareAccelerated);
        status = kZDone;
    }
    if (!ZFailed(status)) ApplyPipelineDefaults();
    InitAntialiasMode();
    return status;
}

void CZGraphPort_OGL::LoadEntryPoints(int requestedSamples) {
    // Adds a bit and removes none; ResetToUnused clears them all.
    auto set = [this](int bitIndex) { m_capabilities |= 1u << bitIndex; };
    if (m_version >= 1.2f || HasExtension("GL_EXT_separate_specular_color")) set(kZPortSeparateSpecular);
    if (m_version >= 1.2f || HasExtension("GL_SGIS_texture_edge_clamp")) set(kZPortEdgeClamp);

    // Texture units.
    m_textureUnitCount = 1;
    m_activeUnit = 0;
    if ((m_version >= 1.3f || HasExtension("GL_ARB_multitexture")) &&
        ZLoadGL(&m_gl->activeTexture, "glActiveTexture")) {
        set(kZPortMultitexture);
        // At least one unit, and no more than the port has room to keep track of.
        m_textureUnitCount = std::clamp(GetGLInteger(GL_MAX_TEXTURE_UNITS), 1, int(m_textureUnits.size()));
    }

    // Samples of the surface itself.
    if (m_version >= 1.3f || HasExtension("GL_ARB_multisample")) {
        glEnable(GL_MULTISAMPLE);
        int samples = GetGLInteger(GL_SAMPLES);
        // A surface with fewer samples than requested doesn't count: 2 when 4 were requested leave
        // the capability unset, and offscreen frames may serve instead.
        if (GetGLInteger(GL_SAMPLE_BUFFERS) >= 1 && samples > 1 && samples >= requestedSamples) {
            m_sampleCount = samples;
            set(kZPortMultisampleSurface);
        }
    }
    if (m_version >= 1.3f || HasExtension("GL_ARB_texture_cube_map") ||
        HasExtension("GL_EXT_texture_cube_map")) {
        set(kZPortCubeMaps);
    }
    // Before version 2.0, sizes that aren't powers of two need the extension.
    if (m_version >= 2.0f || (m_version >= 1.4f && HasExtension("GL_ARB_texture_non_power_of_two"))) {
        set(kZPortAnyTextureSize);
    }

    // Mipmaps, vertex attributes and buffers; the names of the functions depend on the version.
    if (m_version >= 2.0f && HasExtension("GL_ARB_framebuffer_object")) {
        ZLoadGL(&m_gl->generateMipmap, "glGenerateMipmap");
        set(kZPortMipmapGeneration);
    }
    // The text passed on is the suffix of the function names, such as glGenBuffers or
    // glGenBuffersARB.
    bool hasAttributes = false, hasBuffers = false;
    if (m_version >= 2.0f) {
        hasAttributes = m_gl->LoadAttributes("");
    } else if (m_version >= 1.3f && HasExtension("GL_ARB_vertex_program")) {
        hasAttributes = m_gl->LoadAttributes("ARB");
    }
    if (m_version >= 1.5f) {
        hasBuffers = m_gl->LoadBuffers("");
    } else if (m_version >= 1.4f && HasExtension("GL_ARB_vertex_buffer_object")) {
        hasBuffers = m_gl->LoadBuffers("ARB");
    }
    m_clientVertices = nullptr;
    m_clientIndices = nullptr;
    // Both are needed, since SetAttribute points the attributes at offsets in a buffer.
    if (hasAttributes && hasBuffers) set(kZPortBufferObjects);

    if (m_version >= 3.0f || (m_version >= 2.0f && HasExtension("GL_ARB_shader_objects"))) {
        set(kZPortGlslPrograms);
        m_lightLimit = kShaderLightLimit;
        // Lets the vertex program set the size of points, which PrepareDraw sends as a uniform.
        // Otherwise OpenGL would use its own fixed size.
        glEnable(GL_VERTEX_PROGRAM_POINT_SIZE);
        m_programs.BuildLibrary();
    }
    // With anisotropic filtering, software renderers can take minutes for a texture seen edge-on.
    const auto renderer = reinterpret_cast<const char*>(glGetString(GL_RENDERER));
    const bool isSoftware = renderer && (strstr(renderer, "llvmpipe") || strstr(renderer, "softpipe"));
    if (!isSoftware && HasExtension("GL_EXT_texture_filter_anisotropic")) {
        glGetFloatv(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT, &m_maxAnisotropy);
        set(kZPortAnisotropy);
    }
    if (m_version >= 3.1f) set(kZPortVersion31);
}

void CZGraphPort_OGL::ApplyDefaultState() {
    // Set the initial cached states.
    m_state = {};
    // This and the following calls bring OpenGL into line with the cached state, whatever the
    // context held before.
    SetClearColor(0, 0, 0);
    glClearDepth(1);
    glEnable(GL_DEPTH_TEST);
    glDepthMask(GL_TRUE);
    glDisable(GL_BLEND);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDisable(GL_CULL_FACE);
    glCullFace(GL_BACK);
    // The test stays on, so clearing is confined to the scissor rectangle as well.
    glEnable(GL_SCISSOR_TEST);
    glDisable(GL_LINE_SMOOTH);
    glDisable(GL_POINT_SMOOTH);
    glEnable(GL_DITHER);
    glDisable(GL_POLYGON_OFFSET_FILL);
    // Takes effect once the offset for filled polygons is switched on.
    glPolygonOffset(1, 1);
    glFrontFace(GL_CCW);
}

void CZGraphPort_OGL::ProbeOffscreenBuffer() {
    // A temporary object, used just to ask the driver; the buffers for drawing are separate
    // members.
    CZOffscreenBuffer probe;
    if (!probe.LoadEntryPoints(this)) return;
    m_capabilities |= 1u << kZPortOffscreenBuffer;
    if (probe.IsMultisampleUsable()) {
        m_capabilities |= 1u << kZPortMultisampleBuffer | 1u << kZPortMultisampleOffscreen;
    }
}

// Returns the pipeline chosen, or a failure if neither can be used. A stored choice is taken over
// without testing the programs.
int CZGraphPort_OGL::ChooseShaderPipeline(CZGraphicsSettings& settings, int requestedSamples) {
    if (ZGpuNeedsFixedPipeline()) {
        m_usesShaders = false;
        return 0;
    }

    // No pipeline has been chosen yet for this kind of format: check whether the driver accepts every
    // program.
    if (settings.GetPipelineSetting(m_hardwareAccelerated) == kZPipelineAutomatic) {
        // If samples were requested but neither surface nor offscreen frames have them, the fixed
        // pipeline is preferred where it exists. If it doesn't, shaders are tried even without
        // smooth edges.
        bool isSmooth = requestedSamples <= 1 || SupportsMultisample() || !IsFixedPipelineAvailable();
        bool works = false;
        if (isSmooth && HasCapability(kZPortGlslPrograms) && HasCapability(kZPortBufferObjects)) {
            bool usedShaders = m_usesShaders;
            // Switched on just for the test, because the port's methods follow this flag, and put
            // back afterwards since the decision comes later.
            m_usesShaders = true;
            ResetMatrixStacks();
            works = m_programs.InitForPort(this);
            m_usesShaders = usedShaders;
        }
        // If the programs fail and there is no fixed pipeline either, the setting stays automatic,
        // and the check below reports the failure.
        if (works || IsFixedPipelineAvailable()) settings.SetPipelineSetting(works, m_hardwareAccelerated);
    }

    int choice = settings.GetPipelineSetting(m_hardwareAccelerated);
    if (choice != kZPipelineFixed && choice != kZPipelineShaders) return kZFailed;
    m_usesShaders = choice == kZPipelineShaders;
    return choice;
}

void CZGraphPort_OGL::ApplyPipelineDefaults() {
    m_material.colorMaterial = true;
    if (!m_usesShaders) {
        glColorMaterial(GL_FRONT_AND_BACK, GL_AMBIENT_AND_DIFFUSE);
        glEnable(GL_COLOR_MATERIAL);
        // Replaces the limit for shaders that LoadEntryPoints may have set.
        m_lightLimit = GetGLInteger(GL_MAX_LIGHTS);
        glLightModeli(GL_LIGHT_MODEL_LOCAL_VIEWER, 1);
        glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 0);
        glDisable(GL_LIGHTING);
        if (HasCapability(kZPortSeparateSpecular)) {
            // Adds highlights after texturing, so that a dark texture doesn't dim them.
            glLightModeli(GL_LIGHT_MODEL_COLOR_CONTROL, GL_SEPARATE_SPECULAR_COLOR);
        }
        const float black[] = {0, 0, 0, 0};
        // OpenGL starts with some ambient light of its own; black leaves what the lights
        // themselves give.
        glLightModelfv(GL_LIGHT_MODEL_AMBIENT, black);
        glShadeModel(GL_SMOOTH);
        glDisable(GL_LINE_STIPPLE);
        glLineStipple(1, 0xFFFF);
        // Scaling in the model view matrix also changes the length of normals, which would falsify
        // the lighting.
        glEnable(GL_NORMALIZE);
    }
    glLineWidth(1);
    glGetFloatv(m_usesShaders ? GL_ALIASED_POINT_SIZE_RANGE : GL_POINT_SIZE_RANGE, m_state.pointSizeRange);
    // Offscreen frames smooth edges in both pipelines.
    if (HasCapability(kZPortMultisampleOffscreen))
        m_maxSamples = std::min(GetGLInteger(GL_MAX_SAMPLES), kMaxSamples);

    ResetMatrixStacks();
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    // Rows follow each other without padding. By default OpenGL expects each row to start at a
    // multiple of 4 bytes, so an RGB picture 5 pixels wide, with 15 bytes in a row, would be read
    // askew.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    m_maxTextureSize = GetGLInteger(GL_MAX_TEXTURE_SIZE);
    // The buffer must have at least the precision of the frame in each channel. Otherwise
    // AccumLoad and the methods after it keep the sums as floats in memory.
    m_accumUsable = GetGLInteger(GL_ACCUM_RED_BITS) >= GetGLInteger(GL_RED_BITS) &&
                    GetGLInteger(GL_ACCUM_GREEN_BITS) >= GetGLInteger(GL_GREEN_BITS) &&
                    GetGLInteger(GL_ACCUM_BLUE_BITS) >= GetGLInteger(GL_BLUE_BITS);
}

void CZGraphPort_OGL::InitAntialiasMode() {
    // Samples of the surface itself come first, as they need no separate buffer.
    m_antialiasMode = HasCapability(kZPortMultisampleSurface)     ? kZAntialiasSurface
                      : HasCapability(kZPortMultisampleOffscreen) ? kZAntialiasOffscreen
                                                                  : kZAntialiasNone;
}

// ---- Clearing and closing

void CZGraphPort_OGL::SetClearColor(float r, float g, float b) {
    ApplyClearColor(r, g, b, 0);
}

void CZGraphPort_OGL::ApplyClearColor(float r, float g, float b, float a) {
    m_clearColor = {r, g, b, a};
    // The clamped copy is for GDI, where 1.5 would give 382 and not fit into a byte.
    m_clearColor.Clamp();
    glClearColor(r, g, b, a);
    SetBkColor(m_hdc, RGB(int(m_clearColor.r * 255), int(m_clearColor.g * 255), int(m_clearColor.b * 255)));
}

void CZGraphPort_OGL::Finish() {
    glFinish();
}

// Also works for a port whose context was never created, and leaves the object ready for a new
// one.
void CZGraphPort_OGL::Close() {
    if (m_context) {
        // Release the objects first, with their own context current. Otherwise the calls would delete objects
        // of another context, and shared objects would outlive this one.
        if (!ZFailed(MakeCurrent())) ReleaseObjects();
        // Deselects the context before it is deleted.
        wglMakeCurrent(nullptr, nullptr);
        wglDeleteContext(m_context);
        m_context = nullptr;
    }
    FreeAccumulation();
    ResetToUnused();
}

void CZGraphPort_OGL::ReleaseObjects() {
    // Ends the frame before the buffers it may be drawn into are released below.
    EndOffscreenFrame();
    m_programs.ReleaseAll();
    // DeleteVertexBuffer goes by m_usesShaders, so this must run before ResetToUnused clears that
    // flag.
    if (m_dynamicBuffer) DeleteVertexBuffer(&m_dynamicBuffer);
    // In the texture ids, -1 stands for none.
    if (m_stippleTexture != -1) DeleteTexture(m_stippleTexture);
    for (const ImageTexture& texture : m_imageTextures) {
        if (texture.id != -1) DeleteTexture(texture.id);
    }
    if (m_multisampleBuffer) m_multisampleBuffer->Release();
    if (m_plainBuffer) m_plainBuffer->Release();
}

// Resets everything that belongs to a context.
void CZGraphPort_OGL::ResetToUnused() {
    m_multisampleBuffer.reset();
    m_plainBuffer.reset();
    m_capabilities = 0;
    m_sampleCount = 0;
    m_accumUsable = false;
    m_usesShaders = false;
    m_hardwareAccelerated = true;
    m_antialiasMode = kZAntialiasNone;
    *m_gl = {};
    m_maxSamples = 0;
    m_state = {};
    m_color = {1, 1, 1, 1};
    m_material = {};
    m_lights.clear();
    m_lightCount = 0;
    m_lightLimit = 0;
    m_vertexCache.Empty();
    // A new context starts with all arrays off; a stale flag here would make EnableAttribute skip
    // a call that is needed.
    m_attributeEnabled = {};
    m_dynamicBuffer = 0;
    m_dynamicCapacity = 0;
    m_clientVertices = nullptr;
    m_clientIndices = nullptr;
    // Likewise, remembered pointers would keep SetVertexArrays from passing them to a new context.
    m_clientArrays = {};
    m_textureUnits = {};
    m_textureUnitCount = 1;
    m_activeUnit = 0;
    m_imageTextures = {};
    m_stippleTexture = -1;
    m_perspectiveHint = -1;
    // A new object rather than a cleared one, because another port may share the old one and still
    // use it.
    m_textureParams = std::make_shared<CZTextureParams>();
    m_pickMode = 0;
    m_pickNames.clear();
    m_pickPaths.clear();
    m_width = m_height = -1;
    m_stripBottom = 0;
}

// ---- Programs

IZShaderProgram* CZGraphPort_OGL::SelectProgram(int id) {
    // Picking and the current colour are passed on each time. An id of 0 deselects the program, as
    // before drawing raw pixels.
    return m_programs.SelectProgram(id, this, IsPicking(), m_color);
}

IZShaderProgram* CZGraphPort_OGL::GetCurrentProgram() const {
    // Can be null, so callers check the result before they set anything.
    return m_programs.GetCurrent();
}

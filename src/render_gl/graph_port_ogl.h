// A graph port for OpenGL 1.1 and later, which uses the newer functions that the driver offers.
//
// This class does everything except creating a context: the windowed, windowless and memory ports derive from
// it (graph_port_contexts.h). Its sources follow the groups below: graph_port_ogl the core, _state render
// states, lights and material, _geometry vertices, _textures, _frame the surface and the matrices, _images
// and _picking.
#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "core/color.h"
#include "core/matrix4.h"
#include "core/rect.h"
#include "render_gl/graph_port.h"
#include "render_gl/shader_program_mgr.h"
#include "render_gl/texture_params.h"
#include "render_gl/vertex_cache.h"

class CZGraphicsSettings;
class CZOffscreenBuffer;
struct CZGLEntryPoints;
struct CZPixelFormatRequest;

// Render states are kept twice: OpenGL has them, and m_state, m_material and m_lights hold copies.
// The state getters answer from the copies and never ask the driver, so code that changes an
// OpenGL state directly leaves them wrong. Geometry takes one of two paths. The Begin and Vertex
// calls collect points in m_vertexCache together with m_color, while meshes go through the buffer
// and vertex array calls to DrawElements or DrawArrays.
class CZGraphPort_OGL : public IZGraphPort3D {
public:
    CZGraphPort_OGL();
    // A copy would own the same context and OpenGL objects a second time. This line also leaves
    // the class without a move constructor, which matters because m_matrices points to a stack
    // inside the port itself. Assignment is ruled out by the unique_ptr members.
    CZGraphPort_OGL(const CZGraphPort_OGL&) = delete;
    // Must be defined where CZOffscreenBuffer and CZGLEntryPoints are complete. They are only
    // declared here, and a unique_ptr cannot delete an incomplete type, so an inline or defaulted
    // body in this header would not compile.
    ~CZGraphPort_OGL() override;

    bool IsCurrent() const override;
    int MakeCurrent() override;
    int ReleaseCurrent() override;
    int GetKind() const override { return kZPortBase; }
    HGLRC GetContext() const override { return m_context; }
    void SetClipRect(const CZRect& rect) override;
    void ResetClipRect() override;
    void GetClipRect(CZRect* rect) const override;

    bool IsHardwareAccelerated() const override { return m_hardwareAccelerated; }
    // Takes the index of a bit, not a mask. The shift binds tighter than the &, so with
    // m_capabilities = 6 (binary 110) index 2 gives 6 >> 2 = 1, hence true, and index 3 gives 0.
    // The index must be between 0 and 31, because a shift by a negative number or by the full
    // width is undefined.
    bool HasCapability(int bitIndex) const override { return m_capabilities >> bitIndex & 1; }
    bool SupportsMultisample() const override;
    bool HasExtension(const char* name) const override;
    float GetGLVersion() const override { return m_version; }
    bool IsDesktopGL() const override { return true; }
    bool IsGLES() const override { return false; }
    bool UsesShaderPipeline() const override { return m_usesShaders; }
    int GetAntialiasMode() const override { return m_antialiasMode; }
    // Only stores the mode and makes no OpenGL call, so nothing already set up in the context
    // changes here.
    void SetAntialiasMode(int mode) override { m_antialiasMode = mode; }
    void Finish() override;
    void SetClearColor(float r, float g, float b) override;

    void SetLighting(bool on) override;
    bool IsLighting() const override { return m_state.lighting; }
    void SetTwoSidedLighting(bool on) override;
    bool IsTwoSidedLighting() const override { return m_state.twoSidedLighting; }
    // The index is not checked and must be below the size of m_lights. The pointer leads into that
    // vector, so it dangles once the vector grows and moves its elements. Writing through it
    // changes only the stored light; this call sends nothing to OpenGL.
    CZPortLight* GetLight(int index) override { return &m_lights[index]; }
    void SetSmoothShading(bool on) override;
    bool IsSmoothShading() const override { return m_state.smoothShading; }
    void SetPointSize(float size) override;
    float GetPointSize() const override { return m_state.pointSize; }
    void SetLineWidth(float width) override;
    float GetLineWidth() const override { return m_state.lineWidth; }
    void SetLineStippleEnabled(bool on) override;
    void SetLineStipple(int factor, uint16_t pattern) override;
    void EnableLineSmooth(bool nicest) override;
    void DisableLineSmooth() override;
    bool IsLineSmooth() const override { return m_state.lineSmooth; }
    void EnablePointSmooth(bool nicest) override;
    void DisablePointSmooth() override;
    bool IsPointSmooth() const override { return m_state.pointSmooth; }
    void EnableDither() override;
    void DisableDither() override;
    bool IsDither() const override { return m_state.dither; }
    int ReadPixels(int x, int y, int width, int height, int pixelType, int componentType, void* buffer,
                   size_t bufferSize) override;
    void SetTransparency(bool on) override;
    bool IsTransparency() const override { return m_state.transparency; }
    void SetOpaqueOnly(bool on) override;
    void SetCulling(bool on) override;
    bool IsCulling() const override { return m_state.culling; }
    void SetFrontFaceCCW(bool ccw) override;
    void SetPolygonMode(int mode) override;
    void SetPolygonOffsetEnabled(bool on) override;
    void SetPolygonOffset(float factor, float units) override;

    void DrawImage(int offsetX, int offsetY, int width, int height, const uint8_t* pixels, int pixelType,
                   const CZVector3& position) override;
    void DrawPixels(int width, int height, const uint8_t* pixels, int pixelType,
                    const CZVector3& position) override;
    void DrawImageRecord(const CZPixelRecord& record, float depth) override;
    int DrawBackgroundImage(int width, int height, const uint8_t* pixels, int pixelType,
                            float depth) override;

    // Like the other Begin calls, this only tells the vertex cache which primitive the following
    // vertices form. The points come from Vertex or Vertex3f, and End closes the primitive.
    void BeginLineLoop() override { m_vertexCache.Begin(kZPrimLineLoop); }
    void BeginLineStrip() override { m_vertexCache.Begin(kZPrimLineStrip); }
    void BeginLines() override { m_vertexCache.Begin(kZPrimLines); }
    void BeginPoints() override { m_vertexCache.Begin(kZPrimPoints); }
    void BeginTriangles() override { m_vertexCache.Begin(kZPrimTriangles); }
    void BeginTriangleFan() override { m_vertexCache.Begin(kZPrimTriangleFan); }
    void BeginTriangleStrip() override { m_vertexCache.Begin(kZPrimTriangleStrip); }
    void SetColor(const CZColor& color) override;
    void SetColor4f(float r, float g, float b, float a) override;
    // Points to the member itself, so the caller sees later colour changes through it. Copy the
    // colour to restore it afterwards.
    const CZColor* GetColor() const override { return &m_color; }
    // The current colour goes into the cache with the point. A colour therefore has to be set
    // before its vertex, and the vertices of one primitive may have different colours.
    void Vertex(const CZVector3& point) override { m_vertexCache.AddVertexColor(point, m_color); }
    void Vertex3f(float x, float y, float z) override { m_vertexCache.AddVertexXYZColor(x, y, z, m_color); }
    void End() override;

    void CreateVertexBuffer(const void* data, size_t size, unsigned* id) override;
    void DeleteVertexBuffer(unsigned* id) override;
    void CreateIndexBuffer(const void* data, size_t size, unsigned* id) override;
    void DeleteIndexBuffer(unsigned* id) override;
    void SetVertexArrays(unsigned bufferId, int stride, int position, int normal, int texCoord,
                         int color) override;
    void SetEdgeVertexArrays(unsigned bufferId, const CZVertexArrayLayout& layout, int attributeSet) override;
    void DisableVertexArrays() override;
    void BindIndexBuffer(unsigned id) override;
    void UnbindIndexBuffer() override;
    void EndVertexArrays() override;
    int DrawElements(int primitiveType, unsigned count, int indexType) override;
    int DrawArrays(int primitiveType, unsigned count) override;

    int GetLightCount() const override { return m_lightCount; }
    int GetLightLimit() const override { return m_lightLimit; }
    void SetLightCount(int count) override;
    void SetLight(int index, const CZPortLight& light) override;
    void EnableLights() override;
    void DisableLights() override;
    void SetMaterial(const CZColor& ambient, const CZColor& diffuse, const CZColor& specular,
                     const CZColor& emission, float shininess) override;
    void SetColorMaterial(bool on) override;
    bool IsColorMaterial() const override { return m_material.colorMaterial; }

    IZShaderProgram* SelectProgram(int id) override;
    IZShaderProgram* GetCurrentProgram() const override;
    void InvalidateProgramLights() override { m_programs.InvalidateLights(); }

    int BeginOffscreenFrame(int kind, int width, int height) override;
    void EndOffscreenFrame() override;

    int CreateTexture(int width, int height, const uint8_t* pixels, int pixelType, int bytesPerPixel,
                      bool mipmap, bool keepSize) override;
    void DeleteTexture(int id) override;
    int UpdateTexture(int id, int width, int height, const uint8_t* pixels, int pixelType) override;
    int CreateTextureBGR(int width, int height, const uint8_t* pixels) override;
    int UpdateTextureBGR(int id, int width, int height, const uint8_t* pixels) override;
    int BindTexture(int key, int id) override;
    void UnbindTexture(int key) override;
    bool IsTextureBound(int key) const override;
    int CountBoundTextures() const override;
    void UnbindAllTextures() override;
    int GetTextureUnit(int key) const override;
    void SetTextureEnvMode(int mode) override;
    void SetTextureWrap(bool repeatS, bool repeatT) override;
    void SetTextureFilterLinear(bool mipmap) override;
    void SetTextureFilterNearest(bool mipmap) override;
    void SetTextureBorderColor(const CZColor& color) override;
    void SetTextureEnvColor(const CZColor& color) override;
    int CreateCubeTexture(int size, const uint8_t* pixels, int pixelType, int bytesPerPixel, bool mipmap,
                          bool keepSize) override;

    void MatrixModeModelView() override;
    void MatrixModeProjection() override;
    void MatrixModeTexture() override;
    const CZMatrix4& GetTextureMatrix(int key) const override;
    // The stack must hold at least one matrix, since back() of an empty vector is undefined. The
    // reference is to an element of the vector: a push may move it and a pop destroys it, so copy
    // the matrix if it has to outlive either.
    const CZMatrix4& GetModelViewMatrix() const override { return m_modelView.back(); }
    const CZMatrix4& GetProjectionMatrix() const override { return m_projection.back(); }
    void PushMatrix() override;
    void PopMatrix() override;
    void LoadIdentity() override;
    void ScaleV(const CZVector3& factors) override;
    void Scale(float x, float y, float z) override;
    void RotateV(float degrees, const CZVector3& axis) override;
    void Rotate(float degrees, float x, float y, float z) override;
    void TranslateV(const CZVector3& offset) override;
    void Translate(float x, float y, float z) override;
    void MultMatrix(const CZMatrix4& matrix) override;

    // m_width counts the enlarged surface, and callers get the size without the sampling factor:
    // 1600 with a sampling of 2 gives 800. The division drops a remainder, so 1601 gives 800 too.
    // m_sampling must never be 0. Before a size is set, the result is -1 with the initial sampling
    // of 1.
    int GetWidth() const override { return m_width / m_sampling; }
    int GetHeight() const override { return m_height / m_sampling; }
    void GetPortRect(CZRect* rect) const override;
    void SetSampling(int sampling) override;
    void RefreshSizeFromViewport() override;

    void EnableColorWrite() override;
    void DisableColorWrite() override;
    bool IsColorWrite() const override { return m_state.colorWrite; }
    void EnableDepthWrite() override;
    void DisableDepthWrite() override;
    bool IsDepthWrite() const override { return m_state.depthWrite; }
    void SetDepthFunc(int code) override;
    void EnableDepthTest() override;
    void DisableDepthTest() override;
    bool IsDepthTest() const override { return m_state.depthTest; }
    void EnableScissor() override;
    void DisableScissor() override;
    bool IsScissor() const override { return m_state.scissor; }

    // The three accumulation calls follow the operations of glAccum: load replaces the sums,
    // accumulate adds to them, return writes them back, each multiplied by its value. To average
    // four passes, call AccumLoad(0.25) after the first, Accumulate(0.25) after each of the other
    // three and AccumReturn(1) at the end; the weights then add up to 1. Starting with Accumulate
    // would add to whatever the sums held before.
    void AccumLoad(float value) override;
    void Accumulate(float value) override;
    void AccumReturn(float value) override;
    int GetSampleCount() const override { return m_sampleCount; }

    void SetPickName(int kind, CZObject* object) override;
    void PushPickName() override;
    void PopPickName() override;
    // Opens a pick that EndPick closes and collects. The objects are drawn in between, with
    // SetPickName, PushPickName and PopPickName telling which object the drawing belongs to;
    // pushes and pops have to balance.
    int BeginPick(const CZPickRequest& request) override;
    void EndPick(std::vector<CZPickHit>* hits) override;

    // Releases all objects of the port and its context. It can then be initialised again.
    virtual void Close();
    virtual void BuildStippleTexture(int factor, uint16_t pattern);
    virtual void UploadDynamicVertices(const void* data, size_t size);

    // Any mode other than 0 counts as picking.
    bool IsPicking() const { return m_pickMode != 0; }
    // OpenGL 3.1 removed the fixed pipeline from the core, so from that version on the capability
    // bit decides. Version 3.0 gives true without the bit, 4.6 only with it. The f suffix matters:
    // the float 3.1f is slightly less than the double 3.1, so a comparison with plain 3.1 would
    // count version 3.1 as older. Before the version is known, m_version is 0 and the result is
    // true.
    bool IsFixedPipelineAvailable() const { return m_version < 3.1f || HasCapability(kZPortVersion31); }
    // Chooses one of the two pipelines, and stores the choice in the settings for all later ports with the
    // same kind of format. Returns 1 for GLSL programs, 0 for the fixed pipeline, -1 if neither works.
    int ChooseShaderPipeline(CZGraphicsSettings& settings, int requestedSamples);

protected:
    // The steps in which a concrete port sets itself up.
    bool SetPixelFormat(const CZPixelFormatRequest& request, CZGraphicsSettings& settings);
    // Creates the context and makes it current. It shares textures and buffers with an earlier port, if
    // given. Both ports must be accelerated, or neither.
    int CreateContext(IZGraphPort3D* share);
    void SetSurfaceSize(int width, int height);
    // Comes after SetPixelFormat and CreateContext. WGL creates a context only for a device
    // context whose pixel format is set, and OpenGL answers queries about version, extensions and
    // limits only while a context is current.
    int InitCapabilities(CZGraphicsSettings& settings, int requestedSamples);

    void ApplyClearColor(float r, float g, float b, float a);
    // The part of Clear that all ports have in common; the scissor box covers area while it clears.
    void ClearArea(const CZRect& area, bool clearDepth);
    void FreeAccumulation();

    HGLRC m_context = nullptr;
    HDC m_hdc = nullptr;
    // The size includes the sampling factor, which GetWidth and GetHeight divide out again. -1
    // means that no size has been set yet.
    int m_width = -1;
    int m_height = -1;
    int m_sampling = 1;
    int m_stripBottom = 0;  // the lowest row of the current strip
    CZRect m_clip;
    CZRect m_effectiveClip;
    // One bit for each capability, read by HasCapability. With the initial 0, every capability
    // counts as absent.
    unsigned m_capabilities = 0;
    bool m_accumUsable = false;  // OpenGL has an accumulation buffer for the surface
    bool m_usesShaders = false;
    int m_sampleCount = 0;
    bool m_hardwareAccelerated = true;
    CZColor m_clearColor{0, 0, 0, 0};

    std::unique_ptr<CZOffscreenBuffer> m_multisampleBuffer;
    std::unique_ptr<CZOffscreenBuffer> m_plainBuffer;
    // Owns nothing. The two unique_ptr members above own their buffers, so resetting the one this
    // points to without clearing this pointer would leave it dangling.
    CZOffscreenBuffer* m_currentBuffer = nullptr;

private:
    // The states as OpenGL holds them after InitCapabilities.
    struct RenderState {
        bool lighting = false;
        bool twoSidedLighting = false;
        bool smoothShading = true;
        bool lineSmooth = false;
        bool pointSmooth = false;
        bool dither = true;
        bool transparency = false;
        bool opaqueOnly = false;
        bool culling = false;
        bool colorWrite = true;
        bool depthWrite = true;
        // A new OpenGL context has the depth test off, so this value is true only after the test
        // has been switched on during setup. Changing a default in this struct without changing
        // the setup makes the getters lie.
        bool depthTest = true;
        int depthFunc = kZDepthLess;
        // Off in a new context as well. It has to be on for the scissor box to limit a clear, as
        // ClearArea needs, because glClear otherwise covers the whole surface.
        bool scissor = true;
        float lineWidth = 1;
        float pointSize = 1;
        float pointSizeRange[2] = {1, 1};
        bool lineStipple = false;
        int stippleFactor = 1;
        // All 16 bits are set, so each pixel of a line is drawn and the line is solid.
        uint16_t stipplePattern = 0xFFFF;
        bool polygonOffset = false;
        // OpenGL itself starts with 0 for the factor and the units, so switching the offset on has
        // no effect there until these values have been sent too.
        float offsetFactor = 1;
        float offsetUnits = 1;
        bool frontFaceCCW = true;
    };
    // The colours and the shininess are the initial values of OpenGL's own material.
    struct Material {
        CZColor ambient{0.2f, 0.2f, 0.2f, 1};
        CZColor diffuse{0.8f, 0.8f, 0.8f, 1};
        CZColor specular{0, 0, 0, 1};
        CZColor emission{0, 0, 0, 1};
        float shininess = 0;
        bool colorMaterial = false;  // the current colour is also the ambient and diffuse one
        // Starts as true, so the stored values count as not yet sent. With colour material on,
        // OpenGL overwrites its ambient and diffuse colours with each new current colour, so its
        // values can drift from these without any call to SetMaterial.
        bool resend = true;          // OpenGL may have other values
    };
    // The source of an attribute in the fixed pipeline.
    struct ClientArray {
        const uint8_t* data = nullptr;
        int stride = 0;
        // Compares the address and the stride, not the data behind them. That is enough to tell
        // whether OpenGL has the right pointer, because it keeps the address and reads the memory
        // at the time of the draw: new vertices at the same address need no new pointer.
        bool operator==(const ClientArray&) const = default;
    };
    struct TextureUnit {
        int key = 0;
        // -1 means no texture. 0 is a valid name to bind in OpenGL, that of the default texture.
        int id = -1;
        int envMode = kZEnvModulate;
        // A snapshot to compare with a later count. OpenGL may give the name of a deleted texture
        // to a new one, so an equal id alone does not prove that the same texture is still bound.
        int deletions = 0;  // of textures, when this one was bound
    };
    struct ImageTexture {
        int width = 0;
        int height = 0;
        int pixelType = 0;
        int id = -1;
    };
    // Where and how a picture is drawn.
    struct ImagePlacement {
        bool textured;      // drawn as a texture, not as pixels
        float x, y, depth;  // of the lower left corner: in pixels, and normalised
        // A picture whose left edge lies 30 pixels left of the surface has a skipX of 30. Such a
        // picture cannot simply start at its true corner: OpenGL marks a raster position outside
        // the view volume as invalid, and glDrawPixels then draws nothing at all.
        int skipX, skipY;   // pixels outside the surface, to the left and below
        bool lighting;      // whether to switch it back on
        bool blended;       // whether to switch transparency off
    };
    using MatrixStack = std::vector<CZMatrix4>;

    // Core.
    void LoadExtensionList();
    void LoadEntryPoints(int requestedSamples);
    void ProbeOffscreenBuffer();
    void ApplyDefaultState();
    void ApplyPipelineDefaults();
    void InitAntialiasMode();
    void ReleaseObjects();
    void ResetToUnused();

    // Render states.
    void SwitchGL(unsigned glSwitch, bool on);
    void ApplyColorMask();
    void SetFixedSwitch(bool* state, bool on, unsigned glSwitch);
    // The state pointer must be the copy that belongs to glSwitch. With a mismatched pair, one
    // getter would report a change that happened to another state.
    void SetSwitch(bool* state, bool on, unsigned glSwitch);
    void StoreColor(const CZColor& color);

    // Geometry.
    void EnableAttribute(int index, bool on);
    void SetAttribute(int index, int components, int offset, int stride, bool bytes = false);
    void SetMeshAttributes(unsigned bufferId, const CZVertexArrayLayout& layout, int attributeSet);
    void PrepareDraw(int primitiveType);
    void ComputeStippleCoordinates();

    // Textures.
    int ActivateUnit(int unit);
    int BindUnderKey(int key, int id);
    int BindExclusively(int key, int id);
    void DisableTarget(int key);
    void EnableTarget(int key);
    void SetReflectionCombiner();
    void ReleaseUnit(int unit);
    int NewTexture(int key);
    int FindTextureSize(int* width, int* height, int pixelType, bool cube);
    int UploadImage(unsigned target, int pixelType, int width, int height, const uint8_t* pixels,
                    bool buildMipmaps, bool keepSize);
    const ImageTexture* GetImageTexture(int width, int height, int pixelType);
    CZTextureParams::Values* GetBoundParams();
    void SetTextureFilter(int minFilter, int magFilter);

    // Frame.
    void ResetMatrixStacks();
    void LoadCurrentMatrix();
    void Ortho(float left, float right, float bottom, float top, float nearPlane, float farPlane);

    // Pictures.
    bool BeginImage(int offsetX, int offsetY, int width, int height, int pixelType, const CZVector3& position,
                    ImagePlacement* placement);
    // Needs the same placement that BeginImage filled, because it tells which states to restore.
    // ImagePlacement has no default values, so an unfilled one would switch lighting and
    // transparency at random.
    void EndImage(const ImagePlacement& placement);
    void DrawTexturedQuad(float left, float bottom, float right, float top, float depth, int width,
                          int height, const uint8_t* pixels, int pixelType, int envMode);
    void DrawRaster(const ImagePlacement& placement, int width, int height, const uint8_t* pixels,
                    int pixelType);

    // Picking.
    void SetPickColor(const CZColor& color);
    void ApplyPickStates(bool on);

    // WGL guarantees the addresses of newer functions only for contexts with the same pixel
    // format, so each port holds its own table.
    std::unique_ptr<CZGLEntryPoints> m_gl;
    float m_version = 0;
    // A binary search by name works only while the order holds, so a name added later has to go to
    // its sorted place.
    std::vector<std::string> m_extensions;  // sorted
    int m_extensionError = 0;
    int m_antialiasMode = kZAntialiasNone;
    float m_maxAnisotropy = 0;
    int m_maxTextureSize = 0;
    int m_maxSamples = 0;
    CZShaderProgramMgr m_programs;

    RenderState m_state;
    CZColor m_color{1, 1, 1, 1};
    Material m_material;
    std::vector<CZPortLight> m_lights;  // never shrinks below the light count
    int m_lightCount = 0;
    int m_lightLimit = 0;

    CZVertexCache m_vertexCache;
    // Indexed by the attribute number, so SetAttribute and EnableAttribute can take 0 to 4. The
    // array does not check the index.
    std::array<bool, 5> m_attributeEnabled{};
    unsigned m_dynamicBuffer = 0;
    // Belongs to m_dynamicBuffer and has to return to 0 with it; otherwise new data could seem to
    // fit into a buffer that no longer exists.
    size_t m_dynamicCapacity = 0;
    // The data that the fixed pipeline uses in place of buffers, in the caller's memory.
    const uint8_t* m_clientVertices = nullptr;
    // Not owned. The caller has to keep the indices alive until the draw call returns, because
    // OpenGL reads them only then.
    const void* m_clientIndices = nullptr;
    std::array<ClientArray, 4> m_clientArrays;  // as OpenGL has them

    std::array<TextureUnit, 4> m_textureUnits;
    // How many entries of m_textureUnits may be used, so at most 4. OpenGL 1.1 without
    // multitexturing has just the one.
    int m_textureUnitCount = 1;
    int m_activeUnit = 0;
    std::array<ImageTexture, 4> m_imageTextures;  // one for each channel count
    int m_stippleTexture = -1;
    int m_perspectiveHint = -1;
    // Wrap and filters of every texture; common to the ports that share their textures.
    std::shared_ptr<CZTextureParams> m_textureParams;

    MatrixStack m_modelView;
    MatrixStack m_projection;
    // OpenGL has a texture matrix for each unit, so this array needs as many stacks as
    // m_textureUnits has entries.
    std::array<MatrixStack, 4> m_texture;
    // Null until a matrix mode is chosen, so a mode has to be set before the first matrix call. It
    // points to the stack, not to a matrix in it, and therefore stays valid when a push moves the
    // elements.
    MatrixStack* m_matrices = nullptr;  // of the current mode

    // Neither this array nor the next knows its length. Code that indexes them has to take the
    // bounds from elsewhere, and arrays made for one surface size do not fit a larger one.
    std::unique_ptr<float[]> m_accumulation;
    std::unique_ptr<float[]> m_accumScratch;

    int m_pickMode = 0;
    CZRect m_pickRect;
    std::vector<CZPickName> m_pickNames;
    // Holds complete copies of name lists, so later changes to m_pickNames leave the paths already
    // recorded as they were.
    std::vector<std::vector<CZPickName>> m_pickPaths;
};

// The one interface through which the engine draws.
//
// Viewers, shapes, materials, overlays and the picker draw through a graph port and never call OpenGL. It has
// two pipelines, OpenGL's fixed functions and GLSL programs, and chooses one when it is initialised. Every
// render state is cached: setting a value that a port already holds costs nothing, and getters return the
// cached values. Positions and rectangles of the surface count y from the bottom. To draw, the port must be
// current (MakeCurrent).
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "core/color.h"
#include "core/vectors.h"
#include "platform/types.h"

struct CZMatrix4;
class CZObject;
struct CZRect;
class IZShaderProgram;

enum EZGraphPortKind : int {
    kZPortBase = 1,
    kZPortMemory = 2,
    kZPortWindowed = 3,
    kZPortWindowless = 5,
};

// Capabilities of a port: the bit indices for HasCapability.
enum EZPortCapability : int {
    kZPortSeparateSpecular = 0,
    kZPortEdgeClamp = 1,
    kZPortMultitexture = 2,
    kZPortMultisampleSurface = 3,
    kZPortCubeMaps = 4,
    kZPortAnisotropy = 7,
    kZPortAnyTextureSize = 8,
    kZPortGlslPrograms = 9,
    kZPortBufferObjects = 10,
    kZPortVersion31 = 11,
    kZPortMultisampleBuffer = 12,
    kZPortOffscreenBuffer = 13,
    kZPortIsMemoryPort = 14,
    kZPortMipmapGeneration = 15,
    kZPortMultisampleOffscreen = 16,
};

enum EZAntialiasMode : int {
    kZAntialiasNone = 0,
    kZAntialiasSurface = 1,    // the surface itself has several samples a pixel
    kZAntialiasOffscreen = 2,  // frames are drawn into a multisampled offscreen buffer
};

// The offscreen buffer in which Clear begins a frame.
enum EZOffscreenKind : int {
    kZOffscreenNone = 0,
    kZOffscreenMultisample = 1,
    kZOffscreenPlain = 2,
};

enum EZPrimitiveType : int {
    kZPrimTriangles = 0,
    kZPrimTriangleStrip = 1,
    kZPrimTriangleFan = 2,
    kZPrimLines = 3,
    kZPrimLineStrip = 4,
    kZPrimLineLoop = 5,
    kZPrimPoints = 6,
};

// The number type of an array: of indices, or of pixels that are read back.
enum EZComponentType : int {
    kZComponentFloat = 2,
    kZComponentInt = 3,
    kZComponentUInt = 4,
    kZComponentLong = 5,
    kZComponentULong = 6,
    kZComponentShort = 7,
    kZComponentUShort = 8,
    kZComponentByte = 9,
    kZComponentUByte = 10,
};

// How a texture is combined with the colour below it.
enum EZTextureEnvMode : int {
    kZEnvModulate = 0,
    kZEnvReplace = 1,
    kZEnvDecal = 2,
};

enum EZPolygonMode : int {
    kZPolygonPoints = 0,
    kZPolygonLines = 1,
    kZPolygonFilled = 2,
};

enum EZDepthFunc : int {
    kZDepthLess = 0,
    kZDepthLessEqual = 1,
    kZDepthEqual = 2,
};

// The keys under which textures are bound, one for each use. GetTextureUnit returns the unit of a key.
constexpr int kZTextureColor = 0x1100001;      // pictures on a surface
constexpr int kZTextureSphereMap = 0x2100001;  // the environment as a sphere map
constexpr int kZTextureCubeMap = 0x4100001;    // the environment as a cube map

// One light of a port. SetLight fills in the position and direction in eye space.
struct CZPortLight {
    bool directional = false;  // shines from everywhere in one direction
    bool point = false;        // shines from a position in all directions
    bool spot = false;         // shines from a position into a cone
    CZVector3 position{0, 0, 0};
    CZVector3 direction{0, 0, 1};  // in which the light shines
    CZVector3 eyePosition{0, 0, 0};
    CZVector3 eyeDirection{0, 0, 1};         // towards a directional light; along the cone of a spot light
    float attenuation[3] = {1, 0, 0};        // constant, linear, quadratic
    float spotAngle = 0.78539816339744831f;  // the whole cone, in radians
    float spotExponent = 0;                  // 0 to 1
    CZColor ambient{1, 1, 1, 1};
    CZColor diffuse{1, 1, 1, 1};
    CZColor specular{1, 1, 1, 1};
    float intensity = 1;  // brightness in toon drawings
};

// Interleaved vertices: where each attribute begins, in bytes; -1 for one that is absent. Positions,
// control points and normals are three floats, texture coordinates two, colours four bytes.
struct CZVertexArrayLayout {
    const void* data = nullptr;
    size_t size = 0;
    int stride = 0;
    int position = -1;
    int controlPoint = -1;
    int controlPoint2 = -1;
    int normal = -1;
    int normal2 = -1;
    int texCoord = -1;
    int color = -1;
};

// A pick by colour: finds out what is drawn in a rectangle.
struct CZPickRequest {
    int mode = 1;         // not 0; in mode 2 only names of kind 3 can be hit
    double x = 0, y = 0;  // the middle of the rectangle
    double width = 0, height = 0;
};

struct CZPickName {
    int kind = 0;
    CZObject* object = nullptr;
};

struct CZPickHit {
    std::vector<CZPickName> path;  // from the outermost name to the innermost
    uint32_t pixels = 0;
};

// A picture kept by a viewer: rows from the bottom up, without padding.
struct CZPixelRecord {
    std::vector<uint8_t> pixels;
    int height = 0;
    int width = 0;
    int pixelType = 0;  // an EZPixelType
};

class IZGraphPort3D {
public:
    virtual ~IZGraphPort3D() = default;

    // The context.
    virtual bool IsCurrent() const = 0;
    virtual int MakeCurrent() = 0;
    virtual int ReleaseCurrent() = 0;
    virtual HWND GetWindow() const { return nullptr; }
    // Copies the finished picture of a windowless port onto a page; targetRect is measured from the bottom of
    // the target.
    virtual void PresentToDC(HDC hdc, int targetHeight, const CZRect& targetRect) {}
    virtual int GetKind() const = 0;
    virtual HGLRC GetContext() const = 0;

    virtual void SetClipRect(const CZRect& rect) = 0;
    virtual void ResetClipRect() = 0;
    virtual void GetClipRect(CZRect* rect) const = 0;

    // Properties of the port.
    virtual bool IsHardwareAccelerated() const = 0;
    virtual bool HasCapability(int bitIndex) const = 0;
    virtual bool SupportsMultisample() const = 0;
    virtual bool HasExtension(const char* name) const = 0;
    virtual float GetGLVersion() const = 0;
    virtual bool IsDesktopGL() const = 0;
    virtual bool IsGLES() const = 0;
    virtual bool UsesShaderPipeline() const = 0;
    virtual int GetAntialiasMode() const = 0;
    virtual void SetAntialiasMode(int mode) = 0;

    // A frame.
    virtual void Clear(int offscreenKind, bool clearDepth) = 0;
    virtual int EndFrame(bool present) = 0;
    virtual void Finish() = 0;
    virtual void SwapBuffers() = 0;
    virtual void SetClearColor(float r, float g, float b) = 0;

    // Render states.
    virtual void SetLighting(bool on) = 0;
    virtual bool IsLighting() const = 0;
    virtual void SetTwoSidedLighting(bool on) = 0;
    virtual bool IsTwoSidedLighting() const = 0;
    virtual CZPortLight* GetLight(int index) = 0;  // index below the light count
    virtual void SetSmoothShading(bool on) = 0;
    virtual bool IsSmoothShading() const = 0;
    virtual void SetPointSize(float size) = 0;
    virtual float GetPointSize() const = 0;
    virtual void SetLineWidth(float width) = 0;
    virtual float GetLineWidth() const = 0;
    virtual void SetLineStippleEnabled(bool on) = 0;
    virtual void SetLineStipple(int factor, uint16_t pattern) = 0;
    virtual void EnableLineSmooth(bool nicest) = 0;
    virtual void DisableLineSmooth() = 0;
    virtual bool IsLineSmooth() const = 0;
    virtual void EnablePointSmooth(bool nicest) = 0;
    virtual void DisablePointSmooth() = 0;
    virtual bool IsPointSmooth() const = 0;
    virtual void EnableDither() = 0;
    virtual void DisableDither() = 0;
    virtual bool IsDither() const = 0;
    // Reads a rectangle of the frame, bottom row first. Returns width * height * channels; a buffer
    // (bufferSize in bytes) that is too small stays untouched.
    virtual int ReadPixels(int x, int y, int width, int height, int pixelType, int componentType,
                           void* buffer, size_t bufferSize) = 0;
    virtual void SetTransparency(bool on) = 0;
    virtual bool IsTransparency() const = 0;
    // Draws only points that are nearly opaque, slightly behind their place so that they hide no print there.
    virtual void SetOpaqueOnly(bool on) {}
    virtual void SetCulling(bool on) = 0;
    virtual bool IsCulling() const = 0;
    virtual void SetFrontFaceCCW(bool ccw) = 0;
    virtual void SetPolygonMode(int mode) = 0;
    virtual void SetPolygonOffsetEnabled(bool on) = 0;
    virtual void SetPolygonOffset(float factor, float units) = 0;

    // Pictures, rows from the bottom up, of any EZPixelType. The position is in normalised device
    // coordinates; the pixel at the offset is drawn there.
    virtual void DrawImage(int offsetX, int offsetY, int width, int height, const uint8_t* pixels,
                           int pixelType, const CZVector3& position) = 0;
    virtual void DrawPixels(int width, int height, const uint8_t* pixels, int pixelType,
                            const CZVector3& position) = 0;
    virtual void DrawImageRecord(const CZPixelRecord& record, float depth) = 0;
    // Stretches the picture over the whole surface.
    virtual int DrawBackgroundImage(int width, int height, const uint8_t* pixels, int pixelType,
                                    float depth) = 0;

    // Immediate primitives: begin one, add its vertices in the current colour, end it.
    virtual void BeginLineLoop() = 0;
    virtual void BeginLineStrip() = 0;
    virtual void BeginLines() = 0;
    virtual void BeginPoints() = 0;
    virtual void BeginTriangles() = 0;
    virtual void BeginTriangleFan() = 0;
    virtual void BeginTriangleStrip() = 0;
    virtual void SetColor(const CZColor& color) = 0;
    virtual void SetColor4f(float r, float g, float b, float a) = 0;
    virtual const CZColor* GetColor() const = 0;
    virtual void Vertex(const CZVector3& point) = 0;
    virtual void Vertex3f(float x, float y, float z) = 0;
    virtual void End() = 0;

    // Geometry in buffers. The fixed pipeline remembers only the caller's pointer, so the data must live
    // until it is drawn; at most one vertex and one index buffer are then in use at a time.
    virtual void CreateVertexBuffer(const void* data, size_t size, unsigned* id) = 0;
    virtual void DeleteVertexBuffer(unsigned* id) = 0;  // sets the id to 0
    virtual void CreateIndexBuffer(const void* data, size_t size, unsigned* id) = 0;
    virtual void DeleteIndexBuffer(unsigned* id) = 0;  // sets the id to 0
    // Offsets in bytes; -1 for an attribute that is absent or not wanted.
    virtual void SetVertexArrays(unsigned bufferId, int stride, int position, int normal, int texCoord,
                                 int color) = 0;
    // For the shader pipeline: attributeSet is the selected program's GetAttributeSet.
    virtual void SetEdgeVertexArrays(unsigned bufferId, const CZVertexArrayLayout& layout,
                                     int attributeSet) = 0;
    virtual void DisableVertexArrays() = 0;
    virtual void BindIndexBuffer(unsigned id) = 0;
    virtual void UnbindIndexBuffer() = 0;
    virtual void EndVertexArrays() = 0;
    // Both count primitives, not vertices: for two triangles, count is 2.
    virtual int DrawElements(int primitiveType, unsigned count, int indexType) = 0;
    virtual int DrawArrays(int primitiveType, unsigned count) = 0;

    // Lights are placed by the model-view matrix that is current at SetLight.
    virtual int GetLightCount() const = 0;
    virtual int GetLightLimit() const = 0;
    virtual void SetLightCount(int count) = 0;
    virtual void SetLight(int index, const CZPortLight& light) = 0;
    virtual void EnableLights() = 0;
    virtual void DisableLights() = 0;
    virtual void SetMaterial(const CZColor& ambient, const CZColor& diffuse, const CZColor& specular,
                             const CZColor& emission, float shininess) = 0;  // shininess 0 to 1
    virtual void SetColorMaterial(bool on) = 0;
    virtual bool IsColorMaterial() const = 0;

    // Programs of the library, by id; 0 selects none. Null for an unknown id.
    virtual IZShaderProgram* SelectProgram(int id) = 0;
    virtual IZShaderProgram* GetCurrentProgram() const = 0;
    virtual void InvalidateProgramLights() = 0;

    virtual int BeginOffscreenFrame(int kind, int width, int height) = 0;
    virtual void EndOffscreenFrame() = 0;

    // Textures. Creating one returns its id or -1. Creating or updating a texture leaves none bound under its
    // key.
    virtual int CreateTexture(int width, int height, const uint8_t* pixels, int pixelType, int bytesPerPixel,
                              bool mipmap, bool keepSize) = 0;
    virtual void DeleteTexture(int id) = 0;
    virtual int UpdateTexture(int id, int width, int height, const uint8_t* pixels, int pixelType) = 0;
    virtual int CreateTextureBGR(int width, int height, const uint8_t* pixels) = 0;
    virtual int UpdateTextureBGR(int id, int width, int height, const uint8_t* pixels) = 0;
    virtual int BindTexture(int key, int id) = 0;
    virtual void UnbindTexture(int key) = 0;
    virtual bool IsTextureBound(int key) const = 0;
    virtual int CountBoundTextures() const = 0;
    virtual void UnbindAllTextures() = 0;
    virtual int GetTextureUnit(int key) const = 0;  // -1 when no unit holds the key
    // The mode belongs to the active unit, wrapping and filters to the bound texture. Repeated calls are
    // cheap, so set them after every bind.
    virtual void SetTextureEnvMode(int mode) = 0;
    virtual void SetTextureWrap(bool repeatS, bool repeatT) = 0;
    virtual void SetTextureFilterLinear(bool mipmap) = 0;
    virtual void SetTextureFilterNearest(bool mipmap) = 0;
    virtual void SetTextureBorderColor(const CZColor& color) = 0;
    virtual void SetTextureEnvColor(const CZColor& color) = 0;
    // Six square pictures, one after the other, for the faces -Z, +Z, -Y, +Y, -X, +X.
    virtual int CreateCubeTexture(int size, const uint8_t* pixels, int pixelType, int bytesPerPixel,
                                  bool mipmap, bool keepSize) = 0;

    // Matrices, on a stack for each mode; the texture mode has one for each texture unit.
    virtual void MatrixModeModelView() = 0;
    virtual void MatrixModeProjection() = 0;
    virtual void MatrixModeTexture() = 0;
    virtual const CZMatrix4& GetTextureMatrix(int key) const = 0;
    virtual const CZMatrix4& GetModelViewMatrix() const = 0;
    virtual const CZMatrix4& GetProjectionMatrix() const = 0;
    virtual void PushMatrix() = 0;
    virtual void PopMatrix() = 0;
    virtual void LoadIdentity() = 0;
    virtual void ScaleV(const CZVector3& factors) = 0;
    virtual void Scale(float x, float y, float z) = 0;
    virtual void RotateV(float degrees, const CZVector3& axis) = 0;
    virtual void Rotate(float degrees, float x, float y, float z) = 0;
    virtual void TranslateV(const CZVector3& offset) = 0;
    virtual void Translate(float x, float y, float z) = 0;
    virtual void MultMatrix(const CZMatrix4& matrix) = 0;

    // The size of the picture. All sizes in pixels refer to it: of lines, points, pictures and texts.
    virtual int GetWidth() const = 0;
    virtual int GetHeight() const = 0;
    // The surface, in pixels of its own: a picture can be drawn larger, to be reduced to its size.
    virtual void GetPortRect(CZRect* rect) const = 0;
    // The number of surface pixels per picture pixel, in each direction. The port must be current.
    virtual void SetSampling(int sampling) = 0;
    // The part of the surface that fits into memory, usually all of it. A large picture is drawn in strips:
    // draw everything again after each SelectNextStrip that returns true.
    virtual void GetStrip(CZRect* rect) const { GetPortRect(rect); }
    virtual bool SelectNextStrip() { return false; }
    virtual int Resize(int width, int height) = 0;
    virtual void RefreshSizeFromViewport() = 0;

    // Masks and tests for writing to the frame.
    virtual void EnableColorWrite() = 0;
    virtual void DisableColorWrite() = 0;
    virtual bool IsColorWrite() const = 0;
    virtual void EnableDepthWrite() = 0;
    virtual void DisableDepthWrite() = 0;
    virtual bool IsDepthWrite() const = 0;
    virtual void SetDepthFunc(int code) = 0;
    virtual void EnableDepthTest() = 0;
    virtual void DisableDepthTest() = 0;
    virtual bool IsDepthTest() const = 0;
    virtual void EnableScissor() = 0;
    virtual void DisableScissor() = 0;
    virtual bool IsScissor() const = 0;

    // Adds up frames: AccumLoad stores the first, Accumulate adds another, AccumReturn draws the sum. Each
    // multiplies by value.
    virtual void AccumLoad(float value) = 0;
    virtual void Accumulate(float value) = 0;
    virtual void AccumReturn(float value) = 0;

    virtual int GetSampleCount() const = 0;

    // Picking by colour. Between BeginPick and EndPick, everything drawn after SetPickName counts as a hit of
    // the names that are then on the stack. After PushPickName and PopPickName, nothing is hit until the next
    // name is set.
    virtual void SetPickName(int kind, CZObject* object) = 0;
    virtual void PushPickName() = 0;
    virtual void PopPickName() = 0;
    virtual bool IsPointOpaque(int x, int y) const { return true; }  // y from the top
    virtual int BeginPick(const CZPickRequest& request) = 0;
    virtual void EndPick(std::vector<CZPickHit>* hits) = 0;
};

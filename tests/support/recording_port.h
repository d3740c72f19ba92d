// A graph port that draws nothing. It records the calls that it receives, and returns the answers set by the
// test.
//
// States and matrices behave as on a real port, so code that saves and restores them works. Immediate
// primitives are recorded with their points, everything else as texts such as "SetLineWidth(2)".
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/matrix4.h"
#include "core/rect.h"
#include "render_gl/graph_port.h"
#include "render_gl/shader_program.h"

// A shader program that records the values of its uniforms.
class CZRecordedProgram : public IZShaderProgram {
public:
    // Holds the last value of each uniform, not a history: SetInt, SetFloat and SetVec2 replace
    // the whole vector. Integers are kept as floats too, so SetInt(3, 2) leaves uniforms[3] equal
    // to {2.0f}, and a test compares it as a float.
    std::map<int, std::vector<float>> uniforms;
    // This and attributeSet are plain answers for the getters below. A test that needs another
    // lighting path sets them on the program directly.
    int lightingMode = kZLightingNone;
    int attributeSet = 0;

    void SetColor(int uniform, const CZColor& value) override;
    void SetInt(int uniform, int value) override { uniforms[uniform] = {float(value)}; }
    void SetFloat(int uniform, float value) override { uniforms[uniform] = {value}; }
    void SetVec2(int uniform, float x, float y) override { uniforms[uniform] = {x, y}; }
    void SetVec3(int uniform, const CZVector3& value) override;
    // A pointer carries no length, so the count is given here. A vector of four and a 2x2 matrix
    // both pass 4, so the number of stored values doesn't tell which of the two setters was
    // called.
    void SetVec4(int uniform, const float* value) override { Store(uniform, value, 4); }
    void SetMatrix2(int uniform, const float* value) override { Store(uniform, value, 4); }
    void SetMatrix3(int uniform, const CZMatrix3& value) override;
    void SetMatrix4(int uniform, const CZMatrix4& value) override;
    void SetFloatArray(int uniform, const float* values, int count) override;
    void SetVec3Array(int uniform, const float* values, int count) override;
    void SetVec4Array(int uniform, const float* values, int count) override;
    void SetHalfVectors(IZGraphPort3D* port, const CZVector3& toViewer) override;
    void SetModelViewMatrix(const CZMatrix4& matrix) override;
    int GetLightingMode() const override { return lightingMode; }
    int GetAttributeSet() const override { return attributeSet; }

private:
    void Store(int uniform, const float* values, int count);
};

// Getters such as GetKind and GetGLVersion return the public fields at the moment of the call, so
// a test can change an answer between two steps. On/off states are kept by name in m_switches, and
// matrices in three stacks chosen by m_mode.
class CZRecordingPort : public IZGraphPort3D {
public:
    struct Primitive {
        int type;
        std::vector<CZVector3> points;  // the original points
        std::vector<CZVector3> placed;  // the same, transformed by the model-view matrix
        std::vector<CZColor> colors;
        // Copied from m_lineWidth when the primitive begins, so it tells the width in force at
        // that moment, not the width at End.
        float lineWidth;
    };

    // The answers to calls.
    int width = 100;
    int height = 100;
    int kind = kZPortWindowed;
    HWND window = nullptr;
    bool hardwareAccelerated = true;
    // The defaults describe a port with few features: no shader pipeline, version 1.1, no
    // capability bits, no samples. The fields are independent, so raising version alone doesn't
    // make UsesShaderPipeline return true; a test sets each one that its path asks for.
    bool usesShaders = false;
    float version = 1.1f;
    unsigned capabilities = 0;  // bits of EZPortCapability
    int antialiasMode = kZAntialiasNone;
    int sampleCount = 0;
    int lightLimit = 8;
    std::vector<CZPickHit> pickHits;  // the result of EndPick
    uint8_t pixelValue = 0;           // ReadPixels fills all channels with it

    // The received calls.
    std::vector<std::string> calls;
    // Begin appends to this vector, which can move its elements. A reference to a primitive
    // mustn't be kept across the next Begin call.
    std::vector<Primitive> primitives;
    // A map keeps its elements in place while others are added, so a pointer to a program stays
    // valid until that program is erased.
    std::map<int, CZRecordedProgram> programs;  // by their ids

    CZRecordingPort();
    int CountCalls(std::string_view name) const;
    bool WasCalled(std::string_view text) const;  // the text includes the arguments
    void Forget();

    bool IsCurrent() const override { return m_current; }
    int MakeCurrent() override;
    int ReleaseCurrent() override;
    HWND GetWindow() const override { return window; }
    void PresentToDC(HDC hdc, int targetHeight, const CZRect& targetRect) override;
    int GetKind() const override { return kind; }
    // No GL context stands behind this port, so there is no handle to give, even while IsCurrent
    // returns true.
    HGLRC GetContext() const override { return nullptr; }
    void SetClipRect(const CZRect& rect) override;
    void ResetClipRect() override;
    void GetClipRect(CZRect* rect) const override { *rect = m_clip; }

    bool IsHardwareAccelerated() const override { return hardwareAccelerated; }
    // The shift is done before the mask. With capabilities = 6 (binary 110), bits 1 and 2 give
    // true and bit 0 gives false. The index must be from 0 to one less than the number of bits in
    // an unsigned, as a larger shift is undefined.
    bool HasCapability(int bitIndex) const override { return capabilities >> bitIndex & 1; }
    bool SupportsMultisample() const override;
    // False for each name, whatever version and capabilities say, so code that asks by extension
    // name takes its path without the extension.
    bool HasExtension(const char* name) const override { return false; }
    float GetGLVersion() const override { return version; }
    // Fixed, unlike version and kind. A test for GLES code has to override this method and IsGLES
    // in a subclass.
    bool IsDesktopGL() const override { return true; }
    bool IsGLES() const override { return false; }
    bool UsesShaderPipeline() const override { return usesShaders; }
    int GetAntialiasMode() const override { return antialiasMode; }
    // Overwrites the answer that the test has set and adds nothing to calls. To check it, read
    // antialiasMode afterwards.
    void SetAntialiasMode(int mode) override { antialiasMode = mode; }

    void Clear(int offscreenKind, bool clearDepth) override;
    int EndFrame(bool present) override;
    void Finish() override { Record("Finish"); }
    void SwapBuffers() override { Record("SwapBuffers"); }
    void SetClearColor(float r, float g, float b) override;

    // A setter and its getter meet only through the name, which is the key in m_switches. Both
    // strings must be the same; a misspelled one would still compile, but the getter would look up
    // another switch.
    void SetLighting(bool on) override { Switch("SetLighting", on); }
    bool IsLighting() const override { return IsOn("SetLighting"); }
    void SetTwoSidedLighting(bool on) override { Switch("SetTwoSidedLighting", on); }
    bool IsTwoSidedLighting() const override { return IsOn("SetTwoSidedLighting"); }
    // The pointer leads into m_lights, so the index must be below its size, and growth of that
    // vector makes the pointer invalid. Changes made through it go straight into the stored light
    // and leave no text in calls.
    CZPortLight* GetLight(int index) override { return &m_lights[index]; }
    void SetSmoothShading(bool on) override { Switch("SetSmoothShading", on); }
    bool IsSmoothShading() const override { return IsOn("SetSmoothShading"); }
    void SetPointSize(float size) override;
    float GetPointSize() const override { return m_pointSize; }
    void SetLineWidth(float width) override;
    float GetLineWidth() const override { return m_lineWidth; }
    void SetLineStippleEnabled(bool on) override { Switch("SetLineStippleEnabled", on); }
    void SetLineStipple(int factor, uint16_t pattern) override;
    // Enable and disable share the switch "LineSmooth", which IsLineSmooth reads. The nicest
    // argument is dropped, so a test can't tell the two qualities apart; the same holds for
    // points.
    void EnableLineSmooth(bool nicest) override { Switch("LineSmooth", true); }
    void DisableLineSmooth() override { Switch("LineSmooth", false); }
    bool IsLineSmooth() const override { return IsOn("LineSmooth"); }
    void EnablePointSmooth(bool nicest) override { Switch("PointSmooth", true); }
    void DisablePointSmooth() override { Switch("PointSmooth", false); }
    bool IsPointSmooth() const override { return IsOn("PointSmooth"); }
    void EnableDither() override { Switch("Dither", true); }
    void DisableDither() override { Switch("Dither", false); }
    bool IsDither() const override { return IsOn("Dither"); }
    int ReadPixels(int x, int y, int width, int height, int pixelType, int componentType, void* buffer,
                   size_t bufferSize) override;
    void SetTransparency(bool on) override { Switch("SetTransparency", on); }
    bool IsTransparency() const override { return IsOn("SetTransparency"); }
    void SetCulling(bool on) override { Switch("SetCulling", on); }
    bool IsCulling() const override { return IsOn("SetCulling"); }
    void SetFrontFaceCCW(bool ccw) override { Switch("SetFrontFaceCCW", ccw); }
    // The cast is needed to compile: an int or bool variable in a braced list of doubles is a
    // narrowing conversion, while a float isn't. The texture calls and SetDepthFunc cast for the
    // same reason.
    void SetPolygonMode(int mode) override { Record("SetPolygonMode", {float(mode)}); }
    void SetPolygonOffsetEnabled(bool on) override { Switch("SetPolygonOffsetEnabled", on); }
    void SetPolygonOffset(float factor, float units) override { Record("SetPolygonOffset", {factor, units}); }

    void DrawImage(int offsetX, int offsetY, int width, int height, const uint8_t* pixels, int pixelType,
                   const CZVector3& position) override;
    void DrawPixels(int width, int height, const uint8_t* pixels, int pixelType,
                    const CZVector3& position) override;
    void DrawImageRecord(const CZPixelRecord& record, float depth) override;
    int DrawBackgroundImage(int width, int height, const uint8_t* pixels, int pixelType,
                            float depth) override;

    void BeginLineLoop() override { Begin(kZPrimLineLoop); }
    void BeginLineStrip() override { Begin(kZPrimLineStrip); }
    void BeginLines() override { Begin(kZPrimLines); }
    void BeginPoints() override { Begin(kZPrimPoints); }
    void BeginTriangles() override { Begin(kZPrimTriangles); }
    void BeginTriangleFan() override { Begin(kZPrimTriangleFan); }
    void BeginTriangleStrip() override { Begin(kZPrimTriangleStrip); }
    void SetColor(const CZColor& color) override;
    // Forwards to SetColor, as Vertex3f does to Vertex, so both forms of a call have the same
    // effect on the record and only one place has to be kept right.
    void SetColor4f(float r, float g, float b, float a) override { SetColor({r, g, b, a}); }
    // Points to the port's own member, not to a copy. A caller that wants to restore the color
    // later must copy the value, not keep the pointer.
    const CZColor* GetColor() const override { return &m_color; }
    void Vertex(const CZVector3& point) override;
    void Vertex3f(float x, float y, float z) override { Vertex({x, y, z}); }
    // Begin has already put the primitive into the list, so nothing is left to store. A missing
    // End therefore can't be seen in the record.
    void End() override {}

    void CreateVertexBuffer(const void* data, size_t size, unsigned* id) override;
    void DeleteVertexBuffer(unsigned* id) override;
    void CreateIndexBuffer(const void* data, size_t size, unsigned* id) override;
    void DeleteIndexBuffer(unsigned* id) override;
    void SetVertexArrays(unsigned bufferId, int stride, int position, int normal, int texCoord,
                         int color) override;
    void SetEdgeVertexArrays(unsigned bufferId, const CZVertexArrayLayout& layout, int attributeSet) override;
    // This call and the three empty ones after it leave no trace, so a test can't check through
    // calls that buffers were unbound or arrays were ended.
    void DisableVertexArrays() override {}
    void BindIndexBuffer(unsigned id) override {}
    void UnbindIndexBuffer() override {}
    void EndVertexArrays() override {}
    int DrawElements(int primitiveType, unsigned count, int indexType) override;
    int DrawArrays(int primitiveType, unsigned count) override;

    int GetLightCount() const override { return m_lightCount; }
    int GetLightLimit() const override { return lightLimit; }
    void SetLightCount(int count) override;
    void SetLight(int index, const CZPortLight& light) override;
    void EnableLights() override { Record("EnableLights"); }
    void DisableLights() override { Record("DisableLights"); }
    void SetMaterial(const CZColor& ambient, const CZColor& diffuse, const CZColor& specular,
                     const CZColor& emission, float shininess) override;
    void SetColorMaterial(bool on) override { Switch("SetColorMaterial", on); }
    bool IsColorMaterial() const override { return IsOn("SetColorMaterial"); }

    IZShaderProgram* SelectProgram(int id) override;
    // Null while no program is current, so callers have to check it.
    IZShaderProgram* GetCurrentProgram() const override { return m_program; }
    void InvalidateProgramLights() override { Record("InvalidateProgramLights"); }
    int BeginOffscreenFrame(int kind, int width, int height) override;
    void EndOffscreenFrame() override { Record("EndOffscreenFrame"); }

    int CreateTexture(int width, int height, const uint8_t* pixels, int pixelType, int bytesPerPixel,
                      bool mipmap, bool keepSize) override;
    void DeleteTexture(int id) override;
    int UpdateTexture(int id, int width, int height, const uint8_t* pixels, int pixelType) override;
    int CreateTextureBGR(int width, int height, const uint8_t* pixels) override;
    int UpdateTextureBGR(int id, int width, int height, const uint8_t* pixels) override;
    int BindTexture(int key, int id) override;
    void UnbindTexture(int key) override;
    bool IsTextureBound(int key) const override { return m_bound.count(key) != 0; }
    // Counts keys, not textures: if m_bound holds the id 7 under two keys, the result is 2.
    int CountBoundTextures() const override { return int(m_bound.size()); }
    void UnbindAllTextures() override;
    int GetTextureUnit(int key) const override;
    void SetTextureEnvMode(int mode) override { Record("SetTextureEnvMode", {float(mode)}); }
    void SetTextureWrap(bool repeatS, bool repeatT) override;
    void SetTextureFilterLinear(bool mipmap) override { Record("SetTextureFilterLinear", {float(mipmap)}); }
    void SetTextureFilterNearest(bool mipmap) override { Record("SetTextureFilterNearest", {float(mipmap)}); }
    void SetTextureBorderColor(const CZColor& color) override;
    void SetTextureEnvColor(const CZColor& color) override;
    int CreateCubeTexture(int size, const uint8_t* pixels, int pixelType, int bytesPerPixel, bool mipmap,
                          bool keepSize) override;

    // The mode is the index of the stack that LoadIdentity and MultMatrix change: 0 model-view, 1
    // projection, 2 texture. After MatrixModeProjection, LoadIdentity resets only the top of
    // m_matrices[1]. Changes of the mode aren't recorded as calls; GetMatrixMode shows whether
    // code has put the mode back.
    void MatrixModeModelView() override { m_mode = 0; }
    void MatrixModeProjection() override { m_mode = 1; }
    void MatrixModeTexture() override { m_mode = 2; }
    // There is one texture stack for all keys, so the key is ignored. This getter and the next two
    // read their own stack whatever the mode is. They return references to the top element, so
    // copy the matrix before a push or pop if the old value is needed.
    const CZMatrix4& GetTextureMatrix(int key) const override { return m_matrices[2].back(); }
    const CZMatrix4& GetModelViewMatrix() const override { return m_matrices[0].back(); }
    const CZMatrix4& GetProjectionMatrix() const override { return m_matrices[1].back(); }
    void PushMatrix() override;
    void PopMatrix() override;
    void LoadIdentity() override { m_matrices[m_mode].back().SetIdentity(); }
    // The forms that take a vector forward to those with three numbers, here and for rotation and
    // translation, so an override of the latter covers both.
    void ScaleV(const CZVector3& factors) override { Scale(factors.x, factors.y, factors.z); }
    void Scale(float x, float y, float z) override;
    void RotateV(float degrees, const CZVector3& axis) override { Rotate(degrees, axis.x, axis.y, axis.z); }
    void Rotate(float degrees, float x, float y, float z) override;
    void TranslateV(const CZVector3& offset) override { Translate(offset.x, offset.y, offset.z); }
    void Translate(float x, float y, float z) override;
    void MultMatrix(const CZMatrix4& matrix) override { m_matrices[m_mode].back().Multiply(matrix); }
    // The number of matrices on a mode's stack: 1 when each push was followed by a pop.
    int GetMatrixDepth(int mode = 0) const { return int(m_matrices[mode].size()); }
    int GetMatrixMode() const { return m_mode; }

    int GetWidth() const override { return width; }
    int GetHeight() const override { return height; }
    // Follows width and height as they are now; with the defaults it gives {0, 0, 100, 100}.
    void GetPortRect(CZRect* rect) const override { *rect = {0, 0, width, height}; }
    void SetSampling(int sampling) override {}
    int Resize(int newWidth, int newHeight) override;
    // There is no viewport to read, so the size keeps the values in width and height.
    void RefreshSizeFromViewport() override {}

    void EnableColorWrite() override { Switch("ColorWrite", true); }
    void DisableColorWrite() override { Switch("ColorWrite", false); }
    bool IsColorWrite() const override { return IsOn("ColorWrite"); }
    void EnableDepthWrite() override { Switch("DepthWrite", true); }
    void DisableDepthWrite() override { Switch("DepthWrite", false); }
    bool IsDepthWrite() const override { return IsOn("DepthWrite"); }
    void SetDepthFunc(int code) override { Record("SetDepthFunc", {float(code)}); }
    void EnableDepthTest() override { Switch("DepthTest", true); }
    void DisableDepthTest() override { Switch("DepthTest", false); }
    bool IsDepthTest() const override { return IsOn("DepthTest"); }
    void EnableScissor() override { Switch("Scissor", true); }
    void DisableScissor() override { Switch("Scissor", false); }
    bool IsScissor() const override { return IsOn("Scissor"); }

    void AccumLoad(float value) override { Record("AccumLoad", {value}); }
    void Accumulate(float value) override { Record("Accumulate", {value}); }
    void AccumReturn(float value) override { Record("AccumReturn", {value}); }
    int GetSampleCount() const override { return sampleCount; }

    void SetPickName(int kind, CZObject* object) override;
    void PushPickName() override { Record("PushPickName"); }
    void PopPickName() override { Record("PopPickName"); }
    int BeginPick(const CZPickRequest& request) override;
    void EndPick(std::vector<CZPickHit>* hits) override;

private:
    // The list refers to a temporary array that ends with the call, so the arguments must be used
    // at once and the list itself never stored.
    void Record(const char* name, std::initializer_list<double> arguments = {});
    void Switch(const char* name, bool on);
    bool IsOn(const char* name) const;
    // Starts a primitive with empty points, placed points and colors. The values follow the order
    // of the members of Primitive, so a member added in the middle of it has to be added here as
    // well.
    void Begin(int type) { primitives.push_back({type, {}, {}, {}, m_lineWidth}); }

    // std::less<> lets find compare a const char* with the keys directly, without building a
    // std::string for each lookup.
    std::map<std::string, bool, std::less<>> m_switches;
    // Each stack starts with one matrix, because the getters and LoadIdentity call back() without
    // a check, which is undefined for an empty vector. This is also why GetMatrixDepth is 1, not
    // 0, for balanced code.
    std::vector<CZMatrix4> m_matrices[3] = {{CZMatrix4()}, {CZMatrix4()}, {CZMatrix4()}};
    int m_mode = 0;
    std::map<int, int> m_bound;  // texture ids by key
    int m_lastTexture = 0;
    unsigned m_lastBuffer = 0;
    CZRect m_clip;
    CZColor m_color{1, 1, 1, 1};
    float m_lineWidth = 1;
    float m_pointSize = 1;
    std::vector<CZPortLight> m_lights;
    int m_lightCount = 0;
    CZRecordedProgram* m_program = nullptr;
    bool m_current = false;
};

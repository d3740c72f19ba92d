// A GLSL program: its texts, its uniforms with the values they hold, and its OpenGL object.
//
// The object is built at the first Prepare and again whenever the numbers of the port's lights change:
// they are compiled into the program. The uniforms' values survive that.
#pragma once

#include <array>

#include "core/vectors.h"
#include "render_gl/shader_program.h"

class CZGraphPort_OGL;
struct CZProgramText;
struct CZShaderEntryPoints;

class CZShaderProgram_OGL : public IZShaderProgram {
public:
    // Text and entry points must outlive the program.
    CZShaderProgram_OGL(const CZProgramText& text, const CZShaderEntryPoints& gl);
    CZShaderProgram_OGL(const CZShaderProgram_OGL&) = delete;

    // The program must be bound while values are set.
    void SetColor(int uniform, const CZColor& value) override;
    void SetInt(int uniform, int value) override;
    void SetFloat(int uniform, float value) override;
    void SetVec2(int uniform, float x, float y) override;
    void SetVec3(int uniform, const CZVector3& value) override;
    void SetVec4(int uniform, const float* value) override;
    void SetMatrix2(int uniform, const float* value) override;
    void SetMatrix3(int uniform, const CZMatrix3& value) override;
    void SetMatrix4(int uniform, const CZMatrix4& value) override;
    void SetFloatArray(int uniform, const float* values, int count) override;
    void SetVec3Array(int uniform, const float* values, int count) override;
    void SetVec4Array(int uniform, const float* values, int count) override;
    void SetHalfVectors(IZGraphPort3D* port, const CZVector3& toViewer) override;
    void SetModelViewMatrix(const CZMatrix4& matrix) override;
    int GetLightingMode() const override;
    int GetAttributeSet() const override;
    // Deletes the OpenGL object; setters then only store.
    virtual void Release();

    // Builds the program if necessary, binds it, and uploads the lights if they have changed. While it is
    // locked, the flat colour is that of a pick.
    bool Prepare(CZGraphPort_OGL* port, bool locked);

    void InvalidateLights() { m_lightsChanged = true; }
    bool NeedsLights() const { return m_lightsChanged && GetLightingMode() != kZLightingNone; }
    // The flat colour of a pick.
    void SetPickColor(const CZColor& color);

private:
    struct Uniform {
        int location;
        std::array<float, 16> value;
    };
    // How many lights of each kind the program is built for.
    struct LightCounts {
        int directional = 0;
        int point = 0;
        int spot = 0;
        int GetTotal() const { return directional + point + spot; }
        bool operator==(const LightCounts&) const = default;
    };

    static LightCounts CountLights(CZGraphPort_OGL* port);
    bool Build();
    unsigned Compile(unsigned kind, const char* defines, const char* text) const;
    bool Link(unsigned vertexShader, unsigned fragmentShader);
    void UploadLights(CZGraphPort_OGL* port);
    void Set(int uniform, const float* value, int count);
    void Send(int uniform) const;

    const CZProgramText& m_text;
    const CZShaderEntryPoints& m_gl;
    unsigned m_program = 0;
    std::array<Uniform, kZUniformCount> m_uniforms;
    LightCounts m_lights;
    bool m_lightsChanged = true;
    bool m_locked = false;
    bool m_hasHalfVectors = false;  // for the lights that were uploaded last
    CZVector3 m_toViewer;
};

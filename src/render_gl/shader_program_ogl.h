// A GLSL program: its texts, its uniforms with the values they hold, and its OpenGL object.
//
// The object is built at the first Prepare and again whenever the numbers of the port's lights change:
// they are compiled into the program. The uniforms' values survive that.
#pragma once

#include <array>

#include "render_gl/shader_program.h"

class CZGraphPort_OGL;
struct CZProgramText;

class CZShaderProgram_OGL : public IZShaderProgram {
public:
    // The text must outlive the program.
    explicit CZShaderProgram_OGL(const CZProgramText& text);
    CZShaderProgram_OGL(const CZShaderProgram_OGL&) = delete;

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

    int GetId() const;
    bool DeclaresUniform(int uniform) const { return m_uniforms[uniform].location >= 0; }

    // Builds the program when it must be, binds it and uploads the lights when they have changed. While it is
    // locked the flat colour belongs to a pick.
    bool Prepare(CZGraphPort_OGL* port, bool locked);
    static void Unbind();

    void InvalidateLights() { m_lightsChanged = true; }
    bool NeedsLights() const { return m_lightsChanged && GetLightingMode() != kZLightingNone; }
    // The flat colour of a pick.
    void SetPickColor(const CZColor& color);

private:
    struct Uniform {
        int location = -1;  // -1 when the program has no such uniform, -2 after a release
        std::array<float, 16> value{};
    };
    struct LightCounts {
        int directional = 0;
        int point = 0;
        int spot = 0;
        int GetTotal() const { return directional + point + spot; }
        bool operator==(const LightCounts&) const = default;
    };

    static LightCounts CountLights(CZGraphPort_OGL* port);
    bool Build(CZGraphPort_OGL* port);
    bool Link(unsigned vertexShader, unsigned fragmentShader);
    void FindUniforms();
    void UploadLights(CZGraphPort_OGL* port);
    void Set(int uniform, const float* value, int count);
    void Send(int uniform) const;

    const CZProgramText& m_text;
    unsigned m_program = 0;
    std::array<Uniform, kZUniformCount> m_uniforms;
    LightCounts m_lights;  // what the program is built for
    bool m_lightsChanged = true;
    bool m_locked = false;
};

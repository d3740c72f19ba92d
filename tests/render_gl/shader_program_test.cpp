/*
 * Checks that shader programs are sent no more than they need, can be built for changing sets of
 * lights, and can be done without. The tests hook the lookup of OpenGL functions, either to count
 * calls on their way to the driver or to hide a function. A hook has to be in place before the
 * port is created.
 */
#include "render_gl/shader_program.h"

#include <cstring>
#include <gtest/gtest.h>

#include "platform/gl.h"
#include "platform/wgl.h"
#include "render_gl/glsl_library.h"
#include "support/picture.h"
#include "support/test_port.h"

namespace {

int g_uniformCalls, g_bindCalls;
PFNGLUNIFORM1FVPROC g_uniform1fv;
PFNGLUSEPROGRAMPROC g_useProgram;

// Counts the call and passes it on, so that the port still draws as usual.
void CountUniform(GLint location, GLsizei count, const GLfloat* value) {
    g_uniformCalls++;
    g_uniform1fv(location, count, value);
}

void CountBind(GLuint program) {
    g_bindCalls++;
    g_useProgram(program);
}

// Keeps the real address for the counting function and hands out that function instead. Other
// names get their own address back.
void* CountCalls(const char* name, void* address) {
    if (!std::strcmp(name, "glUniform1fv")) {
        g_uniform1fv = reinterpret_cast<PFNGLUNIFORM1FVPROC>(address);
        return reinterpret_cast<void*>(&CountUniform);
    }
    if (!std::strcmp(name, "glUseProgram")) {
        g_useProgram = reinterpret_cast<PFNGLUSEPROGRAMPROC>(address);
        return reinterpret_cast<void*>(&CountBind);
    }
    return address;
}

void* HideShaders(const char* name, void* address) {
    return std::strcmp(name, "glCreateShader") ? address : nullptr;
}

// Declared before the port, it is set while the port looks up its functions and is removed after
// the port has been destroyed.
struct ProcAddressHook {
    explicit ProcAddressHook(void* (*hook)(const char*, void*)) { SetProcAddressHook(hook); }
    ~ProcAddressHook() { SetProcAddressHook(nullptr); }
};

TEST(ShaderProgram, SendsOnlyWhatChanges) {
    ProcAddressHook hook(CountCalls);
    CZTestPort port(kGlslPipeline, 10, 10);
    ASSERT_TRUE(port.port && port->UsesShaderPipeline());
    EXPECT_EQ(port->SelectProgram(99), nullptr);
    IZShaderProgram* program = port->SelectProgram(kZProgramFlatPoints);
    // Selecting the program may already have bound it and sent values, so counting starts here.
    g_uniformCalls = g_bindCalls = 0;
    program->SetFloat(kZUniformPointSize, 5);
    program->SetFloat(kZUniformPointSize, 5);
    EXPECT_EQ(g_uniformCalls, 1);
    program->SetFloat(kZUniformReflectionStrength, 5);  // this program has no such uniform
    EXPECT_EQ(g_uniformCalls, 1);
    EXPECT_EQ(port->SelectProgram(kZProgramFlatPoints), program);
    EXPECT_EQ(g_bindCalls, 0);
    EXPECT_EQ(port->GetCurrentProgram(), program);
    port->SelectProgram(kZProgramNone);
    port->SelectProgram(kZProgramNone);
    // Of the two calls that select no program, the first unbinds and the second finds nothing to
    // change.
    EXPECT_EQ(g_bindCalls, 1);
}

TEST(ShaderProgram, IsBuiltForTheLightsThatThereAre) {
    CZTestPort port(kGlslPipeline, 10, 10);
    ASSERT_TRUE(port.port);
    CZPortLight sun, lamp, spot;
    sun.directional = lamp.point = spot.spot = true;
    const CZPortLight kinds[] = {spot, sun, lamp};
    // The counts go up and down again, so programs are also rebuilt for fewer lights. With 3
    // lights, i % 3 gives one of each kind; with 2, a spot and a sun.
    for (int count : {0, 1, 3, 64, 2}) {
        port->SetLightCount(count);
        for (int i = 0; i < count; i++) port->SetLight(i, kinds[i % 3]);
        // Called after the lights are set, so that the programs selected below are made for the
        // new ones.
        port->InvalidateProgramLights();
        for (int id = kZProgramFlat; id <= kZProgramEdgePointsOrtho; id++) {
            ASSERT_NE(port->SelectProgram(id), nullptr);
            GLint bound = 0;
            glGetIntegerv(GL_CURRENT_PROGRAM, &bound);
            EXPECT_NE(bound, 0) << "program " << id << " with " << count << " lights";
        }
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST(ShaderProgram, WithoutProgramsThePortStillDraws) {
    ProcAddressHook hook(HideShaders);
    CZTestPort port(kGlslPipeline, 10, 10);
    ASSERT_TRUE(port.port);
    EXPECT_FALSE(port->UsesShaderPipeline());
    EXPECT_EQ(port.settings.GetPipelineSetting(true), kZPipelineFixed);
    port->Clear(kZOffscreenNone, true);
    port->SetColor4f(1, 0, 0, 1);
    port->BeginTriangles();
    // The long side runs from (3, -1) to (-1, 3), through the corner (1, 1). One triangle thus
    // covers all 10 * 10 pixels.
    port->Vertex3f(-1, -1, 0);
    port->Vertex3f(3, -1, 0);
    port->Vertex3f(-1, 3, 0);
    port->End();
    EXPECT_EQ(CZPicture::FromPort(port.Get()).Count({255, 0, 0}), 100);
}

}  // namespace

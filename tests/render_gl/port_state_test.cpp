// The port's cached states compared with those of OpenGL, the clip rectangle, matrices and lights.
#include <cmath>
#include <gtest/gtest.h>

#include "core/status.h"
#include "platform/gl.h"
#include "render_gl/glsl_library.h"
#include "render_gl/shader_program.h"
#include "support/picture.h"
#include "support/test_port.h"

namespace {

class PortState : public testing::TestWithParam<EZTestPipeline> {
protected:
    PortState() : port(GetParam(), 100, 100) {}
    // The suite only runs the fixed and the GLSL pipeline, so whatever isn't GLSL is fixed here.
    bool IsFixed() { return GetParam() != kGlslPipeline; }

    CZTestPort port;
};

INSTANTIATE_TEST_SUITE_P(Pipelines, PortState, testing::Values(kFixedPipeline, kGlslPipeline),
                         GetPipelineName);

TEST_P(PortState, SwitchesReachOpenGLOnlyWhenTheyChange) {
    // The lambdas capture nothing, so they convert to plain function pointers and one loop can
    // test every switch.
    struct Case {
        const char* name;
        GLenum glSwitch;
        bool bothPipelines;  // false: only the fixed one
        void (*set)(IZGraphPort3D&, bool);
        bool (*get)(IZGraphPort3D&);
    };
    using P = IZGraphPort3D;
    const Case kCases[] = {
        {"lighting", GL_LIGHTING, false, [](P& p, bool on) { p.SetLighting(on); },
         [](P& p) { return p.IsLighting(); }},
        {"culling", GL_CULL_FACE, true, [](P& p, bool on) { p.SetCulling(on); },
         [](P& p) { return p.IsCulling(); }},
        {"blending", GL_BLEND, true, [](P& p, bool on) { p.SetTransparency(on); },
         [](P& p) { return p.IsTransparency(); }},
        {"line smoothing", GL_LINE_SMOOTH, false,
         [](P& p, bool on) { on ? p.EnableLineSmooth(true) : p.DisableLineSmooth(); },
         [](P& p) { return p.IsLineSmooth(); }},
        {"point smoothing", GL_POINT_SMOOTH, false,
         [](P& p, bool on) { on ? p.EnablePointSmooth(true) : p.DisablePointSmooth(); },
         [](P& p) { return p.IsPointSmooth(); }},
        {"dithering", GL_DITHER, true, [](P& p, bool on) { on ? p.EnableDither() : p.DisableDither(); },
         [](P& p) { return p.IsDither(); }},
        {"depth test", GL_DEPTH_TEST, true,
         [](P& p, bool on) { on ? p.EnableDepthTest() : p.DisableDepthTest(); },
         [](P& p) { return p.IsDepthTest(); }},
        {"scissor test", GL_SCISSOR_TEST, true,
         [](P& p, bool on) { on ? p.EnableScissor() : p.DisableScissor(); },
         [](P& p) { return p.IsScissor(); }},
        {"colour material", GL_COLOR_MATERIAL, false, [](P& p, bool on) { p.SetColorMaterial(on); },
         [](P& p) { return p.IsColorMaterial(); }},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        bool reaches = c.bothPipelines || IsFixed();
        if (reaches) {
            // The port's remembered state has to agree with OpenGL from the start; otherwise its
            // first change might be skipped as already made.
            EXPECT_EQ(bool(glIsEnabled(c.glSwitch)), c.get(*port.port));
        }
        // Both values are taken before the loop begins. The first is the opposite of the current
        // state, so each step is a real change, and the second puts the switch back as it was.
        for (bool on : {!c.get(*port.port), c.get(*port.port)}) {
            bool before = glIsEnabled(c.glSwitch);
            c.set(*port.port, on);
            EXPECT_EQ(c.get(*port.port), on);
            // With shaders, a switch of the fixed pipeline is only remembered by the port, and
            // OpenGL keeps its former state.
            EXPECT_EQ(bool(glIsEnabled(c.glSwitch)), reaches ? on : before);

            // The port only sends values that change, so it doesn't undo a change that was made without it.
            on ? glDisable(c.glSwitch) : glEnable(c.glSwitch);
            c.set(*port.port, on);
            EXPECT_EQ(bool(glIsEnabled(c.glSwitch)), !on);
            (reaches ? on : before) ? glEnable(c.glSwitch) : glDisable(c.glSwitch);
        }
    }
}

TEST_P(PortState, BlendingNeverWritesAlpha) {
    auto getMask = [] {
        GLboolean mask[4];
        glGetBooleanv(GL_COLOR_WRITEMASK, mask);
        // Red and alpha as two digits: 11 means both are written, 10 only the colour, and 0
        // neither.
        return mask[0] * 10 + mask[3];
    };
    EXPECT_EQ(getMask(), 11);
    port->SetTransparency(true);
    EXPECT_EQ(getMask(), 10);
    port->DisableColorWrite();
    EXPECT_EQ(getMask(), 0);
    // Switching colours on again while blending is active must not bring alpha back. That only
    // happens when blending ends.
    port->EnableColorWrite();
    EXPECT_EQ(getMask(), 10);
    port->SetTransparency(false);
    EXPECT_EQ(getMask(), 11);
}

// Meshes leave culling on, and their vertex arrays enabled.
TEST_P(PortState, ImmediatePrimitivesShowFromBothSidesBetweenMeshes) {
    // Each vertex is a position followed by a normal. The triangle covers half of the left half,
    // about 2500 of the 10000 pixels.
    const float mesh[][6] = {{-1, -1, 0, 0, 0, 1}, {0, -1, 0, 0, 0, 1}, {0, 1, 0, 0, 0, 1}};
    auto drawMesh = [&] {
        unsigned buffer = 0;
        // A shader program takes its colour from a uniform, while the fixed pipeline uses the
        // port's current colour.
        if (!IsFixed()) port->SelectProgram(kZProgramFlat)->SetColor(kZUniformFlatColor, {1, 0, 0, 1});
        port->SetColor({1, 0, 0, 1});
        port->SetCulling(true);
        port->CreateVertexBuffer(mesh, sizeof mesh, &buffer);
        // Positions start at byte 0 and normals at byte 12, after three floats; -1 stands for an
        // array that isn't there. The arrays are not ended afterwards, so the next primitive meets
        // them still enabled, with their buffer deleted.
        port->SetVertexArrays(buffer, sizeof mesh[0], 0, 12, -1, -1);
        port->DrawArrays(kZPrimTriangles, 1);
        port->DeleteVertexBuffer(&buffer);
    };
    port->Clear(kZOffscreenNone, true);
    drawMesh();
    port->SetColor({0, 1, 0, 1});
    port->BeginTriangles();
    // These corners run clockwise, so the triangle shows its back. With the culling left on by the
    // mesh, it would vanish.
    port->Vertex3f(0, -1, 0);
    port->Vertex3f(0, 1, 0);
    port->Vertex3f(1, -1, 0);
    port->End();
    CZPicture first = CZPicture::FromPort(port.Get());
    EXPECT_GT(first.Count({255, 0, 0}), 2000);
    EXPECT_GT(first.Count({0, 255, 0}), 2000) << "its back is seen";

    // The next mesh uses its own vertices again.
    port->Clear(kZOffscreenNone, true);
    drawMesh();
    // The count must be exactly the same. If the mesh took the vertices of the immediate triangle,
    // its red would be on the other side or missing.
    EXPECT_EQ(CZPicture::FromPort(port.Get()).Count({255, 0, 0}), first.Count({255, 0, 0}));
}

TEST_P(PortState, SizesStayInTheirRange) {
    port->SetPointSize(100000);
    // The largest size depends on the OpenGL implementation, so the test only asks that the value
    // is limited, without naming the limit.
    EXPECT_GT(port->GetPointSize(), 1);
    EXPECT_LT(port->GetPointSize(), 100000);
    port->SetPointSize(0);
    EXPECT_GT(port->GetPointSize(), 0);
}

TEST_P(PortState, TheClipRectangleStaysInside) {
    struct Case {
        CZRect set, effective;
    };
    // Each rectangle is limited by the one before it. An empty rectangle keeps that one.
    for (const Case& c :
         {Case{{-10, -10, 30, 30}, {0, 0, 20, 20}}, Case{{10, 10, 200, 200}, {10, 10, 10, 10}},
          Case{{10, 10, 0, 10}, {10, 10, 90, 90}}, Case{{100, 0, 5, 5}, {0, 0, 0, 0}}}) {
        // The first rectangle ends at x = -10 + 30 = 20, so the second, from 10 on, has 10 pixels
        // left. After the empty one, the second counts again but is cut by the surface alone: 100
        // - 10 = 90. The last begins at x = 100, just outside the surface, and nothing remains.
        port->SetClipRect(c.set);
        CZRect clip;
        port->GetClipRect(&clip);
        EXPECT_EQ(clip.width, c.effective.width);
        EXPECT_EQ(clip.height, c.effective.height);
        // An empty rectangle may have any corner, so only its size is compared.
        if (!clip.IsEmpty()) {
            EXPECT_EQ(clip.x, c.effective.x);
            EXPECT_EQ(clip.y, c.effective.y);
        }
    }
}

TEST_P(PortState, MatricesWorkLikeOpenGLs) {
    port->Translate(1, 2, 3);
    port->Rotate(30, 1, 2, 3);
    port->Scale(2, 3, 4);
    glMatrixMode(GL_MODELVIEW);
    if (IsFixed()) {
        GLfloat held[16];
        glGetFloatv(GL_MODELVIEW_MATRIX, held);
        // The comparison is exact, because the fixed pipeline is handed the port's own matrix and
        // doesn't compute one.
        for (int i = 0; i < 16; i++) EXPECT_EQ(held[i], port->GetModelViewMatrix().e[i]);
    }
    // OpenGL now does the same steps itself, in the same order. Its rounding may differ from the
    // port's, hence the tolerance.
    glLoadIdentity();
    glTranslatef(1, 2, 3);
    glRotatef(30, 1, 2, 3);
    glScalef(2, 3, 4);
    CZMatrix4 expected, before = port->GetModelViewMatrix();
    glGetFloatv(GL_MODELVIEW_MATRIX, expected.e);
    EXPECT_TRUE(before.NearlyEquals(expected, 1e-5f));

    port->PushMatrix();
    port->Translate(1, 0, 0);
    port->PopMatrix();
    EXPECT_TRUE(port->GetModelViewMatrix().Equals(before));
    for (int i = 0; i < 20; i++) port->PushMatrix();
    // Ten more pops than pushes: the surplus ones must do nothing. All saved matrices are equal,
    // so the result is the same one as before.
    for (int i = 0; i < 30; i++) port->PopMatrix();
    EXPECT_TRUE(port->GetModelViewMatrix().Equals(before));
}

TEST_P(PortState, LightsArePlacedWhereTheyAreSet) {
    port->SetLightCount(2);
    EXPECT_EQ(port->GetLightCount(), 2);
    CZPortLight spot, sun;
    spot.spot = true;
    spot.position = {1, 0, 0};
    spot.direction = {1, 0, 0};
    // This is the angle of the whole cone, 90 degrees. OpenGL measures from the axis to the edge,
    // so it must receive 45.
    spot.spotAngle = kZPi / 2;
    sun.directional = true;
    sun.direction = {0, 0, -1};
    // The scale must not affect the directions of the lights.
    port->Translate(0, 0, -5);
    port->Rotate(90, 0, 0, 1);
    port->Scale(2, 2, 2);
    // The matrices act in reverse order on the position (1, 0, 0): scaled it is (2, 0, 0), turned
    // by 90 degrees (0, 2, 0), and moved (0, 2, -5). The direction is only turned, to (0, 1, 0),
    // and keeps its length of 1.
    port->SetLight(0, spot);
    port->SetLight(1, sun);
    port->SetLight(2, sun);  // ignored, since there are two lights
    port->EnableLights();
    if (IsFixed()) {
        GLfloat value[4];
        glGetLightfv(GL_LIGHT0, GL_POSITION, value);
        EXPECT_NEAR(value[1], 2, 1e-5f);
        EXPECT_NEAR(value[2], -5, 1e-5f);
        glGetLightfv(GL_LIGHT0, GL_SPOT_CUTOFF, value);
        EXPECT_NEAR(value[0], 45, 1e-4f);
        // OpenGL describes a distant light by the vector towards it, with a fourth component of 0.
        // The sun shines along -z, so the vector points to +z.
        glGetLightfv(GL_LIGHT1, GL_POSITION, value);
        EXPECT_GT(value[2], 0);
        EXPECT_EQ(value[3], 0);
        EXPECT_TRUE(glIsEnabled(GL_LIGHT1));
        EXPECT_FALSE(glIsEnabled(GL_LIGHT2));
    } else {
        EXPECT_TRUE(port->GetLight(0)->eyePosition.NearlyEquals({0, 2, -5}, 1e-5f));
        EXPECT_TRUE(port->GetLight(0)->eyeDirection.NearlyEquals({0, 1, 0}, 1e-5f));
        EXPECT_TRUE(port->GetLight(1)->eyeDirection.NearlyEquals({0, 0, 1}, 1e-5f));
    }
    port->SetLightCount(1000);
    // Too large a count is cut to what the pipeline can hold, and a negative one becomes 0.
    EXPECT_EQ(port->GetLightCount(), IsFixed() ? 8 : 64);
    port->SetLightCount(-1);
    EXPECT_EQ(port->GetLightCount(), 0);
}

TEST(PortMaterial, IsSentAgainAfterColoursWereItsOwn) {
    CZTestPort port(kFixedPipeline, 10, 10);
    auto getDiffuse = [] {
        GLfloat value[4];
        glGetMaterialfv(GL_FRONT, GL_DIFFUSE, value);
        return value[0];
    };
    const CZColor grey(0.5f, 0.5f, 0.5f), black(0, 0, 0);
    // While the colour material is on, OpenGL overwrites the material with the current colour, so
    // the material that the port remembers is no longer the one in use.
    port->SetColorMaterial(false);
    port->SetMaterial(grey, grey, black, black, 0.5f);
    EXPECT_EQ(getDiffuse(), 0.5f);
    port->SetColorMaterial(true);
    port->SetColor4f(1, 1, 1, 1);
    EXPECT_EQ(getDiffuse(), 1);
    port->SetColorMaterial(false);
    // The same values as the first time. If the port skipped them as unchanged, the diffuse part
    // would remain at the 1 from SetColor4f.
    port->SetMaterial(grey, grey, black, black, 0.5f);
    EXPECT_EQ(getDiffuse(), 0.5f);
    GLfloat shininess = 0;
    glGetMaterialfv(GL_FRONT, GL_SHININESS, &shininess);
    // The port's shininess runs from 0 to 1 and OpenGL's from 0 to 128, so 0.5 becomes 64.
    EXPECT_EQ(shininess, 64);
}

}  // namespace

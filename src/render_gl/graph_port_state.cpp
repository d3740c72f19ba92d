// Render states, lights and material.
#include <algorithm>
#include <cmath>

#include "core/scalar.h"
#include "image/image_buffer.h"
#include "render_gl/gl_entry_points.h"
#include "render_gl/graph_port_ogl.h"

// Pick colours must be read back unchanged, so states that would affect them are only cached until the pick
// ends.
void CZGraphPort_OGL::SwitchGL(unsigned glSwitch, bool on) {
    bool changesColors = glSwitch == GL_BLEND || glSwitch == GL_DITHER || glSwitch == GL_LINE_SMOOTH ||
                         glSwitch == GL_POINT_SMOOTH || glSwitch == GL_SCISSOR_TEST;
    if (IsPicking() && changesColors) return;
    on ? glEnable(glSwitch) : glDisable(glSwitch);
}

// Sets a cached state, and OpenGL's in both pipelines.
void CZGraphPort_OGL::SetSwitch(bool* state, bool on, unsigned glSwitch) {
    if (*state == on) return;
    *state = on;
    SwitchGL(glSwitch, on);
}

// The same for a state that GLSL programs handle themselves.
void CZGraphPort_OGL::SetFixedSwitch(bool* state, bool on, unsigned glSwitch) {
    if (*state == on) return;
    *state = on;
    if (!m_usesShaders) SwitchGL(glSwitch, on);
}

void CZGraphPort_OGL::SetLighting(bool on) {
    SetFixedSwitch(&m_state.lighting, on, GL_LIGHTING);
}

void CZGraphPort_OGL::SetTwoSidedLighting(bool on) {
    if (m_state.twoSidedLighting == on) return;
    m_state.twoSidedLighting = on;
    if (!m_usesShaders) glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, on);
}

void CZGraphPort_OGL::SetSmoothShading(bool on) {
    if (m_state.smoothShading == on) return;
    m_state.smoothShading = on;
    if (!m_usesShaders) glShadeModel(on ? GL_SMOOTH : GL_FLAT);
}

void CZGraphPort_OGL::SetPointSize(float size) {
    if (m_state.pointSize == size) return;
    const float* range = m_state.pointSizeRange;
    m_state.pointSize = std::min(std::max(size, range[0]), range[1]);
    if (!m_usesShaders) glPointSize(m_state.pointSize * float(m_sampling));
}

void CZGraphPort_OGL::SetLineWidth(float width) {
    if (m_state.lineWidth == width) return;
    m_state.lineWidth = width;
    glLineWidth(width * float(m_sampling));
}

void CZGraphPort_OGL::SetLineStippleEnabled(bool on) {
    SetFixedSwitch(&m_state.lineStipple, on, GL_LINE_STIPPLE);
}

void CZGraphPort_OGL::SetLineStipple(int factor, uint16_t pattern) {
    if (!m_usesShaders) {
        if (m_state.stippleFactor == factor && m_state.stipplePattern == pattern) return;
        glLineStipple(factor * m_sampling, pattern);
        m_state.stippleFactor = factor;
        m_state.stipplePattern = pattern;
        return;
    }

    // Programs draw the pattern as a texture. The factor only stretches it.
    factor = std::clamp(factor, 1, 255);
    if (m_stippleTexture == -1 || pattern != m_state.stipplePattern) BuildStippleTexture(factor, pattern);
    m_state.stipplePattern = pattern;
    m_state.stippleFactor = factor;
}

void CZGraphPort_OGL::EnableLineSmooth(bool nicest) {
    if (m_state.lineSmooth) return;
    SetFixedSwitch(&m_state.lineSmooth, true, GL_LINE_SMOOTH);
    if (!m_usesShaders) glHint(GL_LINE_SMOOTH_HINT, nicest ? GL_NICEST : GL_FASTEST);
}

void CZGraphPort_OGL::DisableLineSmooth() {
    if (!m_state.lineSmooth) return;
    SetFixedSwitch(&m_state.lineSmooth, false, GL_LINE_SMOOTH);
    if (m_usesShaders) return;

    // Mesa's software renderer ignores the polygon offset for the first primitive after smooth lines, and for
    // all that follow until a state changes. So draw an empty triangle first. Its corners are 0 even after the
    // projection, and so never outside of the view, where the triangle would have no effect.
    glBegin(GL_TRIANGLES);
    for (int i = 0; i < 3; ++i) glVertex4f(0, 0, 0, 0);
    glEnd();
}

void CZGraphPort_OGL::EnablePointSmooth(bool nicest) {
    if (m_state.pointSmooth) return;
    SetFixedSwitch(&m_state.pointSmooth, true, GL_POINT_SMOOTH);
    if (!m_usesShaders) glHint(GL_POINT_SMOOTH_HINT, nicest ? GL_NICEST : GL_FASTEST);
}

void CZGraphPort_OGL::DisablePointSmooth() {
    SetFixedSwitch(&m_state.pointSmooth, false, GL_POINT_SMOOTH);
}

void CZGraphPort_OGL::EnableDither() {
    SetSwitch(&m_state.dither, true, GL_DITHER);
}

void CZGraphPort_OGL::DisableDither() {
    SetSwitch(&m_state.dither, false, GL_DITHER);
}

void CZGraphPort_OGL::SetTransparency(bool on) {
    if (m_state.transparency == on) return;
    m_state.transparency = on;
    ApplyColorMask();
    if (on) glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    SwitchGL(GL_BLEND, on);
}

// Doesn't write the alpha of the frame while blending, which would spoil it.
void CZGraphPort_OGL::ApplyColorMask() {
    bool write = m_state.colorWrite;
    glColorMask(write, write, write, IsPicking() || !m_state.transparency);
}

// The polygon offset of opaque points. With less, they would hide a print at the same place; with more, the
// glass behind a label would tint it.
constexpr float kBehindPrints = 4;

void CZGraphPort_OGL::SetOpaqueOnly(bool on) {
    if (on) glAlphaFunc(GL_GEQUAL, 0.9f);
    SetSwitch(&m_state.opaqueOnly, on, GL_ALPHA_TEST);
    SetPolygonOffsetEnabled(on);
    if (on) SetPolygonOffset(0, 0);  // plus kBehindPrints
}

void CZGraphPort_OGL::SetCulling(bool on) {
    SetSwitch(&m_state.culling, on, GL_CULL_FACE);
}

void CZGraphPort_OGL::SetFrontFaceCCW(bool ccw) {
    if (m_state.frontFaceCCW == ccw) return;
    m_state.frontFaceCCW = ccw;
    glFrontFace(ccw ? GL_CCW : GL_CW);
}

void CZGraphPort_OGL::SetPolygonMode(int mode) {
    if (m_usesShaders) return;
    glPolygonMode(GL_FRONT_AND_BACK, mode == kZPolygonPoints  ? GL_POINT
                                     : mode == kZPolygonLines ? GL_LINE
                                                              : GL_FILL);
}

void CZGraphPort_OGL::SetPolygonOffsetEnabled(bool on) {
    SetSwitch(&m_state.polygonOffset, on, GL_POLYGON_OFFSET_FILL);
}

void CZGraphPort_OGL::SetPolygonOffset(float factor, float units) {
    // A shape may have an offset of its own, as for smooth edges. Its opaque points still lie behind it.
    if (m_state.opaqueOnly) units += kBehindPrints;
    if (m_state.offsetFactor == factor && m_state.offsetUnits == units) return;
    m_state.offsetFactor = factor;
    m_state.offsetUnits = units;
    glPolygonOffset(factor, units);
}

void CZGraphPort_OGL::EnableColorWrite() {
    if (m_state.colorWrite) return;
    m_state.colorWrite = true;
    ApplyColorMask();
}

void CZGraphPort_OGL::DisableColorWrite() {
    if (!m_state.colorWrite) return;
    m_state.colorWrite = false;
    ApplyColorMask();
}

void CZGraphPort_OGL::EnableDepthWrite() {
    if (m_state.depthWrite) return;
    m_state.depthWrite = true;
    glDepthMask(GL_TRUE);
}

void CZGraphPort_OGL::DisableDepthWrite() {
    if (!m_state.depthWrite) return;
    m_state.depthWrite = false;
    glDepthMask(GL_FALSE);
}

void CZGraphPort_OGL::SetDepthFunc(int code) {
    if (m_state.depthFunc == code) return;
    m_state.depthFunc = code;
    switch (code) {
        case kZDepthLess:
            glDepthFunc(GL_LESS);
            break;
        case kZDepthLessEqual:
            glDepthFunc(GL_LEQUAL);
            break;
        case kZDepthEqual:
            glDepthFunc(GL_EQUAL);
            break;
        default:
            break;
    }
}

void CZGraphPort_OGL::EnableDepthTest() {
    SetSwitch(&m_state.depthTest, true, GL_DEPTH_TEST);
}

void CZGraphPort_OGL::DisableDepthTest() {
    SetSwitch(&m_state.depthTest, false, GL_DEPTH_TEST);
}

void CZGraphPort_OGL::EnableScissor() {
    SetSwitch(&m_state.scissor, true, GL_SCISSOR_TEST);
}

void CZGraphPort_OGL::DisableScissor() {
    SetSwitch(&m_state.scissor, false, GL_SCISSOR_TEST);
}

// ---- Colour and material

// During a pick, the current colour is that of the pick.
void CZGraphPort_OGL::SetColor(const CZColor& color) {
    if (IsPicking()) return;
    if (!m_usesShaders) glColor4f(color.r, color.g, color.b, color.a);
    StoreColor(color);
}

void CZGraphPort_OGL::SetColor4f(float r, float g, float b, float a) {
    if (IsPicking()) return;
    if (!m_usesShaders) glColor4f(r, g, b, a);
    CZColor color(r, g, b, a);
    color.Clamp();
    StoreColor(color);
}

void CZGraphPort_OGL::StoreColor(const CZColor& color) {
    m_color = color;
    if (m_material.colorMaterial) m_material.ambient = m_material.diffuse = color;
}

void CZGraphPort_OGL::SetMaterial(const CZColor& ambient, const CZColor& diffuse, const CZColor& specular,
                                  const CZColor& emission, float shininess) {
    // Send the changes to OpenGL; GLSL programs get the values from the shape shaders.
    bool all = m_material.resend;
    bool newAmbient = all || !ambient.Equals(m_material.ambient);
    bool newDiffuse = all || !diffuse.Equals(m_material.diffuse);
    bool newSpecular = all || !specular.Equals(m_material.specular);
    bool newEmission = all || !emission.Equals(m_material.emission);
    bool newShininess = all || shininess != m_material.shininess;

    m_material.ambient = ambient;
    m_material.diffuse = diffuse;
    m_material.specular = specular;
    m_material.emission = emission;
    m_material.shininess = shininess;
    if (m_usesShaders) return;

    auto send = [](GLenum name, const CZColor& color) { glMaterialfv(GL_FRONT_AND_BACK, name, &color.r); };
    if (newAmbient && newDiffuse && ambient.Equals(diffuse)) {
        send(GL_AMBIENT_AND_DIFFUSE, ambient);
    } else {
        if (newAmbient) send(GL_AMBIENT, ambient);
        if (newDiffuse) send(GL_DIFFUSE, diffuse);
    }
    if (newSpecular) send(GL_SPECULAR, specular);
    if (newEmission) send(GL_EMISSION, emission);
    if (newShininess) glMaterialf(GL_FRONT_AND_BACK, GL_SHININESS, shininess * 128);
    m_material.resend = false;
}

void CZGraphPort_OGL::SetColorMaterial(bool on) {
    if (m_material.colorMaterial == on) return;
    SetFixedSwitch(&m_material.colorMaterial, on, GL_COLOR_MATERIAL);
    // The last colours have changed OpenGL's material.
    if (!on && !m_usesShaders) m_material.resend = true;
}

// ---- Lights

void CZGraphPort_OGL::SetLightCount(int count) {
    m_lightCount = std::clamp(count, 0, m_lightLimit);
    if (m_lightCount > int(m_lights.size())) m_lights.assign(m_lightCount, {});
}

void CZGraphPort_OGL::SetLight(int index, const CZPortLight& light) {
    if (index < 0 || index >= m_lightCount) return;
    CZPortLight& record = m_lights[index];
    record = light;

    if (m_usesShaders) {
        // Programs use the light in eye space, and get it with the next upload.
        const CZMatrix4& modelView = GetModelViewMatrix();
        if (!light.directional) record.eyePosition.SetTransformedPoint(modelView, light.position);
        if (!light.directional && !light.spot) return;
        record.eyeDirection = light.directional ? -light.direction : light.direction;
        record.eyeDirection.MultiplyByTransposedMatrix3(modelView.GetInverse3x3());
        record.eyeDirection.Normalize();
        return;
    }

    GLenum name = GLenum(GL_LIGHT0 + index);
    const float position[] = {light.position.x, light.position.y, light.position.z, 1};
    const float towards[] = {-light.direction.x, -light.direction.y, -light.direction.z, 0};
    glLightfv(name, GL_POSITION, light.directional ? towards : position);
    if (light.spot) glLightfv(name, GL_SPOT_DIRECTION, &light.direction.x);
    glLightf(name, GL_SPOT_CUTOFF, light.spot ? std::clamp(light.spotAngle * 90 / kZPi, 0.0f, 90.0f) : 180);
    glLightf(name, GL_SPOT_EXPONENT, light.spot ? light.spotExponent * 128 : 0);
    bool attenuates = light.point || light.spot;
    glLightf(name, GL_CONSTANT_ATTENUATION, attenuates ? light.attenuation[0] : 1);
    glLightf(name, GL_LINEAR_ATTENUATION, attenuates ? light.attenuation[1] : 0);
    glLightf(name, GL_QUADRATIC_ATTENUATION, attenuates ? light.attenuation[2] : 0);
    glLightfv(name, GL_AMBIENT, &light.ambient.r);
    glLightfv(name, GL_DIFFUSE, &light.diffuse.r);
    glLightfv(name, GL_SPECULAR, &light.specular.r);
}

void CZGraphPort_OGL::EnableLights() {
    if (m_usesShaders) return;
    for (int i = 0; i < m_lightCount; i++) glEnable(GLenum(GL_LIGHT0 + i));
}

void CZGraphPort_OGL::DisableLights() {
    if (m_usesShaders) return;
    for (int i = 0; i < m_lightCount; i++) glDisable(GLenum(GL_LIGHT0 + i));
}

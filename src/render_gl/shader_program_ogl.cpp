/*
 * Turns a pair of GLSL texts into an OpenGL program and feeds it uniforms and lights with few
 * calls. Prepare comes first: it counts the lights, builds the program if there is none, binds it
 * and uploads the light arrays. Single values pass through Set, which stores them and calls Send
 * when they differ; Build sends the stored values to a new program. Arrays aren't stored, so they
 * are filled again from the port's lights. Each uniform's location tells the setters whether to
 * send a value, only store it, or ignore it.
 */
#include "render_gl/shader_program_ogl.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "core/color.h"
#include "core/matrix3.h"
#include "core/matrix4.h"
#include "core/scalar.h"
#include "render_gl/glsl_library.h"
#include "render_gl/graph_port_ogl.h"
#include "render_gl/shader_entry_points.h"

namespace {

constexpr int kAbsent = -1;    // the program doesn't declare the uniform
// Differs from kAbsent in that values are still stored, for Build to send.
constexpr int kReleased = -2;  // not known yet
// The size of the arrays in UploadLights and SetHalfVectors. Lights past the 64th, in the order of
// ForEachLight, aren't uploaded.
constexpr int kMaxLights = 64;

enum UniformType { kInt, kFloat, kVec2, kVec3, kVec4, kMat3, kMat4, kArray };

struct UniformInfo {
    const char* name;
    UniformType type;
};

// The uniform ids are indices into this table, so its order must be theirs. The names are looked
// up in the linked program: one that differs from the GLSL text by a single letter counts as
// absent, and its values are dropped without an error.
constexpr UniformInfo kUniforms[kZUniformCount] = {
    {"u_colorimagetex", kInt},
    {"u_enviromentCubeMap", kInt},
    {"u_fvFlatColor", kVec4},
    {"u_matEmissive", kVec4},
    {"u_matAmbient", kVec4},
    {"u_matDiffuse", kVec4},
    {"u_matSpecular", kVec4},
    {"u_matShininess", kFloat},
    {"u_aLightPosition", kArray},
    {"u_aLightAmbient", kArray},
    {"u_aLightDiffuse", kArray},
    {"u_aLightSpecular", kArray},
    {"u_matBaseTexture", kMat4},
    {"u_matModelView", kMat4},
    {"u_matProjectionModelView", kMat4},
    {"u_matNormal", kMat3},
    {"u_aLightAttenuation", kArray},
    {"u_aLightSpotCosCutoff", kArray},
    {"u_aLightSpotExponent", kArray},
    {"u_aLightSpotDirection", kArray},
    {"u_aLightHalfVector", kArray},
    {"u_fPointSize", kFloat},
    {"u_fReflectionStrength", kFloat},
    {"u_ToonDarkColor", kVec4},
    {"u_ToonBrightColor", kVec4},
    {"u_ToonHighLightColor", kVec4},
    {"u_ToonColorRanges", kVec2},
    {"u_LightIntensity", kArray},
    {"u_sphereMap", kInt},
    {"u_fLineStippleFactor", kFloat},
    {"u_CameraPos", kVec3},
};

// The location of each attribute. Programs that don't declare one ignore it.
struct AttributeInfo {
    int location;
    const char* name;
};
constexpr AttributeInfo kMeshAttributes[] = {
    {0, "a_position"}, {1, "a_normal"}, {2, "a_texture0"}, {3, "a_color"}};
// Locations 2 and 3 hold other data here than in the mesh set, so the vertex arrays have to be set
// up to suit GetAttributeSet.
constexpr AttributeInfo kEdgeAttributes[] = {
    {0, "a_position"}, {1, "a_normal"}, {2, "a_normal2"}, {3, "a_ctl"}, {4, "a_ctl2"}};

enum LightKind { kDirectional, kPoint, kSpot };

// Directional wins over the other flags. A light that is both point and spot is a spot, and so is
// one with no flag at all.
LightKind GetKind(const CZPortLight& light) {
    return light.directional ? kDirectional : light.point && !light.spot ? kPoint : kSpot;
}

// Calls a function for the port's lights in the order that the programs expect: directional, point, spot.
template <class Function>
void ForEachLight(CZGraphPort_OGL* port, Function function) {
    // The index counts calls, not places in the port. If the port holds a spot, a directional and
    // a point light, the directional one gets 0, the point light 1 and the spot 2. Lights of the
    // same kind keep the port's order.
    int index = 0;
    for (LightKind kind : {kDirectional, kPoint, kSpot}) {
        for (int i = 0; i < port->GetLightCount(); i++) {
            const CZPortLight& light = *port->GetLight(i);
            if (GetKind(light) == kind) function(index++, light);
        }
    }
}

}  // namespace

CZShaderProgram_OGL::CZShaderProgram_OGL(const CZProgramText& text, const CZShaderEntryPoints& gl)
    : m_text(text), m_gl(gl) {
    for (int i = 0; i < kZUniformCount; i++) {
        Uniform& uniform = m_uniforms[i];
        // What isn't set below starts as zeros. Build sends these starting values too, so that the
        // stored values and the program agree from the beginning and Set can rely on its
        // comparison.
        uniform = {kReleased, {}};
        UniformType type = kUniforms[i].type;
        if (type == kFloat) uniform.value[0] = 1;
        if (type == kMat3) std::copy_n(CZMatrix3().m, 9, uniform.value.begin());
        if (type == kMat4) std::copy_n(CZMatrix4().e, 16, uniform.value.begin());
    }
}

int CZShaderProgram_OGL::GetLightingMode() const {
    return m_text.lightingMode;
}

int CZShaderProgram_OGL::GetAttributeSet() const {
    return m_text.attributeSet;
}

// ---- Uniforms

// Stores a value, and sends it if it has changed.
void CZShaderProgram_OGL::Set(int uniform, const float* value, int count) {
    Uniform& u = m_uniforms[uniform];
    // Only the first count floats are compared and stored, so a uniform must be set with the
    // number of components that its type in the table has. An absent uniform stays absent until
    // Release makes its location unknown again.
    if (u.location == kAbsent || std::equal(value, value + count, u.value.begin())) return;
    std::copy_n(value, count, u.value.begin());
    if (u.location >= 0) Send(uniform);
}

void CZShaderProgram_OGL::Send(int uniform) const {
    const Uniform& u = m_uniforms[uniform];
    const float* value = u.value.data();
    switch (kUniforms[uniform].type) {
        case kInt: {
            // SetInt stored the number as a float, which is exact up to 16777216.
            GLint number = GLint(value[0]);
            m_gl.uniform1iv(u.location, 1, &number);
            break;
        }
        case kFloat:
            m_gl.uniform1fv(u.location, 1, value);
            break;
        case kVec2:
            m_gl.uniform2fv(u.location, 1, value);
            break;
        case kVec3:
            m_gl.uniform3fv(u.location, 1, value);
            break;
        case kVec4:
            m_gl.uniform4fv(u.location, 1, value);
            break;
        case kMat3:
            m_gl.uniformMatrix3fv(u.location, 1, GL_FALSE, value);
            break;
        case kMat4:
            m_gl.uniformMatrix4fv(u.location, 1, GL_FALSE, value);
            break;
        // There is no stored value to send. After a build, UploadLights and SetHalfVectors fill
        // the arrays from the port.
        case kArray:
            break;
    }
}

void CZShaderProgram_OGL::SetColor(int uniform, const CZColor& value) {
    // During a pick the drawing code may go on setting its usual colours: the flat one is ignored,
    // so that it can't replace the colour that identifies the object.
    if (!m_locked || uniform != kZUniformFlatColor) Set(uniform, &value.r, 4);
}

void CZShaderProgram_OGL::SetPickColor(const CZColor& color) {
    // Calls Set directly, since SetColor would refuse the flat colour while the program is locked.
    Set(kZUniformFlatColor, &color.r, 4);
}

void CZShaderProgram_OGL::SetInt(int uniform, int value) {
    SetFloat(uniform, float(value));
}

void CZShaderProgram_OGL::SetFloat(int uniform, float value) {
    Set(uniform, &value, 1);
}

void CZShaderProgram_OGL::SetVec2(int uniform, float x, float y) {
    const float value[] = {x, y};
    Set(uniform, value, 2);
}

void CZShaderProgram_OGL::SetVec3(int uniform, const CZVector3& value) {
    Set(uniform, &value.x, 3);
}

void CZShaderProgram_OGL::SetVec4(int uniform, const float* value) {
    Set(uniform, value, 4);
}

void CZShaderProgram_OGL::SetMatrix2(int uniform, const float* value) {
    // No uniform in the table has this type, so the matrix isn't stored. It is lost if the program
    // isn't built yet, and has to be set again after each build.
    int location = m_uniforms[uniform].location;
    if (location >= 0) m_gl.uniformMatrix2fv(location, 1, GL_FALSE, value);
}

// A CZMatrix3 is stored by rows and passed on unchanged, so OpenGL receives its transpose. Thus the inverse
// of a transform arrives as the matrix that transforms normals.
void CZShaderProgram_OGL::SetMatrix3(int uniform, const CZMatrix3& value) {
    Set(uniform, value.m, 9);
}

void CZShaderProgram_OGL::SetMatrix4(int uniform, const CZMatrix4& value) {
    Set(uniform, value.e, 16);
}

void CZShaderProgram_OGL::SetFloatArray(int uniform, const float* values, int count) {
    // Arrays are sent at every call, without a comparison, and are dropped while the location is
    // unknown or absent.
    int location = m_uniforms[uniform].location;
    if (location >= 0) m_gl.uniform1fv(location, count, values);
}

void CZShaderProgram_OGL::SetVec3Array(int uniform, const float* values, int count) {
    int location = m_uniforms[uniform].location;
    if (location >= 0) m_gl.uniform3fv(location, count, values);
}

void CZShaderProgram_OGL::SetVec4Array(int uniform, const float* values, int count) {
    int location = m_uniforms[uniform].location;
    if (location >= 0) m_gl.uniform4fv(location, count, values);
}

void CZShaderProgram_OGL::SetModelViewMatrix(const CZMatrix4& matrix) {
    SetMatrix4(kZUniformModelView, matrix);
}

// ---- Building

CZShaderProgram_OGL::LightCounts CZShaderProgram_OGL::CountLights(CZGraphPort_OGL* port) {
    LightCounts counts;
    ForEachLight(port, [&](int, const CZPortLight& light) {
        LightKind kind = GetKind(light);
        (kind == kDirectional ? counts.directional : kind == kPoint ? counts.point : counts.spot)++;
    });
    return counts;
}

bool CZShaderProgram_OGL::Prepare(CZGraphPort_OGL* port, bool locked) {
    m_locked = locked;
    if (NeedsLights()) {
        // The numbers of lights are compiled into the program.
        LightCounts counts = CountLights(port);
        // A light that only moves or changes colour keeps the counts, and so the program. Going
        // from one point light to two deletes it, and Build compiles it again with the new limits.
        if (!(counts == m_lights)) Release();
        m_lights = counts;
    }
    if (!m_program && !Build()) return false;
    m_gl.useProgram(m_program);
    // The condition is asked again because Release sets the flag: a program that has just been
    // rebuilt needs its arrays even if it had them before.
    if (NeedsLights()) UploadLights(port);
    // Cleared only after the upload, since NeedsLights reads it above.
    m_lightsChanged = false;
    return true;
}

bool CZShaderProgram_OGL::Build() {
    // Put the numbers of lights in front of the stage that loops over them.
    char total[32] = "", all[128] = "";
    // The limits are running ends in the order of ForEachLight. Two directional lights, one point
    // light and one spot give NUMLIGHTS 4, DIRLIGHTEND 2, POINTLIGHTEND 3 and SPOTLIGHTEND 4, so
    // the point light is at index 2. Without lights nothing is defined.
    if (m_lights.GetTotal() > 0) {
        std::snprintf(total, sizeof total, "#define NUMLIGHTS %i \n", m_lights.GetTotal());
        std::snprintf(all, sizeof all,
                      "#define NUMLIGHTS %i \n#define DIRLIGHTEND %i\n#define POINTLIGHTEND %i\n"
                      "#define SPOTLIGHTEND %i\n",
                      m_lights.GetTotal(), m_lights.directional, m_lights.directional + m_lights.point,
                      m_lights.GetTotal());
    }
    int mode = GetLightingMode();
    // Toon lighting needs the limits in the vertex stage but only the total in the fragment stage.
    // The other two modes do their lighting in one stage, and the other stage gets an empty
    // string.
    const char* vertexDefines = mode == kZLightingToon || mode == kZLightingVertex ? all : "";
    const char* fragmentDefines = mode == kZLightingFragment ? all : mode == kZLightingToon ? total : "";

    GLuint vertexShader = Compile(GL_VERTEX_SHADER, vertexDefines, m_text.vertex.c_str());
    GLuint fragmentShader = Compile(GL_FRAGMENT_SHADER, fragmentDefines, m_text.fragment.c_str());
    bool isLinked = vertexShader && fragmentShader && Link(vertexShader, fragmentShader);
    // A linked program keeps its attached shaders: OpenGL only marks them here and frees them with
    // the program. After a failure they are freed at once.
    if (vertexShader) m_gl.deleteShader(vertexShader);
    if (fragmentShader) m_gl.deleteShader(fragmentShader);
    if (!isLinked) return false;

    // Give the new program the values that were set before.
    m_gl.useProgram(m_program);
    for (int i = 0; i < kZUniformCount; i++) {
        // Any negative answer becomes kAbsent, so it can't be mistaken for kReleased.
        m_uniforms[i].location = std::max(m_gl.getUniformLocation(m_program, kUniforms[i].name), kAbsent);
        if (m_uniforms[i].location >= 0) Send(i);
    }
    return true;
}

unsigned CZShaderProgram_OGL::Compile(unsigned kind, const char* defines, const char* text) const {
    GLuint shader = m_gl.createShader(kind);
    // OpenGL joins the two strings in this order, so the definitions come before the code that
    // uses them. Without lengths, both must end in a null character.
    const char* texts[] = {defines, text};
    GLint isCompiled = 0;
    m_gl.shaderSource(shader, 2, texts, nullptr);
    m_gl.compileShader(shader);
    m_gl.getShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    if (isCompiled) return shader;
    m_gl.deleteShader(shader);
    return 0;
}

bool CZShaderProgram_OGL::Link(unsigned vertexShader, unsigned fragmentShader) {
    m_program = m_gl.createProgram();
    m_gl.attachShader(m_program, vertexShader);
    m_gl.attachShader(m_program, fragmentShader);
    auto bind = [this](const AttributeInfo& attribute) {
        // A binding takes effect at the next link, so this has to happen before linkProgram.
        m_gl.bindAttribLocation(m_program, GLuint(attribute.location), attribute.name);
    };
    if (GetAttributeSet() == kZAttributesEdge || GetAttributeSet() == kZAttributesEdgeOrtho) {
        std::for_each(std::begin(kEdgeAttributes), std::end(kEdgeAttributes), bind);
    } else {
        std::for_each(std::begin(kMeshAttributes), std::end(kMeshAttributes), bind);
    }
    m_gl.linkProgram(m_program);
    GLint isLinked = 0;
    m_gl.getProgramiv(m_program, GL_LINK_STATUS, &isLinked);
    // Deletes the failed object and sets m_program back to 0, so that the next Prepare tries to
    // build again instead of binding it.
    if (!isLinked) Release();
    return isLinked;
}

void CZShaderProgram_OGL::Release() {
    if (m_program) m_gl.deleteProgram(m_program);
    m_program = 0;
    // Locations are only valid for the program that they were asked from. The values stay, ready
    // for the next Build.
    for (Uniform& uniform : m_uniforms) uniform.location = kReleased;
    // A new program starts with empty light arrays, so they must be uploaded even if no light has
    // changed.
    m_lightsChanged = true;
}

// ---- Lights

void CZShaderProgram_OGL::UploadLights(CZGraphPort_OGL* port) {
    // Half vectors depend on the lights' directions, so the next SetHalfVectors has to compute
    // them again, even for the same viewer.
    m_hasHalfVectors = false;
    int count = std::min(m_lights.GetTotal(), kMaxLights);
    if (count == 0) return;

    float position[kMaxLights][3] = {}, attenuation[kMaxLights][3] = {}, spotDirection[kMaxLights][3] = {};
    float ambient[kMaxLights][4] = {}, diffuse[kMaxLights][4] = {}, specular[kMaxLights][4] = {};
    float intensity[kMaxLights] = {}, cosCutoff[kMaxLights] = {}, exponent[kMaxLights] = {};
    ForEachLight(port, [&](int i, const CZPortLight& light) {
        if (i >= count) return;
        // The position array has two meanings: a direction for directional lights, a place for the
        // others. The shader tells them apart by the index limits.
        const CZVector3& place = light.directional ? light.eyeDirection : light.eyePosition;
        std::copy_n(&place.x, 3, position[i]);
        std::copy_n(&light.ambient.r, 4, ambient[i]);
        std::copy_n(&light.diffuse.r, 4, diffuse[i]);
        std::copy_n(&light.specular.r, 4, specular[i]);
        intensity[i] = light.intensity;
        // The early returns leave zeros in the fields that a kind doesn't use.
        if (light.directional) return;
        std::copy_n(light.attenuation, 3, attenuation[i]);
        if (GetKind(light) == kPoint) return;
        // The angle is that of the whole cone, while the cutoff is measured from its axis. A
        // spotAngle of 1.57 is halved to 0.785 and gives a cosine of about 0.707. The clamp keeps
        // the half angle within a quarter turn, so the cosine doesn't become negative.
        cosCutoff[i] = std::cos(std::clamp(light.spotAngle * 0.5f, 0.0f, kZPi / 2));
        exponent[i] = light.spotExponent * 128;
        std::copy_n(&light.eyeDirection.x, 3, spotDirection[i]);
    });

    SetVec3Array(kZUniformLightPosition, position[0], count);
    if (GetLightingMode() == kZLightingToon) {
        SetFloatArray(kZUniformLightIntensity, intensity, count);
    } else {
        SetVec4Array(kZUniformLightAmbient, ambient[0], count);
        SetVec4Array(kZUniformLightDiffuse, diffuse[0], count);
        SetVec4Array(kZUniformLightSpecular, specular[0], count);
    }
    // The test covers all lights together: with one point light, the directional ones get
    // attenuations of zero as well.
    if (m_lights.point + m_lights.spot > 0) SetVec3Array(kZUniformLightAttenuation, attenuation[0], count);
    if (m_lights.spot > 0) {
        SetFloatArray(kZUniformLightSpotCosCutoff, cosCutoff, count);
        SetFloatArray(kZUniformLightSpotExponent, exponent, count);
        SetVec3Array(kZUniformLightSpotDirection, spotDirection[0], count);
    }
}

void CZShaderProgram_OGL::SetHalfVectors(IZGraphPort3D* port, const CZVector3& toViewer) {
    // They only change with the lights and the viewer's direction.
    if (m_uniforms[kZUniformLightHalfVector].location < 0) return;
    // UploadLights clears the flag, so equal directions are only skipped while the lights are the
    // same too.
    if (m_hasHalfVectors && m_toViewer.Equals(toViewer)) return;
    m_hasHalfVectors = true;
    m_toViewer = toViewer;

    int count = std::min(m_lights.GetTotal(), kMaxLights);
    float halfVectors[kMaxLights][3] = {};
    ForEachLight(static_cast<CZGraphPort_OGL*>(port), [&](int i, const CZPortLight& light) {
        // Other kinds keep a zero vector. The indices are those of UploadLights, so entry i
        // belongs to the same light in both arrays.
        if (i >= count || !light.directional) return;
        // The direction halfway between light and viewer. For (0, 0, 1) and (1, 0, 0) the sum is
        // (1, 0, 1), normalized to about (0.707, 0, 0.707).
        CZVector3 half = light.eyeDirection + toViewer;
        half.Normalize();
        std::copy_n(&half.x, 3, halfVectors[i]);
    });
    SetVec3Array(kZUniformLightHalfVector, halfVectors[0], count);
}

// The texts are put together from the pieces below. They have no version line, which means GLSL 1.10.
//
// A program with lights gets defines in front of the stage that needs them: NUMLIGHTS, and where the
// directional, point and spot lights end in the arrays. Without lights there are none.
#include "render_gl/glsl_library.h"

#include <vector>

#include "render_gl/shader_program.h"

namespace {

// ---- Without light

const char kFlatVertex[] = R"(
attribute vec3 a_position;
uniform mat4 u_matProjectionModelView;
void main() {
    gl_Position = u_matProjectionModelView * vec4(a_position, 1.0);
}
)";

// Has no varying inputs, so it fits a vertex stage that writes only the position.
const char kFlatFragment[] = R"(
uniform vec4 u_fvFlatColor;
void main() {
    gl_FragColor = u_fvFlatColor;
}
)";

// Passes the uniform colour on as v_color, so that points of one colour can share kColorFragment
// with the programs that read a colour for each vertex. Desktop OpenGL heeds gl_PointSize only
// while GL_VERTEX_PROGRAM_POINT_SIZE is enabled.
const char kFlatPointsVertex[] = R"(
attribute vec3 a_position;
uniform mat4 u_matProjectionModelView;
uniform vec4 u_fvFlatColor;
uniform float u_fPointSize;
varying vec4 v_color;
void main() {
    gl_Position = u_matProjectionModelView * vec4(a_position, 1.0);
    gl_PointSize = u_fPointSize;
    v_color = u_fvFlatColor;
}
)";

const char kColorPointsVertex[] = R"(
attribute vec3 a_position;
attribute vec4 a_color;
uniform mat4 u_matProjectionModelView;
uniform float u_fPointSize;
varying vec4 v_color;
void main() {
    gl_Position = u_matProjectionModelView * vec4(a_position, 1.0);
    gl_PointSize = u_fPointSize;
    v_color = a_color;
}
)";

const char kColorVertex[] = R"(
attribute vec3 a_position;
attribute vec4 a_color;
uniform mat4 u_matProjectionModelView;
varying vec4 v_color;
void main() {
    gl_Position = u_matProjectionModelView * vec4(a_position, 1.0);
    v_color = a_color;
}
)";

// Shared by three vertex stages: kFlatPointsVertex, kColorPointsVertex and kColorVertex. Each must
// declare v_color with this same type, or the program does not link.
const char kColorFragment[] = R"(
varying vec4 v_color;
void main() {
    gl_FragColor = v_color;
}
)";

// The varying has four components although only two carry data. kImageFragment declares it as vec4
// too, and the two declarations must change together.
const char kImageVertex[] = R"(
attribute vec3 a_position;
attribute vec2 a_texture0;
uniform mat4 u_matProjectionModelView;
varying vec4 v_texture;
void main() {
    gl_Position = u_matProjectionModelView * vec4(a_position, 1.0);
    v_texture = vec4(a_texture0, 1.0, 1.0);
}
)";

// The flat colour tints the picture and scales its alpha: white with alpha 0.5 leaves the colours
// alone and halves the opacity.
const char kImageFragment[] = R"(
uniform vec4 u_fvFlatColor;
uniform sampler2D u_colorimagetex;
varying vec4 v_texture;
void main() {
    gl_FragColor = u_fvFlatColor * texture2D(u_colorimagetex, v_texture.xy);
}
)";

const char kStippleVertex[] = R"(
attribute vec3 a_position;
attribute vec2 a_texture0;
attribute vec4 a_color;
uniform mat4 u_matProjectionModelView;
varying vec4 v_color;
varying vec2 v_texture;
void main() {
    gl_Position = u_matProjectionModelView * vec4(a_position, 1.0);
    v_color = a_color;
    v_texture = a_texture0;
}
)";

// Dividing the coordinate stretches the pattern along the line: with a factor of 2, coordinate 4
// looks up the picture at 2, so each dash is twice as long. The factor must not be 0.
const char kStippleFragment[] = R"(
uniform sampler2D u_colorimagetex;
uniform float u_fLineStippleFactor;
varying vec4 v_color;
varying vec2 v_texture;
void main() {
    gl_FragColor = texture2D(u_colorimagetex, v_texture / u_fLineStippleFactor) * v_color;
}
)";

// ---- Lit, for each pixel

// The source of the material's colours.
enum class Material {
    // Ambient, emissive and diffuse all come from uniforms, and the program needs no colour
    // attribute.
    kUniforms,
    kVertexColor,  // ambient and diffuse
    kWhite,        // the vertex colour tints the lighting of a white material
};
// The kind of environment map.
enum class Surroundings { kNone, kCube, kSphere };

// Grows two strings side by side, the declarations in text and the statements of main in body,
// because GLSL wants a varying declared before its use. An option therefore adds to both. The same
// options must go to MakeLitFragment, whose varyings have to match these.
std::string MakeLitVertex(Material material, bool textured, Surroundings surroundings) {
    std::string text = R"(
attribute vec3 a_position;
attribute vec3 a_normal;
uniform mat4 u_matProjectionModelView;
uniform mat4 u_matModelView;
uniform mat3 u_matNormal;
varying vec3 v_vertex;
varying vec3 v_normal;
)";
    // Position and normal go to the fragment stage in eye space, where the light positions are
    // given as well. The normal is not normalised here, since interpolation between the vertices
    // would shorten it again.
    std::string body = R"(
void main() {
    gl_Position = u_matProjectionModelView * vec4(a_position, 1.0);
    vec4 eye = u_matModelView * vec4(a_position, 1.0);
    v_vertex = eye.xyz / eye.w;
    v_normal = u_matNormal * a_normal;
)";
    if (textured) {
        text += "attribute vec2 a_texture0;\nuniform mat4 u_matBaseTexture;\nvarying vec4 v_texture;\n";
        // The fourth component is 1 so that a translation in the texture matrix takes effect; with
        // 0 it would drop out.
        body += "    v_texture = u_matBaseTexture * vec4(a_texture0, 1.0, 1.0);\n";
    }
    // Both other materials read v_color in the fragment stage, so the attribute set of such a
    // program must contain the colour.
    if (material != Material::kUniforms) {
        text += "attribute vec4 a_color;\nvarying vec4 v_color;\n";
        body += "    v_color = a_color;\n";
    }
    // Finds the place in the sphere map from the reflected view ray, for each vertex. For a vertex
    // straight ahead whose normal points at the camera, r is (0, 0, 1), m is 2 * sqrt(4) = 4, and
    // the lookup lands in the middle of the map, at (0.5, 0.5).
    if (surroundings == Surroundings::kSphere) {
        text += "varying vec2 v_sphere;\n";
        body += R"(    vec3 r = reflect(normalize(v_vertex), normalize(v_normal));
    float m = 2.0 * sqrt(r.x * r.x + r.y * r.y + (r.z + 1.0) * (r.z + 1.0));
    v_sphere = r.xy / m + 0.5;
)";
    }
    return text + body + "}\n";
}

// The three macros are the interface to kLights, which names no source of colour itself and so
// serves all materials. The alpha of AMBIENT is also the opacity that kMaterialAlpha puts into the
// result, so a material must define it with care.
const char* GetMaterialText(Material material) {
    switch (material) {
        case Material::kUniforms:
            return R"(
uniform vec4 u_matAmbient;
uniform vec4 u_matEmissive;
uniform vec4 u_matDiffuse;
#define AMBIENT u_matAmbient
#define EMISSIVE u_matEmissive
#define DIFFUSE u_matDiffuse
)";
        case Material::kVertexColor:
            return R"(
varying vec4 v_color;
#define AMBIENT v_color
#define EMISSIVE vec4(0.0, 0.0, 0.0, 1.0)
#define DIFFUSE v_color
)";
        // Stands for kWhite. Only the alpha of the vertex colour is used here; its red, green and
        // blue follow in kTint, after the lighting, and would count twice if they were in these
        // macros too.
        default:
            return R"(
varying vec4 v_color;
#define AMBIENT vec4(1.0, 1.0, 1.0, v_color.a)
#define EMISSIVE vec4(0.0, 0.0, 0.0, 1.0)
#define DIFFUSE vec4(1.0)
)";
    }
}

// Computes the lighting of the material. The widest cones end where c is 0. Rounding can put their limit below
// that, where pow has no result.
const char kLights[] = R"(
uniform vec4 u_matSpecular;
uniform float u_matShininess;
varying vec3 v_vertex;
varying vec3 v_normal;

#ifdef NUMLIGHTS
uniform vec3 u_aLightPosition[NUMLIGHTS];
uniform vec3 u_aLightHalfVector[NUMLIGHTS];
uniform vec4 u_aLightAmbient[NUMLIGHTS];
uniform vec4 u_aLightDiffuse[NUMLIGHTS];
uniform vec4 u_aLightSpecular[NUMLIGHTS];
uniform vec3 u_aLightAttenuation[NUMLIGHTS];
uniform vec3 u_aLightSpotDirection[NUMLIGHTS];
uniform float u_aLightSpotCosCutoff[NUMLIGHTS];
uniform float u_aLightSpotExponent[NUMLIGHTS];

float attenuate(vec3 k, float distance) {
    return 1.0 / (k.x + k.y * distance + k.z * distance * distance);
}
#endif

vec4 lightSurface(vec3 n) {
#ifdef NUMLIGHTS
    vec4 ambient = vec4(0.0);
    vec4 diffuse = vec4(0.0);
    vec4 specular = vec4(0.0);
    vec3 e = normalize(-v_vertex);
    float shininess = u_matShininess;

    for (int i = 0; i < DIRLIGHTEND; i++) {
        float d = dot(n, normalize(u_aLightPosition[i]));
        if (d > 0.0) {
            diffuse += u_aLightDiffuse[i] * d;
            specular += u_aLightSpecular[i] * pow(max(dot(n, u_aLightHalfVector[i]), 0.0), shininess);
        }
        ambient += u_aLightAmbient[i];
    }

    for (int i = DIRLIGHTEND; i < POINTLIGHTEND; i++) {
        vec3 q = u_aLightPosition[i] - v_vertex;
        vec3 l = normalize(q);
        float a = attenuate(u_aLightAttenuation[i], length(q));
        float d = dot(n, l);
        if (d > 0.0) {
            diffuse += u_aLightDiffuse[i] * (a * d);
            specular += u_aLightSpecular[i] * (a * pow(max(dot(reflect(-l, n), e), 0.0), shininess));
        }
        ambient += u_aLightAmbient[i] * a;
    }

    for (int i = POINTLIGHTEND; i < SPOTLIGHTEND; i++) {
        vec3 q = u_aLightPosition[i] - v_vertex;
        vec3 l = normalize(q);
        float a = attenuate(u_aLightAttenuation[i], length(q));
        float c = dot(-l, normalize(u_aLightSpotDirection[i]));
        a *= c > 0.0 && c >= u_aLightSpotCosCutoff[i] ? pow(c, u_aLightSpotExponent[i]) : 0.0;
        float d = max(0.0, dot(n, l));
        float h = max(0.0, dot(n, normalize(l + e)));
        ambient += u_aLightAmbient[i] * a;
        diffuse += u_aLightDiffuse[i] * (d * a);
        if (d > 0.0) specular += u_aLightSpecular[i] * (pow(h, shininess) * a);
    }

    return EMISSIVE + ambient * AMBIENT + diffuse * DIFFUSE + specular * u_matSpecular;
#else
    return AMBIENT + EMISSIVE;
#endif
}
)";

// The rest of the fragment stage: body mixes the lit colour with textures, from "color" into "color".
std::string MakeLitFragment(Material material, bool textured, Surroundings surroundings, const char* body) {
    // The material must come before kLights, because the preprocessor replaces AMBIENT, EMISSIVE
    // and DIFFUSE only after their definitions.
    std::string text = GetMaterialText(material);
    text += kLights;
    if (textured) text += "uniform sampler2D u_colorimagetex;\nvarying vec4 v_texture;\n";
    // A cube map needs no varying of its own, since kReflectCube derives the direction from
    // v_vertex and the normal. A sphere map reads the coordinate that MakeLitVertex has worked
    // out.
    if (surroundings == Surroundings::kCube) {
        text += "uniform samplerCube u_enviromentCubeMap;\nuniform float u_fReflectionStrength;\n";
    } else if (surroundings != Surroundings::kNone) {
        text += "uniform sampler2D u_sphereMap;\nvarying vec2 v_sphere;\n";
    }
    // Interpolated normals are shorter than 1 between vertices, so they are normalised again. On a
    // back face the normal is turned round, which lights the side that is seen.
    text += R"(
void main() {
    vec3 n = normalize(v_normal);
    if (!gl_FrontFacing) n = -n;
    vec4 color = lightSurface(n);
)";
    // Sampled once, ahead of the body, so that several steps can use it. A body that names picture
    // compiles only in a textured program.
    if (textured) text += "    vec4 picture = texture2D(u_colorimagetex, v_texture.xy);\n";
    text += body;
    return text + "    gl_FragColor = color;\n}\n";
}

// Several lights can add up to more than 1. Where this runs before the texture, the excess is cut
// off first: light of 1.6 on a picture value of 0.5 gives 0.5, not 0.8.
const char kClamp[] = "    color = clamp(color, 0.0, 1.0);\n";
// The alpha of the picture decides how much of it covers the lit colour: with 0.2 lit, 0.8 in the
// picture and an alpha of 0.25, the result is 0.15 + 0.2 = 0.35. The picture's share is not lit.
const char kDecal[] = "    color.rgb = mix(color.rgb, picture.rgb, picture.a);\n";
// Multiplies the alpha too; an alpha step placed after it replaces that product.
const char kModulate[] = "    color *= picture;\n";
// The reflection is looked up in eye space, so the environment turns with the camera.
const char kReflectCube[] = R"(
    if (u_fReflectionStrength > 0.0) {
        vec3 reflection = textureCube(u_enviromentCubeMap, reflect(-v_vertex, n)).rgb;
        color.rgb = mix(color.rgb, reflection, u_fReflectionStrength);
    }
)";
// Unlike the cube map, this darkens the colour by the map and has no strength to set.
const char kReflectSphere[] = "    color.rgb *= texture2D(u_sphereMap, v_sphere).rgb;\n";
// Needs v_color, which only the two materials with a vertex colour declare.
const char kTint[] = "    color.rgb *= v_color.rgb;\n";
// The lighting sum also adds up the alphas of its ambient, diffuse and specular parts, which says
// nothing about opacity. This puts the material's own alpha in its place.
const char kMaterialAlpha[] = "    color.a = AMBIENT.a;\n";
const char kMaterialAlphaTimesPicture[] = "    color.a = AMBIENT.a * picture.a;\n";

// ---- Toon drawings: three colours, chosen by how bright the light is

const char kToonVertex[] = R"(
attribute vec3 a_position;
attribute vec3 a_normal;
uniform mat4 u_matProjectionModelView;
uniform mat4 u_matModelView;
uniform mat3 u_matNormal;
varying float v_frontRatio;
varying float v_backRatio;

#ifdef NUMLIGHTS
uniform vec3 u_aLightPosition[NUMLIGHTS];
uniform float u_LightIntensity[NUMLIGHTS];
uniform vec3 u_aLightAttenuation[NUMLIGHTS];
uniform vec3 u_aLightSpotDirection[NUMLIGHTS];
uniform float u_aLightSpotCosCutoff[NUMLIGHTS];
uniform float u_aLightSpotExponent[NUMLIGHTS];

float attenuate(vec3 k, float distance) {
    return 1.0 / (k.x + k.y * distance + k.z * distance * distance);
}

float getRatio(vec3 n, vec3 v) {
    float ratio = 0.0;
    for (int i = 0; i < DIRLIGHTEND; i++) {
        float current = (dot(n, normalize(u_aLightPosition[i])) + 1.0) * 0.5 * u_LightIntensity[i];
        ratio += (1.0 - ratio) * current;
    }
    for (int i = DIRLIGHTEND; i < POINTLIGHTEND; i++) {
        vec3 q = u_aLightPosition[i] - v;
        float current = (dot(n, normalize(q)) + 1.0) * 0.5 * u_LightIntensity[i];
        ratio += (1.0 - ratio) * current * attenuate(u_aLightAttenuation[i], length(q));
    }
    for (int i = POINTLIGHTEND; i < SPOTLIGHTEND; i++) {
        vec3 q = u_aLightPosition[i] - v;
        vec3 l = normalize(q);
        float c = dot(normalize(u_aLightSpotDirection[i]), -l);
        if (c > 0.0 && c > u_aLightSpotCosCutoff[i]) {
            float a = attenuate(u_aLightAttenuation[i], length(q)) * pow(c, u_aLightSpotExponent[i]);
            ratio += (1.0 - ratio) * (dot(n, l) + 1.0) * 0.5 * u_LightIntensity[i] * a;
        }
    }
    return ratio;
}
#endif

void main() {
    gl_Position = u_matProjectionModelView * vec4(a_position, 1.0);
    v_frontRatio = 0.0;
    v_backRatio = 0.0;
#ifdef NUMLIGHTS
    vec3 n = normalize(u_matNormal * a_normal);
    vec3 v = (u_matModelView * vec4(a_position, 1.0)).xyz;
    v_frontRatio = getRatio(n, v);
    v_backRatio = getRatio(-n, v);
#endif
}
)";

// The vertex stage cannot know which side of a face will be seen, so it delivers a ratio for both
// and this stage picks one. Each light fills part of what is left up to 1: two lights of 0.5 give
// 0.5 + 0.5 * 0.5 = 0.75. With ranges of 0.3 and 0.8, that is the bright colour; 0.3 itself is
// still dark, and 0.9 is the highlight. The first range must be below the second for the bright
// colour to appear.
const char kToonFragment[] = R"(
uniform vec4 u_ToonDarkColor;
uniform vec4 u_ToonBrightColor;
uniform vec4 u_ToonHighLightColor;
uniform vec2 u_ToonColorRanges;
varying float v_frontRatio;
varying float v_backRatio;
void main() {
#ifdef NUMLIGHTS
    float ratio = gl_FrontFacing ? v_frontRatio : v_backRatio;
    gl_FragColor = ratio <= u_ToonColorRanges.x   ? u_ToonDarkColor
                   : ratio <= u_ToonColorRanges.y ? u_ToonBrightColor
                                                  : u_ToonHighLightColor;
#else
    gl_FragColor = u_ToonBrightColor;
#endif
}
)";

// ---- Edges: only those between a face turned to the camera and one turned away

std::string MakeEdgeVertex(bool orthographic, bool points) {
    // Both ends of an edge carry the normals of its two faces, so both reach the same decision and
    // v_draw stays constant along the line. The camera position is compared with untransformed
    // attributes, so it must be given in model space. A normal of unit length cannot have an x
    // above 1, which keeps the mark for open edges distinct.
    std::string text = R"(
attribute vec3 a_position;
attribute vec3 a_normal;
attribute vec3 a_normal2;
uniform mat4 u_matProjectionModelView;
uniform vec3 u_CameraPos;
varying float v_draw;
)";
    // The control points are declared only for a perspective camera, in step with the attribute
    // sets kZAttributesEdge and kZAttributesEdgeOrtho in MakeLibrary.
    if (!orthographic) text += "attribute vec3 a_ctl;\nattribute vec3 a_ctl2;\n";
    if (points) text += "uniform float u_fPointSize;\n";
    text += R"(
void main() {
    gl_Position = u_matProjectionModelView * vec4(a_position, 1.0);
)";
    if (points) text += "    gl_PointSize = u_fPointSize;\n";
    // In a parallel view u_CameraPos serves as a direction, the same for all faces. With (0, 0,
    // 1), faces with the normals (0, 0, 1) and (0, 0, -1) give 1 and -1, so their edge is drawn;
    // (0, 0, 1) and (0.6, 0, 0.8) give 1 and 0.8, so it is not. In perspective the direction
    // depends on the place, so it is taken from a control point of each face.
    text += orthographic ? R"(
    float d1 = dot(u_CameraPos, a_normal);
    float d2 = dot(u_CameraPos, a_normal2);
)"
                         : R"(
    float d1 = dot(u_CameraPos - a_ctl, a_normal);
    float d2 = dot(u_CameraPos - a_ctl2, a_normal2);
)";
    // Open edges are marked by a normal whose x is above 1, and are always drawn.
    return text + R"(
    bool isSilhouette = (d1 > 0.0) != (d2 > 0.0);
    v_draw = a_normal.x > 1.0 || isSilhouette ? 1.0 : 0.0;
}
)";
}

// A vertex stage cannot drop a line, so unwanted edges are rasterised and discarded here, before
// they write colour or depth.
const char kEdgeFragment[] = R"(
uniform vec4 u_fvFlatColor;
varying float v_draw;
void main() {
    if (v_draw <= 0.0) discard;
    gl_FragColor = u_fvFlatColor;
}
)";

// The attributes that programs read, besides the position.
constexpr int kPlain = 0;
constexpr int kLit = kZAttributeNormal;
constexpr int kColored = kZAttributeColor;
constexpr int kTextured = kZAttributeTexCoord;
constexpr int kLitColored = kLit | kColored;
constexpr int kLitTextured = kLit | kTextured;

// Collects the programs in the order in which they are created. A program's attribute set is
// stated apart from its text and must name what its vertex stage reads.
std::vector<CZProgramText> MakeLibrary() {
    std::vector<CZProgramText> library;
    auto add = [&](int id, int attributeSet, int lightingMode, std::string vertex, std::string fragment) {
        library.push_back({id, attributeSet, lightingMode, std::move(vertex), std::move(fragment)});
    };
    // Passes the same three options to both stages, so their varyings always agree. The body is
    // the order of colour steps, and that order changes the result.
    auto addLit = [&](int id, int attributeSet, Material material, bool textured, Surroundings surroundings,
                      const std::string& body) {
        add(id, attributeSet, kZLightingFragment, MakeLitVertex(material, textured, surroundings),
            MakeLitFragment(material, textured, surroundings, body.c_str()));
    };
    using enum Surroundings;
    const Material uniforms = Material::kUniforms, vertexColor = Material::kVertexColor;
    // A std::string, because two character arrays cannot be joined with +. Bodies that begin with
    // another piece convert that one.
    const std::string clamp = kClamp;

    add(kZProgramFlat, kPlain, kZLightingNone, kFlatVertex, kFlatFragment);
    add(kZProgramColor, kColored, kZLightingNone, kColorVertex, kColorFragment);
    add(kZProgramImage, kTextured, kZLightingNone, kImageVertex, kImageFragment);
    // The fragment stage is the one for vertex colours; kFlatPointsVertex fills v_color from the
    // uniform.
    add(kZProgramFlatPoints, kPlain, kZLightingNone, kFlatPointsVertex, kColorFragment);
    add(kZProgramColorPoints, kColored, kZLightingNone, kColorPointsVertex, kColorFragment);
    add(kZProgramStipple, kColored | kTextured, kZLightingNone, kStippleVertex, kStippleFragment);

    addLit(kZProgramDecal, kLitTextured, uniforms, true, kNone, clamp + kDecal + kMaterialAlpha);
    // The reflection is mixed in after the decal, so it lies over the picture as well.
    addLit(kZProgramDecalCube, kLitTextured, uniforms, true, kCube,
           clamp + kDecal + kReflectCube + kMaterialAlpha);
    addLit(kZProgramDecalSphere, kLitTextured, uniforms, true, kSphere,
           clamp + kDecal + kReflectSphere + kMaterialAlpha);
    // Both ids get the same text; what sets them apart is the material that is put into the
    // uniforms.
    for (int id : {kZProgramModulate, kZProgramReplace}) {
        addLit(id, kLitTextured, uniforms, true, kNone, clamp + kModulate + kMaterialAlphaTimesPicture);
    }
    addLit(kZProgramModulateVertexColor, kLitTextured | kColored, vertexColor, true, kNone,
           clamp + kModulate + kMaterialAlphaTimesPicture);
    addLit(kZProgramModulateCube, kLitTextured, uniforms, true, kCube,
           clamp + kModulate + kReflectCube + kMaterialAlpha);
    // Differs from kZProgramModulateCube only in the last step: with alphas of 0.5 in the material
    // and the picture, this gives 0.25 and the other 0.5.
    addLit(kZProgramReplaceCube, kLitTextured, uniforms, true, kCube,
           clamp + kModulate + kReflectCube + kMaterialAlphaTimesPicture);
    addLit(kZProgramModulateVertexColorCube, kLitTextured | kColored, vertexColor, true, kCube,
           clamp + kModulate + kReflectCube + kMaterialAlpha);
    addLit(kZProgramModulateSphere, kLitTextured, uniforms, true, kSphere,
           clamp + kModulate + kReflectSphere + kMaterialAlpha);
    addLit(kZProgramReplaceSphere, kLitTextured, uniforms, true, kSphere, clamp + kModulate + kReflectSphere);
    addLit(kZProgramLit, kLit, uniforms, false, kNone, kMaterialAlpha + clamp);
    // Here clamping comes last, so light above 1 still counts in the mix: 1.6 mixed half and half
    // with a black reflection gives 0.8. The textured programs clamp first and would give 0.5.
    addLit(kZProgramLitCube, kLit, uniforms, false, kCube,
           std::string(kMaterialAlpha) + kReflectCube + kClamp);
    addLit(kZProgramLitSphere, kLit, uniforms, false, kSphere,
           std::string(kReflectSphere) + kMaterialAlpha + kClamp);
    // The tint comes before the clamp, so strong light can make up for a dark vertex colour: 1.5 *
    // 0.5 gives 0.75.
    addLit(kZProgramLitVertexColor, kLitColored, Material::kWhite, false, kNone,
           std::string(kMaterialAlpha) + kTint + kClamp);

    // Has a lighting mode of its own because its lights are evaluated in the vertex stage and use
    // an intensity in place of colours.
    add(kZProgramToon, kLit, kZLightingToon, kToonVertex, kToonFragment);

    // The first argument selects the parallel view, the second adds the point size. The four
    // variants share one fragment stage.
    add(kZProgramEdges, kZAttributesEdge, kZLightingNone, MakeEdgeVertex(false, false), kEdgeFragment);
    add(kZProgramEdgePoints, kZAttributesEdge, kZLightingNone, MakeEdgeVertex(false, true), kEdgeFragment);
    add(kZProgramEdgesOrtho, kZAttributesEdgeOrtho, kZLightingNone, MakeEdgeVertex(true, false),
        kEdgeFragment);
    add(kZProgramEdgePointsOrtho, kZAttributesEdgeOrtho, kZLightingNone, MakeEdgeVertex(true, true),
        kEdgeFragment);
    return library;
}

}  // namespace

// The list is built at the first call, and C++ lets only one thread do that while others wait. It
// does not change afterwards, so the returned span and the texts in it stay valid.
std::span<const CZProgramText> ZGetProgramLibrary() {
    // Never destroyed: programs refer to it until the last port is closed.
    static const auto& library = *new std::vector<CZProgramText>(MakeLibrary());
    return library;
}

// One GLSL program of the library, as the drawing code sees it.
//
// Every program knows the same uniforms by index; setting one that a program doesn't declare does
// nothing, and a value reaches OpenGL only when it changes.
#pragma once

struct CZColor;
struct CZMatrix3;
struct CZMatrix4;
struct CZVector3;
class IZGraphPort3D;

enum EZUniform : int {
    kZUniformColorTexture = 0,
    kZUniformEnvironmentCubeMap = 1,
    kZUniformFlatColor = 2,
    kZUniformEmissive = 3,
    kZUniformAmbient = 4,
    kZUniformDiffuse = 5,
    kZUniformSpecular = 6,
    kZUniformShininess = 7,
    kZUniformLightPosition = 8,
    kZUniformLightAmbient = 9,
    kZUniformLightDiffuse = 10,
    kZUniformLightSpecular = 11,
    kZUniformTextureMatrix = 12,
    kZUniformModelView = 13,
    kZUniformProjectionModelView = 14,
    kZUniformNormalMatrix = 15,
    kZUniformLightAttenuation = 16,
    kZUniformLightSpotCosCutoff = 17,
    kZUniformLightSpotExponent = 18,
    kZUniformLightSpotDirection = 19,
    kZUniformLightHalfVector = 20,
    kZUniformPointSize = 21,
    kZUniformReflectionStrength = 22,
    kZUniformToonDarkColor = 23,
    kZUniformToonBrightColor = 24,
    kZUniformToonHighLightColor = 25,
    kZUniformToonColorRanges = 26,
    kZUniformLightIntensity = 27,
    kZUniformSphereMap = 28,
    kZUniformLineStippleFactor = 29,
    kZUniformCameraPos = 30,
    kZUniformCount = 31,
};

// Where a program's light counts are needed.
enum EZLightingMode : int {
    kZLightingNone = 0,
    kZLightingToon = 1,
    kZLightingVertex = 3,
    kZLightingFragment = 4,
};

// What a program reads of each vertex beside its position: a sum of the first three, or a set of its own.
enum EZAttributeSet : int {
    kZAttributeNormal = 1,
    kZAttributeColor = 2,
    kZAttributeTexCoord = 4,
    kZAttributesEdge = 8,       // both normals and both control points
    kZAttributesEdgeOrtho = 9,  // both normals
    kZAttributesAll = 10,
};

class IZShaderProgram {
public:
    virtual ~IZShaderProgram() = default;

    // While a pick runs, the flat colour belongs to the pick and SetColor leaves it alone.
    virtual void SetColor(int uniform, const CZColor& value) = 0;
    virtual void SetInt(int uniform, int value) = 0;
    virtual void SetFloat(int uniform, float value) = 0;
    virtual void SetVec2(int uniform, float x, float y) = 0;
    virtual void SetVec3(int uniform, const CZVector3& value) = 0;
    virtual void SetVec4(int uniform, const float* value) = 0;
    virtual void SetMatrix2(int uniform, const float* value) = 0;
    virtual void SetMatrix3(int uniform, const CZMatrix3& value) = 0;
    virtual void SetMatrix4(int uniform, const CZMatrix4& value) = 0;
    virtual void SetFloatArray(int uniform, const float* values, int count) = 0;
    virtual void SetVec3Array(int uniform, const float* values, int count) = 0;
    virtual void SetVec4Array(int uniform, const float* values, int count) = 0;
    // Fills the half vectors of the port's directional lights for a viewer in direction toViewer, which is
    // in eye space like the lights.
    virtual void SetHalfVectors(IZGraphPort3D* port, const CZVector3& toViewer) = 0;
    virtual void SetModelViewMatrix(const CZMatrix4& matrix) = 0;
    virtual int GetLightingMode() const = 0;
    virtual int GetAttributeSet() const = 0;
};

// The drawing code's interface to a GLSL program of the library.
//
// All programs have the same uniform indices. Setting a uniform that a program doesn't declare does nothing,
// and values other than arrays are only sent to OpenGL when they change.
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

// The stage in which a program computes its lighting. The numbers of lights are compiled into that stage.
enum EZLightingMode : int {
    kZLightingNone = 0,
    kZLightingToon = 1,
    kZLightingVertex = 3,
    kZLightingFragment = 4,
};

// The attributes that a program reads besides the position: a combination of the first three, or a special
// set.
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

    // During a pick, the flat colour is that of the pick, and SetColor doesn't change it.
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
    // Computes the half vectors of the port's directional lights. toViewer is the direction to the viewer;
    // like the lights, it is in eye space.
    virtual void SetHalfVectors(IZGraphPort3D* port, const CZVector3& toViewer) = 0;
    virtual void SetModelViewMatrix(const CZMatrix4& matrix) = 0;
    virtual int GetLightingMode() const = 0;
    virtual int GetAttributeSet() const = 0;
};

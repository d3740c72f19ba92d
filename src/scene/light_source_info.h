// One source of light as a camera sees it: a light, an emissive shape or the sun. Viewers collect these
// before a frame and hand them to the graph port; shading reads their colours.
#pragma once

#include "core/vectors.h"

class CZCamera;
class CZCameraOptions;
struct CZColor;
class CZLight;
class CZMaterial;
class CZShape;
struct CZPortLight;
struct CZToonColors;

class CZLightSourceInfo {
public:
    CZLight* light = nullptr;  // null for emitters and the sun
    bool directional = false;
    bool positional = false;
    bool spot = false;
    float coneCosine = 0;  // of half the cone, not below 0
    float exponent = 0;    // 128 times a light's own; 1/128 for emitters that fall off with the cosine
    float intensity = 0;
    float quadraticAttenuation = 0;
    CZVector3 worldPosition{0, 0, 0};
    CZVector3 cameraPosition{0, 0, 0};
    CZVector3 worldDirection{0, 0, 0};
    CZVector3 cameraDirection{0, 0, 0};
    CZVector3 ambient{0, 0, 0};  // red, green, blue
    CZVector3 diffuse{0, 0, 0};
    CZVector3 specular{0, 0, 0};

    void SetFromLight(CZLight* source, CZCamera* camera);
    // Both need the shape's emitter data up to date (CZShape::UpdateEmission).
    void SetFromEmissiveShape(CZShape* shape, CZCamera* camera);
    void SetFromEmitterSample(CZShape* shape, CZCamera* camera, float weight, const CZColor& color);
    void SetFromSun(CZCamera* camera, const CZColor& color, float polarAngle, float azimuth);
    // Computes the position and direction relative to the camera, after a change of those in the world.
    void PlaceFor(CZCamera* camera);

    void GetRenderRecord(CZPortLight* record) const;
    // Red, green and blue; alpha is left alone.
    void GetAmbient(CZColor* color, bool clamp) const;
    void GetDiffuse(CZColor* color, bool clamp) const;
    void GetSpecular(CZColor* color, bool clamp) const;
};

// The colours of a material in toon drawings, under the lights of the frame.
CZToonColors ZGetToonColors(const CZMaterial& material, const CZCameraOptions& options);

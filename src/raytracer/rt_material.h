// The ray tracer's copy of a material: linear colours, lobe weights, and the functions for shading and light
// tracing. Shapes with the same material share one copy.
//
// The scene's thread sets materials up and manages their textures between renders; workers only read.
// Directions are unit vectors in the frame of the surface, with z along its normal, and point away from it.
#pragma once

#include "core/ref_counted.h"
#include "core/vectors.h"
#include "entity/entity_addr.h"
#include "raytracer/rt_texture.h"

class CZMaterial;
class CZRTMaterialList;
class CZRTSunSky;
struct CZHitAttributes;
struct CZRTSettings;

class CZRTMaterial : public CZRefCounted {
public:
    explicit CZRTMaterial(CZMaterial* material);

    CZMaterial* GetMaterial() const;  // null if deleted

    // Copies the material's parameters; in legacy mode for the legacy model. The sun and the sky must outlive
    // the render.
    void Update(const CZRTSettings& settings, const CZRTSunSky* sunSky);

    // ---- Shading

    // The fraction of a light's radiance that is reflected from l towards v. spread is the part of the
    // hemisphere that the light covers (1 for a point); the specular factor scales the glossy lobe.
    CZVector3 EvaluateBRDF(const CZVector3& l, const CZVector3& v, const CZVector3& albedo, bool twoSided,
                           float spread, float specularFactor) const;
    CZVector3 EvaluateBRDFLegacy(const CZVector3& l, const CZVector3& v, const CZVector3& albedo,
                                 bool twoSided) const;
    // The factor for light from a mirror reflection, and its increase towards grazing angles.
    CZVector3 GetReflection(const CZVector3& v, const CZVector3& albedo, float* factor) const;
    CZVector3 GetReflectionLegacy(const CZVector3& v, const CZVector3& albedo, float* factor) const;
    // The factor for transmitted light; false when v runs along the surface.
    bool GetTransmission(const CZVector3& v, const CZVector3& albedo, CZVector3* color) const;
    bool GetTransmissionLegacy(const CZVector3& v, const CZVector3& albedo, CZVector3* color) const;
    // emittingArea is the area of the shape.
    CZVector3 GetEmission(const CZVector3& surfaceColor, float emittingArea) const;

    // Choose the direction in which a light path goes on after it has arrived along a world direction. The
    // numbers u are random, in [0, 1]. SampleDirection returns false when the path ends;
    // SampleGlossyDirection never ends it, and returns false for the plain mirror direction. A u of 1 leaves
    // out diffuse reflection.
    bool SampleDirection(const CZHitAttributes& hit, const CZVector3& direction, float u, float u1, float u2,
                         const CZVector3& albedo, CZVector3* newDirection, CZVector3* throughput) const;
    bool SampleGlossyDirection(const CZHitAttributes& hit, const CZVector3& direction, float u, float u1,
                               float u2, CZVector3* newDirection) const;

    // The texture's colour at a hit, white if there is none. Returns how to combine it with the base colour
    // (an EZTextureMode).
    int GetTextureColor(const CZHitAttributes& hit, CZVector4* color, bool* hasAlpha) const;

    const CZVector3& GetBaseColor() const { return m_baseColor; }
    bool IsMetal() const { return m_isMetal; }
    bool IsTransmissive() const { return m_isTransmissive; }
    bool IsMostlyTransmissive() const { return m_isMostlyTransmissive; }
    bool HasUnboundedReflections() const { return m_hasUnboundedReflections; }
    int GetReflectionLevel() const { return m_reflectionLevel; }
    int GetEmitterKind() const { return m_emitterKind; }  // an EZEmitterKind
    float GetRoughness() const { return m_roughness; }    // remapped
    float GetMirrorWeight() const { return m_mirrorWeight; }
    float GetMirrorSharpness() const { return m_mirrorSharpness; }
    float GetTotalReflectance() const { return m_totalReflectance; }
    float GetLobeSolidAngle() const { return m_lobeSolidAngle; }

    // ---- Its texture

    CZRTTexture* GetTexture() const { return m_texture.Get(); }
    bool IsImagePending() const;
    void RequestImage();
    bool IsTextureStale() const;
    void RefreshTexture(CZRTMaterialList* list, bool mayCreate);
    void MarkForTextureCheck() { m_needsTextureCheck = true; }
    bool NeedsTextureCheck() const { return m_needsTextureCheck; }
    void Detach();  // from its material and texture

private:
    CZEntityAddr m_material;
    CZRefPtr<CZRTTexture> m_texture;
    bool m_needsTextureCheck = true;

    void UpdateColors(const CZMaterial& material, const CZRTSettings& settings);
    void UpdateWeights(const CZMaterial& material);
    void UpdateWeightsLegacy(const CZMaterial& material);

    bool m_isMetal = false;
    bool m_isCoated = false;  // has a clear top layer
    bool m_isTransmissive = false;
    bool m_isMostlyTransmissive = false;
    bool m_hasUnboundedReflections = false;
    int m_reflectionLevel = 0;
    int m_emitterKind = 0;
    const CZRTSunSky* m_sunSky = nullptr;
    CZVector3 m_baseColor;
    CZVector3 m_topColor;
    float m_emission = 0;  // of an emitter with area 1

    // Above 1, the surface is matt and scatters light like plaster.
    float m_roughness = 0;
    float m_baseRoughness = 0;
    float m_transmission = 0;
    float m_baseShare = 0;  // for the legacy model
    // The fraction of light in each lobe.
    float m_diffuseWeight = 0;
    float m_glossyWeight = 0;
    float m_mirrorWeight = 0;
    float m_baseDiffuseWeight = 0;
    float m_baseGlossyWeight = 0;
    float m_mirrorSharpness = 0;
    float m_totalReflectance = 0;
    float m_lobeSolidAngle = 0;
};

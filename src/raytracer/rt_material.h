// A material as the ray tracer uses it: linear colours, lobe weights and an answer to every question that
// shading and light tracing ask. Shapes with the same material share its copy.
//
// Set-up and texture management belong to the thread of the scene, between renders; workers only read.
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

    CZMaterial* GetMaterial() const;  // null once it is gone

    // Takes over the material's parameters, for the legacy model in legacy mode. The sun and the sky must
    // outlive the render.
    void Update(const CZRTSettings& settings, const CZRTSunSky* sunSky);

    // ---- Shading

    // The share of a light's radiance that goes from l to v. The spread says how large the light appears (1
    // for a point), the specular factor scales the glossy lobe.
    CZVector3 EvaluateBRDF(const CZVector3& l, const CZVector3& v, const CZVector3& albedo, bool twoSided,
                           float spread, float specularFactor) const;
    CZVector3 EvaluateBRDFLegacy(const CZVector3& l, const CZVector3& v, const CZVector3& albedo,
                                 bool twoSided) const;
    // What the light of a mirror reflection is multiplied by, and how much it grows towards grazing angles.
    CZVector3 GetReflection(const CZVector3& v, const CZVector3& albedo, float* factor) const;
    CZVector3 GetReflectionLegacy(const CZVector3& v, const CZVector3& albedo, float* factor) const;
    // The same for what shines through; false when nothing does.
    bool GetTransmission(const CZVector3& v, const CZVector3& albedo, CZVector3* color) const;
    bool GetTransmissionLegacy(const CZVector3& v, const CZVector3& albedo, CZVector3* color) const;
    // The area is that of the shape that emits.
    CZVector3 GetEmission(const CZVector3& surfaceColor, float emittingArea) const;

    // Where light that arrives along a world direction goes on to, for random numbers in [0, 1]. False when
    // the path ends. The glossy form has no throughput and doesn't end paths: false only tells that it
    // answered the mirror direction.
    bool SampleDirection(const CZHitAttributes& hit, const CZVector3& direction, float u, float u1, float u2,
                         const CZVector3& albedo, CZVector3* newDirection, CZVector3* throughput) const;
    bool SampleGlossyDirection(const CZHitAttributes& hit, const CZVector3& direction, float u, float u1,
                               float u2, CZVector3* newDirection) const;

    // The texture's colour at a hit, white without one, and how it goes with the base colour (an
    // EZTextureMode).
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
    void Detach();  // from material and texture

private:
    CZEntityAddr m_material;
    CZRefPtr<CZRTTexture> m_texture;
    bool m_needsTextureCheck = true;

    void UpdateColors(const CZMaterial& material, const CZRTSettings& settings);
    void UpdateWeights(const CZMaterial& material);
    void UpdateWeightsLegacy(const CZMaterial& material);

    bool m_isMetal = false;
    bool m_isCoated = false;  // with a clear top layer over the base
    bool m_isTransmissive = false;
    bool m_isMostlyTransmissive = false;
    bool m_hasUnboundedReflections = false;
    int m_reflectionLevel = 0;
    int m_emitterKind = 0;
    const CZRTSunSky* m_sunSky = nullptr;
    CZVector3 m_baseColor;
    CZVector3 m_topColor;
    float m_emission = 0;  // of an emitter with an area of 1

    // Roughness runs on beyond 1, where the surface scatters light like plaster.
    float m_roughness = 0;
    float m_baseRoughness = 0;
    float m_transmission = 0;
    float m_baseShare = 0;  // of the legacy model
    // How much of the light goes into each lobe.
    float m_diffuseWeight = 0;
    float m_glossyWeight = 0;
    float m_mirrorWeight = 0;
    float m_baseDiffuseWeight = 0;
    float m_baseGlossyWeight = 0;
    float m_mirrorSharpness = 0;
    float m_totalReflectance = 0;
    float m_lobeSolidAngle = 0;
};

// The look of a surface, shared by any number of shapes.
//
// A material describes a surface in physical terms (a base colour with a luminosity, a roughness, a
// transparency, a clear top coat, emitted light), and derives the lighting colours for OpenGL from them. Old
// scenes may store the lighting colours directly, as explicit colours. The material also defines the look of
// toon drawings and outlines, the picture on the surface and its placement and, in the scene's default
// material, the reflected environment.
#pragma once

#include <memory>

#include "core/color.h"
#include "core/vectors.h"
#include "entity/param_table.h"
#include "entity/property.h"
#include "material/texture_placement.h"

class CZImage;
class CZImageMap;
class CZToonRamp;
class IZGraphPort3D;
class CZCameraOptions;

// The ways to draw a surface, with the same codes as the view modes of cameras.
enum EZLightingModel : int {
    kZModelWireframe = 1,
    kZModelShaded = 2,
    kZModelToon = 3,
    kZModelFlat = 5,
    kZModelHiddenLine = 8,
};

enum EZMaterialKind : int { kZMaterialOther = 1, kZMaterialMetal = 2, kZMaterialDielectric = 3 };
enum EZEmitterKind : int { kZEmitterInert = 0, kZEmitterLight = 1, kZEmitterPortal = 2 };

constexpr int kZParamMaterialAmbient = 20001000;
constexpr int kZParamMaterialUnused = 20001001;  // a colour without a value
constexpr int kZParamMaterialSpecular = 20001002;
constexpr int kZParamMaterialEmissive = 20001003;
constexpr int kZParamMaterialShininess = 20001004;
constexpr int kZParamMaterialColor = 20001005;
constexpr int kZParamMaterialLuminosity = 20001006;
constexpr int kZParamMaterialTransmission = 20001007;
constexpr int kZParamMaterialLightingModel = 20001009;
constexpr int kZParamMaterialExplicitColors = 20001010;
constexpr int kZParamMaterialToonAngle = 20001011;
constexpr int kZParamMaterialOutlineColor = 20001012;
constexpr int kZParamMaterialOutlineWidth = 20001013;
constexpr int kZParamMaterialOutlineOffset = 20001014;
constexpr int kZParamMaterialTransient = 20001015;
constexpr int kZParamMaterialSilhouette = 20001016;
constexpr int kZParamMaterialJointPoints = 20001017;
constexpr int kZParamMaterialGloss = 20001018;
constexpr int kZParamMaterialSpare = 20001019;
constexpr int kZParamMaterialRoughness = 20001023;
constexpr int kZParamMaterialDoubleLayer = 20001024;
constexpr int kZParamMaterialTopColor = 20001025;
constexpr int kZParamMaterialReflectionLevel = 20001026;
constexpr int kZParamMaterialTopWeight = 20001027;
constexpr int kZParamMaterialKind = 20001028;
constexpr int kZParamMaterialEnvironmentMap = 20001029;
constexpr int kZParamMaterialEmitterIntensity = 20001030;
constexpr int kZParamMaterialEmitterRange = 20001031;
constexpr int kZParamMaterialEmitterOn = 20001032;
constexpr int kZParamMaterialEmitterKind = 20001033;
constexpr int kZParamMaterialEmitterSoftness = 20001034;
constexpr int kZParamMaterialRayTrace = 20001035;
constexpr int kZParamMaterialBaseRoughness = 20001036;
constexpr int kZParamMaterialExtraVector = 20001037;
constexpr int kZParamMaterialExtraScale = 20001038;
constexpr int kZParamMaterialExtraWeight = 20001039;

// The values that a copy of a material gets, besides the placement of its picture.
class CZMaterialValues {
protected:
    int m_lightingModel = kZModelShaded;
    bool m_explicitColors = false;
    int m_kind = kZMaterialOther;
    CZColor m_topColor{1.0f, 1.0f, 1.0f, 1.0f};
    float m_roughness = 0.5f;
    float m_topWeight = 0.04f;
    bool m_doubleLayer = false;
    CZColor m_color{1.0f, 200.0f / 255.0f, 0.0f, 1.0f};
    float m_baseRoughness = 0.8f;
    int m_reflectionLevel = 0;
    bool m_rayTrace = true;
    float m_luminosity = 0.0f;
    bool m_spare = true;
    float m_transmission = 0.0f;
    float m_extraScale = 1.0f;
    float m_extraWeight = 0.0f;
    CZVector3 m_extraVector{1.0f, 1.0f, 1.0f};
    int m_emitterKind = kZEmitterInert;
    float m_emitterIntensity = 10.0f;
    float m_emitterRange = 50000.0f;
    bool m_emitterOn = false;
    float m_emitterSoftness = 3000.0f;
    CZColor m_ambient{0.0f, 0.0f, 0.0f, 1.0f};
    CZColor m_diffuse{0.0f, 0.0f, 0.0f, 1.0f};
    CZColor m_specular{0.0f, 0.0f, 0.0f, 1.0f};
    CZColor m_emissive{0.0f, 0.0f, 0.0f, 1.0f};
    float m_shininess = 0.0f;
    bool m_transient = false;
    float m_toonAngle = 1.5707964f;
    CZColor m_outlineColor{0.0f, 0.0f, 0.0f, 1.0f};
    float m_outlineWidth = 1.0f;
    float m_outlineOffset = 0.0f;
    bool m_silhouette = true;
    bool m_jointPoints = true;
    bool m_environmentMapOn = false;
};

class CZMaterial : public CZTabledClass<CZMaterial, CZProperty, kZClassMaterial, kZTagMaterial>,
                   private CZMaterialValues {
public:
    CZMaterial();
    ~CZMaterial() override;

    void Reset() override;
    bool IsCopyable() const override { return true; }
    void CopyEntityDataFrom(CZEntity* source) override;
    void CopyFrom(CZEntity* source) override;
    bool HasName() const override { return !m_isDefault; }

    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    // The colour that users see and edit: the base colour or, with explicit colours, the diffuse one.
    const CZColor& GetActiveColor() const { return m_explicitColors ? m_diffuse : m_color; }
    void SetActiveColor(const CZColor& color);

    // Physical description. Setters clamp, and ignore equal values.
    float GetRoughness() const { return m_roughness; }
    void SetRoughness(float roughness);
    float GetShininess() const { return m_shininess; }
    void SetShininess(float shininess);
    float GetLuminosity() const { return m_luminosity; }
    void SetLuminosity(float luminosity);
    float GetTransmission() const { return m_transmission; }
    void SetTransmission(float transmission);
    bool IsDoubleLayer() const { return m_doubleLayer; }
    void SetDoubleLayer(bool on);
    float GetTopWeight() const { return m_topWeight; }
    void SetTopWeight(float weight);
    const CZColor& GetTopColor() const { return m_topColor; }
    void SetTopColor(const CZColor& color);
    float GetBaseRoughness() const { return m_baseRoughness; }
    void SetBaseRoughness(float roughness);
    int GetReflectionLevel() const { return m_reflectionLevel; }
    void SetReflectionLevel(int level);
    float GetGloss() const;
    void SetGloss(float gloss);
    float GetGlossFactor() const;  // the strength of reflections
    int GetKind() const { return m_kind; }
    void SetKind(int kind);  // an EZMaterialKind
    bool GetRayTraceFlag() const { return m_rayTrace; }
    void SetRayTraceFlag(bool on);
    float GetExtraScale() const { return m_extraScale; }
    void SetExtraScale(float scale);
    float GetExtraWeight() const { return m_extraWeight; }
    void SetExtraWeight(float weight);
    const CZVector3& GetExtraVector() const { return m_extraVector; }
    void SetExtraVector(const CZVector3& vector);

    // Emitted light.
    int GetEmitterType() const { return m_emitterKind; }
    void SetEmitterType(int kind);
    float GetEmitterIntensity() const { return m_emitterIntensity; }
    void SetEmitterIntensity(float intensity);
    float GetEmitterRange() const { return m_emitterRange; }
    void SetEmitterRange(float range);
    bool IsEmitterOn() const { return m_emitterOn; }
    void SetEmitterOn(bool on);
    float GetEmitterSoftness() const { return m_emitterSoftness; }
    void SetEmitterSoftness(float softness);
    // The role of the surface among the lights of a frame: 0 none, 1 emissive, 2 a portal.
    int GetEmitterState() const;

    // Lighting colours. They are derived unless explicit, which only the models 2 and 3 support.
    int GetLightingModel() const { return m_lightingModel; }
    void SetLightingModel(int model);
    bool IsExplicitColorModel() const;
    bool HasExplicitColors() const { return m_explicitColors; }
    void SetExplicitColors(bool on);
    void SetExplicitAmbient(const CZColor& color);
    void SetExplicitSpecular(const CZColor& color);
    void SetExplicitEmissive(const CZColor& color);
    const CZColor& GetAmbient() const { return m_ambient; }
    const CZColor& GetDiffuse() const { return m_diffuse; }
    const CZColor& GetSpecular() const { return m_specular; }
    const CZColor& GetEmissive() const { return m_emissive; }

    // Toon drawings and outlines.
    float GetToonAngle() const { return m_toonAngle; }
    void SetToonAngle(float angle);
    const CZColor& GetOutlineColor() const { return m_outlineColor; }
    void SetOutlineColor(const CZColor& color);
    float GetOutlineWidth() const { return m_outlineWidth; }
    void SetOutlineWidth(float width);
    float GetOutlineOffset() const { return m_outlineOffset; }
    void SetOutlineOffset(float offset);
    bool DrawsSilhouette() const { return m_silhouette; }
    bool DrawsJointPoints() const { return m_jointPoints; }
    void SetTransientFlag(bool on);

    // The picture on the surface and the reflected environment. To replace one, detach the old one first.
    CZTexturePlacement& GetPlacement() { return m_placement; }
    const CZTexturePlacement& GetPlacement() const { return m_placement; }
    CZImageMap* GetImageMap() const { return m_imageMap; }
    void SetImageMap(CZImageMap* map);
    CZImage* GetEnvironmentImage() const { return m_environmentImage; }
    void SetEnvironmentImage(CZImage* image);
    bool IsEnvironmentMapOn() const { return m_environmentMapOn; }
    void SetEnvironmentMapOn(bool on);
    // With keepLink, the image's owner list doesn't change. The image uses this when it is being deleted.
    void DetachImageMap(CZEntity* map, bool keepLink);

    bool IsDefaultMaterial() const { return m_isDefault; }
    void SetDefaultFlag(bool on);
    // Increases with every change to the material, its placement or its pictures.
    unsigned GetRevision();
    void CopyValuesFrom(const CZMaterial& other);

    // Drawing.
    void SetupGL(IZGraphPort3D* port, float transparency);
    void SetupGLTextures(const CZCameraOptions& options, IZGraphPort3D* port);
    bool BindTextureUnit(int unit, const CZCameraOptions& options, IZGraphPort3D* port);
    void DisableTextureUnit(int unit, const CZCameraOptions& options, IZGraphPort3D* port);
    bool HasTextureUnit(int unit, const CZCameraOptions& options) const;
    bool IsTextureUnitReady(int unit, const CZCameraOptions& options) const;
    // The active colour, combined with the average colour of the picture.
    CZColor GetEffectiveColor(bool loadImage, float transparency) const;
    // The transparency of the most and of the least transparent points.
    float GetMaxTransparency(float transparency) const;
    float GetMinTransparency(float transparency) const;

    // The toon ramp, created on first use.
    void UpdateRenderCache(const CZCameraOptions& options);
    bool BindRenderCache(IZGraphPort3D* port);
    void UnbindRenderCache(IZGraphPort3D* port);
    void GetRenderCacheParams(float* shadowBoundary, float* highlightBoundary) const;
    void ReleaseRenderCacheHardwareTexture();
    void ReleaseRenderCacheSoftwareTexture();

private:
    // Sets a value and counts the change; false if the value is the old one.
    template <class T>
    bool Change(T* value, const T& newValue);
    void ChangeExplicitColor(CZColor* color, const CZColor& newColor);
    template <class T>
    void ChangeEmitter(T* value, const T& newValue);
    void UpdateDerivedColors();
    void UpdateGLColors();
    void TakeColorFromGLColors();
    void RegisterWithImageMap(CZImageMap* map);
    void UnregisterFromImageMap(CZImageMap* map);
    int ReadOldRecord(CZIStream& stream);
    int ReadFlags(CZIStream& stream);
    int ReadColors(CZIStream& stream);
    int ReadLayers(CZIStream& stream, float* pendingGloss);
    int ReadOutline(CZIStream& stream);
    bool HasTransparentPicture() const;
    float GetPictureTransparency(float transparency, float alpha) const;
    bool BindImageTexture(int key, IZGraphPort3D* port);
    bool BindEnvironmentTexture(const CZCameraOptions& options, IZGraphPort3D* port);

    CZTexturePlacement m_placement;
    CZImageMap* m_imageMap = nullptr;
    CZImage* m_environmentImage = nullptr;
    std::unique_ptr<CZToonRamp> m_toonRamp;
    bool m_isDefault = false;
    unsigned m_changeCounter = 0;
    unsigned m_revision = 0;
    unsigned m_seenChange = 0;
    unsigned m_seenPlacement = 0;
    unsigned m_seenImage = 0;
    unsigned m_seenEnvironment = 0;
};

// The lights of a scene: points, spots and parallel light. Each shines from or along the pose of its
// object, and is drawn as an icon where a view shows lights.
#pragma once

#include "core/box.h"
#include "core/color.h"
#include "entity/param_table.h"
#include "scene/object.h"

// Keeps the settings of a light and turns them into a CZPortLight record for drawing. CZLight
// holds what all kinds share; CZPointLight adds fading with distance, CZSpotLight narrows a point
// light to a cone, and CZDirectionalLight adds no emitted setting. In a stream, a class with
// fields of its own puts them after those of its base. The range, the fade coefficients and the
// exponent are derived from other settings, and the change count tells users of a light that they
// must fetch it again.
struct CZPortLight;

// The ids fall into blocks by class: 30100xxx for settings common to all lights, 30101xxx for
// point lights and 30102xxx for spots.
constexpr int kZParamLightOn = 30100000;
constexpr int kZParamLightAmbient = 30100002;
constexpr int kZParamLightDiffuse = 30100003;
constexpr int kZParamLightSpecular = 30100004;
constexpr int kZParamLightIntensity = 30100005;
constexpr int kZParamLightAmbientFactor = 30100006;
constexpr int kZParamLightSize = 30100007;
constexpr int kZParamPointLightAttenuation = 30101003;
constexpr int kZParamPointLightRange = 30101004;
constexpr int kZParamPointLightRadius = 30101005;
constexpr int kZParamSpotLightConeAngle = 30102000;
constexpr int kZParamSpotLightExponent = 30102001;
constexpr int kZParamSpotLightSoftness = 30102002;
constexpr int kZParamSpotLightInnerAngle = 30102011;

class CZLight : public CZTabledParams<CZLight, CZKindOf<CZUnitObject, kZClassLight>> {
public:
    CZLight();
    bool IsCopyable() const override { return true; }
    void CopyFrom(CZEntity* source) override;
    static const CZParamRow* FindParam(int id);
    bool IsPickable() const override { return true; }
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    void DuplicateFrom(CZObject* source, CZFullKS* state) override;
    bool IsLight() const override { return true; }
    // A plain light has no extent; the point and directional classes override this because they
    // have an icon box.
    const CZBox3D* GetLocalBBoxRef() override { return nullptr; }
    void SetRenderFlag(bool on) override;

    virtual void GetLightRecord(CZPortLight* record) = 0;

    bool IsOn() const { return m_on; }
    float GetIntensity() const { return m_intensity; }
    float GetSize() const { return m_size; }
    // The emitted colours: multiplied by the intensity, the ambient one by its factor too.
    void GetAmbientColor(CZColor* color, bool clamp) const;
    void GetDiffuseColor(CZColor* color, bool clamp) const;
    void GetSpecularColor(CZColor* color, bool clamp) const;
    void SetIntensity(float value);
    void SetAmbientFactor(float value);
    void SetOn(bool on);

    // Changes whenever the emitted light changes.
    int GetChangeCount() const { return m_changeCount; }
    // A merge leaves out loaded lights that carry this mark.
    bool IsExcludedFromMerge() const { return m_excludedFromMerge; }

protected:
    // The read methods call this themselves because they fill fields directly. The count is for
    // comparing with an earlier one; its value means nothing else.
    void MarkChanged() { ++m_changeCount; }
    // Virtual so that a copy started through CZLight reaches the fields of the derived class.
    virtual void CopyLightData(const CZLight& source);
    void FillColors(CZPortLight* record) const;
    // The stored colour without the intensity, unlike GetDiffuseColor.
    const CZColor& GetOwnDiffuse() const { return m_diffuse; }

private:
    // One body serves the three colours: the member pointer is a template argument, so each
    // instance takes just the new value.
    template <CZColor CZLight::*color>
    void SetColor(const CZColor& value);

    CZColor m_ambient;
    CZColor m_diffuse;
    CZColor m_specular;
    float m_intensity = 1;
    // Streams before 3.0.18 hold the product instead: a stored ambient of (0.4, 0.2, 0.1) is read
    // as factor 0.4 and colour (1, 0.5, 0.25).
    float m_ambientFactor = 0.2f;
    // Streams before 5.0.9 have no size; reading one sets 0 and doesn't keep the present value.
    float m_size = 0;
    bool m_on = true;
    int m_changeCount = 0;
    bool m_excludedFromMerge = false;
};

// How a point light fades with distance. In both fading modes, half of it remains at the radius and a tenth
// at the range.
enum EZLightAttenuation : int {
    kZAttenuationNone = 0,
    kZAttenuationQuadratic = 1,
    kZAttenuationLinear = 2,
};

class CZPointLight : public CZTabledClass<CZPointLight, CZLight, kZClassPointLight, kZTagPointLight> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    const CZBox3D* GetLocalBBoxRef() override;
    // A point light shines alike in every direction, so turning it would change nothing.
    // CZSpotLight allows turning again but leaves scaling off.
    bool CanRotate() const override { return false; }
    bool CanScale() const override { return false; }
    void Draw(const CZCameraOptions& options, IZGraphPort3D* port) override;
    void GetLightRecord(CZPortLight* record) override;

    virtual void SetRadius(float radius);
    virtual void UpdateIconBox();

    float GetRadius() const { return m_radius; }
    float GetRange() const { return m_range; }
    // With this term at 1, the light left at distance d is 1 / (1 + linear * d + quadratic * d *
    // d). For a radius of 3, linear fading needs the coefficient 1/3, which leaves 1/2 at 3 and
    // 1/10 at 27; quadratic fading needs 1/9, which leaves 1/10 at 9.
    float GetConstantAttenuation() const { return 1; }
    float GetLinearAttenuation() const { return m_linearAttenuation; }
    float GetQuadraticAttenuation() const { return m_quadraticAttenuation; }
    // Reading sets the mode before the radius or range, since the mode decides how those two
    // relate.
    void SetAttenuationMode(int mode);
    void SetRange(float range);

protected:
    void CopyLightData(const CZLight& source) override;
    void FillPointRecord(CZPortLight* record);
    void MarkIconBoxStale() { m_iconBoxStale = true; }
    void StoreIconBox(const CZBox3D& box);

private:
    void UpdateAttenuation();

    CZBox3D m_iconBox;
    bool m_iconBoxStale = true;
    int m_attenuationMode = kZAttenuationNone;
    float m_radius = 3;
    // Not stored in the stream, nor are the two coefficients below: they follow from the mode and
    // the radius.
    float m_range = 0;
    float m_linearAttenuation = 0;
    float m_quadraticAttenuation = 0;
};

class CZSpotLight : public CZTabledClass<CZSpotLight, CZPointLight, kZClassSpotLight, kZTagSpotLight> {
public:
    CZSpotLight();
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    bool CanRotate() const override { return true; }
    void Draw(const CZCameraOptions& options, IZGraphPort3D* port) override;
    void GetLightRecord(CZPortLight* record) override;
    void SetRadius(float radius) override;
    void UpdateIconBox() override;

    float GetConeAngle() const { return m_coneAngle; }    // the whole cone, in radians
    float GetInnerAngle() const { return m_innerAngle; }  // not above the cone angle
    float GetSoftness() const { return m_softness; }      // 0 to 1
    float GetExponent() const { return m_exponent; }      // 0 to 1, for exponents up to 128
    void SetConeAngle(float angle);
    // Set the cone angle first, as ReadData does, because it is the upper limit of this one.
    void SetInnerAngle(float angle);
    void SetSoftness(float softness);
    void SetExponent(float exponent);  // chooses the softness that gives it

protected:
    void CopyLightData(const CZLight& source) override;

private:
    void UpdateExponent();
    void GetIconCone(float* baseRadius, float* depth) const;

    float m_coneAngle = 1.57079633f;
    // 0.9 of the default cone angle: 81 degrees within 90.
    float m_innerAngle = 1.41371669f;
    float m_softness = 0.8f;
    // Follows from the softness, which is what the stream stores.
    float m_exponent = 0;
};

// Has no stream methods or parameter table of its own, so CZLight handles all that is stored. The
// icon box is a cached value.
class CZDirectionalLight : public CZClassOf<CZLight, kZClassDirectionalLight, kZTagDirectionalLight> {
public:
    const CZBox3D* GetLocalBBoxRef() override;
    bool CanScale() const override { return false; }
    void Draw(const CZCameraOptions& options, IZGraphPort3D* port) override;
    void GetLightRecord(CZPortLight* record) override;

    virtual void UpdateIconBox();

private:
    CZBox3D m_iconBox;
    bool m_iconBoxStale = true;
};

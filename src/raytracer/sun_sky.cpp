/*
 * Turns the world's sun and sky settings into the angles and radiances that light the scene.
 * ReadFromWorld clamps the settings and updates the angles at once, but the radiances keep their
 * old values until Prepare derives them again. So Prepare has to follow a read before the new
 * colours and intensities show.
 */
#include "raytracer/sun_sky.h"

#include <algorithm>
#include <cmath>

#include "core/light_color.h"
#include "core/scalar.h"
#include "raytracer/rt_settings.h"
#include "scene/world.h"

namespace {

constexpr float kRadians = kZPi / 180;

CZVector3 Scale(const CZColor& color, float factor) {
    return CZVector3(color.r, color.g, color.b) * factor;
}

float GetGroundAlbedo(float channel) {
    return std::pow(ZGetAlbedo(channel), 2.2f);
}

}  // namespace

void CZRTSunSky::SetDefaults() {
    m_settings = CZRTEnvironmentSettings();
    UpdateAngles();
}

// The size is in millionths of a steradian. A cone of half angle a covers 2 pi (1 - cos a), solved
// here for the cosine: size 10000 gives 0.01 sr and a cosine of about 0.9984. Azimuth 0 points
// along y, and 90 along x.
void CZRTSunSky::UpdateAngles() {
    m_solidAngle = m_settings.m_sunSize * 1e-6f;
    m_cosHalfAngle = 1 - m_solidAngle / kZTwoPi;
    m_polarAngle = (90 - m_settings.m_sunElevation) * kRadians;
    m_azimuth = (90 - m_settings.m_sunAzimuth) * kRadians;
}

bool CZRTSunSky::ReadFromWorld(CZWorld* world) {
    if (!world) {
        SetDefaults();
        return true;
    }
    constexpr float kBrightest = 100000;
    // The old values were clamped when they were read, so a setting that stays beyond the same
    // limit doesn't count as a change.
    const CZRTEnvironmentSettings old = m_settings, defaults;
    m_settings = world->GetEnvironmentSettings();
    CZRTEnvironmentSettings& s = m_settings;
    s.m_sunSize = ZKeepWithin(s.m_sunSize, 1, 10000, defaults.m_sunSize);
    s.m_sunAzimuth = ZKeepWithin(s.m_sunAzimuth, -180, 180, defaults.m_sunAzimuth);
    s.m_sunElevation = ZKeepWithin(s.m_sunElevation, 0, 90, defaults.m_sunElevation);
    s.m_sunIntensity = ZKeepWithin(s.m_sunIntensity, 0, kBrightest, defaults.m_sunIntensity);
    s.m_skyIntensity = ZKeepWithin(s.m_skyIntensity, 0, kBrightest, defaults.m_skyIntensity);
    UpdateAngles();

    // Changes don't matter while everything is dark.
    if (s.m_enabled != old.m_enabled)
        return s.m_sunIntensity != 0 || s.m_skyIntensity != 0 || old.m_sunIntensity != 0 ||
               old.m_skyIntensity != 0;
    // The new values are stored already, so switching on later compares nothing that was missed
    // here.
    if (!s.m_enabled) return false;
    const bool sunChanged = !s.m_sunColor.Equals(old.m_sunColor) || s.m_sunSize != old.m_sunSize ||
                            s.m_sunAzimuth != old.m_sunAzimuth || s.m_sunElevation != old.m_sunElevation;
    const bool skyChanged = !s.m_skyColor.Equals(old.m_skyColor) ||
                            !s.m_horizonColor.Equals(old.m_horizonColor) ||
                            s.m_skyIntensity != old.m_skyIntensity;
    return s.m_sunIntensity != old.m_sunIntensity || (sunChanged && s.m_sunIntensity != 0) ||
           (skyChanged && s.m_skyIntensity != 0) || !s.m_groundColor.Equals(old.m_groundColor);
}

void CZRTSunSky::Prepare() {
    const CZRTEnvironmentSettings& s = m_settings;
    m_sunRadiance = Scale(s.m_sunColor, s.m_sunIntensity);
    m_skyRadiance = Scale(s.m_skyColor, s.m_skyIntensity);
    m_horizonRadiance = Scale(s.m_horizonColor, s.m_skyIntensity);
    const CZVector3 mean = (m_skyRadiance + m_horizonRadiance) * 0.5f;
    const CZVector3 albedo(GetGroundAlbedo(s.m_groundColor.r), GetGroundAlbedo(s.m_groundColor.g),
                           GetGroundAlbedo(s.m_groundColor.b));
    // At an elevation of 30, the cosine is 0.5, so about 0.08 of the sun's radiance adds to the
    // mean of the sky before the ground's albedo scales both.
    m_groundRadiance = ZMultiplyEach(m_sunRadiance * (std::cos(m_polarAngle) / kZTwoPi) + mean, albedo);
    m_meanRadiance = (m_groundRadiance + mean) * 0.5f;
}

CZVector3 CZRTSunSky::GetSkyRadiance(const CZVector3& direction) const {
    if (!IsOn()) return {};
    // The ground fades from full radiance straight down to black at the horizon.
    if (direction.z <= 0) return m_groundRadiance * -direction.z;
    // At z = 0.25, this is three quarters horizon and one quarter zenith.
    return m_horizonRadiance * (1 - direction.z) + m_skyRadiance * direction.z;
}

// The sun and the sky, which light a ray-traced scene through its portals.
#pragma once

#include "core/vectors.h"
#include "scene/world_settings.h"

class CZWorld;

class CZRTSunSky {
public:
    CZRTSunSky() { SetDefaults(); }

    void SetDefaults();
    // Reads the world's record and clamps it; uses defaults without a world. Returns whether the change is
    // visible.
    bool ReadFromWorld(CZWorld* world);
    unsigned GetChangeCount() const { return m_settings.m_changeCount; }  // of the record when last read

    // Computes the radiances below. Call it before a render.
    void Prepare();

    bool IsOn() const { return m_settings.m_enabled; }
    bool HasSun() const { return IsOn() && m_settings.m_sunIntensity != 0; }
    bool HasSky() const { return IsOn() && m_settings.m_skyIntensity != 0; }

    float GetSunSolidAngle() const { return m_solidAngle; }
    float GetSunCosine() const { return m_cosHalfAngle; }  // of half the apparent angle of the sun
    // In radians: from the zenith, and around it from x towards y.
    float GetPolarAngle() const { return m_polarAngle; }
    float GetAzimuth() const { return m_azimuth; }

    const CZVector3& GetSunRadiance() const { return m_sunRadiance; }
    const CZVector3& GetZenithRadiance() const { return m_skyRadiance; }
    const CZVector3& GetHorizonRadiance() const { return m_horizonRadiance; }
    const CZVector3& GetGroundRadiance() const { return m_groundRadiance; }
    const CZVector3& GetMeanRadiance() const { return m_meanRadiance; }
    // The radiance seen in a unit direction: the sky's or, below the horizon, the ground's. Black while off.
    CZVector3 GetSkyRadiance(const CZVector3& direction) const;

private:
    void UpdateAngles();

    CZRTEnvironmentSettings m_settings;
    float m_solidAngle = 0;
    float m_cosHalfAngle = 1;
    float m_polarAngle = 0;
    float m_azimuth = 0;
    CZVector3 m_sunRadiance;
    CZVector3 m_skyRadiance;
    CZVector3 m_horizonRadiance;
    CZVector3 m_groundRadiance;
    CZVector3 m_meanRadiance;
};

/*
 * Checks the sun and sky light that is computed from the environment settings of a world. The
 * tests write to the settings, let ReadFromWorld take them over and, where radiances are wanted,
 * call Prepare afterwards. ReadFromWorld also returns whether a change can be seen.
 */
#include "raytracer/sun_sky.h"

#include <cmath>
#include <functional>
#include <gtest/gtest.h>

#include "scene/world.h"
#include "support/framework_stub.h"
#include "support/near.h"

namespace {

class SunSky : public testing::Test {
protected:
    CZFrameworkStub framework;
    CZWorld* world = framework.GetWorld(framework.AddWorld());
    // A reference into the world, so writing to it changes what ReadFromWorld finds.
    CZRTEnvironmentSettings& record = world->GetEnvironmentSettings();
    CZRTSunSky sky;
};

TEST_F(SunSky, WorksOutWhatArrives) {
    record.m_enabled = true;
    sky.ReadFromWorld(world);
    sky.Prepare();
    EXPECT_TRUE(Near(sky.GetSunRadiance(), {4000, 3980, 3300}, 0.1f));
    // The angle is measured from straight up, so 65 degrees means a sun 25 degrees above the
    // horizon.
    EXPECT_NEAR(sky.GetPolarAngle(), 65 * 3.14159265 / 180, 1e-6);
    EXPECT_TRUE(Near(sky.GetSkyRadiance({0, 0, 1}), {75, 555, 1000}, 0.1f));
    // Nearer to the horizon the sky is paler: red and green have gone about 30 percent of the way
    // to the 1000 of blue.
    EXPECT_TRUE(Near(sky.GetSkyRadiance({0, 0.8f, 0.6f}), {355, 689, 1000}, 0.1f));
    EXPECT_TRUE(Near(sky.GetSkyRadiance({0, 0, -1}), sky.GetGroundRadiance()));
    EXPECT_GT(sky.GetGroundRadiance().x, 10);
}

TEST_F(SunSky, KeepsItsValuesWithinTheirLimits) {
    record.m_sunSize = 0;
    record.m_sunElevation = 100;
    record.m_skyIntensity = std::nanf("");
    sky.ReadFromWorld(world);
    // A size of 0 still gives a small solid angle, so the value never reaches zero here. The
    // elevation of 100 counts as 90, which puts the sun straight up.
    EXPECT_FLOAT_EQ(sky.GetSunSolidAngle(), 1e-6f);
    EXPECT_EQ(sky.GetPolarAngle(), 0);
    record.m_enabled = true;
    sky.ReadFromWorld(world);
    EXPECT_TRUE(sky.HasSky());
}

TEST_F(SunSky, TellsWhichChangesShow) {
    // The changes add up within a round, so their order matters: the sun has to be off before its
    // place is changed.
    struct {
        const char* name;
        std::function<void(CZRTEnvironmentSettings*)> change;
        bool showsWhileOn;
    } cases[] = {
        {"ground",
         [](auto* s) {
             s->m_groundColor = {1, 0, 0};
         },
         true},
        {"sun color",
         [](auto* s) {
             s->m_sunColor = {1, 0, 0};
         },
         true},
        {"sun off", [](auto* s) { s->m_sunIntensity = 0; }, true},
        {"place of a sun that is off", [](auto* s) { s->m_sunAzimuth = 5; }, false},
        {"sky off", [](auto* s) { s->m_skyIntensity = 0; }, false},
        {"color of a sky that is off",
         [](auto* s) {
             s->m_skyColor = {1, 0, 0};
         },
         false},
        {"nothing", [](auto* s) {}, false},
    };
    for (bool on : {false, true}) {
        // Starts the round from the default settings. The reading below makes them the state with
        // which the first change is compared.
        record = {};
        record.m_enabled = on;
        sky.ReadFromWorld(world);
        for (const auto& c : cases) {
            c.change(&record);
            EXPECT_EQ(sky.ReadFromWorld(world), on && c.showsWhileOn) << c.name;
        }
    }
}

}  // namespace

/*
 * Checks how measured light is turned into displayed colours. ReadSettings takes the settings
 * over, ResetStatistics starts a measurement, AddSample feeds it one pixel at a time, and Compute
 * derives the curve that MapPixel then applies. GetSceneColor goes the opposite way. Store writes
 * the computed parameters to the world's record, from which another mapper can take them while the
 * record is locked.
 */
#include "raytracer/tone_mapper.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>

#include "core/engine_string.h"
#include "raytracer/sample_buffer.h"
#include "scene/world.h"
#include "support/framework_stub.h"
#include "support/near.h"

namespace {

class ToneMapper : public testing::Test {
protected:
    CZFrameworkStub framework;
    CZWorld* world = framework.GetWorld(framework.AddWorld());
    CZRTToneMapSettings& record = world->GetToneMapSettings();
    CZRTToneMapper mapper;

    // Measures a picture whose light ranges from dark to the given maximum.
    void Learn(float brightest, float key = 0, float white = 0) {
        constexpr int kSize = 16;
        mapper.ResetStatistics(kSize, kSize);
        for (int i = 0; i < kSize * kSize; i++) {
            // The light rises in even steps, for a maximum of 40 from 40 / 256 = 0.16 up to 40.
            const float light = brightest * float(i + 1) / (kSize * kSize);
            mapper.AddSample({light, light, light}, i);
        }
        // A key and a white of 0 leave the choice to the mapper.
        mapper.Compute(key, white);
    }
    float Map(float light) const { return mapper.MapPixel({light, light, light}).x; }
};

// About 40 units of light are shown as white.
TEST_F(ToneMapper, ShowsOrdinaryAndDarkPictures) {
    // Operator 1 keeps a dim picture dark, while 2 and 3 brighten it, hence the different limits.
    struct {
        unsigned toneOperator;
        float darkest, brightest;  // the limits for the brightest point of a dim picture
    } cases[] = {{1, 0.02f, 0.2f}, {2, 0.3f, 1.5f}, {3, 0.3f, 1}};
    for (const auto& c : cases) {
        record.m_operator = c.toneOperator;
        mapper.ReadSettings(world, false);
        Learn(40);
        EXPECT_GT(Map(40), 0.4f) << c.toneOperator;
        EXPECT_LT(Map(40), 2) << c.toneOperator;
        EXPECT_GT(Map(20), Map(10)) << c.toneOperator;
        EXPECT_GT(Map(10), 0.03f) << c.toneOperator;

        Learn(4);
        EXPECT_GT(Map(4), c.darkest) << c.toneOperator;
        EXPECT_LT(Map(4), c.brightest) << c.toneOperator;
    }
}

TEST_F(ToneMapper, TakesKeyAndWhiteFromItsCaller) {
    mapper.ReadSettings(world, false);
    Learn(40, 0.5f, 2);
    mapper.Store(&record);
    // The white point is stored as its square, 2 * 2.
    EXPECT_EQ(record.m_storedWhiteSquared, 4);
    const float scale = record.m_storedScale;
    Learn(80, 0.5f, 2);
    mapper.Store(&record);
    // With a fixed key the scale is inverse to the measured light: twice the light gives half the
    // scale.
    EXPECT_NEAR(record.m_storedScale, scale / 2, scale * 0.01f);

    // A negative key turns the mapping off, so light passes unchanged in both directions.
    Learn(40, -1);
    EXPECT_EQ(Map(3), 3);
    EXPECT_EQ(mapper.GetSceneColor({0.5f, 0.5f, 0.5f}).x, 0.5f);
}

// Otherwise, tiles that are drawn after a change of the settings would stand out from the rest.
TEST_F(ToneMapper, KeepsItsCurveUntilThePictureIsMeasuredAgain) {
    mapper.ReadSettings(world, false);
    Learn(40);
    const float shown = Map(5);
    record.m_exposure = 2;
    record.m_toeStrength = 0.1f;
    record.m_toeEnd = 0.9f;
    record.m_changeCount++;
    mapper.ReadSettings(world, false);
    // The new settings have been read, but the curve changes only with the next Compute, which
    // Learn calls below.
    EXPECT_EQ(Map(5), shown);
    Learn(40);
    EXPECT_NE(Map(5), shown);
}

TEST_F(ToneMapper, FindsTheLightOfADisplayedColor) {
    for (bool legacy : {false, true}) {
        mapper.ReadSettings(world, legacy);
        Learn(40);
        // Goes from the displayed colour to light and back, including both ends of the range,
        // where an inverse curve is most likely to fail.
        for (float shown : {0.0f, 0.01f, 0.3f, 0.7f, 1.0f}) {
            const CZVector3 light = mapper.GetSceneColor({shown, shown, shown});
            EXPECT_NEAR(mapper.MapPixel(light).x, shown, 1e-4f);
        }
    }
}

TEST_F(ToneMapper, StaysFiniteForPicturesWithoutContrast) {
    for (unsigned toneOperator : {0u, 1u, 2u, 3u, 9u}) {
        record.m_operator = toneOperator;
        record.m_exposure = 1;
        mapper.ReadSettings(world, false);
        // The three samples of a picture are equal, so its darkest and brightest light coincide.
        // Zero and infinity test the limits of the measurement as well.
        for (float light : {0.0f, 1e-6f, 10.0f, std::numeric_limits<float>::infinity()}) {
            mapper.ResetStatistics(1, 3);
            for (int i = 0; i < 3; i++) mapper.AddSample({light, light, light}, i);
            mapper.Compute(0, 0);
            EXPECT_TRUE(std::isfinite(Map(10))) << toneOperator << ", " << light;
            // Without light or a known operator, only the exposure has an effect.
            if (light == 0 || toneOperator == 0 || toneOperator == 9) {
                // An exposure of 1 doubles the light, and 40.74 units are shown as 1: 10 * 2 /
                // 40.74 = 0.49.
                EXPECT_NEAR(Map(10), 10 * 2 / 40.74367f, 1e-4f);
            }
            EXPECT_GT(Map(10), 0) << toneOperator << ", " << light;
        }
    }
}

TEST_F(ToneMapper, KeepsItsParametersWhileLocked) {
    mapper.ReadSettings(world, false);
    Learn(40);
    // Stored now, so that the second mapper below can show the same curve.
    mapper.Store(&record);
    const float shown = Map(20);
    mapper.SetLocked(true);

    // Reading an unchanged record again keeps the lock.
    mapper.ReadSettings(world, false);
    EXPECT_TRUE(mapper.IsLocked());
    // Light a hundred times brighter, and then Clear, must both leave the locked curve alone.
    Learn(4000);
    mapper.Clear();
    EXPECT_EQ(Map(20), shown);

    // Another mapper can load the stored parameters, but only while it is locked.
    CZRTToneMapper other;
    EXPECT_FALSE(other.Load(record));
    record.m_locked = true;
    record.m_changeCount++;
    other.ReadSettings(world, false);
    // Reading the locked record was enough to take over its stored parameters, without another
    // call of Load.
    EXPECT_EQ(other.MapPixel({20, 20, 20}).x, shown);

    record.m_locked = false;
    record.m_changeCount++;
    // The raised change count makes the mapper take the flag from the record, which ends the lock
    // set by SetLocked.
    mapper.ReadSettings(world, false);
    EXPECT_FALSE(mapper.IsLocked());
}

TEST_F(ToneMapper, TellsItsState) {
    mapper.ReadSettings(world, false);
    mapper.ResetStatistics(2, 1);
    mapper.AddSample({4, 4, 4}, 0);
    mapper.AddSample({4, 4, 4}, 1);
    mapper.Compute(0, 0);
    CZString text;
    mapper.GetStatusText(&text, 0);
    // The darkest and brightest light appear as they were measured, while the average fits the
    // scaled light, 4 / 40.74 = 0.098. The time is added only when it isn't 0, as the second text
    // shows.
    EXPECT_STREQ(text.c_str(), "ToneMp: [R-02, Hi=0, m=4.00, M=4.00, Avg=0.10, Key=0.09, Lwht=0.25, Nb=2]; ");
    mapper.GetStatusText(&text, 12);
    EXPECT_STREQ(text.c_str(),
                 "ToneMp: [R-02, Hi=0, m=4.00, M=4.00, Avg=0.10, Key=0.09, Lwht=0.25, Nb=2, t=12 ms]; ");
}

}  // namespace

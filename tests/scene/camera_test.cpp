/*
 * Checks a camera's limits, its mapping between world and window, what it counts as visible, and
 * how it is stored. The fixture gives the tests a camera whose position and orientation live in a
 * separate state object, and a window of 640 by 480 pixels. A new camera is orthographic and looks
 * along -Z, so tests of perspective switch it over first. The last tests read records of several
 * versions, and write a camera and read it back.
 */
#include "scene/camera.h"

#include <gtest/gtest.h>

#include "core/rect.h"
#include "scene/full_ks.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"
#include "support/near.h"
#include "support/records.h"

namespace {

struct CameraTest : testing::Test {
    CZFrameworkStub framework;
    CZCamera* camera = framework.Make<CZCamera>();
    CZFullKS* state = framework.Make<CZFullKS>();
    CZRect viewport{0, 0, 640, 480};
    void SetUp() override { camera->SetKS(state); }
    // The order matters: an orthographic camera ignores a new field of view.
    void MakePerspective(float fieldOfView) {
        camera->SetOrthographic(false);
        camera->SetFieldOfView(fieldOfView);
    }
};

}  // namespace

TEST_F(CameraTest, KeepsItsValuesWithinEachOther) {
    camera->SetNearDistance(200);
    // The far distance is 100, and the near one has to stay 0.1 below it.
    EXPECT_FLOAT_EQ(camera->GetNearDistance(), 99.9f);
    camera->SetNearDistance(1);
    camera->SetFarDistance(0.5f);
    // Now the far distance gives way: it can't come closer than 1 + 0.1. The focus distance is
    // pulled in with it.
    EXPECT_FLOAT_EQ(camera->GetFarDistance(), 1.1f);
    EXPECT_FLOAT_EQ(camera->GetFocusDistance(), 1.1f);

    const float before = camera->GetFieldOfView();
    camera->SetFieldOfView(3);
    EXPECT_EQ(camera->GetFieldOfView(), before) << "an orthographic camera has no field of view";
    camera->SetOrthographic(false);
    camera->SetFieldOfView(3);
    EXPECT_FLOAT_EQ(camera->GetFieldOfView(), kZCameraMaxFieldOfView);
    // The limit is 170 degrees, and 1.4835298 is half of it in radians. At a near distance of 1
    // the view is 2 * tan(85 degrees) high, about 22.9.
    EXPECT_NEAR(camera->GetViewHeight(), 2 * std::tan(1.4835298f), 1e-3f);

    camera->SetOrthographic(true);
    camera->SetNearDistance(0);
    camera->SetOrthographic(false);
    // A near distance of 0 is accepted in an orthographic view, but perspective would divide by
    // it. Switching over therefore replaces it with a small positive one.
    EXPECT_NEAR(camera->GetNearDistance(), 0.0057294f, 1e-6f);

    // With a near distance of 0, the orthographic view corresponds to no valid field of view.
    camera->SetOrthographic(true);
    camera->SetNearDistance(0);
    camera->SetViewHeight(10);
    camera->SetOrthographic(false);
    EXPECT_LE(camera->GetFieldOfView(), kZCameraMaxFieldOfView);

    MakePerspective(150 * 0.017453292f);
    camera->SetAspect(16.0f / 9);
    // The aspect relates angles here. 150 degrees * 16 / 9 would be about 267 degrees across, so
    // the aspect is cut to the value that gives 170.
    EXPECT_NEAR(camera->GetEffectiveAspect(), 170.0f / 150, 1e-5f);
}

TEST_F(CameraTest, NumbersViewModesAsPagesDo) {
    // The numbers used by pages differ from those stored: 3 is stored as 1 and read as 3 again.
    // Not all of them survive the way back: 7 is read as 8, and -1 is stored as 2 and read as 0.
    const struct {
        int page, mode, read;
    } cases[] = {{3, 1, 3}, {7, 8, 8}, {9, 8, 8}, {-1, 2, 0}, {4, 0, 4}, {5, 5, 5}};
    for (const auto& c : cases) {
        camera->SetParamLong(kZParamCameraViewMode, 0, c.page);
        EXPECT_EQ(camera->GetViewMode(), c.mode);
        EXPECT_EQ(camera->GetParamLong(kZParamCameraViewMode, 0), c.read);
    }
}

TEST_F(CameraTest, FindsPointsOnTheScreenAndBack) {
    state->SetPosition({0, 0, 10});
    for (const bool orthographic : {true, false}) {
        camera->SetOrthographic(orthographic);
        CZVector3 p;
        ASSERT_TRUE(camera->WorldToScreenInViewport({0, 0, 0}, viewport, &p));
        EXPECT_TRUE(Near(p, {320, 240, p.z}, 1e-3f));
        EXPECT_GT(p.z, 0);
        EXPECT_LT(p.z, 1);
        // The camera stands at z = 10 and looks down, so z = 30 is behind it. The call fails and
        // clears the result.
        EXPECT_FALSE(camera->WorldToScreenInViewport({0, 0, 30}, viewport, &p));
        EXPECT_TRUE(Near(p, {0, 0, 0}));

        // Window positions count from the top, and are mapped to the near plane.
        ASSERT_TRUE(camera->ScreenToWorldInViewport(320, 239, viewport, &p));
        // Row 239 from the top is row 480 - 1 - 239 = 240 from the bottom, the middle of the
        // window. The near plane is 1 in front of the camera, at z = 9.
        EXPECT_TRUE(Near(p, {0, 0, 9}, 1e-3f));
        CZVector3 lower;
        camera->ScreenToWorldInViewport(320, 400, viewport, &lower);
        EXPECT_LT(lower.y, p.y);
        // The point is moved onto the plane through the origin that faces the camera, here z = 0.
        // Input and output may be the same variable.
        ASSERT_TRUE(camera->ProjectOntoViewPlane(lower, {0, 0, 0}, &lower));
        EXPECT_NEAR(lower.z, 0, 1e-4f);
    }

    // An orthographic view can begin at the camera itself.
    camera->SetOrthographic(true);
    camera->SetNearDistance(0);
    CZVector3 p;
    ASSERT_TRUE(camera->ScreenToWorldInViewport(480, 239, viewport, &p));
    // Column 480 is 160 pixels right of the middle, a quarter of the window's width.
    EXPECT_NEAR(p.x, camera->GetViewHeight() * camera->GetEffectiveAspect() / 4, 1e-3f);
    EXPECT_NEAR(p.z, 10, 1e-3f);
}

TEST_F(CameraTest, MapsNoPointWhenItsViewCantBeComputed) {
    // In perspective, the near distance can't be 0, except in a damaged stream.
    MakePerspective(0.5f);
    // The distance of 1.25 is stored as the bytes 00 00 a0 3f, which the test can look for in the
    // record.
    camera->SetNearDistance(1.25f);
    MemoryOStream out;
    ASSERT_FALSE(ZFailed(camera->WriteData(out)));
    std::string record = out.GetBytes();
    const size_t place = record.find(BytesFromHex("0000a03f"));
    ASSERT_NE(place, std::string::npos);
    // Four zero bytes are the float 0 and keep the length of the record, so the rest is still read
    // from the right places.
    record.replace(place, 4, 4, '\0');
    auto* damaged = framework.Make<CZCamera>();
    damaged->SetKS(state);
    ASSERT_EQ(ReadDataOf(damaged, record, kZWriterVersion), kZDone);
    // The values differ from 0, so that it shows when the failed call clears them.
    CZVector3 p{1, 2, 3};
    EXPECT_FALSE(damaged->ScreenToWorldInViewport(320, 239, viewport, &p));
    EXPECT_TRUE(Near(p, {0, 0, 0}));
}

TEST_F(CameraTest, KeepsVerticalLinesVertical) {
    MakePerspective(1);
    // The camera looks along +Y, 30 degrees downwards.
    state->SetOrientation(CZOrientation::FromAngles({1.0471976f, 0, 0}));
    state->SetPosition({0, -20, 12});
    CZVector3 top, foot;
    camera->WorldToScreenInViewport({3, 0, 3}, viewport, &top);
    camera->WorldToScreenInViewport({3, 0, 0}, viewport, &foot);
    // The two points are the ends of a vertical edge. In an ordinary perspective seen from above,
    // such edges lean, here by more than a pixel.
    EXPECT_GT(std::abs(top.x - foot.x), 1);
    camera->SetTwoPointPerspective(true);
    camera->WorldToScreenInViewport({3, 0, 3}, viewport, &top);
    camera->WorldToScreenInViewport({3, 0, 0}, viewport, &foot);
    EXPECT_NEAR(top.x, foot.x, 1e-2f);
    // Rows of mapped points count from the bottom, so the upper end has the greater y.
    EXPECT_GT(top.y, foot.y);
}

TEST_F(CameraTest, FramesBoxesInPixels) {
    camera->SetViewHeight(48);
    const CZMatrix4 matrix = camera->GetViewProjection(viewport);
    CZVector3 min, max;
    ASSERT_TRUE(ZProjectBoxToScreenRect({{-1, -1, -6}, {1, 1, -5}}, nullptr, viewport, matrix, &min, &max));
    // 48 units on 480 rows make 10 pixels a unit. The box of 2 units covers 310 to 330 and 230 to
    // 250, and the rectangle may be one pixel wider on every side.
    EXPECT_TRUE(Near(min, {309, 229, 0}, 1.01f));
    EXPECT_TRUE(Near(max, {331, 251, 0}, 1.01f));
    EXPECT_FALSE(
        ZProjectBoxToScreenRect({{-99, 0, -6}, {-90, 1, -5}}, nullptr, viewport, matrix, &min, &max));
    ASSERT_TRUE(
        ZProjectBoxToScreenRect({{-90, -90, -6}, {90, 90, -5}}, nullptr, viewport, matrix, &min, &max));
    // A box that is larger than the view is cut to the window's first and last pixels.
    EXPECT_TRUE(Near(min, {0, 0, 0}));
    EXPECT_TRUE(Near(max, {639, 479, 0}));
    CZVector3 point;
    ASSERT_TRUE(camera->GetBoxScreenExtremeInViewport({{-1, -1, -6}, {1, 2, -5}}, nullptr, kZScreenTop,
                                                      viewport, &point));
    // The top of the box is at y = 2, which is 20 pixels above the middle: 240 + 20.
    EXPECT_NEAR(point.y, 260, 1);
}

TEST_F(CameraTest, SeesSpheresThatReachIntoTheView) {
    MakePerspective(1);
    camera->SetAspect(1);
    // The sides of the view stand at 0.5 radians. A centre at (9, 0, -10) is 9 * cos(0.5) - 10 *
    // sin(0.5) = 3.1 outside, too far for a radius of 1, while x = 6 gives 0.47 and is seen. The
    // sphere at z = -101.5 ends 0.5 behind the far plane.
    const struct {
        CZVector3 center;
        float radius;
        bool seen;
    } cases[] = {
        {{0, 0, -0.5f}, 1, true}, {{0, 0, 5}, 1, false},  {{0, 0, -101.5f}, 1, false},
        {{9, 0, -10}, 1, false},  {{6, 0, -10}, 1, true}, {{0, 6, -10}, 1, true},
    };
    for (const auto& c : cases) EXPECT_EQ(camera->IsSphereInView(c.center, c.radius), c.seen) << &c - cases;
    // Half a turn about Y brings the sphere at z = 5, which was behind the camera, in front of it.
    state->SetOrientation(CZOrientation::FromAngles({0, kZPi, 0}));
    EXPECT_TRUE(camera->IsSphereInView({0, 0, 5}, 1));
}

TEST_F(CameraTest, SeesAndPlacesWhatItsPictureShowsThroughATiltedLens) {
    MakePerspective(1);
    state->SetOrientation(CZOrientation::FromAngles({1, 0, 0}));
    for (const bool twoPoint : {false, true}) {
        camera->SetTwoPointPerspective(twoPoint);
        for (const CZVector2 tilt :
             {CZVector2(0, 0), CZVector2(0, 0.4f), CZVector2(-0.4f, 0), CZVector2(2, 2)}) {
            camera->SetLensTilt(tilt);
            for (const CZVector2 corner : {CZVector2(1, 1), CZVector2(639, 1), CZVector2(1, 478)}) {
                CZVector3 point, place;
                ASSERT_TRUE(camera->ScreenToWorldInViewport(corner.x, corner.y, viewport, &point));
                // The camera stands at the origin, so multiplying moves the point away along its
                // line of sight, and it stays on the same pixel.
                point *= 20;
                EXPECT_TRUE(camera->IsSphereInView(point, 0.01f)) << twoPoint << tilt.x << tilt.y;
                camera->ToNormalizedViewCoords(point, &place);
                EXPECT_NEAR(place.x, corner.x / 320 - 1, 1e-3f);
                // Rows count from the top here and are one off, as in the mapping of the window's
                // middle: row 1 gives 1 - 2 / 240.
                EXPECT_NEAR(place.y, 1 - (corner.y + 1) / 240, 1e-3f);
            }
        }
    }
}

TEST_F(CameraTest, KnowsTheBoxOfItsView) {
    const CZBox3D& box = *camera->GetLocalBBoxRef();
    EXPECT_TRUE(Near(box.min, {-5, -5, -100}));
    EXPECT_TRUE(Near(box.max, {5, 5, 0.5f})) << "the camera itself belongs to it";
    camera->SetLensTilt({0, 0.1f});
    // The tilt slants the view, so at the far end it reaches much lower than the -5 it had before.
    EXPECT_LT(camera->GetLocalBBoxRef()->min.y, -10);
}

TEST_F(CameraTest, ReadsRecordsOfAllVersions) {
    const std::string projection = "0000803f 0000c842 0000a041 00002041 0000003f";  // field of view 0.5
    const std::string black = "00000000 00000000 00000000 00000000";
    // The version decides how a record is laid out. In the first four, the byte before the colour
    // chooses the antialiasing: 01 gives mode 2, and 00 gives mode 1.
    const struct {
        CZStreamVersion version;
        std::string settings;
        int mode, antialiasing;
        unsigned flags;
    } cases[] = {
        // In the oldest versions, the options contain the view mode, and end with a flag for smooth pictures.
        {{1, 0, 800, 0}, projection + "02 03 01 00000000 01" + black, kZViewDefault, 2, 4},
        {{1, 0, 818, 0}, projection + "02 03 00 00000000 00" + black, kZViewByMaterial, 1, 0},
        {{1, 0, 820, 0}, "01" + projection + "02 03 01 00000000 00" + black, kZViewDefault, 1, 0},
        {{1, 0, 827, 0}, "01" + projection + "02 03 01 00000000 01" + black, kZViewWireframe, 2, 0},
        {{1, 0, 828, 0}, "01 03" + projection + "02 03 01 00000000" + black, kZViewWireframe, 3, 0},
        {{1, 5, 123, 0}, "02 00000000 01 02" + projection + "02 03 01 00000000" + black, kZViewShaded, 1, 0},
        {{5, 0, 106, 0}, "02 00000000 01 02" + projection + "04 03 01 00000000" + black, kZViewShaded, 1, 0},
        {{6, 1, 0, 0},
         "02 00000000 01 02" + projection + "04 03 01 00000000" + black + "00000000 00000000",
         kZViewShaded,
         1,
         0},
    };
    for (const auto& test : cases) {
        // The record begins with the data of every object: no name, mode, flags and, since 3.0.43,
        // transparency.
        const std::string object = test.version.major < 5 ? "00 00 01" : "00 00 01 00000000";
        const std::string bytes = BytesFromHex((object + test.settings).c_str());
        CZIMemoryStream in;
        in.SetView(bytes.data(), int64_t(bytes.size()));
        // Set before reading, because the layout depends on it.
        in.SetStreamVersion(&test.version);
        auto* read = framework.Make<CZCamera>();
        ASSERT_FALSE(ZFailed(read->ReadData(in))) << test.version.build;
        // Being at the end shows that the reader took neither too few nor too many bytes for this
        // version.
        EXPECT_TRUE(in.IsAtEnd()) << test.version.build;
        EXPECT_FALSE(read->IsOrthographic());
        EXPECT_EQ(read->GetFieldOfView(), 0.5f);
        EXPECT_EQ(read->GetStandardView(), kZStandardViewPerspective);
        EXPECT_EQ(read->GetViewMode(), test.mode) << test.version.build;
        EXPECT_EQ(read->GetAntialiasingMode(), test.antialiasing) << test.version.build;
        EXPECT_EQ(read->GetDisplayOptions().displayFlags, test.flags);
    }
}

TEST_F(CameraTest, IsStoredWhole) {
    MakePerspective(0.8f);
    camera->SetViewMode(kZViewShaded);
    camera->SetBackgroundColor({0.25f, 0.5f, 0.75f, 1});
    camera->SetTwoPointPerspective(true);
    camera->SetLensTilt({0.1f, 0.2f});
    const CZStreamVersion version{6, 1, 0, 32};
    MemoryOStream out;
    out.SetStreamVersion(&version);
    ASSERT_FALSE(ZFailed(camera->WriteData(out)));
    CZIMemoryStream in;
    out.OpenInput(&in);
    auto* copy = framework.Make<CZCamera>();
    ASSERT_FALSE(ZFailed(copy->ReadData(in)));
    EXPECT_TRUE(in.IsAtEnd());
    EXPECT_FALSE(copy->IsOrthographic());
    EXPECT_TRUE(copy->IsTwoPointPerspective());
    EXPECT_EQ(copy->GetViewMode(), kZViewShaded);
    EXPECT_FLOAT_EQ(copy->GetFieldOfView(), 0.8f);
    EXPECT_TRUE(Near(copy->GetBackgroundColor(), {0.25f, 0.5f, 0.75f, 1}));
    EXPECT_FLOAT_EQ(copy->GetLensTilt().y, 0.2f);
    MemoryOStream again;
    copy->WriteData(again);
    // Comparing the bytes also covers stored values that have no check of their own above.
    EXPECT_EQ(again.GetHex(), out.GetHex());
}

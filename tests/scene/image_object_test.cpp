/*
 * Checks a picture that either hangs at a place on the screen or stands at a point in the world.
 * UpdatePlacement comes first: it works out the placement from the camera and the port's size, and
 * Draw builds on that. Draw hands the anchor to the image's DrawPixels in pass 0 and sends a plain
 * sheet to the port in pass 1, so the tests watch both the image and the port. The last test reads
 * stored records into objects of its own.
 */
#include "scene/image_object.h"

#include <gtest/gtest.h>
#include <vector>

#include "core/param_value.h"
#include "core/status.h"
#include "entity/camera_options.h"
#include "material/image.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"
#include "support/near.h"
#include "support/recording_port.h"

namespace {

// A picture of 40 x 20 pixels.
class Picture : public CZImage {
public:
    int width = 40;
    int height = 20;

    void EnsureLoaded() override {}
    int GetWidth() const override { return width; }
    int GetHeight() const override { return height; }
    // Notes the place instead of drawing, so a test can tell both whether and where pixels were
    // wanted.
    void DrawPixels(const CZCameraOptions& options, IZGraphPort3D* port, const CZVector3& position) override {
        drawnAt.push_back(position);
    }
    std::vector<CZVector3> drawnAt;
};

// Members are built in the order they stand. Add uses m_framework and m_world, so these two must
// stay above the objects that it makes.
class ImageObjectTest : public testing::Test {
protected:
    CZFrameworkStub m_framework;
    int m_world = m_framework.AddWorld();
    CZRecordingPort m_port;
    CZCamera* m_camera = Add<CZCamera>();
    Picture* m_picture = m_framework.Make<Picture>();
    CZImageObject* m_object = Add<CZImageObject>();

    ImageObjectTest() {
        m_port.width = 200;
        m_port.height = 100;
        // Has to agree with the port's 200 by 100 pixels, as view coordinates and pixel sizes are
        // compared with each other.
        m_camera->SetAspect(2);
        m_object->SetImage(m_picture);
        m_framework.activeCamera = m_framework.renderingCamera = m_camera;
        m_framework.port = &m_port;
    }

    template <class T>
    T* Add() {
        T* object = m_framework.Make<T>();
        object->SetKS(m_framework.Make<CZFullKS>());
        m_framework.AddObjectToWorld(object, m_world);
        return object;
    }
};

}  // namespace

TEST_F(ImageObjectTest, HangsOnTheScreen) {
    CZOrientation turn = CZOrientation::FromAngles({0.3f, 0.4f, 0});
    m_camera->GetKS()->SetPosition({5, 5, 5});
    m_camera->GetKS()->SetOrientation(turn);
    for (bool orthographic : {true, false}) {
        m_camera->SetOrthographic(orthographic);
        m_object->SetParamVct2(kZParamImageScreenPosition, 0, {0.5f, 0.5f});
        m_object->UpdatePlacement(m_camera, &m_port);
        const CZVector3 way = m_object->GetKS()->GetPosition() - m_camera->GetKS()->GetPosition();
        // Screen positions run from 0 to 1, so (0.5, 0.5) lies straight ahead, along the camera's
        // own -z. The extra 0.0001 puts the picture just beyond the near plane, where it isn't
        // clipped.
        EXPECT_NEAR(way.Length(), m_camera->GetNearDistance() + 0.0001f, 1e-5f);
        EXPECT_TRUE(Near(turn.InverseRotate(way), {0, 0, -way.Length()}));

        // The picture covers 40 of 200 by 20 of 100 pixels, above and to the right of its anchor.
        const float pixel = m_camera->GetViewHeight() / 100;
        EXPECT_TRUE(Near(m_object->GetLocalBBoxRef()->max, {40 * pixel, 20 * pixel, 0}, 1e-3f * pixel * 40));
        EXPECT_TRUE(Near(m_object->GetLocalBBoxRef()->min, {0, 0, 0}));
    }
    // A 3 is cut to 2, the highest value. The box follows the new alignments without another
    // UpdatePlacement and now reaches to the left of the anchor and below it.
    m_object->SetParamLong(kZParamImageHorizontalAlignment, 0, 3);
    m_object->SetParamLong(kZParamImageVerticalAlignment, 0, -1);
    EXPECT_EQ(m_object->GetParamLong(kZParamImageHorizontalAlignment, 0), 2);
    EXPECT_LT(m_object->GetLocalBBoxRef()->min.x, -0.1f);
    EXPECT_NEAR(m_object->GetLocalBBoxRef()->max.y, 0, 1e-6f);
}

TEST_F(ImageObjectTest, StandsInTheWorld) {
    // True depth is refused while the picture hangs on the screen, so the anchoring has to be set
    // first. Taking the anchoring away clears true depth again.
    m_object->SetParamBool(kZParamImageTrueDepth, true);
    EXPECT_FALSE(m_object->GetParamBool(kZParamImageTrueDepth));
    m_object->SetParamBool(kZParamImageWorldAnchored, true);
    m_object->SetParamBool(kZParamImageTrueDepth, true);
    m_camera->SetOrthographic(false);
    const float near = m_camera->GetNearDistance();
    m_object->GetKS()->SetPosition({0, 0, -3 * near});
    m_object->UpdatePlacement(m_camera, &m_port);
    // The depth is counted from the near plane, 3 * near - near, while the distance below is
    // counted from the camera itself.
    EXPECT_NEAR(m_object->GetParamFloat(kZParamImageComputedDepth, 0), 2 * near, 1e-5f);
    CZVector2 screen;
    m_object->GetParamVct2(kZParamImageScreenPosition, 0, &screen);
    EXPECT_TRUE(Near(screen, {0.5f, 0.5f}));
    EXPECT_NEAR(m_object->GetDistanceToCamera(m_camera), 3 * near, 1e-5f);
    m_object->GetKS()->SetPosition({0, 0, -near});
    m_object->UpdatePlacement(m_camera, &m_port);
    // A point on the near plane would have depth 0, which is raised to the same small margin that
    // pictures on the screen get.
    EXPECT_EQ(m_object->GetParamFloat(kZParamImageComputedDepth, 0), 0.0001f);

    m_object->SetParamBool(kZParamImageWorldAnchored, false);
    EXPECT_FALSE(m_object->GetParamBool(kZParamImageTrueDepth));
    EXPECT_FALSE(m_object->CanMove());
}

TEST_F(ImageObjectTest, DrawsPixelsAndASheetForPicking) {
    m_object->SetParamVct2(kZParamImageScreenPosition, 0, {0.75f, 0.5f});
    m_object->UpdatePlacement(m_camera, &m_port);
    CZCameraOptions options;
    m_object->Draw(options, &m_port);
    ASSERT_EQ(m_picture->drawnAt.size(), 1u);
    // Positions from 0 to 1 become view coordinates from -1 to 1: 0.75 * 2 - 1 = 0.5.
    EXPECT_NEAR(m_picture->drawnAt[0].x, 0.5f, 1e-4f);
    EXPECT_NEAR(m_picture->drawnAt[0].y, 0, 1e-4f);

    options.passIndex = 1;
    m_object->Draw(options, &m_port);
    ASSERT_EQ(m_port.primitives.size(), 1u);
    EXPECT_EQ(m_port.primitives[0].points.size(), 4u);
    options.edgeOnly = true;
    m_object->Draw(options, &m_port);
    EXPECT_EQ(m_port.primitives.size(), 1u);

    // For a camera that isn't part of the scene, only a mark is drawn.
    m_framework.universe.RemoveObject(m_camera);
    // Clears the pass and the edge setting, so that the primitives found after Forget come from an
    // ordinary first pass.
    options = {};
    m_port.Forget();
    m_object->Draw(options, &m_port);
    EXPECT_EQ(m_picture->drawnAt.size(), 1u);
    EXPECT_FALSE(m_port.primitives.empty());
    m_object->SetParamLong(kZParamImageHorizontalAlignment, 0, 1);
    // Without a camera in the scene there is nothing to turn pixels into world units, so the box
    // is empty.
    EXPECT_TRUE(m_object->GetLocalBBoxRef()->IsEmpty());
}

// Logos stay in their corner and labels at their object, also for the pointer.
TEST_F(ImageObjectTest, KeepsItsPlaceInAllViews) {
    const CZVector3 label(0.3f, 9, -5);
    // Tries a logo and a label under the camera's present settings and compares both passes with
    // the expected place. A failed ASSERT_EQ in here ends only the lambda, so the later views
    // still run.
    const auto expectPlaces = [&](const char* view) {
        for (const bool isLabel : {false, true}) {
            SCOPED_TRACE(testing::Message() << view << (isLabel ? ", label" : ", logo"));
            // The logo's place (0.75, 0.9) in view coordinates. For the label, the camera's own
            // projection replaces it.
            CZVector3 place(0.5f, 0.8f, 0);
            m_object->SetParamBool(kZParamImageWorldAnchored, isLabel);
            if (isLabel) {
                m_object->GetKS()->SetPosition(label);
                m_camera->ToNormalizedViewCoords(label, &place);
            } else {
                m_object->SetParamVct2(kZParamImageScreenPosition, 0, {0.75f, 0.9f});
            }
            m_object->UpdatePlacement(m_camera, &m_port);
            m_picture->drawnAt.clear();
            CZCameraOptions options;
            m_object->Draw(options, &m_port);
            options.passIndex = 1;
            m_object->Draw(options, &m_port);
            ASSERT_EQ(m_picture->drawnAt.size(), 1u);
            // The port keeps the primitives of earlier rounds, so the newest is taken; its first
            // point is the corner at the anchor.
            for (const CZVector3& corner : {m_picture->drawnAt[0], m_port.primitives.back().points[0]}) {
                EXPECT_NEAR(corner.x, place.x, 1e-4f);
                EXPECT_NEAR(corner.y, place.y, 1e-4f);
            }
        }
    };
    m_camera->SetOrthographic(false);
    m_camera->SetFieldOfView(1);
    m_camera->GetKS()->SetOrientation(CZOrientation::FromAngles({0.9f, 0, 0}));
    m_port.width = 600;
    m_camera->SetAspect(6);
    expectPlaces("wider than a camera can see");
    // The settings add up from here on: the tilted lens is tested with the pixel offset still
    // active, and the upright view with both.
    m_camera->EnablePixelOffset(true);
    m_camera->SetPixelOffset(0.5f, -0.5f);
    expectPlaces("shifted, for smooth edges");
    m_camera->SetLensTilt({0.1f, 0.2f});
    expectPlaces("through a tilted lens");
    m_camera->SetTwoPointPerspective(true);
    expectPlaces("upright");
}

// The first two cases hold the same bytes and differ only in version. Read as 3.0.29, an anchored
// picture also gets true depth; read as 3.0.30, it doesn't.
TEST_F(ImageObjectTest, ReadsRecordsOfAllVersions) {
    struct {
        CZStreamVersion version;
        const char* bytes;
        bool anchored, trueDepth;
    } const cases[] = {
        {{3, 0, 29, 0}, "00 00 00 01", true, true},
        {{3, 0, 30, 0}, "00 00 00 01", true, false},
        {{6, 1, 0, 0}, "00 00 33 00000000 03", true, true},
    };
    for (const auto& test : cases) {
        // The tail is the same for each version: the floats 1, 0.5 and 0.5, then two bytes, of
        // which the first is the horizontal alignment checked below.
        const std::string bytes = BytesFromHex(test.bytes) + BytesFromHex("0000803f 0000003f 0000003f 01 02");
        CZIMemoryStream in;
        in.SetView(bytes.data(), int64_t(bytes.size()));
        in.SetStreamVersion(&test.version);
        CZImageObject object;
        ASSERT_FALSE(ZFailed(object.ReadData(in)));
        EXPECT_TRUE(in.IsAtEnd());
        EXPECT_EQ(object.GetParamBool(kZParamImageWorldAnchored), test.anchored);
        EXPECT_EQ(object.GetParamBool(kZParamImageTrueDepth), test.trueDepth);
        EXPECT_EQ(object.GetParamLong(kZParamImageHorizontalAlignment, 0), 1);
    }
}

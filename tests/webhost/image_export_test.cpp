/*
 * Exports pictures of a small scene through the queries and commands a page would use, decodes the
 * JPEG data and compares single pixels with the expected colours. Most tests call Fetch, which
 * sends the query, turns the base64 answer back into bytes and hands them to Decode. The fixture's
 * two quads give three quarters of the view a known colour, which ExpectScene checks at any size
 * of the same proportions. Further tests cover refused options, side effects on the scene, image
 * server mode, measurement prints and ray tracing.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/base64.h"
#include "entity/clock.h"
#include "framework/threading_settings.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "image/image_buffer.h"
#include "image/jpeg_codec.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"
#include "support/viewer_scene.h"
#include "webhost/web_integration_mgr.h"

namespace {

class ImageExport : public testing::Test {
protected:
    // The first quad covers x from -32 to 0 and the full height from -24 to 24, the second x from
    // 0 to 32 and y from 0 to 24. The viewer is 64 by 48 as well, so the edges fall on the middle
    // lines of the picture.
    ImageExport() {
        scene.AddQuad({-16, 0, 0}, 32, 48, {1, 0, 0});
        scene.AddQuad({16, 12, 0}, 32, 24, {0, 0, 1});
        viewer = scene.AddWindowlessViewer(64, 48);
    }

    int Set(const char* name, const char* value) { return manager->SetWebParam(name, value); }
    int Ask(const std::string& query) { return manager->GetWebParam(query.c_str(), &answer); }
    static CZPicture Decode(const uint8_t* jpeg, int size) {
        CZDecodedPicture decoded;
        EXPECT_EQ(ZDecodeJPEGMemory(jpeg, size_t(size), &decoded), kZDone);
        CZPicture picture(decoded.width, decoded.height);
        const uint8_t* pixel = decoded.pixels.get();
        // Reverses the rows: with a height of 48, the first decoded row goes to y 47. Afterwards h
        // / 4 lies in the upper half, where ExpectScene looks for blue.
        for (int i = 0; i < decoded.width * decoded.height; ++i, pixel += 3)
            picture.Set(i % decoded.width, decoded.height - 1 - i / decoded.width,
                        {pixel[0], pixel[1], pixel[2]});
        return picture;
    }
    // Decodes the picture in the answer to a query.
    CZPicture Fetch(const std::string& query) {
        EXPECT_EQ(Ask(query), kZDone) << query;
        // A failed query has been reported above. The one-pixel picture lets the test go on
        // without reading an empty answer.
        if (!answer) return CZPicture(1, 1);
        // The answer counts its terminating null, which is why the decoder gets one byte less.
        EXPECT_EQ(answer->size(), strlen(answer->c_str()) + 1);
        CZByteBuffer holder;
        const uint8_t* jpeg = nullptr;
        int size = 0;
        ZBase64Decode(&holder, answer->data(), int(answer->size()) - 1, &jpeg, &size);
        return Decode(jpeg, size);
    }
    // The left half is red, the upper right quarter blue, and the rest empty.
    static void ExpectScene(const CZPicture& picture) {
        const int w = picture.GetWidth(), h = picture.GetHeight();
        // The samples are the centres of the four quarters, far from any edge, and the tolerance
        // of 12 allows for the losses of JPEG.
        EXPECT_TRUE(IsNear(picture.At(w / 4, h / 4), {255, 0, 0}, 12));
        EXPECT_TRUE(IsNear(picture.At(w / 4, 3 * h / 4), {255, 0, 0}, 12));
        EXPECT_TRUE(IsNear(picture.At(3 * w / 4, h / 4), {0, 0, 255}, 12));
        EXPECT_TRUE(IsNear(picture.At(3 * w / 4, 3 * h / 4), {0, 0, 0}, 12));
    }

    ViewerScene scene;
    CZViewer3D* viewer;
    CZWebIntegrationMgr* manager = CZWebIntegrationMgr::Get(scene.framework);
    std::optional<std::string> answer;
};

}  // namespace

TEST_F(ImageExport, DrawsTheViewInTheSizeThatIsAskedFor) {
    // A missing or incomplete pair such as "(,480)" falls back to the viewer's 64 by 48. The short
    // form ignores what follows its two numbers, even an unknown camera, and accepts a width of
    // 9933, whereas Size ends below 8193. Unknown options such as Colour are skipped. Sampling
    // never changes the size of the result, not even with the largest int.
    const struct {
        const char* options;
        int width, height;
    } cases[] = {
        {"", 64, 48},
        {"()", 64, 48},
        {"(,480)", 64, 48},
        {"(128,96)", 128, 96},
        {"(32,24&Camera=Nobody)", 32, 24},
        {"(9933,4)", 9933, 4},
        {"(Size=32 24)", 32, 24},
        {"(size=128 96&Sampling=2&OffscreenRender=no&Colour=red)", 128, 96},
        {"(Size=5000 10&Sampling=4)", 5000, 10},
        {"(Size=2000 1500&Sampling=2)", 2000, 1500},  // drawn in two strips
        {"(Size=4096 4&Sampling=2147483647)", 4096, 4},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.options);
        const CZPicture picture = Fetch(std::string("ZGetImageStream_JPEG") + test.options);
        EXPECT_EQ(picture.GetWidth(), test.width);
        EXPECT_EQ(picture.GetHeight(), test.height);
        // Only pictures of 4 to 3 show the scene undistorted, such as 128 by 96, where both
        // products are 384. The narrow strips are checked for their size alone.
        if (test.width * 3 == test.height * 4) ExpectScene(picture);
    }
}

// Sizes in pixels, such as those of labels and outlines, refer to the exported picture, even if it is drawn
// larger for smooth edges.
TEST_F(ImageExport, CountsThePixelsOfThePicture) {
    auto* label = static_cast<CZImageObject*>(scene.framework->CreateObject(kZClassImageObject));
    label->SetKS(scene.MakeState({0, 0, 0}));
    label->SetImage(scene.MakeImage("label", {{0, 1, 0}, {0, 1, 0}, {0, 1, 0}, {0, 1, 0}}));
    label->SetParamVct2(kZParamImageScreenPosition, 0, {0.6f, 0.1f});
    label->MarkLoaded();
    scene.framework->AddObjectToCurrentWorld(label);
    scene.world->AddChild(label);
    CZMaterial* outlined = scene.AddQuad({0, 0, 10}, 40, 30, {1, 1, 0})->GetMaterial();
    outlined->SetOutlineWidth(8);
    outlined->SetOutlineColor({1, 1, 1});
    scene.camera->SetViewMode(kZViewFlat);

    const CZPicture plain = Fetch("ZGetImageStream_JPEG(Size=256 192)");
    const CZPicture smooth = Fetch("ZGetImageStream_JPEG(Size=256 192&Sampling=3)");
    // Green counts the label and white the outline. If their sizes referred to the threefold
    // drawing, the label would shrink to about a ninth of its pixels and the outline to about a
    // third, far outside the tolerance of a tenth. The minimum of 100 keeps two pictures without
    // them from passing as equal.
    for (const CZPixel& color : {CZPixel{0, 255, 0}, CZPixel{255, 255, 255}}) {
        const int count = plain.Count(color, 60);
        EXPECT_GT(count, 100);
        EXPECT_NEAR(smooth.Count(color, 60), count, count / 10);
    }
}

TEST_F(ImageExport, RefusesBadOptions) {
    // Both queries must refuse the same options. An unknown camera counts as an error here, unlike
    // after the short form of the size.
    for (const char* options : {"(640,)", "(0,5)", "(100000,5)", "(5000,20000)", "(50000,50000)",
                                "(Size=8193 5)", "(Size=0 5)", "(Size=5)", "(Sampling=0)", "(Sampling=x)",
                                "(OffscreenRender=2)", "(OffscreenRender=)", "(Camera=Nobody)"}) {
        EXPECT_EQ(Ask(std::string("ZGetImageStream_JPEG") + options), kZFailed) << options;
        EXPECT_FALSE(answer);
        EXPECT_EQ(Ask(std::string("ZGetImageDataByRef_JPEG") + options), kZFailed) << options;
    }
    // With reporting off, a refused query returns 0 instead of kZFailed.
    manager->SetErrorReporting(false);
    EXPECT_EQ(Ask("ZGetImageStream_JPEG(0,5)"), 0);
    EXPECT_EQ(Ask("ZGetImageStream_JPEG(5,5)"), kZDone);
}

// An export changes neither the scene nor the view on the screen.
TEST_F(ImageExport, LooksThroughNamedCamerasAndLeavesNothingBehind) {
    // The comma belongs to the name, so a camera option has to be read up to the next ampersand or
    // the closing parenthesis.
    CZCamera* other = scene.AddCamera({1000, 0, 100});
    other->SetName("Empty, far away");
    const int objects = scene.world->GetObjects().GetCount();
    const int properties = scene.world->GetProperties().GetCount();
    const CZPicture before = scene.Draw(viewer);

    const CZPicture empty = Fetch("ZGetImageStream_JPEG(Size=64 48&Camera=Empty, far away)");
    // This pixel is red in the viewer's own view, so black proves that the other camera was used.
    // The next export must be back at the first one.
    EXPECT_TRUE(IsNear(empty.At(16, 12), {0, 0, 0}, 12));
    ExpectScene(Fetch("ZGetImageStream_JPEG(64,48)"));

    EXPECT_EQ(scene.world->GetObjects().GetCount(), objects);
    EXPECT_EQ(scene.world->GetProperties().GetCount(), properties);
    EXPECT_EQ(viewer->GetCamera(), scene.camera);
    // Both pictures are drawn directly, without JPEG losses, so not a single pixel may differ.
    EXPECT_EQ(scene.Draw(viewer).Difference(before), 0);
}

TEST_F(ImageExport, HandsOutTheBytesByTheirAddress) {
    unsigned long long addresses[2];
    // The answer consists of a hexadecimal address and a byte count, and unlike the base64 text
    // its size doesn't include a terminating null. The second export must not reuse the address of
    // the first.
    for (unsigned long long& address : addresses) {
        ASSERT_EQ(Ask("ZGetImageDataByRef_JPEG(80,60)"), kZDone);
        int size = 0;
        ASSERT_EQ(sscanf(answer->c_str(), "0x%llx %d", &address, &size), 2);
        EXPECT_EQ(answer->size(), strlen(answer->c_str()));
        ExpectScene(Decode(reinterpret_cast<const uint8_t*>(uintptr_t(address)), size));
    }
    EXPECT_NE(addresses[0], addresses[1]);
}

TEST_F(ImageExport, ServesPicturesOfALaterTime) {
    CZClock* clock = scene.framework->GetClock();
    clock->SetEnd(100);
    clock->Run();
    ASSERT_EQ(Set("ZFunctionInitImageServerMode", ""), kZDone);
    ExpectScene(Fetch("ZGetImageStream_JPEG"));
    // A single export has set the time to exactly 5, so the clock follows the pictures here and
    // not the time the test takes.
    EXPECT_EQ(clock->GetTime(), 5);
}

TEST_F(ImageExport, WritesFilesForAuthorsOnly) {
    EXPECT_EQ(Set("ZFunctionGenerateImage_JPEG(64,48)", "_temp"), -6);
    // Lifts the restriction, so the same command now gets past the -6 and fails for another
    // reason.
    scene.framework->GetThreadingSettings()->authoring = true;
    EXPECT_EQ(Set("ZFunctionGenerateImage_JPEG(64,48)", "_temp"), kZFailed) << "no such file is written";
    EXPECT_EQ(Ask("ZLastGeneratedImage_JPEG"), kZFailed);
}

TEST_F(ImageExport, PrintsWhatIsMeasured) {
    EXPECT_EQ(Ask("ZMeasurements_GetPrintImage"), kZFailed) << "without a viewer for it";
    CZViewerSet* viewers = scene.framework->GetViewerSet();
    // A bad print size is noticed only when the print is requested.
    for (const int bad : {0, 100000}) {
        viewers->SetMeasurementPrintSize(bad, 60, 72, 0);
        EXPECT_EQ(Ask("ZMeasurements_GetPrintImage"), kZFailed) << bad;
    }
    viewers->SetMeasurementPrintSize(80, 60, 72, 0);
    const CZPicture print = Fetch("ZMeasurements_GetPrintImage");
    EXPECT_EQ(print.GetWidth(), 80);
    EXPECT_EQ(print.GetHeight(), 60);
    EXPECT_TRUE(IsNear(print.At(2, 2), {242, 242, 242}, 4));
    EXPECT_EQ(Ask("ZMeasurements_GetPrintImageX"), kZFailed);

    // An object fits into its print, whatever the page calls up.
    scene.AddQuad({0, 0, 0}, 20, 40, {0, 1, 0})->SetMacroObject(true);
    // The camera looks along the z axis. "0 1 3" is mostly parallel to that and leaves only its y
    // part as a direction in the picture; "0 0 1" leaves none at all. The quad must stand upright
    // in both cases.
    for (const char* up : {"0 1 3", "0 0 1"}) {
        SCOPED_TRACE(up);
        Set("ZMeasurements_SetPrintViewpoint", (std::string("pos=0 0 100&upv=") + up).c_str());
        const CZPicture upright = Fetch("ZMeasurements_GetPrintImage");
        // The quad is 20 by 40 in a print of 80 by 60. The rows 8 and 52 are 22 away from the
        // middle, so it must fill at least 44 rows. Lying on its side, it could fill 40 at most
        // without being cut off.
        EXPECT_TRUE(IsNear(upright.At(2, 2), {242, 242, 242}, 4));
        EXPECT_TRUE(IsNear(upright.At(30, 8), {0, 255, 0}, 12));
        EXPECT_TRUE(IsNear(upright.At(50, 52), {0, 255, 0}, 12));
    }
}

// In ray-tracing mode, the picture comes from the view on the screen or, if it is larger, from an offscreen
// one.
TEST_F(ImageExport, TracesViewsInRayTracingMode) {
    scene.AddLight();
    ASSERT_EQ(Set("ZFunction", "EnableRayTracing"), kZDone);
    // Against the viewer's 64 by 48, these sizes are equal, smaller and larger, so both sources of
    // the picture are used.
    for (const char* size : {"(64,48)", "(32,24)", "(96,72)"}) {
        SCOPED_TRACE(size);
        const CZPicture picture = Fetch(std::string("ZGetImageStream_JPEG") + size);
        const int w = picture.GetWidth(), h = picture.GetHeight();
        const CZPixel red = picture.At(w / 4, h / 2), blue = picture.At(3 * w / 4, h / 4);
        // Lighting changes the brightness, so the test compares the channels with each other
        // instead of expecting exact colours.
        EXPECT_GT(red.r, red.b + 60);
        EXPECT_GT(blue.b, blue.r + 60);
    }
    ASSERT_EQ(Set("ZFunction", "DisableRayTracing"), kZDone);
}

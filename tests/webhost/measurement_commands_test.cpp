// Dimensioned prints set up by the page, and the dimensions of single objects.
#include "core/status.h"
#include "framework/measurement_viewer.h"
#include "framework/viewer_set.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/viewer_scene.h"
#include "webhost/command_cases.h"
#include "webhost/measurement_info.h"

TEST(MeasurementCommands, SetUpPrints) {
    ViewerScene scene;
    // The only object with a MOID, number 0. The list "0 7 x" is accepted all the same.
    scene.AddQuad({0, 0, 0}, 10, 10, {1, 0, 0})->SetMacroObject(true);
    // Command names must match exactly, so setProperties with a small s fails, although the
    // options below may be written in any case. Printing is no value to be read, so the query for
    // it fails.
    for (const bool reportErrors : {true, false})
        ExpectAnswers(scene.framework, reportErrors,
                      {{"ZMeasurements_SetProperties", "", kZDone},
                       {"ZMeasurements_SetMacroObjectList", "0 7 x", kZDone},
                       {"ZMeasurements_SetMeasurements", "stack=Nstring=0 10", kZDone},
                       {"ZMeasurements_SetPrintViewpoint", "pos=0 0 100&bbox=1 2 3 4", kZDone},
                       {"ZMeasurements_setProperties", "", kZFailed},
                       {"ZMeasurements_GetPrintImage", "", kZFailed},
                       {"ZMeasurements_Print", nullptr, kZFailed}});

    // Numbers are limited to their ranges, and missing options get their defaults.
    const auto set = [&](const char* options) -> const CZMeasurementSettings& {
        CZWebIntegrationMgr::Get(scene.framework)->SetWebParam("ZMeasurements_SetProperties", options);
        // This is a reference to the settings of the viewer and not a copy. The variable below
        // therefore shows the result of the second call too, without a new assignment.
        return scene.framework->GetViewerSet()->GetMeasurementViewer()->GetSettings();
    };
    const CZMeasurementSettings& settings = set(
        "WIDTH=-5&height=200&resolution=0.5&FontColor=300 128 -5&fontheight=2&linecolor=1 2&fontname=Mono&"
        "unitsuffix=cm&colour=1");
    EXPECT_EQ(settings.width, 0);
    EXPECT_EQ(settings.height, 200);
    // The resolution of 0.5 is raised to 1 pixel per inch, and an inch has 72 points.
    EXPECT_FLOAT_EQ(settings.pixelsPerPoint, 1 / 72.f);
    EXPECT_EQ(settings.fontHeight, 4);
    // Channels are limited before they are divided by 255: 300 gives 1 and -5 gives 0.
    EXPECT_FLOAT_EQ(settings.fontColor.r, 1);
    EXPECT_FLOAT_EQ(settings.fontColor.g, 128 / 255.f);
    EXPECT_FLOAT_EQ(settings.fontColor.b, 0);
    EXPECT_EQ(settings.lineColor.g, 0) << "two numbers are no colour";
    EXPECT_STREQ(settings.unitSuffix.c_str(), "cm");
    set("width=640");
    EXPECT_EQ(settings.width, 640);
    // The 200 of the first call is gone, because each call starts from the defaults and not from
    // the previous settings.
    EXPECT_EQ(settings.height, 1080);
    EXPECT_EQ(settings.fontHeight, 8);
    EXPECT_EQ(settings.stringSpacing, 24);
}

TEST(MeasurementCommands, TellTheSizeOfAnObject) {
    ViewerScene scene;
    CZShape* object = scene.AddQuad({100, 50, 0}, 40, 20, {1, 0, 0});
    CZShape* other = scene.AddQuad({100, 0, 7}, 10, 10, {1, 0, 0});
    object->SetMacroObject(true);
    other->SetMacroObject(true);
    // Doubles the width of 40 to 80 around x = 100, so the object reaches from 60 to 140. In y it
    // reaches from 40 to 60.
    object->GetKS()->SetScale({2, 1, 1});

    // Width, depth and height run along x, y and z. Left is the smaller x, back the larger y and
    // bottom the smaller z. A flat quad has the height 0, so its top and bottom corners coincide.
    constexpr char kSize[] =
        "Width=80&Depth=20&Height=0&PosLeftBackBottom=60 60 0&PosRightBackBottom=140 60 0&"
        "PosLeftBackTop=60 60 0&PosLeftFrontBottom=60 40 0";
    // Leaving the options out is fine, but empty brackets are refused. The reference object 1 is
    // only shifted, not turned or scaled, and the numbers stay the same.
    const struct {
        const char* options;
        const char* answer;  // null for a failure
    } cases[] = {
        {"", kSize},
        {"(exclude=Children)", kSize},
        {"(Exclude=NonObstacles&RefMOID=1)", kSize},
        {"(Exclude=Walls)", nullptr},
        {"(RefMOID=9)", nullptr},
        {"(RefMOID=)", nullptr},
        {"(RefMOID=1&RefMOID=)", kSize},  // the first number remains valid
        {"()", nullptr},
    };
    for (const auto& test : cases) {
        std::string answer;
        EXPECT_EQ(ZGetMeasurementInfo(object, test.options, scene.world, &answer),
                  test.answer ? kZDone : kZFailed)
            << test.options;
        // A failure leaves the answer empty, so no partial text reaches the caller.
        EXPECT_EQ(answer, test.answer ? test.answer : "") << test.options;
    }
    // The same question asked the way a page does. Only the objects 0 and 1 exist, so the
    // reference 2 makes it fail.
    ExpectAnswers(scene.framework, true,
                  {{"ZMO[0].MeasurementInfo(RefMOID=1)", nullptr, kZDone, kSize},
                   {"ZMO[0].MeasurementInfo(RefMOID=2)", nullptr, kZFailed}});
}

// The texts and marks that viewers draw over a scene.
#include <gtest/gtest.h>

#include "entity/clock.h"
#include "framework/framework.h"
#include "framework/input_handler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/universe.h"
#include "support/viewer_scene.h"

namespace {

const CZPixel kBlack{0, 0, 0};
// The colours of the statistics line: on a page before a rate was measured, and in editors for the active
// viewer and for others.
const CZPixel kSlow{255, 85, 85}, kActive{190, 231, 36}, kOther{227, 185, 35};

class EditorStub : public IZInputHost {
public:
    bool OnButton(const CZInputEvent&) override { return false; }
    bool OnWheel(const CZInputEvent&) override { return false; }
    bool OnHover(const CZInputEvent&, CZEntity*) override { return false; }
    void OnPointerMove() override {}
};

class ViewerOverlay : public testing::Test {
protected:
    ViewerOverlay() {
        scene.framework->GetInputHandler()->Init(scene.framework, &editor);
        scene.camera->SetBackgroundColor({0, 0, 0, 1});
        viewer = scene.AddWindowlessViewer(400, 100);
    }
    CZPicture Draw(CZViewer3D* shown, unsigned displayFlags, bool inEditor) {
        scene.camera->SetDisplayFlag(~0u, false);
        shown->SetDisplayFlags(displayFlags);
        inEditor ? scene.framework->EnterTimelineMode() : scene.framework->EnterInteractiveMode();
        return scene.Draw(shown);
    }

    EditorStub editor;
    ViewerScene scene;
    CZViewer3D* viewer;
};

}  // namespace

TEST_F(ViewerOverlay, ShowsOnlyWhatIsAskedFor) {
    EXPECT_EQ(Draw(viewer, 0, true).Count(kBlack), 400 * 100);
    EXPECT_EQ(Draw(viewer, kZDisplayAxes, false).Count(kBlack), 400 * 100) << "only editors show axes";

    // Each overlay has its own place: the axes at the lower left, the statistics along the bottom, and the
    // loading line in the middle above them.
    CZPicture axes = Draw(viewer, kZDisplayAxes, true);
    EXPECT_TRUE(IsNear(axes.At(50, 62), {255, 0, 0}));
    EXPECT_TRUE(IsNear(axes.At(37, 50), {0, 255, 0}));
    EXPECT_EQ(axes.Count({0, 0, 255}), 0) << "this one points at the camera";
    CZPicture statistics = Draw(viewer, kZDisplayStatistics, false);
    EXPECT_GT(statistics.Count(kSlow), 50);
    EXPECT_TRUE(IsNear(statistics.At(0, 99), {36, 36, 36}, 4));
    viewer->SetLoadingFraction(0.5f);
    CZPicture loading = Draw(viewer, kZDisplayLoading, false);
    EXPECT_LT(loading.Count(kBlack), 400 * 100 - 50);
    for (int x = 0; x < 150; x++) EXPECT_TRUE(IsNear(loading.At(x, 85), kBlack));
}

TEST_F(ViewerOverlay, ColoursItsStatistics) {
    CZViewer3D* other = scene.AddWindowlessViewer(400, 100);
    EXPECT_GT(Draw(viewer, kZDisplayStatistics, true).Count(kActive), 50);
    EXPECT_GT(Draw(other, kZDisplayStatistics, true).Count(kOther), 50);
    scene.framework->GetUniverse()->GetClock()->Run();
    EXPECT_GT(Draw(viewer, kZDisplayStatistics, true).Count(kSlow), 50);
}

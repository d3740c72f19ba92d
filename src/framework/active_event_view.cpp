/*
 * Gives the event dispatcher access to whichever viewer of the framework is active. Every query
 * looks that viewer up afresh, so a change of viewer, or having none, needs no notice here. Picks
 * run on it, and their results are then read from it. Redraw and pointer requests go to the
 * framework's update scheduler instead, whether or not a viewer is active.
 */
#include "framework/active_event_view.h"

#include "behavior/event_view.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"

namespace {

constexpr int kPickMode = 1;
constexpr int kPickSize = 4;  // pixels around the pointer

class CZActiveView : public IZEventView {
public:
    explicit CZActiveView(CZFramework* framework) : m_framework(framework) {}

    bool IsShown() const override { return GetViewer() != nullptr; }

    CZObject* PickObject(int x, int y) override {
        CZViewer3D* viewer = Pick(x, y, kPickSize, kPickSize);
        return viewer ? viewer->GetPickedObject() : nullptr;
    }

    const CZEntityPtrFArray* PickAll(int x, int y, int width, int height) override {
        CZViewer3D* viewer = Pick(x, y, width, height);
        return viewer ? viewer->GetPickList() : nullptr;
    }

    void RequestRedraw() override {
        m_framework->GetUpdateScheduler()->RequestUpdate();
        m_framework->GetUpdateScheduler()->RequestRedraw();
    }

    void SetPointerHeld(bool held) override { m_framework->GetUpdateScheduler()->SetPointerHeld(held); }

private:
    CZViewer3D* GetViewer() const {
        const CZViewerSet* viewers = m_framework->GetViewerSet();
        return viewers ? viewers->GetActiveViewer() : nullptr;
    }

    // Returns the viewer that ran the pick, or null when none is active, so callers read the
    // result from that same viewer.
    CZViewer3D* Pick(int x, int y, int width, int height) {
        CZViewer3D* viewer = GetViewer();
        if (viewer) viewer->Pick(kPickMode, x, y, width, height);
        return viewer;
    }

    CZFramework* m_framework;
};

}  // namespace

std::unique_ptr<IZEventView> ZMakeEventView(CZFramework* framework) {
    return std::make_unique<CZActiveView>(framework);
}

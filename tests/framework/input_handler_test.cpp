/*
 * Feeds raw window messages to the framework's input handler and checks what comes out in the
 * scene, the page, the host and the system cursor. The fixture joins a stub page, a stub window
 * owner and a windowless viewer, so that a message passes through TranslateMessage and HandleEvent
 * to sensors, whose actions write a log. Capture requests and page calls end up in the logs of the
 * stubs. Reading an action's log empties it, so a check sees what has happened since the last one.
 * Hovering and lost releases need a further call after the message, as the frame loop makes it.
 */
#include "framework/input_handler.h"

#include <gtest/gtest.h>

#include "behavior/behavior_fixture.h"
#include "behavior/event_dispatcher.h"
#include "behavior/input_sensors.h"
#include "behavior/manip_camera_action.h"
#include "behavior/manip_object_action.h"
#include "behavior/page_actions.h"
#include "entity/input_event.h"
#include "entity/mouse_state.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "platform/cursor.h"
#include "platform/window.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/null_object.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/host_stubs.h"
#include "support/near.h"
#include "support/viewer_scene.h"
#include "webhost/web_integration_mgr.h"

namespace {

constexpr int kWidth = 64;
constexpr int kHeight = 48;

// Handles every event and logs it.
class InputHostStub : public IZInputHost {
public:
    bool OnButton(const CZInputEvent&) override { return log += "button ", true; }
    bool OnWheel(const CZInputEvent&) override { return log += "wheel ", true; }
    bool OnHover(const CZInputEvent&, CZEntity*) override { return log += "hover ", true; }
    void OnPointerMove() override { log += "move "; }
    std::string log;
};

// A quad in the middle of a view, with a sensor whose action logs "s" when it starts and "x" when it stops.
class InputHandler : public testing::Test {
protected:
    // m_handler binds to an object inside m_scene, so m_scene has to be declared before it. The
    // viewer joins the framework before it is made active and gets its camera.
    InputHandler() : m_handler(*m_scene.framework->GetInputHandler()) {
        CZFramework* framework = m_scene.framework;
        CZWebIntegrationMgr::Get(framework)->AttachHost(&m_page);
        framework->GetEventDispatcher()->Activate();
        m_quad = m_scene.AddQuad({0, 0, 0}, 20, 20, {1, 0, 0});

        // One pixel is one unit here, and pixel (32, 24) is the world's origin. The quad of 20 by
        // 20 covers x from 22 to 42 and y from 14 to 34, so (2, 2) lies beside it.
        m_owner.clientRect = {0, 0, kWidth, kHeight};
        m_viewer.Init(false, framework);
        m_viewer.AttachWindowless(&m_owner, kWidth, kHeight, false);
        framework->AddViewer(&m_viewer);
        framework->GetViewerSet()->SetActiveViewer(&m_viewer);
        framework->GetViewerSet()->ShowFirstCamera(&m_viewer);
    }
    // m_viewer is destroyed before m_scene, so the framework has to let go of it first. The page
    // is detached while the framework still exists.
    ~InputHandler() override {
        m_scene.framework->RemoveViewer(&m_viewer);
        m_viewer.Detach();
        m_viewer.Release();
        CZWebIntegrationMgr::Get(m_scene.framework)->DetachHost();
    }

    RecordingAction* Watch(CZIOEntity* target, int event, int cursorKind = kZCursorArrow) {
        auto* action = m_scene.framework.Add<RecordingAction>();
        Bind(target, event, action, cursorKind);
        return action;
    }
    // Makes a new sensor for each call, but the behavior just once: the first call puts it into
    // the world, and later calls add to it.
    void Bind(CZIOEntity* target, int event, CZAction* action, int cursorKind = kZCursorArrow) {
        CZFramework* framework = m_scene.framework;
        if (!m_behavior) framework->AddBehaviorToCurrentWorld(m_behavior = framework->CreateBehavior());
        auto* sensor = static_cast<CZMouseSensor*>(framework->CreateSensor(kZClassMouseSensor));
        sensor->SetTarget(kZMouseScopeTarget, target);
        sensor->SetParamLong(kZParamMouseCursor, 0, cursorKind);
        m_behavior->AddSensor(sensor);
        m_behavior->AddAction(action);
        framework->AddSensorToCurrentWorld(sensor);
        sensor->AddTrigger(action, event);
    }
    // True means that the message was translated and the event handled. If the translation fails,
    // && skips HandleEvent, so an unfilled event isn't passed on.
    bool Send(UINT message, WPARAM wParam, int x, int y) {
        CZInputEvent event;
        return m_handler.TranslateMessage(message, wParam, MAKELPARAM(x, y), &event) &&
               m_handler.HandleEvent(event);
    }
    // std::exchange empties the owner's log, so calls of other kinds are dropped, too.
    // SetMouseCapture and ReleaseMouseCapture both match the ending.
    std::vector<std::string> TakeCaptures() {
        std::vector<std::string> captures;
        for (const std::string& call : std::exchange(m_owner.calls, {}))
            if (call.ends_with("MouseCapture")) captures.push_back(call);
        return captures;
    }

    CZWebBrowserStub m_page;
    CZViewer3DOwnerStub m_owner;
    ViewerScene m_scene{float(kHeight)};
    CZInputHandler& m_handler;
    CZViewer3D m_viewer;
    CZShape* m_quad;
    CZBehavior* m_behavior = nullptr;
};

using Calls = std::vector<std::string>;

}  // namespace

TEST_F(InputHandler, TurnsMessagesIntoEvents) {
    CZInputEvent event;
    const auto translate = [&](UINT message, WPARAM wParam, LPARAM lParam) {
        return m_handler.TranslateMessage(message, wParam, lParam, &event);
    };
    // The pointer is dragged out of the view, to the left.
    EXPECT_TRUE(translate(WM_MOUSEMOVE, MK_LBUTTON | MK_SHIFT, MAKELPARAM(-5, 7)));
    EXPECT_EQ(event.kind, kZInputMove);
    // MAKELPARAM keeps 16 bits of each coordinate, so -5 is stored as 0xFFFB. It has to be read as
    // a signed number, or the pointer would jump to 65531.
    EXPECT_EQ(event.x, -5.0f);
    EXPECT_EQ(event.modifiers, kZModifierShift);
    const CZMouseState& mouse = *m_scene.framework->GetMouseState();
    // No button message was sent, so the state of the buttons has to come from the flags of the
    // move.
    EXPECT_TRUE(mouse.leftDown && !mouse.rightDown && !mouse.middleDown);
    EXPECT_TRUE(translate(WM_RBUTTONDBLCLK, MK_RBUTTON, MAKELPARAM(3, 4)));
    EXPECT_TRUE(event.IsRightButtonDown() && event.doubleClick && mouse.rightDown);
    EXPECT_TRUE(translate(WM_RBUTTONUP, 0, MAKELPARAM(3, 4)));
    EXPECT_FALSE(event.IsButtonDown() || mouse.rightDown);
    // The turn of the wheel is the signed high word of wParam: -120 becomes 0xFF88 there, which is
    // one notch backwards. The low word holds the key flags.
    EXPECT_TRUE(translate(WM_MOUSEWHEEL, WPARAM(DWORD(-WHEEL_DELTA)) << 16 | MK_CONTROL, MAKELPARAM(3, 4)));
    EXPECT_NEAR(event.wheelNotches, -1, 1e-6f);
    EXPECT_EQ(event.modifiers, kZModifierControl);
    EXPECT_TRUE(translate(WM_KEYDOWN, 'A', kZKeyWasDown));
    EXPECT_EQ(event.modifiers, kZModifierRepeat);
    EXPECT_FALSE(translate(WM_PAINT, 0, 0));
    m_scene.framework->GetViewerSet()->SetActiveViewer(nullptr);
    EXPECT_FALSE(translate(WM_KEYDOWN, 'A', 0));
}

TEST_F(InputHandler, ClicksReachTheObjectUnderThePointer) {
    RecordingAction* action = Watch(m_quad, kZOnLeftClick);

    // The scene doesn't handle a press beside the object, so it doesn't capture the pointer.
    EXPECT_FALSE(Send(WM_LBUTTONDOWN, MK_LBUTTON, 2, 2));
    Send(WM_LBUTTONUP, 0, 2, 2);
    EXPECT_EQ(TakeCaptures(), Calls{"ReleaseMouseCapture"});
    EXPECT_EQ(action->TakeLog(), "");

    EXPECT_TRUE(Send(WM_LBUTTONDOWN, MK_LBUTTON, 32, 24));
    EXPECT_EQ(TakeCaptures(), Calls{"SetMouseCapture"});
    // The pointer stays captured while another button is clicked.
    EXPECT_FALSE(Send(WM_RBUTTONDOWN, MK_LBUTTON | MK_RBUTTON, 2, 2));
    // MK_LBUTTON is still set in wParam, so one button remains down and the capture must not end
    // yet.
    Send(WM_RBUTTONUP, MK_LBUTTON, 2, 2);
    EXPECT_EQ(TakeCaptures(), Calls{});
    EXPECT_TRUE(Send(WM_LBUTTONUP, 0, 2, 2));
    EXPECT_EQ(TakeCaptures(), Calls{"ReleaseMouseCapture"});
    EXPECT_EQ(action->TakeLog(), "sx");
    // Three presses were sent, and each asks the page for the focus, even the two that the scene
    // didn't handle. Releases don't.
    EXPECT_EQ(m_page.calls, (Calls{"TakeFocus", "TakeFocus", "TakeFocus"}));
}

// A click calls the page, which deletes the clicked object with its group, its sensor and its action.
TEST_F(InputHandler, AClickCanDeleteWhatWasClicked) {
    CZFramework* framework = m_scene.framework;
    auto* group = m_scene.framework.Add<CZCompositeObject>();
    m_scene.world->AddChild(group);
    group->AddChild(m_quad);
    RecordingAction* other = Watch(m_quad, kZOnLeftClick);
    auto* call = m_scene.framework.Add<CZHyperlinkAction>();
    call->SetParamString(kZParamHyperlinkText, 0, "Remove()");
    call->SetParamBool(kZParamHyperlinkFunction, true);
    m_behavior->AddAction(call);
    CZSensor* sensor = m_quad->GetSensors()[0];
    ASSERT_TRUE(sensor->AddTrigger(call, kZOnLeftClick));

    // These addresses yield null once their entity is deleted, whereas the plain pointers would
    // dangle.
    const CZEntityAddr quad(m_quad), parent(group), watcher(sensor), caller(call);
    m_page.onCall = [&](const std::string& script) {
        if (script != "RunScript(Remove())") return;
        // The action is deleted while it is still running, and the sensor while it is passing on
        // the click. Nothing may use them after the script call returns.
        framework->DeleteAction(call);
        framework->DeleteSensor(sensor);
        framework->DeleteObject(group, true);
    };
    Send(WM_LBUTTONDOWN, MK_LBUTTON, 32, 24);
    EXPECT_FALSE(quad.GetEntity() || parent.GetEntity() || watcher.GetEntity() || caller.GetEntity());
    Send(WM_LBUTTONUP, 0, 32, 24);
    // The press started this action, but the sensor that would have stopped it is gone at the
    // release, so there is no "x".
    EXPECT_EQ(other->TakeLog(), "s");
}

TEST_F(InputHandler, MakesUpForLostReleases) {
    RecordingAction* action = Watch(m_quad, kZOnLeftClick);
    Send(WM_LBUTTONDOWN, MK_LBUTTON, 32, 24);
    TakeCaptures();
    // A second press of a button that counts as down means that its release was lost. The handler
    // makes up for it first, so the action stops and starts again, and the capture is renewed.
    Send(WM_LBUTTONDOWN, MK_LBUTTON, 32, 24);
    EXPECT_EQ(action->TakeLog(), "sxs");
    EXPECT_EQ(TakeCaptures(), (Calls{"ReleaseMouseCapture", "SetMouseCapture"}));

    // After a release outside of the window, the next move shows that the button is up, and the frame loop
    // sends the missing release.
    m_handler.ReleaseLostButtons();
    EXPECT_EQ(action->TakeLog(), "");
    Send(WM_MOUSEMOVE, 0, 30, 24);
    m_handler.ReleaseLostButtons();
    EXPECT_EQ(action->TakeLog(), "x");
}

// Keys can be released in another window, or while a download stops the input.
TEST_F(InputHandler, MakesUpForLostReleasesOfKeys) {
    CZFramework* framework = m_scene.framework;
    auto* held = m_scene.framework.Add<RecordingAction>();
    framework->AddBehaviorToCurrentWorld(m_behavior = framework->CreateBehavior());
    auto* keys = static_cast<CZKeyboardSensor*>(framework->CreateSensor(kZClassKeyboardSensor));
    keys->SetKeySet(kZKeySetLetters);
    m_behavior->AddSensor(keys);
    m_behavior->AddAction(held);
    framework->AddSensorToCurrentWorld(keys);
    keys->AddTrigger(held, 0);

    // The first round loses a WM_KEYUP that arrives during a download. The second gets no
    // WM_KEYUP, just the loss of the focus.
    for (const bool inDownload : {true, false}) {
        SCOPED_TRACE(inDownload);
        EXPECT_TRUE(Send(WM_KEYDOWN, 'A', 0, 0));
        m_handler.ReleaseLostKeys();
        EXPECT_EQ(held->TakeLog(), "s");
        const auto loseRelease = [&] {
            m_page.downloading = inDownload;
            Send(inDownload ? WM_KEYUP : WM_KILLFOCUS, 'A', 0, 0);
            m_page.downloading = false;
        };
        loseRelease();
        m_handler.ReleaseLostKeys();
        EXPECT_EQ(held->TakeLog(), "x");

        // If the key is pressed again before the frame loop looks, it stays held.
        Send(WM_KEYDOWN, 'A', 0, 0);
        loseRelease();
        Send(WM_KEYDOWN, 'A', 0, 0);
        m_handler.ReleaseLostKeys();
        // The log shows the first press, the stop for its lost release and the second press.
        // Another "x" would mean that a held key had been released.
        EXPECT_EQ(held->TakeLog(), "sxs");
        Send(WM_KEYUP, 'A', 0, 0);
        EXPECT_EQ(held->TakeLog(), "x");
    }
}

// A drag ends at the pointer's last position, even if there was no tick in between.
TEST_F(InputHandler, EndsDragsWhereTheButtonComesUp) {
    auto* drag = m_scene.framework.Add<CZManipObjectAction>();
    drag->Init(m_quad, kZParamKSPosition);
    Bind(m_quad, kZOnLeftClick, drag);
    for (const auto& [event, kind] : {std::pair(kZOnMiddleClick, kZDragPan), {kZOnRightClick, kZDragZoom}}) {
        auto* turn = m_scene.framework.Add<CZManipCameraAction>();
        turn->SetUp(kind);
        turn->SetParamBool(kZParamManipCameraController, true);
        // These actions are bound to the world and not to the quad, so that a press at (2, 2) can
        // start them.
        Bind(m_scene.world, event, turn);
    }
    const CZFullKS* quad = m_quad->GetKS();
    Send(WM_LBUTTONDOWN, MK_LBUTTON, 32, 24);
    Send(WM_MOUSEMOVE, MK_LBUTTON, 34, 24);
    // No tick follows the move, so the drag has to catch up before the key is delivered: 34 - 32 =
    // 2 units.
    Send(WM_KEYDOWN, 'A', 0, 0);
    EXPECT_TRUE(Near(quad->GetPosition(), {2, 0, 0}, 1e-3f)) << "where the key finds it";
    // The pointer is 37 - 32 = 5 pixels to the right of where it took hold and 24 - 20 = 4 above
    // it. Pixels count downwards, but the world's y upwards, so y grows.
    Send(WM_LBUTTONUP, 0, 37, 20);
    EXPECT_TRUE(Near(quad->GetPosition(), {5, 4, 0}, 1e-3f));

    // When a release was lost, the next press doesn't move the object any more.
    Send(WM_LBUTTONDOWN, MK_LBUTTON, 37, 20);
    // The quad now covers x from 27 to 47 and y from 10 to 30, so both presses hit it. The second
    // one ends the first drag without following the jump from (37, 20) to (32, 24).
    Send(WM_LBUTTONDOWN, MK_LBUTTON, 32, 24);
    EXPECT_TRUE(Near(quad->GetPosition(), {5, 4, 0}, 1e-3f));

    // The view can be moved, too, even while an object is dragged.
    Send(WM_MBUTTONDOWN, MK_LBUTTON | MK_MBUTTON, 2, 2);
    Send(WM_MBUTTONUP, MK_LBUTTON, 5, 2);
    EXPECT_TRUE(Near(m_scene.camera->GetKS()->GetPosition(), {-3, 0, 100}, 1e-3f));
    Send(WM_RBUTTONDOWN, MK_LBUTTON | MK_RBUTTON, 2, 2);
    // Pulling down by 14 - 2 = 12 pixels takes 12 units off the height of the view, from 48 to 36.
    Send(WM_RBUTTONUP, MK_LBUTTON, 2, 14);
    EXPECT_NEAR(m_scene.camera->GetViewHeight(), kHeight - 12, 1e-3f);
}

TEST_F(InputHandler, RestsWhileASceneArrives) {
    RecordingAction* action = Watch(m_quad, kZOnLeftClick);
    m_page.downloading = true;
    EXPECT_FALSE(Send(WM_LBUTTONDOWN, MK_LBUTTON, 32, 24));
    // The two reasons to refuse input are tested one at a time, so the download ends before the
    // dispatcher is suspended.
    m_page.downloading = false;
    m_scene.framework->GetEventDispatcher()->Suspend();
    EXPECT_FALSE(Send(WM_LBUTTONDOWN, MK_LBUTTON, 32, 24));
    EXPECT_EQ(action->TakeLog(), "");
}

TEST_F(InputHandler, FollowsThePointerOverTheScene) {
    RecordingAction* action = Watch(m_quad, kZOnMouseOver, kZCursorHand);
    const CZMouseState& mouse = *m_scene.framework->GetMouseState();
    // RefreshHover works with the position that the move has left behind, so both calls are needed
    // before the log is read.
    const auto hoverAt = [&](int x, int y) {
        Send(WM_MOUSEMOVE, 0, x, y);
        m_handler.RefreshHover();
        return action->TakeLog();
    };
    EXPECT_EQ(hoverAt(32, 24), "s");
    EXPECT_EQ(m_handler.GetHoveredEntity(), m_quad);
    EXPECT_EQ(mouse.GetCursorKind(), kZCursorHand);
    EXPECT_TRUE(Send(WM_SETCURSOR, 0, 0, 0));  // the scene shows its own cursor there
    EXPECT_EQ(hoverAt(34, 24), "");
    EXPECT_EQ(hoverAt(2, 2), "x");
    EXPECT_EQ(mouse.GetCursorKind(), kZCursorArrow);

    // Leaving the view and switching the camera both end the hover.
    hoverAt(32, 24);
    m_owner.mouseInside = false;
    EXPECT_EQ(hoverAt(-1, 24), "x");
    EXPECT_EQ(mouse.GetCursorKind(), kZCursorArrow);
    m_owner.mouseInside = true;
    EXPECT_EQ(hoverAt(32, 24), "s");
    // The camera is switched to itself, which is enough to end the hover. The next refresh finds
    // the quad at the same place again, hence an "s" after the "x".
    m_scene.framework->SwitchCamera(m_scene.framework->GetActiveCamera());
    EXPECT_EQ(hoverAt(32, 24), "xs");

    // Delete the object under the pointer.
    m_scene.framework->DeleteEntity(m_quad);
    EXPECT_EQ(m_handler.GetHoveredEntity(), nullptr);
    m_handler.RefreshHover();
}

// Another viewer may be on the same page.
TEST_F(InputHandler, ShowsItsCursorOnlyWhereThePointerIsItsOwn) {
    Watch(m_quad, kZOnMouseOver, kZCursorHand);
    Watch(m_quad, kZOnLeftClick);
    // Three ticks give the frame loop time to look for the pointer. The result is the system's
    // cursor, not the kind stored in the mouse state.
    const auto getCursorAfter = [&](bool isInside) {
        m_owner.mouseInside = isInside;
        for (int i = 0; i < 3; ++i) m_scene.framework.Tick(0.2f);
        return GetCursorNumber(GetCursor());
    };
    m_owner.cursorX = 32;
    m_owner.cursorY = 24;
    EXPECT_EQ(getCursorAfter(true), IDC_HAND);
    SetCursor(LoadImage(nullptr, IDC_CROSS, IMAGE_CURSOR, 0, 0, LR_SHARED));
    EXPECT_EQ(getCursorAfter(false), IDC_CROSS);
    EXPECT_EQ(getCursorAfter(true), IDC_HAND);

    // While a button is held that was pressed in this view, the cursor also applies outside.
    ASSERT_TRUE(Send(WM_LBUTTONDOWN, MK_LBUTTON, 32, 24));
    m_scene.framework->GetMouseState()->SetCursorKind(kZCursorMove);
    EXPECT_EQ(getCursorAfter(false), IDC_SIZEALL);
}

TEST_F(InputHandler, DeliversWhatTheSceneReports) {
    // Each handler logs its digit and calls a function of the test.
    struct Handler : IZUniverseEventHandler {
        Handler(char digit, std::string* log) : digit(digit), log(log) {}
        void OnUniverseEvent(CZEntity* entity) override {
            *log += digit;
            if (!entity) *log += '-';
            act(entity);
        }
        char digit;
        std::string* log;
        std::function<void(CZEntity*)> act = [](CZEntity*) {};
    };
    std::string log;
    Handler first('1', &log), second('2', &log);
    // The first handler is added twice but logs the event once. The second delivery finds the
    // queue empty.
    for (Handler* handler : {&first, &second, &first}) m_handler.AddUniverseEventHandler(handler);
    auto* object = new CZNullObject;
    m_handler.AddUniverseEventInfo(object);
    m_handler.DeliverUniverseEvents();
    m_handler.DeliverUniverseEvents();
    EXPECT_EQ(log, "21");

    // After a handler has deleted the entity, no other one is notified of it. Events that were queued
    // meanwhile are delivered.
    log.clear();
    m_handler.AddUniverseEventInfo(object);
    // For the object, handler 2 logs its digit, queues the quad and deletes the object, so handler
    // 1 is skipped. The quad then reaches both: "2" and "21" make "221".
    second.act = [&](CZEntity* entity) {
        if (entity == object) {
            m_handler.AddUniverseEventInfo(m_quad);
            delete object;
        }
    };
    m_handler.DeliverUniverseEvents();
    EXPECT_EQ(log, "221");

    // When a handler unregisters itself, the others are notified again.
    log.clear();
    // The handler removes itself in the middle of the round, so handler 1 gets the null entity
    // twice. The queued quad is dropped, and the later delivery adds nothing.
    second.act = [&](CZEntity*) { m_handler.RemoveUniverseEventHandler(&second); };
    m_handler.AddUniverseEventInfo(m_quad);
    m_handler.ClearUniverseEvents();
    EXPECT_EQ(log, "1-2-1-");
    m_handler.DeliverUniverseEvents();
    EXPECT_EQ(log, "1-2-1-");
    // The handlers are locals of this test, but the input handler lives until the fixture ends, so
    // none may stay registered. The second one has already removed itself.
    m_handler.RemoveUniverseEventHandler(&first);
}

TEST_F(InputHandler, HandsTheInputToItsHostInTimelineMode) {
    CZFramework* framework = m_scene.framework;
    // Without a host the switch has no effect, and the scene keeps the input.
    framework->EnterTimelineMode();  // there is no host yet
    EXPECT_TRUE(framework->IsInteractive());
    InputHostStub host;
    m_handler.Init(framework, &host);
    RecordingAction* action = Watch(m_quad, kZOnLeftClick);
    framework->EnterTimelineMode();
    EXPECT_TRUE(framework->IsTimelineMode());
    EXPECT_FALSE(framework->IsInteractive());
    EXPECT_TRUE(Send(WM_LBUTTONDOWN, MK_LBUTTON, 32, 24));
    Send(WM_MOUSEMOVE, 0, 32, 24);
    EXPECT_TRUE(Send(WM_MOUSEWHEEL, 0, 32, 24));
    Send(WM_LBUTTONUP, 0, 32, 24);
    // Press and release both arrive as OnButton. The quad lies under the pointer, but its action
    // logs nothing, since the host takes the input in place of the scene.
    EXPECT_EQ(host.log, "button move wheel button ");
    EXPECT_EQ(action->TakeLog(), "");
    framework->EnterInteractiveMode();
    EXPECT_FALSE(framework->IsTimelineMode());
    EXPECT_TRUE(Send(WM_LBUTTONDOWN, MK_LBUTTON, 32, 24));
    EXPECT_EQ(action->TakeLog(), "s");
}

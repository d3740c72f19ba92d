// Actions that affect more than the objects of a scene: the page, downloads, the clock, and the entities of
// the scene themselves.
#include "behavior/page_actions.h"

#include "behavior_fixture.h"
#include "scene/composite_object.h"
#include "scene/null_object.h"
#include "scene/world.h"
#include "support/records.h"
#include "support/test_framework.h"

namespace {

class PageActions : public testing::Test {
protected:
    // The object hangs in the current world, so deletions in these tests act on a real scene tree.
    PageActions() {
        world = framework->CreateWorld();
        object = framework.Add<CZNullObject>();
        world->AddChild(object);
    }
    // Empties the log while returning it, so a check sees just the calls made since the previous
    // one.
    std::vector<std::string> TakeCalls() { return std::exchange(framework.page.calls, {}); }

    TestFramework framework;
    CZWorld* world;
    CZNullObject* object;
};

using Calls = std::vector<std::string>;

}  // namespace

TEST_F(PageActions, OpenAddressesAndCallFunctions) {
    auto* action = framework.Add<CZHyperlinkAction>();
    const struct {
        const char* text;
        bool isFunction;
        Calls calls;
    } cases[] = {
        {"", true, {}},
        {"", false, {}},
        {"Show(1)", true, {"RunScript(Show(1))"}},
        {"OnItemLoaded()", true, {}},
        {"http://host/a", false, {"OpenURL(http://host/a)"}},
        {"javascript:alert(1)", false, {}},
    };
    // One action serves the whole table, so both parameters are set again in each round. An empty
    // text makes no call in either mode.
    for (const auto& test : cases) {
        action->SetParamString(kZParamHyperlinkText, 0, test.text);
        action->SetParamBool(kZParamHyperlinkFunction, test.isFunction);
        action->Start(0);
        EXPECT_EQ(TakeCalls(), test.calls) << test.text;
    }

    // The page can delete the action that calls it.
    action->SetParamString(kZParamHyperlinkText, 0, "Gone()");
    action->SetParamBool(kZParamHyperlinkFunction, true);
    // The deletion runs while Start is still on the stack, so Start can't touch the action once
    // the page call returns.
    framework.page.onCall = [&](const std::string&) { framework->DeleteAction(action); };
    action->Start(0);
    EXPECT_EQ(world->GetActions().GetCount(), 0);
}

TEST_F(PageActions, GiveATooltipWhileTheyRun) {
    auto* action = framework.Add<CZTooltipTextAction>();
    action->SetUp(object);
    action->Start(0);
    // The getter may give null or an empty string for no tooltip. Both are accepted, as
    // EXPECT_STREQ treats them as different.
    EXPECT_STREQ(object->GetTooltip() ? object->GetTooltip() : "", "");
    action->SetParamString(kZParamTooltipText, 0, "A ball");
    action->SetParamColor(kZParamTooltipTextColor, 0, {1, 0, 0, 1});
    action->Start(0);
    EXPECT_STREQ(object->GetTooltip(), "A ball");
    EXPECT_EQ(object->GetTooltipTextColor().r, 1);
    // No background colour was set, so this is the default.
    EXPECT_EQ(object->GetTooltipBackgroundColor().b, 0.8824f);
    action->Stop();
    EXPECT_STREQ(object->GetTooltip() ? object->GetTooltip() : "", "");
}

TEST_F(PageActions, MoveAndRunTheClock) {
    CZClock* clock = framework->GetClock();
    auto* jump = framework.Add<CZGotoTimeAction>();
    // There is no clock to move before SetUp, and the call has to do nothing.
    jump->Start(0);
    jump->SetUp(clock);
    jump->SetParamFloat(kZParamGotoTime, 0, 4.26f);
    // The target 4.26 is rounded to 4.3. From 2 the clock jumps there; from 5, which is already
    // later, it stays at 5.
    for (const auto& [from, to] : {std::pair{2.0f, 4.3f}, {5.0f, 5.0f}}) {
        clock->SetTime(from);
        jump->Start(0);
        EXPECT_EQ(clock->GetTime(), to);
    }
    auto* control = framework.Add<CZControlTimeAction>();
    control->Start(0);
    EXPECT_TRUE(clock->IsRunning());
    control->Stop();
    EXPECT_FALSE(clock->IsRunning());
}

TEST_F(PageActions, DownloadOneStreamAtATime) {
    auto* action = framework.Add<CZDownloadZWSAction>();
    const auto getState = [&] { return action->GetParamLong(kZParamDownloadState, 0); };
    action->Start(0);
    EXPECT_EQ(getState(), CZDownloadZWSAction::kZDownloadIdle);
    // This address is refused within Start, before a tick. The log checked further down shows that
    // no download was requested for it.
    action->SetParamString(kZParamDownloadURL, 0, "no scene.txt");
    action->Start(0);
    EXPECT_EQ(getState(), CZDownloadZWSAction::kZDownloadFailed);

    action->SetParamString(kZParamDownloadURL, 0, "a.tks");
    action->SetParamLong(kZParamDownloadMode, 0, kZReaderModeMerge);
    // Attach mode and numbers outside the accepted range leave the earlier value, merge, in place.
    for (const int refused : {int(kZReaderModeAttach), -1, 6})
        action->SetParamLong(kZParamDownloadMode, 0, refused);
    EXPECT_EQ(action->GetParamLong(kZParamDownloadMode, 0), kZReaderModeMerge);
    action->Start(0);
    // The second start comes while the first download is pending, and a single StartDownload is
    // logged for both.
    action->Start(0);
    framework.Tick(0.1f);
    EXPECT_EQ(TakeCalls(), Calls{"StartDownload"});
    EXPECT_EQ(getState(), CZDownloadZWSAction::kZDownloadRunning);
    action->OnStatus(kZRequestFailed);
    EXPECT_EQ(getState(), CZDownloadZWSAction::kZDownloadFailed);

    // An action can be deleted during its download: it isn't notified any more.
    action->SetParamString(kZParamDownloadURL, 0, "b.tks");
    action->Start(0);
    framework->DeleteAction(action);
    // The start now reports a failure, at a time when the action that would receive it is gone.
    framework.page.startStatus = kZFailed;
    framework.Tick(0.1f);

    // If the stream replaces an object, the action is deleted with that object.
    action = framework.Add<CZDownloadZWSAction>();
    // Reading succeeds but leaves the action invalid, because it has no object until OnAttached
    // gives it one.
    EXPECT_EQ(ReadDataOf(action, BytesFromHex("00 612e746b7300 04 00"), kZWriterVersion), kZDone);
    EXPECT_FALSE(action->IsValid());
    action->OnAttached(object);
    EXPECT_TRUE(action->IsValid());
    const CZEntityAddr gone(action);
    // This only queues the object. The tick deletes it, and the action attached to it goes too.
    framework->DeleteEntityLater(object);
    framework.Tick(0.1f);
    EXPECT_FALSE(gone.GetEntity());
}

TEST_F(PageActions, DeleteThingsInTheNextTick) {
    auto* action = framework.Add<CZDeleteAction>();
    action->SetUp(object);
    const CZEntityAddr target(object), gone(action);
    action->Start(0);
    // Start leaves the target alive, so code that is still using it in this tick can finish. The
    // tick then removes both the target and the action.
    EXPECT_TRUE(target.GetEntity());
    framework.Tick(0.1f);
    EXPECT_FALSE(target.GetEntity() || gone.GetEntity());

    // The world of a scene can't be deleted.
    action = framework.Add<CZDeleteAction>();
    // Start accepts the world as a target, but the world must still be current after the tick that
    // would delete it.
    action->SetUp(world);
    action->Start(0);
    framework.Tick(0.1f);
    EXPECT_EQ(framework->GetCurrentWorld(), world);
}

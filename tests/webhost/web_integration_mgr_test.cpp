/*
 * Sends commands to the integration manager as a page would and compares the statuses and texts
 * that come back. PageCommands passes on single values and batches, while the framework's page
 * records the scripts that the manager wants to run. The manager keeps state between calls, namely
 * the last status, whether errors are reported and whether an image server is in charge. For that
 * reason the order of the calls within a test matters, and each test starts with a new framework.
 */
#include "webhost/web_integration_mgr.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "entity/clock.h"
#include "support/page_commands.h"
#include "support/test_framework.h"

using testing::ElementsAre;

namespace {

// Get and Run return the status followed by the value, as in "7 0", or the status alone if there
// is no value. The framework has to be declared first, because the other two members are made from
// it.
class WebIntegrationMgr : public testing::Test {
protected:
    int Set(const char* name, const char* value) { return page.Set(name, value); }
    std::string Get(const char* name) { return page.Get(name); }
    std::string Run(const char* batch) { return page.Run(batch); }

    TestFramework framework;
    CZWebIntegrationMgr* manager = CZWebIntegrationMgr::Get(framework);
    PageCommands page{framework};
};

}  // namespace

TEST_F(WebIntegrationMgr, AnswersQueries) {
    // Names are case-sensitive, so "ZversionInfo" is as unknown as the empty name and gives
    // -12345. A known name can still fail to deliver a value, which reads as -1.
    const struct {
        const char* name;
        const char* answer;
    } cases[] = {
        {"ZVersionInfo", "7 6.1.0.32"},
        {"ZBuildDate", "7 Apr 15 2015, 07:31:40"},
        {"ZHardwareAccel", "-1"},
        {"ZPerformanceStats", "7 none"},
        {"ZImageQuality", "7 Medium"},
        {"ZLastGeneratedImage_JPEG", "-1"},
        {"ZIsDownloadInProgress", "7 No"},
        {"ZGetDownloadRequests", "7 [StartedRequests][NonStartedRequests]"},
        {"ZGetCurRenderBox", "7 0.01 0.00 0.00 -0.01 0.00 0.00"},
        {"ZWPG.length", "7 0"},
        {"ZversionInfo", "-12345"},
        {"", "-12345"},
    };
    for (const auto& test : cases) EXPECT_EQ(Get(test.name), test.answer) << test.name;
}

TEST_F(WebIntegrationMgr, KeepsTheLastErrorAndReportsItWhenAsked) {
    EXPECT_EQ(Set("Nobody", "1"), kZUnknownParam);
    // The first number is the status of this query and the second one the status it reports. The
    // query itself succeeds and thereby becomes the last status, so asking again gives 7.
    EXPECT_EQ(Get("ZLastError"), "7 -12345");
    EXPECT_EQ(Get("ZLastError"), "7 7");

    // With error reporting off, all other statuses read as 0.
    EXPECT_EQ(Set("ZFunction", "StopErrorReport"), kZDone);
    EXPECT_EQ(Set("ZFunctionTermImageServerMode", ""), 0);
    // The page was told 0, but the real status, 5555 for kZNothingToDo, has been kept.
    EXPECT_EQ(Get("ZLastError"), "7 5555");
    EXPECT_EQ(Set("ZFunction", "ForceImmediateUpdate"), kZDone);
    // Reporting must be on again for the next line, or its status would read as 0.
    EXPECT_EQ(Set("ZFunction", "StartErrorReport"), kZDone);
    EXPECT_EQ(Set("ZFunction", "Sing"), kZUnknownCommand);
}

TEST_F(WebIntegrationMgr, RunsBatches) {
    // The number in front is 7 if all commands succeed and -81 if one doesn't. A failure doesn't
    // stop the batch: in the fifth case the length is still read after "Nobody" was refused. Text
    // that isn't an array counts as a batch without commands.
    const struct {
        const char* batch;
        const char* answer;
    } cases[] = {
        {"[]", "7 []"},
        {"{\"cmd\":1}", "7 []"},
        {"nonsense", "7 []"},
        {R"([{"cmd":"GetWebParamValue","name":"ZVersionInfo"},{"cmd":"SetWebParamValue","name":"ZFunction","value":"ForceImmediateUpdate"}])",
         R"(7 [{"value":"6.1.0.32","rc":7},{"rc":7}])"},
        {R"([{"cmd":"SetWebParamValue","name":"Nobody","value":2.5},{"cmd":"GetWebParamValue","name":"ZWPG.length"}])",
         R"(-81 [{"rc":-12345},{"value":"0","rc":7}])"},
        {R"([{"cmd":"SetWebParamValue","name":"ZFunction","value":null}])", R"(-81 [{"rc":-81}])"},
        {R"([{"cmd":"Sing"},7,{},{"cmd":"GetWebParamValue"}])",
         R"(-81 [{"rc":-81},{"rc":-81},{"rc":-81},{"rc":-81}])"},
    };
    for (const auto& test : cases) EXPECT_EQ(Run(test.batch), test.answer) << test.batch;

    // A batch contains the real statuses, even with error reporting off.
    Set("ZFunction", "StopErrorReport");
    EXPECT_EQ(Run(R"([{"cmd":"SetWebParamValue","name":"ZFunctionTermImageServerMode","value":true}])"),
              R"(0 [{"rc":5555}])");
    // The status of the batch as a whole was -81, because its command gave 5555 and not 7. Only
    // the answer to the page was turned into 0.
    EXPECT_EQ(Get("ZLastError"), "7 -81");
}

// One million must not arrive as 1, because it was written with an exponent.
TEST_F(WebIntegrationMgr, HandsNumbersOnAsTheyAre) {
    framework->CreateWorld();
    // The clock's end lies far beyond the step of one million, so it can't cut the step short.
    framework->GetClock()->SetEnd(1e9f);
    framework->GetClock()->Run();
    Run(R"([{"cmd":"SetWebParamValue","name":"ZFunctionForceFullUpdateAndRedrawWithDeltaRealTime","value":1000000}])");
    // A float holds one million exactly, so comparing for equality is fine.
    EXPECT_EQ(framework->GetClock()->GetTime(), 1e6f);
}

TEST_F(WebIntegrationMgr, LetsOnlyCallsOfThePagesFunctionsThrough) {
    // A single call passes, with blanks around it and a semicolon at its end. The semicolon within
    // the quotes doesn't count as the start of a second statement.
    for (const char* script : {"Go(1)", " _go('a;b') ; "}) {
        framework.page.calls.clear();
        EXPECT_EQ(manager->RunScript(script), kZDone) << script;
        EXPECT_THAT(framework.page.calls, ElementsAre("RunScript(" + std::string(script) + ")"));
    }

    const std::string alert = "RunScript(alert(\"Execution of this script was blocked by VrelPlayer:\\n";
    // The script has 7 + 53 = 60 characters, and the message shows the first 50 of them, 7 + 43,
    // followed by dots.
    const std::string longScript = "go('\\')" + std::string(53, 'x');
    const std::pair<std::string, std::string> refused[] = {
        {"go(1)", "go(1)"},
        {"Go(1);more()", "Go(1);more()"},
        {"Go", "Go"},
        {"a\n\"", "a  "},
        {longScript, "go(   )" + std::string(43, 'x') + "..."}};
    // A refused script isn't run, but a message that quotes it is. Quotes, backslashes and line
    // breaks become blanks there, since they would end or alter the string literal around them.
    for (const auto& [script, shown] : refused) {
        framework.page.calls.clear();
        EXPECT_EQ(manager->RunScript(script.c_str()), kZFailed) << script;
        EXPECT_THAT(framework.page.calls, ElementsAre(alert + shown + "\"))"));
    }

    framework.page.calls.clear();
    // Without any text there is nothing to show, so these fail without a message.
    EXPECT_EQ(manager->RunScript(""), kZFailed);
    EXPECT_EQ(manager->RunScript(nullptr), kZFailed);
    EXPECT_TRUE(framework.page.calls.empty());
}

TEST_F(WebIntegrationMgr, LeavesTheFramesToAnImageServer) {
    EXPECT_EQ(Set("ZFunctionInitImageServerMode", ""), kZDone);
    EXPECT_EQ(Set("ZFunctionInitImageServerMode", ""), kZNothingToDo);
    EXPECT_TRUE(manager->GetPictures().isServerMode);
    framework->CreateWorld();
    framework->GetClock()->Run();
    // The clock is running, but in server mode the passing of time alone must not advance it.
    framework.Wait(1);
    EXPECT_EQ(framework->GetClock()->GetTime(), 0);
    // Only this command moves the clock, by exactly the given amount: from 0 to 5.
    Set("ZFunctionForceFullUpdateAndRedrawWithDeltaRealTime", "5");
    EXPECT_EQ(framework->GetClock()->GetTime(), 5);
    EXPECT_EQ(Set("ZFunctionTermImageServerMode", ""), kZDone);
    EXPECT_EQ(Set("ZFunctionTermImageServerMode", ""), kZNothingToDo);
}

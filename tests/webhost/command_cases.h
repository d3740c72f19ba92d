// Commands of the page with what they answer, run one after the other in batches of one.
#pragma once

#include "core/aligned_block.h"
#include "framework/framework.h"
#include "webhost/web_integration_mgr.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

struct CommandCase {
    const char* name;
    const char* value;  // null for a query
    int status;
    const char* answer = "";
};

// A batch tells the status itself, whether errors are reported or not.
inline void ExpectAnswers(CZFramework* framework, bool reportErrors, const std::vector<CommandCase>& cases) {
    CZWebIntegrationMgr* manager = framework->GetWebIntegrationMgr();
    manager->SetErrorReporting(reportErrors);
    for (const CommandCase& test : cases) {
        const std::string name = R"("name":")" + std::string(test.name) + '"';
        const std::string batch =
            test.value ? R"([{"cmd":"SetWebParamValue",)" + name + R"(,"value":")" + test.value + "\"}]"
                       : R"([{"cmd":"GetWebParamValue",)" + name + "}]";
        std::string expected = "[{";
        if (!test.value && test.status == kZDone)
            expected += R"("value":")" + std::string(test.answer) + "\",";
        expected += R"("rc":)" + std::to_string(test.status) + "}]";

        char* answer = nullptr;
        int length = 0;
        const bool isFailure = ZFailed(test.status) || (!reportErrors && test.status != kZDone);
        EXPECT_EQ(manager->ExecCmdBatch(batch.c_str(), &answer, &length, framework), !isFailure ? int(kZDone)
                                                                                     : reportErrors
                                                                                         ? int(kZBadArguments)
                                                                                         : 0)
            << batch;
        EXPECT_EQ(answer, expected) << batch;
        ZFree(answer);
    }
}

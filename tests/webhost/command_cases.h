// Runs a table of page commands, each in a batch of its own, and checks their answers.
#pragma once

#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "support/page_commands.h"

struct CommandCase {
    const char* name;
    const char* value;  // null for a query
    int status;
    const char* answer = "";
};

// A batch contains the real status of its command, even with error reporting off.
inline void ExpectAnswers(CZFramework* framework, bool reportErrors, const std::vector<CommandCase>& cases) {
    CZWebIntegrationMgr::Get(framework)->SetErrorReporting(reportErrors);
    for (const CommandCase& test : cases) {
        const std::string name = R"("name":")" + std::string(test.name) + '"';
        const std::string batch =
            test.value ? R"([{"cmd":"SetWebParamValue",)" + name + R"(,"value":")" + test.value + "\"}]"
                       : R"([{"cmd":"GetWebParamValue",)" + name + "}]";

        const bool isFailure = ZFailed(test.status) || (!reportErrors && test.status != kZDone);
        const int batchStatus = !isFailure ? int(kZDone) : reportErrors ? int(kZBadArguments) : 0;
        std::string expected = std::to_string(batchStatus) + " [{";
        if (!test.value && test.status == kZDone)
            expected += R"("value":")" + std::string(test.answer) + "\",";
        expected += R"("rc":)" + std::to_string(test.status) + "}]";
        EXPECT_EQ(PageCommands(framework).Run(batch.c_str()), expected) << batch;
    }
}

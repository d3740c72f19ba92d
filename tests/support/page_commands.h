// Acts as a page: sets and reads web parameters, and runs batches.
//
//     PageCommands page(framework);
//     EXPECT_EQ(page.Set("ZMO[0].Visible", "No"), kZDone);
//     EXPECT_EQ(page.Get("ZMO[0].Visible"), "7 No");
#pragma once

#include <optional>
#include <string>

#include "framework/framework.h"
#include "webhost/web_integration_mgr.h"

class PageCommands {
public:
    explicit PageCommands(CZFramework* framework)
        : m_framework(framework), m_manager(CZWebIntegrationMgr::Get(framework)) {}

    int Set(const char* name, const char* value) const {
        const CZFramework::CallScope call(m_framework);
        return m_manager->SetWebParam(name, value);
    }
    // Returns the status, followed by a blank and the answer if there is one.
    std::string Get(const char* name) const {
        return Take([&](auto* answer) { return m_manager->GetWebParam(name, answer); });
    }
    std::string Run(const char* batch) const {
        return Take([&](auto* answer) { return m_manager->ExecCmdBatch(batch, answer); });
    }

private:
    template <class Call>
    std::string Take(Call ask) const {
        const CZFramework::CallScope call(m_framework);
        std::optional<std::string> answer;
        const std::string status = std::to_string(ask(&answer));
        return answer ? status + " " + *answer : status;
    }

    CZFramework* m_framework;
    CZWebIntegrationMgr* m_manager;
};

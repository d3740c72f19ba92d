// Acts as a page: sets and reads web parameters, and runs batches.
//
//     PageCommands page(framework);
//     EXPECT_EQ(page.Set("ZMO[0].Visible", "No"), kZDone);
//     EXPECT_EQ(page.Get("ZMO[0].Visible"), "7 No");
#pragma once

#include <string>

#include "core/aligned_block.h"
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
        return Take([&](char** text, int* length) { return m_manager->GetWebParam(name, text, length); });
    }
    std::string Run(const char* batch) const {
        return Take([&](char** text, int* length) { return m_manager->ExecCmdBatch(batch, text, length); });
    }

private:
    template <class Call>
    std::string Take(Call ask) const {
        const CZFramework::CallScope call(m_framework);
        char* text = nullptr;
        int length = 0;
        const std::string status = std::to_string(ask(&text, &length));
        const std::string answer = text ? " " + std::string(text, size_t(length)) : "";
        ZFree(text);
        return status + answer;
    }

    CZFramework* m_framework;
    CZWebIntegrationMgr* m_manager;
};

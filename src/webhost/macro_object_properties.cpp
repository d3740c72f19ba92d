// What the page reads and sets of a macro object: "ZMO[3].Visible".
#include "webhost/web_integration_mgr.h"

int CZWebIntegrationMgr::SetMacroObjectParam(const char* name, const char* value, CZFramework* framework) {
    return SetLastError(kZFailed);
}

int CZWebIntegrationMgr::GetMacroObjectParam(const char* name, char** text, int* length,
                                             CZFramework* framework) {
    return SetLastError(kZFailed);
}

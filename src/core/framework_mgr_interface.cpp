/*
 * Keeps one global pointer without owning it; setting it takes no lock.
 */
#include "core/framework_mgr_interface.h"

static IZFrameworkMgr* s_frameworkMgr;

IZFrameworkMgr* ZGetFrameworkMgr() {
    return s_frameworkMgr;
}

void ZSetFrameworkMgr(IZFrameworkMgr* manager) {
    s_frameworkMgr = manager;
}

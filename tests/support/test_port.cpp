/*
 * Opens a graph port on a hidden window, choosing its pipeline through a made-up display adapter,
 * and undoes both afterwards.
 */
#include "support/test_port.h"

#include "core/status.h"
#include "platform/system_info.h"
#include "platform/window.h"

std::string GetPipelineName(const testing::TestParamInfo<EZTestPipeline>& info) {
    // The order must match EZTestPipeline, whose value is the index.
    constexpr const char* kNames[] = {"Fixed", "Glsl", "System"};
    return kNames[info.param];
}

CZTestPort::CZTestPort(EZTestPipeline pipeline, int width, int height, IZGraphPort3D* share)
    : port(std::make_unique<CZGraphPortWnded_OGL>()) {
    // The port only uses GLSL for certain makers of display adapters.
    SetDisplayAdapter(pipeline == kGlslPipeline ? "PCI\\VEN_10DE&DEV_1234" : "PCI\\VEN_8086&DEV_1234");
    window =
        CreateWindowExA(0, "STATIC", "", WS_POPUP, 0, 0, width, height, nullptr, nullptr, nullptr, nullptr);
    status = port->Init(window, width, height, pipeline != kSystemRenderer, kZAccumFewerBits, 0, 0, share,
                        share, settings);
    // The failure stays in status, and the window remains until the destructor.
    if (ZFailed(status)) port.reset();
}

CZTestPort::~CZTestPort() {
    // The port goes before the window on which it was initialised.
    port.reset();
    DestroyWindow(window);
    SetDisplayAdapter(nullptr);
}

// Real graph ports for tests, on windows and bitmaps in memory.
#pragma once

#include <gtest/gtest.h>
#include <memory>
#include <string>

#include "platform/types.h"
#include "render_gl/graph_port_contexts.h"
#include "render_gl/pixel_format.h"

enum EZTestPipeline { kFixedPipeline, kGlslPipeline, kSystemRenderer };

// For INSTANTIATE_TEST_SUITE_P.
std::string GetPipelineName(const testing::TestParamInfo<EZTestPipeline>& info);

// A window with a port that uses the given pipeline. The port is current.
class CZTestPort {
public:
    CZTestPort(EZTestPipeline pipeline, int width, int height, IZGraphPort3D* share = nullptr);
    CZTestPort(const CZTestPort&) = delete;
    ~CZTestPort();

    CZGraphPortWnded_OGL* operator->() { return port.get(); }
    IZGraphPort3D* Get() { return port.get(); }

    HWND window;
    CZGraphicsSettings settings;
    std::unique_ptr<CZGraphPortWnded_OGL> port;  // null when it can't be initialised
    int status = 0;                              // the result of Init
};

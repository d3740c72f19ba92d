// The control's properties, which are kept here until there is a framework and a viewer.
#include <algorithm>

#include "framework/framework.h"
#include "framework/framework_mgr.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "render_gl/graph_port.h"
#include "webhost/web_browser.h"

namespace {
constexpr float kLowestRate = 0.01f;
constexpr float kHighestRate = 100;
constexpr int kMostSamples = 256;
}  // namespace

void CZWebBrowser::SetTargetFrameRate(float rate) {
    // With a frame rate of 0, the new framework will be passive: it only draws on request.
    if (!m_framework) m_passive = rate == 0;
    // Written so that a NaN fails the comparison and gets the lowest rate too. 0 becomes 0.01 and
    // 500 becomes 100, so the inverse below is always finite.
    m_targetFrameRate = rate >= kLowestRate ? std::min(rate, kHighestRate) : kLowestRate;
    m_targetFrameRateSet = true;
    // A viewer exists only together with a framework, so testing m_viewer covers the use of
    // m_framework below. An unchanged period leaves the timer as it is.
    if (!m_viewer || m_viewer->GetFramePeriod() == 1 / m_targetFrameRate) return;
    m_viewer->SetFramePeriod(1 / m_targetFrameRate);
    m_framework->GetUpdateScheduler()->UpdateTimerPeriod();
}

float CZWebBrowser::GetRealFrameRate() const {
    return m_viewer ? m_framework->GetUpdateScheduler()->GetMeasuredRate() : 0;
}

CZColor CZWebBrowser::GetBackgroundColor() const {
    return m_viewer ? m_viewer->GetBackgroundColor() : m_backgroundColor;
}

void CZWebBrowser::SetBackgroundColor(const CZColor& color) {
    m_backgroundColor = color;
    m_backgroundColorSet = true;
    if (!m_viewer) return;
    m_viewer->SetBackgroundColor(color);
    InvalidateRect(nullptr, false);
}

bool CZWebBrowser::GetHardwareAccel() const {
    // Until there is a port to ask, the answer is the page's wish and not the outcome.
    const IZGraphPort3D* port = m_viewer ? m_viewer->GetPort() : nullptr;
    return port ? port->IsHardwareAccelerated() : m_hardwareAccel;
}

bool CZWebBrowser::SetHardwareAccel(bool on) {
    if (m_viewer) return false;
    m_hardwareAccel = on;
    return true;
}

bool CZWebBrowser::SetMinSamples(int samples) {
    if (m_viewer) return false;
    m_minSamples = std::clamp(samples, 0, kMostSamples);
    // The limits never cross: the one just set moves the other. From 2 and 4, a minimum of 8 gives
    // 8 and 8; a maximum of 1 then gives 1 and 1.
    m_maxSamples = std::max(m_maxSamples, m_minSamples);
    return true;
}

bool CZWebBrowser::SetMaxSamples(int samples) {
    if (m_viewer) return false;
    m_maxSamples = std::clamp(samples, 0, kMostSamples);
    m_minSamples = std::min(m_minSamples, m_maxSamples);
    return true;
}

int CZWebBrowser::GetCoreLoad() const {
    return m_framework ? m_framework->GetCoreLoad() : m_coreLoad;
}

void CZWebBrowser::SetCoreLoad(int percent) {
    // Kept even with a framework, so that CreateFramework can pass it to the next one. 0 becomes
    // 1.
    m_coreLoad = std::clamp(percent, 1, 100);
    if (m_framework) m_framework->SetCoreLoad(m_coreLoad);
}

bool CZWebBrowser::GetAllowGLSL() {
    return CZFrameworkMgr::Get()->GetGraphicsSettings().GetAllowGLSL();
}

bool CZWebBrowser::SetAllowGLSL(bool allow) {
    if (m_viewer) return false;
    // The setting belongs to the framework manager, not to this object.
    CZFrameworkMgr::Get()->GetGraphicsSettings().SetAllowGLSL(allow);
    return true;
}

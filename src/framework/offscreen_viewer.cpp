#include "framework/offscreen_viewer.h"

#include <cfloat>

#include "core/status.h"
#include "framework/viewer_set.h"

int CZOffscreenViewer::Init(bool createAxisLabels, CZFramework* framework) {
    int status = CZViewer3D::Init(createAxisLabels, framework);
    SetFramePeriod(FLT_MAX);
    return status;
}

int CZOffscreenViewer::AttachBeside(IZGraphPort3D* besidePort, HWND besideWindow, int width, int height,
                                    int minSamples, int maxSamples) {
    m_owner = nullptr;
    m_besidePort = besidePort;
    if (besidePort) {
        m_savedAntialiasMode = besidePort->GetAntialiasMode();
        if (besidePort->HasCapability(kZPortMultisampleBuffer))
            besidePort->SetAntialiasMode(kZAntialiasOffscreen);
    }
    m_port = m_viewerSet->CreateMemoryPort(besideWindow, width, height, minSamples, maxSamples);
    if (!m_port) return kZFailed;
    m_attachState = m_port->GetKind();
    SetReady();
    return kZDone;
}

void CZOffscreenViewer::Detach() {
    ClearReady();
    if (m_port) m_viewerSet->ReleasePort(m_port);
    m_port = nullptr;
    if (m_besidePort) m_besidePort->SetAntialiasMode(m_savedAntialiasMode);
    m_besidePort = nullptr;
    m_attachState = kZDetached;
}

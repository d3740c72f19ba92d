#include "framework/offscreen_viewer.h"

#include <algorithm>
#include <cfloat>
#include <cstdlib>

#include "core/status.h"
#include "framework/viewer_set.h"

namespace {

constexpr int kStripPixels = 1 << 23;  // the most that is drawn at once

// Whether there is enough memory for a picture. Running out later could end the program.
bool HasMemory(int width, int height, bool isTraced) {
    // The picture and its copy, OpenGL's buffers for one strip, and the ray tracer's for the whole picture.
    const int64_t pixels = int64_t(std::max(width, 0)) * std::max(height, 0);
    const int64_t size = pixels * (isTraced ? 80 : 6) + std::min<int64_t>(pixels, kStripPixels) * 80;
    void* volatile block = malloc(size_t(size));  // volatile, or the compiler would remove the allocation
    const bool isFound = block != nullptr;
    free(block);
    return isFound;
}

}  // namespace

int CZOffscreenViewer::Init(bool createAxisLabels, CZFramework* framework) {
    int status = CZViewer3D::Init(createAxisLabels, framework);
    SetFramePeriod(FLT_MAX);
    return status;
}

int CZOffscreenViewer::AttachBeside(IZGraphPort3D* besidePort, int width, int height) {
    if (!HasMemory(width, height, GetCamera() && IsRayTracing())) return kZFailed;
    m_owner = nullptr;
    m_besidePort = besidePort;
    if (besidePort) {
        m_savedAntialiasMode = besidePort->GetAntialiasMode();
        if (besidePort->HasCapability(kZPortMultisampleBuffer))
            besidePort->SetAntialiasMode(kZAntialiasOffscreen);
    }
    const int mostRows = std::max(kStripPixels / std::max(width, 1), 1);
    m_port = m_viewerSet->CreateMemoryPort(width, height, mostRows);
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
    ResetImageCaches();  // pictures can be large, and aren't needed again
}

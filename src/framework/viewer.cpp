/*
 * Gives viewers their default behaviour: the conditions for drawing, settings that store nothing,
 * and a meter that averages the real frame rate over a window of frames.
 */
#include "framework/viewer.h"

#include <algorithm>

#include "core/status.h"
#include "core/time_stamp.h"

CZViewer::~CZViewer() = default;

void CZViewer::Release() {
    m_clock = nullptr;
}

bool CZViewer::IsReadyToDraw() const {
    return m_ready && m_drawingEnabled && m_pauseCounter <= 0;
}

void CZViewer::ResumeDrawing() {
    // Pauses nest; stopping at 0 keeps a surplus call from cancelling a later pause.
    if (m_pauseCounter > 0) --m_pauseCounter;
}

int CZViewer::WriteSettings(CZOStream& stream) {
    return kZDone;
}

int CZViewer::ReadSettings(CZIStream& stream) {
    return kZDone;
}

void CZViewer::SetClock(CZClock* clock) {
    m_clock = clock;
    StartRateMeter();
}

void CZViewer::StartRateMeter() {
    if (m_meterRunning) return;
    m_meterRunning = true;
    m_meterFrames = 0;
    m_meterReference = ZGetTimeSeconds();
    m_measuredFrameRate = 0;
}

void CZViewer::UpdateRateMeter() {
    // Measure over about two seconds of frames.
    int window = m_framePeriod > 1e-5f ? 2 * int(1 / m_framePeriod) : 0;
    // A period of 0.2 s gives 10 frames, raised to 20, which take four seconds.
    window = std::clamp(window, 20, 1000);
    if (++m_meterFrames % window != 0 || !m_clock) return;

    double now = ZGetTimeSeconds();
    if (now <= m_meterReference) return;
    m_measuredFrameRate = float(window / (now - m_meterReference));
    m_meterReference = now;
}

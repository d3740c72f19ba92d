// The base of everything that the frame loop draws.
//
// The scheduler reads from it when a viewer is due: the frame period, the time since the last frame, and
// whether it can draw at all. It also measures the real frame rate.
#pragma once

#include "entity/identified_class.h"

class CZClock;
class CZIStream;
class CZOStream;

class CZViewer : public CZKindOf<CZIdentifiedClass, kZClassViewer> {
public:
    CZViewer() = default;
    ~CZViewer() override;
    CZViewer(const CZViewer&) = delete;
    CZViewer& operator=(const CZViewer&) = delete;

    virtual void Release();
    virtual bool IsReadyToDraw() const;
    virtual void PauseDrawing() { ++m_pauseCounter; }
    virtual void ResumeDrawing();
    int GetPauseCount() const { return m_pauseCounter; }
    virtual void BeginDraw() { m_drawingEnabled = true; }
    virtual void EndDraw() { m_drawingEnabled = false; }
    virtual int GetMaxRenderTime() const { return 0; }  // milliseconds
    virtual int WriteSettings(CZOStream& stream);
    virtual int ReadSettings(CZIStream& stream);
    // Whether the next frame would look like the last one.
    virtual bool IsUpToDate() { return false; }
    // invalidation is passed on to the viewer's owner; 1 asks it to redraw at once.
    virtual void RenderFrame(int invalidation) = 0;

    void SetClock(CZClock* clock);
    CZClock* GetClock() const { return m_clock; }
    void SetReady() { m_ready = true; }
    void ClearReady() { m_ready = false; }
    bool IsReady() const { return m_ready; }
    bool IsDrawingEnabled() const { return m_drawingEnabled; }

    // In seconds. The frame loop adds up the time since the last draw, and resets it after each frame.
    float GetFramePeriod() const { return m_framePeriod; }
    void SetFramePeriod(float seconds) { m_framePeriod = seconds; }
    float GetTimeSinceLastDraw() const { return m_timeSinceLastDraw; }
    void SetTimeSinceLastDraw(float seconds) { m_timeSinceLastDraw = seconds; }

    // The frame-rate meter: frames a second, 0 until the first measurement.
    void StartRateMeter();
    void UpdateRateMeter();
    bool IsRateMeterRunning() const { return m_meterRunning; }
    float GetMeasuredFrameRate() const { return m_measuredFrameRate; }

protected:
    CZClock* m_clock = nullptr;
    float m_timeSinceLastDraw = 3.4028235e38f;
    float m_framePeriod = 0.2f;
    bool m_ready = false;
    int m_pauseCounter = 0;
    bool m_drawingEnabled = true;
    bool m_meterRunning = false;
    int m_meterFrames = 0;
    double m_meterReference = 0.0;
    float m_measuredFrameRate = 0.0f;
};

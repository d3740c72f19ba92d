// The frame loop of one framework.
//
// A real-time timer calls it at the smallest frame period of the registered viewers. Each tick deletes queued
// entities, continues downloads, advances the clock, runs processors and events, draws the viewers that are
// due, releases OpenGL objects and updates playing media.
#pragma once

#include <cfloat>
#include <memory>
#include <vector>

#include "behavior/processor_runner.h"
#include "core/real_time_timer.h"
#include "core/time_stamp.h"

class CZActionTimeline;
class CZClock;
class CZEventDispatcher;
class CZFramework;
class CZIOEntity;
class CZIStream;
class CZInputHandler;
class CZMouseState;
class CZOStream;
class CZProcessor;
class CZProcessorGraph;
class CZViewer;

class CZUpdateScheduler : public IZRealTimeTimerTarget, public IZProcessorRunner {
public:
    CZUpdateScheduler();
    ~CZUpdateScheduler();
    CZUpdateScheduler(const CZUpdateScheduler&) = delete;
    CZUpdateScheduler& operator=(const CZUpdateScheduler&) = delete;

    void Init(CZFramework* framework);
    void ReleaseGraphContents();
    void Shutdown();

    // One tick. Ticks requested by the page pass false, and don't delete queued entities.
    void OnTimerTick(float elapsed, bool fromTimer) override;
    bool IsInTick() const { return m_inTick; }

    // The timer. A period of FLT_MAX stops it.
    void SetTimerPeriod(float period);
    void UpdateTimerPeriod();
    void RestartTimer();
    void ResetRateMeasurement();
    void PauseTimer();
    void ResumeTimer();
    float GetMeasuredRate() const { return m_measuredRate; }
    void SetRateAdaptation(bool on) { m_rateAdaptation = on; }

    // Viewers.
    void AddViewer(CZViewer* viewer);
    void RemoveViewer(CZViewer* viewer);
    void PauseViewers();
    void ResumeViewers();
    void RequestRedraw() { m_forceRedraw = true; }

    // Processors, forwarded to the dependency graph.
    void AddProcessor(CZProcessor* processor, bool activate);
    void RegisterProcessor(CZProcessor* processor);
    void UnregisterProcessor(CZProcessor* processor);
    void RemoveProcessor(CZProcessor* processor);
    void OnPriorityChanged(CZProcessor* processor);
    void OnActiveCountChanged(CZProcessor* processor, bool on);
    void ForceUpdate(bool reapplyAll);
    // Makes the next tick run all processors, whether or not the clock moves. Name the changed entity if it
    // is known: FinishUpdate then runs only the processors that the change reaches.
    void RequestUpdate();
    void RequestUpdate(const CZIOEntity& changed);
    // Call before reading the scene between two ticks: runs the processors affected by changes since the last
    // update. The ends of animations are still reported in the next tick, as they can run functions of the
    // page.
    void FinishUpdate();
    void RunProcessors() override;

    CZProcessorGraph* GetGraph() const { return m_graph.get(); }
    // Thawing returns the processors that join the graph because no stored order contained them.
    std::vector<CZProcessor*> SetGraphFrozen(bool frozen);
    bool IsGraphFrozen() const;
    bool IsGraphDirty() const override;
    void HoldGraph() override;
    void ReleaseGraph() override;
    bool IsGraphHeld() const override;
    // The stored evaluation order; -1 without a graph.
    int ReadGraph(CZIStream& stream);
    int WriteGraph(CZOStream& stream);
    // mode is that of the stream's context, an EZStreamUse. Only stream files store an order.
    bool CanWriteOrder(int mode) const;
    bool IsOrderPass(int mode) const;
    void SetKeepStreamOrder(bool keep);
    bool GetKeepStreamOrder() const;

    // Lets simulations start from the clock's present time.
    void OnClockStarted();
    // Lets the clock run only while something depends on it.
    void EnableAutoClock() { m_autoClock = true; }
    void DisableAutoClock();
    bool IsAutoClock() const { return m_autoClock; }

    // While a mouse button is held over the scene, it is drawn as often as a moving one.
    void SetPointerHeld(bool held) { m_pointerHeld = held; }

    void AddTimerTarget(IZRealTimeTimerTarget* target);
    bool RemoveTimerTarget(IZRealTimeTimerTarget* target);

private:
    void MeasureRate();
    void AdaptRate(float elapsed);
    void UpdateHover(float elapsed);
    void AdvanceClock(float elapsed);
    void EvaluateGraph();
    void RunEvents(float elapsed);
    void DrawViewers(float elapsed);
    void UpdateMedia();
    void UpdateClockActivity();

    std::vector<IZRealTimeTimerTarget*> m_timerTargets;
    CZFramework* m_framework = nullptr;
    CZClock* m_clock = nullptr;
    std::unique_ptr<CZProcessorGraph> m_graph;
    CZInputHandler* m_inputHandler = nullptr;
    CZEventDispatcher* m_dispatcher = nullptr;
    CZMouseState* m_mouse = nullptr;
    std::vector<CZProcessor*> m_simulators;
    std::vector<CZViewer*> m_viewers;
    std::unique_ptr<CZRealTimeTimer> m_timer;
    int m_timerPauseCount = 0;
    bool m_viewersPaused = false;
    int m_tickCount = 0;
    bool m_inTick = false;
    bool m_forceRedraw = true;
    bool m_forceUpdate = true;
    bool m_pointerHeld = false;
    bool m_autoClock = false;
    float m_smallestPeriod = FLT_MAX;
    float m_lastClockTime = -FLT_MAX;
    float m_hoverAccumulator = FLT_MAX;  // makes the first tick refresh the hover
    float m_refreshAccumulator = FLT_MAX;
    float m_adaptationAccumulator = 0.0f;
    double m_lastMeasurement = ZGetTimeSeconds();
    float m_measuredRate = -1.0f;
    float m_timerRate = 0.0f;
    bool m_rateAdaptation = false;
    std::unique_ptr<CZActionTimeline> m_timeline;
};

/*
 * Drives a framework from one timer: each tick advances the clock, evaluates the processor graph
 * or the timeline, fires events, and then draws the viewers that are due. Viewers set the timer's
 * period by the shortest frame period among them, and the measured rate can lower it for a while.
 * Changes between ticks only raise m_forceUpdate or mark processors, and the next evaluation picks
 * them up; ForceUpdate and FinishUpdate evaluate at once. m_lastClockTime links all this, as it
 * records up to which time the graph has been simulated. Init must come before the ticks.
 */
#include "framework/update_scheduler.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "behavior/action_timeline.h"
#include "behavior/event_dispatcher.h"
#include "core/persist_context.h"
#include "core/rect.h"
#include "core/status.h"
#include "core/time_stamp.h"
#include "entity/clock.h"
#include "entity/growing_list.h"
#include "entity/mouse_state.h"
#include "entity/page_host.h"
#include "framework/framework.h"
#include "framework/input_handler.h"
#include "framework/processor_graph.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "image/movie_buffer.h"
#include "material/media_registry.h"
#include "material/movie.h"
#include "material/sound.h"
#include "material/sound_device.h"
#include "scene/composite_object.h"
#include "scene/universe.h"

namespace {

constexpr float kHoverPeriod = 0.05f;
constexpr float kInputRefreshPeriod = 0.2f;
constexpr float kAdaptationPeriod = 1.5f;
constexpr float kSmallestAdaptedRate = 2;
// At 50 ticks per second this gives a new measurement every 0.2 seconds.
constexpr int kTicksPerMeasurement = 10;

// Timers count whole milliseconds and are slightly uneven. A frame is due after this part of its period, or
// every second tick would pass without one.
constexpr float kDuePart = 0.9f;

// Longer jumps of the clock aren't simulated step by step.
constexpr float kLongestSimulatedJump = 1;
// Caps the work for tiny time steps: a jump of 0.5 s with steps of 0.00001 s would need 50000
// steps, but gets 10000 of 0.00005 s.
constexpr float kMostSubSteps = 10000;

}  // namespace

// Defined where the graph and the timeline are complete types, which their unique pointers need in
// order to delete them.
CZUpdateScheduler::CZUpdateScheduler() = default;
CZUpdateScheduler::~CZUpdateScheduler() = default;

// Fetches the clock, input handler, dispatcher and mouse once and keeps the pointers, so the
// framework must have created them already. m_timeline stays null in a framework without a
// timeline, and later code tests for that.
void CZUpdateScheduler::Init(CZFramework* framework) {
    m_timer = std::make_unique<CZRealTimeTimer>();
    m_timer->Register();
    m_graph = std::make_unique<CZProcessorGraph>();
    m_framework = framework;
    m_clock = framework->GetUniverse()->GetClock();
    m_inputHandler = framework->GetInputHandler();
    m_dispatcher = framework->GetEventDispatcher();
    m_mouse = framework->GetMouseState();
    if (framework->HasTimeline()) {
        m_timeline = std::make_unique<CZActionTimeline>();
        m_timeline->Init(m_dispatcher, this, m_clock);
    }
}

void CZUpdateScheduler::ReleaseGraphContents() {
    if (m_graph) m_graph->DeleteTransientProcessors(m_framework);
    if (m_timeline) m_timeline->ClearItems();
}

void CZUpdateScheduler::Shutdown() {
    m_timer->Unregister();
}

// ---- The timer

void CZUpdateScheduler::SetTimerPeriod(float period) {
    // A request during a pause is dropped here, but m_smallestPeriod still holds the wish, and
    // ResumeTimer applies it.
    if (m_timerPauseCount != 0 || !m_timer) return;
    // FLT_MAX means that no viewer needs ticks, so the timer is stopped instead of started.
    if (period < FLT_MAX) {
        m_timer->Stop();
        // Kept as ticks per second, the unit of m_measuredRate, since AdaptRate compares the two:
        // a period of 0.02 s gives 50.
        m_timerRate = 1 / period;
        m_timer->Start(period, this, nullptr);
    } else if (m_timer->IsRunning()) {
        m_timerRate = 0;
        m_timer->Stop();
    }
}

void CZUpdateScheduler::UpdateTimerPeriod() {
    // Without viewers this value remains and stops the timer.
    m_smallestPeriod = FLT_MAX;
    for (const CZViewer* viewer : m_viewers)
        m_smallestPeriod = std::min(m_smallestPeriod, viewer->GetFramePeriod());
    SetTimerPeriod(m_smallestPeriod);
}

void CZUpdateScheduler::RestartTimer() {
    SetTimerPeriod(m_smallestPeriod);
}

void CZUpdateScheduler::ResetRateMeasurement() {
    // Assumes the full rate again, whatever AdaptRate had lowered it to.
    m_timerRate = m_smallestPeriod < FLT_MAX ? 1 / m_smallestPeriod : 0;
    m_adaptationAccumulator = 0;
    m_lastMeasurement = ZGetTimeSeconds();
    m_tickCount = 0;
    // A negative rate means not measured yet, which keeps AdaptRate from slowing the timer down.
    m_measuredRate = -1;
}

void CZUpdateScheduler::PauseTimer() {
    // Pauses nest: the timer starts again only after as many calls of ResumeTimer.
    ++m_timerPauseCount;
    if (m_timer) m_timer->Stop();
}

void CZUpdateScheduler::ResumeTimer() {
    // Never falls below 0, so a resume without a pause doesn't cancel a later pause. A count of 2
    // becomes 1, and 0 stays 0.
    m_timerPauseCount = std::max(m_timerPauseCount, 1) - 1;
    if (m_timerPauseCount == 0) SetTimerPeriod(m_smallestPeriod);
}

// ---- Viewers

void CZUpdateScheduler::AddViewer(CZViewer* viewer) {
    // A viewer that joins during a pause is paused as well, because ResumeViewers will resume
    // every viewer in the list.
    if (m_viewersPaused) viewer->PauseDrawing();
    m_viewers.push_back(viewer);
    if (viewer->GetFramePeriod() < m_smallestPeriod) UpdateTimerPeriod();
}

void CZUpdateScheduler::RemoveViewer(CZViewer* viewer) {
    std::erase(m_viewers, viewer);
    // The exact comparison works because m_smallestPeriod is a plain copy of a viewer's period.
    // The viewer must be out of the list by now, or its period would be counted again.
    if (viewer->GetFramePeriod() == m_smallestPeriod) UpdateTimerPeriod();
}

void CZUpdateScheduler::PauseViewers() {
    m_viewersPaused = true;
    for (CZViewer* viewer : m_viewers) viewer->PauseDrawing();
}

void CZUpdateScheduler::ResumeViewers() {
    for (CZViewer* viewer : m_viewers) viewer->ResumeDrawing();
    m_viewersPaused = false;
}

// ---- Processors

void CZUpdateScheduler::AddProcessor(CZProcessor* processor, bool activate) {
    m_graph->AddProcessor(processor);
    if (activate) RegisterProcessor(processor);
}

void CZUpdateScheduler::RegisterProcessor(CZProcessor* processor) {
    m_graph->ActivateProcessor(processor);
    m_forceUpdate = true;
    // Only active simulations are listed, as EvaluateGraph takes its step size from this list.
    if (processor->IsSimulation()) m_simulators.push_back(processor);
}

void CZUpdateScheduler::UnregisterProcessor(CZProcessor* processor) {
    m_graph->DeactivateProcessor(processor);
    m_forceUpdate = true;
    if (processor->IsSimulation()) ZEraseFromEnd(&m_simulators, processor);
}

void CZUpdateScheduler::RemoveProcessor(CZProcessor* processor) {
    // Deactivating first also takes the processor out of m_simulators, which would otherwise keep
    // a pointer to it.
    if (processor->IsActive()) UnregisterProcessor(processor);
    m_graph->RemoveProcessor(processor);
}

void CZUpdateScheduler::OnPriorityChanged(CZProcessor* processor) {
    m_graph->OnPriorityChanged(processor);
}

void CZUpdateScheduler::OnActiveCountChanged(CZProcessor* processor, bool on) {
    m_graph->OnTimeDependenceChanged(processor, on);
}

// Evaluates immediately, unlike RequestUpdate, which leaves the work to the next evaluation. In
// timeline mode, reapplyAll makes the timeline rebuild before its tick.
void CZUpdateScheduler::ForceUpdate(bool reapplyAll) {
    m_forceUpdate = true;
    if (!m_framework->IsTimelineMode()) {
        RunProcessors();
    } else if (m_timeline) {
        if (reapplyAll) m_timeline->RequestRebuild();
        m_timeline->Tick();
    }
}

void CZUpdateScheduler::RequestUpdate() {
    m_forceUpdate = true;
    m_graph->MarkAllChanged();
}

// Calls itself for the members of a group, so groups within groups are reached too.
void CZUpdateScheduler::RequestUpdate(const CZIOEntity& changed) {
    m_forceUpdate = true;
    m_graph->MarkChanged(changed);
    // Groups pass their settings on to their members.
    if (const auto* group = ZCastTo<CZCompositeObject>(&changed))
        for (const CZObject* member : group->GetChildren()) RequestUpdate(*member);
}

void CZUpdateScheduler::FinishUpdate() {
    if (m_graph->IsSettled() || m_graph->IsFrozen()) return;
    // If the clock stands where it was last simulated, settling the graph can be enough.
    // Otherwise, or if that fails, a full evaluation follows.
    if (m_clock->GetTime() == m_lastClockTime && m_graph->Settle(m_framework)) return;
    // Needed because EvaluateGraph may see no jump of the clock and would then skip the
    // evaluation.
    m_forceUpdate = true;
    EvaluateGraph();
}

std::vector<CZProcessor*> CZUpdateScheduler::SetGraphFrozen(bool frozen) {
    return m_graph ? m_graph->SetFrozen(frozen) : std::vector<CZProcessor*>();
}

bool CZUpdateScheduler::IsGraphFrozen() const {
    return m_graph && m_graph->IsFrozen();
}

bool CZUpdateScheduler::IsGraphDirty() const {
    return m_graph && m_graph->GetPendingProcessor();
}

void CZUpdateScheduler::HoldGraph() {
    if (m_graph) m_graph->SetHeld(true);
}

void CZUpdateScheduler::ReleaseGraph() {
    if (m_graph) m_graph->SetHeld(false);
}

bool CZUpdateScheduler::IsGraphHeld() const {
    return m_graph && m_graph->IsHeld();
}

int CZUpdateScheduler::ReadGraph(CZIStream& stream) {
    return m_graph ? m_graph->Read(stream, m_framework) : int(kZFailed);
}

int CZUpdateScheduler::WriteGraph(CZOStream& stream) {
    return m_graph ? m_graph->Write(stream, m_framework) : int(kZFailed);
}

bool CZUpdateScheduler::CanWriteOrder(int mode) const {
    // IsOrderPass also checks that there is a graph, so it has to be tested first.
    return IsOrderPass(mode) && m_graph->GetNodeCount() == 0;
}

bool CZUpdateScheduler::IsOrderPass(int mode) const {
    return mode == kZStreamFile && m_graph;
}

void CZUpdateScheduler::SetKeepStreamOrder(bool keep) {
    if (m_graph) m_graph->SetKeepStreamOrder(keep);
}

bool CZUpdateScheduler::GetKeepStreamOrder() const {
    return m_graph && m_graph->GetKeepStreamOrder();
}

void CZUpdateScheduler::OnClockStarted() {
    // Time that passed before the start must not look like a jump to be simulated.
    m_lastClockTime = m_clock->GetTime();
    RequestUpdate();
}

void CZUpdateScheduler::DisableAutoClock() {
    if (!m_autoClock) return;
    // From now on ticks no longer put the clock to rest when nothing needs it, so it is started
    // here to keep running.
    m_autoClock = false;
    m_framework->StartClock();
}

void CZUpdateScheduler::AddTimerTarget(IZRealTimeTimerTarget* target) {
    m_timerTargets.push_back(target);
}

bool CZUpdateScheduler::RemoveTimerTarget(IZRealTimeTimerTarget* target) {
    // Removes every entry of the target, in case it was added more than once.
    return std::erase(m_timerTargets, target) > 0;
}

// ---- The tick

void CZUpdateScheduler::OnTimerTick(float elapsed, bool fromTimer) {
    // Timers keep running during a message box, or the like, inside a tick.
    if (m_inTick) return;

    // The page may ask to destroy the framework, which then waits for the end of the tick.
    const CZFramework::CallScope call(m_framework);
    // Clears the flag on each way out of the tick, including the early returns below.
    const struct TickScope {
        explicit TickScope(bool* inTick) : inTick(inTick) { *inTick = true; }
        ~TickScope() { *inTick = false; }
        bool* inTick;
    } tick(&m_inTick);
    ++m_tickCount;

    // A looping scene that reaches its end is loaded again.
    const bool interactive = m_framework->IsInteractive();
    IZWebIntegration* web = m_framework->GetWebIntegration();
    // Tested before the clock advances: at 9.99 s with 0.02 s elapsed and an end of 10 s, the
    // scene is reloaded instead of running past its end.
    if (interactive && m_clock->IsRunning() && m_clock->IsLooping() &&
        m_clock->GetTime() + elapsed > m_clock->GetEnd()) {
        if (web->GetHost()) web->GetHost()->ReloadUniverse();
        return;
    }

    if (fromTimer && interactive) m_framework->ProcessDeferredDeletions();
    // True ends the tick here, before anything is advanced or drawn.
    if (web->ProcessDownloadQueue()) return;
    // Runs backwards and checks the index again, because a target may remove itself or others
    // during its call.
    for (size_t i = m_timerTargets.size(); i-- > 0;)
        if (i < m_timerTargets.size()) m_timerTargets[i]->OnTimerTick(elapsed, false);

    const bool passive = m_framework->IsPassive();
    if (!passive) {
        MeasureRate();
        if (m_rateAdaptation) AdaptRate(elapsed);
        UpdateHover(elapsed);
    }

    // Advance the scene.
    AdvanceClock(elapsed);
    // Asked again instead of reusing interactive, since downloads and timer targets have run in
    // the meantime.
    if (m_framework->IsInteractive()) {
        RunProcessors();
        RunEvents(elapsed);
    } else if (m_timeline) {
        m_timeline->Tick();
    }

    // Draw it.
    if (!passive) DrawViewers(elapsed);
    m_framework->GetViewerSet()->UpdatePorts();
    if (!passive) UpdateMedia();
    // Comes last, so that it sees the processors and delayed triggers that this tick has left
    // behind.
    if (m_autoClock) UpdateClockActivity();
}

void CZUpdateScheduler::MeasureRate() {
    if (m_tickCount % kTicksPerMeasurement != 0) return;
    const double now = ZGetTimeSeconds();
    // Avoids a division by zero, and a negative rate if the time was set back.
    if (now <= m_lastMeasurement) return;
    // Ten ticks in 0.25 s give a rate of 40.
    m_measuredRate = float(kTicksPerMeasurement / (now - m_lastMeasurement));
    m_lastMeasurement = now;
}

// Example: viewers want 50 ticks per second and 30 are measured. As 30 is below 0.9 * 50 = 45, the
// timer goes down to 30. If 30 are then measured, that is above 27, so the next check tries 50
// again. The rate never goes below kSmallestAdaptedRate this way.
void CZUpdateScheduler::AdaptRate(float elapsed) {
    m_adaptationAccumulator += elapsed;
    if (m_adaptationAccumulator < kAdaptationPeriod) return;
    m_adaptationAccumulator = 0;
    // Without a usable period there is no full rate to return to.
    if (m_smallestPeriod <= 0 || m_smallestPeriod >= FLT_MAX) return;

    // Lower the timer's rate to what the machine achieves, and try the full rate again once it keeps up.
    if (m_measuredRate > 0 && m_measuredRate < 0.9f * m_timerRate)
        SetTimerPeriod(1 / std::max(m_measuredRate, kSmallestAdaptedRate));
    else if (1 / m_smallestPeriod - 0.01f > m_timerRate)
        SetTimerPeriod(m_smallestPeriod);
}

void CZUpdateScheduler::UpdateHover(float elapsed) {
    m_hoverAccumulator += elapsed;
    if (m_hoverAccumulator < kHoverPeriod) return;

    const CZViewer3D* viewer = m_framework->GetViewerSet()->GetActiveViewer();
    IZViewer3DOwner* owner = viewer ? viewer->GetOwner() : nullptr;
    int x = 0, y = 0;
    // If there is no owner or the position can't be read, the mouse keeps its last position.
    if (owner && !ZFailed(owner->GetCursorPos(&x, &y))) {
        CZRect client;
        owner->GetClientRect(&client);
        m_mouse->SetPosition({x, y}, &client);
    }
    // Catches buttons and keys that were let go without the input handler hearing of it.
    m_inputHandler->ReleaseLostButtons();
    m_inputHandler->ReleaseLostKeys();
    // Outside of the view, the cursor belongs to the rest of the page.
    if (m_inputHandler->IsHoldingPointer() || (owner && owner->IsMouseInside())) m_mouse->ApplyCursor(false);
    m_hoverAccumulator = 0;
}

void CZUpdateScheduler::AdvanceClock(float elapsed) {
    if (!m_clock->IsRunning()) return;
    // The clock takes up the added time only in Update, so the two calls belong together.
    m_clock->AddPendingDelta(elapsed);
    m_clock->Update();
}

void CZUpdateScheduler::RunProcessors() {
    EvaluateGraph();
    // Events wait for the evaluation, so that their receivers find the graph's new values.
    m_inputHandler->DeliverUniverseEvents();
}

void CZUpdateScheduler::EvaluateGraph() {
    // Negative when the clock was set back. That isn't simulated in steps, but still leads to an
    // evaluation below.
    const float jump = m_clock->GetTime() - m_lastClockTime;
    float smallestStep = FLT_MAX;
    for (const CZProcessor* simulator : m_simulators)
        smallestStep = std::min(smallestStep, simulator->GetMaxTimeStep());

    // Small steps need a running clock that moves forward at normal speed and a jump between 0 and
    // 1 s. Anything else is evaluated in a single step.
    if (smallestStep < FLT_MAX && smallestStep > 0 && m_clock->IsRunning() && m_clock->IsForward() &&
        m_clock->GetSpeed() == 1 && jump > 0 && jump < kLongestSimulatedJump) {
        // Run simulations in small steps; everything else runs only in the last one.
        m_clock->GoBack(jump);
        // A jump of 0.05 s with a smallest step of 0.02 s gives 2.5, rounded up to 3 steps of
        // about 0.0167 s, none longer than allowed. As the jump is positive, there is at least one
        // step.
        const int stepCount = int(std::min(std::ceil(jump / smallestStep), kMostSubSteps));
        const float step = jump / float(stepCount);
        // Starts at 1 to leave out the last step, which the full evaluation below handles.
        for (int i = 1; i < stepCount; ++i) {
            AdvanceClock(step);
            m_lastClockTime = m_clock->GetTime();
            m_graph->EvaluateSubStep(m_framework);
        }
        AdvanceClock(step);
    }
    // Mark this time as simulated before the evaluation, as in each small step: a formula can run a function
    // of the page, whose requests would otherwise simulate it again. Changes made by that function are
    // handled in the next update.
    m_lastClockTime = m_clock->GetTime();
    // The jump was measured before the steps, so it still counts as movement here.
    if (jump != 0 || m_forceUpdate || m_graph->GetPendingProcessor()) m_graph->Evaluate(m_framework);
    // Read again in case the evaluation itself has moved the clock.
    m_lastClockTime = m_clock->GetTime();
    // An unsettled graph is evaluated again next time, even if the clock stands still.
    m_forceUpdate = !m_graph->IsSettled();
}

void CZUpdateScheduler::RunEvents(float elapsed) {
    if (!m_dispatcher->IsActive()) return;
    m_dispatcher->FireDueTriggers();
    m_dispatcher->TestSensors();
    // Asked again, since a trigger fired above may have switched the dispatcher off.
    if (!m_dispatcher->IsActive() || m_framework->IsPassive()) return;
    m_refreshAccumulator += elapsed;
    if (m_refreshAccumulator < kInputRefreshPeriod) return;
    m_inputHandler->RefreshHover();
    m_refreshAccumulator = 0;
}

// When nothing moves, viewers are drawn only on some ticks, and each on different ones.
void CZUpdateScheduler::DrawViewers(float elapsed) {
    const CZViewer3D* active = m_framework->GetViewerSet()->GetActiveViewer();
    int activeDivisor = 1, otherDivisor = 1;
    // A forced redraw leaves both divisors at 1, so every viewer that is ready gets its turn.
    if (!m_forceRedraw) {
        const bool moving = m_clock->IsRunning() || m_graph->GetPendingProcessor() || m_pointerHeld;
        // While something moves, the other 3D viewers draw on every second tick, otherwise on
        // every 20th. The active one draws on each tick while it moves or refines, otherwise on
        // every 10th.
        otherDivisor = moving ? 2 : 20;
        activeDivisor = moving || (active && active->IsRefining()) ? 1 : 10;
    }

    for (size_t i = 0; i < m_viewers.size(); ++i) {
        CZViewer* viewer = m_viewers[i];
        if (!viewer->IsReadyToDraw()) continue;
        viewer->SetTimeSinceLastDraw(viewer->GetTimeSinceLastDraw() + elapsed);
        // With a period of 0.02 s a frame is due after 0.018 s, so a tick at 0.019 s draws it
        // instead of waiting for the next.
        if (viewer->GetTimeSinceLastDraw() < kDuePart * viewer->GetFramePeriod() && !m_forceRedraw) continue;
        const bool isOther = viewer != active && viewer->IsKindOf(kZClassViewer3D);
        // Adding the index spreads the work: with a divisor of 2, viewer 0 draws on even ticks and
        // viewer 1 on odd ones.
        if ((size_t(m_tickCount) + i) % size_t(isOther ? otherDivisor : activeDivisor) != 0) continue;

        if (viewer->IsRateMeterRunning()) viewer->UpdateRateMeter();
        if (m_forceRedraw || !viewer->IsUpToDate()) viewer->RenderFrame(0);
        // Also reset when the viewer was up to date and drew nothing, so its next check waits a
        // full period.
        viewer->SetTimeSinceLastDraw(0);
    }
    m_forceRedraw = false;
}

void CZUpdateScheduler::UpdateMedia() {
    const CZMediaRegistry* media = m_framework->GetMediaRegistry();
    for (CZMovie* movie : media->GetMovies())
        if (IZMovieBuffer* buffer = movie->GetBuffer()) buffer->Tick();
    for (CZSound* sound : media->GetSounds())
        if (IZSoundBuffer* buffer = sound->GetBuffer()) buffer->Tick();
}

void CZUpdateScheduler::UpdateClockActivity() {
    const bool needed = m_graph->GetTimeDependentCount() > 0 || m_dispatcher->HasDelayedTriggers();
    // Acts only on a change, so the clock isn't started or put to rest again on every tick.
    if (needed == m_clock->IsRunning()) return;
    if (needed)
        m_framework->StartClock();
    else
        m_clock->Rest();
}

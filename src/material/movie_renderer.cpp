/*
 * Moves a movie along with the scene clock on behalf of an action. Each Update loads the movie if
 * needed, passes the action's settings to the buffer, corrects its time, and then starts, pauses
 * or resumes it. Pauses asked for through BeginPause and EndPause shift the movie's time, while
 * pauses caused by the clock only set m_pausedByClock and are undone by the clock.
 */
#include "material/movie_renderer.h"

#include <cmath>

#include "core/status.h"
#include "entity/action.h"
#include "entity/clock.h"
#include "entity/universe_mgr.h"
#include "material/movie.h"

void CZMovieRenderer::Reset() {
    m_movie = nullptr;
    CZProcessor::Reset();
}

CZSlot CZMovieRenderer::GetInput(int slot) const {
    return {m_action, kZWholeEntity};
}

CZSlot CZMovieRenderer::GetOutput(int slot) const {
    return {m_movie, kZWholeEntity};
}

void CZMovieRenderer::SetMovie(CZAction* action, CZMovie* movie) {
    MarkLoaded();
    m_action = action;
    m_movie = movie;
}

void CZMovieRenderer::SetTarget(CZMovie* movie) {
    m_movie = movie;
    // The movie is the output of this processor, so the framework has to hear of the change.
    GetFramework()->OnProcessorPriorityChanged(this);
}

// ---- Pauses

void CZMovieRenderer::BeginPause() {
    m_playRequest = false;
    m_pausedByClock = false;  // the clock no longer resumes it
    m_pauseStart = GetFramework()->GetClock()->GetTime();
}

void CZMovieRenderer::EndPause() {
    // Needs a BeginPause before it: a pause from 10 to 13 adds 3, whereas without a start time the
    // whole clock time would be added.
    m_pausedTotal += GetFramework()->GetClock()->GetTime() - m_pauseStart;
    m_pauseStart = 0;
}

void CZMovieRenderer::ClearPlayState() {
    m_playRequest = false;
    m_pausedByClock = false;
    m_pausedTotal = 0;
    m_pauseStart = 0;
}

void CZMovieRenderer::ResumeIfPausedByClock() {
    // A movie that was not halted by PauseIfPlaying stays halted.
    if (!m_pausedByClock) return;
    if (m_movie) m_movie->ResumeBuffer();
    m_pausedByClock = false;
}

void CZMovieRenderer::PauseIfPlaying() {
    if (!m_movie || !m_movie->GetBuffer() || !m_movie->GetBuffer()->IsPlaying()) return;
    m_movie->PauseBuffer();
    m_pausedByClock = true;
}

// ---- Following the clock

void CZMovieRenderer::OnActivated() {
    // Keeps the time spent inactive from counting as one large step in the next update.
    m_lastTime = GetFramework()->GetClock()->GetTime();
}

int CZMovieRenderer::Update() {
    if (!m_movie || !m_action) return kZDone;
    const CZClock* clock = GetFramework()->GetClock();
    const bool loops = m_action->GetParamBool(kZParamPlayMovieLoop);
    // Must come before GetBuffer, as it may create the buffer.
    m_movie->EnsureLoaded();
    IZMovieBuffer* buffer = m_movie->GetBuffer();
    if (buffer) {
        buffer->SetLoop(loops);
        buffer->SetLevel(m_action->GetParamFloat(kZParamPlayMovieBufferValue, 0));
    }

    const float now = clock->GetTime();
    if (buffer && now != m_lastTime) {
        // With a start at 10, pauses of 3 and a clock at 20, the movie is at 7; a loop of 5
        // seconds makes that 2.
        float time = now - m_startTime - m_pausedTotal;
        if (loops) time = float(std::fmod(double(time), double(buffer->GetDuration())));

        // A buffer with its own clock runs by itself as long as both clocks agree.
        constexpr float kLargestStep = 1, kLargestDrift = 0.1f;
        // For a target of 7, a buffer at 6.95 is left alone, while one at 6.8 is set to 7. A jump
        // of the clock by more than 1, or a speed other than 1, corrects it in any case.
        const bool isOnTime = buffer->HasOwnClock() && clock->IsRunning() &&
                              now <= m_lastTime + kLargestStep && clock->GetSpeed() == 1 &&
                              std::abs(buffer->GetTime() - time) < kLargestDrift;
        if (!isOnTime) buffer->SetTime(time);
        buffer->Update();
    }
    m_lastTime = now;

    // A play request is kept while the clock stands still or runs backward, and is carried out
    // once it runs forward.
    if (!clock->IsRunning() || !clock->IsForward()) {
        PauseIfPlaying();
    } else if (m_playRequest) {
        m_movie->PlayBuffer();
        m_playRequest = false;
    } else {
        ResumeIfPausedByClock();
    }
    return kZDone;
}

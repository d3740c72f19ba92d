// Plays a movie in step with the clock of the scene, for the action that starts it.
//
// Each update moves the movie to the time elapsed on the clock since the start, without the pauses. Movies
// with their own clock are only corrected when they drift.
#pragma once

#include "entity/processor.h"

class CZAction;
class CZMovie;

// Parameters that the renderer reads from its action: whether the movie repeats, and a level for its buffer.
constexpr int kZParamPlayMovieLoop = 50012000;
constexpr int kZParamPlayMovieBufferValue = 50012001;

class CZMovieRenderer : public CZKindOf<CZProcessor, kZClassMovieRenderer> {
public:
    void Reset() override;
    bool IsPersistent() const override { return false; }

    int GetInputCount() const override { return 1; }
    int GetOutputCount() const override { return 1; }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    bool IsTimeDependent() const override { return true; }
    void OnActivated() override;
    int Update() override;

    void SetMovie(CZAction* action, CZMovie* movie);
    // Another movie for the same action.
    void SetTarget(CZMovie* movie);

    // The clock time at which the movie begins.
    void SetStartTime(float time) { m_startTime = time; }
    // The next update starts the movie.
    void RequestPlay() { m_playRequest = true; }
    void BeginPause();
    void EndPause();
    void ClearPlayState();

    // Called when the clock starts or stops.
    void ResumeIfPausedByClock();
    void PauseIfPlaying();

private:
    CZAction* m_action = nullptr;
    CZMovie* m_movie = nullptr;
    bool m_playRequest = false;
    bool m_pausedByClock = false;
    float m_lastTime = 3.4028235e38f;  // of the clock, at the last update
    float m_startTime = 0;
    float m_pausedTotal = 0;
    float m_pauseStart = 0;
};

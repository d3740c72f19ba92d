// The time of a universe: seconds, a speed and a direction, between a start and an end.
//
// The frame loop adds the time that has passed and runs the clock once a tick. At its end, a looping clock
// starts again, and any other stays there.
#pragma once

#include "entity/param_table.h"
#include "entity/processor.h"

constexpr int kZParamClockTime = 40002000;
constexpr int kZParamClockStart = 40002001;
constexpr int kZParamClockEnd = 40002002;
constexpr int kZParamClockRunning = 40002003;
constexpr int kZParamClockForward = 40002004;
constexpr int kZParamClockLoop = 40002005;

class CZClock : public CZTabledClass<CZClock, CZProcessor, kZClassClock, kZTagClock> {
public:
    bool HasName() const override { return false; }

    static const CZParamRow* FindParam(int id);

    int GetOutputCount() const override { return 1; }
    CZSlot GetOutput(int slot) const override;
    // Advances the time by the elapsed seconds; kZNothingToDo while the clock is stopped.
    int Update() override;

    float GetTime() const { return float(m_time); }
    void SetTime(double time);
    // Goes back, to repeat a step in smaller ones.
    void GoBack(float seconds) { SetTime(m_time - seconds); }
    float GetStart() const { return m_start; }
    void SetStart(float start);
    float GetEnd() const { return m_end; }
    void SetEnd(float end);
    float GetSpeed() const { return m_speed; }
    void SetSpeed(float speed) { m_speed = speed; }
    float GetPendingDelta() const { return m_pendingDelta; }
    void AddPendingDelta(float seconds) { m_pendingDelta += seconds; }

    bool IsRunning() const { return m_running; }
    void Run() { SetRunning(true); }
    void Halt() { SetRunning(false); }
    // Stops the clock while nothing depends on the time. The scene isn't paused then: sounds continue.
    void Rest() {
        SetRunning(false);
        m_resting = true;
    }
    bool IsPaused() const { return !m_running && !m_resting; }
    void ToggleRunning() { SetRunning(!m_running); }
    bool IsForward() const { return m_forward; }
    void SetForward(bool on) { m_forward = on; }
    bool IsLooping() const { return m_loop; }
    void SetLooping(bool on) { m_loop = on; }

    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override { return ReadClock(stream, false); }
    // With merge, this only widens the range of the clock.
    int ReadClock(CZIStream& stream, bool merge);

private:
    void SetRunning(bool on) {
        m_running = on;
        m_resting = false;
        m_pendingDelta = 0.0f;
    }

    double m_time = 0.0;  // after hours, a float would round small steps wrongly
    float m_pendingDelta = 0.0f;
    float m_speed = 1.0f;
    bool m_running = false;
    bool m_resting = false;
    bool m_forward = true;
    bool m_loop = true;
    float m_start = 0.0f;
    float m_end = 120.0f;
};

/*
 * Advances a time value by the seconds collected since the last step, scaled by the speed, and
 * keeps it between start and end. Callers add to the pending seconds, and Update consumes them
 * through SetTime, which clamps the time and clears them. Page parameters use the same setters as
 * the program, with extra rounding or checks. A stream either replaces the whole state or, when
 * merging, just widens the range.
 */
#include "entity/clock.h"

#include <algorithm>

#include "core/persist_context.h"
#include "core/time_stamp.h"

const CZParamRow* CZClock::FindParam(int id) {
    using T = CZClock;
    constexpr auto setRunning = [](T& self, bool on) {
        // SetRunning also clears m_resting and the pending seconds, so writing the value that is
        // already set must not call it.
        if (on != self.m_running) self.SetRunning(on);
    };
    // The forward parameter reads as false while the clock is stopped, although SetForward stores
    // the direction even then.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::GetTime, [](T& self, float time) { self.SetTime(ZRoundToTenth(time)); }>(kZParamClockTime)
            .NotAnimatable(),
        ZParam<&T::m_start, &T::SetStart>(kZParamClockStart).NotAnimatable(),
        ZParam<&T::m_end, &T::SetEnd>(kZParamClockEnd).NotAnimatable(),
        ZParam<&T::m_running, setRunning>(kZParamClockRunning).NotAnimatable(),
        ZParam<[](const T& self) { return self.m_running && self.m_forward; }, &T::SetForward>(
            kZParamClockForward)
            .NotAnimatable(),
        ZParam<&T::m_loop>(kZParamClockLoop).NotAnimatable(),
    };
    return ZFindParam<kRows>(id);
}

CZSlot CZClock::GetOutput(int slot) const {
    return {const_cast<CZClock*>(this), kZWholeEntity};
}

int CZClock::Update() {
    if (!m_running) return kZNothingToDo;

    // A looping clock continues after its end with the time left over, but only loops once per step.
    const float step = m_speed * m_pendingDelta;
    if (m_forward) {
        m_time += step;
        // With a range of 0 to 120, a time of 119.5 and a step of 1 give 120.5, which becomes 0.5.
        if (m_loop && m_time > m_end) m_time = m_time - m_end + m_start;
    } else {
        m_time -= step;
        // Backwards over the same range, 0.5 minus a step of 1 gives -0.5, which becomes 119.5.
        if (m_loop && m_time < m_start) m_time = m_end - (m_start - m_time);
    }
    // The clamp stops a clock that doesn't loop at its limit, and catches a step longer than the
    // whole range. Clearing the pending seconds keeps them from being counted twice.
    SetTime(m_time);
    return kZDone;
}

void CZClock::SetTime(double time) {
    if (time < m_start) time = m_start;
    if (time > m_end) time = m_end;
    m_time = time;
    m_pendingDelta = 0.0f;
}

void CZClock::SetStart(float start) {
    start = ZRoundToTenth(start);
    // The start stays at least one second before the end: with an end of 120, a start of 130
    // becomes 119. Negative values are ignored. m_time isn't adjusted until the next SetTime.
    if (start >= 0.0f) m_start = std::min(start, m_end - 1.0f);
}

void CZClock::SetEnd(float end) {
    end = ZRoundToTenth(end);
    // An end of 5 with a start of 10 becomes 11, and an end below 1 is ignored.
    if (end >= 1.0f) m_end = std::max(end, m_start + 1.0f);
}

int CZClock::WriteData(CZOStream& stream) {
    const int status = CZProcessor::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(GetTime());
    stream.WriteFloat(m_speed);
    stream.WriteBool(m_running);
    stream.WriteBool(m_forward);
    stream.WriteBool(m_loop);
    stream.WriteFloat(m_start);
    return stream.WriteFloat(m_end);
}

int CZClock::ReadClock(CZIStream& stream, bool merge) {
    m_pendingDelta = 0.0f;
    int status = CZProcessor::ReadData(stream);
    if (ZFailed(status)) return status;

    // Values go to locals first, so a failed read leaves the clock's own settings as they were.
    float time = 0, speed = 0, start = 0, end = 0;
    bool running = false, forward = false, loop = false;
    stream.ReadFloat(&time);
    stream.ReadFloat(&speed);
    stream.ReadBool(&running);
    stream.ReadBool(&forward);
    stream.ReadBool(&loop);
    stream.ReadFloat(&start);
    status = stream.ReadFloat(&end);
    if (ZFailed(status)) return status;

    // All values have been read by now, so the stream position is the same in both cases. Merging
    // 10 to 200 into 0 to 120 gives 0 to 200.
    if (merge) {
        m_start = std::min(m_start, start);
        m_end = std::max(m_end, end);
        return status;
    }
    m_time = time;
    m_speed = speed;
    m_running = running;
    m_forward = forward;
    m_loop = loop;
    m_start = start;
    m_end = end;
    return status;
}

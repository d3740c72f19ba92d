#include "entity/clock.h"

#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/time_stamp.h"

#include <algorithm>

int CZClock::GetParamType(int id) const {
    switch (id) {
        case kZParamClockTime:
        case kZParamClockStart:
        case kZParamClockEnd:
            return kZParamTypeFloat;
        case kZParamClockRunning:
        case kZParamClockForward:
        case kZParamClockLoop:
            return kZParamTypeBool;
        default:
            return CZProcessor::GetParamType(id);
    }
}

bool CZClock::IsParamAnimatable(int id) const {
    if (id >= kZParamClockTime && id <= kZParamClockLoop) return false;
    return id != kZWholeEntity;
}

bool CZClock::GetParamBool(int id) {
    switch (id) {
        case kZParamClockRunning:
            return m_running;
        case kZParamClockForward:
            return m_running && m_forward;
        case kZParamClockLoop:
            return m_loop;
        default:
            return CZProcessor::GetParamBool(id);
    }
}

void CZClock::SetParamBool(int id, bool value) {
    switch (id) {
        case kZParamClockRunning:
            if (value != m_running) SetRunning(value);
            break;
        case kZParamClockForward:
            m_forward = value;
            break;
        case kZParamClockLoop:
            m_loop = value;
            break;
        default:
            CZProcessor::SetParamBool(id, value);
    }
}

float CZClock::GetParamFloat(int id, int qualifier) {
    switch (id) {
        case kZParamClockTime:
            return GetTime();
        case kZParamClockStart:
            return m_start;
        case kZParamClockEnd:
            return m_end;
        default:
            return CZProcessor::GetParamFloat(id, qualifier);
    }
}

void CZClock::SetParamFloat(int id, int qualifier, float value) {
    switch (id) {
        case kZParamClockTime:
            SetTime(ZRoundToTenth(value));
            break;
        case kZParamClockStart:
            SetStart(value);
            break;
        case kZParamClockEnd:
            SetEnd(value);
            break;
        default:
            CZProcessor::SetParamFloat(id, qualifier, value);
    }
}

void CZClock::GetOutput(int slot, CZIOEntity** entity, int* paramId) const {
    *entity = const_cast<CZClock*>(this);
    *paramId = kZWholeEntity;
}

int CZClock::Update() {
    if (!m_running) return kZNothingToDo;

    // A looping clock goes on behind its end by what it went too far, once.
    const float step = m_speed * m_pendingDelta;
    if (m_forward) {
        m_time += step;
        if (m_loop && m_time > m_end) m_time = m_time - m_end + m_start;
    } else {
        m_time -= step;
        if (m_loop && m_time < m_start) m_time = m_end - (m_start - m_time);
    }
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
    if (start >= 0.0f) m_start = std::min(start, m_end - 1.0f);
}

void CZClock::SetEnd(float end) {
    end = ZRoundToTenth(end);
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

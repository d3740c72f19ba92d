#include "core/time_stamp.h"

#include <climits>
#include <cmath>
#include <cstdlib>

#include "platform/message_loop.h"

void CZTimeStamp::Init(bool now) {
    if (now)
        SetNow();
    else
        *this = {};
}

void CZTimeStamp::SetNow() {
    const uint64_t milliseconds = GetTickCount64();
    m_seconds = int(milliseconds / 1000);
    m_milliseconds = int16_t(milliseconds % 1000);
}

CZTimeStamp CZTimeStamp::Now() {
    CZTimeStamp now;
    now.SetNow();
    return now;
}

int CZTimeStamp::AddMs(int milliseconds) {
    const int64_t total = int64_t(m_seconds) * 1000 + m_milliseconds + milliseconds;
    m_seconds = total < 0 ? 0 : int(total / 1000);
    m_milliseconds = int16_t(total < 0 ? 0 : total % 1000);
    return m_seconds;
}

int64_t CZTimeStamp::Distance(const CZTimeStamp& other) const {
    return std::llabs((int64_t(m_seconds) - other.m_seconds) * 1000 + m_milliseconds - other.m_milliseconds);
}

int CZTimeStamp::ElapsedMs(const CZTimeStamp& other) const {
    constexpr int64_t kLongest = 2145338;  // seconds
    const int64_t seconds = std::llabs(int64_t(m_seconds) - other.m_seconds);
    return seconds > kLongest ? INT_MAX : int(Distance(other));
}

int CZTimeStamp::ElapsedSeconds(const CZTimeStamp& other) const {
    return int((Distance(other) + 500) / 1000);
}

double ZGetTimeSeconds() {
    return double(GetTickCount64()) * 0.001;
}

float ZRoundToTenth(float value) {
    const float tenths = value * 10 + (value >= 0 ? 0.5f : -0.5f);
    if (std::isnan(tenths)) return 0;
    const int whole = tenths >= float(INT_MAX) ? INT_MAX : tenths <= float(INT_MIN) ? INT_MIN : int(tenths);
    return float(whole) * 0.1f;
}

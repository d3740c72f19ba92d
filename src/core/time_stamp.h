// Time stamps in milliseconds, from the clock of the timers, but without their overflow after 2^32.
#pragma once

#include <compare>
#include <cstdint>

class CZTimeStamp {
public:
    // The current time, or zero.
    void Init(bool now);
    void Release() {}
    void SetNow();
    static CZTimeStamp Now();

    int GetMilliseconds() const { return m_milliseconds; }

    // Returns the new seconds; a time before zero becomes 0 seconds.
    int AddMs(int milliseconds);

    // The distance between two times, whichever is the later; INT_MAX when it doesn't fit.
    int ElapsedMs(const CZTimeStamp& other) const;
    int ElapsedSeconds(const CZTimeStamp& other) const;  // rounded
    unsigned GetAgeMs() const { return unsigned(Now().ElapsedMs(*this)); }

    auto operator<=>(const CZTimeStamp& other) const = default;

private:
    int64_t Distance(const CZTimeStamp& other) const;  // milliseconds

    int m_seconds = 0;
    int16_t m_milliseconds = 0;
};

// The seconds since the process started, by the same counter.
double ZGetTimeSeconds();

// Rounds to the nearest 0.1, halves away from zero. All times set by users have this precision.
float ZRoundToTenth(float value);

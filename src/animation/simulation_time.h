// Measures the time steps of a simulation.
//
// A simulation only advances while the clock runs forward, and by less than a second at a time: longer jumps
// aren't motion. All other time is skipped.
#pragma once

#include <cfloat>

#include "entity/clock.h"

class CZSimulationTime {
public:
    // Starts at the present time. Before this, there are no steps.
    void Restart(const CZClock* clock) {
        if (clock) m_last = clock->GetTime();
    }

    // Whether the clock runs, but hasn't advanced since the last step. The scene may be updated several times
    // between two ticks.
    bool IsAt(const CZClock* clock) const {
        return clock && clock->IsRunning() && clock->GetTime() == m_last;
    }

    // Advances to the clock's time, and returns the seconds to simulate, or 0.
    float Advance(const CZClock* clock) {
        if (!clock) return 0;
        const float step = clock->GetTime() - m_last;
        m_last = clock->GetTime();
        return clock->IsRunning() && clock->IsForward() && step > 0 && step < 1 ? step : 0;
    }

private:
    float m_last = FLT_MAX;
};

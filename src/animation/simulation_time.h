// The steps in which a simulation follows the clock.
//
// Only a clock that runs forward moves a simulation, and only by less than a second: a longer jump is no
// motion. The time that goes by otherwise is passed over.
#pragma once

#include <cfloat>

#include "entity/clock.h"

class CZSimulationTime {
public:
    // From here on. Before that, no step can happen.
    void Restart(const CZClock* clock) {
        if (clock) m_last = clock->GetTime();
    }

    // Whether the clock runs, but hasn't gone on since the last step: whoever asks between two ticks can have
    // the scene updated once more.
    bool IsAt(const CZClock* clock) const {
        return clock && clock->IsRunning() && clock->GetTime() == m_last;
    }

    // Comes up to the clock, and answers the seconds to simulate: 0 for none.
    float Advance(const CZClock* clock) {
        if (!clock) return 0;
        const float step = clock->GetTime() - m_last;
        m_last = clock->GetTime();
        return clock->IsRunning() && clock->IsForward() && step > 0 && step < 1 ? step : 0;
    }

private:
    float m_last = FLT_MAX;
};

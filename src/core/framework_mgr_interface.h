// The part of the framework manager that the out-of-memory handler uses: pausing and resuming everything that
// draws or ticks.
#pragma once

class IZFrameworkMgr {
public:
    virtual void PauseAllTimers() = 0;
    virtual void ResumeAllTimers() = 0;

protected:
    ~IZFrameworkMgr() = default;
};

// The process's manager; null before its creation and after its destruction.
IZFrameworkMgr* ZGetFrameworkMgr();
void ZSetFrameworkMgr(IZFrameworkMgr* manager);

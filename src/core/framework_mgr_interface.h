// The out-of-memory handler's view of the framework manager: it can stop and resume everything that draws or
// ticks.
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

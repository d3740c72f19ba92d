// The framework manager as the out-of-memory handler knows it: it can stop and resume everything that
// draws or ticks.
#pragma once

class IZFrameworkMgr {
public:
    virtual void PauseAllTimers() = 0;
    virtual void ResumeAllTimers() = 0;

protected:
    ~IZFrameworkMgr() = default;
};

// The process's manager; null before it is made and after it is gone.
IZFrameworkMgr* ZGetFrameworkMgr();
void ZSetFrameworkMgr(IZFrameworkMgr* manager);

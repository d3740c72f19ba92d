// How the action timeline makes the processors of a scene follow it. CZUpdateScheduler implements it.
#pragma once

class IZProcessorRunner {
public:
    // One evaluation at the clock's present time.
    virtual void RunProcessors() = 0;

    // An edit waits in the graph. While the graph is held, evaluations leave it waiting.
    virtual bool IsGraphDirty() const = 0;
    virtual void HoldGraph() = 0;
    virtual void ReleaseGraph() = 0;
    virtual bool IsGraphHeld() const = 0;

protected:
    ~IZProcessorRunner() = default;
};

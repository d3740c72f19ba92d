// Lets the action timeline run the processors of a scene. Implemented by CZUpdateScheduler.
#pragma once

class IZProcessorRunner {
public:
    // Evaluates the graph once, at the clock's present time.
    virtual void RunProcessors() = 0;

    // Whether an edit is pending in the graph. While the graph is held, evaluations don't apply it.
    virtual bool IsGraphDirty() const = 0;
    virtual void HoldGraph() = 0;
    virtual void ReleaseGraph() = 0;
    virtual bool IsGraphHeld() const = 0;

protected:
    ~IZProcessorRunner() = default;
};

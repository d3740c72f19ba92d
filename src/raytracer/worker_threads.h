// The ray tracer's workers and their data.
//
// Threads exist for one launch only: the pass that starts them waits for all of them. If a worker throws, the
// exception is rethrown after that wait.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "geometry/kd_tree.h"
#include "raytracer/thread_context.h"

// Calls the function with the numbers 0 to count - 1, each on its own thread, and returns when all have
// finished. One worker runs on the calling thread. If the system allows fewer threads, there are fewer
// workers, so they should take their work from a queue.
void ZRunRTWorkers(int count, const std::function<void(int worker)>& run);

struct CZRTWorker {
    CZKdTreeBuildBuffers buildBuffers;
    CZKdTreeTraversalState traversal;
    CZRTThreadContext context;
};

// One record for each hardware thread, each starting on its own cache line.
class CZRTThreadData {
public:
    CZRTThreadData(int count, int alignment);
    ~CZRTThreadData();

    int GetCount() const { return int(m_workers.size()); }
    CZRTWorker& GetWorker(int index) const { return *m_workers[index]; }

private:
    std::vector<CZRTWorker*> m_workers;
    int m_alignment;
};

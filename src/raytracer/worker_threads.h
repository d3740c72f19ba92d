// The workers of the ray tracer and what each of them owns.
//
// Threads live for one launch: the pass that starts them waits for all of them. An exception in a worker
// comes out of that wait.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "geometry/kd_tree.h"
#include "raytracer/thread_context.h"

// Runs the function with the numbers 0 to count - 1, one thread each, and comes back when all have ended. One
// worker runs on the calling thread. When the system allows no more threads there are fewer workers, so they
// take their work from a queue.
void ZRunRTWorkers(int count, const std::function<void(int worker)>& run);

struct CZRTWorker {
    CZKdTreeBuildBuffers buildBuffers;
    CZKdTreeTraversalState traversal;
    CZRTThreadContext context;
};

// One record for each hardware thread. Each starts on a cache line of its own.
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

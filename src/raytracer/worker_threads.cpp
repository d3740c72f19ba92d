#include "raytracer/worker_threads.h"

#include <algorithm>
#include <exception>
#include <new>
#include <system_error>
#include <thread>

#include "core/aligned_block.h"

void ZRunRTWorkers(int count, const std::function<void(int worker)>& run) {
    // If several workers throw, only the first worker's exception is passed on.
    std::vector<std::exception_ptr> failures(size_t(std::max(count, 1)));
    auto runOne = [&](int worker) {
        try {
            run(worker);
        } catch (...) {
            failures[worker] = std::current_exception();
        }
    };
    {
        std::vector<std::jthread> threads;
        threads.reserve(failures.size());
        try {
            for (int i = 1; i < count; i++) threads.emplace_back(runOne, i);
        } catch (const std::system_error&) {
            // The system allows no more threads: the workers already started do all the work.
        }
        runOne(0);
    }
    for (const std::exception_ptr& failure : failures)
        if (failure) std::rethrow_exception(failure);
}

CZRTThreadData::CZRTThreadData(int count, int alignment) : m_alignment(alignment) {
    // The alignment must be at least that of the type.
    const CZAlignment blocks(std::max(alignment, int(alignof(CZRTWorker))));
    m_workers.reserve(size_t(count));
    for (int i = 0; i < count; i++) m_workers.push_back(new (blocks.Allocate(sizeof(CZRTWorker))) CZRTWorker);
}

CZRTThreadData::~CZRTThreadData() {
    const CZAlignment blocks(std::max(m_alignment, int(alignof(CZRTWorker))));
    for (CZRTWorker* worker : m_workers) {
        worker->~CZRTWorker();
        blocks.Free(worker);
    }
}

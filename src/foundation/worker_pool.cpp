#include "foundation/worker_pool.h"

#include <algorithm>
#include <system_error>

WorkerThread::WorkerThread() : thread([this] { run(); }) {}

WorkerThread::~WorkerThread() {
    waitDone();
    job = nullptr;
    start.signal();
    thread.join();
}

void WorkerThread::run() {
    while (start.wait(-1) && job) {
        job(argument);
        done.signal();
    }
}

void WorkerThread::post(Job newJob, void* newArgument) {
    job = newJob;
    argument = newArgument;
    posted = true;
    start.signal();
}

void WorkerThread::waitDone() {
    if (posted) {
        done.wait(-1);
        posted = false;
    }
    busy = false;
}

WorkerPool::WorkerPool(int processors, bool disabled) {
    int count = disabled ? 0 : std::clamp(processors, 1, kMaxWorkers);
    try {
        while (int(workers.size()) < count) {
            workers.push_back(std::make_unique<WorkerThread>());
        }
    } catch (const std::system_error&) {
        // The system gives no more threads: the pool works with those it has.
    }
}

int WorkerPool::dispatch(int wanted, WorkerThread** claimed, bool useAll) {
    std::lock_guard guard(lock);
    size_t usable = workers.size() - (useAll || workers.empty() ? 0 : 1);
    int count = 0;
    for (size_t i = 0; i < usable && count < wanted; i++) {
        if (workers[i]->busy) {
            continue;
        }
        if (claimed) {
            workers[i]->busy = true;
            claimed[count] = workers[i].get();
        }
        count++;
    }
    return count;
}

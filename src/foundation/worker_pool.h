#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "foundation/platform_thread.h"

// Threads that take shares of one piece of work, such as bands of a picture, while the caller does a share
// itself. Claim workers with `WorkerPool::dispatch`, `post` a job to each, then `waitDone` for each of them:
// a claimed worker stays busy until then.

class WorkerThread {
  public:
    using Job = void (*)(void* argument);

    WorkerThread();
    ~WorkerThread();

    void post(Job newJob, void* newArgument);
    void waitDone();  // the worker is idle again; returns at once when nothing was posted

  private:
    friend class WorkerPool;
    void run();

    PlatformEvent start, done;
    Job job = nullptr;  // null at the start signal ends the thread
    void* argument = nullptr;
    bool posted = false;
    std::atomic<bool> busy = false;
    std::thread thread;
};

class WorkerPool {
  public:
    static constexpr int kMaxWorkers = 15;

    // A disabled pool has no threads and never hands out a worker.
    WorkerPool(int processors, bool disabled);

    // Claims up to `wanted` idle workers and stores them; without `claimed` it only counts them. Unless
    // `useAll` is set it leaves one worker out, whose processor does the caller's own share.
    int dispatch(int wanted, WorkerThread** claimed, bool useAll);

  private:
    std::mutex lock;
    std::vector<std::unique_ptr<WorkerThread>> workers;
};

#pragma once

#include <sched.h>

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "foundation/platform_thread.h"

// Threads that take shares of one piece of work, such as bands of a picture, while the caller does a share
// itself. `WorkerPool::share` is all that most callers need. By hand: claim workers with `dispatch`, `post` a
// job to each, then `waitDone` for each of them; a claimed worker stays busy until then.

// Each worker sleeps bound to processors of its own and is free to move while it works. Left to itself the
// system often wakes several on one processor, or on the caller's, where they take turns for milliseconds.
class WorkerThread {
  public:
    using Job = void (*)(void* argument);

    WorkerThread(const cpu_set_t& home, const cpu_set_t& everywhere);
    ~WorkerThread();

    void post(Job newJob, void* newArgument);
    void recall();    // takes the job back unless the worker has begun it
    void waitDone();  // the worker is idle again; returns at once when nothing was posted

  private:
    friend class WorkerPool;
    void run();

    const cpu_set_t home_, everywhere_;
    PlatformEvent start_, done_;
    std::atomic<Job> job_ = nullptr;  // until the worker or recall() takes it
    void* argument_ = nullptr;
    bool posted_ = false;
    std::atomic<bool> busy_ = false, ending_ = false;
    std::thread thread_;
};

class WorkerPool {
  public:
    static constexpr int kMaxWorkers = 15;

    // A disabled pool has no threads and never hands out a worker. Others start theirs when one is first
    // asked for: most small movies never do.
    WorkerPool(int processors, bool disabled);

    // Claims up to `wanted` idle workers and stores them; without `claimed` it only counts them. Unless
    // `useAll` is set it leaves one worker out, whose processor does the caller's own share.
    int dispatch(int wanted, WorkerThread** claimed, bool useAll);

    // Calls work(part, thread) once for each of the parts, begun in their order, and returns when all are
    // done. Thread 0 is the caller, and up to `helpers` idle workers have the numbers from 1 on. Whoever is
    // free takes the next part, so a worker that is slow to wake holds nobody up.
    void share(int parts, int helpers, const std::function<void(int part, int thread)>& work);

  private:
    void startWorkers();

    const int count_;
    std::mutex lock_;
    std::vector<std::unique_ptr<WorkerThread>> workers_;
};

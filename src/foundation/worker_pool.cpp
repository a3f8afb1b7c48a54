/*
 * Spreads the parts of one job over a few sleeping threads. `dispatch` marks idle workers as busy
 * under the lock, `post` hands each a function and its argument, and `waitDone` frees the worker
 * again. `share` does all of this around a common part counter, with the caller taking parts too.
 * Whoever swaps `job_` for null first, the worker or `recall`, owns the job.
 */
#include "foundation/worker_pool.h"

#include <algorithm>
#include <system_error>

namespace {

// Where the system refuses, the thread runs where it did.
void bindThisThread(const cpu_set_t& processors) {
    sched_setaffinity(0, sizeof processors, &processors);
}

// The processors are dealt to the workers in turn, until there is none of either left.
cpu_set_t homeOf(int worker, int workers, const cpu_set_t& all) {
    // With 8 processors and 3 workers, worker 0 gets 0, 3 and 6. With 2 processors and 4 workers,
    // workers 0 and 2 share processor 0.
    const int turns = std::min(workers, CPU_COUNT(&all));
    cpu_set_t home{};
    for (int processor = 0, dealt = 0; processor < CPU_SETSIZE; ++processor)
        if (CPU_ISSET(processor, &all) && dealt++ % turns == worker % turns) CPU_SET(processor, &home);
    return home;
}

}  // namespace

// The thread starts inside this constructor; `thread_` is declared last so that `run` finds the
// other members ready.
WorkerThread::WorkerThread(const cpu_set_t& home, const cpu_set_t& everywhere)
    : home_(home), everywhere_(everywhere), thread_([this] { run(); }) {}

WorkerThread::~WorkerThread() {
    waitDone();
    ending_ = true;
    start_.signal();
    thread_.join();
}

void WorkerThread::run() {
    bindThisThread(home_);
    while (start_.wait(-1) && !ending_) {
        const Job taken = job_.exchange(nullptr);
        // A recalled job leaves its start signal behind, which wakes the worker for nothing.
        if (!taken) continue;
        bindThisThread(everywhere_);
        taken(argument_);
        done_.signal();
        bindThisThread(home_);
    }
}

void WorkerThread::post(Job newJob, void* newArgument) {
    // The argument goes first: once `job_` is set the worker may take it.
    argument_ = newArgument;
    job_ = newJob;
    posted_ = true;
    start_.signal();
}

void WorkerThread::recall() {
    if (job_.exchange(nullptr)) posted_ = false;
}

void WorkerThread::waitDone() {
    if (posted_) {
        done_.wait(-1);
        posted_ = false;
    }
    busy_ = false;
}

WorkerPool::WorkerPool(int processors, bool disabled)
    : count_(disabled ? 0 : std::clamp(processors, 1, kMaxWorkers)) {}

void WorkerPool::startWorkers() {
    cpu_set_t all{};
    sched_getaffinity(0, sizeof all, &all);
    try {
        while (int(workers_.size()) < count_) {
            workers_.push_back(
                std::make_unique<WorkerThread>(homeOf(int(workers_.size()), count_, all), all));
        }
    } catch (const std::system_error&) {
        // The system gives no more threads: the pool works with those it has.
    }
}

int WorkerPool::dispatch(int wanted, WorkerThread** claimed, bool useAll) {
    if (wanted <= 0) return 0;
    std::lock_guard guard(lock_);
    if (workers_.empty()) startWorkers();
    const int idle = int(std::ranges::count_if(workers_, [](const auto& worker) { return !worker->busy_; }));
    // Even if the worker at the caller's processor is busy, this limit leaves one idle worker out.
    wanted = std::min(wanted, useAll ? idle : idle - 1);
    const int here = sched_getcpu();
    bool leavesOneOut = !useAll;
    int count = 0;
    for (size_t i = 0; i < workers_.size() && count < wanted; i++) {
        if (workers_[i]->busy_) continue;
        if (leavesOneOut && CPU_ISSET(here, &workers_[i]->home_)) {
            leavesOneOut = false;
            continue;
        }
        if (claimed) {
            workers_[i]->busy_ = true;
            claimed[count] = workers_[i].get();
        }
        count++;
    }
    return count;
}

void WorkerPool::share(int parts, int helpers, const std::function<void(int part, int thread)>& work) {
    std::atomic<int> nextPart = 0, nextThread = 1;
    auto takeParts = [&](int thread) {
        // The counter runs past `parts`, by one for each thread that finds nothing left.
        for (int part; (part = nextPart++) < parts;) work(part, thread);
    };
    auto help = [&] { takeParts(nextThread++); };

    WorkerThread* claimed[kMaxWorkers];
    const int count = dispatch(std::min(helpers, parts - 1), claimed, false);
    for (int i = 0; i < count; ++i)
        claimed[i]->post([](void* f) { (*static_cast<decltype(help)*>(f))(); }, &help);
    takeParts(0);
    // Jobs not yet begun are taken back before any waiting, so a worker still asleep costs no
    // time. The others use this function's locals, so it must not return before they are done.
    for (int i = 0; i < count; ++i) claimed[i]->recall();
    for (int i = 0; i < count; ++i) claimed[i]->waitDone();
}

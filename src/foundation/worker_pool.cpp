#include "foundation/worker_pool.h"

#include <algorithm>
#include <system_error>

WorkerThread::WorkerThread() : thread([this] { run(); }) {}

WorkerThread::~WorkerThread() {
    waitDone();
    ending = true;
    start.signal();
    thread.join();
}

void WorkerThread::run() {
    while (start.wait(-1) && !ending) {
        const Job taken = job.exchange(nullptr);
        if (!taken) continue;
        taken(argument);
        done.signal();
    }
}

void WorkerThread::post(Job newJob, void* newArgument) {
    argument = newArgument;
    job = newJob;
    posted = true;
    start.signal();
}

void WorkerThread::recall() {
    if (job.exchange(nullptr)) posted = false;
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

void WorkerPool::share(int parts, int helpers, const std::function<void(int part, int thread)>& work) {
    std::atomic<int> nextPart = 0, nextThread = 1;
    auto takeParts = [&](int thread) {
        for (int part; (part = nextPart++) < parts;) work(part, thread);
    };
    auto help = [&] { takeParts(nextThread++); };

    WorkerThread* claimed[kMaxWorkers];
    const int count = dispatch(std::min(helpers, parts - 1), claimed, false);
    for (int i = 0; i < count; ++i)
        claimed[i]->post([](void* f) { (*static_cast<decltype(help)*>(f))(); }, &help);
    takeParts(0);
    for (int i = 0; i < count; ++i) claimed[i]->recall();
    for (int i = 0; i < count; ++i) claimed[i]->waitDone();
}

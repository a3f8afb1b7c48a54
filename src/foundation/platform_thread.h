#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

// Locks, events and threads for what runs beside the script thread. None of these threads may touch collected
// memory.

// None, which cannot be joined, when the system gives no more threads.
template <class Work>
std::thread tryThread(Work work) {
    try {
        return std::thread(std::move(work));
    } catch (const std::system_error&) {
        return {};
    }
}

// A recursive lock that can be retired: after `destroy`, lock and unlock do nothing.
class RecursiveMutex {
  public:
    void lock();
    void unlock();
    void destroy();  // nothing happens while another thread holds the lock

  private:
    std::recursive_mutex mutex_;
    std::atomic<bool> valid_ = true;
};

// A flag that one thread sets and another waits for. The wait clears it; a signal before the wait is kept,
// several signals before it count as one.
class PlatformEvent {
  public:
    void signal();
    bool wait(int ms);  // -1 waits for ever; false: nothing was signalled in time

  private:
    std::mutex mutex_;
    std::condition_variable wake_;
    bool signalled_ = false;
};

// A detached thread, which is asked to end and never forced. What it shares with its owner lives until both
// are done with it; what `argument` points to is the owner's care.
class PlatformThread {
  public:
    PlatformThread() = default;
    PlatformThread(const PlatformThread&) = delete;
    PlatformThread& operator=(const PlatformThread&) = delete;
    ~PlatformThread() { destroy(); }

    bool start(void (*entry)(void*),
               void* argument);  // false while it runs, or when the system gives no thread
    bool isRunning() const;
    bool stop(int ms);  // asks it to end and waits that long; true when it has ended
    void destroy() { stop(2000); }

    // For the thread itself: should it end? It needs no owner for that, who may have stopped waiting.
    static bool stopRequested();

  private:
    struct State;
    std::shared_ptr<State> state_;
};

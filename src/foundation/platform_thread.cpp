/*
 * Guards, wakes and runs what works beside the script thread. A started thread and its owner share
 * one state, through which the owner asks for the end and the thread reports it, so either may go
 * first. The entry function has to poll `stopRequested`, since nothing interrupts it.
 */
#include "foundation/platform_thread.h"

#include <chrono>

#include "memory/plain_account.h"

void RecursiveMutex::lock() {
    if (!valid_) {
        return;
    }
    mutex_.lock();
    if (!valid_) {  // retired while this thread waited
        mutex_.unlock();
    }
}

void RecursiveMutex::unlock() {
    if (valid_) {
        mutex_.unlock();
    }
}

void RecursiveMutex::destroy() {
    if (mutex_.try_lock()) {
        valid_ = false;
        mutex_.unlock();
    }
}

void PlatformEvent::signal() {
    std::lock_guard guard(mutex_);
    signalled_ = true;
    wake_.notify_one();  // under the lock: the waiter may destroy the event as soon as it wakes
}

bool PlatformEvent::wait(int ms) {
    std::unique_lock guard(mutex_);
    auto isSignalled = [this] { return signalled_; };
    if (ms < 0) {
        wake_.wait(guard, isSignalled);
    } else {
        // The predicate is tested again after a wake-up, so a spurious one does not end the wait
        // early.
        wake_.wait_for(guard, std::chrono::milliseconds(ms), isSignalled);
    }
    return std::exchange(signalled_, false);
}

struct PlatformThread::State {
    std::mutex mutex;
    std::condition_variable ended;
    bool running = true;
    std::atomic<bool> stopRequested = false;

    static thread_local const State* current;  // kept alive by its thread
};

thread_local const PlatformThread::State* PlatformThread::State::current;

bool PlatformThread::start(void (*entry)(void*), void* argument) {
    if (isRunning()) {
        return false;
    }
    auto shared = std::make_shared<State>();
    // The closure holds its own reference, so the state outlives an owner that gave up waiting in
    // `stop`.
    std::thread thread = tryThread(PlainAccount::sharing([shared, entry, argument] {
        State::current = shared.get();
        entry(argument);
        // Changed under the mutex, or `stop` could test `running` just before and then sleep
        // through the notification.
        std::lock_guard guard(shared->mutex);
        shared->running = false;
        shared->ended.notify_all();
    }));
    if (!thread.joinable()) return false;
    thread.detach();
    state_ = shared;
    return true;
}

bool PlatformThread::isRunning() const {
    if (!state_) {
        return false;
    }
    std::lock_guard guard(state_->mutex);
    return state_->running;
}

bool PlatformThread::stop(int ms) {
    if (!state_) {
        return true;
    }
    state_->stopRequested = true;
    std::unique_lock guard(state_->mutex);
    return state_->ended.wait_for(guard, std::chrono::milliseconds(ms), [this] { return !state_->running; });
}

// `current` is null in threads that `start` did not make, so for them the answer is false.
bool PlatformThread::stopRequested() {
    return State::current && State::current->stopRequested;
}

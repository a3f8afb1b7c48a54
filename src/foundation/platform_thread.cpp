#include "foundation/platform_thread.h"

#include <chrono>
#include <system_error>
#include <thread>
#include <utility>

#include "memory/plain_account.h"

void RecursiveMutex::lock() {
    if (!valid) {
        return;
    }
    mutex.lock();
    if (!valid) {  // retired while this thread waited
        mutex.unlock();
    }
}

void RecursiveMutex::unlock() {
    if (valid) {
        mutex.unlock();
    }
}

void RecursiveMutex::destroy() {
    if (mutex.try_lock()) {
        valid = false;
        mutex.unlock();
    }
}

void PlatformEvent::signal() {
    std::lock_guard guard(mutex);
    signalled = true;
    wake.notify_one();  // under the lock: the waiter may destroy the event as soon as it wakes
}

bool PlatformEvent::wait(int ms) {
    std::unique_lock guard(mutex);
    auto isSignalled = [this] { return signalled; };
    if (ms < 0) {
        wake.wait(guard, isSignalled);
    } else {
        wake.wait_for(guard, std::chrono::milliseconds(ms), isSignalled);
    }
    return std::exchange(signalled, false);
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
    try {
        std::thread(PlainAccount::sharing([shared, entry, argument] {
            State::current = shared.get();
            entry(argument);
            std::lock_guard guard(shared->mutex);
            shared->running = false;
            shared->ended.notify_all();
        })).detach();
    } catch (const std::system_error&) {
        return false;
    }
    state = shared;
    return true;
}

bool PlatformThread::isRunning() const {
    if (!state) {
        return false;
    }
    std::lock_guard guard(state->mutex);
    return state->running;
}

bool PlatformThread::stop(int ms) {
    if (!state) {
        return true;
    }
    state->stopRequested = true;
    std::unique_lock guard(state->mutex);
    return state->ended.wait_for(guard, std::chrono::milliseconds(ms), [this] { return !state->running; });
}

bool PlatformThread::stopRequested() {
    return State::current && State::current->stopRequested;
}

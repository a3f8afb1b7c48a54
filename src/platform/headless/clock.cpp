/*
 * Gives a steady clock that moves only by moveClock, or along with the machine's clock while
 * useRealClock is on. The wall clock is kept as its distance from the steady one, so both move
 * together and setting it leaves microseconds alone.
 */
#include "platform/host/clock.h"

#include <time.h>

#include <atomic>

#include "platform/headless/headless.h"
#include "platform/headless/state.h"

namespace host {
namespace {

// Neither clock starts near 0, where texts keep "never".
std::atomic<uint64_t> stepped = 1'000'000'000;
std::atomic<uint64_t> realStart = 0;  // the machine's clock when the real one was switched on; 0: it is off
std::atomic<double> wallStart = 1262304000000.0 - 1'000'000;  // 1 January 2010, less the steady clock's start

thread_local char threadMark;
std::atomic<const char*> mainThread = nullptr;

uint64_t machineClock() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return uint64_t(now.tv_sec) * 1'000'000 + now.tv_nsec / 1000;
}

}  // namespace

void becomeMainThread() {
    mainThread = &threadMark;
}

bool isMainThread() {
    const char* none = nullptr;
    // If no main thread is set yet, the first to ask becomes it. Otherwise the exchange fails and
    // puts the stored mark into none, to be compared.
    return mainThread.compare_exchange_strong(none, &threadMark) || none == &threadMark;
}

void moveClock(uint64_t microseconds) {
    stepped += microseconds;
}

uint64_t microseconds() {
    const uint64_t start = realStart;
    return stepped + (start ? machineClock() - start : 0);
}

double wallClockMs() {
    return wallStart + double(microseconds()) / 1000;
}

void setWallClock(double ms) {
    wallStart = ms - double(microseconds()) / 1000;
}

void useRealClock(bool on) {
    const uint64_t now = machineClock();
    // Keeps the real time that has passed, so the clock does not jump back when switched off.
    if (realStart) stepped += now - realStart;
    realStart = on ? now : 0;
}

void sleepMs(int ms) {
    if (ms <= 0) return;
    const timespec time = {ms / 1000, ms % 1000 * 1'000'000L};
    nanosleep(&time, nullptr);
    // The real clock has counted the sleep already; the stepped one must be moved.
    if (isMainThread() && !realStart) moveClock(uint64_t(ms) * 1000);
}

}  // namespace host

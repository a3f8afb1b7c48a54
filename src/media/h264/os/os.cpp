/*
 * Publishes how many lines are finished and puts readers to sleep until enough are.
 */
#include "media/h264/os/os.h"

void H264Progress::signal(int finishedLines) {
    if (finishedLines <= lines_.load(std::memory_order_relaxed)) return;
    {
        // Without the lock, a reader between its check and its sleep would miss the wake-up.
        std::lock_guard lock(mutex_);
        lines_.store(finishedLines, std::memory_order_release);
    }
    changed_.notify_all();
}

void H264Progress::waitSlowly(int neededLines) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return lines_.load(std::memory_order_acquire) >= neededLines; });
}

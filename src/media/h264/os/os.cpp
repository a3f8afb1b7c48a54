#include "media/h264/os/os.h"

void H264Progress::signal(int finishedLines) {
    if (finishedLines <= lines.load(std::memory_order_relaxed)) return;
    {
        std::lock_guard lock(mutex);
        lines.store(finishedLines, std::memory_order_release);
    }
    changed.notify_all();
}

void H264Progress::waitSlowly(int neededLines) {
    std::unique_lock lock(mutex);
    changed.wait(lock, [&] { return lines.load(std::memory_order_acquire) >= neededLines; });
}

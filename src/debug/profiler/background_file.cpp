/*
 * Passes filled vectors through a bounded queue to one thread, which writes them in order and
 * hands the vectors back for reuse. One lock guards the queue, the spares and both flags.
 */
#include "debug/profiler/background_file.h"

#include <chrono>
#include <utility>

// thread_ is the last member, so the lock, the conditions and the queue exist before run() uses
// them.
BackgroundFile::BackgroundFile(PlatformFileWriter* file) : file_(file), thread_([this] { run(); }) {}

BackgroundFile::~BackgroundFile() {
    {
        const std::lock_guard guard(lock_);
        ends_ = true;
    }
    added_.notify_one();
    thread_.join();
}

bool BackgroundFile::write(std::vector<uint8_t>& bytes, size_t count) {
    std::unique_lock guard(lock_);
    // This wait also ends after a failure, because run() goes on taking pieces and merely skips
    // writing them.
    written_.wait(guard, [this] { return waiting_.size() < kMostWaiting; });
    if (failed_) return false;
    waiting_.push_back({std::move(bytes), count});
    bytes.clear();
    if (!spare_.empty()) {
        bytes = std::move(spare_.back());
        spare_.pop_back();
    }
    const bool isMuch = waiting_.size() >= kWorthWaking;
    guard.unlock();
    if (isMuch) added_.notify_one();
    return true;
}

// Waking this thread costs the other one time, so it is done for several pieces at once. A few are found
// without.
void BackgroundFile::run() {
    constexpr std::chrono::milliseconds kLooksAgain(50);
    std::unique_lock guard(lock_);
    for (;;) {
        while (waiting_.empty() && !ends_) added_.wait_for(guard, kLooksAgain);
        if (waiting_.empty()) return;
        Piece piece = std::move(waiting_.front());
        waiting_.pop_front();
        const bool wanted = !failed_;
        // Writing happens without the lock, so that write() can queue more meanwhile.
        guard.unlock();
        const bool written = wanted && file_->write(piece.bytes.data(), uint32_t(piece.count));
        guard.lock();
        failed_ |= !written;
        spare_.push_back(std::move(piece.bytes));
        written_.notify_one();
    }
}

/*
 * Gathers small writes and passes them on in multiples of 256 KiB.
 */
#include "debug/profiler/paged_file.h"

bool PagedFile::write(std::span<const uint8_t> bytes) {
    constexpr size_t kPiece = 256 << 10;
    if (!file_) return false;
    waiting_.insert(waiting_.end(), bytes.begin(), bytes.end());
    // With 600 KiB waiting, 600 / 256 * 256 gives 512 written, and 88 stay.
    if (waiting_.size() >= kPiece) writeWaiting(waiting_.size() / kPiece * kPiece);
    return file_ != nullptr;
}

void PagedFile::writeWaiting(size_t count) {
    if (file_ && !file_->write(waiting_.data(), uint32_t(count))) file_.reset();
    waiting_.erase(waiting_.begin(), waiting_.begin() + ptrdiff_t(count));
}

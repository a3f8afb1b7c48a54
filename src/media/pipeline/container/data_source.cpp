/*
 * Keeps the bytes of a media file as they arrive, in memory pages or in a file. append and read do
 * the locking and the range checks, and leave the storage to the writeAt and readAt of the derived
 * class. Data is only added at the end, and size_ grows only after a write has succeeded.
 */
#include "media/pipeline/container/data_source.h"

#include <algorithm>

#include "foundation/file_system.h"
#include "memory/plain_heap.h"

bool MediaDataSource::append(std::span<const uint8_t> data) {
    const std::lock_guard guard(lock_);
    // After a failed write size_ is unchanged, so another append starts at the same offset.
    if (!data.empty() && !writeAt(size_, data)) return false;
    // A server that packs its reply declares less than comes.
    if (size_ + data.size() > totalLength_) totalLength_ = kUnknownLength;
    size_ += data.size();
    return true;
}

bool MediaDataSource::read(uint64_t offset, std::span<uint8_t> out) {
    const std::lock_guard guard(lock_);
    return holds(offset, out.size()) && (out.empty() || readAt(offset, out));
}

bool MediaDataSource::readOnto(uint64_t offset, uint64_t count, std::vector<uint8_t>& out) {
    // Checked before the resize, so a senseless count from a file cannot ask for memory.
    if (!holds(offset, count) || count > kMaxPlainBlock) return false;
    out.resize(out.size() + count);
    return read(offset, std::span(out).last(count));
}

bool MediaMemorySource::readAt(uint64_t offset, std::span<uint8_t> out) {
    while (!out.empty()) {
        // Goes no further than the end of the page: 10 bytes before it, the first round copies at
        // most 10.
        const size_t count = std::min(out.size(), kPageSize - offset % kPageSize);
        std::copy_n(&pages_[offset / kPageSize][offset % kPageSize], count, out.data());
        out = out.subspan(count);
        offset += count;
    }
    return true;
}

bool MediaMemorySource::writeAt(uint64_t offset, std::span<const uint8_t> data) {
    while (!data.empty()) {
        // Since data is added in order, the offset is at most one page beyond those that exist.
        if (offset / kPageSize == pages_.size()) {
            uint8_t* const page = pages_.size() < kMostPages ? allocArray<uint8_t>(kPageSize) : nullptr;
            if (!page) return false;
            pages_.emplace_back(page);
        }
        const size_t count = std::min(data.size(), kPageSize - offset % kPageSize);
        std::copy_n(data.data(), count, &pages_[offset / kPageSize][offset % kPageSize]);
        data = data.subspan(count);
        offset += count;
    }
    return true;
}

MediaFileSource::MediaFileSource(std::unique_ptr<PlatformFileStream> file) : file_(std::move(file)) {
    int64_t size;
    if (file_->getSize(size)) setSize(uint64_t(size));
}

MediaFileSource::~MediaFileSource() = default;

bool MediaFileSource::seekTo(uint64_t offset) {
    int64_t position;
    return file_->seek(int64_t(offset), PlatformFile::kFromStart, position);
}

bool MediaFileSource::readAt(uint64_t offset, std::span<uint8_t> out) {
    uint32_t count;
    // A short read counts as a failure.
    return seekTo(offset) && file_->read(out.data(), uint32_t(out.size()), count) && count == out.size();
}

bool MediaFileSource::writeAt(uint64_t offset, std::span<const uint8_t> data) {
    return seekTo(offset) && file_->write(data.data(), uint32_t(data.size()));
}

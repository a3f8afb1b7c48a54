/*
 * Keeps queued bytes in one block used as a ring, where start_ marks the oldest byte and size_
 * tells how many follow it, modulo capacity_. append() has reserve() enlarge the block before it
 * copies anything. read() copies out through readableSpans() and leaves the moving of start_ to
 * consume().
 */
#include "net/io/byte_ring_buffer.h"

#include <algorithm>
#include <cassert>
#include <cstring>

#include "memory/plain_blocks.h"

// Answers where the next bytes go. The library's copies of spans go byte by byte.
static uint8_t* copyTo(uint8_t* out, std::span<const uint8_t> bytes) {
    if (!bytes.empty()) std::memcpy(out, bytes.data(), bytes.size());
    return out + bytes.size();
}

ByteRingBuffer::Spans ByteRingBuffer::readableSpans() const {
    const size_t first = std::min(size_, capacity_ - start_);
    return {{data_.get() + start_, first}, {data_.get(), size_ - first}};
}

// The system moves large blocks without copying them. What has wrapped around then goes on behind the rest.
bool ByteRingBuffer::reserve(size_t count) {
    constexpr size_t kSmallest = 8192;
    const size_t capacity = std::max({capacity_ + count, 2 * capacity_, kSmallest});
    const size_t wrapped = readableSpans().second.size();
    auto* const data = static_cast<uint8_t*>(resizeBlock(data_.get(), capacity));
    if (!data) return false;
    (void)data_.release();
    data_.reset(data);
    // The wrapped part is shorter than the old capacity and the new one is at least twice that, so
    // it fits. With capacity 8192, start_ 8000 and size_ 500, 308 bytes go to offset 8192.
    copyTo(data + capacity_, {data, wrapped});
    capacity_ = capacity;
    return true;
}

bool ByteRingBuffer::append(std::span<const uint8_t> bytes) {
    // Equality reserves too, so even an empty append to a new buffer leaves capacity_ above zero
    // for the modulo below.
    if (size_ + bytes.size() >= capacity_ && !reserve(bytes.size())) return false;
    const size_t end = (start_ + size_) % capacity_, first = std::min(bytes.size(), capacity_ - end);
    copyTo(&data_[end], bytes.first(first));
    copyTo(data_.get(), bytes.subspan(first));
    size_ += bytes.size();
    return true;
}

bool ByteRingBuffer::consume(size_t count) {
    if (count > size_) return false;
    size_ -= count;
    start_ = size_ ? (start_ + count) % capacity_ : 0;
    return true;
}

void ByteRingBuffer::read(std::span<uint8_t> out) {
    assert(out.size() <= size_);
    const auto [first, second] = readableSpans();
    const size_t head = std::min(out.size(), first.size());
    copyTo(copyTo(out.data(), first.first(head)), second.first(out.size() - head));
    consume(out.size());
}

#include "net/io/byte_ring_buffer.h"

#include <algorithm>
#include <new>

ByteRingBuffer::Spans ByteRingBuffer::readableSpans() const {
    const size_t first = std::min(size_, capacity_ - start_);
    return {{data_.get() + start_, first}, {data_.get(), size_ - first}};
}

bool ByteRingBuffer::reserve(size_t count) {
    constexpr size_t kSmallest = 8192;
    const size_t capacity = std::max({capacity_ + count, 2 * capacity_, kSmallest});
    std::unique_ptr<uint8_t[]> data(new (std::nothrow) uint8_t[capacity]);
    if (!data) return false;
    const auto [first, second] = readableSpans();
    std::ranges::copy(second, std::ranges::copy(first, data.get()).out);
    data_ = std::move(data);
    capacity_ = capacity;
    start_ = 0;
    return true;
}

bool ByteRingBuffer::append(std::span<const uint8_t> bytes) {
    if (size_ + bytes.size() >= capacity_ && !reserve(bytes.size())) return false;
    const size_t end = (start_ + size_) % capacity_, first = std::min(bytes.size(), capacity_ - end);
    std::ranges::copy(bytes.first(first), &data_[end]);
    std::ranges::copy(bytes.subspan(first), data_.get());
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
    const auto [first, second] = readableSpans();
    const size_t head = std::min(out.size(), first.size());
    std::ranges::copy(first.first(head), out.begin());
    std::ranges::copy(second.first(out.size() - head), out.begin() + ptrdiff_t(head));
    consume(out.size());
}

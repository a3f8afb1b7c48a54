#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

// Bytes of messages and files, which grow at their end. Numbers are little-endian.
class ByteWriter {
  public:
    void writeU8(uint8_t value) { append(&value, sizeof value); }
    void writeU16(uint16_t value) { append(&value, sizeof value); }
    void writeU32(uint32_t value) { append(&value, sizeof value); }
    void writeInt32(int32_t value) { append(&value, sizeof value); }
    void writeF64(double value) { append(&value, sizeof value); }
    void writeCString(const char* text) {  // with its 0 byte; null counts as empty
        append(text ? text : "", (text ? std::strlen(text) : 0) + 1);
    }
    void writeBytes(std::span<const uint8_t> bytes) { append(bytes.data(), bytes.size()); }
    void overwriteU32(size_t at, uint32_t value) { std::memcpy(&bytes_[at], &value, sizeof value); }

    std::span<const uint8_t> bytes() const { return {bytes_.data(), size_}; }
    size_t size() const { return size_; }
    void truncate(size_t size) { size_ = std::min(size, size_); }
    void clear() {  // a large block goes back
        constexpr size_t kUsual = 1 << 16;
        size_ = 0;
        if (bytes_.size() > kUsual) bytes_ = {};
    }

  private:
    void append(const void* data, size_t count) {
        if (count > bytes_.size() - size_) [[unlikely]]
            makeRoom(count);
        std::copy_n(static_cast<const uint8_t*>(data), count, bytes_.data() + size_);
        size_ += count;
    }
    void makeRoom(size_t count) {
        constexpr size_t kAtFirst = 64;
        bytes_.resize(std::max({kAtFirst, 2 * bytes_.size(), size_ + count}));
    }

    std::vector<uint8_t> bytes_;  // and the room behind them: most writes are small and come by the million
    size_t size_ = 0;
};

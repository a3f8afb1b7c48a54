#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

// Bytes of messages and files, which grow at their end. Numbers are little-endian.
class ByteWriter {
  public:
    void writeU8(uint8_t value) { bytes_.push_back(value); }
    void writeU16(uint16_t value) { append(&value, sizeof value); }
    void writeU32(uint32_t value) { append(&value, sizeof value); }
    void writeInt32(int32_t value) { append(&value, sizeof value); }
    void writeF64(double value) { append(&value, sizeof value); }
    void writeCString(const char* text) {  // with its 0 byte; null counts as empty
        append(text ? text : "", (text ? std::strlen(text) : 0) + 1);
    }
    void writeBytes(std::span<const uint8_t> bytes) { append(bytes.data(), bytes.size()); }
    void overwriteU32(size_t at, uint32_t value) { std::memcpy(&bytes_[at], &value, sizeof value); }

    std::span<const uint8_t> bytes() const { return bytes_; }
    size_t size() const { return bytes_.size(); }
    void truncate(size_t size) { bytes_.resize(size); }
    void clear() {  // a large block goes back
        constexpr size_t kUsual = 1 << 16;
        bytes_.clear();
        if (bytes_.capacity() > kUsual) bytes_ = {};
    }

  private:
    void append(const void* data, size_t count) {
        const auto* first = static_cast<const uint8_t*>(data);
        bytes_.insert(bytes_.end(), first, first + count);
    }

    std::vector<uint8_t> bytes_;
};

#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

// Numbers with their most significant byte first, as networks and media files have them.

// Reads bytes that it does not own. A read past the end gives zero or nothing, and so does every read after
// it: a caller may read a whole record and ask failed() once.
class BigEndianReader {
  public:
    explicit BigEndianReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    bool failed() const { return position_ > bytes_.size(); }
    uint64_t position() const { return position_; }  // beyond the end after a failure
    size_t remaining() const { return failed() ? 0 : bytes_.size() - position_; }

    uint8_t readU8() { return uint8_t(readNumber(1)); }
    uint16_t readU16() { return uint16_t(readNumber(2)); }
    uint32_t readU24() { return uint32_t(readNumber(3)); }
    uint32_t readU32() { return uint32_t(readNumber(4)); }
    uint64_t readU64() { return readNumber(8); }
    double readDouble() { return std::bit_cast<double>(readU64()); }
    uint64_t readNumber(uint32_t byteCount) {
        uint64_t value = 0;
        for (const uint8_t byte : readBytes(byteCount)) value = value << 8 | byte;
        return value;
    }

    std::span<const uint8_t> readBytes(uint32_t count) {
        position_ += count;
        return failed() ? std::span<const uint8_t>() : bytes_.subspan(position_ - count, count);
    }
    std::span<const uint8_t> readUpTo(uint64_t count) {  // fewer at the end, which is no failure
        count = std::min<uint64_t>(count, remaining());
        position_ += count;
        return count ? bytes_.subspan(position_ - count, count) : std::span<const uint8_t>();
    }
    std::span<const uint8_t> readRest() { return readUpTo(remaining()); }
    void skip(uint32_t count) { position_ += count; }

  private:
    std::span<const uint8_t> bytes_;
    uint64_t position_ = 0;
};

inline std::string_view asText(std::span<const uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

inline std::span<const uint8_t> asBytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

class BigEndianWriter {
  public:
    void writeU8(uint8_t value) { bytes.push_back(value); }
    void writeU16(uint16_t value) { writeNumber(value, 2); }
    void writeU24(uint32_t value) { writeNumber(value, 3); }
    void writeU32(uint32_t value) { writeNumber(value, 4); }
    void writeDouble(double value) { writeNumber(std::bit_cast<uint64_t>(value), 8); }
    void writeNumber(uint64_t value, uint32_t byteCount) {
        while (byteCount--) bytes.push_back(uint8_t(value >> 8 * byteCount));
    }
    void writeBytes(std::span<const uint8_t> data) { bytes.insert(bytes.end(), data.begin(), data.end()); }

    // For a length that is known only after what it counts.
    void replaceNumber(size_t position, uint64_t value, uint32_t byteCount) {
        while (byteCount--) bytes[position++] = uint8_t(value >> 8 * byteCount);
    }

    std::vector<uint8_t> bytes;
};

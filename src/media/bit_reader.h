#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// A reader of big-endian bit strings. It never touches a byte outside its data: what lies behind the end
// reads as zeros, and `bitsLeft` turns negative there. Loops over input ask `bitsLeft`.
class CodecBitReader {
  public:
    CodecBitReader() = default;
    CodecBitReader(const uint8_t* data, size_t bits) : start_(data), bytes_((bits + 7) / 8), bits_(bits) {}
    explicit CodecBitReader(std::span<const uint8_t> data) : CodecBitReader(data.data(), data.size() * 8) {}

    // The next 32 bits without consuming them.
    uint32_t peek() const {
        size_t byte = position_ >> 3;
        unsigned shift = position_ & 7;
        if (byte + 8 <= bytes_) [[likely]] {
            uint64_t word;
            __builtin_memcpy(&word, start_ + byte, 8);
            return uint32_t(__builtin_bswap64(word) << shift >> 32);
        }
        uint64_t word = 0;
        for (unsigned i = 0; i < 5; i++) word = word << 8 | (byte + i < bytes_ ? start_[byte + i] : 0);
        return uint32_t(word >> (8 - shift));
    }
    uint32_t peek(unsigned count) const { return count ? peek() >> (32 - count) : 0; }
    void skip(size_t count) { position_ += count; }

    uint32_t read(unsigned count) {  // 0 to 32 bits
        uint32_t value = peek(count);
        position_ += count;
        return value;
    }
    int32_t readSigned(unsigned count) {  // 1 to 32 bits of two's complement
        return int32_t(read(count) << (32 - count)) >> (32 - count);
    }
    uint32_t flag() { return read(1); }

    size_t bitPosition() const { return position_; }
    int64_t bitsLeft() const { return int64_t(bits_) - int64_t(position_); }
    void alignToByte() { position_ = (position_ + 7) & ~size_t(7); }
    const uint8_t* data() const { return start_; }
    size_t size() const { return bytes_; }

  private:
    const uint8_t* start_ = nullptr;
    size_t bytes_ = 0;
    size_t bits_ = 0;
    size_t position_ = 0;
};

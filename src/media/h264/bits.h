#pragma once

#include <cstddef>
#include <cstdint>

// A reader of big-endian bit strings with Exp-Golomb codes, over a NAL payload whose emulation prevention
// bytes are gone. It never touches a byte outside the payload: what lies behind the end reads as zeros, and
// `bitsLeft` turns negative there. Loops over input ask `bitsLeft`.

class H264BitReader {
  public:
    H264BitReader() = default;
    // `bits` ends behind the stop bit; see `h264PayloadBits`.
    H264BitReader(const uint8_t* data, size_t bits) : start(data), bytes((bits + 7) / 8), totalBits(bits) {}

    // The next 32 bits without consuming them.
    uint32_t peek() const {
        size_t byte = position >> 3;
        unsigned shift = position & 7;
        if (byte + 8 <= bytes) {
            uint64_t word;
            __builtin_memcpy(&word, start + byte, 8);
            return uint32_t(__builtin_bswap64(word) << shift >> 32);
        }
        uint64_t word = 0;
        for (unsigned i = 0; i < 5; i++) word = word << 8 | (byte + i < bytes ? start[byte + i] : 0);
        return uint32_t(word >> (8 - shift));
    }
    uint32_t peek(unsigned count) const { return count ? peek() >> (32 - count) : 0; }
    void skip(size_t count) { position += count; }

    uint32_t read(unsigned count) {  // 0 to 32 bits
        uint32_t value = peek(count);
        position += count;
        return value;
    }
    uint32_t flag() { return read(1); }

    uint32_t ue() {  // codes of up to 32 leading zeros; longer ones give 0xFFFFFFFF
        uint32_t next = peek();
        if (next) {
            unsigned zeros = __builtin_clz(next);
            position += zeros;
            if (zeros < 16) {
                position += zeros + 1;
                return (next << zeros >> (31 - zeros)) - 1;
            }
            return read(zeros + 1) - 1;
        }
        position += 65;
        return UINT32_MAX;
    }
    int32_t se() {
        uint32_t code = ue();
        return code & 1 ? int32_t(code / 2 + 1) : -int32_t(code / 2);
    }

    size_t bitPosition() const { return position; }
    int64_t bitsLeft() const { return int64_t(totalBits) - int64_t(position); }  // the stop bit counts
    void alignToByte() { position = (position + 7) & ~size_t(7); }
    const uint8_t* data() const { return start; }
    size_t size() const { return bytes; }

  private:
    const uint8_t* start = nullptr;
    size_t bytes = 0;
    size_t totalBits = 0;
    size_t position = 0;
};

// The bits of a payload up to and including its stop bit (its last 1 bit); 0 when there is none.
size_t h264PayloadBits(const uint8_t* data, size_t size);

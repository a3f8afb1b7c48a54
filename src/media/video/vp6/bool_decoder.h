#pragma once

#include <cstdint>
#include <cstring>
#include <span>

namespace vp6 {

// The binary arithmetic decoder. Behind the end of its data it goes on with zeros. It is small, so that a
// loop can keep a copy in registers.
class BoolDecoder {
  public:
    BoolDecoder() = default;
    explicit BoolDecoder(std::span<const uint8_t> data) : next_(data.data()), end_(next_ + data.size()) {}

    [[gnu::always_inline]] bool read(unsigned probability) {
        if (spareBits_ < 0) [[unlikely]]
            fill();
        const uint32_t split = 1 + ((range_ - 1) * probability >> 8);
        const uint64_t threshold = uint64_t(split) << kWindowShift;
        if (value_ >= threshold) {
            value_ -= threshold;
            normalise(range_ - split);
            return true;
        }
        normalise(split);
        return false;
    }

    // Always takes one bit of the data, which read(128) does not: the two cannot stand in for each other.
    [[gnu::always_inline]] bool readEven() {
        if (spareBits_ < 0) [[unlikely]]
            fill();
        const uint32_t split = (range_ + 1) >> 1;
        const bool bit = value_ >= uint64_t(split) << kWindowShift;
        const uint32_t mask = -uint32_t(bit);  // nobody can predict such a bit, so there is no branch on it
        value_ = (value_ - (uint64_t(split & mask) << kWindowShift)) << 1;
        range_ = 2 * (split - (range_ & 1 & mask));
        spareBits_--;
        return bit;
    }

    int readBits(int count) {
        int value = 0;
        while (count--) value = 2 * value + readEven();
        return value;
    }

  private:
    static constexpr int kWindowShift = 56;  // the top byte of the value is compared with the range

    [[gnu::always_inline]] void normalise(uint32_t range) {
        const int shift = __builtin_clz(range) - 24;
        range_ = range << shift;
        value_ <<= shift;
        spareBits_ -= shift;
    }

    [[gnu::always_inline]] void fill() {
        constexpr int kBytes = 7;
        uint64_t word = 0;
        if (end_ - next_ > kBytes) [[likely]] {
            memcpy(&word, next_, sizeof word);
            word = __builtin_bswap64(word) >> 8;
            next_ += kBytes;
        } else {
            for (int i = 0; i < kBytes; i++) word = word << 8 | (next_ < end_ ? *next_++ : 0);
        }
        value_ |= word << -spareBits_;
        spareBits_ += 8 * kBytes;
    }

    const uint8_t *next_ = nullptr, *end_ = nullptr;
    uint64_t value_ = 0;
    uint32_t range_ = 255;  // 128 to 256
    int spareBits_ = -8;    // of the value, below its top byte
};

}  // namespace vp6

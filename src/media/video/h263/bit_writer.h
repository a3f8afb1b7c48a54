/*
 * Packs bit strings into bytes, highest bit first. Bits of an unfinished byte wait in pending_, so
 * alignToByte() must follow the last put() to bring them out.
 */
#pragma once

#include <cstdint>
#include <span>

#include "media/prefix_code.h"

namespace h263 {

// Writes big-endian bit strings. What does not fit is left out and remembered.
class BitWriter {
  public:
    explicit BitWriter(std::span<uint8_t> output)
        : next_(output.data()), capacity_(8 * (int64_t(output.size()) - kUnusedBytes)) {}

    void put(uint32_t value, int count) {  // the low 0 to 24 bits
        // Nothing is written in part. A shorter string may still fit after a failure, so
        // overflowed() decides whether the output is complete.
        if (position_ + count > capacity_) {
            overflowed_ = true;
            return;
        }
        // At most 7 waiting bits and 24 new ones fit the 32. With 5 waiting, 6 more write one byte
        // and leave 3.
        pending_ = pending_ << count | (value & ((1u << count) - 1));
        for (int waiting = int(position_ % 8) + count; waiting >= 8; waiting -= 8) {
            *next_++ = uint8_t(pending_ >> (waiting - 8));
        }
        position_ += count;
    }
    void put(const PrefixCode::Word& word) { put(word.bits, word.length); }
    void alignToByte() { put(0, int(-position_ & 7)); }

    int64_t position() const { return position_; }  // in bits
    bool overflowed() const { return overflowed_; }

  private:
    static constexpr int kUnusedBytes = 3;

    uint8_t* next_;
    int64_t capacity_, position_ = 0;
    uint32_t pending_ = 0;
    bool overflowed_ = false;
};

}  // namespace h263

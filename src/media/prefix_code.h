#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "media/bit_reader.h"

// Decodes a variable-length code by table: the first bits of a word lead to its symbol or, for the rare long
// words, to a second table.
class PrefixCode {
  public:
    struct Word {
        uint32_t bits;
        uint8_t length;  // 1 to 20
        int16_t symbol;
    };
    struct Match {
        int16_t symbol = 0;
        int16_t length = 0;  // 0: no word begins so
    };

    PrefixCode() = default;  // only to be assigned to
    explicit PrefixCode(std::span<const Word> words);

    // The word at the top of `next`.
    Match match(uint32_t next) const {
        const Match first = table_[next >> (32 - firstBits_)];
        if (first.length >= 0) [[likely]]
            return first;
        return table_[first.symbol + (next << firstBits_ >> (32 + first.length))];
    }

    // For complete codes, in which all bits are some word.
    int read(CodecBitReader& bits) const {
        const Match found = match(bits.peek());
        bits.skip(size_t(found.length));
        return found.symbol;
    }

  private:
    // A negative length counts the bits that index a second table; `symbol` is where that begins.
    std::vector<Match> table_;
    int firstBits_ = 0;
};

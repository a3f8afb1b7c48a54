#pragma once

#include <cstddef>
#include <cstdint>

#include "media/h264/entropy/tables.h"

// The arithmetic decoder. Loops over many bins work on a copy of the coder and store it back at
// the end: the compiler keeps the copy in registers as long as no function gets its address.

class H264CabacCoder {
  public:
    H264CabacCoder() = default;
    H264CabacCoder(const uint8_t* payload, size_t payloadSize, size_t from)
        : data(payload), size(payloadSize), next(from) {
        refill();
    }

    // Selects by mask: the caller branches on the bin, and one branch that is hard to foresee is enough.
    bool decide(uint8_t& state) {
        unsigned before = state;
        H264CabacLps lps = kH264CabacLps.entries[before >> 1][range >> 6 & 3];
        uint32_t mps = range - lps.size, mpsShift = mps < 256;
        int64_t isMps = subtract(mps);  // 0 or -1
        uint32_t mask = uint32_t(isMps);
        range = lps.range ^ ((lps.range ^ mps << mpsShift) & mask);
        unsigned isLps = mask + 1;
        state = kH264CabacNext.states[isLps][before];
        drop(int(lps.shift ^ ((lps.shift ^ mpsShift) & mask)));
        return (before ^ isLps) & 1;
    }

    bool bypass() {
        drop(1);
        return !subtract(range);
    }

    bool terminate() {
        range -= 2;
        if (offset >= uint64_t(range) << kBelow) return true;
        int shift = range < 256;
        range <<= shift;
        drop(shift);
        return false;
    }

    // The next byte after `terminate` gave true: where the samples of an I_PCM macroblock start.
    size_t position() const { return next - size_t(extra / 8); }
    bool isPastEnd() const { return position() > size + 4; }

  private:
    static constexpr int kBelow = 54;  // one bit above the standard's 9-bit offset is for `bypass`

    // Takes `part` off the offset if that holds as much; -1 if not.
    int64_t subtract(uint32_t part) {
        uint64_t limit = uint64_t(part) << kBelow;
        offset -= limit;
        int64_t isLess = int64_t(offset) >> 63;
        offset += limit & uint64_t(isLess);
        return isLess;
    }

    // Moves on by up to 7 bits.
    void drop(int bits) {
        offset <<= bits;
        extra -= bits;
        if (extra < 8) refill();
    }

    // Reads whole bytes. Bits of the word behind them may stay in `offset`: the next refill puts the same
    // there.
    void refill() {
        uint64_t word;
        if (next + 8 <= size) {
            __builtin_memcpy(&word, data + next, 8);
            word = __builtin_bswap64(word);
        } else {
            word = lastWord(data, size, next);
        }
        offset |= word >> (64 - kBelow + extra);
        int bytes = (kBelow - extra) / 8;
        next += size_t(bytes);
        extra += bytes * 8;
    }

    static uint64_t lastWord(const uint8_t* data, size_t size, size_t next);

    uint64_t offset = 0;  // the standard's offset from bit kBelow on, and below it the bits that follow
    uint32_t range = 510;
    int extra = -9;  // complete bits below kBelow; the first 9 bits are the offset itself
    const uint8_t* data = nullptr;
    size_t size = 0, next = 0;
};

// The coder with the states of its contexts.
struct H264CabacEngine {
    void startContexts(int table, int qp);

    bool decide(unsigned context) { return coder.decide(states[context]); }

    H264CabacCoder coder;
    uint8_t states[kH264CabacContexts];  // pStateIdx * 2 + valMPS
};

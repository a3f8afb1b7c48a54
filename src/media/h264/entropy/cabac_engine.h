#pragma once

#include <cstddef>
#include <cstdint>

#include "media/h264/entropy/tables.h"

// The arithmetic decoder. `offset` holds the standard's 9-bit offset and `extra` further bits that are
// already read. Behind the end of the data it reads zeros; `isPastEnd` tells.

class H264CabacEngine {
  public:
    void startContexts(int table, int qp);
    void start(const uint8_t* payload, size_t payloadSize, size_t from);

    bool decide(unsigned context) {
        refill();
        uint8_t& state = states[context];
        uint32_t lps = kH264CabacRangeLps[state >> 1][range >> 6 & 3];
        range -= lps;
        uint64_t limit = uint64_t(range) << extra;
        bool value = state & 1;
        if (offset < limit) {
            if (state < 124) state += 2;
            if (range < 256) {
                range <<= 1;
                extra--;
            }
            return value;
        }
        offset -= limit;
        int shift = __builtin_clz(lps) - 23;
        range = lps << shift;
        extra -= shift;
        if (state < 2) state ^= 1;
        state = uint8_t(kH264CabacNextLps[state >> 1] << 1 | (state & 1));
        return !value;
    }

    bool bypass() {
        refill();
        extra--;
        uint64_t limit = uint64_t(range) << extra;
        if (offset < limit) return false;
        offset -= limit;
        return true;
    }

    bool terminate() {
        refill();
        range -= 2;
        if (offset >= uint64_t(range) << extra) return true;
        if (range < 256) {
            range <<= 1;
            extra--;
        }
        return false;
    }

    // The next byte after `terminate` gave true: where the samples of an I_PCM macroblock start.
    size_t position() const { return next - size_t(extra / 8); }
    bool isPastEnd() const { return position() > size + 4; }

  private:
    void refill() {
        if (extra >= 16) return;
        uint32_t word = 0;
        if (next + 4 <= size) {
            __builtin_memcpy(&word, data + next, 4);
            word = __builtin_bswap32(word);
        } else {
            for (size_t i = next; i < next + 4; i++) word = word << 8 | (i < size ? data[i] : 0);
        }
        next += 4;
        offset = offset << 32 | word;
        extra += 32;
    }

    uint32_t range = 0;
    int extra = 0;
    uint64_t offset = 0;
    const uint8_t* data = nullptr;
    size_t size = 0, next = 0;
    uint8_t states[kH264CabacContexts];  // pStateIdx * 2 + valMPS
};

#pragma once

#include <cstddef>
#include <cstdint>

#include "media/h264/entropy/tables.h"

// The arithmetic decoder. Loops over many bins work on a copy of the coder and store it back at the end: the
// compiler keeps the copy in registers as long as no function gets its address.
//
// The standard's range and offset of 9 bits are the top bits of two words; below them the offset has the bits
// of the stream that follow.

class H264CabacCoder {
  public:
    H264CabacCoder() = default;
    H264CabacCoder(const uint8_t* payload, size_t size, size_t from)
        : next_(payload + from), end_(payload + size) {
        offset_ = nextWord() >> 16 << 16;
        next_ += 6;
        spare_ = 48 - 9;
    }

    // Without a branch: the caller branches on the bin, and one branch that is hard to foresee is enough.
    [[gnu::always_inline]] bool decide(uint8_t& state) {
        unsigned before = state;
        uint64_t part = kH264CabacLps.sizes[before] << (range_ >> 57 & 48) & uint64_t(255) << kBelow;
        uint64_t mps = range_ - part, rest = offset_;
        // isMps = offset < mps ? -1 : 0, part = isMps ? mps : part, rest = isMps ? offset : offset - mps.
        // Compilers make a branch of that, or masks that take longer.
        int64_t isMps;
        asm("sub %[mps], %[rest]\n\t"
            "cmovb %[offset], %[rest]\n\t"
            "cmovb %[mps], %[part]\n\t"
            "sbb %[isMps], %[isMps]"
            : [rest] "+&r"(rest), [part] "+&r"(part), [isMps] "=r"(isMps)
            : [mps] "r"(mps), [offset] "r"(offset_)
            : "cc");
        state = kH264CabacNext.states[before * 2 + 1 + isMps];
        offset_ = rest;
        range_ = part;
        normalise();
        return (before ^ unsigned(~isMps)) & 1;
    }

    // `value`, or its negative when a bypass bin is 1.
    [[gnu::always_inline]] int withSign(int value) {
        int isOne = -int(bypass());
        return (value ^ isOne) - isOne;
    }

    [[gnu::always_inline]] bool bypass() {
        if (!spare_) [[unlikely]]
            refill();
        spare_--;
        uint64_t half = range_ >> 1;
        bool isOne = offset_ >= half;
        offset_ = (offset_ - (half & -uint64_t(isOne))) << 1;
        return isOne;
    }

    bool terminate() {
        range_ -= uint64_t(2) << kBelow;
        if (offset_ >= range_) return true;
        normalise();
        return false;
    }

    // Bytes up to the end of the payload after `terminate` gave true, where the samples of an I_PCM
    // macroblock start. Behind the end the coder reads zeros.
    ptrdiff_t bytesLeft() const { return end_ - next_ + spare_ / 8; }
    bool isPastEnd() const { return bytesLeft() < -4; }

  private:
    static constexpr int kBelow = 55;

    [[gnu::always_inline]] void normalise() {
        int bits = __builtin_clzll(range_);
        range_ <<= bits;
        offset_ <<= bits;
        spare_ -= bits;
        if (spare_ < 0) [[unlikely]]
            refill();
    }

    [[gnu::always_inline]] void refill() {
        offset_ |= nextWord() >> 16 << (kBelow - 48 - spare_);
        next_ += 6;
        spare_ += 48;
    }

    [[gnu::always_inline]] uint64_t nextWord() const {
        if (end_ - next_ < 8) [[unlikely]]
            return lastWord(next_, end_ - next_);
        uint64_t word;
        __builtin_memcpy(&word, next_, 8);
        return __builtin_bswap64(word);
    }

    [[gnu::cold]] static uint64_t lastWord(const uint8_t* from, ptrdiff_t count);

    uint64_t offset_ = 0, range_ = uint64_t(510) << kBelow;
    int spare_ = 0;  // bits of the stream in `offset` below kBelow
    const uint8_t *next_ = nullptr, *end_ = nullptr;
};

// The coder with the states of its contexts.
struct H264CabacEngine {
    void startContexts(int table, int qp);

    bool decide(unsigned context) { return coder.decide(states[context]); }

    H264CabacCoder coder;
    uint8_t states[kH264CabacContexts];  // pStateIdx * 2 + valMPS
};

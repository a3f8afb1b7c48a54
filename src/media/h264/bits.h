#pragma once

#include <cstddef>
#include <cstdint>

#include "media/bit_reader.h"

// Adds the Exp-Golomb codes. It reads a NAL payload whose emulation prevention bytes are gone, up to and
// including the stop bit: see `h264PayloadBits`.
class H264BitReader : public CodecBitReader {
  public:
    using CodecBitReader::CodecBitReader;

    uint32_t ue() {  // codes of up to 32 leading zeros; longer ones give 0xFFFFFFFF
        uint32_t next = peek();
        if (next) {
            unsigned zeros = __builtin_clz(next);
            skip(zeros);
            if (zeros < 16) {
                skip(zeros + 1);
                return (next << zeros >> (31 - zeros)) - 1;
            }
            return read(zeros + 1) - 1;
        }
        skip(65);
        return UINT32_MAX;
    }
    int32_t se() {
        uint32_t code = ue();
        return code & 1 ? int32_t(code / 2 + 1) : -int32_t(code / 2);
    }
};

// The bits of a payload up to and including its stop bit (its last 1 bit); 0 when there is none.
size_t h264PayloadBits(const uint8_t* data, size_t size);

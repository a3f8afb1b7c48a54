#pragma once

#include <string_view>

#include "odc/odc.h"

namespace odc {

// Appends the fields of movies and scripts to a byte buffer. Bit fields run on across bytes, highest bit
// first; every other field starts at the next whole byte.
class Writer {
  public:
    Bytes bytes;

    void u8(uint32_t v);
    void u16(uint32_t v);  // low byte first, like all that follow
    void u32(uint32_t v);
    void s24(int32_t v);
    void u30(uint32_t v);  // seven bits a byte; also for all 32
    void f32(double v);
    void f64(double v);
    void f64HighFirst(double v);    // two 32-bit halves, the high one first
    void fixed16(double v);         // 16.16
    void fixed8(double v);          // 8.8
    void text(std::string_view s);  // with its final NUL
    void append(const Bytes& more);
    void patch16(size_t at, uint32_t v);

    void bits(int count, int64_t value);
    void align() { freeBits_ = 0; }

    void rect(int32_t xmin, int32_t xmax, int32_t ymin, int32_t ymax);
    void tag(int code, const Bytes& body);

  private:
    int freeBits_ = 0;  // bits of the last byte not written yet
};

int unsignedBits(uint64_t v);  // the fewest bits that hold v; 0 for 0
int signedBits(int64_t v);     // the same with a sign bit; 0 for 0

}  // namespace odc

/*
 * Builds a byte buffer from fields of fixed and variable width. Whole-byte fields go through u8()
 * or call align() themselves, which closes a partly filled byte; bits() alone continues in it.
 */
#include "odc/writer.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace odc {

void Writer::u8(uint32_t v) {
    align();
    bytes.push_back(uint8_t(v));
}

void Writer::u16(uint32_t v) {
    u8(v);
    u8(v >> 8);
}

void Writer::u32(uint32_t v) {
    u16(v);
    u16(v >> 16);
}

void Writer::s24(int32_t v) {
    u16(uint32_t(v));
    u8(uint32_t(v >> 16));
}

// Low seven bits go first, and the high bit says that more follow: 300 becomes AC 02.
void Writer::u30(uint32_t v) {
    for (; v >= 0x80; v >>= 7) u8(v | 0x80);
    u8(v);
}

void Writer::f64(double v) {
    const uint64_t raw = std::bit_cast<uint64_t>(v);
    u32(uint32_t(raw));
    u32(uint32_t(raw >> 32));
}

void Writer::f32(double v) {
    u32(std::bit_cast<uint32_t>(float(v)));
}

void Writer::f64HighFirst(double v) {
    const uint64_t raw = std::bit_cast<uint64_t>(v);
    u32(uint32_t(raw >> 32));
    u32(uint32_t(raw));
}

// Negative values wrap to two's complement; 1.5 becomes 0x18000.
void Writer::fixed16(double v) {
    u32(uint32_t(std::llround(v * 65536)));
}
void Writer::fixed8(double v) {
    u16(uint32_t(std::llround(v * 256)));
}

void Writer::text(std::string_view s) {
    align();
    bytes.insert(bytes.end(), s.begin(), s.end());
    bytes.push_back(0);
}

void Writer::append(const Bytes& more) {
    align();
    bytes.insert(bytes.end(), more.begin(), more.end());
}

void Writer::patch16(size_t at, uint32_t v) {
    bytes[at] = uint8_t(v);
    bytes[at + 1] = uint8_t(v >> 8);
}

// A new byte starts as zero because the bits are OR-ed in. On an empty buffer, bits(5, 3) gives
// 0x18 and leaves three bits free.
void Writer::bits(int count, int64_t value) {
    for (int i = count - 1; i >= 0; i--) {
        if (freeBits_ == 0) {
            bytes.push_back(0);
            freeBits_ = 8;
        }
        freeBits_--;
        bytes.back() |= uint8_t((value >> i & 1) << freeBits_);
    }
}

// All four sides share the width of the widest: 0, 200, 0, 100 need 9 bits each, so 41 bits fill
// six bytes.
void Writer::rect(int32_t xmin, int32_t xmax, int32_t ymin, int32_t ymax) {
    const int n = std::max({signedBits(xmin), signedBits(xmax), signedBits(ymin), signedBits(ymax)});
    align();
    bits(5, n);
    for (int32_t v : {xmin, xmax, ymin, ymax}) bits(n, v);
    align();
}

void Writer::tag(int code, const Bytes& body) {
    // A length field of 63 announces a 32-bit length, so 62 is the longest short body.
    const bool isLong = body.size() >= 63;
    u16(uint32_t(code) << 6 | (isLong ? 63 : uint32_t(body.size())));
    if (isLong) u32(uint32_t(body.size()));
    append(body);
}

int unsignedBits(uint64_t v) {
    return int(std::bit_width(v));
}

int signedBits(int64_t v) {
    // Inverting a negative value drops its leading ones: -4 becomes 3, two bits plus the sign.
    return v == 0 ? 0 : int(std::bit_width(uint64_t(v < 0 ? ~v : v))) + 1;
}

}  // namespace odc

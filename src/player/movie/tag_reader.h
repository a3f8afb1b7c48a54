#pragma once

#include <cstdint>
#include <cstring>

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"

struct ColorTransform;

// Reads tags, fields and bits of a movie.
//
// Never touches a byte at or behind `end`: a field that passes it reads 0, a string null, a block of bytes
// nothing, and `truncated` is set. The position moves on all the same, a few bytes past the end at most. Byte
// fields start at a byte boundary: they drop what is left of a byte that bits were read from. Bits come from
// the high end.
class TagReader {
  public:
    static constexpr int kIncomplete = -1;  // the tag has not arrived as a whole
    static constexpr int kDamaged = -2;     // it reaches past the end

    TagReader() = default;
    TagReader(const uint8_t* data, uint32_t position, uint32_t end)
        : data(data), position(position), end(end) {}

    const uint8_t* data = nullptr;
    uint32_t position = 0;  // from `data`, of the next unread byte
    uint32_t end = 0;
    uint32_t tagEnd = 0;  // of the last header's tag
    // A whole word: clips keep a reader, and what lay in the rest of it could look like an address to the
    // collector.
    uint32_t truncated = false;

    // Code of the tag at the position, which then is at the tag's body; or one of the above, with the
    // position as it was. `available`: how much of the data is there.
    int readTagHeader(uint32_t available);
    TagReader tagBody() const { return {data, position, tagEnd}; }

    const uint8_t* here() const { return data + position; }
    uint32_t remaining() const { return position < end ? end - position : 0; }
    bool atEnd() const { return position >= end; }

    uint8_t readU8() { return static_cast<uint8_t>(readLittle<1>()); }
    uint16_t readU16() { return static_cast<uint16_t>(readLittle<2>()); }
    uint32_t readU32() { return static_cast<uint32_t>(readLittle<4>()); }
    int16_t readI16() { return static_cast<int16_t>(readU16()); }
    int32_t readI32() { return static_cast<int32_t>(readU32()); }
    float readF32();
    uint32_t readV32();                                // 7 bits in a byte, low ones first
    uint32_t readRgba(bool withAlpha);                 // 0xAARRGGBB
    const char* readString();                          // inside the data, with its NUL
    uint32_t readBytes(uint8_t* out, uint32_t count);  // all of them or none
    const uint8_t* skipBytes(uint32_t count);          // where they start; null when they are not all there

    uint32_t readUBits(uint32_t count);  // at most 32
    int32_t readSBits(uint32_t count);
    bool readBit() { return readUBits(1); }
    void syncBytes() { bitsLeft_ = 0; }

    void readRect(Rect* out);
    void readMatrix(Matrix* out);  // in fixed form
    void readColorTransform(ColorTransform* out, bool withAlpha);

  private:
    template <uint32_t size>
    uint32_t readLittle();
    void passEnd(uint32_t count);

    uint32_t bitsLeft_ = 0;  // unread low bits of the byte before `position`
};

template <uint32_t size>
inline uint32_t TagReader::readLittle() {
    bitsLeft_ = 0;
    if (position > end || end - position < size) [[unlikely]] {
        passEnd(size);
        return 0;
    }
    uint32_t value = 0;
    std::memcpy(&value, data + position, size);
    position += size;
    return value;
}

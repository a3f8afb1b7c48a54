/*
 * Finds tags in the data and reads their bits, strings and compound fields. The basic reads check
 * the end themselves and call passEnd when a field does not fit, so compound reads simply go on
 * with zeros and callers can test `truncated` once at the end. readTagHeader works differently: it
 * reports trouble by its return value and leaves `truncated` alone.
 */
#include "player/movie/tag_reader.h"

#include <algorithm>
#include <bit>

#include "raster/color_transform.h"

int TagReader::readTagHeader(uint32_t available) {
    bitsLeft_ = 0;
    if (position >= end) {  // data may end without an End tag
        tagEnd = end;
        return 0;
    }
    // Each step tests `end` before `available`: what cannot fit before the end is damaged however
    // much still arrives, while the rest is worth another try.
    if (end - position < 2) return kDamaged;
    available = std::min(available, end);
    if (available < position + 2) return kIncomplete;

    uint32_t bodyStart = position + 2;
    uint16_t header;
    std::memcpy(&header, data + position, 2);
    // A header of 0x0C45 is code 49 with length 5. Length 63 says that the real one follows in 4
    // bytes.
    uint32_t length = header & 63;
    if (length == 63) {
        if (end - bodyStart < 4) return kDamaged;
        if (available < bodyStart + 4) return kIncomplete;
        std::memcpy(&length, data + bodyStart, 4);
        bodyStart += 4;
    }
    // Subtracting keeps a huge length from wrapping around, as bodyStart + length could.
    if (length > end - bodyStart) return kDamaged;
    if (length > available - bodyStart) return kIncomplete;
    // Moved only now, so that after kIncomplete the same call can be repeated.
    position = bodyStart;
    tagEnd = bodyStart + length;
    return header >> 6;
}

// What lies behind the end reads 0. Callers may look how far the position is past the end, but it never runs
// away.
void TagReader::passEnd(uint32_t count) {
    constexpr uint32_t kFarthest = 8;
    truncated = true;
    // Summed in 64 bits, so a huge count cannot wrap. With the end at 100, the position stops at
    // 108.
    position = std::min<uint64_t>(uint64_t{position} + count, uint64_t{end} + kFarthest);
}

float TagReader::readF32() {
    return std::bit_cast<float>(readU32());
}

uint32_t TagReader::readV32() {
    uint32_t value = 0;
    // At most 5 bytes, of which the last adds only 4 bits. 0x85 0x01 gives 5 + 128 = 133.
    for (int shift = 0; shift < 35; shift += 7) {
        uint8_t byte = readU8();
        value |= uint32_t{byte & 0x7Fu} << shift;
        if (!(byte & 0x80)) break;
    }
    return value;
}

uint32_t TagReader::readRgba(bool withAlpha) {
    // Without alpha the fourth byte stays 255, opaque. A color that does not fit is 0, thus
    // transparent.
    uint8_t bytes[4] = {0, 0, 0, 255};
    if (!readBytes(bytes, withAlpha ? 4 : 3)) return 0;
    return uint32_t{bytes[3]} << 24 | uint32_t{bytes[0]} << 16 | uint32_t{bytes[1]} << 8 | bytes[2];
}

const char* TagReader::readString() {
    bitsLeft_ = 0;
    const void* nul = remaining() ? std::memchr(here(), 0, remaining()) : nullptr;
    if (!nul) {
        // Goes one past the end even when nothing remained, so a missing NUL shows as truncation.
        passEnd(remaining() + 1);
        return nullptr;
    }
    auto* text = reinterpret_cast<const char*>(here());
    position += static_cast<uint32_t>(static_cast<const char*>(nul) - text) + 1;
    return text;
}

const uint8_t* TagReader::skipBytes(uint32_t count) {
    bitsLeft_ = 0;
    if (count > remaining()) {
        passEnd(count);
        return nullptr;
    }
    const uint8_t* start = here();
    position += count;
    return start;
}

uint32_t TagReader::readBytes(uint8_t* out, uint32_t count) {
    const uint8_t* bytes = skipBytes(count);
    if (!bytes) return 0;
    std::memcpy(out, bytes, count);
    return count;
}

uint32_t TagReader::readUBits(uint32_t count) {
    if (count == 0) return 0;
    // The window: up to 8 bytes from the one that holds the first bit.
    uint32_t first = bitsLeft_ ? position - 1 : position;
    // With 3 bits left and 7 wanted, skip is 5, used is 2 bytes, and 4 bits stay unread.
    uint32_t skip = bitsLeft_ ? 8 - bitsLeft_ : 0;
    uint32_t used = (skip + count + 7) / 8;
    // The position may already lie past the end, so this comparison must come before the
    // subtraction.
    if (first > end || end - first < used) [[unlikely]] {
        bitsLeft_ = 0;
        passEnd(used);
        return 0;
    }
    uint64_t window = 0;
    if (end - first >= 8) {
        std::memcpy(&window, data + first, 8);
        // Puts the first byte highest, as bits are taken from the high end. Even 32 bits behind a
        // skip of 7 need only 5 bytes of the window.
        window = __builtin_bswap64(window);
    } else {
        // Near the end, only the bytes that hold the wanted bits are touched.
        for (uint32_t i = 0; i < used; ++i) window |= uint64_t{data[first + i]} << (56 - 8 * i);
    }
    position = first + used;
    bitsLeft_ = used * 8 - skip - count;
    // The left shift drops bits already used, the right one those behind. A count of 0 would shift
    // by 64, which is undefined, hence the early return.
    return static_cast<uint32_t>(window << skip >> (64 - count));
}

int32_t TagReader::readSBits(uint32_t count) {
    if (count == 0) return 0;
    uint32_t bits = readUBits(count);
    // Extends the sign: the 5 bits 11101 are 29 unsigned and become -3.
    return static_cast<int32_t>(bits << (32 - count)) >> (32 - count);
}

void TagReader::readRect(Rect* out) {
    syncBytes();
    uint32_t n = readUBits(5);
    Rect r;
    r.xmin = readSBits(n);
    r.xmax = readSBits(n);
    r.ymin = readSBits(n);
    r.ymax = readSBits(n);
    syncBytes();
    *out = truncated ? Rect() : r;
}

void TagReader::readMatrix(Matrix* out) {
    syncBytes();
    *out = Matrix();
    // A pair whose bit is not set keeps the value from Matrix(); the translation is always stored.
    if (readBit()) {
        uint32_t n = readUBits(5);
        out->a = readSBits(n);
        out->d = readSBits(n);
    }
    if (readBit()) {
        uint32_t n = readUBits(5);
        out->b = readSBits(n);
        out->c = readSBits(n);
    }
    uint32_t n = readUBits(5);
    out->tx = readSBits(n);
    out->ty = readSBits(n);
    syncBytes();
}

void TagReader::readColorTransform(ColorTransform* out, bool withAlpha) {
    syncBytes();
    *out = ColorTransform();
    // The bit for offsets comes first, but the multipliers' values lie ahead of the offsets.
    bool hasOffsets = readBit();
    bool hasMultipliers = readBit();
    uint32_t n = readUBits(4);
    // Four bits give widths up to 15, so each value fits an int16_t.
    auto read = [&] { return static_cast<int16_t>(readSBits(n)); };
    if (hasMultipliers) {
        out->redMultiplier = read();
        out->greenMultiplier = read();
        out->blueMultiplier = read();
        if (withAlpha) out->alphaMultiplier = read();
    }
    if (hasOffsets) {
        out->redOffset = read();
        out->greenOffset = read();
        out->blueOffset = read();
        if (withAlpha) out->alphaOffset = read();
    }
    // Has to follow the last field, and runs even when neither group is stored.
    out->updateFlags();
    syncBytes();
}

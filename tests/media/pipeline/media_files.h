/*
 * Makes byte strings for tests: plain numbers and hex at the bottom, and on top of them ZMS tags,
 * AMF strings and screen video frames. Numbers are big-endian throughout. Lengths are taken from
 * the finished parts, so a caller joins the parts first and wraps them afterwards.
 */
#pragma once

#include <zlib.h>

#include <fstream>
#include <functional>
#include <sstream>
#include <string>
#include <utility>

#include "net/amf/stream.h"
#include "net/rtmp/media_message.h"

// Media files for tests, put together from their parts. Bytes are strings here, so that they join with "+".

inline std::string number(uint64_t value, uint32_t byteCount = 4) {
    BigEndianWriter out;
    out.writeNumber(value, byteCount);
    return std::string(asText(out.bytes));
}

inline std::string fromHex(const std::string& digits) {  // blanks do not count
    std::string bytes, pair;
    for (const char digit : digits) {
        if (digit != ' ') pair += digit;
        // The exchange empties `pair` for the next byte while its old digits are converted. An odd
        // digit at the end is dropped.
        if (pair.size() == 2) bytes += char(std::stoi(std::exchange(pair, ""), nullptr, 16));
    }
    return bytes;
}

inline std::string toHex(std::span<const uint8_t> bytes) {
    std::string digits;
    for (const uint8_t byte : bytes) digits += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    return digits;
}

// Of tests/media/pipeline/files; see make.sh there.
inline std::string mediaFile(const std::string& name) {
    std::ifstream file(std::string(SOURCE_ROOT "/tests/media/pipeline/files/") + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// --- ZMS

inline std::string zmsTag(int type, int32_t timeMs, const std::string& payload) {
    // The time is split: its low 24 bits come first and its top byte after them, so 0x01020304 is
    // written 02 03 04 01. The closing number is the size of the whole tag, whose header takes 1 +
    // 3 + 3 + 1 + 3 = 11 bytes.
    return number(type, 1) + number(payload.size(), 3) + number(timeMs, 3) + number(timeMs >> 24, 1) +
           number(0, 3) + payload + number(payload.size() + 11);
}

inline std::string zmsFile(const std::string& tags) {
    // The 9 is the length of the header, itself included; the 0 stands for the size of the tag
    // before the first.
    return "ZMS\1\5" + number(9) + number(0) + tags;
}

inline std::string amfString(const std::string& text) {
    return "\2" + number(text.size(), 2) + text;
}

// --- Screen video

inline std::string packed(const std::string& bytes) {
    std::string out(compressBound(bytes.size()), 0);
    // In: the room there is. Out: the bytes used, to which the result is cut.
    uLongf length = out.size();
    compress(reinterpret_cast<Bytef*>(out.data()), &length, asBytes(bytes).data(), bytes.size());
    return out.substr(0, length);
}

inline std::string counted(const std::string& bytes) {
    // Two bytes of length leave room for 65535 bytes.
    return number(bytes.size(), 2) + bytes;
}

inline std::string screenHeader(uint8_t format, int width, int height, int block = 16) {
    // The block size shares its number with the picture size: the upper 4 bits hold it in steps of
    // 16 less one, the lower 12 the pixels. Width 40 in blocks of 32 gives 0x1028. So `block` must
    // be a multiple of 16 up to 256, and a side at most 4095.
    return number(format, 1) + number((block / 16 - 1) << 12 | width, 2) +
           number((block / 16 - 1) << 12 | height, 2);
}

// A key frame of version 1. `colorAt` gives 0xRRGGBB, with y from the top.
inline std::string screenFrame(int width, int height, const std::function<uint32_t(int x, int y)>& colorAt,
                               int block = 16) {
    std::string frame = screenHeader(0x13, width, height, block);
    // Blocks run from the bottom left to the right, then upwards. Those at the right and top edges
    // are cut to the picture: a width of 20 gives blocks of 16 and 4.
    for (int bottom = 0; bottom < height; bottom += block) {
        for (int left = 0; left < width; left += block) {
            std::string pixels;
            for (int y = bottom; y < std::min(bottom + block, height); ++y) {
                for (int x = left; x < std::min(left + block, width); ++x) {
                    // Rows are stored from the bottom, so y is turned over for `colorAt`: stored
                    // row 0 asks for height - 1.
                    const uint32_t color = colorAt(x, height - 1 - y);
                    // Blue goes first: 0x112233 becomes 33 22 11.
                    pixels += {char(color), char(color >> 8), char(color >> 16)};
                }
            }
            frame += counted(packed(pixels));
        }
    }
    return frame;
}

inline std::string flatScreenFrame(uint32_t color) {
    return screenFrame(16, 16, [=](int, int) { return color; });
}

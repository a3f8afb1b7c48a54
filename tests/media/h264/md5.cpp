/*
 * Computes an MD5 sum piece by piece: add() gathers bytes in a 64-byte buffer and passes it to
 * block() whenever it is full, which mixes it into the four state words. hex() closes the sum by
 * sending padding and length through add() as well, so an object yields one sum and takes no data
 * after it. Words and length are copied as they lie in memory, which fits MD5's byte order on
 * little-endian machines.
 */
#include "tests/media/h264/md5.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdio>
#include <cstring>

void Md5::block(const uint8_t* data) {
    static constexpr int kShifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
    static const auto kSines = [] {
        std::array<uint32_t, 64> sines;
        for (int i = 0; i < 64; i++)
            sines[i] = uint32_t(std::floor(std::fabs(std::sin(i + 1.0)) * 4294967296.0));
        return sines;
    }();
    uint32_t words[16], a = state[0], b = state[1], c = state[2], d = state[3];
    memcpy(words, data, 64);
    for (int i = 0; i < 64; i++) {
        uint32_t mix;
        int word;
        switch (i / 16) {
            case 0:
                mix = (b & c) | (~b & d);
                word = i;
                break;
            case 1:
                mix = (d & b) | (~d & c);
                // Word numbers may pass 15 and are reduced below: i = 17 gives 86, so word 6.
                word = 5 * i + 1;
                break;
            case 2:
                mix = b ^ c ^ d;
                word = 3 * i + 5;
                break;
            default:
                mix = c ^ (b | ~d);
                word = 7 * i;
        }
        mix += a + kSines[i] + words[word % 16];
        a = d;
        d = c;
        c = b;
        b += std::rotl(mix, kShifts[i / 16][i % 4]);
    }
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
}

void Md5::add(const void* data, size_t size) {
    auto bytes = static_cast<const uint8_t*>(data);
    while (size) {
        size_t used = total % 64, part = std::min(size, 64 - used);
        memcpy(rest + used, bytes, part);
        total += part;
        bytes += part;
        size -= part;
        if (total % 64 == 0) block(rest);
    }
}

std::string Md5::hex() {
    // Taken before the padding, because add() raises total.
    uint64_t bits = total * 8;
    static constexpr uint8_t kPadding[64] = {0x80};
    // Pads to 56 bytes past a block border, which leaves 8 for the length: a remainder of 55 gets
    // 1 byte, 56 gets 64, the whole of kPadding.
    add(kPadding, 1 + (119 - total % 64) % 64);
    add(&bits, 8);
    std::string text;
    for (uint32_t word : state) {
        for (int i = 0; i < 4; i++) {
            char digits[3];
            snprintf(digits, sizeof digits, "%02x", word >> (8 * i) & 255);
            text += digits;
        }
    }
    return text;
}

#pragma once

#include <cstdint>
#include <vector>

// Writes the movies that the player makes of image and sound files.
class MovieWriter {
  public:
    std::vector<uint8_t> bytes;

    void put(uint32_t value, int size) {
        for (int i = 0; i < size; ++i) bytes.push_back(static_cast<uint8_t>(value >> 8 * i));
    }
    void tag(int code, uint32_t length) {
        put(code << 6 | 63, 2);
        put(length, 4);
    }
    // A rectangle from the origin.
    void rect(uint32_t width, uint32_t height, int fieldBits = 31) {
        putBits(fieldBits, 5);
        for (uint32_t value : {0u, width, 0u, height}) putBits(value, fieldBits);
        if (bitCount_ % 8) putBits(0, 8 - bitCount_ % 8);
    }

  private:
    void putBits(uint32_t value, int count) {
        while (count--) {
            if (bitCount_++ % 8 == 0) bytes.push_back(0);
            bytes.back() |= (value >> count & 1) << (-bitCount_ & 7);
        }
    }
    int bitCount_ = 0;
};

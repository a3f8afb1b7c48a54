/*
 * Builds test payloads from single fields and Exp-Golomb codes, highest bit first, and wraps a
 * finished payload in a start code, a header byte and the escapes that a byte stream needs.
 */
#pragma once

#include <bit>
#include <cstdint>
#include <vector>

// Writes payloads bit by bit.
class BitWriter {
  public:
    BitWriter& u(unsigned count, uint32_t value) {
        while (count--) {
            if (used++ % 8 == 0) bytes.push_back(0);
            bytes.back() |= (value >> count & 1) << (7 - (used - 1) % 8);
        }
        return *this;
    }
    BitWriter& ue(uint32_t value) {
        // For 3 the code is 4 in three bits after two zeros: 00100.
        unsigned length = unsigned(std::bit_width(value + 1));
        return u(length - 1, 0).u(length, value + 1);
    }
    BitWriter& se(int32_t value) { return ue(value > 0 ? uint32_t(2 * value - 1) : uint32_t(-2 * value)); }
    unsigned size() const { return used; }  // in bits
    std::vector<uint8_t> end() {            // with the stop bit
        // This changes the writer, so a second call would add another stop bit.
        u(1, 1);
        return bytes;
    }

  private:
    std::vector<uint8_t> bytes;
    unsigned used = 0;
};

// Appends a NAL unit to a byte stream.
inline void addUnit(std::vector<uint8_t>& stream, uint8_t header, const std::vector<uint8_t>& payload) {
    stream.insert(stream.end(), {0, 0, 1, header});
    int zeros = 0;
    for (uint8_t byte : payload) {
        // Two zeros and then a byte up to 3 could be taken for a start code or an escape, so a 3
        // goes between.
        if (zeros >= 2 && byte <= 3) {
            stream.push_back(3);
            zeros = 0;
        }
        stream.push_back(byte);
        zeros = byte ? 0 : zeros + 1;
    }
}

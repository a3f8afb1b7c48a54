/*
 * Writes random bytecode, drawing its choices from the caller's generator. randomShader declares
 * the coordinates and a parameter with default values, lets any add items, closes the conditionals
 * still open and declares the output last. any picks a kind of instruction and appends it to the
 * shared buffer, mostly through item and vector, while randomShader keeps the depth of open
 * conditionals between calls. Registers come from a small set, so instructions often work on each
 * other's results.
 */
#include "tests/shader/engine/random_shader.h"

#include <bit>
#include <limits>

namespace {

// Coordinates and output are among the six float registers that instructions draw from, so a
// program may overwrite the one and read the other.
constexpr int kRegisters = 6, kCoordinates = 0, kOutput = 1;

struct Maker {
    std::mt19937& random;
    std::vector<uint8_t> out;

    int below(int count) { return int(random() % uint32_t(count)); }
    void byte(int value) { out.push_back(uint8_t(value)); }
    // Low byte first, so register 0x8001 goes out as 01 80. real is the other way round: 1.0 goes
    // out as 3F 80 00 00.
    void half(int value) {
        byte(value);
        byte(value >> 8);
    }
    void real(float value) {
        const auto bits = std::bit_cast<uint32_t>(value);
        for (int shift = 24; shift >= 0; shift -= 8) byte(int(bits >> shift));
    }
    float number() {
        using Limits = std::numeric_limits<float>;
        // Values where arithmetic or conversions change their behaviour: both zeros, halves
        // between integers, numbers below the normal range, 8388607.5 as the largest float with a
        // fraction, and 2^31, just too big for a signed 32-bit integer.
        static constexpr float kNumbers[] = {0,
                                             -0.0f,
                                             1,
                                             -1,
                                             0.5f,
                                             2,
                                             2.5f,
                                             3.5f,
                                             -0.25f,
                                             255,
                                             1e-40f,
                                             -1e-40f,
                                             1e-30f,
                                             8388607.5f,
                                             -8388609,
                                             2147483648.0f,
                                             -2147483648.0f,
                                             3e38f,
                                             Limits::infinity(),
                                             -Limits::infinity(),
                                             Limits::quiet_NaN()};
        if (below(2)) return float(int(random() % 20001) - 10000) / 1000;
        return kNumbers[below(std::size(kNumbers))];
    }
    int floatRegister() { return below(kRegisters); }
    int intRegister() { return 0x8000 | below(4); }

    void parameter(int qualifier, int type, int reg, int mask, const char* name) {
        byte(0xA1);
        byte(qualifier);
        byte(type);
        half(reg);
        byte(mask);
        for (const char* c = name; *c; ++c) byte(*c);
        byte(0);
    }

    // `size`: components that are written; their number in the mask may be less only in matrix forms.
    void item(int opcode, int dest, int size, int mask, int source, int matrix = 0, int texture = 0) {
        // An item takes 8 bytes. The fourth packs three fields: size 3, no matrix and mask 0b0111
        // give 2 | 0 | 0x70 = 0x72.
        byte(opcode);
        half(dest);
        byte((size - 1) | matrix << 2 | mask << 4);
        half(source);
        byte(below(256));
        byte(texture);
    }
    // Draws from 1 to 15 until the number of bits fits: six masks do for size 2, only 15 itself
    // for size 4. A size outside 1 to 4 would loop forever.
    int maskOf(int size) {
        int mask;
        do mask = 1 + below(15);
        while (std::popcount(unsigned(mask)) != size);
        return mask;
    }
    void vector(int opcode, int dest, int source, int size = 0) {
        if (!size) size = 1 + below(4);
        item(opcode, dest, size, maskOf(size), source);
    }

    void any(int* depth) {
        static constexpr int kFloatOps[] = {0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x07, 0x08, 0x09, 0x0A, 0x0B,
                                            0x0C, 0x0D, 0x0E, 0x0F, 0x10, 0x11, 0x12, 0x13, 0x14, 0x15, 0x16,
                                            0x17, 0x18, 0x19, 0x1A, 0x1B, 0x1C, 0x1D, 0x20, 0x9D};
        static constexpr int kIntOps[] = {0x01, 0x02, 0x03, 0x05, 0x1D, 0x39, 0x3D, 0x3E};
        static constexpr int kComparisons[] = {0x28, 0x29, 0x2A, 0x2B, 0x3B, 0x3C};
        static constexpr int kMatrixOps[] = {0x01, 0x02, 0x03, 0x04, 0x1D, 0x20, 0x28, 0x29};
        const int f = floatRegister(), g = floatRegister(), i = intRegister(), j = intRegister();
        switch (below(16)) {
            case 0:
            case 1:
            case 2:
            case 3:
                return vector(kFloatOps[below(std::size(kFloatOps))], f, g);
            case 4:
                return vector(kIntOps[below(std::size(kIntOps))], i, j);
            case 5:
                return below(2) ? vector(kComparisons[below(6)], f, g) : vector(kComparisons[below(6)], i, j);
            case 6:
                return below(2) ? vector(0x1E, i, f) : vector(0x1F, f, i);
            // Matrix operands start at register 0, 1 or 2, so that four registers in a row end at
            // 5 at the latest, the last of the six.
            case 7:
                return item(kMatrixOps[below(std::size(kMatrixOps))], below(3), 1, 0, below(3), 1 + below(3));
            case 8: {
                const int size = 2 + below(3);
                return item(0x21 + below(2), f, 1, maskOf(size), below(3), size - 1);
            }
            case 9: {
                const int opcode = 0x23 + below(5), size = opcode == 0x27 ? 3 : 2 + below(3);
                return item(opcode, f, size, maskOf(opcode == 0x24 ? 1 : size), g);
            }
            case 10:
                return vector(0x2C + below(4), i, j, 1);
            case 11:
                byte(0x32);
                half(below(2) ? f : i);
                byte(maskOf(1 + below(4)) << 4);
                return real(number());
            case 12: {
                // Target and both choices are of one kind, float or integer, while j is the
                // condition. Each further operand adds 4 bytes, with its size in the top two bits:
                // 0x80 for size 3.
                const int size = 1 + below(4);
                const bool isInt = below(2);
                item(0x33, isInt ? i : f, 1, maskOf(size), j);
                for (int k = 0; k < 2; ++k) {
                    half(isInt ? intRegister() : floatRegister());
                    byte(below(256));
                    byte((size - 1) << 6);
                }
                return;
            }
            case 13:
                return item(0x30 + below(2), f, 2, below(16), below(2) ? kCoordinates : g, 0, below(3));
            case 14:
                if (*depth < 4 && below(2)) {
                    ++*depth;
                    return item(0x34, 0, 1, 0, j);
                }
                return vector(below(2) ? 0x38 : 0x3A, f, below(2) ? g : i);
            default:
                // Nothing is open, so there is nothing to close, and the program gets one item
                // fewer than asked for.
                if (*depth == 0) return;
                if (below(2)) {
                    // Only one other branch, so it is closed at once.
                    item(0x35, 0, 1, 0, 0);
                    vector(0x03, f, g);
                }
                --*depth;
                return item(0x36, 0, 1, 0, 0);
        }
    }
};

}  // namespace

std::vector<uint8_t> randomShader(std::mt19937& random, int channels, int items) {
    Maker maker{random, {}};
    // The highest bit of a mask is the first component, so 0b1100 is x and y. The output's full
    // mask follows suit: for 3 channels, 0xF0 >> 3 & 15 is 0b1110.
    maker.parameter(1, 2, kCoordinates, 0b1100, "_OutCoord");
    maker.parameter(1, 4, 2, 15, "p");
    maker.byte(0xA2);
    maker.byte(4);
    // The loop over the literal also writes its closing zero, which ends the name.
    for (char c : "defaultValue") maker.byte(c);
    for (int i = 0; i < 4; ++i) maker.real(maker.number());
    int depth = 0;
    for (int i = 0; i < items; ++i) maker.any(&depth);
    while (depth-- > 0) maker.item(0x36, 0, 1, 0, 0);
    // The mask of outputs that have every channel, and of some that lack one.
    maker.parameter(2, channels, kOutput, maker.below(4) ? 0xF0 >> channels & 15 : maker.below(16), "dst");
    return maker.out;
}

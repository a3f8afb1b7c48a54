/*
 * Decodes prefix-coded spectral values straight into scaled floats. Tables built on first use hold
 * the values of each code word already raised to the power 4/3, so that a word without escapes
 * takes a lookup, a multiplication by the band's gain and a sign flip. addPulses() needs lines
 * that readLines() has filled: it undoes their scaling, adds the amount and scales again with the
 * same tables.
 */
#include "media/sound/aac/spectral_data.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <vector>

#include "media/sound/lanes.h"

namespace aac {
namespace {

constexpr int kLastQuadBook = 4, kEscapeBook = 11;
constexpr int kEscape = 16, kLongestEscapePrefix = 8, kEscapeBaseBits = 4;
constexpr int kLargestValue = 8191 + 4 * 15;  // of an escape with four pulses on it

// What the lowest digit of a codebook's symbols stands for. Where that is 0, signs follow the word.
constexpr int kLowestValue[kSpectrumCodebooks] = {-1, -1, 0, 0, -4, -4};

// The two or four values of one word.
struct Tuple {
    Float4 values;  // to the power of 4/3
    Int4 signBits;  // of each value, its sign among the bits behind the word; none for 0
};

// Its symbols are the index of a tuple above what must be known at once, to find the next word.
struct SpectrumCode {
    // Bits 0 to 2 count the sign bits, bit 3 flags an escape, and the tuple's index starts at bit
    // 4. The last of at most 17 * 17 tuples gives 288 * 16 + 8 + 2 = 4618, which fits the 16-bit
    // symbol.
    static constexpr int kSignCountMask = 7, kHasEscape = 8, kIndexShift = 4;

    PrefixCode words;
    std::vector<Tuple> tuples;
};

struct Dequantisation {
    Dequantisation() {
        for (int n = 0; n <= kLargestValue; n++) powers[n] = float(n * std::cbrt(double(n)));
        for (int factor = 0; factor < kScaleFactors; factor++)
            gains[factor] = float(std::exp2((factor - 100) / 4.0));
        // Must follow the powers, which makeCode() reads.
        for (int book = 1; book <= kSpectrumCodebooks; book++) codes[book - 1] = makeCode(book);
    }

    SpectrumCode makeCode(int book) const {
        const int count = book <= kLastQuadBook ? 4 : 2, base = book <= kLastQuadBook ? 3 : kEscape + 1;
        const int lowest = kLowestValue[book - 1];
        SpectrumCode code;
        std::vector<PrefixCode::Word> words(kSpectrumWords[book - 1].begin(), kSpectrumWords[book - 1].end());
        for (PrefixCode::Word& word : words) {
            // The digits come out last first. In codebook 5, symbol 89 is 5 * 17 + 4, which less 4
            // each gives the values 1 and 0.
            int values[4] = {}, signs = 0, flags = 0;
            for (int i = count - 1, digits = word.symbol; i >= 0; i--, digits /= base)
                values[i] = digits % base + lowest;
            Tuple tuple = {};
            for (int i = 0; i < count; i++) {
                tuple.values[i] = std::copysign(powers[std::abs(values[i])], float(values[i]));
                // The first nonzero value takes the top bit, the next one the bit below: 1, 0, 2,
                // 0 get bit 31, none, bit 30, none.
                if (!lowest && values[i]) tuple.signBits[i] = int32_t(0x80000000u >> signs++);
                if (values[i] == kEscape) flags = SpectrumCode::kHasEscape;
            }
            word.symbol = int16_t(code.tuples.size() << SpectrumCode::kIndexShift | flags | signs);
            code.tuples.push_back(tuple);
        }
        code.words = PrefixCode(words);
        return code;
    }

    float powers[kLargestValue + 1], gains[kScaleFactors];
    SpectrumCode codes[kSpectrumCodebooks];
};

const Dequantisation& dequantisation() {
    static const Dequantisation tables;
    return tables;
}

class LineReader {
  public:
    explicit LineReader(const CodecBitReader& start) : bits(start) {}

    template <int kCount, bool kEscapes>
    [[gnu::always_inline]] void readBand(const Section& section, float* lines, int width) {
        const SpectrumCode& code = tables_.codes[section.codebook - 1];
        const Tuple* const tuples = code.tuples.data();
        const float gain = tables_.gains[section.value];
        for (float* const end = lines + width; lines < end; lines += kCount) {
            // These 32 bits hold the word and its signs. The bits of escapes come behind both, so
            // they are read after the skip.
            const uint32_t next = bits.peek();
            const PrefixCode::Match word = code.words.match(next);
            bits.skip(size_t(word.length + (word.symbol & SpectrumCode::kSignCountMask)));
            const Tuple& tuple = tuples[word.symbol >> SpectrumCode::kIndexShift];
            Float4 values = tuple.values;
            if (kEscapes && word.symbol & SpectrumCode::kHasEscape) [[unlikely]] {
                // Braces evaluate from left to right, which is the order in the stream.
                values = Float4{withEscape(values[0]), withEscape(values[1]), 0, 0};
            }
            // Shifting out the word brings the signs to the top, where signBits expects them.
            const Int4 negative = (tuple.signBits & int32_t(next << word.length)) != 0;
            values = Float4(Int4(values * gain) ^ (negative & INT32_MIN));
            __builtin_memcpy(lines, &values, kCount * sizeof(float));
        }
    }

    CodecBitReader bits;  // a copy, which stays in registers
    bool failed = false;

  private:
    [[gnu::always_inline]] float withEscape(float value) {
        if (value != tables_.powers[kEscape]) return value;
        // The ones before a zero give the length: 110 000101 has two, so 2 + 4 = 6 bits follow,
        // for 64 + 5 = 69. Eight ones reach 4096 + 4095 = 8191. A longer prefix is cut to eight,
        // which keeps the index within the table, and makes readLines() return false at its end.
        const int prefix = std::countl_one(bits.peek());
        failed |= prefix > kLongestEscapePrefix;
        bits.skip(size_t(std::min(prefix, kLongestEscapePrefix) + 1));
        const unsigned count = unsigned(std::min(prefix, kLongestEscapePrefix) + kEscapeBaseBits);
        return tables_.powers[(1u << count) + bits.read(count)];
    }

    const Dequantisation& tables_ = dequantisation();
};

}  // namespace

[[gnu::flatten]] bool readLines(CodecBitReader& bits, ChannelStream& stream) {
    std::ranges::fill(stream.lines, 0.0f);
    LineReader reader(bits);
    stream.info.forEachBand([&](BandPlace place) {
        const Section& section = stream.sections[place.section];
        float* const lines = stream.lines + place.first;
        if (!section.hasLines()) return;
        if (section.codebook <= kLastQuadBook) return reader.readBand<4, false>(section, lines, place.width);
        if (section.codebook < kEscapeBook) return reader.readBand<2, false>(section, lines, place.width);
        reader.readBand<2, true>(section, lines, place.width);
    });
    bits = reader.bits;
    return !reader.failed;
}

// Pulses are so rare that the quantised values are not kept for them, but worked back from the lines.
void addPulses(const Pulses& pulses, ChannelStream& stream) {
    const std::span<const uint16_t> edges = stream.info.layout->edges;
    for (const Pulses::Pulse& pulse : std::span(pulses.each, size_t(pulses.count))) {
        const ptrdiff_t band = std::ranges::upper_bound(edges, pulse.line) - edges.begin() - 1;
        if (band >= stream.info.bandCount || !stream.sections[band].hasLines()) continue;
        const float gain = dequantisation().gains[stream.sections[band].value];
        float& line = stream.lines[pulse.line];
        // The power 3/4 undoes 4/3, and rounding removes the float error. At a gain of 1, a 3 is
        // stored as 4.33; an amount of 2 makes it 5, stored as 8.55. A line of 0 turns negative.
        // Another pulse on the same line builds on this result.
        const long size = std::lround(std::pow(std::abs(double(line)) / gain, 0.75)) + pulse.amount;
        line = dequantisation().powers[size] * (line > 0 ? gain : -gain);
    }
}

}  // namespace aac

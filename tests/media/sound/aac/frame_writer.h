/*
 * Composes raw AAC frames from bits, with calls chained in the order of the bit stream. An element
 * comes first, then the gain, the window, the sections, the scale factors, the tools and the
 * spectrum; nothing checks that order, so tests can also write broken frames. Finished bytes are
 * taken from a copy, which leaves the writer open for more.
 */
#pragma once

#include <string_view>

#include "media/sound/aac/tables.h"
#include "tests/media/h264/bit_writer.h"
#include "tests/media/sound/aac/streams.h"

// Writes raw frames by hand.
class FrameWriter {
  public:
    // The values are the three-bit codes in the stream, so their order must stay.
    enum Element { kSingle, kPair, kCoupling, kLowFrequency, kData, kProgram, kFill, kEnd };

    // A negative value sets the upper bits: -1 writes `count` ones, and -2 the same with a zero at
    // the end.
    FrameWriter& u(unsigned count, int value) {
        bits_.u(count, uint32_t(value));
        return *this;
    }
    FrameWriter& bits(std::string_view text) {  // spaces are for the reader
        // A space is written with a count of 0 and so adds nothing.
        for (const char bit : text) u(bit != ' ', bit == '1');
        return *this;
    }
    FrameWriter& word(aac::CodeWords code, int symbol) {
        // The symbol must be in the table, as the result of the search is used unchecked.
        const PrefixCode::Word& found = *std::ranges::find(code, symbol, &PrefixCode::Word::symbol);
        return u(found.length, int(found.bits));
    }
    FrameWriter& append(const FrameWriter& other) {
        const Bytes all = other.bytes();
        // Bit by bit, since neither writer need stand at a whole byte.
        for (unsigned bit = 0; bit < other.bits_.size(); bit++) u(1, all[bit / 8] >> (7 - bit % 8));
        return *this;
    }
    // Up to the next multiple of 8: 13 bits get 3 more, 16 get none.
    FrameWriter& align() { return u(-bits_.size() % 8, 0); }

    FrameWriter& element(Element kind) { return u(3, kind).u(4, 0); }
    FrameWriter& longWindow(int bands) { return u(4, 0).u(6, bands).u(1, 0); }
    FrameWriter& section(int codebook, int bands) { return u(4, codebook).u(5, bands); }
    FrameWriter& noTools() { return u(3, 0); }
    FrameWriter& silence(Element kind = kSingle) { return element(kind).u(8, 0).longWindow(0).noTools(); }
    // Of one long band, behind its window: its first line is 1 at the scale factor of the global gain.
    FrameWriter& lowestLine() {
        return section(1, 1)
            .word(aac::kScaleFactorWords, 0)
            .noTools()
            .word(aac::kSpectrumWords[0], 2 * 27 + 9 + 3 + 1);
    }
    // Of `bands` long bands, behind their window: noise at the energy of the global gain less 90.
    FrameWriter& noise(int bands) {
        // A length of 31 says that another five bits follow: 42 bands are 31 and 11, and 31 are 31
        // and 0.
        bands < 31 ? section(13, bands) : section(13, 31).u(5, bands - 31);
        // The first band's level takes nine plain bits, with 256 as zero. Each further band is
        // coded as a difference, so `bands` must be at least 1.
        u(9, 256);
        while (--bands) word(aac::kScaleFactorWords, 0);
        return noTools();
    }
    FrameWriter& fill(const Bytes& payload) {
        const int count = int(payload.size());
        // From 15 bytes on, the short count is 15 and eight bits hold the count less 14: 20 bytes
        // write 15 and 6.
        u(3, kFill).u(4, std::min(count, 15)).u(count < 15 ? 0 : 8, count - 14);
        for (const uint8_t byte : payload) u(8, byte);
        return *this;
    }

    Bytes bytes() const {
        Bytes all = BitWriter(bits_).u(7, 0).end();
        // Keeps just the bytes that hold bits of the frame, the last filled up with zeros: 13 bits
        // give 2 bytes.
        all.resize((bits_.size() + 7) / 8);
        return all;
    }
    Bytes end() const { return FrameWriter(*this).u(3, kEnd).bytes(); }

  private:
    BitWriter bits_;
};

inline const Bytes kLowComplexity44k = {0x12, 0x10}, kMain44k = {0x0A, 0x10},
                   kLowComplexity22k = {0x13, 0x90};

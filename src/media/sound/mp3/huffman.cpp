#include <algorithm>
#include <bit>
#include <cmath>
#include <vector>

#include "media/sound/mp3/granule.h"
#include "media/sound/mp3/tables.h"

namespace mp3 {
namespace {

constexpr int kFirstBits = 8, kLongestCode = 19;

// Tables 16 to 23 have the same codes, and so have 24 to 31. They differ in the bits that follow a 15.
constexpr uint8_t kExtraBits[16] = {1, 2, 3, 4, 6, 8, 10, 13, 4, 5, 6, 7, 8, 9, 11, 13};

// Found by a code's first 8 bits. Longer codes lead on to entries that are found by the bits after those.
struct Entry {
    uint16_t value;  // the symbol, or where those entries begin
    uint8_t length;  // of the code
    uint8_t moreBits;
};

std::vector<Entry> makeLookup(const CodeList& list) {
    struct Code {
        uint32_t bits;  // filled up to the longest
        int length, symbol;
    };
    std::vector<Code> codes;
    auto digit = [](char c) { return c <= '9' ? c - '0' : c - 'a' + 10; };
    Code code = {};
    for (const char* at = list.symbols; *at; code.bits += 1u << (kLongestCode - code.length)) {
        if (*at >= 'A' && *at <= 'Z') code.length = *at++ - 'A' + 1;
        code.symbol = digit(*at++);
        if (list.table < 32) code.symbol = code.symbol << 4 | digit(*at++);
        codes.push_back(code);
    }

    constexpr int kRest = kLongestCode - kFirstBits;
    std::vector<Entry> lookup(1 << kFirstBits);
    for (const Code& each : codes) {
        uint8_t& more = lookup[each.bits >> kRest].moreBits;
        more = uint8_t(std::max<int>(more, each.length - kFirstBits));
    }
    for (const Code& each : codes) {
        size_t at = each.bits >> kRest;
        const int more = lookup[at].moreBits;
        if (more && !lookup[at].value) {
            lookup[at].value = uint16_t(lookup.size());
            lookup.resize(lookup.size() + (size_t(1) << more));
        }
        if (more) at = lookup[at].value + ((each.bits & ((1 << kRest) - 1)) >> (kRest - more));
        std::fill_n(&lookup[at], 1 << (kFirstBits + more - each.length),
                    Entry{uint16_t(each.symbol), uint8_t(each.length), 0});
    }
    return lookup;
}

struct Tables {
    Tables() {
        for (const CodeList& list : kCodeLists) lookups[list.table] = makeLookup(list);
        for (size_t n = 0; n < std::size(powers); ++n) powers[n] = float(double(n) * std::cbrt(double(n)));
    }

    std::vector<Entry> lookups[34];  // empty for the tables without codes
    float powers[15 + (1 << 13)];    // n^(4/3)
};

// The bits of one symbol with all that belongs to it: 47 at most, which one peek gives.
class Word {
  public:
    explicit Word(BitReader& reader) : position_(reader.position), bits_(reader.peek()) {}

    uint32_t symbol(const Entry* lookup) {
        Entry entry = lookup[bits_ >> (64 - kFirstBits)];
        if (entry.moreBits) entry = lookup[entry.value + (bits_ << kFirstBits >> (64 - entry.moreBits))];
        drop(entry.length);
        return entry.value;
    }

    template <bool kHasExtraBits>
    float line(uint32_t n, int extraBits, const float* powers) {
        if (kHasExtraBits && n == 15) {
            n += uint32_t(bits_ >> (64 - extraBits));
            drop(extraBits);
        }
        // A 0 has no sign bit; taking the next bit for one all the same gives -0 at worst.
        const uint32_t sign = uint32_t(bits_ >> 32) & 0x80000000;
        drop(n != 0);
        return std::bit_cast<float>(std::bit_cast<uint32_t>(powers[n]) | sign);
    }

  private:
    void drop(int count) {
        bits_ <<= count;
        position_ += size_t(count);
    }

    size_t& position_;
    uint64_t bits_;
};

template <bool kHasExtraBits>
void decodePairs(BitReader& bits, const Entry* lookup, int extraBits, const float* powers, float* line,
                 const float* end) {
    for (; line < end; line += 2) {
        Word word(bits);
        const uint32_t pair = word.symbol(lookup);
        line[0] = word.line<kHasExtraBits>(pair >> 4, extraBits, powers);
        line[1] = word.line<kHasExtraBits>(pair & 15, extraBits, powers);
    }
}

}  // namespace

void decodeLines(const Granule& granule, BitReader bits, size_t end, Spectrum& spectrum) {
    static const Tables tables;
    float* const lines = spectrum.lines;
    int count = 0;
    for (int region = 0; region < 3; ++region) {
        const int stop = std::min(region < 2 ? granule.regionStart[region] : kLines, 2 * granule.bigValues);
        const int table = granule.tableSelect[region];
        if (table >= 16) {
            decodePairs<true>(bits, tables.lookups[table & ~7].data(), kExtraBits[table - 16], tables.powers,
                              lines + count, lines + stop);
        } else if (!tables.lookups[table].empty()) {
            decodePairs<false>(bits, tables.lookups[table].data(), 0, tables.powers, lines + count,
                               lines + stop);
        } else {
            std::fill(lines + count, lines + stop, 0.f);
        }
        count = stop;
    }

    const Entry* const lookup = tables.lookups[32 + granule.count1Table].data();
    while (bits.position < end && count <= kLines - 4) {
        Word word(bits);
        const uint32_t four = word.symbol(lookup);
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i)
            lines[count + i] = word.line<false>(four >> (3 - i) & 1, 0, tables.powers);
        if (bits.position <= end) count += 4;  // else it was made of bits that are not the granule's
    }

    while (count && lines[count - 1] == 0) --count;
    std::fill(lines + count, lines + kLines, 0.f);
    spectrum.lineCount = count;
}

}  // namespace mp3

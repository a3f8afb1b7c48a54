#include "media/h264/entropy/cavlc_reader.h"

#include <algorithm>

namespace {

// Highest frequency first.
[[gnu::always_inline]] inline bool readLevels(H264BitReader& bits, int* levels, unsigned total,
                                              unsigned ones) {
    uint32_t signs = bits.peek();
    for (int i = 0; i < 3; i++) levels[i] = int32_t(signs << i) >> 31 | 1;
    bits.skip(ones);
    unsigned suffixLength = total > 10 && ones < 3, bonus = ones < 3 ? 2 : 0;
    for (unsigned i = ones; i < total; i++, bonus = 0) {
        uint32_t next = bits.peek();
        unsigned prefix = unsigned(__builtin_clz(next | 1)), code;
        if (prefix < 14) [[likely]] {
            // The prefix ends with a 1, which is read as the suffix's top bit.
            unsigned length = prefix + 1 + suffixLength;
            code = ((prefix - 1) << suffixLength) + (next >> (32 - length));
            bits.skip(length);
        } else {
            if (prefix > 24) return false;
            bits.skip(prefix + 1);
            code = (std::min(prefix, 15u) << suffixLength) + bits.read(prefix >= 15   ? prefix - 3
                                                                       : suffixLength ? suffixLength
                                                                                      : 4);
            if (prefix >= 15 && !suffixLength) code += 15;
            if (prefix >= 16) code += (1u << (prefix - 3)) - 4096;
        }
        code += bonus;
        int size = int(code / 2 + 1), sign = -int(code & 1);
        levels[i] = (size ^ sign) - sign;
        suffixLength += !suffixLength;
        suffixLength += (code >= 3u << suffixLength) & (suffixLength < 6);
    }
    return true;
}

}  // namespace

void H264CavlcReader::readSkipRun() {
    uint32_t run = bits_.ue();
    damaged_ = run > uint32_t(context_.macroblockCount);
    state_.skipRun = damaged_ ? 0 : int(run);
}

void H264CavlcReader::lookAhead() {
    // The bottom macroblock's mb_field_decoding_flag is next; it reads the bit once more.
    if (!state_.skipRun && bits_.bitsLeft() > 1) state_.fieldPair = bits_.peek(1);
}

unsigned H264CavlcReader::refIdx(int, int, int, unsigned count) {
    return count == 2 ? !bits_.flag() : bits_.ue();
}

H264MotionVector H264CavlcReader::vectorDifference(int, int, int, int, int) {
    int x = bits_.se();
    return {int16_t(x), int16_t(bits_.se())};
}

unsigned H264CavlcReader::codedBlockPattern() {
    bool hasChroma = context_.chromaFormat, intra = context_.mb->flags & kMbIntra;
    uint32_t code = bits_.ue();
    if (code >= (hasChroma ? 48 : 16)) {
        damaged_ = true;
        return 0;
    }
    return kH264CodedBlockPattern[hasChroma][intra][code];
}

template <H264BlockKind kKind>
unsigned H264CavlcReader::levels(unsigned token, const H264BlockTarget& target) {
    // Four blocks of 16 levels take turns in the scan of an 8x8 block.
    constexpr unsigned kStep = kKind == H264BlockKind::kLuma8x8 ? 4 : 1;
    bool tall = context_.chromaFormat == 2;
    unsigned capacity = h264BlockCapacity(kKind, tall) / kStep, total = token / 4;
    H264BitReader reader = bits_;  // stays in registers
    auto read = [&](const H264Vlc& table) {
        H264Vlc::Entry entry = table.find(reader.peek());
        reader.skip(entry.length);
        return unsigned(entry.value);
    };
    auto fail = [&] {
        damaged_ = true;
        return 0u;
    };
    int levels[16];
    if (total > capacity || !readLevels(reader, levels, total, token % 4)) return fail();
    unsigned zeros = 0;
    if (total < capacity)
        zeros = read(kH264Vlc.totalZeros[kKind == H264BlockKind::kChromaDc ? 1 + tall : 0][total]);
    if (total + zeros > capacity) return fail();
    for (unsigned i = 0, left = total - 1;; i++, left--) {
        target.put<kKind>((left + zeros) * kStep, levels[i]);
        if (!left) break;
        unsigned run = read(kH264Vlc.runBefore[std::min(zeros, 7u)]);
        if (run > zeros) return fail();
        zeros -= run;
    }
    bits_.skip(reader.bitPosition() - bits_.bitPosition());
    return total;
}

template unsigned H264CavlcReader::levels<H264BlockKind::kLumaDc>(unsigned, const H264BlockTarget&);
template unsigned H264CavlcReader::levels<H264BlockKind::kLumaAc>(unsigned, const H264BlockTarget&);
template unsigned H264CavlcReader::levels<H264BlockKind::kLuma4x4>(unsigned, const H264BlockTarget&);
template unsigned H264CavlcReader::levels<H264BlockKind::kChromaDc>(unsigned, const H264BlockTarget&);
template unsigned H264CavlcReader::levels<H264BlockKind::kChromaAc>(unsigned, const H264BlockTarget&);

bool H264CavlcReader::block8x8(uint8_t* rows, uint8_t* columns, const H264BlockTarget& target) {
    unsigned any = 0;
    for (int i = 0; i < 4; i++) {
        uint8_t &left = rows[i / 2], &top = columns[i % 2];
        any |= left = top =
            uint8_t(block<H264BlockKind::kLuma8x8>(left, top, {target.to, target.scan + i, target.scale}));
    }
    return any;
}

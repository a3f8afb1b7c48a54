#include "media/h264/entropy/cavlc_reader.h"

#include "media/h264/entropy/tables.h"

bool H264CavlcReader::skipped() {
    if (state.skipRun < 0) {
        uint32_t run = bits.ue();
        if (run > uint32_t(context.macroblockCount)) {
            damaged = true;
            return false;
        }
        state.skipRun = int(run);
    }
    return state.skipRun-- > 0;
}

void H264CavlcReader::lookAhead() {
    // The bottom macroblock's mb_field_decoding_flag is next; it reads the bit once more.
    if (!state.skipRun && bits.bitsLeft() > 1) state.fieldPair = bits.peek(1);
}

unsigned H264CavlcReader::refIdx(int, int, int, unsigned count) {
    return count == 2 ? !bits.flag() : bits.ue();
}

H264MotionVector H264CavlcReader::vectorDifference(int, int, int, int, int) {
    int x = bits.se();
    return {int16_t(x), int16_t(bits.se())};
}

unsigned H264CavlcReader::codedBlockPattern() {
    bool hasChroma = context.sps->chromaFormatIdc, intra = context.mb->flags & MbIntra;
    uint32_t code = bits.ue();
    if (code >= (hasChroma ? 48 : 16)) {
        damaged = true;
        return 0;
    }
    return kH264CodedBlockPattern[hasChroma][intra][code];
}

unsigned H264CavlcReader::lookUp(const H264Vlc& table) {
    uint32_t next = bits.peek();
    // No code needs more than 15 zeros, but some consist of zeros alone.
    unsigned zeros = unsigned(__builtin_clz(next | 0x10000));
    H264Vlc::Entry entry = table.entries[zeros * 8 + (next << zeros >> 28 & 7)];
    if (!entry.length) damaged = true;
    bits.skip(entry.length);
    return entry.value;
}

// nC: the mean count of the blocks to the left and above.
int H264CavlcReader::expectedLevels(int plane, int block) const {
    const H264MacroblockRecord& mb = *context.mb;
    int columns = plane ? 2 : 4, x = block % columns, y = block / columns;
    // Chroma rows in units of luma rows; 4:2:0 has half as many.
    int lumaRows = plane && context.sps->chromaFormatIdc == 1 ? 2 : 1, rows = 4 / lumaRows;
    int left = -1, top = -1;
    if (x) {
        left = mb.nonZero[plane][block - 1];
    } else if (const auto& beside = context.cache.left[y * lumaRows]; beside.mb) {
        left = beside.mb->nonZero[plane][beside.row / lumaRows * columns + columns - 1];
    }
    if (y) {
        top = mb.nonZero[plane][block - columns];
    } else if (context.top) {
        top = context.top->nonZero[plane][(rows - 1) * columns + x];
    }
    if (left < 0) return top < 0 ? 0 : top;
    return top < 0 ? left : (left + top + 1) >> 1;
}

unsigned H264CavlcReader::coeffToken(H264BlockKind kind, int plane, int block) {
    if (kind == H264BlockKind::ChromaDc)
        return lookUp(kH264Vlc.coeffToken[context.sps->chromaFormatIdc == 2 ? 4 : 3]);
    int expected = expectedLevels(plane, block);
    if (expected < 8) return lookUp(kH264Vlc.coeffToken[expected < 2 ? 0 : expected < 4 ? 1 : 2]);
    unsigned code = bits.read(6);  // TotalCoeff - 1 and TrailingOnes, but for "none"
    return code == 3 ? 0 : code + 4;
}

// Highest frequency first.
bool H264CavlcReader::readLevels(int* levels, unsigned total, unsigned ones) {
    for (unsigned i = 0; i < ones; i++) levels[i] = bits.flag() ? -1 : 1;
    unsigned suffixLength = total > 10 && ones < 3;
    for (unsigned i = ones; i < total; i++) {
        uint32_t next = bits.peek();
        unsigned prefix = next ? unsigned(__builtin_clz(next)) : 32;
        if (prefix > 24) return false;
        bits.skip(prefix + 1);
        unsigned suffixSize = prefix >= 15 ? prefix - 3 : prefix == 14 && !suffixLength ? 4 : suffixLength;
        int code = int(std::min(prefix, 15u) << suffixLength) + int(bits.read(suffixSize));
        if (prefix >= 15 && !suffixLength) code += 15;
        if (prefix >= 16) code += (1 << (prefix - 3)) - 4096;
        if (i == ones && ones < 3) code += 2;
        levels[i] = code & 1 ? -(code + 1) / 2 : code / 2 + 1;
        if (!suffixLength) suffixLength = 1;
        if (std::abs(levels[i]) > 3 << (suffixLength - 1) && suffixLength < 6) suffixLength++;
    }
    return true;
}

unsigned H264CavlcReader::block(H264BlockKind kind, int plane, int block, int capacity,
                                const H264BlockTarget& target) {
    unsigned token = coeffToken(kind, plane, block), total = token / 4;
    if (!total) return 0;
    int levels[16];
    if (total > unsigned(capacity) || !readLevels(levels, total, token % 4)) {
        damaged = true;
        return 0;
    }
    int zeros = 0;
    if (total < unsigned(capacity)) {
        int table = kind != H264BlockKind::ChromaDc ? 0 : capacity == 4 ? 1 : 2;
        zeros = int(lookUp(kH264Vlc.totalZeros[table][total]));
    }
    int index = int(total) + zeros - 1;
    if (index >= capacity) {
        damaged = true;
        return 0;
    }
    for (unsigned i = 0; i < total; i++) {
        target.put(index--, levels[i]);
        if (!zeros || i + 1 == total) continue;
        int run = int(lookUp(kH264Vlc.runBefore[std::min(zeros, 7)]));
        if (run > zeros) {
            damaged = true;
            return 0;
        }
        zeros -= run;
        index -= run;
    }
    if (kind != H264BlockKind::LumaDc && kind != H264BlockKind::ChromaDc)
        context.mb->nonZero[plane][block] = uint8_t(total);
    return total;
}

unsigned H264CavlcReader::block8x8(int block8, const H264BlockTarget& target) {
    // Four blocks of 16 levels take turns in the scan of the 8x8 block.
    unsigned total = 0;
    for (int i = 0; i < 4; i++) {
        uint8_t scan[16];
        for (int j = 0; j < 16; j++) scan[j] = target.scan[j * 4 + i];
        int block4 = kH264BlockOrder[block8 * 4 + i];
        total += block(H264BlockKind::Luma4x4, 0, block4, 16, {target.to, scan, target.scale, target.shift});
    }
    return total;
}

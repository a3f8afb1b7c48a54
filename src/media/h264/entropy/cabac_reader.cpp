#include "media/h264/entropy/cabac_reader.h"

#include <cstdlib>

#include "media/h264/entropy/tables.h"

using Cache = H264NeighbourCache;

namespace {

bool has(const H264MacroblockRecord* mb, uint32_t flags) {
    return mb && mb->flags & flags;
}
bool lacks(const H264MacroblockRecord* mb, uint32_t flags) {
    return mb && !(mb->flags & flags);
}

}  // namespace

// An Exp-Golomb suffix of order `size`; damaged when it passes `most` bits.
int H264CabacReader::exponential(int size, int most) {
    H264CabacCoder& coder = cabac.coder;
    int value = 0;
    while (coder.bypass()) {
        value += 1 << size;
        if (++size > most) {
            damaged = true;
            return 0;
        }
    }
    while (size--) value += coder.bypass() << size;
    return value;
}

bool H264CabacReader::skipped() {
    unsigned first = context.slice->header.type == H264SliceB ? 24 : 11;
    bool value = cabac.decide(first + lacks(context.left[0], MbSkipped) + lacks(context.top, MbSkipped));
    if (value) state.lastQpDelta = 0;
    return value;
}

void H264CabacReader::lookAhead() {
    H264MacroblockRecord* top = context.mb;
    context.mb = top + 1;
    context.mb->flags = top->flags & MbField;
    context.mbAddress++;
    context.mbY++;
    h264LinkNeighbours(context);
    state.bottomSkipped = skipped();
    state.bottomKnown = true;
    if (!state.bottomSkipped) state.fieldPair = fieldFlag();
    context.mb = top;
    context.mbAddress--;
    context.mbY--;
}

bool H264CabacReader::fieldFlag() {
    const H264MacroblockRecord* pair = context.picture->macroblocks + (context.mbAddress & ~1);
    auto isFieldPair = [&](const H264MacroblockRecord* other) {
        return other->slice == context.sliceNumber && other->flags & MbField;
    };
    bool left = context.mbX && isFieldPair(pair - 2);
    bool top = context.mbY >= 2 && isFieldPair(pair - 2 * context.widthInMbs);
    return cabac.decide(70u + left + top);
}

// An intra type behind its first bin; `first` and the following contexts are those of the bins after that.
unsigned H264CabacReader::intraType(unsigned firstContext, unsigned next) {
    if (!cabac.decide(firstContext)) return 0;
    if (cabac.coder.terminate()) return 25;
    bool isWhole = next == 6;  // I slices have a context for each bin
    unsigned type = 1 + 12 * cabac.decide(next);
    if (cabac.decide(next + 1)) type += 4 + 4 * cabac.decide(next + 1 + isWhole);
    type += 2 * cabac.decide(next + 2 + isWhole);
    return type + cabac.decide(next + 2 + 2 * isWhole);
}

unsigned H264CabacReader::macroblockType() {
    const H264MacroblockRecord *left = context.left[0], *top = context.top;
    if (context.slice->header.type == H264SliceI)
        return intraType(3u + lacks(left, MbIntraNxN) + lacks(top, MbIntraNxN), 6);
    if (context.slice->header.type == H264SliceP) {
        if (cabac.decide(14)) return 5 + intraType(17, 18);
        if (cabac.decide(15)) return cabac.decide(17) ? 1 : 2;
        return cabac.decide(16) ? 3 : 0;
    }
    if (!cabac.decide(27u + lacks(left, MbDirect) + lacks(top, MbDirect))) return 0;
    if (!cabac.decide(30)) return 1 + cabac.decide(32);
    unsigned bins = cabac.decide(31);
    for (int i = 0; i < 3; i++) bins = bins * 2 + cabac.decide(32);
    if (bins < 8) return 3 + bins;
    if (bins == 13) return 23 + intraType(32, 33);
    if (bins == 14) return 11;
    if (bins == 15) return 22;
    return bins * 2 + cabac.decide(32) - 4;
}

unsigned H264CabacReader::subMacroblockType() {
    if (context.slice->header.type == H264SliceP) {
        if (cabac.decide(21)) return 0;
        if (!cabac.decide(22)) return 1;
        return cabac.decide(23) ? 2 : 3;
    }
    if (!cabac.decide(36)) return 0;
    if (!cabac.decide(37)) return 1 + cabac.decide(39);
    unsigned type = 3;
    if (cabac.decide(38)) {
        if (cabac.decide(39)) return 11 + cabac.decide(39);
        type = 7;
    }
    type += 2 * cabac.decide(39);
    return type + cabac.decide(39);
}

bool H264CabacReader::transform8x8() {
    return cabac.decide(399u + has(context.left[0], MbTransform8x8) + has(context.top, MbTransform8x8));
}

int H264CabacReader::remainingMode() {
    if (cabac.decide(68)) return -1;
    int mode = cabac.decide(69);
    mode |= cabac.decide(69) << 1;
    return mode | cabac.decide(69) << 2;
}

unsigned H264CabacReader::chromaMode() {
    auto differs = [](const H264MacroblockRecord* mb) { return mb && mb->intraChromaMode; };
    if (!cabac.decide(64u + differs(context.left[0]) + differs(context.top))) return 0;
    if (!cabac.decide(67)) return 1;
    return cabac.decide(67) ? 3 : 2;
}

unsigned H264CabacReader::refIdx(int list, int x, int y, unsigned count) {
    const Cache& cache = context.cache;
    auto isDirect = [](const H264MacroblockRecord* mb, int block) {
        return mb && mb->directBlocks >> block & 1;
    };
    bool leftDirect =
        x ? isDirect(context.mb, y / 2 * 2) : isDirect(cache.left[y].mb, cache.left[y].row / 2 * 2 + 1);
    bool topDirect = y ? isDirect(context.mb, x / 2) : isDirect(context.top, 2 + x / 2);
    bool left = !leftDirect && cache.refIdx[list][Cache::at(x - 1, y)] > 0;
    bool top = !topDirect && cache.refIdx[list][Cache::at(x, y - 1)] > 0;
    unsigned value = 0, next = 54u + left + 2 * top;
    while (cabac.decide(next)) {
        if (++value >= count) return value;  // damaged
        next = value == 1 ? 58 : 59;
    }
    return value;
}

int H264CabacReader::differencePart(unsigned firstContext, int neighbours) {
    uint8_t* states = cabac.states + firstContext;
    if (!cabac.coder.decide(states[(neighbours > 2) + (neighbours > 32)])) return 0;
    H264CabacCoder coder = cabac.coder;
    int value = 1;
    while (value < 9 && coder.decide(states[std::min(value + 2, 6)])) value++;
    if (value == 9) {
        cabac.coder = coder;
        value += exponential(3, 16);
        coder = cabac.coder;
    }
    if (coder.bypass()) value = -value;
    cabac.coder = coder;
    return value;
}

H264MotionVector H264CabacReader::vectorDifference(int list, int x, int y, int width, int height) {
    auto& differences = context.cache.mvd[list];
    const uint8_t *left = differences[Cache::at(x - 1, y)], *top = differences[Cache::at(x, y - 1)];
    int across = differencePart(40, left[0] + top[0]), down = differencePart(47, left[1] + top[1]);
    uint8_t entry[2] = {uint8_t(std::min(std::abs(across), 255)), uint8_t(std::min(std::abs(down), 255))};
    for (int i = y; i < y + height; i++) {
        for (int j = x; j < x + width; j++) std::copy_n(entry, 2, differences[Cache::at(j, i)]);
    }
    return {int16_t(across), int16_t(down)};
}

unsigned H264CabacReader::codedBlockPattern() {
    auto isEmpty = [](const H264MacroblockRecord* mb, int block) {
        return mb && !(mb->codedBlockPattern >> block & 1);
    };
    unsigned luma = 0;
    for (int block = 0; block < 4; block++) {
        int x = block % 2, y = block / 2;
        const Cache::Beside& beside = context.cache.left[y * 2];
        bool left = x ? !(luma >> (block - 1) & 1) : isEmpty(beside.mb, beside.row / 2 * 2 + 1);
        bool top = y ? !(luma >> (block - 2) & 1) : isEmpty(context.top, 2 + x);
        luma |= unsigned(cabac.decide(73u + left + 2 * top)) << block;
    }
    if (!context.sps->chromaFormatIdc) return luma;
    int left = context.left[0] ? context.left[0]->codedBlockPattern >> 4 : 0;
    int top = context.top ? context.top->codedBlockPattern >> 4 : 0;
    if (!cabac.decide(77u + (left != 0) + 2 * (top != 0))) return luma;
    return luma | (1u + cabac.decide(81u + (left == 2) + 2 * (top == 2))) << 4;
}

int H264CabacReader::qpDelta() {
    unsigned next = 60 + (state.lastQpDelta != 0);
    int code = 0;
    while (cabac.decide(next)) {
        if (++code > 200) {
            damaged = true;
            return 0;
        }
        next = code == 1 ? 62 : 63;
    }
    return state.lastQpDelta = code & 1 ? (code + 1) / 2 : -(code / 2);
}

H264BitReader& H264CabacReader::beginSamples() {
    const H264SliceRecord& slice = *context.slice;
    state.bits = H264BitReader(slice.payload.data(), slice.payloadBits);
    state.bits.skip(cabac.coder.position() * 8);
    return state.bits;
}

void H264CabacReader::endSamples() {
    state.lastQpDelta = 0;
    const H264SliceRecord& slice = *context.slice;
    cabac.coder = {slice.payload.data(), slice.payload.size(), state.bits.bitPosition() / 8};
}

// coded_block_flag. A neighbour that is not available counts as coded beside intra macroblocks.
bool H264CabacReader::isCoded(H264BlockKind kind, int plane, int block) {
    const H264MacroblockRecord& mb = *context.mb;
    bool otherwise = mb.flags & MbIntra, left, top;
    if (kind == H264BlockKind::LumaDc || kind == H264BlockKind::ChromaDc) {
        auto dc = [&](const H264MacroblockRecord* other) {
            return other ? other->dcCoded >> plane & 1 : otherwise;
        };
        left = dc(context.left[0]);
        top = dc(context.top);
    } else {
        int columns = plane ? 2 : 4, x = block % columns, y = block / columns;
        int lumaRows = plane && context.sps->chromaFormatIdc == 1 ? 2 : 1, rows = 4 / lumaRows;
        const Cache::Beside& beside = context.cache.left[y * lumaRows];
        if (x) {
            left = mb.nonZero[plane][block - 1];
        } else {
            left = beside.mb ? beside.mb->nonZero[plane][beside.row / lumaRows * columns + columns - 1]
                             : otherwise;
        }
        if (y) {
            top = mb.nonZero[plane][block - columns];
        } else {
            top = context.top ? context.top->nonZero[plane][(rows - 1) * columns + x] : otherwise;
        }
    }
    return cabac.decide(85 + 4 * unsigned(kind) + left + 2 * top);
}

unsigned H264CabacReader::block(H264BlockKind kind, int plane, int block, int capacity,
                                const H264BlockTarget& target) {
    if (!isCoded(kind, plane, block)) return 0;
    if (kind == H264BlockKind::ChromaDc) return levels<H264BlockKind::ChromaDc>(kind, capacity, target);
    if (kind != H264BlockKind::LumaDc) context.mb->nonZero[plane][block] = 1;
    return levels<H264BlockKind::Luma4x4>(kind, capacity, target);
}

unsigned H264CabacReader::block8x8(int block8, const H264BlockTarget& target) {
    for (int i = 0; i < 4; i++) context.mb->nonZero[0][kH264BlockOrder[block8 * 4 + i]] = 1;
    return levels<H264BlockKind::Luma8x8>(H264BlockKind::Luma8x8, 64, target);
}

// kShape: Luma8x8, ChromaDc, or Luma4x4 for all others.
template <H264BlockKind kShape>
unsigned H264CabacReader::levels(H264BlockKind kind, int capacity, H264BlockTarget target) {
    struct Contexts {
        uint16_t significant[2], last[2], level;  // frame, field
    };
    static constexpr Contexts kContexts[6] = {{{105, 277}, {166, 338}, 227}, {{120, 292}, {181, 353}, 237},
                                              {{134, 306}, {195, 367}, 247}, {{149, 321}, {210, 382}, 257},
                                              {{152, 324}, {213, 385}, 266}, {{402, 436}, {417, 451}, 426}};
    const Contexts& contexts = kContexts[unsigned(kind)];
    bool field = context.fieldPicture || context.mb->flags & MbField;
    uint8_t *significant = cabac.states + contexts.significant[field],
            *last = cabac.states + contexts.last[field], *size = cabac.states + contexts.level;
    H264CabacCoder coder = cabac.coder;

    uint8_t found[64];
    unsigned count = 0;
    int i = 0;
    for (; i < capacity - 1; i++) {
        int significantStep = i, lastStep = i;
        if constexpr (kShape == H264BlockKind::Luma8x8) {
            significantStep = kH264Significance8x8[field][i];
            lastStep = kH264Last8x8[i];
        } else if constexpr (kShape == H264BlockKind::ChromaDc) {
            significantStep = lastStep = std::min(capacity == 8 ? i / 2 : i, 2);
        }
        if (!coder.decide(significant[significantStep])) continue;
        found[count++] = uint8_t(i);
        if (coder.decide(last[lastStep])) break;
    }
    if (i == capacity - 1) found[count++] = uint8_t(i);

    // The context of a level's first bin follows from the levels before it: 1 to 4 count ones, 0 is for all
    // behind a larger one.
    constexpr unsigned kMostLarger = kShape == H264BlockKind::ChromaDc ? 3 : 4;
    unsigned first = 1, larger = 0;
    for (unsigned n = count; n--;) {
        int level = 1;
        if (!coder.decide(size[first])) {
            first += first - 1 < 3;
        } else {
            uint8_t& more = size[5 + larger];
            larger += larger < kMostLarger;
            first = 0;
            for (level = 2; level < 15 && coder.decide(more);) level++;
            if (level == 15) {
                cabac.coder = coder;
                level += exponential(0, 20);
                coder = cabac.coder;
            }
        }
        target.put(found[n], coder.bypass() ? -level : level);
    }
    cabac.coder = coder;
    return count;
}

/*
 * Decodes the syntax elements of a macroblock bin by bin. A method picks its first context from
 * the neighbours' records or from what was read before, then builds the value from the bins that
 * follow. The records, the cache and `state_` therefore have to be up to date before a call, and a
 * wrong context spoils everything after it in the slice. Methods with many bins work on a copy of
 * the coder and must store it back before anything else uses the engine.
 */
#include "media/h264/entropy/cabac_reader.h"

#include <algorithm>
#include <cstdlib>

#include "media/h264/entropy/tables.h"

using Cache = H264NeighbourCache;

namespace {

// Both helpers give false for a neighbour that is not available, so `lacks` is not the opposite of
// `has`.
bool has(const H264MacroblockRecord* mb, uint32_t flags) {
    return mb && mb->flags & flags;
}
bool lacks(const H264MacroblockRecord* mb, uint32_t flags) {
    return mb && !(mb->flags & flags);
}

}  // namespace

// An Exp-Golomb suffix of order `size`; damaged when it passes `most` bits.
[[gnu::always_inline]] inline int H264CabacReader::exponential(H264CabacCoder& coder, int size, int most) {
    // Each leading 1 adds the current power of two and widens the suffix by a bit. With size 3 the
    // bins 1, 0, 0101 give 8 + 5 = 13. The limit ends the loop on damaged data and keeps the shift
    // within an int.
    int value = 0;
    while (coder.bypass()) {
        value += 1 << size;
        if (++size > most) {
            damaged_ = true;
            return 0;
        }
    }
    while (size--) value += coder.bypass() << size;
    return value;
}

// Reads the skip flag of a pair's bottom macroblock, and the pair's field flag if that one is
// coded, while the top one is current. The context is moved to the bottom record for this and
// moved back after. The neighbours linked here are not put back, so they must be linked again
// before elements of the top macroblock are read.
void H264CabacReader::lookAhead() {
    H264MacroblockRecord* top = context_.mb;
    context_.mb = top + 1;
    // The bottom macroblock takes over the field flag assumed for the top one; its other flags are
    // cleared.
    context_.mb->flags = top->flags & kMbField;
    context_.mbAddress++;
    context_.mbY++;
    h264LinkNeighbours(context_);
    state_.bottomSkipped = skipped();
    state_.bottomKnown = true;
    if (!state_.bottomSkipped) state_.fieldPair = fieldFlag();
    context_.mb = top;
    context_.mbAddress--;
    context_.mbY--;
}

// Records of a pair are adjacent, so the pair on the left is 2 records back and the one above 2 *
// widthInMbs. At address 24 in a picture 10 wide these are 22 and 4. Pairs of other slices do not
// count.
bool H264CabacReader::fieldFlag() {
    const H264MacroblockRecord* pair = context_.macroblocks + (context_.mbAddress & ~1);
    auto isFieldPair = [&](const H264MacroblockRecord* other) {
        return other->slice == context_.sliceNumber && other->flags & kMbField;
    };
    bool left = context_.mbX && isFieldPair(pair - 2);
    bool top = context_.mbY >= 2 && isFieldPair(pair - 2 * context_.widthInMbs);
    return cabac_.decide(70u + left + top);
}

// An intra type behind its first bin; `first` and the following contexts are those of the bins after that.
unsigned H264CabacReader::intraType(unsigned firstContext, unsigned next) {
    if (!cabac_.decide(firstContext)) return 0;
    if (cabac_.coder.terminate()) return 25;
    bool isWhole = next == 6;  // I slices have a context for each bin
    unsigned type = 1 + 12 * cabac_.decide(next);
    if (cabac_.decide(next + 1)) type += 4 + 4 * cabac_.decide(next + 1 + isWhole);
    type += 2 * cabac_.decide(next + 2 + isWhole);
    return type + cabac_.decide(next + 2 + 2 * isWhole);
}

// Intra types follow the inter types of the slice: they start at 5 in P slices and at 23 in B
// slices.
unsigned H264CabacReader::macroblockType() {
    const H264MacroblockRecord *left = context_.left[0], *top = context_.top;
    if (context_.slice->header.type == kH264SliceI)
        return intraType(3u + lacks(left, kMbIntraNxN) + lacks(top, kMbIntraNxN), 6);
    if (context_.slice->header.type == kH264SliceP) {
        if (cabac_.decide(14)) return 5 + intraType(17, 18);
        if (cabac_.decide(15)) return cabac_.decide(17) ? 1 : 2;
        return cabac_.decide(16) ? 3 : 0;
    }
    if (!cabac_.decide(27u + lacks(left, kMbDirect) + lacks(top, kMbDirect))) return 0;
    if (!cabac_.decide(30)) return 1 + cabac_.decide(32);
    // Four bins form a number from 0 to 15. Below 8 it gives types 3 to 10 directly; 13, 14 and 15
    // are special, and the others take a fifth bin: 9 followed by 1 gives 9 * 2 + 1 - 4 = 15.
    unsigned bins = cabac_.decide(31);
    for (int i = 0; i < 3; i++) bins = bins * 2 + cabac_.decide(32);
    if (bins < 8) return 3 + bins;
    if (bins == 13) return 23 + intraType(32, 33);
    if (bins == 14) return 11;
    if (bins == 15) return 22;
    return bins * 2 + cabac_.decide(32) - 4;
}

unsigned H264CabacReader::subMacroblockType() {
    if (context_.slice->header.type == kH264SliceP) {
        if (cabac_.decide(21)) return 0;
        if (!cabac_.decide(22)) return 1;
        return cabac_.decide(23) ? 2 : 3;
    }
    // In B slices the longer codes end in two bins added to 3 or 7. The bins 1, 1, 1, 0, 1, 0 give
    // 7 + 2 + 0 = 9.
    if (!cabac_.decide(36)) return 0;
    if (!cabac_.decide(37)) return 1 + cabac_.decide(39);
    unsigned type = 3;
    if (cabac_.decide(38)) {
        if (cabac_.decide(39)) return 11 + cabac_.decide(39);
        type = 7;
    }
    type += 2 * cabac_.decide(39);
    return type + cabac_.decide(39);
}

bool H264CabacReader::transform8x8() {
    return cabac_.decide(399u + has(context_.left[0], kMbTransform8x8) + has(context_.top, kMbTransform8x8));
}

// -1 means that the predicted mode holds. Otherwise three bins follow, lowest first: 1, 0, 1 give
// 5.
int H264CabacReader::remainingMode() {
    if (cabac_.decide(68)) return -1;
    int mode = cabac_.decide(69);
    mode |= cabac_.decide(69) << 1;
    return mode | cabac_.decide(69) << 2;
}

unsigned H264CabacReader::chromaMode() {
    auto differs = [](const H264MacroblockRecord* mb) { return mb && mb->intraChromaMode; };
    if (!cabac_.decide(64u + differs(context_.left[0]) + differs(context_.top))) return 0;
    if (!cabac_.decide(67)) return 1;
    return cabac_.decide(67) ? 3 : 2;
}

// `x` and `y` count 4x4 blocks, while directBlocks has a bit for each 8x8 block. Neighbours
// predicted in direct mode count as index 0, whatever the cache has for them.
unsigned H264CabacReader::refIdx(int list, int x, int y, unsigned count) {
    const Cache& cache = context_.cache;
    auto isDirect = [](const H264MacroblockRecord* mb, int block) {
        return mb && mb->directBlocks >> block & 1;
    };
    bool leftDirect =
        x ? isDirect(context_.mb, y / 2 * 2) : isDirect(cache.left[y].mb, cache.left[y].row / 2 * 2 + 1);
    bool topDirect = y ? isDirect(context_.mb, x / 2) : isDirect(context_.top, 2 + x / 2);
    bool left = !leftDirect && cache.refIdx[list][Cache::at(x - 1, y)] > 0;
    bool top = !topDirect && cache.refIdx[list][Cache::at(x, y - 1)] > 0;
    unsigned value = 0, next = 54u + left + 2 * top;
    while (cabac_.decide(next)) {
        // An index out of range comes back as `count` without setting `damaged_`, so the caller
        // has to compare. This also bounds the loop.
        if (++value >= count) return value;  // damaged
        next = value == 1 ? 58 : 59;
    }
    return value;
}

[[gnu::always_inline]] inline int H264CabacReader::differencePart(H264CabacCoder& coder,
                                                                  unsigned firstContext, int neighbours) {
    // The neighbours' sum selects among three contexts: up to 2, up to 32, and above. Later bins
    // use contexts 3 to 6. From 9 on an order 3 suffix follows: 13 is nine 1 bins, then 0, 100 for
    // the remaining 4.
    uint8_t* states = cabac_.states + firstContext;
    if (!coder.decide(states[(neighbours > 2) + (neighbours > 32)])) return 0;
    int value = 1;
    while (value < 9 && coder.decide(states[std::min(value + 2, 6)])) value++;
    if (value == 9) value += exponential(coder, 3, 16);
    return coder.withSign(value);
}

// Contexts come from the absolute differences kept in the records, so the result is stored for the
// whole partition before the next one is read.
H264MotionVector H264CabacReader::vectorDifference(int list, int x, int y, int width, int height) {
    const H264MacroblockRecord& mb = *context_.mb;
    int sums[2] = {};
    auto add = [&](const H264MacroblockRecord* other, int block) {
        if (!other) return;
        // Field macroblocks count lines of a field.
        int down = other->mvd[list][block][1];
        if ((other->flags ^ mb.flags) & kMbField) down = mb.flags & kMbField ? down / 2 : down * 2;
        sums[0] += other->mvd[list][block][0];
        sums[1] += down;
    };
    const Cache::Beside& beside = context_.cache.left[y];
    // Entries are numbered row * 4 + column. At x = 0 the neighbour is column 3 of the macroblock
    // beside, in the row the cache names; at y = 0 it is row 3 of the one above.
    add(x ? &mb : beside.mb, x ? y * 4 + x - 1 : beside.row * 4 + 3);
    add(y ? &mb : context_.top, (y + 3) % 4 * 4 + x);

    H264CabacCoder coder = cabac_.coder;
    int across = differencePart(coder, 40, sums[0]), down = differencePart(coder, 47, sums[1]);
    cabac_.coder = coder;

    // A row of the record's entries is one word.
    uint64_t entry = uint64_t(std::min(std::abs(across), 255) | std::min(std::abs(down), 255) << 8);
    // Capping at 255 fits a byte and still exceeds the threshold of 32 when halved. The entry is
    // repeated four times, cut to `width` and moved to column `x`: width 2 at x = 1 fills columns
    // 1 and 2. As the row is merged by OR, these entries must be 0 beforehand.
    uint64_t entries = entry * 0x0001000100010001 >> (64 - 16 * width) << 16 * x;
    for (int i = y; i < y + height; i++) {
        uint64_t row;
        memcpy(&row, context_.mb->mvd[list][i * 4], sizeof row);
        row |= entries;
        memcpy(context_.mb->mvd[list][i * 4], &row, sizeof row);
    }
    return {int16_t(across), int16_t(down)};
}

unsigned H264CabacReader::codedBlockPattern() {
    // Whether the 8x8 blocks beside and above have no levels; those that are not available have.
    auto isEmpty = [](const H264MacroblockRecord* mb, int block) -> unsigned {
        return mb ? ~mb->codedBlockPattern >> block & 1 : 0;
    };
    auto isEmptyBeside = [&](int y) {
        return isEmpty(context_.cache.left[y].mb, context_.cache.left[y].row | 1);
    };
    H264CabacCoder coder = cabac_.coder;
    auto block = [&](unsigned left, unsigned top) {
        return !coder.decide(cabac_.states[73 + left + 2 * top]);
    };
    // The four values are 1 for blocks without levels, which is also what the contexts count. Each
    // block uses the results before it, so the order is fixed.
    unsigned first = block(isEmptyBeside(0), isEmpty(context_.top, 2)),
             second = block(first, isEmpty(context_.top, 3));
    unsigned third = block(isEmptyBeside(2), first), fourth = block(third, second);
    cabac_.coder = coder;
    // Turns "empty" into "coded": if only the first block has levels, 14 ^ 15 = 1.
    unsigned luma = (first | second << 1 | third << 2 | fourth << 3) ^ 15;
    if (!context_.chromaFormat) return luma;
    int left = context_.left[0] ? context_.left[0]->codedBlockPattern >> 4 : 0;
    int top = context_.top ? context_.top->codedBlockPattern >> 4 : 0;
    if (!cabac_.decide(77u + (left != 0) + 2 * (top != 0))) return luma;
    // The chroma part is 1 or 2 in bits 4 and 5; luma 1 with a second bin of 1 gives 1 | 2 << 4 =
    // 33.
    return luma | (1u + cabac_.decide(81u + (left == 2) + 2 * (top == 2))) << 4;
}

int H264CabacReader::qpDelta() {
    unsigned next = 60 + (state_.lastQpDelta != 0);
    int code = 0;
    while (cabac_.decide(next)) {
        if (++code > 200) {
            damaged_ = true;
            return 0;
        }
        next = code == 1 ? 62 : 63;
    }
    // Codes 1, 2, 3, 4 stand for 1, -1, 2, -2. The value is kept because the next delta's first
    // context depends on whether it is 0.
    return state_.lastQpDelta = code & 1 ? (code + 1) / 2 : -(code / 2);
}

// Valid only after `terminate` gave true. The coder has read ahead, so the position follows from
// its bytes left: with 60 of 100 bytes left, the samples start at bit 320.
H264BitReader& H264CabacReader::beginSamples() {
    const H264SliceRecord& slice = *context_.slice;
    state_.bits = H264BitReader(slice.payload.data(), slice.payloadBits);
    state_.bits.skip((slice.payload.size() - size_t(cabac_.coder.bytesLeft())) * 8);
    return state_.bits;
}

void H264CabacReader::endSamples() {
    state_.lastQpDelta = 0;
    const H264SliceRecord& slice = *context_.slice;
    // Only the coder starts anew, behind the samples; the states of the contexts carry on. The bit
    // position must be a whole byte, as the division drops the rest.
    cabac_.coder = {slice.payload.data(), slice.payload.size(), state_.bits.bitPosition() / 8};
}

// Works in two passes: first the positions of the levels that are not 0, in scan order, then their
// values from the last position back to the first. The result is at least 1, since a coded block
// has a level.
template <H264BlockKind kKind>
unsigned H264CabacReader::levels(const H264BlockTarget& target) {
    struct Contexts {
        uint16_t significant[2], last[2], level;  // frame, field
    };
    static constexpr Contexts kContexts[6] = {{{105, 277}, {166, 338}, 227}, {{120, 292}, {181, 353}, 237},
                                              {{134, 306}, {195, 367}, 247}, {{149, 321}, {210, 382}, 257},
                                              {{152, 324}, {213, 385}, 266}, {{402, 436}, {417, 451}, 426}};
    constexpr Contexts kOwn = kContexts[unsigned(kKind)];
    bool field = context_.fieldPicture || context_.mb->flags & kMbField, tall = context_.chromaFormat == 2;
    uint8_t* states = cabac_.states;
    uint8_t *significant = states + kOwn.significant[field], *last = states + kOwn.last[field];
    const uint8_t* steps8x8 = kH264Significance8x8[field];
    H264CabacCoder coder = cabac_.coder;

    uint8_t found[64];
    size_t count = 0, i = 0;
    // The last position has no bins of its own. If the loop gets there without a "last" bin, its
    // level is implied; after a break `i` is the position of the last level. One store after the
    // loop serves both cases.
    for (size_t final = h264BlockCapacity(kKind, tall) - 1; i < final; i++) {
        // Chroma DC has three contexts for its positions. With `tall`, positions 0 to 6 use 0, 0,
        // 1, 1, 2, 2, 2.
        size_t step = kKind == H264BlockKind::kChromaDc ? std::min<size_t>(i >> tall, 2) : i;
        constexpr bool kIs8x8 = kKind == H264BlockKind::kLuma8x8;
        if (!coder.decide(significant[kIs8x8 ? steps8x8[i] : step])) continue;
        if (coder.decide(last[kIs8x8 ? kH264Last8x8[i] : step])) break;
        found[count++] = uint8_t(i);
    }
    found[count++] = uint8_t(i);

    // The context of a level's first bin follows from the levels before it: 1 to 4 count ones, 0 is for all
    // behind a larger one.
    static constexpr uint8_t kAfterOne[5] = {0, 2, 3, 4, 4};
    constexpr size_t kMostLarger = kKind == H264BlockKind::kChromaDc ? 3 : 4;
    size_t first = 1, larger = 0;
    for (size_t n = count; n--;) {
        int level = 1;
        if (!coder.decide(states[kOwn.level + first])) {
            first = kAfterOne[first];
        } else {
            // The state stays in a local while the bins repeat and has to be written back before
            // the next level.
            uint8_t more = states[kOwn.level + 5 + larger];
            for (level = 2; coder.decide(more);) {
                if (++level < 15) continue;
                // Levels from 15 on have a suffix of order 0: 17 is 15 plus the suffix 1, 0, 1,
                // which gives 2.
                level += exponential(coder, 0, 20);
                break;
            }
            states[kOwn.level + 5 + larger] = more;
            larger += larger < kMostLarger;
            first = 0;
        }
        target.put<kKind>(found[n], coder.withSign(level));
    }
    cabac_.coder = coder;
    return unsigned(count);
}

// The templates in the header call `levels`, whose body is only here, so each kind in use needs
// its instantiation.
template unsigned H264CabacReader::levels<H264BlockKind::kLumaDc>(const H264BlockTarget&);
template unsigned H264CabacReader::levels<H264BlockKind::kLumaAc>(const H264BlockTarget&);
template unsigned H264CabacReader::levels<H264BlockKind::kLuma4x4>(const H264BlockTarget&);
template unsigned H264CabacReader::levels<H264BlockKind::kChromaDc>(const H264BlockTarget&);
template unsigned H264CabacReader::levels<H264BlockKind::kChromaAc>(const H264BlockTarget&);
template unsigned H264CabacReader::levels<H264BlockKind::kLuma8x8>(const H264BlockTarget&);

/*
 * Turns source blocks into levels, rebuilds the picture from those same levels and writes the
 * codes. encode() first puts an inter macroblock's prediction into the picture, then transforms
 * its blocks against it, and only then writes, as the header has to name the blocks that have
 * levels. The levels wait in levels_ in between, while coefficients_ is scratch space for one
 * block. Since the picture is built from the quantised values, later pictures predict from what a
 * decoder has too.
 */
#include "media/video/h263/encoder/macroblock_encoder.h"

#include <bit>
#include <cstring>

namespace h263 {
namespace {

// H.263 has no DC code for 0, and its code 255 stands for the middle value, 128, so a mean must
// stay within 1 to 254.
constexpr int kLowestMean = 1, kHighestMean = 254;

// In place: (size - quantiser / 2) / (2 * quantiser), with the sign. Whether any level is left.
bool quantise(int16_t* block, int quantiser) {
    // A product in place of the division, so that the loop runs in vectors. It is exact up to 2048.
    const uint16_t reciprocal = uint16_t((0x8000 + quantiser - 1) / quantiser);
    // For a quantiser of 5 the reciprocal is 6554 and the dead zone 2. A coefficient of -37 has an
    // excess of 35, made even 34; 34 * 6554 >> 16 is 3, so the level is -3. Clearing the lowest
    // bit cannot change a quotient whose divisor is even, and it leaves room for the reciprocal
    // having been rounded up.
    const int16_t deadZone = int16_t(quantiser / 2);
    int16_t any = 0;
    for (int i = 0; i < 64; i++) {
        const int16_t size = std::max(block[i], int16_t(-block[i]));
        const uint16_t excess = uint16_t(std::max(size, deadZone) - deadZone) & 0xFFFE;
        const int16_t level = int16_t(uint32_t(excess) * reciprocal >> 16);
        block[i] = block[i] < 0 ? int16_t(-level) : level;
        any |= level;
    }
    return any;
}

void dequantise(int16_t* coefficients, const int16_t* levels, int quantiser) {
    for (int i = 0; i < 64; i++) coefficients[i] = dequantised(levels[i], quantiser);
}

// kEscape for an event that has no word of its own.
int symbolOf(bool last, int run, int size) {
    // The table is indexed by last, run and size: last with run 2 and size 1 is at (41 + 2) * 13 +
    // 1 = 560. The range check must precede the lookup, as longer runs and larger sizes would fall
    // into other entries or past the end.
    static constexpr int kRuns = 41, kSizes = 13;
    static const auto kSymbols = [] {
        std::array<uint8_t, 2 * kRuns * kSizes> symbols;
        symbols.fill(kEscape);
        for (int symbol = 0; symbol < kEscape; symbol++) {
            const Event& event = kEvents[symbol];
            symbols[(event.last * kRuns + event.run) * kSizes + event.level] = uint8_t(symbol);
        }
        return symbols;
    }();
    return run < kRuns && size < kSizes ? kSymbols[(last * kRuns + run) * kSizes + size] : kEscape;
}

}  // namespace

int MacroblockEncoder::encode(int column, int row, MacroblockType type, int quantiser, int wantedChange) {
    const bool intra = isIntra(type), fourVectors = type == MacroblockType::kInter4v;
    // writeHeader turns a macroblock with a change into kIntraQ or kInterQ, which would lose the
    // four vectors.
    const int change = fourVectors ? 0 : wantedChange;
    const MacroblockMotion& motion = motion_.at(column, row);
    if (!intra) predictMacroblock(kernels_, picture_, *reference_, column, row, motion);

    const auto transform =
        intra ? &MacroblockEncoder::transformIntraBlock : &MacroblockEncoder::transformInterBlock;
    int pattern = 0;
    for (int block = 0; block < kMacroblockBlocks; block++) {
        const BlockPlace source = source_.block(column, row, block),
                         place = picture_.block(column, row, block);
        if ((this->*transform)(source, place, quantiser + change, levels_[block]))
            pattern |= patternBit(block);
    }

    // A skipped macroblock is a single bit, which a decoder answers by copying the reference; the
    // prediction with a zero vector has already put just that into the picture. The change was not
    // sent, so 0 is returned to keep the caller's quantiser in step. Intra pictures have no such
    // bit.
    const bool skipped = type == MacroblockType::kInter && !pattern && motion[0] == MotionVector();
    if (reference_) bits_.put(skipped, 1);
    if (skipped) return 0;
    writeHeader(type, pattern, change);
    if (!intra) writeMotion(column, row, fourVectors ? kLumaBlocks : 1);
    for (int block = 0; block < kMacroblockBlocks; block++)
        writeBlock(levels_[block], intra, pattern & patternBit(block));
    return change;
}

bool MacroblockEncoder::transformIntraBlock(BlockPlace source, BlockPlace place, int quantiser,
                                            int16_t* levels) {
    static constexpr uint8_t kNoPrediction[kBlockSide] = {};
    kernels_.forward(levels, source.samples, source.stride, kNoPrediction, 0);
    const int mean = std::clamp((levels[0] + kIntraDcScale / 2) / kIntraDcScale, kLowestMean, kHighestMean);
    // The mean travels apart from the levels, so it is taken out before quantising; otherwise it
    // would count as a level and mark a flat block as coded.
    levels[0] = 0;
    const bool coded = quantise(levels, quantiser);
    if (coded) {
        dequantise(coefficients_, levels, quantiser);
        coefficients_[0] = int16_t(mean * kIntraDcScale);
        kernels_.putInverse(place.samples, place.stride, coefficients_);
    } else {
        for (int y = 0; y < kBlockSide; y++) memset(place.samples + y * place.stride, mean, kBlockSide);
    }
    levels[0] = int16_t(mean);
    return coded;
}

bool MacroblockEncoder::transformInterBlock(BlockPlace source, BlockPlace place, int quantiser,
                                            int16_t* levels) {
    // The place still holds the prediction, so the transform sees only the difference. If no level
    // is left, the prediction stays as the finished block.
    kernels_.forward(levels, source.samples, source.stride, place.samples, place.stride);
    if (!quantise(levels, quantiser)) return false;
    dequantise(coefficients_, levels, quantiser);
    kernels_.addInverse(place.samples, place.stride, coefficients_);
    return true;
}

void MacroblockEncoder::writeHeader(MacroblockType type, int pattern, int change) {
    const bool intra = isIntra(type);
    if (change) type = intra ? MacroblockType::kIntraQ : MacroblockType::kInterQ;
    const int mcbpc = kChromaPatterns * int(type) + pattern % kChromaPatterns;
    bits_.put(reference_ ? kInterMcbpcWords[mcbpc]
                         : kIntraMcbpcWords[mcbpc - kChromaPatterns * int(MacroblockType::kIntra)]);
    // The low bits of the pattern are chroma, the rest luma. With two chroma bits, 110001 splits
    // into luma 1100 and chroma 01; for an inter macroblock the luma part is inverted to 0011, so
    // that one table serves both kinds.
    bits_.put(kCbpyWords[(pattern >> kChromaPatternBits) ^ (intra ? 0 : kAllLumaBlocks)]);
    // Sent as the position in the table, so the change must be one of its entries.
    if (change) bits_.put(uint32_t(std::ranges::find(kQuantiserChanges, change) - kQuantiserChanges), 2);
}

void MacroblockEncoder::writeMotion(int column, int row, int vectors) {
    for (int block = 0; block < vectors; block++) {
        // Sent as the difference from the prediction, in half pixels: 5 after a predicted 2 gives
        // 3. Adding kVectorReach makes the table index start at 0. Later blocks may be predicted
        // from earlier vectors of the same macroblock, which are in the field by now.
        const MotionVector vector = motion_.at(column, row)[block],
                           predicted = motion_.predicted(column, row, block);
        bits_.put(kMvdWords[wrappedVector(vector.x - predicted.x) + kVectorReach]);
        bits_.put(kMvdWords[wrappedVector(vector.y - predicted.y) + kVectorReach]);
    }
}

void MacroblockEncoder::writeBlock(const int16_t* levels, bool intra, bool coded) {
    if (intra) bits_.put(levels[0] == kMiddleDc ? kMiddleDcCode : levels[0], kIntraDcBits);
    if (!coded) return;
    uint64_t places = 0;  // a bit for each place of the scan that has a level
    for (int place = intra; place < 64; place++) places |= uint64_t(levels[kZigzag[place]] != 0) << place;
    // An event's run is the number of zeros before its level, and the last event is the one that
    // leaves no bits. An intra block with levels at places 1 and 4 gives run 0, then run 4 - 2 = 2
    // with last set.
    for (int next = intra; places;) {
        const int place = std::countr_zero(places);
        places &= places - 1;
        writeEvent({!places, uint8_t(place - next), levels[kZigzag[place]]});
        next = place + 1;
    }
}

void MacroblockEncoder::writeEvent(const Event& event) {
    const int symbol = symbolOf(event.last, event.run, std::abs(event.level));
    bits_.put(kEventWords[symbol]);
    if (symbol != kEscape) return bits_.put(event.level < 0, 1);
    // An escaped level is written in two's complement, with its length flagged first. A short
    // field of 7 bits, for instance, would hold -64 to 63.
    constexpr int kShortReach = 1 << (kShortLevelBits - 1);
    const bool isLong = event.level < -kShortReach || event.level >= kShortReach;
    bits_.put(isLong, 1);
    bits_.put(event.last, 1);
    bits_.put(event.run, kEscapeRunBits);
    bits_.put(uint32_t(event.level), isLong ? kLongLevelBits : kShortLevelBits);
}

}  // namespace h263

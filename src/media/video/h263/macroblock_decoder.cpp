/*
 * Turns the bits of one picture into samples, macroblock by macroblock. Each call reads the
 * macroblock's type and pattern, then either intra blocks or vectors, a prediction from the
 * reference and the residuals on top. The quantiser, the motion field and the first fault carry
 * over from one macroblock to the next, which is why the calls must follow the order of the bits.
 * The coefficient buffer is shared by all blocks and has to be all 0 again after each.
 */
#include "media/video/h263/macroblock_decoder.h"

#include <cstring>

namespace h263 {

// In bits. When no word matches and fewer bits than this are left, the fault is put down to the
// end of the data.
constexpr int kLongestWord = 13;

struct MacroblockDecoder::Codes {
    PrefixCode intraMcbpc{kIntraMcbpcWords}, interMcbpc{kInterMcbpcWords}, cbpy{kCbpyWords};
    PrefixCode mvd{kMvdWords}, events{kEventWords};
};

const MacroblockDecoder::Codes& MacroblockDecoder::codes() {
    // Built at the first use and then shared by all decoders; the language makes that first use
    // safe between threads.
    static const Codes codes;
    return codes;
}

MacroblockDecoder::MacroblockDecoder(const CodecBitReader& bits, const PictureHeader& header,
                                     FrameBuffer& picture, const FrameBuffer& reference, MotionField& motion)
    : bits_(bits),
      header_(header),
      picture_(picture),
      reference_(reference),
      motion_(motion),
      quantiser_(header.quantiser) {}

H263Result MacroblockDecoder::decode(int column, int row, uint8_t& quantiser) {
    // Vectors of earlier pictures must not linger: macroblocks without vectors count as zeros when
    // their neighbours are predicted.
    motion_.at(column, row) = {};
    if (const std::optional<int> mcbpc = readMcbpc()) {
        decodeCoded(column, row, *mcbpc);
        quantiser = uint8_t(quantiser_);
    } else {
        predictMacroblock(kernels_, picture_, reference_, column, row, {});
    }
    if (bits_.bitsLeft() < 0) fail(H263Result::kOutOfData);
    return result_;
}

void MacroblockDecoder::fail(H263Result result) {
    if (result_ == H263Result::kOk) result_ = result;
}

// Symbol 0 stands in for what is no word.
inline int MacroblockDecoder::readSymbol(const PrefixCode& code) {
    const PrefixCode::Match found = code.match(bits_.peek());
    if (!found.length) [[unlikely]] {
        fail(bits_.bitsLeft() < kLongestWord ? H263Result::kOutOfData : H263Result::kMalformed);
    }
    // Without a match the length is 0, so nothing is skipped.
    bits_.skip(size_t(found.length));
    return found.symbol;
}

// As inter pictures number it; none for a macroblock that is not coded.
std::optional<int> MacroblockDecoder::readMcbpc() {
    while (header_.type == H263PictureType::kIntra) {
        const int symbol = readSymbol(codes_.intraMcbpc);
        // Shifted so that dividing by kChromaPatterns gives the type and the remainder the chroma
        // pattern, as for inter symbols.
        if (symbol != kIntraStuffing) return symbol + kChromaPatterns * int(MacroblockType::kIntra);
    }
    // Here a flag stands before every word, also before the one that follows stuffing; a set flag
    // means not coded.
    while (!bits_.flag()) {
        const int symbol = readSymbol(codes_.interMcbpc);
        if (symbol != kInterStuffing) return symbol;
    }
    return std::nullopt;
}

void MacroblockDecoder::decodeCoded(int column, int row, int mcbpc) {
    const auto type = MacroblockType(mcbpc / kChromaPatterns);
    // Inter macroblocks code the luma pattern inverted, so their bits are flipped back.
    const int luma = readSymbol(codes_.cbpy) ^ (isIntra(type) ? 0 : kAllLumaBlocks);
    const int pattern = luma << kChromaPatternBits | mcbpc % kChromaPatterns;
    if (changesQuantiser(type)) {
        quantiser_ =
            std::clamp(quantiser_ + kQuantiserChanges[bits_.read(2)], kFinestQuantiser, kCoarsestQuantiser);
    }
    if (isIntra(type)) {
        for (int block = 0; block < kMacroblockBlocks; block++) {
            // Every intra block has its mean in the data, even when the pattern gives it no
            // further coefficients.
            decodeIntraBlock(picture_.block(column, row, block), pattern & patternBit(block));
        }
        return;
    }
    readMotion(column, row, type == MacroblockType::kInter4v ? kLumaBlocks : 1);
    // All vectors come before the first residual in the data, and the residuals are added to
    // samples that the prediction must have written already.
    predictMacroblock(kernels_, picture_, reference_, column, row, motion_.at(column, row));
    for (int block = 0; block < kMacroblockBlocks; block++) {
        if (pattern & patternBit(block)) addResidual(picture_.block(column, row, block));
    }
}

void MacroblockDecoder::readMotion(int column, int row, int vectors) {
    MacroblockMotion& motion = motion_.at(column, row);
    for (int block = 0; block < vectors; block++) {
        // With four vectors, later blocks are predicted from those just stored in this same
        // macroblock, so each must be stored before the next is read.
        const MotionVector predicted = motion_.predicted(column, row, block);
        motion[block].x = int16_t(wrappedVector(predicted.x + readSymbol(codes_.mvd)));
        motion[block].y = int16_t(wrappedVector(predicted.y + readSymbol(codes_.mvd)));
    }
    // A single vector is copied to the other three places, where neighbours and the chroma
    // prediction look for it.
    std::fill(motion.begin() + vectors, motion.end(), motion[0]);
}

Event MacroblockDecoder::readEscape() {
    const int levelBits = header_.version == 0 ? kOldLevelBits
                          : bits_.flag()       ? kLongLevelBits
                                               : kShortLevelBits;
    // The braces guarantee evaluation from left to right, which is the order of the fields in the
    // data: last flag, run, level.
    return {bool(bits_.flag()), uint8_t(bits_.read(kEscapeRunBits)), int16_t(bits_.readSigned(levelBits))};
}

// The place in the scan behind the last coefficient. A block whose runs lead past its end counts as empty.
int MacroblockDecoder::readCoefficients(int first) {
    for (int place = first;;) {
        const int symbol = readSymbol(codes_.events);
        Event event;
        if (symbol == kEscape) [[unlikely]] {
            event = readEscape();
        } else {
            event = kEvents[symbol];
            const int sign = -int(bits_.flag());
            // Negates without a branch: with the flag set, sign is -1 and a level of 5 becomes (5
            // ^ -1) + 1 = -5.
            event.level = int16_t((event.level ^ sign) - sign);
        }
        place += event.run;
        // Keeps the index inside the scan table and the buffer. What was stored so far is cleared
        // below, and the picture is not failed for it.
        if (place >= 64) [[unlikely]]
            break;
        coefficients_[kZigzag[place++]] = dequantised(event.level, quantiser_);
        if (event.last) return place;
    }
    std::ranges::fill(coefficients_, 0);
    return 0;
}

void MacroblockDecoder::decodeIntraBlock(BlockPlace place, bool coded) {
    const int code = int(bits_.read(kIntraDcBits));
    const int mean = code == kMiddleDcCode ? kMiddleDc : code;
    // The scan starts at 1 because place 0 belongs to the mean. An empty result falls through to
    // the flat fill.
    if (coded && readCoefficients(1)) {
        coefficients_[0] = int16_t(mean * kIntraDcScale);
        kernels_.putInverse(place.samples, place.stride, coefficients_);
    } else {
        for (int y = 0; y < kBlockSide; y++) memset(place.samples + y * place.stride, mean, kBlockSide);
    }
}

void MacroblockDecoder::addResidual(BlockPlace place) {
    // A result of 1 means that only the first coefficient is there, and 0 that the block is empty,
    // which adds (0 + 4) >> 3 = 0. A lone 20 adds 24 >> 3 = 3 to each sample, as the full
    // transform would.
    if (readCoefficients(0) > 1) {
        kernels_.addInverse(place.samples, place.stride, coefficients_);
    } else {  // what the transform makes of its first coefficient alone
        kernels_.addToBlock(place.samples, place.stride, (coefficients_[0] + 4) >> 3);
        // addToBlock does not see the buffer, so it is cleared here.
        coefficients_[0] = 0;
    }
}

}  // namespace h263

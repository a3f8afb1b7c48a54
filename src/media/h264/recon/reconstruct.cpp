/*
 * Builds the final samples of one macroblock in the target planes: prediction first, residual on
 * top. Inter prediction is left to `h264PredictInter`; intra prediction is done here, interleaved
 * with the residual, because 4x4 and 8x8 blocks predict from neighbours that must be complete.
 * `Reconstruction` handles one plane and consumes the context's coefficients and DC levels,
 * `Plane` gives it samples of 8 or 16 bits, and `IntraNeighbours` tells which edges may be used.
 * Luma and chroma are dispatched separately, since their bit depths can differ.
 */
#include "media/h264/recon/reconstruct.h"

#include <utility>

#include "media/h264/motion/motion.h"
#include "media/h264/recon/intra_prediction.h"

namespace {

// Both enums follow the standard's numbering, which differs: DC is 2 for whole luma and 0 for
// chroma.
enum Intra16x16Mode { kWhole16Vertical, kWhole16Horizontal, kWhole16Dc, kWhole16Plane };
enum IntraChromaMode { kChromaDc, kChromaHorizontal, kChromaVertical, kChromaPlane };

template <class Sample>
struct Plane {
    Sample* samples;
    ptrdiff_t stride;  // in samples
    int most, middle;

    Plane(const H264SliceContext& context, int plane)
        : samples(reinterpret_cast<Sample*>(context.target[plane])),
          stride(context.targetStrides[plane] / ptrdiff_t(sizeof(Sample))) {
        // 8-bit samples fix the depth; wider ones take it from the sequence. A depth of 10 gives
        // 1023 for `most` and 512 for `middle`.
        unsigned depth = sizeof(Sample) == 1 ? 8
                         : plane             ? context.sps->bitDepthChroma
                                             : context.sps->bitDepthLuma;
        most = (1 << depth) - 1;
        middle = 1 << (depth - 1);
    }
    Sample* at(int x, int y) const { return samples + y * stride + x; }
};

// Which neighbouring macroblocks intra prediction may use.
struct IntraNeighbours {
    bool left[2];  // beside the upper and lower half
    bool top, topRight, topLeft;

    explicit IntraNeighbours(const H264SliceContext& context) {
        // With constrained intra prediction an inter macroblock counts as missing, so that intra
        // macroblocks do not depend on inter prediction.
        bool intraOnly = context.pps->constrainedIntraPred;
        auto usable = [&](const H264MacroblockRecord* mb) {
            return mb && (!intraOnly || mb->flags & kMbIntra);
        };
        left[0] = usable(context.left[0]);
        left[1] = usable(context.left[1]);
        // A frame macroblock beside a field pair has lines of both macroblocks in each half.
        bool interleaved =
            context.left[0] && context.left[0] != context.left[1] && !(context.mb->flags & kMbField);
        if (interleaved) left[0] = left[1] = left[0] && left[1];
        top = usable(context.top);
        topRight = usable(context.topRight);
        topLeft = usable(context.topLeft);
    }

    // Of a block at (x, y) in units of its size, `count` of which make a row of the macroblock.
    H264Available of(int x, int y, int count) const {
        H264Available available;
        // The left edge goes by halves: of four rows, 0 and 1 look at left[0], 2 and 3 at left[1].
        available.left = x || left[y >= count / 2];
        available.top = y || top;
        // In the left column this sample lies one row higher, so the block at (0, 2) asks left[0]
        // here although its own left is left[1].
        available.topLeft = x ? (y || top) : y ? left[(y - 1) >= count / 2] : topLeft;
        if (y == 0) {
            // Just the last block of the first row reaches into the next macroblock. Further down,
            // decoding order decides: of 4x4 blocks, (1, 2) comes tenth and may read (2, 1), the
            // seventh, while (1, 1) is fourth and (2, 0) only fifth.
            available.topRight = x + 1 < count ? top : topRight;
        } else {
            // Inside the macroblock: decoded before this block, or not.
            available.topRight = !(x & 1) || (count == 4 && x == 1 && y == 2);
        }
        return available;
    }
};

template <class Sample>
const H264ResidualKernels<Sample>& residualKernels(const H264SliceContext& context) {
    if constexpr (sizeof(Sample) == 1) {
        return context.kernels->residual;
    } else {
        return h264DeepResidualKernels;
    }
}

// One plane of the current macroblock. Except for PCM, coefficients lie block after block in
// raster order, and separate DC levels are moved to the first place of their blocks before the
// residual is added.
template <class Sample>
class Reconstruction {
  public:
    Reconstruction(H264SliceContext& context, int plane)
        : context_(context),
          plane_(plane),
          out_(context, plane),
          kernels_(residualKernels<Sample>(context)) {}

    void pcm(int width, int height) {
        // PCM samples come through the coefficient buffer, but in plain rows of the plane rather
        // than block by block.
        int32_t* from = context_.coefficients[plane_];
        for (int y = 0; y < height; y++) {
            for (int x = 0; x < width; x++) *out_.at(x, y) = Sample(from[y * width + x]);
        }
        // Otherwise the samples would remain as levels for a later macroblock.
        memset(from, 0, size_t(width) * size_t(height) * sizeof *from);
    }

    template <int kSize>
    void lumaIntraBlocks() {
        constexpr int kCount = 16 / kSize;
        IntraNeighbours neighbours(context_);
#pragma GCC unroll 16
        // The residual must go in before the next block, which may predict from these samples.
        // Number 6 of the 4x4 blocks is (2, 1) with `first4x4` 6; number 3 of the 8x8 blocks is
        // (1, 1) with `first4x4` 10.
        for (int i = 0; i < kCount * kCount; i++) {
            // Blocks come in Z order: the quarters of the macroblock, and the quarters of those.
            int x = (i & 1) | (i >> 1 & 2), y = (i >> 1 & 1) | (i >> 2 & 2),
                first4x4 = (y * 4 + x) * kSize / 4;
            // Modes and coded bits are kept by 4x4 block; an 8x8 block goes by its first one.
            int mode = context_.mb->intraModes[first4x4];
            Sample* to = out_.at(x * kSize, y * kSize);
            kH264BlockPredictors<kSize, Sample>[mode](to, out_.stride, neighbours.of(x, y, kCount),
                                                      out_.middle);
            if (!(context_.mb->codedLuma >> first4x4 & 1)) continue;
            addBlock<kSize>(y * kCount + x, to,
                            mode == kIntraVertical     ? H264Accumulate::kDown
                            : mode == kIntraHorizontal ? H264Accumulate::kAcross
                                                       : H264Accumulate::kNone);
        }
    }

    void lumaIntra16x16() {
        IntraNeighbours neighbours(context_);
        bool left = neighbours.left[0] && neighbours.left[1];
        H264Accumulate accumulate = H264Accumulate::kNone;
        switch (context_.intra16x16Mode) {
            case kWhole16Vertical:
                if (neighbours.top) copyDown(16, 16);
                accumulate = H264Accumulate::kDown;
                break;
            case kWhole16Horizontal:
                if (left) copyAcross(0, 16, 16);
                accumulate = H264Accumulate::kAcross;
                break;
            case kWhole16Dc: {
                int sum = 0;
                for (int i = 0; i < 16; i++) {
                    if (neighbours.top) sum += *out_.at(i, -1);
                    if (left) sum += *out_.at(-1, i);
                }
                int count = 16 * (neighbours.top + left);
                fill(0, 0, 16, 16, count ? (sum + count / 2) / count : out_.middle);
                break;
            }
            case kWhole16Plane:
                if (neighbours.top && left && neighbours.topLeft) {
                    h264PredictPlane(out_.samples, out_.stride, 16, 16, out_.most);
                }
        }
        // Has to precede the adding: it moves the DC levels into the blocks' first coefficients,
        // which the steps below read.
        dcBlock(16, context_.scale4x4[0][context_.qpPrime[0]][0], h264LumaDc);
        if (context_.transformBypass && accumulate != H264Accumulate::kNone) {
            return addWholeLossless(16, 16, accumulate);
        }
        // With DC levels present a block may have a residual even if its coded bit is clear, hence
        // all sixteen.
        addPairs<4>(context_.mb->codedLuma, context_.mb->dcCoded & 1 ? 0xFFFF : 0);
    }

    void lumaResidual() {
        unsigned coded = context_.mb->codedLuma;
        if (!(context_.mb->flags & kMbTransform8x8)) return addPairs<4>(coded, 0);
        // Leaves bits 0, 2, 8 and 10, the first 4x4 block of each quarter; bit 10 gives x = 1, y =
        // 1.
        for (coded &= 0x0505; coded; coded &= coded - 1) {
            int first4x4 = __builtin_ctz(coded), x = first4x4 / 2 % 2, y = first4x4 / 8;
            addBlock<8>(y * 2 + x, out_.at(x * 8, y * 8));
        }
    }

    void chromaIntra(int height) {
        IntraNeighbours neighbours(context_);
        bool left = neighbours.left[0] && neighbours.left[1];
        switch (context_.mb->intraChromaMode) {
            case kChromaDc:
                for (int y = 0; y < height; y += 4) {
                    for (int x = 0; x < 8; x += 4) {
                        fill(x, y, 4, 4, chromaDc(x, y, neighbours.left[y >= height / 2], neighbours.top));
                    }
                }
                break;
            case kChromaHorizontal:
                if (left) copyAcross(0, 8, height);
                break;
            case kChromaVertical:
                if (neighbours.top) copyDown(8, height);
                break;
            case kChromaPlane:
                if (neighbours.top && left && neighbours.topLeft) {
                    h264PredictPlane(out_.samples, out_.stride, 8, height, out_.most);
                }
        }
    }

    void chromaResidual(int height) {
        // Scaling lists run intra Y, Cb, Cr, then inter: Cr of an inter macroblock uses 3 + 2 = 5.
        int list = (context_.mb->flags & kMbIntra ? 0 : 3) + plane_, qp = context_.qpPrime[plane_];
        if (height == 8) {
            dcBlock(4, context_.scale4x4[list][qp][0], h264ChromaDc420);
        } else {
            // The standard raises the quantiser by 3 for the DC of 4:2:2.
            dcBlock(8, context_.scale4x4[list][qp + 3][0], h264ChromaDc422);
        }
        if (!(context_.mb->dcCoded >> plane_ & 1) && !context_.codedChroma[plane_ - 1]) return;
        if (context_.transformBypass && context_.mb->flags & kMbIntra) {
            int mode = context_.mb->intraChromaMode;
            if (mode == kChromaHorizontal) return addWholeLossless(8, height, H264Accumulate::kAcross);
            if (mode == kChromaVertical) return addWholeLossless(8, height, H264Accumulate::kDown);
        }
        // One bit for each 4x4 block: 15 for the four of 4:2:0, 255 for the eight of 4:2:2.
        addPairs<2>(context_.codedChroma[plane_ - 1],
                    context_.mb->dcCoded >> plane_ & 1 ? (1u << height / 2) - 1 : 0);
    }

  private:
    void fill(int x, int y, int width, int height, int value) {
        for (int i = 0; i < height; i++) std::fill_n(out_.at(x, y + i), width, Sample(value));
    }
    void copyDown(int width, int height) {
        for (int y = 0; y < height; y++) std::copy_n(out_.at(0, -1), width, out_.at(0, y));
    }
    void copyAcross(int from, int width, int height) {
        for (int y = from; y < height; y++) std::fill_n(out_.at(0, y), width, *out_.at(-1, y));
    }

    int chromaDc(int x, int y, bool left, bool top) {
        // With both edges present, (4, 0) averages the top four alone and (0, 4) the left four;
        // (0, 0) and (4, 4) use all eight. If one edge is missing, the other serves whatever the
        // place.
        if (left && top && x && !y) left = false;  // beside the edges the nearer one decides
        if (left && top && !x && y) top = false;
        int sum = 0;
        for (int i = 0; i < 4; i++) {
            if (top) sum += *out_.at(x + i, -1);
            if (left) sum += *out_.at(-1, y + i);
        }
        int count = 4 * (left + top);
        return count ? (sum + count / 2) / count : out_.middle;
    }

    // Transforms the levels of the DC block and hands them to the blocks they belong to.
    template <class Transform>
    void dcBlock(int count, int32_t scale, Transform transform) {
        if (!(context_.mb->dcCoded >> plane_ & 1)) return;
        int32_t* levels = context_.dcLevels[plane_];
        // Lossless levels are differences of samples already and are passed on as they are.
        if (!context_.transformBypass) transform(levels, scale);
        // Coefficient 0 of block i is at i * 16. The exchange empties the levels for the next
        // macroblock.
        for (int i = 0; i < count; i++) context_.coefficients[plane_][i * 16] = std::exchange(levels[i], 0);
    }

    template <int kSize>
    void addBlock(int block, Sample* to, H264Accumulate accumulate = H264Accumulate::kNone) {
        int32_t* coefficients = context_.coefficients[plane_] + block * kSize * kSize;
        if (context_.transformBypass)
            return h264AddLossless(to, out_.stride, coefficients, kSize, accumulate, out_.most);
        (kSize == 4 ? kernels_.block4x4 : kernels_.block8x8)(to, out_.stride, coefficients, out_.most);
    }

    // The 4x4 blocks in the masks, two at a time: those with any coefficients, and those that may have a DC.
    template <int kColumns>
    void addPairs(unsigned coded, unsigned withDc) {
        // Decided once for the plane: with no coded block at all, the kernel for DCs alone is
        // enough.
        auto add = coded ? kernels_.pair4x4 : kernels_.pairOfDcs;
        // Folds the bit of an odd block onto its even partner: block 3 alone gives bit 2, and
        // blocks 2 and 3 are added from x = 8 in luma. `withDc` needs no folding, as its callers
        // set both bits of a pair or neither.
        for (unsigned pairs = (coded | coded >> 1 | withDc) & 0x5555; pairs; pairs &= pairs - 1) {
            int block = __builtin_ctz(pairs);
            Sample* to = out_.at(block % kColumns * 4, block / kColumns * 4);
            if (context_.transformBypass) [[unlikely]] {
                addBlock<4>(block, to);
                addBlock<4>(block + 1, to + 4);
            } else {
                add(to, out_.stride, context_.coefficients[plane_] + block * 16, out_.most);
            }
        }
    }

    // Lossless macroblocks predicted from one edge accumulate across the whole plane, not block by block.
    void addWholeLossless(int width, int height, H264Accumulate accumulate) {
        int32_t* from = context_.coefficients[plane_];
        int32_t level[16][16];
        for (int y = 0; y < height; y++) {
            for (int x = 0; x < width; x++) {
                // From rows to block order: (5, 6) in a plane 16 wide is block 5, place 9, index
                // 89.
                int block = y / 4 * (width / 4) + x / 4;
                level[y][x] = std::exchange(from[block * 16 + y % 4 * 4 + x % 4], 0);
                // Running sums replace a chain of predictions from sample to sample: the whole row
                // or column was filled from one edge sample, so adding the sum gives the same
                // result.
                if (accumulate == H264Accumulate::kAcross && x) level[y][x] += level[y][x - 1];
                if (accumulate == H264Accumulate::kDown && y) level[y][x] += level[y - 1][x];
                Sample& sample = *out_.at(x, y);
                sample = h264Clip<Sample>(sample + level[y][x], out_.most);
            }
        }
    }

    H264SliceContext& context_;
    const int plane_;
    const Plane<Sample> out_;
    const H264ResidualKernels<Sample>& kernels_;
};

template <class Sample>
void reconstructLuma(H264SliceContext& context) {
    Reconstruction<Sample> luma(context, 0);
    uint32_t flags = context.mb->flags;
    if (flags & kMbIPcm) return luma.pcm(16, 16);
    // The 8x8 case comes first because `kMbIntraNxN` is set for both sizes.
    if (flags & kMbIntraNxN && flags & kMbTransform8x8) return luma.template lumaIntraBlocks<8>();
    if (flags & kMbIntraNxN) return luma.template lumaIntraBlocks<4>();
    if (flags & kMbIntra16x16) return luma.lumaIntra16x16();
    luma.lumaResidual();
}

template <class Sample, int kHeight>
[[gnu::flatten]] void reconstructChroma(H264SliceContext& context) {
    for (int plane = 1; plane < 3; plane++) {
        Reconstruction<Sample> chroma(context, plane);
        if (context.mb->flags & kMbIPcm) {
            chroma.pcm(8, kHeight);
            continue;
        }
        if (context.mb->flags & kMbIntra) chroma.chromaIntra(kHeight);
        chroma.chromaResidual(kHeight);
    }
}

[[gnu::noinline]] void reconstruct(H264SliceContext& context) {
    (context.sps->bitDepthLuma > 8 ? reconstructLuma<uint16_t> : reconstructLuma<uint8_t>)(context);
    // Intra macroblocks need chroma prediction even without coefficients; others are finished here
    // if no chroma is coded, which the bits from 4 up tell.
    if (!context.chromaFormat || !(context.mb->flags & kMbIntra || context.mb->codedBlockPattern >> 4))
        return;
    bool isDeep = context.sps->bitDepthChroma > 8;
    if (context.chromaFormat == 1) {
        (isDeep ? reconstructChroma<uint16_t, 8> : reconstructChroma<uint8_t, 8>)(context);
    } else {
        (isDeep ? reconstructChroma<uint16_t, 16> : reconstructChroma<uint8_t, 16>)(context);
    }
}

}  // namespace

void h264ReconstructMacroblock(H264SliceContext& context) {
    bool isIntra = context.mb->flags & kMbIntra;
    // Must run first, since the residual is added to its samples. With an empty pattern nothing is
    // left to do for an inter macroblock, whereas an intra one still has to be predicted.
    if (!isIntra) h264PredictInter(context);
    if (isIntra || context.mb->codedBlockPattern) reconstruct(context);
}

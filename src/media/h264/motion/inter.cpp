/*
 * Builds the prediction of an inter macroblock right in the target picture, from the motion
 * already stored for it. The grain decides how it is split into partitions. The first prediction
 * of a partition is written to the picture; a second one goes to buffers on the stack and is then
 * blended or weighted into the first. Reference samples are read in place if the block and its
 * margin lie inside the picture, otherwise from a copy with continued borders. Each read follows a
 * wait for the lines it needs, except for the prefetch at the end, which cannot change results.
 */
#include <algorithm>
#include <cstring>

#include "media/h264/motion/motion.h"

// Inter prediction of the current macroblock's partitions into the picture. Places and sizes count luma
// samples.

namespace {

struct Target {
    uint8_t* luma;
    H264ChromaPair<uint8_t> chroma;
    ptrdiff_t lumaStride, chromaStride;
};

struct Plane {
    const uint8_t* samples;
    ptrdiff_t stride;
    int width, height;
};

// Outside a picture its border samples go on. Blocks that leave it are put together here.
class Scratch {
  public:
    static constexpr int kStride = 32;

    const uint8_t* fill(const Plane& plane, int x, int y, int height) {
        // `line` has the border sample, the nearest piece of a row of the picture, and the other border
        // sample.
        int first = std::clamp(x, 0, std::max(plane.width - kStride, 0));
        // `shift` is how far the block lies from the nearest piece of the row. In a picture 64
        // wide, x -5 gives first 0 and shift -5: 5 border samples, then 27 of the picture. x 50
        // gives first 32 and shift 18: 14 samples, then 18 of the border. The limits keep the
        // final copy inside `line`.
        int shift = std::clamp(x - first, -kStride, kStride), count = std::min(plane.width, kStride);
        uint8_t line[3 * kStride];
        for (int row = 0; row < height; row++) {
            const uint8_t* from = plane.samples + std::clamp(y + row, 0, plane.height - 1) * plane.stride;
            uint8_t* to = samples_ + row * kStride;
            if (!shift && count == kStride) {
                memcpy(to, from + first, kStride);
                continue;
            }
            memset(line, from[0], kStride);
            // Covers the middle as well, so that in a picture narrower than kStride the right
            // border follows directly behind its samples. The picture's samples must therefore be
            // written afterwards.
            memset(line + kStride, from[plane.width - 1], 2 * kStride);
            if (count == kStride) {
                memcpy(line + kStride, from + first, kStride);
            } else {
                std::copy_n(from, count, line + kStride);
            }
            memcpy(to, line + kStride + shift, kStride);
        }
        return samples_;
    }

  private:
    // Luma needs 5 rows and columns more than the block. Kernels that read on behind a row land in
    // the next one; only the last row needs the spare bytes.
    alignas(32) uint8_t samples_[(16 + 5) * kStride + kH264RowSpare];
};

constexpr int slot(int width) {
    return width == 16 ? 0 : width == 8 ? 1 : width == 4 ? 2 : 3;
}

class InterPrediction {
  public:
    // `field_` and `chromaShift_` are declared before the origins and sizes, which are computed
    // from `field_`. A field macroblock in row 5 starts at line (5 >> 1) * 16 = 32 of its field.
    explicit InterPrediction(H264SliceContext& context)
        : context_(context),
          kernels_(context.kernels->inter),
          motion_(*context.motion),
          references_(h264References(context)),
          field_(motion_.isField),
          chromaShift_(context.chromaFormat == 1),
          originX_(context.mbX * 16),
          originY_((context.mbY >> field_) * 16),
          pictureWidth_(context.widthInMbs * 16),
          pictureHeight_(context.heightInMbs * 16 >> field_) {}

    void run() {
        switch (motion_.grain) {
            case H264Grain::kWhole:
                partition<16>(0, 0, 16);
                break;
            case H264Grain::kRows:
                for (int y = 0; y < 16; y += 8) partition<16>(0, y, 8);
                break;
            case H264Grain::kColumns:
                for (int x = 0; x < 16; x += 8) partition<8>(x, 0, 16);
                break;
            default:
                for (int i = 0; i < 4; i++) quarter(i % 2 * 8, i / 2 * 8, context_.subMbShapes[i]);
        }
        prefetch();
    }

  private:
    void quarter(int x, int top, int shape) {
        // Bit 0 of the shape halves the height, bit 1 the width: 0 is 8x8, 1 is 8x4, 2 is 4x8, 3
        // is 4x4.
        int height = shape & 1 ? 4 : 8;
        for (int y = top; y < top + 8; y += height) {
            if (shape & 2) {
                partition<4>(x, y, height);
                partition<4>(x + 4, y, height);
            } else {
                partition<8>(x, y, height);
            }
        }
    }

    // Macroblocks further on mostly move like this one. Four in a row share a cache line of each row, so each
    // asks for a quarter of the rows.
    void prefetch() const {
        constexpr int kAhead = 96;
        ptrdiff_t lumaStride = context_.targetStrides[0], chromaStride = context_.targetStrides[1];
        for (int list = 0; list < 2; list++) {
            if (motion_.refIdx[list][0] < 0) continue;
            const H264InterSource& source = references_.sources[list][motion_.refIdx[list][0]];
            int x = originX_ + (motion_.mv[list][0].x >> 2) + kAhead;
            int y = originY_ + (motion_.mv[list][0].y >> 2);
            // The unsigned comparison also rejects a negative x. The rows asked for below reach y
            // + 18 at most.
            if (unsigned(x) >= unsigned(pictureWidth_) || y < 0 || y + 20 > pictureHeight_) continue;
            const uint8_t* luma = source.planes[0] + (y + 3 + context_.mbX % 4 * 4) * lumaStride + x;
            for (int i = 0; i < 4; i++) __builtin_prefetch(luma + i * lumaStride);
            ptrdiff_t chroma =
                ((y >> chromaShift_) + 1 + context_.mbX % 8) * chromaStride + x / 2 + kAhead / 2;
            if (context_.chromaFormat != 1) continue;
            __builtin_prefetch(source.planes[1] + chroma);
            __builtin_prefetch(source.planes[2] + chroma);
        }
    }

    template <int kWidth>
    void partition(int x, int y, int height) {
        // `y` is a multiple of 4, so it already counts four blocks per row: x 12, y 8 is block8 3
        // and block4 11.
        int block8 = y / 8 * 2 + x / 8, block4 = y + x / 4;
        int refIdx[2] = {motion_.refIdx[0][block8], motion_.refIdx[1][block8]};
        ptrdiff_t lumaStride = context_.targetStrides[0], chromaStride = context_.targetStrides[1];
        ptrdiff_t chroma = (y >> chromaShift_) * chromaStride + x / 2;
        Target target{context_.target[0] + y * lumaStride + x,
                      {context_.target[1] + chroma, context_.target[2] + chroma},
                      lumaStride,
                      chromaStride};
        // One of the lists must be in use; with two negative indices, `sources` would be read
        // ahead of its start.
        int first = refIdx[0] < 0;
        H264InterSource& source = references_.sources[first][refIdx[first]];
        predict<kWidth>(source, motion_.mv[first][block4], x, y, height, target);
        if ((refIdx[0] | refIdx[1]) < 0) {
            if (source.weightedPlanes) weighOne(source, kWidth, height, target);
            return;
        }
        // Chroma is up to 16 rows high, because it is halved only in chroma format 1.
        alignas(32) uint8_t luma[16 * 16], cb[8 * 16], cr[8 * 16];
        Target other{luma, {cb, cr}, 16, 8};
        H264InterSource& second = references_.sources[1][refIdx[1]];
        predict<kWidth>(second, motion_.mv[1][block4], x, y, height, other);
        if (source.weightedPlanes | second.weightedPlanes)
            return weighBoth(source, second, kWidth, height, target, other);
        // A share of 32 is the rounded average: 100 and 103 give (3200 + 3296 + 32) >> 6 = 102.
        int share = references_.shares[refIdx[0]][refIdx[1]];
        kernels_.blend[slot(kWidth)](target.luma, lumaStride, luma, 16, height, share);
        if (!context_.chromaFormat) return;
        kernels_.blend[slot(kWidth / 2)](target.chroma.cb, chromaStride, cb, 8, height >> chromaShift_,
                                         share);
        kernels_.blend[slot(kWidth / 2)](target.chroma.cr, chromaStride, cr, 8, height >> chromaShift_,
                                         share);
    }

    // One plane of a partition.
    struct Block {
        uint8_t* at;
        ptrdiff_t stride;
        int slot, height, shift;
    };

    Block blockOf(const Target& target, int plane, int width, int height) const {
        int shift = int(context_.slice->header.weightDenominator[plane > 0]);
        if (!plane) return {target.luma, target.lumaStride, slot(width), height, shift};
        return {plane == 1 ? target.chroma.cb : target.chroma.cr, target.chromaStride, slot(width / 2),
                height >> chromaShift_, shift};
    }

    void weighOne(const H264InterSource& source, int width, int height, const Target& target) const {
        for (int plane = 0; plane < 3; plane++) {
            if (!(source.weightedPlanes >> plane & 1)) continue;
            Block to = blockOf(target, plane, width, height);
            kernels_.weight[to.slot](to.at, to.stride, to.height, to.shift, source.weight.weight[plane],
                                     source.weight.offset[plane]);
        }
    }

    void weighBoth(const H264InterSource& first, const H264InterSource& second, int width, int height,
                   const Target& target, const Target& other) const {
        // Other than in `weighOne`, no plane is left out: as soon as one list weights one plane,
        // all planes have to be combined here, since the plain blend is skipped.
        for (int plane = 0; plane < (context_.chromaFormat ? 3 : 1); plane++) {
            Block to = blockOf(target, plane, width, height), from = blockOf(other, plane, width, height);
            int offset = (first.weight.offset[plane] + second.weight.offset[plane] + 1) >> 1;
            kernels_.biWeight[to.slot](to.at, to.stride, from.at, from.stride, to.height, to.shift,
                                       first.weight.weight[plane], second.weight.weight[plane], offset);
        }
    }

    template <int kWidth>
    [[gnu::always_inline]] void predict(H264InterSource& source, H264MotionVector mv, int x, int y,
                                        int height, const Target& to) {
        // The shift rounds down for negative vectors too, which matches the fraction taken by `&
        // 3`: -1 is column -1 plus 3 quarters.
        int column = originX_ + x + (mv.x >> 2), row = originY_ + y + (mv.y >> 2);
        source.waitForLine(std::max(row + height + 2, 0));
        // Chroma is placed in eighths of its samples.
        int across = (originX_ + x) * 4 + mv.x;
        int down =
            chromaShift_ ? (originY_ + y) * 4 + mv.y + source.chromaOffset : ((originY_ + y) * 4 + mv.y) * 2;
        int chromaHeight = height >> chromaShift_;

        const uint8_t* luma;
        H264ChromaPair<const uint8_t> chroma;
        ptrdiff_t lumaStride = context_.targetStrides[0], chromaStride = context_.targetStrides[1];
        // Where luma stays inside with the samples around it, chroma does too.
        if (column >= 2 && row >= 2 && column + kWidth + 3 <= pictureWidth_ &&
            row + height + 3 <= pictureHeight_) {
            luma = source.planes[0] + row * lumaStride + column;
            ptrdiff_t at = (down >> 3) * chromaStride + (across >> 3);
            chroma = {source.planes[1] + at, source.planes[2] + at};
        } else {
            // The copy starts 2 rows and 2 columns early for the filter; the pointer skips them to
            // reach the block itself. Chroma needs just one more row and column behind.
            luma = outside(source, 0, column - 2, row - 2, height + 5) + 2 * Scratch::kStride + 2;
            chroma = {outside(source, 1, across >> 3, down >> 3, chromaHeight + 1),
                      outside(source, 2, across >> 3, down >> 3, chromaHeight + 1)};
            lumaStride = chromaStride = Scratch::kStride;
        }
        kernels_.luma[slot(kWidth)][(mv.y & 3) * 4 + (mv.x & 3)](to.luma, to.lumaStride, luma, lumaStride,
                                                                 height);
        if (!context_.chromaFormat) return;
        // Chroma interpolation has its slots by luma width, unlike `blend` and the weights, which
        // take the chroma width.
        kernels_.chroma[slot(kWidth)](to.chroma, to.chromaStride, chroma, chromaStride, chromaHeight,
                                      across & 7, down & 7);
    }

    [[gnu::noinline]] const uint8_t* outside(const H264InterSource& source, int plane, int x, int y,
                                             int height) {
        if (plane && !context_.chromaFormat) return nullptr;
        Plane samples{source.planes[plane], context_.targetStrides[plane], pictureWidth_ >> (plane > 0),
                      pictureHeight_ >> (plane ? chromaShift_ : 0)};
        return scratch_[plane].fill(samples, x, y, height);
    }

    H264SliceContext& context_;
    const H264InterKernels& kernels_;
    const H264MotionBlock& motion_;
    H264ReferenceSet& references_;
    const int field_, chromaShift_;
    const int originX_, originY_, pictureWidth_, pictureHeight_;  // of the field, for field macroblocks
    // One for each plane, as the copies of all three are in use at the same time.
    Scratch scratch_[3];
};

}  // namespace

void h264PredictInter(H264SliceContext& context) {
    InterPrediction(context).run();
}

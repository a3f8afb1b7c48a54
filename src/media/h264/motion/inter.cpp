#include <algorithm>
#include <cstring>

#include "media/h264/kernels/tables.h"
#include "media/h264/motion/motion.h"

// Inter prediction of the current macroblock's partitions into the picture.

namespace {

constexpr ptrdiff_t kScratchStride = 32;
constexpr int kMostRows = 16 + 5;

class InterPrediction {
  public:
    explicit InterPrediction(H264SliceContext& context)
        : context(context),
          kernels(h264InterKernels()),
          header(context.slice->header),
          field(context.mb->flags & MbField),
          chromaFormat(int(context.sps->chromaFormatIdc)) {
        originX = context.mbX * 16;
        originY = (field ? context.mbY / 2 : context.mbY) * 16;
        bool isB = header.type == H264SliceB;
        isExplicit =
            (isB ? context.pps->weightedBipredIdc == 1 : context.pps->weightedPred) && header.explicitWeights;
        isImplicit = isB && context.pps->weightedBipredIdc == 2;
    }

    void run() {
        uint32_t flags = context.mb->flags;
        if (flags & Mb8x8 && !isUniform()) {
            for (int i = 0; i < 4; i++) {
                int shape = context.subMbShapes[i], width = shape & 2 ? 4 : 8, height = shape & 1 ? 4 : 8;
                split(i % 2 * 8, i / 2 * 8, 8, 8, width, height);
            }
            return;
        }
        split(0, 0, 16, 16, flags & Mb8x16 ? 8 : 16, flags & Mb16x8 ? 8 : 16);
    }

  private:
    // Direct macroblocks mostly move as a whole.
    bool isUniform() const {
        if (context.subMbShapes[0] | context.subMbShapes[1] | context.subMbShapes[2] | context.subMbShapes[3])
            return false;
        const H264MotionBlock& motion = *context.motion;
        for (int list = 0; list < 2; list++) {
            for (int i = 1; i < 4; i++) {
                if (motion.refIdx[list][i] != motion.refIdx[list][0]) return false;
                if (!(motion.mv[list][i / 2 * 8 + i % 2 * 2] == motion.mv[list][0])) return false;
            }
        }
        return true;
    }

    void split(int left, int top, int width, int height, int partWidth, int partHeight) {
        for (int y = top; y < top + height; y += partHeight) {
            for (int x = left; x < left + width; x += partWidth) partition(x, y, partWidth, partHeight);
        }
    }

    struct Planes {
        uint8_t* at[3];
        ptrdiff_t strides[3];
    };

    int planeCount() const { return chromaFormat ? 3 : 1; }
    int chromaHeight(int height) const { return chromaFormat == 2 ? height : height / 2; }

    void partition(int x, int y, int width, int height) {
        const H264MotionBlock& motion = *context.motion;
        int block8 = y / 8 * 2 + x / 8, block4 = y / 4 * 4 + x / 4;
        int refIdx[2] = {motion.refIdx[0][block8], motion.refIdx[1][block8]};
        Planes target;
        for (int plane = 0; plane < planeCount(); plane++) {
            int planeX = plane ? x / 2 : x, planeY = plane ? chromaHeight(y) : y;
            target.strides[plane] = context.targetStrides[plane];
            target.at[plane] = context.target[plane] + planeY * target.strides[plane] + planeX;
        }
        int first = refIdx[0] < 0;
        if (refIdx[first] < 0) return;
        predict(first, refIdx[first], motion.mv[first][block4], x, y, width, height, target);
        if (refIdx[0] < 0 || refIdx[1] < 0) {
            if (isExplicit) weighOne(first, refIdx[first], width, height, target);
            return;
        }
        alignas(16) uint8_t second[3][16 * 16];
        Planes other{{second[0], second[1], second[2]}, {16, 16, 16}};
        predict(1, refIdx[1], motion.mv[1][block4], x, y, width, height, other);
        combine(refIdx, width, height, target, other);
    }

    static int slot(int width) { return width == 16 ? 0 : width == 8 ? 1 : width == 4 ? 2 : 3; }

    const H264Weight& weight(int list, int refIdx) const { return header.weights[list][refIdx >> field]; }

    void weighOne(int list, int refIdx, int width, int height, const Planes& target) {
        const H264Weight& w = weight(list, refIdx);
        for (int plane = 0; plane < planeCount(); plane++) {
            int shift = int(header.weightDenominator[plane > 0]);
            if (w.weight[plane] == 1 << shift && !w.offset[plane]) continue;
            kernels.weight[slot(plane ? width / 2 : width)](target.at[plane], target.strides[plane],
                                                            plane ? chromaHeight(height) : height, shift,
                                                            w.weight[plane], w.offset[plane]);
        }
    }

    void combine(const int refIdx[2], int width, int height, const Planes& target, const Planes& other) {
        for (int plane = 0; plane < planeCount(); plane++) {
            int weights[2] = {1, 1}, shift = 0, offset = 0;
            if (isExplicit) {
                const H264Weight &w0 = weight(0, refIdx[0]), &w1 = weight(1, refIdx[1]);
                weights[0] = w0.weight[plane];
                weights[1] = w1.weight[plane];
                shift = int(header.weightDenominator[plane > 0]);
                offset = (w0.offset[plane] + w1.offset[plane] + 1) >> 1;
            } else if (isImplicit) {
                const auto& set = context.direct.sets[field ? 1 + (context.mbAddress & 1) : 0];
                weights[1] = set.implicitWeight[refIdx[0]][refIdx[1]];
                weights[0] = 64 - weights[1];
                shift = 5;
            }
            int rows = plane ? chromaHeight(height) : height, widthSlot = slot(plane ? width / 2 : width);
            bool isAverage = weights[0] == 1 << shift && weights[1] == 1 << shift && !offset;
            if (isAverage) {
                kernels.average[widthSlot](target.at[plane], target.strides[plane], other.at[plane],
                                           other.strides[plane], rows);
            } else {
                kernels.biWeight[widthSlot](target.at[plane], target.strides[plane], other.at[plane],
                                            other.strides[plane], rows, shift, weights[0], weights[1],
                                            offset);
            }
        }
    }

    void predict(int list, int refIdx, H264MotionVector mv, int x, int y, int width, int height,
                 const Planes& to) {
        const H264PictureRecord& picture = h264ReferencePicture(context, list, refIdx);
        int pictureHeight = picture.heightInMbs * 16;
        int column = originX + x + (mv.x >> 2), row = originY + y + (mv.y >> 2);
        h264WaitForLine(picture, std::clamp(row + height + 2, 0, pictureHeight - 1));

        int fraction = (mv.y & 3) * 4 + (mv.x & 3);
        Source luma = source(picture, 0, column, row, width, height, 2, 3);
        kernels.luma[slot(width)][fraction](to.at[0], to.strides[0], luma.at, luma.stride, height);
        if (!chromaFormat) return;

        // Eighths of chroma samples. Fields of different parity lie half a line apart.
        int down = mv.y, rowsInMb = chromaHeight(16), chromaRows = chromaHeight(height);
        if (chromaFormat == 1) {
            H264Structure current = !field                  ? context.picture->structure
                                    : context.mbAddress & 1 ? H264BottomField
                                                            : H264TopField;
            if (current != H264Frame && picture.structure != current)
                down += current == H264BottomField ? 2 : -2;
        } else {
            down *= 2;
        }
        int chromaColumn = (originX + x) / 2 + (mv.x >> 3);
        int chromaRow = originY / 16 * rowsInMb + chromaHeight(y) + (down >> 3);
        for (int plane = 1; plane < 3; plane++) {
            Source chroma = source(picture, plane, chromaColumn, chromaRow, width / 2, chromaRows, 0, 1);
            kernels.chroma[slot(width)](to.at[plane], to.strides[plane], chroma.at, chroma.stride, chromaRows,
                                        mv.x & 7, down & 7);
        }
    }

    struct Source {
        const uint8_t* at;
        ptrdiff_t stride;
    };

    // The block with `before` and `behind` more samples around it. Where it leaves the picture the border
    // samples go on: such blocks are put together in the scratch area.
    Source source(const H264PictureRecord& picture, int plane, int x, int y, int width, int height,
                  int before, int behind) {
        int pictureWidth = picture.widthInMbs * (plane ? 8 : 16);
        int pictureHeight = picture.heightInMbs * (plane ? chromaHeight(16) : 16);
        const uint8_t* samples = picture.planes[plane];
        ptrdiff_t stride = picture.strides[plane];
        bool inside = x >= before && y >= before && x + width + behind <= pictureWidth &&
                      y + height + behind <= pictureHeight;
        if (inside) return {samples + y * stride + x, stride};
        uint8_t* to = scratch;
        for (int row = y - before; row < y + height + behind; row++, to += kScratchStride) {
            const uint8_t* line = samples + std::clamp(row, 0, pictureHeight - 1) * stride;
            for (int i = 0; i < width + before + behind; i++)
                to[i] = line[std::clamp(x - before + i, 0, pictureWidth - 1)];
        }
        return {scratch + before * kScratchStride + before, kScratchStride};
    }

    H264SliceContext& context;
    const H264InterKernels& kernels;
    const H264SliceHeader& header;
    const bool field;
    const int chromaFormat;
    int originX, originY;
    bool isExplicit, isImplicit;
    alignas(16) uint8_t scratch[kMostRows * kScratchStride];
};

}  // namespace

void h264PredictInter(H264SliceContext& context) {
    InterPrediction(context).run();
}

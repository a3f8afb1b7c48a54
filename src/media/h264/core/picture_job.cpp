#include "media/h264/core/picture_job.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "media/h264/core/frame_buffers.h"
#include "media/h264/core/slice_groups.h"
#include "media/h264/deblock/deblock.h"
#include "media/h264/entropy/entropy.h"
#include "media/h264/motion/motion.h"
#include "media/h264/recon/reconstruct.h"

namespace {

class PictureDecoder {
  public:
    PictureDecoder(H264PictureJob& job, H264SliceContext& context)
        : job(job),
          context(context),
          picture(*job.picture),
          progress(picture.store->progress[picture.structure]),
          rowHeight(job.mbaff ? 2 : 1),
          rows(picture.heightInMbs / rowHeight) {
        for (auto& slice : job.slices) sliceRecords.push_back(slice.get());
        deblocking = {job.sps.get(), job.pps.get(), &picture, sliceRecords.data(), job.mbaff};
    }

    void run() {
        int count = picture.widthInMbs * picture.heightInMbs;
        for (int i = 0; i < count; i++) picture.macroblocks[i].slice = kH264NotDecoded;
        for (size_t number : slicesInOrder()) decodeSlice(number);
        for (int i = 0; i < count; i++) {
            if (picture.macroblocks[i].slice == kH264NotDecoded) {
                h264ForgetMotion(picture.motion[i]);
            } else {
                job.decodedMacroblocks++;
            }
        }
        filterRows(rows);
        if (job.eightBitOutput) reduceToEightBits();
        progress.signal(H264Progress::kAllLines);
    }

  private:
    // By first macroblock; of several with the same one, the slice that came last.
    std::vector<size_t> slicesInOrder() const {
        std::vector<size_t> order(job.slices.size());
        for (size_t i = 0; i < order.size(); i++) order[i] = i;
        auto first = [&](size_t i) { return job.slices[i]->header.firstMb; };
        std::stable_sort(order.begin(), order.end(), [&](size_t a, size_t b) { return first(a) < first(b); });
        std::vector<size_t> unique;
        for (size_t number : order) {
            if (!unique.empty() && first(unique.back()) == first(number)) unique.pop_back();
            unique.push_back(number);
        }
        return unique;
    }

    void beginSlice(size_t number) {
        const H264SliceRecord& slice = *job.slices[number];
        context.sps = job.sps.get();
        context.pps = job.pps.get();
        context.slice = &slice;
        context.picture = &picture;
        context.sliceNumber = uint16_t(number);
        context.widthInMbs = picture.widthInMbs;
        context.heightInMbs = picture.heightInMbs;
        context.macroblockCount = picture.widthInMbs * picture.heightInMbs;
        context.mbaff = job.mbaff;
        context.fieldPicture = slice.header.field;
        if (job.pps->sliceGroups > 1) sliceGroups = h264SliceGroupMap(*job.sps, *job.pps, slice.header);
        context.sliceGroups = job.pps->sliceGroups > 1 ? sliceGroups.data() : nullptr;
        context.scale4x4 = job.scales->scale4x4;
        context.scale8x8 = job.scales->scale8x8;
        context.qp = slice.header.sliceQp;
        // A damaged slice may have left some.
        memset(context.coefficients, 0, sizeof context.coefficients);
        memset(context.dcLevels, 0, sizeof context.dcLevels);
    }

    void decodeSlice(size_t number) {
        beginSlice(number);
        int address =
            int(std::min(context.slice->header.firstMb, uint32_t(context.macroblockCount))) * rowHeight;
        if (address >= context.macroblockCount) return;
        moveTo(address);
        h264SetQp(context, context.qp);
        if (!h264BeginSliceData(context)) return;
        if (context.slice->header.type != H264SliceI) h264BeginSliceMotion(context);
        while (address < context.macroblockCount) {
            // Slices of a damaged picture may overlap, but what other threads read already stays.
            if (address < filteredRows * rowHeight * context.widthInMbs) return;
            moveTo(address);
            startMacroblock();
            if (!h264ParseMacroblock(context)) {
                context.mb->slice = kH264NotDecoded;
                return;
            }
            setTarget();
            h264ReconstructMacroblock(context);
            finish(address);
            bool pairComplete = !context.mbaff || address & 1;
            if (pairComplete && !h264MoreMacroblocks(context)) return;
            address = next(address);
        }
    }

    void moveTo(int address) {
        context.mbAddress = address;
        if (context.mbaff) {
            context.mbX = address / 2 % context.widthInMbs;
            context.mbY = address / 2 / context.widthInMbs * 2 + (address & 1);
        } else {
            context.mbX = address % context.widthInMbs;
            context.mbY = address / context.widthInMbs;
        }
        context.mb = picture.macroblocks + address;
        context.motion = picture.motion + address;
    }

    void startMacroblock() {
        *context.mb = {};
        context.mb->slice = context.sliceNumber;
        h264SetQp(context, context.qp);
        context.codedChroma[0] = context.codedChroma[1] = 0;
    }

    void setTarget() {
        bool field = context.mb->flags & MbField;
        int chromaHeight = job.sps->chromaFormatIdc == 2 ? 16 : 8;
        for (int plane = 0; plane < 3; plane++) {
            int width = plane ? 8 : 16, height = plane ? chromaHeight : 16;
            bool wide = (plane ? job.sps->bitDepthChroma : job.sps->bitDepthLuma) > 8;
            ptrdiff_t stride = picture.strides[plane];
            // A field macroblock starts on the first or second line of its pair.
            ptrdiff_t line = field ? ptrdiff_t(context.mbY & ~1) * height + (context.mbY & 1)
                                   : ptrdiff_t(context.mbY) * height;
            context.target[plane] = picture.planes[plane] + line * stride + (context.mbX * width << wide);
            context.targetStrides[plane] = stride << field;
        }
    }

    int next(int address) const {
        if (!context.sliceGroups) return address + 1;
        int group = context.sliceGroups[address++];
        while (address < context.macroblockCount && context.sliceGroups[address] != group) address++;
        return address;
    }

    // Rows are filtered one row late: intra prediction of the row below needs them unfiltered.
    void finish(int address) {
        if (address != finishedInOrder) return;
        finishedInOrder++;
        if (finishedInOrder % (picture.widthInMbs * rowHeight)) return;
        filterRows(finishedInOrder / (picture.widthInMbs * rowHeight) - 1);
    }

    void filterRows(int end) {
        for (; filteredRows < end; filteredRows++) {
            if (job.deblock) h264DeblockRow(deblocking, filteredRows);
            // The next row's filter still changes three lines (of each field where it filters by fields).
            if (!job.eightBitOutput) progress.signal((filteredRows + 1) * rowHeight * 16 - 4 * rowHeight);
        }
    }

    // Samples stay on their lines, which are then half empty.
    void reduceToEightBits() {
        int chromaHeight = job.sps->chromaFormatIdc == 2 ? 16 : 8;
        for (int plane = 0; plane < 3; plane++) {
            unsigned depth = plane ? job.sps->bitDepthChroma : job.sps->bitDepthLuma;
            if (depth == 8 || (plane && !job.sps->chromaFormatIdc)) continue;
            int width = picture.widthInMbs * (plane ? 8 : 16);
            int height = picture.heightInMbs * (plane ? chromaHeight : 16);
            unsigned shift = depth - 8, half = 1u << (shift - 1);
            for (int y = 0; y < height; y++) {
                uint8_t* line = picture.planes[plane] + y * picture.strides[plane];
                for (int x = 0; x < width; x++) {
                    uint16_t sample;
                    memcpy(&sample, line + 2 * x, 2);
                    line[x] = uint8_t(std::min((sample + half) >> shift, 255u));
                }
            }
        }
    }

    H264PictureJob& job;
    H264SliceContext& context;
    const H264PictureRecord& picture;
    H264Progress& progress;
    const int rowHeight, rows;  // rows of pairs in MBAFF frames
    std::vector<const H264SliceRecord*> sliceRecords;
    H264DeblockPicture deblocking;
    std::vector<uint8_t> sliceGroups;
    int finishedInOrder = 0;  // all macroblocks before this address are reconstructed
    int filteredRows = 0;
};

}  // namespace

void h264DecodePicture(H264PictureJob& job, H264SliceContext& context) {
    try {
        PictureDecoder(job, context).run();
    } catch (const std::bad_alloc&) {  // counts as a damaged picture
        job.decodedMacroblocks = 0;
        job.picture->store->progress[job.picture->structure].signal(H264Progress::kAllLines);
    }
}

#include "media/h264/core/picture_job.h"

#include <algorithm>
#include <cstring>
#include <new>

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
          rows(picture.heightInMbs / rowHeight),
          count(picture.widthInMbs * picture.heightInMbs),
          deblocker({job.sps.get(), &picture, beginPicture(), job.slices.data(), job.mbaff}) {}

    void run() {
        for (size_t number : slicesInOrder()) decodeSlice(number);
        job.decodedMacroblocks = count;
        for (int i = filteredRows * rowHeight * picture.widthInMbs; i < count; i++) {
            if (context.macroblocks[i].slice != kH264NotDecoded) continue;
            picture.motion[i].forget();
            job.decodedMacroblocks--;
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

    H264MacroblockRecord* beginPicture() {
        context.sps = job.sps.get();
        context.pps = job.pps.get();
        context.picture = &picture;
        context.kernels = &h264Kernels();
        context.chromaFormat = int(job.sps->chromaFormatIdc);
        context.widthInMbs = picture.widthInMbs;
        context.heightInMbs = picture.heightInMbs;
        context.macroblockCount = count;
        context.mbaff = job.mbaff;
        context.ownMacroblocks.resize(std::max(context.ownMacroblocks.size(), size_t(count)));
        context.macroblocks = context.ownMacroblocks.data();
        for (int i = 0; i < count; i++) context.macroblocks[i].slice = kH264NotDecoded;
        return context.macroblocks;
    }

    void beginSlice(size_t number) {
        const H264SliceRecord& slice = *job.slices[number];
        context.slice = &slice;
        context.sliceNumber = uint16_t(number);
        context.fieldPicture = slice.header.field;
        if (job.pps->sliceGroups > 1) sliceGroups = h264SliceGroupMap(*job.sps, *job.pps, slice.header);
        context.sliceGroups = job.pps->sliceGroups > 1 ? sliceGroups.data() : nullptr;
        context.scale4x4 = job.scales->scale4x4;
        context.scale8x8 = job.scales->scale8x8;
        h264SetQp(context, slice.header.sliceQp);
        // A damaged slice may have left some.
        memset(context.coefficients, 0, sizeof context.coefficients);
        memset(context.dcLevels, 0, sizeof context.dcLevels);
    }

    void decodeSlice(size_t number) {
        beginSlice(number);
        int address =
            int(std::min(context.slice->header.firstMb, uint32_t(context.macroblockCount))) * rowHeight;
        if (address >= context.macroblockCount) return;
        // Slices of a damaged picture may overlap, but what other threads read already stays.
        if (address < filteredRows * rowHeight * context.widthInMbs) return;
        if (!h264BeginSliceData(context)) return;
        if (context.slice->header.type != H264SliceI) h264BeginSliceMotion(context);
        moveTo(address);
        while (true) {
            startMacroblock();
            if (!h264ParseMacroblock(context)) {
                context.mb->slice = kH264NotDecoded;
                finishedInOrder = std::min(finishedInOrder, address);
                return;
            }
            if (context.mbaff) setTarget();
            h264ReconstructMacroblock(context);
            finish(address);
            bool pairComplete = !context.mbaff || address & 1;
            if (pairComplete && !h264MoreMacroblocks(context)) return;
            address = next(address);
            if (address >= count) return;
            bool isBeside =
                !context.mbaff && address == context.mbAddress + 1 && context.mbX + 1 < context.widthInMbs;
            isBeside ? moveRight() : moveTo(address);
        }
    }

    void moveTo(int address) {
        int place = address >> context.mbaff;
        context.mbAddress = address;
        context.mbX = place % context.widthInMbs;
        context.mbY = place / context.widthInMbs * rowHeight + (address & context.mbaff);
        context.mb = context.macroblocks + address;
        context.motion = picture.motion + address;
        if (!context.mbaff) setTarget();
    }

    void moveRight() {
        context.mbAddress++;
        context.mbX++;
        context.mb++;
        context.motion++;
        for (int plane = 0; plane < 3; plane++) context.target[plane] += rowBytes[plane];
        // Four macroblocks (chroma: eight) share a cache line of each row; each asks for its part of the
        // next.
        uint8_t* luma = context.target[0] + context.mbX % 4 * 4 * context.targetStrides[0] + 64;
        for (int y = 0; y < 4; y++) __builtin_prefetch(luma + y * context.targetStrides[0], 1);
        for (int plane = 1; plane < 3; plane++)
            __builtin_prefetch(context.target[plane] + context.mbX % 8 * context.targetStrides[plane] + 64,
                               1);
    }

    void startMacroblock() {
        // In two halves: the compiler clears a larger record with a slow string instruction.
        H264MacroblockRecord& mb = *context.mb;
        memset(&mb, 0, offsetof(H264MacroblockRecord, mvd));
        memset(mb.mvd, 0, sizeof mb.mvd);
        mb.slice = context.sliceNumber;
        memcpy(mb.qp, context.filterQp, sizeof mb.qp);
        context.codedChroma[0] = context.codedChroma[1] = 0;
    }

    // MBAFF frames must wait with this until the macroblock is parsed.
    void setTarget() {
        bool field = context.mbaff && context.mb->flags & MbField;
        for (int plane = 0; plane < 3; plane++) {
            int height = plane && context.chromaFormat != 2 ? 8 : 16;
            ptrdiff_t stride = picture.strides[plane];
            // A field macroblock starts on the first or second line of its pair.
            ptrdiff_t line = field ? (context.mbY & ~1) * height + (context.mbY & 1) : context.mbY * height;
            context.target[plane] = picture.planes[plane] + line * stride + context.mbX * rowBytes[plane];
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
        if (finishedInOrder == (filteredRows + 2) * picture.widthInMbs * rowHeight)
            filterRows(filteredRows + 1);
    }

    void filterRows(int end) {
        for (; filteredRows < end; filteredRows++) {
            if (job.deblock) deblocker.filterRow(filteredRows);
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
    const int count;            // of macroblocks
    const int chromaBytes = job.sps->bitDepthChroma > 8 && job.sps->chromaFormatIdc ? 16 : 8;
    const int rowBytes[3] = {job.sps->bitDepthLuma > 8 ? 32 : 16, chromaBytes,
                             chromaBytes};  // of a macroblock
    H264Deblocker deblocker;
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

/*
 * Turns the coded slices of one picture into finished samples on the calling thread, while other
 * threads may already read its upper lines. Slices run in address order, and a macroblock is
 * parsed, reconstructed into the planes and then counted as finished. Rows are deblocked one
 * behind reconstruction, after which the progress object announces the lines that no longer
 * change. At the end the macroblocks that no slice delivered are counted and the remaining rows
 * filtered. The slice context is reused from picture to picture, so it may serve only one at a
 * time.
 */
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

// Member order matters: deblocker_ is initialised with the result of beginPicture(), which already
// reads job_, context_, picture_ and count_. These must stay declared before it, and chromaBytes_
// before rowBytes_.
class PictureDecoder {
  public:
    PictureDecoder(H264PictureJob& job, H264SliceContext& context)
        : job_(job),
          context_(context),
          picture_(*job.picture),
          progress_(picture_.store->progress[picture_.structure]),
          rowHeight_(job.mbaff ? 2 : 1),
          rows_(picture_.heightInMbs / rowHeight_),
          count_(picture_.widthInMbs * picture_.heightInMbs),
          deblocker_({job.sps.get(), &picture_, beginPicture(), job.slices.data(), job.mbaff}) {}

    void run() {
        for (size_t number : slicesInOrder()) decodeSlice(number);
        job_.decodedMacroblocks = count_;
        // Rows filtered so far are skipped, because they were only filtered once their macroblocks
        // had been finished without a gap. An undecoded macroblock drops its motion, since a
        // reused buffer may still hold that of an earlier picture.
        for (int i = filteredRows_ * rowHeight_ * picture_.widthInMbs; i < count_; i++) {
            if (context_.macroblocks[i].slice != kH264NotDecoded) continue;
            picture_.motion[i].forget();
            job_.decodedMacroblocks--;
        }
        filterRows(rows_);
        if (job_.eightBitOutput) reduceToEightBits();
        progress_.signal(H264Progress::kAllLines);
    }

  private:
    // By first macroblock; of several with the same one, the slice that came last.
    std::vector<size_t> slicesInOrder() const {
        std::vector<size_t> order(job_.slices.size());
        for (size_t i = 0; i < order.size(); i++) order[i] = i;
        auto first = [&](size_t i) { return job_.slices[i]->header.firstMb; };
        // Slices with firstMb 40, 0, 40 sort to 1, 0, 2. The stable sort keeps arrival order among
        // equals, so below slice 2 replaces slice 0 and the result is 1, 2.
        std::stable_sort(order.begin(), order.end(), [&](size_t a, size_t b) { return first(a) < first(b); });
        std::vector<size_t> unique;
        for (size_t number : order) {
            if (!unique.empty() && first(unique.back()) == first(number)) unique.pop_back();
            unique.push_back(number);
        }
        return unique;
    }

    H264MacroblockRecord* beginPicture() {
        context_.sps = job_.sps.get();
        context_.pps = job_.pps.get();
        context_.picture = &picture_;
        context_.kernels = &h264Kernels();
        context_.chromaFormat = int(job_.sps->chromaFormatIdc);
        context_.widthInMbs = picture_.widthInMbs;
        context_.heightInMbs = picture_.heightInMbs;
        context_.macroblockCount = count_;
        context_.mbaff = job_.mbaff;
        // The records never shrink, so a reused context needs no new memory for a smaller picture.
        // Only the slice marks are reset here; the rest of a record is stale until
        // startMacroblock() clears it.
        context_.ownMacroblocks.resize(std::max(context_.ownMacroblocks.size(), size_t(count_)));
        context_.macroblocks = context_.ownMacroblocks.data();
        for (int i = 0; i < count_; i++) context_.macroblocks[i].slice = kH264NotDecoded;
        return context_.macroblocks;
    }

    void beginSlice(size_t number) {
        const H264SliceRecord& slice = *job_.slices[number];
        context_.slice = &slice;
        // This is the position in job_.slices, not in decoding order; the deblocker was given the
        // same array.
        context_.sliceNumber = uint16_t(number);
        context_.fieldPicture = slice.header.field;
        // The map depends on the slice header, so it is built for each slice. It lives in a member
        // because the context keeps a pointer into it while the slice is decoded.
        if (job_.pps->sliceGroups > 1) sliceGroups_ = h264SliceGroupMap(*job_.sps, *job_.pps, slice.header);
        context_.sliceGroups = job_.pps->sliceGroups > 1 ? sliceGroups_.data() : nullptr;
        context_.scale4x4 = job_.scales->scale4x4;
        context_.scale8x8 = job_.scales->scale8x8;
        h264SetQp(context_, slice.header.sliceQp);
        // A damaged slice may have left some.
        memset(context_.coefficients, 0, sizeof context_.coefficients);
        memset(context_.dcLevels, 0, sizeof context_.dcLevels);
    }

    void decodeSlice(size_t number) {
        beginSlice(number);
        // Clamping before the multiplication keeps a damaged firstMb from overflowing. In MBAFF
        // frames it counts pairs, so 10 becomes address 20; a start beyond the picture drops the
        // slice.
        int address =
            int(std::min(context_.slice->header.firstMb, uint32_t(context_.macroblockCount))) * rowHeight_;
        if (address >= context_.macroblockCount) return;
        // Slices of a damaged picture may overlap, but what other threads read already stays.
        if (address < filteredRows_ * rowHeight_ * context_.widthInMbs) return;
        if (!h264BeginSliceData(context_)) return;
        if (context_.slice->header.type != kH264SliceI) h264BeginSliceMotion(context_);
        moveTo(address);
        while (true) {
            startMacroblock();
            if (!h264ParseMacroblock(context_)) {
                // The macroblock counts as undecoded even if an overlapping slice had delivered it
                // before. Stepping finishedInOrder_ back keeps its row from being filtered as if
                // it were complete.
                context_.mb->slice = kH264NotDecoded;
                finishedInOrder_ = std::min(finishedInOrder_, address);
                return;
            }
            if (context_.mbaff) setTarget();
            h264ReconstructMacroblock(context_);
            finish(address);
            // A slice of an MBAFF frame ends only after a whole pair, so the top macroblock goes
            // on to its partner without asking.
            bool pairComplete = !context_.mbaff || address & 1;
            if (pairComplete && !h264MoreMacroblocks(context_)) return;
            address = next(address);
            if (address >= count_) return;
            // moveRight() only adds to the current position. A new row, a jump to the next
            // macroblock of a slice group and the zigzag of MBAFF pairs need moveTo().
            bool isBeside = !context_.mbaff && address == context_.mbAddress + 1 &&
                            context_.mbX + 1 < context_.widthInMbs;
            isBeside ? moveRight() : moveTo(address);
        }
    }

    void moveTo(int address) {
        // In an MBAFF frame 10 macroblocks wide, address 25 is the bottom of pair 12, which gives
        // mbX 2 and mbY 3.
        int place = address >> context_.mbaff;
        context_.mbAddress = address;
        context_.mbX = place % context_.widthInMbs;
        context_.mbY = place / context_.widthInMbs * rowHeight_ + (address & context_.mbaff);
        context_.mb = context_.macroblocks + address;
        context_.motion = picture_.motion + address;
        if (!context_.mbaff) setTarget();
    }

    void moveRight() {
        context_.mbAddress++;
        context_.mbX++;
        context_.mb++;
        context_.motion++;
        for (int plane = 0; plane < 3; plane++) context_.target[plane] += rowBytes_[plane];
        // Four macroblocks (chroma: eight) share a cache line of each row; each asks for its part of the
        // next.
        uint8_t* luma = context_.target[0] + context_.mbX % 4 * 4 * context_.targetStrides[0] + 64;
        for (int y = 0; y < 4; y++) __builtin_prefetch(luma + y * context_.targetStrides[0], 1);
        for (int plane = 1; plane < 3; plane++)
            __builtin_prefetch(context_.target[plane] + context_.mbX % 8 * context_.targetStrides[plane] + 64,
                               1);
    }

    void startMacroblock() {
        // In two halves: the compiler clears a larger record with a slow string instruction.
        H264MacroblockRecord& mb = *context_.mb;
        memset(&mb, 0, offsetof(H264MacroblockRecord, mvd));
        memset(mb.mvd, 0, sizeof mb.mvd);
        mb.slice = context_.sliceNumber;
        memcpy(mb.qp, context_.filterQp, sizeof mb.qp);
        context_.codedChroma[0] = context_.codedChroma[1] = 0;
    }

    // MBAFF frames must wait with this until the macroblock is parsed.
    void setTarget() {
        bool field = context_.mbaff && context_.mb->flags & kMbField;
        for (int plane = 0; plane < 3; plane++) {
            int height = plane && context_.chromaFormat != 2 ? 8 : 16;
            ptrdiff_t stride = picture_.strides[plane];
            // A field macroblock starts on the first or second line of its pair.
            ptrdiff_t line =
                field ? (context_.mbY & ~1) * height + (context_.mbY & 1) : context_.mbY * height;
            context_.target[plane] = picture_.planes[plane] + line * stride + context_.mbX * rowBytes_[plane];
            context_.targetStrides[plane] = stride << field;
        }
    }

    // With slice groups this skips to the next macroblock of the same group, or returns
    // macroblockCount when none is left.
    int next(int address) const {
        if (!context_.sliceGroups) return address + 1;
        int group = context_.sliceGroups[address++];
        while (address < context_.macroblockCount && context_.sliceGroups[address] != group) address++;
        return address;
    }

    // Rows are filtered one row late: intra prediction of the row below needs them unfiltered.
    void finish(int address) {
        // Only an unbroken run from address 0 advances the count. Macroblocks finished ahead of a
        // gap are not caught up with later; their rows wait for the final filterRows() in run().
        if (address != finishedInOrder_) return;
        finishedInOrder_++;
        // With 10 macroblocks to a row and nothing filtered yet, row 0 is filtered when macroblock
        // 19 is done, which completes row 1.
        if (finishedInOrder_ == (filteredRows_ + 2) * picture_.widthInMbs * rowHeight_)
            filterRows(filteredRows_ + 1);
    }

    void filterRows(int end) {
        // After row 0 the lines above 12 are announced, or above 24 in MBAFF frames. With
        // eight-bit output nothing is announced here, because reduceToEightBits() may still
        // rewrite the samples.
        for (; filteredRows_ < end; filteredRows_++) {
            deblocker_.filterRow(filteredRows_);
            // The next row's filter still changes three lines (of each field where it filters by fields).
            if (!job_.eightBitOutput)
                progress_.signal((filteredRows_ + 1) * rowHeight_ * 16 - 4 * rowHeight_);
        }
    }

    // Samples stay on their lines, which are then half empty.
    void reduceToEightBits() {
        int chromaHeight = job_.sps->chromaFormatIdc == 2 ? 16 : 8;
        for (int plane = 0; plane < 3; plane++) {
            unsigned depth = plane ? job_.sps->bitDepthChroma : job_.sps->bitDepthLuma;
            // Planes of 8 bits must be skipped: their shift would be 0, and the rounding term
            // below needs at least 1.
            if (depth == 8 || (plane && !job_.sps->chromaFormatIdc)) continue;
            int width = picture_.widthInMbs * (plane ? 8 : 16);
            int height = picture_.heightInMbs * (plane ? chromaHeight : 16);
            // Ten bits give a shift of 2 and a half of 2. The sample 1023 would round to 256,
            // hence the limit of 255.
            unsigned shift = depth - 8, half = 1u << (shift - 1);
            for (int y = 0; y < height; y++) {
                uint8_t* line = picture_.planes[plane] + y * picture_.strides[plane];
                for (int x = 0; x < width; x++) {
                    uint16_t sample;
                    memcpy(&sample, line + 2 * x, 2);
                    // Working in place is possible because byte x is written after the sample at 2
                    // * x was read, and later samples lie further right.
                    line[x] = uint8_t(std::min((sample + half) >> shift, 255u));
                }
            }
        }
    }

    H264PictureJob& job_;
    H264SliceContext& context_;
    const H264PictureRecord& picture_;
    H264Progress& progress_;
    const int rowHeight_, rows_;  // rows of pairs in MBAFF frames
    const int count_;             // of macroblocks
    // Without chroma the 8-byte width stays, whatever depth the sequence states for it.
    const int chromaBytes_ = job_.sps->bitDepthChroma > 8 && job_.sps->chromaFormatIdc ? 16 : 8;
    const int rowBytes_[3] = {job_.sps->bitDepthLuma > 8 ? 32 : 16, chromaBytes_,
                              chromaBytes_};  // of a macroblock
    H264Deblocker deblocker_;
    std::vector<uint8_t> sliceGroups_;
    int finishedInOrder_ = 0;  // all macroblocks before this address are reconstructed
    int filteredRows_ = 0;
};

}  // namespace

void h264DecodePicture(H264PictureJob& job, H264SliceContext& context) {
    try {
        PictureDecoder(job, context).run();
    } catch (const std::bad_alloc&) {  // counts as a damaged picture
        // Memory can run out in the constructor already, so run() may never reach its own signal.
        // Without this one, threads waiting for lines of this picture would wait forever.
        job.decodedMacroblocks = 0;
        job.picture->store->progress[job.picture->structure].signal(H264Progress::kAllLines);
    }
}

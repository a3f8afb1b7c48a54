/*
 * Turns the payloads of sequence and picture parameter sets into shared objects filed in two
 * tables by id. Each entry point reads the id, empties that slot, fills a fresh object through the
 * helpers and files it only once all of it was accepted. The helpers share one bit reader, so
 * fields have to be read in stream order, and values nobody needs are still read to reach the next
 * one. An out-of-range value mostly refuses the whole set, but bad VUI data or cropping is dropped
 * on its own.
 */
#include "media/h264/syntax/parameter_set_parser.h"

#include "media/h264/syntax/scan_tables.h"

namespace {

constexpr unsigned kMaxMapUnits = 36864;

// Reads one scaling list; false when its first entry selects the default list.
bool readScalingList(H264BitReader& bits, uint8_t* list, unsigned size) {
    const uint8_t* scan = size == 16 ? kH264ZigZag4x4 : kH264ZigZag8x8;
    int last = 8, next = 8;
    for (unsigned i = 0; i < size; i++) {
        if (next) {
            // Entries are coded as differences modulo 256, so 250 followed by +10 gives 4. A zero
            // at the first entry selects the default list before anything is written. A zero
            // further on ends the coded part: if the last entry was 16 and the difference is -16,
            // this position and the rest are filled with 16 and no more bits are read.
            next = (last + bits.se()) & 255;
            if (!next && i == 0) return false;
        }
        if (next) last = next;
        list[scan[i]] = uint8_t(last);
    }
    return true;
}

void readScalingLists(H264BitReader& bits, H264ScalingLists& lists, unsigned count) {
    for (unsigned i = 0; i < count; i++) {
        // A list that is not present consumes just this flag and leaves its entries and useDefault
        // untouched. Indexes 0 to 5 are 4x4 lists of 16 entries, those from 6 on are 8x8 lists of
        // 64.
        lists.present[i] = bits.flag();
        if (!lists.present[i]) continue;
        uint8_t* list = i < 6 ? lists.lists4x4[i] : lists.lists8x8[i - 6];
        lists.useDefault[i] = !readScalingList(bits, list, i < 6 ? 16 : 64);
    }
}

bool readHrd(H264BitReader& bits, H264HrdParams& hrd) {
    const uint32_t lastBuffer = bits.ue();
    // The count is coded minus one, so 31 stands for 32 buffers. The loop runs only to get past
    // their values; the three lengths behind it are what later timing messages are parsed with.
    if (lastBuffer > 31) return false;
    bits.read(4 + 4);  // bit_rate_scale, cpb_size_scale
    for (unsigned i = 0; i <= lastBuffer; i++) {
        bits.ue();    // bit_rate_value_minus1
        bits.ue();    // cpb_size_value_minus1
        bits.flag();  // cbr_flag
    }
    bits.read(5);  // initial_cpb_removal_delay_length_minus1
    hrd.cpbRemovalDelayLengthMinus1 = bits.read(5);
    hrd.dpbOutputDelayLengthMinus1 = bits.read(5);
    hrd.timeOffsetLength = bits.read(5);
    return true;
}

// The delay lengths that SEI messages need when this set of HRD parameters is absent.
void inferHrd(H264HrdParams& absent, bool otherPresent, const H264HrdParams& other) {
    // The first two lengths are stored minus one and the third is not, so the fallback is 24 bits
    // for each of them.
    absent.cpbRemovalDelayLengthMinus1 = otherPresent ? other.cpbRemovalDelayLengthMinus1 : 23;
    absent.dpbOutputDelayLengthMinus1 = otherPresent ? other.dpbOutputDelayLengthMinus1 : 23;
    absent.timeOffsetLength = otherPresent ? other.timeOffsetLength : 24;
}

bool readVui(H264BitReader& bits, H264VuiParams& vui) {
    if (bits.flag()) {
        vui.aspectRatioIdc = bits.read(8);
        if (vui.aspectRatioIdc == 255) {
            vui.sarWidth = bits.read(16);
            vui.sarHeight = bits.read(16);
        }
    }
    if (bits.flag()) bits.flag();  // overscan_appropriate_flag
    if ((vui.videoSignalTypePresent = bits.flag())) {
        vui.videoFormat = bits.read(3);
        vui.videoFullRange = bits.flag();
        if ((vui.colourDescriptionPresent = bits.flag())) {
            vui.colourPrimaries = bits.read(8);
            vui.transferCharacteristics = bits.read(8);
            vui.matrixCoefficients = bits.read(8);
        }
    }
    if (bits.flag()) {
        const uint32_t chromaPlaceTop = bits.ue(), chromaPlaceBottom = bits.ue();
        if (chromaPlaceTop > 5 || chromaPlaceBottom > 5) return false;
    }
    if ((vui.timingInfoPresent = bits.flag())) {
        vui.numUnitsInTick = bits.read(32);
        vui.timeScale = bits.read(32);
        bits.flag();  // fixed_frame_rate_flag
    }
    if ((vui.nalHrdPresent = bits.flag()) && !readHrd(bits, vui.nalHrd)) return false;
    if ((vui.vclHrdPresent = bits.flag()) && !readHrd(bits, vui.vclHrd)) return false;
    if (vui.nalHrdPresent || vui.vclHrdPresent) bits.flag();  // low_delay_hrd_flag
    vui.picStructPresent = bits.flag();
    if ((vui.bitstreamRestriction = bits.flag())) {
        // All six values pass through the same field, each held to at most 16, and the last one
        // read is the one that stays.
        constexpr int kLimits = 6;  // max_dec_frame_buffering is the last
        bits.flag();                // motion_vectors_over_pic_boundaries_flag
        for (int i = 0; i < kLimits; i++) {
            vui.maxDecFrameBuffering = bits.ue();
            if (vui.maxDecFrameBuffering > 16) return false;
        }
    }
    // The choice rests on the present flags, which inferHrd does not change. With one set present
    // the other copies its lengths; with neither, both get the fallback.
    if (!vui.nalHrdPresent) inferHrd(vui.nalHrd, vui.vclHrdPresent, vui.vclHrd);
    if (!vui.vclHrdPresent) inferHrd(vui.vclHrd, vui.nalHrdPresent, vui.nalHrd);
    return true;
}

// Drops a pair of crop offsets that would leave nothing of the picture.
void checkCrop(uint32_t& first, uint32_t& second, uint32_t unit, uint32_t size) {
    // The sum is widened to 64 bits because two large 32-bit offsets could wrap to a small one and
    // pass. With offsets 0 and 4, unit 2 and size 1088, 8 samples go and the crop stays; offsets
    // that add up to 544 would remove all 1088, so both become zero.
    if ((uint64_t(first) + second) * unit >= size) first = second = 0;
}

bool readSeqParamSet(H264BitReader& bits, H264SeqParamSet& sps) {
    // The three profiles tested below carry no chroma format or bit depth in the stream, so these
    // values hold for them: 4:2:0 with 8 bits.
    sps.chromaFormatIdc = 1;
    sps.bitDepthLuma = sps.bitDepthChroma = 8;
    if (sps.profileIdc != 66 && sps.profileIdc != 77 && sps.profileIdc != 88) {
        sps.chromaFormatIdc = bits.ue();
        if (sps.chromaFormatIdc > 3) return false;
        if (sps.chromaFormatIdc == 3) bits.flag();  // separate_colour_plane_flag
        uint32_t luma = bits.ue(), chroma = bits.ue();
        if (luma > 4 || chroma > 4) return false;
        sps.bitDepthLuma = 8 + luma;
        sps.bitDepthChroma = 8 + chroma;
        sps.transformBypass = bits.flag();
        if ((sps.scalingMatrixPresent = bits.flag())) readScalingLists(bits, sps.scaling, 8);
    }

    uint32_t frameNumBits = bits.ue();
    // Coded minus four: 0 to 12 gives frame numbers of 4 to 16 bits. The order count below uses
    // the same coding.
    if (frameNumBits > 12) return false;
    sps.log2MaxFrameNum = frameNumBits + 4;
    sps.picOrderCntType = bits.ue();
    if (sps.picOrderCntType > 2) return false;
    if (sps.picOrderCntType == 0) {
        uint32_t lsbBits = bits.ue();
        if (lsbBits > 12) return false;
        sps.log2MaxPicOrderCntLsb = lsbBits + 4;
    } else if (sps.picOrderCntType == 1) {
        sps.deltaPicOrderAlwaysZero = bits.flag();
        sps.offsetForNonRefPic = bits.se();
        sps.offsetForTopToBottomField = bits.se();
        sps.refFramesInPicOrderCntCycle = bits.ue();
        // This count bounds the writes into offsetForRefFrame, so it is checked before the loop.
        if (sps.refFramesInPicOrderCntCycle > 255) return false;
        for (unsigned i = 0; i < sps.refFramesInPicOrderCntCycle; i++) sps.offsetForRefFrame[i] = bits.se();
    }

    sps.maxNumRefFrames = bits.ue();
    if (sps.maxNumRefFrames > 16) return false;
    sps.gapsInFrameNumAllowed = bits.flag();
    uint32_t width = bits.ue(), height = bits.ue();
    if (width > 65536 || height > 65536) return false;
    sps.widthInMbs = width + 1;
    sps.heightInMapUnits = height + 1;
    sps.frameMbsOnly = bits.flag();
    if (!sps.frameMbsOnly) sps.mbAdaptiveFrameField = bits.flag();
    sps.direct8x8Inference = bits.flag();
    if ((sps.frameCropping = bits.flag())) {
        for (uint32_t* offset : {&sps.cropLeft, &sps.cropRight, &sps.cropTop, &sps.cropBottom})
            *offset = bits.ue();
        checkCrop(sps.cropLeft, sps.cropRight, sps.chromaFormatIdc == 3 ? 1 : 2, sps.widthInMbs * 16);
        // Vertical offsets count chroma rows, and rows of both fields when the stream may have
        // fields. For 4:2:0 the unit is 2 luma rows with frames only and 4 otherwise; for 4:2:2 it
        // is 1 or 2.
        checkCrop(sps.cropTop, sps.cropBottom, (sps.chromaFormatIdc < 2 ? 2 : 1) * (2 - sps.frameMbsOnly),
                  sps.heightInMbs() * 16);
    }
    if (bits.bitsLeft() <= 0) return false;
    if ((sps.vuiPresent = bits.flag()) && !readVui(bits, sps.vui)) {
        // The picture can be decoded without the VUI, so a bad one does not refuse the set.
        // Clearing it removes the values read before the failure.
        sps.vuiPresent = 0;
        sps.vui = {};
    }
    return true;
}

bool readSliceGroups(H264BitReader& bits, H264PicParamSet& pps) {
    pps.sliceGroupMapType = bits.ue();
    switch (pps.sliceGroupMapType) {
        case 0:
            for (unsigned i = 0; i < pps.sliceGroups; i++) pps.runLengthMinus1[i] = bits.ue();
            return true;
        case 1:
            return true;
        case 2:
            // The last group gets no rectangle, as it takes what the others leave: three groups
            // have two rectangles here.
            for (unsigned i = 0; i + 1 < pps.sliceGroups; i++) {
                pps.topLeft[i] = bits.ue();
                pps.bottomRight[i] = bits.ue();
            }
            return true;
        case 3:
        case 4:
        case 5:
            pps.sliceGroupChangeDirection = bits.flag();
            pps.sliceGroupChangeRate = bits.ue() + 1;
            // The rate is zero only if adding one wrapped around. The slice header divides by it,
            // so zero is refused here.
            return pps.sliceGroupChangeRate != 0;
        case 6: {
            uint32_t units = bits.ue();
            if (units >= kMaxMapUnits) return false;
            unsigned width = pps.sliceGroups > 4 ? 3 : pps.sliceGroups > 2 ? 2 : 1;
            // The length is compared before the resize, so a short payload cannot cause a large
            // allocation. With 3 slice groups an id takes 2 bits, and a coded 98 stands for 99
            // units, which need 198 bits.
            if (bits.bitsLeft() < int64_t(units + 1) * width) return false;
            pps.sliceGroupId.resize(units + 1);
            for (uint8_t& id : pps.sliceGroupId) id = uint8_t(bits.read(width));
            return true;
        }
    }
    return false;
}

bool readPicParamSet(H264BitReader& bits, H264PicParamSet& pps) {
    pps.seqParamSetId = bits.ue();
    // Only the range is checked. The sequence set is looked up when a slice arrives, so it may
    // come after this one.
    if (pps.seqParamSetId > 31) return false;
    pps.entropyCodingMode = bits.flag();
    pps.bottomFieldPicOrderPresent = bits.flag();
    uint32_t groups = bits.ue();
    if (groups > 7) return false;
    pps.sliceGroups = groups + 1;
    if (groups && !readSliceGroups(bits, pps)) return false;
    // The fields from here to the redundant picture flag take at least 11 bits: two ue and three
    // se values of one bit or more, four flags and a two-bit number.
    if (bits.bitsLeft() < 11) return false;
    for (uint32_t& active : pps.defaultActiveRefs) {
        uint32_t value = bits.ue();
        if (value > 31) return false;
        active = value + 1;
    }
    pps.weightedPred = bits.flag();
    pps.weightedBipredIdc = bits.read(2);
    int qp = bits.se(), qs = bits.se();
    // The bit depth is in the sequence set and unknown here, so the lower bound fits the deepest
    // one accepted: 26 - 50 is -24, or -6 * (12 - 8). The slice header checks the final value
    // against the real depth.
    if (qp < -50 || qp > 25 || qs < -26 || qs > 25) return false;
    pps.picInitQp = 26 + qp;
    int offset = bits.se();
    if (offset < -12 || offset > 12) return false;
    // The second offset equals the first unless the extension below replaces it.
    pps.chromaQpIndexOffset[0] = pps.chromaQpIndexOffset[1] = offset;
    pps.deblockingControlPresent = bits.flag();
    pps.constrainedIntraPred = bits.flag();
    pps.redundantPicCntPresent = bits.flag();
    if (bits.bitsLeft() <= 0) return false;
    if (bits.bitsLeft() < 3) return true;  // the stop bit alone: no extension

    pps.transform8x8Mode = bits.flag();
    if ((pps.scalingMatrixPresent = bits.flag())) {
        readScalingLists(bits, pps.scaling, 6 + 2 * pps.transform8x8Mode);
    }
    offset = bits.se();
    if (offset < -12 || offset > 12) return false;
    pps.chromaQpIndexOffset[1] = offset;
    return true;
}

}  // namespace

const H264SeqParamSet* h264ParseSeqParamSet(H264BitReader bits, H264SeqParamSets& table) {
    auto sps = std::make_shared<H264SeqParamSet>();
    sps->profileIdc = bits.read(8);
    sps->constraintFlags = bits.read(4);
    bits.read(4);  // further constraints, which only promise that a stream does without something
    sps->levelIdc = bits.read(8);
    sps->id = bits.ue();
    if (sps->id > 31) return nullptr;
    auto& slot = table[sps->id];
    // Emptied before parsing, so later slices cannot pick up the old set once its replacement has
    // failed.
    slot.reset();
    if (!readSeqParamSet(bits, *sps)) return nullptr;
    slot = std::move(sps);
    return slot.get();
}

const H264PicParamSet* h264ParsePicParamSet(H264BitReader bits, H264PicParamSets& table) {
    auto pps = std::make_shared<H264PicParamSet>();
    pps->id = bits.ue();
    if (pps->id > 255) return nullptr;
    auto& slot = table[pps->id];
    slot.reset();
    if (!readPicParamSet(bits, *pps)) return nullptr;
    slot = std::move(pps);
    return slot.get();
}

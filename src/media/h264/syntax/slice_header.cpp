/*
 * Parses a slice header into a cleared structure, together with the parameter sets it refers to.
 * The picture set id comes first because it leads to the sequence set, and the two decide which
 * fields follow and how wide they are. The helpers run in stream order and build on earlier
 * results: the field flag limits the reference counts, and these size the modification lists and
 * weight tables. A false from one of them refuses the slice and may leave the header partly
 * filled. On success the caller's reader stands behind the header.
 */
#include "media/h264/syntax/slice_header.h"

#include <bit>
#include <iterator>

namespace {

bool readActiveReferences(H264BitReader& bits, const H264PicParamSet& pps, H264SliceHeader& header) {
    unsigned lists = header.type == kH264SliceP ? 1 : header.type == kH264SliceB ? 2 : 0;
    if (!lists) return true;
    bool overridden = bits.flag();
    for (unsigned list = 0; list < lists; list++) {
        header.activeRefs[list] = overridden ? bits.ue() + 1 : pps.defaultActiveRefs[list];
        // A default above 16 is meant for fields; frames have no more than 16 frames to refer to.
        uint32_t most = header.field ? 32 : 16;
        // Subtracting one in unsigned arithmetic also catches a count that wrapped to zero. For a
        // frame, a default of 20 is cut to 16, while 20 coded in the slice itself is refused.
        if (header.activeRefs[list] - 1 >= most) {
            if (overridden) return false;
            header.activeRefs[list] = most;
        }
    }
    return true;
}

bool readListModifications(H264BitReader& bits, const H264SeqParamSet& sps, H264SliceHeader& header) {
    // Fields are numbered at twice the range of frames: with 4 frame number bits the limit is 16
    // for a frame and 32 for a field.
    uint32_t maxPicNum = 1u << (sps.log2MaxFrameNum + header.field);
    for (unsigned list = 0; list < 2 && header.activeRefs[list]; list++) {
        H264ListModification* next = header.modifications[list];
        next->idc = 3;
        if (!bits.flag()) continue;
        for (unsigned count = 0;; count++, next++) {
            uint32_t idc = bits.ue();
            if (idc > 3) return false;
            next->idc = uint8_t(idc);
            if (idc == 3) break;
            // Tested after the end marker, so a list may hold activeRefs modifications plus the
            // marker in an entry of its own.
            if (count >= header.activeRefs[list]) return false;
            next->value = bits.ue();
            // Codes 0 and 1 carry a picture number difference, which has to stay below the range.
            // The value of code 2 is not such a difference and is not limited here.
            if (idc < 2 && next->value >= maxPicNum) return false;
        }
    }
    return true;
}

bool readWeights(H264BitReader& bits, const H264SeqParamSet& sps, H264SliceHeader& header) {
    bool chroma = sps.chromaFormatIdc != 0;
    header.weightDenominator[0] = bits.ue();
    if (chroma) header.weightDenominator[1] = bits.ue();
    if (header.weightDenominator[0] > 7 || header.weightDenominator[1] > 7) return false;
    for (unsigned list = 0; list < 2; list++) {
        for (unsigned i = 0; i < header.activeRefs[list]; i++) {
            H264Weight& entry = header.weights[list][i];
            for (unsigned group = 0; group < 1u + chroma; group++) {  // luma, then both chroma planes
                int standard = 1 << header.weightDenominator[group];
                bool coded = bits.flag();
                // Group 0 covers plane 0 and group 1 covers planes 1 and 2, so one flag serves
                // both chroma planes while each has its own weight and offset.
                for (unsigned plane = group; plane <= group * 2; plane++) {
                    int weight = coded ? bits.se() : standard, offset = coded ? bits.se() : 0;
                    // The range applies to coded values only: with a denominator of 7 the standard
                    // weight is 128, which would fail it.
                    if (coded && (weight < -128 || weight > 127 || offset < -128 || offset > 127))
                        return false;
                    entry.weight[plane] = int16_t(weight);
                    entry.offset[plane] = int16_t(offset);
                    // Bit 0 stands for luma and bit 1 for chroma. Coded values that equal the
                    // standard ones set nothing.
                    if (weight != standard || offset) header.explicitWeights |= 1 << group;
                }
            }
        }
    }
    return true;
}

bool readMarking(H264BitReader& bits, H264SliceHeader& header) {
    if (header.idr) {
        bits.flag();  // no_output_of_prior_pics_flag
        header.longTermReference = bits.flag();
        return true;
    }
    header.adaptiveMarking = bits.flag();
    if (!header.adaptiveMarking) return true;
    // Operation 0 ends the list and is not stored. Operation 3 reads both operands, 5 reads none
    // and the others one; the count is checked before the entry is taken.
    while (uint32_t operation = bits.ue()) {
        if (operation > 6 || header.markingCount == std::size(header.marking)) return false;
        H264MarkingOperation& entry = header.marking[header.markingCount++];
        entry.operation = uint8_t(operation);
        if (operation == 1 || operation == 3) entry.first = bits.ue();
        if (operation == 2 || operation == 3 || operation == 4 || operation == 6) entry.second = bits.ue();
    }
    return true;
}

bool readHeader(H264BitReader& bits, const H264SeqParamSet& sps, const H264PicParamSet& pps,
                H264SliceHeader& header) {
    header.frameNum = bits.read(sps.log2MaxFrameNum);
    if (!sps.frameMbsOnly) {
        header.field = bits.flag();
        if (header.field) header.bottomField = bits.flag();
    }
    if (header.idr && (header.idrPicId = bits.ue()) > 65535) return false;
    // A field has no bottom partner in the same picture, so the second delta is coded for frames
    // only.
    bool bottomDelta = pps.bottomFieldPicOrderPresent && !header.field;
    if (sps.picOrderCntType == 0) {
        header.picOrderCntLsb = bits.read(sps.log2MaxPicOrderCntLsb);
        if (bottomDelta) header.deltaPicOrderCntBottom = bits.se();
    } else if (sps.picOrderCntType == 1 && !sps.deltaPicOrderAlwaysZero) {
        header.deltaPicOrderCnt[0] = bits.se();
        if (bottomDelta) header.deltaPicOrderCnt[1] = bits.se();
    }
    if (pps.redundantPicCntPresent && (header.redundantPicCnt = bits.ue()) > 127) return false;
    if (header.type == kH264SliceB) header.directSpatial = bits.flag();
    if (!readActiveReferences(bits, pps, header)) return false;
    if (!readListModifications(bits, sps, header)) return false;
    if ((pps.weightedPred && header.type == kH264SliceP) ||
        (pps.weightedBipredIdc == 1 && header.type == kH264SliceB)) {
        if (!readWeights(bits, sps, header)) return false;
    }
    if (header.nalRefIdc && !readMarking(bits, header)) return false;
    bool intra = header.type == kH264SliceI || header.type == kH264SliceSi;
    if (pps.entropyCodingMode && !intra && (header.cabacInitIdc = bits.ue()) > 2) return false;

    int delta = bits.se();
    // The range grows downwards by 6 for each bit above 8, so 10-bit luma allows -12 to 51.
    int lowestQp = -6 * int(sps.bitDepthLuma - 8);
    if (delta < -128 || delta > 128) return false;
    header.sliceQp = pps.picInitQp + delta;
    if (header.sliceQp < lowestQp || header.sliceQp > 51) return false;
    if (header.type == kH264SliceSp) bits.flag();                               // sp_for_switch_flag
    if (header.type == kH264SliceSp || header.type == kH264SliceSi) bits.se();  // slice_qs_delta
    if (pps.deblockingControlPresent) {
        header.disableDeblocking = bits.ue();
        if (header.disableDeblocking > 2) return false;
        // With the filter off the offsets are not in the stream, and reading them would shift what
        // follows. They are coded in halves: 3 becomes 6.
        if (header.disableDeblocking != 1) {
            int alpha = bits.se(), beta = bits.se();
            if (alpha < -6 || alpha > 6 || beta < -6 || beta > 6) return false;
            header.alphaOffset = alpha * 2;
            header.betaOffset = beta * 2;
        }
    }
    if (pps.sliceGroups > 1 && pps.sliceGroupMapType >= 3 && pps.sliceGroupMapType <= 5) {
        uint64_t units = uint64_t(sps.widthInMbs) * sps.heightInMapUnits;
        uint64_t cycles = (units + pps.sliceGroupChangeRate - 1) / pps.sliceGroupChangeRate;
        // The cycle may be anything from 0 to the rounded-up quotient, and the field is just wide
        // enough for that. With 99 units and a rate of 10 the quotient is 10, which takes 4 bits.
        header.sliceGroupChangeCycle = bits.read(unsigned(std::bit_width(cycles)));
    }
    return bits.bitsLeft() > 0;
}

}  // namespace

bool h264ParseSliceHeader(H264BitReader& bits, unsigned nalRefIdc, unsigned nalUnitType,
                          const H264SeqParamSets& seqSets, const H264PicParamSets& picSets,
                          H264ParsedSlice& slice) {
    H264SliceHeader& header = slice.header;
    // Optional fields are written only when coded, so the previous slice's values have to go
    // first.
    header = {};
    header.nalRefIdc = nalRefIdc;
    header.idr = nalUnitType == 5;
    header.firstMb = bits.ue();
    uint32_t type = bits.ue(), set = bits.ue();
    if (type > 9 || set > 255) return false;
    // Types 5 to 9 repeat 0 to 4, so 7 is read as 2.
    header.type = H264SliceType(type % 5);
    header.picParamSetId = int32_t(set);
    slice.pps = picSets[set];
    if (!slice.pps) return false;
    // The picture set parser refused ids above 31, so the index fits the table. The slot may still
    // be empty, which refuses the slice below.
    slice.sps = seqSets[slice.pps->seqParamSetId];
    return slice.sps && readHeader(bits, *slice.sps, *slice.pps, header);
}

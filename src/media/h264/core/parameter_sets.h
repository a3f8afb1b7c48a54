#pragma once

#include <cstdint>
#include <vector>

// What the headers of a stream say: sequence and picture parameter sets and the slice header, as read.
// Scaling lists are stored by position in the block, row by row.

struct H264HrdParams {
    uint32_t cpbRemovalDelayLengthMinus1, dpbOutputDelayLengthMinus1;
    uint32_t timeOffsetLength;
};

struct H264VuiParams {
    uint32_t aspectRatioIdc, sarWidth, sarHeight;
    uint32_t videoSignalTypePresent, videoFormat, videoFullRange;
    uint32_t colourDescriptionPresent, colourPrimaries, transferCharacteristics, matrixCoefficients;
    uint32_t timingInfoPresent, numUnitsInTick, timeScale;
    uint32_t nalHrdPresent;
    H264HrdParams nalHrd;
    uint32_t vclHrdPresent;
    H264HrdParams vclHrd;
    uint32_t picStructPresent;
    uint32_t bitstreamRestriction, maxDecFrameBuffering;
};

struct H264ScalingLists {
    uint8_t present[8];     // lists 0 to 5 are 4x4 (intra Y, Cb, Cr, inter Y, Cb, Cr), 6 and 7 are 8x8
    uint8_t useDefault[8];  // meaningful where present
    uint8_t lists4x4[6][16];
    uint8_t lists8x8[2][64];
};

struct H264SeqParamSet {
    uint32_t profileIdc, constraintFlags;  // constraint_set0_flag is bit 3, constraint_set3_flag bit 0
    uint32_t levelIdc, id;
    uint32_t chromaFormatIdc;
    uint32_t bitDepthLuma, bitDepthChroma;  // 8 to 12
    uint32_t transformBypass;               // qpprime_y_zero_transform_bypass_flag
    uint32_t scalingMatrixPresent;
    H264ScalingLists scaling;
    uint32_t log2MaxFrameNum, picOrderCntType, log2MaxPicOrderCntLsb;
    uint32_t deltaPicOrderAlwaysZero;
    int32_t offsetForNonRefPic, offsetForTopToBottomField;
    uint32_t refFramesInPicOrderCntCycle;
    int32_t offsetForRefFrame[255];
    uint32_t maxNumRefFrames, gapsInFrameNumAllowed;
    uint32_t widthInMbs, heightInMapUnits;
    uint32_t frameMbsOnly, mbAdaptiveFrameField, direct8x8Inference;
    uint32_t frameCropping, cropLeft, cropRight, cropTop, cropBottom;
    uint32_t vuiPresent;
    H264VuiParams vui;

    uint32_t heightInMbs() const { return heightInMapUnits * (2 - frameMbsOnly); }  // of a frame
};

struct H264PicParamSet {
    uint32_t id, seqParamSetId;
    uint32_t entropyCodingMode, bottomFieldPicOrderPresent;
    uint32_t sliceGroups, sliceGroupMapType;
    uint32_t sliceGroupChangeDirection, sliceGroupChangeRate;
    uint32_t runLengthMinus1[8], topLeft[8], bottomRight[8];
    std::vector<uint8_t> sliceGroupId;  // map type 6: one byte per map unit
    uint32_t defaultActiveRefs[2];
    uint32_t weightedPred, weightedBipredIdc;
    int32_t picInitQp;               // 26 + pic_init_qp_minus26
    int32_t chromaQpIndexOffset[2];  // Cb, Cr
    uint32_t deblockingControlPresent, constrainedIntraPred, redundantPicCntPresent;
    uint32_t transform8x8Mode;
    uint32_t scalingMatrixPresent;
    H264ScalingLists scaling;
};

enum H264SliceType : uint8_t { kH264SliceP, kH264SliceB, kH264SliceI, kH264SliceSp, kH264SliceSi };

// Explicit weights of one reference index: Y, Cb, Cr.
struct H264Weight {
    int16_t weight[3];
    int16_t offset[3];
};

struct H264ListModification {
    uint8_t idc;     // 0, 1, 2; 3 ends the list
    uint32_t value;  // abs_diff_pic_num_minus1 or long_term_pic_num
};

struct H264MarkingOperation {
    uint8_t operation;  // memory_management_control_operation 1 to 6
    uint32_t first;     // difference_of_pic_nums_minus1 (1, 3)
    uint32_t second;  // long_term_pic_num (2), long_term_frame_idx (3, 6), max_long_term_frame_idx_plus1 (4)
};

struct H264SliceHeader {
    uint32_t nalRefIdc;
    bool idr;
    uint32_t firstMb;  // first_mb_in_slice as read: counts pairs in MBAFF frames
    H264SliceType type;
    int32_t picParamSetId;  // -1: no slice yet
    uint32_t frameNum;
    bool field, bottomField;
    uint32_t idrPicId;
    uint32_t picOrderCntLsb;
    int32_t deltaPicOrderCntBottom, deltaPicOrderCnt[2];
    uint32_t redundantPicCnt;
    bool directSpatial;
    uint32_t activeRefs[2];  // num_ref_idx_lX_active_minus1 + 1; 0 for a list the slice type does not use
    H264ListModification modifications[2][34];
    uint8_t explicitWeights;  // bit 0 luma, bit 1 chroma: some weight or offset differs from its default
    uint32_t weightDenominator[2];  // log2, luma and chroma
    H264Weight weights[2][32];      // complete: defaults where nothing was coded
    bool longTermReference, adaptiveMarking;
    uint32_t markingCount;
    H264MarkingOperation marking[64];
    uint32_t cabacInitIdc;
    int32_t sliceQp;  // 26 + pic_init_qp_minus26 + slice_qp_delta
    uint32_t disableDeblocking;
    int32_t alphaOffset, betaOffset;  // FilterOffsetA and FilterOffsetB: twice the coded values
    uint32_t sliceGroupChangeCycle;
};

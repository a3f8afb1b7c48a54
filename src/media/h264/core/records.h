#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "media/h264/core/parameter_sets.h"
#include "media/h264/os/os.h"
#include "media/h264/syntax/sei.h"

// The records that the groups of the decoder share.
//
// A frame store holds the samples, macroblock records and motion of one frame, and three pictures that look
// at them: the frame, its top and its bottom field. References, marking and output are the calling thread's
// business alone. A picture job reads only what is copied into its slice records, and the samples, macroblock
// records and motion of pictures that were handed out before it, after waiting for the lines it needs.

enum H264MacroblockFlags : uint32_t {
    MbIntraNxN = 0x1,
    MbIntra16x16 = 0x2,
    MbIPcm = 0x4,
    MbIntra = MbIntraNxN | MbIntra16x16 | MbIPcm,
    Mb16x16 = 0x8,
    Mb16x8 = 0x10,
    Mb8x16 = 0x20,
    Mb8x8 = 0x40,
    MbField = 0x80,    // a field macroblock of an MBAFF frame
    MbDirect = 0x100,  // B_Skip, B_Direct_16x16
    MbSkipped = 0x800,
    MbTransform8x8 = 0x1000000,
};

constexpr uint16_t kH264NotDecoded = 65535;

// 4x4 blocks are numbered row by row here (block = y * 4 + x), 8x8 blocks likewise. Chroma has 2 columns:
// block = y * 2 + x, of 4 (4:2:0) or 8 (4:2:2).
struct H264MacroblockRecord {
    uint32_t flags;
    uint16_t slice;             // index into the picture's slices; kH264NotDecoded
    uint8_t codedBlockPattern;  // luma bits 0 to 3, chroma (0, 1, 2) << 4; I_PCM 47
    uint8_t intraChromaMode;
    int8_t qp[3];            // QPY, and QPC of Cb and Cr, for deblocking; set before parsing and by h264SetQp
    uint8_t dcCoded;         // the DC block of Y, Cb, Cr has levels: bits 0 to 2; I_PCM 7
    uint16_t codedLuma;      // 4x4 blocks with coefficients; an 8x8 transform sets all four of its bits
    uint8_t nonZero[3][16];  // per 4x4 block: total_coeff (CAVLC) or coded_block_flag (CABAC) for neighbours
    int8_t intraModes[16];   // Intra4x4PredMode or Intra8x8PredMode per 4x4 block; 2 when neither
    uint8_t mvd[2][16][2];   // CABAC: |mvd| per list, 4x4 block and component, capped at 255
    uint8_t directBlocks;    // 8x8 blocks predicted in direct mode (B slices), for the ref_idx contexts
};

struct H264MotionVector {
    int16_t x, y;
    bool operator==(const H264MotionVector&) const = default;
};

constexpr uint8_t kH264NoPicture = 255;

// Kept with the frame store: later pictures read it for direct prediction. All of it is defined for every
// decoded macroblock (intra: refIdx -1, refPicture kH264NoPicture, vectors 0).
struct H264MotionBlock {
    H264MotionVector mv[2][16];
    int8_t refIdx[2][4];       // per 8x8 block; -1: the list is not used
    uint8_t refPicture[2][4];  // H264PictureRecord::id of the picture referred to
};

struct H264FrameStore;

enum H264Structure : uint8_t { H264Frame, H264TopField, H264BottomField };

// A frame, or one field of it, as something to decode into or to refer to.
struct H264PictureRecord {
    H264FrameStore* store;
    H264Structure structure;
    uint8_t id;  // 4 * store index + structure: names the picture in motion blocks
    uint8_t* planes[3];
    ptrdiff_t strides[3];  // bytes; doubled for fields
    int widthInMbs, heightInMbs;
    // Raster order, or pair by pair (top, then bottom) in MBAFF frames. The fields of a frame that was coded
    // as two fields have an array each: the top field the first half of the frame's, the bottom field the
    // second.
    H264MacroblockRecord* macroblocks;
    H264MotionBlock* motion;
};

struct H264Reference {
    const H264PictureRecord* picture;  // never null, and always with samples
    int32_t orderCount;                // PicOrderCnt(picture) when the slice started
    int32_t fieldOrderCounts[2];       // of the frame's top and bottom field
    bool longTerm;
};

struct H264SliceRecord {
    H264SliceHeader header;
    // header.activeRefs entries each: frames for frame pictures (MBAFF too), fields for field pictures.
    H264Reference references[2][32];
    int32_t orderCount;            // PicOrderCnt of the current picture
    int32_t fieldOrderCounts[2];   // and of the fields of its frame
    std::vector<uint8_t> payload;  // the NAL unit, its header too, without emulation prevention
    size_t dataBit, payloadBits;   // where the slice data starts and the payload ends (behind the stop bit)
};

struct H264FrameStore {
    int index;
    bool codedAsFields, mbaff;  // fixed when its first slice arrives
    int widthInMbs, heightInMbs;
    uint8_t chromaFormat, bitDepthLuma, bitDepthChroma;
    H264PictureRecord pictures[3];  // by H264Structure
    H264Progress progress[3];       // lines of the frame, or of each field when codedAsFields

    // From here on the calling thread's alone. Field sets: bit 0 top, bit 1 bottom.
    int users;  // DPB, output queue, caller and pictures in flight; 0 is free
    uint8_t decodedFields, referenceFields, longTermFields;
    bool nonExisting;  // stands for a gap in frame_num and has no samples
    bool waitsForOutput;
    bool skipped, damaged;
    int32_t frameNum, frameNumWrap, longTermFrameIdx;
    int32_t orderCounts[2];
    H264SliceType firstSliceType;
    uint32_t picStruct;
    std::shared_ptr<const H264SeqParamSet> sps;
    std::vector<uint8_t> tag;
    std::vector<H264SeiPayload> payloads;

    size_t sampleBytes;
    uint8_t* samples;  // owned: the planes with their borders, macroblock records, motion
    H264MacroblockRecord* macroblocks;
    H264MotionBlock* motion;

    int32_t orderCount() const {  // of what is decoded
        if (decodedFields == 1) return orderCounts[0];
        if (decodedFields == 2) return orderCounts[1];
        return orderCounts[0] < orderCounts[1] ? orderCounts[0] : orderCounts[1];
    }
};

// Waits until `line` of a picture and all lines above it are final, however its frame was coded.
void h264WaitForLine(const H264PictureRecord& picture, int line);

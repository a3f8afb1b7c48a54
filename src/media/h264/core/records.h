#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <vector>

#include "media/h264/core/parameter_sets.h"
#include "media/h264/os/os.h"
#include "media/h264/syntax/sei.h"

// The records that the groups of the decoder share.
//
// A frame store holds the samples and motion of one frame, and three pictures that look at them: the frame,
// its top and its bottom field. References, marking and output are the calling thread's business alone. A
// picture job reads only what is copied into its slice records, and the samples and motion of pictures that
// were handed out before it, after waiting for the lines it needs. Macroblock records belong to the thread
// that decodes the picture.

enum H264MacroblockFlags : uint32_t {
    kMbIntraNxN = 0x1,
    kMbIntra16x16 = 0x2,
    kMbIPcm = 0x4,
    kMbIntra = kMbIntraNxN | kMbIntra16x16 | kMbIPcm,
    kMbField = 0x80,    // a field macroblock of an MBAFF frame
    kMbDirect = 0x100,  // B_Skip, B_Direct_16x16
    kMbSkipped = 0x800,
    kMbTransform8x8 = 0x1000000,
};

constexpr uint16_t kH264NotDecoded = 65535;

// 4x4 blocks are numbered row by row here (block = y * 4 + x), 8x8 blocks likewise. Chroma has 2 columns:
// block = y * 2 + x, of 4 (4:2:0) or 8 (4:2:2).
struct H264MacroblockRecord {
    uint32_t flags;
    uint16_t slice;             // index into the picture's slices; kH264NotDecoded
    uint8_t codedBlockPattern;  // luma bits 0 to 3, chroma (0, 1, 2) << 4; I_PCM 47
    uint8_t intraChromaMode;
    int8_t qp[3];          // QPY, and QPC of Cb and Cr, for deblocking
    uint8_t dcCoded;       // the DC block of Y, Cb, Cr has levels: bits 0 to 2; I_PCM 7
    uint16_t codedLuma;    // 4x4 blocks with coefficients; an 8x8 transform sets all four of its bits
    uint8_t directBlocks;  // 8x8 blocks predicted in direct mode (B slices), for the ref_idx contexts
    // The number of levels in the block that was read last in each row and column of each plane: while the
    // macroblock is parsed, the neighbours of the next block; afterwards its right and its lower border.
    uint8_t rowLevels[3][4], columnLevels[3][4];
    int8_t intraModes[16];  // MbIntraNxN: Intra4x4PredMode or Intra8x8PredMode per 4x4 block
    uint8_t mvd[2][16][2];  // CABAC: |mvd| per list, 4x4 block and component, capped at 255
};

struct H264MotionVector {
    int16_t x, y;
    bool operator==(const H264MotionVector&) const = default;
};

template <int kCount>
void h264FillVectors(H264MotionVector* to, H264MotionVector vector) {
    uint32_t word;
    memcpy(&word, &vector, sizeof word);
    for (int i = 0; i < kCount; i++) memcpy(to + i, &word, sizeof word);
}

// Of one list.
struct H264Motion {
    int refIdx;
    H264MotionVector vector;
    bool operator==(const H264Motion&) const = default;
};

constexpr H264Motion kH264NoMotion = {-1, {}};
constexpr uint8_t kH264NoPicture = 255;

// The parts of a macroblock that move as one. Or-ing two gives a grain that holds for both.
enum class H264Grain : uint8_t { kWhole = 0, kRows = 1, kColumns = 2, kQuarters = 3, kSmall = 7 };

constexpr H264Grain operator|(H264Grain a, H264Grain b) {
    return H264Grain(uint8_t(a) | uint8_t(b));
}

// Kept with the frame store: later pictures read it for direct prediction. All of it is defined for every
// macroblock; where a list is not used, its index is -1, its picture kH264NoPicture and its vector 0.
struct H264MotionBlock {
    H264Grain grain;
    bool isField;               // a field macroblock of an MBAFF frame
    int8_t refIdx[2][4];        // by list and 8x8 block
    uint8_t refPictures[4][2];  // by 8x8 block and list: H264PictureRecord::id of the picture referred to
    alignas(16) H264MotionVector mv[2][16];

    void setWhole(int list, H264Motion motion, uint8_t picture) {
        memset(refIdx[list], motion.refIdx, 4);
        for (auto& pictures : refPictures) pictures[list] = picture;
        h264FillVectors<16>(mv[list], motion.vector);
    }

    void forget(bool field = false) {  // as of an intra macroblock
        grain = H264Grain::kWhole;
        isField = field;
        for (int list = 0; list < 2; list++) setWhole(list, kH264NoMotion, kH264NoPicture);
    }
};

struct H264FrameStore;

enum H264Structure : uint8_t { kH264Frame, kH264TopField, kH264BottomField };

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
    H264MotionBlock* motion;
};

struct H264Reference {
    const H264PictureRecord* picture;  // never null, and with samples of the current picture's format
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
    bool planesHandedOut;  // the caller may go on reading them after it has released the store
    int32_t frameNum, frameNumWrap, longTermFrameIdx;
    int32_t orderCounts[2];
    H264SliceType firstSliceType;  // of a field pair: the top field's
    uint32_t picStruct;
    std::shared_ptr<const H264SeqParamSet> sps;
    std::vector<uint8_t> tag;
    std::vector<H264SeiPayload> payloads;

    size_t sampleBytes, bufferBytes;
    uint8_t* samples;  // owned: the planes, and behind them the motion blocks
    H264MotionBlock* motion;

    bool hasFormatOf(const H264SeqParamSet& set) const {
        return widthInMbs == int(set.widthInMbs) && heightInMbs == int(set.heightInMbs()) &&
               chromaFormat == set.chromaFormatIdc && bitDepthLuma == set.bitDepthLuma &&
               bitDepthChroma == set.bitDepthChroma;
    }

    int32_t orderCount() const {  // of what is decoded
        if (decodedFields == 1) return orderCounts[0];
        if (decodedFields == 2) return orderCounts[1];
        return orderCounts[0] < orderCounts[1] ? orderCounts[0] : orderCounts[1];
    }
};

// Waits until `line` of a picture and all lines above it are final, however its frame was coded, and tells
// how many lines are. Lines below the picture are final when all of it is.
int h264WaitForLine(const H264PictureRecord& picture, int line);

#pragma once

#include <cstddef>
#include <cstdint>

// The H.264 decoder as the media pipeline sees it. Create one, open it with the control code H264Open and set
// it up with H264Configure. Feed NAL units, each behind a start code, to `decode` until all bytes are
// consumed, and null data at the end until it returns 0. Opened again it keeps its memory for the stream that
// follows; `reset` frees it.
//
// The current picture stays valid until the next `decode`, `reset` or any control code that releases it.
// Planes taken with H264DirectPlanes or H264AnyPlanes stay as they are for longer: until as many further
// pictures were taken as H264PictureCount tells, or the decoder is reset or opened again. A tag (H264SetTag)
// set before the start code of a picture's first slice comes out with that picture. All calls come from one
// thread.
//
// Pictures come out late, so that there is work for all threads. Who knows that the next one is due and that
// none will precede it gets it at once with H264NextPicture, between two units.

struct H264DecoderContext;

struct H264DecoderInterface {
    int32_t (*decode)(H264DecoderInterface*, const uint8_t* data, int32_t size);
    int32_t (*control)(H264DecoderInterface*, int32_t argument, uint32_t code, void* pointer, uint32_t size);
    void (*reset)(H264DecoderInterface*, int32_t);
    void (*destroy)(H264DecoderInterface*);
    H264DecoderContext* context;
};

H264DecoderInterface* createH264Decoder();
void releaseH264Decoder(H264DecoderInterface*);

// The part of a picture's planes that is shown, in luma samples as they are coded.
struct H264VisibleArea {
    uint32_t left, top, width, height;
    bool tallChroma;  // 4:2:2: the chroma planes have a row for each row of luma
};

// Where a picture's samples are (H264DirectPlanes, H264AnyPlanes) or go to (H264CopyPicture).
struct H264PlaneSet {
    uint32_t widthLimit, heightLimit;  // of a copy
    uint8_t* planes[3];                // Y, Cb, Cr
    int32_t strides[3];                // bytes from row to row
    H264VisibleArea visible;           // of planes that are handed out
};

struct H264FormatInfo {
    uint32_t width, height;  // as displayed: cropped and with square samples
    uint32_t aspectRatioIdc;
    uint32_t constraints;
    uint32_t aspectWidth, aspectHeight;
    uint32_t rateNumerator, rateDenominator;
    uint32_t videoFormat, colourPrimaries, transferCharacteristics, matrixCoefficients;
    uint32_t fullRange;
};

struct H264PictureInfo {
    uint32_t orderCount;
    uint32_t codingType[2];  // 1 I, 2 P, 3 B
    uint32_t structure;
    uint32_t progressive;
};

// User data of SEI messages that came with the current picture (H264GetPayloads).
struct H264SeiPayload {
    static constexpr unsigned kMaxLength = 256;
    uint8_t bytes[kMaxLength];
    uint32_t length;
};

struct H264PayloadList {
    const H264SeiPayload* payloads;
    size_t count;
};

// H264SaveState writes the decoder's state to `bytes`, or with null only tells its size; H264RestoreState
// continues from it.
struct H264StateBuffer {
    uint8_t* bytes;
    size_t size;
};

enum H264Status : uint32_t {
    H264StatusSequenceSet = 0x100,
    H264StatusPictureSet = 0x800,
    H264StatusPayloads = 0x1000,
    H264StatusSliceData = 0x4000,
    H264StatusUnit = 0x10000,
    H264StatusPictureReady = 0x100000,
    H264StatusPictureTaken = 0x300801,  // with H264StatusPictureReady
    H264StatusDecoded = 0x400000,
    H264StatusDamaged = 0x1000000,
};

enum H264ControlCode : uint32_t {
    H264Open = 0x10000,
    H264Configure = 0x10001,
    H264SetOptions = 0x10002,
    H264PeekStatus = 0x10003,
    H264BasicFormat = 0x10004,
    H264BasicPictureInfo = 0x10006,
    H264CopyPicture = 0x10007,
    H264SetTag = 0x10008,
    H264GetTag = 0x10009,
    H264Flush = 0x1000C,
    H264NextPicture = 0x1000D,
    H264FullPictureInfo = 0x1000F,
    H264TakeStatus = 0x10010,
    H264FullFormat = 0x10014,
    H264PictureCount = 0x10026,
    H264DirectPlanes = 0x10027,
    H264AnyPlanes = 0x10028,
    H264SetThreadingMode = 0x10083,
    H264SetThreadCount = 0x10084,
    H264SetDeblocking = 0x10085,
    H264CopySequenceSet = 0x10086,
    H264SaveState = 0x10087,
    H264RestoreState = 0x10088,
    H264GetPayloads = 0x101B2,
    H264OpenForSetsOnly = 0x101B3,
    H264ReleasePicture = 0x10202,
};

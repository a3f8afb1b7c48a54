#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// The part of a picture's planes that is shown, in luma samples as they are coded.
struct H264VisibleArea {
    uint32_t left, top, width, height;
    bool tallChroma;  // 4:2:2: the chroma planes have a row for each row of luma
};

// Where a picture's samples are, or go to when it is copied.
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

// User data of an SEI message that came with a picture.
struct H264SeiPayload {
    static constexpr unsigned kMaxLength = 256;
    uint8_t bytes[kMaxLength];
    uint32_t length;
};

// The H.264 decoder as the media pipeline sees it. Open it and configure it. Feed NAL units, each behind a
// start code, to `decode` until all bytes are consumed, looking at the status after each call, and call
// `drain` at the end until it answers false. Opened again it keeps its memory for the stream that follows;
// `reset` frees it.
//
// The current picture stays valid until more is decoded or the decoder is opened, flushed or reset. Planes
// that it has handed out stay as they are for longer: until as many further pictures were taken as
// `pictureCount` tells, or the decoder is reset or opened again. All calls come from one thread.
//
// Pictures come out late, so that there is work for all threads. Who knows that the next one is due and that
// none will precede it gets it at once with `nextPicture`, between two units.
//
// Without memory for its records the decoder starts over, as after `open`; what it was given counts as done.
class H264Decoder {
  public:
    enum Status : uint32_t {
        kSequenceSet = 0x100,
        kPictureSet = 0x800,
        kPayloads = 0x1000,
        kSliceData = 0x4000,
        kUnit = 0x10000,
        kPictureReady = 0x100000,
        kPictureTaken = 0x300801,  // with kPictureReady
        kDecoded = 0x400000,
        kDamaged = 0x1000000,
    };
    enum class Threading { kNone, kSlices, kPictures, kAutomatic };

    H264Decoder();
    ~H264Decoder();

    // --- The stream
    void open();
    void openForSetsOnly();                        // takes in parameter sets, and no pictures
    void configure(unsigned skipping = 0);         // 1 skips B pictures, 2 P pictures too, 3 all
    size_t decode(std::span<const uint8_t> data);  // returns what has been consumed
    bool drain();
    bool nextPicture();  // false: there is none
    void flush();        // forgets the pictures that have yet to come out
    void reset();
    // Comes out with the next picture whose first slice is still to be fed; at most 256 bytes.
    void setTag(std::span<const uint8_t> tag);

    uint32_t takeStatus();

    void setThreading(Threading threading);
    void setThreadCount(unsigned count);

    // --- The current picture. Null and empty: there is none, or it has no such thing.
    const H264FormatInfo* format();  // while only sets are taken in: what they tell
    const H264PictureInfo* pictureInfo();
    std::span<const uint8_t> tag() const;
    std::span<const H264SeiPayload> payloads() const;
    // False: the planes cannot be shown as they are, and must be copied.
    bool planesToShow(H264PlaneSet* out);
    void planesAsCoded(H264PlaneSet* out);
    bool copyPicture(const H264PlaneSet& to);
    int pictureCount() const;

    // --- Everything that the decoder knows, to go on in another one
    std::vector<uint8_t> saveState();
    bool restoreState(std::span<const uint8_t> state);

  private:
    struct State;

    template <class Act>
    auto startOverWithoutMemory(Act act, decltype(act()) answer);
    void startOver(bool decodesSlices);

    std::unique_ptr<State> state_;
};

#pragma once

#include <array>
#include <cstdint>

#include "media/bit_reader.h"

namespace aac {

// The stereo image is told for 20 or for 34 bands.
constexpr int kFewStereoBands = 20, kManyStereoBands = 34;

// Of each of the 34 bands, the two of the 20 between which it lies.
inline constexpr uint8_t kFewBandsOfMany[kManyStereoBands][2] = {
    {0, 0},   {0, 1},   {1, 1},   {2, 2},   {2, 3},   {3, 3},   {4, 4},   {4, 4},   {5, 5},
    {5, 5},   {6, 6},   {7, 7},   {8, 8},   {8, 8},   {9, 9},   {9, 9},   {10, 10}, {11, 11},
    {12, 12}, {13, 13}, {14, 14}, {14, 14}, {15, 15}, {15, 15}, {16, 16}, {16, 16}, {17, 17},
    {17, 17}, {18, 18}, {18, 18}, {18, 18}, {18, 18}, {19, 19}, {19, 19}};

constexpr int kCoarseIidReach = 7, kFineIidReach = 15, kIccSteps = 8;

// The data of parametric stereo. A frame has up to four envelopes: slots at which the image has reached new
// values of the difference in intensity between the channels (IID) and of their coherence (ICC). What a frame
// does not tell stays as it was. Differences of phase are not used.
class StereoParameters {
  public:
    using Indexes = std::array<int8_t, kManyStereoBands>;
    struct Envelope {
        int lastSlot;
        Indexes iid, icc;  // by band of the frame
    };

    void read(CodecBitReader bits);  // data that cannot be used change nothing
    void endFrame() { count_ = 0; }

    bool hasManyBands() const { return hasManyBands_; }
    bool hasFineIid() const { return iid_.isUpper; }
    bool rotatesByComponents() const { return icc_.isUpper; }  // the standard's mixing procedure B

    // The last one always ends with the frame.
    int envelopeCount() const;
    Envelope envelope(int index) const;

  private:
    static constexpr int kMostEnvelopes = 4;

    struct Parameter {
        bool readMode(CodecBitReader& bits);
        Indexes inBandsOfFrame(const Indexes& coded, bool many) const;

        bool isCoded = false;
        bool isUpper = false;  // its mode is one of 3 to 5
        int bandCount = 10;
        std::array<Indexes, kMostEnvelopes> envelopes = {};
        Indexes last = {};
    };

    bool readFrame(CodecBitReader& bits);
    bool readBorders(CodecBitReader& bits);

    Parameter iid_, icc_;
    bool hasManyBands_ = false;
    int count_ = 0;
    std::array<int, kMostEnvelopes> lastSlots_ = {};
};

}  // namespace aac

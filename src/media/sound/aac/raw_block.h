#pragma once

#include <bitset>
#include <memory>
#include <span>
#include <vector>

#include "media/sound/aac/channel_stream.h"

// A frame is a raw data block: elements with one or two channels, and others between them, of which only the
// fill elements with SBR data matter.

namespace aac {

constexpr int kMostChannels = 64;

enum class ElementKind { kSingle, kPair, kCoupling, kLowFrequency, kData, kProgramConfig, kFill, kEnd };

struct SbrPayload {
    enum Type { kPlain = 13, kWithCrc = 14 };  // the first four bits
    static constexpr size_t kMostBytes = 127;

    size_t size = 0;  // 0: none
    uint8_t bytes[kMostBytes];
};

struct ChannelElement {
    enum class MidSide { kNone, kByBand, kAllBands };

    int channelCount() const { return kind == ElementKind::kPair ? 2 : 1; }
    bool isMidSide(int section) const { return midSide == MidSide::kAllBands || marked[section]; }

    ElementKind kind = ElementKind::kSingle;
    ChannelStream* streams[2] = {};
    MidSide midSide = MidSide::kNone;   // only in pairs with a common window
    std::bitset<kMostSections> marked;  // by band
    SbrPayload sbr;
};

// Holds the frame last read, in records that are used again.
class BlockReader {
  public:
    AacResult read(CodecBitReader& bits, const StreamFormat& format);

    std::span<ChannelElement> elements() { return elements_; }
    bool hasSbr() const;

  private:
    AacResult readElement(CodecBitReader& bits, const StreamFormat& format, ElementKind kind,
                          ElementKind before);
    AacResult readChannels(CodecBitReader& bits, const StreamFormat& format, ElementKind kind);

    std::vector<ChannelElement> elements_;
    std::vector<std::unique_ptr<ChannelStream>> streams_;
    int channelCount_ = 0;
};

// Answers how many channel elements it lists.
int skipProgramConfig(CodecBitReader& bits);

}  // namespace aac

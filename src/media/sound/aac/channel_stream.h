#pragma once

#include <array>
#include <cstdint>

#include "media/sound/aac/aac.h"
#include "media/sound/aac/tables.h"

// What one frame says of one channel: the standard's individual_channel_stream. A frame is one long window of
// 1024 spectral lines or eight short ones of 128, which share their side information in groups.

namespace aac {

constexpr int kFrameLength = 1024, kShortWindows = 8, kShortLength = kFrameLength / kShortWindows;
constexpr int kMostSections = 120;  // bands of all groups

struct StreamFormat {
    const RateTables& tables;
    bool isMain;  // the object type with prediction
};

enum class WindowSequence { kOnlyLong, kLongStart, kEightShort, kLongStop };
enum class WindowShape { kSine, kKaiserBessel };

// One band in one window.
struct BandPlace {
    int section;  // group * IcsInfo::bandCount + band
    int first, width;
};

struct IcsInfo {
    bool isShort() const { return sequence == WindowSequence::kEightShort; }

    // In the order in which the lines are coded.
    template <class Visit>
    void forEachBand(const Visit& visit) const {
        for (int group = 0, firstWindow = 0; group < groupCount; firstWindow += groupLengths[group++]) {
            for (int band = 0; band < bandCount; band++) {
                const int edge = layout->edges[band], width = layout->edges[band + 1] - edge;
                for (int window = firstWindow; window < firstWindow + groupLengths[group]; window++) {
                    visit(BandPlace{group * bandCount + band, window * kShortLength + edge, width});
                }
            }
        }
    }

    WindowSequence sequence = WindowSequence::kOnlyLong;
    WindowShape shape = WindowShape::kSine;
    const BandLayout* layout = nullptr;
    int bandCount = 0;  // that are coded
    int groupCount = 1;
    std::array<uint8_t, kShortWindows> groupLengths = {1};

    uint64_t predictedBands = 0;  // a bit for each
    int predictorResetGroup = 0;  // 1 to 30, or none
};

// Between the first two lie the codebooks of lines.
enum Codebook : uint8_t {
    kSilent = 0,
    kReserved = 12,
    kNoise = 13,
    kIntensityInverted = 14,
    kIntensity = 15
};

struct Section {
    bool hasLines() const { return codebook > kSilent && codebook < kReserved; }
    bool isIntensity() const { return codebook >= kIntensityInverted; }

    Codebook codebook;
    int16_t value;  // by the codebook: scale factor, noise energy or intensity position
};

struct TnsFilter {
    static constexpr int kHighestOrder = 20;

    int first, end;  // lines
    int order;
    bool downwards;
    float reflections[kHighestOrder];
};

struct ChannelStream {
    IcsInfo info;
    std::array<Section, kMostSections> sections;
    std::array<TnsFilter, kShortWindows> filters;
    int filterCount = 0;
    alignas(16) float lines[kFrameLength];  // dequantised; 0 where none are coded
};

// `forPair`: both channels of a pair will use it.
bool readIcsInfo(CodecBitReader& bits, const StreamFormat& format, bool forPair, IcsInfo& info);

// `common` is the window that a pair shares, or null. Only the second channel of a pair may have intensity
// bands.
AacResult readChannelStream(CodecBitReader& bits, const StreamFormat& format, const IcsInfo* common,
                            bool isSecondOfPair, ChannelStream& stream);

}  // namespace aac

#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// MPEG-4 AAC: the object types Main and LC, with spectral band replication (SBR) and parametric stereo. It
// takes raw data blocks, one for each frame, and gives interleaved floats on the scale of 16-bit samples, not
// clipped.
//
// A frame takes two calls: beginFrame() reads it and changes nothing that lasts, so a frame that fails there
// can simply be left out; decodeFrame() then makes its sound. Channels are known by their place in the frame
// alone. One thread at a time; decoders share nothing that changes.

namespace aac {
class BlockReader;
class CoreDecoder;
class SbrStage;
struct RateTables;
}  // namespace aac

enum class AacResult { kOk = 0, kIncomplete = 1, kUnsupported = -4, kMalformed = -5 };

enum class AacObjectType { kNone = 0, kMain = 1, kLowComplexity = 2, kSbr = 5 };

// All that the decoder must know of a stream. Its frames tell the rest.
struct AacFormatRecord {
    AacObjectType objectType = AacObjectType::kNone;  // of the core
    int32_t samplingFrequency = 0;                    // likewise; the nearest of the standard's is taken
    int32_t channelConfiguration = 0;
};

struct AacConfigRecord : AacFormatRecord {
    enum class Sbr { kUnknown = -1, kAbsent = 0, kPresent = 1 };

    Sbr sbr = Sbr::kUnknown;
    AacObjectType extensionObjectType = AacObjectType::kNone;
    int32_t extensionSamplingFrequency = 0;
};

// Of an AudioSpecificConfig, or of an ADTS header in its place. kUnsupported also if it is cut short.
AacResult aacDecoderParseConfig(std::span<const uint8_t> bytes, AacConfigRecord& config);
AacResult aacDecoderCheckFormat(const AacFormatRecord& format);

struct AacOptions {
    int32_t maxOutputChannels = 2;  // up to 64, of which 6 are made; into 1 or 2 the others are mixed
    bool sbrEnabled = true;
};

struct AacFrameInfo {
    int32_t samplingRate = 0, channels = 0, samplesPerChannel = 0;
    size_t written = 0;  // floats: none for the first frame, and no more than there is room for
};

class AacDecoder {
  public:
    static constexpr int kMostSamplesPerChannel = 2048;

    AacDecoder();
    ~AacDecoder();

    // Starts anew: the next frame only fills the filter bank.
    AacResult setOptions(const AacOptions& options);
    const AacOptions& options() const { return options_; }
    AacResult applyConfig(const AacFormatRecord& format);
    const AacFormatRecord& config() const { return format_; }

    AacResult beginFrame(std::span<const uint8_t> input);
    // Once, after a beginFrame() that has succeeded; else it makes nothing. Six channels come as left, right,
    // centre, low frequencies, left and right surround.
    AacFrameInfo decodeFrame(std::span<float> output);

  private:
    AacOptions options_;
    AacFormatRecord format_;
    std::unique_ptr<aac::BlockReader> block_;
    std::unique_ptr<aac::CoreDecoder> core_;
    std::unique_ptr<aac::SbrStage> sbr_;  // from the first frame with its data
    std::vector<const float*> channels_;
    const aac::RateTables* begunRate_ = nullptr;  // of the frame that waits for decodeFrame()
    bool isFirstFrame_ = true;
};

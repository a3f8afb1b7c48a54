#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "media/sound/aac/ps/parametric_stereo.h"
#include "media/sound/aac/raw_block.h"
#include "media/sound/aac/sbr/sbr_channel.h"

namespace aac {

// Spectral band replication for one element of a stream. Until a header comes, and from a frame without data
// to the next header, it only doubles the rate. Once a frame is damaged, the high band fades until one comes
// that does not build on the frames before it.
class SbrDecoder {
  public:
    explicit SbrDecoder(int32_t rate) : rate_(rate) {}

    // Adds to `output` the element's channels, or two for a single one with parametric stereo; they hold
    // until the next call. Nothing is added before the first data, nor for damaged ones before the first
    // valid header.
    void decode(const ChannelElement& element, std::span<const float* const> core,
                std::vector<const float*>& output);

  private:
    enum class Status { kWaiting, kDoubling, kReplicating };

    struct Output {
        QmfSynthesis synthesis;
        alignas(16) float samples[kSlots * kSubbands];
    };

    bool readPayload(const SbrPayload& payload, int channelCount);
    bool takeHeader(const SbrHeader& header, int channelCount);
    bool readFrame(CodecBitReader& bits, int channelCount, bool hasHeader);
    void replicate(int channelCount);

    const int32_t rate_;  // of the output
    Status status_ = Status::kWaiting;
    SbrHeader header_;
    std::optional<SbrBands> bands_;  // of the last valid header
    int headerChannels_ = 0;
    bool conceals_ = false;
    SbrFrameData frame_;
    LevelDecoder levelDecoder_;
    std::array<SbrLevels, 2> levels_ = {};
    std::array<SbrChannel, 2> channels_;
    std::unique_ptr<ParametricStereo> stereo_;
    bool isParametric_ = false;  // from a frame with such data to a header without
    std::array<Output, 2> outputs_;
};

}  // namespace aac

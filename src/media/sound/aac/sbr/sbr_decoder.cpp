/*
 * Turns an element's core samples and side data into output at twice the rate. The payload is
 * parsed first and moves the status, which chooses between no output, a doubled rate alone and a
 * replicated high band; then each channel runs through begin(), perhaps replicate(), and finish()
 * to its synthesis. Header, bands, level history and the last good frame carry over between calls,
 * so frames must come in stream order.
 */
#include "media/sound/aac/sbr/sbr_decoder.h"

#include <algorithm>

namespace aac {
namespace {

// It covers all the bits behind it.
bool readCrc(CodecBitReader& bits) {
    constexpr unsigned kBits = 10, kGenerator = 0x633;
    const uint32_t expected = bits.read(kBits);
    uint32_t remainder = 0;
    // Reads from a copy, so the caller's reader still stands right behind the checksum.
    for (CodecBitReader rest = bits; rest.bitsLeft() > 0;) {
        // Each bit enters at bit 10, just above the remainder, so no zeros need to follow the
        // data; the generator's own bit 10 then clears it again.
        remainder = remainder << 1 ^ rest.flag() << kBits;
        if (remainder >> kBits) remainder ^= kGenerator;
    }
    return bits.bitsLeft() >= 0 && remainder == expected;
}

}  // namespace

void SbrDecoder::decode(const ChannelElement& element, std::span<const float* const> core,
                        std::vector<const float*>& output) {
    const int channelCount = element.channelCount();
    if (element.sbr.size) {
        const bool hadHeader = bands_.has_value();
        if (!readPayload(element.sbr, channelCount)) {
            conceals_ = true;
            if (!hadHeader) return;
        }
    } else if (status_ == Status::kReplicating || element.kind == ElementKind::kLowFrequency) {
        // Only a new header leads back to replicating. A low-frequency element without data
        // doubles at once instead of waiting.
        status_ = Status::kDoubling;
    }
    if (status_ == Status::kWaiting) return;

    for (int i = 0; i < channelCount; i++) channels_[i].begin(core[i]);
    if (status_ == Status::kReplicating) replicate(channelCount);

    const auto synthesise = [&](int i, const QmfSlot* slots) {
        outputs_[i].synthesis.synthesise(slots, outputs_[i].samples);
        output.push_back(outputs_[i].samples);
    };
    QmfFrame& first = channels_[0].finish();
    const QmfSlot* second = nullptr;
    if (channelCount == 2) {
        second = channels_[1].finish();
    } else if (isParametric_) {
        second = stereo_->split(first);
    }
    // Not before this point, since split() may still change the first frame.
    synthesise(0, first);
    if (second) synthesise(1, second);
}

// False if it is damaged.
bool SbrDecoder::readPayload(const SbrPayload& payload, int channelCount) {
    CodecBitReader bits(std::span(payload.bytes, payload.size));
    if (bits.read(4) == SbrPayload::kWithCrc && !readCrc(bits)) return false;
    const bool hasHeader = bits.flag();
    if (hasHeader && !takeHeader(SbrHeader::read(bits), channelCount)) return false;
    // A header taken for one channel does not serve two.
    if (channelCount > headerChannels_ || status_ == Status::kWaiting) status_ = Status::kDoubling;
    return status_ != Status::kReplicating || readFrame(bits, channelCount, hasHeader);
}

bool SbrDecoder::takeHeader(const SbrHeader& header, int channelCount) {
    const bool restarts = status_ != Status::kReplicating || header.range != header_.range;
    if (restarts || header.limiterBands != header_.limiterBands) {
        std::optional<SbrBands> bands = SbrBands::derive(header, rate_);
        if (!bands) {
            if (bands_) status_ = Status::kDoubling;
            return false;
        }
        bands_ = std::move(bands);
    }
    if (restarts) {
        // Levels coded as differences would otherwise build on those of other bands.
        levelDecoder_ = {};
        for (SbrChannel& channel : channels_) channel.restart();
    }
    header_ = header;
    headerChannels_ = channelCount;
    status_ = Status::kReplicating;
    return true;
}

bool SbrDecoder::readFrame(CodecBitReader& bits, int channelCount, bool hasHeader) {
    SbrFrameData frame;
    std::optional<CodecBitReader> stereoData;
    if (!readSbrFrame(bits, header_, *bands_, channelCount, frame, stereoData)) return false;
    if (std::ranges::none_of(frame.channels, [](const auto& data) { return data.envelopes[0].inTime; }))
        conceals_ = false;
    // While concealing, frame_ stays the last good one, which conceal() alters further with each
    // frame.
    if (!conceals_) frame_ = frame;
    if (stereoData) {
        if (!stereo_) stereo_ = std::make_unique<ParametricStereo>();
        stereo_->read(*stereoData);
    }
    // A frame with neither keeps the earlier choice.
    if (stereoData || hasHeader) isParametric_ = stereoData.has_value();
    return true;
}

void SbrDecoder::replicate(int channelCount) {
    if (conceals_) frame_.conceal();
    levelDecoder_.decode(frame_, *bands_, channelCount, levels_);
    for (int i = 0; i < channelCount; i++)
        channels_[i].replicate(header_, *bands_, frame_.channels[i], levels_[i]);
}

}  // namespace aac

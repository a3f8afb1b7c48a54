/*
 * Picks the decoder for a sound format and works out how many sample frames its data stand for.
 * Uncompressed sound is merely copied, by the decoder defined here. A sample count of 0 sets that
 * decoder no limit but the data.
 */
#include "media/sound/decoder.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "media/sound/aac/aac_audio_decoder.h"
#include "media/sound/adpcm.h"
#include "media/sound/mp3/mp3_audio_decoder.h"
#include "media/sound/nellymoser.h"
#include "media/sound/speex.h"

namespace {

class PcmAudioDecoder final : public AudioDecoder {
  public:
    void begin(const SoundBufferInfo& source, bool) override {
        frameBytes_ = size_t(source.format.frameBytes());
        // Kept as a view, so the bytes must outlive the decoding.
        rest_ = source.data;
        if (source.sampleCount > 0) {
            rest_ = rest_.first(std::min(rest_.size(), source.sampleCount * frameBytes_));
        }
    }

    int32_t decode(void* output, int32_t frames) override {
        // Whole frames only: 10 bytes at 4 a frame give 2, and the odd 2 bytes are not returned.
        // Without an output the frames are just passed over.
        const size_t count = std::min(size_t(frames), rest_.size() / frameBytes_);
        if (output && count) std::memcpy(output, rest_.data(), count * frameBytes_);
        rest_ = rest_.subspan(count * frameBytes_);
        return int32_t(count);
    }

  private:
    std::span<const uint8_t> rest_;
    size_t frameBytes_ = 1;
};

int32_t packetFrames(SoundFormat format, int32_t byteCount, int speexFrames) {
    // Without bytes the count is a fixed one, halved for each step of the rate shift.
    if (format.isRaw()) return byteCount > 0 ? byteCount / format.frameBytes() : 1024 >> format.rateShift();
    if (format.isNellymoser() && byteCount > 0) {
        // Divides first, so that a partial block counts for nothing.
        return byteCount / kNellymoserBlockBytes * kNellymoserBlockSamples;
    }
    switch (format.codec()) {
        case SoundFormat::kAdpcm:
        case SoundFormat::kNellymoser:
            return 2048 >> format.rateShift();
        case SoundFormat::kMp3:
        case SoundFormat::kAac:
            return 0;
        case SoundFormat::kNellymoser16k:
            return 768;
        case SoundFormat::kNellymoser8k:
            return 256;
        case SoundFormat::kSpeex:
            return speexFrames * kSpeexFrameSamples;
        default:
            return 1024;
    }
}

}  // namespace

SoundBufferInfo SoundBufferInfo::packet(SoundFormat format, int32_t byteCount, int speexFrames) {
    SoundBufferInfo info;
    info.format = format;
    info.sampleCount = packetFrames(format, byteCount, speexFrames);
    return info;
}

void SoundBufferInfo::computeSampleCount() {
    const double size = double(data.size());
    double held = sampleCount;
    if (format.isRaw()) {
        held = std::floor(size / format.frameBytes());
    } else if (format.isNellymoser()) {
        held = size * kNellymoserBlockSamples / kNellymoserBlockBytes;
    } else if (format.codec() == SoundFormat::kAdpcm) {
        // The top two bits give the size of a code. Headers are counted as if they were codes, so
        // this is an upper estimate: 100 bytes of mono 4-bit codes give 200, while the decoder
        // gets 195 frames from them.
        held = data.empty() ? 0 : size * 8 / ((data[0] >> 6) + 2) / format.channels();
    } else if (format.codec() == SoundFormat::kMp3) {
        held = countMp3Samples(data, format.rate());
    }
    // The count is only ever lowered. A format without a case above keeps its own.
    if (sampleCount > held) sampleCount = int32_t(std::lround(held));
}

std::unique_ptr<AudioDecoder> createAudioDecoder(SoundFormat format) {
    if (format.isRaw()) return std::make_unique<PcmAudioDecoder>();
    if (format.isNellymoser()) return createNellymoserDecoder();
    if (format.codec() == SoundFormat::kAdpcm) return std::make_unique<AdpcmAudioDecoder>();
    if (format.codec() == SoundFormat::kMp3) return std::make_unique<Mp3AudioDecoder>();
    if (format.codec() == SoundFormat::kAac) return std::make_unique<AacAudioDecoder>();
    if (format.codec() == SoundFormat::kSpeex) return std::make_unique<SpeexAudioDecoder>();
    // Callers must expect null for a codec without a decoder.
    return nullptr;
}

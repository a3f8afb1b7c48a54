/*
 * Queues decoded sound and hands it out at one fixed rate. begin() decodes a packet straight into
 * waiting_; decode() first works off pendingSkip_ and then fills the caller's buffer. Both go
 * through deliver(), which copies sound that already has the right rate and sends the rest through
 * resampler_.
 */
#include "media/sound/aac/aac_audio_decoder.h"

#include <algorithm>

#include "media/sound/lanes.h"

namespace {

enum PacketKind : uint8_t { kConfiguration = 0, kRawFrame = 1 };

constexpr int kChannels = 2;
constexpr size_t kMostWaitingFrames = 16;
constexpr int32_t kPieceFrames = 1024;

// The count of floats is a multiple of 8.
std::vector<int16_t> toStereo(std::span<const float> decoded, bool isMono) {
    std::vector<int16_t> samples(decoded.size() * (isMono ? 2 : 1));
    const auto rounded = [&](size_t at) {  // what no 32 bits hold would come out negative
        // Only the upper side needs a limit: whatever is too low becomes INT32_MIN at worst, which
        // the packing below saturates to -32768.
        return _mm_cvtps_epi32(_mm_min_ps(load4(&decoded[at]), _mm_set1_ps(INT16_MAX)));
    };
    auto* to = reinterpret_cast<__m128i*>(samples.data());
    for (size_t i = 0; i < decoded.size(); i += 8) {
        const __m128i eight = _mm_packs_epi32(rounded(i), rounded(i + 4));
        _mm_storeu_si128(to++, isMono ? _mm_unpacklo_epi16(eight, eight) : eight);
        if (isMono) _mm_storeu_si128(to++, _mm_unpackhi_epi16(eight, eight));
    }
    return samples;
}

}  // namespace

void AacAudioDecoder::begin(const SoundBufferInfo& source, bool restart) {
    if (restart) {
        waiting_.clear();
        resampler_.clear();
    }
    if (source.data.empty()) return;
    if (source.data[0] == kConfiguration) configure(source.data.subspan(1), source.seekSamples);
    if (source.data[0] == kRawFrame && configured_) addFrame(source.data.subspan(1));
}

void AacAudioDecoder::configure(std::span<const uint8_t> bytes, int32_t seekSamples) {
    AacConfigRecord config;
    // After a refused configuration, frames are ignored until a good one comes.
    configured_ = aacDecoderParseConfig(bytes, config) == AacResult::kOk &&
                  engine_.applyConfig(config) == AacResult::kOk;
    // Replaces whatever was left of an earlier skip.
    if (configured_) pendingSkip_ = std::max(seekSamples, 0);
}

void AacAudioDecoder::addFrame(std::span<const uint8_t> bytes) {
    if (engine_.beginFrame(bytes) != AacResult::kOk) return;
    float decoded[kChannels * AacDecoder::kMostSamplesPerChannel];
    const AacFrameInfo frame = engine_.decodeFrame(decoded);
    if (!frame.written) return;
    // If nobody fetches the sound, the oldest is given up, so no more than 16 decoded frames wait.
    if (waiting_.size() == kMostWaitingFrames) waiting_.pop_front();
    waiting_.push_back({frame.samplingRate, toStereo({decoded, frame.written}, frame.channels == 1)});
}

int32_t AacAudioDecoder::framesWaiting() const {
    int64_t frames = 0;
    // 1024 stereo frames count as 2048 if they are at 22050 Hz, and as 940 at 48000 Hz. What the
    // resampler still holds is not counted.
    for (const Sound& sound : waiting_)
        frames += int64_t(sound.samples.size() - sound.taken) / kChannels * kRate / sound.rate;
    return int32_t(frames);
}

int32_t AacAudioDecoder::decode(void* output, int32_t frames) {
    if (!output) {
        // Without a buffer the sound is only owed: the call returns at once, and a later one with
        // a buffer drops that much before it delivers.
        pendingSkip_ += frames;
        return frames;
    }
    if (!configured_) return 0;
    while (pendingSkip_ > 0) {
        int16_t unheard[kChannels * kPieceFrames];
        const int32_t skipped = deliver(unheard, int32_t(std::min<int64_t>(pendingSkip_, kPieceFrames)));
        // The rest of the skip stays for the next call. With enough sound waiting, 2500 frames go
        // as 1024, 1024 and 452.
        if (!skipped) return 0;
        pendingSkip_ -= skipped;
    }
    return deliver(static_cast<int16_t*>(output), frames);
}

int32_t AacAudioDecoder::deliver(int16_t* output, int32_t frames) {
    for (int32_t done = 0;;) {
        // What the resampler holds came before anything in waiting_, so it must go out first.
        done += resampler_.pull(output + done * kChannels, frames - done, kChannels);
        if (done == frames || waiting_.empty()) return done;
        Sound& sound = waiting_.front();
        const int16_t* const next = sound.samples.data() + sound.taken;
        int32_t count = std::min(int32_t(sound.samples.size() - sound.taken) / kChannels, kPieceFrames);
        if (sound.rate == kRate) {
            count = std::min(count, frames - done);
            std::copy_n(next, count * kChannels, output + done * kChannels);
            done += count;
        } else {
            resampler_.setRates(kRate, sound.rate);
            resampler_.push(next, count, kChannels);
        }
        sound.taken += size_t(count * kChannels);
        // This must come last, as it destroys the samples that `sound` and `next` refer to.
        if (sound.taken == sound.samples.size()) waiting_.pop_front();
    }
}

/*
 * Turns each playing channel into one buffer of 44100 Hz 16-bit stereo and adds the buffers up.
 * One of three producers writes a channel's frames in the sound's own format at the front of the
 * buffer; they are then converted in place, shaped by envelopes and given their volume. What must
 * last from one buffer to the next, such as the position or the rest of a block, stays in the
 * channel. prepareChannel has to succeed first, since it makes the decoder.
 */
#include "media/sound/mixer/mix_pass.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "media/sound/mixer/channel.h"
#include "media/sound/mixer/voice_rate.h"

namespace {

// The frames of one channel for one buffer, in the sound's own format, as they are filled in.
class Frames {
  public:
    // A sound at a lower rate needs fewer frames: with a rate shift of 2 it is 1024 >> 2 = 256,
    // which raiseRate doubles twice.
    Frames(MixBuffer& buffer, SoundFormat format)
        : at_(reinterpret_cast<uint8_t*>(buffer.data())),
          format_(format),
          missing_(kFramesPerBuffer >> format.rateShift()) {}

    int32_t missing() const { return missing_; }
    int32_t decode(auto& decoder, int32_t count) { return advance(decoder.decode(at_, count)); }
    int32_t silence(int32_t count) {
        // Samples of 8 bits are unsigned, so their silence is 128 and not 0.
        std::memset(at_, format_.sampleBytes() == 1 ? 128 : 0, size_t(count) * format_.frameBytes());
        return advance(count);
    }

  private:
    int32_t advance(int32_t count) {
        at_ += count * format_.frameBytes();
        missing_ -= count;
        return count;
    }

    uint8_t* at_;
    SoundFormat format_;
    int32_t missing_;
};

// --- Event sounds

void rewind(SoundChannel& channel) {
    channel.position = channel.start;
    channel.decoder->begin(channel.sound, true);
    // With null as the output these frames are dropped, so the next decode gives the one at the
    // start.
    channel.decoder->decode(nullptr, channel.start);
}

void produceEvent(SoundChannel& channel, Frames& frames) {
    while (frames.missing()) {
        if (channel.position == channel.end) {
            // With loopsLeft at 3, the first two ends read 3 and 2 and rewind, the third reads 1
            // and stops; 0 and 1 both play once. A sound that ends exactly with the buffer gets
            // here only in the next one.
            channel.stopped = channel.completed = channel.loopsLeft-- <= 1;
            if (channel.stopped) break;
            rewind(channel);
        }
        const int32_t count = std::min(frames.missing(), channel.end - channel.position);
        const int32_t decoded = frames.decode(*channel.decoder, count);
        // Data that gives nothing would give nothing in the next round either.
        channel.stopped = channel.completed = !decoded && channel.position == channel.start;
        if (channel.stopped) break;
        // Silence makes up for what the decoder lacks, so the position still moves by the full
        // count and each loop has the same length.
        frames.silence(count - decoded);
        channel.position += count;
    }
    reportPosition(channel);
}

// --- Streams

// False: there is none now.
bool takeBlock(SoundChannel& channel) {
    StreamFeed::Block block;
    const StreamFeed::Result result = channel.streamFeed->next(&block);
    // Only an ended feed stops the channel; when data is merely late, the channel is starved and
    // asks again for the next buffer.
    channel.stopped = channel.completed = result == StreamFeed::kEnded;
    channel.starved = result != StreamFeed::kBlock;
    if (!channel.starved) {
        ++channel.blocksBefore;
        channel.samplesBefore = channel.playedSamples + channel.mixedInBuffer;
    }
    channel.blockSamplesLeft = block.frames;
    channel.silentBlock = block.silent;
    if (!block.data.empty()) {
        channel.sound.data = block.data;
        channel.decoder->begin(channel.sound, false);
        channel.sound.seekSamples = 0;  // they belong to the first block
    }
    return !channel.starved;
}

// What stays missing is silence that does not count as played: the timeline waits for the sound.
void produceStream(SoundChannel& channel, Frames& frames) {
    constexpr int kMostFruitlessBlocks = 32;  // in a row: damaged data must not hold up all other sound
    for (int fruitless = 0; frames.missing() && fruitless < kMostFruitlessBlocks;) {
        // Once a block is used up the count is 0, nothing is got, and takeBlock fetches the next.
        // A decoder that gives nothing before that leads there too, and the rest of its block is
        // dropped.
        const int32_t count = std::min(frames.missing(), channel.blockSamplesLeft);
        const int32_t got =
            channel.silentBlock ? frames.silence(count) : frames.decode(*channel.decoder, count);
        channel.blockSamplesLeft -= got;
        channel.mixedInBuffer += got;
        fruitless = got ? 0 : fruitless + 1;
        if (!got && !takeBlock(channel)) break;
    }
}

// --- Sounds with a source

void produceFromSource(SoundChannel& channel, Frames& frames) {
    const int32_t got = frames.decode(*channel.source, frames.missing());
    channel.mixedInBuffer += got;
    if (channel.reportedPosition)
        *channel.reportedPosition += int64_t(got) << channel.sound.format.rateShift();
    channel.starved = frames.missing() > 0;
    channel.stopped = channel.completed = channel.source->hasEnded;
}

void measurePeaks(SoundChannel& channel, const MixBuffer& buffer) {
    for (size_t side = 0; side < 2; ++side) {
        int16_t low = INT16_MAX, high = INT16_MIN;
        for (size_t i = side; i < buffer.size(); i += 2) {
            low = std::min(low, buffer[i]);
            high = std::max(high, buffer[i]);
        }
        // The distance between the extremes, not the loudest sample: from -1000 to 3000 it is
        // 4000, and a constant level gives 0.
        channel.peaks[side] = high - low;
    }
}

// --- To the output's format

int16_t mean(int16_t a, int16_t b) {
    return int16_t((a + b) / 2);
}

uint8_t mean(uint8_t a, uint8_t b) {
    return uint8_t((a + b) >> 1);
}

// Each doubling puts the mean of its neighbours before every frame.
template <class Sample, int kChannels>
void raiseRate(SoundChannel& channel, Sample* samples) {
    int count = kFramesPerBuffer >> channel.sound.format.rateShift();
    Sample before[kChannels];
    for (int c = 0; c < kChannels; ++c) {
        // The first buffer has no frame before it, so it takes its own first one, and the first
        // mean equals that.
        before[c] = channel.envelopePosition44 ? Sample(channel.historyFrame[c]) : samples[c];
        channel.historyFrame[c] = samples[(count - 1) * kChannels + c];
    }
    // Mono 10, 20 after a 0 becomes 5, 10, 15, 20. The last frame stays last in each round, so the
    // same `before` serves them all.
    for (; count < kFramesPerBuffer; count *= 2) {
        Sample input[kChannels * (1 + kFramesPerBuffer / 2)];
        std::copy_n(samples, count * kChannels, std::copy_n(before, kChannels, input));
        for (int frame = 0; frame < count; ++frame) {
            for (int c = 0; c < kChannels; ++c) {
                const Sample sample = input[(frame + 1) * kChannels + c];
                samples[2 * frame * kChannels + c] = mean(input[frame * kChannels + c], sample);
                samples[(2 * frame + 1) * kChannels + c] = sample;
            }
        }
    }
}

template <class Sample, int kChannels>
void convert(SoundChannel& channel, MixBuffer& buffer) {
    auto* const samples = reinterpret_cast<Sample*>(buffer.data());
    raiseRate<Sample, kChannels>(channel, samples);
    if constexpr (sizeof(Sample) * kChannels < 4) {
        Sample input[kChannels * kFramesPerBuffer];
        std::copy_n(samples, std::size(input), input);
        for (int frame = 0; frame < kFramesPerBuffer; ++frame) {
            for (int c = 0; c < 2; ++c) {
                // For mono, c % 1 is 0, so both sides get the one channel. The 8-bit samples 0,
                // 128 and 255 become -32768, 0 and 32512.
                const Sample sample = input[frame * kChannels + c % kChannels];
                buffer[2 * frame + c] = int16_t(sizeof(Sample) == 1 ? (sample - 128) * 256 : sample);
            }
        }
    }
}

// By the bytes of a sample and the channels, each less 1.
constexpr void (*kConversions[2][2])(SoundChannel&, MixBuffer&) = {
    {convert<uint8_t, 1>, convert<uint8_t, 2>}, {convert<int16_t, 1>, convert<int16_t, 2>}};

}  // namespace

void produceFrames(SoundChannel& channel, MixBuffer& buffer) {
    // A stream may begin anywhere in its sound, which would click.
    static constexpr SoundInformation::EnvelopePoint kFadeIn[] = {{0, 0, 0},
                                                                  {kFramesPerBuffer, 32768, 32768}};
    const SoundFormat format = channel.sound.format;
    Frames frames(buffer, format);
    (channel.source ? produceFromSource : channel.streamFeed ? produceStream : produceEvent)(channel, frames);
    // The buffer still holds whatever was in it, such as another channel's samples, so what the
    // producer left must be overwritten before the conversion.
    frames.silence(frames.missing());
    kConversions[format.sampleBytes() - 1][format.channels() - 1](channel, buffer);
    if (channel.streamFeed && !channel.envelopePosition44) applySoundEnvelope(buffer, 0, kFadeIn);
    applySoundEnvelope(buffer, channel.envelopePosition44,
                       {channel.how.points, size_t(channel.how.pointCount)});
    // Only now, because raiseRate and the fade take 0 as the sign of the first buffer.
    channel.envelopePosition44 += kFramesPerBuffer;
    applySoundTransform(buffer, 2, channel.transform);
    if (channel.source) measurePeaks(channel, buffer);
}

static bool plays(SoundChannel& channel) {
    // A withdrawn definition ends the channel for good, while a suspended channel keeps its place.
    if (channel.definition && channel.definition->withdrawn) channel.stopped = true;
    return !channel.stopped && !channel.suspended;
}

void skipBuffers(SoundChannel& channel, int64_t count) {
    for (MixBuffer unheard; count > 0 && plays(channel); --count) {
        produceFrames(channel, unheard);
        channel.playedSamples += std::exchange(channel.mixedInBuffer, 0);
    }
}

void reportPosition(const SoundChannel& channel) {
    if (channel.reportedPosition)
        *channel.reportedPosition = int64_t(channel.position) << channel.sound.format.rateShift();
}

bool prepareChannel(SoundChannel& channel) {
    if (channel.source) return true;
    channel.decoder = createMixedDecoder(channel.sound.format);
    if (!channel.decoder || channel.streamFeed) return channel.decoder != nullptr;
    const int shift = channel.sound.format.rateShift();
    // The in and out points count 44100 Hz frames: with a shift of 1, an in point of 44100 is
    // frame 22050 of the sound. A start at or after the end leaves nothing to play.
    const int64_t start = channel.how.inPoint44 >> shift;
    int64_t end = channel.sound.sampleCount;
    if (channel.how.hasOutPoint) end = std::min<int64_t>(end, channel.how.outPoint44 >> shift);
    if (start >= end) return false;
    channel.start = int32_t(start);
    channel.end = int32_t(end);
    rewind(channel);
    return true;
}

void mixChannels(std::span<const std::shared_ptr<SoundChannel>> channels, MixBuffer& out) {
    int32_t sums[2 * kFramesPerBuffer] = {};
    for (const auto& channel : channels) {
        // Noted before the frames are made, since a channel that ends in this buffer is still
        // heard in it.
        channel->isInLastBuffer = plays(*channel);
        if (!channel->isInLastBuffer) continue;
        produceFrames(*channel, out);
        for (size_t i = 0; i < out.size(); ++i) sums[i] += out[i];
    }
    // 30000 and 10000 add up to 40000, which is cut to 32767, where a 16-bit sum would wrap.
    for (size_t i = 0; i < out.size(); ++i) out[i] = int16_t(std::clamp(sums[i], -32768, 32767));
}

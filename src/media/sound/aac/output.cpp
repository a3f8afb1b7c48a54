/*
 * Arranges decoded channels as interleaved output. writeOutput finds a source for each output,
 * either a mix made in a local buffer or the decoded channel itself without a copy, and interleave
 * then weaves the sources together as far as the room goes. Nothing is kept between calls.
 */
#include "media/sound/aac/output.h"

#include <algorithm>

#include "media/sound/aac/aac.h"
#include "media/sound/lanes.h"

namespace aac {
namespace {

constexpr int kCentre = 0, kFirstSurround = 3;

// For each count of outputs, which channel each of them is.
constexpr int kChannelOfOutput[kMostOutputChannels + 1][kMostOutputChannels] = {
    {}, {0}, {0, 1}, {1, 2, 0}, {1, 2, 0, 3}, {1, 2, 0, 3, 4}, {1, 2, 0, 5, 3, 4}};

// The share of a channel in an output before scaling. With one output both sides of a pair count;
// with two, odd channels go left and even ones right. In an even count the last channel stands
// alone: number 3 of four is a surround, number 5 of six the low frequencies.
float weightInMix(int channel, int channelCount, int output, int outputs) {
    constexpr float kCentreWeight = 0.7071f, kSurroundWeight = 0.5f, kLowFrequencyWeight = 0.3535534f;
    if (channelCount == 2) return 1;
    if (channel == kCentre) return kCentreWeight;
    if (channel == channelCount - 1 && channelCount % 2 == 0) {  // it has no partner
        return channel == kFirstSurround ? kSurroundWeight : kLowFrequencyWeight;
    }
    if (outputs == 2 && (channel - 1) % 2 != output) return 0;
    return channel < kFirstSurround ? 1 : kSurroundWeight;
}

void mix(std::span<const float* const> channels, int samples, int output, int outputs, float* mixed) {
    const int count = int(channels.size());
    float total = 0;
    for (int channel = 0; channel < count; channel++) total += weightInMix(channel, count, output, outputs);
    std::fill_n(mixed, samples, 0.0f);
    for (int channel = 0; channel < count; channel++) {
        // Dividing by the total makes the weights add up to 1, so a mix can't get louder than its
        // loudest input could. Of six channels the left output's total is 0.7071 + 1 + 0.5 +
        // 0.3536 = 2.5607, which leaves the left channel 0.39.
        const float weight = weightInMix(channel, count, output, outputs) / total;
        for (int i = 0; i < samples; i += 4)
            store4(mixed + i, load4(mixed + i) + load4(channels[channel] + i) * weight);
    }
}

void interleave(const float* const* channels, size_t count, std::span<float> output) {
    size_t done = 0;
    for (; count == 2 && done + 8 <= output.size(); done += 8) {
        const Float4 left = load4(channels[0] + done / 2), right = load4(channels[1] + done / 2);
        store4(&output[done], _mm_unpacklo_ps(left, right));
        store4(&output[done + 4], _mm_unpackhi_ps(left, right));
    }
    for (size_t channel = 0; channel < count; channel++) {
        // Carries on behind the stereo vectors, or from the start for other counts, where `done`
        // is still 0. The room may end in the middle of a sample; the later channels then get one
        // value less.
        const float* from = channels[channel] + done / count;
        for (size_t i = done + channel; i < output.size(); i += count) output[i] = *from++;
    }
}

}  // namespace

size_t writeOutput(std::span<const float* const> channels, int samples, int outputs,
                   std::span<float> output) {
    if (!outputs) return 0;
    float mixes[2][AacDecoder::kMostSamplesPerChannel];
    const float* sources[kMostOutputChannels];
    for (int i = 0; i < outputs; i++) {
        if (outputs <= 2 && outputs < std::ssize(channels)) {
            mix(channels, samples, i, outputs, mixes[i]);
            sources[i] = mixes[i];
        } else {
            sources[i] = channels[kChannelOfOutput[outputs][i]];
        }
    }
    output = output.first(std::min(output.size(), size_t(samples * outputs)));
    interleave(sources, size_t(outputs), output);
    return output.size();
}

}  // namespace aac

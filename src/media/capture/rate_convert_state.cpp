/*
 * Decodes a voice message, stretches the samples by 11025/8000, which equals 22050/16000, and
 * writes them back as 16-bit sound under a new format byte. Each codec's decoder is made on first
 * use and kept for later messages.
 */
#include "media/capture/rate_convert_state.h"

#include <algorithm>

#include "media/sound/nellymoser.h"
#include "media/sound/speex.h"

// By straight lines between the samples; the first two and the last stay.
static std::vector<int16_t> stretch(const std::vector<int16_t>& input, size_t count) {
    std::vector<int16_t> output(count);
    for (size_t i = 0; i < count; ++i) {
        // When 320 samples become 441, output 100 lies at input 72.56, a little over halfway from
        // sample 72 to 73.
        const double x = i < 2 ? double(i) : double(i) * double(input.size()) / double(count);
        const size_t k = size_t(x), next = std::min(k + 1, input.size() - 1);
        output[i] = int16_t(input[k] + int((input[next] - input[k]) * (x - double(k))));
    }
    if (count) output.back() = input.back();
    return output;
}

void RateConvertState::convert(MediaMessage& message) {
    constexpr uint8_t kRaw11k = 0x06, kRaw22k = 0x0A;
    constexpr int kMostSpeexSamples = 8 * kSpeexFrameSamples, kStretchedBlock = 352;
    const SoundFormat format{message.payload[0]};
    if (format.rate() != 8000 && format.rate() != 16000) return;
    const bool isSpeex = format.codec() == SoundFormat::kSpeex;
    std::unique_ptr<AudioDecoder>& decoder = isSpeex ? speex_ : nellymoser_;
    if (!decoder) decoder = createAudioDecoder(format);
    if (!decoder) return;

    SoundBufferInfo packet = SoundBufferInfo::packet(format, int32_t(message.payload.size() - 1));
    packet.data = std::span(message.payload).subspan(1);
    // Room for the longest Speex packet, 8 frames; the count that decode() returns then cuts it to
    // size.
    std::vector<int16_t> samples(isSpeex ? kMostSpeexSamples : packet.sampleCount);
    decoder->begin(packet, false);
    samples.resize(size_t(decoder->decode(samples.data(), int32_t(samples.size()))));
    samples = stretch(samples, isSpeex ? samples.size() * 22050 / 16000
                                       : samples.size() / kNellymoserBlockSamples * kStretchedBlock);

    const std::span bytes(reinterpret_cast<const uint8_t*>(samples.data()), samples.size() * 2);
    // The packet was a view of this payload, so it can be overwritten only after decoding.
    message.payload.assign(1, format.rate() == 8000 ? kRaw11k : kRaw22k);
    message.payload.insert(message.payload.end(), bytes.begin(), bytes.end());
}

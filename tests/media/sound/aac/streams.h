/*
 * Gives the AAC tests their streams, a decoder that remembers what it played, and a measure of
 * loudness. A stream comes from storage or from ffmpeg, is cut into frames by the test, and goes
 * through Listener::hear() one frame at a time. The samples it collects are interleaved, which is
 * why bandLevel() asks for the number of channels.
 */
#pragma once

#include "media/sound/aac/aac.h"
#include "tests/media/sound/aac/adts.h"
#include "tests/media/sound/sounds.h"

using Floats = std::vector<float>;

// The files in streams/ are made-up tones and drums from the Fraunhofer encoder, since ffmpeg's own has no
// SBR.
inline Bytes storedStream(const std::string& name) {
    // A file that cannot be opened gives an empty stream, not an error.
    std::ifstream file(AAC_TESTS "/streams/" + name + ".aac", std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

inline Bytes encodeAac(const Samples& samples, int rate, int channels, const std::string& options) {
    return filterThrough("ffmpeg -v error -f s16le -ar " + std::to_string(rate) + " -ac " +
                             std::to_string(channels) + " -i - -c:a aac " + options + " -f adts -",
                         std::as_bytes(std::span(samples)));
}

// Decodes frame by frame and keeps the sound.
struct Listener {
    // The configuration must be applied before the first frame. Tests pass either bare
    // configuration bytes or a whole stream here.
    explicit Listener(std::span<const uint8_t> configuration, const AacOptions& options = {6, true}) {
        AacConfigRecord config;
        aacDecoderParseConfig(configuration, config);
        decoder.applyConfig(config);
        decoder.setOptions(options);
    }

    // The frame is decoded even when beginFrame() reports a failure, so tests can hear what takes
    // its place. The buffer has room for six channels and is then cut to what was written.
    AacResult hear(std::span<const uint8_t> frame) {
        const AacResult result = decoder.beginFrame(frame);
        last.resize(6 * AacDecoder::kMostSamplesPerChannel);
        info = decoder.decodeFrame(last);
        last.resize(info.written);
        all.insert(all.end(), last.begin(), last.end());
        return result;
    }

    AacDecoder decoder;
    AacFrameInfo info;
    Floats last, all;
};

// In decibels, of one channel between two frequencies that are given as shares of the rate.
inline double bandLevel(std::span<const float> samples, int channels, double from, double to) {
    constexpr int kLength = 256;
    // Silence, or fewer than 256 samples, gives -90 dB instead of the logarithm of 0. The sum is
    // not divided by the length, so only sounds of equal length can be compared.
    double energy = 1e-9;
    for (int bin = int(std::ceil(from * kLength)); bin < to * kLength; bin++) {
        double cosines[kLength], sines[kLength];
        for (int t = 0; t < kLength; t++) {
            const double window = std::pow(std::sin(M_PI * t / kLength), 4);
            cosines[t] = window * std::cos(2 * M_PI * bin * t / kLength);
            sines[t] = window * std::sin(2 * M_PI * bin * t / kLength);
        }
        // Blocks overlap by half, and an incomplete one at the end is left out.
        for (size_t start = 0; (start + kLength) * channels <= samples.size(); start += kLength / 2) {
            double re = 0, im = 0;
            for (size_t t = 0; t < kLength; t++) {
                re += samples[(start + t) * channels] * cosines[t];
                im += samples[(start + t) * channels] * sines[t];
            }
            energy += re * re + im * im;
        }
    }
    return 10 * std::log10(energy);
}

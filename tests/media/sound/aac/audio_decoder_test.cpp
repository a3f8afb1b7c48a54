/*
 * Drives the audio decoder with packets, as a stream would. Packets cuts an ADTS stream into raw
 * frames, sends its header as the configuration and then sends the frames, and collects what the
 * decoder gives. The tests compare that sound with a computed tone or with a second decoder that
 * took another path through the same stream. A configuration has to be sent before frames can
 * sound.
 */
#include <gtest/gtest.h>

#include "media/sound/decoder.h"
#include "tests/media/sound/aac/streams.h"

// AAC as the player hears it: packets in, 44100 Hz stereo out.

namespace {

constexpr SoundFormat kAac = {0xA0};  // whatever its other bits say
static_assert(kAac.rate() == 44100 && kAac.frameBytes() == 4 && kAac.rateShift() == 0);

struct Packets {
    // The frames are views into `stream`, so `stream` must be declared, and thereby filled, before
    // `frames`.
    explicit Packets(Bytes adts) : stream(std::move(adts)), frames(adtsFrames(stream)) {}

    void send(uint8_t kind, std::span<const uint8_t> data, int32_t seekSamples = 0) {
        Bytes packet = {kind};
        std::ranges::copy(data, std::back_inserter(packet));
        decoder->begin({.format = kAac, .data = packet, .seekSamples = seekSamples}, false);
    }
    // The seven bytes are the first ADTS header, which is accepted in place of a configuration
    // record.
    void configure(int32_t seekSamples = 0) { send(0, std::span(stream).first(7), seekSamples); }
    Samples drain() {
        Samples all;
        // 700 is less than a frame's sound, so that a frame has to be handed out over several
        // calls.
        int16_t piece[2 * 700];
        while (const int count = decoder->decode(piece, 700)) all.insert(all.end(), piece, piece + 2 * count);
        return all;
    }
    Samples play(size_t first = 0, size_t end = SIZE_MAX) {
        Samples all;
        for (size_t i = first; i < std::min(end, frames.size()); i++) {
            send(1, frames[i]);
            const int32_t announced = decoder->framesWaiting();
            const Samples sound = drain();
            // Waiting frames are announced before the sound is made, and up to 6 more may come
            // out.
            EXPECT_LE(int32_t(sound.size() / 2), announced + 6);
            all.insert(all.end(), sound.begin(), sound.end());
        }
        return all;
    }

    Bytes stream;
    std::vector<std::span<const uint8_t>> frames;
    std::unique_ptr<AudioDecoder> decoder = createAudioDecoder(kAac);
};

TEST(AacAudioDecoder, AnyRateComesOutAs44100Stereo) {
    for (const int rate : {8000, 22050, 44100, 48000, 96000}) {
        // Half a second of 500 Hz in mono, at nearly full scale.
        Packets packets(encodeAac(tone(rate / 2, 500.0 / rate, 32767), rate, 1, ""));
        packets.configure();
        const Samples sound = packets.play();
        // The first frame gives no sound. Each later one gives 1024 samples of its own rate: at
        // 48000 Hz that is 940.8 samples of output.
        EXPECT_NEAR(double(sound.size()) / 2, double(packets.frames.size() - 1) * 1024 * 44100 / rate, 6)
            << rate;
        Samples left;
        for (size_t i = 0; i < sound.size(); i += 2) {
            // Mono must come out the same on both sides, so one side is enough for the comparison.
            ASSERT_EQ(sound[i], sound[i + 1]);
            left.push_back(sound[i]);
        }
        // The frame that is left out is the encoder's delay; a change of rate adds 16 samples of the input.
        const size_t delay = rate == 44100 ? 0 : size_t(std::lround(16.0 * 44100 / rate));
        EXPECT_GT(likeness(tone(20000, 500.0 / 44100), left, delay), 0.99) << rate;
    }
}

TEST(AacAudioDecoder, SoundPassedOverIsTheSoundNotHeard) {
    for (const char* name : {"he_stereo", "he_mono"}) {
        Packets whole(storedStream(name)), skipping(storedStream(name));
        whole.configure();
        const Samples all = whole.play(0, 8);
        skipping.configure(3000);
        // A null buffer passes sound over. With the 3000 samples of the seek, 5000 are gone, which
        // is 2 * 5000 values in stereo.
        EXPECT_EQ(skipping.decoder->decode(nullptr, 2000), 2000);
        EXPECT_EQ(skipping.play(0, 8), Samples(all.begin() + 2 * 5000, all.end()));
    }
}

TEST(AacAudioDecoder, WhatWaitsAndWhatIsDropped) {
    Packets packets(storedStream("he_stereo"));
    // Frames sent before any configuration are silent.
    EXPECT_TRUE(packets.play(0, 3).empty());
    packets.configure();
    // Of two frames the first is silent, and the second gives 2048 samples for each side.
    EXPECT_EQ(packets.play(0, 2).size(), 2 * 2048u);

    // Neither a frame cut short nor a packet of kind 2 adds to what waits.
    packets.send(1, packets.frames[2].first(20));
    packets.send(2, packets.frames[2]);
    EXPECT_EQ(packets.decoder->framesWaiting(), 0);

    // Twenty frames are sent and sixteen can wait, so the sound of the oldest four, 2 to 5, is
    // dropped. The rest must equal that of a decoder which played those four.
    for (size_t i = 2; i < 22; i++) packets.send(1, packets.frames[i]);
    EXPECT_EQ(packets.decoder->framesWaiting(), 16 * 2048);
    Packets other(storedStream("he_stereo"));
    other.configure();
    other.play(0, 6);
    EXPECT_EQ(packets.drain(), other.play(6, 22));

    packets.send(1, packets.frames[22]);
    packets.decoder->begin({}, true);
    EXPECT_TRUE(packets.drain().empty());
    // The flush above drops the waiting sound but not the decoder's state: a single frame sounds
    // at once, whereas the first after a configuration is silent.
    EXPECT_EQ(packets.play(23, 24).size(), 2 * 2048u);

    // The first five bits give object type 4, which is not supported. After that, frames stay
    // silent.
    packets.send(0, Bytes{0x22, 0x10});
    EXPECT_TRUE(packets.play(24, 26).empty());
}

}  // namespace

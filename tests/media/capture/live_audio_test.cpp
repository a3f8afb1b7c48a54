/*
 * Feeds stamped audio messages to a live stream, lets the headless host play for a while and
 * compares the samples that come out, then checks the parts behind it alone: shortening,
 * conversion of formats, and the two estimates of the wanted delay. In the fixture send() queues,
 * play() moves time on and takes what was heard, and `time` carries the stamps from one send() to
 * the next. Sound left in the host would count as the next result, so it is taken away first.
 */
#include <gtest/gtest.h>

#include "foundation/clock.h"
#include "foundation/player_globals.h"
#include "media/capture/live_audio_stream.h"
#include "media/capture/microphone_device.h"
#include "media/capture/voice_encoder.h"
#include "platform/headless/headless.h"
#include "tests/media/sound/sounds.h"
#include "tests/support/no_more_threads.h"

namespace {

class LiveAudio : public testing::Test {
  protected:
    // Discards whatever an earlier test has left to be heard.
    LiveAudio() { host::heard(); }
    ~LiveAudio() override {
        // The stream was made with the microphone registry of `globals`, so it has to go before
        // they are released.
        stream.reset();
        globals.release();
    }

    // 20 ms of one value at 44100 Hz; the milliseconds queued.
    int32_t send(int16_t value, int channels = 1) {
        // The first byte comes out as 0x0E for one channel and 0x0F for two. Behind it stand 882 =
        // 44100 / 50 samples for each channel, low byte first.
        MediaMessage message{.timestamp = time, .payload = {uint8_t(0x0D + channels)}};
        for (int i = 0; i < 882 * channels; ++i)
            message.payload.insert(message.payload.end(), {uint8_t(value), uint8_t(value >> 8)});
        time += 20;
        return stream->onAudioMessage(message, {});
    }

    Samples play(int ms) {
        host::step(ms);
        return host::heard();
    }

    PlayerGlobals globals;
    std::unique_ptr<LiveAudioStream> stream =
        std::make_unique<LiveAudioStream>(MicrophoneRegistry::of(globals), false);
    int32_t time = 5000;
};

TEST_F(LiveAudio, WaitsForEnoughThenPlaysWithoutGapsAndKnowsItsTime) {
    for (int round = 0; round < 2; ++round) {  // the second after it has run dry
        const int32_t start = time;
        for (int i = 1; i <= 30; ++i) {
            send(int16_t(i));
            // Five pieces, or 100 ms, are held back before the first is heard: at i = 6 the value
            // 1 comes out.
            EXPECT_EQ(play(20), Samples(882, int16_t(std::max(i - 5, 0)))) << i;
        }
        play(10);
        // 610 ms have been played since the start of the round, 100 of them waiting, which leaves
        // 510.
        EXPECT_NEAR(stream->currentTime(), start + 510, 1);
        stream->onAudioMessage({}, {});
        play(500);
    }
}

TEST_F(LiveAudio, WithoutAThreadToPlayItTimeGoesOn) {
    // Nothing calls host::step() here either; the time has to follow from the stamps of the
    // messages alone.
    const NoMoreThreads none;
    for (int i = 0; i < 1000; ++i) send(1);
    EXPECT_GT(stream->currentTime(), time - 1000);
}

TEST_F(LiveAudio, ABurstIsShortenedAndAFloodDropped) {
    // Stamped as if they were on time, so that the wanted delay stays the least.
    std::vector<int32_t> queued;
    // About 160 pieces fill three seconds and 144 are then dropped, so 320 are enough to see
    // pieces being queued again.
    for (int i = 0; i < 320; ++i) {
        time = 0;
        queued.push_back(send(1, 2));
    }
    EXPECT_EQ(queued[5], 20);
    EXPECT_EQ(queued[15], 19);
    EXPECT_EQ(queued[100], 18);
    const auto dropped = std::ranges::find(queued, 0);
    // (3000 - 120) / 20 = 144 messages return 0 before one is queued again, shortened to 18 ms.
    EXPECT_EQ(std::find(dropped, queued.end(), 18) - dropped, (3000 - 120) / 20);
}

TEST_F(LiveAudio, SpeexIsPutInOrderAndLossesAreMadeUp) {
    const auto encoder = VoiceEncoder::create({0xB2});
    std::vector<MediaMessage> packets;
    for (int i = 0; i < 6; ++i) {
        Samples voice = tone(640, 0.0125);
        packets.push_back({.timestamp = 40 * i, .payload = {0xB2}});
        encoder->encode(voice, 8, packets.back().payload);
    }
    for (int i : {0, 1}) stream->onAudioMessage(packets[i], {});
    stream->onAudioMessage({.payload = {0x0B, 0, 0, 0, 0}}, {});
    EXPECT_EQ(play(10), Samples(160));
    // Packet 4 is left out; it covers 160 to 200 ms, and packet 5 ends at 240, the time waited
    // for.
    for (int i : {2, 3, 5}) stream->onAudioMessage(packets[i], {.volume = 100});
    Samples heard;
    auto isPastTheLoss = [](void* self) { return static_cast<LiveAudioStream*>(self)->currentTime() >= 240; };
    ASSERT_TRUE(host::stepUntil(isPastTheLoss, stream.get(), 5000));
    heard = host::heard();
    EXPECT_GT(*std::max_element(heard.begin() + 500, heard.begin() + 2000), 2000);
    // Five packets arrive with 640 samples each, so more sound than that means that the gap was
    // filled.
    EXPECT_GT(std::ranges::count_if(heard, [](int sample) { return sample != 0; }), 5 * 640);
}

TEST(PlayoutCompressor, VoiceGetsShorterAndKeepsItsPitch) {
    for (int rate : {5512, 8000, 44100}) {
        const auto compressor = PlayoutCompressor::create(1, rate);
        const Samples voice = tone(100000, 0.0625);
        Samples all;
        for (size_t at = 0; at < voice.size(); at += 5000) {
            Samples piece(&voice[at], &voice[at] + 5000);
            // process() changes the piece in place. The first 16 pieces are to be shortened and
            // the last four are not, so the 100000 samples lose about 5500.
            compressor->process(piece, at < 80000 ? 16 : 0);
            all.insert(all.end(), piece.begin(), piece.end());
        }
        EXPECT_NEAR(double(all.size()), 94500, 2000) << rate;
        if (rate > 5512) {  // there a splice has less than a period to choose from
            EXPECT_GT(likeness(voice, all, 0), 0.99) << rate;
        }
    }
}

TEST(RateConversion, VoiceBecomesRawAtARateOfTheMixer) {
    // The size is one head byte and two bytes a sample: 705 = 1 + 2 * 352. The last format is
    // passed on with its first byte unchanged.
    const struct {
        uint8_t format;
        int samples;
        uint8_t rawFormat;
        size_t size;
    } cases[] = {
        {0x52, 256, 0x06, 705}, {0x42, 768, 0x0A, 2113}, {0xB2, 640, 0x0A, 1765}, {0x66, 512, 0x66, 129}};
    for (const auto& c : cases) {
        Samples voice = tone(c.samples, 0.02);
        MediaMessage message{.payload = {c.format}};
        VoiceEncoder::create({c.format})->encode(voice, 6, message.payload);
        RateConvertState().convert(message);
        EXPECT_EQ(message.payload[0], c.rawFormat);
        EXPECT_EQ(message.payload.size(), c.size);
    }
}

TEST(LiveDelay, FollowsTheJitterAndForgetsIt) {
    LiveJitterEstimator jitter;
    int32_t time = 0;
    auto run = [&](int seconds, int lateness) {
        // Every second message is late by `lateness`; the 7000 are common to all and must not
        // count.
        for (int i = 0; i < seconds * 50; ++i, time += 20)
            jitter.addSample(time, 20, Moment() + (time + 7000 + i % 2 * lateness));
        return jitter.estimate();
    };
    // 500 of lateness and the 20 ms of a message give 520. Without lateness it sinks slowly to
    // 120, and it never passes 3000.
    EXPECT_EQ(run(5, 500), 520);
    EXPECT_GT(run(10, 0), 200);
    EXPECT_EQ(run(60, 0), 120);
    EXPECT_EQ(run(200, 9000), 3000);
}

TEST(LiveDelay, TheSpeexTargetFollowsTheOutputsPauses) {
    for (auto [pause, wanted] : {std::pair{20, 60}, {45, 120}, {95, 200}}) {
        PlayoutTarget target{Moment()};
        // adapt() is told nothing but the moment, so the pauses between calls are all it has to go
        // by.
        for (int32_t now = pause; now < 10000 + pause; now += pause) target.adapt(Moment() + now);
        EXPECT_EQ(target.milliseconds(), wanted);
    }
}

}  // namespace

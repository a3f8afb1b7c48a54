/*
 * Plays small movies on a Stage and checks the samples that reach the output, which is interleaved
 * stereo at 44100 Hz. Most sounds are a few chosen numbers, so that a sample tells by its value
 * which sound it belongs to, how many are playing, or how far one has come. The tests go from
 * formats and start information over voice codecs, transforms and pauses to the arithmetic of
 * applySoundTransform(). Time passes for a stage when play() is called, and two tests depend on
 * exactly when that happens.
 */
#include <gtest/gtest.h>

#include "media/sound/mixer/sound_transform.h"
#include "media/sound/mixer/voice_rate.h"
#include "media/sound/nellymoser.h"
#include "platform/host/clock.h"
#include "tests/media/sound/stage.h"

namespace {

std::string times(int count, const std::string& text) {
    std::string all;
    while (count--) all += text;
    return all;
}

// The last frame heard.
std::pair<int, int> levelAfter(Stage& stage, int ms) {
    const Samples heard = stage.play(ms);
    // The output is interleaved, so the last two samples are the left and the right of one frame.
    // At least one frame must have been played.
    return {heard.end()[-2], heard.back()};
}

TEST(EventSounds, AreHeardSampleForSampleAfterOneSilentBuffer) {
    Stage stage(rawSound("s", {100, 200, 300}) + "#tag 15 $s 00\n");
    Samples expected(2 * 4410);
    // The sound is mono, so each sample stands on both sides. It starts after 1024 silent frames,
    // and everything behind it is silent again.
    std::ranges::copy(Samples{100, 100, 200, 200, 300, 300}, &expected[2 * 1024]);
    EXPECT_EQ(stage.play(100), expected);
}

TEST(EventSounds, FormatsAndStartInformation) {
    const std::string five = rawSound("s", {1000, 2000, 3000, 4000, 5000}), play = "#tag 15 $s 00\n";
    // The lists hold the sound alone, without the silence around it. The 8-bit case shows that the
    // mean is taken before widening: 130 and 133 are 2 and 5 above the middle, their mean is cut
    // to 3, and 3 * 256 = 768. In the case with in point 1, out point 3 and three loops, samples 1
    // and 2 are heard three times. In the envelope 0x8000 leaves a sample as it is, so halfway to
    // 0x4000 the 3000 becomes 2250.
    const struct {
        std::string movie;
        Samples left, right;
    } cases[] = {
        {rawSound("s", {100, 200, 300}, "06") + play,
         {100, 100, 100, 100, 125, 150, 175, 200, 225, 250, 275, 300, 225, 150, 75},
         {}},
        {rawSound<uint8_t>("s", {130, 120, 133, 128}, "09") + play,
         {512, 512, 768, 1280, 512},
         {-2048, -2048, -1024}},
        {five + "#tag 15 $s 07 01 00 00 00 03 00 00 00 03 00\n", {2000, 3000, 2000, 3000, 2000, 3000}, {}},
        {five + "#tag 15 $s 01 05 00 00 00\n", {}, {}},
        {five + play + "#tag 15 $s 10\n", {1000, 2000, 3000, 4000, 5000}, {}},
        {five + play + play + "#tag 15 $s 20\n", {}, {}},
        // The first level holds up to its point, the last from its point on.
        {five + "#tag 15 $s 08 02 01 00 00 00 00 80 00 20 03 00 00 00 00 40 FF FF\n",
         {1000, 2000, 2250, 2000, 2500},
         {250, 500, 3374, 7999, 9999}},
        {rawSound("s", {30000, -20000, 7}) + times(3, play), {32767, -32768, 21}, {}},
        {"#movie 7\n" + rawSound("s", {1}) + times(40, play), {8}, {}},
        {"#movie 7\n" + rawSound("s", {1}) + times(40, play) + "#tag 15 $s 20\n", {}, {}},
        {"#movie 9\n" + rawSound("s", {1}) + times(40, play), {32}, {}},
        {rawSound("s", {1}, "7E") + play, {}, {}},
    };
    for (const auto& c : cases) {
        const Samples heard = Stage(c.movie).play(100);
        EXPECT_EQ(side(heard), c.left) << c.movie;
        // An empty right list means the same as on the left.
        EXPECT_EQ(side(heard, 1), c.right.empty() ? c.left : c.right) << c.movie;
    }
}

// Older movies hear fewer sounds at a time, but a newer one inside them as many as it does alone.
TEST(EventSounds, AreAsManyAsTheirOwnMovieMayHear) {
    // Every sound has the value 1, so the sum heard is the number of sounds playing. The outer
    // movie alone would stop at 8.
    Stage stage("#movie 7\nloadMovieNum(\"new.zmv\", 1);\n#file new.zmv\n#movie 9\n" + rawSound("s", {1}) +
                times(40, "#tag 15 $s 00\n") + "#end\n");
    EXPECT_EQ(side(stage.play(500)), Samples{32});
}

TEST(EventSounds, ALowRateIsSmoothAcrossBuffers) {
    Samples slope(1000);
    // The lowest rate is an eighth of the output's, so steps of 8 must become steps of 1, and the
    // sample at i is i + 1. The first eight are left out below because nothing comes before them
    // to rise from.
    for (int i = 0; i < 1000; ++i) slope[i] = int16_t(8 * (i + 1));
    const Samples heard = side(Stage(rawSound("s", slope, "02") + "#tag 15 $s 00\n").play(300));
    ASSERT_GE(heard.size(), 8000u);
    // Each doubling looks back to the same last frame, so a buffer's first samples come a little low.
    for (int i = 8; i < 8000; ++i) ASSERT_NEAR(heard[i], i + 1, i % 1024 < 8 ? 4 : 0) << i;
}

TEST(EventSounds, VoiceKeepsItsOwnRateAsAStreamDoes) {
    const Samples voice = tone(16 * kNellymoserBlockSamples, 0.05);
    const auto encoder = NellymoserEncoder::create();
    Bytes data(16 * kNellymoserBlockBytes);
    for (int i = 0; i < 16; ++i)
        encoder->encodeBlock(&voice[i * kNellymoserBlockSamples], &data[i * kNellymoserBlockBytes]);
    // 512 bytes are 8 of the 16 blocks, so the stream gets its sound in two equal parts.
    const std::string halves = "#tag 19" + hex(Bytes(&data[0], &data[512])) + "\n#frame\n#tag 19" +
                               hex(Bytes(data.begin() + 512, data.end())) + "\n#frame +20\n";
    for (auto [format, rate] : {std::pair{"52", 8000}, {"42", 16000}}) {
        // The same voice is played once as an event sound and once as a stream, and both must meet
        // the same numbers.
        for (const std::string& movie : {rawSound("s", data, format) + "#tag 15 $s 00\n",
                                         std::string("#tag 45 00 ") + format + " 00 08\n" + halves}) {
            const Samples heard = side(Stage(movie).play(700));
            // 4096 samples at 8000 Hz last 22579 output frames, and at 16000 Hz half as many.
            // Playing for 700 ms leaves room for the longer one.
            EXPECT_NEAR(double(heard.size()), 4096.0 * 44100 / rate, 500) << rate;
            double best = 0;
            for (int delay = 0; delay < 120; ++delay) {
                // The pitch is given per sample, so it is scaled by the ratio of the rates. The
                // exact delay is not fixed, and the best match within 120 samples counts.
                best = std::max(best, likeness(tone(9000, 0.05 * rate / 44100), heard, 1500 + delay));
            }
            EXPECT_GT(best, 0.98) << rate;
        }
    }
}

TEST(EventSounds, VoiceFillsEachRoundOfALoop) {
    const Samples voice = tone(8 * kNellymoserBlockSamples, 0.05);
    const auto encoder = NellymoserEncoder::create();
    Bytes data(8 * kNellymoserBlockBytes);
    for (int i = 0; i < 8; ++i)
        encoder->encodeBlock(&voice[i * kNellymoserBlockSamples], &data[i * kNellymoserBlockBytes]);
    for (const SoundFormat format : {SoundFormat{0x52}, SoundFormat{0x42}}) {
        const auto decoder = createMixedDecoder(format);
        const int32_t frames = mixedFrames(format, int32_t(voice.size()));
        Samples heard(frames);
        // The same decoder is begun again for each round, as in a loop. A count below
        // mixedFrames() would leave a gap at every turn.
        for (int round = 0; round < 3; ++round) {
            decoder->begin({.format = format, .data = data}, true);
            EXPECT_EQ(decoder->decode(heard.data(), frames), frames);
        }
    }
}

TEST(EventSounds, DataThatNeverDecodesEndsAtOnceWhateverTheLoops) {
    Bytes layerTwo(2);  // no samples to pass over
    for (int i = 0; i < 3; ++i) {
        layerTwo.insert(layerTwo.end(), {0xFF, 0xFD, 0x10, 0});
        layerTwo.resize(layerTwo.size() + 100);
    }
    // Three frames of 1152 samples at 44100 Hz make the 78 ms that are traced. With two billion
    // loops the test would not finish if each round were really gone through.
    Stage stage(rawSound("s", layerTwo, "2F") + R"(
        var s = new Sound(); s.attachSound("s"); trace(s.duration); s.start(0, 2000000000);
        s.onSoundComplete = function() { trace("done"); };)");
    stage.play(200);
    EXPECT_EQ(stage.trace(), "78 done ");
}

TEST(EventSounds, FollowTheTransformsOfTheirClipsUntilThoseGo) {
    Stage stage("#movie 8 100x100 10\n" + rawSound("s", {1000, 2000}, "0F") + R"(
#clip inner
#tag 15 $s 04 FF FF
#end
#clip outer
#place inner i 1
#end
#place outer o 1
#frame
        new Sound(o.i).setTransform({ll: 0, lr: 100, rr: 0, rl: 100});
#frame
        new Sound(o).setPan(75);
#frame
        new Sound().setVolume(50);
#frame
#remove 1
#frame
        stopAllSounds = function() { %StopSounds(;); };
        stopAllSounds();
        stop();
    )");
    // The sound repeats one frame of 1000 and 2000, so the level shows just the transforms.
    // Swapping the sides of the inner clip gives 2000 and 1000, the pan of 75 on the outer leaves
    // a quarter of the left, and the volume of 50 halves both. Once the clips are removed only
    // that volume is left, which gives 500 and 1000.
    const std::pair<int, int> levels[] = {{1000, 2000}, {2000, 1000}, {500, 1000},
                                          {250, 500},   {500, 1000},  {0, 0}};
    // At 10 frames a second a frame lasts 100 ms. Each round plays 1 + 99 ms, so every level is
    // taken at the same point late in its frame.
    stage.play(80);
    for (const auto& level : levels) {
        EXPECT_EQ(levelAfter(stage, 1), level);
        stage.play(99);
    }
}

TEST(EventSounds, AreSilentAtAVolumeThatIsNoNumberAndKeepTheirSideAtSuchAPan) {
    // The movie has no slider, so slider.value is undefined. A volume that is no number silences
    // the sound until a proper one is set on the same object, whereas such a pan changes nothing
    // and the last good one stays.
    const std::pair<std::string, std::pair<int, int>> cases[] = {
        {"s.setVolume(slider.value);", {0, 0}},
        {"s.setVolume('loud');", {0, 0}},
        {"s.setVolume(1 / 0);", {0, 0}},
        {"all.setVolume(NaN);", {0, 0}},
        {"s.setVolume(NaN); all.setVolume(50);", {0, 0}},
        {"s.setVolume(NaN); all.setVolume(-1);", {0, 0}},
        {"s.setVolume(NaN); s.setVolume(50);", {500, 1000}},
        {"s.setPan('left');", {1000, 2000}},
        {"s.setPan(50); s.setPan(slider.value); s.setPan(-1 / 0);", {500, 2000}},
    };
    for (const auto& [script, level] : cases) {
        Stage stage("#movie 8 100x100 10\n" + rawSound("s", {1000, 2000}, "0F") +
                    "#clip c\n#tag 15 $s 04 FF FF\n#end\n#place c c 1\n"
                    "var s = new Sound(c), all = new Sound();\n" +
                    script + "\nstop();\n");
        stage.play(150);
        EXPECT_EQ(levelAfter(stage, 10), level) << script;
    }
}

TEST(EventSounds, RestWhileThePlayerIsPausedAndEndWithTheirMovie) {
    Samples count(20000);
    // Each sample is its own position, counted from 1, so a gap or a repetition after the pause
    // would show. The sound lasts 453 ms, so it cannot have ended by itself before reset().
    for (int i = 0; i < 20000; ++i) count[i] = int16_t(i + 1);
    Stage stage(rawSound("s", count) + "#tag 15 $s 00\n");
    stage.play(100);
    stage.player->pause();
    // What is still heard after pause() was already on its way to the output. Its last sample is
    // where the sound has to go on.
    const Samples before = side(stage.play(100));
    stage.player->resume();
    EXPECT_EQ(side(stage.play(100)).front(), before.back() + 1);
    stage.player->reset();
    EXPECT_EQ(levelAfter(stage, 50), std::pair(0, 0));
}

// While the test sleeps nobody takes any sound, as when a device wakes.
TEST(EventSounds, WaitForADeviceWholeUntilAnotherJoinsThemOrAPauseBegins) {
    constexpr int kWaitMs = 200;
    // The song counts up on the left and is silent on the right, and the mark sounds only on the
    // right. A frame with both therefore tells how far the song was when the mark began.
    Samples ramp(2 * 30000), mark = {0, 1000};
    for (int i = 0; i < 30000; ++i) ramp[2 * i] = int16_t(i + 1);
    const std::string song = "#movie 8 100x100 10\n" + rawSound("song", ramp, "0F") +
                             rawSound("mark", mark, "0F") + "#tag 15 $song 00\n#frame\nstop();\n";
    for (const int marks : {0, 1, 10}) {
        Stage stage(song + times(marks, "#tag 15 $mark 00\n"));
        stage.play(10);
        host::sleepMs(kWaitMs);
        const Samples heard = stage.play(100);
        if (!marks) {
            // With nothing else starting, the song loses nothing during the wait and begins with
            // its first sample.
            EXPECT_EQ(side(heard).front(), 1);
            continue;
        }
        // All marks start together, so the right side shows their sum, and the sample before it is
        // the song's position in the same frame. By then the song has gone on for about the 200 ms
        // of the wait, or 8820 samples, give or take a buffer.
        const auto marked = std::ranges::find(heard, int16_t(marks * 1000));
        ASSERT_NE(marked, heard.end()) << marks;
        EXPECT_NEAR(marked[-1], kWaitMs * 44.1, 1024) << marks;
    }
    Stage stage(song);
    stage.play(10);
    host::sleepMs(kWaitMs);
    stage.player->pause();
    // This second wait falls within the pause and must not count, so the song resumes near 8820
    // and not near twice that.
    host::sleepMs(kWaitMs);
    stage.player->resume();
    EXPECT_NEAR(side(stage.play(100)).front(), kWaitMs * 44.1, 1024);
}

TEST(SoundTransform, IsExactAndClippedForAnyValues) {
    std::minstd_rand random(4);
    const int32_t values[] = {0, 1, 50, 100, -100, 33, 250, 656, 40000, INT32_MIN, INT32_MAX};
    for (int round = 0; round < 3000; ++round) {
        // Odd rounds use only the first seven values, which are moderate. Even rounds can draw the
        // extremes too.
        auto any = [&] { return values[random() % (round % 2 ? 7 : std::size(values))]; };
        const SoundTransformRecord t = {any(), any(), any(), any(), any()};
        Samples samples(22);
        // A third of the samples are multiples of 100, for which percentages come out without a
        // remainder.
        for (int16_t& sample : samples) sample = int16_t(random() % 3 ? random() : random() % 300 * 100);
        const Samples input = samples;
        applySoundTransform(samples, 2, t);
        for (size_t i = 0; i < input.size(); ++i) {
            // Clearing or setting the lowest bit of the index finds the left and the right sample
            // of the same frame.
            const int64_t left = input[i & ~1], right = input[i | 1];
            const int64_t sum = i % 2 ? t.leftToRight * left + t.rightToRight * right
                                      : t.leftToLeft * left + t.rightToLeft * right;
            // Levels and volume are both percentages, hence the 10000: a sample of 1000 at 50 and
            // 100 gives 500. The sum fits into 64 bits, but its product with a large volume would
            // not, so that is done in long double. The fraction is cut toward zero before
            // clipping.
            ASSERT_EQ(samples[i], int(std::clamp(std::trunc((long double)sum * t.heardVolume() / 10000),
                                                 -32768.L, 32767.L)));
        }
    }
}

}  // namespace

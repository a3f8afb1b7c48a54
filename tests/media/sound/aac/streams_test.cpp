/*
 * Decodes whole streams and holds the result against ffmpeg's. Comparison runs both decoders over
 * the same bytes and lines up their samples, and ratio() tells how far they agree. Where the two
 * need not agree sample for sample, as with substituted noise, the tests compare levels instead.
 * The last test has no reference from ffmpeg: it damages a frame bit by bit and compares with a
 * second listener that heard only the intact stream.
 */
#include "tests/media/sound/aac/streams.h"

#include <gtest/gtest.h>

// Whole streams, against what ffmpeg makes of them.

namespace {

struct Comparison {
    explicit Comparison(const Bytes& stream) {
        Listener listener(stream);
        const auto frames = adtsFrames(stream);
        for (const auto frame : frames) EXPECT_EQ(listener.hear(frame), AacResult::kOk);
        ours = listener.all;
        info = listener.info;

        // It gives the first frame too, and takes every single channel with SBR for stereo.
        const Bytes bytes =
            filterThrough("ffmpeg -v error -f aac -i - -f f32le -", std::as_bytes(std::span(stream)));
        const size_t frameSize = size_t(info.channels * info.samplesPerChannel);
        // This is 1, or 2 where ffmpeg doubled a single channel, and then every second sample is
        // taken. Starting at frameSize * step passes over the one frame that the decoder here does
        // not give.
        const size_t step = bytes.size() / (frames.size() * frameSize * sizeof(float));
        for (size_t at = frameSize * step * sizeof(float); at < bytes.size(); at += step * sizeof(float)) {
            float sample;
            // The bytes need not be aligned for a float, so the value is copied out.
            std::memcpy(&sample, &bytes[at], sizeof sample);
            // ffmpeg's floats have full scale at 1, the decoder's at 32768.
            theirs.push_back(32768 * sample);
        }
        EXPECT_EQ(ours.size(), theirs.size());
        // A wrong size has been reported by now but does not stop the test, and ratio() indexes
        // both lists by the length of ours.
        theirs.resize(ours.size());
    }

    // Of the signal to the difference, in decibels.
    double ratio() const {
        // The tiny start keeps identical sounds from dividing by 0. A ratio of 110 dB means that
        // the difference has 10^-11 of the signal's energy.
        double signal = 0, difference = 1e-9;
        for (size_t i = 0; i < ours.size(); i++) {
            signal += double(theirs[i]) * theirs[i];
            difference += std::pow(double(ours[i]) - theirs[i], 2);
        }
        return 10 * std::log10(signal / difference);
    }

    Floats ours, theirs;
    AacFrameInfo info;
};

TEST(AacStreams, LowComplexityAndMain) {
    const struct {
        int rate, channels;
        const char* options;
        double least;
    } cases[] = {{44100, 2, "", 110}, {8000, 1, "", 110},
                 {96000, 1, "", 110}, {22050, 2, "-b:a 24k", 110},
                 {48000, 6, "", 110}, {44100, 2, "-profile:a aac_main -aac_pred 1", 100}};
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << test.rate << " x " << test.channels << " " << test.options);
        // Noise substitution is switched off because each decoder makes up its own noise, which no
        // comparison by samples could pass.
        const Comparison both(
            encodeAac(music(30000), test.rate, test.channels, std::string("-aac_pns 0 ") + test.options));
        EXPECT_EQ(std::pair(both.info.samplingRate, both.info.channels), std::pair(test.rate, test.channels));
        EXPECT_GT(both.ratio(), test.least);
        // Stops at the first sample that is off, where EXPECT_NEAR could print thousands.
        for (size_t i = 0; i < both.ours.size(); i++) ASSERT_NEAR(both.ours[i], both.theirs[i], 0.1);
    }
}

TEST(AacStreams, SubstitutedNoiseHasTheRightEnergy) {
    const Comparison both(encodeAac(music(60000), 44100, 2, "-b:a 64k -cutoff 16000"));
    EXPECT_LT(both.ratio(), 60);  // there is such noise
    // Goes through the first channel in steps of 1 kHz and ends below the encoder's cutoff at 16
    // kHz.
    for (double kHz = 0; kHz < 15; kHz++) {
        const auto level = [&](const Floats& samples) {
            return bandLevel(samples, 2, kHz / 44.1, (kHz + 1) / 44.1);
        };
        EXPECT_NEAR(level(both.ours), level(both.theirs), 1) << kHz;
    }
}

TEST(AacStreams, HighEfficiency) {
    const struct {
        const char* name;
        int rate, channels;
    } cases[] = {
        {"he_mono", 48000, 1}, {"he_stereo", 44100, 2}, {"he_coupled", 32000, 2}, {"he_v2", 44100, 2}};
    for (const auto& test : cases) {
        const Comparison both(storedStream(test.name));
        EXPECT_EQ(std::pair(both.info.samplingRate, both.info.channels), std::pair(test.rate, test.channels));
        EXPECT_GT(both.ratio(), 75) << test.name;
    }
}

// A seed also chooses the rate. Those left out have headers whose top band ffmpeg leaves without a gain.
TEST(AacStreams, RandomFramesWithAllThatTheSyntaxHas) {
    const std::pair<const char*, std::vector<int>> cases[] = {{"lc", {0, 2, 3, 5, 6, 8, 11}},
                                                              {"main", {1, 4, 7, 9}},
                                                              {"sbr1", {1, 3, 5, 8}},
                                                              {"sbr2", {2, 4, 6, 9}},
                                                              {"ps", {1, 2, 3, 4, 5, 7}}};
    for (const auto& [kind, seeds] : cases) {
        for (const int seed : seeds) {
            // The parentheses make a std::string first, since two plain character pointers cannot
            // be added.
            const std::string arguments = kind + (" " + std::to_string(seed));
            EXPECT_GT(
                Comparison(filterThrough("/usr/bin/python3 " AAC_TESTS "/random_frames.py " + arguments, {}))
                    .ratio(),
                90)
                << arguments;
        }
    }
}

TEST(AacStreams, NoFlippedBitOutlastsItsFrames) {
    for (const char* name : {"he_coupled", "he_v2"}) {
        const Bytes stream = storedStream(name);
        const auto frames = adtsFrames(stream);
        Listener listener(stream), undisturbed(stream);
        Bytes frame(frames[10].begin(), frames[10].end());
        // Every bit is tried among the first 100 and about the last 300, and every seventh in
        // between, to save time.
        for (size_t bit = 0; bit < 8 * frame.size();
             bit += bit < 100 || bit + 300 > 8 * frame.size() ? 1 : 7) {
            // An intact frame comes before each damaged one, so the decoder goes on from good data
            // every time.
            listener.hear(frames[0]);
            frame[bit / 8] ^= uint8_t(128 >> bit % 8);
            listener.hear(frame);
            // Flipping the same bit again restores the frame for the next round.
            frame[bit / 8] ^= uint8_t(128 >> bit % 8);
            ASSERT_TRUE(
                std::ranges::all_of(listener.last, [](float sample) { return std::isfinite(sample); }));
            listener.all.clear();
        }
        // After all the damage the whole stream is played once more. If anything had stayed in the
        // decoder's state, the last frame would differ in level from that of the fresh listener.
        for (const auto sound : frames) listener.hear(sound), undisturbed.hear(sound);
        EXPECT_NEAR(bandLevel(listener.last, 2, 0, 0.5), bandLevel(undisturbed.last, 2, 0, 0.5), 1) << name;
    }
}

}  // namespace

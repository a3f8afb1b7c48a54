/*
 * Feeds MP3 data to a SoundData piece by piece and checks what sources made from it decode. What
 * is heard must equal the samples of the whole file, wherever the source begins and however the
 * pieces are cut. The last test appends without end and checks that the data held back stays
 * within its limits. Samples lie in pairs, left and right, so a frame is two of them.
 */
#include <gtest/gtest.h>

#include "media/sound/mixer/script_sound.h"
#include "tests/media/sound/sounds.h"

namespace {

Samples drain(SampleSource& source, int32_t mostFrames = 200000) {
    Samples samples(2 * size_t(mostFrames));
    samples.resize(2 * size_t(source.decode(samples.data(), mostFrames)));
    return samples;
}

TEST(GrowingSounds, WaitForTheBufferTimeAndLoseNothing) {
    const Bytes file = encodeMp3(music(88200), 44100, "--add-id3v2 --tt A");
    const auto whole = std::make_shared<SoundData>(), growing = std::make_shared<SoundData>();
    whole->append(file);
    whole->finish();
    const Samples expected = drain(*SoundDataSource::make(whole, 5000, 2, SoundDataSource::kBuffered));
    // Two rounds, each from frame 5000 to the end, with two samples in a frame.
    EXPECT_EQ(expected.size(), 2 * 2 * size_t(whole->frames() - 5000));

    growing->bufferTimeMs = 500;
    growing->startBuffering();
    const auto source = SoundDataSource::make(growing, 5000, 2, SoundDataSource::kBuffered);
    Samples heard;
    int bursts = 0;
    const auto listen = [&] {
        const Samples part = drain(*source);
        bursts += !part.empty();
        heard.insert(heard.end(), part.begin(), part.end());
    };
    for (size_t at = 0; at < file.size(); at += 333, listen())
        growing->append(std::span(file).subspan(at, std::min<size_t>(333, file.size() - at)));
    // A burst is a call of listen() that got any samples. With a buffer time of 500 ms they come
    // in three portions, and what is left after these comes only once finish() has said that no
    // more data will follow.
    EXPECT_EQ(bursts, 3);
    EXPECT_FALSE(source->hasEnded);
    growing->finish();
    listen();
    EXPECT_TRUE(source->hasEnded);
    EXPECT_TRUE(heard == expected);
}

// Frames as short as these take their data from two seconds before them, and only each fifth begins with a
// frame of the mixer.
TEST(GrowingSounds, BeginAnywhereWithTheSamplesThatPlayingUpToThereGives) {
    const Bytes file = encodeMp3(music(30 * 24000), 24000, "-b 8 -m s");
    const auto data = std::make_shared<SoundData>();
    for (size_t at = 0; at < file.size(); at += 700)
        data->append(std::span(file).subspan(at, std::min<size_t>(700, file.size() - at)));
    data->finish();
    const auto playFrom = [&](int64_t start, int32_t frames) {
        return drain(*SoundDataSource::make(data, start, 1, SoundDataSource::kBuffered), frames);
    };
    const Samples all = playFrom(0, 30 * kMixRate);
    for (int64_t start = 1; start < 29 * kMixRate; start += 12345) {
        // start counts frames and the span counts samples, hence the factor 2.
        const auto expected = std::span(all).subspan(2 * size_t(start), 2 * 3000);
        EXPECT_TRUE(std::ranges::equal(playFrom(start, 3000), expected)) << start;
    }
}

// A station sends faster than anybody listens, and never ends.
TEST(GrowingSounds, WithoutAnEndTakeNoMoreRoomThanTheirListenersNeed) {
    const Bytes second = encodeMp3(music(44100), 44100, "-b 128");
    const auto radio = std::make_shared<SoundData>();
    radio->keptFrames = 3 * kMixRate;
    radio->mostBytes = 10 * second.size();
    const auto listener = SoundDataSource::make(radio, 0, 1, SoundDataSource::kBuffered);
    Samples buffer(2 * kMixRate);
    int seconds = 0;
    for (; seconds < 60; ++seconds) {
        while (radio->makeRoom()) radio->append(second);
        EXPECT_EQ(listener->decode(buffer.data(), kMixRate), kMixRate) << seconds;
    }
    // After 60 seconds of listening the limit is 73 seconds: the 60 that were heard, 10 that
    // mostBytes allows and 3 that keptFrames allows.
    EXPECT_LT(radio->durationMs(), 1000 * (seconds + 13));

    // Whoever comes later hears the oldest that is left, and a sound without listeners keeps what it has.
    const auto late = SoundDataSource::make(radio, 0, 1, SoundDataSource::kBuffered);
    EXPECT_EQ(late->decode(buffer.data(), kMixRate), kMixRate);
    radio->hasKnownLength = true;
    EXPECT_TRUE(radio->makeRoom());
}

}  // namespace

/*
 * Checks the MP3 code at three levels: the frame finder with the bare decoder, the AudioDecoder
 * that converts to a wanted rate and channel count, and the resampler alone. Bare frames are
 * compared with the output of the mpg123 program. The tests of seeking, junk and cut blocks
 * instead compare one play() with another, so they show that the ways of reading a file agree with
 * each other.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "media/sound/decoder.h"
#include "media/sound/mp3/mp3_decoder.h"
#include "media/sound/resampler.h"
#include "tests/media/sound/sounds.h"

namespace {

constexpr uint8_t kStereo44k = 0x2F, kMono44k = 0x2E, kStereo22k = 0x2B;

// At the frames' own rate, with their own channels.
Samples decodeFrames(std::span<const uint8_t> file) {
    auto engine = std::make_unique<Mp3Decoder>();
    Samples all;
    Mp3FrameFinder finder;
    for (std::span<const uint8_t> frame; !(frame = finder.next(file)).empty();) {
        int16_t samples[Mp3Decoder::kMaxSamples];
        engine->decodeFrame(finder.header(), frame, samples);
        all.insert(all.end(), samples, samples + finder.header().samples * finder.header().channels);
    }
    return all;
}

// Takes 700 frames at a time, fewer than the 1152 samples of a full MP3 frame, so decoded frames
// are also handed out in parts. A count of 0 ends the loop.
void drain(AudioDecoder& decoder, SoundFormat format, Samples& all) {
    int16_t piece[2 * 700];
    while (int count = decoder.decode(piece, 700))
        all.insert(all.end(), piece, piece + count * format.channels());
}

Samples play(const Bytes& file, uint8_t format, int skip = 0) {
    const auto decoder = createAudioDecoder({format});
    // Splits the skip between the two ways of passing over sound: a third by seekSamples, the rest
    // by decoding to no buffer. A skip of 1152 thus seeks 384 and then passes over 768.
    decoder->begin({.format = {format}, .data = file, .seekSamples = skip / 3, .isLast = true}, true);
    decoder->decode(nullptr, skip - skip / 3);
    Samples all;
    drain(*decoder, {format}, all);
    return all;
}

void expectLikeMpg123(const Bytes& file) {
    const Bytes floats = filterThrough("mpg123 -q -e f32 -s --no-gapless -", std::as_bytes(std::span(file)));
    const Samples ours = decodeFrames(file);
    ASSERT_EQ(ours.size(), floats.size() / sizeof(float));
    // Rules out that two silent outputs agree.
    ASSERT_GT(*std::ranges::max_element(ours), 10);
    for (size_t i = 0; i < ours.size(); ++i) {
        float reference;
        std::memcpy(&reference, &floats[i * sizeof reference], sizeof reference);
        // mpg123 gives floats around 1.0, which are scaled and clamped to 16 bits here. A
        // difference of 1 is allowed for rounding.
        ASSERT_NEAR(ours[i], int(std::clamp(reference * 32768, -32767.f, 32767.f)), 1) << "sample " << i;
    }
}

// Three seconds of a low tone on both sides.
Samples filled(int rate) {
    Samples both;
    for (const int16_t sample : tone(3 * rate, 200.0 / rate)) both.insert(both.end(), {sample, sample});
    return both;
}

// The finder's spans point into the file itself, so the distance from its beginning is the frame's
// offset.
std::vector<size_t> frameStarts(const Bytes& file) {
    std::vector<size_t> starts;
    std::span<const uint8_t> rest = file, frame;
    for (Mp3FrameFinder finder; !(frame = finder.next(rest)).empty();)
        starts.push_back(frame.data() - file.data());
    return starts;
}

TEST(Mp3, EveryRateAndModeGivesTheStandardsSamples) {
    // These rates cover the three MPEG versions: up to 12000 is 2.5, up to 24000 is 2, and from
    // 32000 on it is 1.
    for (int rate : {8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000}) {
        for (const char* options : {"-m s -b 64", "-m j -V 4", "-a -b 32 -p", "-m j -b 320 --scale 3"}) {
            SCOPED_TRACE(std::to_string(rate) + " " + options);
            expectLikeMpg123(encodeMp3(music(24000), rate, options));
        }
    }
}

// Frames of random content, with what encoders do not write: intensity stereo, mixed blocks, every table.
TEST(Mp3, RareKindsOfFramesGiveTheStandardsSamples) {
    for (const auto& entry : std::filesystem::directory_iterator(SOUND_TESTS "/frames")) {
        SCOPED_TRACE(entry.path());
        std::ifstream in(entry.path(), std::ios::binary);
        expectLikeMpg123(Bytes(std::istreambuf_iterator<char>(in), {}));
    }
}

TEST(Mp3, PassingOverGivesWhatDecodingAllWould) {
    const struct {
        int rate;
        const char* options;
        uint8_t format;
    } cases[] = {{44100, "-b 32", kStereo44k},  {44100, "-b 64", kMono44k},  {32000, "-b 32", kStereo44k},
                 {8000, "-a -b 8", kStereo44k}, {48000, "-V 5", kStereo22k}, {22050, "-b 8", kStereo22k}};
    for (const auto& c : cases) {
        const Bytes file = encodeMp3(music(2 * c.rate), c.rate, c.options);
        const Samples all = play(file, c.format);
        const SoundFormat format{c.format};
        EXPECT_NEAR(double(all.size()) / format.channels(), countMp3Samples(file, format.rate()), 1);
        // The skips lie around frame borders: 3456 makes the seeking part exactly 1152, 3455 one
        // less, and 41473 is one past 36 frames. 500000 is beyond the end, where both sides must
        // be empty.
        for (int skip : {1, 1152, 3455, 3456, 20000, 41473, 500000}) {
            const Samples rest(all.begin() + std::min(long(all.size()), long(skip) * format.channels()),
                               all.end());
            EXPECT_TRUE(play(file, c.format, skip) == rest) << c.rate << " " << c.options << ", " << skip;
        }
    }
}

// Else a loop would have a hole.
TEST(Mp3, AnotherRateMovesAndLosesNothing) {
    for (const int rate : {48000, 32000, 8000}) {
        const Bytes whole = encodeMp3(filled(rate), rate, "-b 64 --nores");
        const std::vector<size_t> starts = frameStarts(whole);
        // Cuts out fifteen frames from the middle of the tone, so that it sounds right up to both
        // edges. With --nores no frame needs bytes from those cut away.
        const Bytes file(whole.begin() + long(starts[5]), whole.begin() + long(starts[20]));
        const Samples frames = decodeFrames(file), heard = play(file, kStereo44k);
        EXPECT_NEAR(double(heard.size()), double(frames.size()) * 44100 / rate, 2);
        // Looks near the beginning and in the last 100 frames, as a shift or a loss would show at
        // one of them.
        for (const size_t first : {size_t(100), heard.size() / 2 - 100}) {
            for (size_t i = first; i < first + 90; ++i)
                ASSERT_NEAR(heard[2 * i], frames[2 * size_t(std::lround(double(i) * rate / 44100))], 900)
                    << rate << " " << i;
        }
    }
}

TEST(Mp3, TagsAndJunkCostNoFrame) {
    const Bytes file = encodeMp3(music(20000), 44100);
    const std::vector<size_t> starts = frameStarts(file);
    const Samples clean = play(file, kStereo44k);
    // A tag that holds frames of its own, as a picture may seem to.
    Bytes tag = {'I', 'D', '3', 3, 0, 0, 0, 0, 100, 0};
    // The tag's size has seven bits to a byte, so the 100 in the second last place means 100 * 128
    // bytes, as many as are added here.
    for (int i = 0; i < 100 * 128; ++i) tag.push_back(file[i % file.size()]);
    const struct {
        size_t at;
        Bytes bytes;
    } insertions[] = {{0, tag},
                      {starts[5], tag},
                      {0, {0xFF, 0xFB, 0x90, 0, 1, 2, 3}},
                      {starts[7], Bytes(333, 0xFF)},
                      {file.size(), Bytes{'T', 'A', 'G', 'x', 'y', 'z'}}};
    for (const auto& insertion : insertions) {
        Bytes changed = file;
        changed.insert(changed.begin() + long(insertion.at), insertion.bytes.begin(), insertion.bytes.end());
        EXPECT_TRUE(play(changed, kStereo44k) == clean) << insertion.at;
        EXPECT_EQ(countMp3Samples(changed, 44100), double(starts.size()) * 1152) << insertion.at;
    }
    // A file of one frame must play too, though no second frame follows to confirm it.
    EXPECT_EQ(play(Bytes(file.begin(), file.begin() + long(starts[1])), kStereo44k).size(), 2u * 1152);
}

TEST(Mp3, BlocksOfAStreamMayCutFramesAnywhere) {
    const Bytes file = encodeMp3(music(20000), 44100);
    const auto decoder = createAudioDecoder({kStereo44k});
    Samples all;
    // The first block is one whole frame; the later ones are 1 to 50 bytes long, by their
    // position. After a first frame of 417 bytes the next block has 417 % 50 + 1 = 18.
    for (size_t at = 0, size = frameStarts(file)[1]; at < file.size(); at += size, size = at % 50 + 1) {
        const std::span block = std::span(file).subspan(at, std::min(size, file.size() - at));
        // Only the first block starts the decoder afresh. The others must keep the part of a frame
        // left over from the block before.
        decoder->begin({.format = {kStereo44k}, .data = block}, at == 0);
        drain(*decoder, {kStereo44k}, all);
    }
    EXPECT_TRUE(all == play(file, kStereo44k));
}

TEST(Mp3, AWrongCrcSilencesItsFrameOnly) {
    Bytes file = encodeMp3(music(20000), 44100, "-b 128 -p --nores");
    const Samples clean = decodeFrames(file);
    // Byte 12 lies behind the four bytes of header and two of checksum, in the side information
    // that the checksum covers. The frame is still found, but its check fails.
    file[frameStarts(file)[5] + 12] ^= 0x10;
    const Samples damaged = decodeFrames(file);
    constexpr int kFrame = 2 * 1152;
    ASSERT_EQ(damaged.size(), clean.size());
    // Only the end of the damaged frame is sure to be silent, as its beginning still holds the
    // overlap of the one before. The frame after it lacks an overlap in turn, so equality is asked
    // for from the seventh on.
    EXPECT_TRUE(std::all_of(&damaged[6 * kFrame - 150], &damaged[6 * kFrame], [](int s) { return s == 0; }));
    EXPECT_TRUE(std::equal(damaged.begin() + 7 * kFrame, damaged.end(), clean.begin() + 7 * kFrame));
}

TEST(Mp3, DamagedFilesRecover) {
    // The fixed seed makes the same damage in each run, so a failure can be repeated.
    std::minstd_rand random(2);
    for (int rate : {8000, 22050, 44100}) {
        const Bytes file = encodeMp3(music(40000), rate, "-m j -b 64");
        const Samples clean = play(file, kStereo44k);
        for (int round = 0; round < 20; ++round) {
            Bytes damaged = file;
            for (int i = 0; i < 300; ++i) damaged[random() % (file.size() / 3)] = uint8_t(random());
            // Frames may be lost, so the rate conversion may stand elsewhere: only the length tells then.
            const Samples heard = play(damaged, kStereo44k);
            ASSERT_GT(heard.size(), clean.size() / 2);
            if (rate == 44100) {
                // Damage is confined to the first third of the file, so the last 9000 samples must
                // come out exactly as from the whole one.
                EXPECT_TRUE(std::equal(clean.rbegin(), clean.rbegin() + 9000, heard.rbegin()));
            }
        }
    }
}

TEST(Resampler, KeepsATonesShapeAndFillsBothChannels) {
    for (auto [in, out] : {std::pair{48000, 44100}, {8000, 44100}, {44100, 11025}, {22050, 22050}}) {
        Resampler resampler;
        resampler.setRates(out, in);
        resampler.push(tone(1152, 300.0 / in).data(), 1152, 1);
        Samples made(2 * 8000);
        const int frames = resampler.pull(made.data(), 8000, 2);
        EXPECT_NEAR(frames, 1152.0 * out / in, 1);
        for (int i = frames / 4; i < frames; ++i) {
            // When the rates differ, the output comes 16 input samples late; with equal rates
            // there is no delay. The loop begins a quarter of the way in, past the edge where the
            // tone starts.
            const double time = double(i) / out - (in == out ? 0 : 16.0 / in);
            ASSERT_NEAR(made[2 * i], 10000 * std::sin(2 * M_PI * 300 * time), 40) << in << " " << i;
            ASSERT_EQ(made[2 * i], made[2 * i + 1]);
        }
    }
}

}  // namespace

/*
 * Builds small AAC frames by hand and checks what the decoder makes of their band replication
 * data. Payload writes the data as bits, core() writes the noise they extend, and frameWith()
 * joins both into a frame that a listener decodes. The tests then look at the rate, the channel
 * count and the level of a few subbands. Decoder state carries over from frame to frame, so the
 * order in which a test plays its frames is part of what it checks.
 */
#include <gtest/gtest.h>

#include <bitset>
#include <optional>

#include "media/sound/aac/sbr/bands.h"
#include "tests/media/sound/aac/frame_writer.h"

// What spectral band replication does when its data are missing or damaged. The core is noise at 22050 Hz.

namespace {

using enum FrameWriter::Element;

// The header has the subbands 14 to 27 in ten bands, and one noise band.
constexpr const char* kHeader = "1 1 0101 0010 000 00 1 0 10 1 00";
// No bands can be made from this range, so the high band stays off until a usable header comes.
constexpr const char* kImpossibleHeader = "1 1 1111 0000 000 00 0 0";
constexpr int kLowBands = 5;

struct Payload {
    Bytes bytes() const {
        FrameWriter data;
        data.bits(header).u(1, 0).bits(grid).u(1, inTime).u(1, 0).u(2, 0);
        if (!inTime) data.u(7, 40);
        // With differences in time all five bands are words that add 0 to the frame before.
        // Otherwise the 7 bits above give the first band outright, and the loop starts at 1 for
        // the other four.
        for (int band = !inTime; band < kLowBands; band++)
            data.word(inTime ? aac::kFineLevelTimeWords : aac::kFineLevelFrequencyWords, 0);
        data.u(5, 6).u(1, 0).bits(extension);

        // The data begin 4 bits into the payload without a sum and 14 bits in with one. The
        // padding at the end differs too, so each form is written anew.
        const auto shifted = [&](int type, int crc) {
            FrameWriter all = FrameWriter().u(4, type).u(type == 14 ? 10 : 0, crc);
            return all.append(data).bytes();
        };
        if (!crcError) return shifted(13, 0);
        int crc = 0;
        const Bytes covered = shifted(14, 0);
        // The sum covers everything after its own 10 bits, the padding included, with the highest
        // bit of each byte first.
        for (size_t bit = 14; bit < 8 * covered.size(); bit++) {
            const bool feedback = (crc >> 9 ^ covered[bit / 8] >> (7 - bit % 8)) & 1;
            crc = (crc << 1 & 0x3FF) ^ (feedback ? 0x233 : 0);
        }
        // An error of 0 leaves a correct sum, while 4 flips one of its bits.
        return shifted(14, crc ^ *crcError);
    }

    const char* header = "0";
    // The second field is an exponent: 00 gives one envelope, 11 gives eight.
    const char* grid = "00 00 0";  // one envelope of low resolution
    bool inTime = false;
    std::optional<int> crcError = {};
    const char* extension = "0";
};

// The frame comes by value and is returned longer, so calls can be nested to put a second element
// after the first one and its data.
FrameWriter core(FrameWriter frame = {}, FrameWriter::Element kind = kSingle) {
    return frame.element(kind).u(8, 140).longWindow(47).noise(47);
}

Bytes frameWith(const Payload& payload) {
    return core().fill(payload.bytes()).end();
}

struct SbrListener : Listener {
    SbrListener() : Listener(kLowComplexity22k) { hear(frameWith({})); }

    // Of the subbands 16 to 24 when the frame has come three times, above what the core has there.
    double levelAfter(const Bytes& frame, int count = 3) {
        while (count--) EXPECT_EQ(hear(frame), AacResult::kOk);
        // The 64 subbands share half the rate, so subband 16 starts at 16/128 of it, or 5512.5 Hz
        // at 44100. The channel count is the stride in bandLevel(), whose loop would not end with
        // 0.
        return bandLevel(last, std::max(info.channels, 1), 16 / 128.0, 24 / 128.0);
    }
};

TEST(AacSbr, OnlyDoublesTheRateWithoutAHeader) {
    SbrListener listener;
    const double coreLevel = listener.levelAfter(frameWith({}));
    EXPECT_EQ(std::tuple(listener.info.samplingRate, listener.info.channels, listener.last.size()),
              std::tuple(44100, 1, 2048u));
    EXPECT_LT(bandLevel(listener.last, 1, 0.28, 0.5), coreLevel - 50);

    // One header is enough: the frames measured next carry none and still have the high band.
    listener.hear(frameWith({kHeader}));
    EXPECT_GT(listener.levelAfter(frameWith({})), coreLevel + 15);
    EXPECT_NEAR(listener.levelAfter(frameWith({kImpossibleHeader})), coreLevel, 3);
    // The earlier good header does not come back after the impossible one.
    EXPECT_NEAR(listener.levelAfter(frameWith({})), coreLevel, 3);
    EXPECT_GT(listener.levelAfter(frameWith({kHeader})), coreLevel + 15);

    listener.hear(core().end());
    EXPECT_EQ(std::pair(listener.info.samplingRate, listener.last.size()), std::pair(22050, size_t(1024)));
    listener.decoder.setOptions({2, false});
    listener.levelAfter(frameWith({kHeader}));
    EXPECT_EQ(std::pair(listener.info.samplingRate, listener.last.size()), std::pair(22050, size_t(1024)));
}

TEST(AacSbr, DamageFadesTheHighBandUntilAFrameStandsAlone) {
    Bytes tooLong = Payload().bytes(), tooShort = tooLong;
    tooLong.push_back(0);
    tooShort.pop_back();
    const Bytes damaged[] = {Payload{.crcError = 4}.bytes(),
                             tooLong,
                             tooShort,
                             Payload{.grid = "00 11 0"}.bytes(),                // eight envelopes
                             Payload{.grid = "01 00 10 11 11 00 000"}.bytes(),  // one of no length
                             Payload{.grid = "10 00 01 00 11 00"}.bytes()};     // a pointer beyond them
    for (const Bytes& payload : damaged) {
        // The index comes from the address, so the loop has to take its elements by reference.
        SCOPED_TRACE(&payload - damaged);
        SbrListener listener;
        listener.hear(core().fill(payload).end());
        EXPECT_EQ(listener.last.empty(),
                  &payload == damaged);  // without a header only the sum can be checked

        const double level = listener.levelAfter(frameWith({.header = kHeader, .crcError = 0}));
        EXPECT_NEAR(listener.levelAfter(frameWith({.inTime = true})), level, 1);
        listener.hear(core().fill(payload).end());
        // Differences of 0 in time keep repeating the lowered envelope. The next frame gives its
        // first band outright and so restores the level.
        EXPECT_NEAR(listener.levelAfter(frameWith({.inTime = true})), level - 11.5, 1.5);
        EXPECT_NEAR(listener.levelAfter(frameWith({})), level, 1);
    }
}

TEST(AacSbr, NoHeaderGivesBandsOutsideTheSubbands) {
    std::minstd_rand random(1);
    const auto any = [&](int count) { return int(random() % unsigned(count)); };
    int accepted = 0;
    for (int i = 0; i < 50000; i++) {
        const aac::SbrHeader header = {.range = {any(16), any(16), any(8), any(4), any(2) == 1, any(4)},
                                       .limiterBands = any(4)};
        // The bands are laid out for the output, which has twice the rate of the core.
        const auto bands = aac::SbrBands::derive(header, 2 * aac::kRateTables[any(aac::kRates)].rate);
        if (!bands) continue;
        accepted++;
        ASSERT_TRUE(bands->first() > 0 && bands->first() <= 32 && bands->end() <= 64 &&
                    bands->high.count() <= 48);
        for (const aac::BandEdges& edges : {bands->high, bands->low, bands->noise, bands->limiter}) {
            ASSERT_TRUE(std::ranges::is_sorted(edges) && edges.front() == bands->first() &&
                        edges.back() == bands->end());
        }
        int next = bands->first();
        for (const auto& patch : bands->patches) {
            // Patches follow each other without a gap and copy only from below the first
            // replicated subband. At the top, at most two subbands may be left without a patch.
            ASSERT_TRUE(patch.target == next && patch.source >= 0 &&
                        patch.source + patch.width <= bands->first());
            next += patch.width;
        }
        ASSERT_TRUE(next <= bands->end() && next > bands->end() - 3);
    }
    // Refused headers are skipped above, so this makes sure that the checks ran often enough to
    // mean something.
    EXPECT_GT(accepted, 10000);
}

TEST(AacSbr, WhichElementsSound) {
    const Bytes payload = Payload{kHeader}.bytes();
    Bytes overlong = payload;
    overlong.resize(128);
    const struct {
        const char* what;
        FrameWriter frame;
        int rate, channels;
    } cases[] = {
        {"two with data", core(core().fill(payload)).fill(payload), 44100, 2},
        {"one that never had any", core(core().fill(payload)), 44100, 1},
        {"low frequencies need none", core(core().fill(payload), kLowFrequency), 44100, 2},
        {"nor can they have any", core({}, kLowFrequency).fill(payload), 22050, 1},
        {"128 bytes are passed over", core().fill(overlong), 22050, 1},
        {"parametric stereo",
         core().fill(Payload{.header = kHeader, .extension = "1 0001 10 0 0 00 00"}.bytes()), 44100, 2},
        {"the same in a reserved mode",
         core().fill(Payload{.header = kHeader, .extension = "1 0001 10 1 1 111 0"}.bytes()), 44100, 2},
        {"another extension",
         core().fill(Payload{.header = kHeader, .extension = "1 0001 01 000000"}.bytes()), 44100, 1},
    };
    for (const auto& test : cases) {
        Listener listener(kLowComplexity22k);
        for (int i = 0; i < 3; i++) listener.hear(test.frame.end());
        EXPECT_EQ(std::pair(listener.info.samplingRate, listener.info.channels),
                  std::pair(test.rate, test.channels))
            << test.what;
        // Starting the span at the last channel makes bandLevel() measure that one, which shows
        // that the second channel has sound as well.
        EXPECT_GT(bandLevel(std::span(listener.last).subspan(test.channels - 1), test.channels, 0, 0.1), 60)
            << test.what;
    }
}

TEST(AacSbr, TheStereoImageHoldsAcrossAChangeOfItsBands) {
    // One envelope in which every band is 10 dB louder on the left, in 20 bands or in 34.
    const auto frame = [](bool many) {
        FrameWriter stereo = FrameWriter().bits(many ? "10 1 1 010 0 0" : "10 1 1 001 0 0").bits("0 01 0");
        // The words are differences from band to band, so a 4 followed by zeros gives every band
        // the value 4.
        for (int band = 0; band < (many ? 34 : 20); band++)
            stereo.word(aac::kIidFrequencyWords, band ? 0 : 4);
        // The length has four bits, so the stereo data must stay short.
        std::string extension = "1" + std::bitset<4>(stereo.bytes().size()).to_string();
        for (const uint8_t byte : stereo.bytes()) extension += std::bitset<8>(byte).to_string();
        return frameWith({.header = kHeader, .extension = extension.c_str()});
    };
    Listener listener(kLowComplexity22k);
    for (const bool many : {false, false, false, true, true, false}) listener.hear(frame(many));
    // A frame is 2048 samples in two channels, so these are the last three frames, which contain
    // both changes of the band count. 10 dB is a factor of sqrt(10) in amplitude.
    for (size_t i = listener.all.size() - 3 * 4096; i < listener.all.size(); i += 2) {
        ASSERT_NEAR(listener.all[i], listener.all[i + 1] * std::sqrt(10), 0.1) << i;
    }
}

}  // namespace

/*
 * Tests the AAC decoder on frames and configurations written bit by bit. FrameWriter makes the
 * frame, Listener decodes it and keeps the result, and the expected sound follows from a formula
 * or from ratios between channels and frames. Since a frame sounds only with the overlap of the
 * one before, most tests send a frame at least twice. The cases go from configurations, through
 * the results of single frames, to mixing, the stereo tools and prediction.
 */
#include <gtest/gtest.h>

#include <optional>

#include "tests/media/sound/aac/frame_writer.h"

namespace {

using enum FrameWriter::Element;
using enum AacResult;

// The second frame's sound, when the same one comes twice.
Floats soundOf(const FrameWriter& frame, const AacOptions& options = {6, true}) {
    Listener listener(kLowComplexity44k, options);
    // The first frame only fills the overlap; the second sounds.
    for (int i = 0; i < 2; i++) EXPECT_EQ(listener.hear(frame.end()), kOk);
    return listener.last;
}

FrameWriter& programConfig(
    FrameWriter& bits) {  // two front elements, one behind, one of low frequencies, a comment
    bits.u(10, 0).u(4, 2).u(4, 0).u(4, 1).u(2, 1).u(3, 1).u(4, 1).bits("1 0000 0 1 000");
    // Fifteen zero bits are the three elements in front and behind, five bits each, all of one
    // channel. With the low one that makes the four channels expected in AacConfig.Forms. The
    // comment starts at a whole byte, and its bits are all ones, so that a reader who skips the
    // alignment goes wrong.
    return bits.u(15, 0).u(4, 0).u(4, 0).u(5, 0).align().u(8, 2).u(16, 0xFFFF);
}

TEST(AacConfig, Forms) {
    using enum AacConfigRecord::Sbr;
    // Type 2, rate index 3 for 48000 Hz, and 0 channels, which means that a program configuration
    // follows.
    FrameWriter withProgram = FrameWriter().bits("00010 0011 0000 000");
    // A record starts with five bits of type, four of rate index and four of channels: 12 10 is
    // 00010 0100 0010, type 2 at 44100 Hz in stereo. Type 5 in front, as in 2B 92, is followed by
    // the base rate, the channels, the extension's rate and only then the base type. Index 15 puts
    // the rate itself into 24 bits; index 13 is accepted, with a rate of 0.
    const struct {
        Bytes bytes;
        int type, rate, channels;
        AacConfigRecord::Sbr sbr;
        int extensionType, extensionRate;
    } cases[] = {
        {kLowComplexity44k, 2, 44100, 2, kUnknown, 0, 44100},
        {kMain44k, 1, 44100, 2, kUnknown, 0, 44100},
        {{0x2B, 0x92, 0x08, 0x00}, 2, 22050, 2, kPresent, 5, 44100},
        {{0x13, 0x90, 0x56, 0xE5, 0xA0}, 2, 22050, 2, kPresent, 5, 44100},
        {{0x12, 0x10, 0x56, 0xE5, 0x00}, 2, 44100, 2, kAbsent, 5, 44100},
        {{0xFF, 0xF1, 0x50, 0x80}, 2, 44100, 2, kUnknown, 2, 44100},
        {FrameWriter().bits("00010 1111").u(24, 50000).bits("0001 1 1").u(14, 9).bits("1 0").bytes(), 2,
         50000, 1, kUnknown, 0, 50000},
        {FrameWriter().bits("00010 1101 0001 000").bytes(), 2, 0, 1, kUnknown, 0, 0},
        {programConfig(withProgram).u(11, 0x2B7).bits("00101 1 0000").bytes(), 2, 48000, 4, kPresent, 5,
         96000},
    };
    for (const auto& test : cases) {
        AacConfigRecord c;
        // The difference of addresses is the index of the row, which tells a failure's case.
        EXPECT_EQ(aacDecoderParseConfig(test.bytes, c), kOk) << &test - cases;
        EXPECT_EQ(std::tuple(int(c.objectType), c.samplingFrequency, c.channelConfiguration, int(c.sbr),
                             int(c.extensionObjectType), c.extensionSamplingFrequency),
                  std::tuple(test.type, test.rate, test.channels, int(test.sbr), test.extensionType,
                             test.extensionRate));
    }

    // In turn: nothing, half a record, no channels and no program either, the extension flag set,
    // an ADTS header of type 3, and one cut short.
    std::vector<Bytes> refused = {
        {}, {0x12}, {0x12, 0x00}, {0x12, 0x11, 0x80}, {0xFF, 0xF1, 0x90, 0x80}, {0xFF, 0xF1, 0x50}};
    // The type fills the upper five bits, and the 2 begins rate index 4: type 4 gives 0x22.
    for (const int type : {0, 3, 4, 17, 22, 23, 29, 31})
        refused.push_back({uint8_t(type << 3 | 2), 0x10, 0, 0});
    for (const Bytes& bytes : refused) {
        AacConfigRecord config;
        EXPECT_EQ(aacDecoderParseConfig(bytes, config), kUnsupported) << testing::PrintToString(bytes);
    }
}

TEST(AacDecoder, TakesTheNearestRate) {
    // The limits lie a little below the middle of two rates: 9391 already takes 11025, though the
    // middle of 8000 and 11025 is 9512.5.
    for (const auto& [stated, taken] :
         {std::pair(0, 8000), {9390, 8000}, {9391, 11025}, {46008, 44100}, {46009, 48000}, {200000, 96000}}) {
        Listener listener(kLowComplexity44k);
        ASSERT_EQ(listener.decoder.applyConfig({AacObjectType::kLowComplexity, stated, 1}), kOk);
        // A refused configuration must leave the one before in force, which the rate below shows.
        EXPECT_EQ(listener.decoder.applyConfig({AacObjectType::kLowComplexity, 44100, 65}), kUnsupported);
        listener.hear(FrameWriter().silence().end());
        EXPECT_EQ(listener.info.samplingRate, taken);
    }
}

TEST(AacDecoder, ResultsOfFrames) {
    const auto single = [](int gain = 100) { return FrameWriter().element(kSingle).u(8, gain); };
    // Writes a value by the escape of codebook 11: `ones` one bits, a zero, then ones + 4 bits,
    // here all set. Eight ones give 2^12 + 4095 = 8191, the largest value allowed; nine are
    // refused.
    const auto escape = [&](int ones) {
        FrameWriter frame = single().longWindow(1).section(11, 1).word(aac::kScaleFactorWords, 0).noTools();
        // Codebook 11 codes pairs as 17 * first + second, and a 16 calls for an escape. The table
        // is indexed by codebook less one. The bit after the word is the sign.
        frame.word(aac::kSpectrumWords[10], 16 * 17)
            .u(1, 0)
            .u(unsigned(ones + 1), -2)
            .u(unsigned(ones + 4), -1);
        return frame.word(aac::kSpectrumWords[10], 0).end();
    };
    FrameWriter tooMany, program = FrameWriter().u(3, kProgram);
    // One channel more than the 64 that a frame may have.
    for (int i = 0; i < 65; i++) tooMany.silence();
    // Many broken frames end in 32 zero bits, so that they fail for the fault that is meant and
    // not because the data run out. Scale factors start at the gain, so 255 with a step of 1 is
    // the first too high and 0 with a step of -1 the first too low.
    const struct {
        const char* what;
        Bytes frame;
        AacResult result;
        bool isMain = false;
    } cases[] = {
        {"silence in four bytes", FrameWriter().silence().end(), kOk},
        {"a program configuration", programConfig(program).silence().end(), kOk},
        {"long-term prediction", single().u(4, 0).u(6, 1).bits("1 1").u(15, -1).lowestLine().end(), kOk},
        {"the same for a pair",
         FrameWriter().element(kPair).u(11, 1 << 10).bits("1 0 1").u(14, -1).u(2, 0).u(22, 0).end(), kOk},
        {"the longest escape", escape(8), kOk},
        {"nothing", {}, kIncomplete},
        {"no end", FrameWriter().silence().u(3, kSingle).bytes(), kIncomplete},
        {"empty sections up to the end", single().longWindow(9).u(32, 0).bytes(), kIncomplete},
        {"65 channels", tooMany.end(), kIncomplete},
        {"coupling", FrameWriter().silence().element(kCoupling).end(), kUnsupported},
        {"gain control", single().longWindow(0).bits("001").end(), kUnsupported},
        {"no channel", FrameWriter().fill({0, 0}).element(kData).u(9, 0).end(), kMalformed},
        {"the reserved bit", single().u(11, 1 << 10).noTools().end(), kMalformed},
        {"50 long bands", single().longWindow(50).u(32, 0).end(), kMalformed},
        {"15 short bands", single().bits("0 10 0 1111").u(32, 0).end(), kMalformed},
        {"codebook 12", single().longWindow(1).section(12, 1).u(32, 0).end(), kMalformed},
        {"intensity alone", single().longWindow(1).section(15, 1).u(32, 0).end(), kMalformed},
        {"a section too long", single().longWindow(2).section(0, 3).noTools().end(), kMalformed},
        {"scale factor 256",
         single(255).longWindow(1).section(1, 1).word(aac::kScaleFactorWords, 1).u(32, 0).end(), kMalformed},
        {"scale factor -1",
         single(0).longWindow(1).section(1, 1).word(aac::kScaleFactorWords, -1).u(32, 0).end(), kMalformed},
        {"mid and side 3", FrameWriter().element(kPair).u(1, 1).longWindow(0).u(2, 3).u(22, 0).end(),
         kMalformed},
        {"an escape too long", escape(9), kMalformed},
        {"pulses in short windows", single().bits("0 10 0 0000 0000000 1").u(32, 0).end(), kMalformed},
        {"pulses past the end",
         single().longWindow(0).bits("1 11").u(6, 48).u(18, -1).u(18, -1).u(2, 0).end(), kMalformed},
        {"reset group 30", single().u(10, 0).bits("1 1 11110").noTools().end(), kOk, true},
        {"reset group 31", single().u(10, 0).bits("1 1 11111").noTools().end(), kMalformed, true},
        {"reset group 0", single().u(10, 0).bits("1 1 00000").noTools().end(), kMalformed, true},
    };
    for (const auto& test : cases) {
        Listener listener(test.isMain ? kMain44k : kLowComplexity44k);
        // This result is not checked: even a good first frame brings no sound, so only the second
        // can show whether there is any.
        listener.hear(test.frame);
        EXPECT_EQ(listener.hear(test.frame), test.result) << test.what;
        EXPECT_EQ(listener.last.empty(), test.result != kOk) << test.what;
    }
}

TEST(AacDecoder, TheFirstFrameIsSilentAndNoMoreIsWrittenThanFits) {
    // A gain of 200 scales by 2^((200 - 100) / 4) = 2^25. The silent element makes a second
    // channel.
    const Bytes frame = FrameWriter().element(kSingle).u(8, 200).longWindow(1).lowestLine().silence().end();
    Listener listener(kLowComplexity44k);
    for (int round = 0; round < 2; round++) {
        listener.hear(frame);
        // The first frame already tells its format, although it writes nothing.
        EXPECT_EQ(std::tuple(listener.info.channels, listener.info.samplesPerChannel, listener.info.written),
                  std::tuple(2, 1024, 0u));
        // Had this refused frame touched the overlap, the sound of the next one would differ from
        // the formula below.
        listener.hear(FrameWriter().silence().element(kCoupling).end());  // leaves no trace
        listener.hear(frame);
        // Setting options starts the decoder afresh, so the second round is silent at first again.
        listener.decoder.setOptions({});
    }
    // Each round gives one frame of sound: 2 * 1024 samples in two channels.
    EXPECT_EQ(listener.all.size(), 4096u);

    // Line 0 is 2^25: the first half of its cosine under the rising sine, and the second under the falling
    // one.
    for (const int n : {0, 300, 1023}) {
        const auto windowed = [](double t) {
            return std::sin(M_PI * (t + 0.5) / 2048) * std::cos(M_PI * (t + 512.5) / 2048);
        };
        // Channels alternate, so 2 * n is the first one. The transform scales by 2 / 2048, which
        // turns 2^25 into 32768.
        EXPECT_NEAR(listener.last[2 * n], 32768 * (windowed(n) + windowed(n + 1024)), 0.05);
    }

    listener.hear(frame);
    // An odd size ends between the two channels of a sample; still the room is filled to the end.
    Floats room(251);
    listener.decoder.beginFrame(frame);
    EXPECT_EQ(listener.decoder.decodeFrame(room).written, 251u);
    EXPECT_EQ(room, Floats(listener.all.begin(), listener.all.begin() + 251));
    EXPECT_EQ(listener.decoder.setOptions({65, true}), kUnsupported);
}

TEST(AacDecoder, ChannelsAreOrderedOrMixed) {
    // The weights are in the frame's order, where the centre comes first. In the rows that only
    // reorder, {0, 1}, {0, 0, 1}, {1} puts left and right before it. A negative number of channels
    // gives no sound, but no error either.
    const struct {
        int channels, most;
        std::vector<std::vector<double>> weights;  // for each output, of the channels
    } cases[] = {
        {2, 1, {{1, 1}}},
        {3, 2, {{0.7071, 1, 0}, {0.7071, 0, 1}}},
        {4, 2, {{0.7071, 1, 0, 0.5}, {0.7071, 0, 1, 0.5}}},
        {5, 1, {{0.7071, 1, 1, 0.5, 0.5}}},
        {6, 2, {{0.7071, 1, 0, 0.5, 0, 0.3535534}, {0.7071, 0, 1, 0, 0.5, 0.3535534}}},
        {7, 2, {{0.7071, 1, 0, 0.5, 0, 0.5, 0}, {0.7071, 0, 1, 0, 0.5, 0, 0.5}}},
        {6, 4, {{0, 1}, {0, 0, 1}, {1}, {0, 0, 0, 1}}},
        {8, 64, {{0, 1}, {0, 0, 1}, {1}, {0, 0, 0, 0, 0, 1}, {0, 0, 0, 1}, {0, 0, 0, 0, 1}}},
        {2, -3, {}},
    };
    const auto add = [](FrameWriter & frame, int channel) -> auto& {  // each twice as loud as the one before
        // Four steps of gain double the sound, so channel i carries 2^i units and a channel in the
        // wrong place changes the sum.
        return frame.element(kSingle).u(8, 160 + 4 * channel).longWindow(1).lowestLine();
    };
    FrameWriter alone;
    const float unit = soundOf(add(alone, 0))[0];
    for (const auto& test : cases) {
        FrameWriter frame;
        for (int channel = 0; channel < test.channels; channel++) add(frame, channel);
        const Floats sound = soundOf(frame, {test.most, true});
        ASSERT_EQ(sound.size(), 1024 * test.weights.size());
        for (size_t output = 0; output < test.weights.size(); output++) {
            // A mix is divided by the sum of its weights. Channels of 1 and 2 units with weights 1
            // and 1 give 3 / 2, and three into two give (0.7071 + 2) / 1.7071 on the left.
            double sum = 0, total = 0;
            for (size_t i = 0; i < test.weights[output].size(); i++)
                sum += test.weights[output][i] * (1 << i), total += test.weights[output][i];
            // The outputs alternate, so the first samples hold one value of each.
            EXPECT_NEAR(sound[output] / unit, sum / total, 1e-4) << test.channels << " into " << test.most;
        }
    }
}

TEST(AacDecoder, StereoTools) {
    const auto pair = [](const char* mask) {
        // Both channels share one window of one band. The mask is 00 for none, 01 with a bit for
        // each band, or 10 for all bands.
        return FrameWriter().element(kPair).u(1, 1).longWindow(1).bits(mask);
    };
    // The right channel has no lines of its own: it is the left times 0.5^(position / 4), negated
    // for codebook 14. A mask bit for the band turns the sign again, but the mask for all bands
    // does not. So -4 in codebook 15 with its bit set gives -2.
    const auto intensity = [&](const char* mask, int codebook, int position) {
        return pair(mask)
            .u(8, 200)
            .lowestLine()
            .u(8, 0)
            .section(codebook, 1)
            .word(aac::kScaleFactorWords, position)
            .noTools();
    };
    // Four steps more gain make the right twice as loud. Only a band that is set in the mask has
    // the same noise on both sides.
    const auto noise = [&](const char* mask) { return pair(mask).u(8, 150).noise(1).u(8, 154).noise(1); };
    const struct {
        FrameWriter frame;
        // Empty where the sides have no fixed ratio.
        std::optional<double> rightToLeft;
    } cases[] = {{intensity("00", 15, 4), 0.5},
                 {intensity("01 1", 15, -4), -2},
                 {intensity("01 1", 14, 0), 1},
                 {intensity("10", 14, 8), -0.25},
                 {noise("10"), 2},
                 {noise("01 1"), 2},
                 {noise("01 0"), {}}};
    for (const auto& test : cases) {
        const Floats sound = soundOf(test.frame);
        // Two distant places in the frame: with a fixed ratio they agree, with separate noise they
        // do not.
        const double early = sound[201] / sound[200], late = sound[1601] / sound[1600];
        // Without an expected ratio this compares `early` with itself, and the next line decides.
        EXPECT_NEAR(early, test.rightToLeft.value_or(early), 1e-4) << &test - cases;
        EXPECT_EQ(std::abs(early - late) < 1e-4, test.rightToLeft.has_value()) << &test - cases;
    }
}

TEST(AacDecoder, PredictorsSurviveLongSilenceAndOverflow) {
    const auto predicted = [](int gain) {
        // The bits after the window say that prediction is on, that nothing is reset, and that the
        // one band uses it.
        return FrameWriter().element(kSingle).u(8, gain).u(4, 0).u(6, 1).bits("1 0 1").lowestLine().end();
    };
    // Twenty equal poles over the whole spectrum.
    FrameWriter ringing =
        FrameWriter().element(kSingle).u(8, 255).longWindow(42).section(1, 1).section(0, 31).u(5, 10);
    // After the scale factor: no pulses, then one filter of fine resolution over 63 bands, of
    // order 20, running upwards, with coefficients of four bits.
    ringing.word(aac::kScaleFactorWords, 0).bits("0 1 01 1 111111 10100 0 0");
    for (int i = 0; i < 20; i++) ringing.u(4, 7);
    // Symbol 80 is 2 * 27 + 2 * 9 + 2 * 3 + 2, which sets all four lines to 1.
    ringing.u(1, 0).word(aac::kSpectrumWords[0], 80);
    // Noise at the highest gain and the highest first step, in a band that the predictor follows.
    FrameWriter huge = FrameWriter()
                           .element(kSingle)
                           .u(8, 255)
                           .u(4, 0)
                           .u(6, 1)
                           .bits("1 0 1")
                           .section(13, 1)
                           .u(9, 511)
                           .noTools();

    // Each disturbance comes between the same steady tone: long silence lets the predictors' state
    // die away, the others drive it to its limits.
    for (const auto& [frame, count] :
         {std::pair(FrameWriter().silence().end(), 1500), {huge.end(), 9}, {ringing.end(), 2}}) {
        Listener listener(kMain44k), fresh(kMain44k);
        listener.hear(predicted(180));
        for (int i = 0; i < count; i++) ASSERT_EQ(listener.hear(frame), kOk);
        // Long enough for the disturbed decoder to settle to what a fresh one gives.
        for (int i = 0; i < 1000; i++) listener.hear(predicted(180)), fresh.hear(predicted(180));
        // Looks at all sound since the start, since one infinite value could stay in the
        // predictors' state.
        EXPECT_TRUE(std::ranges::all_of(listener.all, [](float sample) { return std::isfinite(sample); }));
        EXPECT_NEAR(listener.last[100] / fresh.last[100], 1, 0.5) << count;
    }
}

}  // namespace

/*
 * Tests the H.263 encoder from three sides: its streams are decoded and compared with its own
 * reconstruction, its bytes are compared with streams put together by hand, and its motion search,
 * rate control and source conversion are called directly. An encoder carries its reference,
 * picture count and rate state from one call to the next, so the expected values hold only for the
 * order of calls shown. Results of the last call stay in the wrapper's coded member.
 */
#include "media/video/h263/encoder/encoder.h"

#include <cstring>
#include <random>

#include "media/video/h263/encoder/source_conversion.h"
#include "tests/media/video/h263/scene.h"
#include "tests/media/video/h263/stream_writer.h"
#include "tests/media/video/kernel_sets.h"

namespace {

using Bytes = std::vector<uint8_t>;

struct Encoder {
    Encoder(int width, int height, const H263EncoderParams& params = {})
        : handle(h263EncoderCreate(width, height)), output(size_t((width + 15) * (height + 15) * 4 + 1024)) {
        h263EncoderSetParams(*handle, params);
    }
    Bytes encode(const SourcePicture& picture, const H263FrameRequest& request) {
        EXPECT_EQ(h263EncoderEncode(*handle, picture, request, output, coded), H263Result::kOk);
        // Empty when the encoder dropped the picture, which still counts as success.
        return Bytes(output.begin(), output.begin() + ptrdiff_t(coded.size));
    }

    std::unique_ptr<H263EncoderHandle> handle;
    Bytes output;
    H263CodedFrame coded;
};

// One row of pixels serves for the whole height, because the stride is 0. The picture points into
// this object's own pixels, so they must be declared first and the object must outlive every use
// of the picture; a temporary lasts just long enough for the call it is passed to.
struct Flat {
    Flat(int width, int height, uint8_t grey)
        : pixels(size_t(width * 3), grey), picture{SourceFormat::kBgr24, width, height, false, 0,
                                                   pixels.data()} {}

    Bytes pixels;
    SourcePicture picture;
};

bool shows(const CodecHandle& decoder, const FrameBuffer& frame) {
    const uint8_t* const planes[] = {decoder.planes.y, decoder.planes.u, decoder.planes.v};
    for (int i = 0; i < 3; i++) {
        const Plane& plane = frame.plane(i);
        for (int y = 0; y < plane.height; y++) {
            // The decoder and the frame have strides of their own, so only the visible part of
            // each row can be compared.
            const uint8_t* row = planes[i] + y * (i ? decoder.chromaStride : decoder.lumaStride);
            if (memcmp(row, plane.row(y), size_t(plane.width))) return false;
        }
    }
    return true;
}

TEST(H263Encoder, TheDecoderGetsItsReconstructionWithEveryKernelSet) {
    const struct {
        int width, height, pictures;
        H263EncoderParams params;
        int budget, quality;
    } cases[] = {
        {64, 48, 140, {}, 0, 80},
        {50, 35, 45, {.disposableCount = 2}, 0, 100},
        {17, 67, 45, {.disposableCount = 1, .fastMode = true}, 0, 0},
        {80, 64, 60, {}, 300, 0},
        {257, 18, 30, {.frameSkip = true, .minQuality = 70, .keyQpPolicy = false}, 200, 0},
        {1, 1, 3, {}, 1, 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        std::vector<Bytes> first;
        withEveryKernelSet([&] {
            Scene scene(test.width, test.height);
            Encoder encoder(test.width, test.height, test.params);
            const auto decoder = h263DecoderCreate(test.width, test.height);
            std::vector<Bytes> stream;
            for (int time = 0; time < test.pictures; time++) {
                // The first member asks for a key picture, here at 25 and again at 162 in a long
                // enough run, in the middle of the inter pictures.
                stream.push_back(
                    encoder.encode(scene.at(time), {time % 137 == 25, test.budget, test.quality, 15}));
                // A dropped picture has no bytes to decode, and both sides keep the picture they
                // had.
                if (stream.back().empty()) continue;
                ASSERT_EQ(h263DecoderDecode(*decoder, stream.back(), nullptr), H263Result::kOk);
                ASSERT_TRUE(shows(*decoder, encoder.handle->core->reconstruction())) << "picture " << time;
            }
            // The first kernel set's stream becomes the measure for the others, which must match
            // it byte for byte and not just look alike.
            if (first.empty()) first = stream;
            EXPECT_TRUE(stream == first);
        });
    }
}

TEST(H263Encoder, PicturesLookLikeTheirSourceAndTheSearchSavesBytes) {
    size_t bytes[2] = {};
    for (const bool fast : {false, true}) {
        Scene scene(96, 80);
        Encoder encoder(96, 80, {.fastMode = fast});
        const auto source = FrameBuffer::create(6, 5, 0, 0, 0);
        for (int time = 0; time < 12; time++) {
            const SourcePicture picture = scene.at(3 * time);
            bytes[fast] += encoder.encode(picture, {false, 0, 85, 15}).size();
            // Uses the encoder's own conversion, so the error measured is that of the coding
            // alone.
            h263::convertSource(picture, *source);
            const Plane &wanted = source->plane(0), &got = encoder.handle->core->reconstruction().plane(0);
            double squares = 0;
            for (int i = 0; i < 96 * 80; i++)
                squares += std::pow(wanted.row(i / 96)[i % 96] - got.row(i / 96)[i % 96], 2);
            EXPECT_LT(std::sqrt(squares / (96 * 80)), 4.5) << time;
        }
    }
    // Indexed by fast mode: the full search has to save more than a tenth of the bytes while both
    // keep to the same limit of error.
    EXPECT_LT(bytes[false], bytes[true] * 0.9);
}

TEST(H263Encoder, TheSearchFindsTheMotionThatMadeAMacroblock) {
    const auto reference = h263::createPicture(2, 2), source = h263::createPicture(2, 2);
    std::mt19937 random(3);
    for (int i = 0; i < 32 * 32; i++) reference->plane(0).row(i / 32)[i % 32] = uint8_t(random());
    // Some vectors below point outside: 7 half samples up from the top row needs samples from
    // above the picture.
    reference->extendBorders();
    const auto all = [](int16_t x, int16_t y) {
        return h263::MacroblockMotion{{{x, y}, {x, y}, {x, y}, {x, y}}};
    };
    using enum h263::MacroblockType;
    const h263::MacroblockChoice cases[] = {{kInter, all(0, 0)},
                                            {kInter, all(-8, 6)},
                                            {kInter, all(3, -7)},
                                            {kInter, all(4, 1)},
                                            {kInter4v, {{{-2, 0}, {0, -1}, {-1, -1}, {0, 0}}}}};
    for (const auto& made : cases) {
        // Writes the prediction into the source, so the vectors in the case match it exactly, and
        // in noise hardly anything else comes close. The search starts without knowing them.
        h263::predictMacroblock(h263::kernels(), *source, *reference, 1, 0, made.motion);
        const h263::MacroblockChoice found = h263::chooseMacroblock(*source, *reference, 1, 0, false);
        EXPECT_TRUE(found.type == made.type && found.motion == made.motion) << &made - cases;
        // Fast mode must stay at vector zero even where a perfect match lies elsewhere.
        EXPECT_TRUE(h263::chooseMacroblock(*source, *reference, 1, 0, true).motion == all(0, 0));
    }
}

TEST(H263Encoder, WritesTheBitsWorkedOutByHand) {
    // The 22 bits are the start code, 1 in 17 bits, and the version, 1 in 5 bits: 1 * 32 + 1 = 33.
    const auto header = [](int time, int type, bool deblocking) {
        return StreamWriter()
            .u(22, 33)
            .u(8, time)
            .u(3, 0)
            .u(8, 16)
            .u(8, 9)
            .u(2, type)
            .u(1, deblocking)
            .u(5, 8)
            .u(1, 0);
    };
    const H263FrameRequest request = {false, 0, 77, 15};  // quantiser 8
    Encoder encoder(16, 9, {.deblocking = true});
    // Grey 100 is luma 101; a chroma of 128 is written as 255.
    EXPECT_EQ(encoder.encode(Flat(16, 9, 100).picture, request),
              header(0, 0, true).flat({101, 101, 101, 101, 255, 255}).bytes());
    // With one disposable picture between references the types run 0, 2, 1, 2. The skipped picture
    // at time 2 leaves 101 as the reference, so the next differences are 103 - 101 = 2 and 104 -
    // 101 = 3, and a flat block's coefficient is 8 times that. In the intra macroblock 0x68 is
    // 104.
    h263EncoderSetParams(*encoder.handle, {.disposableCount = 1});
    EXPECT_EQ(encoder.encode(Flat(16, 9, 100).picture, request), header(1, 2, false).skipped().bytes());

    // Luma 103 leaves a coefficient of 16, which is within the dead zone.
    EXPECT_EQ(encoder.encode(Flat(16, 9, 102).picture, request), header(2, 1, false).skipped().bytes());
    // Luma 104 leaves 24: level 1. It differs by 768, so that intra coding wins.
    EXPECT_EQ(encoder.encode(Flat(16, 9, 103).picture, request), header(3, 2, false)
                                                                     .u(1, 0)
                                                                     .code("mcbpcP", 12)
                                                                     .code("cbpy", 0)
                                                                     .u(32, 0x68686868)
                                                                     .u(16, 0xFFFF)
                                                                     .bytes());
}

TEST(H263Encoder, HeadersNameTheSizeInTheShortestForm) {
    const struct {
        int width, height;
        // Cut to whole bytes for the comparison, so the last field may lack its lowest bits: 255
        // in 8 bits shows as 127 in 7, and 256 in 16 bits as 128 in 15. As 256 needs more than 8
        // bits, the width of 20 gets 16 as well.
        StreamWriter start;
    } cases[] = {{176, 144, StreamWriter().u(22, 33).u(8, 0).u(3, 3).u(7, 0b0000101)},
                 {200, 255, StreamWriter().u(22, 33).u(8, 0).u(3, 0).u(8, 200).u(7, 127)},
                 {20, 256, StreamWriter().u(22, 33).u(8, 0).u(3, 1).u(16, 20).u(15, 128)}};
    for (const auto& [width, height, start] : cases) {
        Bytes picture = Encoder(width, height).encode(Flat(width, height, 0).picture, {true, 0, 70, 15});
        picture.resize(start.bytes().size());
        EXPECT_EQ(picture, start.bytes()) << width;
    }
}

TEST(H263Encoder, TypesActivityAndRefresh) {
    const Flat black(32, 16, 0), white(32, 16, 255);
    Encoder encoder(32, 16, {.disposableCount = 2});
    // A mark that the first picture must leave alone, since it has no earlier one to be compared
    // with.
    encoder.coded.activity = -1;
    std::vector<int> types, activities;
    for (int time = 0; time < 8; time++) {
        encoder.encode((time < 6 ? black : white).picture, {time == 5, 0, 100, time == 7 ? 20.0f : 5.0f});
        types.push_back(int(encoder.coded.type));
        activities.push_back(encoder.coded.activity);
    }
    // The key picture asked for at time 5 starts the cycle anew, so two disposable ones follow it.
    EXPECT_EQ(types, (std::vector{0, 2, 2, 1, 2, 0, 2, 2}));
    EXPECT_EQ(activities, (std::vector{-1, 100, 100, 100, 100, 100, 42, 21}));

    // The first macroblock starts at the age of 12 and is due at 132.
    Encoder still(16, 16);
    std::vector<int> refreshed;
    for (int time = 0; time < 260; time++) {
        const Bytes picture = still.encode(Flat(16, 16, 0).picture, {false, 0, 100, 15});
        // The picture number lies behind 22 bits: its top two bits end the third byte and the
        // other six begin the fourth. With 260 pictures it also wraps around at 256.
        EXPECT_EQ((picture[2] << 6 | picture[3] >> 2) & 255, time & 255);
        // The header takes 58 bits and a skipped macroblock one more, which is 8 bytes; anything
        // longer holds a coded macroblock. The first entry is the first picture itself.
        if (picture.size() > 8) refreshed.push_back(time);
    }
    ASSERT_GE(refreshed.size(), 3u);
    EXPECT_EQ(refreshed[1], 120);
    EXPECT_LE(refreshed[2], 120 + 132);
}

TEST(H263Encoder, KeepsToItsBudget) {
    for (const int budget : {500, 1500}) {
        Scene scene(128, 96);
        Encoder encoder(128, 96);
        size_t bytes = 0;
        for (int time = 0; time < 39; time++)
            bytes += encoder.encode(scene.at(time), {false, budget, 0, 15}).size();
        EXPECT_NEAR(double(bytes) / 39, budget, budget * 0.1);
    }
}

TEST(H263Encoder, RateControlStepByStep) {
    h263::RateControl rate;
    rate.configure({8000, 4, 0, true});
    // Plays one row of two macroblocks and returns their quantisers. The wanted change is applied
    // at once, as an encoder would do when it codes the macroblock. The bits spent are a running
    // total for the picture, not those of the row alone.
    const auto row = [&](int64_t spent) {
        std::vector<int> quantisers;
        for (int i = 0; i < 2; i++) {
            rate.endMacroblock(rate.wantedChange());
            quantisers.push_back(rate.quantiser());
        }
        rate.endRow(spent);
        return quantisers;
    };
    rate.startFrame(false);
    EXPECT_EQ(row(20000), (std::vector{5, 5}));
    EXPECT_EQ(row(24000), (std::vector{5, 5}));  // key pictures keep their quantiser
    rate.endFrame(24000);

    rate.startFrame(true);                      // 16000 overdrawn: the target is half the budget
    EXPECT_EQ(row(4000), (std::vector{5, 5}));  // 2000 too many: 5 * (1 + 1.2 / 2)
    // The goal is 8, but a macroblock can change the quantiser by 2 at most: 5, 7, 8.
    EXPECT_EQ(row(8000), (std::vector{7, 8}));
    rate.endFrame(8000);
    // This picture used up just its own budget of 8000, so the 16000 are still owed; each dropped
    // picture pays back 8000, and the third need not be dropped.
    EXPECT_EQ((std::vector{rate.dropsFrame(), rate.dropsFrame(), rate.dropsFrame()}),
              (std::vector{true, true, false}));

    // The mean is that of 5, 5, 7 and 8 in the picture before.
    rate.startFrame(false);  // half of the mean, 6
    EXPECT_EQ(row(0), (std::vector{3, 3}));
    row(0);
    rate.endFrame(16000);
    rate.startFrame(false);
    EXPECT_EQ(row(0), (std::vector{3, 3}));
    row(0);
    rate.endFrame(16000);
    rate.startFrame(false);  // a key picture behind a key picture learns: 3 * 2.2
    EXPECT_EQ(rate.quantiser(), 7);
    rate.setCoarsest(2);
    // The limit is applied when a picture starts, and it overrides what was learned.
    rate.startFrame(false);
    EXPECT_EQ(rate.quantiser(), 2);
}

TEST(H263Encoder, SourcesOfEveryFormAndOddSize) {
    // Red, white and black above blue, white and white; the fourth byte means nothing.
    const Bytes top = {0, 0, 255, 9, 255, 255, 255, 9, 0, 0, 0, 9};
    const Bytes both = {0, 0, 255, 255, 255, 255, 0, 0, 0, 255, 0, 0, 255, 255, 255, 255, 255, 255};
    const auto frame = FrameBuffer::create(1, 1, 0, 0, 0);
    // The first three samples and the last of a row, so that both the picture and its extension to
    // the macroblock's edge are seen.
    const auto samples = [&](int plane, int y) {
        const uint8_t* row = frame->plane(plane).row(y);
        return Bytes{row[0], row[1], row[2], row[frame->plane(plane).width - 1]};
    };
    for (const auto format : {SourceFormat::kBgrx32, SourceFormat::kBgra32}) {
        ASSERT_TRUE(h263::convertSource({format, 3, 1, false, 12, top.data()}, *frame));
        // Row 15 lies far below a source of one row: the last row is repeated downwards and the
        // last pixel, black, to the right.
        EXPECT_EQ(samples(0, 15), (Bytes{81, 235, 16, 16}));
        // A chroma sample covers two pixels across: red has 90 and white 128, the mean of which is
        // 109.
        EXPECT_EQ(samples(1, 7), (Bytes{109, 128, 128, 128}));
        EXPECT_EQ(samples(2, 0), (Bytes{184, 128, 128, 128}));
    }
    // The flag means that the rows are stored from the bottom up, so the blue row, second in
    // memory, comes out on top.
    ASSERT_TRUE(h263::convertSource({SourceFormat::kBgr24, 3, 2, true, 9, both.data()}, *frame));
    EXPECT_EQ(samples(0, 0), (Bytes{40, 235, 235, 235}));
    EXPECT_EQ(samples(0, 9), (Bytes{81, 235, 16, 16}));
    // The mean over two rows: blue 240, white 128, red 90 and white 128 give 146.
    EXPECT_EQ(samples(1, 0), (Bytes{146, 128, 128, 128}));
}

TEST(H263Encoder, Refusals) {
    Encoder encoder(16, 16);
    Flat flat(16, 16, 50);
    const auto result = [&](const SourcePicture& picture, size_t room) {
        Bytes output(room);
        return h263EncoderEncode(*encoder.handle, picture, {}, output, encoder.coded);
    };
    EXPECT_EQ(result(Flat(17, 16, 0).picture, 100), H263Result::kUnsupportedSource);
    // A picture of 14 bytes is still refused 16 bytes of room; 17 is the least that is accepted
    // here.
    for (const size_t room : {0, 4, 16}) EXPECT_EQ(result(flat.picture, room), H263Result::kOutputFull);
    EXPECT_EQ(result(flat.picture, 17), H263Result::kOk);
    EXPECT_EQ(encoder.coded.size, 14u);
    // None of the refused calls has moved the encoder on, or this picture would be an inter one.
    EXPECT_EQ(encoder.coded.type, H263PictureType::kIntra);  // still the first picture
    for (const int format : {0, 4}) {
        flat.picture.format = SourceFormat(format);
        EXPECT_EQ(result(flat.picture, 100), H263Result::kUnsupportedSource);
    }

    const H263EncoderParams params = {.size = 27, .disposableCount = 5};
    EXPECT_EQ(h263EncoderSetParams(*encoder.handle, params), H263Result::kWrongBlockSize);
    EXPECT_EQ(h263EncoderCreate(0, 16), nullptr);
}

}  // namespace

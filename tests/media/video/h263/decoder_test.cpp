/*
 * Decodes pictures written code by code and compares the planes with samples worked out apart from
 * the decoder: by hand, from the cosine formula, or from a plain model of half-sample motion.
 * Pictures within a test build on each other, because an inter picture starts from the reference
 * that earlier ones left, so the order of the decodes matters. Tests of filters, transforms and
 * motion run once for each kernel set and expect the same numbers from all of them.
 */
#include <cmath>
#include <numbers>
#include <random>

#include "media/video/h263/h263.h"
#include "tests/media/video/h263/stream_writer.h"
#include "tests/media/video/kernel_sets.h"

namespace {

using enum StreamWriter::Type;
using Samples = std::vector<int>;
// The order counts: tests take every number from kIntraMacroblock up as intra, which has no vector
// but a DC byte for each block.
constexpr int kInterMacroblock = 0, kInterQ = 1, kInter4v = 2, kIntraMacroblock = 3, kIntraQ = 4;

struct Decoder {
    Decoder(int width, int height) : handle(h263DecoderCreate(width, height)) {}

    H263Result decode(const std::vector<uint8_t>& bytes) {
        return h263DecoderDecode(*handle, bytes, nullptr);
    }
    void show(const StreamWriter& picture) { ASSERT_EQ(decode(picture.bytes()), H263Result::kOk); }
    // Planes hold whole macroblocks, so coordinates may lie beyond the picture's edge: a picture
    // of 20 x 9 has 32 x 16 luma samples to read.
    int y(int column, int row) const { return handle->planes.y[row * handle->lumaStride + column]; }
    int u(int column, int row) const { return handle->planes.u[row * handle->chromaStride + column]; }
    int v(int column, int row) const { return handle->planes.v[row * handle->chromaStride + column]; }
    Samples area(int left, int top, int width, int height) const {
        Samples samples;
        for (int i = 0; i < width * height; i++) samples.push_back(y(left + i % width, top + i / width));
        return samples;
    }

    std::unique_ptr<H263DecoderHandle> handle;
};

TEST(H263Decoder, IntraBlocksLandInTheirPlaces) {
    withEveryKernelSet([] {
        Decoder decoder(20, 9);
        StreamWriter picture(kIntra, 20, 9);
        // An intra DC byte of 255 stands for 128, which is why the fourth block is expected to be
        // 128.
        picture.code("mcbpcI", 8).code("mcbpcI", 8).flat({10, 20, 30, 255, 50, 60});  // behind stuffing
        // Level 1 at quantiser 10 is 29: a cosine of 29 / (4 * sqrt 2) along the rows, then down the columns.
        picture.macroblock(kIntraMacroblock, 0b110000).u(8, 100).code("tcoef", 58).u(1, 0);
        // The DC value fills place 0, so a run of 1 skips place 1 (across) and lands on place 2
        // (down). The sign bit is set, hence the rise from 95 to 105 where the block before falls.
        // The four bytes of 1 are blocks without coefficients.
        picture.u(8, 100).code("tcoef", 61).u(1, 1).u(8, 1).u(8, 1).u(8, 1).u(8, 1);
        decoder.show(picture);
        // These four samples meet at (8, 8), so each comes from another luma block.
        EXPECT_EQ(decoder.area(7, 7, 2, 2), (Samples{10, 20, 30, 128}));
        EXPECT_EQ((Samples{decoder.u(7, 7), decoder.v(0, 0)}), (Samples{50, 60}));
        EXPECT_EQ(decoder.area(16, 5, 8, 1), (Samples{105, 104, 103, 101, 99, 97, 96, 95}));
        EXPECT_EQ(decoder.area(27, 0, 1, 8), (Samples{95, 96, 97, 99, 101, 103, 104, 105}));
    });
}

// The textbook's transform of one coefficient, at a place of the zigzag scan.
double basis(int place, int x, int y) {
    // Diagonals of the zigzag hold 1, 2, up to 8 and back down to 1 places. The loop takes whole
    // diagonals off until the rest lies within one: place 2 loses the first diagonal and becomes
    // step 1 of diagonal 1, which is across 0, down 1.
    int diagonal = 0;
    while (place >= 8 - std::abs(7 - diagonal)) place -= 8 - std::abs(7 - diagonal++);
    // Past diagonal 7 a coordinate can no longer start at 0. Place 36 is the first of diagonal 8
    // and so gets step 1: across 1, down 7.
    const int step = std::max(0, diagonal - 7) + place;
    const int across = diagonal & 1 ? diagonal - step : step, down = diagonal - across;
    const auto wave = [](int frequency, int at) {
        return frequency ? std::cos((2 * at + 1) * frequency * std::numbers::pi / 16) / 2 : std::sqrt(0.125);
    };
    return wave(across, x) * wave(down, y);
}

TEST(H263Decoder, EveryEventIsItsCosine) {
    for (const auto& [symbol, row] : StreamWriter::table("tcoef")) {
        if (row[1] == "ESCAPE") continue;
        // Signs alternate with the symbol number, so both get tested without a second pass over
        // the table.
        const bool last = row[1] == "1", negative = symbol & 1;
        StreamWriter picture(kInter, 16, 16, 21);
        picture.macroblock(kInterMacroblock, 0b100000).difference(0, 0).code("tcoef", symbol).u(1, negative);
        // An event that is not the last needs a successor; one of level 0 closes the block and
        // adds nothing.
        if (!last) picture.longEscape(true, 0, 0);
        Decoder decoder(16, 16);  // whose first reference is 127 all over
        decoder.show(picture);
        // Quantiser 21 is odd, so no 1 is taken off: level 1 gives 63. The run is itself the
        // place, as an inter block begins at place 0.
        const double coefficient = 21 * (2 * std::stoi(row[3]) + 1) * (negative ? -1 : 1);
        for (int i = 0; i < 64; i++) {
            ASSERT_NEAR(decoder.y(i % 8, i / 8), 127 + coefficient * basis(std::stoi(row[2]), i % 8, i / 8),
                        0.6)
                << "symbol " << symbol;
        }
    }
}

TEST(H263Decoder, EveryPatternCodesItsBlocks) {
    for (int type = 0; type <= 6; type++) {  // 5 and 6: the two types of intra pictures
        for (int pattern = 0; pattern < 64; pattern++) {
            // Types 5 and 6 become 3 and 4 again, this time inside an intra picture, whose
            // macroblock codes come from another table.
            const int coded = type > kIntraQ ? type - 2 : type;
            StreamWriter picture(type > kIntraQ ? kIntra : kInter, 16, 16, 20);
            picture.macroblock(coded, pattern);
            // The quantiser change sits between the pattern and the vectors; elsewhere the decoder
            // would read vector bits as the change.
            if (coded == kInterQ || coded == kIntraQ) picture.u(2, 2);
            for (int i = 0; coded < kIntraMacroblock && i < (coded == kInter4v ? 4 : 1); i++)
                picture.difference(0, 0);
            for (int block = 0; block < 6; block++) {
                // A DC of 127 equals the first reference, so a block without coefficients shows
                // 127 whether it is intra or inter.
                if (coded >= kIntraMacroblock) picture.u(8, 127);
                if (pattern & 32 >> block) picture.code("tcoef", 58).u(1, 0);
            }
            Decoder decoder(16, 16);
            decoder.show(picture);
            int changed = 0;
            for (const int corner : {decoder.y(0, 0), decoder.y(8, 0), decoder.y(0, 8), decoder.y(8, 8),
                                     decoder.u(0, 0), decoder.v(0, 0)}) {
                // Builds a number in the order of the pattern's bits, first luma block highest:
                // changes in the first block and in v alone give 100001, or 33.
                changed = 2 * changed + (corner != 127);
            }
            ASSERT_EQ(changed, pattern) << "type " << type;
        }
    }
}

TEST(H263Decoder, LevelsEscapesAndQuantisers) {
    const struct {
        const char* what;
        int version, quantiser, change;  // the code of DQUANT, or -1
        int levelBits, level, expected;
    } cases[] = {
        {"3 rounds to nothing", 1, 1, -1, 7, 1, 127},
        {"even quantiser: 29", 1, 10, -1, 7, 1, 131},
        {"the short form's lowest: -129", 1, 1, -1, 7, -64, 111},
        {"version 0: -257", 0, 1, -1, 8, -128, 95},
        {"the long form: 601", 1, 1, -1, 11, 300, 202},
        {"held at 255", 1, 31, -1, 11, 1023, 255},
        {"held at 0", 1, 31, -1, 11, -1024, 0},
        {"quantiser 0 counts as 1", 1, 0, -1, 7, 40, 137},
        {"less 1: 9 * 41", 1, 10, 0, 7, 20, 173},
        {"less 2: 8 * 41 - 1", 1, 10, 1, 7, 20, 168},
        {"plus 1: 11 * 41", 1, 10, 2, 7, 20, 183},
        {"plus 2: 12 * 41 - 1", 1, 10, 3, 7, 20, 188},
        {"not below 1", 1, 2, 1, 7, 20, 132},
        {"not above 31", 1, 30, 3, 7, 10, 208},
    };
    for (const auto& test : cases) {
        StreamWriter picture(kInter, 32, 16, test.quantiser, test.version);
        // The change is made by one macroblock and holds for the next.
        picture.macroblock(test.change < 0 ? kInterMacroblock : kInterQ, 0);
        if (test.change >= 0) picture.u(2, test.change);
        // A macroblock that is only stuffing follows, which the decoder must pass over without
        // counting it as the second one.
        picture.difference(0, 0).u(1, 0).code("mcbpcP", 20);
        picture.macroblock(kInterMacroblock, 0b100000).difference(0, 0).code("tcoef", 102);
        // Only version 1 has the bit that chooses between levels of 7 and 11 bits; version 0 has 8
        // bits and no choice.
        if (test.version) picture.u(1, test.levelBits == 11);
        picture.u(1, 1).u(6, 0).u(unsigned(test.levelBits), test.level);
        Decoder decoder(32, 16);
        decoder.show(picture);
        // A lone coefficient at place 0 adds an eighth of itself to every sample: 29 / 8 rounds to
        // 4, and 127 + 4 is 131. At quantiser 1, level 1 gives 3, and 3 / 8 rounds to 0.
        EXPECT_EQ(decoder.area(16, 0, 8, 8), Samples(64, test.expected)) << test.what;
    }
}

TEST(H263Decoder, ABlockThatRunsPastItsEndIsEmpty) {
    Decoder decoder(16, 16);
    StreamWriter picture(kInter, 16, 16);
    picture.macroblock(kInterMacroblock, 0b110000).difference(0, 0);
    // The first event takes place 5, so the second would take 6 + 60 = 66, past the last place,
    // 63. That drops the whole block, the first event included, and ends it although neither event
    // is marked last. The next code must then be read as the second block's.
    picture.longEscape(false, 5, 100).longEscape(false, 60, 100).code("tcoef", 58).u(1, 0);
    decoder.show(picture);
    EXPECT_EQ(decoder.area(0, 0, 8, 8), Samples(64, 127));
    EXPECT_EQ(decoder.area(8, 0, 8, 8), Samples(64, 131));
}

// 3 x 2 macroblocks of noise, and a copy from which any vector's samples can be worked out.
struct MotionTest {
    using Vector = std::array<int, 2>;

    MotionTest() {
        std::mt19937 random(1);
        StreamWriter picture(kIntra, 48, 32, 8);
        for (int i = 0; i < 6; i++) {
            picture.macroblock(kIntraMacroblock, 63);
            for (int block = 0; block < 6; block++) {
                // Each event moves on by at most 7 places, so eight of them reach place 56 at most
                // and no block runs past its end.
                picture.u(8, 60 + int(random() % 60));
                for (int n = 0; n < 8; n++)
                    picture.longEscape(n == 7, int(random() % 7), int(random() % 11) - 5);
            }
        }
        decoder.show(picture);
        reference.show(picture);
    }

    // Vectors count half samples. An odd one averages two neighbours, an even one takes the same
    // sample twice: at x = 0, vector 1 reads columns 0 and 1, vector 2 reads column 1 both times.
    // The shift rounds down for negative positions too, the clamp repeats the edge outside the
    // picture, and the 2 in the sum rounds the division by 4.
    int moved(bool chroma, int x, int y, Vector vector) const {
        int sum = 2;
        for (int i = 0; i < 4; i++) {
            const int column = std::clamp((2 * x + vector[0] + i % 2) >> 1, 0, chroma ? 23 : 47);
            const int row = std::clamp((2 * y + vector[1] + i / 2) >> 1, 0, chroma ? 15 : 31);
            sum += chroma ? reference.v(column, row) : reference.y(column, row);
        }
        return sum / 4;
    }
    void expectBlock(int left, int top, Vector vector, bool chroma = false) const {
        for (int i = 0; i < 64; i++) {
            const int x = left + i % 8, y = top + i / 8;
            ASSERT_EQ(chroma ? decoder.v(x, y) : decoder.y(x, y), moved(chroma, x, y, vector))
                << (chroma ? "chroma " : "luma ") << x << ", " << y << " by " << vector[0] << ", "
                << vector[1];
        }
    }

    // Both start with the same noise. Only the first decodes the pictures under test, so the
    // second still holds the samples they were predicted from.
    Decoder decoder{48, 32}, reference{48, 32};
};

TEST(H263Decoder, EveryVectorAlsoOutsideThePicture) {
    withEveryKernelSet([] {
        MotionTest test;
        // Chroma has half the resolution, so only multiples of 4 keep their exact place; the
        // others go to a half sample, which is an odd number: 5 and 6 both become 3, and -1 stays
        // -1.
        const auto halved = [](int v) {
            return v % 4 == 0 ? v / 2 : (v < 0 ? -1 : 1) * (std::abs(v) / 2 | 1);
        };
        for (int x = -32; x < 32; x++) {
            // Any four values of x in a row give all four pairings of whole and half samples
            // across and down: 0 goes with -1, 1 with -2, 2 with 2 and 3 with 3.
            const int y = x & 2 ? x : -1 - x;
            // Disposable, so that the next round is predicted from the noise again and not from
            // this result.
            StreamWriter picture(kDisposable, 48, 32);
            // The four skipped macroblocks count as vectors of zero, so the last one is predicted
            // as zero and its difference is its vector.
            picture.macroblock(kInterMacroblock, 0).difference(x, y).skipped(4);
            picture.macroblock(kInterMacroblock, 0).difference(x, y);
            test.decoder.show(picture);
            test.expectBlock(0, 0, {x, y});
            test.expectBlock(40, 24, {x, y});
            test.expectBlock(0, 0, {halved(x), halved(y)}, true);
            test.expectBlock(16, 8, {halved(x), halved(y)}, true);
            test.expectBlock(16, 8, {0, 0});
        }
    });
}

TEST(H263Decoder, VectorsArePredictedFromTheirNeighbours) {
    withEveryKernelSet([] {
        MotionTest test;
        StreamWriter picture(kInter, 48, 32);
        picture.macroblock(kInterMacroblock, 0).difference(16, -20);
        picture.macroblock(kInter4v, 0)
            .difference(31, -20)
            .difference(20, 0)
            .difference(4, -2)
            .difference(0, 1);
        picture.flat(9);
        picture.macroblock(kInterMacroblock, 0).difference(1, 1);
        picture.macroblock(kInter4v, 0).difference(0, 0).difference(1, 1).difference(0, 0).difference(-3, 0);
        picture.macroblock(kInterMacroblock, 0).difference(2, 3);
        test.decoder.show(picture);

        test.expectBlock(0, 0, {16, -20});
        test.expectBlock(16, 0, {-17, 24});      // from the left alone; 47 and -40 wrap
        test.expectBlock(24, 0, {3, 24});        // from block 0
        test.expectBlock(16, 8, {7, 22});        // of (16, -20), (-17, 24), (3, 24)
        test.expectBlock(24, 8, {3, 25});        // of (7, 22), (-17, 24), (3, 24)
        // Sixteen units of the sum of four vectors make one whole chroma sample. 95 is 5 and
        // 15/16, which rounds to 6 samples or 12 halves; -4 is a quarter sample and goes to a
        // half.
        test.expectBlock(8, 0, {-1, 12}, true);  // the sums are -4 and 95
        test.expectBlock(0, 16, {8, 1});         // of nothing, (16, -20), (7, 22)
        test.expectBlock(16, 16, {7, 1});        // of (8, 1), (7, 22) and an intra macroblock
        test.expectBlock(24, 16, {4, 2});        // of (7, 1), (3, 25), nothing
        // Of (8, 1), (7, 1), (4, 2), all from this row of macroblocks.
        test.expectBlock(16, 24, {7, 1});
        // Of (7, 1), (7, 1), (4, 2), and then 3 less across.
        test.expectBlock(24, 24, {4, 1});
        test.expectBlock(32, 16, {2, 3});  // of (4, 2), an intra macroblock and nothing
    });
}

TEST(H263Decoder, OnlyWholeReferencePicturesAreKept) {
    Decoder decoder(32, 16);
    // Skips every macroblock and so shows the reference as it is, whatever was last on show.
    const StreamWriter same = StreamWriter(kInter, 32, 16).skipped(2);
    decoder.show(StreamWriter(kIntra, 32, 16).flat(10).flat(10));
    decoder.show(StreamWriter(kDisposable, 32, 16).flat(20).flat(20));
    EXPECT_EQ(decoder.y(0, 0), 20);

    std::vector<uint8_t> cut = StreamWriter(kIntra, 32, 16).flat(30).flat(30).bytes();
    // The missing byte belongs to the second macroblock, so the first has been decoded by the time
    // the data runs out.
    cut.pop_back();
    EXPECT_EQ(decoder.decode(cut), H263Result::kOutOfData);
    EXPECT_EQ(decoder.y(0, 0), 20);  // nor is the picture on show touched

    // 10 and not 20 or 30: neither the disposable picture nor the cut one has become the
    // reference.
    decoder.show(same);
    EXPECT_EQ(decoder.y(0, 0), 10);
    decoder.show(StreamWriter(kInter, 32, 16).skipped().flat(40));
    decoder.show(same);
    EXPECT_EQ(decoder.area(15, 0, 2, 1), (Samples{10, 40}));
}

TEST(H263Decoder, HeadersAndResults) {
    const auto header = [](int start, int version, int size) {
        return StreamWriter().u(17, start).u(5, version).u(8, 77).u(3, size);
    };
    const auto rest = [](StreamWriter start, int type) { return start.u(2, type).u(1, 0).u(5, 9); };
    const StreamWriter small = header(1, 1, 1).u(16, 16).u(16, 16);
    const struct {
        StreamWriter picture;
        H263Result result;
        // In the first case two extra bytes, each behind a set bit, come before the 0 that ends
        // the header. Where a size is given beside an error, the header is sound and the fault
        // lies in the macroblocks. The last case has as many macroblocks as the decoder, yet 15
        // rows are still another size.
        int width, height;  // 0: the header does not parse
    } cases[] = {
        {rest(small, 1).u(9, 0x1FF).u(9, 0x100).u(1, 0).skipped(), H263Result::kOk, 16, 16},
        {StreamWriter().u(16, 0), H263Result::kMalformed, 0, 0},
        {rest(header(3, 1, 2), 0).u(1, 0), H263Result::kMalformed, 0, 0},
        {rest(header(1, 2, 2), 0).u(1, 0), H263Result::kMalformed, 0, 0},
        {rest(header(1, 1, 7), 0).u(1, 0), H263Result::kMalformed, 0, 0},
        {rest(small, 3).u(1, 0).skipped(), H263Result::kMalformed, 0, 0},
        {header(1, 1, 1).u(16, 16), H263Result::kOutOfData, 0, 0},
        {rest(small, 0).u(1, 0).u(24, 0), H263Result::kMalformed, 16, 16},
        {rest(small, 0).u(1, 0).code("mcbpcI", 8), H263Result::kOutOfData, 16, 16},
        {rest(header(1, 0, 2), 0).u(1, 0), H263Result::kOtherSize, 352, 288},
        {rest(header(1, 1, 3), 0).u(1, 0), H263Result::kOtherSize, 176, 144},
        {rest(header(1, 1, 4), 0).u(1, 0), H263Result::kOtherSize, 128, 96},
        {rest(header(1, 1, 5), 0).u(1, 0), H263Result::kOtherSize, 320, 240},
        {rest(header(1, 1, 6), 0).u(1, 0), H263Result::kOtherSize, 160, 120},
        {StreamWriter(kIntra, 16, 15).flat(1), H263Result::kOtherSize, 16, 15},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        H263PictureInfo info;
        EXPECT_EQ(h263DecoderParseHeader(test.picture.bytes(), info) == H263Result::kOk, test.width > 0);
        EXPECT_EQ(std::pair(info.width, info.height), std::pair(test.width, test.height));
        EXPECT_EQ(Decoder(16, 16).decode(test.picture.bytes()), test.result);
    }
    EXPECT_EQ(h263DecoderCreate(65535, 65535), nullptr);
    // A width of 0 leaves no macroblocks to read, so the header alone is a whole picture.
    EXPECT_EQ(Decoder(0, 5).decode(StreamWriter(kIntra, 0, 5, 1, 1, true).bytes()), H263Result::kOk);
    EXPECT_EQ(h263DecoderSetOption(*Decoder(16, 16).handle, {16}), H263Result::kWrongBlockSize);
}

TEST(H263Decoder, PostFilterSmoothsWhatIsShownOnly) {
    // Across the edge, (20 - 4 * 20 + 4 * 30 - 30) / 8 is 3. At quantiser 31 the inner samples
    // move by 3 and the outer ones by 1. At quantiser 4 the strength is 2, which 3 exceeds, so the
    // move shrinks to 1 and the outer samples stay; at quantiser 1 nothing is left of it.
    const Samples step = {20, 20, 30, 30}, smooth = {21, 23, 27, 29};
    const struct {
        H263PostFilter mode;
        bool asked;
        int quantiser;
        Samples expected;
    } cases[] = {
        {H263PostFilter::kByHeader, true, 31, smooth}, {H263PostFilter::kByHeader, false, 31, step},
        {H263PostFilter::kAlways, false, 31, smooth},  {H263PostFilter::kNever, true, 31, step},
        {H263PostFilter::kAlways, true, 1, step},      {H263PostFilter::kAlways, true, 4, {20, 21, 29, 30}}};
    withEveryKernelSet([&] {
        for (const auto& test : cases) {
            SCOPED_TRACE(&test - cases);
            Decoder decoder(32, 16);
            h263DecoderSetOption(*decoder.handle, {.postFilter = test.mode});
            StreamWriter picture(kIntra, 32, 16, test.quantiser, 1, test.asked);
            decoder.show(picture.flat({20, 20, 30, 30, 20, 1}).flat(30));
            // The same numbers must come back after copies of the picture. Had the filter touched
            // the reference, each copy would be smoother than the last. The copies name quantiser
            // 15, but skipped macroblocks are filtered by the one they were coded with.
            for (const auto type : {kDisposable, kInter, kInter}) {
                EXPECT_EQ(decoder.area(3, 6, 1, 4), test.expected);
                EXPECT_EQ(decoder.area(14, 1, 4, 1), test.expected);
                EXPECT_EQ((Samples{decoder.u(6, 7), decoder.u(7, 7), decoder.u(8, 7), decoder.u(9, 7)}),
                          test.expected);
                decoder.show(
                    StreamWriter(type, 32, 16, 15, 1, test.asked).skipped(2));  // keeps its quantisers
            }
        }
    });
}

TEST(H263Decoder, ConvertsOnlyIntoAFullColourBitmap) {
    Decoder decoder(3, 1);
    std::vector<uint32_t> pixels(4);
    BitmapDescriptor bitmap = {RgbFormat::kRgb565, 4, 1, 16, pixels.data()};
    const std::vector<uint8_t> grey = StreamWriter(kIntra, 3, 1).flat({126, 1, 1, 1, 255, 255}).bytes();
    EXPECT_EQ(h263DecoderDecode(*decoder.handle, grey, &bitmap), H263Result::kOk);
    // A bitmap of another format is no error: the picture is decoded and the pixels stay as they
    // were.
    EXPECT_EQ(pixels, std::vector<uint32_t>(4));
    bitmap.format = RgbFormat::kArgb32;
    h263DecoderDecode(*decoder.handle, grey, &bitmap);
    // Luma 126 with neutral chroma gives (126 - 16) * 255 / 219, or 128. The fourth pixel lies
    // outside the picture and is not written.
    EXPECT_EQ(pixels, (std::vector<uint32_t>{0xFF808080, 0xFF808080, 0xFF808080, 0}));
}

}  // namespace

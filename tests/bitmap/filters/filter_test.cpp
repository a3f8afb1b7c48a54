/*
 * Compares the filters with a plain model that computes the same formulas, using random filters
 * and pictures for each type. Further tests require that a partial update, several threads and an
 * enlarged picture give the same pixels as the simple way. Fixed rectangles and pixel rows pin
 * filters and model to values worked out by hand, and the last tests feed extreme sizes. The
 * random cases are drawn from one generator with a fixed seed, so they repeat from run to run, but
 * another draw anywhere changes the cases after it in that test.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "bitmap/data/bitmap_data.h"
#include "bitmap/data/pixel.h"
#include "bitmap/data/pixel_ops.h"
#include "bitmap/filters/blur_filter.h"
#include "bitmap/filters/color_matrix_filter.h"
#include "bitmap/filters/convolution_filter.h"
#include "bitmap/filters/displacement_map_filter.h"
#include "bitmap/filters/kernels/kernels.h"
#include "bitmap/filters/shader_filter.h"
#include "bitmap/filters/shadow_filters.h"
#include "foundation/player_globals.h"
#include "foundation/worker_pool.h"
#include "plain_model.h"
#include "player/core/player.h"
#include "tests/support/shader_text.h"

namespace {

std::unique_ptr<RasterTarget> targetOf(const Image& image) {
    auto target = makeSurface(image.width, image.height, image.transparent ? kPixels32Alpha : kPixels32);
    // Rows are copied one at a time through pixelAddress, so their spacing in the surface doesn't
    // matter.
    for (int y = 0; y < image.height; ++y)
        std::copy_n(&image.pixels[y * image.width], image.width, pixelAddress(*target, 0, y));
    return target;
}

Image imageOf(const RasterTarget& target) {
    Image image{target.width(), target.height(), isTransparent(target)};
    for (int y = 0; y < image.height; ++y)
        std::copy_n(pixelAddress(target, 0, y), image.width, &image.at(0, y));
    return image;
}

testing::AssertionResult areEqual(const Image& got, const Image& wanted) {
    // Only pixels are compared, so both images should have the same size. The first difference is
    // turned into a position: index 21 at width 9 is 3,2.
    const auto [a, b] = std::ranges::mismatch(got.pixels, wanted.pixels);
    if (a == got.pixels.end()) return testing::AssertionSuccess();
    const auto i = a - got.pixels.begin();
    return testing::AssertionFailure()
           << "at " << i % got.width << "," << i / got.width << " of " << got.width << "x" << got.height
           << ": " << (testing::Message() << std::hex << *a << " for " << *b);
}

// All that the filter makes of a picture.
Image filtered(const BitmapFilter& filter, const Image& image, WorkerPool* workers = nullptr,
               FilterScale scale = {}) {
    const auto source = targetOf(image);
    // The target is exactly as large as the rectangle the filter asks for. If that starts at -2,
    // the source is put at 2, so what spreads to the left is kept.
    const Rect covered = filter.generateFilterRect(boundsOf(*source), boundsOf(*source), 1, scale);
    const auto out = makeSurface(covered.width(), covered.height(), kPixels32Alpha);
    FilterJob job(*source, boundsOf(*source), *out, {-covered.xmin, -covered.ymin});
    job.workers = workers;
    job.scale = scale;
    EXPECT_TRUE(filter.apply(job));
    return imageOf(*out);
}

Image plain(int width, int height, uint32_t pixel) {
    return {width, height, true, std::vector<uint32_t>(width * height, pixel)};
}

class FilterTest : public testing::Test {
  protected:
    // Both ends are included; high must not be below low.
    int between(int low, int high) { return low + int(random() % (high - low + 1)); }
    bool oneIn(int n) { return between(1, n) == 1; }
    double fraction(double low, double high) { return low + (high - low) * between(0, 9999) / 9999; }
    // Mostly small sizes, half of them whole numbers, as whole and fractional boxes are weighted
    // differently; one in twelve may be as large as 255.
    double blur() { return oneIn(12) ? fraction(0, 255) : oneIn(2) ? between(0, 12) : fraction(0, 20); }
    int quality() { return oneIn(8) ? between(0, 12) : between(1, 3); }

    // Runs of nothing, of opaque pixels and of translucent ones.
    Image randomImage(int width, int height, bool transparent) {
        Image image{width, height, transparent};
        int kind = 0;
        for (uint32_t& pixel : image.pixels) {
            // The kind is kept until the next change, about twelve pixels on, which makes runs
            // instead of noise.
            if (oneIn(12)) kind = between(0, 2);
            pixel = !transparent || kind == 0 ? uint32_t(random()) | kOpaque
                    : kind == 1               ? premultiplyPixel(random())
                                              : 0;
        }
        return image;
    }

    template <class Filter>
    std::unique_ptr<BitmapFilter> randomShadow(Filter f) {
        f.color = random(), f.shadowColor = random();
        // The reach of a blur grows with its quality, so large sizes get just one pass. This keeps
        // the rectangles small.
        f.blurX = blur(), f.blurY = blur(), f.quality = f.blurX + f.blurY > 40 ? 1 : quality();
        // The strength counts in 256ths: 65280 is 255 and 256 leaves the mask as it is.
        f.strength = oneIn(4) ? between(0, 65280) : between(100, 700);
        f.angle = fraction(-7, 7), f.distance = oneIn(6) ? fraction(-60, 60) : fraction(0, 6);
        f.inner = oneIn(3), f.knockout = oneIn(4), f.compositeSource = !oneIn(5),
        f.onTop = !f.isPlain() && oneIn(3);
        return f.clone();
    }

    std::unique_ptr<BitmapFilter> randomGradient(bool isBevel) {
        GradientFilter f(isBevel);
        // One to five stops with rising ratios 0, 55, 110, 165 and 220. The ramp is built from
        // them and so has to follow their last change.
        f.stops.count = uint8_t(between(1, 5));
        for (int i = 0; i < f.stops.count; ++i)
            f.stops.colors[i] = random(), f.stops.ratios[i] = uint8_t(i * 55);
        f.buildRamp();
        return randomShadow(f);
    }

    std::unique_ptr<BitmapFilter> randomConvolution() {
        ConvolutionFilter f;
        // Half the filters are 3 by 3 with whole weights and bias; the others go from 0 to 6 on
        // each side, so an empty matrix occurs too.
        const bool whole = oneIn(2);
        f.matrixX = whole ? 3 : between(0, 6), f.matrixY = whole ? 3 : between(0, 6);
        // The matrix must have the size of its two sides before the loop fills it.
        f.fitMatrix();
        const int most = oneIn(3) ? 70 : 4;
        for (float& value : f.matrix)
            value = float(whole || oneIn(3) ? between(-most / 2, most) : fraction(-2, 3));
        // One divisor in eight is zero, which the filter and the model have to treat alike.
        f.divisor = float(oneIn(8) ? 0 : fraction(0.5, 4 * most)),
        f.bias = float(whole ? between(-50, 90) : fraction(-50, 90));
        f.preserveAlpha = oneIn(2), f.clamp = oneIn(2), f.color = random();
        return f.clone();
    }

    std::unique_ptr<BitmapFilter> randomColorMatrix() {
        ColorMatrixFilter f;
        // Sort 0 changes only the weight from alpha to alpha, at row 3, column 3 of five columns.
        // The others fill all 20 values with weights up to 1, 15.9 or 18; each fifth value is an
        // offset and has its own range.
        const int sort = between(0, 3);
        const double most = sort == 1 ? 1 : sort == 2 ? 15.9 : 18;
        for (int i = 0; sort && i < 20; ++i)
            f.matrix[i] = float(i % 5 == 4 ? fraction(-90, 200) : fraction(-most, most));
        if (!sort) f.matrix[18] = float(fraction(0, 1.2));
        // prepare() comes after the last change of the matrix, as whatever it derives would
        // otherwise belong to older values.
        f.prepare();
        return f.clone();
    }

    std::unique_ptr<BitmapFilter> randomDisplacement() {
        DisplacementMapFilter f;
        // One filter in ten has no map at all.
        if (!oneIn(10))
            f.mapBitmap = std::make_shared<BitmapData>(
                player, targetOf(randomImage(between(1, 50), between(1, 50), oneIn(2))));
        f.mapPoint = {between(-8, 8), between(-8, 8)};
        // The x component is one single bit out of 1, 2, 4 and 8, while y also tries 0 and mixed
        // bits.
        f.componentX = 1 << between(0, 3), f.componentY = between(0, 8);
        f.scaleX = float(oneIn(8) ? fraction(-300, 300) : fraction(-9, 9)),
        f.scaleY = float(fraction(-30, 30));
        f.mode = DisplacementMode(between(0, 3)), f.color = random();
        return f.clone();
    }

    std::unique_ptr<BitmapFilter> randomFilter(int type) {
        switch (type) {
            case BitmapFilter::kDropShadow:
                return randomShadow(DropShadowFilter());
            case BitmapFilter::kGlow:
                return randomShadow(GlowFilter());
            case BitmapFilter::kBevel:
                return randomShadow(BevelFilter());
            case BitmapFilter::kGradientGlow:
                return randomGradient(false);
            case BitmapFilter::kGradientBevel:
                return randomGradient(true);
            case BitmapFilter::kConvolution:
                return randomConvolution();
            case BitmapFilter::kColorMatrix:
                return randomColorMatrix();
            case BitmapFilter::kDisplacementMap:
                return randomDisplacement();
        }
        // Blur is the one type without a case of its own, so it is built here.
        BlurFilter f;
        f.blurX = blur(), f.blurY = blur(), f.quality = f.blurX + f.blurY > 40 ? 1 : quality();
        return f.clone();
    }

    // Types count from 0 to 8, so a round number modulo this goes through all of them; a new type
    // needs a higher count and a case in randomFilter.
    static constexpr int kTypes = 9;
    std::mt19937 random{7};
    // Declared before the player, which keeps its address and is destroyed first.
    PlayerGlobals globals;
    Player player{&globals};
};

// Each round applies one filter with the SSE2 kernels and with the best ones and expects the
// model's pixels and return value. A failing round ends the loop, and the trace names its number
// and type.
TEST_F(FilterTest, AllAgreeWithTheirFormulas) {
    const FilterKernels* const best = chosenFilterKernels;
    for (int round = 0; round < 100 * kTypes && !HasFailure(); ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round << ", type " << round % kTypes);
        const auto filter = randomFilter(round % kTypes);
        const bool inPlace = oneIn(4);
        const Image source = randomImage(between(1, 40), between(1, 40), !oneIn(4));
        // In place, source and target are one surface. The model still gets a separate copy, so
        // the filter must behave as if it read all pixels before writing.
        const Image before = inPlace ? source : randomImage(between(1, 60), between(1, 60), !oneIn(5));
        Use use{{0, source.width, 0, source.height}, {}, {}, between(8, 10)};
        if (oneIn(2)) {
            use.sourceRect =
                rectAt({between(-3, 12), between(-3, 12)}, {0, between(1, 30), 0, between(1, 30)});
            use.destPoint = {between(-5, 15), between(-5, 15)};
        }
        // Displacement maps are compared unscaled only.
        if (oneIn(4) && round % kTypes != BitmapFilter::kDisplacementMap)
            use.scale = {fraction(0.3, 2), fraction(0.3, 2)};
        Image wanted = before;
        const bool works = applyModel(*filter, source, &wanted, use);

        // The choice of kernels is global. The best ones come last, so they are in force again
        // when the loop is done.
        for (const FilterKernels* kernels : {&sse2FilterKernels, best}) {
            chosenFilterKernels = kernels;
            // Built anew for each set of kernels, because apply() writes into the target.
            const auto from = targetOf(source), to = targetOf(before);
            FilterJob job(inPlace ? *to : *from, use.sourceRect, *to, use.destPoint);
            job.scale = use.scale;
            job.movieVersion = use.version;
            EXPECT_EQ(filter->apply(job), works);
            EXPECT_TRUE(areEqual(imageOf(*to), wanted));
        }
    }
}

// As a picture on the stage is kept up to date.
TEST_F(FilterTest, ThePartThatAChangeInfluencesGivesTheWhole) {
    for (int round = 0; round < 30 * kTypes && !HasFailure(); ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round << ", type " << round % kTypes);
        const auto filter = randomFilter(round % kTypes);
        Image image = randomImage(between(1, 90), between(1, 90), true);
        // The target starts with the result for the old picture; only the part that the changed
        // pixel influences is computed again.
        const auto out = targetOf(filtered(*filter, image));
        // A quarter of the spots lie in the first column, where pixels beyond the edge play a
        // part.
        const Point spot{oneIn(4) ? 0 : between(0, image.width - 1), between(0, image.height - 1)};
        // An alpha of 128 or more becomes nothing and a lower one opaque white, so the pixel
        // changes in any case.
        image.at(spot.x, spot.y) = image.at(spot.x, spot.y) >> 31 ? 0 : 0xFFFFFFFF;

        const auto source = targetOf(image);
        const Rect covered = filter->generateFilterRect(boundsOf(*source), boundsOf(*source));
        FilterJob job(*source, boundsOf(*source), *out, {-covered.xmin, -covered.ymin});
        job.wanted = filter->influence(rectAt(spot, {0, 1, 0, 1}), {});
        // influence() answers in the source's coordinates, but the job wants the target's, whose
        // corner is the corner of covered.
        job.wanted.offset(-covered.xmin, -covered.ymin);
        ASSERT_TRUE(filter->apply(job));
        EXPECT_TRUE(areEqual(imageOf(*out), filtered(*filter, image)));
    }
}

TEST_F(FilterTest, ThreadsDoNotShow) {
    // Splitting the work among eight threads must not leave a trace, for instance where two parts
    // meet.
    WorkerPool workers(8, false);
    const Image image = randomImage(613, 401, true);
    for (int type = 0; type < kTypes; ++type) {
        const auto filter = randomFilter(type);
        // The random map is at most 50 by 50 or absent; one as large as the image displaces pixels
        // in all parts.
        if (type == BitmapFilter::kDisplacementMap)
            static_cast<DisplacementMapFilter&>(*filter).mapBitmap =
                std::make_shared<BitmapData>(player, targetOf(image));
        EXPECT_TRUE(areEqual(filtered(*filter, image, &workers), filtered(*filter, image))) << type;
    }
}

// Every weight that a box can have divides exactly, also the sums of the brightest pixels.
TEST_F(FilterTest, BoxesOfAllSizesDivideExactly) {
    const Image line = randomImage(520, 1, false);
    // Small sizes are taken in steps of 0.37 to meet many fractional weights, larger ones in steps
    // of 1.9.
    for (double size = 1; size < 260; size += size < 32 ? 0.37 : 1.9) {
        BlurFilter blur;
        GlowFilter glow;
        blur.blurX = glow.blurX = size;
        blur.blurY = glow.blurY = 1;
        glow.strength = 256;
        // Without the source in front, the output is the blurred alpha alone. The line is opaque,
        // so its sums reach the highest value.
        glow.compositeSource = false;
        for (const BitmapFilter* filter : std::initializer_list<BitmapFilter*>{&blur, &glow}) {
            const Image got = filtered(*filter, line);
            Image wanted{got.width, got.height};
            applyModel(*filter, line, &wanted,
                       {{0, 520, 0, 1}, {(got.width - 520) / 2, (got.height - 1) / 2}});
            ASSERT_TRUE(areEqual(got, wanted)) << size;
        }
    }
}

// --- Values worked out by hand, which pin the model too

TEST_F(FilterTest, Rectangles) {
    auto blur = [](double size, int quality) {
        BlurFilter f;
        f.blurX = size, f.quality = quality;
        return f.clone();
    };
    // The reference keeps the actual kind: a bevel passed in is cloned as a bevel.
    auto shadow = [](DropShadowFilter&& f, double distance, double angle, bool inner = false) {
        f.distance = distance, f.angle = angle, f.inner = inner;
        return f.clone();
    };
    DisplacementMapFilter displacing;
    displacing.mapBitmap = std::make_shared<BitmapData>(player, targetOf(plain(2, 2, 0xFF00C000)));
    displacing.componentX = 1, displacing.componentY = 2, displacing.scaleX = displacing.scaleY = 20;
    // Cloned before the mode changes, so this one keeps the default, which leaves the rectangle as
    // it is.
    const auto wrapping = displacing.clone();
    displacing.mode = kDisplaceColor;
    // A blur of 4 reaches 2 pixels per pass: 2 for quality 1, 6 for quality 3, but 14 for quality
    // 15. A shadow at distance 4 ends at 10 + 2 + 4 = 16 and still includes the source at 0. At
    // 300.5 to the left it starts at -2 - 301 = -303. The displacement follows the map's values: 0
    // is 128 from the middle and moves by 128 * 20 / 256 = 10, 0xC0 by 64 * 20 / 256 = 5.
    const struct {
        std::unique_ptr<BitmapFilter> filter;
        Rect wanted;
    } cases[] = {
        {blur(4, 1), {-2, 12, -2, 12}},
        {blur(4, 3), {-6, 16, -6, 16}},
        {blur(4, 15), {-14, 24, -14, 24}},
        {blur(NAN, 1), {-1, 11, -2, 12}},
        {shadow(DropShadowFilter(), 4, 0), {0, 16, -2, 12}},
        {shadow(DropShadowFilter(), NAN, NAN), {-2, 12, -2, 12}},
        {shadow(DropShadowFilter(), 300.5, M_PI), {-303, 10, -2, 12}},
        {shadow(DropShadowFilter(), INFINITY, 0), {0, 32779, -2 - 7, 10}},
        {shadow(BevelFilter(), 4, 0), {-6, 16, -2, 12}},
        {shadow(BevelFilter(), 4, 0, true), {0, 10, 0, 10}},
        {wrapping->clone(), {0, 10, 0, 10}},
        {displacing.clone(), {-10, 20, -5, 15}},
    };
    for (const auto& [filter, wanted] : cases) {
        const Rect r = filter->generateFilterRect({0, 10, 0, 10}, {0, 10, 0, 10});
        EXPECT_EQ(r, wanted) << r.xmin << " " << r.xmax << " " << r.ymin << " " << r.ymax;
    }
    // The reach of 2 is multiplied by the third argument and the scale: 2 * 4 * 2 = 16 across and
    // 2 * 4 * 1 = 8 down.
    EXPECT_EQ(BlurFilter().generateFilterRect({}, {0, 40, 0, 40}, 4, {2, 1}), (Rect{-16, 56, -8, 48}));
}

TEST_F(FilterTest, BlurSpreadsAPixel) {
    BlurFilter f;
    f.blurX = 2, f.blurY = 1;
    Image line{9, 1};
    line.at(4, 0) = 0xFF804000;
    const Image out = filtered(f, line);
    // Even a vertical size of 1 adds a row above and below, so the line is the second row, and its
    // pixel has moved from 4 to 5.
    const auto row = out.pixels.begin() + out.width;
    // Size 2 weighs the pixel by a half and its neighbours by a quarter, rounded down: 255 / 4
    // gives 0x3F and 0x80 / 4 gives 0x20.
    EXPECT_EQ(std::vector(row + 3, row + 8),
              (std::vector<uint32_t>{0, 0x3F201000, 0x7F402000, 0x3F201000, 0}));
}

TEST_F(FilterTest, ShadowsAndBevelsOfASquare) {
    constexpr uint32_t kRed = 0xFFFF0000, kBlack = 0xFF000000, kWhite = 0xFFFFFFFF;
    auto middleRow = [](DropShadowFilter&& f, void (*change)(DropShadowFilter&)) {
        // Size 1 keeps the edges sharp and the shift is 2 pixels to the right, so each column is
        // one pure colour. Changes are applied afterwards and can override this.
        f.blurX = f.blurY = 1, f.angle = 0, f.distance = 2;
        change(f);
        const Image out = filtered(f, plain(6, 6, kRed));
        std::string row;
        for (int x = 0; x < out.width; ++x) {
            const uint32_t p = out.get(x, out.height / 2);
            row += p == kRed ? 'R' : p == kBlack ? 'b' : p == kWhite ? 'w' : p ? '?' : '.';
        }
        return row;
    };
    using F = DropShadowFilter;
    // Six columns of source, two of shadow and an empty one for the blur's reach make nine.
    EXPECT_EQ(middleRow(F(), [](F&) {}), "RRRRRRbb.");
    EXPECT_EQ(middleRow(F(), [](F& f) { f.compositeSource = false; }), "..bbbbbb.");
    EXPECT_EQ(middleRow(F(), [](F& f) { f.knockout = true; }), "......bb.");
    // An inner shadow falls from the left edge into the square and adds no columns.
    EXPECT_EQ(middleRow(F(), [](F& f) { f.inner = true; }), "bbRRRR");
    EXPECT_EQ(middleRow(F(), [](F& f) { f.strength = 0; }), "RRRRRR...");
    // With quality 0 the blur is skipped whatever its size, and the extra column goes too.
    EXPECT_EQ(middleRow(F(), [](F& f) { f.quality = 0, f.blurY = 9; }), "RRRRRRbb");
    EXPECT_EQ(middleRow(BevelFilter(), [](F&) {}), "wwRRbb");
    EXPECT_EQ(middleRow(BevelFilter(), [](F& f) { f.inner = false; }), ".wwRRRRRRbb.");
    // On top, each edge gets two columns outside the square and two inside, so only two of its six
    // stay red.
    EXPECT_EQ(middleRow(BevelFilter(), [](F& f) { f.inner = false, f.onTop = true; }), ".wwwwRRbbbb.");
}

TEST_F(FilterTest, StrongMatricesDoNotTurnWhiteBlack) {
    const Image white = plain(3, 3, 0xFFFFFFFF);
    // 15 in all places gives 4 * 15 * 255 + 15 = 15315, and 1e30 exceeds any integer type. Both
    // must stop at 255 instead of wrapping round.
    for (float weight : {15.0f, 1e30f}) {
        ColorMatrixFilter colors;
        colors.matrix.fill(weight);
        colors.prepare();
        EXPECT_EQ(filtered(colors, white).get(1, 1), 0xFFFFFFFF) << weight;
    }
    ConvolutionFilter f;
    f.matrixX = f.matrixY = 3, f.divisor = 3;
    // Where the -127 meets the black pixel, the sum is 2 * 127 * 255 / 3 = 21590, which has to end
    // as white.
    f.matrix = {0, 0, 0, -127, 127, 127, 0, 0, 0};
    Image edge = white;
    edge.at(0, 1) = 0xFF000000;
    EXPECT_EQ(filtered(f, edge).get(2, 2), 0xFFFFFFFF);
    f.matrix[4] = 1e30f;
    EXPECT_EQ(filtered(f, edge).get(2, 2), 0xFFFFFFFF);
}

// In a window that enlarges the movie.
TEST_F(FilterTest, ShadersMakeTheSameOfALargerPicture) {
    ShaderFilter f;
    // The program reads 3 pixels to the left and rotates the colour channels where x is below 4. A
    // position counted in enlarged pixels would therefore move the picture and the border between
    // the two colourings.
    f.program = shaderProgram(
        "in float2 f0 _OutCoord\ntexture 0 4 src\nout float4 f1 dst\nconst f2.x 4\nlt f0.x f2.x\n"
        "const f2.x 3\nsub f0.x f2.x\nnear f1 f0.xy 0\nif i0.x\nmov f1.xyz f1.zxy\nendif");
    f.leftExtension = -1, f.rightExtension = 3, f.topExtension = 2;
    const auto enlarged = [](const Image& image) {
        Image large{2 * image.width, 3 * image.height};
        for (int y = 0; y < large.height; ++y)
            for (int x = 0; x < large.width; ++x) large.at(x, y) = image.get(x / 2, y / 3);
        return large;
    };
    const Image image = randomImage(9, 7, true);
    // Filtering the enlarged picture at scale 2 by 3 must equal enlarging the filtered one, so the
    // extensions have to grow by the same factors.
    EXPECT_TRUE(areEqual(filtered(f, enlarged(image), nullptr, {2, 3}), enlarged(filtered(f, image))));
}

TEST_F(FilterTest, WildValuesDoNoHarm) {
    const auto source = targetOf(randomImage(9, 9, true)), out = targetOf(plain(9, 9, 0));
    // An ordinary rectangle, an inverted one, two that go to the limits of int, and an empty one.
    const Rect rects[] = {
        {0, 9, 0, 9}, {5, 2, 0, 9}, {-1000000, INT32_MAX, 0, INT32_MAX}, {INT32_MIN, 4, 0, 4}, {}};
    for (double wild : {double(NAN), double(INFINITY), -1e300, 65535.0}) {
        BlurFilter blur;
        BevelFilter bevel;
        DisplacementMapFilter displacing;
        blur.blurX = blur.blurY = bevel.blurY = bevel.distance = wild;
        displacing.mapBitmap = std::make_shared<BitmapData>(player, targetOf(randomImage(9, 9, true)));
        displacing.componentX = displacing.componentY = 1, displacing.mode = kDisplaceColor;
        // Converting -1e300 to float would be undefined, so the value is limited first; NaN passes
        // through the clamp unchanged.
        displacing.scaleX = float(std::clamp(wild, -1e30, 1e30)), displacing.mapPoint = {INT32_MIN, 0};
        for (const BitmapFilter* filter : std::initializer_list<BitmapFilter*>{&blur, &bevel, &displacing}) {
            for (const Rect& rect : rects) {
                Rect written;
                filter->apply(FilterJob(*source, rect, *out, {rect.xmin, 0}), &written);
                // Whether apply() succeeds is left open here, but the area it reports must lie
                // inside the target.
                EXPECT_TRUE(written.isEmpty() || boundsOf(*out).contains(written));
            }
        }
    }
}

TEST_F(FilterTest, AMaskThatIsTooLargeIsRefused) {
    // The blur's reach on both sides comes on top of the 2878 columns. The same job is accepted
    // first and refused once the movie's version is 9.
    const auto source = targetOf(plain(2878, 2, kOpaque)), out = targetOf(plain(2878, 2, 0));
    FilterJob job(*source, boundsOf(*source), *out, {});
    job.player = &player;
    EXPECT_TRUE(GlowFilter().apply(job));
    job.movieVersion = 9;
    EXPECT_FALSE(GlowFilter().apply(job));
}

}  // namespace

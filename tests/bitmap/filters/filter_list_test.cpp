/*
 * Checks how a movie's filter list is read from bytes and when two lists are equal. The reading
 * test sets up the wanted filters by hand, joins the matching records into one byte string and
 * compares the result filter by filter. Copying and self-assignment of lists are covered too.
 */
#include "bitmap/filters/filter_list.h"

#include <gtest/gtest.h>

#include <cmath>

#include "bitmap/filters/blur_filter.h"
#include "bitmap/filters/color_matrix_filter.h"
#include "bitmap/filters/convolution_filter.h"
#include "bitmap/filters/shadow_filters.h"
#include "player/movie/tag_reader.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Fixed point with 16 fraction bits, low byte first: 0x00028000 / 65536 = 2.5. The strength has 8
// fraction bits, so 0x0180 = 384 / 256 = 1.5.
const Bytes kSizes = {0, 0x80, 2, 0, 0, 0, 3, 0};               // 2.5 by 3
const Bytes kOffset = {0, 0, 0xFF, 0xFF, 0, 0, 5, 0};           // angle -1, distance 5
const Bytes kStrength = {0x80, 1};                              // 1.5
const Bytes kOne = {0, 0, 0x80, 0x3F}, kTwo = {0, 0, 0, 0x40};  // floats

template <class Filter>
Filter withShape(Filter f, int32_t quality) {
    f.blurX = 2.5, f.blurY = 3, f.quality = quality, f.strength = 384;
    if (f.filterType() != BitmapFilter::kGlow) f.angle = -1, f.distance = 5;
    return f;
}

TEST(FilterList, ReadsEveryKindOfAMovie) {
    DropShadowFilter shadow = withShape(DropShadowFilter(), 17);
    shadow.color = 0x04010203, shadow.inner = true, shadow.compositeSource = false;
    BlurFilter blur;
    blur.blurX = 2.5, blur.blurY = 3, blur.quality = 31;
    GlowFilter glow = withShape(GlowFilter(), 1);
    glow.color = 0x04010203, glow.knockout = true;
    BevelFilter bevel = withShape(BevelFilter(), 2);
    bevel.color = 0x04010203, bevel.shadowColor = 0x08050607, bevel.inner = false, bevel.onTop = true;
    GradientFilter gradient = withShape(GradientFilter(true), 3);
    // The record announces 20 stops but only 16 are kept. The other colours and ratios still have
    // to be consumed, or the sizes after them would be read from the wrong place.
    gradient.stops.count = 16;
    gradient.stops.colors.fill(0x09090909);
    gradient.stops.ratios.fill(7);
    ConvolutionFilter convolution;
    convolution.matrixX = 2, convolution.matrixY = 1, convolution.matrix = {1, 2};
    convolution.divisor = 2, convolution.bias = 1, convolution.color = 0x04010203,
    convolution.preserveAlpha = false;
    ColorMatrixFilter cutOff;
    cutOff.matrix = {2, 1};

    // The first byte counts 8 records, each opened by its kind. Colours come as red, green, blue,
    // alpha, so 1, 2, 3, 4 gives 0x04010203. In a shadow's last byte the low bits hold the
    // quality: 0x91 is 17 with the inner flag 0x80, and without 0x20 the source is left out. A
    // blur keeps it in the upper five bits, 0xFF >> 3 = 31. The unknown kind 9 adds no filter and
    // the next record is still read. The last matrix breaks off after two floats, and the rest
    // counts as zero.
    const Bytes bytes = Bytes{8} + Bytes{0, 1, 2, 3, 4} + kSizes + kOffset + kStrength + Bytes{0x91} +  //
                        Bytes{1} + kSizes + Bytes{0xFF} +                                               //
                        Bytes{2, 1, 2, 3, 4} + kSizes + kStrength + Bytes{0x61} +                       //
                        Bytes{9} +  // unknown
                        Bytes{3, 1, 2, 3, 4, 5, 6, 7, 8} + kSizes + kOffset + kStrength + Bytes{0x32} +  //
                        Bytes{7, 20} + Bytes(80, 9) + Bytes(20, 7) + kSizes + kOffset + kStrength +
                        Bytes{0xA3} +                                                           //
                        Bytes{5, 2, 1} + kTwo + kOne + kOne + kTwo + Bytes{1, 2, 3, 4, 0xFE} +  //
                        Bytes{6} + kTwo + kOne + Bytes{1};
    TagReader reader(bytes.data(), 0, uint32_t(bytes.size()));
    DisplayObjectFilterList list;
    list.read(reader);
    const BitmapFilter* wanted[] = {&shadow, &blur, &glow, &bevel, &gradient, &convolution, &cutOff};
    ASSERT_EQ(list.size(), std::size(wanted));
    for (size_t i = 0; i < list.size(); ++i) EXPECT_TRUE(list[i].equals(*wanted[i])) << list[i].className();
    EXPECT_TRUE(DisplayObjectFilterList(list).equals(list));
}

TEST(FilterList, IsEqualOnlyWithEqualFiltersInTheSameOrder) {
    auto listOf = [](const auto&... filters) {
        DisplayObjectFilterList list;
        (list.append(filters.clone()), ...);
        return list;
    };
    EXPECT_FALSE(listOf(BlurFilter(), GlowFilter()).equals(listOf(GlowFilter(), BlurFilter())));
    EXPECT_FALSE(listOf(BlurFilter()).equals(listOf(BlurFilter(), BlurFilter())));
    EXPECT_FALSE(listOf(GradientFilter(false)).equals(listOf(GradientFilter(true))));
    ColorMatrixFilter odd;
    odd.matrix[3] = NAN;
    DisplayObjectFilterList list = listOf(odd);
    // NaN differs from itself, so even an exact copy is unequal.
    EXPECT_FALSE(list.equals(listOf(odd)));
    // Assigning a list to itself must not drop its filters before they are copied.
    list.assign(list);
    EXPECT_EQ(list.size(), 1u);
}

}  // namespace

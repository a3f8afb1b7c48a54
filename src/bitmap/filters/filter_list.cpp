/*
 * Turns the filter records of a movie's tag into filter objects, and treats the resulting list as
 * one filter. read() takes a type byte, which picks a reader from a table; that reader makes the
 * filter, fills it in the tag's field order and hands it to append(). Fields are read in sequence
 * without lengths, so a wrong read shifts all that follow. The rectangle methods pass each
 * filter's result to the next, so the list's order counts.
 */
#include "bitmap/filters/filter_list.h"

#include <algorithm>

#include "bitmap/filters/blur_filter.h"
#include "bitmap/filters/color_matrix_filter.h"
#include "bitmap/filters/convolution_filter.h"
#include "bitmap/filters/shadow_filters.h"
#include "player/movie/tag_reader.h"

namespace {

constexpr double kFixedOne = 65536;

void readStops(TagReader& reader, GradientFilter* filter) {
    GradientRecord& stops = filter->stops;
    const int count = reader.readU8();
    // Stops beyond kMaxStops are dropped, but both loops still read all `count` of them: the
    // ratios follow the last colour, and the next field follows the last ratio.
    stops.count = uint8_t(std::min(count, GradientRecord::kMaxStops));
    for (int i = 0; i < count; ++i) {
        const uint32_t color = reader.readRgba(true);
        if (i < stops.count) stops.colors[i] = color;
    }
    for (int i = 0; i < count; ++i) {
        const uint8_t ratio = reader.readU8();
        if (i < stops.count) stops.ratios[i] = ratio;
    }
    filter->buildRamp();
}

// What follows the colours.
std::unique_ptr<BitmapFilter> readShadow(TagReader& reader, std::unique_ptr<DropShadowFilter> filter) {
    // Sizes, angle and distance are in 65536ths: a stored 163840 is 2.5.
    filter->blurX = reader.readU32() / kFixedOne;
    filter->blurY = reader.readU32() / kFixedOne;
    // A plain glow has neither field in the tag and keeps the zeros of its constructor. A gradient
    // glow has both.
    if (filter->filterType() != BitmapFilter::kGlow) {
        filter->angle = reader.readI32() / kFixedOne;
        filter->distance = reader.readI32() / kFixedOne;
    }
    // Stays in 256ths, as applyRect() wants it: 256 is a strength of 1.
    filter->strength = reader.readU16();
    filter->inner = reader.readBit();
    filter->knockout = reader.readBit();
    filter->compositeSource = reader.readBit();
    if (!filter->isPlain()) filter->onTop = reader.readBit();
    // The flags and the quality share one byte: three flags and 5 bits, or four flags and 4 bits.
    filter->quality = int32_t(reader.readUBits(filter->isPlain() ? 5 : 4));
    return filter;
}

template <class Filter>
std::unique_ptr<BitmapFilter> readColored(TagReader& reader) {
    auto filter = std::make_unique<Filter>();
    filter->color = reader.readRgba(true);
    if (filter->isBevel()) filter->shadowColor = reader.readRgba(true);
    return readShadow(reader, std::move(filter));
}

template <bool isBevel>
std::unique_ptr<BitmapFilter> readGradient(TagReader& reader) {
    auto filter = std::make_unique<GradientFilter>(isBevel);
    readStops(reader, filter.get());
    return readShadow(reader, std::move(filter));
}

std::unique_ptr<BitmapFilter> readBlur(TagReader& reader) {
    auto filter = std::make_unique<BlurFilter>();
    filter->blurX = reader.readU32() / kFixedOne;
    filter->blurY = reader.readU32() / kFixedOne;
    // The quality is in the upper five bits: a byte of 24 means 3 passes.
    filter->quality = reader.readU8() >> 3;
    return filter;
}

std::unique_ptr<BitmapFilter> readConvolution(TagReader& reader) {
    auto filter = std::make_unique<ConvolutionFilter>();
    filter->matrixX = reader.readU8();
    filter->matrixY = reader.readU8();
    // Must precede the loop over the weights, which reads as many as the matrix has room for.
    filter->fitMatrix();
    filter->divisor = reader.readF32();
    filter->bias = reader.readF32();
    for (float& value : filter->matrix) value = reader.readF32();
    filter->color = reader.readRgba(true);
    const uint8_t flags = reader.readU8();
    filter->clamp = flags & 2;
    filter->preserveAlpha = flags & 1;
    return filter;
}

std::unique_ptr<BitmapFilter> readColorMatrix(TagReader& reader) {
    auto filter = std::make_unique<ColorMatrixFilter>();
    for (float& value : filter->matrix) value = reader.readF32();
    // Comes last, since it works on the values just read.
    filter->prepare();
    return filter;
}

// By type.
constexpr std::unique_ptr<BitmapFilter> (*kReaders[])(TagReader&) = {
    readColored<DropShadowFilter>, readBlur,        readColored<GlowFilter>, readColored<BevelFilter>,
    readGradient<false>,           readConvolution, readColorMatrix,         readGradient<true>};

}  // namespace

void DisplayObjectFilterList::read(TagReader& reader) {
    const int count = reader.readU8();
    // Missing bytes count as 0, which is also the type of a drop shadow, so without atEnd() a
    // short tag would yield filters that it never held.
    for (int i = 0; i < count && !reader.atEnd(); ++i) {
        const uint8_t type = reader.readU8();
        // The type is the index in kReaders, so the order of that table is part of the format: 4
        // is a gradient glow, 7 a gradient bevel.
        if (type < std::size(kReaders)) append(kReaders[type](reader));
    }
}

void DisplayObjectFilterList::assign(const DisplayObjectFilterList& other) {
    // Otherwise clear() would destroy the filters about to be cloned.
    if (&other == this) return;
    clear();
    for (const auto& filter : other.filters_) append(filter->clone());
}

bool DisplayObjectFilterList::equals(const DisplayObjectFilterList& other) const {
    // Lists of different lengths or orders are unequal.
    return &other == this || std::ranges::equal(filters_, other.filters_,
                                                [](const auto& a, const auto& b) { return a->equals(*b); });
}

bool DisplayObjectFilterList::readsBitmaps() const {
    return std::ranges::any_of(
        filters_, [](const auto& filter) { return filter->filterType() == BitmapFilter::kDisplacementMap; });
}

bool DisplayObjectFilterList::countFromCorner() const {
    return readsBitmaps() || std::ranges::any_of(filters_, [](const auto& filter) {
               return filter->filterType() == BitmapFilter::kShader;
           });
}

Rect DisplayObjectFilterList::generateFilterRect(Rect picture, int32_t unit, FilterScale scale) const {
    // Each filter sees the previous result as both its bounds and its source, so margins add up:
    // two filters that each add 5 pixels add 10. An empty list returns the picture unchanged.
    for (const auto& filter : filters_) picture = filter->generateFilterRect(picture, picture, unit, scale);
    return picture;
}

Rect DisplayObjectFilterList::influence(Rect changed, FilterScale scale) const {
    // A changed pixel spreads through the filters in turn; from a shader on, the result is huge.
    for (const auto& filter : filters_) changed = filter->influence(changed, scale);
    return changed;
}

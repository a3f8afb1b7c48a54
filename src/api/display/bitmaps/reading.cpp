// BitmapData: the methods that search pixels, and those that exchange many of them as straight colours.

#include <algorithm>

#include "api/display/bitmaps/bitmap.h"
#include "api/display/bitmaps/bitmap.natives.h"
#include "api/display/bitmaps/bitmap_data.natives.h"
#include "api/geom/values.h"
#include "api/geom/values.natives.h"
#include "api/utils/byte_array.h"
#include "bitmap/data/color_ops.h"
#include "bitmap/data/pixel_search.h"
#include "vm2/classes/arrays/vector.h"

namespace ork2 {

namespace {

// getPixels and setPixels both count with this, so what one writes for a pixel the other reads
// back.
constexpr uint32_t kPixelBytes = sizeof(uint32_t);

uint32_t pixelCount(const Rect& area) {
    // Both sides become unsigned before the product, so a large area cannot overflow a signed int.
    // The sides must not be negative, or the count would be huge; the empty rectangle gives 0.
    return uint32_t(area.width()) * uint32_t(area.height());
}

Rect areaArgument(BitmapDataObject* self, const ScriptObject* rect) {
    // Called only for its error: a disposed bitmap is reported ahead of a null rectangle.
    self->valid();
    PlayerToplevel::of(self).checkNullArgument(rect, "rect");
    return self->clipped(rect);
}

// The part of a rectangle inside the bitmap, with its corner and its size cut to whole numbers.
Rect vectorArea(BitmapDataObject* self, const ScriptObject* rect) {
    // Works in doubles until the end, since the size is cut on its own and not edge by edge. With
    // x 1.7 and width 1.5 in a wide bitmap, right is 3.2 and the size 1.5, so the columns are 1 up
    // to but not including 2; cutting both edges would have given two columns.
    const auto [x, y, width, height] = readRectangle(rect);
    const double left = std::max(x, 0.0), right = std::min<double>(x + width, self->valid().width());
    const double top = std::max(y, 0.0), bottom = std::min<double>(y + height, self->valid().height());
    // Written as a negation so that NaN, for which each comparison fails, also gives the empty
    // rectangle. Past this line the values lie inside the bitmap, so the casts to int32_t cannot
    // overflow.
    if (!(right - left >= 1 && bottom - top >= 1)) return {};
    return {int32_t(left), int32_t(left) + int32_t(right - left), int32_t(top),
            int32_t(top) + int32_t(bottom - top)};
}

// Calls visit(stored pixel) row by row, for the first `count` pixels of the area.
template <class Visit>
void forPixels(RasterTarget& target, const Rect& area, uint32_t count, Visit visit) {
    // Only count ends the loop, so it must not exceed the pixels of the area, or rows below it
    // would be touched. An empty area needs a count of 0: with a width of 0 and a count left over
    // it would never end. At 0 no address is computed.
    for (int32_t y = area.ymin; count; ++y) {
        // The last row may be cut short: a width of 4 and a count of 10 give rows of 4, 4 and 2.
        const std::span row(pixelAddress(target, area.xmin, y), std::min<uint32_t>(area.width(), count));
        // Passed by reference, so that the visitor of writePixels can store into it.
        for (uint32_t& pixel : row) visit(pixel);
        count -= uint32_t(row.size());
    }
}

template <class Put>
void readPixels(BitmapDataObject* self, const Rect& area, Put put) {
    // The visitor refers to the one `put` of this call, so a callback that carries a moving
    // pointer keeps its place from row to row.
    forPixels(self->target(), area, pixelCount(area), [&](uint32_t pixel) { put(unmultiplyPixel(pixel)); });
}

template <class Next>
void writePixels(BitmapDataObject* self, const Rect& area, uint32_t count, Next next) {
    RasterTarget& target = self->target();
    // next() is called once for each pixel in row order, which lets it read from a stream or step
    // a pointer. It must have `count` values to give.
    forPixels(target, area, count, [&](uint32_t& pixel) { pixel = storedPixel(target, next()); });
    // Covers the whole area even when count ends before its last row.
    self->bitmap->invalidateRect(area);
}

// A Bitmap stands for the pixels that it shows.
const BitmapDataObject& otherBitmap(PlayerToplevel& top, Atom value) {
    const auto* shown = top.as<BitmapObject>(value, BitmapNatives::kClass);
    const BitmapDataObject* other =
        shown ? shown->bitmapData() : top.as<BitmapDataObject>(value, BitmapDataNatives::kClass);
    // A Bitmap that shows nothing ends here too, with the same error as a disposed bitmap or a
    // value of another class.
    if (!other || !other->isValid()) top.throwArgumentError(ErrorId::kParameterType, "0", "BitmapData");
    return *other;
}

}  // namespace

// --- Searching

ScriptObject* BitmapDataNatives::getColorBoundsRect(NativeCall& call, BitmapDataObject* self, uint32_t mask,
                                                    uint32_t color, bool findColor) {
    return newRectangle(PlayerToplevel::of(call),
                        ::getColorBoundsRect(self->target(), mask, color, findColor));
}

bool BitmapDataNatives::hitTest(NativeCall& call, BitmapDataObject* self, ScriptObject* firstPoint,
                                uint32_t firstThreshold, Atom second, ScriptObject* secondPoint,
                                uint32_t secondThreshold) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    const RasterTarget& target = self->target();
    top.checkNullArgument(firstPoint, "firstPoint");
    // Thresholds are capped, not wrapped: 1000 acts as 255, where a plain cut to eight bits would
    // make it 232.
    const HitShape shape{target, std::min(firstThreshold, 255u), toIntPoint(firstPoint)};
    // The class of the second object picks the test. A Rectangle or Point needs neither
    // secondPoint nor secondThreshold, so these are looked at only once both classes are ruled
    // out.
    if (top.vm().isA(second, RectangleNatives::kClass)) return hitTestRect(shape, toIntRect(second.object()));
    if (top.vm().isA(second, PointNatives::kClass)) return hitTestPoint(shape, toIntPoint(second.object()));
    const BitmapDataObject& other = otherBitmap(top, second);
    top.checkNullArgument(secondPoint, "secondBitmapDataPoint");
    return hitTestBitmap(shape, {other.target(), std::min(secondThreshold, 255u), toIntPoint(secondPoint)});
}

Atom BitmapDataNatives::compare(NativeCall& call, BitmapDataObject* self, BitmapDataObject* other) {
    // The result is one of these numbers or, for equal sizes with different pixels, a new
    // BitmapData. Widths are tested first: 3 by 5 against 4 by 6 gives -3.
    constexpr int32_t kSame = 0, kWidthsDiffer = -3, kHeightsDiffer = -4;
    PlayerToplevel& top = PlayerToplevel::of(call);
    const RasterTarget& first = self->target();
    top.checkNullArgument(other, "otherBitmapData");
    const RasterTarget& second = other->target();
    if (first.width() != second.width()) return Atom::fromSmallInt(kWidthsDiffer);
    if (first.height() != second.height()) return Atom::fromSmallInt(kHeightsDiffer);
    if (haveSamePixels(first, second)) return Atom::fromSmallInt(kSame);
    const BitmapDataObject* differences =
        BitmapDataObject::wrap(top, BitmapData::blank(top.player(), first.width(), first.height(), true));
    // wrap gives null when no pixels could be made for the result, and its target is needed next.
    if (!differences) top.throwArgumentError(ErrorId::kInvalidBitmapData);
    ::compare(first, second, differences->target());
    return differences->atom();
}

// How often each value of red, green, blue and alpha occurs.
ObjectVectorObject* BitmapDataNatives::histogram(NativeCall& call, BitmapDataObject* self,
                                                 ScriptObject* rect) {
    constexpr int kValues = 256;
    // A null rectangle stands for the whole bitmap; one that lies outside it gives counts of 0.
    const Rect area = rect ? self->clipped(rect) : self->valid().bounds();
    // Each pixel adds one in all four tables, so each table sums to the number of pixels in the
    // area. The order of the tables is that of the result.
    uint32_t counts[4][kValues] = {};
    readPixels(self, area, [&](uint32_t color) {
        ++counts[0][redOf(color)];
        ++counts[1][greenOf(color)];
        ++counts[2][blueOf(color)];
        ++counts[3][alphaOf(color)];
    });
    const Toplevel& top = call.toplevel();
    ObjectVectorObject* result = ObjectVectorObject::make(top, top.builtinClass(CoreClass::kDoubleVector));
    for (const auto& channel : counts) {
        DoubleVectorObject* numbers = DoubleVectorObject::make(top, kValues);
        std::ranges::copy(channel, numbers->elements.numbers().begin());
        result->elements.push(numbers->atom());
    }
    return result;
}

// --- As bytes

ByteArrayObject* BitmapDataNatives::getPixels(NativeCall& call, BitmapDataObject* self, ScriptObject* rect) {
    const Rect area = areaArgument(self, rect);
    ByteArrayObject* bytes = ByteArrayObject::make(PlayerToplevel::of(call));
    // The product is made in 64 bits, as four bytes for each pixel may not fit in 32: 1.2 billion
    // pixels need 4.8 billion bytes.
    bytes->setLength(uint64_t{pixelCount(area)} * kPixelBytes);
    readPixels(self, area, [&](uint32_t color) { DataIO::write(*bytes, color); });
    return bytes;
}

// When the bytes run out, the pixels before stay stored.
void BitmapDataNatives::setPixels(NativeCall& call, BitmapDataObject* self, ScriptObject* rect,
                                  ByteArrayObject* bytes) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    const Rect area = areaArgument(self, rect);
    top.checkNullArgument(bytes, "inputByteArray");
    // Rounds down to whole pixels. For an area of 10 pixels and 23 bytes it stores 5 and leaves 3
    // bytes unread.
    const uint32_t count = std::min(pixelCount(area), bytes->bytesAvailable() / kPixelBytes);
    writePixels(self, area, count, [&] { return DataIO::read<uint32_t>(top, *bytes); });
    // Thrown only after writePixels has returned, so the pixels that were stored are also
    // invalidated.
    if (count < pixelCount(area)) top.throwEOFError();
}

// --- As a vector

UIntVectorObject* BitmapDataNatives::getVector(NativeCall& call, BitmapDataObject* self, ScriptObject* rect) {
    PlayerToplevel::of(call).checkNullArgument(rect, "rect");
    const Rect area = vectorArea(self, rect);
    // Has its full length before the first write, because the callback below steps a raw pointer
    // through the elements without checking a bound.
    UIntVectorObject* colors = UIntVectorObject::make(call.toplevel(), pixelCount(area));
    readPixels(self, area,
               [out = colors->elements.numbers().data()](uint32_t color) mutable { *out++ = color; });
    return colors;
}

void BitmapDataNatives::setVector(NativeCall& call, BitmapDataObject* self, ScriptObject* rect,
                                  UIntVectorObject* colors) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(rect, "rect");
    top.checkNullArgument(colors, "inputVector");
    const Rect area = vectorArea(self, rect);
    const uint32_t count = pixelCount(area);
    // Unlike setPixels, a short input is refused before any pixel changes. An area of 6 with 4
    // colours reports index 5 and length 4. A count of 0 never gets here, so count - 1 cannot
    // wrap.
    if (count > colors->length()) top.throwRangeError(ErrorId::kIndexRange, count - 1, colors->length());
    writePixels(self, area, count, [in = colors->elements.view().data()]() mutable { return *in++; });
}

}  // namespace ork2

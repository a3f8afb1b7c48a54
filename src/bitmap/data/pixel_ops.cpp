/*
 * Copies, scrolls and recolours rectangles of 32-bit pixels. Copying clips first: clipCopyRects()
 * cuts the same amount from both rectangles, so a source pixel keeps its destination. Transfer or
 * SourcePixels then supplies the rows to read, from a copy if writing would disturb them, and
 * rowConverter() picks the loop that suits the two alpha formats. Rows are handed out by
 * forRows(), and each range of them writes only its own part of the target. scrollPixels() takes
 * no copy: the order of its rows protects what is still to be read.
 */
#include "bitmap/data/pixel_ops.h"

#include <algorithm>
#include <cstring>

#include "bitmap/data/for_rows.h"
#include "bitmap/data/pixel.h"
#include "bitmap/data/pixel_rows.h"
#include "bitmap/data/transfer.h"
#include "raster/kernels/span_kernels.h"

namespace {

// Of a stretch that begins at `from` in one space and at `to` in another: what lies inside both.
struct Stretch {
    // Both count from the start of the stretch. `skipped` has to be declared first, since `length`
    // is computed from it.
    int64_t skipped, length;

    // Source columns -2 to 8 of a width of 10, placed at 3 in a width of 9: 2 are skipped and
    // min(10, 12, 6) - 2 = 4 remain, source 0 to 4 and destination 5 to 9. A length of 0 or less
    // means that nothing is shared. 64 bits keep the differences from overflowing.
    Stretch(int64_t from, int64_t end, int32_t fromSize, int64_t to, int32_t toSize)
        : skipped(std::max<int64_t>({0, -from, -to})),
          length(std::min({end - from, fromSize - from, toSize - to}) - skipped) {}
};

// Not memcpy: a horizontal scroll moves a row onto an overlapping part of itself.
void copyRow(const uint32_t* from, uint32_t* to, int32_t count) {
    std::memmove(to, from, size_t(count) * 4);
}

// The alpha byte of an opaque source is not relied on, but a transparent destination would use it.
void copyRowOpaque(const uint32_t* from, uint32_t* to, int32_t count) {
    for (int32_t x = 0; x < count; ++x) to[x] = from[x] | kOpaque;
}

using RowConverter = void (*)(const uint32_t* from, uint32_t* to, int32_t count);

// A word can be copied as it stands when both targets treat alpha alike. Otherwise alpha is filled
// in, or the source is blended with what lies below.
RowConverter rowConverter(bool sourceHasAlpha, const RasterTarget& destination, bool copyAlpha) {
    if (!sourceHasAlpha) return isTransparent(destination) ? copyRowOpaque : copyRow;
    return copyAlpha && isTransparent(destination) ? copyRow : rowOver;
}

// Clips against the destination, then against the alpha target, and each time derives the other
// rectangle from the shrunken source. With source columns 0 to 10, destPoint.x -3, alphaPoint.x 0
// and an alpha width of 8, the source shrinks to 3 to 10, then to 3 to 8, and the destination ends
// as 0 to 5.
Rect copyThroughAlpha(const RasterTarget& source, RasterTarget& destination, Rect sourceRect, Point destPoint,
                      const CopyOptions& options) {
    const Rect asked = sourceRect;
    auto following = [&](Point corner) {  // where that corner goes as the source rectangle shrinks
        return rectAt({saturateToInt32(int64_t{corner.x} + sourceRect.xmin - asked.xmin),
                       saturateToInt32(int64_t{corner.y} + sourceRect.ymin - asked.ymin)},
                      sourceRect);
    };
    Rect destRect = following(destPoint);
    if (!clipCopyRects(source, destination, &sourceRect, &destRect)) return Rect();
    Rect alphaRect = following(options.alphaPoint);
    if (!clipCopyRects(source, *options.alpha, &sourceRect, &alphaRect)) return Rect();
    destRect = following(destPoint);

    SourcePixels colors, alphas;
    if (!colors.open(source, sourceRect, destination, destRect) ||
        !alphas.open(*options.alpha, alphaRect, destination, destRect))
        return Rect();
    // Scaling can make any pixel translucent, so the source counts as transparent whatever its
    // format.
    const RowConverter convert = rowConverter(true, destination, options.copyAlpha);
    const int32_t width = destRect.width();
    forRows(options.workers, destRect.height(), width, [&](int32_t first, int32_t end) {
        uint32_t scaled[kSpanPixels];
        for (int32_t y = first; y < end; ++y) {
            for (int32_t x = 0; x < width; x += kSpanPixels) {
                const int32_t count = std::min(width - x, kSpanPixels);
                const uint32_t *color = colors.row(y) + x, *mask = alphas.row(y) + x;
                // Alpha 255 becomes 256 of 256, so full alpha leaves the colour unchanged; 128
                // halves it.
                for (int32_t i = 0; i < count; ++i)
                    scaled[i] = scalePixelBy256ths(color[i], alphaOf(mask[i]) + (alphaOf(mask[i]) == 255));
                convert(scaled, pixelAddress(destination, destRect.xmin + x, destRect.ymin + y), count);
            }
        }
    });
    return destRect;
}

}  // namespace

std::unique_ptr<RasterTarget> makeSurface(int32_t width, int32_t height, PixelFormat format) {
    auto surface = std::make_unique<SoftwareSurface>(width, height, format);
    if (!surface->allocate()) return nullptr;
    return surface;
}

std::unique_ptr<RasterTarget> copyOfArea(const RasterTarget& source, const Rect& area) {
    auto copy = makeSurface(area.width(), area.height(), source.pixelFormat());
    // The copy is another target than the source, so SourcePixels::open() does not ask for a
    // further copy here.
    if (copy) copyPixels(source, *copy, area, {});
    return copy;
}

Rect rectAt(Point corner, const Rect& model) {
    // Near the end of the 32-bit range the far sides stop at the limit, and the rectangle is
    // smaller than `model`.
    return {corner.x, saturateToInt32(int64_t{corner.x} + model.width()), corner.y,
            saturateToInt32(int64_t{corner.y} + model.height())};
}

bool clipCopyRects(const RasterTarget& source, const RasterTarget& destination, Rect* sourceRect,
                   Rect* destRect) {
    if (!source.isValid() || !destination.isValid()) return false;
    // Of the destination rectangle only the top left corner is read; its far sides are taken to
    // follow from the source's size.
    const Stretch across(sourceRect->xmin, sourceRect->xmax, source.width(), destRect->xmin,
                         destination.width());
    const Stretch down(sourceRect->ymin, sourceRect->ymax, source.height(), destRect->ymin,
                       destination.height());
    if (across.length <= 0 || down.length <= 0) return false;
    for (Rect* rect : {sourceRect, destRect}) {
        // Both results lie inside their targets, so the casts to 32 bits lose nothing.
        const int64_t x = rect->xmin + across.skipped, y = rect->ymin + down.skipped;
        *rect = {int32_t(x), int32_t(x + across.length), int32_t(y), int32_t(y + down.length)};
    }
    return true;
}

// With `outer` 0 to 10 both ways and `inner` 2 to 5 across and 3 to 20 down, the result is columns
// 0 to 2 and 5 to 10 at full height, and columns 2 to 5 of rows 0 to 3. The strip below is empty
// and left out. The strips do not overlap.
int subtractRect(const Rect& inner, const Rect& outer, Rect out[4]) {
    Rect hole;
    inner.intersect(outer, &hole);
    if (hole.isEmpty()) {
        out[0] = outer;
        return 1;
    }
    int count = 0;
    for (const Rect& strip : {Rect{outer.xmin, hole.xmin, outer.ymin, outer.ymax},
                              Rect{hole.xmax, outer.xmax, outer.ymin, outer.ymax},
                              Rect{hole.xmin, hole.xmax, outer.ymin, hole.ymin},
                              Rect{hole.xmin, hole.xmax, hole.ymax, outer.ymax}}) {
        if (strip.width() > 0 && strip.height() > 0) out[count++] = strip;
    }
    return count;
}

Rect copyPixels(const RasterTarget& source, RasterTarget& destination, const Rect& sourceRect,
                Point destPoint, const CopyOptions& options) {
    // An alpha target that is not valid counts as none.
    if (options.alpha && options.alpha->isValid())
        return copyThroughAlpha(source, destination, sourceRect, destPoint, options);
    const Transfer transfer(source, destination, sourceRect, destPoint);
    const RowConverter convert = rowConverter(isTransparent(source), destination, options.copyAlpha);
    const int32_t width = transfer.area().width();
    forRows(options.workers, transfer.area().height(), width / 4, [&](int32_t first, int32_t end) {
        for (int32_t y = first; y < end; ++y) convert(transfer.sourceRow(y), transfer.destRow(y), width);
    });
    return transfer.area();
}

void scrollPixels(RasterTarget& target, int32_t dx, int32_t dy) {
    Rect from = boundsOf(target), to = rectAt({dx, dy}, from);
    if (!clipCopyRects(target, target, &from, &to)) return;
    for (int32_t i = 0; i < to.height(); ++i) {
        // Rows move in the direction that reads each one before it is overwritten: upward scrolls
        // start at the top, others at the bottom. With dy = 2, row 5 lands on row 7, which has
        // already moved on to 9.
        const int32_t y = dy < 0 ? i : to.height() - 1 - i;
        copyRow(pixelAddress(target, from.xmin, from.ymin + y), pixelAddress(target, to.xmin, to.ymin + y),
                to.width());
    }
}

void colorTransform(RasterTarget& target, const Rect& area, const ColorTransform& transform,
                    WorkerPool* workers) {
    Rect inside;
    area.intersect(boundsOf(target), &inside);
    if (!target.isValid() || inside.isEmpty()) return;

    ColorTransform limited = transform, colorsOnly = transform;
    colorsOnly.alphaMultiplier = 256;
    colorsOnly.updateFlags();
    // With no other term at work the alpha multiplier is held to 0 to 256, where 256 is 1: 512
    // becomes 256. Beside any other term it keeps its full range.
    if (colorsOnly.flags == 0) limited.alphaMultiplier = std::clamp<int16_t>(limited.alphaMultiplier, 0, 256);
    constexpr int kRulesOfVersion = 8;  // the first with bitmaps for scripts
    const auto lut = buildColorTransformLut(kRulesOfVersion, limited, isTransparent(target));
    if (!lut) return;

    const SpanKernels& kernels = spanKernels();
    forRows(workers, inside.height(), inside.width(), [&](int32_t first, int32_t end) {
        // Declared inside the lambda, so that workers do not share the buffer.
        alignas(32) ColorQuad colors[kSpanPixels];
        for (int32_t y = inside.ymin + first; y < inside.ymin + end; ++y) {
            for (int32_t x = inside.xmin; x < inside.xmax; x += kSpanPixels) {
                const int count = std::min(inside.xmax - x, kSpanPixels);
                kernels.unpack(pixelAddress(target, x, y), colors, count, !isTransparent(target));
                lut->applyToSpan(colors, count);
                kernels.pack(colors, pixelAddress(target, x, y), count, !isTransparent(target));
            }
        }
    });
}

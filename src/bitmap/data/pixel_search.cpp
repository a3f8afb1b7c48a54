/*
 * Fills connected areas, finds the bounds of a colour and tests placed bitmaps for hits, all by
 * reading the target's words in place. The fill works from a stack of row segments instead of
 * recursion. The rectangle and bitmap tests share one loop; the point test has its own comparison.
 */
#include "bitmap/data/pixel_search.h"

#include <algorithm>
#include <vector>

#include "bitmap/data/pixel.h"
#include "bitmap/data/pixel_ops.h"

Rect floodFill(RasterTarget& target, Point seed, uint32_t color) {
    if (!isTransparent(target)) color |= kOpaque;
    if (seed.x < 0 || seed.x >= target.width() || seed.y < 0 || seed.y >= target.height()) return Rect();
    const uint32_t old = *pixelAddress(target, seed.x, seed.y);
    // The fill ends because filled pixels no longer equal `old`; with equal colours it would never
    // stop.
    if (old == color) return Rect();

    // Columns of a row that lie next to filled ones of row y - dy.
    struct Segment {
        int32_t y, left, right, dy;
    };
    std::vector<Segment> waiting;
    // Drops empty segments and rows outside the target, so callers need not check.
    auto push = [&](Segment segment) {
        if (segment.left < segment.right && segment.y >= 0 && segment.y < target.height())
            waiting.push_back(segment);
    };
    // The seed's own row, pushed last, is taken first. It treats the row above as its origin and
    // does not search the seed's column there, so this segment does.
    push({seed.y - 1, seed.x, seed.x + 1, -1});
    push({seed.y, seed.x, seed.x + 1, 1});
    Rect changed;
    while (!waiting.empty()) {
        const auto [y, left, right, dy] = waiting.back();
        waiting.pop_back();
        uint32_t* const row = pixelAddress(target, 0, y);
        for (int32_t x = left; x < right; ++x) {
            if (row[x] != old) continue;
            int32_t start = x;
            while (start > 0 && row[start - 1] == old) row[--start] = color;
            for (const int32_t width = target.width(); x < width && row[x] == old; ++x) row[x] = color;
            changed.unionWith({start, x, y, y + 1}, &changed);
            // A run may reach past its segment. If columns 4 to 6 lead to a run from 2 to 9, the
            // next row is searched from 2 to 9, and the row it came from only at 2 to 4 and 6 to
            // 9.
            push({y + dy, start, x, dy});
            push({y - dy, start, left, -dy});
            push({y - dy, right, x, -dy});
        }
    }
    return changed;
}

Rect getColorBoundsRect(const RasterTarget& target, uint32_t mask, uint32_t color, bool findColor) {
    if (!isTransparent(target)) mask |= kOpaque;
    // If the mask leaves alpha out, alpha must go from the colour as well, or no pixel could equal
    // it.
    color = mask & kOpaque ? storedPixel(target, color) : color & ~kOpaque;
    auto matches = [=](uint32_t pixel) { return ((pixel & mask) == color) == findColor; };
    Rect bounds;
    for (int32_t y = 0; y < target.height(); ++y) {
        const uint32_t *row = pixelAddress(target, 0, y), *end = row + target.width();
        const uint32_t* first = std::find_if(row, end, matches);
        if (first == end) continue;
        // Columns left of the known right side cannot widen the bounds, so the search from the
        // right stops there.
        const uint32_t* known = bounds.isEmpty() ? first : row + bounds.xmax;
        while (end > known && !matches(end[-1])) --end;
        bounds.unionWith({int32_t(first - row), int32_t(end - row), y, y + 1}, &bounds);
    }
    return bounds.isEmpty() ? Rect{0, 0, 0, 0} : bounds;
}

namespace {

Rect placedBounds(const HitShape& shape) {
    return rectAt(shape.position, boundsOf(shape.target));
}

const uint32_t* pixelUnder(const HitShape& shape, int32_t x, int32_t y) {
    return pixelAddress(shape.target, x - shape.position.x, y - shape.position.y);
}

// Whether both are hit at some pixel that they share inside `area`.
bool areHitTogether(const HitShape& first, const HitShape& second, Rect area) {
    area.intersect(placedBounds(first), &area);
    area.intersect(placedBounds(second), &area);
    if (area.width() <= 0 || area.height() <= 0) return false;
    if (!isTransparent(first.target) && !isTransparent(second.target)) return true;
    for (int32_t y = area.ymin; y < area.ymax; ++y) {
        const uint32_t *p = pixelUnder(first, area.xmin, y), *q = pixelUnder(second, area.xmin, y);
        for (int32_t x = 0; x < area.width(); ++x) {
            // Compares alpha alone, so black of just the threshold's alpha is hit here, unlike in
            // hitTestPoint().
            if (alphaOf(p[x]) >= first.alphaThreshold && alphaOf(q[x]) >= second.alphaThreshold) return true;
        }
    }
    return false;
}

}  // namespace

bool hitTestPoint(const HitShape& shape, Point point) {
    const Rect bounds = placedBounds(shape);
    if (!bounds.containsPoint(point)) return false;
    if (!isTransparent(shape.target)) return true;
    // On the right and bottom sides there is no pixel to read. The whole word is compared: for
    // threshold 128, 0x80000001 is hit and 0x80000000 is not.
    return point.x < bounds.xmax && point.y < bounds.ymax &&
           unmultiplyPixel(*pixelUnder(shape, point.x, point.y)) > shape.alphaThreshold << 24;
}

bool hitTestRect(const HitShape& shape, const Rect& rect) {
    // Paired with itself, the shape is tested against its own threshold twice, which changes
    // nothing.
    return areHitTogether(shape, shape, rect);
}

bool hitTestBitmap(const HitShape& first, const HitShape& second) {
    return areHitTogether(first, second, placedBounds(second));
}

/*
 * Allocates bitmaps in several pixel formats and reads single colours from them: the nearest
 * pixel, a blend of four, or a weighted mean of the covered area. The samplers end in pixelAt(),
 * which turns a stored pixel into a ColorQuad and reads through lockedPixels, so lock() must come
 * before sampling unless the surface is a view or attached. Half-size copies form a chain through
 * halfLevel, each computed from the surface above it, so a change of pixels has to be carried down
 * from the top.
 */
#include "raster/bitmap_surface.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "memory/plain_heap.h"
#include "raster/kernels/bilinear_weights.h"
#include "raster/raster_target.h"
#include "raster/scan/cover.h"
#include "raster/scan/destination.h"

namespace {

// Indexed by SurfaceFormat, so the order must follow the enum. Attached surfaces count as 32 bits,
// which gives them a rowBytes too.
constexpr int kBitsPerPixel[] = {1, 2, 4, 8, 16, 32, 32};

// Sums of weighted lanes.
struct LaneSums {
    uint64_t blue = 0, green = 0, red = 0, alpha = 0;

    void add(ColorQuad c, uint32_t weight) {
        blue += c.blue * weight;
        green += c.green * weight;
        red += c.red * weight;
        alpha += c.alpha * weight;
    }
    // f does the division. The mask only keeps the low 8 bits, so f itself has to bring a sum down
    // to 0..255.
    template <class F>
    ColorQuad map(F f) const {
        return {uint16_t(f(blue) & 255), uint16_t(f(green) & 255), uint16_t(f(red) & 255),
                uint16_t(f(alpha) & 255)};
    }
};

// Takes 64 bits so that a far-off position is clamped before it is narrowed to int. size must be
// at least 1, or the bounds cross.
int clampTo(int64_t v, int size) {
    return int(std::clamp<int64_t>(v, 0, size - 1));
}

// Checks no bounds: (x, y) must lie inside the surface, and lockedPixels must be set unless the
// surface is attached.
ColorQuad pixelAt(const BitmapSurface& s, int x, int y) {
    if (s.format == kSurfaceAttached) {
        uint32_t pixel = 0;
        s.attachment->fetchRow(x, y, 1, &pixel);
        return unpackPixel32(pixel);
    }
    const uint8_t* row = s.lockedPixels + int64_t(y) * s.rowBytes;
    switch (s.format) {
        case kSurface15: {
            uint16_t pixel;
            std::memcpy(&pixel, row + x * 2, sizeof pixel);
            return unpackPixel15(pixel);
        }
        case kSurface32: {
            uint32_t pixel;
            std::memcpy(&pixel, row + x * 4, sizeof pixel);
            return unpackPixel32(pixel);
        }
        default: {
            // With 2 bits, x = 5 is in byte 1 at place 1 of 4, so the byte is shifted by (3 - 1) *
            // 2 = 4 and masked with 3.
            const int bits = kBitsPerPixel[s.format], perByte = 8 / bits;
            const int index = row[x / perByte] >> (perByte - 1 - x % perByte) * bits & ((1 << bits) - 1);
            return unpackPixel32(s.palette->colors[index]);
        }
    }
}

// The mean of each four pixels of two rows, two colours of it at a time.
void fillHalfRow(const uint32_t* upper, const uint32_t* lower, uint32_t* to, int count) {
    constexpr uint32_t kEven = 0xFF00FF;
    for (int x = 0; x < count; ++x) {
        const uint32_t a = upper[2 * x], b = upper[2 * x + 1], c = lower[2 * x], d = lower[2 * x + 1];
        // Each colour gets a 16-bit lane, where four bytes add up to at most 1020 without touching
        // the neighbour. After the shift by 2 the mask drops the bits that slid over from the
        // upper lane. Means are rounded down: 255, 255, 255 and 254 give 1019 >> 2 = 254.
        const uint32_t even = (a & kEven) + (b & kEven) + (c & kEven) + (d & kEven);
        const uint32_t odd = (a >> 8 & kEven) + (b >> 8 & kEven) + (c >> 8 & kEven) + (d >> 8 & kEven);
        to[x] = (even >> 2 & kEven) | (odd >> 2 & kEven) << 8;
    }
}

// Pixel (x, y) of the level is the mean of four pixels of the surface.
void fillHalfLevel(const BitmapSurface& s, BitmapSurface* level, int xmin, int xmax, int ymin, int ymax) {
    if (s.format < kPalette8 || s.format == kSurfaceAttached) return;
    // The limits count pixels of the level, xmax and ymax exclusive. They are cut to its size, so
    // a caller may pass a larger rectangle.
    for (int y = std::max(ymin, 0); y < std::min(ymax, level->height); ++y) {
        auto* to = reinterpret_cast<uint32_t*>(level->lockedPixels + int64_t(y) * level->rowBytes);
        if (s.format == kSurface32) {
            const uint8_t* const rows = s.lockedPixels + int64_t(2 * y) * s.rowBytes;
            const int first = std::max(xmin, 0), count = std::min(xmax, level->width) - first;
            fillHalfRow(reinterpret_cast<const uint32_t*>(rows) + 2 * first,
                        reinterpret_cast<const uint32_t*>(rows + s.rowBytes) + 2 * first, to + first, count);
            continue;
        }
        for (int x = std::max(xmin, 0); x < std::min(xmax, level->width); ++x) {
            LaneSums sums;
            for (int i = 0; i < 4; ++i) sums.add(pixelAt(s, 2 * x + (i & 1), 2 * y + (i >> 1)), 1);
            to[x] = packPixel32(sums.map([](uint64_t sum) { return sum >> 2; }));
        }
    }
}

}  // namespace

bool BitmapSurface::create(SurfaceFormat newFormat, int newWidth, int newHeight, const BitmapPalette* colors,
                           bool align16, bool withoutHalfLevels) {
    release();
    format = newFormat;
    width = newWidth;
    height = newHeight;
    noHalfLevels = withoutHalfLevels;
    // Rows are padded to whole 32-bit units: 33 pixels of 1 bit make (33 + 31) >> 5 = 2 units, 8
    // bytes.
    const int64_t bytes = ((int64_t(width) * kBitsPerPixel[format] + 31) >> 5) * 4;
    const int64_t rowSize = align16 ? (bytes + 15) & ~15 : bytes;
    // The sizes are tested first because the division needs a height above 0. It keeps rowSize *
    // height within an int32_t.
    if (width <= 0 || height <= 0 || rowSize > INT32_MAX / height) return false;
    rowBytes = int32_t(rowSize);
    if (format == kSurfaceAttached) return true;
    if (format <= kPalette8) {
        palette = std::make_unique<BitmapPalette>();
        if (colors) {
            palette->count = std::min(colors->count, 256u);
            std::copy_n(colors->colors, palette->count, palette->colors);
            hasAlpha = std::any_of(palette->colors, palette->colors + palette->count,
                                   [](uint32_t c) { return c >> 24 < 255; });
        }
    }
    pixels = allocArray<uint8_t>(size_t(rowSize) * height);
    return pixels != nullptr;
}

void BitmapSurface::initView(RasterTarget* target, int newWidth, int newHeight) {
    release();
    noHalfLevels = true;
    format = kSurface32;
    width = newWidth;
    height = newHeight;
    // A view counts as locked from the start; lock() and unlock() leave it alone.
    lockCount = 1;
    if (target) {
        hasAlpha = target->pixelFormat() == kPixels32Alpha;
        target->describePixels(this);
    }
    isView = true;
}

void BitmapSurface::release() {
    // isView decides who owns the pixels, so it is read before it is reset below.
    if (!isView) operator delete[](pixels);
    pixels = lockedPixels = nullptr;
    palette.reset();
    attachment.reset();
    halfLevel.reset();
    format = kPalette1;
    width = height = rowBytes = lockCount = 0;
    hasAlpha = isView = noHalfLevels = false;
}

// Calls nest: the first one publishes the pixels, and the unlock() that matches it hides them
// again. The counter is a plain integer, so threads must not race on it.
void BitmapSurface::lock() {
    if (isView || format == kSurfaceAttached) return;
    if (lockCount++ == 0) lockedPixels = pixels;
}

void BitmapSurface::unlock() {
    if (isView || format == kSurfaceAttached) return;
    if (--lockCount == 0) lockedPixels = nullptr;
}

ColorQuad BitmapSurface::sampleNearest(int x, int y) const {
    return pixelAt(*this, clampTo(x, width), clampTo(y, height));
}

ColorQuad BitmapSurface::sampleBilinear(int64_t x, int64_t y) const {
    const int64_t left = x >> 16, top = y >> 16;
    if (format == kSurfaceAttached) return sampleNearest(clampTo(left, width), clampTo(top, height));
    // The top three bits of each fraction choose the weights: x = 0x1A000 is column 1 and 5
    // eighths. The shift by 3 below suits weights that add up to 8.
    const BilinearWeights& weights = kBilinearWeights[x >> 13 & 7][y >> 13 & 7];
    LaneSums sums;
    for (int i = 0; i < 4; ++i)
        sums.add(pixelAt(*this, clampTo(left + (i & 1), width), clampTo(top + (i >> 1), height)), weights[i]);
    return sums.map([](uint64_t sum) { return sum >> 3; });
}

ColorQuad BitmapSurface::sampleFiltered(int64_t x, int64_t y, int32_t stepX, int32_t stepY, bool opaque,
                                        int32_t mostRead) const {
    const int64_t left = x >> 16, top = y >> 16;
    LaneSums sums;
    if (stepX <= 0x10000 && stepY <= 0x10000) {
        const uint32_t fx = x >> 8 & 255, fy = y >> 8 & 255;
        uint32_t weights[4] = {(256 - fx) * (256 - fy) >> 8, fx * (256 - fy) >> 8, (256 - fx) * fy >> 8};
        // The last weight is what remains of 256, since the others are rounded down. With fx = fy
        // = 1 they are 254, 0 and 0, which leaves 2; the sum stays 256 and a plain area keeps its
        // colour.
        weights[3] = 256 - weights[0] - weights[1] - weights[2];
        for (int i = 0; i < 4; ++i)
            sums.add(pixelAt(*this, clampTo(left + (i & 1), width), clampTo(top + (i >> 1), height)),
                     weights[i]);
        return sums.map([](uint64_t sum) { return sum >> 8; });
    }
    const Cover columns(x, stepX), rows(y, stepY);
    const int64_t firstRow = std::max<int64_t>(rows.first, 0),
                  lastRow = std::min<int64_t>(rows.last, height - 1);
    const int64_t firstColumn = std::max<int64_t>(columns.first, 0);
    const int64_t lastColumn = std::min<int64_t>(columns.last, width - 1);
    const int64_t down = Cover::stride(firstRow, lastRow, mostRead),
                  across = Cover::stride(firstColumn, lastColumn, mostRead);
    uint64_t total = 0;
    for (int64_t row = firstRow; row <= lastRow; row += down) {
        for (int64_t column = firstColumn; column <= lastColumn; column += across) {
            const ColorQuad color = pixelAt(*this, int(column), int(row));
            // Skipped before total grows, so transparent pixels do not thin the mean of the
            // others.
            if (color.alpha == 0 && opaque) continue;
            const uint32_t weight = rows.weight(row, columns.weight(column, 256));
            sums.add(color, weight);
            total += weight;
        }
    }
    // total is 0 when, for instance, the covered area misses the bitmap or `opaque` skipped all of
    // it; the nearest pixel then stands in. Below this line total is above 0, as the divisions
    // need.
    if (sums.alpha == 0)
        return total && !opaque ? ColorQuad{} : sampleNearest(clampTo(left, width), clampTo(top, height));
    // A large total would leave the 24-bit reciprocal below with too few digits, so it is divided
    // by directly. The reciprocal is rounded down and can give one less than a division: total 768
    // makes it 21845, and a sum of 195840 becomes 254.
    if (total >= 0x10000) return sums.map([=](uint64_t sum) { return sum / total; });
    return sums.map([reciprocal = 0x1000000 / total](uint64_t sum) { return sum * reciprocal >> 24; });
}

void BitmapSurface::buildHalfLevel() {
    if (halfLevel || noHalfLevels || width < 2 || height < 2 || (width | height) & 1) return;
    auto level = std::make_shared<BitmapSurface>();
    if (!level->create(kSurface32, width / 2, height / 2, nullptr, true)) return;
    lock();
    level->lock();
    fillHalfLevel(*this, level.get(), 0, level->width, 0, level->height);
    level->unlock();
    unlock();
    // Attached only when filled, so a failed create() leaves the surface without a level.
    halfLevel = std::move(level);
}

void BitmapSurface::refreshHalfLevels(int xmin, int xmax, int ymin, int ymax) {
    for (BitmapSurface* s = this; s->halfLevel; s = s->halfLevel.get()) {
        xmin /= 2, xmax /= 2, ymin /= 2, ymax /= 2;
        s->lock();
        s->halfLevel->lock();
        // The + 1 makes the halved limits exclusive without losing the last pixel: columns 5 to 9
        // become 2 to 4, passed as 2 and 5. The next round reads the level just refreshed.
        fillHalfLevel(*s, s->halfLevel.get(), xmin, xmax + 1, ymin, ymax + 1);
        s->halfLevel->unlock();
        s->unlock();
    }
}

void swapByteOrder(uint8_t* pixels, size_t byteCount, SurfaceFormat format) {
    if (format != kSurface15 && format != kSurface32) return;
    // Works on groups of 4 bytes; a shorter rest stays as it is. Rows laid out by create() are
    // multiples of 4 bytes.
    for (uint8_t* p = pixels; p + 4 <= pixels + byteCount; p += 4) {
        if (format == kSurface32) {
            std::reverse(p, p + 4);
        } else {
            std::swap(p[0], p[1]);
            std::swap(p[2], p[3]);
        }
    }
}

#pragma once

#include <cstdint>
#include <memory>

#include "foundation/geometry/rect.h"

class RasterTarget;
struct ColorQuad;
struct FillColorRecord;

enum SurfaceFormat : int32_t {
    kPalette1 = 0,  // palette indices of 1, 2, 4 and 8 bits; the first pixel has the highest bits
    kPalette2 = 1,
    kPalette4 = 2,
    kPalette8 = 3,
    kSurface15 = 4,        // 0RRRRRGGGGGBBBBB
    kSurface32 = 5,        // 0xAARRGGBB, premultiplied by alpha
    kSurfaceAttached = 6,  // no pixels of its own: they are read through `attachment`
};

struct BitmapPalette {
    uint32_t count = 0;          // at most 256
    uint32_t colors[256] = {0};  // 0xAARRGGBB, premultiplied by alpha; 0 from `count` on
};

// Pixels that another object keeps and hands out while the renderer paints: a decoded video picture. Several
// threads read at once; the picture does not change meanwhile.
class PixelSource {
  public:
    virtual ~PixelSource() = default;
    virtual void fetchRow(int x, int y, int count, uint32_t* pixels) = 0;  // 0xAARRGGBB
};

// A bitmap that can be drawn. Readers use lockedPixels, which is there between lock() and unlock(). Whoever
// changes pixels calls refreshHalfLevels() for the changed rectangle.
struct BitmapSurface {
    BitmapSurface() = default;
    ~BitmapSurface() { release(); }
    BitmapSurface(const BitmapSurface&) = delete;
    BitmapSurface& operator=(const BitmapSurface&) = delete;

    // Pixels of that format, not cleared. False when they cannot be had.
    bool create(SurfaceFormat format, int width, int height, const BitmapPalette* palette = nullptr,
                bool align16 = false, bool noHalfLevels = false);
    // A 32-bit view of a target's pixels, or of nothing.
    void initView(RasterTarget* target, int width, int height);
    void release();  // empty again

    void lock();
    void unlock();

    // Positions outside the bitmap read its nearest pixel.
    ColorQuad sampleNearest(int x, int y) const;
    ColorQuad sampleBilinear(int64_t x, int64_t y) const;  // 16.16, fractions in eighths
    // 16.16. Smooth when enlarging, the average of the covered area when reducing; (stepX, stepY) is what one
    // destination pixel covers. `opaque`: transparent pixels do not count. `mostRead`: of so many in a row.
    ColorQuad sampleFiltered(int64_t x, int64_t y, int32_t stepX, int32_t stepY, bool opaque,
                             int32_t mostRead) const;

    // halfLevel: a 32-bit copy of half the size for drawing the bitmap small; it may have one itself. Only
    // bitmaps of even sides get one.
    void buildHalfLevel();
    void refreshHalfLevels(int xmin, int xmax, int ymin, int ymax);

    uint8_t* pixels = nullptr;  // owned; none for views and attached pixels
    uint8_t* lockedPixels = nullptr;
    std::unique_ptr<BitmapPalette> palette;
    SurfaceFormat format = kPalette1;
    int32_t width = 0, height = 0;
    int32_t rowBytes = 0;
    int32_t lockCount = 0;
    bool hasAlpha = false;
    bool isView = false;  // of pixels that belong to somebody else
    bool noHalfLevels = false;
    std::shared_ptr<PixelSource> attachment;
    std::shared_ptr<BitmapSurface> halfLevel;  // prepared fills hold on to the one they read
};

// Reverses the bytes of each 16-bit or 32-bit pixel in place.
void swapByteOrder(uint8_t* pixels, size_t byteCount, SurfaceFormat format);

#pragma once

#include <cstdint>
#include <memory>

#include "foundation/geometry/rect.h"

struct BitmapSurface;

// The numbers are those that bitmaps carry in files and between subsystems.
enum PixelFormat : int32_t {
    kPixels15 = 4,      // 0RRRRRGGGGGBBBBB
    kPixels32 = 7,      // 0xAARRGGBB, opaque
    kPixels32Alpha = 8  // 0xAARRGGBB, premultiplied by alpha
};

// The side of a destination that a graphics card draws into.
class GpuRenderTarget {
  public:
    int disable3DCount = 0;  // above 0 the target hides this side and is painted in software

    // Takes over what was painted in software inside `pixels`.
    virtual void blitSoftwareRect(const Rect& pixels) = 0;

  protected:
    ~GpuRenderTarget() = default;
};

// Pixels to draw into: a window's picture, a bitmap, an offscreen copy. Rows run from the top down.
// Between lock() and unlock() the pixels stay where they are and may be read and written.
class RasterTarget {
  public:
    virtual ~RasterTarget() = default;

    int32_t height() const { return height_; }
    int32_t width() const { return width_; }
    PixelFormat pixelFormat() const { return pixelFormat_; }
    uint8_t* pixels() const { return pixels_; }
    int32_t rowBytes() const { return rowBytes_; }

    virtual bool allocate() = 0;  // makes the pixels, all 0; false when there is no memory
    bool isValid() const { return pixels_ != nullptr; }

    virtual bool lock() { return isValid(); }  // counted
    virtual void unlock() {}
    virtual void sync() {}  // completes drawing that others still have under way

    // Window surfaces only: show a rectangle, or the whole picture.
    virtual void blitRect(int, int, int, int) {}
    virtual void present() {}

    virtual void describePixels(BitmapSurface* header);  // `header` reads these pixels from now on
    virtual GpuRenderTarget* gpuTarget() { return nullptr; }

    // Sets the pixels of a 32-bit target inside `area` to one value.
    void fillRect(const Rect& area, uint32_t value);

  protected:
    RasterTarget(int32_t width, int32_t height, PixelFormat format)
        : height_(height), width_(width), pixelFormat_(format) {}

    int32_t height_, width_;
    PixelFormat pixelFormat_;
    uint8_t* pixels_ = nullptr;
    int32_t rowBytes_ = 0;
};

// A target in ordinary memory.
class SoftwareSurface : public RasterTarget {
  public:
    SoftwareSurface(int32_t width, int32_t height, PixelFormat format)
        : RasterTarget(width, height, format) {}
    bool allocate() override;

  private:
    struct Free {
        void operator()(uint8_t* block) const;
    };
    std::unique_ptr<uint8_t[], Free> block_;
};

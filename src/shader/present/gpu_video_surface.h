#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "raster/gpu_card.h"
#include "shader/present/gl_context.h"

struct BitmapSurface;
struct CodecHandle;

// A video picture on the graphics card. Where the codec has planes, the card makes the colours while it
// draws: one texture holds luma, and alpha if there is one, the other U and V with half the resolution.
class GpuVideoSurface {
  public:
    GpuVideoSurface(std::shared_ptr<GlContext> context, int width, int height, VideoForm form)
        : context_(std::move(context)), width_(width), height_(height), form_(form) {}
    ~GpuVideoSurface();
    GpuVideoSurface(const GpuVideoSurface&) = delete;
    GpuVideoSurface& operator=(const GpuVideoSurface&) = delete;

    bool prepare();  // makes the textures; false: it cannot be used

    GlContext& context() const { return *context_; }
    BlitProgramKey::Source source() const;
    bool takes(int width, int height, VideoForm form) const {
        return width == width_ && height == height_ && form == form_;
    }
    // By its form, one of these:
    void uploadPixels(const BitmapSurface& picture);
    void uploadPlanes(const CodecHandle& picture);
    void setSmoothing(bool on) { smoothing_ = on; }

    // For the program that is in use. The picture ends at textureEnd(), from (0, 0) on.
    void bindPlanes(const GlFragmentProgram& program);
    void unbindPlanes();
    FloatPoint textureEnd() const;

  private:
    struct Plane {
        const uint8_t* pixels;
        int stride;
        int bytesPerPixel = 1;
    };
    // Two planes as one of pairs, which are there until the next call.
    Plane joined(Plane first, Plane second, int width, int height);
    // As a texture of even sides: one that is odd has its last pixels once more.
    void uploadLuma(const Plane& plane);
    int evenWidth() const { return (width_ + 1) & ~1; }
    int evenHeight() const { return (height_ + 1) & ~1; }

    std::shared_ptr<GlContext> context_;
    int width_, height_;
    VideoForm form_;
    bool smoothing_ = false;
    unsigned luma_ = 0, chroma_ = 0;  // pixels are in the first
    std::vector<uint8_t> pairs_;
    float conversion_[4][4] = {};  // c3 to c6
};

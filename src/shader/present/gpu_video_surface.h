#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "foundation/geometry/point.h"
#include "shader/present/gl_context.h"

struct CodecHandle;

// A video picture on the graphics card in the codec's own form; the card makes the colours while it draws.
// One texture holds luma, and alpha if there is one, the other U and V with half the resolution.
class GpuVideoSurface {
  public:
    GpuVideoSurface(std::shared_ptr<GlContext> context, int width, int height, bool hasAlpha)
        : context_(std::move(context)), width_(width), height_(height), hasAlpha_(hasAlpha) {}
    ~GpuVideoSurface();
    GpuVideoSurface(const GpuVideoSurface&) = delete;
    GpuVideoSurface& operator=(const GpuVideoSurface&) = delete;

    bool prepare();  // makes the textures; false: it cannot be used

    GlContext& context() const { return *context_; }
    bool hasAlpha() const { return hasAlpha_; }
    bool takes(const CodecHandle& picture) const;  // by its size and planes
    void uploadPlanes(const CodecHandle& picture);
    void setSmoothing(bool on) { smoothing_ = on; }

    // For a program with a video source that is in use, and the part of the textures that is the picture.
    void bindPlanes(const GlFragmentProgram& program);
    void unbindPlanes();
    std::array<FloatPoint, 4> textureCorners() const;

  private:
    using Plane = const uint8_t*;
    // Two planes as one of pairs, with the last column and row once more where the texture is larger.
    void uploadPair(unsigned texture, Plane first, int firstStride, Plane second, int secondStride, int width,
                    int height, int textureWidth, int textureHeight);
    int evenWidth() const { return (width_ + 1) & ~1; }
    int evenHeight() const { return (height_ + 1) & ~1; }

    std::shared_ptr<GlContext> context_;
    int width_, height_;
    bool hasAlpha_, smoothing_ = false;
    unsigned luma_ = 0, chroma_ = 0;
    std::vector<uint8_t> pairs_;
    float conversion_[4][4] = {};  // c3 to c6
};

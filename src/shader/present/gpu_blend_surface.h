#pragma once

#include <memory>

#include "raster/gpu_card.h"
#include "shader/present/gl_context.h"

// The pixels of a target as a texture. The target's owner keeps it, see AcceleratedCopy.
class GpuBlendSurface {
  public:
    GpuBlendSurface(std::shared_ptr<GlContext> context, const RasterTarget& pixels);
    ~GpuBlendSurface();
    GpuBlendSurface(const GpuBlendSurface&) = delete;
    GpuBlendSurface& operator=(const GpuBlendSurface&) = delete;

    // By its context, size and format. Without a texture it serves for nothing.
    bool serves(const GlContext& context, const RasterTarget& pixels) const;
    // Moves and sends what has changed, and forgets that it had.
    void bind(const RasterTarget& pixels, AcceleratedCopy& copy, bool smooth);

  private:
    unsigned makeTexture() const;
    void shiftContents(Point by);

    std::shared_ptr<GlContext> context_;
    unsigned texture_ = 0;
    int width_, height_;
    bool hasAlpha_;
};

#include "shader/present/gpu_blend_surface.h"

#include <epoxy/gl.h>

#include "raster/raster_target.h"

GpuBlendSurface::GpuBlendSurface(std::shared_ptr<GlContext> context, const RasterTarget& pixels)
    : context_(std::move(context)),
      width_(pixels.width()),
      height_(pixels.height()),
      hasAlpha_(pixels.pixelFormat() == kPixels32Alpha) {
    glGenTextures(1, &texture_);
    glBindTexture(GL_TEXTURE_2D, texture_);
    glTexImage2D(GL_TEXTURE_2D, 0, hasAlpha_ ? GL_RGBA : GL_RGB, width_, height_, 0, GL_BGRA,
                 GL_UNSIGNED_BYTE, nullptr);
}

GpuBlendSurface::~GpuBlendSurface() {
    if (context_->use()) glDeleteTextures(1, &texture_);
}

bool GpuBlendSurface::serves(const GlContext& context, const RasterTarget& pixels) const {
    return context_.get() == &context && width_ == pixels.width() && height_ == pixels.height() &&
           hasAlpha_ == (pixels.pixelFormat() == kPixels32Alpha);
}

void GpuBlendSurface::bind(const RasterTarget& pixels, const Rect& changed, bool smooth) {
    glBindTexture(GL_TEXTURE_2D, texture_);
    setTextureFilter(smooth);
    Rect sent;
    changed.intersect({0, width_, 0, height_}, &sent);
    if (!sent.isEmpty()) sendPixels(pixels, sent, {sent.xmin, sent.ymin});
}

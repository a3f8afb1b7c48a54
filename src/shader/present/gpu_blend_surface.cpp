/*
 * Keeps a texture in step with a target's pixels at little cost: what has only moved is copied
 * within the card, and only the changed rectangle is sent. The pending work stands in the owner's
 * AcceleratedCopy, and bind does it and empties it.
 */
#include "shader/present/gpu_blend_surface.h"

#include <epoxy/gl.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

GpuBlendSurface::GpuBlendSurface(std::shared_ptr<GlContext> context, const RasterTarget& pixels)
    : context_(std::move(context)),
      width_(pixels.width()),
      height_(pixels.height()),
      hasAlpha_(pixels.pixelFormat() == kPixels32Alpha) {
    texture_ = makeTexture();
}

GpuBlendSurface::~GpuBlendSurface() {
    if (context_->use()) glDeleteTextures(1, &texture_);
}

bool GpuBlendSurface::serves(const GlContext& context, const RasterTarget& pixels) const {
    return context_.get() == &context && width_ == pixels.width() && height_ == pixels.height() &&
           hasAlpha_ == (pixels.pixelFormat() == kPixels32Alpha);
}

unsigned GpuBlendSurface::makeTexture() const {
    unsigned texture = 0;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexImage2D(GL_TEXTURE_2D, 0, hasAlpha_ ? GL_RGBA : GL_RGB, width_, height_, 0, GL_BGRA,
                 GL_UNSIGNED_BYTE, nullptr);
    return texture;
}

void GpuBlendSurface::bind(const RasterTarget& pixels, AcceleratedCopy& copy, bool smooth) {
    // The move comes first: the pixels sent below already stand at their new places and would
    // otherwise be moved a second time.
    if (const Point by = std::exchange(copy.shift, {}); by != Point()) shiftContents(by);
    glBindTexture(GL_TEXTURE_2D, texture_);
    setTextureFilter(smooth);
    Rect sent;
    // The changed area may reach far beyond the picture, as for a new texture, so it is cut to
    // size.
    std::exchange(copy.changed, {}).intersect({0, width_, 0, height_}, &sent);
    if (!sent.isEmpty()) sendPixels(pixels, sent, {sent.xmin, sent.ymin});
}

void GpuBlendSurface::shiftContents(Point by) {
    const int width = width_ - std::abs(by.x), height = height_ - std::abs(by.y);
    if (width <= 0 || height <= 0) return;
    unsigned frameBuffer = 0;
    glGenFramebuffers(1, &frameBuffer);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, frameBuffer);
    glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture_, 0);
    // makeTexture leaves the new texture bound, so the copy goes there, while it reads the old one
    // through the frame buffer.
    const unsigned moved = makeTexture();
    // Moving 100 x 50 pixels by (3, -2) copies 97 x 48 of them from (0, 2) to (3, 0).
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, std::max(by.x, 0), std::max(by.y, 0), std::max(-by.x, 0),
                        std::max(-by.y, 0), width, height);
    glDeleteFramebuffers(1, &frameBuffer);
    glDeleteTextures(1, &texture_);
    texture_ = moved;
}

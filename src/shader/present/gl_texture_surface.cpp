/*
 * Keeps a texture as large as the window in step with the pixels that software paints: blitRect
 * sends finished rectangles, and present shows the texture.
 */
#include "shader/present/gl_texture_surface.h"

#include <epoxy/gl.h>

GlTextureWindowSurface::~GlTextureWindowSurface() {
    // picture_ goes after this body and deletes its texture then, so the context has to be current
    // by now.
    presenter_.context().use();
}

bool GlTextureWindowSurface::allocate() {
    return SoftwareSurface::allocate() && presenter_.context().use() &&
           picture_.create(width(), height(), false);
}

void GlTextureWindowSurface::blitRect(int x, int y, int width, int height) {
    if (!presenter_.context().use()) return;
    glBindTexture(GL_TEXTURE_2D, picture_.texture());
    sendPixels(*this, {x, x + width, y, y + height}, {x, y});
    glBindTexture(GL_TEXTURE_2D, 0);
    presenter_.addChanged({x, y, width, height});
}

void GlTextureWindowSurface::present() {
    if (!presenter_.show(picture_)) pixels_ = nullptr;
}

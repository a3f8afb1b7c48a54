#include "shader/present/gl_texture_surface.h"

#include <epoxy/gl.h>

GlTextureWindowSurface::~GlTextureWindowSurface() {
    presenter_.context().use();
}

bool GlTextureWindowSurface::allocate() {
    return SoftwareSurface::allocate() && presenter_.context().use() &&
           picture_.create(width(), height(), false);
}

void GlTextureWindowSurface::blitRect(int x, int y, int width, int height) {
    if (!presenter_.context().use()) return;
    glBindTexture(GL_TEXTURE_2D, picture_.texture());
    glPixelStorei(GL_UNPACK_ROW_LENGTH, rowBytes() / 4);
    glTexSubImage2D(GL_TEXTURE_2D, 0, x, y, width, height, GL_BGRA, GL_UNSIGNED_BYTE,
                    pixels() + ptrdiff_t{y} * rowBytes() + ptrdiff_t{x} * 4);
    glBindTexture(GL_TEXTURE_2D, 0);
    presenter_.addChanged({x, y, width, height});
}

void GlTextureWindowSurface::present() {
    if (!presenter_.show(picture_)) pixels_ = nullptr;
}

#include "platform/linux/view_picture.h"

#include <algorithm>
#include <cstddef>
#include <utility>

namespace host {

static uint32_t* rowOf(const Pixels& pixels, int y) {
    return pixels.data + std::ptrdiff_t{y} * (pixels.rowBytes / int{sizeof(uint32_t)});
}

Box intersection(Box a, Box b) {
    const int64_t x1 = std::max(a.x, b.x), y1 = std::max(a.y, b.y);
    const int64_t x2 = std::min(int64_t{a.x} + a.w, int64_t{b.x} + b.w);
    const int64_t y2 = std::min(int64_t{a.y} + a.h, int64_t{b.y} + b.h);
    if (x2 <= x1 || y2 <= y1) return {};
    return {int(x1), int(y1), int(x2 - x1), int(y2 - y1)};
}

void ViewPicture::resize(int width, int height, int density) {
    width = std::clamp(width, 1, kMaxSide / density) * density;
    height = std::clamp(height, 1, kMaxSide / density) * density;
    const bool isKept = density == std::exchange(density_, density);
    if (width == pixels_.width && height == pixels_.height && isKept) return;

    const Pixels old = std::exchange(pixels_, {nullptr, width, height, width * 4, false});
    cairo_surface_t* const oldSurface = std::exchange(surface_, nullptr);
    if (!oldSurface) return;
    surface();
    for (int y = 0; y < std::min(height, old.height) && isKept; ++y)
        std::copy_n(rowOf(old, y), std::min(width, old.width), rowOf(pixels_, y));
    cairo_surface_mark_dirty(surface_);
    cairo_surface_destroy(oldSurface);
}

cairo_surface_t* ViewPicture::surface() {
    if (surface_) return surface_;
    if (make_) surface_ = make_(pixels_.width, pixels_.height);
    if (!surface_ || cairo_surface_status(surface_) != CAIRO_STATUS_SUCCESS) {
        cairo_surface_destroy(surface_);
        surface_ = cairo_image_surface_create(CAIRO_FORMAT_RGB24, pixels_.width, pixels_.height);
    }
    pixels_.data = reinterpret_cast<uint32_t*>(cairo_image_surface_get_data(surface_));
    pixels_.rowBytes = cairo_image_surface_get_stride(surface_);
    fill({0, 0, pixels_.width, pixels_.height}, 0xFFFFFF);
    return surface_;
}

Box ViewPicture::draw(const Pixels& from, Box source, Box target) {
    const bool scaled = source.w != target.w || source.h != target.h;
    if (!scaled) {
        const Box inside = intersection(source, {0, 0, from.width, from.height});
        target = {target.x + (inside.x - source.x), target.y + (inside.y - source.y), inside.w, inside.h};
        source = inside;
    }
    const Box changed = intersection(target, {0, 0, pixels_.width, pixels_.height});
    if (changed.w == 0 || source.w <= 0 || source.h <= 0 || !from.data) return {};

    cairo_surface_t* picture = cairo_image_surface_create_for_data(
        reinterpret_cast<unsigned char*>(from.data), from.alpha ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24,
        from.width, from.height, from.rowBytes);
    cairo_t* cr = cairo_create(surface());
    cairo_rectangle(cr, changed.x, changed.y, changed.w, changed.h);
    cairo_clip(cr);
    cairo_translate(cr, target.x, target.y);
    cairo_scale(cr, double(target.w) / source.w, double(target.h) / source.h);
    cairo_set_source_surface(cr, picture, -source.x, -source.y);
    cairo_pattern_set_extend(cairo_get_source(cr), CAIRO_EXTEND_PAD);
    cairo_pattern_set_filter(cairo_get_source(cr), scaled ? CAIRO_FILTER_BILINEAR : CAIRO_FILTER_NEAREST);
    cairo_set_operator(cr, CAIRO_OPERATOR_SOURCE);
    cairo_paint(cr);
    cairo_destroy(cr);
    cairo_surface_destroy(picture);
    cairo_surface_flush(surface_);
    return changed;
}

Box ViewPicture::fill(Box box, uint32_t rgb) {
    cairo_surface_flush(surface());
    const Box changed = intersection(box, {0, 0, pixels_.width, pixels_.height});
    for (int y = changed.y; y < changed.y + changed.h; ++y) {
        uint32_t* row = rowOf(pixels_, y) + changed.x;
        std::fill(row, row + changed.w, rgb);
    }
    cairo_surface_mark_dirty(surface_);
    return changed;
}

}  // namespace host

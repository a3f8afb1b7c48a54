/*
 * Holds a window's pixels in a cairo surface and finds out which part a change has really altered.
 * An unscaled draw and a fill clip their box and pass rows to replace, which copies those that
 * differ and returns the bounds of the differences; a scaled draw goes through cairo and returns
 * its whole clipped target. surface() allocates the memory and sets the data and row length in
 * pixels_, so it has to run before pixels are reached. Around direct access cairo wants a flush
 * before and mark_dirty after.
 */
#include "platform/linux/view_picture.h"

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

namespace host {

constexpr uint32_t kOpaque = 0xFF000000;  // as the player's pictures have it, so that equal colours are equal

// The row length is in bytes but data steps by pixels: with 4096 bytes in a row, row 2 starts 2048
// pixels on.
static uint32_t* rowOf(const Pixels& pixels, int y) {
    return pixels.data + std::ptrdiff_t{y} * (pixels.rowBytes / int{sizeof(uint32_t)});
}

// The far edges are summed in 64 bits, as x + w may exceed an int. Boxes that merely touch have
// nothing in common: x from 0 to 10 and from 10 to 15 gives x1 = x2 = 10, and the empty box.
Box intersection(Box a, Box b) {
    const int64_t x1 = std::max(a.x, b.x), y1 = std::max(a.y, b.y);
    const int64_t x2 = std::min(int64_t{a.x} + a.w, int64_t{b.x} + b.w);
    const int64_t y2 = std::min(int64_t{a.y} + a.h, int64_t{b.y} + b.h);
    if (x2 <= x1 || y2 <= y1) return {};
    return {int(x1), int(y1), int(x2 - x1), int(y2 - y1)};
}

void ViewPicture::resize(int width, int height, int density) {
    // density must be at least 1. The limit is divided first so that the product is a multiple of
    // density and still within kMaxSide: at density 3, 8192 / 3 is 2730, which allows 8190 pixels.
    // A side of 0 becomes 1.
    width = std::clamp(width, 1, kMaxSide / density) * density;
    height = std::clamp(height, 1, kMaxSide / density) * density;
    const bool isKept = density == std::exchange(density_, density);
    if (width == pixels_.width && height == pixels_.height && isKept) return;

    const Pixels old = std::exchange(pixels_, {nullptr, width, height, width * 4, false});
    cairo_surface_t* const oldSurface = std::exchange(surface_, nullptr);
    if (!oldSurface) return;
    // Makes the new memory, all white, before the old rows are copied over it. The old surface has
    // to live until then, because old.data points into it.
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
        // This also runs with null, which cairo ignores.
        cairo_surface_destroy(surface_);
        surface_ = cairo_image_surface_create(CAIRO_FORMAT_RGB24, pixels_.width, pixels_.height);
    }
    pixels_.data = reinterpret_cast<uint32_t*>(cairo_image_surface_get_data(surface_));
    pixels_.rowBytes = cairo_image_surface_get_stride(surface_);
    // replace calls surface() again. That returns at once because surface_ is set by now, and it
    // finds data and rowBytes ready.
    fill({0, 0, pixels_.width, pixels_.height}, 0xFFFFFF);
    return surface_;
}

// Most of what is painted anew looks as before, around a caret for one: that need not go to the display.
template <class RowAt>
Box ViewPicture::replace(Box box, RowAt rowAt) {
    cairo_surface_flush(surface());
    // left starts at the right edge and right at the left one, so the first row that differs sets
    // both and later rows can only widen them. bottom stays 0 until a row differs.
    int left = box.w, right = 0, top = 0, bottom = 0;
    for (int y = 0; y < box.h; ++y) {
        const uint32_t* const row = rowAt(box.y + y);
        uint32_t* const old = rowOf(pixels_, box.y + y) + box.x;
        // Whole stretches compare much faster than pixel after pixel.
        const auto differs = [&](int from, int to) { return !std::equal(row + from, row + to, old + from); };
        if (!differs(0, box.w)) continue;
        if (bottom == 0) top = y;
        bottom = y + 1;
        if (differs(0, left)) left = int(std::mismatch(row, row + left, old).first - row);
        // Needs no check for the start of the row: a difference is known to lie at right or behind
        // it, and stops the loop. With right at 4, a width of 10 and the last difference at 7, it
        // ends at 8.
        if (differs(right, box.w))
            for (right = box.w; row[right - 1] == old[right - 1];) --right;
        std::copy_n(row, box.w, old);
    }
    if (bottom == 0) return {};
    cairo_surface_mark_dirty(surface_);
    return {box.x + left, box.y + top, right - left, bottom - top};
}

Box ViewPicture::draw(const Pixels& from, Box source, Box target) {
    if (!from.data) return {};
    const Box whole = {0, 0, pixels_.width, pixels_.height};
    if (source.w == target.w && source.h == target.h) {
        const int right = target.x - source.x, down = target.y - source.y;
        const Box inside = intersection(source, {0, 0, from.width, from.height});
        // Clipped first to the source, so that nothing outside it is read, then moved by the
        // offset and clipped to this picture.
        const Box shown = intersection({inside.x + right, inside.y + down, inside.w, inside.h}, whole);
        return replace(shown, [&](int y) { return rowOf(from, y - down) + (shown.x - right); });
    }
    const Box shown = intersection(target, whole);
    if (shown.w == 0 || source.w <= 0 || source.h <= 0) return {};

    cairo_surface_t* picture = cairo_image_surface_create_for_data(
        reinterpret_cast<unsigned char*>(from.data), from.alpha ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24,
        from.width, from.height, from.rowBytes);
    cairo_t* cr = cairo_create(surface());
    cairo_rectangle(cr, shown.x, shown.y, shown.w, shown.h);
    cairo_clip(cr);
    cairo_translate(cr, target.x, target.y);
    cairo_scale(cr, double(target.w) / source.w, double(target.h) / source.h);
    // The offset counts in source pixels, since the scale is already in force: source.x comes to
    // lie at target.x.
    cairo_set_source_surface(cr, picture, -source.x, -source.y);
    // Without this the filter would blend the edge pixels with the transparency around the
    // picture.
    cairo_pattern_set_extend(cairo_get_source(cr), CAIRO_EXTEND_PAD);
    cairo_pattern_set_filter(cairo_get_source(cr), CAIRO_FILTER_BILINEAR);
    cairo_set_operator(cr, CAIRO_OPERATOR_SOURCE);
    cairo_paint(cr);
    cairo_destroy(cr);
    cairo_surface_destroy(picture);
    cairo_surface_flush(surface_);
    return shown;
}

Box ViewPicture::fill(Box box, uint32_t rgb) {
    const Box shown = intersection(box, {0, 0, pixels_.width, pixels_.height});
    const std::vector<uint32_t> row(size_t(shown.w), rgb | kOpaque);
    return replace(shown, [&](int) { return row.data(); });
}

}  // namespace host

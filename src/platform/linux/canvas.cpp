#include "platform/host/canvas.h"

#include <cairo.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/linux/glyph_pictures.h"
#include "platform/linux/scaled_font.h"

namespace host {

struct Canvas {
    cairo_surface_t* surface;
    cairo_t* cr;
    int saved = 0;
};

namespace {

// Larger glyphs are filled as outlines: cairo, or GlyphPictures, would keep a bitmap of each.
constexpr double kMaxBitmapSize = 256;

// Glyphs below or above these sizes on the screen are not drawn. Nobody could read them, and when a font
// cannot be made, cairo refuses everything that follows.
constexpr double kMinGlyphSize = 0.1, kMaxGlyphSize = 10000;

// Cairo's coordinates end at 2^23.
double limited(double v) {
    return std::clamp(v, -4194304.0, 4194304.0);
}

void addBox(cairo_t* cr, double x, double y, double w, double h) {
    const double left = limited(x), top = limited(y);
    cairo_rectangle(cr, left, top, std::max(0.0, limited(x + w) - left), std::max(0.0, limited(y + h) - top));
}

void setColor(cairo_t* cr, uint32_t argb) {
    auto part = [argb](int shift) { return ((argb >> shift) & 255) / 255.0; };
    cairo_set_source_rgba(cr, part(16), part(8), part(0), part(24));
}

// False when the transformation flattens everything to a line or a point, or throws it out of reach. Cairo
// refuses to go on after some of these.
bool isUsable(const cairo_matrix_t& m) {
    for (double v : {m.xx, m.yx, m.xy, m.yy, m.x0, m.y0})
        if (!(std::abs(v) < 1e7)) return false;
    return std::abs(m.xx * m.yy - m.xy * m.yx) > 1e-9;
}

// Brackets each drawing: the player reads and writes the pixels between two of them.
struct Drawing {
    cairo_surface_t* surface;
    explicit Drawing(Canvas* canvas) : surface(canvas->surface) { cairo_surface_mark_dirty(surface); }
    ~Drawing() { cairo_surface_flush(surface); }
};

// How far the transformation stretches a picture at most and at least.
struct Stretch {
    double most, least;

    explicit Stretch(cairo_t* cr) {
        cairo_matrix_t m;
        cairo_get_matrix(cr, &m);
        const double sum = std::hypot(m.xx + m.yy, m.yx - m.xy),
                     difference = std::hypot(m.xx - m.yy, m.yx + m.xy);
        most = (sum + difference) / 2;
        least = std::abs(m.xx * m.yy - m.xy * m.yx) / most;
    }
};

}  // namespace

Canvas* openCanvas(const Pixels& pixels) {
    if (!pixels.data) return nullptr;
    cairo_surface_t* surface =
        cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(pixels.data),
                                            pixels.alpha ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24,
                                            pixels.width, pixels.height, pixels.rowBytes);
    if (cairo_surface_status(surface) != CAIRO_STATUS_SUCCESS) {
        cairo_surface_destroy(surface);
        return nullptr;
    }
    return new Canvas{surface, cairo_create(surface)};
}

void closeCanvas(Canvas* canvas) {
    if (!canvas) return;
    cairo_destroy(canvas->cr);
    cairo_surface_destroy(canvas->surface);
    delete canvas;
}

void save(Canvas* canvas) {
    cairo_save(canvas->cr);
    ++canvas->saved;
}

void restore(Canvas* canvas) {
    if (canvas->saved == 0) return;
    --canvas->saved;
    cairo_restore(canvas->cr);
}

void clip(Canvas* canvas, Box box) {
    cairo_new_path(canvas->cr);
    addBox(canvas->cr, box.x, box.y, box.w, box.h);
    cairo_clip(canvas->cr);
}

void transform(Canvas* canvas, const double m[6]) {
    cairo_matrix_t current, next;
    const cairo_matrix_t added = {m[0], m[1], m[2], m[3], m[4], m[5]};
    cairo_get_matrix(canvas->cr, &current);
    cairo_matrix_multiply(&next, &added, &current);
    if (isUsable(next))
        cairo_set_matrix(canvas->cr, &next);
    else
        clip(canvas, {});  // nothing shows until `restore`
}

void fillBox(Canvas* canvas, Box box, uint32_t argb) {
    Drawing drawing(canvas);
    setColor(canvas->cr, argb);
    cairo_new_path(canvas->cr);
    addBox(canvas->cr, box.x, box.y, box.w, box.h);
    cairo_fill(canvas->cr);
}

void drawLine(Canvas* canvas, int x1, int y1, int x2, int y2, uint32_t argb) {
    Drawing drawing(canvas);
    cairo_t* cr = canvas->cr;
    setColor(cr, argb);
    cairo_new_path(cr);
    if (x1 == x2 || y1 == y2) {
        addBox(cr, std::min(x1, x2), std::min(y1, y2), std::abs(double(x2) - x1) + 1,
               std::abs(double(y2) - y1) + 1);
        cairo_fill(cr);
        return;
    }
    cairo_move_to(cr, limited(x1) + 0.5, limited(y1) + 0.5);
    cairo_line_to(cr, limited(x2) + 0.5, limited(y2) + 0.5);
    cairo_set_line_width(cr, 1);
    cairo_set_line_cap(cr, CAIRO_LINE_CAP_SQUARE);
    cairo_stroke(cr);
}

// False for a font without outlines.
static bool drawPictures(cairo_t* cr, FontId font, float size, const std::vector<cairo_glyph_t>& run) {
    cairo_matrix_t toPixels;
    cairo_get_matrix(cr, &toPixels);
    GlyphPictures& pictures = GlyphPictures::of(font, size, toPixels);
    if (!pictures.hasFont()) return false;
    std::vector<GlyphPictures::Glyph> placed;
    placed.reserve(run.size());
    for (cairo_glyph_t glyph : run) {
        cairo_matrix_transform_point(&toPixels, &glyph.x, &glyph.y);
        placed.push_back({uint32_t(glyph.index), limited(glyph.x), limited(glyph.y)});
    }
    pictures.draw(cr, placed);
    return true;
}

void drawGlyphs(Canvas* canvas, const PlacedGlyph* glyphs, int count, float size, uint32_t argb, float x,
                float y, GlyphPlaces places) {
    const Stretch stretch(canvas->cr);
    if (!(size * stretch.least >= kMinGlyphSize && size * stretch.most <= kMaxGlyphSize)) return;
    Drawing drawing(canvas);
    cairo_t* cr = canvas->cr;
    setColor(cr, argb);
    const bool isLarge = size * stretch.most > kMaxBitmapSize;
    std::vector<cairo_glyph_t> run;
    for (int from = 0, to; from < count; from = to) {
        run.clear();
        for (to = from; to < count && glyphs[to].font == glyphs[from].font; ++to)
            run.push_back({glyphs[to].glyph, limited(x + glyphs[to].x), limited(y + glyphs[to].y)});
        // Cairo would move its bitmaps to whole pixels.
        if (places == GlyphPlaces::kExact && !isLarge && drawPictures(cr, glyphs[from].font, size, run))
            continue;
        cairo_scaled_font_t* font = scaledFont(glyphs[from].font, size);
        if (!font) continue;
        cairo_set_scaled_font(cr, font);
        if (isLarge && hasOutlines(font)) {
            cairo_new_path(cr);
            cairo_glyph_path(cr, run.data(), int(run.size()));
            cairo_fill(cr);
        } else {
            cairo_show_glyphs(cr, run.data(), int(run.size()));
        }
        cairo_scaled_font_destroy(font);
    }
}

}  // namespace host

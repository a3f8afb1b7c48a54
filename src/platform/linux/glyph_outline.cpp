/*
 * Extracts the outline of a single glyph as moves, lines and curves, for callers that draw the
 * shape themselves. glyphOutline rejects fonts without plain outlines, makes an unhinted twin of
 * the font, lets cairo build the path and replays it into the caller's GlyphPath. The cairo
 * objects are local to one call and released before it returns.
 */
#include <cairo-ft.h>

#include "platform/host/font.h"
#include "platform/linux/scaled_font.h"

namespace host {
namespace {

// The same font, whose hints would move the outline.
cairo_scaled_font_t* withoutHints(cairo_scaled_font_t* font) {
    cairo_matrix_t size, identity;
    cairo_scaled_font_get_font_matrix(font, &size);
    // With an identity matrix the outline comes out in the units of the font size, without further
    // scaling.
    cairo_matrix_init_identity(&identity);
    cairo_font_options_t* options = cairo_font_options_create();
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
    cairo_scaled_font_t* plain =
        cairo_scaled_font_create(cairo_scaled_font_get_font_face(font), &size, &identity, options);
    // The new font keeps its own copy of the options. The caller must destroy the font returned.
    cairo_font_options_destroy(options);
    return plain;
}

void replay(const cairo_path_t& path, GlyphPath& out) {
    // A length counts the header and its points: a curve has 1 + 3 = 4 entries, so the next header
    // is at i + 4.
    for (int i = 0; i < path.num_data; i += path.data[i].header.length) {
        const cairo_path_data_t* const point = &path.data[i + 1];
        const auto x = [point](int n) { return float(point[n].point.x); };
        const auto y = [point](int n) { return float(point[n].point.y); };
        switch (path.data[i].header.type) {
            case CAIRO_PATH_MOVE_TO:
                out.move(x(0), y(0));
                break;
            case CAIRO_PATH_LINE_TO:
                out.line(x(0), y(0));
                break;
            case CAIRO_PATH_CURVE_TO: {
                // Two control points, then the end point.
                const float points[] = {x(0), y(0), x(1), y(1), x(2), y(2)};
                out.curve(points);
                break;
            }
            case CAIRO_PATH_CLOSE_PATH:
                out.close();
        }
    }
}

}  // namespace

// Bitmap fonts fail the scalable test, and color fonts are refused because an outline alone would
// lose their colors. The face may be read only between lock and unlock, and a null face was never
// locked.
bool hasOutlines(cairo_scaled_font_t* font) {
    const FT_Face face = cairo_ft_scaled_font_lock_face(font);
    const bool has = face && FT_IS_SCALABLE(face) && !FT_HAS_COLOR(face);
    if (face) cairo_ft_scaled_font_unlock_face(font);
    return has;
}

bool glyphOutline(FontId font, float size, uint32_t glyph, GlyphPath* out) {
    cairo_scaled_font_t* const hinted = scaledFont(font, size);
    if (!hinted || !hasOutlines(hinted)) {
        // Cairo ignores a null font here, so both reasons for refusal share this exit.
        cairo_scaled_font_destroy(hinted);
        return false;
    }
    cairo_scaled_font_t* const plain = withoutHints(hinted);
    // Nothing is painted on this surface; it only gives cairo_create a target.
    cairo_surface_t* const surface = cairo_recording_surface_create(CAIRO_CONTENT_ALPHA, nullptr);
    cairo_t* const cr = cairo_create(surface);
    cairo_set_scaled_font(cr, plain);
    // At the origin, the points are relative to the glyph's own starting point on the baseline.
    const cairo_glyph_t atOrigin{glyph, 0, 0};
    cairo_glyph_path(cr, &atOrigin, 1);
    cairo_path_t* const path = cairo_copy_path(cr);
    // A glyph without a shape, such as a space, yields an empty path and still counts as found.
    const bool found = path->status == CAIRO_STATUS_SUCCESS;
    if (found) replay(*path, *out);
    cairo_path_destroy(path);
    cairo_destroy(cr);
    cairo_surface_destroy(surface);
    cairo_scaled_font_destroy(plain);
    cairo_scaled_font_destroy(hinted);
    return found;
}

}  // namespace host

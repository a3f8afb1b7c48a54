#pragma once

#include <cairo.h>

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "platform/host/font.h"

// Letters that stand anywhere between the pixels, as text that moves or is scaled. To fill their outlines
// anew for each frame takes far longer than all else that a line needs, so a picture of each letter is kept
// for each quarter of a pixel at which it may stand.
namespace host {

// Those of one font under one transformation, whose translation does not count.
class GlyphPictures {
  public:
    // The reference counts until the next call. Main thread only.
    static GlyphPictures& of(FontId font, float size, const cairo_matrix_t& toPixels);

    GlyphPictures(cairo_scaled_font_t* font, const cairo_matrix_t& toPixels);  // takes over `font`
    ~GlyphPictures();
    GlyphPictures(const GlyphPictures&) = delete;

    bool hasFont() const { return font_; }  // that has outlines

    struct Glyph {
        uint32_t glyph;
        double x, y;  // pixels
    };
    // Where letters overlap, they are one shape.
    void draw(cairo_t* cr, const std::vector<Glyph>& glyphs);

  private:
    struct Picture {
        int left = 0, top = 0, width = 0, height = 0;  // from the pixel that the glyph stands in
        std::vector<uint8_t> coverage;
    };
    const Picture& picture(uint32_t glyph, int quarterX, int quarterY);
    Picture render(uint32_t glyph, double x, double y) const;
    void count(size_t bytes);

    cairo_scaled_font_t* font_;
    const cairo_matrix_t toPixels_;
    size_t bytes_ = 0;
    std::unordered_map<uint64_t, Picture> pictures_;
};

}  // namespace host

/*
 * Draws text from cached coverage pictures of glyphs, rendered at quarter-pixel positions.
 * GlyphPictures::of finds or creates the cache for one font, size and matrix; draw rounds each
 * glyph to a quarter, takes its picture, adds all visible ones into one mask and paints that with
 * the context's current source. Every cache adds its bytes to a shared total, and of drops the
 * oldest caches when the total is too high. A reference from of may therefore dangle after the
 * next call of it.
 */
#include "platform/linux/glyph_pictures.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <queue>
#include <tuple>

#include "platform/linux/scaled_font.h"

namespace host {
namespace {

// Must stay a power of two, since draw takes the remainder with a bit mask. Each glyph can have 4
// * 4 = 16 pictures.
constexpr int kQuarters = 4;
constexpr size_t kMostBytes = 16 << 20;  // in all pictures; beyond that the oldest are dropped
size_t bytesInAll = 0;

// A drawing of coverage alone.
struct Mask {
    // Declared before cr, which is created from it. The coverage bytes aren't owned and must
    // outlive the Mask without being moved.
    cairo_surface_t* const surface;
    cairo_t* const cr;

    Mask(uint8_t* coverage, int width, int height, int rowBytes)
        : surface(cairo_image_surface_create_for_data(coverage, CAIRO_FORMAT_A8, width, height, rowBytes)),
          cr(cairo_create(surface)) {}
    ~Mask() {
        cairo_destroy(cr);
        cairo_surface_destroy(surface);
    }
    // A copy would destroy the same cairo objects twice.
    Mask(const Mask&) = delete;
};

int rowBytesOf(int width) {
    // Cairo wants rows padded to its own alignment: a width of 5 takes 8 bytes.
    return cairo_format_stride_for_width(CAIRO_FORMAT_A8, width);
}

double pixelsOfEm(cairo_scaled_font_t* font, const cairo_matrix_t& toPixels) {
    cairo_matrix_t size;
    cairo_scaled_font_get_font_matrix(font, &size);
    // The length of the em's vertical after the matrix, so rotation doesn't change it. A size of
    // 12 scaled by 0.25 gives 3 pixels, below kSmallestFitted.
    return size.yy * std::hypot(toPixels.xy, toPixels.yy);
}

constexpr double kSmallestFitted = 4;  // pixels of an em

// Fonts fit their letters to whole pixels in height, of which tiny ones have too few: in some sizes they
// would be mere lines, in others twice as dark.
void leaveAsDesigned(cairo_t* cr) {
    cairo_font_options_t* const options = cairo_font_options_create();
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
    cairo_set_font_options(cr, options);
    cairo_font_options_destroy(options);
}

// Starts inside out, so that the first glyph's min and max replace all four values.
struct Extent {
    int left = INT32_MAX, top = INT32_MAX, right = INT32_MIN, bottom = INT32_MIN;
};

}  // namespace

GlyphPictures& GlyphPictures::of(FontId font, float size, const cairo_matrix_t& m) {
    using Key = std::tuple<FontId, float, double, double, double, double>;
    using All = std::map<Key, GlyphPictures>;
    static auto& all = *new All;  // kept until the program ends, as fonts are
    static auto& byAge = *new std::queue<All::iterator>;
    // Done before the lookup, so the cache about to be returned can't be the one dropped. Age
    // counts from creation, not from last use. Erasing runs the destructor, which lowers
    // bytesInAll and so ends the loop.
    for (; bytesInAll > kMostBytes; byAge.pop()) all.erase(byAge.front());
    // The matrix's offset is left out, as render puts its own in place; text that merely moves
    // shares its pictures.
    const Key key{font, size, m.xx, m.yx, m.xy, m.yy};
    if (const auto known = all.find(key); known != all.end()) return known->second;
    cairo_scaled_font_t* scaled = scaledFont(font, size);
    if (scaled && !hasOutlines(scaled)) {
        cairo_scaled_font_destroy(scaled);
        scaled = nullptr;
    }
    // Map iterators survive the insertion and removal of other entries, so the queue can hold
    // them.
    byAge.push(all.try_emplace(key, scaled, m).first);
    return byAge.back()->second;
}

GlyphPictures::GlyphPictures(cairo_scaled_font_t* font, const cairo_matrix_t& toPixels)
    : font_(font), toPixels_(toPixels) {
    // A flat charge for the font itself, so that even caches without pictures count towards the
    // limit and get dropped in time.
    constexpr size_t kBytesOfFont = 4096;
    count(kBytesOfFont);
}

GlyphPictures::~GlyphPictures() {
    // Takes back exactly what count added. The font reference handed to the constructor is
    // released here as well.
    bytesInAll -= bytes_;
    cairo_scaled_font_destroy(font_);
}

void GlyphPictures::count(size_t bytes) {
    bytes_ += bytes;
    bytesInAll += bytes;
}

// x and y are the fraction of a pixel by which the glyph is shifted, so its picture has the right
// edges for that position.
GlyphPictures::Picture GlyphPictures::render(uint32_t glyph, double x, double y) const {
    const cairo_glyph_t atOrigin{glyph, 0, 0};
    cairo_matrix_t placed = toPixels_;
    placed.x0 = x;
    placed.y0 = y;
    // One row of a 1 by 1 picture, padded to four bytes. It is never painted; the context only
    // serves to build and measure the path.
    uint8_t nothing[4];
    const Mask measured(nothing, 1, 1, sizeof nothing);
    cairo_set_matrix(measured.cr, &placed);
    cairo_set_scaled_font(measured.cr, font_);
    // Must follow cairo_set_scaled_font, which would replace these options with the font's own.
    if (pixelsOfEm(font_, toPixels_) < kSmallestFitted) leaveAsDesigned(measured.cr);
    cairo_glyph_path(measured.cr, &atOrigin, 1);
    // The path is already fixed in pixels. Resetting the matrix makes the extents and the copied
    // path come back in pixels too.
    cairo_identity_matrix(measured.cr);
    double left, top, right, bottom;
    cairo_path_extents(measured.cr, &left, &top, &right, &bottom);

    Picture picture;
    // Rounded outwards to hold partly covered pixels: from -0.3 to 5.2 gives left -1 and width 6 +
    // 1 = 7.
    picture.left = int(std::floor(left));
    picture.top = int(std::floor(top));
    picture.width = int(std::ceil(right)) - picture.left;
    picture.height = int(std::ceil(bottom)) - picture.top;
    // Shapes without area, such as spaces, get an empty picture, which draw skips.
    if (picture.width <= 0 || picture.height <= 0) return {};
    const int rowBytes = rowBytesOf(picture.width);
    // Sized before the Mask is made, because cairo writes straight into this buffer. The new bytes
    // are zero, meaning no coverage.
    picture.coverage.resize(size_t(rowBytes) * size_t(picture.height));
    const Mask mask(picture.coverage.data(), picture.width, picture.height, rowBytes);
    cairo_path_t* const path = cairo_copy_path(measured.cr);
    // Moves the picture's corner to 0, 0, where the buffer begins.
    cairo_translate(mask.cr, -picture.left, -picture.top);
    cairo_append_path(mask.cr, path);
    cairo_path_destroy(path);
    cairo_fill(mask.cr);
    // Makes sure cairo has written everything before the bytes are read directly.
    cairo_surface_flush(mask.surface);
    return picture;
}

const GlyphPictures::Picture& GlyphPictures::picture(uint32_t glyph, int quarterX, int quarterY) {
    // Both quarters must be 0 to 3 to keep keys distinct: glyph 5 with quarters 2 and 3 gives (5 *
    // 4 + 2) * 4 + 3 = 91.
    const uint64_t key = (uint64_t(glyph) * kQuarters + quarterX) * kQuarters + quarterY;
    const auto [entry, isNew] = pictures_.try_emplace(key);
    // Empty pictures are stored as well, so a space is rendered just once per position.
    if (isNew) {
        entry->second = render(glyph, double(quarterX) / kQuarters, double(quarterY) / kQuarters);
        count(sizeof *entry + entry->second.coverage.size());
    }
    return entry->second;
}

void GlyphPictures::draw(cairo_t* cr, const std::vector<Glyph>& glyphs) {
    struct Placed {
        // Points into pictures_ while later glyphs are still being added, so that container must
        // not move its elements.
        const Picture* picture;
        int left, top;
    };
    double clipLeft, clipTop, clipRight, clipBottom;
    cairo_save(cr);
    // Glyph positions are taken as pixels of the target, and the clip is measured in the same
    // units.
    cairo_identity_matrix(cr);
    cairo_clip_extents(cr, &clipLeft, &clipTop, &clipRight, &clipBottom);
    Extent seen;
    std::vector<Placed> placed;
    placed.reserve(glyphs.size());
    for (const Glyph& glyph : glyphs) {
        const auto x = int(std::lround(glyph.x * kQuarters)), y = int(std::lround(glyph.y * kQuarters));
        // The mask works below zero too: x = -0.3 rounds to -1 quarter, -1 & 3 is 3, and (-1 - 3)
        // / 4 is pixel -1, together -0.25. The division has no remainder, so it never rounds.
        const int quarterX = x & (kQuarters - 1), quarterY = y & (kQuarters - 1);
        const Picture& shape = picture(glyph.glyph, quarterX, quarterY);
        const int left = (x - quarterX) / kQuarters + shape.left,
                  top = (y - quarterY) / kQuarters + shape.top;
        const int right = left + shape.width, bottom = top + shape.height;
        if (shape.coverage.empty() || left >= clipRight || right <= clipLeft || top >= clipBottom ||
            bottom <= clipTop)
            continue;
        placed.push_back({&shape, left, top});
        // Only visible glyphs widen the area, which keeps text far outside the clip from enlarging
        // the mask.
        seen = {std::min(seen.left, left), std::min(seen.top, top), std::max(seen.right, right),
                std::max(seen.bottom, bottom)};
    }
    // Without this test the subtraction would run on the inside-out starting values of Extent.
    if (!placed.empty()) {
        const int width = seen.right - seen.left, height = seen.bottom - seen.top,
                  rowBytes = rowBytesOf(width);
        std::vector<uint8_t> coverage(size_t(rowBytes) * size_t(height));
        for (const auto& [shape, left, top] : placed) {
            const int shapeRowBytes = rowBytesOf(shape->width);
            for (int y = 0; y < shape->height; ++y) {
                const uint8_t* const from = &shape->coverage[size_t(y) * shapeRowBytes];
                uint8_t* const to = &coverage[size_t(top - seen.top + y) * rowBytes + (left - seen.left)];
                // Overlapping glyphs add up but stop at full coverage: 200 + 100 becomes 255
                // instead of wrapping to 44.
                for (int x = 0; x < shape->width; ++x) to[x] = uint8_t(std::min(to[x] + from[x], 255));
            }
        }
        const Mask mask(coverage.data(), width, height, rowBytes);
        // Painting all glyphs in one go keeps a translucent color from being applied twice where
        // they overlap.
        cairo_mask_surface(cr, mask.surface, seen.left, seen.top);
    }
    cairo_restore(cr);
}

}  // namespace host

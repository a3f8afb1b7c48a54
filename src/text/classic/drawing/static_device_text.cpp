/*
 * Draws a static text with installed fonts, provided that none of its glyphs has an outline of its
 * own. The text is first read completely into runs of letters that share font, stretch and colour,
 * and only then painted into a DevicePicture. A single unsuitable glyph or damaged data leaves no
 * runs, so nothing is painted and the caller gets false.
 */
#include "text/classic/drawing/static_device_text.h"

#include <cmath>
#include <optional>
#include <string>
#include <vector>

#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "display/drawing/font_glyphs.h"
#include "display/static_text.h"
#include "fonts/device_font.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "player/movie/shape_reader.h"
#include "text/classic/drawing/device_picture.h"
#include "text/classic/drawing/surface_place.h"
#include "text/classic/field_definition.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_format.h"

namespace {

// Letters that are drawn at once. Where they stand counts from the surface's corner.
struct Run {
    DeviceFont font;
    double stretch;  // how much wider they are than their font has them
    uint32_t color;
    std::vector<host::PlacedGlyph> glyphs = {};

    // The stretch is compared exactly, which works for even scales because stretchOf turns nearly
    // 1 into 1.
    bool looksLike(const Run& other) const {
        return font == other.font && stretch == other.stretch && color == other.color;
    }
};

// Only an edge counts: a shape that merely sets styles or moves the pen has no outline, and
// neither has a glyph whose shape is not found.
bool hasOutline(const FontCharacter& font, uint32_t glyph) {
    GlyphShape shape;
    if (!findGlyphShape(font, glyph, &shape)) return false;
    ShapeReader reader(shape.data, shape.length);
    while (const ShapeReader::Record record = reader.next())
        if (record == ShapeReader::kEdge) return true;
    return false;
}

// Still without a size.
DeviceFont deviceFontOf(const FontCharacter& font) {
    const int version = getMovieVersion(font.movie);
    const uint32_t style = fontStyle(font);
    const bool shiftJis = style & TextFormatRecord::kShiftJis;
    const std::string name = bytesToUtf8(font.nameText(), version, shiftJis);
    return {chooseDeviceFont({name, version, fontLanguageCode(font), shiftJis}), 0,
            (style & TextFormatRecord::kBold ? host::kBold : 0) |
                (style & TextFormatRecord::kItalic ? host::kItalic : 0)};
}

// Width against height: 1.001 counts as even and gives 1, while 1.01 is kept.
double stretchOf(const Matrix& matrix) {
    constexpr double kTolerance = 0.002;  // what rounding leaves of an even scale
    const double stretch = matrix.getA() / matrix.getD();
    return std::abs(stretch - 1) < kTolerance ? 1 : stretch;
}

// None when the text cannot be drawn in this way.
std::vector<Run> readRuns(const DisplayObject& object, const Matrix& toPixels) {
    std::vector<Run> runs;
    StaticTextReader text(object, toPixels);
    const FontCharacter* font = nullptr;
    DeviceFont deviceFont;
    while (text.next()) {
        // Returning here also drops the runs read so far, so a text is not drawn half with
        // installed fonts. The matrix test comes before stretchOf, which divides by the vertical
        // scale.
        if (!text.font || !text.font->info || text.glyph >= text.font->glyphCount ||
            hasOutline(*text.font, text.glyph) || !text.matrix.isPositiveScaleOnly())
            return {};
        if (font != text.font) {
            font = text.font;
            deviceFont = deviceFontOf(*font);
        }
        // Set for each glyph, since the matrix can change while the font stays the same.
        deviceFont.size = roundToInt(text.matrix.getD() * unitsPerEm(*font));
        Run run{deviceFont, stretchOf(text.matrix), text.color};
        if (runs.empty() || !runs.back().looksLike(run)) runs.push_back(std::move(run));
        const char16_t letter = findGlyphCharacter(*font, text.glyph);
        for (host::PlacedGlyph glyph : deviceFont.layOut({&letter, 1})) {
            // The run is painted under a matrix that widens x by the stretch, so the position is
            // divided by it first: 300 at a stretch of 1.5 is stored as 200 and lands on 300
            // again.
            glyph.x += float(text.matrix.tx / runs.back().stretch);
            glyph.y += float(text.matrix.ty);
            runs.back().glyphs.push_back(glyph);
        }
    }
    if (text.damaged()) runs.clear();
    return runs;
}

}  // namespace

bool drawWithDeviceFonts(DisplayObject& text, const DrawContext& context) {
    Matrix toPixels;
    const auto way = TurnedWay::of(text, StaticTextReader(text, context.matrix).textMatrix());
    // With a turn, the glyphs are laid out as if it were undone, and the picture is given `way`
    // along with them.
    if (way) {
        Matrix back, toSubpixels = context.matrix;
        way->turn.invert(&back);
        toSubpixels.concat(back, &toPixels);
    } else {
        toPixels = wayToPixels(context.matrix, *text.targetRaster());
    }
    const std::vector<Run> runs = readRuns(text, toPixels);
    if (runs.empty()) return false;
    // The installed font may be wider than the author's; what is repainted ends with the text's bounds.
    Rect area;
    toPixels.transformRect(text.character->shapeBounds, &area);
    DevicePicture picture(text, area, way);
    for (const Run& run : runs) {
        const auto size = float(run.font.size);
        if (run.stretch == 1) {
            picture.drawGlyphs(run.glyphs, size, run.color, Point{0, 0});
        } else {
            picture.drawGlyphs(run.glyphs, size, run.color, {run.stretch, 0, 0, 1, 0, 0});
        }
    }
    picture.finish(context);
    return true;
}

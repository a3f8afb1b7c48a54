/*
 * Draws a text line in two passes: the runs in device fonts go into one picture that the platform
 * fills, then those in movie fonts go through one shared OutlineDrawing, as prepared glyph
 * pictures or as filled curves. Both passes use the same geometry: a run's matrix includes its
 * rotation, and glyph positions are turned the opposite way beforehand, so that they end where the
 * line has them. The table at the end offers this as the draw operation for text lines.
 */
#include <cmath>

#include "display/character_kind.h"
#include "display/drawing/engine_font.h"
#include "display/drawing/outline_drawing.h"
#include "player/movie/shape_reader.h"
#include "raster/raster.h"
#include "text/classic/aa/glyph_draw_context.h"
#include "text/classic/aa/glyph_outline.h"
#include "text/classic/drawing/device_picture.h"
#include "text/classic/render_settings.h"
#include "text/layout/line_display.h"

namespace layout {
namespace {

// Outlines are asked for at kOutlineEm pixels to the em and converted to twips, twenty to a pixel.
constexpr int32_t kOutlineUnits = 20 * int32_t(kOutlineEm);  // of the em

struct FactorsOfRotation {
    int a, b, c, d;
};
// Indexed by rotation. matrixOf uses a row as a matrix and placeInRun uses it transposed, which
// for quarter turns is the inverse; a change to one needs the same in the other.
constexpr FactorsOfRotation kFactors[] = {{1, 0, 0, 1}, {0, -1, 1, 0}, {-1, 0, 0, -1}, {0, 1, -1, 0}};

double toTwips(int32_t layoutUnits) {
    return toPixels(layoutUnits) * kTwipsPerPixel;
}

// From the run's own twips, in which its glyphs stand upright, to sub-pixels.
Matrix matrixOf(const LineRun& run, const Matrix& toDevice) {
    const FactorsOfRotation& f = kFactors[size_t(run.rotation)];
    Matrix turn, next = toDevice;
    turn.set(f.a, f.b, f.c, f.d, 0, 0, true);
    turn.concat(next, &turn);
    return turn;
}

// In the twips of matrixOf.
FloatPoint placeInRun(const LineRun& run, Offset at) {
    const FactorsOfRotation& f = kFactors[size_t(run.rotation)];
    // Layout has y upward, twips have it downward. With a quarter turn, a glyph at (40, -100) in
    // these twips gets (100, 40) in the run.
    const double x = toTwips(at.x), y = -toTwips(at.y);
    return {float(f.a * x + f.b * y), float(f.c * x + f.d * y)};
}

void drawDeviceRuns(LineDisplay& line, const DrawContext& context) {
    const auto isDevice = [](const LineRun& run) { return run.font->isSystemFont(); };
    // Leaves before a picture is made that would stay empty.
    if (std::ranges::none_of(line.runs, isDevice)) return;
    Rect area;
    line.boundsThroughMatrix(context.matrix, &area);
    line.targetRaster()->scaleRectToPixels(&area);
    DevicePicture picture(line, area);
    // Glyphs are placed in pixels here, but the matrix takes twips to sub-pixels: at a scale of 4
    // its factors are multiplied by 20 / 4 = 5. The translation is in sub-pixels already and is
    // only divided by the scale.
    const double scale = line.targetRaster()->scale(), toSurface = kTwipsPerPixel / scale;
    for (const LineRun& run : line.runs) {
        if (!isDevice(run)) continue;
        std::vector<host::PlacedGlyph> glyphs;
        for (const LineRun::Glyph& glyph : run.glyphs.unpack()) {
            const FloatPoint at = placeInRun(run, glyph.at);
            glyphs.push_back(
                {run.font->platformFont, glyph.glyph, at.x / kTwipsPerPixel, at.y / kTwipsPerPixel});
        }
        const Matrix m = matrixOf(run, context.matrix);
        picture.drawGlyphs(glyphs, float(toPixels(run.fontSize)), run.color,
                           {m.getA() * toSurface, m.getB() * toSurface, m.getC() * toSurface,
                            m.getD() * toSurface, m.tx / scale, m.ty / scale});
    }
    picture.finish(context);
}

// Fonts of movies: small upright text from pictures of its glyphs, all other from outlines.
class EmbeddedRun {
  public:
    EmbeddedRun(LineDisplay& line, const LineRun& run, const DrawContext& context, OutlineDrawing& drawing)
        : run_(run),
          font_(*static_cast<FontCharacter*>(run.font->owner)),
          drawing_(drawing),
          matrix_(matrixOf(run, context.matrix)) {
        // Leaving here keeps smooth_ null, and draw() then takes each glyph from its outline.
        if (run.renderingMode != RenderingMode::kCff || !context.matrix.isPositiveScaleOnly()) return;
        // These settings belong to the line, not to the run, so each run sets them anew just
        // before its context is made.
        TextRenderSettings& settings = ensureTextRenderSettings(line);
        settings.antiAliasType = TextRenderSettings::kAdvanced;
        settings.gridFitType = run.hintsStems ? TextRenderSettings::kSubpixelFit : TextRenderSettings::kNoFit;
        smooth_ = GlyphDrawContext::create(line, context, matrix_);
    }

    void draw(const Rect& area) {
        const auto height = int32_t(toTwips(run_.fontSize));
        for (const LineRun::Glyph& glyph : run_.glyphs.unpack()) {
            const FloatPoint at = placeInRun(run_, glyph.at);
            // A single glyph that the context does not accept is drawn from its outline, while the
            // others of the run keep their pictures.
            if (!smooth_ || !smooth_->prepareGlyph({font_, glyph.glyph, 0, height, at.x, at.y, run_.color}))
                addOutline(glyph.glyph, at);
        }
        // addOutline leaves the matrix of its last glyph behind. The prepared glyphs are added in
        // one go after the loop and must not be moved by it.
        drawing_.setMatrix(Matrix());
        if (smooth_) smooth_->addGlyphFill(&drawing_, area);
    }

  private:
    void addOutline(uint32_t glyph, FloatPoint at) {
        EngineFont* const font = EngineFont::of(font_);
        const fonts::cff::GlyphOutline* const outline = font ? font->outline(glyph, kOutlineEm) : nullptr;
        // A glyph without an outline is passed over.
        if (!outline) return;
        // Brings the outline's units to the font size; the glyph's origin is rounded to whole
        // twips, before the run's matrix applies.
        const double scale = toTwips(run_.fontSize) / kOutlineUnits;
        Matrix matrix, next = matrix_;
        matrix.set(scale, 0, 0, scale, std::round(at.x), std::round(at.y), true);
        matrix.concat(next, &matrix);
        drawing_.setMatrix(matrix);
        drawing_.setFills(fill(), nullptr, kWinding);
        const auto point = [](fonts::cff::Vector v) {
            const auto units = [](fonts::cff::Fix16 pixels) {
                // From 16.16 fixed point to the nearest twip: 1.5 pixels are 98304, which gives
                // 30. The product needs 64 bits.
                return int32_t((int64_t(pixels) * kTwipsPerPixel + fonts::cff::kOne / 2) >> 16);
            };
            return Point{units(v.x), units(v.y)};
        };
        Point pen;
        for (const fonts::cff::PathElement& element : outline->path) {
            using enum fonts::cff::PathElement::Type;
            const Point end = point(element.end);
            QuadCurve curve;
            if (element.type == kQuadratic) {
                curve.set(pen, point(element.control1), end);
            } else {
                curve.setLine(pen, end);
            }
            // A move draws nothing but still sets the pen, from which the next curve starts.
            if (element.type != kMove) drawing_.addCurve(curve);
            pen = end;
        }
    }

    FillColorRecord* fill() {
        ShapeFill style;
        style.color = run_.color;
        // Made with the first outline, then shared by the other glyphs of the run; a run drawn
        // from pictures alone makes none.
        return fill_ = fill_ ? fill_ : drawing_.newFill(style);
    }

    const LineRun& run_;
    FontCharacter& font_;
    OutlineDrawing& drawing_;
    const Matrix matrix_;
    std::unique_ptr<GlyphDrawContext> smooth_;  // null: all glyphs are drawn from their outlines
    FillColorRecord* fill_ = nullptr;
};

bool drawLine(DisplayObject& object, const CharacterKindOps::DrawRequest& request) {
    auto& line = static_cast<LineDisplay&>(object);
    drawDeviceRuns(line, request.context);
    // Computed afresh: drawDeviceRuns converts its own rectangle to pixels, while this one stays
    // in sub-pixels.
    Rect area;
    line.boundsThroughMatrix(request.context.matrix, &area);
    // One drawing takes the embedded runs of the line, in their order, and is finished once after
    // the last.
    OutlineDrawing drawing(object, request.context, nullptr);
    for (const LineRun& run : line.runs)
        if (!run.font->isSystemFont()) EmbeddedRun(line, run, request.context, drawing).draw(area);
    drawing.finish();
    return true;
}

}  // namespace
}  // namespace layout

// Without `extern` a constant at namespace scope would be invisible to other source files.
extern const CharacterKindOps textLineOps = {.draw = layout::drawLine};

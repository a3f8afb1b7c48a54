/*
 * Paints a text field from the outlines of its glyphs, either smoothed through a GlyphDrawContext
 * or as plain filled shapes. Box, areas, lines and outlined glyphs are added to one OutlineDrawing
 * as the calls come in, while smoothed glyphs gather in their context and join the drawing in
 * finish(), which has to be the last call. Each glyph takes its own route in showGlyph: what the
 * smoothing context does not accept is drawn from its outline. The clip set last decides which
 * glyphs and lines are left out, and a glyph shape that cannot be found or drawn stops the text
 * and makes finish() answer false.
 */
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "display/display_list.h"
#include "display/drawing/font_glyphs.h"
#include "display/drawing/outline_drawing.h"
#include "display/drawing/shape_drawing.h"
#include "player/core/player.h"
#include "player/movie/shape_reader.h"
#include "raster/raster.h"
#include "text/classic/aa/fitted_advance.h"
#include "text/classic/aa/glyph_draw_context.h"
#include "text/classic/drawing/field_painter.h"
#include "text/classic/drawing/glyph_run.h"
#include "text/classic/drawing/letter_shift.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/seen_letters.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

namespace {

// Halves go up, for negative values too: with a step of 20, 30 becomes 40 and -30 becomes -20.
// Dividing as double keeps the fraction that an integer division would cut off.
int32_t nearestMultiple(int32_t value, int32_t step) {
    return toLayoutUnits(std::floor(double(value) / step + 0.5) * step);
}

float tallestLine(TextField& field) {  // of those from the first that is shown
    double tallest = 0;
    for (int32_t i = field.scroll; i < field.lineCount(); ++i)
        tallest = std::max(tallest, computeLineMetrics(field, i).height);
    return float(tallest);
}

class OutlinePainter final : public FieldPainter {
  public:
    // The smoothing context and the letter size are made from toDevice_ and raster_, so these two
    // have to stay declared before them.
    OutlinePainter(TextField& field, const DrawContext& context, bool asMask)
        : field_(field),
          asMask_(asMask),
          toDevice_(context.matrix),
          raster_(*field.displayObject->targetRaster()),
          drawing_(*field.displayObject, context, nullptr),
          clip_(field.bounds),
          smooth_(GlyphDrawContext::create(*field.displayObject, context, toDevice_)),
          letterSize_(sizeOfOutlines(toDevice_, raster_.scale())) {
        // One line that is too tall on the surface switches smoothing off for the whole field, so
        // its small lines are drawn from outlines as well.
        if (smooth_ && tallestLine(field) * smooth_->scaleY() > GlyphDrawContext::kLargest * kTwipsPerPixel)
            smooth_.reset();
    }

    void drawBox() override {
        // As a mask only the glyphs count: box, areas and lines all return early.
        if (asMask_) return;
        if (field_.hasFlag(TextField::kBackground)) fillRect(field_.bounds, field_.backgroundColor);
        if (!field_.hasFlag(TextField::kBorder)) return;
        beginLine(field_.borderColor);
        drawing_.addRect(field_.bounds);
        // Without this reset, the shapes added next would get the border's line too.
        drawing_.setLine({}, nullptr);
    }

    void clip(const Rect& rect) override { clip_ = rect; }

    // The band grows by its own height on both sides: a line from 100 to 140 is tested as 60 to
    // 180. It is then compared in the subpixels of the surface, and only vertically when the
    // output is a raster.
    bool shows(int32_t top, int32_t bottom) const override {
        // Glyphs may reach beyond their line.
        Rect band{clip_.xmin, clip_.xmax, top - (bottom - top), bottom + (bottom - top)};
        toDevice_.transformRect(band, &band);
        const DisplayList& list = field_.player.displayList;
        if (list.vectorOutput) return !list.printTarget || band.intersects(list.raster->clipSubpixels());
        const RasterTarget* target = raster_.target();
        return !target || (band.ymax >= 0 && band.ymin <= target->height() * raster_.scale());
    }

    void fillArea(const Area& area, uint32_t color) override { fillRect(roundedRect(area), color); }

    void drawLine(const Area& place, uint32_t color) override {
        if (asMask_) return;
        Rect span = roundedRect(place);
        span = {std::max(span.xmin, clip_.xmin), std::min(span.xmax, clip_.xmax),
                std::max(span.ymin, clip_.ymin), std::min(span.ymax, clip_.ymax)};
        // A line wholly outside the clip ends up with its edges crossed: 1100 to 1200 in a clip
        // that ends at 1000 gives 1100 to 1000. Equal edges must pass, as a level line has the
        // same top and bottom.
        if (span.xmin > span.xmax || span.ymin > span.ymax) return;
        QuadCurve line;
        line.setLine({span.xmin, span.ymin}, {span.xmax, span.ymax});
        beginLine(color);
        drawing_.addCurve(line);
        drawing_.setLine({}, nullptr);
    }

    double lineWidth() const override { return 0; }  // it has its middle there
    LetterSize letterSize() const override { return letterSize_; }

    void drawText(const ShownRun& run, double x, int32_t baseline, std::optional<uint32_t> wanted) override {
        // Reads the first cell, so a run must not be empty.
        const uint32_t color = wanted.value_or(field_.formats[run.cells[0].format].color);
        GlyphRun glyphs(field_, run.format, run.cells, run.following);
        if (glyphs.fitted && letterSize_ != LetterSize::kAsLaidOut)
            return drawRefitted(run, x, baseline, color);
        if (!smooth_) x = std::round(x);
        // This snaps the pen in the field's own units; addGlyph snaps once more on the surface,
        // since the matrix may lead between pixels again.
        if (glyphs.wholePixels) {
            x = nearestMultiple(toLayoutUnits(x), kTwipsPerPixel);
            baseline = nearestMultiple(baseline, kTwipsPerPixel);
        }
        const int32_t overhang = 4 * glyphs.height;  // more than any glyph has
        for (; sound_ && glyphs.next(); x += glyphs.advance) {
            // A glyph that is skipped still moves the pen, because the loop's step runs after
            // `continue`.
            if (x - overhang > clip_.xmax || x + overhang < clip_.xmin) continue;
            const double moved = showGlyph(glyphs, x, baseline, color, isFlushLeft(run));
            if (glyphs.fitted) x += moved;  // the others then need not move
        }
    }

    bool finish() override {
        // The last outlined glyph has left its own matrix in the drawing, but the smoothed ones
        // are placed by the field's.
        drawing_.setMatrix(toDevice_);
        if (smooth_) smooth_->addGlyphFill(&drawing_, clip_);
        drawing_.finish();
        return sound_;
    }

  private:
    static Rect roundedRect(const Area& area) {
        return {toLayoutUnits(std::round(area.left)), toLayoutUnits(std::round(area.right)), area.top,
                area.bottom};
    }

    void fillRect(const Rect& rect, uint32_t color) {
        if (asMask_) return;
        drawing_.setMatrix(toDevice_);
        drawing_.setFills(newFill(color), nullptr);
        drawing_.addRect(rect);
        glyphColor_.reset();  // what follows lies on top
    }

    // Answers by how much fitting has moved it.
    double showGlyph(const GlyphRun& glyphs, double x, int32_t baseline, uint32_t color, bool mayMove) {
        const std::optional<double> moved =
            !smooth_ ? std::nullopt
                     : smooth_->prepareGlyph({glyphs.font->character(), glyphs.glyph, glyphs.code,
                                              glyphs.height, x, double(baseline), color, mayMove});
        // No value means that there is no smoothing, or that the context has declined this glyph.
        // An outlined glyph goes to a rounded x and counts as not moved.
        if (!moved) addGlyph(glyphs, {toLayoutUnits(std::round(x)), baseline}, color);
        return moved.value_or(0);
    }

    // Letters that are laid out on the movie's pixels are not on those of the surface here. Moved there they
    // would stand unevenly.
    void drawRefitted(const ShownRun& run, double x, int32_t baseline, uint32_t color) {
        // The new advances count from the start of the whole run, not from the part shown here. So
        // x first goes back over the cells before: with advances of 100 and 120, a part at 1000
        // starts from 780.
        const std::vector<double> advances = refittedAdvances(field_, run);
        const int32_t begin = int32_t(run.before().size()), end = begin + int32_t(run.cells.size());
        for (GlyphRun before(field_, run.format, run.before(), run.cells[0].code); before.next();)
            x -= before.advance;
        GlyphRun glyphs(field_, run.format, run.whole, run.following, false);
        const int32_t overhang = 4 * glyphs.height;
        for (size_t i = 0; sound_ && glyphs.next() && glyphs.at < end; x += advances[i++]) {
            // Glyphs before the part are walked through without being drawn, which keeps `i` in
            // step with the glyphs and brings x to where the part now begins.
            if (glyphs.at < begin || x - overhang > clip_.xmax || x + overhang < clip_.xmin) continue;
            showGlyph(glyphs, x, baseline, color, false);
        }
    }

    // Other text would jitter as it changes, if its glyphs went to whole pixels.
    bool isFlushLeft(const ShownRun& run) const {
        // Only the first cell's paragraph is asked, and the comparison relies on the order of the
        // autoSize values.
        return run.format.height() >= kSmallestFitted && field_.autoSize < TextField::kSizeFromCenter &&
               field_.paragraphFormats[run.cells[0].paragraphFormat].align == ParagraphFormat::kLeft;
    }

    FillColorRecord* newFill(uint32_t color) {
        ShapeFill style;
        style.color = color;
        return drawing_.newFill(style);
    }

    void beginLine(uint32_t color) {
        drawing_.setMatrix(toDevice_);
        drawing_.setFills(nullptr, nullptr);
        drawing_.setLine({}, newFill(color));
    }

    // Two in turn: where neighbours overlap, one fill would leave a hole.
    FillColorRecord* nextGlyphFill(uint32_t color) {
        // An empty glyphColor_ differs from any colour, so the first glyph, and the first after a
        // rectangle, makes a new pair of fills.
        if (glyphColor_ != color) {
            glyphColor_ = color;
            for (FillColorRecord*& fill : glyphFills_) fill = newFill(color);
        }
        std::swap(glyphFills_[0], glyphFills_[1]);
        return glyphFills_[0];
    }

    void addGlyph(const GlyphRun& glyphs, Point pen, uint32_t color) {
        const FontCharacter& font = glyphs.font->character();
        GlyphShape shape;
        sound_ = findGlyphShape(font, glyphs.glyph, &shape);
        // A height of 0 is no failure, but must end here: the clip below is divided by the scale.
        if (!sound_ || glyphs.height == 0) return;

        // From font units to the field's: a height of 240 in a font of 1024 units per em gives
        // 0.234375.
        const double scale = double(glyphs.height) / unitsPerEm(font);
        Matrix matrix, next = toDevice_;
        matrix.set(scale, 0, 0, scale, pen.x, pen.y, field_.player.version8RulesApply());
        matrix.concat(next, &matrix);
        if (glyphs.wholePixels) {
            matrix.tx = nearestMultiple(matrix.tx, raster_.scale());
            matrix.ty = nearestMultiple(matrix.ty, raster_.scale());
        }
        drawing_.setMatrix(matrix);
        // The clip is brought into the glyph's own units: a right edge at 1000, with the pen at
        // 400 and a scale of 0.5, becomes 1200.
        auto inFont = [scale](int32_t twips) { return toLayoutUnits(twips / scale); };
        const Rect clip{inFont(clip_.xmin - pen.x), inFont(clip_.xmax - pen.x), inFont(clip_.ymin - pen.y),
                        inFont(clip_.ymax - pen.y)};
        sound_ = drawGlyph(shape, nextGlyphFill(color), &drawing_, &clip);
    }

    TextField& field_;
    const bool asMask_;
    const Matrix toDevice_;
    const Raster& raster_;
    OutlineDrawing drawing_;
    Rect clip_;
    std::unique_ptr<GlyphDrawContext> smooth_;  // null: all glyphs are drawn from their outlines
    const LetterSize letterSize_;
    std::optional<uint32_t> glyphColor_;
    FillColorRecord* glyphFills_[2] = {};
    // Once false it stays so: both glyph loops test it before they go on, so no later glyph can
    // set it again.
    bool sound_ = true;
};

}  // namespace

std::unique_ptr<FieldPainter> newOutlinePainter(TextField& field, const DrawContext& context, bool asMask) {
    return std::make_unique<OutlinePainter>(field, context, asMask);
}

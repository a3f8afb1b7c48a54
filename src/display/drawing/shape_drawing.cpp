/*
 * Turns the stored records of shapes, morph shapes and glyphs into curves and fills of an
 * OutlineDrawing. For shapes, drawOutlines joins a ShapeReader to the drawing, and StyledOutlines
 * passes on each edge and switches fills and lines at the records between. Glyphs take a shorter
 * way through drawGlyph, with one fill for all their areas. Damaged data gives false, but the
 * curves read before it have been added by then.
 */
#include "display/drawing/shape_drawing.h"

#include <utility>
#include <vector>

#include "display/character_kind.h"
#include "display/display_object.h"
#include "display/drawing/curve_clipping.h"
#include "display/drawing/font_glyphs.h"
#include "display/drawing/outline_drawing.h"
#include "player/movie/character.h"
#include "player/movie/shape_reader.h"

namespace {

using DrawRequest = CharacterKindOps::DrawRequest;

// And not one of several objects whose outlines are joined.
bool isMaskAlone(const DisplayObject& object) {
    return object.ext->clipDepth || object.hasFlag(DisplayObject::kIsMask);
}

// Follows a reader's records: which of its styles hold for the curves.
class StyledOutlines {
  public:
    StyledOutlines(ShapeReader& reader, OutlineDrawing& drawing, bool isMask, FillRule rule, bool bySide)
        : reader_(reader), drawing_(drawing), isMask_(isMask), rule_(rule), bySide_(bySide) {}

    void draw() {
        makeFills();
        while (const ShapeReader::Record record = reader_.next()) {
            if (record == ShapeReader::kEdge) {
                drawing_.addCurve(reader_.edge);
            } else {
                applyStyles();
            }
        }
    }

  private:
    void makeFills() {
        // Entry 0 stays null and stands for no style, so a style number can be used as an index
        // without a test. Two fills end up at 1 and 2.
        fills_.assign(1, nullptr);  // styles count from 1
        lines_.assign(1, nullptr);
        for (const ShapeFill& style : reader_.fills) fills_.push_back(drawing_.newFill(style));
        // For a mask lines_ holds nothing but the null entry, which is why applyStyles must not
        // look up a line number there.
        if (isMask_) return;
        for (const ShapeLine& style : reader_.lines) lines_.push_back(drawing_.newFill(style.fill));
    }

    void applyStyles() {
        // Has to come first: the numbers in the same record already count in the new lists.
        if (reader_.newStyles) makeFills();
        if (reader_.fillChanged) {
            FillColorRecord *left = fills_[reader_.fill0], *right = fills_[reader_.fill1];
            // Where the side does not matter, a lone fill is put on the left. With fill0 = 0 and
            // fill1 = 2, the left becomes fill 2 and the right null.
            if (!bySide_ && !left) std::swap(left, right);
            drawing_.setFills(left, right, rule_);
        }
        // A move breaks the line, so the old one is ended before another style is set.
        if (reader_.moved) drawing_.endLine();
        if (reader_.lineChanged && !isMask_) {
            OutlineDrawing::Line line;
            if (reader_.line) {
                const ShapeLine& style = reader_.lines[reader_.line - 1];
                line = {style.width, style.flags, style.miterLimit};
            }
            drawing_.setLine(line, lines_[reader_.line]);
        }
    }

    ShapeReader& reader_;
    OutlineDrawing& drawing_;
    const bool isMask_;  // it has no lines
    const FillRule rule_;
    const bool bySide_;  // the fill's side tells how an outline turns, not the way that it runs
    std::vector<FillColorRecord*> fills_, lines_;
};

bool drawOutlines(DisplayObject& object, const DrawRequest& request, uint16_t ratio, FillRule rule) {
    ShapeReader reader(*object.character, ratio);
    OutlineDrawing drawing(object, request.context, request.grid);
    // Only the winding rule can go by the way an outline runs. Even then the sides decide for a
    // clip whose outlines are joined with those of other objects.
    const bool bySide = rule != kWinding || (request.clipOnly && !isMaskAlone(object));
    StyledOutlines(reader, drawing, request.clipOnly, rule, bySide).draw();
    // Also done for damaged data, so that what was read up to there is completed.
    drawing.finish();
    return !reader.damaged();
}

bool drawShape(DisplayObject& object, const DrawRequest& request) {
    // The shape's flag counts from movie version 10 on; with version 9 the same shape is still
    // filled by kToggleFirst.
    const bool nonZero = object.character->as<ShapeCharacter>()->nonZeroFill && object.movieVersion() >= 10;
    return drawOutlines(object, request, 0, nonZero ? kWinding : kToggleFirst);
}

bool drawMorphShape(DisplayObject& object, const DrawRequest& request) {
    return drawOutlines(object, request, object.ext->ratio, kToggleFirst);
}

template <class Shape>
uint8_t lineSorts(const DisplayObject& object) {
    const Shape& shape = *object.character->as<Shape>();
    // Both bits can be set, for a shape that has lines of each sort.
    return (shape.scalingLines ? kScalingLines : 0) | (shape.nonScalingLines ? kFixedLines : 0);
}

}  // namespace

extern const CharacterKindOps shapeOps = {.draw = drawShape, .lines = lineSorts<ShapeCharacter>};
extern const CharacterKindOps morphShapeOps = {.draw = drawMorphShape,
                                               .lines = lineSorts<MorphShapeCharacter>};

bool drawGlyph(const GlyphShape& shape, FillColorRecord* fill, OutlineDrawing* drawing, const Rect* clip) {
    ShapeReader reader(shape.data, shape.length);
    // The drawing may still have the fills of the glyph before; edges ahead of the first fill
    // record must not get them.
    drawing->setFills(nullptr, nullptr);
    while (const ShapeReader::Record record = reader.next()) {
        if (record == ShapeReader::kEdge && clip) {
            addClippedCurve(reader.edge, *clip, drawing);
        } else if (record == ShapeReader::kEdge) {
            drawing->addCurve(reader.edge);
        } else if (reader.fillChanged) {
            // Any number but 0 means the one fill given: fill0 = 1 and fill1 = 0 fill the left
            // side only.
            drawing->setFills(reader.fill0 ? fill : nullptr, reader.fill1 ? fill : nullptr);
        }
    }
    return !reader.damaged();
}

/*
 * Turns a broken line into a display object. placeLine builds the glyph runs and the bounds,
 * creates the display and links it to the line, then gives the holder of each inline graphic its
 * matrix and alpha and adds it as a child. Mirror regions come last, because they are measured
 * through the matrices of the placed holders. Layout units with y up become twips with y down on
 * the way.
 */
#include "api/text/engine/line_placement.h"

#include <cmath>

#include "api/display/display_object.natives.h"
#include "api/text/engine/mirror_regions.h"
#include "text/layout/line_display.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

using fonts::Rotation;

// From pixels along the line and across it, y down, to a rectangle in twips.
Rect boundsOf(const TextLineObject& line) {
    // Rounded outwards so that no part of a twip is cut off: a top 10.02 pixels above the baseline
    // is -200.4 twips and becomes -201.
    const double right = std::ceil(layout::toPixels(line.line.width) * kTwipsPerPixel),
                 top = std::floor(-layout::toPixels(line.line.baselines.top) * kTwipsPerPixel),
                 bottom = std::ceil(-layout::toPixels(line.line.baselines.bottom) * kTwipsPerPixel);
    const int32_t r = truncToInt(right), t = truncToInt(top), b = truncToInt(bottom);
    // The order is xmin, xmax, ymin, ymax. With r = 2000, t = -200 and b = 50, an unturned line
    // gives {0, 2000, -200, 50}, and a quarter turn gives {-200, 50, -2000, 0}, a line running
    // upwards.
    switch (line.lineRotation) {
        case Rotation::kQuarter:
            return {t, b, -r, 0};
        case Rotation::kHalf:
            return {-r, 0, -b, -t};
        case Rotation::kThreeQuarters:
            return {-b, -t, 0, r};
        default:
            return {0, r, t, b};
    }
}

struct Placement {
    uint32_t graphic;  // in the line's context
    layout::Offset at;
    Rotation rotation;
    uint32_t alpha;
};

void findGraphics(std::vector<Placement>& found, const fonts::GlyphRun& run, int start, int end,
                  layout::Offset origin, Rotation rotation) {
    for (int i = start; i < end; ++i) {
        const fonts::GlyphRecord& record = run[i];
        // Pen positions are relative to the run that holds the record, so each level moves its
        // origin by the rotation gathered so far and hands the sum down to nested groups.
        const layout::Offset at = origin.moved(record.penX, record.penY, rotation);
        if (const fonts::GlyphRun* const group = record.group()) {
            findGraphics(found, *group, 0, group->count(), at, rotation + record.rotation);
        } else if (record.kind == fonts::RecordKind::kGraphic) {
            // The record's format is the index into the context's graphics, and the top byte of
            // its colour is the alpha: 0x80 gives 128, later 128 / 255.
            found.push_back({record.format, at, rotation + record.rotation, record.color >> 24});
        }
    }
}

void place(NativeCall& call, TextLineObject& line, SpriteObject* holder, const Placement& placement) {
    // One row of a, b, c, d per rotation, indexed by the enum's value. The quarter row sends the x
    // axis to (0, -1), upwards, in agreement with boundsOf.
    constexpr double kFactors[4][4] = {{1, 0, 0, 1}, {0, -1, 1, 0}, {-1, 0, 0, -1}, {0, 1, -1, 0}};
    if (!holder->nativeObject) return;
    const auto& [a, b, c, d] = kFactors[size_t(placement.rotation)];
    Matrix matrix;
    matrix.set(a, b, c, d, layout::toPixels(placement.at.x) * kTwipsPerPixel,
               -layout::toPixels(placement.at.y) * kTwipsPerPixel, true);
    holder->nativeObject->setMatrix(matrix);
    changedByScript(*holder->nativeObject);
    DisplayObjectNatives::set_alpha(call, holder, placement.alpha / 255.0);
    line.hasGraphicElement = true;
    // Added last, so listeners that hear of it find the matrix and alpha already set.
    line.addChildAt(holder);
}

}  // namespace

void placeLine(NativeCall& call, TextLineObject& line) {
    LineLayoutContext& context = *line.context;
    layout::Paragraph& paragraph = context.paragraph;
    Unwound<std::vector<layout::LineRun>> runs(
        layout::buildLineRuns(paragraph, line.line, line.lineRotation));
    layout::LineDisplay* const display = layout::LineDisplay::create(PlayerToplevel::of(call).currentMovie(),
                                                                     std::move(*runs), boundsOf(line));
    if (!display) PlayerToplevel::of(call).throwMemoryError();
    line.nativeObject = display;
    display->setOrk2Object(&line);
    // Listeners of the graphics may do anything to the line and to its block.
    Unwound<std::vector<Placement>> graphics;
    // The range stops at trailingStart, so a graphic in the trailing part of the line is not
    // placed.
    if (!context.graphics.empty())
        findGraphics(*graphics, paragraph.run(), line.line.start, line.line.trailingStart, {},
                     line.lineRotation);
    for (const Placement& placement : *graphics)
        place(call, line, context.graphics[placement.graphic]->holder, placement);
    // Asked only now, since listeners may have made the line invalid or taken the content from its
    // block while the graphics were added.
    if (line.validity == LineValidity::kValid && line.textBlock->hasEventMirrors && line.textBlock->content)
        addMirrorRegions(line);
}

}  // namespace ork2

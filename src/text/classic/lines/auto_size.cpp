/*
 * Fits the bounds of a self-sizing field to its text. updateLayout validates the layout, measures
 * text, margins and images, and moves the sides that the anchor leaves free; autoSizeValid spares
 * the work until it is cleared. The sides a field had before are kept in givenSides, from which
 * takeSidesBack restores them when wrapping begins.
 */
#include "text/classic/lines/auto_size.h"

#include <algorithm>
#include <utility>

#include "text/classic/inline_images.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

namespace {

// A hanging indent may make the left part negative, which counts as zero: indent -10, left margin
// 4 and right margin 6 give 6, not 0.
int32_t widestMargins(TextField& field) {
    return field.margins.upTo(field.lineCount(), [&](int32_t widest, int32_t line) {
        const LineLayout layout = getLineLayout(field, line);
        return std::max(widest,
                        std::max(layout.indentWidth + layout.leftMarginWidth, 0) + layout.rightMarginWidth);
    });
}

// In twips, with the gutter.
Point sizeOfText(TextField& field) {
    Rect text{0, getTextWidth(field), 0, 0};
    if (field.movieVersion() >= 8) text.xmax += widestMargins(field);
    if (field.isEditable())
        text.xmax += toLayoutUnits(ensureMetrics(field, field.defaultFormat).halfHeight / 2);  // the caret
    // With outlines the layout units are twips already; otherwise they are device pixels and have
    // to be turned back.
    if (!field.hasFlag(TextField::kUseOutlines)) field.inverseDeviceMatrix.transformRect(text, &text);
    return {toLayoutUnits(text.width()) + 2 * TextField::kGutter,
            getTextHeight(field) + 2 * TextField::kGutter};
}

void setWidth(Rect* bounds, int32_t width, TextField::AutoSize anchor) {
    if (anchor == TextField::kSizeFromLeft) {
        bounds->xmax = bounds->xmin + width;
    } else if (anchor == TextField::kSizeFromRight) {
        bounds->xmin = bounds->xmax - width;
    } else {
        // Both halves are whole numbers, so an odd width loses one twip: bounds from 0 to 200 and
        // a width of 101 give 50 to 150.
        const int32_t center = (bounds->xmin + bounds->xmax) / 2;
        bounds->xmin = center - width / 2;
        bounds->xmax = center + width / 2;
    }
}

void keepSides(TextField& field) {
    auto& given = field.givenSides;
    // A width of zero means that nothing is kept yet. Later calls leave the first record alone, or
    // the fitted sides would replace the given ones.
    if (!given.width && field.displayObject)
        given = {field.bounds.xmin, field.bounds.width(), field.displayObject->matrix.tx};
    given.isNarrow = !field.textLength();
}

}  // namespace

Rect& updateLayout(TextField& field) {
    if (field.autoSize == TextField::kFixedSize) return field.bounds;
    validateLayout(field);
    if (field.autoSizeValid) return field.bounds;

    const Point size = sizeOfText(field);
    Rect bounds{toLayoutUnits(field.bounds.xmin), toLayoutUnits(field.bounds.xmax),
                toLayoutUnits(field.bounds.ymin), 0};
    // A wrapping field keeps its width, since its lines were broken for it; its height alone
    // follows the text.
    if (!field.hasFlag(TextField::kWordWrap)) {
        keepSides(field);
        setWidth(&bounds, size.x, field.autoSize);
    }
    bounds.ymax = bounds.ymin + size.y;
    for (const TextImage* image = field.images; image; image = image->next)
        bounds.ymax = std::max(bounds.ymax, imageBottom(field, *image));

    if (bounds != field.bounds) field.boundsChanged = true;
    field.bounds = bounds;
    // The bounds now hold the whole text, so there is nothing to scroll to.
    field.scroll = field.hscroll = 0;
    field.autoSizeValid = true;
    return field.bounds;
}

// Emptying the record lets the next keepSides take a fresh one. The sides return only if the field
// was last fitted around no text.
void takeSidesBack(TextField& field) {
    const auto given = std::exchange(field.givenSides, {});
    if (!given.isNarrow || !field.displayObject) return;
    // When a script has moved it since, it begins where that has put it.
    if (field.displayObject->matrix.tx == given.tx) field.bounds.xmin = given.xmin;
    field.bounds.xmax = field.bounds.xmin + given.width;
}

// Fitting changes the bounds, which the layout depends on, so it is validated once more
// afterwards.
void validateSizeAndLayout(TextField& field) {
    updateLayout(field);
    validateLayout(field);
}

/*
 * Finds the line, character, caret place or inline image at a point of a field, and in reverse the
 * caret's place in the window. Window points pass through pointInField(), which lays the field out
 * and gives layout units; the caret and character searches then share Place. Script queries start
 * from pixels in the field's own coordinates and go through scriptPoint(), which does its own
 * layout. Either way a line is found first, and the place across it second.
 */
#include "text/classic/text_hit_test.h"

#include <algorithm>

#include "display/bitmap_cache.h"
#include "display/drawing/draw_context.h"
#include "display/window_pixels.h"
#include "foundation/numbers.h"
#include "player/movie/character.h"
#include "raster/raster.h"
#include "text/classic/drawing/letter_shift.h"
#include "text/classic/drawing/surface_place.h"
#include "text/classic/editing/selection.h"
#include "text/classic/inline_images.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/lines/seen_letters.h"
#include "text/classic/lines/text_units.h"
#include "text/classic/text_field.h"

namespace {

struct LineAt {
    int32_t line;
    bool isHit;  // else it is the last one that is shown, and the point lies below it
};

LineAt findVisibleLine(TextField& field, double y) {
    double bottom = field.textRect.ymin;
    for (int32_t line = std::min(field.scroll, field.lineCount() - 1);; ++line) {
        bottom += computeLineMetrics(field, line).height;
        if (y < bottom || line + 1 == field.lineCount() || bottom >= field.textRect.ymax)
            return {line, y < bottom};
    }
}

// The first place of the caret that does not lie left of x; behind the last one when all do. Parts of a
// letter with marks, or of an emoji, may be wider than the whole.
int32_t firstPlaceFrom(TextField& field, int32_t line, double x, LetterSize size = LetterSize::kAsLaidOut) {
    // Bisects the offsets, looking only at those that take the caret. This needs positions that
    // grow with the offset, and offset 0 to be a caret place, as stepping back from the middle
    // would otherwise not stop there.
    const TextCells cells = field.line(line).cells;
    // One more than the length stands for "all lie left of x", so callers must cap the result or
    // test for it.
    int32_t low = 0, high = field.lineLength(line) + 1;
    while (low < high) {
        int32_t middle = low + (high - low) / 2;
        while (!takesCaret(field, cells, middle)) --middle;
        if (getSeenX(field, line, middle, size) >= x) {
            high = middle;
        } else {
            // The whole group is skipped at once. Where a letter with its mark spans offsets 1 to
            // 3, a middle of 2 steps back to 1, and low then goes to 3.
            do ++middle;
            while (!takesCaret(field, cells, middle));
            low = middle;
        }
    }
    return low;
}

int32_t placeBefore(const TextField& field, int32_t line, int32_t offset) {
    // Goes back at least one offset, even from a caret place; from 0 it reaches -1, which the last
    // line lifts to 0.
    do --offset;
    while (!takesCaret(field, field.line(line).cells, offset));
    return std::max(offset, 0);
}

// How a field lies on the surface that it is drawn into.
struct FieldOnSurface {
    explicit FieldOnSurface(DisplayObject& object) : raster(object.targetRaster()) {
        DrawContext context;
        if (object.has3DTransform()) {
            object.stageWalk(&context);
        } else {
            object.concatenatedTransform(&context);
            object.enterPicture(&context);
            // Inside a parent with a 3D transform, the field is drawn into the nearest such
            // parent's cached picture, so that raster counts instead of the object's own.
            const DisplayObject* plane = object.parent;
            while (plane && !plane->has3DTransform()) plane = plane->parent;
            if (plane) raster = &plane->ext->bitmapCache->raster;
        }
        toSubpixels = context.matrix;
    }
    LetterSize letterSize(const TextField& field) const {
        // Without a surface there is no shown size to ask for.
        if (!raster) return LetterSize::kAsLaidOut;
        return field.hasFlag(TextField::kUseOutlines) ? sizeOfOutlines(toSubpixels, raster->scale())
                                                      : layoutPlace().letterSize();
    }
    SurfacePlace layoutPlace() const {  // in device fonts
        return SurfacePlace(raster && raster->client ? wayToPixels(toSubpixels, *raster) : toSubpixels);
    }

    const Raster* raster;  // null: it has none yet
    Matrix toSubpixels;    // from the field's twips
};

// Of the shown lines, scrolled.
struct Place {
    Place(TextField& field, FloatPoint point) {
        const Rect& area = field.textRect;
        // Clamping lets a point outside the area, as when a selection is dragged beyond it, find
        // the nearest line. The line comes first, because the sideways scrolling and the search
        // across depend on it.
        row = findVisibleLine(field, std::clamp<double>(point.y, area.ymin, area.ymax));
        x = std::clamp<double>(point.x, area.xmin, area.xmax) + scrolledBy(field, row.line);
        if (field.displayObject) size = FieldOnSurface(*field.displayObject).letterSize(field);
        const bool isReordered = size != LetterSize::kAsLaidOut && !reorderedRuns(field, row.line).empty();
        // A reordered line is searched as it was laid out; callers ask the functions for reordered
        // text with the seen size instead.
        behind = firstPlaceFrom(field, row.line, x, isReordered ? LetterSize::kAsLaidOut : size);
        // In a line of length 5, 1 to 5 mean that a character lies before that place; 0 is left of
        // the text, and 6 right of it.
        isOnCharacter = behind >= 1 && behind <= field.lineLength(row.line);
        before = isOnCharacter ? placeBefore(field, row.line, behind) : behind;
    }

    double x;
    LetterSize size = LetterSize::kAsLaidOut;  // of the letters, as the user sees them
    LineAt row;
    int32_t before, behind;  // the offsets around the character
    bool isOnCharacter;
};

// Across, a pixel counts by its right edge: a place between two characters belongs to the left one. In fields
// that a movie has placed, scripts expect the lines to begin a pixel lower.
std::optional<Point> scriptPoint(TextField& field, double x, double y) {
    validateLayout(field);
    const bool isPlaced =
        field.movieVersion() >= 9 && field.displayObject && field.displayObject->character->data;
    const double left = double(field.bounds.xmin) + TextField::kGutter;
    const double top = double(field.bounds.ymin) + TextField::kGutter;
    // With bounds from 0 and 20 twips to the pixel, x = 10 gives 11 * 20 - 40 = 180 twips.
    const int32_t right = scaleToDevice(field, truncToInt((x + 1) * kTwipsPerPixel - left));
    // isPlaced counts as 0 or 1 here: y = 10 gives 160 twips, or 140 in a placed field.
    const int32_t down = scaleToDevice(field, truncToInt((y - isPlaced) * kTwipsPerPixel - top));
    // Added in 64 bits and held at the limits, so huge coordinates cannot wrap round into the
    // text.
    const Point point{saturateToInt32(int64_t{field.textRect.xmin} + right),
                      saturateToInt32(int64_t{field.textRect.ymin} + down)};
    return field.textRect.containsPoint(point) ? std::optional(point) : std::nullopt;
}

}  // namespace

FloatPoint pointInField(TextField& field, Point windowPixels) {
    validateLayout(field);
    DisplayObject* object = field.displayObject;
    // A field that only measures lies nowhere, so the point passes through unchanged.
    if (!object) return {float(windowPixels.x), float(windowPixels.y)};
    const int32_t density = pictureDensity(field.player);
    Point point{windowPixels.x * density, windowPixels.y * density};
    object->stagePointToObjectPixels(&point);
    const FieldOnSurface surface(*object);
    // Not to whole pixels of the layout: that may have several of the screen's.
    if (!field.hasFlag(TextField::kUseOutlines)) return surface.layoutPlace().back(point.x, point.y);
    // The matrix leads from twips to the raster's subpixels, so the point must be brought to those
    // before the inverse applies.
    if (surface.raster) surface.raster->scalePointToSubpixels(&point);
    Matrix toTwips;
    surface.toSubpixels.invert(&toTwips);
    toTwips.transformPoint(point, &point);
    return {float(point.x), float(point.y)};
}

text_calls::CaretPlace caretInWindow(TextField& field) {
    validateLayout(field);
    DisplayObject* const object = field.displayObject;
    if (!object) return {};
    const auto [line, offset] = caretPosition(field);
    const LineMetrics& metrics = computeLineMetrics(field, line);
    const Rect& area = field.textRect;
    const FieldOnSurface surface(*object);
    const double caretX = getCaretX(field, line, offset, surface.letterSize(field));
    const int32_t x = std::clamp(toLayoutUnits(caretX - scrolledBy(field, line)), area.xmin, area.xmax);
    const int32_t top = area.ymin + heightOfLines(field, line) - heightOfLines(field, field.scroll);
    const int32_t height = toLayoutUnits(metrics.ascent + metrics.descent);
    const bool isSeen =
        top >= area.ymin && top < area.ymax;  // else it has scrolled away, and waits at the edge
    // The inner max keeps the limits in order when the line is taller than the area, as std::clamp
    // requires.
    const int32_t y = isSeen ? top : std::clamp(top, area.ymin, std::max(area.ymax - height, area.ymin));
    const int32_t bottom = y + height;
    Point corner;  // of the window, in the object's picture
    // The window's origin goes through the same mapping as a mouse point; subtracting it later
    // leads from the picture back to the window.
    object->stagePointToObjectPixels(&corner);
    // Undoes the steps of pointInField() in reverse order: from layout units to the object's
    // pixels, then to the window, then by the density.
    const auto inWindow = [&](Rect box) {
        if (!field.hasFlag(TextField::kUseOutlines)) {
            box = surface.layoutPlace()(box);
        } else if (surface.raster) {
            surface.toSubpixels.transformRect(box, &box);
            const int scale = surface.raster->scale();
            box = {box.xmin / scale, box.xmax / scale, box.ymin / scale, box.ymax / scale};
        }
        box.offset(-corner.x, -corner.y);
        const int32_t density = pictureDensity(field.player);
        return Rect{box.xmin / density, box.xmax / density, box.ymin / density, box.ymax / density};
    };
    // The first box is the caret, without width; the second reaches from it to the right edge of
    // the text, or has no width either when the caret is out of sight.
    return {inWindow({x, x, y, bottom}), inWindow({x, isSeen ? area.xmax : x, y, bottom})};
}

bool isInText(const TextField& field, FloatPoint point) {
    const Rect& area = field.textRect;
    // All four edges count as inside, unlike in imageAtPoint().
    return point.x >= area.xmin && point.x <= area.xmax && point.y >= area.ymin && point.y <= area.ymax;
}

// A letter with its marks has a place before and one behind it.
static int32_t nearestCaretPlace(TextField& field, int32_t line, int32_t offset, double x, LetterSize size) {
    const TextCells cells = field.line(line).cells;
    int32_t begin = offset, end = offset;
    while (!takesCaret(field, cells, begin)) --begin;
    while (!takesCaret(field, cells, end)) ++end;
    // The offset takes the caret itself, so there is nothing to choose.
    if (begin == end) return offset;
    const double toBegin = std::abs(getCaretX(field, line, begin, size) - x);
    return toBegin <= std::abs(getCaretX(field, line, end, size) - x) ? begin : end;
}

TextPosition caretPositionAt(TextField& field, FloatPoint point) {
    const Place place(field, point);
    const int32_t line = place.row.line;
    if (const std::optional<int32_t> offset = reorderedCaretAt(field, line, place.x, place.size))
        return {line, nearestCaretPlace(field, line, *offset, place.x, place.size)};
    // With edges at 10 and 20, x = 14 puts the caret before the character, and 15 behind it.
    const bool nearerToItsStart =
        place.isOnCharacter && place.x < (getSeenX(field, line, place.before, place.size) +
                                          getSeenX(field, line, place.behind, place.size)) /
                                             2;
    // Right of the text, `behind` is one past the length and must be capped.
    return {line, std::min(nearerToItsStart ? place.before : place.behind, field.lineLength(line))};
}

std::optional<TextPosition> characterPositionAt(TextField& field, FloatPoint point) {
    const Place place(field, point);
    // Below the last shown line there is no character, though caretPositionAt() still gives a
    // place there.
    if (!place.row.isHit) return {};
    const int32_t line = place.row.line;
    if (place.isOnCharacter) {
        if (const std::optional<SeenPart> letter = reorderedLetterAt(field, line, place.x, place.size))
            return TextPosition{line, letter->begin};
    }
    // Beside the text this is offset 0 or the line's length, so the result need not name a
    // character that exists.
    return TextPosition{line, std::min(place.before, field.lineLength(line))};
}

TextImage* imageAtPoint(TextField& field, FloatPoint point) {
    if (!field.images) return nullptr;
    // The top of the whole text, which lies above the area once it is scrolled; flowY is added to
    // it. In 64 bits the sums cannot overflow.
    const int64_t textTop = int64_t{field.textRect.ymin} - heightOfLines(field, field.scroll);
    for (TextImage* image = field.images; image; image = image->next) {
        const Point size = imageBox(field, *image);
        const int64_t left =
            image->align == TextImage::kRight ? int64_t{field.textRect.xmax} - size.x : field.textRect.xmin;
        const int64_t top = textTop + image->flowY;
        if (point.x > left && point.x < left + size.x && point.y > top && point.y < top + size.y)
            return image;
    }
    return nullptr;
}

int32_t getLineIndexAtPoint(TextField& field, double x, double y) {
    const std::optional<Point> point = scriptPoint(field, x, y);
    // Below the last line but still inside the area, the last line counts.
    return point ? findVisibleLine(field, point->y).line : -1;
}

int32_t getCharIndexAtPoint(TextField& field, double x, double y) {
    const std::optional<Point> point = scriptPoint(field, x, y);
    if (!point) return -1;
    const int32_t line = findVisibleLine(field, point->y).line;
    const double shown = double(point->x) + scrolledBy(field, line);
    int32_t lineEnd;
    // This call also fills lineEnd, which the test for the right side needs.
    if (shown < getCharX(field, line, 0, &lineEnd)) return -1;
    // The end of a justified line does not count what it is stretched by.
    const bool stretched = field.paragraphFormatOfLine(line).align == ParagraphFormat::kJustify;
    const double end = stretched ? getCharX(field, line, field.line(line).shownCount()) : lineEnd;
    if (shown > end) return -1;
    const std::optional<SeenPart> reordered = reorderedLetterAt(field, line, shown);
    // The search gives the place right of the point, so the character begins one caret place
    // before it. Exactly on the left edge it gives 0, and placeBefore() keeps that.
    const int32_t offset =
        reordered ? reordered->begin : placeBefore(field, line, firstPlaceFrom(field, line, shown));
    // Turns the offset in the line into an index in the whole text.
    return field.lineStart(line) + offset;
}

/*
 * Measures the room that display objects take up. For an object's own content, boxThroughMatrix()
 * maps its bounds to the device and widens them by what lines, field borders and soft glyphs may
 * add. For an object with its children, computeBounds() goes down the tree, handing on a matrix
 * that already holds the ones above, while children in space answer through their PlaceInSpace.
 * Line measurements are taken once and kept with the character, so all objects that show it share
 * them.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>

#include "display/bitmap_cache.h"
#include "display/character_kind.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/outline_drawing.h"
#include "display/drawing/scale9_grid.h"
#include "display/graphics.h"
#include "display/static_text.h"
#include "display/window_pixels.h"
#include "player/calls/text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "player/movie/shape_reader.h"
#include "raster/line_stroker.h"
#include "raster/raster.h"

namespace {

// Applies `first`, then `next`. Both come as copies, so the result can be assigned to a matrix
// that was passed in.
Matrix concat(Matrix first, Matrix next) {
    first.concat(next, &first);
    return first;
}

// Half the width of a line on the device, at most.
int32_t halfOnDevice(int32_t half, const Matrix& matrix, uint8_t lines, int scale) {
    // The whole width is transformed and then halved with rounding up, so an odd result does not
    // lose half a unit.
    const int32_t width = saturateToInt32(int64_t{half} * 2);
    const int32_t scaled = (matrix.transformDistance(width) + 1) / 2;
    if (!(lines & kFixedLines)) return scaled;
    // Lines of fixed width may scale along one axis or not at all. The largest candidate counts,
    // which is an upper bound whatever kind of line is drawn.
    const int32_t alongAxes = (std::max(lengthAcross(width, matrix), lengthDown(width, matrix)) + 1) / 2;
    const int32_t unscaled = saturateToInt32(int64_t{scale} * half / kTwipsPerPixel);
    return std::max({lines & kScalingLines ? scaled : 0, alongAxes, unscaled});
}

// How far strokes can reach beyond the outlines on the device. `edges` and `shape` are the bounds without and
// with them, in the object's own space.
int32_t strokeReach(const Rect& edges, const Rect& shape, const Matrix& matrix, uint8_t lines, int scale) {
    // The strokes' share is the largest distance by which the bounds with them exceed the others
    // on one of the four sides.
    int32_t half = std::max(std::max(edges.xmin - shape.xmin, shape.xmax - edges.xmax),
                            std::max(edges.ymin - shape.ymin, shape.ymax - edges.ymax));
    constexpr int64_t kDiagonal = 142;  // percent
    // Once turned or skewed, the corner of a square around a line's end may point along an axis,
    // and it is √2 times as far out as the side. 142 percent is just above that: 100 becomes 142.
    if (matrix.isNotAxisAligned()) half = saturateToInt32(half * kDiagonal / 100);
    return halfOnDevice(half, matrix, lines, scale);
}

// Kept with a shape that has lines.
struct ShapeLines : CharacterAttachment {
    explicit ShapeLines(const LineTips& tips) : tips(tips) {}

    // tipsOf() hands out a pointer to this, so it lives as long as the character's attachment
    // does.
    const LineTips tips;
};

// In the shape's own space; 0: there are none. A hairline counts as the thinnest other one.
int32_t widestLineOf(Character& shape) {
    // Negative means not measured yet. The result stays with the character, also when it is 0, so
    // the records are read once.
    if (shape.widestLine >= 0) return shape.widestLine;
    LineTips tips;
    auto include = [&](const ShapeReader& reader) {
        for (const ShapeLine& line : reader.lines) {
            const uint16_t joins = line.flags & ShapeLine::kJoinMask;  // the shape's own bounds hold the caps
            tips.includeLine(std::max<int32_t>(line.width, 1), joins, line.miterLimit);
        }
    };
    // The two ends of a morph. Its lines can be wider at either one, so the tips gather both;
    // other shapes leave the loop after the first pass.
    for (const uint16_t ratio : {uint16_t{0}, uint16_t{UINT16_MAX}}) {
        ShapeReader reader(shape, ratio);
        include(reader);
        while (const ShapeReader::Record record = reader.next()) {
            // Styles can be replaced in the middle of a shape. Without including the new ones, a
            // wide line that is defined late would be missed.
            if (record == ShapeReader::kStyles && reader.newStyles) include(reader);
            if (record == ShapeReader::kEdge && reader.line) tips.includeCurve(reader.edge);
        }
        if (shape.kind != kMorphShapeKind) break;
    }
    shape.widestLine = tips.widestLine();
    // tipsOf() casts the attachment without a check, relying on its being set here whenever the
    // width is not 0.
    if (shape.widestLine) shape.attachment = std::make_unique<ShapeLines>(tips);
    return shape.widestLine;
}

// How much a matrix stretches where it stretches least, and where it does most.
struct Stretch {
    explicit Stretch(const Matrix& matrix) {
        // These are the singular values of the matrix, found without solving for directions. With
        // a = 3, d = 1 and b = c = 0, mean is 2 and difference 1, so least is 1 and most is 3. In
        // a mirroring matrix the difference is the larger one, hence the absolute value.
        const double a = matrix.getA(), b = matrix.getB(), c = matrix.getC(), d = matrix.getD();
        const double mean = std::hypot(a + d, b - c) / 2, difference = std::hypot(a - d, b + c) / 2;
        least = std::abs(mean - difference);
        most = mean + difference;
    }

    double least, most;
};

// For bounds that include the lines, of up to that width. These are drawn equally wide in all directions, so
// where the matrix stretches least they reach beyond the mapped bounds.
int32_t reachWhenStretched(int32_t width, const Matrix& matrix) {
    // Turning and scaling evenly maps a line's width alike in all directions, so the mapped bounds
    // already hold it.
    if (matrix.getA() == matrix.getD() && matrix.getB() == -matrix.getC()) return 0;
    // If a width of 40 becomes 80 on the device but only 40 where the matrix stretches least, the
    // mapped bounds lack (80 - 40 + 1) / 2, cut to 20, on each side.
    const double leastWidth = Stretch(matrix).least * width;
    return std::max(truncToInt((matrix.transformDistance(width) - leastWidth + 1) / 2), 0);
}

// Null: the object has no lines.
const LineTips* tipsOf(const DisplayObject& object) {
    // A drawing made by script goes before the character's shape. Without one, an object whose
    // kind reports lines must have a character, as it is used unchecked below.
    const CharacterKindOps& content = contentOf(object);
    if (!content.lines || !content.lines(object)) return nullptr;
    if (const Graphics* drawing = object.ext->graphics.get()) return &drawing->lineTips();
    if (!widestLineOf(*object.character)) return nullptr;
    return &static_cast<const ShapeLines&>(*object.character->attachment).tips;
}

// How far lines reach at least: they are drawn a pixel wide, and their miters are as long as that needs.
int32_t leastReachOf(const LineTips& tips, const Matrix& toDevice, uint8_t lines, int scale) {
    // Rounded up, so that it is not 0 even at a scale of 1.
    const int32_t halfPixel = (scale + 1) / 2;
    const int32_t widestMiter = halfOnDevice((tips.widestMiter() + 1) / 2, toDevice, lines, scale);
    return std::max(halfPixel, tips.miterReach(std::max(halfPixel, widestMiter)));
}

// Beyond half the lines' width.
int32_t tipReach(const LineTips& tips, const Matrix& toDevice, uint8_t lines, int scale) {
    const int32_t half =
        std::max(halfOnDevice((tips.widestLine() + 1) / 2, toDevice, lines, scale), (scale + 1) / 2);
    const Stretch stretch(toDevice);
    // The ratio tells how unevenly the matrix stretches: 1 when it is the same in all directions,
    // towards 0 when it flattens the object.
    return tips.reach(half, stretch.least / stretch.most);
}

// A field's border runs outside of its box. Place and size of that are rounded to pixels one by one.
void addFieldBorder(const DisplayObject& field, int scale, Rect* box) {
    // Both are asked before the box grows, since a printed pixel need not be a multiple of the
    // scale. With a scale of 4, a box from 8 to 21 is off the pixels at 21: it grows to 4 and 25,
    // then to 29 on the right.
    const bool movesDown = box->ymin % scale || box->ymax % scale;
    const bool movesRight = box->xmin % scale || box->xmax % scale;
    const bool isPrinted = field.player().displayList.printTarget;
    box->outset(isPrinted ? std::max(printedPixel(field), scale) : scale);
    if (movesRight) box->xmax += scale;
    if (movesDown) box->ymax += scale;
}

void addLetters(DisplayObject& field, const Matrix& toDevice, const Rect& box, Rect* bounds) {
    if (box.isEmpty()) return;
    Rect letters = text_calls::areaOfLetters(field, box);
    // The caller's bounds already contain the box, so only letters that differ from it need
    // mapping.
    if (letters == box) return;
    toDevice.transformRect(letters, &letters);
    bounds->unionWith(letters, bounds);
}

// Advanced anti-aliasing moves glyphs to the pixels, and blurs them.
bool mayHaveSoftGlyphs(const Character& character) {
    const auto* text = character.as<StaticTextCharacter>();
    return text && (text->renderingSettings || text->movie->antialiasMode == 1);
}

}  // namespace

int32_t reachOfDrawnLines(const DisplayObject& object, const Matrix& toDevice) {
    const LineTips* const tips = tipsOf(object);
    if (!tips) return 0;
    const uint8_t lines = contentOf(object).lines(object);
    const int scale = pixelOfDrawing(object);
    // The three parts are added rather than compared, which gives a generous limit for whoever
    // needs room around the outlines.
    return halfOnDevice((tips->widestLine() + 1) / 2, toDevice, lines, scale) +
           leastReachOf(*tips, toDevice, lines, scale) + tipReach(*tips, toDevice, lines, scale);
}

// --- The object's own content

void DisplayObject::getCharacterBounds(bool withStrokes, Rect* out) const {
    const CharacterKindOps& content = contentOf(*this);
    if (content.bounds) return content.bounds(*this, withStrokes, out);
    out->setEmpty();
    // Movies before version 8 get the bounds with strokes, also when asked for those without.
    if (!character) return;
    *out = withStrokes || movieVersion() < 8 ? character->shapeBounds : character->edgeBounds;
}

void DisplayObject::getShownBounds(bool withStrokes, Rect* out) const {
    getCharacterBounds(withStrokes, out);
    const auto* morph = character ? character->as<MorphShapeCharacter>() : nullptr;
    if (!morph) return;
    // Must choose by the same rule as getCharacterBounds(), which gave the start: else a start
    // with strokes would be blended with an end without them.
    const Rect& end = withStrokes || movieVersion() < 8 ? morph->endShapeBounds : morph->endEdgeBounds;
    Rect::interpolate(*out, end, ext->ratio, out);
}

void DisplayObject::contentBounds(bool withStrokes, Rect* out) const {
    // A text line answers with its own bounds, whatever is asked about strokes. Unlike
    // getShownBounds(), nothing here follows the ratio of a morph.
    if (character && character->kind == kTextLineKind) return ownBounds(out);
    getCharacterBounds(withStrokes, out);
}

void DisplayObject::boundsThroughMatrix(const Matrix& toDevice, Rect* out) {
    // Comes first, because it overwrites `out`, while the letters only extend it.
    boxThroughMatrix(toDevice, out);
    if (!character || character->kind != kEditTextKind) return;
    Rect shape;
    getShownBounds(true, &shape);
    addLetters(*this, toDevice, shape, out);
}

void DisplayObject::boxThroughMatrix(const Matrix& toDevice, Rect* out) {
    out->setEmpty();
    if (!character) return;
    Rect edges, shape;
    getShownBounds(true, &shape);
    getShownBounds(false, &edges);
    const Raster* raster = targetRaster();
    // Two units that can differ: `scale` is a pixel of the surface drawn into, `windowPixel` is
    // what line widths are measured by.
    const int scale = raster ? raster->scale() : 1, windowPixel = pixelOfDrawing(*this);
    const CharacterKindOps& content = contentOf(*this);
    const bool version8 = movieVersion() >= 8;
    const bool outlines = character->kind == kShapeKind || character->kind == kMorphShapeKind;
    // A grid acts on the object that has it and on shapes directly inside, not on those deeper
    // down.
    const bool inGrid =
        !ext->scale9Grid.isEmpty() || (outlines && parent && !parent->ext->scale9Grid.isEmpty());
    // A kind that cannot tell its lines counts as having both sorts, for which halfOnDevice()
    // gives the larger result.
    const uint8_t lines = inGrid          ? uint8_t{kFixedLines}
                          : content.lines ? content.lines(*this)
                                          : uint8_t{kScalingLines | kFixedLines};
    const LineTips* const tips = tipsOf(*this);
    const int32_t leastReach = tips ? leastReachOf(*tips, toDevice, lines, windowPixel) : 0;
    // Here the outlines are mapped alone and the strokes added on the device, as their width need
    // not follow the matrix. Otherwise the bounds with strokes are mapped as a whole.
    if (inGrid || (version8 && (outlines || edges != shape || leastReach))) {
        if (!stretchInScale9Grid(*this, toDevice, edges, out)) toDevice.transformRect(edges, out);
        out->outset(std::max(strokeReach(edges, shape, toDevice, lines, windowPixel), leastReach));
        // Half a pixel more, rounded up, but only to the right and below. An empty box is left
        // alone, or it might seem to hold something.
        if (movieVersion() >= 9 && !out->isEmpty()) {
            out->xmax += (scale + 1) / 2;
            out->ymax += (scale + 1) / 2;
        }
    } else {
        toDevice.transformRect(shape, out);
        out->outset(leastReach);
    }
    // With equal bounds strokeReach() finds no strokes to add, so what an uneven matrix leaves out
    // is made up for here.
    if (tips && edges == shape) out->outset(reachWhenStretched(tips->widestLine(), toDevice));
    if (tips) out->outset(tipReach(*tips, toDevice, lines, windowPixel));
    if (character->kind == kEditTextKind) addFieldBorder(*this, scale, out);
    if (mayHaveSoftGlyphs(*character)) out->outset(2 * scale);
    if (character->kind == kStaticTextKind) addSelectedGlyphBounds(*this, toDevice, out);
}

// --- With all that is in it

const BitmapCache::State* scrollFrameOf(const DisplayObject& object, ScrollFrames frames) {
    // An object with a clip depth, that is a mask, has no frame even if its cache holds a scroll
    // rectangle.
    const BitmapCache* const cache = object.ext->clipDepth ? nullptr : object.ext->bitmapCache;
    if (!cache) return nullptr;
    const BitmapCache::State& state = frames == ScrollFrames::kNow ? cache->state : cache->drawnState;
    return state.uses & BitmapCache::kScrollRect ? &state : nullptr;
}

// Pictures in a text show only inside of its field, also where they have scrolled away.
static DisplayObject* firstMeasuredChild(const DisplayObject& object) {
    return object.ext->textField ? nullptr : object.firstChild.get();
}

// `outer` maps from the parent; with `ownSpace` the result is in the object's own space instead.
void DisplayObject::computeBounds(const Matrix& outer, Rect* out, bool ownSpace, bool excludeStrokes,
                                  ScrollFrames frames) {
    Matrix toOut;
    toOut.setIdentity(player().version8RulesApply());
    if (!ownSpace) toOut = concat(matrix, outer);
    // The frame replaces the content and all children. Its position does not matter: a width of
    // 2000 and a height of 1000 give 0 to 2000 and 0 to 1000 wherever it has scrolled to.
    if (const BitmapCache::State* const frame = scrollFrameOf(*this, frames))
        return toOut.transformRect({0, frame->scrollWidth, 0, frame->scrollHeight}, out);
    Rect own;
    contentBounds(!excludeStrokes, &own);
    toOut.transformRect(own, out);
    // The recursion ends here when the stack runs low; the result then holds the object's own
    // content without its children.
    if (player().stackExhausted()) return;
    for (DisplayObject* child = firstMeasuredChild(*this); child; child = child->nextSibling) {
        Rect bounds;
        if (child->has3DTransform()) {
            // These bounds are already in this object's space, with the child's own matrix
            // applied, so only `toOut` remains.
            child->ext->bitmapCache->place->boundsAround(*child, excludeStrokes, frames, &bounds);
            toOut.transformRect(bounds, &bounds);
        } else {
            child->computeBounds(toOut, &bounds, false, excludeStrokes, frames);
        }
        out->unionWith(bounds, out);
    }
}

void DisplayObject::boundsInParent(Rect* out, bool onStage, bool excludeStrokes) {
    out->setEmpty();
    Matrix toOut;
    toOut.setIdentity(player().version8RulesApply());
    const DisplayObject* root = player().displayList.stageRoot;
    DisplayObject* plane = nullptr;  // an ancestor in space
    // Without `onStage` the loop does not run and the result stays in the parent's space.
    // Otherwise matrices are gathered upwards: a clip moved by 200 inside one moved by 100 adds
    // 300.
    for (DisplayObject* above = parent; onStage && above; above = above->parent) {
        if (above == root) {
            toOut = concat(toOut, player().displayList.stageMatrix);
            break;
        }
        // A flat matrix cannot express what lies beyond this ancestor. Its own matrix is left out,
        // and projectToStage() takes over from its plane at the end.
        if (above->has3DTransform()) {
            plane = above;
            break;
        }
        toOut = concat(toOut, above->matrix);
    }
    if (has3DTransform()) {
        ext->bitmapCache->place->boundsAround(*this, excludeStrokes, ScrollFrames::kAsDrawn, out);
        toOut.transformRect(*out, out);
    } else {
        computeBounds(toOut, out, false, excludeStrokes);
    }
    if (plane) plane->ext->bitmapCache->place->projectToStage(*plane, out);
}

void DisplayObject::pixelBounds(Rect* out) {
    Rect content;
    // Scripts of the second machine also ask this of shapes, bitmaps and texts.
    if (ext->graphics || ork2Object()) getCharacterBounds(true, &content);
    Matrix identity;
    identity.setIdentity(player().version8RulesApply());
    for (DisplayObject* child = firstMeasuredChild(*this); child; child = child->nextSibling) {
        Rect bounds;
        child->computeBounds(identity, &bounds, false, false, ScrollFrames::kNow);
        content.unionWith(bounds, &content);
    }
    // An object without content still has a position: a rectangle of size 0 at its origin keeps
    // that through the mapping.
    if (content.isEmpty()) content = {0, 0, 0, 0};

    Rect device;
    matrixToWindow().transformRect(content, &device);
    const int scale = subpixelsPerWindowPixel(*this);
    // The division cuts towards 0, while the size is rounded up by itself: at a scale of 4, a left
    // edge of 6 gives 1 and a width of 9 gives 3, so the right edge is 4. The sum is formed in 64
    // bits and saturated.
    const int32_t x = device.xmin / scale, y = device.ymin / scale;
    Rect::fromPoints(x, y, saturateToInt32(x + (int64_t{device.width()} + scale - 1) / scale),
                     saturateToInt32(y + (int64_t{device.height()} + scale - 1) / scale), out);
}

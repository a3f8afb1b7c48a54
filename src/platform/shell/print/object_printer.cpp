/*
 * Walks the display tree in drawing order and writes each object as PostScript paths, clips and
 * pictures. print enters an object's context, sets up its mask and frame, then writes its own
 * content and after that its children. Whatever cannot be said with paths is handed to
 * BlendedParts by area, and an object written over such an area first has the waiting pictures
 * printed. Objects are drawn into their own edge and fill lists, which printOutlines reads, so
 * those lists must be fresh when it runs. Each save of the graphics state needs its restore, also
 * across printFrame and print.
 */
#include "platform/shell/print/object_printer.h"

#include <algorithm>
#include <array>
#include <optional>

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/mask_way.h"
#include "display/drawing/render_pass.h"
#include "display/drawing/scale9_grid.h"
#include "foundation/numbers.h"
#include "platform/shell/print/blended_parts.h"
#include "platform/shell/print/outline_paths.h"
#include "platform/shell/print/postscript.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "raster/fills/bitmap_fill.h"
#include "raster/fills/gradient_fill.h"

namespace {

// Of opaque fills: there are no others.
uint32_t rgbOf(const ColorQuad& color) {
    return uint32_t{color.red} << 16 | uint32_t{color.green} << 8 | color.blue;
}

// A fill as it must be for a picture of its own that begins at `corner`.
void placeInPicture(FillColorRecord& fill, Point corner) {
    // The inverse matrix leads from dots to the fill's samples. Dot (0, 0) of the picture is
    // `corner` on the page, so the corner's own image is added to the translation. With a = d =
    // 256, b = c = 0, 8 fraction bits and the corner (100, 50), tx grows by 100 and ty by 50.
    auto place = [&](SampleMatrix& m, int fractionBits) {
        m.tx += (m.a * corner.x + m.c * corner.y) >> fractionBits;
        m.ty += (m.b * corner.x + m.d * corner.y) >> fractionBits;
    };
    if (fill.kind == kGradientFill) {
        place(fill.data<GradientFillData>().inverse, 8);  // both sides are counted in 1/256
    } else {
        place(fill.data<MappedFillData>().inverse, 0);
    }
}

// A picture's hole is a pixel with less than half alpha: 0x7F counts, 0x80 does not.
bool hasHoles(const RasterTarget& pixels) {
    for (int32_t y = 0; y < pixels.height(); ++y) {
        const auto* const row =
            reinterpret_cast<const uint32_t*>(pixels.pixels() + int64_t{y} * pixels.rowBytes());
        if (std::any_of(row, row + pixels.width(), [](uint32_t argb) { return argb < 0x80000000; }))
            return true;
    }
    return false;
}

// --- What shows that which lies below

bool hasUse(const DisplayObject& object, uint32_t uses) {
    return object.isRenderedThroughCache() && (object.ext->bitmapCache->drawnState.uses & uses);
}

// True if the object as a whole has to go into a picture. `colors` must already include those of
// its parents: a multiplier of 256 with offset 0 leaves alpha as it is, while 128 would make
// everything in it half clear.
bool isBlended(const DisplayObject& object, const ColorTransform& colors) {
    const DisplayObject* const mask = object.ext->maskLink;
    const bool isMaskedInSpace = mask && MaskWay::isNeeded(*mask, object);
    return object.has3DTransform() || isMaskedInSpace || object.ext->blendMode > kBlendLayer ||
           hasUse(object, BitmapCache::kFilters) || isMaskedSoftly(object) || hasUnmaskedBackground(object) ||
           colors.alphaMultiplier != 256 || colors.alphaOffset;
}

bool isHalfClear(uint32_t argb) {
    // Alpha 1 to 254. Fully clear pixels do not count, as a hole can be left out of a picture
    // without any blending.
    return argb >= 0x01000000 && argb < 0xFF000000;
}

bool isHalfClear(BitmapSurface& bitmap) {
    if (!bitmap.hasAlpha) return false;
    // With alpha in another format the pixels are not searched; the bitmap is taken to be half
    // clear, which costs a picture at worst.
    if (bitmap.format != kSurface32) return true;
    bitmap.lock();
    bool found = false;
    // If locking gives no pixels, the loop does not run and the bitmap counts as not half clear.
    for (int32_t y = 0; y < bitmap.height && bitmap.lockedPixels && !found; ++y) {
        const auto* const row =
            reinterpret_cast<const uint32_t*>(bitmap.lockedPixels + ptrdiff_t{y} * bitmap.rowBytes);
        found = std::any_of(row, row + bitmap.width, [](uint32_t argb) { return isHalfClear(argb); });
    }
    bitmap.unlock();
    return found;
}

bool isHalfClear(const FillColorRecord& fill) {
    if (fill.kind == kSolidFill) return fill.color.alpha > 0 && fill.color.alpha < 255;
    if (fill.kind == kGradientFill) {
        const GradientRecord& stops = fill.data<GradientFillData>().record;
        // Here a stop with alpha 0 counts too, unlike in a bitmap, because the colours between it
        // and its neighbour are half clear.
        return std::any_of(stops.colors.begin(), stops.colors.begin() + stops.count,
                           [](uint32_t argb) { return argb < 0xFF000000; });
    }
    if (fill.kind == kBitmapFill) {
        const auto& data = fill.data<BitmapFillData>();
        return data.surface && !data.ownedSurface && isHalfClear(*data.surface);  // letters own theirs
    }
    return fill.kind == kShaderFill;
}

bool showsWhatIsBelow(const DisplayObject& object) {
    const FillColorRecord* fill = object.fillRecords;
    while (fill && !isHalfClear(*fill)) fill = fill->nextFill;
    // One such fill is enough to send the whole content of the object into a picture.
    return fill;
}

void writeQuad(PostScript& out, PostScript::Use use, const Rect& rect, const Matrix& toDots) {
    out.newPath(use);
    for (int corner = 0; corner < 4; ++corner) {
        Point point = rect.getCorner(corner);
        toDots.transformPoint(point, &point);
        corner ? out.lineTo(point) : out.moveTo(point);
    }
    out.closePath();
}

}  // namespace

// --- The tree

void ObjectPrinter::print(DisplayObject& object, const DrawContext& parentContext,
                          const Scale9Grid* inheritedGrid) {
    // Besides what is hidden, masks are passed over, as they only clip others. The stack test ends
    // the recursion in very deep trees.
    if (!object.hasFlag(DisplayObject::kVisible) || object.hasFlag(DisplayObject::kIsMask) ||
        object.player().displayList.isBesidePrinted(object) || object.player().playback.badContent ||
        object.player().stackExhausted())
        return;
    DrawContext context = parentContext;
    context.enter(object);
    // With multiplier and offset both 0 nothing in the object can show, so its children are
    // skipped as well.
    if (!context.colorTransform.alphaMultiplier && !context.colorTransform.alphaOffset) return;
    // The area covers the children too, and they are not visited: the picture will show them along
    // with the object.
    if (isBlended(object, context.colorTransform)) return blended_.add(reachOf(object));
    const bool isMasked = object.ext->maskLink;
    // This clip is the outermost, so it holds for the frame, the content and the children alike.
    if (isMasked) {
        out_.save();
        DrawContext toMask;
        object.maskTransform(*object.ext->maskLink, &toMask);
        outlineOf(*object.ext->maskLink, toMask).clip(page_, out_);
    }
    const bool hasFrame = object.isRenderedThroughCache();
    // Leaves one saved state open, which is restored below, and moves `context` to the scrolled
    // content.
    if (hasFrame) printFrame(object, &context);

    Scale9Grid ownGrid;
    const Point offset = hasFrame ? object.ext->bitmapCache->contentOffset() : Point();
    // Takes the parent's matrix, not the object's own; the grid it answers is used for the content
    // and passed on to the children.
    const Scale9Grid* const grid =
        prepareScale9Grid(object, parentContext.matrix, offset, &ownGrid, inheritedGrid);
    if (object.drawnBounds.intersects(page_)) printContent(object, context, grid);
    printChildren(object, context, grid);
    if (hasFrame) out_.restore();
    // States are restored in reverse order: first the frame's, then the mask's.
    if (isMasked) out_.restore();
}

void ObjectPrinter::printChildren(DisplayObject& object, const DrawContext& context, const Scale9Grid* grid) {
    for (DisplayObject* child = object.firstChild; child;) {
        if (child->ext->clipDepth && !child->hasFlag(DisplayObject::kIsMask)) {
            // A mask takes the siblings it covers with it, so the walk goes on with the one
            // printMasked answers.
            child = printMasked(*child, context);
        } else {
            print(*child, context, grid);
            child = child->nextSibling;
        }
    }
}

Rect ObjectPrinter::reachOf(DisplayObject& object) {
    if (!object.hasFlag(DisplayObject::kVisible) || object.hasFlag(DisplayObject::kIsMask)) return {};
    const bool inSpace = object.has3DTransform();
    // In space the drawn bounds are not used; the cache knows the area where the object ends up.
    Rect reach = inSpace ? object.ext->bitmapCache->shownArea : object.drawnBounds;
    if (hasUse(object, BitmapCache::kOpaqueBackground))
        reach.unionWith(object.ext->bitmapCache->shownArea, &reach);
    for (DisplayObject* child = object.firstChild; child; child = child->nextSibling)
        if (!inSpace || child->has3DTransform()) reach.unionWith(reachOf(*child), &reach);
    if (reach.isEmpty() || !hasUse(object, BitmapCache::kFilters)) return reach;
    // The size of one screen pixel in dots, cut to a whole number and raised by one, so it is
    // never 0: 12.4 gives 13. Filters spread in screen pixels and have to be scaled for the page.
    const auto pixel = int32_t(object.player().displayList.printScale * kTwipsPerPixel) + 1;
    return object.ext->bitmapCache->withFilters(reach, pixel);
}

// What the mask covers; answers the next sibling. An empty mask covers nothing, nor does one in space.
DisplayObject* ObjectPrinter::printMasked(DisplayObject& mask, const DrawContext& context) {
    DisplayObject* next = mask.nextSibling;
    // The siblings are then printed by the caller's loop without this clip.
    if (mask.has3DTransform()) return next;
    // Must come before the next test: outlineOf draws the mask, and the fill records are looked at
    // after that.
    const MaskOutline outline = outlineOf(mask, context);
    if (!mask.firstChild && !mask.fillRecords) return next;
    out_.save();
    outline.clip(page_, out_);
    // A mask at depth 3 with clip depth 7 covers the siblings up to depth 7; one at depth 8 is
    // answered to the caller. A mask among them clips further within this clip, since PostScript
    // clips only narrow until they are restored.
    while (next && next->depth <= mask.ext->clipDepth) {
        if (next->ext->clipDepth) {
            next = printMasked(*next, context);
        } else {
            print(*next, context);
            next = next->nextSibling;
        }
    }
    out_.restore();
    return next;
}

MaskOutline ObjectPrinter::outlineOf(DisplayObject& mask, const DrawContext& parentContext) {
    MaskOutline outline(mask.firstChild);
    // A lambda cannot name itself, so it gets itself as `self` to go down the tree. All children
    // add to the same outline, each in its own context, and what is in space is left out together
    // with its children.
    auto collect = [&outline](auto& self, DisplayObject& object, const DrawContext& around) -> void {
        if (object.has3DTransform() || object.player().stackExhausted()) return;
        DrawContext context = around;
        context.enter(object);
        object.freeRenderCache();
        object.draw(context, nullptr, true, true);
        // Copies the curves, so the outline stays valid when the object is drawn again.
        outline.add(object.renderEdges);
        for (DisplayObject* child = object.firstChild; child; child = child->nextSibling)
            self(self, *child, context);
    };
    collect(collect, mask, parentContext);
    return outline;
}

// The part of it that shows, when it scrolls, and its background.
void ObjectPrinter::printFrame(DisplayObject& object, DrawContext* context) {
    const BitmapCache& cache = *object.ext->bitmapCache;
    // Waiting pictures have to reach the page before the background, or they would later be laid
    // over it.
    if (cache.drawnState.uses & BitmapCache::kOpaqueBackground) blended_.printBelow(object, reachOf(object));
    // Stays open on return: print restores it after the children.
    out_.save();
    Rect frame;  // it stays in its place while the content scrolls
    object.computeBounds(Matrix(), &frame, true, false);
    out_.nonZeroWinding = true;
    // The clip comes before the fill, and both use the matrix as it was before scrolling.
    if (cache.drawnState.uses & BitmapCache::kScrollRect) {
        writeQuad(out_, PostScript::Use::kClip, frame, context->matrix);
        out_.clip();
    }
    if (cache.drawnState.uses & BitmapCache::kOpaqueBackground) {
        writeQuad(out_, PostScript::Use::kFill, frame, context->matrix);
        out_.fill(cache.drawnState.background & 0xFFFFFF);
    }
    // Only now does the matrix follow the scrolling. Done earlier, it would carry the frame away
    // with the content.
    cache.moveContent(&context->matrix);
}

// --- What an object shows itself

void ObjectPrinter::printContent(DisplayObject& object, const DrawContext& context, const Scale9Grid* grid) {
    if (!object.character) return;
    // Drawn first to learn its fills and bounds, on which the choice between picture and paths
    // depends.
    object.draw(context, grid, false, false);
    if (showsWhatIsBelow(object)) return blended_.add(object.drawnBounds);
    // Printing a picture draws the display list and loses this object's edges, so they are made
    // again before they are read.
    if (blended_.printBelow(object, object.drawnBounds)) object.draw(context, grid, false, false);
    printOutlines(object.renderEdges, page_, out_,
                  [&](const FillColorRecord& fill, const Rect& area, int lineWidth) {
                      paint(object.player(), fill, area, lineWidth);
                  });
}

void ObjectPrinter::paint(Player& player, const FillColorRecord& fill, const Rect& area, int lineWidth) {
    // Solid fills without alpha leave no trace, except with the opaque blend mode, which writes
    // its colour regardless.
    const bool isClear = fill.kind == kSolidFill && !fill.color.alpha && fill.blendMode != kBlendOpaque;
    if (isClear || fill.kind == kNoFill || fill.kind == kLcdGlyphFill || fill.kind == kGlyphFill) return;
    const bool isPicture = fill.kind == kBitmapFill || fill.kind == kGradientFill;
    if (!isPicture) {
        const uint32_t color = rgbOf(fill.color);
        return lineWidth ? out_.stroke(lineWidth, color) : out_.fill(color);
    }
    Rect painted = area;
    // A stroke reaches beyond its curves, so the area grows by the line width before it is cut to
    // the page.
    painted.outset(lineWidth);
    painted.intersect(page_, &painted);
    // printPicture divides by the width, so an empty area must not get there.
    if (painted.width() <= 0 || painted.height() <= 0) return;
    out_.save();
    // The picture is a rectangle; the current path gives it the shape of the fill or of the line.
    lineWidth ? out_.clipToStroke(lineWidth) : out_.clip();
    printPicture(player, fill, painted);
    out_.restore();
}

// As the window shows it, a pixel for each dot. It may be large, so only some rows are there at a time; but
// it is one picture, as viewers smooth the edges of each.
void ObjectPrinter::printPicture(Player& player, const FillColorRecord& fill, const Rect& area) {
    constexpr int32_t kPixelsAtOnce = 1 << 22;
    // About four million pixels are held at once. An area 2000 dots wide gets 4194304 / 2000 =
    // 2097 rows at a time; a very wide one still gets one row.
    const int32_t most = std::max(kPixelsAtOnce / area.width(), 1);
    std::optional<SoftwareSurface> pixels;
    int32_t painted = -1;
    // Keeps the last strip, so one asked for twice in a row is painted once. The pointer holds
    // only until another strip is asked for, as that replaces the surface. Null means there was no
    // memory.
    auto pixelsFrom = [&](int32_t row) -> const RasterTarget* {
        if (row == painted) return &*pixels;
        pixels.emplace(area.width(), std::min(most, area.height() - row), kPixels32Alpha);
        painted = pixels->allocate() ? row : -1;
        if (painted < 0) return nullptr;
        paintPicture(player, fill, {area.xmin, area.ymin + row}, *pixels);
        return &*pixels;
    };
    // Whether there are holes must be known before image() is called, so the strips are painted
    // for this search too. It ends at the first hole; a strip that could not be allocated counts
    // as having none.
    bool isPierced = false;
    for (int32_t row = 0; row < area.height() && !isPierced; row += most) {
        const RasterTarget* const rows = pixelsFrom(row);
        isPierced = rows && hasHoles(*rows);
    }
    out_.save();
    out_.image(area, {area.width(), area.height(), isPierced, pixelsFrom});
    out_.restore();
}

void ObjectPrinter::paintPicture(Player& player, const FillColorRecord& fill, Point corner,
                                 SoftwareSurface& pixels) {
    // The fill is to become pixels here although the page is written as paths. The old value
    // returns only after the pass and the raster are gone, which is what the inner block is for.
    const bool wasVector = std::exchange(player.displayList.vectorOutput, false);
    {
        Raster raster;
        raster.client = &player;
        raster.qualityFlags = fill.owner->qualityFlags;
        raster.setTarget(&pixels, nullptr, 1);
        raster.reset();
        raster.destinationPainted = true;
        RenderPass pass(raster);
        // A copy, because its matrix is shifted to the strip's corner, and the next strip starts
        // again from the unshifted fill.
        FillColorRecord* const copy = pass.newFill(fill.kind);
        copy->copyPaint(fill);
        placeInPicture(*copy, corner);
        pass.addQuad(RenderPass::cornersOf({0, pixels.width(), 0, pixels.height()}), copy, nullptr, nullptr);
        raster.flush();
    }
    player.displayList.vectorOutput = wasVector;
}

/*
 * Finds what lies at a point of the stage by going through the tree of display objects as a
 * picture of it would be drawn. A search first builds a `Place` for what surrounds its root:
 * matrix, point, grid and, while nothing has changed, the corner of the surface that holds the
 * last outlines. From there `search` enters each object, tests its own shape against its outlines
 * or its box, and goes on to the children, where later siblings count as nearer. Masks are tested
 * with the same outlines but joined into one area. With an `asker` set, movies that it may not
 * access are tested as whole boxes and not entered.
 */
#include "display/hit_test.h"

#include <cmath>

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/graphics_drawing.h"
#include "display/drawing/mask_way.h"
#include "display/drawing/scale9_grid.h"
#include "display/mouse_rules.h"
#include "display/window_pixels.h"
#include "foundation/geometry/quad_curve.h"
#include "foundation/numbers.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "raster/fills/fill_color_record.h"
#include "raster/scan/raster_edge.h"
#include "security/quiet_check.h"

namespace {

// The outlines of an object for one test. Those of its last picture serve while they are up to date.
class Outlines {
  public:
    // For masks. The outlines are made anew in the coordinates of `context`, so corner_ keeps its
    // default and points are compared as they come.
    Outlines(DisplayObject& object, const DrawContext& context, const Scale9Grid* grid, bool asMask)
        : object_(object) {
        object.freeRenderCache();
        object.draw(context, grid, true, asMask);
    }
    // For a test at `point`. `drawnAt`: the corner of the surface that they were drawn into; none: they are
    // not up to date.
    Outlines(DisplayObject& object, const DrawContext& context, const Scale9Grid* grid, Point point,
             const std::optional<Point>& drawnAt)
        : object_(object) {
        // Fill records count as kept while they belong to the raster that the object is drawn into
        // now; those of another raster may lie in other coordinates.
        const FillColorRecord* const fills = object.fillRecords;
        const bool isKept = fills && fills->owner == object.targetRaster();
        if (drawnAt && isKept && !object.hasFlag(DisplayObject::kTransientCache)) {
            corner_ = *drawnAt;
            // Partial records hold the outlines of one area of the surface. A point outside it
            // would find nothing there, so the rest is added before the test.
            if (fills->partial && !fills->partial->area.containsPoint(onSurface(point)))
                OutlineDrawing::complete(object);
            return;
        }
        // Nothing usable is kept: the old drawing is put aside before a new one is made in the
        // coordinates of `context`, and corner_ stays as it is, since the point is in those
        // coordinates too.
        GraphicsDrawing::putAside(object);
        object.draw(context, grid, true, false);
    }
    // Transient outlines serve for one test, so whoever asks for `fillRecords` has to do it while
    // this object lives.
    ~Outlines() {
        if (object_.hasFlag(DisplayObject::kTransientCache)) GraphicsDrawing::putAside(object_);
    }
    Outlines(const Outlines&) = delete;
    Outlines& operator=(const Outlines&) = delete;

    // Counts for each fill how often its edges are crossed on the way to the point. With toggling
    // edges two crossings give 0, 1, 0 and the fill is not hit; two winding edges of direction 1
    // add up to 2, and it is.
    bool cover(Point point) const {
        forCrossed(point, [](const RasterEdge& edge) {
            if (edge.rule == kWinding) {
                edge.fill0->crossings += edge.direction;
                return;
            }
            edge.fill0->crossings ^= 1;
            if (edge.rule == kToggleBoth && edge.fill1) edge.fill1->crossings ^= 1;
        });
        // The counts live in the object's own fill records, which outlast the test. The loop
        // therefore goes on after the first hit: a count left standing would spoil the next test.
        bool covered = false;
        for (FillColorRecord* fill = object_.fillRecords; fill; fill = fill->nextFill) {
            covered |= fill->crossings != 0;
            fill->crossings = 0;
        }
        return covered;
    }

    // Of a mask: all its areas are one.
    bool enclose(Point point) const {
        // An edge with a second fill lies between two areas of the mask, and crossing it does not
        // lead out of the whole, so it is skipped. Winding and toggling edges are counted apart,
        // and either count is enough.
        int64_t winding = 0;
        bool inside = false;
        forCrossed(point, [&](const RasterEdge& edge) {
            if (edge.fill1) return;
            if (edge.rule == kWinding) {
                winding += edge.direction;
            } else {
                inside = !inside;
            }
        });
        return inside || winding != 0;
    }
    // Of one of several drawings in a mask.
    int64_t windingAround(Point point) const {
        // The sums of several drawings are added up by the caller. One whose outlines run backward
        // has its sign turned, so that where it overlaps another, 1 and -1 become 1 and 1 and do
        // not cancel out.
        int64_t winding = 0;
        forCrossed(point, [&](const RasterEdge& edge) { winding += edge.fill1 ? 0 : edge.direction; });
        return runBackward(object_.renderEdges) ? -winding : winding;
    }

  private:
    Point onSurface(Point p) const { return {p.x - corner_.x, p.y - corner_.y}; }

    // Calls `use` for the edges that are crossed an odd number of times; a curve crossed twice
    // leaves the point on the side where it was.
    template <class Use>
    void forCrossed(Point p, Use use) const {
        p = onSurface(p);
        for (const RasterEdge* edge = object_.renderEdges; edge; edge = edge->next) {
            // The lower end belongs to the edge and the upper one does not. Where edges from 0 to
            // 10 and from 10 to 20 meet, a point at y = 10 counts for the second alone; counted
            // twice, the crossing would cancel itself.
            if (p.y < edge->y0 || p.y >= edge->y1) continue;
            const QuadCurve curve{edge->x0, edge->y0, edge->cx, edge->cy, edge->x1, edge->y1, edge->straight};
            if (curve.crossingCount(p) & 1) use(*edge);
        }
    }

    DisplayObject& object_;
    Point corner_;
};

// Thin lines, and the edges of shapes, are hit on every screen where they are on one that is not scaled.
DrawContext inWindowPixels(DrawContext context, int32_t density) {
    // The context is a copy, so the caller's stays in surface pixels. The fixed scale is 16.16: a
    // density of 2 gives 0x8000, one half. A point tested against the result must go through the
    // other `inWindowPixels` with the same density.
    Matrix scale;
    if (context.matrix.isFloat) {
        scale.setScaleFloat(1.0f / float(density), 1.0f / float(density));
    } else {
        scale.setScale(0x10000 / density, 0x10000 / density);
    }
    if (density > 1) context.matrix.concat(scale, &context.matrix);
    context.inWindowPixels = true;
    return context;
}

Point inWindowPixels(Point point, int32_t density) {
    return {roundToInt(double(point.x) / density), roundToInt(double(point.y) / density)};
}

// Whether the scroll rectangle of an object that lies so leaves the point open.
bool isInFrame(const BitmapCache::State& state, const Matrix& matrix, Point point) {
    // The corners are transformed and the point is compared with each of the four sides in turn.
    // It is in the frame unless it is left of one side and right of another, which holds for
    // turned and for mirrored frames alike. On a side the product is 0 and counts for neither, so
    // the border belongs to the frame.
    const Rect frame{0, state.scrollWidth, 0, state.scrollHeight};
    int left = 0, right = 0;
    for (int i = 0; i < 4; ++i) {
        Point a = frame.getCorner(i), b = frame.getCorner((i + 1) & 3);
        matrix.transformPoint(a, &a);
        matrix.transformPoint(b, &b);
        // Worked out in doubles, since products of two distances can exceed 32 bits.
        const double side =
            (double(b.x) - a.x) * (double(point.y) - a.y) - (double(b.y) - a.y) * (double(point.x) - a.x);
        left += side < 0;
        right += side > 0;
    }
    return !left || !right;
}

// A mask by depth covers the siblings after it up to `clipDepth`. One that is linked to an object
// as its mask has kIsMask and does not count here.
bool masksSiblings(const DisplayObject& object) {
    return object.ext->clipDepth && !object.hasFlag(DisplayObject::kIsMask);
}

// `bounds` are the object's own, `toSurface` leads from there to where the point is.
bool isInBounds(const Rect& bounds, const Matrix& toSurface, Point point) {
    // The point is led back into the object's space, so a turned object is tested by its own box
    // and not by the larger upright one around it. A matrix without an inverse flattens the
    // object, and nothing is hit.
    Matrix toObject;
    if (bounds.isEmpty() || !toSurface.invert(&toObject)) return false;
    toObject.transformPoint(point, &point);
    return bounds.containsPoint(point);
}

Rect boundsOfAll(DisplayObject& object) {
    Rect bounds;
    object.computeBounds(Matrix(), &bounds, true, false);
    return bounds;
}

constexpr uint32_t kChanges = DisplayObject::kChanged | DisplayObject::kMoved;

// Whether the object is on the stage, and nothing around it has changed since the last picture. What is in
// space is not searched by way of all that is around it.
bool standsAsDrawn(const DisplayObject& object, const DisplayObject* stageRoot) {
    // The loop stops at the root without looking at its flags, hence the second test of them. For
    // an object off the stage it ends at null, which is not the root.
    const DisplayObject* above = &object;
    while (above && above != stageRoot && !(above->flags & kChanges)) above = above->parent;
    return above == stageRoot && !(above->flags & kChanges);
}

bool isUpright(const Matrix& matrix) {
    return matrix.getB() == 0 && matrix.getC() == 0;
}

// Whether a search would find nothing in the object, as it and all that is in it were last drawn beside
// `reach`, and nothing has changed since. Long tables are made of rows of texts, nearly all of them
// elsewhere, and to enter each takes ten times as long. False: perhaps not. `levels`: how far to look into
// clips; the search does that again where one of them is not elsewhere.
bool isElsewhere(const DisplayObject& object, const Rect& reach, int levels) {
    constexpr uint32_t kOtherRules = DisplayObject::kChanged | DisplayObject::kMoved |
                                     DisplayObject::kPixelsChanged | DisplayObject::kIsMask;
    // After a change, `drawnBounds` no longer tells where the object is, and a mask is searched by
    // rules of its own.
    if ((object.flags & kOtherRules) || object.drawnBounds.intersects(reach) || !object.character)
        return false;
    const DisplayObjectExtension& ext = *object.ext;
    if (ext.bitmapCache || ext.clipDepth || !ext.scale9Grid.isEmpty()) return false;
    const CharacterKind kind = object.character->kind;
    if (kind == kShapeKind || kind == kStaticTextKind || kind == kPlacedBitmapKind) return !object.firstChild;
    // The box of a text is rounded in its own space: turned or enlarged, it is hit far beside what is drawn.
    const Matrix& matrix = object.matrix;
    if (!isUpright(matrix) || std::abs(matrix.getA()) > 1 || std::abs(matrix.getD()) > 1) return false;
    if (kind == kEditTextKind) return !object.firstChild;
    if (kind != kSpriteKind || !levels) return false;
    // A clip is elsewhere if all its children are. With `levels` at 2, a clip within a clip is
    // still looked into, while a third one gets 0 and answers false; shapes and texts are judged
    // at 0 too.
    for (const DisplayObject* child = object.firstChild; child; child = child->nextSibling) {
        if (!isElsewhere(*child, reach, levels - 1)) return false;
    }
    // Its hit area may be anywhere. In the first machine a script may have to tell.
    return object.isOrk2Content() ? !MouseRules::of(object).hitArea : !object.hasButtonHandlers();
}

// Moves the content against the scrolling and tells in `by` how far. It needs the object's bitmap
// cache, so callers ask `scrollFrameOf` first.
void scroll(const DisplayObject& object, Matrix* toPlane, Point* by) {
    *by = object.ext->bitmapCache->scrolledBy(*toPlane);
    toPlane->tx -= by->x;
    toPlane->ty -= by->y;
}

}  // namespace

// --- The way through the tree

DisplayObject* HitTest::findShape(DisplayObject& root) {
    Scale9Grid grid;
    Place around;
    return placeAround(root, &grid, &around) ? search(root, around).shape : nullptr;
}

// Both settings stay with this test: from here on, `search` chooses targets besides shapes.
DisplayObject* HitTest::findMouseTarget(DisplayObject& root, bool anyClip) {
    wantsTarget_ = true;
    anyClip_ = anyClip;
    Scale9Grid grid;
    Place around;
    return placeAround(root, &grid, &around) ? search(root, around).target : nullptr;
}

// `before` is the former target. As long as it and the present one lie in the same movie that is
// closed to the host, the question is asked again inside that movie, with the movie's own context
// as host. Where they part, the choice between the old and the new target is made by what the host
// can tell.
DisplayObject* HitTest::findTargetAtRest(DisplayList& list, Point pixels, DisplayObject* before) {
    DisplayObject* const now = list.mouseTargetAt(pixels, false);
    const Point point = toSubpixels(list, pixels);
    DisplayObject* region = list.stageRoot;
    SecurityContext* host = list.player->securityContextOfRoot();
    // Each question gets a test of its own, because a test keeps its settings and the last context
    // found open, and these depend on the asker.
    const auto newTest = [&](bool passesOverClosed = false) {
        HitTest test(list, point);
        test.asker = host;
        test.passesOverClosed = passesOverClosed;
        return test;
    };
    while (now != before && host) {
        DisplayObject* const left = newTest().closedMovieAround(before, *region);
        // `closedMovieAround` leaves out the region itself, so each round goes strictly deeper and
        // the loop comes to an end.
        if (left && left == newTest().closedMovieAround(now, *region)) {  // only that movie hears of it
            region = left;
            host = left->contentMovie()->securityContext;
            continue;
        }
        // Two searches, one as if closed movies were not there and one that takes them as whole
        // boxes. If both find the same, those movies make no difference at this point.
        DisplayObject* const least = newTest(true).findMouseTarget(*region, false);
        DisplayObject* const most = newTest().findMouseTarget(*region, false);
        if (least == most) return now;  // no such movie is there
        // If the former target was in a closed movie, it stays while the point still hits that
        // movie; otherwise it stays if either search finds it.
        const bool stays = left ? newTest().findShape(*left) != nullptr : before == least || before == most;
        return stays || (!least && region != list.stageRoot) ? before : least;
    }
    return now;
}

// False: a scroll rectangle around the object hides the point.
bool HitTest::placeAround(DisplayObject& object, Scale9Grid* grid, Place* out) {
    // Fills in the place around the object, not its own: `search` enters the object itself. For
    // the root of the stage the stage's matrix is all there is.
    out->point = point_;
    out->density = pictureDensity(*list_.player);
    out->context.matrix = list_.stageMatrix;
    out->context.colorTransform = list_.stageColorTransform;
    if (standsAsDrawn(object, list_.stageRoot)) out->drawnAt = Point();
    if (&object == list_.stageRoot) return true;
    return object.parent ? enterFromStage(*object.parent, grid, out) : offStageToo;
}

// Climbs to the outermost object first and enters each one on the way back, since every place
// builds on the one around it. If a scroll rectangle on the way hides the point, the whole search
// fails.
bool HitTest::enterFromStage(DisplayObject& object, Scale9Grid* grid, Place* place) {
    // What is in space is seen from the stage, wherever it belongs.
    const bool isFirst =
        &object == list_.stageRoot || object.has3DTransform() || (offStageToo && !object.parent);
    if (!isFirst &&
        (!object.parent || object.player().stackExhausted() || !enterFromStage(*object.parent, grid, place)))
        return false;
    // `enter` overwrites its result first and still reads the place around it later, so the two
    // must not be the same object.
    const Place around = *place;
    if (!enter(object, around, grid, place)) return false;
    leaveDrawing(object, place);
    return true;
}

bool HitTest::enter(DisplayObject& object, const Place& around, Scale9Grid* grid, Place* inside) {
    *inside = around;
    inside->isFlat = true;
    // A change here makes outlines from the last picture stale for this object and, as the place
    // is handed down, for what is in it.
    if (object.flags & kChanges) inside->drawnAt.reset();
    const bool isInSpace = object.has3DTransform();
    if (isInSpace) {
        enterPlane(object, PlaceInSpace::kDrawing, inside);
    } else {
        inside->context.enter(object);
    }

    Point scrolled;
    Matrix& toPlane = inside->context.matrix;
    // The frame itself does not scroll, so the point is tested against it before the matrix moves
    // with the content.
    if (const BitmapCache::State* const frame = scrollFrameOf(object, ScrollFrames::kNow)) {
        if (!isInFrame(*frame, toPlane, inside->point)) return false;
        scroll(object, &toPlane, &scrolled);
    }
    const BitmapCache* const cache = object.isRenderedThroughCache() ? object.ext->bitmapCache : nullptr;
    // A cached object is drawn into a surface of its own, whose corner is added to that of the
    // surface around it: 100, 40 and an offset of 20, 10 give 120, 50. `Outlines` subtracts the
    // sum from the point.
    if (inside->drawnAt && cache) {
        const Point corner = cache->surfaceOffset;
        inside->drawnAt = {inside->drawnAt->x + corner.x, inside->drawnAt->y + corner.y};
    }
    if (isInSpace) {
        inside->grid = scale9GridInside(object, toPlane, grid) ? grid : nullptr;
    } else {
        inside->grid = prepareScale9Grid(object, around.context.matrix, scrolled, grid, around.grid);
    }
    // What a grid holds decides how it stretches.
    if (inside->grid && object.hasFlag(DisplayObject::kDescendantChanged)) inside->drawnAt.reset();
    return true;
}

// Starts afresh from the point of the whole test: context and point of the place around do not
// apply in the object's own plane, and `lookInto` supplies both.
void HitTest::enterPlane(DisplayObject& object, PlaceInSpace::Part part, Place* inside) {
    inside->context = DrawContext();
    inside->point = point_;
    const BitmapCache& cache = *object.ext->bitmapCache;
    inside->isFlat = cache.place->lookInto(object, part, &inside->context.matrix, &inside->point);
    inside->density = inside->isFlat ? 1 : pictureDensity(*list_.player);
    // In its own surface the corners of the surfaces around it no longer count, so the sum starts
    // again at zero; `enter` then adds the cache's offset. Without such a surface the outlines
    // must be drawn anew.
    if (!inside->isFlat || !cache.hasSurface()) {
        inside->drawnAt.reset();
    } else if (inside->drawnAt) {
        inside->drawnAt = Point();
    }
}

// Leads from the object's drawing to its children, which may be seen through another matrix if it
// is not flat. It comes after the test of the object's own shape, whose place it overwrites. The
// new context has not been scrolled yet, so that is done again.
void HitTest::leaveDrawing(DisplayObject& object, Place* inside) {
    if (inside->isFlat) return;
    enterPlane(object, PlaceInSpace::kChildren, inside);
    if (Point by; scrollFrameOf(object, ScrollFrames::kNow)) scroll(object, &inside->context.matrix, &by);
}

// Must be called from back to front: a nearer shape replaces the one before it. A nearer target
// does so too, unless it yields and the present one does not; of two that yield, the nearer wins.
void HitTest::Found::add(const Found& nearer) {
    covered |= nearer.covered;
    if (nearer.shape) shape = nearer.shape;
    if (nearer.target && (!target || targetYields || !nearer.targetYields)) {
        target = nearer.target;
        targetYields = nearer.targetYields;
    }
}

void HitTest::Found::takeTarget(DisplayObject& object) {
    target = &object;
    targetYields = false;
}

// The object's own shape comes first, then the children on top of it, and last the choice of a
// target, which needs to know what both have found.
HitTest::Found HitTest::search(DisplayObject& object, const Place& around) {
    Found found;
    if (object.player().stackExhausted()) return found;
    if (!ignoreVisibility && !object.hasFlag(DisplayObject::kVisible)) return found;
    Scale9Grid grid;
    Place inside;
    if (!isBehindMask(object) || !enter(object, around, &grid, &inside)) return found;

    auto report = [&] {
        found.shape = &object;
        if (onShape) onShape(object);
    };
    const bool isWhole = isClosed(object);
    // Leaves an empty result, so whatever is behind the movie can be found through it.
    if (isWhole && passesOverClosed) return found;
    found.covered = isWhole ? isInBounds(boundsOfAll(object), inside.context.matrix, inside.point)
                            : covers(object, inside);
    if (found.covered && !inside.inMask) report();
    // Nothing inside a closed movie is searched or named; the movie stands for all of it.
    if (isWhole) return found;
    leaveDrawing(object, &inside);
    searchChildren(object, inside, &found);
    // Shapes in a mask are not reported by themselves. An object with button handlers is, once it
    // or something in it covers the point and no shape was reported from within.
    if (inside.inMask && found.covered && !found.shape && object.hasButtonHandlers()) report();
    if (wantsTarget_) chooseTarget(object, inside, &found);
    return found;
}

// Where something in the object must have been drawn to be at the point now. None: that does not tell.
std::optional<Rect> HitTest::reachOnSurface(const Place& inside) const {
    // `drawnBounds` can be compared with the point only if both are on the same surface and
    // nothing but the drawing decides. With an asker, a closed movie is hit by its whole box,
    // which the drawing does not fill.
    const Matrix& toSurface = inside.context.matrix;
    if (!inside.drawnAt || inside.grid || inside.inMask || asker || !isUpright(toSurface))
        return std::nullopt;
    constexpr int32_t kRounding = 2 * kTwipsPerPixel, kLeast = 2;  // twips, the window's sub-pixels
    // The point becomes an empty rectangle relative to the surface's corner, widened by two pixels
    // of the object's space and, at a density of 2, by 4 sub-pixels more, so that rounding cannot
    // hide a hit.
    const int32_t x = inside.point.x - inside.drawnAt->x, y = inside.point.y - inside.drawnAt->y;
    Rect reach{x, x, y, y};
    reach.outset(toSurface.transformDistance(kRounding) + kLeast * inside.density);
    return reach;
}

// Goes through the children twice: first those that can be seen, with masks by depth deciding
// which of them are open, then those masks themselves. As the later result counts as nearer, what
// is found in a mask comes before what it covers.
void HitTest::searchChildren(DisplayObject& object, const Place& inside, Found* found) {
    constexpr int kLevelsOfRows = 2;  // cells, and what is in them
    auto searchMask = [&](DisplayObject& mask) {
        Place asMask = inside;
        asMask.inMask = true;
        Found hit = search(mask, asMask);
        hit.covered = false;  // it is not seen itself
        found->add(hit);
    };
    const std::optional<Rect> reach = reachOnSurface(inside);
    bool anyMasks = false;
    for (DisplayObject* child = object.firstChild; child;) {
        if (masksSiblings(*child)) {
            anyMasks = true;
            // Matrix and point are both brought to window pixels, as the mask's outlines are drawn
            // for them. An empty mask hides nothing here.
            const bool open = masksPoint(*child, inWindowPixels(inside.context, inside.density),
                                         inWindowPixels(inside.point, inside.density), true);
            child = open ? child->nextSibling.get() : behindMasked(*child, inside.context);
            continue;
        }
        if (child->hasFlag(DisplayObject::kIsMask)) {
            searchMask(*child);
        } else if (!reach || !isElsewhere(*child, *reach, kLevelsOfRows)) {
            found->add(search(*child, inside));
        }
        child = child->nextSibling;
    }
    if (!anyMasks) return;
    // What a mask covers is skipped, so a mask that lies among it is not searched in this round.
    for (DisplayObject* child = object.firstChild; child;) {
        const bool masks = masksSiblings(*child);
        if (masks) searchMask(*child);
        child = masks ? behindMasked(*child, inside.context) : child->nextSibling.get();
    }
}

// The next one after all that the mask covers: masks among that reach on with what they cover themselves.
DisplayObject* HitTest::behindMasked(DisplayObject& mask, const DrawContext& around) {
    // The outlines are built for their effect: drawing the object shows whether it has fills. They
    // must still live when `fillRecords` is read.
    auto masksMore = [&](DisplayObject& inner) {
        if (inner.has3DTransform()) return false;
        DrawContext context = around;
        context.enter(inner);
        const Outlines outlines(inner, context, nullptr, true);
        return inner.firstChild || inner.fillRecords;
    };
    int32_t last = mask.ext->clipDepth;
    DisplayObject* next = mask.nextSibling;
    // Relies on siblings being in order of depth. With a mask that reaches to 5, a mask at depth 4
    // that reaches to 8 moves the end to 8. The cheap comparison comes first, because `masksMore`
    // draws.
    for (; next && next->depth <= last; next = next->nextSibling) {
        if (next->ext->clipDepth > last && masksSiblings(*next) && masksMore(*next))
            last = next->ext->clipDepth;
    }
    return next;
}

// --- One object

// Its own shape, without what is in it.
bool HitTest::covers(DisplayObject& object, const Place& inside) {
    // Texts are hit anywhere in their box, between the letters too. For the rest, the bounds are
    // tried first, which spares most misses the drawing of outlines.
    if (!object.character) return false;
    const Matrix& toSurface = inside.context.matrix;
    const CharacterKind kind = object.character->kind;
    Rect bounds;
    if (kind == kEditTextKind || kind == kTextLineKind) {
        if (kind == kTextLineKind) {
            object.ownBounds(&bounds);
        } else {
            object.getCharacterBounds(true, &bounds);
        }
        return isInBounds(bounds, toSurface, inside.point);
    }
    // At a higher density the outlines are made anew in window pixels, so those of the last
    // picture cannot serve and no corner is passed. With a grid the test stays in the pixels of
    // the surface.
    if (inside.density > 1 && !inside.grid) {
        const DrawContext context = inWindowPixels(inside.context, inside.density);
        const Point point = inWindowPixels(inside.point, inside.density);
        object.boundsThroughMatrix(context.matrix, &bounds);
        return bounds.containsPoint(point) &&
               Outlines(object, context, nullptr, point, std::nullopt).cover(point);
    }
    object.boundsThroughMatrix(toSurface, &bounds);
    return bounds.containsPoint(inside.point) &&
           Outlines(object, inside.context, inside.grid, inside.point, inside.drawnAt).cover(inside.point);
}

bool HitTest::isClosed(const DisplayObject& object) {
    const Movie* const movie = asker ? object.contentMovie() : nullptr;
    SecurityContext* const owner = movie ? movie->securityContext.get() : nullptr;
    // Without an asker nothing is closed. The last context that was found open is remembered, as
    // neighbouring objects often share one; a refusal is not, and is asked for again.
    if (!owner || owner == asker || owner == open_) return false;
    const QuietCheck quiet(object.player());
    if (!asker->canAccess(owner)) return true;
    open_ = owner;
    return false;
}

// The outermost one; null: none.
DisplayObject* HitTest::closedMovieAround(DisplayObject* object, const DisplayObject& region) {
    // Goes on upward after a find, so an outer movie replaces an inner one. The region itself is
    // not tested, and a null object gives null.
    DisplayObject* found = nullptr;
    for (; object && object != &region; object = object->parent) {
        if (isClosed(*object)) found = object;
    }
    return found;
}

// --- Masks, as they are painted

bool HitTest::isBehindMask(DisplayObject& object) {
    // The mask may be anywhere in the tree, so the way to it starts from the window's point and
    // not from the place of the object. Unlike a mask by depth, a linked one that is empty hides
    // everything.
    DisplayObject* mask = object.ext->maskLink;
    if (!mask || object.hasFlag(DisplayObject::kIsMask)) return true;
    const MaskWay way(*mask, object, {});
    return masksPoint(*mask, way.aroundMask(), way.fromWindow(point_), false);
}

// `joined` is null for the mask itself and leads to the common sum for what is in it. A mask
// without children is tested alone by `enclose`; otherwise its own drawing and those of its
// children add their windings, and the outermost call decides whether the sum is 0.
bool HitTest::masksPoint(DisplayObject& mask, const DrawContext& around, Point point, bool whenEmpty,
                         int64_t* joined) {
    const bool isInOtherPlane = mask.has3DTransform() && (joined || !mask.hasFlag(DisplayObject::kIsMask));
    if (isInOtherPlane || mask.player().stackExhausted()) return whenEmpty;
    DrawContext context = around;
    context.enter(mask);
    if (isClosed(mask)) {
        const Rect bounds = boundsOfAll(mask);
        return bounds.isEmpty() ? whenEmpty : isInBounds(bounds, context.matrix, point);
    }
    int64_t winding = 0;
    if (!joined && mask.firstChild) joined = &winding;
    {
        // The block ends the life of these outlines before the children are drawn.
        const Outlines outlines(mask, context, nullptr, true);
        if (!mask.firstChild && !mask.fillRecords) return whenEmpty;
        if (!joined) return outlines.enclose(point);
        *joined += outlines.windingAround(point);
    }
    for (DisplayObject* child = mask.firstChild; child; child = child->nextSibling) {
        // With `joined` set, a child answers true only for a closed movie whose box holds the
        // point; other children answer false and leave their share in the sum.
        if (masksPoint(*child, context, point, false, joined)) return true;
    }
    return winding != 0;
}

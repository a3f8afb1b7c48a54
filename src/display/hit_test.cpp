#include "display/hit_test.h"

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/mask_way.h"
#include "display/drawing/scale9_grid.h"
#include "foundation/geometry/quad_curve.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "raster/fills/fill_color_record.h"
#include "raster/scan/raster_edge.h"

namespace {

bool hasChangedSincePicture(const DisplayObject& object) {
    constexpr uint32_t kChanges = DisplayObject::kChanged | DisplayObject::kMoved;
    for (const DisplayObject* above = &object; above; above = above->parent) {
        if (above->flags & kChanges) return true;
    }
    return false;
}

// The outlines of an object for one test. Those of its last picture serve while they are up to date.
class Outlines {
  public:
    Outlines(DisplayObject& object, const DrawContext& context, const Scale9Grid* grid, bool asMask)
        : object_(object) {
        if (asMask || object.hasFlag(DisplayObject::kTransientCache) || hasChangedSincePicture(object))
            object.freeRenderCache();
        object.draw(context, grid, true, asMask);
    }
    ~Outlines() {
        if (object_.hasFlag(DisplayObject::kTransientCache)) object_.freeRenderCache();
    }
    Outlines(const Outlines&) = delete;
    Outlines& operator=(const Outlines&) = delete;

    bool cover(Point point) const {
        forCrossed(point, [](const RasterEdge& edge) {
            if (edge.rule == kWinding) {
                edge.fill0->crossings += edge.direction;
                return;
            }
            edge.fill0->crossings ^= 1;
            if (edge.rule == kToggleBoth && edge.fill1) edge.fill1->crossings ^= 1;
        });
        bool covered = false;
        for (FillColorRecord* fill = object_.fillRecords; fill; fill = fill->nextFill) {
            covered |= fill->crossings != 0;
            fill->crossings = 0;
        }
        return covered;
    }

    // Of a mask: all its areas are one.
    bool enclose(Point point) const {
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

  private:
    template <class Use>
    void forCrossed(Point p, Use use) const {
        for (const RasterEdge* edge = object_.renderEdges; edge; edge = edge->next) {
            if (p.y < edge->y0 || p.y >= edge->y1) continue;
            const QuadCurve curve{edge->x0, edge->y0, edge->cx, edge->cy, edge->x1, edge->y1, edge->straight};
            if (curve.crossingCount(p) & 1) use(*edge);
        }
    }

    DisplayObject& object_;
};

bool masksSiblings(const DisplayObject& object) {
    return object.ext->clipDepth && !object.hasFlag(DisplayObject::kIsMask);
}

DisplayObject* behindMasked(const DisplayObject& mask) {
    DisplayObject* next = mask.nextSibling;
    while (next && next->depth <= mask.ext->clipDepth) next = next->nextSibling;
    return next;
}

}  // namespace

// --- The way through the tree

DisplayObject* HitTest::findShape(DisplayObject& root) {
    Scale9Grid grid;
    Place around;
    return placeAround(root, &grid, &around) ? search(root, around).shape : nullptr;
}

DisplayObject* HitTest::findMouseTarget(DisplayObject& root, bool anyClip) {
    wantsTarget_ = true;
    anyClip_ = anyClip;
    Scale9Grid grid;
    Place around;
    return placeAround(root, &grid, &around) ? search(root, around).target : nullptr;
}

// False: the point lies outside the picture of an object around it.
bool HitTest::placeAround(DisplayObject& object, Scale9Grid* grid, Place* out) {
    out->point = point_;
    out->context.matrix = list_.stageMatrix;
    out->context.colorTransform = list_.stageColorTransform;
    if (&object == list_.stageRoot) return true;
    return object.parent ? enterFromStage(*object.parent, grid, out) : offStageToo;
}

bool HitTest::enterFromStage(DisplayObject& object, Scale9Grid* grid, Place* place) {
    // What is in space is seen from the stage, wherever it belongs.
    const bool isFirst =
        &object == list_.stageRoot || object.has3DTransform() || (offStageToo && !object.parent);
    if (!isFirst &&
        (!object.parent || object.player().stackExhausted() || !enterFromStage(*object.parent, grid, place)))
        return false;
    const Place around = *place;
    return enter(object, around, grid, place);
}

bool HitTest::enter(DisplayObject& object, const Place& around, Scale9Grid* grid, Place* inside) {
    *inside = around;
    // Buttons react on all their area, which may reach beyond the pictures around it.
    const BitmapCache* const cache = object.ext->bitmapCache;
    const bool isOpen =
        (wantsTarget_ || isArea_) && cache && !(cache->drawnState.uses & BitmapCache::kScrollRect);
    if (!object.has3DTransform()) {
        inside->grid = prepareScale9Grid(object, around.context.matrix, grid, around.grid);
        return object.enterPicture(&inside->context, &inside->point) || isOpen;
    }
    inside->context = DrawContext();
    inside->point = point_;
    const bool isInside = object.stageWalk(&inside->context, &inside->point);
    inside->grid = scale9GridInside(object, inside->context.matrix, grid) ? grid : nullptr;
    return isInside || isOpen;
}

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
    found.covered = covers(object, inside);
    if (found.covered && !inside.inMask) report();
    searchChildren(object, inside, &found);
    if (inside.inMask && found.covered && !found.shape && object.hasButtonHandlers()) report();
    if (wantsTarget_) chooseTarget(object, inside, &found);
    return found;
}

void HitTest::searchChildren(DisplayObject& object, const Place& inside, Found* found) {
    auto searchMask = [&](DisplayObject& mask) {
        Place asMask = inside;
        asMask.inMask = true;
        Found hit = search(mask, asMask);
        hit.covered = false;  // it is not seen itself
        found->add(hit);
    };
    bool anyMasks = false;
    for (DisplayObject* child = object.firstChild; child;) {
        if (masksSiblings(*child)) {
            anyMasks = true;
            const bool open = masksPoint(*child, inside.context, inside.point, true);
            child = open ? child->nextSibling.get() : behindMasked(*child);
            continue;
        }
        if (child->hasFlag(DisplayObject::kIsMask)) {
            searchMask(*child);
        } else {
            found->add(search(*child, inside));
        }
        child = child->nextSibling;
    }
    if (!anyMasks) return;
    for (DisplayObject* child = object.firstChild; child;) {
        const bool masks = masksSiblings(*child);
        if (masks) searchMask(*child);
        child = masks ? behindMasked(*child) : child->nextSibling.get();
    }
}

// --- One object

// Its own shape, without what is in it.
bool HitTest::covers(DisplayObject& object, const Place& inside) {
    if (!object.character) return false;
    const Matrix& toSurface = inside.context.matrix;
    const CharacterKind kind = object.character->kind;
    Rect bounds;
    if (kind == kEditTextKind || kind == kTextLineKind) {
        Matrix toObject;
        Point point;
        if (!toSurface.invert(&toObject)) return false;
        toObject.transformPoint(inside.point, &point);
        if (kind == kTextLineKind) {
            object.ownBounds(&bounds);
        } else {
            object.getCharacterBounds(true, &bounds);
        }
        return bounds.containsPoint(point);
    }
    object.boundsThroughMatrix(toSurface, &bounds);
    return bounds.containsPoint(inside.point) &&
           Outlines(object, inside.context, inside.grid, false).cover(inside.point);
}

// --- Masks, as they are painted

bool HitTest::isBehindMask(DisplayObject& object) {
    DisplayObject* mask = object.ext->maskLink;
    if (!mask || object.hasFlag(DisplayObject::kIsMask)) return true;
    const MaskWay way(*mask, object, {});
    return masksPoint(*mask, way.aroundMask(), way.fromWindow(point_), false);
}

bool HitTest::masksPoint(DisplayObject& mask, const DrawContext& around, Point point, bool whenEmpty) {
    if (mask.has3DTransform() || mask.player().stackExhausted()) return whenEmpty;
    DrawContext context = around;
    context.enter(mask);
    {
        const Outlines outlines(mask, context, nullptr, true);
        if (!mask.firstChild && !mask.fillRecords) return whenEmpty;
        if (outlines.enclose(point)) return true;
    }
    for (DisplayObject* child = mask.firstChild; child; child = child->nextSibling) {
        if (masksPoint(*child, context, point, false)) return true;
    }
    return false;
}

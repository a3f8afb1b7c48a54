#include "player/core/printed_area.h"

#include <algorithm>
#include <vector>

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/fading.h"
#include "display/drawing/mask_way.h"
#include "display/stage_space.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

namespace {

// The stage of a loaded movie, in the movie's own twips. Null for all other objects, and for a movie that
// shows something else than its stage: it has a scroll rectangle, or has not loaded its header yet.
const Rect* ownStageOf(const DisplayObject& object) {
    const Timeline* const clip = object.timeline;
    if (!clip || clip != clip->movie || scrollFrameOf(object, ScrollFrames::kNow)) return nullptr;
    const Rect& stage = clip->movie->frameRect;
    return stage.width() && stage.height() ? &stage : nullptr;
}

// Whether an object is a layer that masks the siblings above it. A drawing of lines only masks nothing, nor
// does a layer that stands in space: then the siblings are drawn whole.
bool isMaskingLayer(DisplayObject& object) {
    if (!object.ext->clipDepth || object.has3DTransform()) return false;
    if (object.firstChild) return true;
    object.freeRenderCache();
    object.draw({}, nullptr, true, true);
    const bool hasFills = object.fillRecords;
    object.freeRenderCache();
    return hasFills;
}

// Whether anything of the object can be seen. A mask only cuts others and is never seen itself.
bool mayBeSeen(const DisplayObject& object) {
    const bool isMask = object.ext->clipDepth || object.hasFlag(DisplayObject::kIsMask);
    return object.hasFlag(DisplayObject::kVisible) && !isMask &&
           !hasPictureFadedAway(object, object.ext->colorTransform);
}

// Whether a mask, or something in it, has a scroll rectangle. Masks also let through what that hides, so the
// bounds of such a mask tell nothing.
bool scrollsInside(DisplayObject& mask) {
    const DisplayObject* part = &mask;
    while (part && !scrollFrameOf(*part, ScrollFrames::kNow)) part = part->nextInTree(&mask);
    return part;
}

// Measures the part of a printed object that its masks let through. All areas are in the twips of the printed
// object's parent.
//
// For a clip, this is its bounds, as scripts read them, cut by its masks. The bounds include all that is in
// the clip, also what the masks hide. So all pages of a scrolled list begin at the list's left side, even if
// the lines on a page are indented.
//
// For a loaded movie, its stage takes the place of these bounds. Movies often park things beside their stage,
// and those must not move or enlarge the page. So what lies there counts only where it is really seen.
class UnmaskedArea {
  public:
    // `stage`: that of a loaded movie, in its own twips. Null for a clip.
    UnmaskedArea(DisplayObject& printed, const Rect* stage) : printed_(printed), stage_(stage) {
        everything_.setHuge();
    }

    // It begins with the parent, because layers beside the printed object may mask it.
    Rect measure() const { return ofChildren(*printed_.parent, everything_); }

  private:
    // `open` is the area that the masks around the object, or around the children, let through.
    Rect of(DisplayObject& object, Rect open) const;
    Rect ofChildren(DisplayObject& parent, const Rect& open) const;
    Rect ofPlane(DisplayObject& plane, const Rect& corners) const;

    void cutByScriptMask(DisplayObject& object, Rect* open) const;
    Rect softMaskReach(DisplayObject& object, const Rect& outlines) const;
    Rect outlinesOf(DisplayObject& mask, bool onlyFills) const;
    Matrix flatMatrixOf(const DisplayObject& object) const;
    Rect toParentOfPrinted(DisplayObject& object, const Rect& box) const;  // from the object's own twips

    DisplayObject& printed_;
    const Rect* const stage_;
    Rect everything_;
};

Rect UnmaskedArea::outlinesOf(DisplayObject& mask, bool onlyFills) const {
    Rect outlines;
    for (DisplayObject* part = &mask; part; part = part->nextInTree(&mask)) {
        Rect drawing;
        part->contentBounds(!onlyFills, &drawing);
        outlines.unionWith(toParentOfPrinted(*part, drawing), &outlines);
    }
    return outlines;
}

// A soft mask lets through what its picture covers. Filters may make that picture larger than its outlines.
// The filters of the masked object come after the mask, so they reach further still.
Rect UnmaskedArea::softMaskReach(DisplayObject& object, const Rect& outlines) const {
    const DisplayObject* const mask = object.ext->maskLink;
    Rect reach = outlines;
    for (const DisplayObject* part = mask; part; part = part->nextInTree(mask))
        if (part->isRenderedThroughCache())
            reach.unionWith(part->ext->bitmapCache->withFilters(outlines, kTwipsPerPixel), &reach);
    return object.ext->bitmapCache->withFilters(reach, kTwipsPerPixel);
}

// Cuts the area by the mask that a script has given to the object. A soft mask leaves an opaque background
// whole.
void UnmaskedArea::cutByScriptMask(DisplayObject& object, Rect* open) const {
    DisplayObject* const mask = object.ext->maskLink;
    if (!mask || object.hasFlag(DisplayObject::kIsMask) || scrollsInside(*mask)) return;
    if (hasUnmaskedBackground(object) && mask->isRenderedThroughCache()) return;
    const bool isSoft = isMaskedSoftly(object);
    const Rect outlines = outlinesOf(*mask, !isSoft);
    open->intersect(isSoft ? softMaskReach(object, outlines) : outlines, open);
}

// From an object's own twips to those of the printed object's parent. Nothing on that way may stand in space.
//
// The matrices are multiplied from the outside in, as for the bounds that scripts read. In another order the
// page may come out a twip smaller than those bounds. Then a form that its script has made as wide as the
// page loses a whole pixel.
Matrix UnmaskedArea::flatMatrixOf(const DisplayObject& object) const {
    std::vector<const DisplayObject*> way;
    for (const DisplayObject* part = &object; part != printed_.parent; part = part->parent)
        way.push_back(part);
    Matrix toParent;
    toParent.setIdentity(object.player().version8RulesApply());
    Point scrolled{};  // in the object around the current one
    for (; !way.empty(); way.pop_back()) {
        Matrix own = way.back()->matrix;
        own.tx -= scrolled.x;
        own.ty -= scrolled.y;
        own.concat(toParent, &toParent);
        scrolled = scrollOf(way.back());
    }
    return toParent;
}

Rect UnmaskedArea::toParentOfPrinted(DisplayObject& object, const Rect& box) const {
    Rect placed;
    DisplayObject& parent = *printed_.parent;
    const bool isInParent = object.isSelfOrDescendantOf(&parent);  // a mask may lie elsewhere
    if (isInParent && !object.has3DTransform() && !planeAround(object)) {
        const Point scrolled = scrollOf(&object);
        placed = box;
        placed.offset(-scrolled.x, -scrolled.y);
        flatMatrixOf(object).transformRect(placed, &placed);
        return placed;
    }
    for (int i = 0; i < 4 && !box.isEmpty(); ++i) {
        Point corner = box.getCorner(i);
        if (isInParent) {
            localToSpaceAround(object, parent, &corner);
        } else {
            localToStage(object, &corner);
            stageToLocal(parent, &corner);
        }
        placed.includePoint(corner);
    }
    return placed;
}

// The area of an object in space, as it is seen in perspective. `corners` is the area around the corners of
// all that is in the object. It fits more tightly than the bounds of the object's picture. But corners behind
// the eye end up anywhere, so `corners` is taken only where it lies within those bounds.
Rect UnmaskedArea::ofPlane(DisplayObject& plane, const Rect& corners) const {
    constexpr int32_t kRounding = kTwipsPerPixel;
    Rect bounds;
    plane.ext->bitmapCache->place->boundsAround(plane, false, ScrollFrames::kNow, &bounds);
    bounds = toParentOfPrinted(*plane.parent, bounds);
    Rect reach = bounds;
    reach.outset(kRounding);
    const bool isSame = Rect::nearlyEqualRaw(&bounds.xmin, &corners.xmin, kRounding, 4);
    return !isSame && reach.contains(corners) ? corners : bounds;
}

Rect UnmaskedArea::of(DisplayObject& object, Rect open) const {
    cutByScriptMask(object, &open);
    const bool hasBackground = object.isRenderedThroughCache() &&
                               (object.ext->bitmapCache->state.uses & BitmapCache::kOpaqueBackground);
    // These show as one box, whatever is in them. Where the tree is too deep, a box has to do.
    const bool isBox = hasBackground || scrollFrameOf(object, ScrollFrames::kNow) || object.isTextField() ||
                       object.player().stackExhausted();
    Rect area;
    if (isBox) {
        const Point scrolled = scrollOf(&object);
        object.computeBounds({}, &area, true, false, ScrollFrames::kNow);
        area.offset(scrolled.x, scrolled.y);
    } else {
        object.contentBounds(true, &area);
    }
    if (&object == &printed_ && stage_) area.unionWith(*stage_, &area);
    area = toParentOfPrinted(object, area);
    // In a loaded movie each child is cut by itself, so that a parked one does not count. In a clip all are
    // cut together, further down.
    if (!isBox) area.unionWith(ofChildren(object, stage_ ? open : everything_), &area);
    if (object.has3DTransform() && !planeAround(object) && !area.isEmpty()) area = ofPlane(object, area);
    area.intersect(open, &area);
    return area;
}

// Of the printed object's siblings only the layers matter, as they may mask it.
Rect UnmaskedArea::ofChildren(DisplayObject& parent, const Rect& open) const {
    struct Layer {
        int32_t lastDepth;  // up to which it masks
        Rect open;          // what it lets through, together with the layers around it
    };
    std::vector<Layer> layers;  // that mask the current child; the innermost is the last
    Rect all;
    for (DisplayObject* child = parent.firstChild; child; child = child->nextSibling) {
        while (!layers.empty() && child->depth > layers.back().lastDepth) layers.pop_back();
        Rect openHere = layers.empty() ? open : layers.back().open;
        const bool counts = &parent == printed_.parent ? child == &printed_ : !stage_ || mayBeSeen(*child);
        if (counts) all.unionWith(of(*child, openHere), &all);
        if (!isMaskingLayer(*child) || scrollsInside(*child)) continue;
        openHere.intersect(outlinesOf(*child, false), &openHere);
        layers.push_back({child->ext->clipDepth, openHere});
    }
    return all;
}

// Whether a page has scrolled a loaded movie by moving it up or to the left. That is how pages scroll a movie
// whose content is longer than its stage.
//
// `atHome`: the movie's stage, as it was before the page moved it. `placed`: the same where it is now. `all`:
// `placed` with all that is seen beside it.
bool isScrolledByItsPage(const Matrix& place, const Rect& atHome, const Rect& placed, const Rect& all) {
    constexpr int32_t kEdge = 10 * kTwipsPerPixel;  // a background may reach so far beyond its stage
    if (place.isNotAxisAligned()) return false;
    if (place.ty < 0)
        return placed.xmin == atHome.xmin && all.ymax > std::max(placed.ymax + kEdge, atHome.ymin);
    return place.tx < 0 && placed.ymin == atHome.ymin &&
           all.xmax > std::max(placed.xmax + kEdge, atHome.xmin);
}

}  // namespace

Rect pageAreaOf(DisplayObject& object) {
    const Movie* const mainMovie = object.player().rootMovie;
    if (mainMovie && object.timeline == mainMovie) return mainMovie->frameRect;
    const Rect* const stage = ownStageOf(object);
    Rect whole = boundsOf(object);
    if (stage) object.matrix.transformRect(*stage, &whole);
    const Rect unmasked = UnmaskedArea(object, stage).measure();
    if (unmasked.isEmpty()) return whole;
    const bool isStageCut = stage && !unmasked.contains(whole);
    if (!stage || isStageCut) return unmasked;
    // The page is the stage. If the movie has been scrolled, it is what now shows in the stage's old place.
    Rect atHome = whole;
    atHome.offset(stage->xmin - whole.xmin, stage->ymin - whole.ymin);
    return isScrolledByItsPage(object.matrix, atHome, whole, unmasked) ? atHome : whole;
}

Rect boundsOf(DisplayObject& object) {
    Matrix toParent;
    toParent.setIdentity(object.player().version8RulesApply());
    Rect bounds;
    object.computeBounds(toParent, &bounds, false, false, ScrollFrames::kNow);
    return bounds;
}

/*
 * Keeps what must be painted again on one surface as a short list of rectangles. addDirty clips a
 * marked rectangle to the bounds, appends it and joins at most one pair, by force when the list is
 * full, which frees a place for the next append. normalize joins what overlaps enough and cuts
 * remaining overlaps into bands; clearDirty starts anew. Rectangles and their areas lie in two
 * arrays with the same indices, which must change together.
 */
#include "display/drawing/render_context.h"

#include <algorithm>
#include <cassert>

#include "foundation/player_globals.h"
#include "player/core/player.h"
#include "raster/raster_target.h"

// --- DirtyRegion

namespace {

int64_t area(const Rect& r) {
    return int64_t{r.width()} * r.height();
}

int64_t areaOfUnion(const Rect& a, const Rect& b) {
    Rect both;
    a.unionWith(b, &both);
    return area(both);
}

}  // namespace

void DirtyRegion::append(const Rect& rect) {
    assert(count < kMaxRects);
    areas[count] = saturateToInt32(area(rect));
    rects[count++] = rect;
}

// Waste is what the union covers beyond the sum of both areas. Two 10 by 10 squares that half
// overlap have a union of 150 against 200, so waste is -50 and they are joined. Side by side they
// give 0 and stay apart unless forced.
bool DirtyRegion::mergeCheapest(bool force) {
    int64_t leastWaste = force ? INT64_MAX : 0;
    int first = -1, second = -1;
    for (int i = 0; i < count; ++i) {
        for (int j = i + 1; j < count; ++j) {
            int64_t waste = areaOfUnion(rects[i], rects[j]) - areas[i] - areas[j];
            if (waste >= leastWaste) continue;
            leastWaste = waste;
            first = i;
            second = j;
        }
    }
    if (first < 0) return false;
    rects[first].unionWith(rects[second], &rects[first]);
    areas[first] = saturateToInt32(area(rects[first]));
    --count;
    for (int i = second; i < count; ++i) {
        rects[i] = rects[i + 1];
        areas[i] = areas[i + 1];
    }
    return true;
}

void DirtyRegion::splitOverlap(Rect* a, Rect* b) {
    // Three bands, one below the other; the middle one then joins the neighbour where that wastes less.
    const Rect& higher = a->ymin < b->ymin ? *a : *b;
    const Rect& lower = a->ymax < b->ymax ? *b : *a;
    // The bands are copies, because writing *a or *b also changes what `higher` and `lower` refer
    // to. Squares from 0 to 10 and from 5 to 15 in both directions end as 0..10 by 0..5 and 0..15
    // by 5..15.
    const Rect top{higher.xmin, higher.xmax, higher.ymin, std::max(a->ymin, b->ymin)};
    const Rect bottom{lower.xmin, lower.xmax, std::min(a->ymax, b->ymax), lower.ymax};
    const Rect middle{std::min(a->xmin, b->xmin), std::max(a->xmax, b->xmax), top.ymax, bottom.ymin};
    const int64_t savedAbove = area(top) + area(middle) - areaOfUnion(top, middle);
    const int64_t savedBelow = area(middle) + area(bottom) - areaOfUnion(middle, bottom);
    if (savedAbove > savedBelow) {
        top.unionWith(middle, a);
        *b = bottom;
    } else {
        *a = top;
        middle.unionWith(bottom, b);
    }
}

void DirtyRegion::normalize() {
    while (mergeCheapest(false)) {
    }
    for (int i = 0; i < count; ++i) {
        for (int j = i + 1; j < count; ++j) {
            if (rects[i].intersects(rects[j])) splitOverlap(&rects[i], &rects[j]);
        }
    }
    for (int i = 0; i < count; ++i) areas[i] = saturateToInt32(area(rects[i]));
}

// --- RenderContext

RenderContext::RenderContext(DisplayList* displayList, Player* player)
    : displayList(displayList), player(player), raster(&player->globals->workerPool()) {
    raster.client = player;
    resetBounds();
}

RenderContext::~RenderContext() {
    if (!surfaceNotOwned) delete surface;
}

void RenderContext::release() {
    // The count starts at 0, so whoever creates the context must retain it as well.
    if (--refCount_ == 0) delete this;
}

void RenderContext::addDirty(const Rect& rect, bool inflate) {
    if (!trackingEnabled || frozen) return;
    Rect marked = rect;
    // Grown before the test below, so that a rectangle just outside the surface counts when its
    // border reaches in.
    if (inflate) marked.outset(2 * raster.scale());
    if (!marked.intersects(bounds)) return;
    marked.intersect(bounds, &marked);
    dirtyBounds.unionWith(marked, &dirtyBounds);
    dirty.append(marked);
    dirty.mergeCheapest(dirty.count == DirtyRegion::kMaxRects);
}

void RenderContext::resetBounds() {
    constexpr int32_t kUnknown = 2000;
    const bool known = surface && surface->isValid();
    bounds = known ? Rect{0, surface->width(), 0, surface->height()} : Rect{0, kUnknown, 0, kUnknown};
    raster.scaleRectToSubpixels(&bounds);
}

void RenderContext::clearDirty() {
    dirty.count = 0;
    dirtyBounds.setEmpty();
}

/*
 * Turns the display tree into edges and fills for the raster. render settles context, clip, grid
 * and blend group for one object, renderContent draws it, and renderChildren goes down from there,
 * handing timeline masks to renderMasked. Masks take another path: addMask starts a list in
 * outlines_, collectOutlines fills it through copyOutline or mapOutline, and the fill it answers
 * serves as clip for what is drawn next. The raster refers to these lists and fills without owning
 * them. Where the target has a card, the waiting shapes must be flushed before the card draws, or
 * the order from back to front is lost.
 */
#include "display/drawing/render_pass.h"

#include <algorithm>
#include <utility>

#include "display/bitmap_cache.h"
#include "display/character_kind.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "display/drawing/fading.h"
#include "display/drawing/mask_way.h"
#include "display/drawing/outline_drawing.h"
#include "display/drawing/scale9_grid.h"
#include "foundation/patience.h"
#include "memory/edge_record_allocator.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "raster/gpu_card.h"
#include "raster/scan/destination.h"
#include "raster/scan/edge_builder.h"

RenderPass::RenderPass(Raster& raster) : raster(raster) {}

RenderPass::~RenderPass() {
    // The lists go back to the player's allocator, where copyOutline took their records; a mask
    // without outlines has left a null entry. The fills free themselves with their vector.
    EdgeRecordAllocator& records = raster.client->edgeRecords();
    for (RasterEdge* list : outlines_) {
        if (list) records.giveList(list);
    }
}

FillColorRecord* RenderPass::newFill(FillKindNumber kind) {
    // Each fill is allocated by itself, so that pointers to it in edges and clips stay valid when
    // the vector grows.
    fills_.push_back(std::make_unique<FillColorRecord>(&raster));
    fills_.back()->setKind(kind);
    return fills_.back().get();
}

// --- The tree

namespace {

// An object with a blend mode is put together first and blended as a whole, and so is all that is in it.
void openGroup(const DisplayObject& object, DrawContext* context) {
    const auto mode = static_cast<BlendMode>(object.ext->blendMode);
    auto& groups = context->groups.groups;
    // Outside any group an object opens one only from kBlendLayer upwards. Inside a group each
    // object opens its own, even with a lower mode, until the stack is full; after that it is
    // drawn as part of the group around it.
    if ((mode < kBlendLayer && groups.empty()) || groups.size() >= BlendGroupStack::kMaxGroups) return;
    BlendGroup group;
    group.mode = mode;
    if (mode == kBlendShader) group.shader = object.ext->blendShader.get();
    if (DrawContext::takesColorsAsWhole(object) && context->colorTransform.flags) {
        group.setColorTransform(context->colorTransform);
        // The group now carries the colours. Left in the context as well, they would be applied
        // twice, to the parts and to the whole.
        context->colorTransform.setIdentity();
    }
    groups.push_back(std::move(group));
}

// Video stays on the card, and so what is in a group with it is put together there.
bool holdsVideo(const DisplayObject& object) {
    // At the end of the stack the search answers false, and the object is then put together in the
    // raster like others.
    if (object.player().stackExhausted()) return false;
    for (const DisplayObject* child = object.firstChild; child; child = child->nextSibling) {
        if (!child->hasFlag(DisplayObject::kVisible)) continue;
        if ((child->character && child->character->kind == kVideoKind) || holdsVideo(*child)) return true;
    }
    return false;
}

}  // namespace

std::optional<BlendGroup> RenderPass::groupOnCard(const BlendGroupStack& groups,
                                                  const FillColorRecord* clip) const {
    // The card can take over only where nothing else has a share in the result: no clip, and at
    // most one group. Without a group the answer is a default BlendGroup, which differs from no
    // answer at all.
    if (!GpuCard::of(raster.target()) || clip || groups.groups.size() > 1) return {};
    const BlendGroup group = groups.groups.empty() ? BlendGroup() : groups.groups.back();
    const bool erases = group.mode == kBlendAlpha || group.mode == kBlendErase;
    if (group.mode == kBlendShader || (erases && !raster.erasesTarget)) return {};
    return group;
}

void RenderPass::renderLayer(DisplayObject& object, DrawContext& context, const Scale9Grid* grid,
                             const BlendGroup& group) {
    GpuCard& card = *GpuCard::of(raster.target());
    // What waits in the raster lies behind this object and must reach the target before the layer
    // opens. The second flush, before endLayer, puts the object's own shapes into the layer and
    // not on top of it.
    raster.flush();
    card.beginLayer(raster.clipPixels());
    const bool erasesTarget = std::exchange(raster.erasesTarget, true);
    // endLayer blends the whole with `group`, so the content must not be blended by it again. The
    // null clip loses nothing, since groupOnCard answers only when there is none.
    context.groups.groups.clear();
    object.renderContent(*this, context, nullptr, grid);
    raster.flush();
    raster.erasesTarget = erasesTarget;
    card.endLayer(raster.clipPixels(), group);
}

bool RenderPass::fillRectFast(const DisplayObject& object, const BlendGroupStack& groups,
                              const FillColorRecord* clip) {
    const RasterEdge* a = object.renderEdges;
    const RasterEdge* b = a ? a->next : nullptr;
    // Two upright edges of equal height with the same single solid fill, and nothing on their
    // other side, are taken as a rectangle. A third edge, a slanting side or a second fill leaves
    // the work to the raster.
    if (!b || b->next || !a->fill0 || a->fill0 != b->fill0 || a->fill1 || b->fill1 ||
        a->fill0->kind != kSolidFill || a->x0 != a->x1 || b->x0 != b->x1 || a->y0 != b->y0 ||
        a->y1 != b->y1 || a->fill0->nextFill)
        return false;
    if (object.firstChild && !groups.groups.empty()) return false;  // the two are blended as one
    const std::optional<BlendGroup> group = groupOnCard(groups, clip);
    // The card paints at once. Shapes still waiting would be painted later and cover this
    // rectangle, although they belong behind it.
    if (!group || !raster.isEmpty()) return false;
    Rect area{std::min(a->x0, b->x0), std::max(a->x0, b->x0), a->y0, a->y1};
    for (int32_t side : {area.xmin, area.xmax, area.ymin, area.ymax}) {
        // A side inside a pixel needs smoothing. With a scale of 4, a side at 8 lies on a pixel
        // border, but one at 10 leaves 2 and is refused.
        if (side % raster.scale()) return false;
    }
    area.intersect(raster.clipSubpixels(), &area);
    // Nothing of it is inside the clip. The answer is still true, because the object is dealt with
    // and its edges need not be added.
    if (area.isEmpty()) return true;
    raster.scaleRectToPixels(&area);
    GpuCard::of(raster.target())->fillRect(area, packPixel32(a->fill0->color), &*group);
    return true;
}

// What is in space is seen there only as a picture, and not at all while that has nothing in it or no memory.
static bool lacksPicture(const DisplayObject& object) {
    return object.has3DTransform() && !object.ext->bitmapCache->hasSurface();
}

// In space an object may be nothing but its children, each with its own picture. A mask cuts them as one.
static bool isMaskedInLayers(const DisplayObject& object, const BitmapCache& cache) {
    return object.ext->maskLink && cache.place && cache.place->childrenStandApart &&
           cache.shownArea.isEmpty() && !(cache.drawnState.uses & BitmapCache::kScrollRect);
}

void RenderPass::render(DisplayObject& object, const DrawContext& parentContext, FillColorRecord* clip,
                        const Scale9Grid* inheritedGrid) {
    // Done before the tests for visibility, so that a hidden object too belongs to the surface
    // that its parent now draws into.
    if (object.parent && object.renderContext != object.parent->cacheOwner())
        object.setRenderContext(object.parent->cacheOwner());
    if (!object.hasFlag(DisplayObject::kVisible) || object.hasFlag(DisplayObject::kIsMask) ||
        object.player().displayList.isBesidePrinted(object) || object.player().playback.badContent ||
        patience::isLost())
        return;
    BitmapCache* const cache = object.isRenderedThroughCache() ? object.ext->bitmapCache : nullptr;
    DrawContext context = parentContext;
    context.enter(object);
    // A kept picture replaces the rest of this method: own content, script mask and children are
    // not walked here. The cache gets the clip from outside, not yet joined with the object's own
    // mask.
    if (cache && (cache->hasSurface() || isMaskedInLayers(object, *cache))) {
        openGroup(object, &context);
        return cache->render(object, *this, &context.groups, clip);  // the picture has all other colours
    }
    if (lacksPicture(object) && !cache->place->childrenStandApart) return;
    // The new clip is chained to the old one, so the object shows only where both let it through.
    // From here on it also holds for the background and for all children.
    if (object.ext->maskLink) clip = addScriptMask(object, {}, clip);
    if (cache) {
        // A copy, taken before openGroup: the background goes beside the object's own group and
        // not into it, and the added entry does not stay in the context.
        BlendGroupStack background = context.groups;  // a member of its own in the group around it
        if (!background.groups.empty() && background.groups.size() < BlendGroupStack::kMaxGroups)
            background.groups.emplace_back().mode = kBlendNormal;
        clip = cache->drawWithoutSurface(*this, &background, clip);
        cache->moveContent(&context.matrix);
    }
    Scale9Grid ownGrid;
    // The grid gets the parent's matrix, not the one in `context`, because it takes the object's
    // own stretch apart and applies it by region.
    const Scale9Grid* grid = prepareScale9Grid(
        object, parentContext.matrix, cache ? cache->contentOffset() : Point(), &ownGrid, inheritedGrid);
    openGroup(object, &context);
    const std::optional<BlendGroup> group = groupOnCard(context.groups, clip);
    // Only a group with video in it is worth a layer on the card. Others stay in the raster, where
    // their edges are painted together with their neighbours.
    if (group && group->mode >= kBlendLayer && holdsVideo(object))
        return renderLayer(object, context, grid, *group);
    object.renderContent(*this, context, clip, grid);
}

void DisplayObject::renderContent(RenderPass& pass, DrawContext& context, FillColorRecord* clip,
                                  const Scale9Grid* grid) {
    BlendGroupStack* groups = context.groups.groups.empty() ? nullptr : &context.groups;
    const CharacterKindOps& content = contentOf(*this);
    // These bounds speak for the object's own drawing only. When they miss the clip the children
    // are still walked, since they may lie elsewhere.
    Rect reach = lacksPicture(*this) ? Rect() : drawnBounds;
    reach.outset(pass.raster.scale());  // smoothed borders may lie just outside
    if (reach.intersects(pass.raster.clipSubpixels())) {
        // A kind with a render function of its own may answer false, and is then drawn from edges
        // like a plain shape.
        if (!content.render || !content.render(*this, pass, context, clip)) {
            context.shown = pass.raster.surroundings();
            draw(context, grid, false, false);
            // Drawing may find the content to be bad, and then neither its edges nor its children
            // may be used.
            if (player().playback.badContent) return;
            if (!pass.fillRectFast(*this, context.groups, clip))
                pass.raster.addEdges(renderEdges, fillRecords, clip, groups);
        }
        // What has faded away is handed over but not marked as drawn.
        if (!hasFadedAway(*this, context.colorTransform)) flags |= kDrawn;
    } else if (groups) {
        pass.raster.advanceLayer(groups);  // the children form a group of their own
    } else if (content.render && !pass.raster.isEmpty()) {
        content.render(*this, pass, context, clip);  // it parts the shapes around it also from elsewhere
    }
    pass.renderChildren(*this, context, clip, grid);
}

void RenderPass::renderChildren(DisplayObject& object, const DrawContext& context, FillColorRecord* clip,
                                const Scale9Grid* grid) {
    Player& player = object.player();
    for (DisplayObject* child = object.firstChild; child && !player.playback.badContent;) {
        if (player.stackExhausted()) return;
        // renderMasked answers the first sibling that it has not drawn, so the loop steps over
        // those already drawn inside the mask. A script's mask goes to render, which skips it.
        if (child->ext->clipDepth && !child->hasFlag(DisplayObject::kIsMask)) {
            child = renderMasked(*child, context, clip);
        } else {
            render(*child, context, clip, grid);
            child = child->nextSibling;
        }
    }
}

// --- Masks

// Draws the siblings that the mask covers and answers the next one. An empty mask covers nothing.
DisplayObject* RenderPass::renderMasked(DisplayObject& mask, const DrawContext& context,
                                        FillColorRecord* clip) {
    DisplayObject* next = mask.nextSibling;
    // A timeline mask in space is dropped: the siblings go back to the caller, who draws them with
    // the outer clip alone.
    if (mask.has3DTransform()) return next;
    const bool standApart = MaskWay::isNeededBeside(mask);
    FillColorRecord* inside = nullptr;
    if (standApart) {
        const MaskWay way(mask);
        inside = addMask(mask, way.aroundMask(), clip, &way);
    } else {
        inside = addMask(mask, context, clip);
    }
    // fillRecords tells nothing for a mask that stands apart, because its outlines are freed again
    // once they are mapped. That case has to ask hasOutlines.
    if (standApart ? !mask.hasOutlines(context) : !mask.firstChild && !mask.fillRecords) {
        mask.flags &= ~DisplayObject::kDrawn;
        return next;
    }
    // The mask covers siblings up to and including its clipDepth. With a clipDepth of 7, those at
    // depths 4 and 7 are drawn inside, and the one at 8 is answered to the caller.
    while (next && next->depth <= mask.ext->clipDepth && !mask.player().playback.badContent) {
        // Null ends the caller's loop as well, so the remaining siblings are left out.
        if (mask.player().stackExhausted()) return nullptr;
        if (next->ext->clipDepth) {
            next = renderMasked(*next, context, inside);
        } else {
            // No grid is passed on, so covered siblings are drawn without the one around them.
            // isMaskedByTimeline in scale9_grid.cpp has to follow this rule.
            render(*next, context, inside);
            next = next->nextSibling;
        }
    }
    return next;
}

// Those that masks have kept. What is drawn to be seen may still wait in a raster.
static void freeOutlines(DisplayObject& mask) {
    for (DisplayObject* object = &mask; object; object = object->nextInTree(&mask)) {
        if (object->hasFlag(DisplayObject::kTransientCache)) object->freeRenderCache();
    }
}

// What is in two masks has outlines for each, which may lie elsewhere.
FillColorRecord* RenderPass::addMask(DisplayObject& mask, const DrawContext& parentContext,
                                     FillColorRecord* outer, const MaskWay* way) {
    if (mask.parent && mask.parent->isInMask()) freeOutlines(mask);
    FillColorRecord* fill = newFill(kNoFill);
    // The collecting methods write to outlines_.back(), so no other list may be started until
    // collectOutlines returns.
    outlines_.push_back(nullptr);
    // A mask with children is joined from several outlines, which is what the pointer to the first
    // child says as a bool.
    collectOutlines(mask, parentContext, fill, mask.firstChild, way);
    raster.addEdgeList(outlines_.back());
    // The edges came with the call before, and this one adds the fill with its clip. Without an
    // outer mask the chain's end is passed in place of null, which elsewhere here means that there
    // is no clip.
    raster.addEdges(nullptr, fill, outer ? outer : FillColorRecord::clipChainEnd(), nullptr);
    return fill;
}

// For what the update walk does not come to: the next change in it shall be told again.
static void takeMarks(DisplayObject& mask) {
    for (DisplayObject* object = &mask; object; object = object->nextInTree(&mask))
        object->flags &= ~DisplayObject::kDescendantChanged;
    for (DisplayObject* above = mask.parent; above; above = above->parent)
        above->flags &= ~DisplayObject::kDescendantChanged;
}

FillColorRecord* RenderPass::addScriptMask(DisplayObject& masked, Point surfaceOffset,
                                           FillColorRecord* outer) {
    DisplayObject& mask = *masked.ext->maskLink;
    const DisplayList& list = mask.player().displayList;
    const bool isOnStage = mask.isSelfOrDescendantOf(list.stageRoot);
    // The outlines that it has may have been made for another surface.
    if (list.cacheFeaturesUsed || !isOnStage) freeOutlines(mask);
    if (!isOnStage) takeMarks(mask);
    if (MaskWay::isNeeded(mask, masked)) {
        const MaskWay way(mask, masked, surfaceOffset);
        return addMask(mask, way.aroundMask(), outer, &way);
    }
    // A fresh context, so that neither colours nor groups of the masked object get into the mask.
    // Its matrix leads to the surface, whose offset is then taken off for an object with a surface
    // of its own.
    DrawContext context;
    masked.maskTransform(mask, &context);
    context.matrix.tx -= surfaceOffset.x;
    context.matrix.ty -= surfaceOffset.y;
    return addMask(mask, context, outer);
}

// Puts aside what an object has been drawn as to be seen, while it is drawn as a mask. An object can lie in
// its own mask, and be seen with it in the picture of another mask.
class SeenDrawing {
  public:
    explicit SeenDrawing(DisplayObject& object) : object_(object) {
        // A transient cache is left by drawing as a mask and not to be seen, so it may be used
        // again and nothing is put aside.
        if (object.hasFlag(DisplayObject::kTransientCache)) return;
        edges_ = std::exchange(object.renderEdges, nullptr);
        fills_ = std::exchange(object.fillRecords, nullptr);
    }
    ~SeenDrawing() {
        // Nothing was put aside, so the outlines just made may stay with the object for the next
        // use.
        if (!edges_ && !fills_) return;
        // The outlines made for the mask must be given back first, or restoring the pointers would
        // lose them.
        object_.freeRenderCache();
        object_.renderEdges = edges_;
        object_.fillRecords = fills_;
    }
    SeenDrawing(const SeenDrawing&) = delete;
    SeenDrawing& operator=(const SeenDrawing&) = delete;

  private:
    DisplayObject& object_;
    RasterEdge* edges_ = nullptr;
    FillColorRecord* fills_ = nullptr;
};

void RenderPass::collectOwnOutlines(DisplayObject& object, const DrawContext& context, FillColorRecord* fill,
                                    bool joined, const MaskWay* way) {
    const SeenDrawing seen(object);
    // Outlines kept from before may have been drawn without `whole`, so they are made anew; those
    // mapped below are freed at once, as they serve this way only.
    if (way) object.freeRenderCache();
    // Another plane turns level sides, which only a printer's edges have.
    bool& whole = object.player().displayList.vectorOutput;
    // The flag belongs to the whole display list and must be put back straight after draw, or
    // later objects would be drawn like a printer's.
    const bool wasWhole = std::exchange(whole, whole || way);
    object.draw(context, nullptr, true, true);
    whole = wasWhole;
    object.flags |= DisplayObject::kDrawn;
    if (way) {
        mapOutline(object.renderEdges, fill, joined, *way);
        object.freeRenderCache();
    } else {
        copyOutline(object.renderEdges, fill, joined);
    }
}

// `joined`: the outlines of several objects may overlap, and must not cancel each other.
void RenderPass::collectOutlines(DisplayObject& object, const DrawContext& parentContext,
                                 FillColorRecord* fill, bool joined, const MaskWay* way) {
    // What lies in another plane is left out with all its children. The object where `way` begins
    // is the exception, because its transform is part of the way.
    const bool isInOtherPlane = object.has3DTransform() && !(way && way->from() == &object);
    if (isInOtherPlane || object.player().stackExhausted()) return;
    DrawContext context = parentContext;
    context.enter(object);
    collectOwnOutlines(object, context, fill, joined, way);
    for (DisplayObject* child = object.firstChild; child; child = child->nextSibling) {
        if (child->hasFlag(DisplayObject::kIsMask)) freeOutlines(*child);
        collectOutlines(*child, context, fill, joined, way);
    }
}

void RenderPass::mapOutline(const RasterEdge* edges, FillColorRecord* fill, bool joined, const MaskWay& way) {
    // The builder holds the address of the last entry in outlines_, which a push_back in the
    // meantime would make invalid.
    EdgeBuilder builder(raster.client, &outlines_.back());
    builder.fill0 = fill;
    const bool isBackward = joined && runBackward(edges);
    for (const RasterEdge* edge = edges; edge; edge = edge->next) {
        if (edge->fill1) continue;  // inside
        QuadCurve side;
        const Point from = way.map({edge->x0, edge->y0}), to = way.map({edge->x1, edge->y1});
        if (edge->straight) {
            side.setLine(from, to);
        } else {
            side.set(from, way.map({edge->cx, edge->cy}), to);
        }
        // A side with negative direction is reversed, unless the whole outline runs backward; then
        // those with positive direction are. So all joined outlines turn the same way, as winding
        // needs.
        if (isBackward != (edge->direction < 0)) side.reverse();
        builder.rule = joined ? kWinding : edge->rule;
        builder.addCurve(side);
    }
}

// The objects keep their own, which hit tests use and later pictures.
void RenderPass::copyOutline(const RasterEdge* edges, FillColorRecord* fill, bool joined) {
    EdgeRecordAllocator& records = raster.client->edgeRecords();
    // Under winding, outlines that run opposite ways would cancel where they overlap. For a
    // backward outline the factor -1 turns a direction of 1 into -1 and the reverse.
    const int direction = joined && runBackward(edges) ? -1 : 1;
    for (const RasterEdge* edge = edges; edge; edge = edge->next) {
        if (edge->fill1) continue;  // inside
        void* record = records.take(!outlines_.back());
        // When no record is to be had, copying ends and the list stays well formed with what it
        // has.
        if (!record) break;
        auto* copy = new (record) RasterEdge(*edge);
        copy->fill0 = fill;
        if (joined) copy->rule = kWinding;
        copy->direction = static_cast<int8_t>(copy->direction * direction);
        // Each copy goes to the front, so the list runs in reverse order, and outlines of several
        // objects end up in one list.
        copy->next = outlines_.back();
        outlines_.back() = copy;
    }
}

// --- Shapes of the player's own

RenderPass::Quad RenderPass::cornersOf(const Rect& rect) {
    return {rect.getCorner(0), rect.getCorner(1), rect.getCorner(2), rect.getCorner(3)};
}

FillColorRecord* RenderPass::newSolidFill(uint32_t argb) {
    FillColorRecord* fill = newFill(kSolidFill);
    // From 0x80FF4000 this takes red 255, green 64, blue 0 and alpha 128.
    fill->setSolidColor(ColorTransform(), argb >> 16 & 255, argb >> 8 & 255, argb & 255, argb >> 24);
    return fill;
}

RasterEdge* RenderPass::buildQuadEdges(std::span<const Quad> quads, FillColorRecord* fill) {
    // The list belongs to the pass, and the pointer answered only lends it to the raster.
    outlines_.push_back(nullptr);
    EdgeBuilder builder(raster.client, &outlines_.back());
    builder.fill0 = fill;
    builder.rule = kWinding;
    for (const Quad& quad : quads) {
        for (int corner = 0; corner < 4; ++corner) {
            QuadCurve side;
            // The mask of 3 closes the shape: corner 3 is joined to corner 0. The corners must
            // therefore come in order around the quad.
            side.setLine(quad[corner], quad[(corner + 1) & 3]);
            builder.addCurve(side);
        }
    }
    return outlines_.back();
}

void RenderPass::addQuad(const Quad& quad, FillColorRecord* fill, FillColorRecord* clip,
                         BlendGroupStack* groups) {
    raster.addEdges(buildQuadEdges({&quad, 1}, fill), fill, clip, groups);
}

FillColorRecord* RenderPass::addQuadMask(std::span<const Quad> quads, FillColorRecord* outer) {
    // All quads share one fill and so form one mask, which shows whatever lies in at least one of
    // them and in `outer`.
    FillColorRecord* fill = newFill(kNoFill);
    raster.addEdgeList(buildQuadEdges(quads, fill));
    raster.addEdges(nullptr, fill, outer ? outer : FillColorRecord::clipChainEnd(), nullptr);
    return fill;
}

void RenderPass::addFrame(const Rect& r, int32_t width, uint32_t argb, const Rect& spared) {
    // A frame wider than the rectangle is cut to its size, so no side reaches beyond the opposite
    // one. The sides overlap in the corners, which the winding rule of buildQuadEdges allows.
    const int32_t across = std::min(width, r.width()), down = std::min(width, r.height());
    const Rect sides[] = {{r.xmin, r.xmin + across, r.ymin, r.ymax},
                          {r.xmax - across, r.xmax, r.ymin, r.ymax},
                          {r.xmin, r.xmax, r.ymin, r.ymin + down},
                          {r.xmin, r.xmax, r.ymax - down, r.ymax}};
    std::vector<Quad> parts;
    for (const Rect& side : sides) {
        // Each side is cut into what lies above, below, left and right of `spared`, and empty
        // parts are dropped. A side of 0..100 by 0..2 with 40..60 by 0..10 spared leaves 0..40 and
        // 60..100. If `spared` lies wholly below, the first part is the entire side.
        const int32_t top = std::max(side.ymin, spared.ymin), bottom = std::min(side.ymax, spared.ymax);
        const Rect around[] = {{side.xmin, side.xmax, side.ymin, std::min(side.ymax, spared.ymin)},
                               {side.xmin, side.xmax, std::max(side.ymin, spared.ymax), side.ymax},
                               {side.xmin, std::min(side.xmax, spared.xmin), top, bottom},
                               {std::max(side.xmin, spared.xmax), side.xmax, top, bottom}};
        for (const Rect& part : around) {
            if (part.xmin < part.xmax && part.ymin < part.ymax) parts.push_back(cornersOf(part));
        }
    }
    FillColorRecord* fill = newSolidFill(argb);
    raster.addEdges(buildQuadEdges(parts, fill), fill, nullptr, nullptr);
}

bool RenderPass::countMovedPicture(const Rect& pixels) {
    constexpr int64_t kMuch = 1 << 17, kLeast = 1 << 11;  // each picture counts for some
    // A picture of 100 by 100 pixels counts for 2048 + 10000 = 12048. Ten of them make 120480,
    // still below 131072; the eleventh passes it, is to be copied, and the count starts again.
    // With an empty raster the answer is true at once.
    movedPixels_ += kLeast + int64_t{pixels.width()} * pixels.height();
    if (!raster.isEmpty() && movedPixels_ < kMuch) return false;
    movedPixels_ = 0;
    return true;
}

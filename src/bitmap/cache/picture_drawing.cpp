// Drawing a cached picture, and showing it.

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "bitmap/cache/cached_picture.h"
#include "bitmap/data/draw_surface.h"
#include "bitmap/data/pixel.h"
#include "bitmap/data/pixel_ops.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/mask_way.h"
#include "display/drawing/scale9_grid.h"
#include "foundation/player_globals.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "raster/fills/bitmap_fill.h"

namespace {

// Whether an object has a picture without a background. In space its own layer may be empty and have no
// surface, while its children have pictures.
bool hasPlainPicture(const DisplayObject& object) {
    if (!object.isRenderedThroughCache()) return false;
    const BitmapCache& cache = *object.ext->bitmapCache;
    const bool isThere = cache.hasSurface() || (cache.place && cache.place->childrenStandApart);
    return isThere && !(cache.drawnState.uses & BitmapCache::kOpaqueBackground);
}

// Whether the pixels of a mask cut, not its outlines: both it and what it masks must be pictures without a
// background.
bool masksByAlpha(const DisplayObject& mask, const DisplayObject& masked) {
    const bool isFlat = !mask.has3DTransform() || Cache3DState::of(mask).mode() == Cache3DState::kFlat;
    return hasPlainPicture(masked) && hasPlainPicture(mask) && isFlat && isMaskUpdated(mask, masked);
}

// Divides a polygon without dents into quads.
std::vector<RenderPass::Quad> quadsOf(const Polygon3D& polygon) {
    const auto corner = [&](size_t i) {
        const Vector4& at = polygon[std::min(i, polygon.size() - 1)];
        return Point{roundToInt(at.x), roundToInt(at.y)};
    };
    std::vector<RenderPass::Quad> quads;
    for (size_t i = 1; i + 1 < polygon.size(); i += 2)
        quads.push_back({corner(0), corner(i), corner(i + 1), corner(i + 2)});
    return quads;
}

Rect nearestPixels(const Rect& subpixels, int32_t pixel) {
    const auto near = [=](int32_t side) { return ((side + pixel / 2) & -pixel) / pixel; };
    return {near(subpixels.xmin), near(subpixels.xmax), near(subpixels.ymin), near(subpixels.ymax)};
}

RenderPass::Quad transformed(RenderPass::Quad corners, const Matrix& matrix) {
    for (Point& corner : corners) matrix.transformPoint(corner, &corner);
    return corners;
}

}  // namespace

// --- Where a mask cuts

bool CachedPicture::isCutWhenShown(const DisplayObject& object) {
    if (!object.ext->maskLink || object.hasFlag(DisplayObject::kIsMask) || !object.isRenderedThroughCache())
        return false;
    const CachedPicture& picture = of(object);
    if (picture.place) return picture.isProjected() && !picture.place->isCutInPlane;
    // `isWhole_` is as of the last update. An object around this one may ask before the next one has seen a
    // new filter.
    return picture.isWhole_ && picture.canBeWhole(object);
}

CachedPicture::MaskedBy CachedPicture::maskedBy(const DisplayObject& object) {
    const DisplayObject* const mask = object.ext->maskLink;
    if (!mask || object.hasFlag(DisplayObject::kIsMask) || isCutWhenShown(object)) return MaskedBy::kNothing;
    if (!masksByAlpha(*mask, object)) return MaskedBy::kOutlines;
    return MaskWay::isNeeded(*mask, object) ? MaskedBy::kPixelsInSpace : MaskedBy::kPixels;
}

// --- Showing

void CachedPicture::render(DisplayObject& object, RenderPass& pass, BlendGroupStack* groups,
                           FillColorRecord* clip) {
    if (isProjected()) return renderInSpace(object, pass, groups, clip);
    Raster& around = pass.raster;
    if (redrawing_ || shownArea.isEmpty()) return;
    if (isCutWhenShown(object)) clip = pass.addScriptMask(object, {}, clip);
    const bool isPlain = !clip && groups->groups.empty() && around.pixelFormat() != kPixels15;
    const bool isSeen = shownArea.intersects(around.clipSubpixels());
    if (!isSeen && !isPlain) return;
    if (isSeen) redrawSurface(object);
    const Rect all = inPixels(shownArea);
    const bool isMovingShape = hasMovedSinceDrawn() && !sides_.areThere();
    const bool isTile = isPlain && isInMap(object, pass);
    const bool isCopied = isTile || isAlwaysCopied() || (isMovingShape && pass.countMovedPicture(all));
    if (!isSeen) {
        if (isCopied) partShapes(around, all);
        return;
    }
    const Rect area = sides_.shownPart(shownArea, boxIn(matrix_));
    const std::optional<BlendGroup> group = pass.groupOnCard(*groups, clip);
    if (!isCopied || (!isPlain && !(group && around.isEmpty())))
        return drawSurfaceAsFill(pass, shownArea, area, Matrix(), groups, clip);
    const Rect part = isTile ? nearestPixels(area, look_.units.pixel) : inPixels(area);
    blitToRaster(*player, output(), acceleratedCopy_, around, part, group ? &*group : nullptr,
                 {part.xmin - all.xmin, part.ymin - all.ymin});
}

// From the picture of a plane to sub-pixels of that plane, as MaskWay counts them. With null: from the window
// to those of the stage.
static Matrix pictureToPlane(DisplayObject* plane, const DisplayList& list) {
    Matrix way =
        plane ? Cache3DState::of(*plane).contentMatrix(*plane, surfaceCornerOf(*plane)) : list.stageMatrix;
    way.invert(&way);
    Matrix scale;
    const float subpixels = float(list.raster->scale()) / kTwipsPerPixel;
    scale.setScaleFloat(subpixels, subpixels);
    way.concat(scale, &way);
    return way;
}

// Draws an object, and over it the picture of its mask, whose pixels decide what of the object stays. `draw`
// adds the object to the group that it is given. All this is done on the surface where the mask cuts.
template <class Draw>
void CachedPicture::drawMaskedByAlpha(DisplayObject& maskObject, const MaskWay& way, RenderPass& pass,
                                      BlendGroupStack* groups, FillColorRecord* clip, Draw draw) {
    CachedPicture& mask = of(maskObject);
    mask.redrawSurface(maskObject);
    DisplayObject* const plane = way.from();
    const Rect area = plane == &maskObject
                          ? mask.held_.filtered
                          : rectAt(cornerInPlane(maskObject, plane, false), mask.held_.filtered);
    std::vector<RenderPass::Quad> open;
    std::optional<Matrix> flat = way.flat();
    if (!plane && !way.to()) {
        flat.emplace();
        flat->tx = -way.corner().x;
        flat->ty = -way.corner().y;
    } else if (flat) {
        Matrix inPlane = pictureToPlane(plane, *displayList);
        inPlane.concat(*flat, &*flat);
    }
    if (flat) {
        open = {transformed(RenderPass::cornersOf(area), *flat)};
    } else {
        Cache3DState::View view = Cache3DState::viewAlong(way);
        maskQuad_.matrix.fromMatrix2DUnitZ(pictureToPlane(plane, *displayList));
        maskQuad_.matrix.append(view.toEye);
        const Rect pixels = mask.wholePicture(mask.held_.filtered);
        Rect seen;
        maskQuad_.project(&view.perspective, area, pixels.width(), pixels.height(), &seen);
        open = quadsOf(maskQuad_.outline());
    }
    clip = pass.addQuadMask(open, clip);

    pass.raster.advanceLayer(groups);
    BlendGroupStack both = *groups;
    both.groups.emplace_back().mode = kBlendLayer;
    pass.raster.advanceLayer(&both);
    BlendGroupStack inner = both;
    inner.groups.emplace_back();
    draw(&inner, clip);
    both.groups.emplace_back().mode = kBlendAlpha;
    if (flat) {
        mask.drawSurfaceAsFill(pass, area, area, *flat, &both, clip);
    } else {
        maskQuad_.draw(&pass.raster, &mask.output(), &mask.acceleratedCopy_, clip, &both);
    }
}

void CachedPicture::renderInSpace(DisplayObject& object, RenderPass& pass, BlendGroupStack* groups,
                                  FillColorRecord* clip) {
    DisplayObject* const mask = isCutWhenShown(object) ? object.ext->maskLink.get() : nullptr;
    const bool hasRoom = groups->groups.size() + 2 <= BlendGroupStack::kMaxGroups;
    if (mask && hasRoom && masksByAlpha(*mask, object)) {
        return drawMaskedByAlpha(*mask, MaskWay(*mask, object, {}), pass, groups, clip,
                                 [&](auto* inner, auto* open) { drawInSpace(object, pass, inner, open); });
    }
    if (mask) clip = pass.addScriptMask(object, {}, clip);
    drawInSpace(object, pass, groups, clip);
}

void CachedPicture::drawInSpace(DisplayObject& object, RenderPass& pass, BlendGroupStack* groups,
                                FillColorRecord* clip) {
    if (shownArea.intersects(pass.raster.clipSubpixels())) {
        redrawSurface(object);
        space().quad.draw(&pass.raster, &output(), &acceleratedCopy_, clip, groups);
    }
    if (!space().childrenStandApart) return;
    if (has(kScrollRect)) {
        if (shownArea.isEmpty()) return;
        clip = pass.addQuadMask(quadsOf(space().quad.outline()), clip);
    }
    pass.renderChildren(object, {matrix_, colors_, *groups}, clip, nullptr);
}

// Shows the output as a fill of the pass. It fills `area`, of which only `part` is shown. `way` leads from
// there to the surface that is painted.
void CachedPicture::drawSurfaceAsFill(RenderPass& pass, const Rect& area, const Rect& part, Matrix way,
                                      BlendGroupStack* groups, FillColorRecord* clip) {
    Matrix back;
    if (!way.invert(&back)) return;
    const Rect all = inPixels(area), inner = sides_.pixelsBetween(wholePicture(held_.filtered), placeOfBox());
    view_.initView(&output(), inner.width(), inner.height());  // the fill repeats its last pixels beyond it
    view_.lockedPixels = reinterpret_cast<uint8_t*>(pixelAddress(output(), inner.xmin, inner.ymin));
    FillColorRecord* fill = pass.newFill(kBitmapFill);
    setBitmapFill(*fill, ColorTransform(), &view_, Matrix(), true, false);
    // A pixel is read at its middle.
    const auto fixed = [](double value) { return int64_t(std::llround(value * (1 << 16))); };
    const double pixel = look_.units.pixel;
    SampleMatrix& toPicture = fill->data<BitmapFillData>().inverse;
    toPicture.a = fixed(back.getA()), toPicture.b = fixed(back.getB());
    toPicture.c = fixed(back.getC()), toPicture.d = fixed(back.getD());
    toPicture.tx = fixed((back.getA() + back.getC() - 1) / 2 + back.tx / pixel - all.xmin - inner.xmin);
    toPicture.ty = fixed((back.getB() + back.getD() - 1) / 2 + back.ty / pixel - all.ymin - inner.ymin);
    pass.addQuad(transformed(RenderPass::cornersOf(part), way), fill, clip, groups);
}

FillColorRecord* CachedPicture::drawWithoutSurface(RenderPass& pass, BlendGroupStack* groups,
                                                   FillColorRecord* clip) {
    const RenderPass::Quad frame = frameCorners();
    if (has(kScrollRect)) clip = pass.addQuadMask({&frame, 1}, clip);
    if (has(kOpaqueBackground) && !shownArea.isEmpty()) {
        const bool turned = matrix_.isNotAxisAligned();
        Rect area = layout_.picture;
        const Point corner = look_.units.cornerOf(matrix_, layout_.phase);
        area.offset(corner.x, corner.y);
        pass.addQuad(turned ? frame : RenderPass::cornersOf(area),
                     pass.newSolidFill(drawnState.background | kOpaque), clip, groups);
    }
    return clip;
}

// --- Drawing

// The own drawing of an object with a composited picture, without its children, which stand out of its plane.
// It has a flat picture of its own, which is put into perspective and serves however the plane turns.
class CachedPicture::DrawingInSpace {
  public:
    DrawingInSpace(DisplayObject& object, const ColorTransform& colors) {
        Player& player = object.player();
        object.contentBounds(true, &area_);
        if (area_.isEmpty()) return;
        area_.outset(kTwipsPerPixel);  // its sides are smoothed
        Point size;
        double scale = 1;
        for (; size == Point(); scale *= kSmaller) {
            const Point wanted{int32_t(std::ceil(twipsToPixels(area_.width()) * scale)),
                               int32_t(std::ceil(twipsToPixels(area_.height()) * scale))};
            if (player.isBitmapSizeAllowed(wanted.x, wanted.y, owningMovieVersion(object))) size = wanted;
        }
        if (!of(object).fitSurface(&picture_, {0, size.x, 0, size.y}, kPixels32Alpha)) return;

        Raster raster(&player.globals->workerPool());
        beginOffscreenPass(player, raster, *picture_, {0, size.x, 0, size.y});
        const double toX = double(size.x) * raster.scale() / area_.width(),
                     toY = double(size.y) * raster.scale() / area_.height();
        DrawContext context;
        context.colorTransform = colors;
        context.matrix.set(toX, 0, 0, toY, roundToInt(-area_.xmin * toX), roundToInt(-area_.ymin * toY),
                           true);
        object.freeRenderCache();
        object.draw(context, nullptr, false, false);
        raster.addEdges(object.renderEdges, object.fillRecords, nullptr, nullptr);
        raster.flush();
        object.freeRenderCache();
    }
    // `corner` is the point of the window at the corner of the surface.
    void place(DisplayObject& object, Point corner) {
        isSeen_ = false;
        if (!picture_) return;
        Cache3DState::View view = Cache3DState::viewOf(object, corner);
        quad_.matrix = view.toEye;
        Rect seen;
        isSeen_ = quad_.project(&view.perspective, area_, picture_->width(), picture_->height(), &seen);
    }
    void draw(RenderPass& pass, BlendGroupStack* groups, FillColorRecord* clip) {
        if (isSeen_) {
            quad_.draw(&pass.raster, picture_.get(), &copy_, clip, groups);
        } else if (groups) {
            pass.raster.advanceLayer(groups);  // the children form a group of their own
        }
    }

  private:
    static constexpr double kSmaller = 7 / 8.0;

    Rect area_;  // twips
    std::unique_ptr<RasterTarget> picture_;
    ProjectedQuad quad_;
    bool isSeen_ = false;
    AcceleratedCopy copy_;
};

// Draws the dirty parts, and all along each side that may have changed. Answers which pixels it has drawn.
std::vector<Rect> CachedPicture::drawDirtyParts(DisplayObject& object, MaskedBy masked) {
    constexpr int64_t kLeast = 1 << 11;  // to begin a part takes as long as to draw so many pixels
    if (!dirty.count) return {};
    std::vector<Rect> parts;
    Rect all;
    int64_t cost = -kLeast;
    const auto add = [&](const Rect& changed) {
        const Rect pixels = inPixels(changed);
        if (std::ranges::any_of(parts, [&](const Rect& part) { return part.contains(pixels); })) return;
        parts.push_back(pixels);
        all.unionWith(pixels, &all);
        cost += kLeast + int64_t{pixels.width()} * pixels.height();
    };
    dirty.normalize();
    std::for_each(dirty.rects, dirty.rects + dirty.count, add);
    clearDirty();
    const StraightSides::Place place = placeOfBox();
    const std::vector<Rect> sides = sides_.changedParts(place);
    std::ranges::for_each(sides, add);
    if (!sides.empty() && cost >= int64_t{all.width()} * all.height()) parts = {all};

    for (const Rect& pixels : parts) {
        drawContent(object, pixels, masked);
        if (masked == MaskedBy::kPixels) applyMaskAlpha(object, pixels);
        if (!has(kFilters)) acceleratedCopy_.markChanged(pixels);
    }
    sides_.find(object, contextInside().matrix, place, *surface);
    sides_.paint(surface, place, parts);
    return parts;
}

void CachedPicture::redrawSurface(DisplayObject& object) {
    if (redrawing_) return;
    redrawing_ = true;
    const MaskedBy masked = maskedBy(object);
    if (DisplayObject* const mask = object.ext->maskLink; masked == MaskedBy::kPixels && dirty.count)
        of(*mask).redrawSurface(*mask);
    if (const Point by = std::exchange(scrollDelta_, {}); by != Point()) {
        scrollPixels(*surface, by.x, by.y);
        const bool isFiltered = has(kFilters) && !filtersStale_;
        if (isFiltered) scrollPixels(*filterSurface_, by.x, by.y);
        if (isFiltered || !has(kFilters)) acceleratedCopy_.shiftContents(by);
    }

    const std::vector<Rect> parts = drawDirtyParts(object, masked);

    // What several filters hand on to each other is not kept, so they always work on all of the picture.
    if (has(kFilters) && (filtersStale_ || (!parts.empty() && filters_.size() > 1))) {
        applyFilters(object, wholePicture(held_.filtered));
    } else if (has(kFilters)) {
        for (const Rect& pixels : parts) applyFilters(object, filteredPart(pixels));
    }
    filtersStale_ = redrawing_ = false;
}

// --- Copying, or painting as a fill

Rect CachedPicture::boxIn(const Matrix& matrix) const {
    Rect box;
    matrix.transformRect(layout_.box, &box);
    return box;
}

// Whether the picture covers all of the stage, like the background of a movie. Then it hides what was painted
// before, and that need not meet what comes after without lines.
bool CachedPicture::coversStage() const {
    const Movie* const movie = player->rootMovie;
    if (!movie) return false;
    Rect stage;
    player->displayList.stageMatrix.transformRect(movie->frameRect, &stage);
    stage.inset(look_.units.pixel);  // its border may lie between two pixels
    return !stage.isEmpty() && boxIn(matrix_).contains(stage);
}

// Whether the picture is always copied, and not painted as a fill. Copying is fast. But shapes that are
// painted before it and after it no longer meet without lines. So this is for pictures that end on whole
// pixels, and for backgrounds. For a moving picture that is no box the pass decides: see
// RenderPass::countMovedPicture().
bool CachedPicture::isAlwaysCopied() const {
    const auto isWhole = [](double scale) { return std::abs(scale - std::round(scale)) < 0.0001; };
    const FilterScale& scale = look_.units.filterScale;
    const Rect box = boxIn(matrix_);
    return (isWhole(scale.x) && isWhole(scale.y) && look_.units.snapOutward(box) == box) || coversStage();
}

// Whether the picture is a tile of a map: a clip that moves and holds many boxes, and nothing else. All tiles
// are copied, up to the nearest pixel border. Only some would not do, as there are lines between a copied
// tile and one that ends between two pixels. A few panels are no map: they slide more smoothly as fills.
//
// Later updates paint parts of a map, and must treat it as the first one did. So a clip becomes a map only
// when all of it is painted, and when it is none any more, the whole window is painted anew.
bool CachedPicture::isInMap(const DisplayObject& object, RenderPass& pass) const {
    DisplayObject* const clip = object.parent;
    RenderContext& window = *displayList->renderContext;
    if (!clip || pass.raster.target() != window.surface) return false;
    const bool wasMap = clip->hasFlag(DisplayObject::kScrollsAsMap);
    auto& asked = pass.askedClips;
    while (!asked.empty() && !clip->isSelfOrDescendantOf(asked.back())) asked.pop_back();
    if (!asked.empty() && asked.back() == clip) return wasMap;
    asked.push_back(clip);

    constexpr int64_t kMuch = 1 << 17;  // pixels
    constexpr int kMany = 32;
    const auto size = [](const Rect& area) { return int64_t{area.width()} * area.height(); };
    const auto isPainted = [&](const Rect& area) {  // whether this update paints all of it
        int64_t left = size(area);
        for (int i = 0; i < window.dirty.count; ++i) {
            Rect part = inPixels(window.dirty.rects[i]);
            part.intersect(area, &part);
            left -= size(part);
        }
        return left <= 0;
    };
    int64_t pixels = 0;
    int boxes = 0, moved = 0;
    bool isAllPainted = true;
    const auto isBox = [&](DisplayObject& child) {
        if (!child.isRenderedThroughCache() || child.ext->blendMode >= kBlendLayer || child.ext->clipDepth)
            return false;
        CachedPicture& picture = of(child);
        Rect seen;
        picture.inPixels(picture.shownArea)
            .intersect({0, window.surface->width(), 0, window.surface->height()}, &seen);
        if (seen.isEmpty()) return true;
        isAllPainted = isAllPainted && isPainted(seen);
        if (!isAllPainted && !wasMap) return false;
        if (picture.hasSurface()) picture.redrawSurface(child);  // it may be too large for one
        moved += picture.hasMovedSinceDrawn();
        pixels += size(seen);
        ++boxes;
        return picture.sides_.areAllStraight();
    };
    bool isMap = true;
    for (DisplayObject* child = clip->firstChild; child && (isMap || wasMap); child = child->nextSibling)
        if (child->hasFlag(DisplayObject::kVisible)) isMap = isBox(*child) && isMap;
    isMap = isMap && moved * 2 > boxes && boxes >= kMany && pixels >= kMuch;
    if (isMap == wasMap) return isMap;
    if (!isAllPainted) window.addDirty(window.bounds, false);
    clip->flags ^= DisplayObject::kScrollsAsMap;
    return isMap;
}

StraightSides::Place CachedPicture::placeOfBox() const {
    return {bounds, holdsPart() ? Rect() : boxIn(contextInside().matrix), look_.units.pixel};
}

void CachedPicture::addSidesTo(BoxSides* around) const {
    sides_.addTo(around, boxIn(matrix_));
}

void CachedPicture::drawContent(DisplayObject& object, const Rect& pixels, MaskedBy masked) {
    const bool turned = matrix_.isNotAxisAligned();
    const uint32_t background = drawnState.background | kOpaque;
    surface->fillRect(pixels, has(kOpaqueBackground) && !turned ? background : 0);
    raster.setTarget(surface, &pixels, 0);
    raster.reset();
    raster.destinationPainted = true;
    raster.erasesTarget = isTransparent(*surface);

    RenderPass pass(raster);
    FillColorRecord* clip = nullptr;
    if (turned && !layout_.frame.isEmpty()) {
        RenderPass::Quad frame = frameCorners();
        for (Point& corner : frame) corner = {corner.x - surfaceOffset.x, corner.y - surfaceOffset.y};
        if (has(kOpaqueBackground)) pass.addQuad(frame, pass.newSolidFill(background), nullptr, nullptr);
        if (has(kScrollRect)) clip = pass.addQuadMask({&frame, 1}, nullptr);
    }
    if (masked == MaskedBy::kOutlines) clip = pass.addScriptMask(object, surfaceOffset, clip);

    DrawContext context = contextInside();
    Scale9Grid ownGrid;
    const Scale9Grid* grid = prepareScale9Grid(object, around_, contentOffset(), &ownGrid, nullptr);
    const bool isComposited = place && space().mode() == Cache3DState::kComposited;
    if (isComposited) {
        if (!ownDrawing_) ownDrawing_ = std::make_shared<DrawingInSpace>(object, context.colorTransform);
        const Point around = surfaceCornerOf(object);
        ownDrawing_->place(object, {around.x + surfaceOffset.x, around.y + surfaceOffset.y});
    }
    const auto draw = [&](BlendGroupStack* groups, FillColorRecord* open) {
        if (isComposited) {
            if (groups) context.groups = *groups;
            ownDrawing_->draw(pass, groups, open);
            return pass.renderChildren(object, context, open, grid);
        }
        if (object.cacheOwner() == this) {
            if (groups) context.groups = *groups;
            return object.renderContent(pass, context, open, grid);
        }
        object.draw(context, grid, false, false);
        raster.addEdges(object.renderEdges, object.fillRecords, open, groups);
    };
    if (masked == MaskedBy::kPixelsInSpace) {
        DisplayObject& mask = *object.ext->maskLink;
        BlendGroupStack groups;
        drawMaskedByAlpha(mask, MaskWay(mask, object, surfaceOffset), pass, &groups, clip, draw);
    } else {
        draw(nullptr, clip);
    }
    displayList->addFocusRect(&pass, this);
    raster.flush();
}

// Where the corner of an object's output lies: in the picture of `plane`, an object in space around it, or
// with null in the window. In sub-pixels. With `unfiltered` it is the corner of the object's surface.
Point CachedPicture::cornerInPlane(const DisplayObject& object, const DisplayObject* plane, bool unfiltered) {
    Point corner;
    if (plane) corner = plane->ext->bitmapCache->surfaceOffset;
    for (const DisplayObject* above = &object; above != plane; above = above->parent, unfiltered = true) {
        if (!above->wasRenderedThroughCache() || !of(*above).hasSurface()) continue;
        if (above != &object && above->cacheOwner() != &of(*above)) continue;
        const CachedPicture& picture = of(*above);
        const Rect& rect = unfiltered ? picture.held_.picture : picture.held_.filtered;
        const Point origin = picture.look_.units.cornerOf(picture.matrix_, picture.layout_.phase);
        corner = {corner.x + origin.x + rect.xmin, corner.y + origin.y + rect.ymin};
    }
    return corner;
}

// Cuts the pixels that have been drawn with those of the mask's picture.
void CachedPicture::applyMaskAlpha(const DisplayObject& object, const Rect& pixels) {
    const DisplayObject& maskObject = *object.ext->maskLink;
    const CachedPicture& mask = of(maskObject);
    const Point from = cornerInPlane(object, nullptr, true), to = cornerInPlane(maskObject, nullptr, false);
    const Point place{(to.x - from.x) / look_.units.pixel, (to.y - from.y) / look_.units.pixel};
    Rect open, closed[4];
    pixels.intersect(rectAt(place, mask.wholePicture(mask.held_.filtered)), &open);
    for (int i = subtractRect(open, pixels, closed); i-- > 0;) surface->fillRect(closed[i], 0);
    for (int32_t y = open.ymin; y < open.ymax; ++y) {
        const uint32_t* alphas = pixelAddress(mask.output(), open.xmin - place.x, y - place.y);
        uint32_t* row = pixelAddress(*surface, open.xmin, y);
        for (int32_t x = 0, width = open.width(); x < width; ++x) {
            if (const uint32_t alpha = alphaOf(alphas[x]); alpha != 255)
                row[x] = scalePixelBy256ths(row[x], alpha);
        }
    }
}

void CachedPicture::applyFilters(const DisplayObject& object, const Rect& wanted) {
    const FilterScale scale = look_.units.filterScale;
    std::unique_ptr<RasterTarget> between;
    const RasterTarget* source = surface;
    Rect picture = wholePicture(held_.picture);
    for (size_t i = 0; i < filters_.size(); ++i) {
        const Rect covered = filters_[i].generateFilterRect(picture, picture, 1, scale);
        const bool isLast = i + 1 == filters_.size();
        std::unique_ptr<RasterTarget> next;
        if (!isLast && !(next = makeSurface(covered.width(), covered.height(), kPixels32Alpha))) return;

        FilterJob job(*source, picture, isLast ? *filterSurface_ : *next, {-covered.xmin, -covered.ymin});
        job.setPlayer(*player);
        job.player = nullptr;  // the picture has a size that is allowed: it is not checked again
        job.movieVersion = owningMovieVersion(object);
        job.scale = scale;
        job.sourceBounds = picture;
        job.destBounds = picture = rectAt({}, covered);
        if (isLast) {
            job.wanted = wanted;
            Rect around[4];  // what the source does not cover: a filter that only copies would not clear that
            for (int k = subtractRect(rectAt(job.destPoint, job.sourceBounds), wanted, around); k-- > 0;)
                filterSurface_->fillRect(around[k], 0);
        }
        if (!filters_[i].apply(job)) {  // better the object without the filter than none
            Rect part = job.wanted;
            part.offset(covered.xmin, covered.ymin);
            part.intersect(job.sourceBounds, &part);
            copyPixels(*source, *job.destination, part, {part.xmin - covered.xmin, part.ymin - covered.ymin});
        }
        between = std::move(next);
        source = between.get();
    }
    colorTransform(*filterSurface_, wanted, colors_, &player->globals->workerPool());
    acceleratedCopy_.markChanged(wanted);
}

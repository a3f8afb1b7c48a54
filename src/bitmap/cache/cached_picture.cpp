#include "bitmap/cache/cached_picture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <utility>

#include "bitmap/data/pixel_ops.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/mask_way.h"
#include "player/core/messages.h"
#include "player/core/player.h"

namespace {

constexpr uint32_t kOwnChanges = DisplayObject::kChanged | DisplayObject::kPixelsChanged;

// Whether an object draws something itself. A clip only shows its children, which tell of their changes
// themselves, unless a script has drawn in the clip.
bool hasOwnContent(const DisplayObject& object) {
    return !object.isClip() || object.ext->graphics;
}

// Counts its memory, for CachedPicture::mostBytes.
class PictureSurface final : public SoftwareSurface {
  public:
    static std::unique_ptr<RasterTarget> make(int32_t width, int32_t height, PixelFormat format) {
        const int64_t bytes = int64_t{width} * height * 4;
        if (bytesInUse + bytes > CachedPicture::mostBytes) return nullptr;
        auto surface = std::make_unique<PictureSurface>(width, height, format);
        return surface->allocate() ? std::move(surface) : nullptr;
    }
    PictureSurface(int32_t width, int32_t height, PixelFormat format)
        : SoftwareSurface(width, height, format), bytes_(int64_t{width} * height * 4) {
        bytesInUse += bytes_;
    }
    ~PictureSurface() override { bytesInUse -= bytes_; }

  private:
    static inline int64_t bytesInUse = 0;
    const int64_t bytes_;
};

bool holdsText(DisplayObject& root) {
    DisplayObject* object = &root;
    while (object && !object->isTextField()) object = object->nextInTree(&root);
    return object;
}

bool differByPlaceOnly(const Matrix& a, const Matrix& b) {
    return a.getA() == b.getA() && a.getB() == b.getB() && a.getC() == b.getC() && a.getD() == b.getD();
}

// The object's colours have changed, perhaps by those of an object around it. A mask now lets more or less
// through, and the picture that it cuts must know that.
void tellMaskedPicture(const DisplayObject& object) {
    const DisplayObject* masked =
        object.hasFlag(DisplayObject::kIsMask) ? object.ext->maskLink.get() : nullptr;
    if (masked && masked->isRenderedThroughCache() && !object.isSelfOrDescendantOf(masked))
        masked->ext->bitmapCache->maskChanged = true;
}

// The colour transform that a mask has when it cuts a picture. Objects around both do not count: they change
// the colours of the picture itself.
ColorTransform colorsOfMask(const DisplayObject& mask) {
    const DisplayObject& masked = *mask.ext->maskLink;
    ColorTransform colors;
    for (const DisplayObject* object = &mask; object && !masked.isSelfOrDescendantOf(object);
         object = object->parent) {
        ColorTransform outer = object->ext->colorTransform;
        outer.concat(colors);
        colors = outer;
    }
    return colors;
}

// Adds room around a part, up to the next 1024 pixels. So a strip that rolls by is drawn anew only now and
// then.
Rect withRoom(const Rect& part) {
    const int32_t room = wholePixelsToTwips(256), step = wholePixelsToTwips(1024);
    const auto down = [&](int32_t side) { return int32_t(std::floor((double(side) - room) / step)) * step; };
    return {down(part.xmin), -down(-part.xmax), down(part.ymin), -down(-part.ymax)};
}

// The part of a picture to be held while `seen` is in sight. It is larger by a step, and so stays the same
// until the picture has moved by that much. Its size never changes, so that the pixels that stay in it can be
// moved. Empty: the picture is not near.
Rect partAround(const Rect& seen, const Rect& picture, int32_t step) {
    const auto down = [=](int32_t side) { return int32_t(std::floor(double(side) / step)) * step; };
    Rect part{down(seen.xmin), 0, down(seen.ymin), 0};
    part.xmax = part.xmin + seen.width() + step;
    part.ymax = part.ymin + seen.height() + step;
    if (!part.intersects(picture)) return {};
    const int32_t width = std::min(part.width(), picture.width()),
                  height = std::min(part.height(), picture.height());
    part.xmin = std::clamp(part.xmin, picture.xmin, picture.xmax - width);
    part.ymin = std::clamp(part.ymin, picture.ymin, picture.ymax - height);
    return {part.xmin, part.xmin + width, part.ymin, part.ymin + height};
}

// Whether a surface may be so large. Movies may have no such pictures, but a window may enlarge them.
bool isAffordable(const Rect& pixels) {
    constexpr int32_t kMostSide = 1 << 14;
    constexpr int64_t kMostPixels = 1 << 26;
    return pixels.width() <= kMostSide && pixels.height() <= kMostSide &&
           int64_t{pixels.width()} * pixels.height() <= kMostPixels;
}

}  // namespace

CachedPicture& CachedPicture::of(const DisplayObject& object) {
    return static_cast<CachedPicture&>(*object.ext->bitmapCache);
}

bool CachedPicture::setFilters(const DisplayObjectFilterList* filters) {
    const DisplayObjectFilterList none;
    if (!filters) filters = &none;
    const bool differ = !filters_.equals(*filters);
    // Filters that read a bitmap may be equal though it shows something else now. Scripts set such a filter
    // again to have the bitmap read anew.
    const bool readsBitmaps = filters_.readsBitmaps();
    filters_.assign(*filters);  // scripts read what they have set, though it may look the same
    if (differ || readsBitmaps) {
        filtersStale_ = contentStale = true;
        ++filterChanges;
    }
    state.setUse(kFilters, !filters_.empty());
    return differ;
}

// --- The update

CachedPicture::Look CachedPicture::lookOf(const DisplayObject& object, const DrawContext& context) const {
    const Matrix& m = context.matrix;
    Look look;
    look.a = m.getA(), look.b = m.getB(), look.c = m.getC(), look.d = m.getD();
    look.units = PictureLayout::Units::of(object);
    look.quality = displayList->raster->qualityFlags;
    look.asPaths = displayList->vectorOutput;
    look.scale9Grid = object.ext->scale9Grid;
    if (place) look.mode = space().mode();
    look.state = state;
    look.state.scrollX = look.state.scrollY = 0;
    if (filters_.empty()) look.shapeColors = context.colorTransform;
    return look;
}

void CachedPicture::setScale(int32_t pixel) {
    raster.setTarget(surface, nullptr, pixel);
}

// A layout for which the eye or masks outside count holds only until something scrolls.
const PictureLayout* CachedPicture::measuredLayout(const Matrix& matrix,
                                                   const PictureLayout::Phase& phase) const {
    for (const Measured& m : measured_) {
        if (m.update == updates_ && m.layout.phase == phase && differByPlaceOnly(m.matrix, matrix) &&
            ((!m.layout.eye && !m.layout.masks) || m.scrolls == scrolls_))
            return &m.layout;
    }
    return nullptr;
}

void CachedPicture::keepMeasured(const Matrix& matrix, const PictureLayout& layout) {
    measured_[1] = measured_[0];
    measured_[0] = {layout, matrix, updates_, scrolls_};
}

bool CachedPicture::hasChangedInside(const DisplayObject& object) const {
    return contentStale || object.hasFlag(DisplayObject::kDescendantChanged) ||
           ((object.flags & kOwnChanges) && hasOwnContent(object));
}

Rect CachedPicture::boxIfUnchanged(const DisplayObject& object) const {
    return hasSurface() && !hasChangedInside(object) ? layout_.box : Rect();
}

const PictureLayout* CachedPicture::layoutIfUnchanged(const DisplayObject& object, const Matrix& m,
                                                      const PictureLayout::Units& units) const {
    const bool sameLook = state == drawnState && units == look_.units && m.getA() == look_.a &&
                          m.getB() == look_.b && m.getC() == look_.c && m.getD() == look_.d &&
                          object.ext->scale9Grid == look_.scale9Grid;
    return hasSurface() && !hasChangedInside(object) && sameLook && layout_.standsAlone() ? &layout_
                                                                                          : nullptr;
}

bool CachedPicture::update(DisplayObject& object, const DrawContext& parentContext, RenderContext& target,
                           bool changed, bool shown) {
    if (!openUpdates_++) ++updates_;
    DrawContext context = parentContext;
    context.enter(object);
    if (DrawContext::takesColorsAsWhole(object)) context.colorTransform.setIdentity();
    if (object.hasFlag(DisplayObject::kIsMask)) context.colorTransform = colorsOfMask(object);
    around_ = parentContext.matrix;
    bool isLimited = false;  // its limits may be others now
    if (place) {
        isLimited = space().limits != Cache3DState::Limits();
        const bool mayHaveGrown =
            !hasSurface() || isLimited || !layout_.standsAlone() || hasChangedInside(object);
        mayHaveGrown ? fitInSpace(object, target) : space().chooseMode(object);
        around_ = context.matrix = space().contentMatrix(object, surfaceCornerOf(object));
    }
    const Look look = lookOf(object, context);
    const bool hadSurface = hasSurface();
    const Rect oldArea = shownArea, oldSeenArea = seenArea_;
    const bool showsOther = hadSurface ? (object.flags & kOwnChanges) && hasOwnContent(object) : changed;
    const bool looksOtherwise = look != look_ || showsOther;
    Look unturned = look;  // the object's own drawing lies in its plane, and does not change when that turns
    unturned.a = look_.a, unturned.b = look_.b, unturned.c = look_.c, unturned.d = look_.d;
    if (unturned != look_ || showsOther) ownDrawing_.reset();
    bool stale = (std::exchange(maskChanged, false) && !isWhole_) || looksOtherwise;
    // The update must also reach things in the picture that do not just move with it.
    const bool goesOn = changed && (layout_.masksOutside || look.mode == Cache3DState::kLayers);
    if (context.colorTransform != colors_) {
        filtersStale_ = true;
        tellMaskedPicture(object);
    }
    look_ = look;
    matrix_ = context.matrix;
    colors_ = context.colorTransform;
    drawnState = state;
    setScale(look.units.pixel);
    raster.qualityFlags = look.quality;

    const Point scrolled = scrolledBy(matrix_);
    const Point scrollStep{scrollOffset.x - scrolled.x, scrollOffset.y - scrolled.y};
    scrollOffset = scrolled;
    if (scrollStep != Point()) ++scrolls_;

    const Rect oldBox = layout_.box;
    if (stale || isLimited || contentStale || object.hasFlag(DisplayObject::kDescendantChanged) ||
        !layout_.standsAlone())
        stale = measure(object, stale);
    if (object.ext->maskLink || isWhole_) stale = chooseWhole(object, looksOtherwise, stale);
    const Held held = std::exchange(held_, partToHold(object, target));
    const bool hasMoved = !stale && scrollStep == Point() && movePart(object, held);
    if (!hasMoved) stale |= held_.picture != held.picture;
    if (stale || (!hasMoved && held_.filtered != held.filtered)) {
        if (goesWithoutSurface(object) || !allocateSurfaces()) dropSurfaces();
        stale |= hasSurface() != hadSurface;
        filtersStale_ = true;
    }
    if (!stale && scrollStep != Point()) stale = !scroll(object, scrollStep);
    if (stale) scrollDelta_ = {};
    if (stale || layout_.box != oldBox) addDirty(bounds, false);

    placePicture(object);
    seenArea_ =
        isWhole_ ? PictureLayout::seenThroughMask(object, around_, shownArea, look_.units) : shownArea;
    // An object without a surface and a background shows nothing itself, and its children mark what they
    // cover.
    const bool showsItself = hadSurface || hasSurface() || has(kOpaqueBackground);
    if (changed || shown != shown_ || (showsItself && (stale || shownArea != oldArea))) {
        if (shown_) object.renderContext->addDirty(oldSeenArea, true);
        if (shown) target.addDirty(seenArea_, true);
    }
    shown_ = shown;
    return hasSurface() ? stale || goesOn : hadSurface;
}

void CachedPicture::placePicture(DisplayObject& object) {
    const Point corner = look_.units.cornerOf(matrix_, layout_.phase);
    shownArea = hasSurface() ? held_.filtered : layout_.filtered;
    shownArea.offset(corner.x, corner.y);
    surfaceOffset = {};
    if (hasSurface()) {
        surfaceOffset = {matrix_.tx - layout_.phase.x + held_.picture.xmin,
                         matrix_.ty - layout_.phase.y + held_.picture.ymin};
    }
    if (!isProjected() || shownArea.isEmpty()) return;
    Cache3DState::View view = space().pictureView(object, surfaceCornerOf(object));
    if (!hasSurface()) {
        shownArea = view.project(layout_.filteredInTwips(look_.units));
        return;
    }
    const Rect pixels = wholePicture(held_.filtered);
    space().quad.matrix = view.toEye;
    if (!space().quad.project(&view.perspective, layout_.filteredInTwips(look_.units), pixels.width(),
                              pixels.height(), &shownArea))
        shownArea.setEmpty();
}

// Measures the picture, and answers whether it must be drawn anew. With `stale` that is known before. A
// picture that is drawn anew takes the phase that the object has now.
bool CachedPicture::measure(DisplayObject& object, bool stale) {
    const PictureLayout::Units& units = look_.units;
    const PictureLayout::Phase phase = units.phaseOf(matrix_);
    PictureLayout layout = PictureLayout::of(object, around_, stale ? phase : layout_.phase, units);
    if (!stale) {
        stale = layout.picture != layout_.picture || layout.frame != layout_.frame ||
                layout.eye != layout_.eye || layout.masks != layout_.masks;
        if (stale && layout.phase != phase) layout = PictureLayout::of(object, around_, phase, units);
    }
    if (layout.box != layout_.box) sides_.boxHasChanged();
    layout_ = std::move(layout);
    return stale;
}

// --- Below a mask

// Whether the mask could cut the picture when it is shown. Filters and a background need it cut before, as
// they follow the outline that the mask leaves. A mask with a picture of its own cuts pixels, not outlines.
bool CachedPicture::canBeWhole(const DisplayObject& object) const {
    const DisplayObject* const mask =
        object.hasFlag(DisplayObject::kIsMask) ? nullptr : object.ext->maskLink.get();
    return mask && state.uses == kCacheAsBitmap && !mask->isRenderedThroughCache() &&
           !mask->isSelfOrDescendantOf(&object) && !MaskWay::isNeeded(*mask, object);
}

void CachedPicture::measureAs(DisplayObject& object, bool whole) {
    isWhole_ = isNewlyWhole_ = whole;
    maskMoves_ = 0;
    measured_ = {};
    measure(object, true);
}

// Decides whether a picture below a mask is kept whole: see cached_picture.h. Answers whether it must be
// drawn anew.
bool CachedPicture::chooseWhole(DisplayObject& object, bool looksOtherwise, bool stale) {
    constexpr int32_t kMostMoves = 1 << 12;
    const bool changesTooMuch = std::exchange(changesOutOfSight_, false) || (stale && !looksOtherwise);
    if (isWhole_ && (stale || changesTooMuch || !canBeWhole(object))) {
        if (changesTooMuch) movesUntilWhole_ = std::min(movesUntilWhole_ * 2, kMostMoves);
        measureAs(object, false);
        return true;
    }
    if (!stale) return false;
    maskMoves_ = looksOtherwise || !hasSurface() ? 0 : maskMoves_ + 1;
    if (maskMoves_ < movesUntilWhole_ || !canBeWhole(object)) return true;
    measureAs(object, true);
    if (layout_.masks || !isSizeAllowed(object, layout_)) measureAs(object, false);
    return true;
}

DrawContext CachedPicture::contextInside() const {
    DrawContext context{matrixOfContent(), look_.shapeColors, {}};
    moveContent(&context.matrix);
    return context;
}

// Marks what has changed in the picture as changed in the surface around it, too.
void CachedPicture::endUpdate(DisplayObject& object) {
    --openUpdates_;
    contentStale = false;
    if (!hasSurface() || !dirty.count) return;
    const StraightSides::Place place = placeOfBox();
    sides_.touch(dirty, place);
    if (!shown_) return;
    if (isProjected()) return object.renderContext->addDirty(shownArea, true);
    const auto size = [](const Rect& area) { return int64_t{area.width()} * area.height(); };
    int64_t outOfSight = 0;
    const auto markAround = [&](const Rect& changed) {
        Rect part = filteredPart(inPixels(changed));
        if (part.isEmpty()) return;
        raster.scaleRectToSubpixels(&part);
        part.offset(shownArea.xmin, shownArea.ymin);
        Rect seen;
        part.intersect(seenArea_, &seen);
        outOfSight += size(part) - size(seen);
        if (!seen.isEmpty()) object.renderContext->addDirty(part, false);
    };
    std::for_each(dirty.rects, dirty.rects + dirty.count, markAround);
    // The kind of a side may have changed. That shows only where the box ends between two pixels.
    const Rect box = boxIn(matrix_);
    const bool isOnPixels = look_.units.snapOutward(box) == box && !hasMovedSinceDrawn();
    if (!isOnPixels) std::ranges::for_each(sides_.changedParts(place), markAround);
    const bool isNew = std::exchange(isNewlyWhole_, false);
    changesOutOfSight_ = isWhole_ && !isNew && outOfSight > size(seenArea_);
}

// --- Scrolling

// The scroll rectangle has moved. Moves the pixels that stay in sight by `step`, so that only the others must
// be drawn. False: all must be.
bool CachedPicture::scroll(DisplayObject& object, Point step) {
    if (!hasSurface() || matrix_.isNotAxisAligned() || hasOwnContent(object) || !layout_.standsAlone() ||
        holdsParts(object) || !movePixels(object, step))
        return false;
    filtersStale_ = true;
    return true;
}

// The surfaces are to hold another part of the picture: see partToHold(). Moves the pixels that are in both
// parts, so that only the others must be drawn. False: all must be.
bool CachedPicture::movePart(DisplayObject& object, const Held& before) {
    const Point step{before.picture.xmin - held_.picture.xmin, before.picture.ymin - held_.picture.ymin};
    Held moved = held_;
    moved.picture.offset(step.x, step.y);
    moved.filtered.offset(step.x, step.y);
    if (step == Point() || moved != before || !hasSurface() || !layout_.standsAlone() || holdsParts(object) ||
        !movePixels(object, step))
        return false;
    object.freeRenderCache();
    object.drawnBounds.offset(step.x, step.y);
    return true;
}

// Moves the pixels of the surface by `step`, in sub-pixels, when it is next drawn. Dirty parts move with
// them, and what comes into sight is dirty, too. False: no pixel stays in sight.
bool CachedPicture::movePixels(DisplayObject& object, Point step) {
    Rect kept = bounds;
    kept.offset(step.x, step.y);
    if (!kept.intersects(bounds)) return false;

    const DirtyRegion pending = dirty;
    clearDirty();
    for (int i = 0; i < pending.count; ++i) {
        Rect moved = pending.rects[i];
        moved.offset(step.x, step.y);
        addDirty(moved, false);
    }
    Rect uncovered[4];
    for (int i = subtractRect(kept, bounds, uncovered); i-- > 0;) addDirty(uncovered[i], false);
    const int32_t pixel = look_.units.pixel;
    scrollDelta_ = {scrollDelta_.x + step.x / pixel, scrollDelta_.y + step.y / pixel};
    moveCachedDescendants(object, step);
    return true;
}

// Whether a picture in the object holds only a part of itself. What scrolls into sight may then be missing in
// it.
bool CachedPicture::holdsParts(DisplayObject& object) {
    DisplayObject* inner = object.firstChild;
    while (inner && !(inner->wasRenderedThroughCache() && of(*inner).holdsPart()))
        inner = inner->nextInTree(&object);
    return inner;
}

// The content of the object has moved in its surface. Moves what is kept of the places of all that is in it.
void CachedPicture::moveCachedDescendants(DisplayObject& object, Point by) {
    for (DisplayObject* inner = object.firstChild; inner;) {
        CachedPicture* const picture = inner->wasRenderedThroughCache() ? &of(*inner) : nullptr;
        if (picture) picture->moveBy(by);
        // What is in a surface of its own does not move there.
        const bool isElsewhere = picture && picture->hasSurface();
        if (!isElsewhere) {
            inner->freeRenderCache();
            inner->drawnBounds.offset(by.x, by.y);
        } else {
            inner->freeRenderCacheTree();  // outlines that are kept for its use as a mask have moved
        }
        inner = inner->nextInTree(&object, isElsewhere);
    }
}

void CachedPicture::moveBy(Point by) {
    for (Matrix* matrix : {&around_, &matrix_}) {
        matrix->tx += by.x;
        matrix->ty += by.y;
    }
    shownArea.offset(by.x, by.y);
    seenArea_.offset(by.x, by.y);
    if (hasSurface()) surfaceOffset = {surfaceOffset.x + by.x, surfaceOffset.y + by.y};
}

// --- Surfaces

// Whether a movie may have a picture of that size, also with what its filters add. `enlarged` tells by how
// much the window has enlarged it, which then does not count.
bool CachedPicture::isSizeAllowed(const DisplayObject& object, const PictureLayout& layout,
                                  FilterScale enlarged) const {
    const auto pixels = [&](int32_t side, double scale) {
        const int32_t rounding = scale > 1 || !layout.box.isEmpty() ? 2 : 0;
        return int32_t((side / raster.scale() - rounding) / std::max(scale, 1.0));
    };
    return std::ranges::all_of(std::array{layout.picture, layout.filtered}, [&](const Rect& r) {
        return player->isBitmapSizeAllowed(pixels(r.width(), enlarged.x), pixels(r.height(), enlarged.y),
                                           owningMovieVersion(object));
    });
}

// Whether the picture is too large only because a window or paper enlarges it, and still needed: without it,
// its filters or a soft mask would be missing.
bool CachedPicture::isOnlyEnlarged(const DisplayObject& object) const {
    const DisplayObject* const other = object.ext->maskLink;  // its mask, or what it masks
    const bool isNeeded = has(kFilters) || (other && other->isRenderedThroughCache());
    return isNeeded && !place && !planeAround(object) && !isSizeAllowed(object, layout_) &&
           isSizeAllowed(object, layout_, look_.units.filterScale);
}

// The part of the picture that the surfaces are to hold: all of it, unless only a window has made it too
// large. Then it is what can be seen in `target`, the surface around it, with what the filters need for that.
CachedPicture::Held CachedPicture::partToHold(const DisplayObject& object,
                                              const RenderContext& target) const {
    const Held all{layout_.picture, layout_.filtered};
    const DisplayObject* const other = object.ext->maskLink;
    const bool isSeenElsewhere = other && (!other->parent || other->parent->cacheOwner() != &target);
    if (!isOnlyEnlarged(object) || isSeenElsewhere || filters_.countFromCorner()) return all;

    const FilterScale scale = look_.units.filterScale;
    Rect reach = filters_.influence({0, 1, 0, 1}, scale);
    if (other && other->isRenderedThroughCache()) reach = of(*other).filters_.influence(reach, scale);
    const int32_t pixel = look_.units.pixel;
    Rect part = target.bounds;
    part.outset(std::max({-reach.xmin, reach.xmax, -reach.ymin, reach.ymax}) * pixel);
    const Point corner = look_.units.cornerOf(matrix_, layout_.phase);
    part.offset(-corner.x, -corner.y);
    // What several filters hand on to each other is not kept. So they work on all of the part after each
    // step, and longer steps are better.
    const int32_t step = filters_.size() > 1 ? 1024 : 128;
    Held held{partAround(part, layout_.picture, step * pixel), {}};
    if (!held.picture.isEmpty()) held.filtered = filters_.generateFilterRect(held.picture, pixel, scale);
    return held;
}

void CachedPicture::warnOfSize(Message message, const PictureLayout& layout) {
    if (std::exchange(warned_, true)) return;
    const int32_t pixel = raster.scale();
    player->logMessage(Player::kError, message, std::to_string(layout.filtered.width() / pixel).c_str(),
                       std::to_string(layout.filtered.height() / pixel).c_str());
}

// Whether the object does without a surface: no use of it needs one, or it can have none.
bool CachedPicture::goesWithoutSurface(const DisplayObject& object) {
    if (failed_ || look_.asPaths || !(state.uses & (kCacheAsBitmap | kFilters | kInSpace))) return true;
    if (isSizeAllowed(object, layout_) || isOnlyEnlarged(object)) {
        warned_ = warned_ && place;
        return !isAffordable(wholePicture(held_.filtered));
    }
    if (has(kFilters)) warnOfSize(Message::kPictureTooLarge, layout_);
    return true;
}

// Limits the picture of an object in space to a size that movies may have. The object cannot do without one:
// only a picture can be put into perspective.
void CachedPicture::fitInSpace(DisplayObject& object, const RenderContext& target) {
    Cache3DState::Limits limits;
    PictureLayout layout = layoutWithin(object, limits);
    if (isSizeAllowed(object, layout)) {
        warned_ = false;
        return;
    }
    warnOfSize(Message::kBitmapTooLarge, layout);
    if (space().mode() == Cache3DState::kComposited) {
        limits.cannotCompose = true;
        layout = layoutWithin(object, limits);
        if (isSizeAllowed(object, layout)) return;
    }
    limits.part = partInSight(object, target);
    layout = layoutWithin(object, limits);
    if (isSizeAllowed(object, layout)) return;

    constexpr float kStep = 7 / 8.0f;
    constexpr int32_t kMargin = 16;  // the smoothed sides do not shrink with the rest
    const auto pixels = [&](int32_t side, float scale) {
        return int32_t(float(side / raster.scale()) * scale) + kMargin;
    };
    const bool isEven = holdsText(object);  // the width of letters follows from their height
    for (FloatPoint& resolution = limits.resolution;;) {
        const int32_t width = pixels(layout.filtered.width(), resolution.x),
                      height = pixels(layout.filtered.height(), resolution.y);
        if (player->isBitmapSizeAllowed(width, height, owningMovieVersion(object))) break;
        if (isEven || width > height) resolution.x *= kStep;
        if (isEven || width <= height) resolution.y *= kStep;
    }
    layoutWithin(object, limits);
}

// Sets the limits of an object in space, and measures it with them.
PictureLayout CachedPicture::layoutWithin(DisplayObject& object, const Cache3DState::Limits& limits) {
    if (limits != space().limits) measured_ = {};
    space().limits = limits;
    space().chooseMode(object);
    const PictureLayout::Units units = PictureLayout::Units::of(object);
    setScale(units.pixel);
    const Matrix around = space().contentMatrix(object, surfaceCornerOf(object));
    return PictureLayout::of(object, around, units.phaseOf(around), units);
}

// The part of the object's plane that is seen in `target`, in twips and with room around it. Empty: that has
// no end, as the plane goes on to the horizon.
Rect CachedPicture::partInSight(DisplayObject& object, const RenderContext& target) const {
    constexpr int32_t kFar = 1 << 24;
    const Point corner = surfaceCornerOf(object);
    Rect part;
    for (int i = 0; i < 4; ++i) {
        Point at = target.bounds.getCorner(i);
        at = {at.x + corner.x, at.y + corner.y};
        Matrix toPlane;
        if (!space().lookInto(object, PlaceInSpace::kChildren, &toPlane, &at) || !toPlane.invert(&toPlane))
            return {};
        toPlane.transformPoint(at, &at);
        if (std::max(std::abs(int64_t{at.x}), std::abs(int64_t{at.y})) > kFar) return {};
        part.includePoint(at);
    }
    return withRoom(part);
}

// Makes a surface for the picture. The old one stays while the picture fits and fills three quarters of it.
// False: there is no memory.
bool CachedPicture::fitSurface(std::unique_ptr<RasterTarget>* target, const Rect& picture,
                               PixelFormat format) {
    int32_t width = picture.width(), height = picture.height();
    if (const RasterTarget* old = target->get()) {
        const bool fits = width <= old->width() && height <= old->height() && format == old->pixelFormat();
        if (fits && int64_t{old->width()} * old->height() * 3 <= int64_t{width} * height * 4) return true;
        // A picture that has changed its size will do so again: leave room.
        width += width / 12;
        height += height / 12;
    }
    target->reset();
    acceleratedCopy_ = {};
    *target = PictureSurface::make(width, height, format);
    return *target != nullptr;
}

bool CachedPicture::allocateSurfaces() {
    if (held_.picture.isEmpty()) return false;
    const bool opaque = !has(kFilters) && has(kOpaqueBackground) && !matrix_.isNotAxisAligned();
    if (!has(kFilters) && filterSurface_) {
        filterSurface_.reset();
        acceleratedCopy_ = {};
    }
    failed_ = !fitSurface(&shapeSurface_, wholePicture(held_.picture), opaque ? kPixels32 : kPixels32Alpha) ||
              (has(kFilters) && !fitSurface(&filterSurface_, wholePicture(held_.filtered), kPixels32Alpha));
    if (failed_) return false;
    setSurface(shapeSurface_.get());
    return true;
}

void CachedPicture::dropSurfaces() {
    shapeSurface_.reset();
    filterSurface_.reset();
    ownDrawing_.reset();
    acceleratedCopy_ = {};
    setSurface(nullptr);
}

void CachedPicture::setSurface(RasterTarget* target) {
    surface = target;
    surfaceNotOwned = true;
    trackingEnabled = target;
    pixelFormat = target ? target->pixelFormat() : kNoPixelFormat;
    raster.setTarget(target, nullptr, 0);
    const Rect all{0, held_.picture.width(), 0, held_.picture.height()};
    if (!target || all != bounds) clearDirty();
    bounds = all;
}

void CachedPicture::releaseSurfaces() {
    dropSurfaces();
    surfaceOffset = {};
    look_ = {};
}

// --- Geometry

Rect CachedPicture::inPixels(const Rect& subpixels) const {
    Rect pixels = look_.units.snapOutward(subpixels);
    if (!pixels.isEmpty()) raster.scaleRectToPixels(&pixels);
    return pixels;
}

Rect CachedPicture::wholePicture(const Rect& subpixels) const {
    return {0, subpixels.width() / look_.units.pixel, 0, subpixels.height() / look_.units.pixel};
}

// The pixels of the output that change with these pixels of the surface. Those that filters add around the
// picture go with its outermost ones.
Rect CachedPicture::filteredPart(const Rect& changedPixels) const {
    const int32_t pixel = look_.units.pixel;
    Rect part = filters_.influence(changedPixels, look_.units.filterScale);
    if (part.isEmpty()) return part;
    part.offset((held_.picture.xmin - held_.filtered.xmin) / pixel,
                (held_.picture.ymin - held_.filtered.ymin) / pixel);
    const Rect all = wholePicture(held_.picture), output = wholePicture(held_.filtered);
    if (changedPixels.xmin <= all.xmin) part.xmin = output.xmin;
    if (changedPixels.xmax >= all.xmax) part.xmax = output.xmax;
    if (changedPixels.ymin <= all.ymin) part.ymin = output.ymin;
    if (changedPixels.ymax >= all.ymax) part.ymax = output.ymax;
    part.intersect(output, &part);
    return part;
}

// The corners of the layout's frame, in the surface around the object.
RenderPass::Quad CachedPicture::frameCorners() const {
    const Matrix matrix = matrixOfContent();
    RenderPass::Quad corners = RenderPass::cornersOf(layout_.frame);
    for (Point& corner : corners) matrix.transformPoint(corner, &corner);
    return corners;
}

bool CachedPicture::hasMovedSinceDrawn() const {
    return layout_.phase != look_.units.phaseOf(matrix_);
}

// From the object to the surface around it. Where there is a picture, the object lies in it at the phase at
// which it was drawn.
Matrix CachedPicture::matrixOfContent() const {
    Matrix matrix = matrix_;
    if (hasSurface()) layout_.phase.putInto(&matrix);
    return matrix;
}

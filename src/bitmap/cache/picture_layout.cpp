#include "bitmap/cache/picture_layout.h"

#include <array>

#include "bitmap/cache/cache_3d_state.h"
#include "bitmap/cache/cached_picture.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/fading.h"
#include "display/drawing/mask_way.h"
#include "foundation/digest.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "raster/matrix4.h"
#include "text/classic/text_field.h"

namespace {

using Phase = PictureLayout::Phase;

Matrix concat(Matrix first, Matrix next) {
    first.concat(next, &first);
    return first;
}

// The area that an object leaves open as a mask. Scroll rectangles in the object do not count for that.
Rect outlineBounds(DisplayObject& object, const Matrix& around) {
    Rect bounds;
    if (object.has3DTransform() || object.player().stackExhausted()) return bounds;
    const Matrix matrix = concat(object.matrix, around);
    object.boundsThroughMatrix(matrix, &bounds);
    for (DisplayObject* child = object.firstChild; child; child = child->nextSibling)
        bounds.unionWith(outlineBounds(*child, matrix), &bounds);
    return bounds;
}

// Whether an object is a text that does not fill its field. Only a background does: see isTextWithGround().
bool isText(const DisplayObject& object) {
    return (object.isTextField() || (object.character && object.character->kind == kStaticTextKind)) &&
           !isTextWithGround(object);
}

Rect filledBoxIn(DisplayObject& child, const Matrix& around);

// What the shapes and bitmaps in an object cover. `toOut` leads from the object to where that is measured.
Rect filledBox(DisplayObject& object, const Matrix& toOut) {
    Rect box;
    object.contentBounds(true, &box);
    toOut.transformRect(box, &box);
    if (isTextWithGround(object) || object.player().stackExhausted()) return box;
    const DisplayObject* layer = nullptr;  // a mask for the children above it, up to its clipDepth
    Rect open;                             // what it shows of them
    for (DisplayObject* child = object.firstChild; child; child = child->nextSibling) {
        if (layer && child->depth > layer->ext->clipDepth) layer = nullptr;
        if (!isSeenInBox(*child) || child->hasFlag(DisplayObject::kIsMask)) continue;
        Rect part = filledBoxIn(*child, toOut);
        if (child->ext->clipDepth) {
            open = part;
            layer = child;
            continue;
        }
        if (layer) part.intersect(open, &part);
        if (DisplayObject* const mask = child->ext->maskLink; mask && mask->parent == &object)
            part.intersect(filledBoxIn(*mask, toOut), &part);
        box.unionWith(part, &box);
    }
    return box;
}

// The same for a child of an object that `around` leads from. A picture that has not changed knows its box.
Rect filledBoxIn(DisplayObject& child, const Matrix& around) {
    const Matrix toOut = concat(child.matrix, around);
    const bool isOnlyMoved = toOut.getA() == 1 && toOut.getB() == 0 && toOut.getC() == 0 && toOut.getD() == 1;
    if (isOnlyMoved && child.isRenderedThroughCache()) {
        Rect known = CachedPicture::of(child).boxIfUnchanged(child);
        known.offset(toOut.tx, toOut.ty);
        if (!known.isEmpty()) return known;
    }
    return filledBox(child, toOut);
}

// Where four points of a mask's plane are seen in the plane of what it masks. They tell where all others are.
std::array<Point, 4> cornersSeenBy(const MaskWay& way) {
    constexpr int32_t kSide = 1 << 10;
    return {way.map({0, 0}), way.map({kSide, 0}), way.map({0, kSide}), way.map({kSide, kSide})};
}

bool isComposited(const DisplayObject& object) {
    return object.has3DTransform() && Cache3DState::of(object).mode() == Cache3DState::kComposited;
}

// Measures one picture, and those in it that have changed.
class BoundsPass {
  public:
    explicit BoundsPass(const PictureLayout::Units& units) : units_(units) {}

    PictureLayout layoutOf(DisplayObject& object, const Matrix& around, const Phase& phase);
    Rect seenThroughMask(DisplayObject& object, const Matrix& around, const Rect& area) {
        Covered seen{area, area};
        clipToMask(object, around, &seen);
        return seen.all;
    }

  private:
    // A picture that is being measured. Meanwhile those in it are measured, too.
    struct OpenPicture {
        DisplayObject& object;
        PictureLayout& layout;
        OpenPicture* const around;  // the one that it lies in
    };

    // What something covers. `boxes` is the same as it counts for a background: see PictureLayout::boxes.
    struct Covered {
        Rect all, boxes;

        void add(const Covered& more) {
            all.unionWith(more.all, &all);
            boxes.unionWith(more.boxes, &boxes);
        }
        void offset(Point by) {
            all.offset(by.x, by.y);
            boxes.offset(by.x, by.y);
        }
    };

    PictureLayout measure(DisplayObject& object, Matrix around, Matrix matrix, const Phase& phase);
    Covered coveredAround(DisplayObject& object, const Matrix& around);
    Covered coveredInSpace(DisplayObject& object);
    Covered contentBounds(DisplayObject& object, const Matrix& around, const Matrix& matrix);
    Point corner() const;
    Cache3DState::View viewOf(DisplayObject& object);
    void clipToMask(DisplayObject& object, const Matrix& around, Covered* bounds);

    // For all open pictures that the object is not in.
    template <class Work>
    void forPicturesWithout(const DisplayObject& object, Work work) {
        for (OpenPicture* open = innermost_; open && !object.isSelfOrDescendantOf(&open->object);
             open = open->around)
            work(open->layout);
    }

    const PictureLayout::Units& units_;
    OpenPicture* innermost_ = nullptr;
};

// What an object covers in the surface around it, whether it is visible or not.
BoundsPass::Covered BoundsPass::coveredAround(DisplayObject& object, const Matrix& around) {
    const Matrix matrix = concat(object.matrix, around);
    const bool isMask = object.hasFlag(DisplayObject::kIsMask);
    if (isMask)
        forPicturesWithout(*object.ext->maskLink, [](PictureLayout& layout) { layout.masksOutside = true; });
    if (!object.isRenderedThroughCache()) {
        const Covered bounds = contentBounds(object, around, matrix);
        return isMask || object.ext->clipDepth ? Covered() : bounds;
    }
    if (object.has3DTransform()) return coveredInSpace(object);
    CachedPicture& cache = CachedPicture::of(object);
    Covered area;
    Phase phase = units_.phaseOf(matrix);
    if (const PictureLayout* known = cache.layoutIfUnchanged(object, matrix, units_)) {
        area = {known->filtered, known->boxes};
        phase = known->phase;
    } else {
        cache.setScale(units_.pixel);
        const PictureLayout layout = layoutOf(object, around, phase);
        area = {layout.filtered, layout.boxes};
    }
    area.offset(units_.cornerOf(matrix, phase));
    if (matrix.keepsRest) area.all.outset(units_.pixel);  // a picture that is kept may have another phase
    if (CachedPicture::isCutWhenShown(object)) clipToMask(object, around, &area);
    return area;
}

// The point of the window at the corner of the innermost open picture.
Point BoundsPass::corner() const {
    DisplayObject& measured = innermost_->object;
    const Point phase = innermost_->layout.phase;
    const Matrix window = measured.has3DTransform() ? Cache3DState::of(measured).contentMatrix(measured, {})
                                                    : flatMatrixToWindow(measured);
    return {window.tx - phase.x, window.ty - phase.y};
}

// How an object in space is seen in the innermost open picture. That holds only while the view stays the
// same, so its digest takes it in.
Cache3DState::View BoundsPass::viewOf(DisplayObject& object) {
    const Cache3DState::View view = Cache3DState::viewOf(object, corner());
    addToDigest(&innermost_->layout.eye, view.toEye);
    addToDigest(&innermost_->layout.eye, view.perspective.projection);
    return view;
}

BoundsPass::Covered BoundsPass::coveredInSpace(DisplayObject& object) {
    if (object.player().stackExhausted()) return {};
    Cache3DState& space = Cache3DState::of(object);
    space.chooseMode(object);
    CachedPicture::of(object).setScale(units_.pixel);
    viewOf(object);
    const Point corner = this->corner();

    const Matrix matrix = space.contentMatrix(object, corner);
    const PictureLayout layout = layoutOf(object, matrix, units_.phaseOf(matrix));
    Covered area{layout.filtered, layout.boxes};
    if (space.mode() == Cache3DState::kComposited) {
        area.offset(units_.cornerOf(matrix, layout.phase));
        return area;
    }
    area.all = area.boxes = space.pictureView(object, corner).project(layout.filteredInTwips(units_));
    for (DisplayObject* child = object.firstChild; child && space.childrenStandApart;
         child = child->nextSibling)
        area.add(coveredAround(*child, matrix));
    return area;
}

BoundsPass::Covered BoundsPass::contentBounds(DisplayObject& object, const Matrix& around,
                                              const Matrix& matrix) {
    Covered bounds;
    if (object.player().stackExhausted()) return bounds;
    if (isComposited(object)) {
        Rect drawing;
        object.contentBounds(true, &drawing);
        bounds.all = viewOf(object).project(drawing);
    } else {
        object.boundsThroughMatrix(matrix, &bounds.all);
    }
    bounds.boxes = bounds.all;
    if (object.isTextField()) object.boxThroughMatrix(matrix, &bounds.boxes);
    if (object.has3DTransform() && Cache3DState::of(object).childrenStandApart) return bounds;
    for (DisplayObject* child = object.firstChild; child; child = child->nextSibling)
        bounds.add(coveredAround(*child, matrix));
    if (object.ext->maskLink && !object.hasFlag(DisplayObject::kIsMask) &&
        !CachedPicture::isCutWhenShown(object))
        clipToMask(object, around, &bounds);
    return bounds;
}

void BoundsPass::clipToMask(DisplayObject& object, const Matrix& around, Covered* bounds) {
    DisplayObject& mask = *object.ext->maskLink;
    DrawContext aroundMask, aroundObject;
    object.maskTransform(mask, &aroundMask);
    object.maskTransform(object, &aroundObject);
    aroundMask.matrix.tx += around.tx - aroundObject.matrix.tx;
    aroundMask.matrix.ty += around.ty - aroundObject.matrix.ty;
    bool isInOtherPlane = MaskWay::isNeeded(mask, object);
    std::array<Point, 4> seen{};
    if (isInOtherPlane) {
        const MaskWay way(mask, object, {});
        if (const std::optional<Matrix> flat = way.flat()) {
            isInOtherPlane = false;
            aroundMask.matrix = concat(way.aroundMask().matrix, *flat);
            const bool isPlane = way.to() == &object;
            const Point scrolled = pendingScroll(object);  // which `way` has counted already
            aroundMask.matrix.tx += around.tx - (isPlane ? 0 : aroundObject.matrix.tx - scrolled.x);
            aroundMask.matrix.ty += around.ty - (isPlane ? 0 : aroundObject.matrix.ty - scrolled.y);
        } else {
            seen = cornersSeenBy(way);
        }
    }
    Matrix4 place;
    place.fromMatrix2DUnitZ(concat(mask.matrix, aroundMask.matrix));
    forPicturesWithout(mask, [&](PictureLayout& layout) {
        addToDigest(&layout.masks, place);
        if (isInOtherPlane) addToDigest(&layout.masks, seen);
    });
    if (mask.isRenderedThroughCache()) return;  // it may have filters, which reach beyond its outlines
    if (isInOtherPlane || isComposited(object)) return;
    Rect open = outlineBounds(mask, aroundMask.matrix);
    if (around.keepsRest) open.outset(1);  // the mask's place has been rounded on another way
    bounds->all.intersect(open, &bounds->all);
    bounds->boxes.intersect(open, &bounds->boxes);
}

PictureLayout BoundsPass::layoutOf(DisplayObject& object, const Matrix& around, const Phase& phase) {
    CachedPicture& cache = CachedPicture::of(object);
    const Matrix matrix = concat(object.matrix, around);
    const PictureLayout* const known = cache.measuredLayout(matrix, phase);
    // Measuring also tells the pictures around this one of masks that reach into them or out of them. So
    // where there are such masks, a known layout does not do.
    const bool serves = known && (!innermost_ || known->keepsToItself());
    const PictureLayout layout = serves ? *known : measure(object, around, matrix, phase);
    if (!serves) cache.keepMeasured(matrix, layout);
    if (innermost_ && layout.eye) addToDigest(&innermost_->layout.eye, layout.eye);
    return layout;
}

PictureLayout BoundsPass::measure(DisplayObject& object, Matrix around, Matrix matrix, const Phase& phase) {
    const CachedPicture& cache = CachedPicture::of(object);
    around.tx += phase.x - matrix.tx;
    around.ty += phase.y - matrix.ty;
    matrix.tx = phase.x;
    matrix.ty = phase.y;
    phase.putInto(&matrix);

    PictureLayout layout;
    layout.phase = phase;
    OpenPicture open{object, layout, innermost_};
    innermost_ = &open;
    Covered content = contentBounds(object, around, matrix);
    innermost_ = open.around;
    const BitmapCache::State& state = cache.state;
    const bool hasBackground = state.uses & BitmapCache::kOpaqueBackground;
    if (hasBackground) content.all = content.boxes;
    if (cache.isProjected()) {  // its sides are smoothed, so there must be empty pixels around it
        if (Rect part = Cache3DState::of(object).limits.part; !part.isEmpty()) {
            matrix.transformRect(part, &part);
            content.all.intersect(part, &content.all);
            content.boxes.intersect(part, &content.boxes);
        }
        content.all.outset(2 * units_.pixel);
        content.boxes.outset(2 * units_.pixel);
    }
    if ((state.uses & BitmapCache::kScrollRect) || (hasBackground && matrix.isNotAxisAligned())) {
        if (state.uses & BitmapCache::kScrollRect) {
            layout.frame = {0, state.scrollWidth, 0, state.scrollHeight};
            layout.frame.normalize();
        } else {
            object.computeBounds(Matrix(), &layout.frame, true, false, ScrollFrames::kNow);
        }
        matrix.transformRect(layout.frame, &content.all);
        content.boxes = content.all;
    }

    // A picture is as large as at phase 0, though another phase may push some of its content out. So movies
    // up to version 8 always get a pixel more. Later ones get it where that happens, but not with a scroll
    // rectangle.
    const auto pictureOf = [&](Rect covered) {
        constexpr int32_t kFar = 1 << 26;
        covered.intersect({-kFar, kFar, -kFar, kFar}, &covered);
        if (covered.width() == 0 || covered.height() == 0) return Rect();
        Rect plain = covered;
        plain.offset(-phase.x, -phase.y);
        Rect picture = units_.snapOutward(plain);
        if (owningMovieVersion(object) <= 8) {
            picture.xmax += units_.pixel - 1;
            picture.ymax += units_.pixel - 1;
        } else if (!(state.uses & BitmapCache::kScrollRect)) {
            picture.unionWith(covered, &picture);
        }
        return units_.snapOutward(picture);
    };
    const FilterScale scale = PictureLayout::Units::of(object).filterScale;
    const auto withFilters = [&](const Rect& picture) {
        return picture.isEmpty() ? picture
                                 : cache.filters()->generateFilterRect(picture, units_.pixel, scale);
    };
    const Rect onePixel{0, units_.pixel, 0, units_.pixel};
    const bool endsWithContent = !(state.uses & ~(BitmapCache::kCacheAsBitmap | BitmapCache::kFilters)) &&
                                 !object.ext->maskLink && !isText(object) &&
                                 withFilters(onePixel) == onePixel;
    if (endsWithContent && matrix.keepsRest && units_.pixel > 1 && !matrix.isNotAxisAligned()) {
        Matrix toOwn;
        toOwn.setIdentity(object.player().version8RulesApply());
        layout.box = filledBox(object, toOwn);
        if (!layout.box.isEmpty())
            content.all.outset(units_.pixel / 2 + 1);  // the box may be shown so far from where it was drawn
    }
    layout.picture = pictureOf(content.all);
    Rect box;
    matrix.transformRect(layout.box, &box);
    if (!layout.picture.contains(box)) layout.box.setEmpty();  // something has cut the picture
    layout.filtered = withFilters(layout.picture);
    layout.boxes = content.boxes == content.all ? layout.filtered : withFilters(pictureOf(content.boxes));
    return layout;
}

}  // namespace

// What lies in a plane in space is drawn as if the window did not enlarge the movie, and with fewer pixels
// where there would be too many.
PictureLayout::Units PictureLayout::Units::of(const DisplayObject& object) {
    const DisplayList& list = object.player().displayList;
    Units units{list.raster->scale(), {}};
    const DisplayObject* plane = &object;
    while (plane && !plane->has3DTransform()) plane = plane->parent;
    if (!plane || Cache3DState::of(*plane).mode() == Cache3DState::kComposited) {
        list.pixelScale(&units.filterScale.x, &units.filterScale.y);
    } else {
        const FloatPoint resolution = Cache3DState::of(*plane).limits.resolution;
        units.filterScale = {resolution.x, resolution.y};
    }
    return units;
}

Point PictureLayout::Units::cornerOf(const Matrix& matrix, const Phase& phase) const {
    if (!matrix.keepsRest) return {matrix.tx & -pixel, matrix.ty & -pixel};
    // Several pictures that have moved by half a pixel must all be rounded up, though their rests differ a
    // little.
    constexpr int32_t kOne = 1 << 16, kPush = 128;
    const auto moved = [&](int32_t from, int32_t to, int32_t rest) {
        const int64_t way = (int64_t{to} - from) * kOne + rest + pixel * (kOne / 2) + kPush;
        return saturateToInt32(way >> 16) & -pixel;
    };
    return {moved(phase.x, matrix.tx, matrix.restX - phase.restX),
            moved(phase.y, matrix.ty, matrix.restY - phase.restY)};
}

Rect PictureLayout::Units::snapOutward(const Rect& r) const {
    if (r.isEmpty()) return r;
    auto up = [this](int64_t side) { return saturateToInt32(side + pixel - 1) & -pixel; };
    return {r.xmin & -pixel, up(r.xmax), r.ymin & -pixel, up(r.ymax)};
}

PictureLayout PictureLayout::of(DisplayObject& object, const Matrix& around, const Phase& phase,
                                const Units& units) {
    return BoundsPass(units).layoutOf(object, around, phase);
}

Rect PictureLayout::seenThroughMask(DisplayObject& object, const Matrix& around, const Rect& area,
                                    const Units& units) {
    return BoundsPass(units).seenThroughMask(object, around, area);
}

Rect PictureLayout::filteredInTwips(const Units& units) const {
    auto twips = [&](int32_t side) { return wholePixelsToTwips(side / units.pixel); };
    const Rect& r = filtered;
    return r.isEmpty() ? r : Rect{twips(r.xmin), twips(r.xmax), twips(r.ymin), twips(r.ymax)};
}

bool isTextWithGround(const DisplayObject& object) {
    const TextField* const field = TextField::of(object);
    return field && field->hasFlag(TextField::kBackground) && !field->hasFlag(TextField::kBorder) &&
           field->hasFlag(TextField::kUseOutlines);
}

static bool isSeen(const DisplayObject& object) {
    return object.hasFlag(DisplayObject::kVisible) && !hasFadedAway(object, object.ext->colorTransform);
}

bool isTextWithBorder(const DisplayObject& object) {
    const TextField* const field = TextField::of(object);
    return field && field->hasFlag(TextField::kBorder) && isSeen(object);
}

bool isSeenInBox(const DisplayObject& object) {
    return !isText(object) && isSeen(object);
}

int owningMovieVersion(const DisplayObject& object) {
    if (object.timeline || !object.character) return object.movieVersion();
    return getMovieVersion(object.character->movie);
}

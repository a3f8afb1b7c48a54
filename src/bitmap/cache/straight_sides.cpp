#include "bitmap/cache/straight_sides.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "bitmap/cache/cached_picture.h"
#include "bitmap/data/pixel.h"
#include "display/display_object.h"
#include "display/drawing/dirty_region.h"
#include "player/core/player.h"

namespace {

constexpr BoxSides::Side kSides[] = {BoxSides::kLeft, BoxSides::kRight, BoxSides::kTop, BoxSides::kBottom};

Rect inPixels(const Rect& subpixels, int32_t pixel) {
    const Rect r = PictureLayout::Units{pixel, {}}.snapOutward(subpixels);
    return {r.xmin / pixel, r.xmax / pixel, r.ymin / pixel, r.ymax / pixel};
}

Rect pixelsOfBox(const StraightSides::Place& place) {
    return inPixels(BoxSides::pixelsAround(place.box, place.pixel), place.pixel);
}

// The part of the surface whose content tells whether a side is straight.
Rect partAlong(BoxSides::Side side, const StraightSides::Place& place) {
    const int32_t width = (BoxSides::kWidestFrame + 1) * place.pixel;
    Rect part = place.surface;
    if (side == BoxSides::kLeft) part.xmax = place.box.xmin + width;
    if (side == BoxSides::kRight) part.xmin = place.box.xmax - width;
    if (side == BoxSides::kTop) part.ymax = place.box.ymin + width;
    if (side == BoxSides::kBottom) part.ymin = place.box.ymax - width;
    part.intersect(place.surface, &part);
    return PictureLayout::Units{place.pixel, {}}.snapOutward(part);
}

bool differByRounding(uint32_t a, uint32_t b) {
    return std::abs(int(redOf(a)) - int(redOf(b))) <= 1 && std::abs(int(greenOf(a)) - int(greenOf(b))) <= 1 &&
           std::abs(int(blueOf(a)) - int(blueOf(b))) <= 1;
}

uint32_t withAlpha(uint32_t pixel, uint32_t alpha) {
    return scalePixelAlpha(unmultiplyPixel(pixel) | kOpaque, alpha);
}

// Makes the last pixel at a side as opaque as if the box covered all of it; its colour stays. `covered` tells
// how much of it the box does cover, up to 255. `next` is the pixel beside it, inside the box: where the two
// then differ by rounding only, the last one becomes a copy of it.
void completePixel(uint32_t* last, uint32_t next, uint32_t covered) {
    constexpr uint32_t kRounding = 8;  // opacity at sides is measured with a few samples only
    const uint32_t own = alphaOf(*last), beside = alphaOf(next);
    const uint32_t alpha = covered ? std::min(own * 255 / covered, 255u) : beside;
    if (alpha == own) return;
    const bool hasColorOfNext = differByRounding(*last, withAlpha(next, own));
    const bool isAsNext = hasColorOfNext && alpha <= beside + kRounding && beside <= alpha + kRounding;
    *last = isAsNext ? next : withAlpha(hasColorOfNext ? next : *last, alpha);
}

bool isEmpty(const RasterTarget& picture, const Rect& pixels) {
    for (int32_t y = pixels.ymin; y < pixels.ymax; ++y) {
        const uint32_t* row = pixelAddress(picture, pixels.xmin, y);
        if (std::any_of(row, row + pixels.width(), alphaOf)) return false;
    }
    return true;
}

bool contains(const Rect& pixels, Point p) {
    return p.x >= pixels.xmin && p.x < pixels.xmax && p.y >= pixels.ymin && p.y < pixels.ymax;
}

// Adds a text field as a box with straight sides. Its letters do not count: beside a side they would look
// like a thin frame. A border is drawn around the field. Where it stands out of the picture's box, it is
// added, so that this side does not count as straight and cut the border off.
void addTextField(DisplayObject& field, const DisplayObject& object, const Matrix& toSurface,
                  const StraightSides::Place& place, BoxSides* sides) {
    Matrix toObject;
    toObject.setIdentity(object.player().version8RulesApply());
    for (DisplayObject* each = &field; each != &object; each = each->parent)
        toObject.concat(each->matrix, &toObject);
    if (toObject.isNotAxisAligned()) return;
    Rect box;
    field.contentBounds(true, &box);
    toObject.transformRect(box, &box);
    toSurface.transformRect(box, &box);
    bool counts[BoxSides::kCount] = {true, true, true, true};
    if (isTextWithBorder(field)) {
        const Rect& all = place.box;
        box.outset(place.pixel);
        counts[BoxSides::kLeft] = box.xmin < all.xmin;
        counts[BoxSides::kRight] = box.xmax > all.xmax;
        counts[BoxSides::kTop] = box.ymin < all.ymin;
        counts[BoxSides::kBottom] = box.ymax > all.ymax;
    }
    BoxSides::Kinds kinds{};
    for (const BoxSides::Side side : kSides)
        if (counts[side]) kinds[side] = BoxSides::Kind::kStraight;
    sides->add(box, kinds);
}

// The last pixels of a box along one side, from corner to corner.
struct LastPixels {
    Point corner, along, inward;
    int32_t length;
    int32_t innerEnd;  // where they end towards the middle of the box, counted in pixels

    Point at(int32_t i) const { return {corner.x + i * along.x, corner.y + i * along.y}; }
    Point beside(Point p) const { return {p.x + inward.x, p.y + inward.y}; }
};

LastPixels lastPixelsAt(BoxSides::Side side, const Rect& box) {
    switch (side) {
        case BoxSides::kLeft:
            return {{box.xmin, box.ymin}, {0, 1}, {1, 0}, box.height(), box.xmin + 1};
        case BoxSides::kRight:
            return {{box.xmax - 1, box.ymin}, {0, 1}, {-1, 0}, box.height(), box.xmax - 1};
        case BoxSides::kTop:
            return {{box.xmin, box.ymin}, {1, 0}, {0, 1}, box.width(), box.ymin + 1};
        default:
            return {{box.xmin, box.ymax - 1}, {1, 0}, {0, -1}, box.width(), box.ymax - 1};
    }
}

}  // namespace

void StraightSides::touch(const DirtyRegion& changed, const Place& place) {
    if (place.box.isEmpty()) return void(*this = {});
    for (const BoxSides::Side side : kSides) {
        const Rect part = partAlong(side, place);
        changed_[side] |= std::any_of(changed.rects, changed.rects + changed.count,
                                      [&](const Rect& rect) { return rect.intersects(part); });
    }
}

// These are all along each side: one that turns out to have another kind now looks different everywhere.
std::vector<Rect> StraightSides::changedParts(const Place& place) const {
    std::vector<Rect> parts;
    for (const BoxSides::Side side : kSides)
        if (changed_[side]) parts.push_back(partAlong(side, place));
    return parts;
}

void StraightSides::find(DisplayObject& object, const Matrix& toSurface, const Place& place,
                         const RasterTarget& surface) {
    if (!std::ranges::count(changed_, true)) return;
    BoxSides sides(place.box, place.pixel);
    Rect middle = place.box;
    middle.inset((BoxSides::kWidestFrame + 1) * place.pixel);
    // An inner picture. Its sides stand for all that is in it, but for the borders of texts.
    const DisplayObject* apart = nullptr;
    for (DisplayObject* inner = &object; inner;) {
        if (apart && !inner->isSelfOrDescendantOf(apart)) apart = nullptr;
        const bool hasBorder = isTextWithBorder(*inner), isBox = hasBorder || isTextWithGround(*inner);
        const bool isSeen = inner == &object || hasBorder || isSeenInBox(*inner);
        const bool hasPicture =
            inner != &object && inner->wasRenderedThroughCache() && CachedPicture::of(*inner).hasSurface();
        if (isSeen && isBox) {
            if (hasBorder || !apart) addTextField(*inner, object, toSurface, place, &sides);
        } else if (isSeen && !apart && hasPicture) {
            apart = inner;
            CachedPicture::of(*inner).addSidesTo(&sides);
        } else if (isSeen && !apart && !middle.contains(inner->drawnBounds)) {
            sides.add(inner->renderEdges);
        }
        inner = inner->nextInTree(&object, !isSeen || isBox);
    }
    const Rect all = inPixels(place.surface, place.pixel), pixels = pixelsOfBox(place);
    const Rect beside[BoxSides::kCount] = {{all.xmin, pixels.xmin, all.ymin, all.ymax},
                                           {pixels.xmax, all.xmax, all.ymin, all.ymax},
                                           {all.xmin, all.xmax, all.ymin, pixels.ymin},
                                           {all.xmin, all.xmax, pixels.ymax, all.ymax}};
    for (const BoxSides::Side side : kSides) {
        if (!std::exchange(changed_[side], false)) continue;
        Rect outside;  // beyond the side: what is drawn there, like letters, must not be cut off
        all.intersect(beside[side], &outside);
        kinds_[side] = isEmpty(surface, outside) ? sides.kindOf(side) : BoxSides::Kind::kOther;
        drawnAt_[side] = sides.outermostAt(side);
    }
}

void StraightSides::paint(RasterTarget* surface, const Place& place, std::span<const Rect> drawn) const {
    const Rect all = inPixels(place.surface, place.pixel);
    const auto isNew = [&](Point p) {
        return std::ranges::any_of(drawn, [&](const Rect& part) { return contains(part, p); });
    };
    for (const BoxSides::Side side : kSides) {
        if (kinds_[side] == BoxSides::Kind::kOther) continue;
        const LastPixels pixels = lastPixelsAt(side, pixelsOfBox(place));
        const auto covered =
            uint32_t(std::abs(pixels.innerEnd * place.pixel - drawnAt_[side]) * 255 / place.pixel);
        for (int32_t i = 0; i < pixels.length; ++i) {
            const Point p = pixels.at(i), next = pixels.beside(p);
            if (!contains(all, p) || !contains(all, next) || !isNew(p)) continue;
            completePixel(pixelAddress(*surface, p.x, p.y), *pixelAddress(*surface, next.x, next.y), covered);
        }
    }
}

// A thin frame must keep its width. So it ends where it was drawn in the picture, not where the box is now,
// which may have moved by a part of a pixel since.
Rect StraightSides::shownPart(const Rect& picture, const Rect& box) const {
    const auto end = [this](BoxSides::Side side, int32_t shown, int32_t corner, int32_t boxNow) {
        if (kinds_[side] == BoxSides::Kind::kOther) return shown;
        return kinds_[side] == BoxSides::Kind::kStraight ? boxNow : corner + drawnAt_[side];
    };
    Rect part{end(BoxSides::kLeft, picture.xmin, picture.xmin, box.xmin),
              end(BoxSides::kRight, picture.xmax, picture.xmin, box.xmax),
              end(BoxSides::kTop, picture.ymin, picture.ymin, box.ymin),
              end(BoxSides::kBottom, picture.ymax, picture.ymin, box.ymax)};
    part.intersect(picture, &part);
    return part;
}

Rect StraightSides::pixelsBetween(const Rect& all, const Place& place) const {
    const Rect box = pixelsOfBox(place);
    const auto isThere = [this](BoxSides::Side side) { return kinds_[side] != BoxSides::Kind::kOther; };
    Rect pixels = all;
    if (isThere(BoxSides::kLeft)) pixels.xmin = std::max(pixels.xmin, box.xmin);
    if (isThere(BoxSides::kRight)) pixels.xmax = std::min(pixels.xmax, box.xmax);
    if (isThere(BoxSides::kTop)) pixels.ymin = std::max(pixels.ymin, box.ymin);
    if (isThere(BoxSides::kBottom)) pixels.ymax = std::min(pixels.ymax, box.ymax);
    return pixels;
}

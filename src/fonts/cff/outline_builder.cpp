/*
 * Takes segments in the font's units and writes each to the path once its successor is known,
 * since the corner between two segments depends on the offsets of both. Points become pixels only
 * in flushPending, with the hint map that was in force for their segment. The last segment stays
 * pending until moveTo or closePath is called.
 */
#include "fonts/cff/outline_builder.h"

namespace fonts::cff {

using enum PathElement::Type;

OutlineBuilder::OutlineBuilder(const CffPrivate& values, const Scaling& scaling,
                               std::vector<PathElement>& path)
    : scaling_(scaling),
      path_(path),
      zones_(values, scaling.yScale, 2 * scaling.darkening.y),
      map_(scaling.yScale),
      contourMap_(scaling.yScale) {}

void OutlineBuilder::setMask(const HintMask& mask) {
    mask_ = mask;
    maskIsNew_ = true;
}

void OutlineBuilder::updateMap() {
    // Building waits until a segment or contour begins, so the stems must be declared before that.
    // The initial mask has all bits set and selects every stem.
    if (maskIsNew_ && scaling_.hinting) map_.build(stems_, mask_, zones_);
    maskIsNew_ = false;
}

// Outlines run anticlockwise. Bottom edges stay, so that glyphs keep standing on the baseline.
Vector OutlineBuilder::darkenOffset(Vector from, Vector to) const {
    constexpr Fix16 kDiagonalX = 0xB333, kLowerDiagonalY = 0x4CCC,
                    kUpperDiagonalY = 0x1B333;  // 0.7, 0.3, 1.7
    const int64_t dx = int64_t(to.x) - from.x, dy = int64_t(to.y) - from.y;
    // Sides that go up are right-hand ones and move right; those that go down move left.
    const Fix16 x = dy < 0 ? -scaling_.darkening.x : scaling_.darkening.x, y = scaling_.darkening.y;
    if (std::abs(dx) > 2 * std::abs(dy)) return {0, dx < 0 ? 2 * y : 0};
    // Steep sides rise by y, midway between bottom edges, which stay, and top edges, which rise by
    // 2y.
    if (std::abs(dy) > 2 * std::abs(dx)) return {x, y};
    return {fix16Mul(kDiagonalX, x), fix16Mul(dx < 0 ? kUpperDiagonalY : kLowerDiagonalY, y)};
}

Vector OutlineBuilder::toDevice(Vector point, const HintMap& map) const {
    // The skew uses the unhinted y, so hints do not bend slanted stems sideways.
    return scaling_.residual.apply(
        {fix16Mul(scaling_.xScale, point.x) + fix16Mul(scaling_.skew, point.y), map.map(point.y)});
}

void OutlineBuilder::moveTo(Vector point) {
    closePath();
    current_ = contourStart_ = point;
    updateMap();
    // The mask can change within a contour, but its end must be mapped as its start was, or the
    // two would not meet.
    contourMap_ = map_;
}

void OutlineBuilder::lineTo(Vector point) {
    // A line without length has no direction to be shifted by.
    if (point == current_) return;
    const Vector offset = darkenOffset(current_, point);
    add({kLine, point + offset}, offset, point);
}

void OutlineBuilder::curveTo(Vector control1, Vector control2, Vector end) {
    const Vector offset = darkenOffset(current_, control1);
    add({kCubic, end + darkenOffset(control2, end), control1 + offset,
         control2 + darkenOffset(control1, control2)},
        offset, end);
}

void OutlineBuilder::add(const PathElement& segment, Vector startOffset, Vector end) {
    if (pending_) {
        // This must come before updateMap and the change of current_: the earlier segment belongs
        // to the old hints, and its unshifted end is still in current_.
        flushPending(map_, startOffset);
    } else {
        // The move is written with the first segment, so a contour that draws nothing leaves no
        // trace.
        path_.push_back({kMove, toDevice(current_ + startOffset, map_)});
        firstOffset_ = startOffset;
    }
    pending_ = segment;
    updateMap();
    current_ = end;
}

void OutlineBuilder::flushPending(const HintMap& map, Vector nextOffset) {
    PathElement element{pending_->type, toDevice(pending_->end, map)};
    if (element.type == kCubic) {
        element.control1 = toDevice(pending_->control1, map);
        element.control2 = toDevice(pending_->control2, map);
    }
    path_.push_back(element);
    if (const Vector joint = toDevice(current_ + nextOffset, map); joint != element.end)
        path_.push_back({kLine, joint});
}

void OutlineBuilder::closePath() {
    if (!pending_) return;
    lineTo(contourStart_);
    flushPending(contourMap_, firstOffset_);
    pending_.reset();
}

}  // namespace fonts::cff

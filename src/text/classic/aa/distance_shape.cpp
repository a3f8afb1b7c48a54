/*
 * Moves and scales a glyph's outline into the middle of a unit square and keeps the numbers that
 * place its em and origin there.
 */
#include "text/classic/aa/distance_shape.h"

#include <algorithm>

DistanceShape::DistanceShape(GlyphOutline outline, const GlyphZones& zones)
    : points(std::move(outline)), zones(zones) {
    constexpr float kWithRoom = 1.4f;
    auto extent = [this](float OutlinePoint::*axis) {
        if (points.empty()) return std::pair{0.0f, 0.0f};
        const auto [low, high] = std::ranges::minmax(points, {}, axis);
        return std::pair{low.*axis, high.*axis - low.*axis};
    };
    const auto [left, width] = extent(&OutlinePoint::x);
    const auto [bottom, height] = extent(&OutlinePoint::y);
    // A box of 500 by 700 that starts at 0 gets side 980 and offsets 0.245 and 0.143; an empty
    // outline gets side 1.4, never 0.
    const float larger = std::max(width, height), side = kWithRoom * (larger > 0 ? larger : 1);
    emUnit = kOutlineEm / side;
    offsetX = ((side - width) / 2 - left) / side;
    offsetY = ((side - height) / 2 - bottom) / side;
    for (OutlinePoint& point : points) {
        point.x = point.x / side + offsetX;
        point.y = point.y / side + offsetY;
    }
}

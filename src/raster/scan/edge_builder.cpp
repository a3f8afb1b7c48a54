#include "raster/scan/edge_builder.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdlib>
#include <new>

#include "foundation/geometry/fixed_math.h"
#include "foundation/patience.h"
#include "memory/edge_record_allocator.h"
#include "raster/fills/fill_color_record.h"

namespace {

static_assert(offsetof(RasterEdge, next) == 0, "EdgeRecordAllocator takes back whole lists");

constexpr int kMaxSplitDepth = 16;

// Edges for a raster end here on all four sides: 32,000 pixels at the finest antialiasing, wider than any
// target. What lies further out cannot be seen, only its effect on the fills to its right.
constexpr int kLimitBits = 17;
constexpr int32_t kNearLimit = (1 << kLimitBits) - 64;  // cut pieces reach a little beyond it

// A curve's upper and lower end, each as one number: x | y << 32. Which way it runs cannot be foreseen, so
// nothing may branch on that.
struct Ends {
    int64_t top, bottom;
    int direction;  // -1: it runs upwards

    Ends(Point start, Point end) {
        const int64_t from = std::bit_cast<int64_t>(start), to = std::bit_cast<int64_t>(end);
        const int64_t upward = ((to >> 32) - (from >> 32)) >> 63, swap = (from ^ to) & upward;
        top = from ^ swap;
        bottom = to ^ swap;
        direction = int(upward) | 1;
    }
};

// From -2^bits on, up to below 2^bits.
bool areWithin(int bits, Point a, Point b, Point c) {
    auto moved = [bits](int32_t v) { return uint32_t(v) + (1u << bits); };
    return (moved(a.x) | moved(a.y) | moved(b.x) | moved(b.y) | moved(c.x) | moved(c.y)) >> (bits + 1) == 0;
}

QuadCurve curveOf(Point start, Point control, Point end, bool isLine) {
    QuadCurve curve;
    curve.set(start, control, end);
    curve.isLine = isLine;
    return curve;
}

// Whether low <= v <= high.
bool isBetween(int32_t v, int32_t low, int32_t high) {
    return uint32_t(v - low) <= uint32_t(high - low);
}

bool isLong(int32_t from, int32_t to) {
    return std::abs(int64_t(to) - from) > RasterEdge::kMaxCurveRows;
}

// Where a curve turns from running up to running down or back, 0 to 1 in 16.16.
int32_t turningPoint(int32_t y0, int32_t cy, int32_t y1) {
    int64_t rise = int64_t(y0) - cy, bend = rise + y1 - cy;
    const int excess = std::abs(rise) > INT32_MAX || std::abs(bend) > INT32_MAX ? 3 : 0;
    return fixedDiv(int32_t(rise >> excess), int32_t(bend >> excess));
}

}  // namespace

EdgeBuilder::EdgeBuilder(RasterClient* client, RasterEdge** edgeList)
    : edgeList(edgeList),
      records_(&client->edgeRecords()),
      movieVersion_(client->movieVersion()),
      vectorOutput_(client->vectorOutput()) {}

inline void EdgeBuilder::addEdge(const QuadCurve& c, bool straight, int direction) {
    void* record = records_->take(!*edgeList);
    if (!record) return;
    *edgeList = new (record)
        RasterEdge{*edgeList,         fill0, fill1, c.x0, c.y0, c.cx, c.cy, c.x1, c.y1, straight, rule,
                   int8_t(direction), width};
}

// Of a curve inside the limits. Nearly all are short and do not turn. False: it is another one.
[[gnu::always_inline]] inline bool EdgeBuilder::addShort(Point p0, Point c, Point p1, bool isLine,
                                                         int direction) {
    const Ends ends(p0, p1);
    const int32_t y0 = int32_t(ends.top >> 32), y1 = int32_t(ends.bottom >> 32);
    int32_t cy = c.y;
    bool straight = true;
    if (!isLine) {
        constexpr int32_t kLongest = RasterEdge::kMaxCurveRows;
        if (!isBetween(cy, y0 - 2, y1 + 2) || y1 - y0 > kLongest ||
            !isBetween(p1.x - p0.x, -kLongest, kLongest))
            return false;
        cy = cy < y0 ? y0 : cy;
        cy = cy > y1 ? y1 : cy;
        // The control point is hardly off the middle: the sum and the difference of both ways are small.
        const int32_t x = ((p0.x + p1.x) >> 1) - c.x, y = ((y0 + y1) >> 1) - cy;
        straight = isBetween(x + y, -1, 1) & isBetween(x - y, -1, 1);
    }
    if (y0 == y1) return true;
    RasterEdge** const list = edgeList;
    RasterEdge* const next = *list;
    void* record = records_->take(!next);
    if (!record) return true;
    *list = new (record) RasterEdge{next, fill0,    fill1, int32_t(ends.top),
                                    y0,   c.x,      cy,    int32_t(ends.bottom),
                                    y1,   straight, rule,  int8_t(ends.direction * direction),
                                    width};
    return true;
}

// Whether it lies inside the limits, and edges are all that is asked for.
inline bool EdgeBuilder::isOrdinary(Point start, Point control, Point end) const {
    return !vectorOutput_ && !boundsFlags && areWithin(kLimitBits, start, control, end);
}

void EdgeBuilder::addPoints(Point start, Point control, Point end, bool isLine) {
    const RasterEdge* const before = *edgeList;
    if (!isOrdinary(start, control, end) || !addShort(start, control, end, isLine, 1))
        return addOtherPoints(start, control, end, isLine);
    extendRun(start, control, end, before);
}

void EdgeBuilder::addOtherPoints(Point start, Point control, Point end, bool isLine) {
    const RasterEdge* const before = *edgeList;
    addOther(start, control, end, isLine, 1);
    extendRun(start, control, end, before);
}

inline void EdgeBuilder::extendRun(Point start, Point control, Point end, const RasterEdge* before) {
    if (*edgeList != before && fill0 && !fill1) fill0->edgeRun.add(start, control, end, *edgeList, before);
}

void EdgeBuilder::addPart(Point start, Point control, Point end, bool isLine, int direction) {
    if (!isOrdinary(start, control, end) || !addShort(start, control, end, isLine, direction))
        addOther(start, control, end, isLine, direction);
}

void EdgeBuilder::addOther(Point start, Point control, Point end, bool isLine, int direction) {
    if (!vectorOutput_) {
        const Ends ends(start, end);
        start = std::bit_cast<Point>(ends.top);
        end = std::bit_cast<Point>(ends.bottom);
        direction *= ends.direction;
    }
    if (!vectorOutput_ && !isLine) {
        if (control.y < start.y && control.y >= start.y - 2) control.y = start.y;
        if (control.y > end.y && control.y <= end.y + 2) control.y = end.y;
        if (control.y < start.y || control.y > end.y) {
            const int32_t turn = turningPoint(start.y, control.y, end.y);
            return split(start, control, end, isLine, turn, direction);
        }
        const bool isNear = areWithin(kLimitBits - 1, start, control, end);
        if (!isNear && !boundsFlags && addOutsidePiece(curveOf(start, control, end, isLine), direction))
            return;
        if (isLong(start.y, end.y) || (movieVersion_ > 7 && isLong(start.x, end.x)))
            return halve(start, control, end, isLine, direction);
    }
    if (vectorOutput_ || start.y != end.y) addPiece(curveOf(start, control, end, isLine), direction);
}

void EdgeBuilder::halve(Point start, Point control, Point end, bool isLine, int direction) {
    if (records_->isUsedUp() || patience::isLost()) return;
    constexpr int32_t kHalf = 0x8000;
    split(start, control, end, isLine, kHalf, direction);
}

inline void EdgeBuilder::split(Point start, Point control, Point end, bool isLine, int32_t part,
                               int direction) {
    if (splitDepth_ == kMaxSplitDepth) return;
    ++splitDepth_;
    QuadCurve first, second;
    curveOf(start, control, end, isLine).splitAt(part, &first, &second);
    addPart(start, first.control(), first.end(), isLine, direction);
    addPart(first.end(), second.control(), end, isLine, direction);
    --splitDepth_;
}

void EdgeBuilder::addPiece(const QuadCurve& c, int direction) {
    if (boundsFlags) collectBounds(c);
    if (boundsFlags & kOnlyBounds) return;
    if (!isForPaper && !areWithin(kLimitBits, c.start(), c.control(), c.end())) {
        if (!addOutsidePiece(c, direction)) halve(c.start(), c.control(), c.end(), c.isLine, direction);
        return;
    }
    addEdge(c, c.isLine || c.flatness() <= 1, direction);
}

// A piece wholly beyond one side of the limits. To the left or right it still switches its fills on or off,
// so an upright line takes its place.
bool EdgeBuilder::addOutsidePiece(const QuadCurve& c, int direction) {
    Rect extents;
    c.getExtents(&extents);
    if (extents.ymax < -kNearLimit || extents.ymin >= kNearLimit) return true;
    if (extents.xmax >= -kNearLimit && extents.xmin < kNearLimit) return false;
    const int32_t x = extents.xmax < -kNearLimit ? -kNearLimit : kNearLimit - 1;
    QuadCurve line;
    line.setLine({x, std::clamp(c.y0, -kNearLimit, kNearLimit - 1)},
                 {x, std::clamp(c.y1, -kNearLimit, kNearLimit - 1)});
    if (line.y0 != line.y1) addEdge(line, true, direction);
    return true;
}

void EdgeBuilder::collectBounds(const QuadCurve& piece) {
    QuadCurve c = piece;
    if (hasBoundsMatrix) {
        Point p[3] = {c.start(), c.control(), c.end()};
        for (Point& q : p) boundsMatrix.transformPoint(q, &q);
        c.set(p[0], p[1], p[2]);
        c.isLine = piece.isLine;
    }
    Rect bounds;
    c.getTightBounds(&bounds);
    for (FillColorRecord* fill : {fill0, fill1}) {
        if (!fill) continue;
        const bool sampled = fill->kind == kBitmapFill || fill->kind == kGradientFill;
        const bool first = boundsFlags & kSampledFirst ? sampled : (boundsFlags & kEveryFirst) != 0;
        if (first) fill->clipBounds()[0].unionWith(bounds, &fill->clipBounds()[0]);
        if ((boundsFlags & kSampledSecond) && sampled)
            fill->clipBounds()[1].unionWith(bounds, &fill->clipBounds()[1]);
    }
}

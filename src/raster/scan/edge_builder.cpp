#include "raster/scan/edge_builder.h"

#include <emmintrin.h>

#include <algorithm>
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

// Edges end here on all four sides: 32,000 pixels at the finest antialiasing, wider than any target. What
// lies further out cannot be seen, only its effect on the fills to its right.
constexpr int32_t kLimit = 1 << 17;
constexpr int32_t kNearLimit = kLimit - 64;  // cut pieces reach a little beyond it

bool fits(int32_t v) {
    return v >= -kLimit && v < kLimit;
}

bool isInside(const QuadCurve& c) {
    auto moved = [](const int32_t* points) {
        return _mm_add_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(points)),
                             _mm_set1_epi32(kLimit));
    };
    constexpr int kBits = 18;
    static_assert(2 * kLimit == 1 << kBits);
    const __m128i outside = _mm_srli_epi32(_mm_or_si128(moved(&c.x0), moved(&c.cx)), kBits);
    return _mm_movemask_epi8(_mm_cmpeq_epi32(outside, _mm_setzero_si128())) == 0xFFFF;
}

// What flatness() calls 1 at most, of a curve inside the limits.
bool isFlat(const QuadCurve& c) {
    const int32_t x = ((c.x0 + c.x1) >> 1) - c.cx, y = ((c.y0 + c.y1) >> 1) - c.cy;
    return c.isLine || (std::abs(x) + std::abs(y) <= 1);
}

bool isTall(const QuadCurve& c) {
    return int64_t(c.y1) - c.y0 > RasterEdge::kMaxCurveRows;
}

bool isWide(const QuadCurve& c) {
    return std::abs(int64_t(c.x1) - c.x0) > RasterEdge::kMaxCurveRows;
}

// Where the curve turns from running up to running down or back, 0 to 1 in 16.16.
int32_t turningPoint(const QuadCurve& c) {
    int64_t rise = int64_t(c.y0) - c.cy, bend = rise + c.y1 - c.cy;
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

// Nearly all curves are ordinary: near the target, short, and without a turn. Which way they run cannot be
// foreseen, so nothing branches on that. False: it is another one.
[[gnu::always_inline]] inline bool EdgeBuilder::addOrdinary(const QuadCurve& c, int direction) {
    const int32_t upward = -int32_t(c.y0 > c.y1);
    const int32_t swapX = (c.x0 ^ c.x1) & upward, swapY = (c.y0 ^ c.y1) & upward;
    const int32_t top = c.y0 ^ swapY, bottom = c.y1 ^ swapY;
    const bool isOrdinary =
        isInside(c) &&
        (c.isLine || (c.cy >= top - 2 && c.cy <= bottom + 2 &&
                      std::max(std::abs(c.x1 - c.x0), bottom - top) <= RasterEdge::kMaxCurveRows));
    if (!isOrdinary || vectorOutput_ || boundsFlags) return false;
    if (top == bottom) return true;
    const QuadCurve down{c.x0 ^ swapX, top,    c.cx,    std::min(std::max(c.cy, top), bottom),
                         c.x1 ^ swapX, bottom, c.isLine};
    addEdge(down, isFlat(down), (upward | 1) * direction);
    return true;
}

void EdgeBuilder::addCurve(const QuadCurve& curve) {
    const RasterEdge* const before = *edgeList;
    if (!addOrdinary(curve, 1)) addOther(curve, 1);
    if (*edgeList != before && fill0 && !fill1) fill0->edgeRun.add(curve, *edgeList, before);
}

void EdgeBuilder::addDirected(const QuadCurve& curve, int direction) {
    if (!addOrdinary(curve, direction)) addOther(curve, direction);
}

void EdgeBuilder::addOther(QuadCurve c, int direction) {
    if (vectorOutput_) return addPiece(c, direction);
    if (c.y0 > c.y1) {
        c.reverse();
        direction = -direction;
    }
    if (!c.isLine) {
        if (c.cy < c.y0 && c.cy >= c.y0 - 2) c.cy = c.y0;
        if (c.cy > c.y1 && c.cy <= c.y1 + 2) c.cy = c.y1;
        if (c.cy < c.y0 || c.cy > c.y1) {
            QuadCurve first, second;
            c.splitAt(turningPoint(c), &first, &second);
            return split(first, second, direction);
        }
        if (!boundsFlags && addOutsidePiece(c, direction)) return;
        if (isTall(c) || (movieVersion_ > 7 && isWide(c))) return halve(c, direction);
    }
    if (c.y0 != c.y1) addPiece(c, direction);
}

void EdgeBuilder::halve(const QuadCurve& curve, int direction) {
    if (records_->isUsedUp() || patience::isLost()) return;
    QuadCurve first, second;
    curve.splitHalf(&first, &second);
    split(first, second, direction);
}

void EdgeBuilder::split(const QuadCurve& first, const QuadCurve& second, int direction) {
    if (splitDepth_ == kMaxSplitDepth) return;
    ++splitDepth_;
    addDirected(first, direction);
    addDirected(second, direction);
    --splitDepth_;
}

void EdgeBuilder::addPiece(const QuadCurve& c, int direction) {
    if (boundsFlags) collectBounds(c);
    if (boundsFlags & kOnlyBounds) return;
    if (!fits(c.x0) || !fits(c.y0) || !fits(c.cx) || !fits(c.cy) || !fits(c.x1) || !fits(c.y1)) {
        if (!addOutsidePiece(c, direction)) halve(c, direction);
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

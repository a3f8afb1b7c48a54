#pragma once

#include <emmintrin.h>

#include <bit>
#include <cstdint>

#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"
#include "raster/scan/outline_gaps.h"
#include "raster/scan/raster_edge.h"

// The edges of a fill that have come one after the other, as a whole: where they lie, and whether they are
// closed. What is closed and lies beside the picture is passed over without a look at its edges.
//
// It tells of a list only where that comes to first(). Whoever takes edges out of a list that goes on resets
// the runs of their fills.
class EdgeRun {
  public:
    // The curve has made the edges from `first` up to `after`, which was the first one before.
    void add(Point start, Point control, Point end, const RasterEdge* first, const RasterEdge* after) {
        if (after != first_ || !after) begin(start, after);
        first_ = first;
        if (start != end_) goOnFrom(start);
        end_ = end;
        include(control, end);
    }

    const RasterEdge* first() const { return first_; }
    const RasterEdge* after() const { return after_; }
    bool isClosed() const { return open_ == OutlineGaps::keyOf(end_.y); }
    Rect bounds() const {
        const __m128 low = _mm_min_ps(lowest_, _mm_movehl_ps(lowest_, lowest_)),
                     high = _mm_max_ps(highest_, _mm_movehl_ps(highest_, highest_));
        const __m128i all = _mm_cvtps_epi32(_mm_min_ps(_mm_unpacklo_ps(low, high), _mm_set1_ps(1 << 30)));
        Rect bounds;
        static_assert(sizeof bounds == sizeof all);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(&bounds), all);
        return bounds;
    }

  private:
    void begin(Point start, const RasterEdge* after) {
        after_ = after;
        end_ = start;
        open_ = OutlineGaps::keyOf(start.y);
        lowest_ = highest_ = toFloats(start, start);
    }
    void goOnFrom(Point start) {
        open_ += OutlineGaps::keyOf(start.y) - OutlineGaps::keyOf(end_.y);
        include(start, start);
    }
    void include(Point p, Point q) {
        const __m128 both = toFloats(p, q);
        lowest_ = _mm_min_ps(lowest_, both);
        highest_ = _mm_max_ps(highest_, both);
    }
    static __m128 toFloats(Point p, Point q) {
        return _mm_cvtepi32_ps(_mm_set_epi64x(std::bit_cast<int64_t>(q), std::bit_cast<int64_t>(p)));
    }

    const RasterEdge *first_ = nullptr, *after_ = nullptr;
    Point end_;                    // of the last curve
    uint64_t open_ = 0;            // where curves have begun, less where others have ended, as a sum of keys
    __m128 lowest_{}, highest_{};  // x, y, x, y
};

#pragma once

#include <emmintrin.h>

#include <cstdint>

#include "foundation/geometry/point.h"
#include "foundation/geometry/quad_curve.h"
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
    void add(const QuadCurve& curve, const RasterEdge* first, const RasterEdge* after) {
        if (after != first_ || !after) begin(curve, after);
        first_ = first;
        if (!(curve.start() == end_)) goOnFrom(curve);
        end_ = curve.end();
        include(&curve.cx);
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
    void begin(const QuadCurve& curve, const RasterEdge* after) {
        after_ = after;
        end_ = curve.start();
        open_ = OutlineGaps::keyOf(end_.y);
        lowest_ = highest_ = _mm_cvtepi32_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(&curve.x0)));
    }
    void goOnFrom(const QuadCurve& curve) {
        open_ += OutlineGaps::keyOf(curve.y0) - OutlineGaps::keyOf(end_.y);
        include(&curve.x0);
    }
    void include(const int32_t* points) {  // this one and the next
        const __m128 two = _mm_cvtepi32_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(points)));
        lowest_ = _mm_min_ps(lowest_, two);
        highest_ = _mm_max_ps(highest_, two);
    }

    const RasterEdge *first_ = nullptr, *after_ = nullptr;
    Point end_;                    // of the last curve
    uint64_t open_ = 0;            // where curves have begun, less where others have ended, as a sum of keys
    __m128 lowest_{}, highest_{};  // x, y, x, y
};

#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <utility>
#include <vector>

#include "raster/kernels/span_kernels.h"
#include "raster/scan/edge_table.h"

// Edges while the rows they cross are painted. Their x is advanced from row to row in integers: that of lines
// by a constant, that of curves by forward differences, two steps a row.

// What only curves need. Rows are counted from the top of the curve.
class CurveWalk {
  public:
    // `exact`: without antialiasing, curves are followed to the row's border; else to the first step beyond
    // it, which the several rows of a pixel even out.
    void start(const FiledEdge& edge, bool exact);
    int64_t nextRow() {  // x there, in 16.16
        rowTop_ += 0x10000;
        const int64_t lastX = x_;
        const int32_t lastY = y_;
        while (stepsLeft_ >= 0 && y_ < rowTop_) step();
        return exact_ ? backToBorder(lastX, lastY) : x_;
    }
    void nextRows(int64_t* rows, const int64_t* end);  // the same for several rows, unless `exact`

  private:
    void step() {
        y_ += dy_ >> 8;
        dy_ += ddy_;
        x_ += dx_ >> 8;
        dx_ += ddx_;
        --stepsLeft_;
    }
    int64_t backToBorder(int64_t lastX, int32_t lastY) const;

    int64_t x_, dx_, ddx_;  // 16.16; changes by step, in 2^-24
    int32_t y_, dy_, ddy_, rowTop_;
    int32_t stepsLeft_;
    bool exact_;
};

// An edge where it crosses the current row. Small, because a row may hold thousands that are kept in order.
struct ActiveEdge {
    int64_t x;              // 16.16
    int64_t dx;             // to the next row; of lines only
    int32_t endRow;         // the first row that the edge does not cross
    uint32_t fill0, fill1;  // numbers in the edge table
    uint32_t curve : 28;    // 0, or its place in the curves + 1
    uint32_t begin : 2;     // while it is new: the row of its pixel row that it begins in
    uint32_t effect : 2;    // FiledEdge::Effect

    int32_t column() const { return int32_t((x + 0x8000) >> 16); }  // the rounded x that counts
    bool isUpright() const { return (curve | dx) == 0; }
};

// All edges that cross the row, from left to right.
class ActiveEdges {
  public:
    void clear();
    // Takes an edge as it crosses `row`, the next one to be walked.
    void add(const FiledEdge& edge, uint32_t fill0, uint32_t fill1, int32_t row, bool exact);

    bool areUpright() const { return slanted_ == 0; }
    int32_t firstEnd(int32_t limit) const;
    void removeEnded(int32_t row);

    // Calls cross(edge) for each from left to right, and leaves those that reach the next row, in order
    // again.
    template <class Cross>
    void walk(int32_t row, Cross cross);

    // Walks through a pixel row of four, by fills: the one with the highest number comes first. For each edge
    // it fills in addCrossing(), and calls endFill(fill) after the last one of a fill.
    template <class AddCrossing, class EndFill>
    void walkFills(int32_t endRow, AddCrossing addCrossing, EndFill endFill);

    size_t size() const { return count_ + incoming_.size(); }

  private:
    // The order of edges in one place shows nowhere: nothing lies between them.
    static bool isLeft(const ActiveEdge& a, const ActiveEdge& b) { return a.x < b.x; }
    int64_t findColumns(const ActiveEdge& edge, uint32_t begin, EdgeCrossing* crossing);
    void sortIncoming();
    void sortByFill();
    void sortByColumn();
    void giveEachFillItsEdge(std::vector<ActiveEdge>* edges);
    void drop(const ActiveEdge& edge) {
        if (edge.curve) unusedCurves_.push_back(edge.curve);
        slanted_ -= !edge.isUpright();
    }

    size_t count_ = 0;
    enum class Order : uint8_t { kColumns, kFills };
    Order order_ = Order::kColumns;
    std::vector<ActiveEdge> edges_;  // the first count_ of them
    std::vector<ActiveEdge> next_;   // those of the next row while it is made
    std::vector<ActiveEdge> incoming_;
    std::vector<CurveWalk> curves_;  // in no order, with unused places
    std::vector<uint32_t> unusedCurves_;
    size_t slanted_ = 0;
};

template <class Cross>
void ActiveEdges::walk(int32_t row, Cross cross) {
    constexpr ActiveEdge kBeyondAll{INT64_MAX, 0, 0, 0, 0, 0, 0, 0};
    if (order_ != Order::kColumns) sortByColumn();
    sortIncoming();
    const size_t count = size(), maxMoves = 8 * count + 64;
    if (edges_.size() <= count_) edges_.resize(2 * count_ + 1);
    edges_[count_] = kBeyondAll;
    incoming_.push_back(kBeyondAll);
    if (next_.size() < count) next_.resize(2 * count);
    const ActiveEdge *old = edges_.data(), *added = incoming_.data();
    ActiveEdge *const begin = next_.data(), *end = begin;
    size_t moves = 0;
    for (size_t i = 0; i < count; ++i) {
        const ActiveEdge& edge = isLeft(*added, *old) ? *added++ : *old++;
        cross(edge);
        if (row + 1 >= edge.endRow) {
            drop(edge);
            continue;
        }
        const int64_t x = edge.curve ? curves_[edge.curve - 1].nextRow() : edge.x + edge.dx;
        ActiveEdge* place = end++;
        for (; place != begin && place[-1].x > x && moves < maxMoves; --place, ++moves) *place = place[-1];
        *place = edge;
        place->x = x;
    }
    incoming_.clear();
    edges_.swap(next_);
    count_ = end - begin;
    // Too many edges have changed places for sorting them one by one.
    if (moves >= maxMoves) std::sort(begin, end, isLeft);
}

// Returns the x below the pixel row.
[[gnu::always_inline]] inline int64_t ActiveEdges::findColumns(const ActiveEdge& edge, uint32_t begin,
                                                               EdgeCrossing* crossing) {
    int64_t nextX;
    __m128i upper, lower;  // the x of two rows each
    if (edge.curve) {
        int64_t x[] = {edge.x, edge.x, edge.x, edge.x, edge.x};
        curves_[edge.curve - 1].nextRows(x + begin + 1, std::end(x));
        // One by one, as they were stored: the processor waits for larger pieces.
        auto load = [&](int row) { return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(x + row)); };
        upper = _mm_unpacklo_epi64(load(0), load(1));
        lower = _mm_unpacklo_epi64(load(2), load(3));
        nextX = x[4];
    } else {
        const int64_t first = edge.x - begin * edge.dx;
        upper = _mm_set_epi64x(first + edge.dx, first);
        lower = _mm_add_epi64(upper, _mm_set1_epi64x(2 * edge.dx));
        nextX = first + 4 * edge.dx;
    }
    const __m128i half = _mm_set1_epi64x(0x8000);
    upper = _mm_add_epi64(upper, half);
    lower = _mm_add_epi64(lower, half);
    auto storeLow = [&](int32_t* to) {
        const __m128 low = _mm_shuffle_ps(_mm_castsi128_ps(upper), _mm_castsi128_ps(lower), 0x88);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm_castps_si128(low));
    };
    storeLow(crossing->places);
    upper = _mm_srli_epi64(upper, 16);
    lower = _mm_srli_epi64(lower, 16);
    storeLow(crossing->columns);
    return nextX;
}

template <class AddCrossing, class EndFill>
void ActiveEdges::walkFills(int32_t endRow, AddCrossing addCrossing, EndFill endFill) {
    constexpr ActiveEdge kBelowAll{};
    sortByFill();
    const size_t count = size();
    if (edges_.size() <= count_) edges_.resize(2 * count_ + 1);
    edges_[count_] = kBelowAll;
    incoming_.push_back(kBelowAll);
    if (next_.size() < count) next_.resize(2 * count);
    const ActiveEdge *old = edges_.data(), *added = incoming_.data();
    const ActiveEdge *const oldEnd = old + count_, *const addedEnd = added + incoming_.size() - 1;
    ActiveEdge* end = next_.data();
    while (old != oldEnd || added != addedEnd) {
        const uint32_t fill = std::max(old->fill0, added->fill0);
        auto pass = [&](const ActiveEdge& edge, uint32_t begin) __attribute__((always_inline)) {
            EdgeCrossing& crossing = addCrossing();
            crossing.toggles = edge.effect == FiledEdge::kToggles;
            crossing.falls = -int64_t(edge.effect == FiledEdge::kWindsDown);
            crossing.rows = 15u << begin & 15u >> std::max(endRow - edge.endRow, 0);
            const int64_t nextX = findColumns(edge, begin, &crossing);
            const bool isOver = edge.endRow <= endRow;  // cannot be foreseen: nothing branches on it
            *end = edge;
            end->x = nextX;
            end += !isOver;
            slanted_ -= isOver & !edge.isUpright();
            if (isOver & (edge.curve != 0)) unusedCurves_.push_back(edge.curve);
        };
        for (; old != oldEnd && old->fill0 == fill; ++old) pass(*old, 0);
        for (; added != addedEnd && added->fill0 == fill; ++added) pass(*added, added->begin);
        endFill(fill);
    }
    incoming_.clear();
    count_ = end - next_.data();
    edges_.swap(next_);
}

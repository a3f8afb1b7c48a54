#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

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

    // The same for a pixel row of four, by fills: the one with the highest number comes first. For each edge
    // it calls cross(edge, columns, first, end), with its columns in the rows from `first` up to `end`, and
    // after the last one of a fill endFill(fill).
    template <class Cross, class EndFill>
    void walkFills(int32_t endRow, Cross cross, EndFill endFill);

    size_t size() const { return count_ + incoming_.size(); }

  private:
    // The order of edges in one place shows nowhere: nothing lies between them.
    static bool isLeft(const ActiveEdge& a, const ActiveEdge& b) { return a.x < b.x; }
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

template <class Cross, class EndFill>
void ActiveEdges::walkFills(int32_t endRow, Cross cross, EndFill endFill) {
    constexpr int kRows = 4;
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
        auto pass = [&](const ActiveEdge& edge) __attribute__((always_inline)) {
            int32_t columns[kRows] = {};
            int64_t x = edge.x;
            for (int row = edge.begin; row < kRows; ++row) {
                columns[row] = int32_t((x + 0x8000) >> 16);
                x = edge.curve ? curves_[edge.curve - 1].nextRow() : x + edge.dx;
            }
            cross(edge, columns, int(edge.begin), std::min(edge.endRow - endRow + kRows, kRows));
            if (edge.endRow <= endRow) return drop(edge);
            *end = edge;
            end->x = x;
            end->begin = 0;
            ++end;
        };
        for (; old != oldEnd && old->fill0 == fill; ++old) pass(*old);
        for (; added != addedEnd && added->fill0 == fill; ++added) pass(*added);
        endFill(fill);
    }
    incoming_.clear();
    count_ = end - next_.data();
    edges_.swap(next_);
}

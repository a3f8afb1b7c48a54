#pragma once

#include <algorithm>
#include <cstdint>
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
    int64_t nextRow();  // x there, in 16.16

  private:
    void step();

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
    uint32_t curve : 30;    // 0, or its place in the curves + 1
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

    size_t size() const { return count_ + incoming_.size(); }

  private:
    // The order of edges in one place shows nowhere: nothing lies between them.
    static bool isLeft(const ActiveEdge& a, const ActiveEdge& b) { return a.x < b.x; }
    void sortIncoming();
    void drop(const ActiveEdge& edge) {
        if (edge.curve) unusedCurves_.push_back(edge.curve);
        slanted_ -= !edge.isUpright();
    }

    size_t count_ = 0;
    std::vector<ActiveEdge> edges_;  // the first count_ of them
    std::vector<ActiveEdge> next_;   // those of the next row while it is made
    std::vector<ActiveEdge> incoming_;
    std::vector<CurveWalk> curves_;  // in no order, with unused places
    std::vector<uint32_t> unusedCurves_;
    size_t slanted_ = 0;
};

template <class Cross>
void ActiveEdges::walk(int32_t row, Cross cross) {
    constexpr ActiveEdge kBeyondAll{INT64_MAX, 0, 0, 0, 0, 0, 0};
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

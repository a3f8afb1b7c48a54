/*
 * Advances the edges that cross the current row. add() puts new ones in incoming_; walk() or
 * walkFills() merges them with edges_ and keeps those that go on. The one needs them by column,
 * the other by fill, so the sorting methods convert when order_ shows that the other came last.
 * Curves have their state in curves_, whose places are reused through unusedCurves_. slanted_ must
 * follow each edge that comes or goes, since areUpright() relies on it.
 */
#include "raster/scan/active_edge.h"

#include <algorithm>
#include <array>
#include <cstddef>

#include "foundation/geometry/fixed_math.h"
#include "foundation/patience.h"

namespace {

// The part of a curve that one step takes, by its rows. In 2^-32.
constexpr auto stepLengths = [] {
    std::array<uint32_t, RasterEdge::kMaxCurveRows + 1> table{};
    // Half a row's share: 4 rows give 0x20000000, an eighth of the curve. Entry 0 stays 0, as
    // nothing can be divided by it.
    for (uint32_t rows = 1; rows < table.size(); ++rows) table[rows] = 0x80000000 / rows;
    return table;
}();

}  // namespace

void CurveWalk::start(const FiledEdge& edge, bool exact) {
    const int32_t rows = edge.y1 - edge.y0;
    const int64_t step = stepLengths[rows], square = step * step >> 32;
    // The bend is 0 where the control point lies halfway between the ends. With y of 0, 2 and 4,
    // dy_ becomes 0x800000, which a step shifts down to 0x8000, half a row.
    const int64_t bendX = int64_t(edge.x0) - 2 * int64_t(edge.cx) + edge.x1;
    const int64_t bendY = int64_t(edge.y0) - 2 * int64_t(edge.cy) + edge.y1;
    stepsLeft_ = 2 * rows;
    x_ = int64_t(edge.x0) << 16;
    // With its share of the bend the walk ends where the curve does. Flat curves would reach far beyond it.
    dx_ = (2 * (int64_t(edge.cx) - edge.x0) * step + bendX * square) >> 8;
    dy_ = int32_t((2 * (int64_t(edge.cy) - edge.y0) * step + bendY * square) >> 8);
    ddx_ = 2 * bendX * square >> 8;
    ddy_ = int32_t(2 * bendY * square >> 8);
    y_ = rowTop_ = 0;
    exact_ = exact;
}

// Steps are about half a row long. How many a row takes cannot be foreseen, so nothing branches on that.
void CurveWalk::nextRows(int64_t* rows, const int64_t* end) {
    int64_t x = x_, dx = dx_;
    int32_t y = y_, dy = dy_, border = rowTop_ + 0x10000, stepsLeft = stepsLeft_;
    while (rows != end) {
        // One step may pass several borders, and after the last step no more are reached: such
        // rows repeat the x at hand.
        if (y >= border || stepsLeft < 0) [[unlikely]] {
            *rows++ = x;
            border += 0x10000;
            continue;
        }
        y += dy >> 8;
        dy += ddy_;
        x += dx >> 8;
        dx += ddx_;
        --stepsLeft;
        *rows = x;
        const int isThere = y >= border;
        rows += isThere;
        border += isThere << 16;
    }
    x_ = x, dx_ = dx;
    y_ = y, dy_ = dy, rowTop_ = border - 0x10000, stepsLeft_ = stepsLeft;
}

int64_t CurveWalk::backToBorder(int64_t lastX, int32_t lastY) const {
    if (y_ == lastY) return x_;
    // Along the chord.
    const int64_t back = ((rowTop_ - y_) * (x_ - lastX) + 0x8000) >> 16;
    // From y 0.75 to 1.25 and x 10 to 12, the border at 1 lies half the step back, so x is 11.
    return x_ + fixedDiv(saturateToInt32(back), y_ - lastY);
}

void ActiveEdges::clear() {
    count_ = 0;
    incoming_.clear();
    curves_.clear();
    unusedCurves_.clear();
    slanted_ = 0;
}

void ActiveEdges::add(const FiledEdge& edge, uint32_t fill0, uint32_t fill1, int32_t row, bool exact) {
    // Each thread keeps its own, and together they would fill the machine's memory.
    constexpr size_t kMostInARow = 1 << 19;
    if (size() >= kMostInARow) return void(patience::lost = true);
    ActiveEdge& e = incoming_.emplace_back();
    e.x = int64_t(edge.x0) << 16;
    e.dx = 0;
    e.endRow = edge.y1;
    e.fill0 = fill0;
    e.fill1 = fill1;
    e.curve = 0;
    e.begin = row & 3;
    e.effect = edge.effect;
    if (edge.straight) {
        // From (10, 0) to (12, 4) dx is 0x8000, so an edge taken up at row 2 starts at x 11.
        e.dx = (int64_t(edge.x1 - edge.x0) << 16) / (edge.y1 - edge.y0);
        e.x += (row - edge.y0) * e.dx;
    } else {
        if (unusedCurves_.empty()) {
            curves_.emplace_back();
            e.curve = uint32_t(curves_.size());
        } else {
            e.curve = unusedCurves_.back();
            unusedCurves_.pop_back();
        }
        CurveWalk& curve = curves_[e.curve - 1];
        curve.start(edge, exact);
        // A curve's x depends on all steps before it, so the rows above are walked first.
        for (int32_t r = edge.y0; r < row; ++r) e.x = curve.nextRow();
    }
    slanted_ += !e.isUpright();
}

void ActiveEdges::sortIncoming() {  // which are nearly in order
    ActiveEdge *const begin = incoming_.data(), *const end = begin + incoming_.size();
    std::ptrdiff_t moves = 0;
    for (ActiveEdge* e = begin; e != end; ++e) {
        const ActiveEdge edge = *e;
        ActiveEdge* place = e;
        for (; place != begin && isLeft(edge, place[-1]); --place, ++moves) *place = place[-1];
        *place = edge;
        // Checked only after the edge is put down, so that std::sort() finds them all.
        if (moves > 8 * (end - begin)) return std::sort(begin, end, isLeft);
    }
}

int32_t ActiveEdges::firstEnd(int32_t limit) const {
    for (size_t i = 0; i < count_; ++i) limit = std::min(limit, edges_[i].endRow);
    for (const ActiveEdge& e : incoming_) limit = std::min(limit, e.endRow);
    return limit;
}

void ActiveEdges::removeEnded(int32_t row) {
    const auto end = std::remove_if(edges_.begin(), edges_.begin() + count_, [&](const ActiveEdge& e) {
        // remove_if() asks once for each edge, so a curve's place is given back just once.
        if (e.endRow > row) return false;
        drop(e);
        return true;
    });
    count_ = end - edges_.begin();
}

// An edge between two fills becomes one for each.
void ActiveEdges::giveEachFillItsEdge(std::vector<ActiveEdge>* edges) {
    for (size_t i = 0, count = edges->size(); i < count; ++i) {
        if ((*edges)[i].effect != FiledEdge::kTogglesBoth) continue;
        (*edges)[i].effect = FiledEdge::kToggles;
        ActiveEdge other = (*edges)[i];
        other.fill0 = other.fill1;
        if (other.curve) {
            // Both edges advance on their own; with one shared walk the curve would move twice a
            // row.
            curves_.push_back(CurveWalk(curves_[other.curve - 1]));
            other.curve = uint32_t(curves_.size());
        }
        slanted_ += !other.isUpright();
        edges->push_back(other);
    }
}

void ActiveEdges::sortByFill() {
    const auto isNearer = [](const ActiveEdge& a, const ActiveEdge& b) { return a.fill0 > b.fill0; };
    // walkFills() leaves its edges in this order, so after it only the new ones need sorting.
    if (order_ != Order::kFills) {
        edges_.resize(count_);
        giveEachFillItsEdge(&edges_);
        count_ = edges_.size();
        std::sort(edges_.begin(), edges_.end(), isNearer);
        order_ = Order::kFills;
    }
    giveEachFillItsEdge(&incoming_);
    if (!std::is_sorted(incoming_.begin(), incoming_.end(), isNearer))
        std::sort(incoming_.begin(), incoming_.end(), isNearer);
}

// As they would be if they had been walked along: of those that meet the one that comes from the left is
// first.
void ActiveEdges::sortByColumn() {
    // This turns falling fill numbers into rising ones, and the stable sort keeps that where x and
    // dx are equal.
    std::reverse(edges_.begin(), edges_.begin() + count_);
    std::stable_sort(edges_.begin(), edges_.begin() + count_, [](const ActiveEdge& a, const ActiveEdge& b) {
        return a.x != b.x ? a.x < b.x : a.dx > b.dx;
    });
    order_ = Order::kColumns;
}

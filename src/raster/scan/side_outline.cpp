/*
 * Replaces edges beside the clip by upright ones at x_ that switch the same fills in the same
 * rows. Edges with like fills and rule are gathered by add(); when these change, or in finish(),
 * passOn() drops the group if it is closed and otherwise turns it into uprights by way of turns_.
 * A reset() must come first, as it sets x_ and the rows.
 */
#include "raster/scan/side_outline.h"

#include <algorithm>
#include <cstdlib>

void SideOutline::reset(int32_t x, int32_t topRow, int32_t endRow) {
    x_ = x;
    topRow_ = topRow;
    endRow_ = endRow;
    gaps_ = {};
    spans_.clear();
    uprights_.clear();
}

void SideOutline::add(const RasterEdge& edge) {
    const bool goesOn = edge.fill0 == like_.fill0 && edge.fill1 == like_.fill1 && edge.rule == like_.rule;
    if (!goesOn) {
        passOn();
        like_.fill0 = edge.fill0;
        like_.fill1 = edge.fill1;
        like_.rule = edge.rule;
    }
    // In a range from 10 to 30, an edge from 5 to 40 counts as 10 to 30, so two that leave the
    // range at different rows still cancel out.
    const Span span{std::max(edge.y0, topRow_), std::min(edge.y1, endRow_), edge.direction};
    gaps_.add(edge.rule, span.topRow, span.endRow, span.direction);
    spans_.push_back(span);
}

void SideOutline::passOn() {
    if (gaps_.isOpen()) {
        for (const Span& span : spans_) {
            // addTurn() does not check for room. Emptying is possible between two spans because
            // each adds both its turns, which leaves nothing begun.
            if (turnCount_ + 2 > kMostTurns) makeUprights();
            addTurn(span.topRow, span.direction);
            addTurn(span.endRow, -span.direction);
        }
        makeUprights();
    }
    gaps_ = {};
    spans_.clear();
}

// The newest are the likeliest to go on.
void SideOutline::addTurn(int32_t row, int32_t change) {
    for (int i = turnCount_ - 1; i >= 0; --i) {
        if (turns_[i].row != row) continue;
        turns_[i].change += change;
        const bool isOver = like_.rule == kWinding ? turns_[i].change == 0 : true;
        if (isOver) turns_[i] = turns_[--turnCount_];
        return;
    }
    turns_[turnCount_++] = {row, change};
}

void SideOutline::makeUprights() {
    // addTurn() fills holes with the last turn, so the order is lost until here.
    std::sort(turns_, turns_ + turnCount_, [](const Turn& a, const Turn& b) { return a.row < b.row; });
    if (like_.rule == kWinding) {
        int32_t winding = 0;
        for (int i = 0; i + 1 < turnCount_; ++i) {
            // Changes of +1 at row 0, +1 at 10 and -2 at 20 give one edge from 0 to 10 and two
            // from 10 to 20.
            winding += turns_[i].change;
            for (int n = std::abs(winding); n > 0; --n)
                addUpright(turns_[i].row, turns_[i + 1].row, winding > 0 ? 1 : -1);
        }
    } else {
        for (int i = 0; i + 1 < turnCount_; i += 2) addUpright(turns_[i].row, turns_[i + 1].row, 1);
    }
    turnCount_ = 0;
}

void SideOutline::addUpright(int32_t topRow, int32_t endRow, int direction) {
    RasterEdge& edge = uprights_.emplace_back(like_);
    edge.x0 = edge.cx = edge.x1 = x_;
    edge.y0 = topRow;
    edge.y1 = endRow;
    edge.cy = (topRow + endRow) / 2;
    edge.straight = true;
    edge.direction = static_cast<int8_t>(direction);
}

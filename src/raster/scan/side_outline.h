#pragma once

#include <cstdint>
#include <vector>

#include "raster/scan/outline_gaps.h"
#include "raster/scan/raster_edge.h"

// What lies to one side of the clip. All that counts there is in which rows it switches its fills, so an
// outline that runs there, however long, becomes a few upright edges, and a closed one none at all.
class SideOutline {
  public:
    void reset(int32_t x, int32_t topRow, int32_t endRow);

    void add(const RasterEdge& edge);
    // After the last edge of a list. Calls use(edge) for those at x that do the same.
    template <class Use>
    void finish(Use use) {
        if (!spans_.empty()) passOn();
        for (const RasterEdge& upright : uprights_) use(upright);
        uprights_.clear();
    }

  private:
    struct Span {
        int32_t topRow, endRow;
        int32_t direction;
    };
    // Where the edges so far begin or end, but for those that go on from each other.
    struct Turn {
        int32_t row;
        int32_t change;  // of the winding, from that row on
    };
    static constexpr int kMostTurns = 16;

    void passOn();  // what has come of the same fills becomes upright edges, unless it is closed
    void addTurn(int32_t row, int32_t change);
    void makeUprights();
    void addUpright(int32_t topRow, int32_t endRow, int direction);

    int32_t x_ = 0, topRow_ = 0, endRow_ = 0;
    RasterEdge like_;  // the fills and the rule of those edges
    OutlineGaps gaps_;
    std::vector<Span> spans_;
    Turn turns_[kMostTurns];
    int turnCount_ = 0;
    std::vector<RasterEdge> uprights_;
};

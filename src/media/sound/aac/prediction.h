#pragma once

#include <array>

#include "media/sound/aac/channel_stream.h"
#include "media/sound/lanes.h"

namespace aac {

// The prediction of the Main type: each low line of a channel is guessed from its last two frames by a
// lattice filter that adapts itself. The encoder runs the same filters, so their arithmetic is fixed to the
// bit, and they all learn from every long frame, used or not.
class Predictors {
  public:
    void apply(ChannelStream& stream, const RateTables& tables);

  private:
    static constexpr int kLines = 672;

    // Of four lines; each has its two stages.
    struct Lattice {
        Float4 advance(Float4 lines, bool isUsed);
        void reset(int lane);

        Float4 delayed[2] = {}, correlation[2] = {};
        Float4 variance[2] = {{1, 1, 1, 1}, {1, 1, 1, 1}};
    };

    std::array<Lattice, kLines / 4> lattices_;
};

}  // namespace aac

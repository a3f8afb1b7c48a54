#pragma once

#include <array>
#include <mutex>

#include "foundation/clock.h"
#include "net/rtmp/media_message.h"

// How many messages and bytes travel, in a ring of four slots: one is filled, and three make the rate.
class MessageStatistics {
  public:
    enum Kind { kSound, kVideo, kOther };
    enum Direction { kReceived, kSent };

    void countMessage(Direction direction, const MediaMessage& message);
    void advance(Moment now);                // to be called now and then
    double bytesPerSecond(Kind kind) const;  // both directions

  private:
    static constexpr size_t kSlots = 4;
    struct Cell {
        uint32_t messages = 0, bytes = 0;
    };
    mutable std::mutex lock_;
    std::array<std::array<std::array<Cell, kSlots>, 2>, 3> cells_ = {};  // by kind and direction
    size_t slot_ = 0;
    Moment slotStart_;
};

#pragma once

#include <cstdint>

#include "memory/word.h"

class Player;

// What the player wants of the collector, beside the pace that this keeps by itself.
//
// Some of what no script names may still do something: what hears frames, and connections to which others
// speak. It lives until the collector comes for the sake of memory. So whatever the player wants to find out
// for itself asks for a sparing collection; a full one is for scripts that want it.
enum class Collection : uint8_t { kNone, kSparing, kFull };

// The pause between two attempts to find out the same, each twice as long as the one before: scripts may keep
// on purpose what is looked for. The limit is for those who hear what a script has dropped meanwhile. A new
// one is over, so it takes the place of the old when there is something new to find out.
class GrowingPause {
  public:
    bool isOver() const;
    void begin(const Player& player);

  private:
    uint64_t length_ = 0, end_ = 0;  // microseconds
};

struct HeldMemory {
    uint32_t pages = 0;      // of the collector
    int64_t plainBytes = 0;  // beside it
};

namespace collections {

void ask(Player& player, Collection wish);            // for the end of the play step
void askRarely(Player& player, GrowingPause& pause);  // a sparing one, when the pause is over
void carryOut(Player& player);                        // what was asked for
// A sparing one at once, for a script that waits. It is to find out whether anybody needs `suspect`.
void collectNow(Player& player, HiddenRef<const void> suspect = {});
// From within each collection, also those that the collector begins by itself: what that leaves is what the
// next full one is measured by.
void measureAnew(Player& player);

}  // namespace collections

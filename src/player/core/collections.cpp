/*
 * Decides when the collector runs beyond its own pace, and whether it spares what still has
 * something to do. Wishes made with ask() and askRarely() add up to a single one, which carryOut()
 * fulfils later; collectNow() does not wait. Both kinds share lifetime.afterFullCollection, the
 * memory held after the last full collection, by which a sparing one judges whether a full one
 * must follow. Zero pages there mean that nothing has been measured yet.
 */
#include "player/core/collections.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "foundation/clock.h"
#include "memory/gc.h"
#include "memory/plain_account.h"
#include "memory/root_region.h"
#include "memory/script_thread.h"
#include "player/calls/api.h"
#include "player/calls/streaming.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"

// The collector works about a microsecond on a page.
static uint64_t shortestPause(const Player& player) {
    // A hundred times what a collection costs, so that it takes about one percent of the time:
    // 2,000 pages give 0.2 seconds.
    constexpr uint64_t kMicrosecondsPerPage = 100;
    return kMicrosecondsPerPage * player.gc->pagesInUse();
}

static HeldMemory heldBy(const Player& player) {
    return {player.gc->pagesInUse(), PlainAccount::of(player.gc).bytes()};
}

// After each collection the collector itself waits until much has been taken again. What is spared must not
// live on for ever because of that.
static bool isFullOneDue(const Player& player) {
    constexpr int64_t kMostPlainBytes = 32 << 20;
    const HeldMemory now = heldBy(player), &before = player.lifetime.afterFullCollection;
    // Growth by half is allowed, or by startThreshold if that is more: after 1,000 pages and with
    // a threshold of 200, a full one is due above 1,500.
    const uint32_t mostPages = before.pages + std::max(before.pages / 2, player.gc->startThreshold);
    return before.pages && (now.pages > mostPages || now.plainBytes > before.plainBytes + kMostPlainBytes);
}

static void collectFully(Player& player) {
    player.gc->collect();
    // Measured only after collect(), since measureAnew() clears the value from within each
    // collection.
    player.lifetime.afterFullCollection = heldBy(player);
}

bool GrowingPause::isOver() const {
    return readMicroseconds() >= end_;
}

void GrowingPause::begin(const Player& player) {
    constexpr uint64_t kLongest = 10'000'000;
    // With 2,000 pages the pauses are 0.2, 0.4, 0.8 seconds and so on up to 10. Above 100,000
    // pages the shortest pause is longer than that limit, and wins.
    length_ = std::max(std::min(2 * length_, kLongest), shortestPause(player));
    end_ = readMicroseconds() + length_;
}

void collections::ask(Player& player, Collection wish) {
    // Relies on the order of the enumerators: a sparing wish never weakens a full one.
    player.lifetime.wantedCollection = std::max(player.lifetime.wantedCollection, wish);
}

void collections::askRarely(Player& player, GrowingPause& pause) {
    uint64_t& last = player.lifetime.lastRareCollection;
    const uint64_t now = readMicroseconds();
    // The first limit is shared by all who ask, the second belongs to this one. A refusal leaves
    // `pause` as it is, so the caller can simply try again.
    if (now < last + shortestPause(player) || !pause.isOver()) return;
    last = now;
    ask(player, Collection::kSparing);
    pause.begin(player);
}

void collections::carryOut(Player& player) {
    HeldMemory& afterFull = player.lifetime.afterFullCollection;
    if (!afterFull.pages) afterFull = heldBy(player);
    // Taken out before the collection, so that a wish made during it is kept for the next time.
    const Collection wish = std::exchange(player.lifetime.wantedCollection, Collection::kNone);
    if (wish == Collection::kNone) return;
    wish == Collection::kFull ? collectFully(player) : collectNow(player);
    streaming_calls::collected(player);
}

void collections::measureAnew(Player& player) {
    player.lifetime.afterFullCollection = {};  // a sparing one puts it back
}

void collections::collectNow(Player& player, HiddenRef<const void> suspect) {
    std::vector<uint32_t> spared = api_calls::blocksToSpare(player);
    // As a root the suspect would survive through this list alone, and the script would learn
    // nothing about who else needs it.
    std::erase_if(spared, [=](uint32_t word) { return HiddenRef(fromWord<const void>(word)) == suspect; });
    const HeldMemory before = player.lifetime.afterFullCollection;
    script_thread::clearUnusedStack();  // the suspect has been looked at
    {
        // The region must end before collectFully() below, or that would spare the same blocks.
        const GCRootRegion roots(player.gc, spared.data(), spared.size() * sizeof spared[0]);
        player.gc->collect();
    }
    player.lifetime.afterFullCollection = before;
    if (isFullOneDue(player)) collectFully(player);
}

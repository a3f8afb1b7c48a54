/*
 * Keeps the stack of running for-ins over Hashtables and lets each go on after its table has
 * changed. Starting a loop, finding one and warning of a change each begin by popping the loops
 * whose frames have returned. A loop walks the table itself until that warning makes it copy its
 * remaining keys; from then on it goes by the copy.
 */
#include "vm2/core/for_in.h"

#include <algorithm>

#include "vm2/core/core.h"
#include "vm2/exec/call_stack.h"

namespace ork2 {

void ForIn::takeKeys() {
    const std::span<const Hashtable::Pair> pairs = table->allPairs();
    // The key being shown goes first, so it is keys[0] and `next` restarts at 1. If its pair is
    // gone, undefined holds the place; keys is then never empty, by which takeKeysOf knows not to
    // take them twice.
    keys.push_back(shown < pairs.size() ? table->keyOf(pairs[shown]) : Atom::undefined());
    while (const Hashtable::Pair* const pair = table->nextShown(next, end))
        keys.push_back(table->keyOf(*pair));
    next = 1;
}

int32_t ForIn::goOnByKeys() {
    while (next < keys.size()) {
        const Atom key = keys[next++];
        // Keys that were deleted or hidden since the copy are passed over.
        if (table->getAtomPropertyIsEnumerable(key)) return index;
        if (ofArray && key.isInt()) return index | kEnd;
    }
    return 0;
}

RunningForIns::~RunningForIns() {
    if (latest_ == this) latest_ = nullptr;
}

// Answers the running frame, whose loops then stand last.
ForIn::Frame RunningForIns::dropReturned() {
    const CallStackNode* node = core_.callStack;
    while (node && !node->env) node = node->next;  // no PseudoFrame: it may lie above the one around it
    const ForIn::Frame frame{node ? reinterpret_cast<uintptr_t>(node) : UINTPTR_MAX,
                             node ? node->env : nullptr};
    const auto hasReturned = [&](const ForIn::Frame& other) {
        // The stack grows downward, so a lower node was a deeper call. The same address with
        // another method is a later call that landed in the same place.
        return other.node < frame.node || (other.node == frame.node && other.method != frame.method);
    };
    while (!loops_.empty() && hasReturned(loops_.back().frame)) loops_.pop_back();
    return frame;
}

ForIn& RunningForIns::begin(const Hashtable& table, ForInSite site) {
    latest_ = this;
    const ForIn::Frame frame = dropReturned();
    for (auto loop = loops_.end(); loop != loops_.begin() && (--loop)->frame == frame;) {
        // erase answers the place behind the removed loop, and the --loop of the condition steps
        // from there to the one before it.
        if (loop->site == site) loop = loops_.erase(loop);
    }
    // Runs from kFirstIndex to kEnd - 1 and round again: after 134217727 comes 67108864. An index
    // can thus return, and find compares the table too.
    newest_ = newest_ + 1 < ForIn::kEnd ? newest_ + 1 : ForIn::kFirstIndex;
    return loops_.emplace_back(ForIn{.frame = frame, .site = site, .table = &table, .index = newest_});
}

ForIn* RunningForIns::find(const Hashtable& table, int32_t index) {
    const auto isIt = [&](const ForIn& loop) { return loop.index == index && loop.table == &table; };
    latest_ = this;
    dropReturned();
    const auto found = std::find_if(loops_.rbegin(), loops_.rend(), isIt);
    return found == loops_.rend() ? nullptr : &*found;
}

void RunningForIns::end(const ForIn& loop) {
    loops_.erase(loops_.begin() + (&loop - loops_.data()));
}

void RunningForIns::takeKeysOf(const Hashtable& table) {
    dropReturned();
    for (ForIn& loop : loops_) {
        if (loop.table == &table && loop.keys.empty()) loop.takeKeys();
    }
}

void RunningForIns::goOnIn(const CallStackNode& frame) {
    const auto left = reinterpret_cast<uintptr_t>(core_.callStack);
    for (ForIn& loop : loops_) {
        // Otherwise the next dropReturned would measure these loops against the new node and could
        // drop them while they run.
        if (loop.frame.node == left) loop.frame.node = reinterpret_cast<uintptr_t>(&frame);
    }
}

}  // namespace ork2

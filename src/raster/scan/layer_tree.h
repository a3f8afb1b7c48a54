#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <vector>

// The fills that are on at one point of a row and by themselves hide nothing: translucent ones, those in
// masks and the masks. By number; the highest lies nearest to the viewer.
//
// What lies in a mask has the numbers that follow the mask's own. So a binary tree over the numbers closes a
// mask in a few places, and finds what can be seen without a look at what cannot.
class LayerTree {
  public:
    static constexpr int32_t kNone = -1;
    enum Sight : uint8_t {
        kIsOn = 1,  // be it behind a closed mask
        kPaints = 2,
        kHides = 4,  // what lies below it
    };

    // Nothing is on. Without masks those that are on stand in a list, for which the tree has no use.
    void makeEmpty(uint32_t limit, bool hasMasks) {
        isList_ = !hasMasks;
        on_.clear();
        if (isList_) return;
        leaves_ = std::bit_ceil(limit + 1);
        closed_.assign(2 * leaves_, 0);
        sights_.assign(2 * leaves_, 0);
    }

    void set(int32_t n, uint8_t sight) {  // 0: it is off
        if (isList_) {
            const auto place = std::lower_bound(on_.begin(), on_.end(), n);
            sight ? on_.insert(place, n) : on_.erase(place);
            return;
        }
        const uint32_t leaf = leaves_ + uint32_t(n);
        sights_[leaf] = sight;
        tellAbove(leaf);
    }

    // One more mask, or one less, hides the numbers from `begin` up to `end`.
    void close(uint32_t begin, uint32_t end, bool more) {
        auto change = [&](uint32_t node) {
            closed_[node] += more ? 1 : -1;
            tellAbove(node);
        };
        for (begin += leaves_, end += leaves_; begin < end; begin /= 2, end /= 2) {
            if (begin & 1) change(begin++);
            if (end & 1) change(--end);
        }
    }

    bool anyOn() const { return isList_ ? !on_.empty() : seen(1); }
    int32_t highest(Sight sight) const {
        if (isList_) return on_.empty() || sight == kHides ? kNone : on_.back();
        return seen(1) & sight ? descend(1, sight, 1) : kNone;
    }
    int32_t lowest(Sight sight) const {
        if (isList_) return on_.empty() || sight == kHides ? kNone : on_.front();
        return seen(1) & sight ? descend(1, sight, 0) : kNone;
    }
    // Calls take(n) for those that paint, from the highest down, as long as it returns true.
    template <class Take>
    void takeDown(Take take) const {
        if (isList_) {
            std::find_if_not(on_.rbegin(), on_.rend(), take);
            return;
        }
        int32_t n = highest(kPaints);
        while (n != kNone && take(n)) n = below(n);
    }

  private:
    // The next one that paints, below one that does.
    int32_t below(int32_t n) const {
        for (uint32_t node = leaves_ + uint32_t(n); node > 1; node /= 2) {
            if ((node & 1) && (seen(node - 1) & kPaints)) return descend(node - 1, kPaints, 1);
        }
        return kNone;
    }

    uint8_t seen(uint32_t node) const { return closed_[node] ? sights_[node] & kIsOn : sights_[node]; }

    void tellAbove(uint32_t node) {
        while (node > 1) {
            const uint8_t both = seen(node) | seen(node ^ 1);
            node /= 2;
            if (sights_[node] == both) return;
            sights_[node] = both;
        }
    }

    int32_t descend(uint32_t node, Sight sight, uint32_t side) const {  // first to the left (0) or right
        while (node < leaves_) {
            node = 2 * node + side;
            if (!(seen(node) & sight)) node ^= 1;
        }
        return int32_t(node - leaves_);
    }

    bool isList_ = false;
    std::vector<int32_t> on_;  // ascending; all paint, and none hides others
    // Of the node k the branches are 2k and 2k + 1; the leaves are the numbers.
    uint32_t leaves_ = 1;
    std::vector<uint32_t> closed_;  // how many masks hide all of the node
    std::vector<uint8_t> sights_;   // Sight bits of what is in the node, masks around it left aside
};

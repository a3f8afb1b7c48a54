#pragma once

#include <bit>
#include <cstdint>
#include <vector>

// A set of small numbers that finds its highest member, and the next one below any number, at once.
class NumberSet {
  public:
    static constexpr int32_t kNone = -1;

    void resize(uint32_t limit) {  // empties it
        words_.assign((limit + 63) / 64, 0);
        groups_.assign((words_.size() + 63) / 64, 0);
        highest_ = kNone;
    }

    int32_t highest() const { return highest_; }

    void insert(int32_t n) {
        words_[n >> 6] |= uint64_t(1) << (n & 63);
        groups_[n >> 12] |= uint64_t(1) << (n >> 6 & 63);
        if (n > highest_) highest_ = n;
    }

    void erase(int32_t n) {
        uint64_t& word = words_[n >> 6];
        word &= ~(uint64_t(1) << (n & 63));
        if (!word) groups_[n >> 12] &= ~(uint64_t(1) << (n >> 6 & 63));
        if (n == highest_) highest_ = below(n);
    }

    int32_t below(int32_t n) const {
        if (const uint64_t word = words_[n >> 6] & ((uint64_t(1) << (n & 63)) - 1)) return top(n >> 6, word);
        uint64_t group = groups_[n >> 12] & ((uint64_t(1) << (n >> 6 & 63)) - 1);
        for (int32_t g = n >> 12;; group = groups_[g]) {
            if (group) {
                const int32_t w = top(g, group);
                return top(w, words_[w]);
            }
            if (--g < 0) return kNone;
        }
    }

  private:
    static int32_t top(int32_t index, uint64_t bits) { return index * 64 + 63 - std::countl_zero(bits); }

    std::vector<uint64_t> words_;
    std::vector<uint64_t> groups_;  // which words are not 0
    int32_t highest_ = kNone;
};

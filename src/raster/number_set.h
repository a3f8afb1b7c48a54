#pragma once

#include <bit>
#include <cstdint>
#include <vector>

// A set of small numbers that finds its highest member, and the next one below any number, at once.
//
// It is a view of memory that NumberSetStorage holds, small enough to be copied into a busy function; the
// copy that has changed last is the valid one.
class NumberSet {
  public:
    static constexpr int32_t kNone = -1;

    void makeEmpty(uint32_t limit) {
        words_.assign(limit / 64 + 1, 0);
        groups_.assign(words_.size() / 64 + 1, 0);
        halls_.assign(groups_.size() / 64 + 1, 0);
    }

    bool contains(int32_t n) const { return words_[n >> 6] & bit(n); }

    // Puts a number in or takes it out.
    void flip(int32_t n) {
        const uint64_t before = words_[n >> 6], after = before ^ bit(n);
        words_[n >> 6] = after;
        if (!before || !after) flipGroup(n >> 6);
    }

    int32_t below(int32_t n) const {
        if (const uint64_t w = words_[n >> 6] & (bit(n) - 1)) return top(n >> 6, w);
        const int32_t word = n >> 6;
        if (const uint64_t g = groups_[word >> 6] & (bit(word) - 1)) return topOfWord(top(word >> 6, g));
        const int32_t group = word >> 6;
        int32_t hall = group >> 6;
        uint64_t h = halls_[hall] & (bit(group) - 1);
        while (!h) {
            if (--hall < 0) return kNone;
            h = halls_[hall];
        }
        return topOfWord(topOfGroup(top(hall, h)));
    }

  private:
    static uint64_t bit(int32_t n) { return uint64_t(1) << (n & 63); }
    static int32_t top(int32_t index, uint64_t bits) { return index * 64 + 63 - std::countl_zero(bits); }
    int32_t topOfWord(int32_t word) const { return top(word, words_[word]); }
    int32_t topOfGroup(int32_t group) const { return top(group, groups_[group]); }

    void flipGroup(int32_t word) {
        const uint64_t before = groups_[word >> 6], after = before ^ bit(word);
        groups_[word >> 6] = after;
        if (!before || !after) halls_[word >> 12] ^= bit(word >> 6);
    }

    std::vector<uint64_t> words_;
    std::vector<uint64_t> groups_;  // which words are not 0
    std::vector<uint64_t> halls_;   // which groups are not 0
};

#pragma once

#include <bit>
#include <cstdint>
#include <vector>

// A set of small numbers that finds the next one below any number at once.
class NumberSet {
  public:
    static constexpr int32_t kNone = -1;

    void makeEmpty(uint32_t limit) {
        words_.assign(limit / 64 + 1, 0);
        groups_.assign(words_.size() / 64 + 1, 0);
    }

    bool contains(int32_t n) const { return words_[n >> 6] & bit(n); }

    // Puts a number in or takes it out.
    void flip(int32_t n) {
        const int32_t word = n >> 6;
        const uint64_t before = words_[word], after = before ^ bit(n);
        words_[word] = after;
        if (!before || !after) groups_[word >> 6] ^= bit(word);
    }

    int32_t below(int32_t n) const {
        const int32_t word = n >> 6;
        if (const uint64_t bits = words_[word] & (bit(n) - 1)) return top(word, bits);
        int32_t group = word >> 6;
        uint64_t bits = groups_[group] & (bit(word) - 1);
        while (!bits) {
            if (--group < 0) return kNone;
            bits = groups_[group];
        }
        const int32_t highest = top(group, bits);
        return top(highest, words_[highest]);
    }

  private:
    static uint64_t bit(int32_t n) { return uint64_t(1) << (n & 63); }
    static int32_t top(int32_t index, uint64_t bits) { return index * 64 + 63 - std::countl_zero(bits); }

    std::vector<uint64_t> words_;
    std::vector<uint64_t> groups_;  // which words are not 0
};

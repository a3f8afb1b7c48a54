/*
 * Fills one array in three passes: mark the prefixes of long words with the depth they need,
 * append a second table for each marked prefix, then copy each word into all the slots that begin
 * with it.
 */
#include "media/prefix_code.h"

#include <algorithm>

constexpr int kMostFirstBits = 9;

PrefixCode::PrefixCode(std::span<const Word> words) {
    firstBits_ = std::min<int>(std::ranges::max(words, {}, &Word::length).length, kMostFirstBits);
    const size_t firstSize = size_t(1) << firstBits_;
    table_.resize(firstSize);

    for (const Word& word : words) {
        const int excess = word.length - firstBits_;
        if (excess <= 0) continue;
        int16_t& length = table_[word.bits >> excess].length;
        length = std::min(length, int16_t(-excess));
    }
    for (size_t i = 0; i < firstSize; i++) {
        if (table_[i].length == 0) continue;
        table_[i].symbol = int16_t(table_.size());
        table_.resize(table_.size() + (size_t(1) << -table_[i].length));
    }

    for (const Word& word : words) {
        size_t start = 0, bits = word.bits;
        int spare = firstBits_ - word.length;
        if (spare < 0) {
            const Match link = table_[bits >> -spare];
            start = size_t(link.symbol);
            bits &= (size_t(1) << -spare) - 1;
            // If a 12-bit word shares its 9-bit prefix with a 14-bit one, the second table takes 5
            // bits and the word fills 3 of them; spare becomes 2, for 4 slots.
            spare -= link.length;
        }
        std::fill_n(&table_[start + (bits << spare)], size_t(1) << spare, Match{word.symbol, word.length});
    }
}

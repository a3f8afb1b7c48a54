#include "raster/scan/fill_samples.h"

#include <algorithm>

void FillSamples::beginPaint(const Rect& clip) {
    left_ = clip.xmin;
    right_ = clip.xmax;
    const size_t words = size_t(right_) / 64 + 1;
    changes_.assign(words, Word{});
    changed_.assign(words / 64 + 1, 0);
    windings_.assign(words, Winding{});
}

FillSamples::Word FillSamples::inside(int word) const {
    uint64_t samples = word < left_ >> 6 ? 0 : kAll;
    if (word == left_ >> 6) samples &= kAll << (left_ & 63);
    if (word == right_ >> 6) samples &= ~(kAll << (right_ & 63));
    return {{samples, samples, samples, samples}};
}

inline void FillSamples::toggle(const EdgeCrossing& crossing) {
    splitByWord(crossing, [&](int word, const __m128i* behind) {
        auto* const changes = reinterpret_cast<__m128i*>(changes_[word].rows);
        for (int half = 0; half < 2; ++half)
            _mm_storeu_si128(changes + half, _mm_xor_si128(_mm_loadu_si128(changes + half), behind[half]));
    });
}

// Calls change(word, behind) for each word that holds a column, with the samples in it from there on.
template <class Change>
inline void FillSamples::splitByWord(const EdgeCrossing& crossing, Change change) {
    int32_t columns[kScale];
    for (int row = 0; row < kScale; ++row) columns[row] = std::clamp(crossing.columns[row], left_, right_);
    for (int row = 0; row < kScale;) {
        const int word = columns[row] >> 6;
        int64_t rows[kScale] = {};
        for (; row < kScale && columns[row] >> 6 == word; ++row)
            rows[row] = crossing.rows >> row & 1 ? int64_t(kAll << (columns[row] & 63)) : 0;
        const __m128i halves[] = {_mm_set_epi64x(rows[1], rows[0]), _mm_set_epi64x(rows[3], rows[2])};
        changed_[word >> 6] |= uint64_t{1} << (word & 63);
        change(word, halves);
    }
}

// An outline that may lie over itself covers whatever it winds around. As many of its edges go up in a row as
// go down, so half their number is the most that it can wind.
void FillSamples::findWound(std::span<const EdgeCrossing> crossings) {
    digits_ = crossings.front().toggles ? 0 : std::bit_width(crossings.size() / 2);
    if (digits_ > kDigits) {
        digits_ = 0;
        findBorders(crossings);
    } else if (digits_ > 1) {
        for (const EdgeCrossing& crossing : crossings) countWinding(crossing);
        atLeft_ = {};
    } else {  // in no row more than two
        digits_ = 0;
        for (const EdgeCrossing& crossing : crossings) toggle(crossing);
    }
}

inline void FillSamples::countWinding(const EdgeCrossing& crossing) {
    const __m128i falls = _mm_set1_epi64x(crossing.falls);
    splitByWord(crossing, [&](int word, const __m128i* behind) {
        __m128i carry[] = {behind[0], behind[1]};
        for (int i = 0; i < digits_; ++i) {
            for (int half = 0; half < 2; ++half) {
                __m128i& digit = windings_[word].digits[i][half];
                const __m128i old = digit;
                digit = _mm_xor_si128(old, carry[half]);
                carry[half] = _mm_and_si128(_mm_xor_si128(old, falls), carry[half]);
            }
        }
    });
}

// Adds those of the word to those at its left, and goes on.
void FillSamples::addWindings(int word, Word* on) {
    const __m128i none = _mm_setzero_si128();
    for (int half = 0; half < 2; ++half) {
        __m128i carry = none, any = none;
        for (int i = 0; i < digits_; ++i) {
            const __m128i a = std::exchange(windings_[word].digits[i][half], none),
                          b = atLeft_.digits[i][half];
            const __m128i differ = _mm_xor_si128(a, b), sum = _mm_xor_si128(differ, carry);
            carry = _mm_or_si128(_mm_and_si128(a, b), _mm_and_si128(differ, carry));
            any = _mm_or_si128(any, sum);
            atLeft_.digits[i][half] = _mm_sub_epi64(none, _mm_srli_epi64(sum, 63));
        }
        _mm_storeu_si128(reinterpret_cast<__m128i*>(on->rows + 2 * half), any);
    }
}

// Of an outline with so many edges that it might wind more often than is counted.
void FillSamples::findBorders(std::span<const EdgeCrossing> crossings) {
    for (int row = 0; row < kScale; ++row) {
        turns_.clear();
        for (const EdgeCrossing& crossing : crossings) {
            if (crossing.rows >> row & 1) turns_.push_back({crossing.columns[row], crossing.falls ? -1 : 1});
        }
        std::sort(turns_.begin(), turns_.end(),
                  [](const Turn& a, const Turn& b) { return a.column < b.column; });
        int32_t sum = 0;
        for (const Turn& turn : turns_) {
            const bool wasOff = sum == 0;
            sum += turn.direction;
            if (!wasOff && sum != 0) continue;
            toggle({{turn.column, turn.column, turn.column, turn.column}, 0, 1u << row, 1});
        }
    }
}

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

void FillSamples::cross(const int32_t* columns, int first, int end, int direction) {
    if (direction == 0) return toggle(columns, first, end);
    crossings_.push_back({{columns[0], columns[1], columns[2], columns[3]}, direction, first, end});
}

inline void FillSamples::toggle(const int32_t* columns, int first, int end) {
    splitByWord(columns, first, end, [&](int word, const __m128i* behind) {
        auto* const changes = reinterpret_cast<__m128i*>(changes_[word].rows);
        for (int half = 0; half < 2; ++half)
            _mm_storeu_si128(changes + half, _mm_xor_si128(_mm_loadu_si128(changes + half), behind[half]));
    });
}

// Calls change(word, behind) for each word that holds a column, with the samples in it from there on.
template <class Change>
inline void FillSamples::splitByWord(const int32_t* columns, int first, int end, Change change) {
    auto behind = [](int32_t column) { return int64_t(kAll << (column & 63)); };
    auto mark = [this](int word) { changed_[word >> 6] |= uint64_t{1} << (word & 63); };
    const int32_t low = std::min(std::min(columns[0], columns[1]), std::min(columns[2], columns[3]));
    const int32_t high = std::max(std::max(columns[0], columns[1]), std::max(columns[2], columns[3]));
    if (end - first == kScale && low >= left_ && high <= right_ && low >> 6 == high >> 6) {  // as a rule
        const __m128i rows[] = {_mm_set_epi64x(behind(columns[1]), behind(columns[0])),
                                _mm_set_epi64x(behind(columns[3]), behind(columns[2]))};
        mark(low >> 6);
        return change(low >> 6, rows);
    }
    for (int row = first; row < end;) {
        const int word = std::clamp(columns[row], left_, right_) >> 6;
        int64_t rows[kScale] = {};
        for (; row < end; ++row) {
            const int32_t column = std::clamp(columns[row], left_, right_);
            if (column >> 6 != word) break;
            rows[row] = behind(column);
        }
        const __m128i halves[] = {_mm_set_epi64x(rows[1], rows[0]), _mm_set_epi64x(rows[3], rows[2])};
        mark(word);
        change(word, halves);
    }
}

// An outline that may lie over itself covers whatever it winds around. As many of its edges go up in a row as
// go down, so half their number is the most that it can wind.
void FillSamples::findWound() {
    digits_ = std::bit_width(crossings_.size() / 2);
    if (digits_ > kDigits) {
        digits_ = 0;
        findBorders();
    } else if (digits_ > 1) {
        for (const Crossing& crossing : crossings_) countWinding(crossing);
        atLeft_ = {};
    } else {  // in no row more than two
        digits_ = 0;
        for (const Crossing& crossing : crossings_) toggle(crossing.columns, crossing.first, crossing.end);
    }
    crossings_.clear();
}

inline void FillSamples::countWinding(const Crossing& crossing) {
    const __m128i falls = _mm_set1_epi64x(crossing.direction >> 1);
    splitByWord(crossing.columns, crossing.first, crossing.end, [&](int word, const __m128i* behind) {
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
void FillSamples::findBorders() {
    for (int row = 0; row < kScale; ++row) {
        turns_.clear();
        for (const Crossing& crossing : crossings_) {
            if (row >= crossing.first && row < crossing.end)
                turns_.push_back({crossing.columns[row], crossing.direction});
        }
        std::sort(turns_.begin(), turns_.end(),
                  [](const Turn& a, const Turn& b) { return a.column < b.column; });
        int32_t sum = 0;
        for (const Turn& turn : turns_) {
            const bool wasOff = sum == 0;
            sum += turn.direction;
            if (!wasOff && sum != 0) continue;
            const int32_t columns[kScale] = {turn.column, turn.column, turn.column, turn.column};
            toggle(columns, row, row + 1);
        }
    }
}

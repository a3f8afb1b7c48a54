/*
 * Works out which samples of a pixel row one fill covers. After beginPaint() a fill's crossings
 * are written into `crossings_`, markMeetings() may look at them, and take() uses them up. Few go
 * to a kernel; for many, findWound() toggles them, counts windings in binary digits or walks along
 * the columns, depending on how often the outline may wind. `changes_`, `windings_` and `crossed_`
 * have to be zero between fills, so whoever reads them there also clears them.
 */
#include "raster/scan/fill_samples.h"

#include <algorithm>
#include <cstdlib>

static int32_t directionOf(const EdgeCrossing& crossing) {
    return crossing.falls ? -1 : 1;
}

void FillSamples::beginPaint(const Rect& clip) {
    left_ = clip.xmin;
    right_ = clip.xmax;
    // The word that holds `right_` itself is needed, because crossings behind the clip are moved
    // there: 128 makes 3 words. Columns index the words directly, so the clip must not begin left
    // of 0.
    const size_t words = size_t(right_) / 64 + 1;
    changes_.assign(words, Word{});
    changed_.assign(words / 64 + 1, 0);
    windings_.assign(words, Winding{});
    crossed_.assign(words, Word{});
}

FillSamples::Word FillSamples::inside(int word) const {
    uint64_t samples = word < left_ >> 6 ? 0 : kAll;
    if (word == left_ >> 6) samples &= kAll << (left_ & 63);
    // `right_` is the first sample outside. A clip from 70 to 100 leaves bits 6 to 35 of word 1.
    if (word == right_ >> 6) samples &= ~(kAll << (right_ & 63));
    return {{samples, samples, samples, samples}};
}

// Calls visit(row, column) where two of a few edges cross a row in one column.
template <class Visit>
static void forSharedColumns(std::span<const EdgeCrossing> crossings, Visit visit) {
    auto columns = [&](size_t i) {
        return _mm_loadu_si128(reinterpret_cast<const __m128i*>(crossings[i].columns));
    };
    for (size_t i = 1; i < crossings.size(); ++i) {
        const __m128i own = columns(i);
        for (size_t k = 0; k < i; ++k) {
            const int same = _mm_movemask_ps(_mm_castsi128_ps(_mm_cmpeq_epi32(own, columns(k))));
            for (uint32_t rows = uint32_t(same) & crossings[i].rows & crossings[k].rows; rows;
                 rows &= rows - 1) {
                const int row = std::countr_zero(rows);
                visit(row, crossings[i].columns[row]);
            }
        }
    }
}

inline bool FillSamples::isInPixel(int32_t column) const {
    return column % kScale != 0 && column > left_ && column < right_;
}

// Rounds down to the first sample of the pixel: column 70 is bit 6 of word 1 and marks bit 4.
static void markPixel(int32_t column, std::vector<uint64_t>* pixels) {
    (*pixels)[column >> 6] |= uint64_t{1} << (column & 63 & -FillSamples::kScale);
}

void FillSamples::markMeetings(std::vector<uint64_t>* pixels) {
    const std::span<const EdgeCrossing> crossings(crossings_.data(), count_);
    auto look = [&](int row, int32_t column) {
        if (isInPixel(column) && isMeeting(row, column)) markPixel(column, pixels);
    };
    if (count_ <= SpanKernels::kMostCrossings) return forSharedColumns(crossings, look);
    // From 32 winding edges on, five digits or more would be needed. take() then goes through
    // findBorders(), which lists the edges by column anyway and does the marking there.
    if (neededDigits() > kDigits) return void(meetings_ = pixels);
    auto forInside = [&](auto visit) {
        for (const EdgeCrossing& crossing : crossings) {
            for (int row = 0; row < kScale; ++row) {
                const int32_t column = crossing.columns[row];
                if (column > left_ && column < right_ && (crossing.rows >> row & 1))
                    visit(row, column, crossed_[column >> 6].rows[row]);
            }
        }
    };
    forInside([&](int row, int32_t column, uint64_t& crossed) {
        const uint64_t sample = uint64_t{1} << (column & 63);
        if (crossed & sample) look(row, column);
        crossed |= sample;
    });
    // Goes over the same edges again to clear their bits, as findBorders() expects `crossed_` to
    // be empty.
    forInside([](int, int32_t, uint64_t& crossed) { crossed = 0; });
}

// Of several edges there. An outline that winds goes on where the next one begins before the last one ends.
bool FillSamples::isMeeting(int row, int32_t column) {
    if (crossings_.front().toggles) return true;
    int32_t winding = 0;
    turns_.clear();
    // Newest first, as passColumn() lists them too, since the number given in addTurn() decides
    // between turns in one place.
    for (size_t i = count_; i-- > 0;) {
        const EdgeCrossing& crossing = crossings_[i];
        if (!(crossing.rows >> row & 1) || crossing.columns[row] > column) continue;
        if (crossing.columns[row] < column) {
            winding += directionOf(crossing);
        } else {
            addTurn(crossing, row);
        }
    }
    return turnsReachNone(winding);
}

inline void FillSamples::addTurn(const EdgeCrossing& crossing, int row) {
    turns_.push_back({crossing.places[row] & 0xFFFF, int32_t(turns_.size()), directionOf(crossing)});
}

// `winding`: to the left of the turns.
bool FillSamples::turnsReachNone(int32_t winding) {
    if (winding == 0) return true;
    std::ranges::sort(turns_);
    // The order counts: winding 1 with turns -1, +1 reaches 0 between them, but with +1, -1 it
    // goes to 2 and back to 1.
    return std::ranges::any_of(turns_, [&](const Turn& turn) { return (winding += turn.direction) == 0; });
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
    // Crossings outside the clip are moved to its border and not dropped, or a shape that begins
    // left of it would lose its start. Rows that the edge does not cross are clamped too, as their
    // columns still choose a word.
    for (int row = 0; row < kScale; ++row) columns[row] = std::clamp(crossing.columns[row], left_, right_);
    for (int row = 0; row < kScale;) {
        const int word = columns[row] >> 6;
        int64_t rows[kScale] = {};
        for (; row < kScale && columns[row] >> 6 == word; ++row)
            rows[row] = crossing.rows >> row & 1 ? int64_t(kAll << (columns[row] & 63)) : 0;
        const __m128i halves[] = {_mm_set_epi64x(rows[1], rows[0]), _mm_set_epi64x(rows[3], rows[2])};
        // Without this bit passChanged() would pass the word by and leave its changes to the next
        // fill.
        changed_[word >> 6] |= uint64_t{1} << (word & 63);
        change(word, halves);
    }
}

// As many edges go up in a row as go down, so half their number is the most that an outline can wind.
int FillSamples::neededDigits() const {
    // Six edges wind at most 3 times, which takes 2 digits. Counting then runs modulo 4, so -3 is
    // kept as 1, still different from 0.
    return crossings_.front().toggles ? 0 : std::bit_width(count_ / 2);
}

// An outline that may lie over itself covers whatever it winds around.
void FillSamples::findWound(std::span<const EdgeCrossing> crossings) {
    digits_ = neededDigits();
    if (digits_ > kDigits) {
        // 0 makes takeMany() read `changes_`, into which findBorders() toggles its result.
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
                // Adds or subtracts 1 in all samples behind the edge at once. A rise carries where
                // the digit was 1, a fall borrows where it was 0, which needs `falls` to be 0 or
                // -1. From digits 1, 0 (lowest first) a rise makes 0, 1, and a fall then brings
                // back 1, 0.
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
            // Spreads the last sample, bit 63, over the whole word, so that the next word starts
            // from the winding reached here.
            atLeft_.digits[i][half] = _mm_sub_epi64(none, _mm_srli_epi64(sum, 63));
        }
        _mm_storeu_si128(reinterpret_cast<__m128i*>(on->rows + 2 * half), any);
    }
}

// Of an outline with so many edges that it might wind more often than is counted. They are not sorted, which
// would take most of the time, but listed by their columns.
void FillSamples::findBorders(std::span<const EdgeCrossing> crossings) {
    columns_.resize(std::max(columns_.size(), size_t(right_) + 1));
    older_.resize(std::max(older_.size(), crossings.size()));
    for (int row = 0; row < kScale; ++row) {
        for (uint32_t i = 0; i < crossings.size(); ++i) {
            if (!(crossings[i].rows >> row & 1)) continue;
            const int32_t place = std::clamp(crossings[i].columns[row], left_, right_);
            Column& column = columns_[place];
            ++(crossings[i].falls ? column.falls : column.rises);
            // Chains the edges of a column from the newest to the oldest. `older_` needs no
            // clearing, as each entry is written for this row before the chain is followed.
            older_[i] = std::exchange(column.newest, i);
            crossed_[place >> 6].rows[row] |= uint64_t{1} << (place & 63);
        }
        int32_t winding = 0;
        for (int word = firstWord(); word < endWord(); ++word) {
            for (uint64_t bits = std::exchange(crossed_[word].rows[row], 0); bits; bits &= bits - 1)
                winding = passColumn(row, word * 64 + std::countr_zero(bits), winding);
        }
    }
    // Otherwise a later fill of this sort would mark pixels without being asked to.
    meetings_ = nullptr;
}

// Returns the winding behind it.
inline int32_t FillSamples::passColumn(int row, int32_t place, int32_t before) {
    const Column column = std::exchange(columns_[place], {});
    const int32_t behind = before + column.rises - column.falls;
    // Only a step from or to 0 is a border; from 1 to 2 the samples stay covered.
    if ((before == 0) != (behind == 0)) toggle({{place, place, place, place}, {}, 0, 1u << row, 1});
    // A cheap test that spares most of the work below: a winding of 3 with 2 falls cannot come
    // down to 0, one of 2 can.
    const bool isShared = column.rises + column.falls > 1,
               mayReachNone = std::abs(before) <= (before > 0 ? column.falls : column.rises);
    if (!meetings_ || !isShared || !mayReachNone || !isInPixel(place)) return behind;
    turns_.clear();
    for (uint32_t i = column.newest; i != kNoEdge; i = older_[i]) addTurn(crossings_[i], row);
    if (behind == 0 || turnsReachNone(before)) markPixel(place, meetings_);
    return behind;
}

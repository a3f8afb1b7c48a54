#pragma once

#include <emmintrin.h>

#include <bit>
#include <cstdint>
#include <utility>
#include <vector>

#include "foundation/geometry/rect.h"
#include "raster/kernels/span_kernels.h"

// The samples of a pixel row that one fill covers, found from its edges in any order. A pixel has 4 x 4
// samples. They are kept by words of 16 pixels, the leftmost sample lowest, with a word for each row of them.
//
// Outlines must be closed in every row of samples, and a fill's edges of one rule.
class FillSamples {
  public:
    static constexpr int kScale = 4, kWordPixels = 16;
    static constexpr uint64_t kAll = ~uint64_t{0};

    using Word = PixelSamples;

    void beginPaint(const Rect& clip);  // in sub-pixels
    int firstWord() const { return left_ >> 6; }
    int endWord() const { return int(changes_.size()); }
    Word inside(int word) const;  // the clip

    // An edge crosses the rows from `first` up to `end`, each in its column. Direction 0: it toggles.
    void cross(const int32_t* columns, int first, int end, int direction);

    // Calls take(begin, end, samples) for words that are covered alike, from left to right, and forgets them.
    template <class Take>
    void take(Take take);

  private:
    struct Crossing {
        int32_t columns[kScale];
        int direction, first, end;
    };
    struct Turn {
        int32_t column, direction;
    };
    // How often an outline winds around each sample, in binary digits, of which each stands in a word.
    static constexpr int kDigits = 4;
    struct Winding {
        __m128i digits[kDigits][2];
    };

    void toggle(const int32_t* columns, int first, int end);
    template <class Change>
    void splitByWord(const int32_t* columns, int first, int end, Change change);
    void findWound();
    void countWinding(const Crossing& crossing);
    void addWindings(int word, Word* on);
    void findBorders();
    template <class Pass, class Take>
    void passChanged(Pass pass, Take take);

    int32_t left_ = 0, right_ = 0;  // of the clip

    // Where the state changes. What is in a sample is the sum of all changes up to there.
    std::vector<Word> changes_;
    std::vector<uint64_t> changed_;  // a bit for each word that has any

    // Of a fill that winds
    std::vector<Crossing> crossings_;
    std::vector<Turn> turns_;
    std::vector<Winding> windings_;  // the changes
    int digits_ = 0;                 // that are used; 0: changes_ tells all
    Winding atLeft_{};               // of a word, while the changes are added up
};

template <class Pass, class Take>
void FillSamples::passChanged(Pass pass, Take take) {
    Word on{};     // at first the state to the left of a word
    int next = 0;  // the word behind the last change
    for (size_t group = 0; group < changed_.size(); ++group) {
        for (uint64_t bits = std::exchange(changed_[group], 0); bits; bits &= bits - 1) {
            const int word = int(group) * 64 + std::countr_zero(bits);
            if (next < word && on.any()) take(next, word, on);
            pass(word, &on);
            take(word, word + 1, on);
            for (uint64_t& row : on.rows) row = -(row >> 63);
            next = word + 1;
        }
    }
}

template <class Take>
void FillSamples::take(Take take) {
    if (!crossings_.empty()) findWound();
    if (digits_) {
        passChanged([this](int word, Word* on) { addWindings(word, on); }, take);
        digits_ = 0;
        return;
    }
    passChanged(
        [this](int word, Word* on) {
            Word& changes = changes_[word];
            for (int row = 0; row < kScale; ++row) {
                on->rows[row] ^= changes.rows[row];
                changes.rows[row] = 0;
            }
        },
        take);
}

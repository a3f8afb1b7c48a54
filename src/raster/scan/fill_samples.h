#pragma once

#include <emmintrin.h>

#include <bit>
#include <compare>
#include <cstdint>
#include <span>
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

    void makeRoom(size_t crossings) {  // for as many of one fill
        if (crossings_.size() < crossings) crossings_.resize(crossings);
    }
    // To be filled in: an edge of the fill that is taken next.
    EdgeCrossing& addCrossing() { return crossings_[count_++]; }

    // Marks the pixels inside which that fill ends and begins again, or the other way round, in one place: no
    // sample tells. A word of `pixels` has the bits of their first samples. Where there are very many edges
    // only the next take() marks them, so `pixels` must live until then.
    void markMeetings(std::vector<uint64_t>* pixels);

    // Calls take(begin, end, samples) for words that are covered alike, from left to right, and forgets them.
    // With a `row`, an outline that lies in one word or two, as most do, takes them there at once instead.
    template <class Take>
    void take(Take take, const SharedRow* row = nullptr) {
        covered_ = count_ <= SpanKernels::kMostCrossings
                       ? kernels_.coverWords(crossings_.data(), int(count_), left_, right_, words_, row)
                       : kMany;
        if (covered_ > 0) {
            takeFew(take);
        } else if (covered_ < 0) {
            takeMany(take);
        }
        count_ = 0;
    }

  private:
    static constexpr int kMany = -1;  // as the kernel says it
    // Of the edges that cross a row in one column.
    struct Turn {
        int32_t place;
        int32_t number;  // of those in one place the newest edge comes first
        int32_t direction;
        auto operator<=>(const Turn&) const = default;
    };
    static constexpr uint32_t kNoEdge = ~uint32_t{0};
    struct Column {
        int32_t rises = 0, falls = 0;  // edges by their direction
        uint32_t newest = kNoEdge;
    };
    // How often an outline winds around each sample, in binary digits, of which each stands in a word.
    static constexpr int kDigits = 4;
    struct Winding {
        __m128i digits[kDigits][2];
    };

    bool isInPixel(int32_t column) const;
    bool isMeeting(int row, int32_t column);
    void addTurn(const EdgeCrossing& crossing, int row);
    bool turnsReachNone(int32_t winding);
    int neededDigits() const;
    void toggle(const EdgeCrossing& crossing);
    template <class Change>
    void splitByWord(const EdgeCrossing& crossing, Change change);
    void findWound(std::span<const EdgeCrossing> crossings);
    void countWinding(const EdgeCrossing& crossing);
    void addWindings(int word, Word* on);
    void findBorders(std::span<const EdgeCrossing> crossings);
    int32_t passColumn(int row, int32_t place, int32_t before);
    template <class Take>
    void takeFew(Take take);
    template <class Take>
    void takeMany(Take take);
    template <class Pass, class Take>
    void passChanged(Pass pass, Take take);

    const SpanKernels& kernels_ = spanKernels();
    int32_t left_ = 0, right_ = 0;         // of the clip
    std::vector<EdgeCrossing> crossings_;  // the first count_, of one fill
    size_t count_ = 0;
    CoveredWord words_[SpanKernels::kMostCrossings * kScale];
    int covered_ = 0;            // words, if the edges were few; else -1
    std::vector<Word> crossed_;  // samples that an edge has crossed, while all edges are looked at

    // Of one with many edges:

    // Where the state changes. What is in a sample is the sum of all changes up to there.
    std::vector<Word> changes_;
    std::vector<uint64_t> changed_;  // a bit for each word that has any

    // If it winds
    std::vector<Turn> turns_;
    std::vector<Winding> windings_;  // the changes
    int digits_ = 0;                 // that are used; 0: changes_ tells all
    Winding atLeft_{};               // of a word, while the changes are added up

    // If it might wind more often than they count

    std::vector<Column> columns_;                // of one row of samples, where crossed_ tells
    std::vector<uint32_t> older_;                // by edge: the next one in its column
    std::vector<uint64_t>* meetings_ = nullptr;  // to be marked, if at all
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
[[gnu::noinline]] void FillSamples::takeMany(Take take) {
    findWound({crossings_.data(), count_});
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

template <class Take>
[[gnu::noinline]] void FillSamples::takeFew(Take take) {
    const CoveredWord* last = nullptr;
    for (const CoveredWord* covered = words_; covered != words_ + covered_; last = covered++) {
        if (last && last->word + 1 < covered->word) {
            Word between;
            for (int row = 0; row < kScale; ++row) between.rows[row] = -(last->samples.rows[row] >> 63);
            if (between.any()) take(last->word + 1, covered->word, between);
        }
        take(covered->word, covered->word + 1, covered->samples);
    }
}

/*
 * Paints one pixel row of opaque fills, nearest first, by giving each sample to the first fill
 * that covers it. Two bit sets tell which words are still wholly free and which only in part:
 * whole ones under a wide fill are written at once, while the rest go through the kernels, which
 * share the state by row_. beginPaint() comes first, then for each row begin(), paintFill() per
 * fill, and finish(), which mixes what is left with the target.
 */
#include "raster/scan/opaque_row.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "raster/kernels/lanes.h"
#include "raster/scan/band_painter.h"

namespace {

constexpr uint64_t kAll = FillSamples::kAll;
constexpr int kScale = FillSamples::kScale;

uint64_t bit(int word) {
    return uint64_t{1} << (word & 63);
}

constexpr FillSamples::Word kWhole{{kAll, kAll, kAll, kAll}};

// Calls visit(word) for those of a set that lie in a range, from left to right.
template <class Visit>
void forWords(const std::vector<uint64_t>& set, int begin, int end, Visit visit) {
    for (int group = begin >> 6; group << 6 < end; ++group) {
        uint64_t bits = set[group];
        if (group == begin >> 6) bits &= kAll << (begin & 63);
        if (group == end >> 6) bits &= bit(end) - 1;
        // With begin 60 and end 70 the first group keeps bits 60 to 63 and the second 0 to 5.
        // `bits` is a copy, so visit may change the set.
        for (; bits; bits &= bits - 1) visit(group * 64 + std::countr_zero(bits));
    }
}

}  // namespace

void OpaqueRow::beginPaint(const FillSamples& samples) {
    const auto words = size_t(samples.endWord());
    for (WordSet* set : {&whole_, &partial_, &wholeAtFirst_, &partialAtFirst_})
        set->assign(words / 64 + 1, 0);
    free_.assign(words, Word{});
    freeAtFirst_.assign(words, Word{});
    sums_.assign(words * kWordPixels, ColorQuad{});
    // These pointers stay good because begin() copies vectors of the same size into the same
    // storage.
    row_ = {whole_.data(), partial_.data(), free_.data(), wholeAtFirst_.data(), sums_.data(), nullptr, {}};
    for (int word = samples.firstWord(); word < samples.endWord(); ++word) {
        const Word inside = freeAtFirst_[word] = samples.inside(word);
        if (inside.any()) (inside.all() == kAll ? wholeAtFirst_ : partialAtFirst_)[word >> 6] |= bit(word);
    }
}

void OpaqueRow::begin(int32_t row) {
    painter_.beginPixelRow(row);
    whole_ = wholeAtFirst_;
    partial_ = partialAtFirst_;
    free_ = freeAtFirst_;
    row_.pixels = reinterpret_cast<uint32_t*>(painter_.destRow);
}

void OpaqueRow::paintFill(FillSamples* samples, ColorQuad color) {
    row_.color = color;
    samples->take(
        [this](int begin, int end, const Word& covered) {
            end == begin + 1 ? kernels_.takeSamples(row_, begin, covered) : takeBetween(begin, end, covered);
        },
        &row_);
}

void OpaqueRow::takeBetween(int begin, int end, const Word& covered) {
    if (covered.all() != kAll) {
        for (int word = begin; word < end; ++word) kernels_.takeSamples(row_, word, covered);
        return;
    }
    // Joins neighbours into one run: whole words 2, 3 and 5 give fills of 2 to 4 and 5 to 6, ends
    // excluded.
    int fillBegin = begin, fillEnd = begin;
    forWords(whole_, begin, end, [&](int word) {
        if (word != fillEnd) {
            fill(fillBegin, fillEnd);
            fillBegin = word;
        }
        fillEnd = word + 1;
    });
    fill(fillBegin, fillEnd);
    forWords(partial_, begin, end, [&](int word) { kernels_.takeSamples(row_, word, kWhole); });
    for (int group = begin >> 6; group << 6 < end; ++group) {
        uint64_t taken = kAll;
        if (group == begin >> 6) taken &= kAll << (begin & 63);
        if (group == end >> 6) taken &= bit(end) - 1;
        whole_[group] &= ~taken;
    }
}

inline void OpaqueRow::fill(int begin, int end) {
    if (begin == end) return;
    fillPixels(row_.pixels + begin * kWordPixels, (end - begin) * kWordPixels, packPixel32(row_.color));
}

bool OpaqueRow::finish() {
    bool isWhole = true;
    for (size_t group = 0; group < whole_.size(); ++group) {
        // Asked before the clipped words are added below, which would otherwise count as left
        // over.
        isWhole &= !(whole_[group] | partial_[group]);
        partial_[group] |= partialAtFirst_[group];  // those that the clip cuts are painted only here
    }
    forWords(partial_, 0, int(free_.size()), [this](int word) { paintMixed(word); });
    return isWhole;
}

// Pixels of which nobody has taken a sample stay as they are.
void OpaqueRow::paintMixed(int word) {
    ColorQuad* const sums = &sums_[size_t(word) * kWordPixels];
    uint64_t taken = 0;
    for (int row = 0; row < kScale; ++row) taken |= freeAtFirst_[word].rows[row] & ~free_[word].rows[row];
    for (int pixel = 0; pixel < kWordPixels; ++pixel) {
        if (!(taken >> pixel * kScale & 15)) continue;
        // A pixel has 16 samples, so 16 of 255 add up to 4080 and shift down to 255. With fewer
        // taken, alpha comes out lower and lets the target through.
        const ColorQuad color = shiftQuad(sums[pixel], kScale);
        storePixel(painter_, word * kWordPixels + pixel, color, color.alpha);
    }
    // begin() does not clear the sums, so they have to be zero again for the next row.
    std::fill_n(sums, kWordPixels, ColorQuad{});
}

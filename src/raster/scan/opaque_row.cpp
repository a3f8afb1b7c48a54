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

// Calls visit(word) for those of a set that lie in a range, from left to right.
template <class Visit>
void forWords(const std::vector<uint64_t>& set, int begin, int end, Visit visit) {
    for (int group = begin >> 6; group << 6 < end; ++group) {
        uint64_t bits = set[group];
        if (group == begin >> 6) bits &= kAll << (begin & 63);
        if (group == end >> 6) bits &= bit(end) - 1;
        for (; bits; bits &= bits - 1) visit(group * 64 + std::countr_zero(bits));
    }
}

}  // namespace

void OpaqueRow::beginPaint(const FillSamples& samples) {
    const auto words = size_t(samples.endWord());
    for (WordSet* set : {&wholeAtFirst_, &partialAtFirst_, &mixedWords_}) set->assign(words / 64 + 1, 0);
    free_.assign(words, Word{});
    freeAtFirst_.assign(words, Word{});
    mixed_.assign(words, 0);
    sums_.assign(words * kWordPixels, ColorQuad{});
    for (int word = samples.firstWord(); word < samples.endWord(); ++word) {
        const Word inside = freeAtFirst_[word] = samples.inside(word);
        if (inside.any()) (inside.all() == kAll ? wholeAtFirst_ : partialAtFirst_)[word >> 6] |= bit(word);
    }
}

void OpaqueRow::begin(int32_t row) {
    painter_.beginPixelRow(row);
    whole_ = wholeAtFirst_;
    partial_ = partialAtFirst_;
    forWords(partial_, 0, int(free_.size()), [&](int word) { free_[word] = freeAtFirst_[word]; });
}

void OpaqueRow::paintFill(FillSamples* samples, ColorQuad color) {
    samples->take([&](int begin, int end, const Word& covered) {
        end == begin + 1 ? take(begin, covered, color) : takeBetween(begin, end, covered, color);
    });
}

inline void OpaqueRow::take(int word, const Word& covered, ColorQuad color) {
    uint64_t &whole = whole_[word >> 6], &partial = partial_[word >> 6];
    Word& free = free_[word];
    if (whole & bit(word)) {
        whole ^= bit(word);
        if (covered.all() == kAll) return fill(word, word + 1, color);
        partial |= bit(word);
        for (int row = 0; row < kScale; ++row) free.rows[row] = ~covered.rows[row];
        mix(word, covered, color);
    } else if (partial & bit(word)) {
        Word taken;
        for (int row = 0; row < kScale; ++row) {
            taken.rows[row] = covered.rows[row] & free.rows[row];
            free.rows[row] ^= taken.rows[row];
        }
        if (!free.any()) partial ^= bit(word);
        if (taken.any()) mix(word, taken, color);
    }
}

void OpaqueRow::takeBetween(int begin, int end, const Word& covered, ColorQuad color) {
    if (covered.all() != kAll) {
        for (int word = begin; word < end; ++word) take(word, covered, color);
        return;
    }
    int fillBegin = begin, fillEnd = begin;
    forWords(whole_, begin, end, [&](int word) {
        if (word != fillEnd) {
            fill(fillBegin, fillEnd, color);
            fillBegin = word;
        }
        fillEnd = word + 1;
    });
    fill(fillBegin, fillEnd, color);
    forWords(partial_, begin, end, [&](int word) { mix(word, free_[word], color); });
    for (int group = begin >> 6; group << 6 < end; ++group) {
        uint64_t taken = kAll;
        if (group == begin >> 6) taken &= kAll << (begin & 63);
        if (group == end >> 6) taken &= bit(end) - 1;
        whole_[group] &= ~taken;
        partial_[group] &= ~taken;
    }
}

inline void OpaqueRow::fill(int begin, int end, ColorQuad color) {
    if (begin == end) return;
    auto* const pixels = reinterpret_cast<uint32_t*>(painter_.destRow);
    fillPixels(pixels + begin * kWordPixels, (end - begin) * kWordPixels, packPixel32(color));
}

inline void OpaqueRow::mix(int word, const Word& samples, ColorQuad color) {
    mixedWords_[word >> 6] |= bit(word);
    mixed_[word] |= kernels_.addSamples(samples, color, &sums_[size_t(word) * kWordPixels]);
}

bool OpaqueRow::finish() {
    bool isWhole = true;
    for (size_t group = 0; group < whole_.size(); ++group) isWhole &= !(whole_[group] | partial_[group]);
    forWords(mixedWords_, 0, int(mixed_.size()), [this](int word) { paintMixed(word); });
    std::fill(mixedWords_.begin(), mixedWords_.end(), 0);
    return isWhole;
}

void OpaqueRow::paintMixed(int word) {
    ColorQuad* const sums = &sums_[size_t(word) * kWordPixels];
    if (mixed_[word] == 0xFFFF && !(partial_[word >> 6] & bit(word))) {
        auto* const from = reinterpret_cast<__m128i*>(sums);
        auto* const to = reinterpret_cast<__m128i*>(painter_.destRow + word * kWordPixels * 4);
        for (int i = 0; i < kWordPixels / 4; ++i) {
            const __m128i first = _mm_srli_epi16(_mm_loadu_si128(from + 2 * i), 4),
                          second = _mm_srli_epi16(_mm_loadu_si128(from + 2 * i + 1), 4);
            _mm_storeu_si128(to + i, _mm_packus_epi16(first, second));
        }
    } else {
        for (uint32_t bits = mixed_[word]; bits; bits &= bits - 1) {
            const int pixel = std::countr_zero(bits);
            const ColorQuad color = shiftQuad(sums[pixel], kScale);
            storePixel(painter_, word * kWordPixels + pixel, color, color.alpha);
        }
    }
    std::fill_n(sums, kWordPixels, ColorQuad{});
    mixed_[word] = 0;
}

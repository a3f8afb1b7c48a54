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

// In vectors: what is stored in parts keeps a reader of the whole waiting.
FillSamples::Word without(const FillSamples::Word& samples, const FillSamples::Word& others) {
    FillSamples::Word left;
    for (int i = 0; i < kScale; i += 2) {
        auto load = [i](const FillSamples::Word& word) {
            return _mm_loadu_si128(reinterpret_cast<const __m128i*>(word.rows + i));
        };
        _mm_storeu_si128(reinterpret_cast<__m128i*>(left.rows + i),
                         _mm_andnot_si128(load(others), load(samples)));
    }
    return left;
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

[[gnu::always_inline]] inline void OpaqueRow::take(int word, const Word& covered, ColorQuad color) {
    uint64_t &whole = whole_[word >> 6], &partial = partial_[word >> 6];
    if (whole & bit(word)) {
        whole ^= bit(word);
        if (covered.all() == kAll) return fill(word, word + 1, color);
        partial |= bit(word);
        free_[word] = without(kWhole, covered);
        mix(word, covered, color);
    } else if (partial & bit(word)) {
        const Word free = free_[word], rest = without(free, covered);
        if (!rest.any()) {
            partial ^= bit(word);
            return takeRest(word, color);
        }
        const Word taken = without(free, rest);
        free_[word] = rest;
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
    forWords(partial_, begin, end, [&](int word) { takeRest(word, color); });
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

// What is still free in a word of which others have some. Only those that the clip cuts wait for the end.
inline void OpaqueRow::takeRest(int word, ColorQuad color) {
    if (!(wholeAtFirst_[word >> 6] & bit(word))) return mix(word, free_[word], color);
    mixedWords_[word >> 6] &= ~bit(word);
    mixed_[word] = 0;
    const size_t pixel = size_t(word) * kWordPixels;
    kernels_.paintLastSamples(free_[word], color, &sums_[pixel],
                              reinterpret_cast<uint32_t*>(painter_.destRow) + pixel);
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
    for (uint32_t bits = mixed_[word]; bits; bits &= bits - 1) {
        const int pixel = std::countr_zero(bits);
        const ColorQuad color = shiftQuad(sums[pixel], kScale);
        storePixel(painter_, word * kWordPixels + pixel, color, color.alpha);
    }
    std::fill_n(sums, kWordPixels, ColorQuad{});
    mixed_[word] = 0;
}

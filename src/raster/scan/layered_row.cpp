#include "raster/scan/layered_row.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "raster/kernels/lanes.h"
#include "raster/scan/band_painter.h"

namespace {

constexpr uint64_t kAll = FillSamples::kAll;
constexpr uint64_t kFirstOfPixel = 0x1111111111111111;  // samples
constexpr int kOpaque = 255;

FillSamples::Word both(const FillSamples::Word& a, const FillSamples::Word& b) {
    return {{a.rows[0] & b.rows[0], a.rows[1] & b.rows[1], a.rows[2] & b.rows[2], a.rows[3] & b.rows[3]}};
}

}  // namespace

void LayeredRow::beginPaint(const FillSamples& samples) {
    const auto words = size_t(samples.endWord());
    freeAtFirst_.resize(words);
    for (int word = 0; word < samples.endWord(); ++word) freeAtFirst_[word] = samples.inside(word);
    colors_.assign(words * kWordPixels, ColorQuad{});
    cut_.assign(words, 0);
}

void LayeredRow::begin(int32_t row) {
    painter_.beginPixelRow(row);
    free_ = freeAtFirst_;
    depths_.assign(free_.size(), Depths{});
    samples_.resize(colors_.size() * kSamples);  // not before they are needed
    layers_.clear();
    masked_.clear();
}

void LayeredRow::addFill(FillSamples* samples, uint32_t fill, ColorQuad color, uint32_t mask) {
    samples->take([&](int begin, int end, const Word& covered) {
        if (mask != kNone) return masked_.push_back({{begin, end, covered, color}, fill, mask});
        for (int word = begin; word < end; ++word) show(word, covered, color);
    });
}

// What lies in this mask has the numbers behind its own. What still waits there for another mask is not seen:
// that one covers nothing in this row.
void LayeredRow::addMask(FillSamples* samples, uint32_t fill, uint32_t endOfMasked, uint32_t mask) {
    mask_.assign(free_.size(), Word{});
    samples->take([&](int begin, int end, const Word& covered) {
        std::fill(mask_.begin() + begin, mask_.begin() + end, covered);
    });
    size_t first = masked_.size();
    while (first > 0 && masked_[first - 1].fill < endOfMasked) --first;
    stillMasked_.clear();
    for (size_t i = first; i < masked_.size(); ++i) {
        const auto& [layer, number, itsMask] = masked_[i];
        if (itsMask != fill) continue;
        for (int word = layer.begin; word < layer.end; ++word) {
            const Word inside = both(layer.samples, mask_[word]);
            if (!inside.any()) continue;
            if (mask == kNone) {
                show(word, inside, layer.color);
            } else {
                stillMasked_.push_back({{word, word + 1, inside, layer.color}, number, mask});
            }
        }
    }
    masked_.resize(first);
    masked_.insert(masked_.end(), stillMasked_.begin(), stillMasked_.end());
}

void LayeredRow::show(int word, const Word& covered, ColorQuad color) {
    Word& free = free_[word];
    Word seen = both(covered, free);
    if (!seen.any()) return;
    if (color.alpha == kOpaque) {
        for (int row = 0; row < FillSamples::kScale; ++row) free.rows[row] ^= seen.rows[row];
    } else {
        countLayer(word, &seen);
    }
    if (seen.all() == kAll && !layers_.empty()) {
        Layer& last = layers_.back();
        if (last.end == word && last.color == color && last.samples.all() == kAll) {
            ++last.end;
            return;
        }
    }
    layers_.push_back({word, word + 1, seen, color});
}

// Leaves out samples that show as many translucent layers as are kept.
void LayeredRow::countLayer(int word, Word* samples) {
    const int most = painter_.raster.maxFillDepth() - 1;
    for (int half = 0; half < 2; ++half) {
        auto* const seen = reinterpret_cast<__m128i*>(samples->rows + 2 * half);
        __m128i differs = _mm_setzero_si128();
        for (int i = 0; i < kDigits; ++i) {
            const __m128i digit = _mm_set1_epi64x(-int64_t(most >> i & 1));
            differs = _mm_or_si128(differs, _mm_xor_si128(depths_[word].digits[i][half], digit));
        }
        __m128i carry = _mm_and_si128(_mm_loadu_si128(seen), differs);
        _mm_storeu_si128(seen, carry);
        for (auto& digit : depths_[word].digits) {
            const __m128i old = digit[half];
            digit[half] = _mm_xor_si128(old, carry);
            carry = _mm_and_si128(old, carry);
        }
    }
}

void LayeredRow::paint() {
    for (size_t i = layers_.size(); i-- > 0;) paintLayer(layers_[i]);
    for (size_t word = 0; word < cut_.size(); ++word) {
        for (uint64_t bits = std::exchange(cut_[word], 0) & kFirstOfPixel; bits; bits &= bits - 1) {
            const size_t pixel = word * kWordPixels + size_t(std::countr_zero(bits) / 4);
            const auto* const pairs = reinterpret_cast<const __m128i*>(&samples_[pixel * kSamples]);
            __m128i sum = _mm_loadu_si128(pairs);
            for (int i = 1; i < kSamples / 2; ++i) sum = _mm_add_epi16(sum, _mm_loadu_si128(pairs + i));
            colors_[pixel] = toQuad(_mm_srli_epi16(_mm_add_epi16(sum, _mm_srli_si128(sum, 8)), 4));
        }
    }
    const Rect& clip = painter_.raster.clipPixels();
    kernels_.pack(&colors_[clip.xmin], reinterpret_cast<uint32_t*>(painter_.destRow) + clip.xmin,
                  clip.width(), false);
}

void LayeredRow::paintLayer(const Layer& layer) {
    int begin = layer.begin;
    if (layer.samples.all() == kAll) {
        auto paintWhole = [&](int end) {
            if (begin < end) paintOver(layer.color, begin * kWordPixels, (end - begin) * kWordPixels);
        };
        for (int word = begin; word < layer.end; ++word) {
            if (!cut_[word]) continue;
            paintWhole(word);
            paintPixels(word, layer);
            begin = word + 1;
        }
        paintWhole(layer.end);
    } else {
        paintPixels(begin, layer);
    }
}

inline void LayeredRow::paintOver(ColorQuad color, int pixel, int count) {
    kernels_.colorsOver(&color, 1, &colors_[pixel], count);
}

void LayeredRow::paintPixels(int word, const Layer& layer) {
    constexpr uint64_t kPixel = 15;
    uint64_t any = layer.samples.any(), all = layer.samples.all();
    any |= any >> 1, all &= all >> 1;
    any |= any >> 2, all &= all >> 2;
    uint64_t whole = (all & kFirstOfPixel) * kPixel;
    uint64_t& cut = cut_[word];
    if (layer.color.alpha == kOpaque) cut &= ~whole;
    whole &= ~cut;
    uint64_t others = any & kFirstOfPixel & ~whole;
    while (whole) {
        const int first = std::countr_zero(whole), count = std::countr_one(whole >> first);
        paintOver(layer.color, word * kWordPixels + first / 4, count / 4);
        whole &= ~(kAll >> (64 - count) << first);
    }
    for (; others; others &= others - 1) {
        const int shift = std::countr_zero(others);
        const size_t pixel = size_t(word * kWordPixels + shift / 4);
        if (!(cut >> shift & 1)) std::fill_n(&samples_[pixel * kSamples], kSamples, colors_[pixel]);
        cut |= kPixel << shift;
        paintSamples(&samples_[pixel * kSamples], layer, shift);
    }
}

// Those of one pixel, by rows.
inline void LayeredRow::paintSamples(ColorQuad* samples, const Layer& layer, int shift) {
    alignas(16) static constexpr int64_t kCovered[4][2] = {{0, 0}, {-1, 0}, {0, -1}, {-1, -1}};
    const __m128i one = loadLanes(layer.color), color = _mm_unpacklo_epi64(one, one);
    const __m128i rest = _mm_set1_epi16(short(256 - layer.color.alpha));
    auto* at = reinterpret_cast<__m128i*>(samples);
    for (const uint64_t row : layer.samples.rows) {
        for (int pair = 0; pair < 4; pair += 2, ++at) {
            const auto covered =
                _mm_load_si128(reinterpret_cast<const __m128i*>(kCovered[row >> (shift + pair) & 3]));
            const __m128i old = _mm_loadu_si128(at);
            const __m128i mixed = _mm_add_epi16(color, _mm_srli_epi16(_mm_mullo_epi16(old, rest), 8));
            _mm_storeu_si128(at, _mm_or_si128(_mm_and_si128(covered, mixed), _mm_andnot_si128(covered, old)));
        }
    }
}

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
}

void LayeredRow::addFill(FillSamples* samples, ColorQuad color) {
    const size_t first = layers_.size();
    samples->take([&](int begin, int end, const Word& covered) {
        for (int word = begin; word < end; ++word) {
            Word seen;
            for (int row = 0; row < FillSamples::kScale; ++row)
                seen.rows[row] = covered.rows[row] & free_[word].rows[row];
            if (!seen.any()) continue;
            if (color.alpha == kOpaque) {
                for (int row = 0; row < FillSamples::kScale; ++row) free_[word].rows[row] ^= seen.rows[row];
            } else {
                countLayer(word, &seen);
            }
            const bool isWhole = seen.all() == kAll;
            if (isWhole && layers_.size() > first && layers_.back().end == word &&
                layers_.back().samples.all() == kAll) {
                ++layers_.back().end;
            } else {
                layers_.push_back({word, word + 1, seen, color});
            }
        }
    });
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

#include "raster/scan/layered_row.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "raster/scan/band_painter.h"

namespace {

constexpr int kOpaque = 255;
constexpr FillSamples::Word kWhole{
    {FillSamples::kAll, FillSamples::kAll, FillSamples::kAll, FillSamples::kAll}};

FillSamples::Word both(const FillSamples::Word& a, const FillSamples::Word& b) {
    return {{a.rows[0] & b.rows[0], a.rows[1] & b.rows[1], a.rows[2] & b.rows[2], a.rows[3] & b.rows[3]}};
}

}  // namespace

void LayeredRow::beginPaint(const FillSamples& samples) {
    const auto words = size_t(samples.endWord());
    freeAtFirst_.resize(words);
    for (int word = 0; word < samples.endWord(); ++word) freeAtFirst_[word] = samples.inside(word);
    depths_.resize(words);
    depth_ = uint32_t(painter_.raster.maxFillDepth());
}

void LayeredRow::begin(int32_t row) {
    painter_.beginPixelRow(row);
    free_ = freeAtFirst_;
    words_.assign(free_.size(), Layers{});
    layers_.clear();
    samples_.clear();
    masked_.clear();
}

[[gnu::always_inline]] inline void LayeredRow::addLayer(Layers* layers, ColorQuad color, uint32_t samples) {
    const uint32_t above = std::exchange(layers->lowest, uint32_t(layers_.size()));
    layers_.push_back({color, samples, above});
}

void LayeredRow::addFill(FillSamples* samples, uint32_t fill, ColorQuad color, uint32_t mask) {
    samples->take([&](int begin, int end, const Word& covered) {
        if (mask != kNone) return masked_.push_back({begin, end, covered, color, fill, mask});
        if (end - begin > 1 && covered.all() == FillSamples::kAll) return showWhole(begin, end, color);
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
        const MaskedLayer& layer = masked_[i];
        if (layer.mask != fill) continue;
        for (int word = layer.begin; word < layer.end; ++word) {
            const Word inside = both(layer.samples, mask_[word]);
            if (!inside.any()) continue;
            if (mask == kNone) {
                show(word, inside, layer.color);
            } else {
                stillMasked_.push_back({word, word + 1, inside, layer.color, layer.fill, mask});
            }
        }
    }
    masked_.resize(first);
    masked_.insert(masked_.end(), stillMasked_.begin(), stillMasked_.end());
}

// Nearly all words of wide shapes are free, and few layers lie in them.
void LayeredRow::showWhole(int begin, int end, ColorQuad color) {
    for (int word = begin; word < end; ++word) {
        Layers& layers = words_[word];
        if (free_[word].all() != FillSamples::kAll || layers.translucentCount + 1 >= depth_) {
            show(word, kWhole, color);
            continue;
        }
        if (color.alpha == kOpaque) free_[word] = {};
        layers.translucentCount += color.alpha != kOpaque;
        addLayer(&layers, color, PixelLayer::kAll);
    }
}

void LayeredRow::show(int word, const Word& covered, ColorQuad color) {
    Word& free = free_[word];
    Word seen = both(covered, free);
    if (!seen.any()) return;
    Layers& layers = words_[word];
    if (color.alpha == kOpaque) {
        for (int row = 0; row < FillSamples::kScale; ++row) free.rows[row] ^= seen.rows[row];
    } else if (++layers.translucentCount >= depth_) {
        leaveOutDeepest(word, &seen);
        if (!seen.any()) return;
    }
    if (seen.all() == FillSamples::kAll) return addLayer(&layers, color, PixelLayer::kAll);
    samples_.push_back(seen);
    addLayer(&layers, color, uint32_t(samples_.size() - 1));
}

// Takes out the samples that show as many translucent layers as are kept, and counts the others.
void LayeredRow::leaveOutDeepest(int word, Word* samples) {
    const uint32_t most = depth_ - 1;
    if (words_[word].translucentCount == depth_) {  // the first one that may be too deep
        depths_[word] = {};
        for (uint32_t i = words_[word].lowest; i != PixelLayer::kNone; i = layers_[i].above) {
            const PixelLayer& layer = layers_[i];
            if (layer.color.alpha == kOpaque) continue;
            countLayer(word, layer.samples == PixelLayer::kAll ? kWhole : samples_[layer.samples]);
        }
    }
    for (int half = 0; half < 2; ++half) {
        auto* const seen = reinterpret_cast<__m128i*>(samples->rows + 2 * half);
        __m128i differs = _mm_setzero_si128();
        for (int i = 0; i < kDigits; ++i) {
            const __m128i digit = _mm_set1_epi64x(-int64_t(most >> i & 1));
            differs = _mm_or_si128(differs, _mm_xor_si128(depths_[word].digits[i][half], digit));
        }
        _mm_storeu_si128(seen, _mm_and_si128(_mm_loadu_si128(seen), differs));
    }
    countLayer(word, *samples);
}

void LayeredRow::countLayer(int word, const Word& samples) {
    for (int half = 0; half < 2; ++half) {
        __m128i carry = _mm_loadu_si128(reinterpret_cast<const __m128i*>(samples.rows + 2 * half));
        for (auto& digit : depths_[word].digits) {
            const __m128i old = digit[half];
            digit[half] = _mm_xor_si128(old, carry);
            carry = _mm_and_si128(old, carry);
        }
    }
}

void LayeredRow::paint() {
    const Rect& clip = painter_.raster.clipPixels();
    auto* const row = reinterpret_cast<uint32_t*>(painter_.destRow);
    for (int begin = clip.xmin, end; begin < clip.xmax; begin = end) {
        const int word = begin / kWordPixels, first = word * kWordPixels;
        end = std::min(first + kWordPixels, clip.xmax);
        if (end - begin == kWordPixels) {
            kernels_.paintLayers(layers_.data(), samples_.data(), words_[word].lowest, row + begin);
        } else {
            uint32_t pixels[kWordPixels];
            kernels_.paintLayers(layers_.data(), samples_.data(), words_[word].lowest, pixels);
            std::copy(pixels + begin - first, pixels + end - first, row + begin);
        }
    }
}

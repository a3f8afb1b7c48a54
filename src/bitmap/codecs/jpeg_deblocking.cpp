#include "bitmap/codecs/jpeg_deblocking.h"

#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "raster/bitmap_surface.h"

// The picture goes through in bands of one block's height: first across the borders in each band, then across
// the border between it and the band before. Beyond its sides the picture repeats its outermost samples.

namespace {

constexpr int kBlock = 8, kReach = kBlock / 2;  // a border changes so many samples on each side

using Lanes = int16_t __attribute__((vector_size(2 * kBlock)));
using Block = std::array<Lanes, kBlock>;

Lanes smaller(Lanes a, Lanes b) {
    return Lanes(_mm_min_epi16(__m128i(a), __m128i(b)));
}
Lanes larger(Lanes a, Lanes b) {
    return Lanes(_mm_max_epi16(__m128i(a), __m128i(b)));
}

Block transposed(const Block& block) {
    Block from = block, to;
#pragma GCC unroll 3
    for (int round = 0; round < 3; ++round, from = to) {
#pragma GCC unroll 4
        for (int i = 0; i < kReach; ++i) {
            to[2 * i] = Lanes(_mm_unpacklo_epi16(__m128i(from[i]), __m128i(from[i + kReach])));
            to[2 * i + 1] = Lanes(_mm_unpackhi_epi16(__m128i(from[i]), __m128i(from[i + kReach])));
        }
    }
    return to;
}

// The last rows of `before` and the first of `after`, filtered across the border between them.
Block filterBorder(const Block& before, const Block& after, int16_t threshold) {
    auto s = [&](int i) { return i < 0 ? before[kBlock + i] : after[i]; };
    Lanes equalPairs = {};
#pragma GCC unroll 7
    for (int i = -kReach; i < kReach - 1; ++i) equalPairs -= s(i) == s(i + 1);
    const Lanes isFlat = equalPairs > 5;

    // Small steps count in full, from twice the threshold on not at all.
    const Lanes step = (3 * (s(0) - s(-1)) + s(-2) - s(1) + 4) >> 3, size = larger(step, -step);
    const Lanes share = larger(smaller(size, int16_t(2 * threshold) - size), Lanes{});
    const Lanes change = step < 0 ? -share : share;

    Block out;
    Lanes window = s(-7) + s(-6) + s(-5) + s(-4) + s(-3) + s(-2) + 4;
#pragma GCC unroll 8
    for (int i = -kReach; i < kReach; ++i) {
        Lanes sharp = s(i);
        if (i == -1 || i == 0)
            sharp = smaller(larger(i ? sharp + change : sharp - change, Lanes{}), Lanes{} + 255);
        window += s(i + 3);
        out[i + kReach] = isFlat ? (window + s(i)) >> 3 : sharp;
        window -= s(i - 3);
    }
    return out;
}

// One component. Its bands are blocks that lie half a block left of the picture's own, so that each holds one
// border: block i has the columns from 8 i - 4 on.
class Component {
  public:
    Component(int32_t width, int64_t strength)
        : width_(width),
          threshold_(int16_t(std::min<int64_t>(strength / 4, 127))),
          columns_((width + kReach + kBlock - 1) / kBlock + 1),
          band_(columns_.size() - 1),
          above_(band_.size()) {}

    // A row of the next band, from every `step`th of the samples.
    void setRow(int y, const uint8_t* samples, int step) {
        for (size_t i = 0; i < columns_.size(); ++i) {
            const int32_t left = (int32_t(i) - 1) * kBlock;
            Lanes row;
            if (left >= 0 && left + kBlock <= width_) {
                const uint8_t* p = samples + left * step;
                row = Lanes{p[0],        p[step],     p[2 * step], p[3 * step],
                            p[4 * step], p[5 * step], p[6 * step], p[7 * step]};
            } else {
                for (int x = 0; x < kBlock; ++x) row[x] = samples[std::clamp(left + x, 0, width_ - 1) * step];
            }
            columns_[i][y] = row;
        }
    }

    void finishBand() {
        std::swap(above_, band_);
        Block before = transposed(columns_[0]);
        for (size_t i = 0; i < band_.size(); ++i) {
            const Block after = transposed(columns_[i + 1]);
            band_[i] = transposed(filterBorder(before, after, threshold_));
            before = after;
        }
    }

    // The finished samples around the top of the last band.
    Block block(size_t i) const { return filterBorder(above_[i], band_[i], threshold_); }
    size_t blockCount() const { return band_.size(); }

  private:
    int32_t width_;
    int16_t threshold_;
    std::vector<Block> columns_;  // as they come, from column -8 on
    std::vector<Block> band_, above_;
};

// Factors in 16.16: 91881 for red, 22554 and 46802 for green, 116130 for blue; whole parts are added apart.
void storePixels(Lanes y, Lanes cb, Lanes cr, uint32_t* pixels) {
    auto times = [](Lanes v, int16_t factor) {
        return Lanes(_mm_mulhi_epi16(__m128i(v), _mm_set1_epi16(factor)));
    };
    auto towardGreen = [](__m128i pairs) {
        return _mm_srai_epi32(_mm_madd_epi16(pairs, _mm_set1_epi32(int(uint32_t(-18734) << 16 | 22554))), 16);
    };
    const Lanes red = y + cr + times(cr, 26345), blue = y + cb + cb + times(cb, -14942);
    const Lanes green = y - cr -
                        Lanes(_mm_packs_epi32(towardGreen(_mm_unpacklo_epi16(__m128i(cb), __m128i(cr))),
                                              towardGreen(_mm_unpackhi_epi16(__m128i(cb), __m128i(cr)))));
    const __m128i blueRed = _mm_packus_epi16(__m128i(blue), __m128i(red));
    const __m128i greenAlpha = _mm_packus_epi16(__m128i(green), _mm_set1_epi16(255));
    const __m128i low = _mm_unpacklo_epi8(blueRed, greenAlpha), high = _mm_unpackhi_epi8(blueRed, greenAlpha);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(pixels), _mm_unpacklo_epi16(low, high));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(pixels + 4), _mm_unpackhi_epi16(low, high));
}

// The rows around `top`, where the last band begins. `rows` has room for a band.
void storeRows(const std::vector<Component>& components, int32_t top, uint32_t* rows, BitmapSurface* out) {
    const size_t blocks = components[0].blockCount();
    Block samples[3];
    samples[1].fill(Lanes{} + 128);
    samples[2] = samples[1];
    for (size_t i = 0; i < blocks; ++i) {
        for (size_t c = 0; c < components.size(); ++c) samples[c] = components[c].block(i);
        for (int y = 0; y < kBlock; ++y)
            storePixels(samples[0][y], samples[1][y] - 128, samples[2][y] - 128,
                        rows + (y * blocks + i) * kBlock);
    }
    for (int32_t y = std::max(top - kReach, 0); y < std::min(top + kReach, out->height); ++y) {
        std::memcpy(out->pixels + size_t(y) * out->rowBytes,
                    rows + (y - top + kReach) * blocks * kBlock + kReach, size_t(out->width) * 4);
    }
}

}  // namespace

bool jpegSmooth(int componentCount, int64_t lumaStrength, int64_t chromaStrength, BitmapSurface* out,
                const std::function<bool(uint8_t* samples)>& readRow) {
    std::vector<Component> components;
    for (int c = 0; c < componentCount; ++c)
        components.emplace_back(out->width, c ? chromaStrength : lumaStrength);
    std::vector<uint8_t> samples(size_t(out->width) * componentCount);
    std::vector<uint32_t> rows(components[0].blockCount() * kBlock * kBlock);
    if (!readRow(samples.data())) return false;
    for (int32_t top = -kBlock; top < out->height + kReach; top += kBlock) {
        for (int32_t y = top; y < top + kBlock; ++y) {
            if (y > 0 && y < out->height && !readRow(samples.data())) return false;
            for (int c = 0; c < componentCount; ++c)
                components[c].setRow(y - top, &samples[c], componentCount);
        }
        for (Component& component : components) component.finishBand();
        if (top >= 0) storeRows(components, top, rows.data(), out);
    }
    return true;
}

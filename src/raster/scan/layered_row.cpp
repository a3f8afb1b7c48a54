/*
 * Works out for one pixel row, from the nearest fill to the furthest, which samples of each layer
 * can be seen, then has the layers of each word put together from the lowest up. beginPaint()
 * comes first, then for each row begin(), the fills and masks in falling order of their numbers,
 * and paint(). free_ holds the samples that no hiding layer has taken, and each word names its
 * lowest layer, from which `above` leads to the nearer ones. Fills in masks wait in masked_ until
 * addMask() cuts them to shape.
 */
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

void LayeredRow::beginPaint(const FillSamples& samples, bool hasBackground) {
    hasBackground_ = hasBackground;
    const auto words = size_t(samples.endWord());
    freeAtFirst_.resize(words);
    for (int word = 0; word < samples.endWord(); ++word) freeAtFirst_[word] = samples.inside(word);
    depths_.resize(words);
    depth_ = uint32_t(painter_.raster.maxFillDepth());
}

void LayeredRow::begin(int32_t row) {
    painter_.beginPixelRow(row);
    free_ = freeAtFirst_;
    // depths_ keeps its old counts here; makeRoom() clears those of a word when it first needs
    // them.
    words_.assign(free_.size(), Layers{});
    if (!hasBackground_) cut_.assign(free_.size(), 0);
    layers_.clear();
    samples_.clear();
    masked_.clear();
    // Nothing has to be put back, as free_ has just been copied anew.
    hiddenByGroup_.clear();
    mode_ = 0;
}

void LayeredRow::enterGroup(uint32_t group, uint8_t mode, bool hides) {
    // Set before the early return, since fills of the same group may differ in this.
    hidesInGroup_ = hides;
    if (group == group_ && mode == mode_) return;
    // From the last entry to the first, so that a word hidden several times ends with what was
    // free before the group.
    for (; !hiddenByGroup_.empty(); hiddenByGroup_.pop_back())
        free_[hiddenByGroup_.back().word] = hiddenByGroup_.back().free;
    group_ = group;
    mode_ = mode;
}

inline void LayeredRow::hide(int word, const Word& samples) {
    if (mode_) hiddenByGroup_.push_back({word, free_[word]});
    // The samples must still be free: the xor would free again any that are not.
    for (int row = 0; row < FillSamples::kScale; ++row) free_[word].rows[row] ^= samples.rows[row];
}

[[gnu::always_inline]] inline void LayeredRow::addLayer(Layers* layers, ColorQuad color, uint32_t samples) {
    // The new layer lies below all that came before, so it becomes the lowest and points to the
    // former one.
    const uint32_t above = std::exchange(layers->lowest, uint32_t(layers_.size()));
    layers_.push_back({color, samples, mode_, above, group_});
}

void LayeredRow::addFill(FillSamples* samples, uint32_t fill, ColorQuad color, uint32_t mask) {
    if (!hasBackground_) samples->markMeetings(&cut_);
    samples->take([&](int begin, int end, const Word& covered) {
        // Such a fill leaves free_ alone, because how much of it shows is known only when the mask
        // comes.
        if (mask != kNone) {
            cutPixels(begin, end, covered);
            return masked_.push_back({begin, end, covered, color, fill, mask});
        }
        if (end - begin > 1 && covered.all() == FillSamples::kAll) return showWhole(begin, end, color);
        for (int word = begin; word < end; ++word) show(word, covered, color);
    });
}

// What lies in this mask has the numbers behind its own. What still waits there for another mask is not seen:
// that one covers nothing in this row.
void LayeredRow::addMask(FillSamples* samples, uint32_t fill, uint32_t endOfMasked, uint32_t mask) {
    if (!hasBackground_) samples->markMeetings(&cut_);
    mask_.assign(free_.size(), Word{});
    samples->take([&](int begin, int end, const Word& covered) {
        cutPixels(begin, end, covered);
        std::fill(mask_.begin() + begin, mask_.begin() + end, covered);
    });
    // Fills come with falling numbers, so what lies in this mask stands at the end. With
    // endOfMasked 9 and waiting fills 12, 8 and 6, the walk stops behind 12 and takes 8 and 6,
    // still in that order.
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
                enterGroup(0, 0, false);
                show(word, inside, layer.color);
            } else {
                // Each word gets an entry of its own, as the mask may cut each differently. They
                // are gathered apart because `layer` refers into masked_, which must not grow
                // during the loop.
                stillMasked_.push_back({word, word + 1, inside, layer.color, layer.fill, mask});
            }
        }
    }
    masked_.resize(first);
    masked_.insert(masked_.end(), stillMasked_.begin(), stillMasked_.end());
}

// Those in which some row of samples is covered in part, by what may turn out not to be seen there.
void LayeredRow::cutPixels(int begin, int end, const Word& covered) {
    if (hasBackground_ || covered.all() == FillSamples::kAll) return;
    constexpr uint64_t kFirstOfPixel = 0x1111111111111111, kNotLastOfPixel = 7 * kFirstOfPixel;
    uint64_t changes = 0;  // between neighbours
    // A row of a pixel with samples 0011 changes between its second and third sample, which marks
    // the pixel; 1111 or 0000 marks nothing. Changes from one pixel to the next are left out.
    for (const uint64_t row : covered.rows) changes |= (row ^ row >> 1) & kNotLastOfPixel;
    changes = (changes | changes >> 1 | changes >> 2) & kFirstOfPixel;
    for (int word = begin; word < end; ++word) cut_[word] |= changes;
}

// Nearly all words of wide shapes are free, and few layers lie in them. Neighbours that show the same so far
// go on sharing their layers.
void LayeredRow::showWhole(int begin, int end, ColorQuad color) {
    // If words 4 to 6 are free and have no layers, word 4 gets a new layer and 5 and 6, whose
    // lowest was the same, just name it too. Only layers that cover all of a word are ever shared.
    uint32_t shared = PixelLayer::kNone;  // the new layer, and what is above it
    uint32_t above = PixelLayer::kNone;
    for (int word = begin; word < end; ++word) {
        Layers& layers = words_[word];
        if (free_[word].all() != FillSamples::kAll || layers.count >= depth_) {
            show(word, kWhole, color);
            continue;
        }
        if (mode_ ? hidesInGroup_ : color.alpha == kOpaque) hide(word, kWhole);
        ++layers.count;
        if (shared != PixelLayer::kNone && layers.lowest == above) {
            layers.lowest = shared;
        } else {
            above = layers.lowest;
            addLayer(&layers, color, PixelLayer::kAll);
            shared = layers.lowest;
        }
    }
}

void LayeredRow::show(int word, const Word& covered, ColorQuad color) {
    const Word seen = both(covered, free_[word]);
    if (!seen.any()) return;
    if (mode_ ? hidesInGroup_ : color.alpha == kOpaque) hide(word, seen);
    Layers& layers = words_[word];
    // Room is made before the new layer is linked in, or it would itself be the lowest and lose
    // the samples.
    if (++layers.count > depth_) makeRoom(word, seen);
    if (seen.all() == FillSamples::kAll) return addLayer(&layers, color, PixelLayer::kAll);
    samples_.push_back(seen);
    addLayer(&layers, color, uint32_t(samples_.size() - 1));
}

// For a layer with these samples. Where there are as many as are kept, the lowest one gives way.
void LayeredRow::makeRoom(int word, const Word& samples) {
    // Later calls find the word's layers unshared and its counts up to date, since count only
    // grows within a row and each further layer passes through here.
    if (words_[word].count == depth_ + 1) {  // the first one that may be too deep
        stopSharing(word);
        depths_[word] = {};
        for (uint32_t i = words_[word].lowest; i != PixelLayer::kNone; i = layers_[i].above) {
            const PixelLayer& layer = layers_[i];
            const Word& covered = layer.samples == PixelLayer::kAll ? kWhole : samples_[layer.samples];
            // Samples may soon be taken from these layers, and their edges would go with them, so
            // the edges are noted first.
            cutPixels(word, word + 1, covered);
            countLayer(word, covered);
        }
    }
    cutPixels(word, word + 1, samples);
    // In the full samples one layer goes and one comes, so their count stays at depth_; only the
    // others count one more.
    const Word full = fullSamples(word, samples);
    Word others;
    for (int row = 0; row < FillSamples::kScale; ++row) others.rows[row] = samples.rows[row] ^ full.rows[row];
    countLayer(word, others);
    takeFromLowest(word, full);
}

// Gives the word layers of its own, which may change.
void LayeredRow::stopSharing(int word) {
    for (uint32_t* place = &words_[word].lowest; *place != PixelLayer::kNone;) {
        // A copy, and *place is set before push_back(), because both may lie in layers_, which can
        // move when it grows. The samples need no copy, as shared layers have none.
        const PixelLayer layer = layers_[*place];
        *place = uint32_t(layers_.size());
        layers_.push_back(layer);
        place = &layers_.back().above;
    }
}

LayeredRow::Word LayeredRow::fullSamples(int word, const Word& samples) const {
    Word full;
    for (int half = 0; half < 2; ++half) {
        __m128i differs = _mm_setzero_si128();
        for (int i = 0; i < kDigits; ++i) {
            // Each digit of depth_ is spread over all samples and compared. For a depth of 5,
            // binary 101, digits 0 and 2 must be set and the others clear. depth_ has to fit into
            // kDigits digits.
            const __m128i digit = _mm_set1_epi64x(-int64_t(depth_ >> i & 1));
            differs = _mm_or_si128(differs, _mm_xor_si128(depths_[word].digits[i][half], digit));
        }
        const __m128i all = _mm_loadu_si128(reinterpret_cast<const __m128i*>(samples.rows + 2 * half));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(full.rows + 2 * half), _mm_andnot_si128(differs, all));
    }
    return full;
}

void LayeredRow::takeFromLowest(int word, Word samples) {
    // Each sample is taken from the lowest layer that has it. The walk finds one for all of them,
    // since only samples that already show depth_ layers are passed in.
    uint32_t* place = &words_[word].lowest;  // where the next layer is named
    while (samples.any()) {
        PixelLayer& layer = layers_[*place];
        // A layer that covers all has no samples to change, so it gets some first. The reference
        // `kept` is taken after that, as samples_ may move.
        if (layer.samples == PixelLayer::kAll) {
            layer.samples = uint32_t(samples_.size());
            samples_.push_back(kWhole);
        }
        Word& kept = samples_[layer.samples];
        const Word taken = both(kept, samples);
        for (int row = 0; row < FillSamples::kScale; ++row) {
            kept.rows[row] ^= taken.rows[row];
            samples.rows[row] ^= taken.rows[row];
        }
        if (kept.any()) {
            place = &layer.above;
        } else {
            *place = layer.above;
        }
    }
}

void LayeredRow::countLayer(int word, const Word& samples) {
    for (int half = 0; half < 2; ++half) {
        // Adds one to the count of each given sample, 128 at a time. A count of 3, digits 1 and 1,
        // turns both to 0 and carries into the third digit, which gives 4.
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
        if (!hasBackground_) {
            paintOverTarget(word, begin, end);
        } else if (begin > clip.xmin && words_[word].lowest == words_[word - 1].lowest) {
            // The left neighbour's last pixel must have been painted in this pass, hence the test
            // against clip.xmin.
            fillPixels(row + begin, end - begin, row[begin - 1]);  // they cover all of both words
        } else if (end - begin == kWordPixels) {
            kernels_.paintLayers(layers_.data(), samples_.data(), words_[word].lowest, row + begin);
        } else {
            // The kernel writes a whole word, so one that the clip cuts is painted aside and only
            // the part inside is copied.
            uint32_t pixels[kWordPixels];
            kernels_.paintLayers(layers_.data(), samples_.data(), words_[word].lowest, pixels);
            std::copy(pixels + begin - first, pixels + end - first, row + begin);
        }
    }
}

void LayeredRow::paintOverTarget(int word, int begin, int end) {
    const uint32_t lowest = words_[word].lowest;
    if (lowest == PixelLayer::kNone) return;
    const int first = word * kWordPixels;
    auto* const row = reinterpret_cast<uint32_t*>(painter_.destRow);
    alignas(32) ColorQuad below[kWordPixels];
    painter_.fetchBackground(begin, end, below + begin - first);
    if (end - begin == kWordPixels)
        return kernels_.paintLayersOver(layers_.data(), samples_.data(), lowest, cut_[word], below,
                                        row + begin);
    uint32_t pixels[kWordPixels];
    // Starts from what the row shows, so a pixel that the kernel does not write goes back
    // unchanged.
    std::copy(row + begin, row + end, pixels + begin - first);
    kernels_.paintLayersOver(layers_.data(), samples_.data(), lowest, cut_[word], below, pixels);
    std::copy(pixels + begin - first, pixels + end - first, row + begin);
}

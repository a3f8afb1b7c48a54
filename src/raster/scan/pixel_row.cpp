/*
 * Turns the spans of 2 or 4 sub-rows into one row of pixels. It needs beginPaint() before the
 * first row, then for each row begin(), and beginSubRow() and reserve() before spans are put down,
 * and at last paint(). Rows of single opaque colours go through collectChanges() and
 * paintPlainRow(). Others, and those of 15 bits, are cut up by findRuns() and painted by
 * paintRuns(), where a pixel cut by the border of a run gathers in pixelSum_ until finishPixel().
 * On the way isCopyable_ is cleared by whatever speaks against copying the row, and paintAgain()
 * relies on that.
 */
#include "raster/scan/pixel_row.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "raster/kernels/lanes.h"
#include "raster/scan/band_painter.h"
#include "raster/scan/compositing.h"

void PixelRow::beginPaint() {
    scale_ = painter_.raster.scale();
    shift_ = scale_ >> 1;
    // A change at the right border of the clip can write the entry of pixel xmax and the one after
    // it, hence the 2. The bits have room to spare, as collectChanges() writes 4 bytes at once and
    // paintPlainRow() reads 8.
    const size_t width = painter_.raster.clipPixels().xmax + 2;
    changes_.assign(width, ColorQuad{});
    changed_.assign(width / 64 * 8 + 16, 0);
}

void PixelRow::begin() {
    layers_.clear();
    isPlain_ = true;
}

// Starts the sub-row anew: spans put down in it before are dropped, and pointers to them are void
// if the memory has to grow.
PixelRow::Span* PixelRow::reserve(size_t count) {
    if (current_->memory.size() < count) current_->memory.resize(count * 2);
    return current_->end = current_->memory.data();
}

void PixelRow::addSpan(int32_t x0, int32_t x1, const uint32_t* layers, uint32_t count) {
    // Even a single layer ends the plain case, since its fill may be of any kind. Plain spans are
    // written straight into the reserved memory.
    isPlain_ = false;
    *current_->end++ = {x0, x1, count == 1 ? *layers : uint32_t(layers_.size()), count};
    // The span above took its place from the size before this, so the layers must be appended
    // after it.
    if (count > 1) layers_.insert(layers_.end(), layers, layers + count);
}

void PixelRow::paint(int32_t row) {
    painter_.beginPixelRow(row);
    const bool is15 = painter_.raster.pixelFormat() == kPixels15;
    // Taken as copyable until a step below finds a reason against it.
    isCopyable_ = !is15;
    if (isPlain_ && !is15) {
        paintPlainRow();
    } else {
        findRuns();
        paintRuns();
    }
}

// A plain row has to go back through paint(), as paintPlainRow() uses up its changes. Other rows
// still have their runs, but the slots point into the spans and layers_, so neither may be touched
// between paint() and this.
void PixelRow::paintAgain(int32_t row) {
    if (isCopyable_) return painter_.copyLastRow(row);
    if (isPlain_) return paint(row);
    painter_.beginPixelRow(row);
    paintRuns();
}

void PixelRow::collectChanges() {
    const Rect& clip = painter_.raster.clipSubpixels();
    const ColorQuad* const colors = painter_.plainColors();
    ColorQuad* const changes = changes_.data();
    uint8_t* const changed = changed_.data();
    const int shift = shift_, mask = scale_ - 1;

    // From x on the samples of a row have another colour. A pixel that is cut by the change gets a part of
    // it, and the next one the rest.
    auto add = [=](int32_t x, __m128i change) {
        // With a scale of 4, a change c at x = 6 lies in pixel 1 with 2 samples skipped. That
        // pixel gets 4c - 2c = 2c and pixel 2 another 2c, so the running sum is 4c from there on.
        // Negative changes wrap in 16 bits and come out right when summed up.
        const int pixel = x >> shift, skipped = x & mask;
        const __m128i rest = _mm_mullo_epi16(change, _mm_set1_epi16(short(skipped)));
        const __m128i part = _mm_sub_epi16(_mm_slli_epi16(change, shift), rest);
        auto* at = reinterpret_cast<__m128i*>(changes + pixel);
        _mm_storeu_si128(at, _mm_add_epi16(_mm_loadu_si128(at), _mm_unpacklo_epi64(part, rest)));
        uint32_t bits;
        // Four bytes at once, because the second bit for the last pixel of a byte falls into the
        // next byte.
        std::memcpy(&bits, changed + (pixel >> 3), sizeof bits);
        bits |= (skipped ? 3u : 1u) << (pixel & 7);
        std::memcpy(changed + (pixel >> 3), &bits, sizeof bits);
    };
    const __m128i none = _mm_setzero_si128();
    for (int s = 0; s < scale_; ++s) {
        __m128i color = none;  // up to x
        int32_t x = clip.xmin;
        for (const Span* span = spans_[s].begin(); span != spans_[s].end; ++span) {
            const int32_t x0 = std::max(span->x0, clip.xmin), x1 = std::min(span->x1, clip.xmax);
            if (x0 >= x1) continue;
            if (x < x0) {
                add(x, _mm_sub_epi16(none, color));
                color = none;
            }
            const __m128i next = loadLanes(colors[span->layers]);
            add(x0, _mm_sub_epi16(next, color));
            color = next;
            x = x1;
        }
        // Each sub-row ends on nothing, so its changes add up to 0, and so does the sum in
        // paintPlainRow() after the last of them.
        add(x, _mm_sub_epi16(none, color));
    }
}

// Jumps from one marked pixel to the next and paints what lies between in the sum so far. With a
// scale of 4, 16 opaque samples add up to an alpha of 4080, and shifting by 4 gives 255; with a
// scale of 2 it is 4 samples and a shift of 2.
void PixelRow::paintPlainRow() {
    collectChanges();
    const Rect& pixels = painter_.raster.clipPixels();
    auto* const row = reinterpret_cast<uint32_t*>(painter_.destRow);
    ColorQuad* const changes = changes_.data();
    __m128i sum = _mm_setzero_si128();
    int x = pixels.xmin;
    for (size_t byte = x / 64 * 8; byte + 8 <= changed_.size(); byte += 8) {
        uint64_t bits;
        std::memcpy(&bits, &changed_[byte], sizeof bits);
        if (!bits) continue;
        std::memset(&changed_[byte], 0, sizeof bits);
        for (; bits; bits &= bits - 1) {
            const int next = int(byte * 8) + std::countr_zero(bits);
            const ColorQuad color = shiftQuad(toQuad(sum), scale_);
            if (next > x && color.alpha == 255) {
                fillPixels(row + x, next - x, packPixel32(color));
            } else {
                paintColor(x, next, color);
            }
            sum = _mm_add_epi16(sum, loadLanes(changes[next]));
            // Cleared in passing like the bits, since collectChanges() adds to what it finds and
            // the next row must begin with zeros.
            changes[next] = ColorQuad{};
            x = next;
        }
    }
    // Right of the last change nothing is covered, so what lies below shows there.
    if (x < pixels.xmax) isCopyable_ = false;
}

void PixelRow::paintColor(int x0, int x1, ColorQuad color) {
    if (x0 >= x1) return;
    // Alpha 0 counts against copying too, as what shows through may differ from row to row.
    if (color.alpha != 255) isCopyable_ = false;
    if (color.alpha == 0) return;
    if (color.alpha == 255) {
        fillPixels(reinterpret_cast<uint32_t*>(painter_.destRow) + x0, x1 - x0, packPixel32(color));
    } else if (x1 - x0 == 1) {
        storePixel(painter_, x0, color, color.alpha);
    } else {
        alignas(64) ColorQuad colors[kSpanPixels];
        std::fill_n(colors, std::min(x1 - x0, kSpanPixels), color);
        for (; x0 < x1; x0 += kSpanPixels)
            compositeOverBackground(painter_, x0, std::min(x0 + kSpanPixels, x1), colors);
    }
}

// Goes through all sub-rows together; a run ends at the nearest begin or end of a span in any of
// them. Spans from 0 to 10 in one and from 6 to 20 in another give runs from 0 to 6, 6 to 10 and
// 10 to 20. The spans must be sorted, since next[] only moves forward.
void PixelRow::findRuns() {
    const Rect& clip = painter_.raster.clipSubpixels();
    const Span* next[kMaxSubRows];  // the span of each row that is not yet passed
    for (int s = 0; s < scale_; ++s) next[s] = spans_[s].begin();

    runs_.clear();
    Run run;
    for (run.x0 = clip.xmin; run.x0 < clip.xmax; run.x0 = run.x1) {
        run.x1 = clip.xmax;
        run.slotCount = 0;
        bool isLast = true;
        for (int s = 0; s < scale_; ++s) {
            const Span*& i = next[s];
            while (i != spans_[s].end && i->x1 <= run.x0) ++i;
            if (i == spans_[s].end) continue;
            isLast = false;
            const Span& span = *i;
            const bool hasBegun = span.x0 <= run.x0;
            run.x1 = std::min(run.x1, hasBegun ? span.x1 : span.x0);
            // A span without layers limits the run but fills no slot.
            if (hasBegun && span.count)
                run.slots[run.slotCount++] = {span.count == 1 ? &span.layers : &layers_[span.layers],
                                              span.count, s};
        }
        if (run.slotCount < scale_) isCopyable_ = false;
        if (isLast) break;
        if (run.slotCount == 0) continue;
        describe(&run);
        if (!run.repeatsByRow) isCopyable_ = false;
        runs_.push_back(run);
    }
}

void PixelRow::paintRuns() {
    // What is kept is known by layers and x, not by row. In paintAgain() both come back the same,
    // and without this the colours of the row before would be used.
    std::ranges::fill(kept_, LayeredColor());
    for (const Run& run : runs_) paintRun(run);
    finishPixel();
}

inline bool PixelRow::showsSame(const Slot& a, const Slot& b) {
    if (a.count != b.count || a.layers[0] != b.layers[0]) return false;
    return a.count == 1 || std::equal(a.layers + 1, a.layers + a.count, b.layers + 1);
}

// Needs at least one slot; findRuns() leaves out runs that have none.
void PixelRow::describe(Run* run) const {
    const ListedFill* const fills = painter_.fills().data();
    const Slot& first = run->slots[0];
    run->allSolid = true;
    run->differs = run->layered = run->needsBackground = false;
    run->repeatsByRow = true;
    for (int s = 0; s < run->slotCount; ++s) {
        const Slot& slot = run->slots[s];
        if (s > 0) {
            if (showsSame(slot, first)) continue;
            run->differs = true;
        }
        // The last layer is the lowest. Unless it is opaque, what lies below the row can show
        // through.
        if (fills[slot.layers[slot.count - 1]].blendMode != kBlendOpaque) run->repeatsByRow = false;
        for (uint32_t i = 0; i < slot.count; ++i) {
            const ListedFill& fill = fills[slot.layers[i]];
            if (fill.kind != kSolidFill) run->allSolid = false;
            if (!fill.repeatsByRow) run->repeatsByRow = false;
            if (fill.blendMode == kBlendOpaque) continue;
            run->layered = true;
            if (fill.kind == kLcdGlyphFill || fill.isGrouped) run->needsBackground = true;
        }
    }
}

// With a scale of 4, a run from 6 to 17 gives pixel 1 a weight of 2, fills pixels 2 and 3 whole
// and gives pixel 4 a weight of 1. One from 5 to 7 stays within pixel 1 and has the weight 3 - 1 =
// 2.
void PixelRow::paintRun(const Run& run) {
    int x0 = run.x0 >> shift_;
    const int x1 = run.x1 >> shift_, skipped = run.x0 & (scale_ - 1), extra = run.x1 & (scale_ - 1);
    if (x0 == x1) return addToPixel(run, x0, extra - skipped);
    if (skipped) {
        addToPixel(run, x0, scale_ - skipped);
        ++x0;
    }
    if (x0 < x1) {
        if (!run.differs && run.slotCount == scale_) {
            paintCommonPixels(run, x0, x1);
        } else if (run.needsBackground && !isOpaque(run, x0)) {
            // These colours already contain the background. Compositing them by their alpha would
            // bring it in twice, so they go through addToPixel(), which counts their cover apart
            // from alpha.
            for (int x = x0; x < x1; ++x) addToPixel(run, x, scale_);
        } else {
            paintMixedPixels(run, x0, x1);
        }
    }
    if (extra) addToPixel(run, x1, extra);
}

// Whether the colours of a run from x on hide what lies below them, although some look at that.
bool PixelRow::isOpaque(const Run& run, int x) {
    constexpr int kOpaque = 255;
    // One column can speak for the whole run, because with both flags set the colour is the same
    // at each x.
    return painter_.raster.pixelFormat() != kPixels32Alpha ||
           (run.allSolid && run.repeatsByRow && sumAt(run, x).alpha == run.slotCount * kOpaque);
}

void PixelRow::paintCommonPixels(const Run& run, int x0, int x1) {
    const Slot& slot = run.slots[0];
    // If nothing is translucent, the topmost fill hides the others and paints alone.
    if (!run.layered) {
        FillColorRecord& fill = painter_.fill(slot.layers[0]);
        if (fill.spanProc) fill.spanProc(fill, painter_, x0, x1);
        return;
    }
    const bool is32 = painter_.raster.pixelFormat() != kPixels15;
    const FillColorRecord& top = *painter_.fills()[slot.layers[0]].fill;
    if (const uint32_t* const pixels = is32 ? opaquePixels(top, painter_, x0, x1) : nullptr) {
        std::copy_n(pixels, x1 - x0, reinterpret_cast<uint32_t*>(painter_.destRow) + x0);
        return;
    }
    FillColorRecord* layers[kMaxFillDepth];
    const int count = painter_.seenFills(slot.layers, slot.count, layers);
    compositeLayers(painter_, x0, x1, layers, count);
}

void PixelRow::paintMixedPixels(const Run& run, int x0, int x1) {
    // Solid colours have the same sum at each x unless a background shows in them, so one sum is
    // enough for a stretch.
    const bool isConstant = run.allSolid && (run.repeatsByRow || !run.needsBackground);
    alignas(64) ColorQuad colors[kSpanPixels];
    for (int end; x0 < x1; x0 = end) {
        end = std::min(x0 + kSpanPixels, x1);
        if (isConstant || !addOpaquePixels(run, x0, end, colors)) {
            for (int x = x0; x < end; ++x)
                colors[x - x0] = x == x0 || !isConstant ? sumAt(run, x) : colors[0];
        }
        // These are sums of a single column of samples, so shift_ divides by the rows of a pixel.
        // If 3 of 4 rows are covered by opaque colours, alpha becomes 765 >> 2 = 191.
        for (int i = 0; i < end - x0; ++i) colors[i] = shiftQuad(colors[i], shift_);
        if (run.slotCount == scale_ && !run.layered) {
            painter_.storeSpan(x0, end, colors, true);
        } else {
            compositeOverBackground(painter_, x0, end, colors);
        }
    }
}

// Where the topmost layers hide all others: the same sums as sumAt() gives, or false.
bool PixelRow::addOpaquePixels(const Run& run, int x0, int x1, ColorQuad* sums) {
    if (run.needsBackground) return false;
    const uint32_t* pixels[kMaxSubRows];
    ColorQuad solid{};  // sum of those in one colour
    int count = 0;
    for (int s = 0; s < run.slotCount; ++s) {
        const ListedFill& top = painter_.fills()[run.slots[s].layers[0]];
        if (top.kind == kSolidFill && top.color.alpha == 255 && run.slots[s].count == 1) {
            solid = addQuads(solid, top.color);
        } else if (!(pixels[count++] = opaquePixels(*top.fill, painter_, x0, x1))) {
            return false;
        }
    }
    for (int i = 0; i < x1 - x0; ++i) {
        sums[i] = solid;
        for (int s = 0; s < count; ++s) sums[i] = addQuads(sums[i], unpackPixel32(pixels[s][i]));
    }
    return true;
}

ColorQuad PixelRow::sumAt(const Run& run, int x) {
    const auto colorOf = [&](int slot) {
        return run.layered ? keptColor(run, slot, x) : slotColor(run, run.slots[slot], x);
    };
    const ColorQuad first = colorOf(0);
    if (!run.differs) return scaleQuad(first, run.slotCount);
    ColorQuad sum = first;
    for (int s = 1; s < run.slotCount; ++s) sum = addQuads(sum, colorOf(s));
    return sum;
}

// The slots before this one have been asked for.
ColorQuad PixelRow::keptColor(const Run& run, int slot, int x) {
    const Slot& own = run.slots[slot];
    LayeredColor& kept = kept_[own.subRow];
    // The address of the layers is enough to tell the span, since kept_ is emptied before each
    // row.
    if (kept.layers == own.layers && kept.x == x && kept.hasBackground == run.needsBackground)
        return kept.color;
    const bool isRepeated = slot > 0 && showsSame(own, run.slots[slot - 1]);
    const ColorQuad color = isRepeated ? kept_[run.slots[slot - 1].subRow].color : slotColor(run, own, x);
    kept.layers = own.layers;
    kept.x = x;
    kept.hasBackground = run.needsBackground;
    return kept.color = color;
}

ColorQuad PixelRow::slotColor(const Run& run, const Slot& slot, int x) {
    if (run.needsBackground) {
        FillColorRecord* layers[kMaxFillDepth];
        const int count = painter_.seenFills(slot.layers, slot.count, layers);
        ColorQuad color;
        painter_.fetchBackground(x, x + 1, &color);
        return compositePixelLayers(painter_, x, layers, count, color);
    }
    const ListedFill* const fills = painter_.fills().data();
    if (const uint32_t* pixel = opaquePixels(*fills[slot.layers[0]].fill, painter_, x, x + 1))
        return unpackPixel32(*pixel);
    auto layerColor = [&](uint32_t number) {
        const ListedFill& listed = fills[number];
        return listed.kind == kSolidFill ? listed.color : pixelColor(painter_.fill(number), painter_, x);
    };
    ColorQuad color = layerColor(slot.layers[slot.count - 1]);
    // Without translucent fills the sample has to count as fully covered in the sums of alpha.
    if (!run.layered) color.alpha = 255;
    for (uint32_t i = slot.count - 1; i-- > 0;)
        color = shiftQuad(overQuad(layerColor(slot.layers[i]), color), 0);
    return color;
}

// Adds the part that a run has in a pixel. Two opaque rows, two columns wide, add 2 * 255 * 2 =
// 1020 to the cover, of 4080 for a whole pixel at a scale of 4. Runs must come from left to right,
// since a new x stores the pixel before it.
void PixelRow::addToPixel(const Run& run, int x, int weight) {
    constexpr int kOpaque = 255;
    if (x != pixelX_) finishPixel();
    pixelX_ = x;
    const ColorQuad sum = sumAt(run, x);
    pixelSum_ = addQuads(pixelSum_, scaleQuad(sum, weight));
    // Samples that contain the background need nothing more from it, whatever their alpha is.
    pixelCover_ += (run.needsBackground ? run.slotCount * kOpaque : sum.alpha) * weight;
}

void PixelRow::finishPixel() {
    // Stored only when all its runs are in, so that each of them still finds the old background
    // there.
    if (pixelCover_) storePixel(painter_, pixelX_, shiftQuad(pixelSum_, scale_), pixelCover_ >> scale_);
    pixelSum_ = {};
    pixelCover_ = 0;
}

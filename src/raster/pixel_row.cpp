/*
 * Paints one row of antialiased pixels from the spans noted for each of its sub-rows. paint()
 * walks all sub-rows at once and cuts them where any of them changes, describe() finds which
 * shortcuts a piece allows, and paintRun() splits it into partial pixels at its ends and whole
 * ones between. Partial pixels gather in one shared sum, which works only because the pieces come
 * from left to right. The spans of a row have to be added before paint(), which empties them
 * again.
 */
#include "raster/pixel_row.h"

#include <algorithm>

#include "raster/band_painter.h"
#include "raster/compositing.h"
#include "raster/lanes.h"

void PixelRow::addSpan(int32_t x0, int32_t x1, const uint32_t* layers, uint32_t count) {
    // Keeps an offset, not a pointer, since layers_ may move as it grows. A count of 0 is allowed
    // and shows nothing.
    current_->push_back({x0, x1, uint32_t(layers_.size()), count});
    layers_.insert(layers_.end(), layers, layers + count);
}

void PixelRow::paint(int32_t row) {
    painter_.beginPixelRow(row);
    const int subRows = painter_.raster.scale();
    const Rect& clip = painter_.raster.clipSubpixels();
    size_t next[kMaxSubRows] = {};  // the span of each row that is not yet passed

    Run run;
    for (run.x0 = clip.xmin; run.x0 < clip.xmax; run.x0 = run.x1) {
        run.x1 = clip.xmax;
        run.slotCount = 0;
        bool isLast = true;
        for (int s = 0; s < subRows; ++s) {
            const std::vector<Span>& spans = spans_[s];
            size_t& i = next[s];
            while (i < spans.size() && spans[i].x1 <= run.x0) ++i;
            if (i == spans.size()) continue;
            isLast = false;
            const Span& span = spans[i];
            const bool hasBegun = span.x0 <= run.x0;
            // Ends the run at the nearest change in any sub-row. Spans 0 to 8 and 4 to 8 give a
            // run 0 to 4 with one slot, then 4 to 8 with two.
            run.x1 = std::min(run.x1, hasBegun ? span.x1 : span.x0);
            if (hasBegun && span.count) run.slots[run.slotCount++] = {&layers_[span.layers], span.count};
        }
        if (isLast) break;
        if (run.slotCount == 0) continue;
        describe(&run);
        paintRun(run);
    }
    finishPixel();

    for (int s = 0; s < subRows; ++s) spans_[s].clear();
    layers_.clear();
}

void PixelRow::describe(Run* run) const {
    const std::vector<ListedFill>& fills = painter_.fills();
    const Slot& first = run->slots[0];
    run->differs = run->varies = run->layered = run->needsBackground = false;
    for (int s = 0; s < run->slotCount; ++s) {
        const Slot& slot = run->slots[s];
        if (slot.count != first.count || !std::equal(slot.layers, slot.layers + slot.count, first.layers))
            run->differs = true;
        for (uint32_t i = 0; i < slot.count; ++i) {
            const ListedFill& fill = fills[slot.layers[i]];
            if (fill.kind != kSolidFill) run->varies = true;
            if (fill.blendMode == kBlendOpaque) continue;
            run->layered = true;
            if (fill.kind == kLcdGlyphFill || fill.fill->blendStack)
                run->needsBackground = run->varies = true;
        }
    }
}

void PixelRow::paintRun(const Run& run) {
    const int scale = painter_.raster.scale(), shift = scale >> 1;
    int x0 = run.x0 >> shift;
    // At scale 4 a run from 5 to 18 puts 3 columns into pixel 1, fills pixels 2 and 3 whole and
    // leaves 2 columns to pixel 4.
    const int x1 = run.x1 >> shift, skipped = run.x0 & (scale - 1), extra = run.x1 & (scale - 1);
    if (x0 == x1) return addToPixel(x0, sumAt(run, x0), extra - skipped);
    if (skipped) {
        addToPixel(x0, sumAt(run, x0), scale - skipped);
        ++x0;
    }
    if (x0 < x1) {
        if (!run.differs && run.slotCount == scale) {
            paintCommonPixels(run, x0, x1);
        } else {
            paintMixedPixels(run, x0, x1);
        }
    }
    if (extra) addToPixel(x1, sumAt(run, x1), extra);
}

void PixelRow::paintCommonPixels(const Run& run, int x0, int x1) {
    const Slot& slot = run.slots[0];
    if (!run.layered) {
        FillColorRecord& fill = painter_.fill(slot.layers[0]);
        if (fill.spanProc) fill.spanProc(fill, painter_, x0, x1);
        return;
    }
    FillColorRecord* layers[kMaxFillDepth];
    for (uint32_t i = 0; i < slot.count; ++i) layers[i] = &painter_.fill(slot.layers[i]);
    compositeLayers(painter_, x0, x1, layers, int(slot.count));
}

void PixelRow::paintMixedPixels(const Run& run, int x0, int x1) {
    const int scale = painter_.raster.scale();
    ColorQuad colors[kSpanPixels];
    for (int end; x0 < x1; x0 = end) {
        end = std::min(x0 + kSpanPixels, x1);
        // Without varying colours only the first pixel of a block is worked out, and the others
        // copy it.
        for (int x = x0; x < end; ++x)
            colors[x - x0] = x == x0 || run.varies ? shiftQuad(sumAt(run, x), scale >> 1) : colors[0];
        // Only opaque fills in all sub-rows cover the pixels entirely; all else needs what lies
        // below.
        if (run.slotCount == scale && !run.layered) {
            painter_.storeSpan(x0, end, colors, true);
        } else {
            compositeOverBackground(painter_, x0, end, colors);
        }
    }
}

ColorQuad PixelRow::sumAt(const Run& run, int x) {
    const ColorQuad first = slotColor(run, run.slots[0], x);
    if (!run.differs) return scaleQuad(first, run.slotCount);
    ColorQuad sum = first;
    for (int s = 1; s < run.slotCount; ++s) sum = addQuads(sum, slotColor(run, run.slots[s], x));
    return sum;
}

ColorQuad PixelRow::slotColor(const Run& run, const Slot& slot, int x) {
    if (run.needsBackground) {
        FillColorRecord* layers[kMaxFillDepth];
        for (uint32_t i = 0; i < slot.count; ++i) layers[i] = &painter_.fill(slot.layers[i]);
        ColorQuad color;
        painter_.fetchBackground(x, x + 1, &color);
        return compositePixelLayers(painter_, x, layers, int(slot.count), color);
    }
    ColorQuad color = layerColor(slot.layers[slot.count - 1], x);
    if (!run.layered) color.alpha = 255;
    // Goes from the layer above the lowest up to the topmost. With a count of 1 nothing is left to
    // do; a count of 0 would wrap around, but paint() takes no such slot.
    for (uint32_t i = slot.count - 1; i-- > 0;)
        color = shiftQuad(overQuad(layerColor(slot.layers[i], x), color), 0);
    return color;
}

ColorQuad PixelRow::layerColor(uint32_t number, int x) {
    const ListedFill& listed = painter_.fills()[number];
    return listed.kind == kSolidFill ? listed.color : pixelColor(painter_.fill(number), painter_, x);
}

void PixelRow::addToPixel(int x, ColorQuad color, int weight) {
    if (x != pixelX_) finishPixel();
    pixelX_ = x;
    pixelSum_ = addQuads(pixelSum_, scaleQuad(color, weight));
}

void PixelRow::finishPixel() {
    // A full pixel weighs scale times scale: 16 at scale 4 and 4 at scale 2. Both equal 1 <<
    // scale, hence the shift by the scale itself.
    if (pixelSum_.alpha) storePixel(painter_, pixelX_, shiftQuad(pixelSum_, painter_.raster.scale()));
    pixelSum_ = {};
}

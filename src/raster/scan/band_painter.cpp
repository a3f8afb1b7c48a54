/*
 * Paints one raster's edges into pixels, band by band. begin() prepares the state for a paint,
 * paintBand() may follow for as many bands as needed, and end() drops the fill copies. In a band,
 * edges move from waiting_ to edges_ as their rows come up. A row is then either painted fill by
 * fill, or walked by scanRow(), whose spans go straight to the target at scale 1 and into
 * pixelRow_ otherwise. Rows that repeat the one before are copied where possible. traits_, covers_
 * and thin_ carry the state of the walk, and nothing may be left on when a row is done.
 */
#include "raster/scan/band_painter.h"

#include <algorithm>
#include <cstring>

#include "foundation/patience.h"
#include "memory/gc.h"
#include "memory/gc_observer.h"
#include "raster/scan/compositing.h"

// Both the limit in gatherLayers() at scale 1 and the size of the array in paintSpan(), so the
// layers gathered there fit into it.
static constexpr size_t kMaxLayersWithoutAntialiasing = 255;

BandPainter::BandPainter(const Raster& raster)
    : raster(raster), waiting_(raster.table_), pixelRow_(*this), opaqueRow_(*this), layeredRow_(*this) {}

BandPainter::~BandPainter() = default;

void BandPainter::begin(bool alone, GCWorkHook* workHook) {
    hasBegun_ = true;
    alone_ = alone;
    workHook_ = workHook;
    destination_ = chooseDestination(raster);
    // A copy for this painter, because the scan keeps its own kOn, kNear and kWound bits in it.
    traits_ = raster.table_.traits();
    windings_.resize(traits_.size());
    const auto count = uint32_t(traits_.size());
    covers_.makeEmpty(count);
    thin_.makeEmpty(count, raster.table_.hasClips());
    for (uint32_t i = 0; i < count; ++i) {
        // Masks are off at first, so the fills they mask start closed. A mask at place 3 closes
        // from place 4 up to what endOfMasked(3) gives, and switchThin() opens that range when the
        // mask comes on.
        if (traits_[i] & kMasks) thin_.close(i + 1, raster.table_.endOfMasked(i), true);
    }
    if (raster.scale_ > 1) pixelRow_.beginPaint();
    if (raster.table_.simplestKind() != RowKind::kAny) {
        samples_.beginPaint(raster.clipSub_);
        opaqueRow_.beginPaint(samples_);
        layeredRow_.beginPaint(samples_, raster.table_.hasBackground());
    }
}

void BandPainter::end() {
    hasBegun_ = false;
    // The copies go by place in this paint's table and would be taken for other fills if the next
    // paint found them.
    copies_.clear();
}

// A movie can put millions of edges on every row. Those that are not reached in time stay as they are.
void BandPainter::paintBand(int32_t fromRow, int32_t toRow) {
    // unchangedUntil() needs the end of the band, so this is set before the first row is painted.
    toRow_ = toRow;
    waiting_.begin(fromRow, toRow);
    for (int32_t row = fromRow; row < toRow && !isTooSlow();)
        row = raster.scale_ == 1 ? paintRows(row) : paintPixelRows(row);
    // The loop may stop early with edges still active. They must not reach into the next band.
    edges_.clear();
}

// Small pictures would spend a tenth of their time on asking for every row.
bool BandPainter::isTooSlow() {
    constexpr uint32_t kRowsBetweenLooks = 16;
    if (patience::lost.load(std::memory_order_relaxed)) return true;
    // One call stands for one step of paintBand(), which can cover many repeated rows. The count
    // runs on from band to band: calls 16, 32 and so on get past here.
    if (++rows_ % kRowsBetweenLooks) return false;
    // Of all painters only the raster's first one calls look(); the others just ask isOver().
    return this == raster.painters_.front().get() ? patience::look() : patience::isOver();
}

// Paints the pixel row that begins with `row`, and those after it that look the same: between two rows where
// edges begin or end, upright edges only repeat themselves. Returns the row after them.
int32_t BandPainter::paintPixelRows(int32_t row) {
    const int32_t scale = raster.scale_;
    // The last row at which a whole pixel row still fits in before something changes. With scale
    // 4, row 8 and a change at 22 this is 18: the pixel row at 8 is painted, those at 12 and 16
    // repeat it, and 20 is returned. If nothing can repeat, it lies before `row`.
    const int32_t last = unchangedUntil(row) - scale;
    if (const RowKind kind = waiting_.kindOf(row); kind != RowKind::kAny) {
        const bool isCopyable = paintByFills(row, kind);
        row += scale;
        if (row > last || !isCopyable) return row;
        for (; row <= last; row += scale) copyLastRow(row / scale);
        // Repeated rows are not walked, so the edges that ended meanwhile are taken out here.
        edges_.removeEnded(row);
        return row;
    }
    pixelRow_.begin();
    for (int32_t subRow = 0; subRow < scale; ++subRow, ++row) {
        pixelRow_.beginSubRow(subRow);
        scanRow(row);
    }
    // `row` has already moved on by a whole pixel row: begun at 8 with scale 4 it is 12 now, and
    // 12 / 4 - 1 is pixel row 2 again.
    pixelRow_.paint(row / scale - 1);
    if (row > last) return row;
    for (; row <= last; row += scale) pixelRow_.paintAgain(row / scale);
    edges_.removeEnded(row);
    return row;
}

// Returns whether the next row looks the same where its edges are.
bool BandPainter::paintByFills(int32_t row, RowKind kind) {
    const int32_t endRow = row + FillSamples::kScale, pixelRow = row / FillSamples::kScale;
    auto addCrossing = [&]() -> EdgeCrossing& { return samples_.addCrossing(); };
    // Has to come before makeRoom(), which goes by the number of active edges.
    activateEdges(row, endRow);
    samples_.makeRoom(2 * edges_.size());  // some may be those of two fills
    if (kind == RowKind::kOpaque) {
        opaqueRow_.begin(pixelRow);
        edges_.walkFills(endRow, addCrossing,
                         [&](uint32_t fill) { opaqueRow_.paintFill(&samples_, plainColors()[fill]); });
        return opaqueRow_.finish();
    }
    layeredRow_.begin(pixelRow);
    // Without a background in the table the layers may lie on pixels that differ from row to row,
    // so the result is not copied. With one, a single fill that does not repeat by row is enough
    // to prevent it.
    bool isCopyable = raster.table_.hasBackground();
    edges_.walkFills(endRow, addCrossing, [&](uint32_t number) {
        const ListedFill& fill = fills()[number];
        const uint32_t mask = fill.clip < ListedFill::kChainEnd ? fill.clip : LayeredRow::kNone;
        if (fill.kind == kNoFill) {
            layeredRow_.addMask(&samples_, number, raster.table_.endOfMasked(number), mask);
        } else {
            layeredRow_.enterGroup(fill.group, fill.mode, fill.isOpaque);
            layeredRow_.addFill(&samples_, number, colorInRow(number), mask);
            isCopyable = isCopyable && fill.repeatsByRow;
        }
    });
    layeredRow_.paint();
    return isCopyable;
}

// Of a fill that is even there.
ColorQuad BandPainter::colorInRow(uint32_t number) {
    const ListedFill& listed = fills()[number];
    // Asks for the colour at x 0 only and uses it for the whole row, so the fill must not change
    // along it. It goes through fill() because pixelColor() writes into the record.
    ColorQuad color = listed.kind == kSolidFill ? listed.color : pixelColor(fill(number), *this, 0);
    if (listed.blendMode == kBlendOpaque) color.alpha = 255;
    return color;
}

// Without antialiasing. Rows that are all alike are painted once and copied. Answers the next row to paint.
int32_t BandPainter::paintRows(int32_t row) {
    const int32_t end = unchangedUntil(row);
    // Counted up by paintPlainSpan() and paintSpan() during the scan that follows.
    repeatingPixels_ = 0;
    beginPixelRow(row);
    scanRow(row++);
    // Spans do not overlap, so a count equal to the clip's width means that each pixel was covered
    // by something that does not depend on the row. A gap would show what lies below, which can
    // differ in the next row. 15-bit pixels are left out because copyLastRow() moves four bytes
    // per pixel. With row 10 and a change at 14, row 10 is scanned and 11 to 13 are copied.
    if (row >= end || repeatingPixels_ != raster.clipPx_.width() || raster.pixelFormat_ == kPixels15)
        return row;
    for (; row < end; ++row) copyLastRow(row);
    edges_.removeEnded(row);
    return row;
}

// The first row from `row` on in which an edge begins, ends or moves sideways.
int32_t BandPainter::unchangedUntil(int32_t row) const {
    // Edges that begin at `row` itself are still waiting when this is asked, so nextRow() then
    // leaves no room for repeats and the row is painted on its own.
    return edges_.areUpright() ? std::min(edges_.firstEnd(toRow_), waiting_.nextRow()) : row;
}

void BandPainter::activateEdges(int32_t row, int32_t endRow) {
    const EdgeTable& table = raster.table_;
    while (waiting_.nextRow() < endRow) {
        const FiledEdge& edge = waiting_.take();
        // An edge may have begun above the band; it then enters at the band's first row.
        edges_.add(edge, table.placeOf(edge.fill0), table.placeOf(edge.fill1), std::max(edge.y0, row),
                   raster.scale_ == 1);
    }
}

// Walks along the row. Wherever an edge switches a fill that can be seen, the span up to there is over. This
// is the innermost loop of painting: what it needs is copied to locals, and most rows of most movies show
// single opaque colours, which are put down right here.
void BandPainter::scanRow(int32_t row) {
    activateEdges(row, row + 1);

    uint8_t* const traits = traits_.data();
    int32_t* const windings = windings_.data();
    int32_t cover = LayerStack::kNone;   // the highest fill that is on and hides all below
    int32_t thinTop = LayerTree::kNone;  // the highest of the others that can be seen
    int32_t spanStart = 0;
    // An edge switches at most two fills and each switch ends at most one span, so twice the
    // number of edges is enough room. endSpan() relies on this and writes without a check.
    PixelRow::Span* plainSpan = raster.scale_ > 1 ? pixelRow_.reserve(2 * edges_.size()) : nullptr;

    auto endSpan = [&](int32_t x) __attribute__((always_inline)) {
        // The usual case: one plain colour on top of all else. Anything thin above it, or a cover
        // that is not plain, needs the layers to be gathered.
        if (cover > thinTop && traits[cover] & kPlain) {
            if (plainSpan) {
                *plainSpan++ = {spanStart, x, uint32_t(cover), 1};
            } else {
                paintPlainSpan(spanStart, x, cover);
            }
        } else if (spanStart < x && (cover >= 0 || thin_.anyOn())) {
            // pixelRow_ does not see the spans written through the pointer. It has to learn the
            // current end before showSpan() adds one, and the pointer then steps over that one.
            pixelRow_.setEnd(plainSpan);
            showSpan(spanStart, x, cover);
            if (plainSpan) ++plainSpan;
        }
        spanStart = x;
    };
    auto switchOff = [&](int32_t fill) {
        if (traits[fill] & kNear) {
            covers_.removeNear(fill);
        } else {
            covers_.flipFar(fill);
        }
        traits[fill] &= ~(kOn | kNear | kWound);
    };
    auto toggle = [&](int32_t fill, int32_t x) __attribute__((always_inline)) {
        const uint8_t trait = traits[fill];
        if (!(trait & kCovers)) {
            // The span up to here must be put down while the old state still holds, so this comes
            // before the switch. Below the cover the change is only recorded.
            if (fill >= cover) endSpan(x);
            traits[fill] = (trait ^ kOn) & ~kWound;
            switchThin(fill, !(trait & kOn));
            thinTop = thin_.highest(LayerTree::kPaints);
            return;
        }
        if (fill < cover && !(trait & kNear)) {  // nobody sees the change
            covers_.flipFar(fill);
            traits[fill] = (trait ^ kOn) & ~kWound;
            return;
        }
        if (fill >= cover) endSpan(x);
        if (trait & kOn) {
            switchOff(fill);
            if (fill == cover) cover = covers_.highest();
        } else {
            // Only a fill above the cover gets here while off, since one below it that is off has
            // no kNear and was dealt with above. So it becomes the new cover in any case.
            const bool isNear = covers_.insertNear(fill);
            if (!isNear) covers_.flipFar(fill);
            traits[fill] = trait | (isNear ? kOn | kNear : kOn);
            cover = fill;
        }
    };
    // Counts directions and toggles the fill only when the sum leaves or reaches zero. Two edges
    // up and two down give 1, 2, 1, 0: on at the first, off at the last.
    auto wind = [&](int32_t fill, int32_t direction, int32_t x) {
        const uint8_t trait = traits[fill];
        // Without kWound the stored sum is stale and the fill counts as 1 if on, else as 0. That
        // is why windings_ needs no clearing between rows.
        const int32_t before = trait & kWound ? windings[fill] : (trait & kOn) != 0;
        const int32_t sum = windings[fill] = before + direction;
        if (before == 0 || sum == 0) toggle(fill, x);
        // Must follow toggle(), which clears the bit.
        if (sum) traits[fill] |= kWound;
    };
    edges_.walk(row, [&](const ActiveEdge& e) {
        const int32_t fill = int32_t(e.fill0), x = e.column();
        if (e.effect <= FiledEdge::kTogglesBoth) {
            toggle(fill, x);
            if (e.effect == FiledEdge::kTogglesBoth) toggle(int32_t(e.fill1), x);
        } else {
            wind(fill, e.effect == FiledEdge::kWindsUp ? 1 : -1, x);
        }
    });

    // Outlines that were not closed
    while (covers_.highest() >= 0) switchOff(covers_.highest());
    // traits_ outlives the row, so whatever is still on would be taken for on in the next one.
    // Nothing is painted to the right of the last edge.
    while (thin_.anyOn()) {
        const int32_t fill = thin_.highest(LayerTree::kIsOn);
        traits[fill] &= ~(kOn | kWound);
        switchThin(fill, false);
    }
    pixelRow_.setEnd(plainSpan);
}

void BandPainter::switchThin(int32_t fill, bool on) {
    const ListedFill& listed = raster.table_.fills()[fill];
    // A clipped kNoFill entry is only noted as on: it never gets kPaints and so is no candidate
    // for the lowest layer.
    const bool paints = listed.kind != kNoFill || listed.clip == ListedFill::kUnclipped;
    const uint8_t sight = !paints ? LayerTree::kIsOn
                          : listed.blendMode == kBlendOpaque
                              ? LayerTree::kIsOn | LayerTree::kPaints | LayerTree::kHides
                              : LayerTree::kIsOn | LayerTree::kPaints;
    thin_.set(fill, on ? sight : 0);
    // A mask that comes on opens the fills it masks, and closes them again when it goes off.
    if (traits_[fill] & kMasks)
        thin_.close(uint32_t(fill) + 1, raster.table_.endOfMasked(uint32_t(fill)), !on);
}

// Without antialiasing.
inline void BandPainter::paintPlainSpan(int32_t x0, int32_t x1, int32_t fill) {
    x0 = std::max(x0, raster.clipPx_.xmin);
    x1 = std::min(x1, raster.clipPx_.xmax);
    if (x0 >= x1) return;
    repeatingPixels_ += x1 - x0;
    const ColorQuad color = plainColors()[fill];
    if (raster.pixelFormat_ == kPixels15) {
        std::fill_n(reinterpret_cast<uint16_t*>(destRow) + x0, x1 - x0, packPixel15(color));
    } else {
        fillPixels(reinterpret_cast<uint32_t*>(destRow) + x0, x1 - x0, packPixel32(color));
    }
}

// Paints what is to be seen between two changes, or puts it down for its pixel row.
void BandPainter::showSpan(int32_t x0, int32_t x1, int32_t cover) {
    gatherLayers(cover);
    if (raster.scale_ == 1) {
        paintSpan(x0, x1);
    } else {
        pixelRow_.addSpan(x0, x1, layers_.data(), uint32_t(layers_.size()));
    }
}

// Finds what can be seen now. When there are too many layers the lowest one takes the last place.
void BandPainter::gatherLayers(int32_t cover) {
    const size_t limit = raster.scale_ == 1 ? kMaxLayersWithoutAntialiasing : size_t(raster.maxFillDepth_);
    int32_t lowest = std::max(cover, thin_.highest(LayerTree::kHides));
    // Nothing hides what is below, so all that paints is wanted, down to the lowest.
    if (lowest < 0) lowest = thin_.lowest(LayerTree::kPaints);
    layers_.clear();
    thin_.takeDown([&](int32_t n) {
        // One place is kept for the lowest layer. With a limit of 4 the three topmost are taken
        // and then the lowest, however many lie between.
        const bool hasRoom = n > lowest && layers_.size() + 1 < limit;
        if (hasRoom) layers_.push_back(uint32_t(n));
        return hasRoom;
    });
    if (lowest >= 0) layers_.push_back(uint32_t(lowest));
}

void BandPainter::paintSpan(int32_t x0, int32_t x1) {
    x0 = std::max(x0, raster.clipPx_.xmin);
    x1 = std::min(x1, raster.clipPx_.xmax);
    if (x0 >= x1 || layers_.empty()) return;
    auto repeats = [&](uint32_t n) { return fills()[n].repeatsByRow; };
    // The lowest layer must be opaque, or the target's old pixels would show through and the row
    // could not be copied.
    if (fills()[layers_.back()].blendMode == kBlendOpaque &&
        std::all_of(layers_.begin(), layers_.end(), repeats))
        repeatingPixels_ += x1 - x0;
    FillColorRecord* layers[kMaxLayersWithoutAntialiasing];
    const int count = seenFills(layers_.data(), layers_.size(), layers);
    // Layers come topmost first, so an opaque one at the front hides the rest and its own
    // procedure can write the span.
    if (layers[0]->blendMode == kBlendOpaque) {
        if (layers[0]->spanProc) layers[0]->spanProc(*layers[0], *this, x0, x1);
    } else {
        compositeLayers(*this, x0, x1, layers, count);
    }
}

void BandPainter::beginPixelRow(int32_t row) {
    if (workHook_) workHook_->tick();
    destY = row;
    destRow = raster.target_->pixels() + ptrdiff_t(row) * raster.target_->rowBytes();
    if (raster.target_->gpuTarget())
        std::memset(destRow + raster.clipPx_.xmin * 4, 0, raster.clipPx_.width() * 4);
}

void BandPainter::copyLastRow(int32_t row) {
    // Has to be kept before beginPixelRow() moves destRow on to the new row.
    const uint8_t* last = destRow;
    beginPixelRow(row);
    const Rect& clip = raster.clipPx_;
    std::memcpy(destRow + clip.xmin * 4, last + clip.xmin * 4, size_t(clip.width()) * 4);
}

const std::vector<ListedFill>& BandPainter::fills() const {
    return raster.table_.fills();
}

const ColorQuad* BandPainter::plainColors() const {
    return raster.table_.plainColors();
}

FillColorRecord& BandPainter::fill(uint32_t number) {
    const ListedFill& listed = raster.table_.fills()[number];
    // Drawing changes records: pixelColor() stores colour and key, and drawGroup() sets the blend
    // mode for a while. Only a solid fill outside all blend groups escapes both, so threads can
    // share it; of the others each painter makes a copy when it first needs one.
    const bool isConstant = listed.kind == kSolidFill && !listed.fill->blendStack;
    if (alone_ || isConstant) return *listed.fill;
    if (copies_.empty()) copies_.resize(traits_.size());
    if (!copies_[number]) copies_[number] = listed.fill->copyForWorker();
    return *copies_[number];
}

int BandPainter::seenFills(const uint32_t* layers, size_t count, FillColorRecord** seen) {
    const ListedFill* hiding = nullptr;
    FillColorRecord** end = seen;
    for (size_t i = 0; i < count; ++i) {
        const ListedFill& listed = fills()[layers[i]];
        // The layer is below `hiding` and in the same group at the level hidden, so it cannot be
        // seen. Layers outside that group stay.
        if (hiding && shareGroup(*hiding->fill, *listed.fill, hiding->hiddenGroup)) continue;
        if (listed.hiddenGroup != ListedFill::kNoGroup) hiding = &listed;
        *end++ = &fill(layers[i]);
    }
    return int(end - seen);
}

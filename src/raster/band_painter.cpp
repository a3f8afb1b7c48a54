#include "raster/band_painter.h"

#include <algorithm>
#include <cstring>

#include "memory/gc.h"
#include "raster/compositing.h"

namespace {

constexpr size_t kMaxLayersWithoutAntialiasing = 255;
constexpr int kEdgesAhead = 12;  // edges lie anywhere in memory: fetch them in time

}  // namespace

BandPainter::BandPainter(const Raster& raster, int workerIndex)
    : raster(raster), workerIndex(workerIndex), pixelRow_(*this) {}

BandPainter::~BandPainter() = default;

void BandPainter::setBand(int32_t firstRow, int32_t fromRow, int32_t toRow, bool alone) {
    firstRow_ = firstRow;
    fromRow_ = fromRow;
    toRow_ = toRow;
    destination_ = chooseDestination(raster);
    workHook_ = workerIndex < 0 ? raster.client->workHook() : nullptr;
    copies_.resize(alone ? 0 : raster.table_.fills().size());
}

void BandPainter::paint() {
    const uint32_t fillCount = uint32_t(raster.table_.fills().size());
    traits_ = raster.table_.traits();
    windings_.assign(fillCount, 0);
    fillsOn_.makeEmpty(fillCount);
    if (fromRow_ < toRow_)
        for (int32_t row = firstRow_; row < fromRow_; ++row) activateEdges(row, fromRow_);
    if (raster.scale_ == 1) {
        for (int32_t row = fromRow_; row < toRow_; ++row) {
            beginPixelRow(row);
            scanRow(row);
        }
    } else {
        pixelRow_.beginBand();
        for (int32_t row = fromRow_; row < toRow_;) row = paintPixelRows(row);
    }

    edges_.clear();
    copies_.clear();
}

// Paints the pixel row that begins with `row`, and those after it that look the same: between two rows where
// edges begin or end, upright edges only repeat themselves. Returns the row after them.
int32_t BandPainter::paintPixelRows(int32_t row) {
    const int32_t scale = raster.scale_;
    const int32_t last = unchangedUntil(row) - scale;
    pixelRow_.begin();
    for (int32_t subRow = 0; subRow < scale; ++subRow, ++row) {
        pixelRow_.beginSubRow(subRow);
        scanRow(row);
    }
    pixelRow_.paint(row / scale - 1);
    if (row > last) return row;
    for (; row <= last; row += scale) pixelRow_.paintAgain(row / scale);
    edges_.removeEnded(row);
    return row;
}

// The first row from `row` on in which an edge begins, ends or moves sideways.
int32_t BandPainter::unchangedUntil(int32_t row) const {
    if (!edges_.areUpright()) return row;
    const int32_t end = edges_.firstEnd(toRow_);
    while (row < end && raster.table_.beginOfRow(row) == raster.table_.endOfRow(row)) ++row;
    return row;
}

// Takes the edges that begin in `row` and still cross `fromRow`.
void BandPainter::activateEdges(int32_t row, int32_t fromRow) {
    const EdgeTable& table = raster.table_;
    const FiledEdge* const end = table.endOfRow(row);
    for (const FiledEdge* filed = table.beginOfRow(row); filed != end; ++filed) {
        if (table.end() - filed > kEdgesAhead) __builtin_prefetch(filed[kEdgesAhead].edge);
        if (filed->endRow > fromRow)
            edges_.add(*filed->edge, filed->fill0, filed->fill1, fromRow, raster.scale_ == 1);
    }
}

// Walks along the row. Wherever an edge switches a fill that can be seen, the span up to there is over. This
// is the innermost loop of painting: what it needs is copied to locals, and most rows of most movies show
// single opaque colours, which are put down right here.
void BandPainter::scanRow(int32_t row) {
    activateEdges(row, row);

    uint8_t* const traits = traits_.data();
    int32_t* const windings = windings_.data();
    int32_t cover = LayerStack::kNone;  // the highest fill that is on and hides all below
    int32_t spanStart = 0;
    PixelRow::Span* plainSpan = raster.scale_ > 1 ? pixelRow_.reserve(2 * edges_.size()) : nullptr;

    auto switchOff = [&](int32_t fill) {
        if (traits[fill] & kNear) {
            fillsOn_.removeNear(fill);
        } else {
            fillsOn_.flipFar(fill);
        }
        traits[fill] &= ~(kOn | kNear);
    };
    auto toggle = [&](int32_t fill, int32_t x) __attribute__((always_inline)) {
        const uint8_t trait = traits[fill];
        if (fill < cover && !(trait & kNear)) {  // nobody sees the change
            fillsOn_.flipFar(fill);
            traits[fill] = trait ^ kOn;
            return;
        }
        if (fill >= cover) {
            const int32_t top = fillsOn_.highest();
            if (top >= 0 && traits[top] & kPlain) {
                if (plainSpan) {
                    *plainSpan++ = {spanStart, x, uint32_t(top), 1};
                } else {
                    paintPlainSpan(spanStart, x, top);
                }
            } else if (top >= 0) {
                pixelRow_.setEnd(plainSpan);
                showSpan(spanStart, x);
                if (plainSpan) ++plainSpan;
            }
            spanStart = x;
        }
        if (trait & kOn) {
            switchOff(fill);
            if (fill == cover) cover = fillsOn_.search([=](int32_t n) { return traits[n] & kCovers; });
        } else {
            const bool isNear = fillsOn_.insertNear(fill);
            if (!isNear) fillsOn_.flipFar(fill);
            traits[fill] = trait | (isNear ? kOn | kNear : kOn);
            if (trait & kCovers) cover = fill;
        }
    };
    auto wind = [&](int32_t fill, int32_t direction, int32_t x) {
        const int32_t sum = windings[fill] += direction;
        if (sum == 0 || sum == direction) toggle(fill, x);
    };
    edges_.walk(row, [&](const ActiveEdge& e) {
        const int32_t fill = int32_t(e.fill0), x = e.column();
        if (e.effect <= ActiveEdge::kTogglesBoth) {
            toggle(fill, x);
            if (e.effect == ActiveEdge::kTogglesBoth) toggle(int32_t(e.fill1), x);
        } else {
            wind(fill, e.effect == ActiveEdge::kWindsUp ? 1 : -1, x);
        }
    });

    while (fillsOn_.highest() >= 0) {  // outlines that were not closed
        const int32_t fill = fillsOn_.highest();
        switchOff(fill);
        windings[fill] = 0;
    }
    pixelRow_.setEnd(plainSpan);
}

// Without antialiasing.
inline void BandPainter::paintPlainSpan(int32_t x0, int32_t x1, int32_t fill) const {
    x0 = std::max(x0, raster.clipPx_.xmin);
    x1 = std::min(x1, raster.clipPx_.xmax);
    if (x0 >= x1) return;
    const ColorQuad color = plainColors()[fill];
    if (raster.pixelFormat_ == kPixels15) {
        std::fill_n(reinterpret_cast<uint16_t*>(destRow) + x0, x1 - x0, packPixel15(color));
    } else {
        std::fill_n(reinterpret_cast<uint32_t*>(destRow) + x0, x1 - x0, packPixel32(color));
    }
}

// Paints what is to be seen between two changes, or puts it down for its pixel row.
void BandPainter::showSpan(int32_t x0, int32_t x1) {
    gatherLayers();
    if (raster.scale_ == 1) {
        paintSpan(x0, x1);
    } else {
        pixelRow_.addSpan(x0, x1, layers_.data(), uint32_t(layers_.size()));
    }
}

// Finds what can be seen now. When there are too many layers the lowest one takes the last place.
void BandPainter::gatherLayers() {
    const std::vector<ListedFill>& fills = raster.table_.fills();
    const size_t limit = raster.scale_ == 1 ? kMaxLayersWithoutAntialiasing : size_t(raster.maxFillDepth_);
    layers_.clear();
    fillsOn_.search([&](int32_t n) {
        if (!isVisible(fills[n])) return false;
        if (layers_.size() == limit) layers_.pop_back();
        layers_.push_back(uint32_t(n));
        return fills[n].blendMode == kBlendOpaque;
    });
}

bool BandPainter::isVisible(const ListedFill& fill) const {
    if (fill.clip == ListedFill::kUnclipped) return true;
    if (fill.kind == kNoFill) return false;
    for (uint32_t clip = fill.clip; clip < ListedFill::kChainEnd; clip = raster.table_.fills()[clip].clip)
        if (!(traits_[clip] & kOn)) return false;
    return true;
}

void BandPainter::paintSpan(int32_t x0, int32_t x1) {
    x0 = std::max(x0, raster.clipPx_.xmin);
    x1 = std::min(x1, raster.clipPx_.xmax);
    if (x0 >= x1 || layers_.empty()) return;
    FillColorRecord* layers[kMaxLayersWithoutAntialiasing];
    for (size_t i = 0; i < layers_.size(); ++i) layers[i] = &fill(layers_[i]);
    if (layers[0]->blendMode == kBlendOpaque) {
        if (layers[0]->spanProc) layers[0]->spanProc(*layers[0], *this, x0, x1);
    } else {
        compositeLayers(*this, x0, x1, layers, int(layers_.size()));
    }
}

void BandPainter::beginPixelRow(int32_t row) {
    if (workHook_) workHook_->tick();
    destY = row;
    destRow = raster.target_->pixels() + ptrdiff_t(row) * raster.target_->rowBytes();
    if (raster.target_->gpuTarget())
        std::memset(destRow + raster.clipPx_.xmin * 4, 0, raster.clipPx_.width() * 4);
}

const std::vector<ListedFill>& BandPainter::fills() const {
    return raster.table_.fills();
}

const ColorQuad* BandPainter::plainColors() const {
    return raster.table_.plainColors();
}

FillColorRecord& BandPainter::fill(uint32_t number) {
    const ListedFill& listed = raster.table_.fills()[number];
    const bool isConstant = listed.kind == kSolidFill && !listed.fill->blendStack;
    if (copies_.empty() || isConstant) return *listed.fill;
    if (!copies_[number]) copies_[number] = listed.fill->copyForWorker();
    return *copies_[number];
}

#include "raster/band_painter.h"

#include <algorithm>
#include <cstring>

#include "raster/compositing.h"

namespace {

constexpr size_t kMaxLayersWithoutAntialiasing = 255;

}  // namespace

BandPainter::BandPainter(const Raster& raster, int workerIndex)
    : raster(raster), workerIndex(workerIndex), pixelRow_(*this) {}

BandPainter::~BandPainter() = default;

void BandPainter::setBand(int32_t firstRow, int32_t fromRow, int32_t toRow, bool alone) {
    firstRow_ = firstRow;
    fromRow_ = fromRow;
    toRow_ = toRow;
    destination_ = chooseDestination(raster);
    copies_.resize(alone ? 0 : raster.table_.fills().size());
}

void BandPainter::paint() {
    const uint32_t fillCount = uint32_t(raster.table_.fills().size());
    traits_ = raster.table_.traits();
    windings_.assign(fillCount, 0);
    fillsOn_.resize(fillCount);
    slantedEdges_ = 0;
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
    unusedEdges_.clear();
    crossings_.clear();
    sortedCrossings_ = 0;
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
    std::erase_if(crossings_, [&](const Crossing& c) {
        const bool ends = edges_[c.edge].endRow <= row;
        if (ends) unusedEdges_.push_back(c.edge);
        return ends;
    });
    sortedCrossings_ = crossings_.size();
    return row;
}

// The first row from `row` on in which an edge begins, ends or moves sideways.
int32_t BandPainter::unchangedUntil(int32_t row) const {
    if (slantedEdges_ > 0) return row;
    int32_t end = toRow_;
    for (const Crossing& c : crossings_) end = std::min(end, edges_[c.edge].endRow);
    while (row < end && raster.table_.firstInRow(row) == EdgeTable::kNone) ++row;
    return row;
}

// Takes the edges that begin in `row` and still cross `fromRow`.
void BandPainter::activateEdges(int32_t row, int32_t fromRow) {
    const EdgeTable& table = raster.table_;
    for (uint32_t i = table.firstInRow(row); i != EdgeTable::kNone; i = table.edge(i).next) {
        const FiledEdge& filed = table.edge(i);
        if (filed.endRow <= fromRow) continue;
        uint32_t place = uint32_t(edges_.size());
        if (unusedEdges_.empty()) {
            edges_.emplace_back();
        } else {
            place = unusedEdges_.back();
            unusedEdges_.pop_back();
        }
        ActiveEdge& e = edges_[place];
        const int32_t x = e.start(*filed.edge, fromRow, raster.scale_ == 1);
        e.fill0 = filed.fill0;
        e.fill1 = filed.fill1;
        slantedEdges_ += !e.isUpright();
        crossings_.push_back({x, place});
    }
}

// The order of crossings in one place shows nowhere: nothing lies between them.
bool BandPainter::isLeft(const Crossing& a, const Crossing& b) {
    return a.x < b.x;
}

void BandPainter::sortInNewCrossings() {
    const size_t old = sortedCrossings_;
    sortedCrossings_ = crossings_.size();
    if (old == crossings_.size()) return;
    std::sort(crossings_.begin() + old, crossings_.end(), isLeft);
    if (old == 0) return;
    newCrossings_.assign(crossings_.begin() + old, crossings_.end());
    size_t to = crossings_.size(), from = old;
    for (size_t n = newCrossings_.size(); n > 0;) {
        const bool takeOld = from > 0 && crossings_[from - 1].x > newCrossings_[n - 1].x;
        crossings_[--to] = takeOld ? crossings_[--from] : newCrossings_[--n];
    }
}

void BandPainter::scanRow(int32_t row) {
    activateEdges(row, row);
    sortInNewCrossings();
    size_t kept = 0, moves = 0;
    const size_t maxMoves = 8 * crossings_.size() + 64;
    for (size_t i = 0; i < crossings_.size(); ++i) {
        Crossing crossing = crossings_[i];
        ActiveEdge& e = edges_[crossing.edge];
        if (e.rule == kWinding) {
            wind(int32_t(e.fill0), e.direction, crossing.x);
        } else {
            toggle(int32_t(e.fill0), crossing.x);
            if (e.rule == kToggleBoth && e.fill1 != EdgeTable::kNone) toggle(int32_t(e.fill1), crossing.x);
        }
        if (row + 1 >= e.endRow) {
            unusedEdges_.push_back(crossing.edge);
            slantedEdges_ -= !e.isUpright();
            continue;
        }
        // The crossings with the next row replace these ones, in order again.
        crossing.x = e.step();
        size_t place = kept++;
        for (; place > 0 && crossings_[place - 1].x > crossing.x && moves < maxMoves; --place, ++moves)
            crossings_[place] = crossings_[place - 1];
        crossings_[place] = crossing;
    }
    crossings_.resize(kept);
    if (moves >= maxMoves)  // too many edges changed places for sorting them one by one
        std::sort(crossings_.begin(), crossings_.end(), isLeft);
    sortedCrossings_ = kept;

    while (fillsOn_.highest() >= 0) {  // outlines that were not closed
        windings_[fillsOn_.highest()] = 0;
        fillsOn_.flip(fillsOn_.highest());
    }
    cover_ = NumberSet::kNone;
}

inline void BandPainter::wind(int32_t fill, int32_t direction, int32_t x) {
    const int32_t sum = windings_[fill] + direction;
    windings_[fill] = sum;
    if (sum == 0 || sum == direction) toggle(fill, x);
}

inline void BandPainter::toggle(int32_t fill, int32_t x) {
    if (fill < cover_) {  // nobody sees the change
        fillsOn_.flip(fill);
        return;
    }
    closeSpan(x);
    const bool isOn = fillsOn_.flip(fill);
    if (isOn ? traits_[fill] & kCovers : fill == cover_) cover_ = isOn ? fill : highestCover(fill);
}

int32_t BandPainter::highestCover(int32_t from) const {
    int32_t fill = fillsOn_.below(from);
    while (fill >= 0 && !(traits_[fill] & kCovers)) fill = fillsOn_.below(fill);
    return fill;
}

inline void BandPainter::closeSpan(int32_t x) {
    const int32_t x0 = spanStart_, top = fillsOn_.highest();
    spanStart_ = x;
    if (top < 0) return;
    if (raster.scale_ > 1 && (traits_[top] & kPlain)) return pixelRow_.addPlainSpan(x0, x, uint32_t(top));
    gatherLayers();
    if (raster.scale_ == 1) {
        paintSpan(x0, x);
    } else {
        pixelRow_.addSpan(x0, x, layers_.data(), uint32_t(layers_.size()));
    }
}

// Finds what can be seen now. When there are too many layers the lowest one takes the last place.
void BandPainter::gatherLayers() {
    const std::vector<ListedFill>& fills = raster.table_.fills();
    const size_t limit = raster.scale_ == 1 ? kMaxLayersWithoutAntialiasing : size_t(raster.maxFillDepth_);
    layers_.clear();
    for (int32_t n = fillsOn_.highest(); n >= 0; n = fillsOn_.below(n)) {
        if (!isVisible(fills[n])) continue;
        if (layers_.size() == limit) layers_.pop_back();
        layers_.push_back(uint32_t(n));
        if (fills[n].blendMode == kBlendOpaque) return;
    }
}

bool BandPainter::isVisible(const ListedFill& fill) const {
    if (fill.clip == ListedFill::kUnclipped) return true;
    if (fill.kind == kNoFill) return false;
    for (uint32_t clip = fill.clip; clip < ListedFill::kChainEnd; clip = raster.table_.fills()[clip].clip)
        if (!fillsOn_.contains(int32_t(clip))) return false;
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
    destY = row;
    destRow = raster.target_->pixels() + ptrdiff_t(row) * raster.target_->rowBytes();
    if (raster.target_->gpuTarget())
        std::memset(destRow + raster.clipPx_.xmin * 4, 0, raster.clipPx_.width() * 4);
}

const std::vector<ListedFill>& BandPainter::fills() const {
    return raster.table_.fills();
}

FillColorRecord& BandPainter::fill(uint32_t number) {
    const ListedFill& listed = raster.table_.fills()[number];
    const bool isConstant = listed.kind == kSolidFill && !listed.fill->blendStack;
    if (copies_.empty() || isConstant) return *listed.fill;
    if (!copies_[number]) copies_[number] = listed.fill->copyForWorker();
    return *copies_[number];
}

#include "raster/edge_table.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <numeric>

void EdgeTable::reset(int32_t topRow, int32_t rowCount) {
    static std::atomic<uint32_t> lastPass = 0;
    pass_ = ++lastPass;
    topRow_ = topRow;
    rowSizes_.assign(rowCount, 0);
    unsortedEdges_.clear();
    fills_.clear();
}

void EdgeTable::addEdge(const RasterEdge& edge) {
    const int32_t row = std::max(edge.y0, topRow_);
    ++rowSizes_[row - topRow_];
    unsortedEdges_.push_back(
        {&edge, numberOf(edge.fill0), edge.fill1 ? numberOf(edge.fill1) : kNone, row, edge.y1});
}

void EdgeTable::addFill(FillColorRecord& fill) {
    describe(numberOf(&fill));
}

uint32_t EdgeTable::numberOf(FillColorRecord* fill) {
    if (fill->pass_ != pass_) {
        fill->pass_ = pass_;
        fill->number_ = uint32_t(fills_.size());
        fills_.emplace_back().fill = fill;
        describe(fill->number_);
    }
    return fill->number_;
}

void EdgeTable::describe(uint32_t number) {
    FillColorRecord& fill = *fills_[number].fill;
    uint32_t clip = ListedFill::kUnclipped;
    if (fill.clipChain)
        clip = fill.clipChain == FillColorRecord::clipChainEnd() ? ListedFill::kChainEnd
                                                                 : numberOf(fill.clipChain);
    fills_[number] = {&fill, fill.color, fill.layerKey, clip, fill.kind, fill.blendMode};
}

void EdgeTable::prepare() {
    sortFills();
    sortEdges();
    traits_.clear();
    plainColors_.clear();
    for (const ListedFill& f : fills_) {
        const bool covers = f.blendMode == kBlendOpaque && f.clip == ListedFill::kUnclipped;
        traits_.push_back(!covers ? 0 : f.kind == kSolidFill ? kCovers | kPlain : kCovers);
        plainColors_.push_back({f.color.blue, f.color.green, f.color.red, 255});
    }
}

void EdgeTable::sortFills() {
    auto lower = [](const ListedFill& a, const ListedFill& b) { return a.layerKey < b.layerKey; };
    if (std::is_sorted(fills_.begin(), fills_.end(), lower)) return;

    std::vector<uint32_t> order(fills_.size()), newNumber(fills_.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(),
                     [&](uint32_t a, uint32_t b) { return lower(fills_[a], fills_[b]); });
    std::vector<ListedFill> sorted;
    sorted.reserve(fills_.size());
    for (uint32_t old : order) {
        newNumber[old] = fills_[old].fill->number_ = uint32_t(sorted.size());
        sorted.push_back(fills_[old]);
    }
    fills_ = std::move(sorted);
    for (ListedFill& f : fills_)
        if (f.clip < ListedFill::kChainEnd) f.clip = newNumber[f.clip];
    for (FiledEdge& e : unsortedEdges_) {
        e.fill0 = newNumber[e.fill0];
        if (e.fill1 != kNone) e.fill1 = newNumber[e.fill1];
    }
}

void EdgeTable::sortEdges() {
    edges_.resize(unsortedEdges_.size());
    rowStarts_.assign(1, 0);
    std::partial_sum(rowSizes_.begin(), rowSizes_.end(), std::back_inserter(rowStarts_));
    std::vector<uint32_t> next(rowStarts_);
    for (const FiledEdge& e : unsortedEdges_) edges_[next[e.row - topRow_]++] = e;
}

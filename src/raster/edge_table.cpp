/*
 * Collects the edges of a pass with the fills they bound, then sorts both in one go. reset() opens
 * a pass, addEdge() and addFill() number fills in order of arrival, and prepare() orders fills by
 * layerKey and renumbers clips and edges to match. Edges are held by pointer, so they must stay in
 * place while the table is used.
 */
#include "raster/edge_table.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <numeric>

namespace {

constexpr int32_t kColumns = 1024, kColumnWidth = 8;

// Only a rough sort key: x 20 goes to column 2, negative values to column 0, and 8192 or more to
// column 1023.
int32_t columnOf(const FiledEdge& edge) {
    return std::clamp(edge.x / kColumnWidth, 0, kColumns - 1);
}

}  // namespace

void EdgeTable::reset(int32_t topRow, int32_t rowCount) {
    // Shared by all tables, so a mark that another table left on a fill is not taken for one of
    // this pass.
    static std::atomic<uint32_t> lastPass = 0;
    pass_ = ++lastPass;
    topRow_ = topRow;
    rowSizes_.assign(rowCount, 0);
    unsortedEdges_.clear();
    listed_.clear();
}

void EdgeTable::addEdge(const RasterEdge& edge) {
    // An edge that starts above the top row is filed in the top row.
    const int32_t row = std::max(edge.y0, topRow_);
    ++rowSizes_[row - topRow_];
    unsortedEdges_.push_back(
        {&edge, numberOf(edge.fill0), edge.fill1 ? numberOf(edge.fill1) : kNone, row, edge.y1, edge.x0});
}

void EdgeTable::addFill(FillColorRecord& fill) {
    describe(numberOf(&fill));
}

uint32_t EdgeTable::numberOf(FillColorRecord* fill) {
    if (fill->pass_ != pass_) {
        // Marked and numbered before describe(), which may come back here for the clip chain.
        fill->pass_ = pass_;
        fill->number_ = uint32_t(listed_.size());
        listed_.emplace_back().fill = fill;
        describe(fill->number_);
    }
    return fill->number_;
}

void EdgeTable::describe(uint32_t number) {
    FillColorRecord& fill = *listed_[number].fill;
    uint32_t clip = ListedFill::kUnclipped;
    if (fill.clipChain)
        clip = fill.clipChain == FillColorRecord::clipChainEnd() ? ListedFill::kChainEnd
                                                                 : numberOf(fill.clipChain);
    // Indexed afresh, because numberOf() may have grown listed_ and moved its entries.
    listed_[number] = {&fill, fill.color, fill.layerKey, clip, fill.kind, fill.blendMode};
}

void EdgeTable::prepare() {
    // Works on a copy: listed_ keeps the order of arrival, so prepare() can run again after
    // addFill().
    fills_ = listed_;
    const std::vector<uint32_t> places = sortFills();
    sortEdges(places);
    traits_.clear();
    plainColors_.clear();
    for (const ListedFill& f : fills_) {
        const bool covers = f.blendMode == kBlendOpaque && f.clip == ListedFill::kUnclipped;
        traits_.push_back(!covers ? 0 : f.kind == kSolidFill ? kCovers | kPlain : kCovers);
        // Pushed for every fill, plain or not, so that the index remains the fill's number.
        plainColors_.push_back({f.color.blue, f.color.green, f.color.red, 255});
    }
}

// Returns where each fill has gone; nothing when they were in order, which is the rule.
std::vector<uint32_t> EdgeTable::sortFills() {
    auto isLower = [](const ListedFill& a, const ListedFill& b) { return a.layerKey < b.layerKey; };
    if (std::is_sorted(fills_.begin(), fills_.end(), isLower)) return {};
    std::vector<uint32_t> order(fills_.size()), places(fills_.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(),
                     [&](uint32_t a, uint32_t b) { return isLower(listed_[a], listed_[b]); });
    // The inverse of order: {2, 0, 1} gives {1, 2, 0}.
    for (uint32_t i = 0; i < order.size(); ++i) places[order[i]] = i;
    for (uint32_t i = 0; i < order.size(); ++i) {
        fills_[i] = listed_[order[i]];
        // kChainEnd and kUnclipped are no numbers and stay as they are.
        if (fills_[i].clip < ListedFill::kChainEnd) fills_[i].clip = places[fills_[i].clip];
    }
    return places;
}

void EdgeTable::sortEdges(const std::vector<uint32_t>& places) {
    // First by columns, then by rows, which keeps the order within a row.
    std::vector<uint32_t> order(unsortedEdges_.size());
    std::vector<uint32_t> next(kColumns + 1);
    // Counted one place further on, so that the sums below give where each column starts.
    for (const FiledEdge& e : unsortedEdges_) ++next[columnOf(e) + 1];
    std::partial_sum(next.begin(), next.end(), next.begin());
    for (uint32_t i = 0; i < order.size(); ++i) order[next[columnOf(unsortedEdges_[i])]++] = i;

    rowStarts_.assign(1, 0);
    std::partial_sum(rowSizes_.begin(), rowSizes_.end(), std::back_inserter(rowStarts_));
    next = rowStarts_;
    edges_.resize(unsortedEdges_.size());
    for (uint32_t i : order) {
        const FiledEdge& e = unsortedEdges_[i];
        // Taking edges in column order keeps them so within each row.
        FiledEdge& sorted = edges_[next[e.row - topRow_]++] = e;
        if (places.empty()) continue;
        sorted.fill0 = places[e.fill0];
        if (e.fill1 != kNone) sorted.fill1 = places[e.fill1];
    }
}

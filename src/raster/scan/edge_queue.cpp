/*
 * Hands a band its edges block by block, sorting each block only when the one before is used up.
 * begin() gathers what reaches into the first row from all blocks up to there; later, take() moves
 * on through sortNextBlock(). Gathering also tracks how far down the less simple edges reach,
 * which decides whether a block is ordered by rows and columns or by fills.
 */
#include "raster/scan/edge_queue.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "foundation/patience.h"

namespace {

constexpr int32_t kColumns = 1024, kColumnWidth = 8;
constexpr size_t kFewEdges = 48;  // counting all the columns takes longer than comparing these
constexpr size_t kFewCrossing = 100;

// Keeps the order of entries with the same key. Keys are below `limit`, which is at most kColumns.
template <class Entry, class Key>
void sortByCounting(const std::vector<Entry>& from, std::vector<Entry>* to, int32_t limit, Key key) {
    uint32_t next[kColumns];
    std::fill_n(next, limit, 0);
    for (const Entry& entry : from) ++next[key(entry)];
    // Turns counts into first positions: 2, 0, 3 become 0, 2, 2. `from` and `to` must be different
    // vectors.
    std::exclusive_scan(next, next + limit, next, 0u);
    to->resize(from.size());
    for (const Entry& entry : from) (*to)[next[key(entry)]++] = entry;
}

}  // namespace

void EdgeQueue::begin(int32_t fromRow, int32_t toRow) {
    fromRow_ = fromRow;
    nextBlock_ = table_.blockOf(fromRow);
    endBlock_ = table_.blockOf(toRow - 1) + 1;
    entries_.clear();
    crossing_ = 0;
    countedBlock_ = nextBlock_;
    // The extra last slot takes the edges that end behind the band's blocks; it is never
    // subtracted.
    ending_.assign(size_t(endBlock_) + 1, 0);
    const int32_t start = table_.simplestKind() == RowKind::kAny ? kNoRow : fromRow;
    // With kNoRow as the start no row lies behind these ends, so kindFrom() answers kAny
    // throughout.
    ends_ = gatheredEnds_ = {start, start, fromRow};
    for (int i = 0; i <= nextBlock_; ++i) gather(table_.block(i));
    sortGathered(table_.firstRowOf(nextBlock_++));
    if (next_ == last_) sortNextBlock();
}

void EdgeQueue::gather(const EdgeTable::Block& block) {
    if (block.endRow <= fromRow_) return;
    // Each thread has its own list of what crosses its rows, and together they would fill the memory.
    constexpr size_t kMost = 1 << 20;
    for (const FiledEdge& edge : block.edges) {
        if (edge.y1 <= fromRow_) continue;
        if (entries_.size() >= kMost) return void(patience::lost = true);
        // An edge from further up has left x0 by now, so its middle serves as an estimate. The
        // column only orders entries: x = 100 gives 12, and whatever lies beyond either side
        // shares the outermost column.
        const int32_t x = edge.y0 < fromRow_ ? (edge.x0 + edge.x1) / 2 : edge.x0;
        entries_.emplace_back() = {&edge, std::max(edge.y0, fromRow_),
                                   std::clamp(x / kColumnWidth, 0, kColumns - 1)};
        ++ending_[std::min(table_.blockOf(edge.y1), endBlock_)];
        const RowKind kind = table_.kindOf(edge);
        auto extend = [&](int32_t* end, bool isOther) { *end = isOther ? std::max(*end, edge.y1) : *end; };
        extend(&gatheredEnds_.opaque, kind > RowKind::kOpaque);
        extend(&gatheredEnds_.layered, kind > RowKind::kLayered);
        extend(&gatheredEnds_.upright, edge.x0 != edge.x1);
    }
}

void EdgeQueue::sortNextBlock() {
    for (; nextBlock_ < endBlock_ && next_ == last_; ++nextBlock_) {
        // Tested before entries_ is cleared, so that after the last edge next_ still points to the
        // closing entry and nextRow() stays readable.
        if (table_.block(nextBlock_).edges.empty()) continue;
        entries_.clear();
        // Saved before gather() extends the ends, as kindOf() is still asked about rows above the
        // new block.
        ends_ = gatheredEnds_;
        gather(table_.block(nextBlock_));
        sortGathered(table_.firstRowOf(nextBlock_));
    }
}

void EdgeQueue::countCrossing() {
    for (; countedBlock_ < nextBlock_; ++countedBlock_) crossing_ -= ending_[countedBlock_];
    crossing_ += entries_.size();
    fewBefore_ = std::exchange(few_, crossing_ < kFewCrossing);
}

void EdgeQueue::sortGathered(int32_t firstRow) {
    // Must come before bestKind(), which needs the new few_, and before the closing entry is
    // added, which would be counted as an edge.
    countCrossing();
    firstRow_ = firstRow;
    kind_ = bestKind(gatheredEnds_.kindFrom(std::max(firstRow, fromRow_)), few_);
    if (kind_ != RowKind::kAny) {
        constexpr int kSubRows = 4, kPixelRows = 8;
        // Reversing first and then sorting stably by pixel row brings the last edge of each row to
        // the front. Sub-row 5 of the block belongs to pixel row 1.
        std::reverse(entries_.begin(), entries_.end());
        sortByCounting(entries_, &scratch_, kPixelRows,
                       [=](const Entry& e) { return (e.row - firstRow) / kSubRows; });
        entries_.swap(scratch_);
    } else {
        sortByRow();
    }
    entries_.push_back({nullptr, kNoRow, 0});
    next_ = entries_.data();
    last_ = &entries_.back();
}

void EdgeQueue::sortByRow() {
    if (entries_.size() <= kFewEdges) {
        std::sort(entries_.begin(), entries_.end(), [](const Entry& a, const Entry& b) {
            return a.row != b.row ? a.row < b.row : a.column < b.column;
        });
    } else {
        // The less important key goes first: the second pass is stable and keeps the columns in
        // order within each row.
        sortByCounting(entries_, &scratch_, kColumns, [](const Entry& e) { return e.column; });
        sortByCounting(scratch_, &entries_, table_.blockRows(),
                       [this](const Entry& e) { return e.row - firstRow_; });
    }
}

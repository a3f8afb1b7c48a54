#pragma once

#include <cstdint>
#include <vector>

#include "raster/scan/edge_table.h"

// The edges of a table in the order in which a band needs them: by rows, and within a row roughly from left
// to right. Each block is sorted when the band comes to it, on the thread that paints it.
class EdgeQueue {
  public:
    static constexpr int32_t kNoRow = INT32_MAX;

    explicit EdgeQueue(const EdgeTable& table) : table_(table) {}

    // For the rows [fromRow, toRow). Edges that begin further up and reach into them begin in fromRow.
    void begin(int32_t fromRow, int32_t toRow);

    int32_t nextRow() const { return next_->row; }  // in which the next edge begins, or kNoRow
    // Unless a pixel row is of any kind, the edges that begin in it come by their fills instead, the last one
    // first.
    RowKind kindOf(int32_t row) const {
        return row < firstRow_ ? bestKind(ends_.kindFrom(row), fewBefore_) : kind_;
    }
    const FiledEdge& take() {
        const FiledEdge& edge = *next_->edge;
        if (++next_ == last_) sortNextBlock();
        return edge;
    }

  private:
    struct Entry {
        const FiledEdge* edge;
        int32_t row;
        int32_t column;  // of several sub-pixels
    };

    // Where few edges cross the rows, scanning them finds out sooner what each pixel shows.
    static RowKind bestKind(RowKind kind, bool isFew) {
        return kind == RowKind::kOpaque && isFew ? RowKind::kAny : kind;
    }
    void countCrossing();
    void gather(const EdgeTable::Block& block);
    void sortNextBlock();
    void sortGathered(int32_t firstRow);
    void sortByRow();

    const EdgeTable& table_;
    int32_t fromRow_ = 0;
    int nextBlock_ = 0, endBlock_ = 0;
    std::vector<Entry> entries_, scratch_;  // the sorted ones end with one for kNoRow
    const Entry *next_ = nullptr, *last_ = nullptr;
    struct Ends {  // the row behind all edges that are not ...
        int32_t opaque, layered, upright;

        RowKind kindFrom(int32_t row) const {
            if (opaque <= row) return RowKind::kOpaque;
            // Between upright edges long runs are alike, and often whole rows. Scanning makes use of it.
            return layered <= row && upright > row ? RowKind::kLayered : RowKind::kAny;
        }
    };
    Ends ends_{}, gatheredEnds_{};  // of earlier blocks, and of the last one too
    int32_t firstRow_ = 0;          // of the block that was gathered last
    size_t crossing_ = 0;           // edges that reach into it
    std::vector<uint32_t> ending_;  // edges by the block that they end in
    int countedBlock_ = 0;          // those that end before it are not in crossing_
    bool few_ = false, fewBefore_ = false;
    RowKind kind_ = RowKind::kAny;
};

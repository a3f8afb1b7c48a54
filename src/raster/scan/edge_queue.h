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

    void gather(const EdgeTable::Block& block);
    void sortNextBlock();
    void sortGathered(int32_t firstRow);

    const EdgeTable& table_;
    int32_t fromRow_ = 0;
    int nextBlock_ = 0, endBlock_ = 0;
    std::vector<Entry> entries_, scratch_;  // the sorted ones end with one for kNoRow
    const Entry *next_ = nullptr, *last_ = nullptr;
};

#pragma once

#include <cstdint>
#include <vector>

#include "foundation/rect.h"
#include "raster/fill_color_record.h"
#include "raster/raster_edge.h"

// What a pass has collected: edges by the row in which they begin to matter, and the fills they bound.
//
// Fills are numbered here, and painting works with the numbers: after prepare() a higher number lies nearer
// to the viewer. Painting reads the records of those fills only whose edges are there. While bands are
// painted the table is only read.

struct FiledEdge {
    const RasterEdge* edge;
    uint32_t fill0, fill1;  // numbers; fill1 may be EdgeTable::kNone
    int32_t row, endRow;    // the row in which it begins to matter, and the first one that it does not reach
    int32_t x;              // where it begins
};

// A fill as painting needs it most: small, and in the order of the numbers.
struct ListedFill {
    FillColorRecord* fill;
    ColorQuad color;  // of a solid fill
    uint64_t layerKey;
    uint32_t clip;  // number of the first clip fill, or one of the two below
    uint8_t kind, blendMode;

    static constexpr uint32_t kUnclipped = 0xFFFFFFFF, kChainEnd = 0xFFFFFFFE;
};

// What scanning asks of every fill it meets; kept apart for that reason.
enum FillTrait : uint8_t {
    kCovers = 1,  // whatever lies below it cannot be seen
    kPlain = 2,   // the same, in one colour
    kOn = 4,      // for the scan: it is on
    kNear = 8,    // and where LayerStack keeps it
};

class EdgeTable {
  public:
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    void reset(int32_t topRow, int32_t rowCount);

    void addEdge(const RasterEdge& edge);  // between the top row and the last one
    void addFill(FillColorRecord& fill);   // again after each change of the record
    void prepare();                        // before painting

    // The edges that begin in a row, roughly from left to right; those of the next row follow them in memory.
    const FiledEdge* beginOfRow(int32_t row) const { return edges_.data() + rowStarts_[row - topRow_]; }
    const FiledEdge* endOfRow(int32_t row) const { return edges_.data() + rowStarts_[row - topRow_ + 1]; }
    const FiledEdge* end() const { return edges_.data() + edges_.size(); }
    const std::vector<ListedFill>& fills() const { return fills_; }
    const std::vector<uint8_t>& traits() const { return traits_; }  // FillTrait bits by number

    const ColorQuad* plainColors() const { return plainColors_.data(); }  // of the kPlain ones, by number

  private:
    uint32_t numberOf(FillColorRecord* fill);
    void describe(uint32_t number);
    std::vector<uint32_t> sortFills();
    void sortEdges(const std::vector<uint32_t>& places);

    int32_t topRow_ = 0;
    std::vector<uint32_t> rowSizes_;   // how many edges begin in each row
    std::vector<uint32_t> rowStarts_;  // where they stand in edges_; one more than rows
    std::vector<FiledEdge> edges_, unsortedEdges_;
    std::vector<ListedFill> fills_, listed_;  // sorted, and as they came
    std::vector<uint8_t> traits_;
    std::vector<ColorQuad> plainColors_;
    uint32_t pass_ = 0;  // marks the fills that are listed here
};

#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <vector>

#include "foundation/geometry/rect.h"
#include "raster/fills/fill_color_record.h"
#include "raster/scan/outline_gaps.h"
#include "raster/scan/raster_edge.h"

// What a pass has collected: edges by the block of rows in which they begin to matter, and the fills they
// bound.
//
// Fills are numbered here, and painting works with the numbers: after prepare() a higher number lies nearer
// to the viewer. Painting reads the records of those fills only whose edges are there. While bands are
// painted the table is only read; sorting the edges of a block is left to whoever paints it (EdgeQueue).

// A copy of what painting needs, so that it reads one piece of memory after the other.
struct FiledEdge {
    enum Effect : uint8_t { kToggles, kTogglesBoth, kWindsUp, kWindsDown };
    static Effect windingOf(int direction) {  // without a branch: it cannot be foreseen
        return Effect(kWindsUp + (uint32_t(direction) >> 31));
    }

    int32_t x0, y0, cx, cy, x1, y1;
    uint32_t fill0;       // see EdgeTable::placeOf
    uint32_t fill1 : 29;  // only for kTogglesBoth
    uint32_t effect : 2;
    uint32_t straight : 1;
};

// A fill as painting needs it most: small, and in the order of the numbers.
struct ListedFill {
    FillColorRecord* fill;
    ColorQuad color;  // of a solid fill, as the group below shows it
    uint64_t layerKey;
    uint32_t clip;  // number of the first clip fill, or one of the two below
    uint8_t kind, blendMode;
    bool isGrouped;       // it is painted in blend groups
    bool repeatsByRow;    // over the same opaque colours it leaves the same in every row
    bool isEvenInRow;     // it has one colour there
    uint8_t hiddenGroup;  // the level of the blend group in which it hides what lies below it, or kNoGroup
    uint8_t mode;         // of the only group that does anything to a colour, or 0
    bool isOpaque;        // as a member of that
    uint32_t group;       // which one that is

    static constexpr uint32_t kUnclipped = 0xFFFFFFFF, kChainEnd = 0xFFFFFFFE;
    static constexpr uint8_t kNoGroup = 0xFF;
};

// What scanning asks of every fill it meets; kept apart for that reason.
enum FillTrait : uint8_t {
    kCovers = 1,  // whatever lies below it cannot be seen
    kPlain = 2,   // the same, in one colour
    kOn = 4,      // for the scan: it is on
    kNear = 8,    // and where LayerStack keeps it
    kWound = 16,  // and that its winding is counted; else that is 1
    kMasks = 32,  // others lie in it
};

// What lies between the edges of a pixel row; each kind may hold those before it.
enum class RowKind : uint8_t {
    kOpaque,   // closed areas of one opaque colour
    kLayered,  // some are translucent, or have another colour in the next row
    kAny,
};

class EdgeTable {
  public:
    struct Block {
        std::vector<FiledEdge> edges;  // as they came
        int32_t endRow;                // the first row that none of them reaches
        int32_t slantedEndRow;         // or none that is not upright
        uint8_t changedRows;           // a bit for each row of pixels, the first one lowest
    };

    // Pixels are 1 << pixelShift rows high.
    void reset(int32_t topRow, int32_t rowCount, int pixelShift);

    // Between the top row and the last one.
    void addEdge(const RasterEdge& edge);
    void addClosedEdge(const RasterEdge& edge);      // one of an outline without gaps
    void setBackground() { hasBackground_ = true; }  // the first fill covers all, in one opaque colour
    bool hasBackground() const { return hasBackground_; }
    void addFill(FillColorRecord& fill);  // again after each change of the record
    bool hasFill(const FillColorRecord& fill) const { return fill.pass_ == pass_; }
    bool hasOpenOutlines() const;  // or some that may be
    void removeEdges();            // the fills stay
    // Before painting. Kinds of rows below the simplest are not told apart.
    void prepare(RowKind simplestKind);

    // How long will it take? A shape counts, after its edges, with the pixels that it may cover and the
    // dearest of its fills. Rows between upright edges are copies of the row above; the others are changed.
    void countShape(int64_t pixels, std::span<FillColorRecord* const> fills);
    void findChangedRows();
    int changedRowsIn(int block) const { return std::popcount(blocks_[block].changedRows); }
    int64_t estimateWork(const Rect& pixels) const;  // roughly the nanoseconds of one thread

    int32_t blockRows() const { return 1 << blockShift_; }
    int blockOf(int32_t row) const { return (std::max(row, topRow_) - topRow_) >> blockShift_; }
    int32_t firstRowOf(int block) const { return topRow_ + (block << blockShift_); }
    const Block& block(int index) const { return blocks_[index]; }

    // The number of the fill that an edge names.
    uint32_t placeOf(uint32_t named) const { return places_.empty() ? named : places_[named]; }
    const std::vector<ListedFill>& fills() const { return *fills_; }
    const std::vector<uint8_t>& traits() const { return traits_; }        // FillTrait bits by number
    const ColorQuad* plainColors() const { return plainColors_.data(); }  // of the kPlain ones, by number
    RowKind kindOf(const FiledEdge& edge) const {                         // of a row with only such edges
        const RowKind kind = kinds_[placeOf(edge.fill0)];
        return edge.effect == FiledEdge::kTogglesBoth ? std::max(kind, kinds_[placeOf(edge.fill1)]) : kind;
    }
    bool hasClips() const { return hasClips_; }  // some fill lies in a mask, or is one
    RowKind simplestKind() const { return simplestKind_; }
    // What lies in a mask has the numbers behind the mask's own, up to this one.
    uint32_t endOfMasked(uint32_t mask) const { return maskedEnds_[mask]; }

  private:
    uint32_t numberOf(FillColorRecord* fill) { return fill->pass_ == pass_ ? fill->number_ : list(fill); }
    uint32_t list(FillColorRecord* fill);
    void describe(uint32_t number);
    void sortFills();
    void findKinds();

    static constexpr int kPixelRowsShift = 3;  // a block has eight rows of pixels

    int32_t topRow_ = 0, endRow_ = 0;
    int pixelShift_ = 0, blockShift_ = 0;
    std::vector<Block> blocks_;  // the first blockCount_ of them; the others keep their memory
    int blockCount_ = 0;
    std::vector<ListedFill> listed_;  // as they came, which as a rule is their order
    std::vector<OutlineGaps> gaps_;   // in the outlines of each
    std::vector<ListedFill> sorted_;  // else
    std::vector<uint32_t> places_;    // and where each has gone
    const std::vector<ListedFill>* fills_ = &listed_;
    std::vector<uint8_t> traits_;
    std::vector<ColorQuad> plainColors_;
    std::vector<uint32_t> maskedEnds_;
    std::vector<RowKind> kinds_;  // by number
    RowKind simplestKind_ = RowKind::kAny;
    bool hasBackground_ = false, hasClips_ = false;
    enum Slope { kUpright, kSlanted };
    int64_t crossings_[2] = {};     // of edges with rows, by Slope
    int64_t countedCrossings_ = 0;  // of the slanted edges of shapes that are counted
    // Nanoseconds for all pixels: in shapes whose rows may be copies, in others, and for a sample of each.
    double copiedWork_ = 0, otherWork_ = 0, sampleWork_ = 0;
    uint32_t pass_ = 0;  // marks the fills that are listed here
};

inline void EdgeTable::addEdge(const RasterEdge& e) {
    addClosedEdge(e);
    const int32_t top = std::max(e.y0, topRow_), end = std::min(e.y1, endRow_);
    gaps_[e.fill0->number_].add(e.rule, top, end, e.direction);
    if (e.rule == kToggleBoth && e.fill1) gaps_[e.fill1->number_].add(e.rule, top, end, e.direction);
}

[[gnu::always_inline]] inline void EdgeTable::addClosedEdge(const RasterEdge& e) {
    const FiledEdge::Effect effect = e.rule == kWinding                 ? FiledEdge::windingOf(e.direction)
                                     : e.rule == kToggleBoth && e.fill1 ? FiledEdge::kTogglesBoth
                                                                        : FiledEdge::kToggles;
    const uint32_t fill0 = numberOf(e.fill0),
                   fill1 = effect == FiledEdge::kTogglesBoth ? numberOf(e.fill1) : 0;
    gaps_[fill0].addClosed(e.rule);
    if (effect == FiledEdge::kTogglesBoth) gaps_[fill1].addClosed(e.rule);
    const bool straight = e.straight || e.y1 - e.y0 > RasterEdge::kMaxCurveRows;
    const Slope slope = e.x0 == e.x1 ? kUpright : kSlanted;
    crossings_[slope] += std::min(e.y1 - e.y0, firstRowOf(blockCount_) - topRow_);
    Block& block = blocks_[blockOf(e.y0)];
    block.endRow = std::max(block.endRow, e.y1);
    block.slantedEndRow = std::max(block.slantedEndRow, slope == kSlanted ? e.y1 : INT32_MIN);
    FiledEdge& filed = block.edges.emplace_back();
    filed = {e.x0, e.y0, e.cx, e.cy, e.x1, e.y1, fill0, fill1, effect, straight};
    // The threads that painted the last picture still hold this memory; claim it before it is needed.
    __asm__("prefetchw 256(%0)" : : "r"(&filed));
}

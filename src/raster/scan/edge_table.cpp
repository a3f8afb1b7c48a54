/*
 * Collects the edges and fills of one pass and readies them for painting. After reset() a fill
 * that is new gets the next number, a description in `listed_` and, at the same index, an entry in
 * `gaps_`. prepare() then puts the fills in order of their layer keys and derives traits, mask
 * ranges and row kinds, all indexed by that order, so it has to follow the last change.
 * countShape(), findChangedRows() and estimateWork() foretell from the same edges what painting
 * will cost.
 */
#include "raster/scan/edge_table.h"

#include <atomic>
#include <numeric>
#include <utility>

namespace {

bool repeatsByRow(const FillColorRecord& fill) {
    const auto repeats = fillKinds[fill.kind]->repeatsByRow;
    if (!repeats || !repeats(fill)) return false;
    if (!fill.blendStack) return true;
    const std::vector<BlendGroup>& groups = fill.blendStack->groups;
    return std::none_of(groups.begin(), groups.end(), [](const BlendGroup& g) {
        return g.mode == kBlendAlpha || g.mode == kBlendErase || g.mode == kBlendShader;
    });
}

// In a few modes inside other groups, what is alone in its group looks a little different from what is not.
// There an opaque shape hides none, as those below it still tell which of the two holds.
uint8_t groupHiddenBy(const FillColorRecord& fill) {
    if (!fill.blendStack || fill.kind != kSolidFill || fill.color.alpha != 255) return ListedFill::kNoGroup;
    const std::vector<BlendGroup>& groups = fill.blendStack->groups;
    const auto heedsOthers = [](const BlendGroup& g) {
        return g.mode == kBlendOpaque || g.mode == kBlendOverlay || g.mode == kBlendHardlight;
    };
    if (std::any_of(groups.begin() + 1, groups.end(), heedsOthers)) return ListedFill::kNoGroup;
    // The last group that is not normal is the result. For layer, normal, normal `level` goes 3,
    // 2, 1 and level 0 is returned; with normal groups alone it is kNoGroup.
    size_t level = groups.size();
    while (level > 0 && groups[level - 1].mode == kBlendNormal) --level;  // these have no surface
    return level > 0 ? uint8_t(level - 1) : ListedFill::kNoGroup;
}

// The group that mixes a colour with what lies below, if none of the others does anything to it.
const BlendGroup* mixingGroup(const FillColorRecord& fill) {
    if (!fill.blendStack || fill.kind != kSolidFill || fill.clipChain) return nullptr;
    const BlendGroup* mixing = nullptr;
    for (const BlendGroup& group : fill.blendStack->groups) {
        if (group.mode == kBlendNormal && !group.lut) continue;
        const bool looksAtColors = group.mode >= kBlendLayer && group.mode != kBlendAlpha &&
                                   group.mode != kBlendErase && group.mode != kBlendShader;
        // Translucent members are put together before the group changes their colours.
        if (mixing || !looksAtColors || (group.lut && fill.color.alpha != 255)) return nullptr;
        mixing = &group;
    }
    return mixing;
}

// What a fill costs in nanoseconds: by the pixel where all samples of one are alike, as inside a shape, and
// by the sample where edges cross the pixel.
struct FillWork {
    double pixel, sample;
};

FillWork workOf(const FillColorRecord& fill) {
    if (fill.kind == kNoFill) return {0, 0};
    if (fill.blendStack) return {1, 60};
    if (fill.kind != kSolidFill) return {1, 12};
    return fill.blendMode == kBlendOpaque ? FillWork{0, 0} : FillWork{0.5, 10};
}

}  // namespace

void EdgeTable::reset(int32_t topRow, int32_t rowCount, int pixelShift) {
    static std::atomic<uint32_t> lastPass = 0;
    // One counter serves all tables, and threads may take from it at once. A record stamped by
    // another table or an earlier pass thus does not match `pass_` and needs no clearing.
    pass_ = ++lastPass;
    topRow_ = topRow;
    endRow_ = topRow + rowCount;
    pixelShift_ = pixelShift;
    blockShift_ = pixelShift + kPixelRowsShift;
    // The extra block takes in a last one that is not full, and the row at the very end: with a
    // pixelShift of 2 a block has 32 rows, so 64 rows make 3 blocks and row 64 falls into block 2.
    blockCount_ = (rowCount >> blockShift_) + 1;
    if (int(blocks_.size()) < blockCount_) blocks_.resize(blockCount_);
    listed_.clear();
    gaps_.clear();
    // Needs the new `blockCount_`. Blocks behind it may keep old edges, which are cleared once a
    // later pass counts those blocks in.
    removeEdges();
    hasBackground_ = false;
    copiedWork_ = otherWork_ = sampleWork_ = 0;
}

void EdgeTable::removeEdges() {
    for (int i = 0; i < blockCount_; ++i) {
        blocks_[i].edges.clear();
        blocks_[i].endRow = blocks_[i].slantedEndRow = INT32_MIN;
    }
    std::ranges::fill(gaps_, OutlineGaps());
    crossings_[kUpright] = crossings_[kSlanted] = countedCrossings_ = 0;
}

bool EdgeTable::hasOpenOutlines() const {
    return std::ranges::any_of(gaps_, &OutlineGaps::isOpen);
}

void EdgeTable::addFill(FillColorRecord& fill) {
    if (fill.pass_ == pass_) {
        describe(fill.number_);
    } else {
        list(&fill);
    }
}

uint32_t EdgeTable::list(FillColorRecord* fill) {
    // Stamp and number are set before describe(), which lists the clip fill as well if that is
    // new. Each step of this recursion finds the fills before it already numbered.
    fill->pass_ = pass_;
    fill->number_ = uint32_t(listed_.size());
    listed_.emplace_back().fill = fill;
    gaps_.emplace_back();
    describe(fill->number_);
    return fill->number_;
}

void EdgeTable::describe(uint32_t number) {
    // Refers to the record and not to the list, since numberOf() may add a clip fill below and so
    // move the list in memory.
    FillColorRecord& fill = *listed_[number].fill;
    uint32_t clip = ListedFill::kUnclipped;
    if (fill.clipChain)
        clip = fill.clipChain == FillColorRecord::clipChainEnd() ? ListedFill::kChainEnd
                                                                 : numberOf(fill.clipChain);
    listed_[number] = {&fill,
                       fill.color,
                       fill.layerKey,
                       clip,
                       fill.kind,
                       fill.blendMode,
                       fill.blendStack != nullptr,
                       repeatsByRow(fill),
                       fillKinds[fill.kind]->isEvenInRow && fillKinds[fill.kind]->isEvenInRow(fill),
                       groupHiddenBy(fill),
                       0,
                       fill.color.alpha == 255,
                       0};
    if (const BlendGroup* const group = mixingGroup(fill)) {
        ListedFill& listed = listed_[number];
        // Only the copy is changed. The record keeps its own colour, so describing it again does
        // not apply the lut twice.
        if (group->lut) group->lut->applyToSpan(&listed.color, 1);
        listed.mode = group->mode;
        listed.group = uint32_t(group->id);
    }
}

void EdgeTable::prepare(RowKind simplestKind) {
    simplestKind_ = simplestKind;
    sortFills();
    const std::vector<ListedFill>& all = fills();
    traits_.resize(all.size());
    plainColors_.resize(all.size());
    hasClips_ = false;
    for (size_t i = 0; i < all.size(); ++i) {
        const ListedFill& f = all[i];
        hasClips_ |= f.clip != ListedFill::kUnclipped;
        const bool covers = f.blendMode == kBlendOpaque && f.clip == ListedFill::kUnclipped;
        traits_[i] = !covers ? 0 : f.kind == kSolidFill ? kCovers | kPlain : kCovers;
        plainColors_[i] = {f.color.blue, f.color.green, f.color.red, 255};
    }
    maskedEnds_.assign(all.size(), 0);
    // From the top down, so that the contents of an inner mask are known before it hands them on.
    // If 2 masks 3 and 3 masks 5, then 5 sets maskedEnds_[3] to 6, and 3 passes this 6 on to
    // maskedEnds_[2].
    for (uint32_t i = uint32_t(all.size()); i-- > 0;) {
        const uint32_t mask = all[i].clip;
        if (mask >= ListedFill::kChainEnd) continue;
        // Replaces the bits set above: a mask only bounds others, so its own colour must not count
        // as hiding what lies below.
        traits_[mask] = kMasks;
        maskedEnds_[mask] = std::max({maskedEnds_[mask], maskedEnds_[i], i + 1});
    }
    findKinds();
}

void EdgeTable::findKinds() {
    kinds_.assign(gaps_.size(), RowKind::kAny);
    if (simplestKind_ == RowKind::kAny) return;
    // Over what the target shows, pixels with translucent colours beside a group are rounded in another way.
    const bool mixesGroups = hasBackground_ || std::ranges::none_of(fills(), [](const ListedFill& fill) {
                                 return fill.blendMode != kBlendOpaque && !fill.isGrouped;
                             });
    for (uint32_t i = 0; i < gaps_.size(); ++i) {
        // `gaps_` is in the order of listing, the other lists in that of painting.
        const uint32_t place = placeOf(i);
        const ListedFill& fill = fills()[place];
        const bool isMask = fill.kind == kNoFill && fill.clip != ListedFill::kUnclipped;
        const bool isColor =
            fill.isEvenInRow && fill.clip != ListedFill::kChainEnd && !(traits_[place] & kMasks);
        const bool isLayer = (!fill.isGrouped || (fill.mode && mixesGroups)) && (isMask || isColor);
        if (gaps_[i].isOpen()) continue;
        if (traits_[place] & kPlain) {
            kinds_[place] = RowKind::kOpaque;
        } else if (isLayer) {
            kinds_[place] = RowKind::kLayered;
        }
    }
}

void EdgeTable::countShape(int64_t pixels, std::span<FillColorRecord* const> fills) {
    FillWork dearest{0, 0};
    // Equal if no slanted edge has come since the last shape was counted, hence a shape's edges
    // must be added before this call. The exchange precedes the return for no pixels, or the next
    // shape would answer for these edges.
    bool isCopied = std::exchange(countedCrossings_, crossings_[kSlanted]) == crossings_[kSlanted];
    if (pixels == 0) return;
    for (const FillColorRecord* fill : fills) {
        const FillWork work = workOf(*fill);
        dearest = {std::max(dearest.pixel, work.pixel), std::max(dearest.sample, work.sample)};
        isCopied = isCopied && repeatsByRow(*fill);
    }
    (isCopied ? copiedWork_ : otherWork_) += double(pixels) * dearest.pixel;
    sampleWork_ += double(pixels) * dearest.sample;
}

void EdgeTable::findChangedRows() {
    const int32_t lastSubRow = (1 << pixelShift_) - 1;
    auto mark = [&](int32_t row) {  // a change inside a pixel row changes the next one too
        for (const int32_t changed : {row, row + lastSubRow}) {
            // With 4 rows to a pixel and the top at 0, row 4 gives 4 and 7, both in pixel row 1,
            // while row 5 gives 5 and 8 and marks pixel rows 1 and 2. Rows above the top count as
            // the first.
            const int pixelRow = (std::max(changed, topRow_) - topRow_) >> pixelShift_;
            const int block = pixelRow >> kPixelRowsShift;
            if (block < blockCount_)
                blocks_[block].changedRows |= 1 << (pixelRow & ((1 << kPixelRowsShift) - 1));
        }
    };
    for (int i = 0; i < blockCount_; ++i) blocks_[i].changedRows = 0;
    int32_t slantedEndRow = INT32_MIN;
    for (int i = 0; i < blockCount_; ++i) {
        Block& block = blocks_[i];
        // An edge is filed only where it begins, so the reach of the slanted ones is carried on
        // through the blocks below.
        slantedEndRow = std::max(slantedEndRow, block.slantedEndRow);
        if (slantedEndRow > firstRowOf(i)) {
            block.changedRows = 0xFF;
            continue;
        }
        for (const FiledEdge& edge : block.edges) {
            mark(edge.y0);
            mark(edge.y1);
        }
    }
}

// Where a slanted edge crosses a row, the samples of some pixels are put together from all layers there.
int64_t EdgeTable::estimateWork(const Rect& pixels) const {
    constexpr double kPixel = 0.125, kCrossing = 25, kMostSampleWork = 1000;
    int changedRows = 0;
    for (int i = 0; i < blockCount_; ++i) changedRows += changedRowsIn(i);
    const double rows = pixels.height(), count = rows * pixels.width();
    // Blocks may go past the rectangle: 12 rows of pixels have 2 blocks, and with all 16 bits set
    // the share would be 1.33. The divisions need a rectangle that is not empty.
    const double changed = std::min(changedRows / rows, 1.0);
    const double sampled = std::min(sampleWork_ / count, kMostSampleWork);
    return int64_t(count * kPixel + otherWork_ + double(crossings_[kSlanted]) * (kCrossing + sampled) +
                   changed * (copiedWork_ + double(crossings_[kUpright]) * kCrossing));
}

void EdgeTable::sortFills() {
    auto isLower = [](const ListedFill& a, const ListedFill& b) { return a.layerKey < b.layerKey; };
    places_.clear();
    fills_ = &listed_;
    if (std::is_sorted(listed_.begin(), listed_.end(), isLower)) return;

    std::vector<uint32_t> order(listed_.size());
    std::iota(order.begin(), order.end(), 0);
    // Stable, so that fills with the same layer key stay in the order in which they were listed.
    std::stable_sort(order.begin(), order.end(),
                     [&](uint32_t a, uint32_t b) { return isLower(listed_[a], listed_[b]); });
    places_.resize(order.size());
    // The inverse of `order`: from 2, 0, 1 come places_[2] = 0, places_[0] = 1 and places_[1] = 2.
    for (uint32_t i = 0; i < order.size(); ++i) places_[order[i]] = i;
    sorted_.clear();
    for (uint32_t number : order) {
        ListedFill& fill = sorted_.emplace_back(listed_[number]);
        // Clips were named by listing too. The two markers are the highest values and stay as they
        // are.
        if (fill.clip < ListedFill::kChainEnd) fill.clip = places_[fill.clip];
    }
    fills_ = &sorted_;
}

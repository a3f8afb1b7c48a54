#include "raster/scan/edge_table.h"

#include <atomic>
#include <numeric>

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

}  // namespace

void EdgeTable::reset(int32_t topRow, int32_t rowCount, int blockShift) {
    static std::atomic<uint32_t> lastPass = 0;
    pass_ = ++lastPass;
    topRow_ = topRow;
    blockShift_ = blockShift;
    blockCount_ = (rowCount >> blockShift) + 1;
    if (int(blocks_.size()) < blockCount_) blocks_.resize(blockCount_);
    for (int i = 0; i < blockCount_; ++i) {
        blocks_[i].edges.clear();
        blocks_[i].endRow = INT32_MIN;
    }
    listed_.clear();
    crossings_ = slantedBits_ = 0;
}

void EdgeTable::addFill(FillColorRecord& fill) {
    if (fill.pass_ == pass_) {
        describe(fill.number_);
    } else {
        list(&fill);
    }
}

uint32_t EdgeTable::list(FillColorRecord* fill) {
    fill->pass_ = pass_;
    fill->number_ = uint32_t(listed_.size());
    listed_.emplace_back().fill = fill;
    describe(fill->number_);
    return fill->number_;
}

void EdgeTable::describe(uint32_t number) {
    FillColorRecord& fill = *listed_[number].fill;
    uint32_t clip = ListedFill::kUnclipped;
    if (fill.clipChain)
        clip = fill.clipChain == FillColorRecord::clipChainEnd() ? ListedFill::kChainEnd
                                                                 : numberOf(fill.clipChain);
    listed_[number] = {&fill, fill.color, fill.layerKey, clip, fill.kind, fill.blendMode, repeatsByRow(fill)};
}

void EdgeTable::prepare() {
    sortFills();
    const std::vector<ListedFill>& all = fills();
    traits_.resize(all.size());
    plainColors_.resize(all.size());
    for (size_t i = 0; i < all.size(); ++i) {
        const ListedFill& f = all[i];
        const bool covers = f.blendMode == kBlendOpaque && f.clip == ListedFill::kUnclipped;
        traits_[i] = !covers ? 0 : f.kind == kSolidFill ? kCovers | kPlain : kCovers;
        plainColors_[i] = {f.color.blue, f.color.green, f.color.red, 255};
    }
    maskedEnds_.assign(all.size(), 0);
    for (uint32_t i = uint32_t(all.size()); i-- > 0;) {
        const uint32_t mask = all[i].clip;
        if (mask >= ListedFill::kChainEnd) continue;
        traits_[mask] = kMasks;
        maskedEnds_[mask] = std::max({maskedEnds_[mask], maskedEnds_[i], i + 1});
    }
}

// Solid colours cost next to nothing by the pixel. Between upright edges most rows are copies.
int64_t EdgeTable::estimateWork(int64_t pixels, int scale) const {
    constexpr int64_t kCrossing = 25, kMostLayers = 12;
    int64_t edges = 0, layers = 0;
    for (int i = 0; i < blockCount_; ++i) edges += int64_t(blocks_[i].edges.size());
    for (const ListedFill& fill : fills()) {
        const bool isCopied = fill.repeatsByRow && !slantedBits_;
        layers += fill.kind != kSolidFill && fill.kind != kNoFill && !isCopied;
    }
    const int64_t crossings = slantedBits_ ? crossings_ : std::min(crossings_, 2 * edges * edges * scale);
    return pixels / 8 + pixels * std::min(layers, kMostLayers) + crossings * kCrossing;
}

void EdgeTable::sortFills() {
    auto isLower = [](const ListedFill& a, const ListedFill& b) { return a.layerKey < b.layerKey; };
    places_.clear();
    fills_ = &listed_;
    if (std::is_sorted(listed_.begin(), listed_.end(), isLower)) return;

    std::vector<uint32_t> order(listed_.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(),
                     [&](uint32_t a, uint32_t b) { return isLower(listed_[a], listed_[b]); });
    places_.resize(order.size());
    for (uint32_t i = 0; i < order.size(); ++i) places_[order[i]] = i;
    sorted_.clear();
    for (uint32_t number : order) {
        ListedFill& fill = sorted_.emplace_back(listed_[number]);
        if (fill.clip < ListedFill::kChainEnd) fill.clip = places_[fill.clip];
    }
    fills_ = &sorted_;
}

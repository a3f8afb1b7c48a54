/*
 * Gathers the edges and fills of shapes, in sub-pixels, into an edge table that is painted later.
 * setTarget() fixes the clip and the scale, reset() sizes the table by them, and addEdges() then
 * takes the shapes from back to front. A layer counter gives the fills their order: its upper half
 * tells shapes apart, the lower half of a key the fills within one. Edges beyond the left or right
 * of the clip are replaced by upright ones, until fileOpenOutlines() finds that the real ones are
 * needed.
 */
#include "raster/raster.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "foundation/geometry/matrix.h"
#include "raster/scan/band_painter.h"

namespace {

constexpr Rect kNoBounds = {INT32_MAX, 0, INT32_MAX, 0};
constexpr uint64_t kLayer = uint64_t{1} << 32;  // from one shape to the next, in layer keys

[[gnu::always_inline]] inline Rect boundsOfBoth(const Rect& a, const Rect& b) {
    return {std::min(a.xmin, b.xmin), std::max(a.xmax, b.xmax), std::min(a.ymin, b.ymin),
            std::max(a.ymax, b.ymax)};
}

bool isInvisible(const FillColorRecord* fills) {
    if (!fills) return false;
    for (const FillColorRecord* f = fills; f; f = f->nextFill)
        if (f->kind != kSolidFill || f->color.alpha != 0) return false;
    return true;
}

// What masks by its alpha hides all where it has none.
bool hidesBelow(const BlendGroupStack* groups) {
    return groups && std::ranges::count(groups->groups, kBlendAlpha, &BlendGroup::mode);
}

// The groups as the fills of one shape keep them.
std::shared_ptr<const BlendGroupStack> groupsOfShape(BlendGroupStack* groups) {
    // Later shapes of this group get an own group inside it, so that they are told apart from this one.
    if (groups->groups.back().mode != kBlendNormal && groups->groups.size() < BlendGroupStack::kMaxGroups)
        groups->groups.emplace_back();
    // A copy, because `groups` goes on changing with later shapes while these fills need it as it
    // is now, with any group just added.
    return std::make_shared<BlendGroupStack>(*groups);
}

// Whether the outermost group blends otherwise than by covering what lies below.
bool readsBelow(const BlendGroupStack& groups) {
    const auto isBlended = [](const BlendGroup& group) { return group.mode > kBlendNormal; };
    const auto outermost = std::find_if(groups.groups.begin(), groups.groups.end(), isBlended);
    return outermost != groups.groups.end() && outermost->mode != kBlendLayer;
}

}  // namespace

Raster::Raster(WorkerPool* workers) : workers_(workers), bounds_(kNoBounds) {
    for (RasterEdge& e : backgroundEdges_) {
        e.fill0 = &backgroundFill_;
        e.straight = true;
        e.rule = kToggleFirst;
    }
    backgroundEdges_[0].next = &backgroundEdges_[1];
    painters_.push_back(std::make_unique<BandPainter>(*this));
}

Raster::~Raster() = default;

void Raster::setTarget(RasterTarget* target, const Rect* clip, int antialiasScale) {
    assert(client && "the client comes first");
    movieVersion_ = client->movieVersion();
    maxFillDepth_ = movieVersion_ < 8 ? 12 : 24;
    if (antialiasScale) scale_ = antialiasScale;
    target_ = target;
    if (target) {
        pixelFormat_ = target->pixelFormat();
        clipPx_ = {0, target->width(), 0, target->height()};
        if (clip) clipPx_.intersect(*clip, &clipPx_);
    } else if (clip) {
        clipPx_ = *clip;
    }
    clipSub_ = clipPx_;
    scaleRectToSubpixels(&clipSub_);
}

void Raster::reset() {
    const int32_t rows = std::max(clipSub_.ymax - clipSub_.ymin, 0), endRow = clipSub_.ymin + rows;
    table_.reset(clipSub_.ymin, rows, scale_ >> 1);
    left_.reset(clipSub_.xmin - scale_, clipSub_.ymin, endRow);
    right_.reset(clipSub_.xmax + scale_, clipSub_.ymin, endRow);
    lists_.clear();
    hasSideOutlines_ = false;
    bounds_ = kNoBounds;
    isEmpty_ = true;
    hasEdges_ = false;
    layerCounter_ = 0;
    gpuPass_ = nullptr;
}

bool Raster::reachesRowsOf(const RasterEdge& e) const {
    // The last test drops level edges and those with their ends swapped.
    return e.y0 <= clipSub_.ymax && e.y1 > clipSub_.ymin && e.y0 < e.y1;
}

// The steps along flat curves lead beyond their points.
inline Raster::Side Raster::sideOf(int32_t xmin, int32_t xmax, bool straight) const {
    // At scale 4 with the clip starting at 0, a straight edge that reaches to -5 is left of it (-5
    // + 4 < 0), but a curve 10 wide that reaches as far is not (-5 + 14 = 9).
    const int32_t stray = straight ? scale_ : scale_ + xmax - xmin;
    return xmax + stray < clipSub_.xmin   ? Side::kLeft
           : xmin - stray > clipSub_.xmax ? Side::kRight
                                          : Side::kInside;
}

inline void Raster::addEdge(const RasterEdge& e, Rect* bounds) {
    if (!reachesRowsOf(e)) return;
    const int32_t xmin = std::min({e.x0, e.cx, e.x1}), xmax = std::max({e.x0, e.cx, e.x1});
    *bounds = boundsOfBoth(*bounds, {xmin, xmax, e.y0, e.y1});
    const Side side = sideOf(xmin, xmax, e.straight);
    if (side == Side::kInside) [[likely]] {
        table_.addEdge(e);
    } else {
        (side == Side::kLeft ? left_ : right_).add(e);
        hasSideEdges_ = hasSideOutlines_ = true;
    }
}

// Of a closed run that lies on one side of the clip, or not beyond its sides. False: its edges have to be
// looked at one by one.
bool Raster::addWhole(const EdgeRun& run, Rect* bounds) {
    if (!run.isClosed()) return false;
    const Rect area = run.bounds();
    // No row is touched, so the run is dealt with and leaves the bounds alone.
    if (area.ymin > clipSub_.ymax || area.ymax <= clipSub_.ymin) return true;
    const int32_t stray = scale_ + area.xmax - area.xmin;
    const bool isBeside = (area.xmax + stray < clipSub_.xmin) | (area.xmin - stray > clipSub_.xmax);
    if (!isBeside && (area.xmin < clipSub_.xmin || area.xmax > clipSub_.xmax)) return false;
    *bounds = boundsOfBoth(*bounds, area);
    hasSideOutlines_ |= isBeside;
    // For a run beside the clip the loop starts at its end and files nothing; hasSideOutlines_
    // remembers that something was left out.
    for (const RasterEdge* e = isBeside ? run.after() : run.first(); e != run.after(); e = e->next)
        if (reachesRowsOf(*e)) table_.addClosedEdge(*e);
    return true;
}

Rect Raster::addEdgeList(RasterEdge* edges) {
    Rect bounds = {INT32_MAX, INT32_MIN, INT32_MAX, INT32_MIN};
    const RasterEdge* e = edges;
    for (const FillColorRecord* fill = nullptr; e && e->fill0;) {
        if (fill != e->fill0) {
            fill = e->fill0;
            const EdgeRun& run = fill->edgeRun;
            // A run is tried as a whole only from its first edge, since after() skips all of it.
            if (run.first() == e && addWhole(run, &bounds)) {
                e = run.after();
                continue;
            }
        }
        addEdge(*e, &bounds);
        e = e->next;
    }
    // Edges beside the clip went to the two outlines instead. What these make of them is filed
    // now, as upright edges, before the next list begins.
    if (std::exchange(hasSideEdges_, false)) {
        for (SideOutline* outline : {&left_, &right_})
            outline->finish([this](const RasterEdge& upright) { table_.addEdge(upright); });
    }
    bounds_ = boundsOfBoth(bounds_, bounds);
    // The walk stopped at an edge without a fill. It is reported and the list is not remembered,
    // so fileOpenOutlines() will not go through it.
    if (e) {
        client->reportEdgeWithoutFill();
        return bounds;
    }
    if (edges) hasEdges_ = true;
    // Still inverted: no edge reached the clip's rows, so this list gives nothing to paint.
    if (bounds.ymin > bounds.ymax) return bounds;
    isEmpty_ = false;
    // Only the pointer is kept, so the edges must live, and stay linked, until reset().
    lists_.push_back(edges);
    return bounds;
}

// A fill that is open somewhere is painted up to the next edge on its right, whichever that is and however
// far away.
void Raster::fileOpenOutlines() {
    if (!std::exchange(hasSideOutlines_, false) || !table_.hasOpenOutlines()) return;
    // Starts over with the real edges, wherever they lie, from all lists kept since reset().
    table_.removeEdges();
    for (const RasterEdge* e : lists_) {
        for (; e && e->fill0; e = e->next)
            if (reachesRowsOf(*e)) table_.addEdge(*e);
    }
}

uint64_t Raster::addEdges(RasterEdge* edges, FillColorRecord* fills, FillColorRecord* clip,
                          BlendGroupStack* groups) {
    if (isInvisible(fills) && !hidesBelow(groups)) return 1;
    if (groups && groups->groups.empty()) groups = nullptr;
    std::shared_ptr<const BlendGroupStack> stack;
    if (groups) {
        groups->groups.back().id = layerCounter_ / kLayer;
        if (fills) stack = groupsOfShape(groups);
        hasBlendGroups_ = true;
        if (readsBelow(*groups)) beginGpuPass();
    }
    for (FillColorRecord* f = fills; f; f = f->nextFill) {
        f->clipChain = clip;
        // Keeps the fill's place within its shape and replaces the shape's part, so that a fill
        // can be added again: with the counter at 5 layers, a key of 3 layers + 2 becomes 5 layers
        // + 2.
        f->layerKey = layerCounter_ + f->layerKey % kLayer;
        f->blendStack = stack;
        f->pixelKey = FillColorRecord::kNoPixel;
        if (f->kind == kLcdGlyphFill) {
            hasBlendGroups_ = true;
            beginGpuPass();
        }
        const FillKind& kind = *fillKinds[f->kind];
        f->chooseSpanProcs();
        if (kind.joinPass) kind.joinPass(*f);
        if (stack) {
            f->blendMode = kBlendNormal;
            if (kind.blendedRun) f->colorRunProc = kind.blendedRun;
        }
        shapeFills_.push_back(f);
    }
    // Drawings chain their newest fill first. Listed from back to front, they need no sorting later.
    auto isNotHigher = [](const FillColorRecord* a, const FillColorRecord* b) {
        return a->layerKey <= b->layerKey;
    };
    // Keys 3, 2, 1 turn into 1, 2, 3. A list that does not fall strictly, such as 3, 1, 2, is left
    // as it is.
    if (std::adjacent_find(shapeFills_.begin(), shapeFills_.end(), isNotHigher) == shapeFills_.end())
        std::reverse(shapeFills_.begin(), shapeFills_.end());
    // A single one without masks is listed with its first edge inside the clip, if there is any.
    for (FillColorRecord* f : shapeFills_) {
        if (clip || shapeFills_.size() > 1 || table_.hasFill(*f)) table_.addFill(*f);
    }
    // Last: fills that were painted before still name the masks of that time.
    table_.countShape(pixelsIn(addEdgeList(edges)), shapeFills_);
    shapeFills_.clear();
    return layerCounter_ += kLayer;
}

uint64_t Raster::advanceLayer(BlendGroupStack* groups) {
    // Keeps the group's number in step with the counter, as addEdges() does, though no edges are
    // added.
    if (groups && !groups->groups.empty()) groups->groups.back().id = layerCounter_ / kLayer;
    return layerCounter_ += kLayer;
}

void Raster::setBackground(uint8_t blue, uint8_t green, uint8_t red) {
    backgroundFill_.releaseCache();
    backgroundFill_.color = {blue, green, red, 255};
    // addEdges() adds the layer counter to this, so the background is the lowest only if it comes
    // before the shapes, right after reset().
    backgroundFill_.layerKey = 0;
    backgroundFill_.chooseSpanProcs();
    // One upright edge on each side of the clip: the left one turns the fill on, the right one
    // off.
    for (int side = 0; side < 2; ++side) {
        RasterEdge& e = backgroundEdges_[side];
        e.x0 = e.cx = e.x1 = side ? clipSub_.xmax : clipSub_.xmin;
        e.y0 = clipSub_.ymin;
        e.y1 = clipSub_.ymax;
        e.cy = (e.y0 + e.y1) / 2;
    }
    addEdges(backgroundEdges_, &backgroundFill_, nullptr, nullptr);
    table_.setBackground();
}

std::optional<Rect> Raster::surroundings() const {
    constexpr int32_t kMargin = 64;  // pixels
    if (!target_) return {};
    Rect area{-kMargin, target_->width() + kMargin, -kMargin, target_->height() + kMargin};
    scaleRectToSubpixels(&area);
    return area;
}

int64_t Raster::pixelsIn(const Rect& bounds) const {
    // In 64 bits, because a list that reached no row comes with the limits INT32_MAX and
    // INT32_MIN, whose difference would overflow; here it is negative and counts as 0. An area of
    // 40 by 20 sub-pixels at scale 4 is 800 / 16 = 50 pixels.
    const int64_t width =
                      std::min(bounds.xmax, clipSub_.xmax) - int64_t(std::max(bounds.xmin, clipSub_.xmin)),
                  height =
                      std::min(bounds.ymax, clipSub_.ymax) - int64_t(std::max(bounds.ymin, clipSub_.ymin));
    return width > 0 && height > 0 ? width * height / (scale_ * scale_) : 0;
}

void Raster::scaleRectToSubpixels(Rect* r) const {
    *r = {r->xmin * scale_, r->xmax * scale_, r->ymin * scale_, r->ymax * scale_};
}

void Raster::scaleRectToPixels(Rect* r) const {
    // Half the scale is its binary logarithm for 1, 2 and 4 only. The shift rounds down, also
    // below 0 (-3 at scale 4 becomes -1), so a rectangle that does not end on whole pixels loses
    // the part beyond them on its right and at its bottom.
    const int shift = scale_ >> 1;
    *r = {r->xmin >> shift, r->xmax >> shift, r->ymin >> shift, r->ymax >> shift};
}

void Raster::scalePointToSubpixels(Point* p) const {
    *p = {p->x * scale_, p->y * scale_};
}

void Raster::scalePointToPixels(Point* p) const {
    const int shift = scale_ >> 1;
    *p = {p->x >> shift, p->y >> shift};
}

void Raster::unscaleMatrix(const Matrix& in, Matrix* out) const {
    *out = in;
    if (scale_ == 1) return;
    Matrix unscale;
    if (client->version8RulesApply()) {
        unscale.setScaleFloat(1.0f / scale_, 1.0f / scale_);
    } else {
        // 0x10000 is 1 in 16.16 fixed point, so scale 4 gives 0x4000, a quarter.
        unscale.setScale(0x10000 / scale_, 0x10000 / scale_);
    }
    out->concat(unscale, out);
}

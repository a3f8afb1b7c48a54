/*
 * Maps a font's y to a pixel y through a list of edges with known places, joined by straight
 * lines. BlueZones works out once, for one scale, where the flat edges of its zones land.
 * HintMap::build asks it for the edges of each stem, inserts the captured stems and then the
 * others, and moves the free ones to pixel rows. The slopes between neighbours come last, because
 * they are taken from the final places, and map reads both. stemDarkening stands apart: it only
 * computes an amount, which callers apply.
 */
#include "fonts/cff/hints.h"

namespace fonts::cff {
namespace {

// These two differences of top and bottom mark a stem with a single edge; with other negative
// widths edgesOf just swaps the edges.
constexpr Fix16 kGhostBottomWidth = -21 * kOne, kGhostTopWidth = -20 * kOne;
// The limit is just under half a pixel, so that a top edge already on a whole row does not round
// up to the next.
constexpr Fix16 kBoost = kOne * 6 / 10, kMaxBoost = kOne / 2 - 1;

}  // namespace

BlueZones::BlueZones(const CffPrivate& values, Fix16 yScale, Fix16 topRise)
    : scale(yScale), values_(values), topRise_(topRise) {
    Fix16 tallest = 0;
    const auto addZones = [&](const std::vector<Fix16>& edges, size_t bottomZones) {
        for (size_t i = 0; i + 1 < edges.size(); i += 2) {
            if (edges[i + 1] < edges[i]) continue;
            // The first pair of blueValues is a bottom zone and the later ones are top zones;
            // SIZE_MAX makes every pair of otherBlues a bottom zone.
            const bool isBottom = i / 2 < bottomZones;
            const Fix16 rise = isBottom ? 0 : topRise;
            zones_.push_back({edges[i] + rise, edges[i + 1] + rise, isBottom});
            tallest = std::max(tallest, edges[i + 1] - edges[i]);
        }
    };
    addZones(values.blueValues, 1);
    addZones(values.otherBlues, SIZE_MAX);

    // At small sizes overshoots vanish, and the zones are rounded outward to make up for it.
    const Fix16 blueScale = std::min(values.blueScale, fix16Div(kOne, tallest));
    suppressOvershoot_ = scale < blueScale;
    // At half of blueScale the boost is 0.6 * 0.5 = 0.3 pixels, which takes a top edge at 5.3 to
    // row 6 instead of 5. It fades to 0 as the scale nears blueScale.
    const Fix16 boost =
        suppressOvershoot_ ? std::min(kMaxBoost, fix16Mul(kBoost, kOne - fix16Div(scale, blueScale))) : 0;
    for (Zone& zone : zones_)
        zone.dsFlat = roundToWhole(fix16Mul(flatEdge(zone), scale) + (zone.isBottomZone ? -boost : boost));
}

// The family's edge where that is less than a pixel away, so that its styles line up.
Fix16 BlueZones::flatEdge(const Zone& zone) const {
    const Fix16 own = zone.isBottomZone ? zone.top : zone.bottom;
    // The distance starts at one pixel in the font's units and shrinks with each better edge, so
    // the nearest one wins and an edge a full pixel away is refused.
    Fix16 best = own, distance = fix16Div(kOne, scale);
    const auto consider = [&](Fix16 edge) {
        if (magnitude(edge - own) >= distance) return;
        distance = magnitude(edge - own);
        best = edge;
    };
    const std::vector<Fix16>&family = values_.familyBlues, &others = values_.familyOtherBlues;
    if (zone.isBottomZone) {
        for (size_t i = 1; i < others.size(); i += 2) consider(others[i]);
        if (family.size() > 1) consider(family[1]);
    } else {
        // The zone's own edge was raised when it was stored, so the family's edge must be raised
        // too before the two are compared.
        for (size_t i = 2; i < family.size(); i += 2) consider(family[i] + topRise_);
    }
    return best;
}

StemEdges BlueZones::edgesOf(Stem stem) const {
    const auto edge = [&](Fix16 y) { return StemEdge{y, fix16Mul(y, scale), scale}; };
    // A stem with bottom 21 and top 0 is a lone bottom edge at 0; one with bottom 720 and top 700
    // is a lone top edge at 720.
    if (stem.top - stem.bottom == kGhostBottomWidth) return {edge(stem.top), {}};
    if (stem.top - stem.bottom == kGhostTopWidth) return {{}, edge(stem.bottom + topRise_)};
    StemEdges pair = {edge(std::min(stem.bottom, stem.top)),
                      edge(std::max(stem.bottom, stem.top) + topRise_)};
    pair.top->isPairTop = true;
    return pair;
}

bool BlueZones::capture(StemEdges& edges) const {
    for (const Zone& zone : zones_) {
        // Bottom zones look only at bottom edges and top zones only at top edges. The first zone
        // that fits decides, blueValues before otherBlues.
        const std::optional<StemEdge>& edge = zone.isBottomZone ? edges.bottom : edges.top;
        if (!edge || edge->csCoord < zone.bottom - values_.blueFuzz ||
            edge->csCoord > zone.top + values_.blueFuzz)
            continue;
        const Fix16 overshoot = zone.isBottomZone ? zone.top - edge->csCoord : edge->csCoord - zone.bottom;
        Fix16 place = suppressOvershoot_ ? zone.dsFlat : roundToWhole(edge->dsCoord);
        if (!suppressOvershoot_ && overshoot >= values_.blueShift)
            place = zone.isBottomZone ? std::min(place, zone.dsFlat - 1) : std::max(place, zone.dsFlat + 1);
        // Both edges move by the same amount, so the stem keeps its width even though only one
        // edge lies in the zone.
        const Fix16 move = place - edge->dsCoord;
        for (std::optional<StemEdge>* moved : {&edges.bottom, &edges.top}) {
            if (!*moved) continue;
            (*moved)->dsCoord += move;
            (*moved)->locked = true;
        }
        return true;
    }
    return false;
}

void HintMap::build(std::span<const Stem> stems, const HintMask& mask, const BlueZones& zones) {
    edges_.clear();
    // Captured stems come first, and so win where stems overlap.
    for (const bool captured : {true, false}) {
        for (size_t i = 0; i < std::min(stems.size(), kMaxStems); ++i) {
            // The edges are made anew in each pass, because capture changes the ones it is given.
            StemEdges edges = zones.edgesOf(stems[i]);
            if (mask[i] && zones.capture(edges) == captured) insert(edges);
        }
    }
    for (size_t first = 0, last; first < edges_.size(); first = last + 1) {
        // A pair moves as one. Its top directly follows its bottom, since insert lets nothing in
        // between.
        last = first + (first + 1 < edges_.size() && edges_[first + 1].isPairTop);
        if (!edges_[first].locked) snap(first, last);
    }
    for (size_t i = 1; i < edges_.size(); ++i) {
        StemEdge &below = edges_[i - 1], &above = edges_[i];
        // Stems may touch at one height, where there is no slope to take. The highest edge keeps
        // the plain scale that edgesOf gave it.
        if (above.csCoord != below.csCoord)
            below.scale = fix16Div(above.dsCoord - below.dsCoord, above.csCoord - below.csCoord);
    }
}

// A stem that would overlap another, in the font or on the screen, is left out.
void HintMap::insert(const StemEdges& stem) {
    const StemEdge &first = stem.bottom ? *stem.bottom : *stem.top,
                   &last = stem.top ? *stem.top : *stem.bottom;
    auto above =
        std::ranges::find_if(edges_, [&](const StemEdge& edge) { return edge.csCoord > first.csCoord; });
    // If the next edge up is the top of a pair, the new stem would begin inside that pair.
    if (above != edges_.end() &&
        (last.csCoord > above->csCoord || above->isPairTop || above->dsCoord < last.dsCoord))
        return;
    if (above != edges_.begin() && above[-1].dsCoord > first.dsCoord) return;
    // The upper edge goes in first, so that the iterator to it is also the place for the lower
    // one.
    above = edges_.insert(above, last);
    if (&first != &last) edges_.insert(above, first);
}

// The shortest move that puts one of the stem's edges on a pixel row and does not pass a neighbour.
void HintMap::snap(size_t first, size_t last) {
    const Fix16 low = edges_[first].dsCoord, high = edges_[last].dsCoord;
    const auto fraction = [](Fix16 y) { return y & (kOne - 1); };
    // Edges at 2.3 and 3.9 can go up by 0.1 or down by 0.3; going up makes them 2.4 and 4.
    const Fix16 up = std::min(fraction(-low), fraction(-high)),
                down = std::min(fraction(low), fraction(high));
    const bool roomAbove = last + 1 == edges_.size() || edges_[last + 1].dsCoord >= high + up;
    const bool roomBelow = first == 0 || edges_[first - 1].dsCoord <= low - down;
    // A tie goes up. Without room on either side the stem stays between the rows.
    const Fix16 move = roomBelow && (!roomAbove || down < up) ? -down : roomAbove ? up : 0;
    for (size_t i = first; i <= last; ++i) edges_[i].dsCoord += move;
}

Fix16 HintMap::map(Fix16 y) const {
    if (edges_.empty()) return fix16Mul(y, scale_);
    // Where edges share a height this finds the last of them, the one whose scale leads upward.
    // With edges 0 at 0 and 512 at 8 pixels the slope is 1/64, and 256 lands at 4.
    const auto above = std::ranges::upper_bound(edges_, y, {}, &StemEdge::csCoord);
    const bool belowAll = above == edges_.begin();
    const StemEdge& edge = belowAll ? *above : above[-1];
    return fix16Mul(y - edge.csCoord, belowAll ? scale_ : edge.scale) + edge.dsCoord;
}

// A stem of 0.5, 1, 1.667 and 2.333 pixels gains 0.5, 0.333, 0.333 and nothing; all here is in thousandths.
Fix16 stemDarkening(Frac fontMatrixEntry, Fix16 ppem, Fix16 stemWidth) {
    constexpr Fix16 kUsualStem = 75 * kOne, kSmallestSize = 4 * kOne;
    const Fix16 emRatio = fracMul(1000 * kOne, fontMatrixEntry);
    // Keeps the division at the end away from a ratio near 0.
    if (emRatio < kOne / 100) return 0;
    ppem = std::max(ppem, kSmallestSize);
    const Fix16 stem = stemWidth > 0 ? fix16Mul(stemWidth, emRatio) : kUsualStem;
    // A stem of 75 at 12 pixels per em covers 900 thousandths of a pixel. The gain is then 667 /
    // 12 - 75 / 3, about 30.6 thousandths of the em.
    const int onScreen = fix16Mul(stem, ppem) / kOne;
    const auto perEm = [&](int pixels) { return fix16Div(pixels * kOne, ppem); };
    const Fix16 gain = onScreen < 500    ? perEm(500)
                       : onScreen < 1000 ? perEm(667) - stem / 3
                       : onScreen < 1667 ? perEm(333)
                       : onScreen < 2333 ? perEm(1167) - stem / 2
                                         : 0;
    // Half of the gain goes to each side, and the ratio turns it back into the font's units: about
    // 15.3 in the example where the matrix is one thousandth.
    return fix16Div(gain, 2 * emRatio);
}

}  // namespace fonts::cff

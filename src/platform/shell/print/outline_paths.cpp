/*
 * Turns loose edges into closed outlines and writes them as PostScript paths. printOutlines
 * gathers the edges of each fill, orders the fills by layer, lets writeOutlines chain the curves
 * by their end points and then has the caller paint the path. MaskOutline gathers the edges of
 * many objects first and writes them as one clip. Under the even-odd rule a curve may be turned
 * round to fit the chain; under the winding rule its direction carries meaning and is kept.
 */
#include "platform/shell/print/outline_paths.h"

#include <algorithm>
#include <unordered_map>

#include "display/drawing/outline_drawing.h"
#include "platform/shell/print/postscript.h"
#include "raster/fills/fill_color_record.h"

namespace {

QuadCurve curveOf(const RasterEdge& edge) {
    return {edge.x0, edge.y0, edge.cx, edge.cy, edge.x1, edge.y1, edge.straight};
}

// Curves, by the points where an outline can go on with them. The first in the list go first.
class OpenCurves {
  public:
    OpenCurves(const std::vector<QuadCurve>& curves, bool bothWays) : curves_(curves), taken_(curves.size()) {
        // Filled from the last curve to the first, as takeFrom takes from the back: of several
        // curves at one point the earliest goes first.
        for (size_t i = curves.size(); i-- > 0;) {
            if (bothWays) ends_[key(curves[i].end())].push_back({i, true});
            ends_[key(curves[i].start())].push_back({i, false});
        }
    }

    // One that runs away from the point, turned round if need be.
    bool takeFrom(Point point, QuadCurve* curve) {
        const auto found = ends_.find(key(point));
        if (found == ends_.end()) return false;
        for (std::vector<End>& ends = found->second; !ends.empty();) {
            const End end = ends.back();
            // An entry is dropped even if its curve was already taken from the other end, so none
            // is looked at twice.
            ends.pop_back();
            if (!take(end.curve, curve)) continue;
            if (end.isLast) curve->reverse();
            return true;
        }
        return false;
    }
    bool takeFirst(QuadCurve* curve) {
        while (first_ < curves_.size())
            if (take(first_++, curve)) return true;
        return false;
    }

  private:
    struct End {
        size_t curve;
        bool isLast;
    };
    // x in the upper half, y in the lower. The cast of y to 32 bits keeps a negative sign out of
    // x: (1, -1) gives 0x00000001FFFFFFFF.
    static uint64_t key(Point p) { return uint64_t(uint32_t(p.x)) << 32 | uint32_t(p.y); }

    bool take(size_t i, QuadCurve* curve) {
        if (taken_[i]) return false;
        taken_[i] = true;
        *curve = curves_[i];
        return true;
    }

    // Only a reference, so the list must stay unchanged while curves are taken.
    const std::vector<QuadCurve>& curves_;
    std::vector<bool> taken_;
    std::unordered_map<uint64_t, std::vector<End>> ends_;
    size_t first_ = 0;
};

// Writes the outlines that reach into `page` and answers what they cover. Where their direction counts they
// are not turned round.
Rect writeOutlines(const std::vector<QuadCurve>& curves, bool mayTurn, const Rect& page, PostScript& out) {
    OpenCurves open(curves, mayTurn);
    Rect area;
    std::vector<QuadCurve> outline;
    // Each round follows one chain until nothing goes on from its end. With A to B, C to B and C
    // to A, the second is turned to B to C and the triangle closes; if turning is not allowed, the
    // first chain ends at B.
    for (QuadCurve curve; open.takeFirst(&curve);) {
        Rect covered;
        outline.clear();
        do {
            Rect extents;
            curve.getExtents(&extents);
            covered.unionWith(extents, &covered);
            outline.push_back(curve);
        } while (open.takeFrom(curve.end(), &curve));
        // Judged by the whole chain, not by single curves: an outline that surrounds the page is
        // kept although no curve of it may cross the page.
        if (!covered.intersects(page)) continue;
        area.unionWith(covered, &area);
        out.moveTo(outline[0].start());
        for (const QuadCurve& part : outline) part.isLine ? out.lineTo(part.end()) : out.curveTo(part);
    }
    out.closePath();
    return area;
}

struct FillOutlines {
    const FillColorRecord* fill;
    bool isWinding;
    int lineWidth;
    std::vector<QuadCurve> curves;
};

std::vector<FillOutlines> sortByFill(const RasterEdge* edges) {
    std::vector<FillOutlines> sorted;
    std::unordered_map<const FillColorRecord*, size_t> places;
    for (const RasterEdge* edge = edges; edge; edge = edge->next) {
        // An edge between two fills borders both, so each gets a copy and its outline has no gap.
        for (const FillColorRecord* fill : {edge->fill0, edge->fill1}) {
            if (!fill) continue;
            const auto [place, isNew] = places.try_emplace(fill, sorted.size());
            // Rule and line width are taken from the fill's first edge and hold for all its
            // curves.
            if (isNew) sorted.push_back({fill, edge->rule == kWinding, edge->strokeWidth, {}});
            sorted[place->second].curves.push_back(curveOf(*edge));
        }
    }
    // Lower layers are printed first; within a layer the order of first appearance stays. Sorting
    // must wait until all edges are placed, as `places` holds positions in the unsorted list.
    std::ranges::stable_sort(sorted, {},
                             [](const FillOutlines& outlines) { return outlines.fill->layerKey; });
    return sorted;
}

}  // namespace

void printOutlines(const RasterEdge* edges, const Rect& page, PostScript& out, const PaintPath& paint) {
    for (const auto& [fill, isWinding, lineWidth, curves] : sortByFill(edges)) {
        out.nonZeroWinding = isWinding;
        out.newPath(lineWidth ? PostScript::Use::kStroke : PostScript::Use::kFill);
        Rect reached = page;
        // The middle of a line may lie beside the page while its edge still reaches in, so the
        // page is widened for the test.
        reached.outset(lineWidth + 1);
        const Rect area = writeOutlines(curves, !isWinding, reached, out);
        if (!area.isEmpty()) paint(*fill, area, lineWidth);
    }
}

// Scripts draw in either direction, and mirrored objects turn it round. Where the parts of a mask overlap
// they must not cancel each other, so all outlines run the same way.
void MaskOutline::add(const RasterEdge* edges) {
    // Marks where this object's curves begin, as only they may be reversed below.
    const size_t first = curves_.size();
    for (const RasterEdge* edge = edges; edge; edge = edge->next) {
        if (edge->fill1) continue;  // inside
        curves_.push_back(curveOf(*edge));
        isWinding_ |= edge->rule == kWinding;
    }
    // Turning each curve without changing their order is enough, since writeOutlines links them by
    // their points.
    if (isJoined_ && runBackward(edges))
        std::for_each(curves_.begin() + ptrdiff_t(first), curves_.end(), [](QuadCurve& c) { c.reverse(); });
}

void MaskOutline::clip(const Rect& page, PostScript& out) const {
    out.newPath(PostScript::Use::kClip);
    out.nonZeroWinding = isWinding_;
    // Under the winding rule turning is forbidden here, or it could undo the common direction that
    // add has set up.
    writeOutlines(curves_, !isWinding_, page, out);
    out.clip();
}

/*
 * Moves the thin strokes of an outline onto the sample grid, first the level ones and then the
 * upright ones. findContours splits the outline and groups what lies inside each outermost
 * contour. A StemFitter then collects straight edges, pairs them into stems, chooses a sample for
 * each stem and moves its two edges. The points in between follow by interpolation. Distances are
 * measured on an untouched copy, so moves already made don't disturb later steps.
 */
#include "text/classic/aa/outline_fitting.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace {

// Pieces that deviate by less than an eighth of a sample count as straight, and edges that near to
// each other as one.
constexpr float kSamePlace = 0.125f;
constexpr size_t kMostPoints = 4096;  // more is no character, and the search grows with their square

using Axis = float OutlinePoint::*;

struct Contour {
    size_t begin, end;  // its points
    float left, right, bottom, top;
    bool anticlockwise;
    size_t component;  // the outermost contour around it

    float area() const { return (right - left) * (top - bottom); }
    bool contains(const Contour& c) const {
        return left <= c.left && right >= c.right && bottom <= c.bottom && top >= c.top;
    }
};

// The sum is twice the signed area, positive for an anticlockwise contour while y runs up: the
// unit square from (0, 0) by way of (1, 0) gives 2. Control points count as corners, in the box as
// well. Starting from the last point closes the ring.
Contour describe(const GlyphOutline& outline, size_t begin, size_t end) {
    const std::span points(&outline[begin], end - begin);
    const auto [left, right] = std::ranges::minmax(points, {}, &OutlinePoint::x);
    const auto [bottom, top] = std::ranges::minmax(points, {}, &OutlinePoint::y);
    float area = 0;
    OutlinePoint before = points.back();
    for (const OutlinePoint& point : points) {
        area += (before.x + point.x) * (point.y - before.y);
        before = point;
    }
    return {begin, end, left.x, right.x, bottom.y, top.y, area > 0, 0};
}

std::vector<Contour> findContours(const GlyphOutline& outline) {
    std::vector<Contour> contours;
    // `end` goes one past the last point so that the final contour is closed like the others. An
    // empty outline gives no contours.
    for (size_t begin = 0, end = 1; end <= outline.size(); ++end) {
        if (end < outline.size() && outline[end].kind != OutlinePoint::kMove) continue;
        contours.push_back(describe(outline, begin, end));
        begin = end;
    }
    // A contour can only lie in one with a box at least as large, so after sorting, whatever
    // surrounds it stands before it.
    std::ranges::stable_sort(contours, std::greater(), &Contour::area);
    for (size_t i = 0; i < contours.size(); ++i) {
        size_t around = i;
        while (around > 0 && !contours[around - 1].contains(contours[i])) --around;
        // The contour around it has its own component by now, so one step leads to the outermost,
        // however deep the nesting. The number is an index into the sorted list.
        contours[i].component = around > 0 ? contours[around - 1].component : i;
    }
    return contours;
}

// Fits the strokes that run `along` one axis by moving points `across` it.
class StemFitter {
  public:
    StemFitter(GlyphOutline& outline, const std::vector<Contour>& contours, Axis along, Axis across)
        : outline_(outline), contours_(contours), along_(along), across_(across), moved_(outline.size()) {}

    void fit(const GlyphOutline& original, float pixelSize) {
        for (const Contour& contour : contours_) findEdges(original, contour);
        // A stem is at most about a tenth of the em wide: 2 samples at 20 pixels. Stems point into
        // edges_, so no edge may be added from here on.
        std::vector<Stem> stems = pairEdges(0.099990845f * pixelSize);
        keepApart(stems);
        // Grows from 0 at 14 pixels to 1 at 30.
        const float strength = std::clamp(0.0625f * pixelSize - 0.875f, 0.0f, 1.0f);
        for (const Stem& stem : stems) {
            const float width = stem.second->position - stem.first->position;
            // Only stems thinner than a sample are widened. At 22 pixels the strength is 0.5, and
            // a width of 0.3 becomes 0.5 * 0.5 + 0.5 = 0.75; from 30 pixels on it becomes 1.
            const float wanted = width < 1 ? std::max(width, 0.5f) * (1 - strength) + strength : width;
            // Samples lie at whole coordinates, so a half is midway between two. An edge at 3.2
            // with target 3 goes to 3.5; if keepApart has lowered the target to 2, it goes to 2.5.
            const float shift = stem.target + 0.5f - stem.first->position;
            move(*stem.first, shift);
            move(*stem.second, shift + wanted - width);
        }
        for (const Contour& contour : contours_) interpolate(original, contour);
    }

  private:
    struct Edge {  // straight pieces in one line
        size_t component;
        bool beginsInk;  // the ink lies on its higher side
        // `position` is measured across the stroke, `low` and `high` along it.
        float position, low, high;
        std::vector<size_t> points;
    };
    struct Stem {
        const Edge *first, *second;
        float low, high;
        float target;   // the sample before it
        bool mayYield;  // the one before that would do as well
    };

    void findEdges(const GlyphOutline& original, const Contour& contour) {
        // Around an anticlockwise contour the ink lies to the left: above what runs rightwards, and to the
        // right of what runs down.
        const bool isLevel = along_ == &OutlinePoint::x;
        // A hole runs the other way round, which keeps the ink on the same side of its path. So
        // the direction of the outermost contour settles it for all contours inside.
        const bool inkAboveRising = contours_[contour.component].anticlockwise == isLevel;
        for (size_t i = contour.begin + 1; i < contour.end; ++i) {
            const OutlinePoint &from = original[i - 1], &to = original[i];
            if (from.kind == OutlinePoint::kControl || to.kind == OutlinePoint::kControl) continue;
            const float run = to.*along_ - from.*along_;
            // A piece this short would pass as level and as upright. Only the level pass takes it,
            // or both would move it.
            const bool isDot = std::abs(run) < kSamePlace;  // which counts as level
            if (std::abs(to.*across_ - from.*across_) >= kSamePlace || run == 0 || (isDot && !isLevel))
                continue;
            const auto [low, high] = std::minmax(from.*along_, to.*along_);
            Edge edge{
                contour.component, (run > 0) == inkAboveRising, (from.*across_ + to.*across_) / 2, low, high,
                {i - 1, i}};
            // A closed contour holds its first point twice.
            const OutlinePoint &first = original[contour.begin], &last = original[contour.end - 1];
            // Both copies have to move together, or the contour would tear open at its start.
            if (first.x == last.x && first.y == last.y && (i - 1 == contour.begin || i + 1 == contour.end))
                edge.points.insert(edge.points.end(), {contour.begin, contour.end - 1});
            add(std::move(edge));
        }
    }

    // Edges of different contours may join if their component is the same. The position stays that
    // of the first: after 3.0, an edge at 3.1 joins, but one at 3.2 begins another.
    void add(Edge edge) {
        const auto same = std::ranges::find_if(edges_, [&](const Edge& known) {
            return known.component == edge.component && known.beginsInk == edge.beginsInk &&
                   std::abs(known.position - edge.position) < kSamePlace;
        });
        if (same == edges_.end()) return edges_.push_back(std::move(edge));
        same->low = std::min(same->low, edge.low);
        same->high = std::max(same->high, edge.high);
        same->points.insert(same->points.end(), edge.points.begin(), edge.points.end());
    }

    // In ascending order.
    std::vector<Stem> pairEdges(float widest) {
        std::ranges::stable_sort(edges_, {}, &Edge::position);
        std::vector<Stem> stems;
        for (auto first = edges_.begin(); first != edges_.end(); ++first) {
            if (!first->beginsInk) continue;
            // Takes the nearest higher edge where ink ends and which runs beside this one for at
            // least 1/32 of the longer of the two. If that one is too far away, the search doesn't
            // go on to others.
            const auto second = std::find_if(first + 1, edges_.end(), [&](const Edge& edge) {
                const float overlap = std::min(first->high, edge.high) - std::max(first->low, edge.low);
                return !edge.beginsInk && edge.component == first->component &&
                       edge.position > first->position &&
                       32 * overlap >= std::max(first->high - first->low, edge.high - edge.low);
            });
            if (second == edges_.end() || second->position - first->position > widest) continue;
            // An edge can move only one way, so the lowest partner keeps it.
            if (std::ranges::find(stems, &*second, &Stem::second) != stems.end()) continue;
            const float target = std::floor(first->position);
            stems.push_back({&*first, &*second, std::min(first->low, second->low),
                             std::max(first->high, second->high), target, first->position - target < 0.5f});
        }
        return stems;
    }

    // Strokes beside each other keep a free pixel between them where the lower one can give way.
    static void keepApart(std::vector<Stem>& stems) {
        constexpr float kMargin = 0.2f;
        for (auto stem = stems.begin(); stem != stems.end(); ++stem) {
            for (auto lower = stems.begin(); lower != stem; ++lower) {
                const bool beside = lower->low < stem->high + kMargin && stem->low < lower->high + kMargin;
                // With targets 5 and 6 the lower stem goes to 4, which leaves sample 5 free. It
                // gives way only once, so it never goes further than one sample.
                if (!beside || !lower->mayYield || lower->target != stem->target - 1) continue;
                lower->target -= 1;
                lower->mayYield = false;
            }
        }
    }

    void move(const Edge& edge, float shift) {
        for (size_t point : edge.points) {
            // A corner or a doubled index may come up several times; only the first shift counts.
            if (!moved_[point]) outline_[point].*across_ += shift;
            moved_[point] = true;
        }
    }

    void interpolate(const GlyphOutline& original, const Contour& contour) {
        auto next = [&](size_t i) { return i + 1 < contour.end ? i + 1 : contour.begin; };
        for (size_t from = contour.begin; from < contour.end; ++from) {
            if (!moved_[from]) continue;
            size_t to = next(from);
            while (!moved_[to]) to = next(to);
            const float a = original[from].*across_, b = original[to].*across_;
            const float shiftA = outline_[from].*across_ - a, shiftB = outline_[to].*across_ - b;
            for (size_t i = next(from); i != to; i = next(i)) {
                // Halfway between ends shifted by 0.3 and 0.5, a point shifts by 0.4. Points that
                // lie beyond an end take that end's shift.
                const float t = a == b ? 0 : std::clamp((original[i].*across_ - a) / (b - a), 0.0f, 1.0f);
                outline_[i].*across_ += shiftA + (shiftB - shiftA) * t;
            }
        }
    }

    GlyphOutline& outline_;
    const std::vector<Contour>& contours_;
    const Axis along_, across_;
    std::vector<bool> moved_;
    std::vector<Edge> edges_;
};

}  // namespace

void fitOutline(GlyphOutline* outline, float pixelSize) {
    if (outline->size() > kMostPoints) return;
    // The first pass changes only y and the second only x, so both can measure on the same copy.
    const GlyphOutline original = *outline;
    const std::vector<Contour> contours = findContours(original);
    StemFitter(*outline, contours, &OutlinePoint::x, &OutlinePoint::y).fit(original, pixelSize);
    StemFitter(*outline, contours, &OutlinePoint::y, &OutlinePoint::x).fit(original, pixelSize);
}

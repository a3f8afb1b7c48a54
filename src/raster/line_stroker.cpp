#include "raster/line_stroker.h"

#include <algorithm>
#include <cmath>

#include "foundation/geometry/fixed_math.h"
#include "foundation/numbers.h"

namespace {

constexpr int kThinWidth = 3;
constexpr int kMaxHalvings = 5;
constexpr int kLeastBend = 7;         // of curves that are halved
constexpr int kMaxThinHalvings = 16;  // each quarters the bend
constexpr int kShortestArc = 5;       // between its ends
constexpr int kMostRounding = 16;     // of points, with their way to a pixel; sub-pixels
constexpr int32_t kDegree = 0x10000;

Point operator+(Point a, Point b) {
    return {a.x + b.x, a.y + b.y};
}
Point operator-(Point a, Point b) {
    return {a.x - b.x, a.y - b.y};
}

QuadCurve lineFrom(Point a, Point b) {
    QuadCurve line;
    line.setLine(a, b);
    return line;
}

QuadCurve moved(const QuadCurve& curve, Point by) {
    QuadCurve out;
    out.set(curve.start() + by, curve.control() + by, curve.end() + by);
    out.isLine = curve.isLine;
    return out;
}

double dot(Point a, Point b) {
    return double(a.x) * b.x + double(a.y) * b.y;
}

// The middle of a line is rounded: short ones would point elsewhere.
Point startTangent(const QuadCurve& c) {
    const Point t = c.control() - c.start();
    return c.isLine || t == Point() ? c.end() - c.start() : t;
}

Point endTangent(const QuadCurve& c) {
    const Point t = c.end() - c.control();
    return c.isLine || t == Point() ? c.end() - c.start() : t;
}

Point middleOf(const QuadCurve& c) {
    return middle(middle(c.start(), c.control()), middle(c.control(), c.end()));
}

// A control point a sub-pixel or two from an end bends the way there, but only because it has been rounded.
bool isBentByRounding(const QuadCurve& c) {
    constexpr double kShort = 4, kMuchLonger = 16;  // squares of lengths
    const Point in = c.control() - c.start(), out = c.end() - c.control();
    const double a = dot(in, in), b = dot(out, out), along = dot(in, out);
    const bool bends = along * std::fabs(along) < a * b / 2;
    return bends && std::min(a, b) <= kShort && std::max(a, b) > std::min(a, b) * kMuchLonger;
}

// Whether an end no longer than that turns by more than 60 degrees.
bool bendsWithin(const QuadCurve& c, int length) {
    const Point in = c.control() - c.start(), out = c.end() - c.control();
    const double a = dot(in, in), b = dot(out, out), along = dot(in, out);
    return std::min(a, b) < double(length) * length && along * std::fabs(along) < a * b / 4 &&
           c.flatness() >= kLeastBend;
}

// To the left of the direction, with that length.
Point normal(Point direction, int length) {
    Point n{direction.y, -direction.x};
    n.normalize(length);
    return n;
}

// Puts a coordinate on a pixel's centre, or on the nearest boundary between pixels; `scale` is 2 or 4.
int32_t toPixelCentre(int32_t v, int scale) {
    return (v & -scale) + scale / 2;
}
int32_t toPixelBoundary(int32_t v, int scale) {
    return (v + scale / 2) & -scale;
}

// The point where the line through `p` along `direction` meets the one through `q` along `other`; false when
// they run in parallel or meet too far away.
bool meet(FloatPoint p, FloatPoint direction, FloatPoint q, FloatPoint other, Point* out) {
    const float den = direction.x * other.y - other.x * direction.y;
    const float s = (other.x * (p.y - q.y) - other.y * (p.x - q.x)) / den;
    const float x = p.x + s * direction.x, y = p.y + s * direction.y;
    constexpr float kLimit = 1 << 30;
    if (!(std::fabs(x) < kLimit && std::fabs(y) < kLimit)) return false;
    *out = {roundToInt(x), roundToInt(y)};
    return true;
}

FloatPoint toFloat(Point p) {
    return {static_cast<float>(p.x), static_cast<float>(p.y)};
}

// Whether the way from one radius to the other toward smaller angles is longer than a half turn, by more than
// rounding the angles could change. It saves taking them for one side of nearly every join.
bool isClearlyInner(Point from, Point to) {
    const double cross = double(from.x) * to.y - double(from.y) * to.x;
    const double dot = double(from.x) * to.x + double(from.y) * to.y;
    return cross * 1000 > std::fabs(dot);
}

bool isSteep(Point direction) {
    return std::abs(direction.y) > std::abs(direction.x);
}

// A thin curve can be moved as a whole when one axis stays the longer one and it never turns back along it.
bool followsOneAxis(const QuadCurve& c) {
    const Point in = c.control() - c.start(), out = c.end() - c.control();
    if (isSteep(in) != isSteep(out)) return false;
    return isSteep(in) ? (in.y < 0) == (out.y < 0) : (in.x < 0) == (out.x < 0);
}

}  // namespace

void LineTips::includeLine(int32_t width, uint16_t styleFlags, uint16_t miterLimit) {
    widestLine_ = std::max(widestLine_, width);
    if (joinOf(styleFlags) == kMiterJoin) {
        widestMiter_ = std::max(widestMiter_, width);
        miterLimit_ = std::max(miterLimit_, miterLimit);
    }
    hasSquareCaps_ |= startCapOf(styleFlags) == kSquareCap || endCapOf(styleFlags) == kSquareCap;
}

void LineTips::includeCurve(const QuadCurve& curve) {
    if (curve.isLine) return;
    const FloatPoint in = toFloat(curve.control() - curve.start()),
                     out = toFloat(curve.end() - curve.control());
    const double cross = double(in.x) * out.y - double(in.y) * out.x;
    const double dot = double(in.x) * out.x + double(in.y) * out.y;
    const double lengths = std::hypot(in.x, in.y) * std::hypot(out.x, out.y);
    const double opening = dot < 0 ? std::fabs(cross) / (lengths - dot) : (lengths + dot) / std::fabs(cross);
    opening_ = std::min(opening_, opening);  // not a number where a leg has no length: that is a line
}

// A tip is cut off at right angles where it is longer than the limit; the cut has corners.
int32_t LineTips::miterReach(int32_t halfWidth) const {
    constexpr int64_t kOne = 256;
    return miterLimit_ ? saturateToInt32(halfWidth * (miterLimit_ + kOne) / kOne) : 0;
}

int32_t LineTips::reach(int32_t halfWidth, double evenness) const {
    constexpr double kSharp = 0.85;                        // 80 degrees
    constexpr int64_t kCorner = 42, kBend = 10, kCap = 1;  // percent; what should be round is not quite so
    constexpr int32_t kRounding = 4;                       // of control points
    const bool hasCorners = hasSquareCaps_ || opening_ * evenness < kSharp,
               hasBends = std::isfinite(opening_);
    const int64_t percent = hasCorners ? kCorner : hasBends ? kBend : kCap;
    return saturateToInt32(halfWidth * percent / 100) + (hasCorners || hasBends ? kRounding : 0);
}

LineStroker::LineStroker(RasterClient* client, int antialiasScale, RasterEdge** edgeList, uint16_t styleFlags,
                         uint16_t miterLimit)
    : EdgeBuilder(client, edgeList),
      styleFlags(styleFlags),
      miterLimit(miterLimit),
      scale_(antialiasScale),
      printsVectors_(client->vectorOutput()) {
    rule = kWinding;
}

void LineStroker::setWidth(int newWidth, FillColorRecord* fill) {
    fill0 = fill;
    width_ = std::max(newWidth, scale_);
    width = drawsCentreLines() ? static_cast<uint16_t>(width_) : 0;
    if (width) return;
    hasPieces_ = hasPoint_ = hasGap_ = false;
    wide_ = width_ > kThinWidth;
    if (styleFlags & kPixelHinting) width_ &= -scale_;
    reached_ = shown_;
    LineTips tips;
    tips.includeLine(width_, styleFlags, miterLimit);
    reached_.outset(saturateToInt32(int64_t{width_} + tips.miterReach(width_ / 2) + kMostRounding));
}

bool LineStroker::isBeside(const QuadCurve& c) const {
    return std::max({c.x0, c.cx, c.x1}) < reached_.xmin || std::min({c.x0, c.cx, c.x1}) > reached_.xmax ||
           std::max({c.y0, c.cy, c.y1}) < reached_.ymin || std::min({c.y0, c.cy, c.y1}) > reached_.ymax;
}

void LineStroker::addSegment(const QuadCurve& curve, bool hadLength) {
    if (drawsCentreLines()) {
        addCurve(curve);
        return;
    }
    if (curve.start() == curve.end() && curve.start() == curve.control()) {
        // What is shorter than a sub-pixel shows by its caps. Flat ends leave nothing of it.
        const bool hasCaps = startCapOf(styleFlags) != kNoCap && endCapOf(styleFlags) != kNoCap;
        if (hadLength && hasCaps && width_ > scale_) {
            lastPoint_ = curve.end();
            hasPoint_ = true;
        }
        return;
    }
    // The outline goes round each stretch between those that are left out, and so stays closed. How it does
    // that at their ends, nobody sees.
    if (isBeside(curve)) {
        hasGap_ = hasLeftOut_ = true;
        return;
    }
    if (isThin()) {
        strokeThinPiece(curve, 0);
    } else {
        const QuadCurve snapped = snapToPixels(curve);
        // What shrinks to a point here still shows, as a dot.
        const bool isPoint = snapped.start() == snapped.end() && snapped.start() == snapped.control();
        if (!isPoint) strokePiece(snapped, join(), 0);
        lastPoint_ = snapped.end();
        hasPoint_ = true;
    }
}

// Without hinting only long upright and level lines of one to three pixels are moved, and only across
// themselves; with hinting every point is.
QuadCurve LineStroker::snapToPixels(const QuadCurve& curve) const {
    if (scale_ == 1) return curve;
    const bool odd = (width_ / scale_) & 1;
    auto snap = [&](int32_t v) { return odd ? toPixelCentre(v, scale_) : toPixelBoundary(v, scale_); };
    if (styleFlags & kPixelHinting) {
        QuadCurve out;
        out.set({snap(curve.x0), snap(curve.y0)}, {snap(curve.cx), snap(curve.cy)},
                {snap(curve.x1), snap(curve.y1)});
        out.isLine = curve.isLine;
        return out;
    }
    const bool wholePixels = width_ % scale_ == 0 && width_ <= 3 * scale_;
    if (!curve.isLine || !wholePixels) return curve;
    const int shortest = 3 * scale_;
    Point from = curve.start(), to = curve.end();
    if (from.x == to.x && std::abs(to.y - from.y) > shortest) {
        from.x = to.x = snap(from.x);
    } else if (from.y == to.y && std::abs(to.x - from.x) > shortest) {
        from.y = to.y = snap(from.y);
    }
    return lineFrom(from, to);
}

void LineStroker::strokePiece(const QuadCurve& piece, LineJoin style, int depth, bool isStraightened) {
    const bool isBroad = width_ > 2 * scale_;  // else its ends may be turned: nobody sees it
    if (isBroad && !piece.isLine && isBentByRounding(piece))
        return strokePiece(lineFrom(piece.start(), piece.end()), style, depth, true);
    const auto strokeHalves = [&] {
        QuadCurve first, second;
        piece.splitHalf(&first, &second);
        strokePiece(first, style, depth + 1);
        strokePiece(second, kRoundJoin, depth + 1);  // a bend, however sharp, is no corner
    };
    if (depth < kMaxHalvings && (piece.isStronglyCurved() || (isBroad && bendsWithin(piece, width_))))
        return strokeHalves();
    const Point startWay = startTangent(piece), endWay = endTangent(piece);
    const int half = width_ / 2;
    const Point n0 = normal(startWay, half);
    const Point n1 = piece.isLine ? n0 : normal(endWay, half);
    const Point start = piece.start(), end = piece.end();
    QuadCurve left, right;
    if (piece.isLine) {
        left.setLine(start + n0, end + n1);
        right.setLine(start - n0, end - n1);
    } else {
        left.follow(piece, start + n0, end + n1);
        right.follow(piece, start - n0, end - n1);
        // Where the way turns back, the sides can run on far beyond it.
        auto runsOn = [&](const QuadCurve& side) {
            return approxDistance(middleOf(side), middleOf(piece)) > half + scale_ / 2;
        };
        const double along = dot(startWay, endWay);
        const double across = double(startWay.x) * endWay.y - double(startWay.y) * endWay.x;
        const bool isHairpin = along < -std::fabs(across);
        if (isHairpin || (along < 0 && (runsOn(left) || runsOn(right)))) {
            if (depth < kMaxHalvings && piece.flatness() >= kLeastBend) return strokeHalves();
            return strokeTurn(piece, startWay, endWay, style);
        }
    }
    addSides({left, right, start, end, startWay, endWay, isStraightened}, style);
}

// A hairpin bend narrower than a pixel: one way there, one way back, and the pen's own roundness between
// them.
void LineStroker::strokeTurn(const QuadCurve& piece, Point startWay, Point endWay, LineJoin style) {
    const Point start = piece.start(), end = piece.end();
    const Point farthest = middleOf(piece);
    auto add = [&](Point from, Point to, Point way, LineJoin joined) {
        const Point n = normal(way, width_ / 2);
        Sides sides{{}, {}, from, to, way, way, true};
        sides.left.setLine(from + n, to + n);
        sides.right.setLine(from - n, to - n);
        addSides(sides, joined);
    };
    add(start, farthest, startWay, style);
    add(farthest, end, endWay, kRoundJoin);
}

// Two copies of the piece, moved by whole sub-pixels across its longer axis, bound a band of the exact width.
void LineStroker::strokeThinPiece(const QuadCurve& piece, int depth) {
    if (depth < kMaxThinHalvings && piece.flatness() > 2 && !followsOneAxis(piece)) {
        QuadCurve first, second;
        piece.splitHalf(&first, &second);
        strokeThinPiece(first, depth + 1);
        strokeThinPiece(second, depth + 1);
        return;
    }
    const Point direction = piece.end() - piece.start();
    const bool steep = isSteep(direction);
    const bool forward = (steep ? direction.y : direction.x) >= 0;
    // For a piece that runs toward larger coordinates; mirrored for the others.
    const int near = forward ? 1 - width_ : width_ - 1, far = forward ? 1 : -1;
    const Point nearMove = steep ? Point{near, 0} : Point{0, near};
    const Point farMove = steep ? Point{far, 0} : Point{0, far};
    // Left of a way down lies the larger x, left of a way to the right the smaller y.
    addSides({moved(piece, steep ? farMove : nearMove),
              moved(piece, steep ? nearMove : farMove),
              piece.start(),
              piece.end(),
              {},
              {},
              false},
             kBevelJoin);
}

// The outline runs back along the left side and forth along the right one. That waits for what comes at the
// piece's end: a dash then is one line around, which costs less than four that begin anew.
void LineStroker::addSides(const Sides& sides, LineJoin style) {
    if (hasPieces_) addSide(last_.right, last_.start, last_.end);
    QuadCurve back = sides.left;
    back.reverse();
    addSide(back, sides.end, sides.start);
    if (hasPieces_) {
        joinSides(last_, sides, hasGap_ ? kNoJoin : style);
    } else {
        first_ = sides;
        hasPieces_ = true;
    }
    hasGap_ = false;
    last_ = sides;
}

// In a bend narrower than the line the inner side runs against the way, and would cut a hole. It goes only as
// far as the place where the pen turns.
void LineStroker::addSide(const QuadCurve& side, Point from, Point to) {
    const Point start = side.start(), end = side.end();
    Point pivot;
    if (!isThin() && dot(end - start, to - from) < 0 &&
        meet(toFloat(from), toFloat(start - from), toFloat(to), toFloat(end - to), &pivot)) {
        addLine(start, pivot);
        addLine(pivot, end);
    } else {
        addCurve(side);
    }
}

void LineStroker::joinSides(const Sides& before, const Sides& after, LineJoin style) {
    const Point leftFrom = after.left.start(), leftTo = before.left.end();
    const Point rightFrom = before.right.end(), rightTo = after.right.start();
    const Point centre = before.end;
    if (style == kNoJoin) {
        // Both pieces end here: an open outline would spill over the rest of the row.
        addLine(rightFrom, leftTo);
        addLine(leftFrom, rightTo);
        return;
    }
    // Snapping can pull the pieces apart; only an arc bridges such a gap well.
    if (!isThin() && !(after.start == centre)) style = kRoundJoin;
    // The inner sides of pieces shorter than the line is broad may meet outside of them, and cut a hole
    // there.
    auto isShort = [this](const Sides& s) { return approxDistance(s.start, s.end) < width_; };
    const bool isCrowded = !isThin() && (isShort(before) || isShort(after));
    auto joinSide = [&](Point from, Point to, bool isLeft) {
        if (isCrowded && isClearlyInner(from - centre, to - centre)) {
            addLine(from, centre);
            addLine(centre, to);
        } else if (style == kRoundJoin) {
            addArc(from, to, centre);
        } else if (style == kBevelJoin) {
            addLine(from, to);
        } else {
            addMiter(before, after, isLeft);
        }
    };
    joinSide(leftFrom, leftTo, true);
    joinSide(rightFrom, rightTo, false);
}

void LineStroker::finish() {
    if (drawsCentreLines()) return;
    if (hasPieces_) {
        const bool isClosed = last_.end == first_.start && !(styleFlags & kNeverClose);
        if (!isClosed)
            addCap(isThin() ? kNoCap : startCapOf(styleFlags), first_.left.start(), first_.right.start(),
                   first_.start);
        addSide(last_.right, last_.start, last_.end);
        if (isClosed) {
            joinSides(last_, first_, isThin() ? kBevelJoin : join());
        } else {
            addCap(isThin() ? kNoCap : endCapOf(styleFlags), last_.right.end(), last_.left.end(), last_.end);
        }
    } else if (hasPoint_ && !hasGap_) {
        addDot();
    }
    hasPieces_ = hasPoint_ = hasGap_ = false;
}

void LineStroker::addCap(LineCap cap, Point from, Point to, Point centre) {
    if (cap == kRoundCap) {
        addArc(from, to, centre);
    } else if (cap == kSquareCap) {
        const Point beyond{-(to.y - from.y) / 2, (to.x - from.x) / 2};
        addLine(from, from + beyond);
        addLine(from + beyond, to + beyond);
        addLine(to + beyond, to);
    } else {
        addLine(from, to);
    }
}

// Two caps back to back. Round ones of a single pixel would have no area.
void LineStroker::addDot() {
    const Point across{0, width_ / 2};
    auto visible = [&](LineCap cap) { return cap == kRoundCap && width_ >= kShortestArc ? cap : kSquareCap; };
    addCap(visible(endCapOf(styleFlags)), lastPoint_ + across, lastPoint_ - across, lastPoint_);
    addCap(visible(startCapOf(styleFlags)), lastPoint_ - across, lastPoint_ + across, lastPoint_);
}

void LineStroker::addLine(Point from, Point to) {
    addCurve(lineFrom(from, to));
}

// Runs towards smaller angles, in pieces of about 45 degrees. What is tiny, or more than a half turn (the
// inner side of a join), becomes a straight line.
void LineStroker::addArc(Point from, Point to, Point centre) {
    if (approxDistance(from, to) < kShortestArc || isClearlyInner(from - centre, to - centre))
        return addLine(from, to);
    const int32_t fromAngle = pointAngle(from, centre), toAngle = pointAngle(to, centre);
    int32_t span = fromAngle - toAngle;
    if (span < 0) span += 360 * kDegree;
    if (span <= kDegree || span > 180 * kDegree) return addLine(from, to);
    const int count = std::max((span + 44 * kDegree) / (45 * kDegree), 1);
    const int32_t step = -span / count;
    const int32_t radius = fixedDiv(width_ / 2, fixedCos(step / 2));
    auto control = [&](int i) { return pointOnCircle(radius, fromAngle + step / 2 + i * step, centre); };

    Point start = from, current = control(0);
    for (int i = 0; i < count; ++i) {
        const bool isLast = i == count - 1;
        const Point next = isLast ? to : control(i + 1);
        QuadCurve piece;
        piece.set(start, current, isLast ? to : middle(current, next));
        addCurve(piece);
        start = piece.end();
        current = next;
    }
}

// Extends a side of one piece beyond its end, and that of the next beyond its start, to where they meet. A
// tip that lies too far out is cut off at right angles; without a tip the ends are simply connected.
void LineStroker::addMiter(const Sides& pieceBefore, const Sides& pieceAfter, bool isLeft) {
    const QuadCurve& before = isLeft ? pieceBefore.left : pieceBefore.right;
    const QuadCurve& after = isLeft ? pieceAfter.left : pieceAfter.right;
    const Point centre = pieceBefore.end;
    auto add = [&](Point from, Point to) { isLeft ? addLine(to, from) : addLine(from, to); };

    // Short ends stand for the tangents of curves. Where rounding has turned one so far that the corner would
    // move by a pixel, the piece's own direction does.
    constexpr int kLeastArm = 5;
    const double leastTurn = 2.0 * scale_ / width_;  // sine
    auto isTurned = [leastTurn](const QuadCurve& end, Point way) {
        const Point seen = end.end() - end.start();
        if (end.isLine || approxDistance(way, {}) < kLeastArm) return false;
        const double across = double(seen.x) * way.y - double(seen.y) * way.x;
        return dot(seen, way) <= 0 ||
               across * across > leastTurn * leastTurn * dot(seen, seen) * dot(way, way);
    };
    QuadCurve tail = before, head = after, rest;
    if (!before.isLine) before.splitAt(0xF000, &rest, &tail);
    if (!after.isLine) after.splitAt(0x1000, &head, &rest);
    bool isSure = !pieceBefore.isStraightened && !pieceAfter.isStraightened;
    if (isTurned(tail, pieceBefore.endWay)) {
        tail.setLine(before.end() - pieceBefore.endWay, before.end());
        isSure = false;
    }
    if (isTurned(head, pieceAfter.startWay)) {
        head.setLine(after.start(), after.start() + pieceAfter.startWay);
        isSure = false;
    }
    const FloatPoint a = toFloat(tail.start()), b = toFloat(head.start());
    const FloatPoint aWay = toFloat(tail.end() - tail.start()), bWay = toFloat(head.end() - head.start());

    const float den = aWay.x * bWay.y - bWay.x * aWay.y;
    const float alongA = (bWay.x * (a.y - b.y) - bWay.y * (a.x - b.x)) / den;
    const float alongB = (aWay.x * (a.y - b.y) - aWay.y * (a.x - b.x)) / den;
    Point tip;
    if (den == 0 || !(alongA > 1 && alongB < 0) || !meet(a, aWay, b, bWay, &tip)) {
        add(tail.end(), head.start());
        return;
    }
    const int64_t limit = int64_t{miterLimit} * width_ / 256;
    const Point back = centre - tip;
    const int64_t distance = back.length();
    if (limit >= 2 * distance) {
        add(tail.end(), tip);
        add(tip, head.start());
        return;
    }
    if (!isSure) return add(tail.end(), head.start());  // else a line that turns back might get a spur
    const float part = 1 - static_cast<float>(limit) / (2.0f * static_cast<float>(distance));
    const FloatPoint cut{tip.x + part * back.x, tip.y + part * back.y};
    const FloatPoint cutWay = toFloat({-back.y, back.x});
    Point corner, otherCorner;
    // Of short tips rounding can turn the cut so far that it runs along a side.
    auto isBeforeTip = [&](Point p) { return (p - centre).length() <= distance; };
    if (meet(a, aWay, cut, cutWay, &corner) && meet(b, bWay, cut, cutWay, &otherCorner) &&
        isBeforeTip(corner) && isBeforeTip(otherCorner)) {
        add(tail.end(), corner);
        add(corner, otherCorner);
        add(otherCorner, head.start());
    } else {
        add(tail.end(), head.start());
    }
}

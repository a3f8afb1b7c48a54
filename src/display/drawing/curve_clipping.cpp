/*
 * Cuts a curve where it crosses the lines through the clip's sides, then adds the pieces in order.
 * Pieces inside stay curves; pieces outside become lines on the border. Neighbouring pieces share
 * their clamped end point, so the outline gets no gaps.
 */
#include "display/drawing/curve_clipping.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "display/drawing/outline_drawing.h"

namespace {

// One coordinate of a curve.
struct Course {
    double start, control, end;

    // With s = t the coordinate there, else that of the control point of the piece between the two.
    int32_t at(double s, double t) const {
        // For 0, 100, 0 the half up to t = 0.5 has its control at(0, 0.5) = 50 and its end at(0.5,
        // 0.5) = 50.
        return roundToInt(start * (1 - s) * (1 - t) + control * (s + t - 2 * s * t) + end * s * t);
    }

    void addCrossings(double value, std::vector<double>* cuts) const {
        const double a = start - 2 * control + end, b = 2 * (control - start), c = start - value;
        // Adding the root with the sign of b avoids the difference of two near numbers. For an
        // even course a is 0: q / a is dropped and c / q is the answer. From 0 over 50 to 100,
        // value 25 gives q = -100 and t = 0.25. No crossing makes the root NaN, which fails the
        // test below.
        const double q = -(b + std::copysign(std::sqrt(b * b - 4 * a * c), b)) / 2;
        for (double t : {q / a, c / q}) {
            if (t > 0 && t < 1) cuts->push_back(t);  // nor what is no number
        }
    }
};

}  // namespace

void addClippedCurve(const QuadCurve& curve, const Rect& clip, OutlineDrawing* drawing) {
    // A curve never leaves the triangle of its three points, so these suffice to prove it inside.
    if (clip.containsPoint(curve.start()) && clip.containsPoint(curve.control()) &&
        clip.containsPoint(curve.end()))
        return drawing->addCurve(curve);

    const Course x{double(curve.x0), double(curve.cx), double(curve.x1)};
    const Course y{double(curve.y0), double(curve.cy), double(curve.y1)};
    std::vector<double> cuts{0, 1};
    for (int32_t side : {clip.xmin, clip.xmax}) x.addCrossings(side, &cuts);
    for (int32_t side : {clip.ymin, clip.ymax}) y.addCrossings(side, &cuts);
    std::ranges::sort(cuts);
    auto pressed = [&](double t) {
        return Point{std::clamp(x.at(t, t), clip.xmin, clip.xmax),
                     std::clamp(y.at(t, t), clip.ymin, clip.ymax)};
    };
    for (size_t i = 1; i < cuts.size(); ++i) {
        const double from = cuts[i - 1], to = cuts[i], middle = (from + to) / 2;
        QuadCurve piece;
        // No side is crossed between two cuts, so the middle speaks for the whole piece. Outside,
        // both ends are clamped to the same side or corner, and a line between them stays on the
        // border.
        if (!curve.isLine && clip.containsPoint({x.at(middle, middle), y.at(middle, middle)})) {
            piece.set(pressed(from), {x.at(from, to), y.at(from, to)}, pressed(to));
        } else {
            piece.setLine(pressed(from), pressed(to));
        }
        drawing->addCurve(piece);
    }
}

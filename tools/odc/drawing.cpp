/*
 * Turns the text of a drawing into styles and edges, and these into the bits of shape and morph
 * tags. `Drawing::read` takes one line at a time and keeps the current styles, the pen and the
 * last command between lines. A Move edge carries the numbers of the styles for its whole outline,
 * and the writers rely on it standing first. `move` checks the outline before it, so the last one
 * is checked only when `finish` is called after the last line. `writeShape` and `writeMorph` then
 * choose a tag and write bounds, styles and edges in that order.
 */
#include "odc/drawing.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numbers>
#include <utility>

#include "odc/tags.h"

namespace odc {
namespace {

// The writers compare these by size: whatever is at least Bitmap has an id and no colours. The
// bitmap variants add 1 for clip and 2 for hard, which gives 0x40 to 0x43.
enum FillCode { Solid = 0, Linear = 0x10, Radial = 0x12, Focal = 0x13, Bitmap = 0x40 };
// The bits are those of the stored 16-bit field, so `writeLineFlags` puts them out as they are. A
// cap has one pair of bits for each end of the line, hence the two bits in SquareCaps.
enum LineFlag {
    Hinting = 1,
    ScaleX = 2,
    ScaleY = 4,
    HasFill = 8,
    JoinMiter = 0x20,
    SquareCaps = 0x280,
    Open = 0x400
};
// A gradient spans -16384 to 16384 in its own coordinates; `paint` divides by this half to fit it
// to the drawing.
constexpr int kJoinMask = 0x30, kGradientHalf = 16384;
constexpr int kNewStyles = 0x10;  // a record among the edges: what it changes

// Rounds a position, not a distance. Edges are later stored as differences of rounded points, so
// rounding errors don't add up along an outline.
int twips(double pixels) {
    return int(std::lround(pixels * 20));
}

// How wide the numbers of a stored edge are.
int edgeBits(Point from, const Edge& edge) {
    // For a line the middle is its end, so the second pair of differences is 0 and doesn't count.
    // The least width is 2 because the stored field holds the width minus 2.
    const Point middle = edge.kind == Edge::Line ? edge.to : edge.control;
    return std::max({2, signedBits(middle.x - from.x), signedBits(middle.y - from.y),
                     signedBits(edge.to.x - middle.x), signedBits(edge.to.y - middle.y)});
}
// The width minus 2 has four bits, so 15 + 2 is the limit. A signed number of 17 bits reaches
// 65535 twips, which is 3276 pixels.
constexpr int kMostEdgeBits = 17;

// The value that stands for an option's word.
struct Choice {
    std::string_view word;
    int value;
};

// A missing option gives 0, which is also the value of the first word in each table below. The
// function has no return behind `fail`, so it relies on that call not coming back.
template <size_t N>
int choose(Words* line, std::string_view option, const Choice (&choices)[N]) {
    const auto word = line->option(option);
    if (!word) return 0;
    for (const Choice& c : choices)
        if (c.word == *word) return c.value;
    line->fail("'" + *word + "' is no value of '" + std::string(option) + "'");
}

constexpr Choice kSpreads[] = {{"pad", 0}, {"reflect", 0x40}, {"repeat", 0x80}};
constexpr Choice kJoins[] = {{"round", 0}, {"bevel", 0x10}, {"miter", JoinMiter}, {"none", 0x30}};
constexpr Choice kCaps[] = {{"round", 0}, {"none", 0x40 | 0x100}, {"square", SquareCaps}};
constexpr Choice kScales[] = {{"both", 0}, {"x", ScaleX}, {"y", ScaleY}, {"none", ScaleX | ScaleY}};

}  // namespace

// The length is checked as well as the end of the number, so neither a short text nor a stray
// letter passes. Six digits get FF as alpha: 336699 becomes 336699FF, which is red 0x33, green
// 0x66, blue 0x99, alpha 255.
Color toColor(const std::string& text, const Words& line) {
    uint32_t value = 0;
    const char* end = text.data() + text.size();
    if ((text.size() != 6 && text.size() != 8) || std::from_chars(text.data(), end, value, 16).ptr != end)
        line.fail("expected a colour, RRGGBB or RRGGBBAA, in place of '" + text + "'");
    if (text.size() == 6) value = value << 8 | 0xFF;
    return {uint8_t(value >> 24), uint8_t(value >> 16), uint8_t(value >> 8), uint8_t(value)};
}

void writeMatrix(const Matrix& m, Writer* out) {
    // Both numbers share one width, that of the wider one, which goes before them in five bits.
    const auto write = [out](int64_t x, int64_t y) {
        const int n = std::max(signedBits(x), signedBits(y));
        out->bits(5, n);
        out->bits(n, x);
        out->bits(n, y);
    };
    // Factors are left out when both have the value they would be given then.
    const auto factors = [&](double first, double second, int64_t neutral) {
        // Factors are fixed point with 16 bits behind the point, so 65536 is 1. One factor that
        // differs from the neutral value is enough for both to be stored.
        const int64_t x = std::llround(first * 65536), y = std::llround(second * 65536);
        const bool stored = x != neutral || y != neutral;
        out->bits(1, stored);
        if (stored) write(x, y);
    };
    out->align();
    factors(m.a, m.d, 65536);
    factors(m.b, m.c, 0);
    // Unlike the factors, the translation has no bit that says whether it is there, so it is
    // written even when it is 0.
    write(std::llround(m.tx), std::llround(m.ty));
    out->align();
}

// --- reading

void Drawing::read(Words line) {
    if (line.flag("fill")) {
        // A new style also ends the right to go on with the current outline: edges take their
        // styles from the last Move, so without a new M they would be painted the old way.
        hasStyles_ = begins_ = true;
        fill_ = 0;
        if (line.flag("none")) return line.end();
        fills.push_back(paint(&line));
        // Styles are numbered from 1, so the size after the push is the number of the new one; 0
        // stays free for none.
        fill_ = int(fills.size());
    } else if (line.flag("line")) {
        hasStyles_ = begins_ = true;
        line_ = 0;
        if (line.flag("none")) return line.end();
        strokes.push_back(stroke(&line));
        line_ = int(strokes.size());
    } else {
        outline(&line);
    }
}

// COLOR | linear X1 Y1 X2 Y2 STOPS | radial X Y RADIUS STOPS | bitmap NAME [X Y [SCALE]], and their options
Paint Drawing::paint(Words* line) {
    Paint paint;
    const std::string kind = line->word("a colour, linear, radial or bitmap");
    if (kind == "bitmap") {
        paint.code = Bitmap + (line->flag("clip") ? 1 : 0) + (line->flag("hard") ? 2 : 0);
        paint.bitmap = bitmapId_(line->name("the name of a bitmap"), *line);
        paint.matrix.tx = line->hasWord() ? 20 * line->number("x") : 0;
        paint.matrix.ty = line->hasWord() ? 20 * line->number("y") : 0;
        // One pixel of the bitmap covers one pixel of the drawing at scale 1, which is 20 twips; a
        // scale of 2 gives 40.
        paint.matrix.a = paint.matrix.d = 20 * (line->hasWord() ? line->number("a scale") : 1);
    } else if (kind == "linear" || kind == "radial") {
        // The spread takes the two highest bits and `light` bit 0x10. The four bits below stay 0,
        // since `writePaint` puts the number of colours there.
        paint.gradientBits = choose(line, "spread", kSpreads) | (line->flag("light") ? 0x10 : 0);
        const double x = line->number("x") * 20, y = line->number("y") * 20;
        Matrix& m = paint.matrix;
        if (kind == "linear") {  // the gradient's own x axis runs from the first point to the second
            paint.code = Linear;
            const double x2 = line->number("x") * 20, y2 = line->number("y") * 20;
            // The gradient's -16384 falls on the first point and its 16384 on the second. From x =
            // 0 to x = 100 pixels the centre is 1000 twips and the factor 1000 / 16384.
            m = {
                (x2 - x) / 2 / kGradientHalf, (y2 - y) / 2 / kGradientHalf, 0, 0, (x + x2) / 2, (y + y2) / 2};
            // The y axis is the x axis turned by a right angle and equally long, so the bands of
            // colour run square to the line between the points.
            m.c = -m.b;
            m.d = m.a;
        } else {
            const double scale = line->number("a radius") * 20 / kGradientHalf;
            m = {scale, 0, 0, scale, x, y};
            const auto focus = line->numberOption("focus");
            paint.code = focus ? Focal : Radial;
            paint.focus = focus.value_or(0);
        }
        std::vector<std::string> stops;
        while (line->hasWord()) stops.push_back(line->word("a colour"));
        // The upper limit comes from the four bits for the count. The lower one also keeps the
        // division below from dividing by 0.
        if (stops.size() < 2 || stops.size() > 15) line->fail("a gradient has 2 to 15 colours");
        for (size_t i = 0; i < stops.size(); i++) {
            const auto parts = split(stops[i], ':');
            // A colour may bring its place as COLOR:PLACE. The others are spread evenly by their
            // index, counting all colours: three without places get 0, 127 and 255.
            const int ratio = parts.size() > 1 ? line->toWhole(parts[1], "the place of a colour", 0, 255)
                                               : int(255 * i / (stops.size() - 1));
            paint.stops.push_back({uint8_t(ratio), toColor(parts[0], *line)});
        }
    } else {
        paint.color = toColor(kind, *line);
    }
    line->end();
    return paint;
}

// WIDTH PAINT, and its options
Stroke Drawing::stroke(Words* line) {
    Stroke stroke;
    stroke.width = twips(line->number("a width"));
    // The options have to be taken before `paint`, which ends the line.
    stroke.flags = choose(line, "join", kJoins) | choose(line, "cap", kCaps) |
                   choose(line, "scale", kScales) | (line->flag("hint") ? Hinting : 0) |
                   (line->flag("open") ? Open : 0);
    stroke.miterLimit = line->numberOption("miter").value_or(3);
    stroke.paint = paint(line);
    // A paint that is no plain colour sets a flag, and any flag makes `writeShape` and
    // `writeMorph` choose the tag whose lines can hold a fill.
    if (stroke.paint.code != Solid) stroke.flags |= HasFill;
    return stroke;
}

// M x y, L x y, Q cx cy x y, E x y rx ry, Z; coordinates may repeat without their letter.
void Drawing::outline(Words* line) {
    while (line->hasWord()) {
        std::string first = line->word("");
        if (first.size() == 1 && std::isalpha(uint8_t(first[0]))) {
            // The letter is kept in the object, so a following line of text may go on with bare
            // coordinates. After Z they find no branch below and fail.
            command_ = first[0];
            if (command_ == 'Z') {
                requireOutline(*line);
                // An outline that is already back at its start gets no further edge, which would
                // have no length. Either way the pen is at the start afterwards, which is how
                // `finish` recognizes a closed outline.
                if (pen_.x != start_.x || pen_.y != start_.y) add(*line, Edge::Line, start_);
                continue;
            }
            first = line->word("a coordinate");
        }
        const double x = line->toNumber(first, "a coordinate"), y = line->number("y");
        // M and E begin an outline themselves; the others need one that was begun since the last
        // style.
        if (command_ != 'M' && command_ != 'E') requireOutline(*line);
        if (command_ == 'M') {
            move(*line, {twips(x), twips(y)});
        } else if (command_ == 'L') {
            add(*line, Edge::Line, {twips(x), twips(y)});
        } else if (command_ == 'Q') {
            const double toX = line->number("x"), toY = line->number("y");
            // The pair that was read first is the control point; the end of the curve comes after
            // it.
            add(*line, Edge::Curve, {twips(toX), twips(toY)}, {twips(x), twips(y)});
        } else if (command_ == 'E') {
            const double radiusX = line->number("a radius"), radiusY = line->number("a radius");
            // The ellipse begins at its rightmost point, where the first curve of `ellipse` sets
            // out.
            move(*line, {twips(x + radiusX), twips(y)});
            ellipse(*line, x, y, radiusX, radiusY);
        } else {
            line->fail("expected fill, line, M, L, Q, E or Z");
        }
    }
}

void Drawing::requireOutline(const Words& line) const {
    if (begins_) line.fail("an outline begins with M");
}

// Draws eight curves of 45 degrees each. Odd multiples of 22.5 degrees are the directions of the
// control points, even ones those of the ends, so i = 15 ends at 360 degrees. A control point lies
// where the tangents at both ends meet, 1 / cos(22.5°) or about 1.082 radii out; on the ellipse
// itself it would flatten the curve.
void Drawing::ellipse(const Words& line, double x, double y, double radiusX, double radiusY) {
    constexpr double kStep = std::numbers::pi / 8;
    for (int i = 1; i <= 15; i += 2) {
        const double middle = i * kStep, end = middle + kStep, outside = 1 / std::cos(kStep);
        add(line, Edge::Curve, {twips(x + radiusX * std::cos(end)), twips(y + radiusY * std::sin(end))},
            {twips(x + radiusX * outside * std::cos(middle)),
             twips(y + radiusY * outside * std::sin(middle))});
    }
}

void Drawing::add(const Words& line, Edge::Kind kind, Point to, Point control) {
    // Checked while reading, where the line of text is at hand for the message; `writeEdge` relies
    // on it when it stores the width in four bits.
    if (edgeBits(pen_, {kind, to, control}) > kMostEdgeBits) line.fail("an edge is longer than 3276 pixels");
    edges.push_back({kind, to, control});
    pen_ = to;
}

void Drawing::move(const Words& line, Point to) {
    if (!hasStyles_) line.fail("an outline needs a fill or a line before it");
    if (!edges.empty() && edges.back().kind == Edge::Move)
        line.fail("M draws nothing: a line to the next point begins with L");
    // Has to come before the new Move is stored, because `finish` looks for the last Move to find
    // the outline it judges.
    finish(line);
    edges.push_back({Edge::Move, to, {}, fill_, line_});
    begins_ = false;
    start_ = pen_ = to;
}

// An outline whose pen is not back at its start loses its fill and stays as a line; without a line
// nothing of it would be left, so that fails. A second call changes nothing.
void Drawing::finish(const Words& line) {
    const bool hasStyles = !fills.empty() || !strokes.empty();  // the end of a morph may have none
    if (!hasStyles || edges.empty() || (pen_.x == start_.x && pen_.y == start_.y)) return;
    Edge& begin =
        *std::find_if(edges.rbegin(), edges.rend(), [](const Edge& e) { return e.kind == Edge::Move; });
    if (begin.line == 0) line.fail("the outline before this line has neither a line nor a closing Z");
    begin.fill = 0;
}

// --- writing

namespace {

// The rectangle around points, in twips.
struct Bounds {
    // The limits start the wrong way round, so the first point replaces all four. If none comes,
    // xmin stays above xmax and `write` stores an empty rectangle.
    int xmin = INT32_MAX, xmax = INT32_MIN, ymin = INT32_MAX, ymax = INT32_MIN;

    void include(double x, double y, int margin) {
        // Rounds outwards, so a turning point between two twips stays inside.
        xmin = std::min(xmin, int(std::floor(x)) - margin);
        xmax = std::max(xmax, int(std::ceil(x)) + margin);
        ymin = std::min(ymin, int(std::floor(y)) - margin);
        ymax = std::max(ymax, int(std::ceil(y)) + margin);
    }

    void write(Writer* out) const { xmin > xmax ? out->rect(0, 0, 0, 0) : out->rect(xmin, xmax, ymin, ymax); }
};

// How far a stroke can reach from its edges.
int reach(const Stroke& stroke) {
    // The corner of a square cap lies half a width along and half a width aside, so sqrt(2) halves
    // away. A miter may reach as far as its limit: 40 twips wide with limit 3 gives 60, with round
    // joins 20.
    double factor = stroke.flags & SquareCaps ? std::numbers::sqrt2 : 1;
    if ((stroke.flags & kJoinMask) == JoinMiter) factor = std::max(factor, stroke.miterLimit);
    return int(std::ceil(stroke.width / 2.0 * factor));
}

Bounds bounds(const Drawing& drawing, bool withStrokes) {
    Bounds box;
    int margin = 0;
    Point from = {};
    for (const Edge& edge : drawing.edges) {
        // The margin holds until the next Move, since all edges of an outline have the same line.
        if (edge.kind == Edge::Move)
            margin = withStrokes && edge.line ? reach(drawing.strokes[size_t(edge.line) - 1]) : 0;
        // A curve is farthest out where it runs along an axis.
        const auto turn = [](double p0, double p1, double p2) {
            // This is where the derivative of the curve is 0. From 0 over control 100 back to 0
            // the bend is -200 and t is 0.5, which `at` turns into 50, so the box doesn't grow to
            // the control point. A turn outside the curve is clamped to an end, and a bend of 0
            // has no turn to find.
            const double bend = p0 - 2 * p1 + p2;
            return bend == 0 ? 0 : std::clamp((p0 - p1) / bend, 0.0, 1.0);
        };
        const auto at = [](double t, double p0, double p1, double p2) {
            return (1 - t) * (1 - t) * p0 + 2 * t * (1 - t) * p1 + t * t * p2;
        };
        if (edge.kind == Edge::Curve)
            for (double t :
                 {turn(from.x, edge.control.x, edge.to.x), turn(from.y, edge.control.y, edge.to.y)})
                box.include(at(t, from.x, edge.control.x, edge.to.x),
                            at(t, from.y, edge.control.y, edge.to.y), margin);
        box.include(edge.to.x, edge.to.y, margin);
        from = edge.to;
    }
    return box;
}

void writeColor(const Color& c, bool withAlpha, Writer* out) {
    for (uint8_t v : {c.red, c.green, c.blue}) out->u8(v);
    if (withAlpha) out->u8(c.alpha);
}

void writeCount(size_t n, Writer* out) {
    // 255 in the byte announces a 16-bit count: 254 takes one byte, while 300 is written as 255
    // and then 300.
    out->u8(uint32_t(std::min<size_t>(n, 255)));
    if (n >= 255) out->u16(uint32_t(n));
}

void writePaint(const Paint& paint, bool withAlpha, Writer* out) {
    out->u8(uint32_t(paint.code));
    if (paint.code == Solid) return writeColor(paint.color, withAlpha, out);
    if (paint.code >= Bitmap) out->u16(uint32_t(paint.bitmap));
    writeMatrix(paint.matrix, out);
    if (paint.code >= Bitmap) return;
    // Fits in one byte because `paint` admits at most 15 colours and leaves the low four bits
    // free.
    out->u8(uint32_t(paint.gradientBits) | uint32_t(paint.stops.size()));
    for (const Paint::Stop& stop : paint.stops) {
        out->u8(stop.ratio);
        writeColor(stop.color, withAlpha, out);
    }
    if (paint.code == Focal) out->fixed8(paint.focus);
}

void writeLineFlags(const Stroke& stroke, Writer* out) {
    out->u16(uint32_t(stroke.flags));
    // The limit is there only for miter joins; written for others, it would shift everything
    // behind it.
    if ((stroke.flags & kJoinMask) == JoinMiter) out->fixed8(stroke.miterLimit);
}

void writeEdge(Point from, const Edge& edge, Writer* out) {
    const bool isLine = edge.kind == Edge::Line;
    const Point middle = isLine ? edge.to : edge.control;
    const int dx = middle.x - from.x, dy = middle.y - from.y;
    const int dx2 = edge.to.x - middle.x, dy2 = edge.to.y - middle.y;
    const int n = edgeBits(from, edge);
    // The first bit marks an edge as opposed to a change of style, the second a straight one.
    out->bits(2, isLine ? 3 : 2);
    out->bits(4, n - 2);
    // A line along an axis stores one difference. The two bits are 0 for "not general" and then 1
    // for vertical, so from (0, 0) to (0, 100) they are 01, followed by 100 alone.
    if (isLine && (dx == 0 || dy == 0)) {
        out->bits(2, dx == 0);
        out->bits(n, dx == 0 ? dy : dx);
        return;
    }
    if (isLine) out->bits(1, 1);
    out->bits(n, dx);
    out->bits(n, dy);
    if (isLine) return;
    out->bits(n, dx2);
    out->bits(n, dy2);
}

// Counts the sides that a ray from `p` towards greater x crosses; an odd number means inside. The
// last point is joined to the first. One end counts as above only if strictly greater, so a corner
// on the ray isn't counted twice and level sides, which would divide by 0, are skipped.
bool contains(const std::vector<Point>& outline, Point p) {
    bool inside = false;
    for (size_t i = 0, j = outline.size() - 1; i < outline.size(); j = i++) {
        const Point &a = outline[i], &b = outline[j];
        if ((a.y > p.y) != (b.y > p.y) && p.x < a.x + double(b.x - a.x) * (p.y - a.y) / (b.y - a.y))
            inside = !inside;
    }
    return inside;
}

// For each outline whether its fill lies to the left of its edges and not to the right. An outline inside
// another one with the same fill is a hole; with `winding` only if it runs the other way.
std::vector<bool> fillsOnLeft(const Drawing& drawing, bool winding) {
    struct Outline {
        int fill;
        std::vector<Point> points;

        // Clockwise, y growing downwards.
        bool runsClockwise() const {
            // Adds up twice the signed area. The products are made as double because two
            // coordinates in twips can overflow an int.
            double area = 0;
            for (size_t i = 0, j = points.size() - 1; i < points.size(); j = i++)
                area += double(points[j].x) * points[i].y - double(points[i].x) * points[j].y;
            return area >= 0;
        }
    };
    std::vector<Outline> outlines;
    for (const Edge& edge : drawing.edges) {
        if (edge.kind == Edge::Move) outlines.push_back({edge.fill, {}});
        // A curve counts as two straight sides by way of its control point, which is exact enough
        // to tell direction and nesting but not the true outline.
        if (edge.kind == Edge::Curve) outlines.back().points.push_back(edge.control);
        outlines.back().points.push_back(edge.to);
    }
    std::vector<bool> left;
    for (const Outline& outline : outlines) {
        const bool isClockwise = outline.runsClockwise();
        int around = 0, turns = isClockwise ? 1 : -1;
        for (const Outline& other : outlines) {
            // Only the first point is tested, so outlines that cross each other are judged by
            // where that point lies.
            if (&other == &outline || other.fill != outline.fill ||
                !contains(other.points, outline.points[0]))
                continue;
            around++;
            turns += other.runsClockwise() ? 1 : -1;
        }
        // For a clockwise outline inside another clockwise one, `around` is 1 and makes it a hole,
        // but with `winding` the turns are 2 and it is filled. Run the other way, its turns are 0
        // and it is a hole in both cases.
        const bool isHole = winding ? turns == 0 : around % 2;
        // The inside of a clockwise outline is on its right, so a plain one has its fill there and
        // a hole has it on the left; running the other way swaps both.
        left.push_back(isClockwise == isHole);
    }
    return left;
}

// The lines of a list of styles lie above all its fills. A fill that comes behind a line begins another list.
std::vector<Drawing> listsOf(const Drawing& drawing) {
    std::vector<Drawing> lists(1, Drawing({}));
    int fill = 0, stroke = 0;  // the last ones that were taken over
    // Copies a style into the current list when it is not the last one taken or the list has none
    // yet, then replaces the number by its place in that list. `last` keeps the number from the
    // whole drawing, so the two are compared before the change.
    const auto take = [](int& number, int& last, const auto& all, auto& taken) {
        if (number == 0) return;
        if (std::exchange(last, number) != number || taken.empty()) taken.push_back(all[size_t(number - 1)]);
        number = int(taken.size());
    };
    for (Edge edge : drawing.edges) {
        if (edge.kind == Edge::Move) {
            const bool covers = edge.fill != 0 && edge.fill != fill;
            if (covers && !lists.back().strokes.empty()) lists.push_back(Drawing({}));
            take(edge.fill, fill, drawing.fills, lists.back().fills);
            take(edge.line, stroke, drawing.strokes, lists.back().strokes);
        }
        lists.back().edges.push_back(edge);
    }
    return lists;
}

// The second end of a morph shape has no styles of its own.
void writeEdges(const Words& line, const Drawing& drawing, bool withStyles, bool winding, Writer* out) {
    const int fillBits = withStyles ? unsignedBits(drawing.fills.size()) : 0;
    const int lineBits = withStyles ? unsignedBits(drawing.strokes.size()) : 0;
    // Each width has to fit in its own field of four bits.
    if (fillBits > 15 || lineBits > 15) line.fail("too many styles");
    out->align();
    out->bits(4, fillBits);
    out->bits(4, lineBits);
    const std::vector<bool> onLeft = fillsOnLeft(drawing, winding);
    size_t outline = 0;
    Point pen = {};
    // Starts from none for each list, since the style numbers of an earlier list mean nothing in
    // this one.
    int left = 0, right = 0, stroke = 0;
    for (const Edge& edge : drawing.edges) {
        if (edge.kind == Edge::Move) {
            const bool isLeft = onLeft[outline++];
            const int newLeft = isLeft ? edge.fill : 0, newRight = isLeft ? 0 : edge.fill;
            // A style is written only when it changes. With a width of 0 there are no bits for a
            // number, so the flags stay off for the end of a morph.
            const bool setLeft = fillBits && newLeft != left, setRight = fillBits && newRight != right;
            const bool setLine = lineBits && edge.line != stroke;
            // Bit 1 says that a position follows and is set for every Move, so this record can't
            // be taken for the six zero bits of `endEdges`. The values follow in the order
            // position, left, right, line.
            out->bits(6, 1 | (setLeft ? 2 : 0) | (setRight ? 4 : 0) | (setLine ? 8 : 0));
            const int n = std::max(signedBits(edge.to.x), signedBits(edge.to.y));
            out->bits(5, n);
            out->bits(n, edge.to.x);
            out->bits(n, edge.to.y);
            if (setLeft) out->bits(fillBits, left = newLeft);
            if (setRight) out->bits(fillBits, right = newRight);
            if (setLine) out->bits(lineBits, stroke = edge.line);
        } else {
            writeEdge(pen, edge, out);
        }
        pen = edge.to;
    }
}

void endEdges(Writer* out) {
    out->bits(6, 0);
    out->align();
}

// The scaling flags of a shape: 1 some line scales, 2 some line keeps its width in a direction.
int scalingFlags(const Drawing& drawing) {
    int flags = 0;
    for (const Stroke& s : drawing.strokes) {
        const int kept = s.flags & (ScaleX | ScaleY);
        // A line that scales both ways adds 1, one with scale=none adds 2, and one with scale=x or
        // scale=y adds both, which makes 3.
        flags |= (kept != (ScaleX | ScaleY) ? 1 : 0) | (kept != 0 ? 2 : 0);
    }
    return flags;
}

bool hasLineFlags(const Drawing& drawing) {
    return std::any_of(drawing.strokes.begin(), drawing.strokes.end(),
                       [](const Stroke& s) { return s.flags != 0; });
}

bool isTransparent(const Paint& paint) {
    return paint.color.alpha != 255 || std::any_of(paint.stops.begin(), paint.stops.end(),
                                                   [](const Paint::Stop& s) { return s.color.alpha != 255; });
}

int chooseTag(int needed, std::initializer_list<int> tags, Words* line) {
    // The comparison below needs codes that grow with what their format can hold. An asked code
    // that is too low, or not in the list, fails just like an unknown one.
    const double asked = line->numberOption("tag").value_or(needed);
    for (int code : tags)
        if (code == asked && code >= needed) return code;
    line->fail("this drawing needs tag " + std::to_string(needed));
}

void writeStyles(const Drawing& drawing, int tagCode, Writer* out) {
    const bool withAlpha = tagCode >= tag::Shape3;
    writeCount(drawing.fills.size(), out);
    for (const Paint& paint : drawing.fills) writePaint(paint, withAlpha, out);
    writeCount(drawing.strokes.size(), out);
    for (const Stroke& stroke : drawing.strokes) {
        out->u16(uint32_t(stroke.width));
        if (tagCode == tag::Shape4) writeLineFlags(stroke, out);
        // HasFill is itself a flag, and flags force Shape4, so a filled line can't get into an
        // older tag here.
        stroke.flags& HasFill ? writePaint(stroke.paint, true, out)
                              : writeColor(stroke.paint.color, withAlpha, out);
    }
}

}  // namespace

void writeShape(const Drawing& drawing, int id, bool winding, Words* line, Writer* out) {
    const std::vector<Drawing> lists = listsOf(drawing);
    const bool isLarge = drawing.fills.size() >= 255 || drawing.strokes.size() >= 255;
    // The conditions run from the simplest tag to the richest, and each later one overrides those
    // before; in another order a transparent drawing with line flags would end up too low. The
    // size matters because the first format has no long count.
    int needed = isLarge || lists.size() > 1 ? tag::Shape2 : tag::Shape1;
    for (const Paint& paint : drawing.fills)
        if (isTransparent(paint)) needed = tag::Shape3;
    for (const Stroke& stroke : drawing.strokes)
        if (isTransparent(stroke.paint)) needed = tag::Shape3;
    if (hasLineFlags(drawing) || winding) needed = tag::Shape4;
    const int code = chooseTag(needed, {tag::Shape1, tag::Shape2, tag::Shape3, tag::Shape4}, line);

    Writer body;
    body.u16(uint32_t(id));
    bounds(drawing, true).write(&body);
    if (code == tag::Shape4) {
        // This tag also stores the box of the bare edges, without the reach of the lines.
        bounds(drawing, false).write(&body);
        body.u8(uint32_t(scalingFlags(drawing) | (winding ? 4 : 0)));
    }
    for (const Drawing& list : lists) {
        if (&list != &lists[0]) {
            // Stands where an end record would, so the edges of the earlier list go on into the
            // new styles; only the last list is closed by `endEdges`.
            body.bits(6, kNewStyles);
            body.align();
        }
        writeStyles(list, code, &body);
        writeEdges(*line, list, true, winding, &body);
    }
    endEdges(&body);
    out->tag(code, body.bytes);
}

namespace {

void writeMorphPaint(const Words& line, const Paint& from, const Paint& to, Writer* out) {
    // The code, bitmap and number of colours are stored once for both ends, so they have to agree.
    // The spread is taken from the start alone.
    if (from.code != to.code || from.bitmap != to.bitmap || from.stops.size() != to.stops.size())
        line.fail("both ends need fills of the same kind, with equally many colours");
    out->u8(uint32_t(from.code));
    if (from.code == Solid) {
        writeColor(from.color, true, out);
        return writeColor(to.color, true, out);
    }
    if (from.code >= Bitmap) out->u16(uint32_t(from.bitmap));
    writeMatrix(from.matrix, out);
    writeMatrix(to.matrix, out);
    if (from.code >= Bitmap) return;
    out->u8(uint32_t(from.gradientBits) | uint32_t(from.stops.size()));
    for (size_t i = 0; i < from.stops.size(); i++)
        for (const Paint* end : {&from, &to}) {
            out->u8(end->stops[i].ratio);
            writeColor(end->stops[i].color, true, out);
        }
    if (from.code != Focal) return;
    out->fixed8(from.focus);
    out->fixed8(to.focus);
}

}  // namespace

void writeMorph(const Drawing& from, Drawing to, int id, Words* line, Writer* out) {
    // `to` is a copy, so it can borrow the styles of the start before the counts are compared.
    if (to.fills.empty()) to.fills = from.fills;
    if (to.strokes.empty()) to.strokes = from.strokes;
    if (from.fills.size() != to.fills.size() || from.strokes.size() != to.strokes.size())
        line->fail("both ends need equally many fills and lines");
    // With both ends of both ranges given, different lengths fail too. Only the places of the
    // Moves have to match: a line may turn into a curve.
    if (!std::equal(
            from.edges.begin(), from.edges.end(), to.edges.begin(), to.edges.end(),
            [](const Edge& a, const Edge& b) { return (a.kind == Edge::Move) == (b.kind == Edge::Move); }))
        line->fail("both ends need equally many edges in each outline");
    for (size_t i = 0; i < from.edges.size(); i++) to.edges[i].line = from.edges[i].line;
    const int code = chooseTag(hasLineFlags(from) ? tag::MorphShape2 : tag::MorphShape1,
                               {tag::MorphShape1, tag::MorphShape2}, line);

    // Holds the styles and the start's edges apart from the body, because their size has to be
    // written before them.
    Writer styles;
    writeCount(from.fills.size(), &styles);
    for (size_t i = 0; i < from.fills.size(); i++)
        writeMorphPaint(*line, from.fills[i], to.fills[i], &styles);
    writeCount(from.strokes.size(), &styles);
    for (size_t i = 0; i < from.strokes.size(); i++) {
        const Stroke &a = from.strokes[i], &b = to.strokes[i];
        styles.u16(uint32_t(a.width));
        styles.u16(uint32_t(b.width));
        if (code == tag::MorphShape2) writeLineFlags(a, &styles);
        // The flags are stored once, from the start, so both ends must agree on whether a fill or
        // two colours follow.
        if ((a.flags ^ b.flags) & HasFill) line->fail("both ends need lines of the same kind");
        if (a.flags & HasFill) {
            writeMorphPaint(*line, a.paint, b.paint, &styles);
        } else {
            writeColor(a.paint.color, true, &styles);
            writeColor(b.paint.color, true, &styles);
        }
    }
    writeEdges(*line, from, true, false, &styles);
    endEdges(&styles);

    Writer body;
    body.u16(uint32_t(id));
    for (const Drawing* end : {&from, &std::as_const(to)}) bounds(*end, true).write(&body);
    if (code == tag::MorphShape2) {
        for (const Drawing* end : {&from, &std::as_const(to)}) bounds(*end, false).write(&body);
        body.u8(uint32_t(scalingFlags(from)));
    }
    body.u32(uint32_t(styles.bytes.size()));  // where the end's edges begin, behind this field
    body.append(styles.bytes);
    // Written without styles, so both widths are 0; the end's edges are painted with the styles
    // that the start's edges name.
    writeEdges(*line, to, false, false, &body);
    endEdges(&body);
    out->tag(code, body.bytes);
}

}  // namespace odc

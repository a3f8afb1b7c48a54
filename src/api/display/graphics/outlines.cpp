// Graphics: lines, curves and the figures that are made of them. Points are rounded to twips at the last
// moment.

#include <algorithm>
#include <array>

#include "api/display/graphics/graphics.h"
#include "api/display/graphics/graphics.natives.h"
#include "api/integration/core.h"
#include "api/integration/toplevel.h"
#include "vm2/classes/arrays/vector.h"

namespace ork2 {

namespace {

// NaN becomes 0. The clamp comes before the rounding, so infinite and huge values still fit an
// integer and stay short of Rect::kEmpty. With 20 twips to a pixel, 1.53 gives 30.6 and so 31.
int32_t twips(double pixels) {
    constexpr double kFarthest = Rect::kEmpty - 1;
    return isNaN(pixels) ? 0 : roundToInt(std::clamp(pixels * kTwipsPerPixel, -kFarthest, kFarthest));
}

Point at(double x, double y) {
    return {twips(x), twips(y)};
}

// For sums: at() turns a NaN into 0 by itself, but NaN plus a width would lose the width as well.
double orZero(double value) {
    return isNaN(value) ? 0 : value;
}

void checkParameters(NativeCall& call, bool valid) {
    if (!valid) call.toplevel().throwArgumentError(ErrorId::kInvalidParameter);
}

// Throws if one of the values is NaN. Infinite ones pass, and twips() limits them later.
void checkNumbers(NativeCall& call, std::initializer_list<double> values) {
    checkParameters(call, std::ranges::none_of(values, isNaN));
}

// A corner of a rectangle that is cut by a quarter of an ellipse, going clockwise.
struct RoundCorner {
    // A vector from the corner along one of its two sides, as long as the radius in that
    // direction.
    struct Step {
        double x, y;
    };

    // Fractions of the way from the corner to where the arc begins and ends.
    Point point(double backward, double forward) const {
        return at(x + back.x * backward + ahead.x * forward, y + back.y * backward + ahead.y * forward);
    }
    Point start() const { return point(1, 0); }
    Point end() const { return point(0, 1); }

    // Two curves of 45 degrees.
    void drawArc(Graphics& drawing) const {
        // For a radius of 1 the middle of the arc lies 1 - cos 45° = 0.2929 from both sides, and
        // its tangent meets each side at twice that, 0.5858 from the corner. There the control
        // points stand, so the two curves join without a bend.
        constexpr double kControl = 0.585786437626905, kMiddle = 0.292893218813453;
        // Looking at one vector is enough, as both callers pass radii that are either both zero or
        // both not. Start and end then fall on the corner itself.
        if (back.x == 0 && back.y == 0) return;
        drawing.curveTo(point(kControl, 0), point(kMiddle, kMiddle));
        drawing.curveTo(point(0, kControl), end());
    }

    double x, y;
    Step back, ahead;
};

struct Radii {
    double x, y;
};

// Whether a straight side gets its line even when the arcs leave it no length.
enum class EmptySides { kDrawn, kLeftOut };

void drawRounded(Graphics& drawing, double x, double y, double width, double height, Radii topLeft,
                 Radii topRight, Radii bottomLeft, Radii bottomRight, EmptySides emptySides) {
    // From the bottom right clockwise, with y growing downwards. For a box of 100 by 50 at 0, 0
    // with radii of 10, the first arc leads from 100, 40 to 90, 50, and the line after it to 10,
    // 50.
    const std::array<RoundCorner, 4> corners = {{
        {x + width, y + height, {0, -bottomRight.y}, {-bottomRight.x, 0}},
        {x, y + height, {bottomLeft.x, 0}, {0, -bottomLeft.y}},
        {x, y, {0, topLeft.y}, {topLeft.x, 0}},
        {x + width, y, {-topRight.x, 0}, {0, topRight.y}},
    }};
    drawing.moveTo(corners[0].start());
    for (size_t i = 0; i < corners.size(); ++i) {
        corners[i].drawArc(drawing);
        // The index wraps after the last corner, so the final line runs down the right side to
        // where moveTo began and closes the figure. The points compared below are already rounded,
        // so a side shorter than a twip can count as empty.
        const Point next = corners[(i + 1) % corners.size()].start();
        if (emptySides == EmptySides::kDrawn || next != corners[i].end()) drawing.lineTo(next);
    }
}

// Radii that do not fit on their common side get half of it each, whatever their proportion: 30
// and 10 on a side of 20 become 10 and 10.
void shareSide(double& first, double& second, double side) {
    if (first + second > side) first = second = side / 2;
}

// A null vector counts as an empty one, so callers can ask for its size and data without a check
// of their own.
template <class Vector>
std::span<const typename Vector::Element> elementsOf(const Vector* vector) {
    return vector ? vector->elements.view() : std::span<const typename Vector::Element>();
}

}  // namespace

void GraphicsNatives::moveTo(NativeCall&, GraphicsObject* self, double x, double y) {
    if (Graphics* drawing = self->drawing()) drawing->moveTo(at(x, y));
}

void GraphicsNatives::lineTo(NativeCall&, GraphicsObject* self, double x, double y) {
    if (Graphics* drawing = self->drawing()) drawing->lineTo(at(x, y));
}

void GraphicsNatives::curveTo(NativeCall&, GraphicsObject* self, double controlX, double controlY, double x,
                              double y) {
    if (Graphics* drawing = self->drawing()) drawing->curveTo(at(controlX, controlY), at(x, y));
}

void GraphicsNatives::drawRect(NativeCall& call, GraphicsObject* self, double x, double y, double width,
                               double height) {
    // Comes before the drawing is looked up, so bad numbers throw even if there is nothing to draw
    // into. A NaN in x or y is no error and counts as 0.
    checkNumbers(call, {width, height});
    Graphics* drawing = self->drawing();
    if (!drawing) return;
    // The far corner is rounded from the whole sum, not from a rounded width. With x and width
    // both 0.03, each alone would round to 1 twip and give 2, but the sum of 1.2 gives 1.
    const Point first = at(x, y), opposite = at(orZero(x) + width, orZero(y) + height);
    drawing->moveTo(first);
    // The first corner comes again at the end, to close the outline.
    for (const Point corner : {Point{opposite.x, first.y}, opposite, Point{first.x, opposite.y}, first})
        drawing->lineTo(corner);
}

void GraphicsNatives::drawRoundRect(NativeCall& call, GraphicsObject* self, double x, double y, double width,
                                    double height, double ellipseWidth, double ellipseHeight) {
    checkNumbers(call, {width, height, ellipseWidth});
    // The ellipse is given by its diameters, and half a side is the most a radius can be. A NaN
    // height means the same as the width, so it is not among the checked numbers: 100 by 20 with
    // an ellipse of 30 gives radii of 15 and 10.
    Radii r{std::min(width, ellipseWidth) / 2,
            std::min(height, isNaN(ellipseHeight) ? ellipseWidth : ellipseHeight) / 2};
    // With one radius at zero the corner is sharp. Both must be zero then, because drawArc looks
    // at only one of its vectors.
    if (r.x == 0 || r.y == 0) r = {};
    if (Graphics* drawing = self->drawing())
        drawRounded(*drawing, orZero(x), orZero(y), width, height, r, r, r, r, EmptySides::kDrawn);
}

void GraphicsNatives::drawRoundRectComplex(NativeCall& call, GraphicsObject* self, double x, double y,
                                           double width, double height, double topLeft, double topRight,
                                           double bottomLeft, double bottomRight) {
    checkNumbers(call, {width, height, topLeft, topRight, bottomLeft, bottomRight});
    // The order matters: the sides at the left and right share what the top and bottom have
    // already changed.
    shareSide(topLeft, topRight, width);
    shareSide(bottomLeft, bottomRight, width);
    shareSide(topLeft, bottomLeft, height);
    shareSide(topRight, bottomRight, height);
    if (Graphics* drawing = self->drawing()) {
        drawRounded(*drawing, orZero(x), orZero(y), width, height, {topLeft, topLeft}, {topRight, topRight},
                    {bottomLeft, bottomLeft}, {bottomRight, bottomRight}, EmptySides::kLeftOut);
    }
}

void GraphicsNatives::drawPath(NativeCall& call, GraphicsObject* self, IntVectorObject* commands,
                               DoubleVectorObject* data, String* winding) {
    constexpr Choice<bool> kIsNonZero[] = {{"evenOdd", false}, {"nonZero", true}};
    // Null or empty vectors end the call before the other arguments are checked. Below this line
    // both vectors exist.
    if (elementsOf(commands).empty() || elementsOf(data).empty()) return;
    // Coordinates come in pairs of x and y.
    checkParameters(call, data->length() % 2 == 0);
    // Without a name the rule is even-odd.
    const bool nonZero = winding && PlayerToplevel::of(call).enumValue(kIsNonZero, "winding", winding);
    if (Graphics* drawing = self->drawing()) {
        drawing->drawPath(elementsOf(commands).data(), commands->length(), elementsOf(data).data(),
                          data->length(), nonZero);
        PlayerVmCore::of(call.core).checkPatience();
    }
}

void GraphicsNatives::drawTriangles(NativeCall& call, GraphicsObject* self, DoubleVectorObject* vertices,
                                    IntVectorObject* indices, DoubleVectorObject* uvtData,
                                    String* cullingName) {
    constexpr Choice<int> kCullings[] = {{"none", 0}, {"positive", 1}, {"negative", -1}};
    if (elementsOf(vertices).empty()) return;
    const uint32_t points = vertices->length() / 2;
    // Three indices make a triangle. Without indices, each six numbers do, as three points in a
    // row.
    checkParameters(call, indices ? indices->length() % 3 == 0 : vertices->length() % 6 == 0);
    // Each point has two or three numbers here: 4 points need 8 or 12.
    checkParameters(call, !uvtData || uvtData->length() == 2 * points || uvtData->length() == 3 * points);
    const int culling =
        cullingName ? PlayerToplevel::of(call).enumValue(kCullings, "culling", cullingName) : 0;
    Graphics* drawing = self->drawing();
    // An empty list of indices draws nothing, while a null one means the points in their order.
    // They must be told apart here, since elementsOf gives a size of zero for both.
    if (!drawing || (indices && !indices->length())) return;
    drawing->drawTriangles(elementsOf(vertices).data(), vertices->length(), elementsOf(indices).data(),
                           uint32_t(elementsOf(indices).size()), elementsOf(uvtData).data(),
                           uint32_t(elementsOf(uvtData).size()), culling);
}

}  // namespace ork2

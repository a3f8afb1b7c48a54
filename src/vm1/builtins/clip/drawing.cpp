/*
 * Turns the drawing calls of scripts into lines, curves and fills in the graphics of a clip.
 * Methods with arguments convert them all before they look up the clip, because a script run by a
 * conversion could remove it. Gradients, for fills and for lines alike, are read as a whole by
 * readGradient, and if any part is wrong the clip stays untouched. Positions arrive in pixels and
 * are passed on in twips.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <memory>
#include <span>

#include "bitmap/data/shown_bitmaps.h"
#include "display/display_object.h"
#include "display/graphics.h"
#include "display/graphics_words.h"
#include "foundation/numbers.h"
#include "player/core/player.h"
#include "vm1/builtins/bitmap/bitmap_data.h"
#include "vm1/builtins/geometry_objects.h"
#include "vm1/ork1_machine.h"

// MovieClip: the methods that draw into a clip.
namespace {

using namespace graphics_words;

// --- Arguments. Conversions may run scripts, so they come first, and then the clip is looked up

int32_t twips(Ork1NativeCall& call, uint32_t argument) {
    // What is not a number counts as 0, so the point is still drawn to. Fractions of a twip are
    // cut off: 2.57 pixels are 51.4 twips and become 51.
    const double pixels = call.machine().toNumber(call.arguments[argument]);
    return isNaN(pixels) ? 0 : truncToInt(pixels * kTwipsPerPixel);
}

// 0 for a text that is not in the list.
uint16_t choice(Ork1NativeCall& call, uint32_t argument, std::span<const Word> list) {
    // A missing argument gives 0 as well. Callers join the values with OR, where 0 changes
    // nothing; only for the gradient type does readGradient take 0 as a failure.
    if (argument >= call.argumentCount) return 0;
    const OwnedText text = call.machine().toCString(call.arguments[argument]);
    for (const auto& [word, value] : list) {
        if (text && word == text.get()) return value;
    }
    return 0;
}

float alphaPercent(Ork1NativeCall& call, uint32_t argument) {
    // A missing alpha is fully opaque. Movies up to version 7 lose the fraction: 50.7 counts as 50
    // there and stays 50.7 from version 8 on.
    if (argument >= call.argumentCount) return 100;
    const Ork1Atom value = call.arguments[argument];
    return float(call.machine().version() < 8 ? call.machine().toInt32(value)
                                              : call.machine().toNumber(value));
}

// --- Outlines

void moveTo(Ork1NativeCall& call) {
    if (call.argumentCount < 2) return;
    // The braces fix the order of evaluation, x before y, which matters because either conversion
    // may run a script. Parentheses would leave the order open.
    const Point to{twips(call, 0), twips(call, 1)};
    if (DisplayObject* clip = call.thisClip()) Graphics::of(*clip).moveTo(to);
}

void lineTo(Ork1NativeCall& call) {
    if (call.argumentCount < 2) return;
    const Point to{twips(call, 0), twips(call, 1)};
    if (DisplayObject* clip = call.thisClip()) Graphics::of(*clip).lineTo(to);
}

void curveTo(Ork1NativeCall& call) {
    if (call.argumentCount < 4) return;
    const Point control{twips(call, 0), twips(call, 1)}, to{twips(call, 2), twips(call, 3)};
    if (DisplayObject* clip = call.thisClip()) Graphics::of(*clip).curveTo(control, to);
}

void clear(Ork1NativeCall& call) {
    DisplayObject* clip = call.thisClip();
    // Asks for existing graphics and does not go through Graphics::of: a clip that has none stays
    // without.
    if (clip && clip->ext->graphics) clip->ext->graphics->clear();
}

// --- Paints

void beginFill(Ork1NativeCall& call) {
    // An undefined colour ends the current fill. The arguments are converted all the same, so
    // scripts behind them run in either case.
    const bool isEmpty = call.argument(0).isUndefined();
    const SolidPaint paint(uint32_t(call.machine().toInt32(call.argument(0))), alphaPercent(call, 1));
    DisplayObject* const clip = call.thisClip();
    if (!clip) return;
    if (isEmpty) return Graphics::of(*clip).endFill();
    Graphics::of(*clip).beginFill(paint);
}

void beginBitmapFill(Ork1NativeCall& call) {
    const std::shared_ptr<BitmapData> bitmap = ork1BitmapDataOfAtom(call.argument(0));
    // With no bitmap to paint with, the fill that was in force goes on.
    if (!bitmap) return;
    Ork1Machine& machine = call.machine();
    BitmapPaint paint;
    Matrix m;  // in pixels
    if (!readMatrixObject(machine, call.argument(1), &m)) m = Matrix();
    // The script's matrix maps bitmap pixels to pixels, while the paint maps them to twips, hence
    // the factor. An identity matrix becomes a scale of 20, so that one bitmap pixel covers one
    // pixel of the clip.
    paint.matrix.set(m.getA() * kTwipsPerPixel, m.getB() * kTwipsPerPixel, m.getC() * kTwipsPerPixel,
                     m.getD() * kTwipsPerPixel, m.tx, m.ty, m.isFloat);
    // Repeating is on only if the argument is left out; an explicit undefined turns it off.
    // Smoothing is off unless asked for.
    paint.repeats = call.argumentCount < 3 || machine.toBoolean(call.arguments[2]);
    paint.smooth = machine.toBoolean(call.argument(3));
    DisplayObject* const clip = call.thisClip();
    if (!clip) return;
    // The paint is tied to the clip as well as to the bitmap, so it can be made only after the
    // lookup.
    paint.bitmap = std::make_shared<BitmapDataPaint>(bitmap, *clip);
    Graphics::of(*clip).beginFill(std::move(paint));
}

void endFill(Ork1NativeCall& call) {
    if (DisplayObject* clip = call.thisClip()) Graphics::of(*clip).endFill();
}

void lineStyle(Ork1NativeCall& call) {
    constexpr int32_t kDefaultMiter = 3 * 256;
    Ork1Machine& machine = call.machine();
    const bool isEmpty = call.argument(0).isUndefined();
    // The width is passed on as a whole number and, unlike positions, is not turned into twips
    // here: 2.9 becomes 2.
    const int32_t width = isEmpty ? 0 : truncToInt(machine.toNumber(call.arguments[0]));
    const uint32_t rgb = uint32_t(machine.toInt32(call.argument(1)));
    const float alpha = alphaPercent(call, 2);
    uint16_t flags = 0;
    int32_t miterLimit = 0;
    // Movies up to version 7 get plain lines even if they pass more arguments.
    if (machine.version() >= 8) {
        if (machine.toBoolean(call.argument(3))) flags |= kHinting;
        flags |= choice(call, 4, kScaleModes);
        flags |= choice(call, 5, kCaps);
        flags |= choice(call, 6, kJoints);
        // The miter limit counts in 256ths: the default of 3 is 768, and an argument of 2.5 gives
        // 640. An argument replaces the default, which is set for miter joints only.
        if (flags & kMiter) miterLimit = kDefaultMiter;
        if (call.argumentCount > 7)
            miterLimit = uint16_t(truncToInt(machine.toNumber(call.arguments[7]) * 256));
    }
    DisplayObject* const clip = call.thisClip();
    if (!clip) return;
    if (isEmpty) return Graphics::of(*clip).endLines();
    Graphics::of(*clip).lineStyle(width, rgb, alpha, flags, miterLimit);
}

// --- Gradients

constexpr double kGradientSquare = 32768;  // twips

// The members of a matrix description as numbers. False: one is missing.
template <size_t count>
bool readNumbers(Ork1Machine& machine, Ork1Object& object, const char* const (&names)[count],
                 double (&out)[count]) {
    // Stops at the first missing member, with the earlier ones already converted, so after false
    // the array is only partly filled and must not be used.
    for (size_t i = 0; i < count; ++i) {
        Ork1Atom value;
        if (!machine.getMemberByName(&object, names[i], &value)) return false;
        out[i] = machine.toNumber(value);
    }
    return true;
}

// Either a matrix as in zindo.geom; or a box that the gradient fills, turned; or the nine-factor form, whose
// unit is the pixel.
bool readGradientMatrix(Ork1Machine& machine, Ork1Atom value, Matrix* out) {
    // A gradient is defined on a square of 32768 twips, or 1638.4 pixels, around the origin. This
    // factor turns a wanted size in pixels into a scale of that square: 100 pixels give 100 * 20 /
    // 32768, about 0.061.
    constexpr double kScale = double{kTwipsPerPixel} / kGradientSquare;
    if (readMatrixObject(machine, value, out)) return true;
    Ork1Object* const object = machine.toObject(&value);
    if (!object) return false;
    const bool floats = machine.player.version8RulesApply();
    Ork1Atom type;
    // The presence of matrixType decides the form. Any text but "box" is refused, even if the
    // object also has the members of the nine-factor form.
    if (machine.getMemberByName(object, "matrixType", &type)) {
        const OwnedText text = machine.toCString(type);
        double box[5];
        if (!text || std::strcmp(text.get(), "box") ||
            !readNumbers(machine, *object, {"x", "y", "w", "h", "r"}, box)) {
            return false;
        }
        const auto [x, y, w, h, r] = box;
        const double cos = std::cos(r), sin = std::sin(r);
        // The square has its middle at the origin, so it is moved to the middle of the box and
        // turns around that point. A box at (10, 20), 100 wide and 50 high, has its middle at (60,
        // 45), which is (1200, 900) in twips.
        out->set(cos * w * kScale, sin * h * kScale, -sin * w * kScale, cos * h * kScale,
                 (x + w / 2) * kTwipsPerPixel, (y + h / 2) * kTwipsPerPixel, floats);
        return true;
    }
    double factors[6];
    // Only six of the nine factors are read; c, f and i have no place in the matrix and may be
    // absent.
    if (!readNumbers(machine, *object, {"a", "b", "d", "e", "g", "h"}, factors)) return false;
    const auto [a, b, d, e, g, h] = factors;
    out->set(a * kScale, b * kScale, d * kScale, e * kScale, g * kTwipsPerPixel, h * kTwipsPerPixel, floats);
    return true;
}

// Movies up to version 7 take numbers only.
bool readStops(Ork1NativeCall& call, GradientPaint* paint) {
    Ork1Machine& machine = call.machine();
    Ork1Object* lists[3];  // colours, alphas, ratios
    for (uint32_t i = 0; i < 3; ++i) {
        const Ork1Atom value = call.arguments[i + 1].plain();
        if (!value.isObject()) return false;
        lists[i] = value.object();
    }
    const int32_t length = lists[0]->getLength();
    // The three lists describe the same stops side by side, so lists of different lengths are
    // refused.
    if (lists[1]->getLength() != length || lists[2]->getLength() != length) return false;

    const bool converts = machine.version() >= 8;
    // Surplus stops are dropped and do not spoil the gradient: up to version 7 a list of ten
    // yields its first eight.
    const int32_t count = std::clamp(length, 0, converts ? GradientRecord::kMaxStops : 8);
    uint32_t colors[GradientRecord::kMaxStops], ratios[GradientRecord::kMaxStops];
    float alphas[GradientRecord::kMaxStops];
    // For older movies an element that is not a number, such as the text "255", counts as 0 and is
    // not converted, so no script runs for it.
    auto element = [&](int list, int32_t i) {
        Ork1Atom value;
        lists[list]->getElement(i, &value);
        return converts || value.isNumber() ? value : Ork1Atom::smallInteger(0);
    };
    for (int32_t i = 0; i < count; ++i) {
        colors[i] = uint32_t(machine.toInt32(element(0, i)));
        const Ork1Atom alpha = element(1, i);
        alphas[i] = float(converts ? machine.toNumber(alpha) : machine.toInt32(alpha));
        ratios[i] = uint32_t(machine.toInt32(element(2, i)));
    }
    return paint->setColors(count, colors, alphas, ratios);
}

// False: the arguments describe none, and nothing happens.
bool readGradient(Ork1NativeCall& call, GradientPaint* paint) {
    constexpr uint32_t kLeast = 5, kMost = 8;
    constexpr uint16_t kLinear = 1, kRadial = 2;
    Ork1Machine& machine = call.machine();
    // Up to version 7 exactly five arguments are accepted. From version 8 on, spread,
    // interpolation and focus may follow, which makes eight at most.
    if (call.argumentCount < kLeast || call.argumentCount > (machine.version() < 8 ? kLeast : kMost))
        return false;
    const uint16_t spread = choice(call, 5, kSpreads);
    paint->spreadInterpolation = uint8_t(spread | choice(call, 6, kInterpolations));
    constexpr Word kTypes[] = {{"linear", kLinear}, {"radial", kRadial}};
    const uint16_t type = choice(call, 0, kTypes);
    if (!type) return false;
    paint->isLinear = type == kLinear;
    if (type == kRadial && call.argumentCount == kMost) {
        // The focus runs from -1 to 1 and is stored in 255ths: 0.5 gives 127, and -2 is held at
        // -255. NaN is caught first, as it would pass through the clamp and has no defined value
        // as an integer.
        const double focus = machine.toNumber(call.arguments[7]) * 255;
        paint->focalRatio = int16_t(isNaN(focus) ? 0 : std::clamp(focus, -255.0, 255.0));
    }
    return readStops(call, paint) && readGradientMatrix(machine, call.arguments[4], &paint->matrix);
}

void beginGradientFill(Ork1NativeCall& call) {
    GradientPaint paint;
    // Undefined ends the fill and must be noticed before readGradient, which would refuse so few
    // arguments. Faulty arguments leave the current fill as it is.
    const bool isEmpty = call.argument(0).isUndefined();
    if (!isEmpty && !readGradient(call, &paint)) return;
    DisplayObject* const clip = call.thisClip();
    if (!clip) return;
    if (isEmpty) return Graphics::of(*clip).endFill();
    Graphics::of(*clip).beginFill(std::move(paint));
}

void lineGradientStyle(Ork1NativeCall& call) {
    GradientPaint paint;
    // Here undefined does nothing, whereas in lineStyle it ends the lines.
    if (call.argument(0).isUndefined() || !readGradient(call, &paint)) return;
    if (DisplayObject* clip = call.thisClip()) Graphics::of(*clip).linePaint(std::move(paint));
}

// Movies may call it; there are no such fills.
void beginMeshFill(Ork1NativeCall&) {}

constexpr Ork1NativeMethod kMethods[] = {
    {1, beginFill},         {2, beginGradientFill}, {3, moveTo},           {4, lineTo},
    {5, curveTo},           {6, lineStyle},         {7, endFill},          {8, clear},
    {9, lineGradientStyle}, {10, beginMeshFill},    {11, beginBitmapFill},
};

}  // namespace

const Ork1NativeClass drawingClass{901, kMethods};

/*
 * Converts between native rectangles, matrices and points and the script objects that stand for
 * them. Reading goes member by member through one helper and stops at the first that is missing.
 * The other way, a constructor is found by its dotted name, the numbers become script values, and
 * the constructor runs with them. Matrix offsets are scaled between pixels and twips in both
 * directions, while rectangles and points are read unscaled.
 */
#include "vm1/builtins/geometry_objects.h"

#include <sstream>

#include "foundation/numbers.h"
#include "player/core/player.h"
#include "vm1/ork1_machine.h"

namespace {

bool readMember(Ork1Machine& machine, Ork1Atom object, const char* name, double* out) {
    Ork1Property* record = object.isObject() ? object.object()->findPropertyByCString(name) : nullptr;
    if (!record) return false;
    *out = machine.toNumber(record->value);
    return true;
}

// `start` is added before the cut, so an edge comes from the full sum: from -10 with a width of
// 5.7 the sum is -4.3 and the edge -4, where cutting the width first would give -5.
bool readInteger(Ork1Machine& machine, Ork1Atom object, const char* name, int32_t* out, double scale = 1,
                 int32_t start = 0) {
    double number;
    if (!readMember(machine, object, name, &number)) return false;
    *out = truncToInt(start + number * scale);
    return true;
}

}  // namespace

bool readRectangleObject(Ork1Machine& machine, Ork1Atom value, Rect* out) {
    // The order matters: xmin and ymin are the starts for width and height, and && makes sure they
    // are set before they are passed on.
    return readInteger(machine, value, "x", &out->xmin) && readInteger(machine, value, "y", &out->ymin) &&
           readInteger(machine, value, "width", &out->xmax, 1, out->xmin) &&
           readInteger(machine, value, "height", &out->ymax, 1, out->ymin);
}

bool readMatrixObject(Ork1Machine& machine, Ork1Atom value, Matrix* out) {
    if (!value.isObject()) return false;
    // Resets the whole matrix first, so after a missing member the remaining factors are those of
    // the identity and not the caller's old ones.
    out->setIdentity(machine.player.version8RulesApply());
    constexpr struct {
        const char* name;
        void (Matrix::*set)(double);
    } kFactors[] = {{"a", &Matrix::setA}, {"b", &Matrix::setB}, {"c", &Matrix::setC}, {"d", &Matrix::setD}};
    for (const auto& factor : kFactors) {
        double number;
        if (!readMember(machine, value, factor.name, &number)) return false;
        (out->*factor.set)(number);
    }
    return readInteger(machine, value, "tx", &out->tx, kTwipsPerPixel) &&
           readInteger(machine, value, "ty", &out->ty, kTwipsPerPixel);
}

bool readPointObject(Ork1Machine& machine, Ork1Atom value, Point* out) {
    return readInteger(machine, value, "x", &out->x) && readInteger(machine, value, "y", &out->y);
}

// --- New objects

Ork1Object* findClass(Ork1NativeCall& call, const char* name) {
    Ork1Machine& machine = call.machine();
    Ork1Atom value;
    if (const SecurityContext* const asker = call.asker(); !asker || !asker->isForSeveral()) {
        machine.getVariable(call.clip, machine.makeName(name), &value);
    } else {  // the caller's variables are not open to it: it has the classes of its library
        value = machine.objectAtom(machine.getGlobalObject(true));
        std::istringstream path(name);
        for (std::string step; std::getline(path, step, '.');) {
            // For "zindo.geom.Matrix" the value moves from the global object to zindo, then geom,
            // then Matrix. Each holder must be an object before its member is read.
            const Ork1Atom around = value.plain();
            if (!around.isObject() || !machine.getMemberByName(around.object(), step.c_str(), &value))
                return nullptr;
        }
    }
    return value.plain().isObject() ? value.plain().object() : nullptr;
}

Ork1Atom newInstance(Ork1NativeCall& call, const char* className, std::initializer_list<double> arguments) {
    // The most numbers a caller may pass; a rectangle takes four and a matrix six.
    constexpr size_t kMost = 8;
    Ork1Object* const constructor = findClass(call, className);
    if (!constructor) return Ork1Atom::undefined();
    Ork1Atom values[kMost];
    uint32_t count = 0;
    for (double argument : arguments) values[count++] = call.machine().number(argument);
    return call.machine().construct(constructor, values, count);
}

Ork1Atom newRectangle(Ork1NativeCall& call, double x, double y, double width, double height) {
    return newInstance(call, "zindo.geom.Rectangle", {x, y, width, height});
}

Ork1Atom newRectangleOfTwips(Ork1NativeCall& call, const Rect& rect) {
    // Whole-number division drops the fraction: at 20 twips to the pixel, 50 twips give 2.
    // newMatrix divides by a double instead and keeps 2.5.
    return newRectangle(call, rect.xmin / kTwipsPerPixel, rect.ymin / kTwipsPerPixel,
                        rect.width() / kTwipsPerPixel, rect.height() / kTwipsPerPixel);
}

Ork1Atom newMatrix(Ork1NativeCall& call, const Matrix& m) {
    return newInstance(call, "zindo.geom.Matrix",
                       {m.getA(), m.getB(), m.getC(), m.getD(), m.tx / double(kTwipsPerPixel),
                        m.ty / double(kTwipsPerPixel)});
}

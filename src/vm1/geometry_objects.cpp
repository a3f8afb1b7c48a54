/*
 * Turns script objects into native rectangles, matrices and points by looking up their members by
 * name. All three readers go through readInteger, which scales, shifts and cuts a number, and they
 * stop at the first member that is missing.
 */
#include "vm1/geometry_objects.h"

#include "foundation/numbers.h"
#include "player/core/player.h"
#include "vm1/ork1_machine.h"

namespace {

bool readMember(Ork1Machine& machine, Ork1Atom object, const char* name, double* out) {
    // A value that is no object is treated like a missing member, so the caller's output stays as
    // it was.
    Ork1Property* record = object.isObject() ? object.object()->findPropertyByCString(name) : nullptr;
    if (!record) return false;
    *out = machine.toNumber(record->value);
    return true;
}

bool readInteger(Ork1Machine& machine, Ork1Atom object, const char* name, int32_t* out, double scale = 1,
                 int32_t start = 0) {
    double number;
    if (!readMember(machine, object, name, &number)) return false;
    *out = truncToInt(start + number * scale);
    return true;
}

}  // namespace

bool readRectangleObject(Ork1Machine& machine, Ork1Atom value, Rect* out) {
    // The order matters: width and height are added to xmin and ymin, which are already cut. With
    // x = 1.5 and width = 2.7, xmin is 1 and xmax is 3, from 3.7.
    return readInteger(machine, value, "x", &out->xmin) && readInteger(machine, value, "y", &out->ymin) &&
           readInteger(machine, value, "width", &out->xmax, 1, out->xmin) &&
           readInteger(machine, value, "height", &out->ymax, 1, out->ymin);
}

bool readMatrixObject(Ork1Machine& machine, Ork1Atom value, Matrix* out) {
    constexpr double kTwips = 20;
    if (!value.isObject()) return false;
    // Comes before the members are read, so a matrix with missing ones is left as the identity
    // with those already found.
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
    // Pixels become twips, 20 to a pixel: a "tx" of 10.37 gives 207, from 207.4.
    return readInteger(machine, value, "tx", &out->tx, kTwips) &&
           readInteger(machine, value, "ty", &out->ty, kTwips);
}

bool readPointObject(Ork1Machine& machine, Ork1Atom value, Point* out) {
    return readInteger(machine, value, "x", &out->x) && readInteger(machine, value, "y", &out->y);
}

// OrkCore: the type test and the comparison operators, by ECMA-262 11.8 and 11.9 with the additions of E4X.
#include "vm2/core/core.h"
#include "vm2/core/e4x_object.h"

namespace ork2 {
namespace {

E4XObject& e4x(Atom a) {
    return *static_cast<E4XObject*>(a.object());
}

bool isStringOrNumber(Atom a) {
    return a.isString() || a.isNumber();
}

}  // namespace

Traits* OrkCore::traitsOf(Atom a) const {
    if (a.isNull()) return traits.null;
    switch (a.tag()) {
        case Atom::kObject:
            return a.object()->traits();
        case Atom::kString:
            return traits.string;
        case Atom::kNamespace:
            return traits.namespaceType;
        case Atom::kBoolean:
            return traits.boolean;
        case Atom::kInt:
            return traits.intType;
        case Atom::kDouble:
            return traits.number;
        default:
            return traits.voidType;
    }
}

bool OrkCore::istype(Atom a, const Traits* type) const {
    if (!type) return true;
    if (!a.isNumber() || !type->is(Traits::kNumeric)) return traitsOf(a)->isSubtypeOf(type);

    // A number is of every numeric type that can hold it.
    const double d = a.numberValue();
    if (type->rep == Rep::kInt) return d == truncToInt(d);
    if (type->rep == Rep::kUint) return d == uint32_t(doubleToInt32(d));
    return true;
}

bool OrkCore::isExactly(Atom a, const Traits* type) const {
    return a.isObject() && a.object()->traits() == type;
}

bool OrkCore::isDictionary(Atom a) {
    return a.isObject() && a.object()->traits()->is(Traits::kDictionary);
}

bool OrkCore::stricteq(Atom a, Atom b) const {
    if (a.isNumber()) return b.isNumber() && a.numberValue() == b.numberValue();
    if (a == b) return true;
    if (a.isNull() || b.isNull()) return a.isNull() && b.isNull();
    if (a.isString()) return b.isString() && a.string()->equals(b.string());
    return isXML(a) && isXML(b) && e4x(a).holdsSameNode(e4x(b));
}

bool OrkCore::eq(Atom a, Atom b) {
    if (a.isNumber() && b.isNumber()) return a.numberValue() == b.numberValue();
    if (isXMLList(a)) return e4x(a).equals(b);
    if (isXMLList(b)) return e4x(b).equals(a);
    if (a == b || (a.isNullOrUndefined() && b.isNullOrUndefined())) return true;

    if (a.isString() && b.isString()) return a.string()->equals(b.string());
    if (a.isNamespace() && b.isNamespace()) return a.ns()->equals(*b.ns());
    if (a.isObject() && b.isObject()) {
        return ((isXML(a) && isXML(b)) || (isQName(a) && isQName(b))) && e4x(a).equals(b);
    }

    // Values of two kinds
    if (isStringOrNumber(a) && isStringOrNumber(b)) return number(a) == number(b);
    if ((isXML(a) && e4x(a).hasSimpleContent()) || (isXML(b) && e4x(b).hasSimpleContent())) {
        const String* left = string(a);
        return left->equals(string(b));
    }
    if (a.isBoolean()) return eq(Atom::fromSmallInt(a.boolValue()), b);
    if (b.isBoolean()) return eq(a, Atom::fromSmallInt(b.boolValue()));
    if (isStringOrNumber(a) && b.isObject()) return eq(a, b.object()->defaultValue());
    if (isStringOrNumber(b) && a.isObject()) return eq(a.object()->defaultValue(), b);
    return false;
}

Atom OrkCore::compare(Atom a, Atom b) {
    if (a.isInt() && b.isInt()) return Atom::fromBool(a.intValue() < b.intValue());
    a = toPrimitive(a);
    b = toPrimitive(b);
    if (a.isString() && b.isString()) return Atom::fromBool(a.string()->compare(b.string()) < 0);

    const double x = number(a), y = number(b);
    return isNaN(x) || isNaN(y) ? Atom::undefined() : Atom::fromBool(x < y);
}

}  // namespace ork2

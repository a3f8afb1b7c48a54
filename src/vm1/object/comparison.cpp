/*
 * Decides equality, order and instanceof for script values. Loose equality keeps turning booleans
 * and objects into plainer values until the two sides can be compared, then hands them to the
 * strict test, which compares clips by path and texts with regard to their encoding. The order
 * test brings objects to primitives first and compares by letters when both sides are texts,
 * otherwise by number. The instanceof test walks up the prototype chain and looks at the
 * interfaces of the objects it meets. Turning an object into a primitive can run script code.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <string_view>

#include "foundation/strings/char_buffer.h"
#include "player/core/player.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

// Two different timelines count as one clip when their paths agree. A value whose clip is gone
// leaves its path empty, and two such values are equal by the first test.
bool Ork1Machine::isSameClip(Ork1Atom a, Ork1Atom b) {
    Timeline *first = clipOf(a), *second = clipOf(b);
    if (first == second) return true;
    // Paths in two old guests begin at clips that have nothing to do with each other.
    if (first && second && oldGuestAround(first->displayObject) != oldGuestAround(second->displayObject))
        return false;
    CharBuffer paths[2];
    if (first) getTargetPath(first, '.', &paths[0]);
    if (second) getTargetPath(second, '.', &paths[1]);
    return !std::strcmp(paths[0].text(), paths[1].text());
}

// Texts of old and of new movies have their letters by different numbers.
static int32_t compareTexts(Ork1Machine& machine, Ork1Atom a, Ork1Atom b) {
    const int32_t order = Ork1String::compare(a.text(), b.text());
    if (!order || a.text()->isLegacy() == b.text()->isLegacy()) return order;
    const auto isPlain = [](Ork1Atom text) {
        return std::ranges::all_of(std::u16string_view(text.text()->chars()),
                                   [](char16_t c) { return c < 128; });
    };
    // Letters below 128 have the same numbers in both encodings, so the order found above holds.
    // Otherwise both texts are first brought into the encoding of the running version.
    if (isPlain(a) && isPlain(b)) return order;
    return Ork1String::compare(machine.toString(a), machine.toString(b));
}

// Values of one type.
bool Ork1Machine::strictEquals(Ork1Atom a, Ork1Atom b) {
    a = a.plain();
    b = b.plain();
    // Numbers come before the identity test below, because NaN must differ from itself even when
    // both sides are the same atom.
    if (a.isNumber() && b.isNumber()) return a.number() == b.number();
    if (a == b) return true;
    // Only texts of one length need their characters, which a text that grows by and by would have to gather.
    if (a.isText() && b.isText())
        return a.text()->length() == b.text()->length() && compareTexts(*this, a, b) == 0;
    return a.isClip() && b.isClip() && isSameClip(a, b);
}

bool Ork1Machine::equals(Ork1Atom a, Ork1Atom b) {
    // Each turn replaces a boolean or an object by a plainer value.
    for (;;) {
        a = a.plain();
        b = b.plain();
        if (a.type() == b.type() || (a.isNumber() && b.isNumber()) || (a.isText() && b.isText())) {
            return strictEquals(a, b);
        }
        if ((a.isUndefined() && b.isNull()) || (a.isNull() && b.isUndefined())) return true;
        // For true == "1" the first turn makes the boolean 1, and the second arrives here and
        // compares 1 with 1.
        if ((a.isText() && b.isNumber()) || (a.isNumber() && b.isText())) return toNumber(a) == toNumber(b);
        if (a.type() == Ork1Atom::kBoolean) {
            a = Ork1Atom::smallInteger(a.isTrue());
        } else if (b.type() == Ork1Atom::kBoolean) {
            b = Ork1Atom::smallInteger(b.isTrue());
        } else if (!a.isObject() && !b.isObject()) {
            // Null against 0 ends here and is unequal, since null is not turned into a number.
            return false;
        } else if (!toPrimitive(a, &a, kNumberHint) || !toPrimitive(b, &b, kNumberHint)) {
            return false;
        }
    }
}

// Gives 1 for less, 0 for not less and -1 when either number is NaN, so callers must not take the
// result as a plain boolean. "10" against "9" gives 1, as both are texts, but 10 against "9" gives
// 0.
int Ork1Machine::lessThan(Ork1Atom a, Ork1Atom b) {
    if (!a.isNumber() || !b.isNumber()) {
        if (!toPrimitive(a, &a, kNumberHint) || !toPrimitive(b, &b, kNumberHint)) return 0;
        if (a.isText() && b.isText()) return compareTexts(*this, a, b) < 0;
    }
    const double first = toNumber(a), second = toNumber(b);
    return std::isunordered(first, second) ? -1 : first < second;
}

// --- instanceof

namespace {

Ork1Object* prototypeOf(Ork1Machine& machine, Ork1Object* constructor) {
    Ork1Property* record = constructor->findProperty(machine.names.prototype);
    return record && record->value.get().isObject() ? record->value.get().object() : nullptr;
}

// Also by way of the first interface of each interface.
bool implements(const Ork1Object* object, const Ork1Object* wanted) {
    for (uint32_t i = 0; i < object->ext->interfaceCount; ++i) {
        Ork1Atom face = object->ext->interfaces[i];
        // The limit ends the walk where interfaces refer to one another in a circle.
        for (uint32_t steps = 0; face.isObject() && steps < Ork1Object::kMaxChain; ++steps) {
            if (face.object() == wanted) return true;
            const Ork1Extension* ext = face.object()->ext;
            face = ext->interfaceCount ? ext->interfaces[0] : Ork1Atom::undefined();
        }
    }
    return false;
}

}  // namespace

bool Ork1Machine::instanceOf(Ork1Atom value, Ork1Atom constructor) {
    if (!value.isObject() && !value.isClip()) return false;
    Ork1Object* object = toObject(&value);
    Ork1Object* function = object ? toObject(&constructor) : nullptr;
    Ork1Object* wanted = function ? prototypeOf(*this, function) : nullptr;
    if (!wanted || !canAccessObject(object, Access::kUse)) return false;
    // The walk begins at the prototype, so an object is no instance by being the wanted prototype
    // itself. A chain that goes on past the limit is reported as endless and answers false.
    for (uint32_t steps = 0; steps <= Ork1Object::kMaxChain; ++steps) {
        object = object->getProto();
        if (!object) return false;
        if (object == wanted || implements(object, wanted)) return true;
    }
    reportEndlessChain();
    return false;
}

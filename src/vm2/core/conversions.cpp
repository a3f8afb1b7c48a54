// OrkCore: a value as another type.
#include <algorithm>
#include <cstring>

#include "vm2/core/core.h"
#include "vm2/core/number_text.h"
#include "vm2/core/object.h"

namespace ork2 {
namespace {

template <class T>
T load(const void* words) {
    T value;
    std::memcpy(&value, words, sizeof value);
    return value;
}

template <class T>
void store(void* words, T value) {
    std::memcpy(words, &value, sizeof value);
}

uint32_t clampToUint32(double d) {
    return d > 0 ? uint32_t(std::min(d, double(UINT32_MAX))) : 0;
}

}  // namespace

Atom OrkCore::nativeToAtom(Rep rep, const void* words) {
    const auto word = load<uint32_t>(words);
    switch (rep) {
        case Rep::kAtom:
            return {word};
        case Rep::kInt:
            return intToAtom(int32_t(word));
        case Rep::kUint:
            return uintToAtom(word);
        case Rep::kNumber:
            return doubleToAtom(load<double>(words));
        case Rep::kBoolean:
            return Atom::fromBool(word);
        case Rep::kString:
            return Atom::fromString(payload<String>(word));
        case Rep::kNamespace:
            return Atom::fromNamespace(payload<Namespace>(word));
        case Rep::kObject:
            break;
    }
    return Atom::fromObject(payload<ScriptObject>(word));
}

void OrkCore::atomToNative(Rep rep, Atom a, void* words) {
    switch (rep) {
        case Rep::kAtom:
            return store(words, a);
        case Rep::kInt:
            return store(words, a.isInt() ? a.intValue() : truncToInt(a.doubleValue()));
        case Rep::kUint:
            return store(words, a.isInt() ? uint32_t(a.intValue()) : clampToUint32(a.doubleValue()));
        case Rep::kNumber:
            return store(words, a.numberValue());
        case Rep::kBoolean:
            return store(words, uint32_t{a.boolValue()});
        case Rep::kString:
        case Rep::kNamespace:
        case Rep::kObject:
            return store(words, a.w & ~Atom::kTagMask);
    }
}

bool OrkCore::boolean(Atom a) {
    if (a.isString()) return !a.string()->empty();
    if (a.isDouble()) return a.doubleValue() != 0 && !isNaN(a.doubleValue());
    return a.w > Atom::kTagMask;  // not null, undefined, false or 0
}

double OrkCore::otherToNumber(Atom a) {
    if (a.isNull()) return 0;
    switch (a.tag()) {
        case Atom::kObject:
            return number(a.object()->defaultValue());
        case Atom::kString:
        case Atom::kNamespace:
            return MathUtils::parseNumber(string(a)->view());
        case Atom::kBoolean:
            return a.boolValue();
        default:
            return makeNaN();
    }
}

Atom OrkCore::numberAtom(Atom a) {
    if (a.isNumber()) return a;
    return a.isUndefined() ? nan : doubleToAtom(otherToNumber(a));
}

Atom OrkCore::toPrimitive(Atom a) {
    return a.isObject() ? a.object()->defaultValue() : a;
}

String* OrkCore::otherToString(Atom a) {
    if (a.isNull()) return names.null;
    switch (a.tag()) {
        case Atom::kObject:
            return a.object()->toString();
        case Atom::kNamespace:
            return a.ns()->uri();
        case Atom::kBoolean:
            return a.boolValue() ? names.trueText : names.falseText;
        case Atom::kInt:
            return intToString(a.intValue());
        case Atom::kDouble:
            return doubleToString(a.doubleValue());
        default:
            return names.undefined;
    }
}

String* OrkCore::_typeof(Atom a) const {
    if (a.isNumber()) return names.number;
    if (a.isString()) return names.string;
    if (a.isBoolean()) return names.boolean;
    if (a.isUndefined()) return names.undefined;
    if (isXML(a) || isXMLList(a)) return names.xml;
    return istype(a, traits.function) ? names.function : names.object;
}

String* OrkCore::toHexString(uint32_t u) {
    return newString(NumberText::ofInteger(int32_t(u), 16));
}

String* OrkCore::concatStrings(String* left, String* right) {
    return String::concat(left ? left : names.null, right ? right : names.null);
}

String* OrkCore::concatStrings(std::initializer_list<ErrorArg> pieces) {
    StringBuilder text(gc);
    for (const ErrorArg& piece : pieces) text.append(piece.toString(*this));
    return text.finish();
}

}  // namespace ork2

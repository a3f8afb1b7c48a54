/*
 * Turns script values into texts, names, numbers, booleans, primitives and wrapper objects, by the
 * rules of the running version where versions disagree. Objects go through convert(), which calls
 * their toString or valueOf, so many of these conversions can run script code. Number conversion
 * asks an object for a primitive first and then converts that. Texts are made as owned C strings
 * in the encoding of the running version, and toString() makes a script string from one when no
 * existing string will do.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <string_view>
#include <utility>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "foundation/numbers.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/char_buffer.h"
#include "foundation/strings/number_text.h"
#include "foundation/strings/utf.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "vm1/builtins/library.h"
#include "vm1/interp/plain_members.h"
#include "vm1/ork1_machine.h"

namespace {

// An object may hold what is closed to its own movie, which must not learn of that by its text.
Ork1Atom convert(Ork1Machine& machine, Ork1Object& object, Ork1Atom method) {
    const SavedRights together(machine.player);
    if (machine.domainsDiffer) askAlso(machine.player, object.securityContext);
    return machine.callMethod(&object, method);
}

constexpr int32_t kFirstWithUnicode = 6;

bool isDigits(const char* text, const char* end, char highest) {
    for (; text != end; ++text) {
        if (*text < '0' || *text > highest) return false;
    }
    return true;
}

// Texts like "0x1F" and "017". True when the text has such a form, whether it gives a number or NaN.
bool parsePrefixedInteger(const char* text, double* out) {
    // The sign is skipped here just to recognise the form; `text` still points at it. So "-017" is
    // read as octal and gives -15, while "-0x1F" loses its first two characters below, stops at
    // the x and gives NaN.
    const char* body = text + (*text == '+' || *text == '-');
    uint32_t radix;
    if (body[0] == '0' && (body[1] | 0x20) == 'x') {
        radix = 16;
        text += 2;  // a sign before the prefix is not passed over, which makes the text no number
    } else if (body[0] == '0' && body[1] && isDigits(body, body + std::strlen(body), '7')) {
        radix = 8;
    } else {
        return false;
    }
    text += std::strspn(text, " \t\r\n");
    const bool negative = *text == '-';
    if (negative || *text == '+') ++text;
    // Unsigned, so that a long text wraps at 32 bits without undefined behaviour. The cast at the
    // end then makes "0xFFFFFFFF" into -1.
    uint32_t value = 0;
    const char* digit = text;
    for (; *digit; ++digit) {
        const char letter = char(*digit | 0x20);
        // What is neither digit nor letter gets the radix itself as its value, which the test
        // below takes for the end of the number. Anything left over there, or no digit at all as
        // in "0x", makes the result NaN.
        const uint32_t d = *digit >= '0' && *digit <= '9'   ? uint32_t(*digit - '0')
                           : letter >= 'a' && letter <= 'z' ? uint32_t(letter - 'a' + 10)
                                                            : radix;
        if (d >= radix) break;
        value = value * radix + d;
    }
    *out = *digit || digit == text ? makeNaN() : int32_t(negative ? 0 - value : value);
    return true;
}

// Movies up to version 5 have their texts in the system's code page, later ones in UTF-8.
OwnedText bytesFor(bool legacyCode, Ork1String& text) {
    OwnedText bytes = text.toCStringCopy();
    if (!bytes) return copyString("");
    if (text.isLegacy() == legacyCode) return bytes;
    // Plain ASCII is the same in both encodings and needs no conversion.
    if (std::ranges::all_of(std::string_view(bytes.get()), [](char c) { return c > 0; })) return bytes;
    OwnedText converted = legacyCode ? convertFromUtf8(bytes.get(), kEncodingSystemScript)
                                     : convertToUtf8(bytes.get(), kEncodingSystemScript);
    // When the conversion fails, the unconverted bytes are still better than no text.
    return converted ? std::move(converted) : std::move(bytes);
}

}  // namespace

// --- Texts

OwnedText Ork1Machine::toCString(Ork1Atom value) {
    value = value.plain();
    switch (value.type()) {
        case Ork1Atom::kInteger:
        case Ork1Atom::kDouble:
            return numberToString(value.number());
        case Ork1Atom::kUndefined:
            // Code that does not tell upper from lower case sees undefined as an empty text.
            return copyString(caseSensitive() ? "undefined" : "");
        case Ork1Atom::kNull:
            return copyString("null");
        case Ork1Atom::kBoolean:
            if (isLegacyCode()) return copyString(value.isTrue() ? "1" : "0");
            return copyString(value.isTrue() ? "true" : "false");
        case Ork1Atom::kString:
        case Ork1Atom::kName:
            return bytesFor(version() < kFirstWithUnicode, *value.text());
        case Ork1Atom::kClip: {
            CharBuffer path;
            // A clip that no longer exists leaves the path empty, and so its text.
            if (Timeline* clip = clipOf(value)) getTargetPath(clip, '.', &path);
            return copyString(path.text());
        }
        default:
            break;
    }
    Ork1Object* object = value.object();
    // A String object answers with the string it holds, without a call to its toString, even if a
    // script has replaced that.
    if (Ork1String* own = object->kind == kStringObject ? object->nativeString() : nullptr) {
        return toCString(Ork1Atom::string(own));
    }
    const Ork1Atom text = convert(*this, *object, names.toString);
    // Nothing but a text is accepted from the method; a number or another object is ignored in
    // favour of the fixed texts below. This also means that the call to toCString() here cannot
    // lead back to this point.
    if (text.isText()) return toCString(text);
    return copyString(object->isFunction() ? "[type Function]" : "[type Object]");
}

Ork1String* Ork1Machine::toString(Ork1Atom value) {
    value = value.plain();
    const int32_t version = this->version();
    Ork1String* existing = nullptr;
    if (value.isText()) {
        existing = value.text();
    } else if (value.tag() == Ork1Atom::kInteger) {
        existing = indexName(value.integer()).text();
    } else if (value.isObject() && value.object()->kind == kStringObject) {
        existing = value.object()->nativeString();
    }
    // A string is reused when it is in the encoding of the running version, or is the machine's
    // own empty string. Any other one is converted by way of toCString() and made anew, so callers
    // cannot count on getting back the string they passed in.
    if (existing && (existing == emptyString ||
                     (existing->length() && existing->isLegacy() == (version < kFirstWithUnicode))))
        return existing;
    OwnedText text = toCString(value);
    return Ork1String::fromCString(player, text.get(), version);
}

void Ork1Machine::assignText(Ork1Atom value, CharBuffer* out) {
    OwnedText text = toCString(value);
    if (text) out->assign(text.get());
}

Ork1Atom Ork1Machine::toName(Ork1Atom value) {
    value = value.plain();
    switch (value.type()) {
        case Ork1Atom::kInteger:
            // Integers have their names kept by index, which spares writing out and hashing the
            // digits.
            return indexName(value.integer());
        case Ork1Atom::kName:
            return value;
        case Ork1Atom::kString:
            return internString(value.text());
        case Ork1Atom::kBoolean:
            // Names of booleans are words in every version, unlike toCString(), which writes 1 and
            // 0 in legacy code.
            return makeName(value.isTrue() ? "true" : "false");
        default:
            break;
    }
    OwnedText text = toCString(value);
    return makeName(text.get());
}

// --- Numbers and booleans

double Ork1Machine::toNumberSlowly(Ork1Atom value, bool forProperty) {
    value = value.plain();
    // What stands for "no number": 0 in legacy code, NaN otherwise, and NaN in any code when the
    // number is meant for a property.
    const double none = isLegacyCode() && !forProperty ? 0 : makeNaN();
    switch (value.type()) {
        case Ork1Atom::kInteger:
        case Ork1Atom::kDouble:
            return value.number();
        case Ork1Atom::kBoolean:
            return value.isTrue();
        case Ork1Atom::kUndefined:
        case Ork1Atom::kNull:
            // Code that is not case-sensitive takes undefined and null as 0 even where a text
            // without a number gives NaN.
            return forProperty || caseSensitive() ? none : 0;
        case Ork1Atom::kObject: {
            Ork1Atom primitive;
            if (!toPrimitive(value, &primitive, kNumberHint)) return none;
            return toNumber(primitive);
        }
        case Ork1Atom::kString:
        case Ork1Atom::kName: {
            if (value.text()->chars()[0] > u'9') return none;  // no number begins like this
            OwnedText text = toCString(value);
            double number = none;
            if (!text) return none;
            const Ork1ActionContext* context = player.displayList.actions.currentContext;
            const bool knowsPrefixes = !context || context->version > 5;
            // When the prefixed form is recognised, its result stands even if it is NaN, and the
            // decimal parser gets no second try. "0x1F" is 31 with a context from version 6 on or
            // with none; in earlier ones the decimal parser gets the whole text.
            if (!knowsPrefixes || !parsePrefixedInteger(text.get(), &number)) {
                parseNumberString(text.get(), &number, std::isnan(none));
            }
            return number;
        }
        default:
            return none;
    }
}

bool Ork1Machine::toBoolean(Ork1Atom value) {
    value = value.plain();
    switch (value.type()) {
        case Ork1Atom::kInteger:
        case Ork1Atom::kDouble: {
            const double number = value.number();
            // NaN needs its own test, because it differs from 0 and would otherwise be true.
            return number != 0 && !std::isnan(number);
        }
        case Ork1Atom::kBoolean:
            return value.isTrue();
        case Ork1Atom::kUndefined:
        case Ork1Atom::kNull:
            return false;
        case Ork1Atom::kString:
        case Ork1Atom::kName: {
            // Here "0" is true because it has a letter. In code that is not case-sensitive the
            // number counts, so "0" and "abc" are both false.
            if (caseSensitive()) return value.text()->length() != 0;
            const double number = toNumber(value);
            return number != 0 && !std::isnan(number);
        }
        default:
            // Objects and clips are true without a look at their valueOf.
            return true;
    }
}

// --- Objects and their values

// Most objects have the valueOf that all inherit, and it need not be called to know that it answers the
// object.
bool Ork1Machine::answersItself(Ork1Object* object) {
    constexpr uint32_t kValueOf = 3;
    // False means just that the method must be called, so every doubtful case may leave early here
    // and below.
    if (!isPlainObject(*this, object)) return false;
    Ork1String* name = names.valueOf.get().text();
    const PlainMember found =
        findPlainMember(*this, object, name, obstaclesToReading(version()), name->recordHint);
    if (!found || !found.record->value.get().isObject()) return false;
    const Ork1Extension& ext = *found.record->value.get().object()->ext;
    // The function is recognised by its native kind and method, not by its name, so a valueOf that
    // a script has put in its place is still called.
    return ext.nativeKind == kObjectNatives && ext.nativeMethod == kValueOf;
}

bool Ork1Machine::toPrimitive(Ork1Atom value, Ork1Atom* out, Hint hint) {
    value = value.plain();
    *out = value;
    if (!value.isObject()) return true;
    Ork1Object* object = value.object();
    // Without a hint dates prefer their text and all other objects their valueOf.
    const bool asText = hint == kStringHint || (hint == kNoHint && object->kind == kDateObject);
    const Ork1Atom method = asText ? names.toString : names.valueOf;
    // The outcome is that of the skipped call: `out` already holds the object, and there is no
    // primitive.
    if (!asText && answersItself(object)) return false;
    *out = convert(*this, *object, method);
    // One method is tried and no more: when valueOf answers an object, toString is not asked next.
    return !out->isObject();
}

bool Ork1Machine::toObjectWrapper(Ork1Atom value, Ork1Atom* out) {
    Ork1Atom className;
    switch (value.type()) {
        case Ork1Atom::kObject:
        case Ork1Atom::kClip:
            *out = value;
            return true;
        case Ork1Atom::kInteger:
        case Ork1Atom::kDouble:
            className = names.numberClass;
            break;
        case Ork1Atom::kString:
        case Ork1Atom::kName:
            className = names.stringClass;
            break;
        case Ork1Atom::kBoolean:
            className = names.booleanClass;
            break;
        // Undefined and null have no wrapper, which makes toObjectSlowly() answer null.
        default:
            *out = value;
            return false;
    }
    Call call;
    call.thisObject = getGlobalObject(true);
    call.name = className;
    call.argumentCount = 1;
    call.construct = true;
    // The argument must be on the stack before the call runs, and the result is popped right after
    // it, which keeps the stack balanced.
    operandStack.push(value.plain());
    callFunctionAndRun(call);
    *out = operandStack.pop();
    // The wrapper takes over the name that came with the value, both on the object and on the atom
    // that is handed back.
    if (value.tag() == Ork1Atom::kNamedValue && out->isObject()) {
        const Ork1Atom name = payload<Ork1NamedValue>(value.word())->name;
        out->object()->setAttachedName(name);
        *out = withName(*out, name);
    }
    return true;
}

// The wrapper is also written back to `value`, so the caller's atom and the returned pointer mean
// the same object. A clip answers with its script object and stays a clip in `value`; one that is
// gone gives null.
Ork1Object* Ork1Machine::toObjectSlowly(Ork1Atom* value) {
    if (!value->isObject() && !value->isClip()) {
        Ork1Atom wrapper;
        if (!toObjectWrapper(*value, &wrapper)) return nullptr;
        *value = wrapper;
    }
    if (value->isObject()) return value->object();
    const Timeline* clip = clipOf(*value);
    return clip ? clip->scriptObject.get() : nullptr;
}

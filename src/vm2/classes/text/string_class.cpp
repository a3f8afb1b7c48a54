/*
 * Holds the natives behind String's methods, which are thin: each passes its arguments to a `late`
 * function or to a method of the text itself. The forms that take ints and those that take Numbers
 * end in the same `late` function, so a change there reaches both. `orNullText` and `textBetween`
 * are helpers that other code shares through the header.
 */
#include "vm2/classes/text/string_class.h"

#include "vm2/classes/text/string.natives.h"
#include "vm2/exec/late/operators.h"
#include "vm2/exec/late/texts.h"
#include "vm2/exec/native.h"

namespace ork2 {

String* orNullText(OrkCore& core, String* text) {
    return text ? text : core.names.null;
}

// An empty range returns before any unit is read, so `start` may equal the text's length. A single
// unit gives a shared string: 1 to 2 of "abc" yields the core's own "b", and a unit from
// kCachedChars on is interned instead.
String* textBetween(OrkCore& core, String* text, uint32_t start, uint32_t end) {
    if (start == end) return core.names.empty;
    const char16_t first = text->getCharAt(start);
    if (end - start > 1) return text->substring(start, end - start);
    return first < OrkCore::kCachedChars ? core.charStrings[first] : core.internChars({&first, 1});
}

// `argc` does not count the receiver in argv[0], so the first argument is argv[1]. The result is
// the atom of a plain string, not of a wrapping object.
Atom StringClass::construct(int32_t argc, Atom* argv) {
    return (argc ? core().string(argv[1]) : core().names.empty)->atom();
}

String* StringNatives::fromCharCode(NativeCall& call, StringClass*, Rest codes) {
    if (codes.size() == 1) return late::fromCharCode(&call.env, call.core.integer(codes[0]));
    StringBuilder out(call.gc());
    // The cast keeps the low 16 bits: 0x10041 becomes 0x41, "A". Without codes the loop adds
    // nothing.
    for (const Atom code : codes) out.append(char16_t(call.core.integer(code)));
    return out.finish();
}

int32_t StringNatives::get_length(NativeCall&, String* self) {
    return int32_t(self->length());
}

// --- With ints

String* StringNatives::_charAt(NativeCall& call, String* self, int32_t index) {
    return late::charAt(&call.env, self, Value::integer(index));
}

double StringNatives::_charCodeAt(NativeCall&, String* self, int32_t index) {
    return late::charCodeAt(self, Value::integer(index));
}

int32_t StringNatives::_indexOf(NativeCall&, String* self, String* wanted, int32_t start) {
    return late::indexOf(self, wanted, start);
}

int32_t StringNatives::_lastIndexOf(NativeCall&, String* self, String* wanted, int32_t start) {
    return late::lastIndexOf(self, wanted, start);
}

String* StringNatives::_substring(NativeCall& call, String* self, int32_t start, int32_t end) {
    return late::substring(&call.env, self, start, end);
}

String* StringNatives::_slice(NativeCall& call, String* self, int32_t start, int32_t end) {
    return late::slice(&call.env, self, start, end);
}

String* StringNatives::_substr(NativeCall& call, String* self, int32_t start, int32_t count) {
    return late::substr(&call.env, self, start, count);
}

// --- With Numbers

String* StringNatives::charAt(NativeCall& call, String* self, double index) {
    return late::charAt(&call.env, self, Value::loaded(index));
}

double StringNatives::charCodeAt(NativeCall&, String* self, double index) {
    return late::charCodeAt(self, Value::loaded(index));
}

int32_t StringNatives::indexOf(NativeCall&, String* self, String* wanted, double start) {
    return late::indexOf(self, wanted, start);
}

int32_t StringNatives::lastIndexOf(NativeCall&, String* self, String* wanted, double start) {
    return late::lastIndexOf(self, wanted, start);
}

String* StringNatives::substring(NativeCall& call, String* self, double start, double end) {
    return late::substring(&call.env, self, start, end);
}

String* StringNatives::slice(NativeCall& call, String* self, double start, double end) {
    return late::slice(&call.env, self, start, end);
}

String* StringNatives::substr(NativeCall& call, String* self, double start, double count) {
    return late::substr(&call.env, self, start, count);
}

// --- Whole texts

String* StringNatives::concat(NativeCall& call, String* self, Rest others) {
    // Each round joins onto the last result: "a" with 1 and 2 goes "a1", then "a12". Without
    // arguments the receiver itself comes back.
    for (const Atom other : others) self = String::concat(self, call.core.string(other));
    return self;
}

int32_t StringNatives::localeCompare(NativeCall& call, String* self, String* other) {
    // A null argument is compared as the text "null".
    return self->compare(orNullText(call.core, other));
}

String* StringNatives::toLowerCase(NativeCall&, String* self) {
    return self->toLowerCase();
}

String* StringNatives::toUpperCase(NativeCall&, String* self) {
    return self->toUpperCase();
}

}  // namespace ork2

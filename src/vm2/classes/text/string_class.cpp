#include "vm2/classes/text/string_class.h"

#include <algorithm>

#include "vm2/classes/text/string.natives.h"
#include "vm2/exec/late/operators.h"
#include "vm2/exec/native.h"

namespace ork2 {

namespace {

// Toward zero. No text is long enough for the limits to show, and the sum of two such positions cannot
// overflow.
int64_t position(double value) {
    constexpr double kFar = 0x1p40;
    return isNaN(value) ? 0 : int64_t(std::clamp(value, -kFar, kFar));
}

int32_t index32(double value) {
    return saturateToInt32(position(value));
}

uint32_t inside(const String* text, int64_t at) {
    return uint32_t(std::clamp<int64_t>(at, 0, text->length()));
}

uint32_t fromEitherEnd(const String* text, int64_t at) {
    return inside(text, at < 0 ? at + text->length() : at);
}

String* substringOf(OrkCore& core, String* text, int64_t start, int64_t end) {
    return textBetween(core, text, inside(text, std::min(start, end)), inside(text, std::max(start, end)));
}

String* sliceOf(OrkCore& core, String* text, int64_t start, int64_t end) {
    const uint32_t first = fromEitherEnd(text, start);
    return textBetween(core, text, first, std::max(first, fromEitherEnd(text, end)));
}

// An end that falls before the text counts back from the text's end.
String* substrOf(OrkCore& core, String* text, int64_t start, int64_t count) {
    return sliceOf(core, text, start, fromEitherEnd(text, start) + count);
}

}  // namespace

String* orNullText(OrkCore& core, String* text) {
    return text ? text : core.names.null;
}

String* textBetween(OrkCore& core, String* text, uint32_t start, uint32_t end) {
    if (start == end) return core.names.empty;
    const char16_t first = text->getCharAt(start);
    return end - start == 1 && first < OrkCore::kCachedChars ? core.charStrings[first]
                                                             : text->substring(start, end - start);
}

Atom StringClass::construct(int32_t argc, Atom* argv) {
    return (argc ? core().string(argv[1]) : core().names.empty)->atom();
}

String* StringNatives::fromCharCode(NativeCall& call, StringClass*, Rest codes) {
    if (codes.size() == 1 && codes[0].isInt() && uint32_t(codes[0].intValue()) < OrkCore::kCachedChars) {
        return call.core.charStrings[codes[0].intValue()];
    }
    StringBuilder out(call.gc());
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
    return wanted ? self->indexOf(wanted->view(), start) : -1;
}

int32_t StringNatives::_lastIndexOf(NativeCall&, String* self, String* wanted, int32_t start) {
    return wanted ? self->lastIndexOf(wanted->view(), start) : -1;
}

String* StringNatives::_substring(NativeCall& call, String* self, int32_t start, int32_t end) {
    return substringOf(call.core, self, start, end);
}

String* StringNatives::_slice(NativeCall& call, String* self, int32_t start, int32_t end) {
    return sliceOf(call.core, self, start, end);
}

String* StringNatives::_substr(NativeCall& call, String* self, int32_t start, int32_t count) {
    constexpr int32_t kToTheEnd = 0x7FFFFFF;
    return substrOf(call.core, self, start, count == kToTheEnd ? INT32_MAX : count);
}

// --- With Numbers

String* StringNatives::charAt(NativeCall& call, String* self, double index) {
    return late::charAt(&call.env, self, Value::loaded(index));
}

double StringNatives::charCodeAt(NativeCall&, String* self, double index) {
    return late::charCodeAt(self, Value::loaded(index));
}

int32_t StringNatives::indexOf(NativeCall& call, String* self, String* wanted, double start) {
    return _indexOf(call, self, wanted, index32(start));
}

int32_t StringNatives::lastIndexOf(NativeCall& call, String* self, String* wanted, double start) {
    return _lastIndexOf(call, self, wanted, isNaN(start) ? INT32_MAX : index32(start));
}

String* StringNatives::substring(NativeCall& call, String* self, double start, double end) {
    return substringOf(call.core, self, position(start), position(end));
}

String* StringNatives::slice(NativeCall& call, String* self, double start, double end) {
    return sliceOf(call.core, self, position(start), position(end));
}

String* StringNatives::substr(NativeCall& call, String* self, double start, double count) {
    return substrOf(call.core, self, position(start), position(count));
}

// --- Whole texts

String* StringNatives::concat(NativeCall& call, String* self, Rest others) {
    for (const Atom other : others) self = String::concat(self, call.core.string(other));
    return self;
}

int32_t StringNatives::localeCompare(NativeCall& call, String* self, String* other) {
    return self->compare(orNullText(call.core, other));
}

String* StringNatives::toLowerCase(NativeCall&, String* self) {
    return self->toLowerCase();
}

String* StringNatives::toUpperCase(NativeCall&, String* self) {
    return self->toUpperCase();
}

}  // namespace ork2

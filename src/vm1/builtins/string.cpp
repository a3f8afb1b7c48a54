#include <algorithm>
#include <memory>

#include "foundation/numbers.h"
#include "foundation/strings/char_buffer.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// String.
namespace {

Ork1String* thisText(Ork1NativeCall& call) {
    return call.machine().toString(call.thisValue);
}

int32_t lengthOf(Ork1String* text) {
    return int32_t(text->length());
}

bool isGiven(Ork1NativeCall& call, uint32_t i) {
    return !call.argument(i).isUndefined();
}

int32_t integerArgument(Ork1NativeCall& call, uint32_t i, int32_t otherwise) {
    return isGiven(call, i) ? call.machine().toInt32(call.arguments[i]) : otherwise;
}

void construct(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    Ork1String* text = call.argumentCount ? machine.toString(call.arguments[0]) : machine.emptyString.get();
    if (!call.construct) {
        call.result = Ork1Atom::string(text);
        return;
    }
    Ork1Object* const object = call.thisValue.isObject() ? call.constructed() : nullptr;
    if (!object) return;
    object->ensureExtension().nativeObject = text;
    object->kind = kStringObject;
    object->putMember(machine.names.length, machine.integer(text->length()), kDontEnumerate | kDontDelete);
}

void valueOf(Ork1NativeCall& call) {
    call.result = Ork1Atom::string(thisText(call));
}

void toString(Ork1NativeCall& call) {
    if (!call.thisValue.isObject() || call.thisValue.object()->kind == kStringObject) valueOf(call);
}

void toUpperCase(Ork1NativeCall& call) {
    call.result = Ork1Atom::string(thisText(call)->toUpperCase());
}

void toLowerCase(Ork1NativeCall& call) {
    call.result = Ork1Atom::string(thisText(call)->toLowerCase());
}

// --- Characters

void charAt(Ork1NativeCall& call) {
    Ork1String* text = thisText(call);
    const int32_t at = integerArgument(call, 0, 0);
    const bool inside = at >= 0 && at < lengthOf(text);
    call.result = Ork1Atom::string(inside ? text->substring(at, at + 1) : call.machine().emptyString.get());
}

void charCodeAt(Ork1NativeCall& call) {
    Ork1String* text = thisText(call);
    const int32_t at = integerArgument(call, 0, 0);
    double code = text->charCodeAt(at);
    // The empty string is shared by movies of all versions.
    if (!text->length() && at >= 0) code = call.machine().version() < 6 ? 0 : makeNaN();
    call.result = call.machine().number(code);
}

void fromCharCode(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    if (machine.version() >= 6) {
        std::unique_ptr<char16_t[]> units(new (std::nothrow) char16_t[call.argumentCount + 1]());
        if (!units) return;
        for (uint32_t i = 0; i < call.argumentCount; ++i)
            units[i] = char16_t(machine.toInt32(call.arguments[i]));
        call.result = Ork1Atom::string(Ork1String::fromUtf16(call.player, units.get(), machine.version()));
        return;
    }
    CharBuffer bytes;
    for (uint32_t i = 0; i < call.argumentCount; ++i) {
        const uint32_t code = uint32_t(machine.toInt32(call.arguments[i])) & 0xFFFF;
        if (code > 255) bytes.appendChar(char(code >> 8));
        bytes.appendChar(char(code));
    }
    call.result = machine.text(bytes.text());
}

// --- Parts and places

void concat(Ork1NativeCall& call) {
    Ork1String* text = thisText(call);
    for (uint32_t i = 0; i < call.argumentCount && text; ++i) {
        text = Ork1String::concat(text, call.machine().toString(call.arguments[i]));
    }
    call.player.scriptRun.abortScripts |= !text;  // longer than a text can be
    if (text) call.result = Ork1Atom::string(text);
}

// Comparing so many characters takes about as long as this many actions.
uint32_t workOf(int32_t length) {
    return 1 + uint32_t(length) / 8;
}

// `at` lies in the text or at its end.
bool standsAt(Ork1String* text, int32_t at, Ork1String* wanted) {
    return (!wanted->length() || text->chars()[at] == wanted->chars()[0]) &&
           text->rangeEquals(at, at + lengthOf(wanted), wanted);
}

void indexOf(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    Ork1String *text = thisText(call), *wanted = call.machine().toString(call.arguments[0]);
    int32_t at = std::max(integerArgument(call, 1, 0), 0);
    const char16_t* const chars = text->chars();  // before its length: without memory for them it is empty
    const int32_t length = lengthOf(wanted), last = lengthOf(text) - length;
    for (; at <= last; ++at) {
        // Letters passed over are no work to ask the clock for each time: that took longer than comparing
        // them.
        const int32_t from = at;
        if (length) at = int32_t(std::find(chars + at, chars + last + 1, wanted->chars()[0]) - chars);
        const bool isOutOfTime = call.machine().isOutOfTime(workOf(at - from + length));
        if (at > last || standsAt(text, at, wanted) || isOutOfTime) break;
    }
    call.result = call.machine().integer(at <= last ? at : -1);
}

void lastIndexOf(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    Ork1String *text = thisText(call), *wanted = call.machine().toString(call.arguments[0]);
    const int32_t length = lengthOf(wanted), last = lengthOf(text) - length;
    int32_t at = std::min(integerArgument(call, 1, last), last);
    while (at >= 0 && !standsAt(text, at, wanted) && !call.machine().isOutOfTime(workOf(length))) --at;
    call.result = call.machine().integer(std::max(at, -1));
}

// Positions below 0 count from the end.
void clampSliceRange(int64_t* start, int64_t* end, int64_t length) {
    for (int64_t* position : {start, end}) {
        *position = *position < 0 ? std::max<int64_t>(*position + length, 0) : std::min(*position, length);
    }
    *end = std::max(*start, *end);
}

void clampSubstringRange(int64_t* start, int64_t* end, int64_t length) {
    *end = std::clamp<int64_t>(*end, 0, length);
    *start = std::max<int64_t>(*start, 0);
    if (*start >= length) *start = *end = 0;
    if (*start > *end) std::swap(*start, *end);
}

enum Part { kSlice, kSubstring, kSubstr };

template <Part part>
void takePart(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    Ork1String* text = thisText(call);
    const int64_t length = text->length();
    int64_t start = call.machine().toInt32(call.arguments[0]);
    int64_t end = integerArgument(call, 1, int32_t(length));
    if (part == kSubstr) {
        if (start < 0) start = std::max<int64_t>(start + length, 0);
        end += start;
    }
    if (part == kSubstring) {
        clampSubstringRange(&start, &end, length);
    } else {
        clampSliceRange(&start, &end, length);
    }
    call.result = Ork1Atom::string(start < end ? text->substring(int32_t(start), int32_t(end))
                                               : call.machine().emptyString.get());
}

// Movies below version 6 split at single characters, at commas when they name none.
void split(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    Ork1String* text = thisText(call);
    Ork1Object* parts = machine.newArray();
    if (!parts) return;
    call.result = Ork1Atom::rawObject(parts);
    auto push = [&](int32_t from, int32_t to) {
        parts->arrayPush(Ork1Atom::string(from < to ? text->substring(from, to) : machine.emptyString.get()));
    };
    const bool legacy = call.clip && machine.version() < 6;
    const bool hasSeparator = isGiven(call, 0);
    Ork1String* separator = hasSeparator ? machine.toString(call.arguments[0]) : nullptr;
    const int32_t length = lengthOf(text), step = separator ? lengthOf(separator) : 1;
    if (!length) {
        if (!hasSeparator || step) push(0, 0);
        return;
    }
    if (legacy ? hasSeparator && !step : !hasSeparator) return push(0, length);
    const int32_t limit = integerArgument(call, 1, 0x7FFFFFFF);
    int32_t count = 0, start = 0;
    if (!step) {
        for (; start < length && count < limit && !machine.isOutOfTime(); ++start, ++count) {
            push(start, start + 1);
        }
        return;
    }
    auto matches = [&](int32_t at) {
        if (!separator) return text->chars()[at] == u',';
        return text->chars()[at] == separator->chars()[0] &&
               text->rangeEquals(at, std::min(length, at + (legacy ? 1 : step)), separator);
    };
    for (int32_t at = 0; count < limit && !machine.isOutOfTime(workOf(step)); ++at) {
        if (at >= length) return push(start, length);
        if (!matches(at)) continue;
        push(start, at);
        ++count;
        start = at + step;
        at = start - 1;
    }
}

constexpr Ork1NativeMethod kMethods[] = {
    {0, construct},
    {1, valueOf},
    {2, toString},
    {3, toUpperCase},
    {4, toLowerCase},
    {5, charAt},
    {6, charCodeAt},
    {7, concat},
    {8, indexOf},
    {9, lastIndexOf},
    {10, takePart<kSlice>},
    {11, takePart<kSubstring>},
    {12, split},
    {13, takePart<kSubstr>},
    {14, fromCharCode},
};

}  // namespace

const Ork1NativeClass stringClass{251, kMethods};

/*
 * Carries out the text actions: comparing, joining, measuring, cutting, and turning characters
 * into codes and back. Each plain action and its MB twin share one helper and differ in a flag
 * that matters before version 6 alone. Operands come off the stack last one first, and each action
 * leaves one result. Length and extraction first try to work on the machine's own string; failing
 * that, they count characters in a byte copy.
 */
#include <algorithm>
#include <cstring>
#include <memory>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"
#include "player/core/player.h"
#include "vm1/interp/action_codes.h"
#include "vm1/interp/action_frame.h"

// Movies up to version 5 work on bytes; actions for double-byte text count a lead byte and the one behind it
// as one character there. From version 6 on both kinds are the same and count characters of Unicode text.
namespace {

// A failed conversion gives an empty text, so callers may read the result without testing for
// null.
OwnedText popText(ActionFrame& frame) {
    OwnedText text = frame.machine.toCString(frame.stack.pop());
    return text ? std::move(text) : copyString("");
}

void pushText(ActionFrame& frame, const char* text) {
    frame.stack.push(frame.machine.text(text, frame.version));
}

// The text itself where its units count: of texts and String objects from version 6 on; else null.
Ork1String* unicodeText(const ActionFrame& frame, Ork1Atom value) {
    // Null sends the caller to the way through bytes. The value is not converted here.
    if (frame.version < 6) return nullptr;
    if (value.isText()) return value.text();
    return value.isObject() && value.object()->kind == kStringObject ? value.object()->nativeString()
                                                                     : nullptr;
}

// Steps through the characters of a text in bytes.
struct Characters {
    bool unicode, doubleByte;

    const char* next(const char* at) const {
        // The loop also stops at the end of the text, so a lead byte with nothing behind it is a
        // single step and the terminator is not jumped over.
        int bytes = unicode ? utf8SequenceLength(uint8_t(*at)) : doubleByte && isDoubleByteLead(*at) ? 2 : 1;
        for (; bytes && *at; --bytes) ++at;
        return at;
    }
    int32_t count(const char* text) const {
        int32_t count = 0;
        for (; *text; text = next(text)) ++count;
        return count;
    }
    // A count beyond the text leads to its terminator.
    const char* skip(const char* at, int32_t count) const {
        for (; count > 0 && *at; --count) at = next(at);
        return at;
    }
};

void pushLength(ActionFrame& frame, bool doubleByte) {
    const Ork1Atom value = frame.stack.pop();
    if (Ork1String* text = unicodeText(frame, value)) {
        return frame.stack.push(frame.machine.integer(text->length()));
    }
    // The value goes back because popText takes its input from the stack.
    frame.stack.push(value);
    const Characters characters{frame.version >= 6, doubleByte};
    frame.stack.push(frame.machine.integer(characters.count(popText(frame).get())));
}

// Indices count from 1; too small ones mean the first character, a negative count the rest.
void extract(ActionFrame& frame, bool doubleByte) {
    // The count lies on top, then the index, then the text.
    int32_t count = frame.machine.toInt32(frame.stack.pop());
    int32_t index = std::max(frame.machine.toInt32(frame.stack.pop()), 1) - 1;
    const Ork1Atom value = frame.stack.pop();
    // In "hello", index 2 and count 10 arrive as index 1 and count 10; the count is cut to 5 - 1 =
    // 4, giving "ello". Index 9 arrives as 8, becomes 5 and leaves a count of 0. Comparing with
    // length - index avoids the sum index + count, which could overflow.
    auto clamp = [&](int32_t length) {
        index = std::min(index, length);
        if (count < 0 || count > length - index) count = length - index;
    };
    if (Ork1String* text = unicodeText(frame, value)) {
        clamp(int32_t(text->length()));
        // The second argument is the end, not the count.
        return frame.stack.push(Ork1Atom::string(text->substring(index, index + count)));
    }
    frame.stack.push(value);
    const OwnedText text = popText(frame);
    const Characters characters{frame.version >= 6, doubleByte};
    clamp(characters.count(text.get()));
    // The copy is cut in place: a terminator is written behind the last wanted character, and the
    // text from start on is pushed while the copy still exists.
    const char* start = characters.skip(text.get(), index);
    *const_cast<char*>(characters.skip(start, count)) = 0;
    pushText(frame, start);
}

void pushCode(ActionFrame& frame, bool doubleByte) {
    const OwnedText text = popText(frame);
    // Read as unsigned, so bytes above 0x7F give 128 to 255 and not negative numbers. An empty
    // text gives 0.
    int32_t code = uint8_t(text[0]);
    if (frame.version >= 6) {
        char16_t first = 0, second;
        if (text[0]) utf8CharToUtf16(text.get(), std::strlen(text.get()), &first, &second);
        // One UTF-16 unit is the answer; if the character needs two, the second is dropped.
        code = first;
    } else if (doubleByte && isDoubleByteLead(text[0])) {
        // A lead byte 0x82 followed by 0xA0 gives 0x82A0, which is 33440.
        code = code << 8 | uint8_t(text[1]);
    }
    frame.stack.push(frame.machine.integer(code));
}

void pushCharacter(ActionFrame& frame, bool doubleByte) {
    // Just the low 16 bits count: 65601 becomes 65 and gives "A".
    const uint32_t code = uint32_t(frame.machine.toInt32(frame.stack.pop())) & 0xFFFF;
    // Filled with zeros, so the bytes written below are already terminated. Code 0 gives an empty
    // text.
    char text[8] = {};
    if (frame.version >= 6) {
        utf16CharToUtf8(char16_t(code), 0, text, text + sizeof text - 1);
    } else if (doubleByte && code > 0xFF) {
        text[0] = char(code >> 8);
        text[1] = char(code);
    } else {
        // Only the low byte is kept: 0x141 gives the character 0x41.
        text[0] = char(code);
    }
    pushText(frame, text);
}

// The sign tells the order of the two texts on the stack.
int compareTexts(ActionFrame& frame) {
    // The right text was pushed last and is popped first. The comparison goes byte by byte, so
    // "10" comes before "9" and "B" before "a".
    const OwnedText right = popText(frame), left = popText(frame);
    return std::strcmp(left.get(), right.get());
}

}  // namespace

namespace actions {

void StringEquals(ActionFrame& frame) {
    frame.answer(compareTexts(frame) == 0);
}

void StringLess(ActionFrame& frame) {
    frame.answer(compareTexts(frame) < 0);
}

void StringGreater(ActionFrame& frame) {
    frame.answer(compareTexts(frame) > 0);
}

void StringAdd(ActionFrame& frame) {
    const OwnedText right = popText(frame), left = popText(frame);
    const OwnedText joined = concatStrings(left.get(), right.get());
    pushText(frame, joined.get());
}

void StringLength(ActionFrame& frame) {
    pushLength(frame, false);
}

void MBStringLength(ActionFrame& frame) {
    pushLength(frame, true);
}

void StringExtract(ActionFrame& frame) {
    extract(frame, false);
}

void MBStringExtract(ActionFrame& frame) {
    extract(frame, true);
}

void CharToAscii(ActionFrame& frame) {
    pushCode(frame, false);
}

void MBCharToAscii(ActionFrame& frame) {
    pushCode(frame, true);
}

void AsciiToChar(ActionFrame& frame) {
    pushCharacter(frame, false);
}

void MBAsciiToChar(ActionFrame& frame) {
    pushCharacter(frame, true);
}

}  // namespace actions

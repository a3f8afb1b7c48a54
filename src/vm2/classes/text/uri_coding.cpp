/*
 * Turns text into percent escapes and back, in two ways that share the helpers for writing and
 * reading one escape. `escape` and `unescape` go unit by unit and have no failure result.
 * `uriEncode` and `uriDecode` go by whole characters through UTF-8 and give up with null on the
 * first thing that does not fit. For these two, the UriPart decides whether the reserved
 * characters stay as they are.
 */
#include "vm2/classes/text/uri_coding.h"

#include <bit>

#include "vm2/core/number_text.h"
#include "vm2/core/unicode_utils.h"

namespace ork2 {

namespace {

constexpr Text kKeptByEscape = u"@*_+-./";
constexpr Text kUnreserved = u"-_.!~*'()";
constexpr Text kReserved = u"#$&+,/:;=?@";

constexpr Text kByteMark = u"%", kUnitMark = u"%u";
constexpr size_t kByteDigits = 2, kUnitDigits = 4;
constexpr size_t kByteEscapeLength = kByteMark.size() + kByteDigits;

bool isAmong(char16_t unit, Text set) {
    return set.find(unit) != Text::npos;
}

// Relies on `digitValue` knowing all letters as digits, not just those of hexadecimal numbers.
bool isLetterOrDigit(char16_t unit) {
    return MathUtils::digitValue(unit) != MathUtils::kNoDigit;
}

bool separates(char16_t unit, UriPart part) {
    return part == UriPart::kWhole && isAmong(unit, kReserved);
}

// Writes the highest digit first: 0xE9 with two digits shifts by 4 for "E", then by 0 for "9".
void appendEscape(StringBuilder& out, Text mark, size_t digits, uint32_t value) {
    out.append(mark);
    while (digits--) out.append(u"0123456789ABCDEF"[value >> digits * 4 & 15]);
}

// The value of the escape that `text` starts with.
std::optional<char16_t> readEscape(Text text, Text mark, size_t digits) {
    if (!text.starts_with(mark) || text.size() < mark.size() + digits) return {};
    char16_t value = 0;
    for (const char16_t unit : text.substr(mark.size(), digits)) {
        const int digit = MathUtils::digitValue(unit);
        // Letters behind F have digit values too, so the bound has to be tested here.
        if (digit >= 16) return {};
        value = char16_t(value << 4 | digit);
    }
    return value;
}

// Takes the escapes of one character from the front of `text`.
std::optional<uint32_t> takeUtf8Escapes(Text& text) {
    constexpr uint32_t kHighestCode = 0x10FFFF;
    char bytes[UnicodeUtils::kMaxUtf8Bytes];
    size_t count = 0, length = 1;
    for (; count < length; ++count) {
        const std::optional<char16_t> byte = readEscape(text, kByteMark, kByteDigits);
        if (!byte) return {};
        // The leading one bits of the first byte tell how many bytes follow in all: 0xE2 is
        // 11100010, so 3. A byte below 0x80 stands alone.
        if (count == 0 && *byte >= 0x80) length = std::countl_one(uint8_t(*byte));
        // Must come before the write below: 0xFF would announce 8 bytes.
        if (length > std::size(bytes)) return {};
        bytes[count] = char(*byte);
        // On a later failure `text` has already lost these escapes, so a caller cannot go on from
        // there.
        text.remove_prefix(kByteEscapeLength);
    }
    uint32_t code = 0;
    if (!UnicodeUtils::decodeUtf8Char({bytes, count}, code) || code > kHighestCode) return {};
    return code;
}

}  // namespace

String* escape(String* text) {
    StringBuilder out(text->gc());
    for (const char16_t unit : text->view()) {
        if (isLetterOrDigit(unit) || isAmong(unit, kKeptByEscape)) {
            out.append(unit);
        } else if (unit <= 0xFF) {
            appendEscape(out, kByteMark, kByteDigits, unit);
        } else {
            appendEscape(out, kUnitMark, kUnitDigits, unit);
        }
    }
    return out.finish();
}

String* unescape(String* text) {
    StringBuilder out(text->gc());
    for (Text rest = text->view(); !rest.empty();) {
        // "%u" also starts with "%", so the longer mark has to be tried first.
        const bool wide = rest.starts_with(kUnitMark);
        const Text mark = wide ? kUnitMark : kByteMark;
        const size_t digits = wide ? kUnitDigits : kByteDigits;
        const std::optional<char16_t> unit = readEscape(rest, mark, digits);
        // If no escape can be read, one unit is copied and the scan goes on right behind it:
        // "%%41" gives "%A".
        out.append(unit.value_or(rest[0]));
        rest.remove_prefix(unit ? mark.size() + digits : 1);
    }
    return out.finish();
}

String* uriEncode(String* text, UriPart part) {
    // With this check done, a surrogate below is sure to be followed by its other half, so `++at`
    // stays inside the text.
    if (!text->isWellFormed()) return nullptr;
    StringBuilder out(text->gc());
    const Text units = text->view();
    for (size_t at = 0; at < units.size(); ++at) {
        const char16_t unit = units[at];
        if (isLetterOrDigit(unit) || isAmong(unit, kUnreserved) || separates(unit, part)) {
            out.append(unit);
            continue;
        }
        const uint32_t code =
            UnicodeUtils::isSurrogate(unit) ? UnicodeUtils::codeOfPair(unit, units[++at]) : unit;
        char bytes[UnicodeUtils::kMaxUtf8Bytes];
        const int count = UnicodeUtils::encodeUtf8Char(code, bytes);
        for (int i = 0; i < count; ++i) appendEscape(out, kByteMark, kByteDigits, uint8_t(bytes[i]));
    }
    return out.finish();
}

String* uriDecode(String* text, UriPart part) {
    StringBuilder out(text->gc());
    for (Text rest = text->view(); !rest.empty();) {
        if (!rest.starts_with(kByteMark)) {
            out.append(rest[0]);
            rest.remove_prefix(1);
            continue;
        }
        // Kept before `rest` moves on, in case the escape has to be copied.
        const Text firstEscape = rest.substr(0, kByteEscapeLength);
        const std::optional<uint32_t> code = takeUtf8Escapes(rest);
        if (!code) return nullptr;
        // A separator that was escaped stays escaped in a whole address, or it would read as a
        // real one: "%2F" remains "%2F". Codes below 0x80 take a single escape, so `firstEscape`
        // is all of it.
        if (*code < 0x80 && separates(char16_t(*code), part)) {
            out.append(firstEscape);
        } else {
            out.appendCodePoint(*code);
        }
    }
    return out.finish();
}

}  // namespace ork2

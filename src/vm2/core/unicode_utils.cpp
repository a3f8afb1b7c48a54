/*
 * Converts between UTF-8 and UTF-16, putting substitutes for malformed input instead of reporting
 * it. Two walkers, eachUnit and eachCode, pass what they read to a callback, and the counting and
 * the writing function of each direction share one, so their results agree. The writers check no
 * bounds and add no terminator: the room must come from the matching length function, called on
 * the same text.
 */
#include "vm2/core/unicode_utils.h"

#include <algorithm>
#include <bit>

namespace ork2::UnicodeUtils {

namespace {

constexpr uint32_t kReplacement = 0xFFFD;
constexpr uint32_t kLowestCodeOfLength[] = {0, 0, 0x80, 0x800, 0x10000};

int encodedLength(uint32_t code) {
    return 1 + (code >= kLowestCodeOfLength[2]) + (code >= kLowestCodeOfLength[3]) +
           (code >= kLowestCodeOfLength[4]);
}

template <class Put>
void eachUnit(std::string_view bytes, Put put) {
    for (size_t at = 0; at < bytes.size();) {
        uint32_t code = uint8_t(bytes[at]);
        // On failure decodeUtf8Char returns 0 and leaves `code` as the byte itself, so that byte
        // is put out and the walk moves on by one. C3 28 gives U+00C3 and then "(".
        at += code < 0x80 ? 1 : std::max(1, decodeUtf8Char(bytes.substr(at), code));
        if (code <= 0xFFFF) {
            put(char16_t(code));
        } else {
            put(highSurrogateOf(code));
            put(lowSurrogateOf(code));
        }
    }
}

template <class Put>
void eachCode(std::u16string_view units, Put put) {
    for (size_t at = 0; at < units.size(); ++at) {
        if (!isSurrogate(units[at])) {
            put(units[at]);
        } else if (isPairAt(units, at)) {
            put(codeOfPair(units[at], units[at + 1]));
            ++at;
        } else {
            put(kReplacement);
        }
    }
}

}  // namespace

size_t utf8Length(std::string_view bytes) {
    size_t count = 0;
    eachUnit(bytes, [&](char16_t) { ++count; });
    return count;
}

void utf8ToUtf16(std::string_view bytes, char16_t* out) {
    eachUnit(bytes, [&](char16_t unit) { *out++ = unit; });
}

size_t utf16Length(std::u16string_view units) {
    size_t count = 0;
    eachCode(units, [&](uint32_t code) { count += encodedLength(code); });
    return count;
}

void utf16ToUtf8(std::u16string_view units, char* out) {
    eachCode(units, [&](uint32_t code) { out += encodeUtf8Char(code, out); });
}

int decodeUtf8Char(std::string_view bytes, uint32_t& code) {
    if (bytes.empty()) return 0;
    const auto lead = uint8_t(bytes[0]);
    if (lead < 0x80) {
        code = lead;
        return 1;
    }
    const int length = std::min(std::countl_one(lead), kMaxUtf8Bytes);
    if (length == 1 || bytes.size() < size_t(length)) return 0;
    // The shift binds tighter than the mask. For E2 82 AC the length is 3 and the mask 0x0F, so
    // the value grows from 2 to 0x82 to 0x20AC.
    uint32_t value = lead & 0x7F >> length;
    for (const char byte : bytes.substr(1, length - 1)) {
        if ((byte & 0xC0) != 0x80) return 0;
        value = value << 6 | (byte & 0x3F);
    }
    // Refuses overlong forms: C0 80 yields 0, below the 0x80 that two bytes start at.
    if (value < kLowestCodeOfLength[length]) return 0;
    code = value;
    return length;
}

int encodeUtf8Char(uint32_t code, char out[kMaxUtf8Bytes]) {
    constexpr uint8_t kLeadOfLength[] = {0, 0, 0xC0, 0xE0, 0xF0};
    const int length = encodedLength(code);
    // Fills from the end, six bits a byte, until only the lead's bits remain. U+20AC gives AC, 82
    // and then E0 | 2.
    for (int i = length - 1; i > 0; --i, code >>= 6) out[i] = char(0x80 | (code & 0x3F));
    out[0] = char(kLeadOfLength[length] | code);
    return length;
}

}  // namespace ork2::UnicodeUtils

/*
 * Converts texts between UTF-8, UTF-16 and 8-bit encodings. Two functions convert a single
 * character, one in each direction, and the loops over whole texts are built on them, so malformed
 * input is treated alike everywhere. convertToUtf8 and convertFromUtf8 pick a path by encoding: a
 * copy, the built-in Windows-1252 table, or the platform's function if one is set. Those function
 * pointers and the lead byte table are plain globals without a lock, so they should be set before
 * other threads convert.
 */
#include "foundation/strings/utf.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/letter_case.h"

bool systemLeadBytes[256] = {};
OwnedText (*platformConvertToUtf8)(const char* text, int encoding) = nullptr;
OwnedText (*platformConvertFromUtf8)(const char* text, int encoding) = nullptr;

namespace {

constexpr char16_t kReplacement = 0xFFFD;

// Characters of the bytes 0x80 to 0x9F. Unassigned bytes are the control characters of the same number.
constexpr char16_t kWindows1252[32] = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178,
};

// The mask keeps the upper six bits, so 0xD800 to 0xDBFF match here and 0xDC00 to 0xDFFF in the
// next function.
bool isHighSurrogate(char16_t unit) {
    return (unit & 0xFC00) == 0xD800;
}
bool isLowSurrogate(char16_t unit) {
    return (unit & 0xFC00) == 0xDC00;
}

// Units of a text in bytes, up to a unit of 0 or to the end of what is there.
size_t countUnits(const char* s, size_t bytes) {
    // `n` grows only while two bytes are left, so the subtraction cannot wrap. An odd last byte is
    // ignored: five bytes hold at most two units.
    size_t n = 0;
    while (bytes - 2 * n >= 2 && (s[2 * n] || s[2 * n + 1])) n++;
    return n;
}

char16_t unitAt(const char* s, bool bigEndian) {
    // Without the casts a byte such as 0xE9 could be negative and would fill the upper half of the
    // unit with ones.
    uint8_t first = uint8_t(s[0]), second = uint8_t(s[1]);
    return bigEndian ? char16_t(first << 8 | second) : char16_t(second << 8 | first);
}

size_t utf8LengthOf(const char16_t* s, size_t count) {
    size_t length = count;
    for (size_t i = 0; i < count; i++) {
        // One byte is counted already; each limit passed adds another. A lone surrogate counts
        // three, just what its replacement U+FFFD takes.
        length += (s[i] >= 0x80) + (s[i] >= 0x800);
        if (isLowSurrogate(s[i]) && i && isHighSurrogate(s[i - 1])) length -= 2;  // four bytes for both
    }
    return length;
}

// A new text of `count` units, each read by unitOf(i).
template <class UnitOf>
OwnedText encodeUtf8(size_t count, UnitOf unitOf) {
    size_t length = 0;
    OwnedText out;
    // Both passes run the same code, so the measured length is exactly what is written.
    for (bool writing : {false, true}) {  // measures first
        if (writing && !(out = allocString(length))) return nullptr;
        size_t at = 0;
        for (size_t i = 0; i < count; i++) {
            char bytes[4];
            int n = utf16CharToUtf8(unitOf(i), i + 1 < count ? unitOf(i + 1) : u'\0', bytes, bytes + 4);
            if (writing) memcpy(out.get() + at, bytes, size_t(n));
            at += size_t(n);
            // Four bytes mean that the next unit was used as well.
            if (n == 4) i++;
        }
        length = at;
    }
    return out;
}

OwnedText utf8ToWindows1252(const char* s) {
    size_t available = strlen(s);
    // Each character takes at least one byte and gives exactly one, so the input's length is
    // always enough.
    OwnedText out = allocString(available);
    if (!out) return nullptr;
    for (char* to = out.get(); available;) {
        char16_t unit, second;
        int used = utf8CharToUtf16(s, available, &unit, &second);
        s += used;
        available -= size_t(used);
        // The position in the table gives the byte: U+2122 is at 25, so it becomes 0x99. Of a
        // surrogate pair only the first unit is looked up, so the pair gives a single "?".
        const char16_t* special = std::find(kWindows1252, kWindows1252 + 32, unit);
        bool plain = unit < 0x80 || (unit >= 0xA0 && unit <= 0xFF);
        *to++ = plain                         ? char(unit)
                : special < kWindows1252 + 32 ? char(0x80 + (special - kWindows1252))
                                              : '?';
    }
    return out;
}

// The keyboard's and the system's script fall back to Windows-1252 only without a platform
// converter. Shift-JIS and the code pages have no such fallback.
bool isLatin(int encoding, const void* platformConverter) {
    return encoding == kEncodingWindows1252 ||
           (!platformConverter && (encoding == kEncodingKeyboardScript || encoding == kEncodingSystemScript));
}

}  // namespace

uint32_t utf16Length(const char16_t* s) {
    uint32_t n = 0;
    while (s && s[n]) n++;
    return n;
}

int utf16Compare(const char16_t* a, const char16_t* b) {
    return utf16CompareN(a, b, UINT32_MAX);
}

int utf16CompareN(const char16_t* a, const char16_t* b, uint32_t n) {
    for (; n; n--, a++, b++) {
        // Equal units of 0 end both texts with a result of 0. The order is that of units, not
        // characters: a surrogate pair sorts before U+E000.
        if (*a != *b || !*a) return *a - *b;
    }
    return 0;
}

int utf16CharToUtf8(char16_t unit, char16_t next, char* out, const char* end) {
    bool pair = isHighSurrogate(unit) && isLowSurrogate(next);
    // The mask matches both kinds of surrogates, so one without its partner is replaced.
    if (!pair && (unit & 0xF800) == 0xD800) unit = kReplacement;
    int length = pair ? 4 : unit < 0x80 ? 1 : unit < 0x800 ? 2 : 3;
    // Nothing is written when the room is too small, so a character is never cut.
    if (end - out < length) return 0;
    switch (length) {
        case 1:
            out[0] = char(unit);
            break;
        case 2:
            out[0] = char(0xC0 | unit >> 6);
            out[1] = char(0x80 | (unit & 0x3F));
            break;
        case 3:
            out[0] = char(0xE0 | unit >> 12);
            out[1] = char(0x80 | (unit >> 6 & 0x3F));
            out[2] = char(0x80 | (unit & 0x3F));
            break;
        case 4: {
            // Each half carries ten bits. 0xD83D and 0xDE00 give 0x3D << 10 | 0x200 = 0xF600, plus
            // 0x10000 is U+1F600, written as F0 9F 98 80.
            uint32_t code = 0x10000 + (uint32_t(unit & 0x3FF) << 10 | (next & 0x3FF));
            out[0] = char(0xF0 | code >> 18);
            out[1] = char(0x80 | (code >> 12 & 0x3F));
            out[2] = char(0x80 | (code >> 6 & 0x3F));
            out[3] = char(0x80 | (code & 0x3F));
            break;
        }
    }
    return length;
}

int utf8SequenceLength(uint8_t lead) {
    // 0xC0 and 0xC1 pass as leads of two bytes; their codes are below 0x80, so utf8CharToUtf16
    // refuses them later.
    return lead < 0xC0 || lead >= 0xF8 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
}

int utf8CharToUtf16(const char* bytes, size_t available, char16_t* first, char16_t* second) {
    *second = 0;
    if (!available) return 0;
    uint8_t lead = uint8_t(*bytes);
    if (lead < 0x80) {
        *first = lead;
        return 1;
    }
    constexpr uint32_t kSmallest[5] = {0, 0, 0x80, 0x800,
                                       0x10000};  // else the sequence is too long for its code
    int length = utf8SequenceLength(lead), used = 1;
    // Removes the length bits of the lead: five bits remain for two bytes, four for three and
    // three for four.
    uint32_t code = lead & (0x7F >> length);
    // Stops before a byte that does not continue the sequence, so it starts the next character: E2
    // 82 41 gives U+FFFD for two bytes, then "A".
    while (used < length && size_t(used) < available && (bytes[used] & 0xC0) == 0x80) {
        code = code << 6 | (bytes[used++] & 0x3F);
    }
    bool valid = length > 1 && used == length && code >= kSmallest[length] && code <= 0x10FFFF &&
                 (code & 0xFFFFF800) != 0xD800;
    // 0xD7C0 is 0xD800 less 0x10000 >> 10, which saves a subtraction: for U+1F600, 0xD7C0 + 0x7D
    // is 0xD83D.
    if (!valid) {
        *first = kReplacement;
    } else if (code < 0x10000) {
        *first = char16_t(code);
    } else {
        *first = char16_t(0xD7C0 + (code >> 10));
        *second = char16_t(0xDC00 | (code & 0x3FF));
    }
    // At least 1 whenever a byte was there, so the loops of the callers always move on.
    return used;
}

size_t utf8ToUtf16(const char* in, size_t count, char16_t* out, size_t room) {
    size_t written = 0;
    while (count && written < room) {
        if (uint8_t(*in) < 0x80) {  // most text is nothing else
            out[written++] = char16_t(*in++);
            --count;
            continue;
        }
        char16_t first, second;
        int used = utf8CharToUtf16(in, count, &first, &second);
        // A pair goes in whole or not at all.
        if (second && written + 2 > room) break;
        out[written++] = first;
        if (second) out[written++] = second;
        in += used;
        count -= size_t(used);
    }
    return written;
}

size_t utf16ToUtf8(const char16_t* in, size_t count, char* out, size_t room) {
    char *to = out, *end = out + room;
    for (size_t i = 0; i < count; i++) {
        // Without room an ASCII unit falls through to the call below, which returns 0 and ends the
        // loop.
        if (in[i] < 0x80 && to < end) {
            *to++ = char(in[i]);
            continue;
        }
        int n = utf16CharToUtf8(in[i], i + 1 < count ? in[i + 1] : u'\0', to, end);
        if (!n) break;
        if (n == 4) i++;
        to += n;
    }
    return size_t(to - out);
}

std::unique_ptr<char16_t[]> utf8ToUtf16Alloc(const char* s) {
    // Null becomes the largest size, so the next test refuses it together with overlong texts.
    const size_t count = s ? strlen(s) : SIZE_MAX;
    if (count > 0x3FFFFFFF) return nullptr;
    // A character never has more units than bytes.
    std::unique_ptr<char16_t[]> out(new (std::nothrow) char16_t[count + 1]);
    // The inner call fills the buffer first; its result is the place of the closing 0.
    if (out) out[utf8ToUtf16(s, count, out.get(), count)] = 0;
    return out;
}

OwnedText utf16ToUtf8Alloc(const char16_t* s) {
    if (!s) return nullptr;
    const size_t count = utf16Length(s);
    // The exact length, so the conversion below never runs out of room.
    const size_t length = utf8LengthOf(s, count);
    OwnedText out = allocString(length);
    if (out) utf16ToUtf8(s, count, out.get(), length);
    return out;
}

OwnedText convertToUtf8(const char* text, int encoding, size_t length) {
    if (!text) return nullptr;
    // UTF-16 comes before strnlen, which would stop at the zero byte that half of each ASCII unit
    // is.
    if (encoding == kEncodingUtf16Big || encoding == kEncodingUtf16Little) {
        return encodeUtf8(countUnits(text, length),
                          [&](size_t i) { return unitAt(text + 2 * i, encoding == kEncodingUtf16Big); });
    }
    length = strnlen(text, length);
    if (encoding == kEncodingUtf8) return copyStringN(text, length);
    if (isLatin(encoding, reinterpret_cast<void*>(platformConvertToUtf8))) {
        return encodeUtf8(length, [&](size_t i) {
            uint8_t c = uint8_t(text[i]);
            return c >= 0x80 && c < 0xA0 ? kWindows1252[c - 0x80] : char16_t(c);
        });
    }
    // The platform's function gets no length, so it needs a copy that ends where the input does.
    const OwnedText ended = copyStringN(text, length);
    return platformConvertToUtf8 && ended ? platformConvertToUtf8(ended.get(), encoding) : nullptr;
}

OwnedText convertFromUtf8(const char* text, int encoding) {
    if (!text) return nullptr;
    if (encoding == kEncodingUtf8) return copyString(text);
    if (isLatin(encoding, reinterpret_cast<void*>(platformConvertFromUtf8))) return utf8ToWindows1252(text);
    // Without a converter the remaining encodings give null.
    return platformConvertFromUtf8 ? platformConvertFromUtf8(text, encoding) : nullptr;
}

/*
 * Allocates, joins, searches and compares NUL-terminated byte texts. Allocation does not throw, so
 * failure reaches the caller as a null text. Comparisons without case go through `lowerAscii` one
 * byte at a time, which leaves UTF-8 sequences exact.
 */
#include "foundation/strings/byte_text.h"

#include <cstring>
#include <new>

namespace {

// Text lengths reach this far; beyond it content is trying to use up memory.
constexpr size_t kLongestText = 0x3FFFFFFF;

}  // namespace

OwnedText allocString(size_t n) {
    // The parentheses zero the array; `concatStrings` relies on that for its terminator.
    return OwnedText(n < kLongestText ? new (std::nothrow) char[n + 1]() : nullptr);
}

OwnedText copyStringN(const char* s, size_t n) {
    if (!s || n >= kLongestText) return nullptr;
    OwnedText copy(new (std::nothrow) char[n + 1]);
    if (!copy) return nullptr;
    memcpy(copy.get(), s, n);
    copy[n] = 0;
    return copy;
}

OwnedText copyString(const char* s) {
    return s ? copyStringN(s, strlen(s)) : nullptr;
}

OwnedText concatStrings(const char* a, const char* b) {
    if (!a || !b) return nullptr;
    size_t first = strlen(a), second = strlen(b);
    OwnedText joined = allocString(first + second);
    if (!joined) return nullptr;
    memcpy(joined.get(), a, first);
    memcpy(joined.get() + first, b, second);
    return joined;
}

const char* findChar(const char* s, char c) {
    return s ? strchr(s, c) : nullptr;
}

const char* matchPrefixNoCase(const char* s, const char* prefix) {
    if (!s || !prefix) return nullptr;
    // A text shorter than the prefix stops at its own NUL, which differs from the prefix byte.
    for (; *prefix; s++, prefix++) {
        if (lowerAscii(*s) != lowerAscii(*prefix)) return nullptr;
    }
    return s;
}

int compareNoCase(const char* a, const char* b) {
    if (!a || !b) return 0;
    while (*a && lowerAscii(*a) == lowerAscii(*b)) a++, b++;
    // Unsigned, so bytes from 0x80 up sort behind ASCII.
    return uint8_t(lowerAscii(*a)) - uint8_t(lowerAscii(*b));
}

bool equalsNoCase(const char* a, const char* b) {
    // The null checks are needed because `compareNoCase` gives 0 for null, which would pass as
    // equal.
    return a && b && compareNoCase(a, b) == 0;
}

bool stringsEqual(const char* a, const char* b, bool caseSensitive) {
    return caseSensitive ? a && b && strcmp(a, b) == 0 : equalsNoCase(a, b);
}

void lowercaseAscii(char* s) {
    for (; s && *s; s++) *s = lowerAscii(*s);
}

int hexDigitValue(int c) {
    if (c >= '0' && c <= '9') return c - '0';
    // Folds A-F to a-f: 'F' is 70, becomes 102 and gives 102 - 97 + 10 = 15.
    c |= 32;
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

/*
 * Turns texts into integers and doubles, and numbers into texts. Both widths of integer text share
 * one template, while decimal numbers are first scanned by hand for their sign and extent and then
 * handed to from_chars. On the way back, formatNumber writes what fits an int32_t directly;
 * toDecimal splits other finite values into rounded digits and an exponent, and writePlain places
 * the point. No state is kept between calls.
 */
#include "foundation/strings/number_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "foundation/numbers.h"
#include "foundation/strings/byte_text.h"

namespace {

constexpr int kSignificantDigits = 15;

template <class Unit>
const Unit* skipBlanks(const Unit* s) {
    while (*s == ' ' || *s == '\t' || *s == '\r' || *s == '\n') s++;
    return s;
}

template <class Unit>
int digitValue(Unit c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'z') return c - 'a' + 10;
    // 36 is no digit in any permitted radix, so the loop in parseInteger stops at such a
    // character, and at the NUL too.
    return c >= 'A' && c <= 'Z' ? c - 'A' + 10 : 36;
}

template <class Unit>
bool parseInteger(const Unit* s, int32_t* out, int radix, bool strict) {
    if (!s || radix < 2 || radix > 36) return false;
    s = skipBlanks(s);
    bool negative = *s == '-';
    if (*s == '-' || *s == '+') s++;
    const Unit* first = s;
    uint32_t value = 0;
    // Unsigned arithmetic wraps on overlong input, where signed overflow would be undefined. "ff"
    // in radix 16 gives 15, then 15 * 16 + 15 = 255.
    for (; digitValue(*s) < radix; s++) value = value * uint32_t(radix) + uint32_t(digitValue(*s));
    // A sign alone is no number: `first` lies behind the sign, so at least one digit must have
    // moved `s`.
    if (s == first || (strict && *s)) return false;
    *out = int32_t(negative ? 0 - value : value);
    return true;
}

const char* skipDigits(const char* s) {
    while (*s >= '0' && *s <= '9') s++;
    return s;
}

// Whether a number that no double can hold is too large for it, not too small. `c` is at its first digit or
// point.
bool isLarge(const char* c, const char* exponentDigits, bool negativeExponent) {
    int64_t magnitude = 0;  // digits of the whole part, or below 0 the zeros behind the point
    while (*c == '0') c++;
    if (*c == '.') {
        while (*++c == '0') magnitude--;
    } else {
        magnitude = skipDigits(c) - c;
    }
    int64_t exponent = 0;
    for (; *exponentDigits >= '0' && *exponentDigits <= '9'; exponentDigits++) {
        // The cap keeps a very long exponent from overflowing: even ten times 2^40 fits easily in
        // 64 bits.
        exponent = std::min<int64_t>(exponent * 10 + (*exponentDigits - '0'), int64_t(1) << 40);
    }
    // "1e400" has one whole digit, so 1 + 400 is above 0 and the number is large. "0.001e-400" has
    // two zeros behind the point, so -2 - 400 makes it small.
    return magnitude + (negativeExponent ? -exponent : exponent) > 0;
}

// Squares its way through the bits of the exponent: 13 is binary 1101, so the result is 10 * 10^4
// * 10^8. A negative exponent inverts the positive power at the end.
double powerOfTen(int exponent) {
    double power = 1, square = 10;
    for (int n = std::abs(exponent); n; n >>= 1, square *= square) {
        if (n & 1) power *= square;
    }
    return exponent < 0 ? 1 / power : power;
}

// value / 10^exponent, also where that power is no normal number itself.
double scaled(double value, int exponent) {
    // For -320, powerOfTen would overflow to infinity and return 0 as its inverse, and the
    // division would fail. Two steps, by 10^-300 and 10^-20, stay in range.
    if (exponent < -300) return value / powerOfTen(-300) / powerOfTen(exponent + 300);
    return value / powerOfTen(exponent);
}

struct Decimal {
    int exponent;  // of the first digit
    bool plain;    // written without an exponent
    int count;     // without zeros at the end
    // One digit more than is ever written; it only decides the rounding.
    char digits[kSignificantDigits + 1];
};

Decimal toDecimal(double value) {
    Decimal d;
    int binaryExponent;
    std::frexp(value, &binaryExponent);
    // Estimates the decimal exponent as the binary one times log10(2), which may come out one too
    // high. For 800.5 the binary exponent is 10, and 9 * 0.301 rounds to 3; the rest 0.8005 is
    // below 1, so the exponent becomes 2 and the rest 8.005.
    d.exponent = int(std::round((binaryExponent - 1) * 0.301029995663981));
    double rest = scaled(value, d.exponent);
    if (rest < 1) rest = scaled(value, --d.exponent);
    // Inexact division may bring the rest to 10, which would make the first digit a ":".
    if (rest >= 10) rest = scaled(value, ++d.exponent);
    rest = std::max(rest, 1.0);  // rounding may leave a power of ten just below
    // So 0.00001 is written out, 0.000001 becomes "1e-6" and 10^15 becomes "1e+15".
    d.plain = d.exponent >= -5 && d.exponent < kSignificantDigits;

    for (char& digit : d.digits) {
        int whole = int(rest);
        digit = char('0' + whole);
        rest = (rest - whole) * 10;
    }
    d.count = kSignificantDigits;
    // Rounds up by the extra digit. Nines at the end would carry and turn into zeros, so they are
    // dropped and the digit before them grows: 2.9999999999999996 becomes 3.
    if (d.digits[kSignificantDigits] > '4') {
        while (d.count && d.digits[d.count - 1] == '9') d.count--;
        if (d.count) {
            d.digits[d.count - 1]++;
        } else {
            // All digits were nines: what remains is a single 1, one power of ten higher.
            d.digits[d.count++] = '1';
            d.exponent++;
        }
    }
    while (d.count > 1 && d.digits[d.count - 1] == '0') d.count--;
    return d;
}

// Writes the digits with the point behind the first `whole` ones; below 1, zeros follow the point.
char* writePlain(char* out, const Decimal& d, int whole) {
    // With the digits "125", `whole` = 1 gives "1.25", 5 gives "12500" and -1 gives "0.0125".
    int before = std::clamp(whole, 0, d.count);
    out = std::copy_n(d.digits, before, out);
    out = std::fill_n(out, whole > 0 ? whole - before : 1, '0');
    if (before == d.count) return out;
    *out++ = '.';
    out = std::fill_n(out, std::max(-whole, 0), '0');
    return std::copy(d.digits + before, d.digits + d.count, out);
}

}  // namespace

int32_t parseDecimalInt(const char* s) {
    if (!s) return 0;
    bool negative = *s == '-';
    uint32_t value = 0;
    // Only a minus is skipped, so "+5" gives 0, as does a text with a blank in front.
    for (s += negative; *s >= '0' && *s <= '9'; s++) value = value * 10 + uint32_t(*s - '0');
    return int32_t(negative ? 0 - value : value);
}

bool parseIntRadix(const char* s, int32_t* out, int radix, bool strict) {
    return parseInteger(s, out, radix, strict);
}

bool parseIntRadixUtf16(const char16_t* s, int32_t* out, int radix, bool strict) {
    return parseInteger(s, out, radix, strict);
}

bool parseNumberString(const char* s, double* out, bool strict) {
    if (!s) return false;
    s = skipBlanks(s);
    bool negative = *s == '-';
    // from_chars accepts no plus in front, so the sign is taken off here and applied at the end.
    if (*s == '-' || *s == '+') s++;
    const char *first = s, *end = skipDigits(s);
    bool hasDigits = end > first;
    if (*end == '.') {
        const char* fraction = end + 1;
        end = skipDigits(fraction);
        // "5." and ".5" are numbers, a point alone is not.
        hasDigits |= end > fraction;
    }
    if (!hasDigits) return false;

    const char *exponent = end, *last = end;
    bool negativeExponent = false;
    if (*end == 'e' || *end == 'E') {
        exponent = end + 1;
        negativeExponent = *exponent == '-';
        if (*exponent == '-' || *exponent == '+') exponent++;
        last = skipDigits(exponent);
        if (last > exponent) end = last;  // else the letter counts as "e0"
    }
    // `last` also covers an exponent letter without digits, which `end` leaves out for from_chars.
    // So strict parsing takes "2e" as 2 but refuses "2x".
    if (strict && *last) return false;

    double value = 0;
    // from_chars reports the same error for too large and too small and leaves `value` alone, so
    // isLarge has to tell them apart.
    if (std::from_chars(first, end, value).ec == std::errc::result_out_of_range) {
        value = isLarge(first, exponent, negativeExponent) ? makeInfinity() : 0;
    }
    *out = negative ? -value : value;
    return true;
}

bool parseBoolString(const char* s) {
    double number;
    if (parseNumberString(s, &number, true)) return number != 0;
    return equalsNoCase(s, "true") || equalsNoCase(s, "yes");
}

OwnedText intToStringRadix(int32_t value, int radix) {
    if (radix < 2 || radix > 36) return nullptr;
    // The longest text is the smallest value in radix 2: a minus and 32 digits.
    char text[34];
    return copyStringN(text, size_t(std::to_chars(text, text + sizeof text, value, radix).ptr - text));
}

// The longest results have 22 characters, such as a minus, 15 digits with a point and "e-308", so
// the buffer has room for the NUL.
int formatNumber(double value, char out[kNumberTextRoom]) {
    char* end = out;
    int32_t integer = truncToInt(value);
    if (isNaN(value)) {
        end = stpcpy(out, "NaN");
    } else if (integer == value) {
        // -0 compares equal to 0 and so loses its sign here.
        end = std::to_chars(out, out + kNumberTextRoom, integer).ptr;
    } else {
        if (value < 0) *end++ = '-';
        value = std::abs(value);
        if (isInfinite(value)) {
            end = stpcpy(end, "Infinity");
        } else {
            Decimal d = toDecimal(value);
            end = writePlain(end, d, d.plain ? d.exponent + 1 : 1);
            if (!d.plain) {
                *end++ = 'e';
                // to_chars writes a minus by itself but no plus.
                if (d.exponent > 0) *end++ = '+';
                end = std::to_chars(end, out + kNumberTextRoom, d.exponent).ptr;
            }
        }
    }
    *end = 0;
    return int(end - out);
}

OwnedText numberToString(double value) {
    char text[kNumberTextRoom];
    return copyStringN(text, size_t(formatNumber(value, text)));
}

/*
 * Reads numbers from UTF-16 text. A Scanner takes sign, digits and suffixes from the front of a
 * view, and helpers turn the runs of digits into a double. Decimal text takes a short exact path
 * if it can and std::from_chars if not, while whole numbers in a given radix are summed digit by
 * digit. Text that is no decimal gets a second reading as an integer, which is how hexadecimal is
 * accepted.
 */
#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>

#include "foundation/numbers.h"
#include "vm2/core/number_text.h"

namespace ork2::MathUtils {

namespace {

bool isSpace(char16_t unit) {
    if (unit <= ' ') return unit == ' ' || (unit >= '\t' && unit <= '\r');
    return (unit >= 0x2000 && unit <= 0x200B) || unit == 0x2028 || unit == 0x2029 || unit == 0x205F ||
           unit == 0x3000;
}

// What is left of a text; each step takes from its front.
struct Scanner {
    std::u16string_view rest;

    template <class Test>
    std::u16string_view takeWhile(Test test) {
        const auto taken = rest.substr(0, std::ranges::find_if_not(rest, test) - rest.begin());
        rest.remove_prefix(taken.size());
        return taken;
    }
    bool take(std::u16string_view start) {
        if (!rest.starts_with(start)) return false;
        rest.remove_prefix(start.size());
        return true;
    }
    void skipSpace() { takeWhile(isSpace); }
    bool takeSign() { return !take(u"+") && take(u"-"); }  // true for minus
    std::u16string_view takeDigits(int radix) {
        return takeWhile([radix](char16_t unit) { return digitValue(unit) < radix; });
    }
};

int64_t exponentValue(std::u16string_view digits) {
    // The cap keeps the sum from overflowing however many digits follow, and is still far beyond
    // any exponent of a double.
    constexpr int64_t kBeyondAnyText = int64_t{1} << 40;
    int64_t value = 0;
    for (const char16_t digit : digits) value = std::min(value * 10 + (digit - '0'), kBeyondAnyText);
    return value;
}

// The double nearest to the digits of `whole` and `fraction` together, times 10 to the `exponent`.
double nearestDouble(std::u16string_view whole, std::u16string_view fraction, int64_t exponent) {
    // No boundary between two doubles has more digits; behind them it only matters whether all are zero.
    constexpr size_t kDecidingDigits = 770, kExponentRoom = 24;
    char text[kDecidingDigits + 1 + kExponentRoom];
    size_t count = 0;
    bool more = false;
    // Leading zeros are not kept: 0.05 arrives as 0 and 05 with exponent -2 and becomes 5e-2. A
    // digit beyond the limit is left out and raises the exponent instead. If one of those was not
    // zero, a final 1 stands for them, so that a value just above a halfway point does not round
    // as if it lay on it.
    for (const auto part : {whole, fraction}) {
        for (const char16_t digit : part) {
            if (count == kDecidingDigits) {
                more |= digit != '0';
                ++exponent;
            } else if (count || digit != '0') {
                text[count++] = char(digit);
            }
        }
    }
    if (!count) return 0;
    if (more) text[count++] = '1', --exponent;
    text[count] = 'e';
    const char* end = std::to_chars(text + count + 1, std::end(text), exponent).ptr;
    double value = 0;
    if (std::from_chars(text, end, value).ec == std::errc()) return value;
    // from_chars reports too large and too small alike. The sum of exponent and digit count tells
    // them apart: 401 for 1e400, -399 for 1e-400.
    return exponent + int64_t(count) > 0 ? makeInfinity() : 0;
}

double decimalValue(std::u16string_view whole, std::u16string_view fraction, int64_t exponent) {
    constexpr size_t kExactDigits = 15;
    static constexpr double kExactPowers[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                              1e8,  1e9,  1e10, 1e11, 1e12, 1e13, 1e14, 1e15,
                                              1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
    exponent -= int64_t(fraction.size());
    // Fifteen digits stay below 2^53 and powers up to 10^22 are exact doubles, so the one division
    // or multiplication rounds just once. 12.5 becomes 125 with exponent -1, then 125 / 10.
    if (whole.size() + fraction.size() > kExactDigits || std::abs(exponent) >= std::ssize(kExactPowers)) {
        return nearestDouble(whole, fraction, exponent);
    }
    int64_t digits = 0;
    for (const auto part : {whole, fraction}) {
        for (const char16_t digit : part) digits = digits * 10 + (digit - '0');
    }
    return exponent < 0 ? double(digits) / kExactPowers[-exponent] : double(digits) * kExactPowers[exponent];
}

// Digits of `bits` bits each, rounded once. The lowest bit of what is kept stands for all that did not fit.
double binaryValue(std::u16string_view digits, int bits) {
    constexpr int kBeyondAnyDouble = 2048;
    uint64_t kept = 0;
    int dropped = 0;
    for (const char16_t digit : digits) {
        // A digit goes in while the top `bits` bits are free. When that ends, at least 60 bits are
        // in use for radixes up to 32, more than the 53 of a double, so the mark in the lowest bit
        // only breaks ties.
        if (std::countl_zero(kept) >= bits) {
            kept = kept << bits | digitValue(digit);
        } else {
            kept |= digit != '0';
            dropped = std::min(dropped + bits, kBeyondAnyDouble);
        }
    }
    return std::ldexp(double(kept), dropped);
}

double integerValue(std::u16string_view digits, int radix) {
    constexpr double kExactLimit = 0x1p53;
    double value = 0;
    for (const char16_t digit : digits) value = value * radix + digitValue(digit);
    // Below 2^53 each step was exact. Beyond it the steps may have rounded more than once, and
    // only a radix that is a power of two gets a second pass.
    if (value < kExactLimit || !std::has_single_bit(unsigned(radix))) return value;
    return binaryValue(digits, std::countr_zero(unsigned(radix)));
}

}  // namespace

double parseNumber(std::u16string_view text) {
    if (text.empty() || text[0] == 0) return 0;
    // 0x1F fails as strict decimal, since x1F is left behind the 0, and is then read as 31.
    const std::optional<double> decimal = parseDecimal(text, true);
    return decimal ? *decimal : convertStringToNumber(text, 0, true);
}

std::optional<double> parseDecimal(std::u16string_view text, bool strict) {
    Scanner in{text};
    in.skipSpace();
    if (in.rest.empty()) return strict ? std::optional(0.0) : std::nullopt;
    const double sign = in.takeSign() ? -1 : 1;
    const auto whole = in.takeDigits(10);
    const auto fraction = in.take(u".") ? in.takeDigits(10) : std::u16string_view();

    int64_t exponent = 0;
    if (in.take(u"e") || in.take(u"E")) {
        const bool negative = in.takeSign();
        // 1e- has no value, while 1e and 1e+ count as exponent 0.
        if (negative && in.rest.empty()) return {};
        exponent = exponentValue(in.takeDigits(10)) * (negative ? -1 : 1);
    }
    in.skipSpace();

    if (whole.empty() && fraction.empty()) {
        return in.take(u"Infinity") ? std::optional(sign * makeInfinity()) : std::nullopt;
    }
    if (strict && !in.rest.empty()) return {};
    return sign * decimalValue(whole, fraction, exponent);
}

double convertStringToNumber(std::u16string_view text, int radix, bool strict) {
    Scanner in{text};
    in.skipSpace();
    const double sign = in.takeSign() ? -1 : 1;
    // The prefix is gone once taken, so 0x alone has no digits left and gives NaN.
    if ((radix == 0 || radix == 16) && (in.take(u"0x") || in.take(u"0X"))) radix = 16;
    if (radix == 0) radix = 10;
    if (radix < 2 || radix > kNoDigit) return makeNaN();

    const auto digits = in.takeDigits(radix);
    in.skipSpace();
    if (digits.empty() || (strict && !in.rest.empty())) return makeNaN();
    return sign * integerValue(digits, radix);
}

}  // namespace ork2::MathUtils

/*
 * Checks the conversions between numbers and text in both directions, and the narrowing of wide
 * numbers to 32 bits. Fixed tables pin down the notation and the edge cases, while a seeded random
 * run checks that short decimals survive the trip to text and back. The parsers are run in a
 * strict mode, which refuses trailing characters, and in a lenient one, which stops at them.
 */
#include "foundation/strings/number_text.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <random>
#include <string>

#include "foundation/numbers.h"

namespace {

// Copies the result into a std::string, so the owned buffer can go when the function returns.
std::string text(double value) {
    OwnedText s = numberToString(value);
    return s.get();
}

}  // namespace

TEST(NumberText, Formats) {
    // Up to 15 significant digits are printed, without trailing zeros. Plain notation reaches from
    // 0.00001 to below 1e15; outside that range an exponent appears. Rounding comes before the
    // choice, so 9.9999999999999995e-7 prints as 1e-6.
    const std::pair<double, const char*> cases[] = {
        {makeNaN(), "NaN"},
        {makeInfinity(), "Infinity"},
        {-makeInfinity(), "-Infinity"},
        {0, "0"},
        {-0.0, "0"},
        {-2147483648.0, "-2147483648"},
        {2147483648.0, "2147483648"},
        {0.1, "0.1"},
        {-1.5, "-1.5"},
        {1 / 3.0, "0.333333333333333"},
        {2 / 3.0, "0.666666666666667"},
        {100.25, "100.25"},
        {0.00001, "0.00001"},
        {0.000001, "1e-6"},
        {1.5e-7, "1.5e-7"},
        {123456789012345.0, "123456789012345"},
        {1e14, "100000000000000"},
        {1e15, "1e+15"},
        {1e21, "1e+21"},
        {-1.25e300, "-1.25e+300"},
        {0.3 - 0.1, "0.2"},
        {0.99999999999999989, "1"},  // the carry runs through all digits
        {9.9999999999999982, "10"},
        {99999999.9999999999, "100000000"},
        {9.9999999999999995e-7, "1e-6"},
        {5e-324, "4.94065645841247e-324"},
        {1.7976931348623157e308, "1.79769313486231e+308"},
    };
    for (const auto& [value, expected] : cases) EXPECT_EQ(text(value), expected);
}

TEST(NumberText, ShortDecimalsComeBack) {
    // The fixed seed gives the same sequence in each run, so a failure can be repeated.
    std::mt19937_64 random(4);
    for (int i = 0; i < 200000; i++) {
        char written[40];
        // One to 14 digits stay below the 15 that are printed, so the text form can give back the
        // same double. The exponent runs from -20 to 19.
        int digits = 1 + int(random() % 14), exponent = int(random() % 40) - 20;
        // Setting the lowest bit keeps the random integer from being zero; scaling by 2 to the
        // power -64 brings it above 0 and to at most 1. The precision is one less than the digits,
        // as one stands before the point.
        snprintf(written, sizeof written, "%.*e", digits - 1,
                 std::ldexp(double(random() | 1), -64) * std::pow(10, exponent));
        double value = strtod(written, nullptr), parsed = 0, again = 0;
        ASSERT_TRUE(parseNumberString(written, &parsed, true));
        ASSERT_EQ(parsed, value) << written;
        ASSERT_TRUE(parseNumberString(text(value).c_str(), &again, true));
        ASSERT_EQ(again, value) << written << " " << text(value);
    }
}

TEST(NumberText, ParsesNumbers) {
    struct Case {
        const char* text;
        double value;  // NaN: no number
        bool strict;   // accepted as a whole, too
    };
    const double none = makeNaN();
    // An exponent mark without digits is swallowed even in strict mode, so "1e" is 1. Exponents
    // too long for an integer must still give 0 or infinity rather than wrap.
    const Case cases[] = {
        {" \t\r\n12", 12, true},
        {"-.5", -0.5, true},
        {"5.", 5, true},
        {"+1e2", 100, true},
        {"1e", 1, true},
        {"1E-", 1, true},
        {"1.5px", 1.5, false},
        {"1 ", 1, false},
        {"1.2.3", 1.2, false},
        {"0x10", 0, false},
        {"", none, false},
        {".", none, false},
        {"e5", none, false},
        {"--1", none, false},
        {"Infinity", none, false},
        {"1e999", makeInfinity(), true},
        {"-1e999", -makeInfinity(), true},
        {"1e-999", 0, true},
        {"0.00001e-99999999999999999999", 0, true},
        {".0001e400", makeInfinity(), true},
        {"1e99999999999999999999", makeInfinity(), true},
    };
    for (const Case& t : cases) {
        // 77 stands for "not written": a refused text must leave the caller's variable alone.
        double value = 77;
        EXPECT_EQ(parseNumberString(t.text, &value, false), !isNaN(t.value)) << t.text;
        EXPECT_EQ(value, isNaN(t.value) ? 77 : t.value) << t.text;
        EXPECT_EQ(parseNumberString(t.text, &value, true), t.strict) << t.text;
    }
    EXPECT_TRUE(parseBoolString("YES") && parseBoolString("true") && parseBoolString("0.5"));
    EXPECT_FALSE(parseBoolString("0") || parseBoolString("no") || parseBoolString(""));
}

TEST(NumberText, Integers) {
    struct Case {
        const char* text;
        int radix;
        bool strict, accepted;
        int32_t value;
    };
    // Leading blanks and a sign are accepted, and trailing characters pass in lenient mode if a
    // digit came first. Large values wrap modulo 2^32, so 4294967297 becomes 1.
    const Case cases[] = {
        {" -ff", 16, true, true, -255}, {"+z", 36, true, true, 35},        {"12px", 10, false, true, 12},
        {"12px", 10, true, false, 0},   {"9", 8, false, false, 0},         {"1", 37, false, false, 0},
        {"-", 10, false, false, 0},     {"4294967297", 10, true, true, 1},
    };
    for (const Case& t : cases) {
        int32_t value = 0;
        EXPECT_EQ(parseIntRadix(t.text, &value, t.radix, t.strict), t.accepted) << t.text;
        EXPECT_EQ(value, t.value) << t.text;
        // Widening byte by byte is enough here because the texts are plain ASCII.
        std::u16string wide(t.text, t.text + strlen(t.text));
        EXPECT_EQ(parseIntRadixUtf16(wide.c_str(), &value, t.radix, t.strict), t.accepted) << t.text;
    }
    EXPECT_EQ(parseDecimalInt("-12x"), -12);
    // Unlike parseIntRadix, this parser does not skip a leading blank, so it finds no digit and
    // gives 0.
    EXPECT_EQ(parseDecimalInt(" 12"), 0);
    // The magnitude 2^31 has no positive int32_t, so negating the value first would overflow. In
    // binary it is a 1 followed by 31 zeros.
    OwnedText smallest = intToStringRadix(INT32_MIN, 2);
    EXPECT_EQ(smallest.get(), "-1" + std::string(31, '0'));
    EXPECT_EQ(intToStringRadix(1, 1), nullptr);
}

TEST(Numbers, Conversions) {
    // The fraction is dropped and the rest wraps modulo 2^32: 4294967297 - 4294967296 = 1.
    EXPECT_EQ(doubleToInt32(4294967297.5), 1);
    EXPECT_EQ(doubleToInt32(-4294967297.5), -1);
    EXPECT_EQ(doubleToInt32(2147483648.0), INT32_MIN);
    // A double this large is a multiple of 2^32, so nothing remains after wrapping.
    EXPECT_EQ(doubleToInt32(1e300), 0);
    EXPECT_EQ(doubleToInt32(makeNaN()), 0);
    EXPECT_EQ(truncToInt(-1.9), -1);
    // No wrapping here, unlike doubleToInt32: a value out of range gives INT32_MIN.
    EXPECT_EQ(truncToInt(1e10), INT32_MIN);
    // A half goes to the even neighbour, so 2.5 becomes 2 and not 3.
    EXPECT_EQ(roundToInt(2.5), 2);

    int32_t position;
    // The lower bound is 0, not INT32_MIN, so -1 is raised to 0.
    EXPECT_TRUE(clampInt64ToInt32(-1, &position) && position == 0);
    EXPECT_TRUE(clampInt64ToInt32(1LL << 31, &position) && position == INT32_MAX);
}

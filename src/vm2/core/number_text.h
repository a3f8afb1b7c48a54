#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Numbers as text and back, by the rules of the second machine (the first: foundation/strings/number_text.h).

namespace ork2 {

class DecimalDigits;

// The text of one number. It lies in the object, so making it allocates nothing.
class NumberText {
  public:
    enum class Mode {
        kNormal,       // the shortest digits that read back; at most 15 from 1e21 on
        kFixed,        // `precision` digits behind the point, 0 to 20, rounded
        kPrecision,    // `precision` digits in all, 1 to 21, rounded
        kExponential,  // `precision` digits behind the first, 0 to 20, cut
    };

    explicit NumberText(double value, Mode mode = Mode::kNormal, int precision = 0);
    static NumberText ofInteger(int64_t value, int radix = 10);  // radix 2 to 36

    operator std::u16string_view() const { return {units_, length_}; }

  private:
    static constexpr int kRoom = 380;

    NumberText() {}  // leaves the room as it is

    void put(char unit) { units_[length_++] = char16_t(unit); }
    void put(std::string_view text);
    void putInteger(int64_t value, int radix);
    void putDigits(const DecimalDigits& digits, int first, int point, int end);
    void putExponent(int exponent);
    bool addOne(uint32_t start);
    void putNormal(const DecimalDigits& digits);
    void putRounded(const DecimalDigits& digits, int places);
    void putSignificant(DecimalDigits digits, int count);

    uint32_t length_ = 0;
    char16_t units_[kRoom];
};

namespace MathUtils {

// The whole part of a finite number; radix 2 to 36.
std::string convertDoubleToRadixString(double value, int radix);

// What scripts get from Number(text).
double parseNumber(std::u16string_view text);

// Decimal text with fraction and exponent, or "Infinity". Strict: nothing but white space may follow, and a
// blank text is 0.
std::optional<double> parseDecimal(std::u16string_view text, bool strict);

// An integer; NaN without a digit. Radix 0 is 10, or 16 behind "0x".
double convertStringToNumber(std::u16string_view text, int radix, bool strict);

// 0 to 35 for digits and letters, else kNoDigit.
constexpr int kNoDigit = 36;
constexpr int digitValue(char16_t unit) {
    if (unit >= '0' && unit <= '9') return unit - '0';
    const int letter = unit | 0x20;
    return letter >= 'a' && letter <= 'z' ? letter - 'a' + 10 : kNoDigit;
}

}  // namespace MathUtils

}  // namespace ork2

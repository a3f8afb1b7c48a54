#include "vm2/core/number_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "foundation/numbers.h"
#include "vm2/core/decimal_digits.h"

namespace ork2 {

namespace {

// The value times 10^places, a half rounded up; none when that needs more than 64 bits. The digits that
// DecimalDigits::near() gives lie so close to the value that they round just like it.
std::optional<uint64_t> toPlaces(double value, int places) {
    constexpr int kMantissaBits = 53, kMostShifted = 127;
    int exponent;
    const auto mantissa = uint64_t(std::frexp(value, &exponent) * 0x1p53);
    const int shift = kMantissaBits - exponent;
    if (shift < 1 || shift > kMostShifted) return {};
    unsigned __int128 scaled = mantissa;
    for (int i = 0; i < places; ++i) scaled *= 10;
    scaled = (scaled + (static_cast<unsigned __int128>(1) << (shift - 1))) >> shift;
    return scaled <= UINT64_MAX ? std::optional(uint64_t(scaled)) : std::nullopt;
}

// How many places behind the point `count` digits reach. None for small values, whose first digits are zeros,
// and for those that have more digits before the point.
std::optional<int> placesOf(double value, int count) {
    int whole = 0;
    for (double power = 1; value >= power && whole <= count; power *= 10) ++whole;
    return value >= 0.1 && whole <= count ? std::optional(count - whole) : std::nullopt;
}

// A whole number with a point before its last `places` digits.
class PointedDigits {
  public:
    PointedDigits(uint64_t value, int places) {
        for (int i = 0; value || i <= places; ++i, value /= 10) {
            if (i == places && places) *--first_ = '.';
            *--first_ = char('0' + value % 10);
        }
    }
    std::string_view text() const { return {first_, std::end(room_)}; }

  private:
    char room_[24];
    char* first_ = std::end(room_);
};

}  // namespace

NumberText::NumberText(double value, Mode mode, int precision) {
    constexpr double kExactLimit = 0x1p53;
    if (mode == Mode::kNormal && std::fabs(value) < kExactLimit && value == double(int64_t(value))) {
        putInteger(int64_t(value), 10);
        return;
    }
    if (value < 0) put('-');
    if (!std::isfinite(value)) {
        put(isNaN(value) ? "NaN" : "Infinity");
        return;
    }

    value = std::fabs(value);
    const std::optional<int> places = mode == Mode::kFixed       ? std::optional(precision)
                                      : mode == Mode::kPrecision ? placesOf(value, precision)
                                                                 : std::nullopt;
    if (const auto scaled = places ? toPlaces(value, *places) : std::nullopt) {
        put(PointedDigits(*scaled, *places).text());
        return;
    }
    const auto digits =
        mode == Mode::kNormal ? DecimalDigits::shortest(value) : DecimalDigits::near(value, precision);
    switch (mode) {
        case Mode::kNormal:
            putNormal(digits);
            break;
        case Mode::kFixed:
            putRounded(digits, precision);
            break;
        case Mode::kPrecision:
            putSignificant(digits, precision);
            break;
        case Mode::kExponential:
            putDigits(digits, 0, 1, precision + 1);
            putExponent(digits.exponent);
            break;
    }
}

NumberText NumberText::ofInteger(int64_t value, int radix) {
    NumberText text;
    text.putInteger(value, radix);
    return text;
}

void NumberText::put(std::string_view text) {
    for (const char unit : text) put(unit);
}

void NumberText::putInteger(int64_t value, int radix) {
    constexpr int64_t kMostAtOnce = 1'000'000'000;
    if (radix == 10 && value >= 0 && value < kMostAtOnce) {
        uint32_t count = 1;
        for (int64_t power = 10; value >= power; power *= 10) ++count;
        length_ += count;
        auto rest = uint32_t(value);
        for (char16_t* unit = units_ + length_; count; --count, rest /= 10)
            *--unit = char16_t('0' + rest % 10);
        return;
    }
    char text[1 + 64];
    put({text, std::to_chars(text, std::end(text), value, radix).ptr});
}

// The digits from `first` to before `end`, with a point before the one at `point`.
void NumberText::putDigits(const DecimalDigits& digits, int first, int point, int end) {
    for (int i = first; i < end; ++i) {
        if (i == point) put('.');
        put(digits[i]);
    }
}

void NumberText::putExponent(int exponent) {
    if (!exponent) return;
    put(exponent > 0 ? "e+" : "e");
    putInteger(exponent, 10);
}

// In the last place of the digits written since `start`. True when they were all nines: they are zeros now.
bool NumberText::addOne(uint32_t start) {
    for (uint32_t at = length_; at-- > start;) {
        if (units_[at] == '.') continue;
        if (++units_[at] <= '9') return false;
        units_[at] = '0';
    }
    return true;
}

void NumberText::putNormal(const DecimalDigits& digits) {
    constexpr int kLowestPlain = -6, kHighestPlain = 20, kDigitsOfLarge = 15;
    const int exponent = digits.exponent;
    if (exponent >= kLowestPlain && exponent <= kHighestPlain) {
        putDigits(digits, std::min(exponent, 0), exponent + 1, std::max(digits.count, exponent + 1));
        return;
    }
    putDigits(digits, 0, 1, exponent > 0 ? std::min(digits.count, kDigitsOfLarge) : digits.count);
    putExponent(exponent);
}

void NumberText::putRounded(const DecimalDigits& digits, int places) {
    const uint32_t start = length_;
    const int point = digits.exponent + 1, end = point + places;
    putDigits(digits, std::min(digits.exponent, 0), point, end);
    if (digits[end] < '5' || !addOne(start)) return;
    std::copy_backward(units_ + start, units_ + length_, units_ + length_ + 1);
    ++length_;
    units_[start] = '1';
}

void NumberText::putSignificant(DecimalDigits digits, int count) {
    if (!digits.count) digits.exponent = -1;  // the digits of zero all stand behind the point
    if (digits.exponent < count) return putRounded(digits, count - 1 - digits.exponent);
    const uint32_t start = length_;
    putDigits(digits, 0, 1, count);
    if (digits[count] >= '5' && addOne(start)) {
        units_[start] = '1';
        ++digits.exponent;
    }
    putExponent(digits.exponent);
}

std::string MathUtils::convertDoubleToRadixString(double value, int radix) {
    constexpr std::string_view kDigits = "0123456789abcdefghijklmnopqrstuvwxyz";
    std::string text;
    double rest = std::floor(std::fabs(value));
    do {
        text += kDigits[size_t(std::fmod(rest, radix))];
        rest = std::floor(rest / radix);
    } while (rest);
    if (value <= -1) text += '-';
    std::ranges::reverse(text);
    return text;
}

}  // namespace ork2

#include "vm2/core/decimal_digits.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <compare>
#include <iterator>

namespace ork2 {

namespace {

// A magnitude with room for the smallest double scaled to a whole number.
class BigInteger {
  public:
    BigInteger(uint64_t value, int shift) : count_(shift / 32) {
        std::fill_n(words_, count_, 0);
        for (auto rest = static_cast<unsigned __int128>(value) << shift % 32; rest; rest >>= 32) {
            words_[count_++] = uint32_t(rest);
        }
    }

    void multiply(uint32_t factor) {
        uint64_t carry = 0;
        for (int i = 0; i < count_; ++i, carry >>= 32)
            words_[i] = uint32_t(carry += uint64_t{words_[i]} * factor);
        if (carry) words_[count_++] = uint32_t(carry);
    }

    void multiplyByPowerOfTen(int power) {
        for (; power >= 9; power -= 9) multiply(1000000000);
        for (; power > 0; --power) multiply(10);
    }

    BigInteger operator+(const BigInteger& other) const {
        BigInteger sum(0, 0);
        for (uint64_t carry = 0; carry || sum.count_ < std::max(count_, other.count_); carry >>= 32) {
            carry += uint64_t{word(sum.count_)} + other.word(sum.count_);
            sum.words_[sum.count_++] = uint32_t(carry);
        }
        return sum;
    }

    // Leaves the remainder; for quotients of one digit.
    int divideDigit(const BigInteger& divisor) {
        int quotient = 0;
        for (; *this >= divisor; ++quotient) subtract(divisor);
        return quotient;
    }

    std::strong_ordering operator<=>(const BigInteger& other) const {
        if (count_ != other.count_) return count_ <=> other.count_;
        int i = count_ - 1;
        while (i >= 0 && words_[i] == other.words_[i]) --i;
        return i < 0 ? std::strong_ordering::equal : words_[i] <=> other.words_[i];
    }

  private:
    static constexpr int kWords = 42;

    uint32_t word(int i) const { return i < count_ ? words_[i] : 0; }

    void subtract(const BigInteger& other) {
        int64_t borrow = 0;
        for (int i = 0; i < count_; ++i, borrow >>= 32) {
            words_[i] = uint32_t(borrow += int64_t{words_[i]} - other.word(i));
        }
        while (count_ && !words_[count_ - 1]) --count_;
    }

    int count_;  // the highest word in use is not 0
    uint32_t words_[kWords];
};

constexpr int kMantissaBits = 53;

// value = mantissa * 2^exponent with all 53 bits in use, also for subnormal numbers: they get 17 digits.
struct Binary {
    explicit Binary(double value) {
        mantissa = uint64_t(std::frexp(value, &exponent) * 0x1p53);
        exponent -= kMantissaBits;
    }
    uint64_t mantissa;
    int exponent;
};

// The exact digits of an odd number over 2^n are those of it times 5^n, and end in 5. That can only lie
// halfway between two shortest texts when there are 16 to 18 of them.
bool mayEndInHalf(Binary binary) {
    const int zeros = std::countr_zero(binary.mantissa);
    int places = -(binary.exponent + zeros);
    if (places <= 0) return false;
    double digits = double(binary.mantissa >> zeros % 64);
    for (; places && digits < 1e18; --places) digits *= 5;
    return digits >= 1e15 && digits < 1e18;
}

}  // namespace

DecimalDigits DecimalDigits::shortest(double value) {
    // The library takes the even digit at an exact half, and gives subnormal numbers fewer digits.
    const Binary binary(value);
    if (mayEndInHalf(binary) || value < 0x1p-1021) return generate(value, 0, binary.mantissa % 2 == 0);

    DecimalDigits result;
    char text[kRoom];
    const char* end = std::to_chars(text, std::end(text), value, std::chars_format::scientific).ptr;
    const char* at = text;
    for (; *at != 'e'; ++at) {
        if (*at != '.') result.digits_[result.count++] = *at;
    }
    std::from_chars(at + (at[1] == '+' ? 2 : 1), end, result.exponent);
    return result;
}

DecimalDigits DecimalDigits::near(double value, int closer) {
    return generate(value, closer, true);
}

// The free-format method of Steele and White. What is left of the value is rest / scale; digits end when it
// is within `below` of nothing or within `above` of a whole unit.
DecimalDigits DecimalDigits::generate(double value, int closer, bool boundsIncluded) {
    constexpr double kDigitsPerBit = 0.3010299956639812;
    DecimalDigits result;
    if (value == 0) return result;

    const Binary binary(value);
    const int up = std::max(binary.exponent, 0), down = std::max(-binary.exponent, 0);
    const int uneven = std::has_single_bit(binary.mantissa);  // the neighbour below is nearer
    BigInteger rest(binary.mantissa, up + 1 + uneven), scale(1, down + 1 + uneven);
    BigInteger above(1, up + uneven), below(1, up);
    rest.multiplyByPowerOfTen(closer);
    scale.multiplyByPowerOfTen(closer);

    const auto magnify = [&](int power) {
        for (BigInteger* number : {&rest, &above, &below}) number->multiplyByPowerOfTen(power);
    };
    const auto reaches = [=](const BigInteger& a, const BigInteger& b) {
        return boundsIncluded ? a >= b : a > b;
    };

    result.exponent = int(std::ceil((binary.exponent + kMantissaBits - 1) * kDigitsPerBit - 1e-10));
    scale.multiplyByPowerOfTen(result.exponent);
    magnify(-result.exponent);
    if (!reaches(rest + above, scale)) {  // the estimate was one too high
        --result.exponent;
        magnify(1);
    }

    for (;; magnify(1)) {
        const int digit = rest.divideDigit(scale);
        const bool low = reaches(below, rest), high = reaches(rest + above, scale);
        const bool roundUp = high && (!low || rest + rest >= scale);
        result.digits_[result.count++] = char('0' + digit + roundUp);
        if (low || high) return result;
    }
}

}  // namespace ork2

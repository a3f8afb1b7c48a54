#pragma once

#include <cstdint>

namespace ork2 {

// The leading decimal digits of a finite double that is not negative: d0.d1d2... times 10 to the `exponent`.
class DecimalDigits {
  public:
    // The fewest digits that read back as `value`; an exact half in the last place goes up.
    static DecimalDigits shortest(double value);
    // The fewest digits that lie 10^closer times nearer to `value` than its neighbours do, closer at most 21.
    // Rounding and cutting for scripts start from these, not from the exact value.
    static DecimalDigits near(double value, int closer);

    // '0' before the first digit and behind the last.
    char operator[](int index) const { return index >= 0 && index < count ? digits_[index] : '0'; }

    int count = 0;
    int exponent = 0;

  private:
    static constexpr int kRoom = 48;

    static DecimalDigits generate(double value, int closer, bool boundsIncluded);

    char digits_[kRoom];
};

}  // namespace ork2

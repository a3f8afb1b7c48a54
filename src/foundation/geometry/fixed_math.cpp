/*
 * Divides 16.16 numbers and converts between angles and coordinates. Cosine and sine share one
 * lookup that interpolates in a table of a whole turn, built at compile time from a quarter; the
 * way back from coordinates to an angle uses the library's arc tangent instead. Wider sums and
 * differences are taken in 64 bits before a result is narrowed.
 */
#include "foundation/geometry/fixed_math.h"

#include <array>
#include <cmath>

namespace {

// Cosines of the first quarter turn, 16.16, in steps of 360 / 512 degrees.
constexpr int32_t kCosines[129] = {
    65536, 65531, 65516, 65492, 65457, 65413, 65358, 65294, 65220, 65137, 65043, 64940, 64827, 64704, 64571,
    64429, 64277, 64115, 63944, 63763, 63572, 63372, 63162, 62943, 62714, 62476, 62228, 61971, 61705, 61429,
    61145, 60851, 60547, 60235, 59914, 59583, 59244, 58896, 58538, 58172, 57798, 57414, 57022, 56621, 56212,
    55794, 55368, 54934, 54491, 54040, 53581, 53114, 52639, 52156, 51665, 51166, 50660, 50146, 49624, 49095,
    48559, 48015, 47464, 46906, 46341, 45769, 45190, 44604, 44011, 43412, 42806, 42194, 41576, 40951, 40320,
    39683, 39040, 38391, 37736, 37076, 36410, 35738, 35062, 34380, 33692, 33000, 32303, 31600, 30893, 30182,
    29466, 28745, 28020, 27291, 26558, 25821, 25080, 24335, 23586, 22834, 22078, 21320, 20557, 19792, 19024,
    18253, 17479, 16703, 15924, 15143, 14359, 13573, 12785, 11996, 11204, 10411, 9616,  8820,  8022,  7224,
    6424,  5623,  4821,  4019,  3216,  2412,  1608,  804,   0,
};

constexpr int kStepsPerTurn = 512;

// Of a whole turn and its first step again. The quarter that an angle lies in cannot be foreseen, so nothing
// branches on that.
constexpr auto turnCosines = [] {
    constexpr int kHalf = kStepsPerTurn / 2, kQuarter = kStepsPerTurn / 4;
    std::array<int32_t, kStepsPerTurn + 1> turn{};
    for (int step = 0; step <= kStepsPerTurn; ++step) {
        const int inHalf = step > kHalf ? kStepsPerTurn - step : step;
        // The second half mirrors the first, and the second quarter is the first one negated and
        // reversed. Step 300 becomes 212 and takes -kCosines[44], which is -56212.
        turn[size_t(step)] = inHalf <= kQuarter ? kCosines[inHalf] : -kCosines[kHalf - inHalf];
    }
    return turn;
}();

int32_t cosine(int64_t angle) {
    constexpr int64_t kTurn = 360 << 16;
    const int64_t inTurn = angle % kTurn + (angle % kTurn < 0 ? kTurn : 0);
    // 60 degrees are 85 steps and a fraction of 21845. Between the entries 33000 and 32303 that
    // gives 33000 - 232 = 32768, exactly one half.
    const int64_t steps = inTurn * kStepsPerTurn / 360;  // 16.16
    const int32_t from = turnCosines[size_t(steps >> 16)], to = turnCosines[size_t(steps >> 16) + 1];
    return from + fixedMul(to - from, int32_t(steps & 0xFFFF));
}

int32_t atan2Degrees(int64_t y, int64_t x) {
    double degrees = y < 0 ? -90 : 90;
    if (x != 0) {
        // atan covers only the right half, so the left one is half a turn away: (-1, 1) gives -45
        // + 180 = 135. A y of 0 counts as positive and gives 180, not -180.
        const double turn = std::copysign(180.0, double(y));
        degrees = std::atan(double(y) / double(x)) * (180 / M_PI) + (x < 0 ? turn : 0);
    }
    return roundToInt(degrees * 65536);
}

}  // namespace

int32_t fixedDiv(int32_t a, int32_t b) {
    // Tested before b, so 0 / 0 is 0 and not a limit.
    if (a == 0) return 0;
    if (b == 0) return a < 0 ? INT32_MIN : INT32_MAX;
    // One bit more than needed decides the rounding. It also counts below 0, where it lowers the quotient.
    int64_t twice = (int64_t(a) << 17) / b, half = twice >> 1;
    return saturateToInt32(half >= 0 ? half + (twice & 1) : half - (twice & 1));
}

int32_t fixedCos(int32_t angle) {
    return cosine(angle);
}

int32_t fixedSin(int32_t angle) {
    // The sine is the cosine a quarter turn earlier. Subtracted in 64 bits, since angles near
    // INT32_MIN would overflow.
    return cosine(angle - (int64_t(90) << 16));
}

int32_t fixedAtan2(int32_t y, int32_t x) {
    return atan2Degrees(y, x);
}

int32_t pointAngle(Point p, Point centre) {
    return atan2Degrees(int64_t(p.y) - centre.y, int64_t(p.x) - centre.x);
}

// Takes angles as pointAngle gives them. The sums are plain int32_t, so the circle must lie within
// that range.
Point pointOnCircle(int32_t radius, int32_t angle, Point centre) {
    return {centre.x + fixedMul(radius, fixedCos(angle)), centre.y + fixedMul(radius, fixedSin(angle))};
}

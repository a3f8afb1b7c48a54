#pragma once

#include "fonts/fix11.h"

// The numbers of outlines: 16.16, and 2.30 for a font's matrix. Rounded to the nearest; they saturate.
namespace fonts::cff {

using Fix16 = int32_t;
using Frac = int32_t;

constexpr Fix16 kOne = 0x10000;

constexpr Fix16 fix16Mul(Fix16 a, Fix16 b) {
    return saturate((int64_t(a) * b + kOne / 2) >> 16);
}
constexpr int32_t fracMul(int32_t a, Frac b) {
    return saturate((int64_t(a) * b + (1 << 29)) >> 30);
}
constexpr Fix16 fix16Div(Fix16 a, Fix16 b) {
    return fix11MulDiv(a, kOne, b);
}
constexpr Fix16 roundToWhole(Fix16 a) {
    return (a + kOne / 2) & ~(kOne - 1);
}
constexpr Fix16 magnitude(Fix16 a) {
    return saturate(a < 0 ? -int64_t(a) : a);
}

struct Vector {
    Fix16 x = 0, y = 0;
    bool operator==(const Vector&) const = default;
    Vector operator+(Vector other) const { return {x + other.x, y + other.y}; }
};

// x' = a x + c y + tx, y' = b x + d y + ty.
struct Transform {
    Fix16 a = 0, b = 0, c = 0, d = 0, tx = 0, ty = 0;
    Vector apply(Vector p) const {
        return {fix16Mul(a, p.x) + fix16Mul(c, p.y) + tx, fix16Mul(b, p.x) + fix16Mul(d, p.y) + ty};
    }
};

}  // namespace fonts::cff

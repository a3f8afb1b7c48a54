#pragma once

#include <cmath>

#include "media/sound/lanes.h"

namespace aac {

// Four complex numbers side by side.
struct Complex4 {
    void setLane(int lane, double size, double angle) {
        re[lane] = float(size * std::cos(angle));
        im[lane] = float(size * std::sin(angle));
    }

    Complex4 operator+(Complex4 other) const { return {re + other.re, im + other.im}; }
    Complex4 operator-(Complex4 other) const { return {re - other.re, im - other.im}; }
    Complex4 operator*(Complex4 other) const {
        return {re * other.re - im * other.im, re * other.im + im * other.re};
    }
    Complex4 operator*(Float4 factor) const { return {re * factor, im * factor}; }
    Complex4 timesConjugate(Complex4 other) const {
        return {re * other.re + im * other.im, im * other.re - re * other.im};
    }
    Float4 energy() const { return re * re + im * im; }

    Float4 re, im;
};

// Complex numbers that are taken four at a time, from any index on. There is room to go beyond the last one.
template <int kCount>
struct ComplexRow {
    Complex4 at(int index) const { return {load4(re + index), load4(im + index)}; }
    void set(int index, Complex4 values) {
        store4(re + index, values.re);
        store4(im + index, values.im);
    }

    alignas(16) float re[kCount + 4], im[kCount + 4];
};

}  // namespace aac

#pragma once

// The modified Bessel function of order 0, for Kaiser windows.
inline double bessel(double x) {
    double sum = 1, term = 1;
    for (int n = 1; term * term > sum * 1e-21; ++n) {
        term *= x / 2 / n;
        sum += term * term;
    }
    return sum;
}

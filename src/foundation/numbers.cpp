#include "foundation/numbers.h"

#include <bit>

// From the bits: scripts that make random numbers or hashes come here all the time.
int32_t doubleToInt32Slow(double x) {
    constexpr int kMantissaBits = 52, kBias = 1023 + kMantissaBits;
    const auto bits = std::bit_cast<uint64_t>(x);
    const uint64_t mantissa = (bits & ((uint64_t{1} << kMantissaBits) - 1)) | uint64_t{1} << kMantissaBits;
    const int exponent = int(bits >> kMantissaBits & 0x7FF) - kBias;  // of the mantissa's lowest bit
    uint32_t low = 0;                                                 // also of what is infinite or no number
    if (exponent >= 0 && exponent < 32) low = uint32_t(mantissa << exponent);
    if (exponent < 0 && exponent >= -kMantissaBits) low = uint32_t(mantissa >> -exponent);
    return int32_t(bits >> 63 ? -low : low);
}

bool clampInt64ToInt32(int64_t value, int32_t* out) {
    *out = value < 0 ? 0 : saturateToInt32(value);
    return *out != value;
}

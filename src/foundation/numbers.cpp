#include "foundation/numbers.h"

int32_t doubleToInt32Slow(double x) {
    if (!std::isfinite(x)) return 0;
    double wrapped = std::fmod(std::trunc(x), 4294967296.0);
    return int32_t(uint32_t(int64_t(wrapped)));
}

bool clampInt64ToInt32(int64_t value, int32_t* out) {
    *out = value < 0 ? 0 : saturateToInt32(value);
    return *out != value;
}

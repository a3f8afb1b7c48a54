// Numbers as the second machine tells them apart.
#pragma once

#include <cmath>
#include <cstdint>

namespace odc::kob {

inline bool isUint(double value) {
    return !std::signbit(value) && value <= UINT32_MAX && value == std::floor(value);
}

inline bool isInt(double value) {
    return value < 0 ? value >= INT32_MIN && value == std::floor(value) : isUint(value) && value <= INT32_MAX;
}

// The low 32 bits of the whole part.
inline int32_t toInt(double value) {
    return std::isfinite(value) ? int32_t(int64_t(std::fmod(value, 0x1p32))) : 0;
}

}  // namespace odc::kob

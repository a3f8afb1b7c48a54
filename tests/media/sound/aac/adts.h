#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

// The raw frames of an ADTS stream without check sums. The stream's start serves as their configuration.
inline std::vector<std::span<const uint8_t>> adtsFrames(std::span<const uint8_t> stream) {
    constexpr size_t kHeader = 7;
    std::vector<std::span<const uint8_t>> frames;
    while (stream.size() > kHeader) {
        const size_t stated = size_t((stream[3] & 3) << 11 | stream[4] << 3 | stream[5] >> 5);
        const size_t size = std::clamp(stated, kHeader + 1, stream.size());
        frames.push_back(stream.subspan(kHeader, size - kHeader));
        stream = stream.subspan(size);
    }
    return frames;
}

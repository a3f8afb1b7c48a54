/*
 * Cuts a stored stream into frames, copying the bytes so that the result outlives the buffer; a
 * file that can't be opened gives no frames.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <iterator>
#include <span>
#include <string>
#include <vector>

using Frames = std::vector<std::vector<uint8_t>>;

// Each frame stands behind its length in 32 bits; the last one may be cut short.
inline Frames splitFrames(std::span<const uint8_t> stream) {
    Frames frames;
    for (uint32_t length; stream.size() >= sizeof length;) {
        memcpy(&length, stream.data(), sizeof length);
        stream = stream.subspan(sizeof length);
        // A length of 10 with 6 bytes left gives a frame of 6; fewer than 4 bytes at the end are
        // dropped.
        const auto frame = stream.first(std::min<size_t>(length, stream.size()));
        frames.emplace_back(frame.begin(), frame.end());
        stream = stream.subspan(frame.size());
    }
    return frames;
}

inline Frames readFrames(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return splitFrames(std::vector<uint8_t>(std::istreambuf_iterator<char>(file), {}));
}

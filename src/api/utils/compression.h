#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <span>

namespace ork2 {

enum class Compression { kZlib, kDeflate };  // the second without header and checksum

struct ConvertedBytes {
    enum Status { kDone, kBadData, kNoMemory };
    struct Free {
        void operator()(uint8_t* block) const { std::free(block); }
    };

    std::span<const uint8_t> bytes() const { return {data.get(), size}; }

    Status status = kNoMemory;
    std::unique_ptr<uint8_t, Free> data;
    size_t size = 0;
};

// What takes too long (patience.h) counts as bad data.
ConvertedBytes compressBytes(std::span<const uint8_t> bytes, Compression format);
// A stream that is cut short is bad; what follows a whole one is ignored.
ConvertedBytes uncompressBytes(std::span<const uint8_t> bytes, Compression format);

}  // namespace ork2

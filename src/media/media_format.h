#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "foundation/big_endian.h"

// What streams can play of a file, by its first 8 bytes.
enum class MediaFormat { kUnknown, kZms, kMp4 };

inline MediaFormat mediaFormatOf(std::span<const uint8_t> start) {
    if (start.size() < 8) return MediaFormat::kUnknown;
    if (asText(start).starts_with("ZMS")) return MediaFormat::kZms;
    const std::string_view firstBox = asText(start).substr(4, 4);
    const bool isMp4 = firstBox == "ftyp" || firstBox == "moov" || firstBox == "wide";
    return isMp4 ? MediaFormat::kMp4 : MediaFormat::kUnknown;
}
